#include "Engine/pparse/region_parse.h"

namespace zenk {

POLY_BASE* parse_region(ParseJob&, POLY_BASE& node) { return &node; }

}  // namespace zenk
