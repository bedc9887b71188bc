#include "Engine/pparse/line_building.h"

namespace zenk {

void make_clump_chars(DLIST<CLUMP>&, CL_SET&, CL_SET&) {}
void build_lines(CL_SET&) {}
void drop_tiny_lines(CL_SET&, DLIST<CLUMP>&) {}

}  // namespace zenk
