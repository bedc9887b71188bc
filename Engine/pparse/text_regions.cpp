#include "Engine/pparse/text_regions.h"

namespace zenk {

void Decolumn_text_regions(StageContext&) {}

void regions_from_map(const CellMap&, bool, POLY_LIST&) {}

}  // namespace zenk
