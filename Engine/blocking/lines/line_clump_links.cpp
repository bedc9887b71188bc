/*
 * Moves clumps between the lists of the lines and the one list of their region, without copying
 * them. On the way to the region each clump notes its line in `line_link`, and the way back sorts
 * by that link. For recognition, lines are first closed with a space and letters linked to the
 * next clump, while the lines still hold their lists.
 */
#include "Engine/blocking/lines/line_clump_links.h"

#include <unordered_set>

#include "Core/ocrclass/records/letter.h"

namespace zenk {

void region_takes_clumps(POLY_REGN& region) {
  DLIST<CLUMP> clumps;
  for (LINE_REC* record : region.lines) {
    if (!record->bk_line) continue;
    BK_LINE& line = blocking_of(*record);
    for (CLUMP* clump : line.clumps) clump->line_link = &line;
    clumps.append_list(line.clumps);
  }
  // The region's own clumps go last, so they are gathered in a separate list behind those of the
  // lines.
  clumps.append_list(region.clumps);
  region.clumps.append_list(clumps);
}

void lines_take_clumps(POLY_REGN& region) {
  std::unordered_set<const BK_LINE*> lines;
  for (const LINE_REC* line : region.lines)
    if (line->bk_line) lines.insert(&blocking_of(*line));
  for (DLIST_ITERATOR clump(region.clumps); *clump;) {
    // Clumps without a link, or linked to a line outside this region, stay with the region.
    if (BK_LINE* line = clump->line_link; lines.contains(line))
      line->clumps.append_at_end(clump.remove());
    else
      ++clump;
  }
}

namespace {

void end_with_space(LINE_REC& record) {
  constexpr int SURE_SPACE = 3;
  BK_LINE& line = blocking_of(record);
  record.first_clump = line.clumps.front();
  record.last_clump = nullptr;
  if (line.clumps.empty()) return;
  CLUMP* const space = space_clump_make(*line.clumps.back(), nullptr, SURE_SPACE).release();
  clump_set_flags(*space, CLUMP::LINE_END);
  // Appended before the loop, so that the last letter gets the space as its next clump.
  line.clumps.append_at_end(space);
  record.last_clump = space;
  for (CLUMP* clump : line.clumps) {
    if (clump == space) break;
    if (clump->letters.empty()) letter_for_clump(*clump, nullptr);
    letter_set_end_clump(*clump->letters.front(), line.clumps.get_next(clump));
  }
}

}  // namespace

void attach_clumps_to_lines(std::span<POLY_REGN* const> text_blocks) {
  for (POLY_REGN* region : text_blocks) {
    for (LINE_REC* line : region->lines)
      if (line->bk_line) end_with_space(*line);
    region_takes_clumps(*region);
  }
}

}  // namespace zenk
