/*
 * Builds the characters of text lines, finds the neighbours of a line and joins lines. Some merge
 * passes take a neighbour from the find functions, which search set.line_map, and hand it to
 * absorb_line, which moves the characters over and updates the map. Absorbed lines stay in
 * set.lines, marked, until compact_lines or sort_lines_by_bottom erases them and assigns the map
 * anew. The size unit is cached in its line, and a join makes it unknown again.
 */
#include "Engine/pparse/text_lines/text_line_records.h"

#include <algorithm>
#include <cstdlib>

#include "Core/ocrclass/records/chain_outline.h"
#include "Core/ocrclass/records/letter.h"
#include "host/base/statistics.h"

namespace zenk {

// --- Characters ---

CL_CHAR::CL_CHAR(std::unique_ptr<CLUMP> clump, const I2BOX& b) : box(b), quarter_height(clump->quarter_height) {
  const LETTER_REC* letter = clump->letters.front();
  // Without a letter or a first candidate, the code keeps its default.
  const CHOICE* choice = letter ? letter->candidates.front() : nullptr;
  if (choice) code = choice_code(*choice, 0);
  clumps.append_at_end(clump.release());
}

bool clump_is_small_char(const CLUMP& clump) {
  constexpr i32 MIN_STEPS = 15, MAX_ASPECT = 15;
  if (clump.outlines.empty() || poly_length(*clump.outlines.front()) < MIN_STEPS) return false;
  const auto [thin, wide] = std::minmax({clump.box.width(), clump.box.height()});
  // With a thin side of 4, the wide one may be 59 but not 60; a thin side of 0 never passes.
  return wide < MAX_ASPECT * thin;
}

// --- Turning ---

void transpose_block(CL_BLOCK& block) {
  block.box = transpose_box(block.box);
  // The boxes of the clumps are not turned, so any_clump_begins_at reads their x0 in place of y0
  // when the set is turned.
  for (CL_LINE* line : block.lines) {
    line->box = transpose_box(line->box);
    line->map_box = transpose_box(line->map_box);
    for (CL_CHAR* character : line->chars) character->box = transpose_box(character->box);
  }
}

void CHAR_LIST::append(CL_CHAR* character) { list_.append_at_end(character); }

void CHAR_LIST::join(CHAR_LIST& from) {
  if (from.empty()) return;
  const bool sorted = is_sorted_ && from.is_sorted_;
  if (sorted && !empty() && list_.back()->box.x0 < from.list_.front()->box.x0) {
    list_.append_list(from.list_);
    return;
  }
  // Here `from` goes in front, which keeps the order only if its last character begins no further
  // right than the first one here: {10, 40} before {40, 50} stays sorted, {20} before {10, 30}
  // does not and needs sort().
  is_sorted_ = sorted && (empty() || from.list_.back()->box.x0 <= list_.front()->box.x0);
  from.list_.append_list(list_);
  list_ = std::move(from.list_);
  from.is_sorted_ = true;
}

void CHAR_LIST::sort() const {
  is_sorted_ = true;
  list_.sort([](const CL_CHAR& a, const CL_CHAR& b) { return a.box.x0 - b.box.x0; });
}

// --- Finding lines ---

CL_LINE* find_right_line(const CL_SET& set, const CL_LINE& line, i32 reach) {
  const I2BOX& box = line.box;
  // The window begins a quarter of the width inside the line, so a neighbour that overlaps its end
  // is found too; the line itself lies there as well and must be left out.
  return nearest_right(set, {box.x1 - box.width() / 4, box.y0, box.x1 + reach + 1, box.y1},
                       [&line](const CL_LINE& other) { return &other != &line; });
}

CL_LINE* find_left_line(const CL_SET& set, const CL_LINE& line, i32 reach) {
  const I2BOX& box = line.box;
  // A line right below counts.
  return nearest_left(set, {box.x0 - reach - 1, box.y0, box.x0 + box.width() / 4, box.y1 + 1},
                      [&line](const CL_LINE& other) { return &other != &line; });
}

CL_LINE* find_line_above(const CL_SET& set, const CL_LINE& line, i32 reach) {
  const I2BOX& box = line.box;
  return set.line_map.nearest<Side::below>({box.x0, box.y0 - reach - 1, box.x1, box.y0},
                                           [&box](const CL_LINE& other) { return other.box.y1 <= box.y0; });
}

CL_LINE* find_line_below(const CL_SET& set, const CL_LINE& line, i32 reach) {
  const I2BOX& box = line.box;
  // A line that begins on the bottom row itself does not count, which also rules out the line
  // itself.
  return set.line_map.nearest<Side::above>({box.x0, box.y1, box.x1, box.y1 + reach + 1},
                                           [&box](const CL_LINE& other) { return other.box.y0 > box.y1; });
}

// --- Joining lines ---

void absorb_line(CL_SET& set, CL_LINE& line, CL_LINE& absorbed) {
  I2BOX box = line.box;
  box |= absorbed.box;
  merge_char_lists(line, absorbed);
  // The cached unit came from the old characters; -1 makes line_size_unit measure again.
  line.size_unit = -1;
  set.line_map.set_merged(absorbed);
  set.line_map.set_box(line, box);
  set.line_map.absorbed(absorbed, line);
  set.line_map.changed(line);
}

void merge_char_lists(CL_LINE& into, CL_LINE& from) { into.chars.join(from.chars); }

void compact_lines(CL_SET& set) {
  if (std::erase_if(set.lines, [](const auto& line) { return line->merged(); }) > 0) set.line_map.assign(set.lines);
}

void sort_lines_by_bottom(CL_SET& set) {
  std::erase_if(set.lines, [](const auto& line) { return line->merged(); });
  std::ranges::stable_sort(set.lines, {}, [](const auto& line) { return std::pair(line->box.y1, line->rank); });
  set.line_map.assign(set.lines);
}

i32 line_size_unit(CL_LINE& line) {
  constexpr i32 MIN_HEIGHT = 10;
  if (line.size_unit >= 0) return line.size_unit;
  // Stored before the height test, so that 0 is remembered for low lines too and only -1 means not
  // yet measured.
  line.size_unit = 0;
  if (line.box.height() < MIN_HEIGHT) return 0;
  CMean sizes;
  const auto add = [&sizes](i32 size) {
    if (size > 0) sizes.Add(size);
  };
  for (const CL_CHAR* character : line.chars) {
    if (character->clumps.size() == 1) {
      add(character->quarter_height);
    } else {
      for (const CLUMP* clump : character->clumps) add(clump->quarter_height);
    }
  }
  return line.size_unit = sizes.Get(5, 1, 5, 1);
}

void lines_size_units(CL_SET& set) {
  for (const auto& line : set.lines) line_size_unit(*line);
}

}  // namespace zenk
