#include "Engine/blocking/blocking.h"

namespace zenk {

void add_blocking_record(LINE_REC&) {}
void add_blocking_record(POLY_REGN&) {}
void bk_line_mark_clumps(LINE_REC&, i32) {}

i32 BlockingPipeline(BlockingJob&) { return 0; }
void PolygonPipeline(BlockingJob&) {}
void reconcile_regions(BlockingJob&) {}

}  // namespace zenk
