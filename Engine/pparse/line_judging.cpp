/*
 * Empty bodies: regions, tables and the map come out as they went in.
 */
#include "Engine/pparse/line_judging.h"

namespace zenk {

void judge_region_lines(StageContext&) {}
void judge_region_lines_pdf(StageContext&) {}
void retype_pdf_tables(StageContext&) {}

void bridge_nontext_gaps(CellMap&, bool) {}

}  // namespace zenk
