#include "Engine/pparse/page_image_parse.h"

namespace zenk {

void decomp_image(ParseJob&) {}

void remove_lines_in_tree(const PIXELS&, POLY_LIST&, u32, i32, const DLIST<ZONE_PART>*) {}

}  // namespace zenk
