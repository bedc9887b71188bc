/*
 * Drops handwriting that stands left of a text's margin. For each undecided text of five lines or
 * more that comes from no zone, the word starts of its lines vote for a margin, and the clumps
 * that begin clearly before it are judged together. Only if they look like handwriting as a whole
 * are they deleted, along with lines left empty, and the height statistics are then computed anew.
 */
#include "Engine/blocking/noise/margin_notes.h"

#include <algorithm>
#include <optional>
#include <vector>

#include "Engine/blocking/records/region_blocking.h"

namespace zenk {

namespace {

constexpr f64 WORD_GAP = 0.6;  // x-heights

// Where the words of a line begin.
std::vector<i32> word_starts(const LINE_REC& line, f64 x_height) {
  std::vector<i32> starts;
  // So far left that the first clump begins a word.
  i32 end = -32767;
  for (const CLUMP* clump : blocking_of(line).clumps) {
    if (clump->box.x0 - end >= WORD_GAP * x_height) starts.push_back(clump->box.x0);
    // The furthest right edge so far, so a clump beneath a longer one opens no false gap.
    end = std::max<i32>(end, clump->box.x1);
  }
  return starts;
}

// The leftmost place where a word of every other line begins.
std::optional<i32> left_margin(const POLY_REGN& region, f64 x_height) {
  std::vector<std::vector<i32>> lines;
  std::vector<i32> places;
  for (const LINE_REC* line : region.lines) {
    lines.push_back(word_starts(*line, x_height));
    places.insert(places.end(), lines.back().begin(), lines.back().end());
  }
  std::ranges::sort(places);
  for (const i32 place : places) {
    const auto is_here = [=](i32 start) { return start >= place && start <= place + x_height; };
    const auto count =
        std::ranges::count_if(lines, [&](const auto& line) { return std::ranges::any_of(line, is_here); });
    // Places ascend, so the first with enough lines is the leftmost. Of 5 lines, 3 must agree; a
    // line counts once, however many words begin there.
    if (2 * count >= std::ssize(lines)) return place;
  }
  return {};
}

// A pen joins its letters, and writes them larger than type. Large figures before the items of a list stand alone,
// words in bold type may touch.
bool is_handwriting(const std::vector<const CLUMP*>& clumps, f64 x_height) {
  constexpr std::size_t FEW = 3;
  constexpr f64 TALLEST_TYPE = 1.9;   // x-heights
  i32 all = 0, tall = 0, joined = 0;  // widths
  for (const CLUMP* clump : clumps) {
    const i32 width = clump->box.width(), height = clump->box.height();
    all += width;
    if (height > TALLEST_TYPE * x_height) tall += width;
    if (4 * width > 5 * height && width > 2 * x_height) joined += width;
  }
  // Widths weigh the clumps, so specks count little. The minimum number also turns away an empty
  // list, for which 0 >= 0 would hold.
  return clumps.size() >= FEW && 2 * tall >= all && 2 * joined >= all;
}

void drop_before(BK_LINE& line, i32 margin) {
  // Baseboxes go first, since the test reads their clumps, which the second loop deletes.
  for (DLIST_ITERATOR base(line.baseboxes); *base;) {
    if (base->clump->box.x0 < margin)
      delete base.remove();
    else
      ++base;
  }
  for (DLIST_ITERATOR clump(line.clumps); *clump;) {
    if (clump->box.x0 < margin)
      delete clump.remove();
    else
      ++clump;
  }
}

}  // namespace

void remove_margin_notes(std::span<POLY_REGN* const> texts) {
  constexpr i32 ENOUGH_LINES = 5;
  for (POLY_REGN* region : texts) {
    const BK_REGN* text = blocking_of(*region);
    if (!text || region->lines.size() < ENOUGH_LINES || region->text_state != STATE_UNDECIDED ||
        region_test_flags(*region, POLY_REGN::FROM_ZONE))
      continue;
    const f64 x_height = text_size_of(blocking_of(*region->lines.front()), *text).x;
    const std::optional<i32> margin = left_margin(*region, x_height);
    if (!margin) continue;
    // Half an x-height of slack: with margin 100 and x-height 20, only clumps beginning before 90
    // are notes.
    const i32 end = *margin - static_cast<i32>(x_height / 2);
    std::vector<const CLUMP*> notes;
    for (const LINE_REC* line : region->lines)
      for (const CLUMP* clump : blocking_of(*line).clumps)
        if (clump->box.x0 < end) notes.push_back(clump);
    if (!is_handwriting(notes, x_height)) continue;
    for (LINE_REC *line = region->lines.front(), *next; line; line = next) {
      // Taken first, as the line may be deleted below.
      next = region->lines.get_next(line);
      drop_before(blocking_of(*line), end);
      if (blocking_of(*line).clumps.empty()) region_delete_line(*region, *line);
    }
    bk_regn_height_stats(*blocking_of(*region), *region);
  }
}

}  // namespace zenk
