#include "Engine/cpparse/colour_regions.h"

namespace zenk {

void add_color_regions(CPage&, POLY_LIST&, POLY_LIST&, const u8*) {}
void combine_parser_outlines(POLY_LIST&, std::vector<POLY_REGN*>&, bool, POLY_LIST&) {}

}  // namespace zenk
