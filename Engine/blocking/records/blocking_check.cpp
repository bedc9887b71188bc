/*
 * Walks the outline tree first, then the lines of the given regions, comparing each line's
 * references to its region and to blocking's record with where it really stands.
 */
#include "Engine/blocking/records/blocking_check.h"

#ifndef NDEBUG

#include "Core/ocrclass/regions/tree_check.h"
#include "Engine/blocking/records/line_blocking.h"

namespace zenk {

namespace {

void check(const LINE_REC& line, const POLY_REGN& region, const char* step) {
  check_record(line.region == &region, step, "a line stands in another region than it says", line.box);
  // Without blocking's record there are no clump lists to check, so the test of the region is all.
  if (!line.bk_line) return;
  const BK_LINE& bk_line = blocking_of(line);
  check_record(bk_line.owner == &line, step, "blocking's record belongs to another line", line.box);
  for (const DLIST<CLUMP>* clumps : {&bk_line.clumps, &bk_line.underlines, &bk_line.set_apart})
    check_clumps(*clumps, step);
}

}  // namespace

void check_blocking(const DLIST<POLY_BASE>& tree, std::span<POLY_REGN* const> regions, const char* step) {
  check_outline_tree(tree, step);
  for (const POLY_REGN* region : regions)
    for (const LINE_REC* line : region->lines) check(*line, *region, step);
}

}  // namespace zenk

#endif
