/*
 * Keeps the characters, lines and blocks of a CL_SET and the box indices over them in step, and
 * searches for neighbouring lines. Searches go through the indices, so a box has to be changed by
 * the setters here, and a new order of lines or blocks needs index_lines or index_blocks before
 * the next search. Joining moves the characters over and only marks the absorbed line;
 * compact_lines later removes it.
 */
#include "Engine/pparse/text_line_records.h"

#include <algorithm>
#include <cstdlib>

#include "Core/ocrclass/chain_outline.h"
#include "Core/ocrclass/letter.h"
#include "host/statistics.h"

namespace zenk {

// --- Characters ---

u32 cl_char_code(const CL_CHAR& character) {
  // A character without clumps, a clump without letters and a letter without candidates all end in
  // 0.
  const CLUMP* clump = character.clumps.front();
  const LETTER_REC* letter = clump ? clump->letters.front() : nullptr;
  const CHOICE* choice = letter ? letter->candidates.front() : nullptr;
  return choice ? choice_code(*choice, 0) : 0;
}

i32 cl_char_quarter_height(const CL_CHAR& character) {
  const CLUMP* clump = character.clumps.front();
  return clump ? clump->quarter_height : 0;
}

bool clump_is_small_char(const CLUMP& clump) {
  constexpr i32 MIN_STEPS = 15, MAX_ASPECT = 15;
  if (clump.outlines.empty() || poly_length(*clump.outlines.front()) < MIN_STEPS) return false;
  // The braces make minmax return copies; with two plain arguments it would return references to
  // temporaries. With thin 2, wide may be 29 but not 30, and a box without thickness never passes.
  const auto [thin, wide] = std::minmax({clump.box.width(), clump.box.height()});
  return wide < MAX_ASPECT * thin;
}

// --- Turning ---

void transpose_block(CL_BLOCK& block) {
  // A second call restores the boxes. The set's indices are not told, and clumps keep their own
  // coordinates.
  block.box = transpose_box(block.box);
  for (CL_LINE* line : block.lines) {
    line->box = transpose_box(line->box);
    line->map_box = transpose_box(line->map_box);
    for (CL_CHAR* character : line->chars) character->box = transpose_box(character->box);
  }
}

// --- Finding lines ---

CL_LINE* find_right_line(const CL_SET& set, const CL_LINE& line, i32 reach) {
  // For a line from 100 to 200 the area begins at 175, so a neighbour may begin at 176 at the
  // earliest.
  const I2BOX& box = line.box;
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
  I2BOX area(line.box.x0, line.box.y0 - reach - 1, line.box.x1, line.box.y0);
  CL_LINE* nearest = nullptr;
  for (i32 i = band_index(set, line.box.y0) - 1; (i = set.line_boxes.previous(i, area)) >= 0; --i) {
    CL_LINE& other = set.line(i);
    if (other.merged()) continue;
    nearest = &other;
    // A find that ends at 80 leaves 79 as the upper edge, so an earlier line that also ends at 80
    // is still met and takes its place.
    area.y0 = clamp_i16(other.box.y1 - 1);  // of equal ones, the first in the array
  }
  return nearest;
}

CL_LINE* find_line_below(const CL_SET& set, const CL_LINE& line, i32 reach) {
  I2BOX area(line.box.x0, line.box.y1, line.box.x1, line.box.y1 + reach + 1);
  CL_LINE* nearest = nullptr;
  for (i32 i = band_index(set, line.box.y1); (i = set.line_boxes.next(i, area)) < set.line_count(); ++i) {
    CL_LINE& other = set.line(i);
    // A line that begins exactly at this one's bottom does not count as below it.
    if (other.merged() || other.box.y0 <= line.box.y1) continue;
    nearest = &other;
    area.y1 = other.box.y0;
  }
  return nearest;
}

// --- Joining lines ---

void line_set_box(CL_SET& set, CL_LINE& line, const I2BOX& box) {
  line.box = box;
  // `place` must be current, or another line's entry is overwritten.
  set.line_boxes.set(line.place, box);
}

void absorb_line(CL_SET& set, CL_LINE& line, CL_LINE& absorbed) {
  I2BOX box = line.box;
  box |= absorbed.box;
  line_set_box(set, line, box);
  absorbed.flags |= CL_MERGED;
  merge_char_lists(line, absorbed);
  // Comes last, as it reads the joined box and the joined characters.
  line_size_unit(line);
}

void merge_char_lists(CL_LINE& into, CL_LINE& from) {
  // The two must be different lines, both already sorted by left edges.
  for (CL_CHAR* character : from.chars) character->line = &into;
  const auto by_left = [](const CL_CHAR* a, const CL_CHAR* b) { return a->box.x0 < b->box.x0; };
  const auto middle = static_cast<std::ptrdiff_t>(from.chars.size());
  // A newcomer goes before a character with the same left edge.
  from.chars.insert(from.chars.end(), into.chars.begin(), into.chars.end());
  // The merge is stable and the newcomers are the first half, so they win ties: 10, 20 into 10, 30
  // gives new 10, old 10, 20, 30.
  std::inplace_merge(from.chars.begin(), from.chars.begin() + middle, from.chars.end(), by_left);
  into.chars.swap(from.chars);
  from.chars.clear();
}

void compact_lines(CL_SET& set) {
  // Erasing destroys the lines, so no pointer to a merged one may be used afterwards. Those behind
  // move up, which makes their places stale.
  if (std::erase_if(set.lines, [](const auto& line) { return line->merged(); }) > 0) index_lines(set);
}

void sort_lines_by_bottom(CL_SET& set) {
  std::ranges::stable_sort(set.lines, {}, [](const auto& line) { return line->box.y1; });
  index_lines(set);
}

void index_lines(CL_SET& set) {
  // One walk does both: it renumbers each line and hands its box to the index.
  set.line_boxes.assign(set.line_count(), [&set](i32 place) {
    set.line(place).place = place;
    return set.line(place).box;
  });
}

void index_blocks(CL_SET& set) {
  // Merged blocks get their boxes back in the index here, so a walk still has to test merged().
  set.block_boxes.assign(set.block_count(), [&set](i32 place) {
    set.block(place).place = place;
    return set.block(place).box;
  });
}

void block_set_box(CL_SET& set, CL_BLOCK& block, const I2BOX& box) {
  block.box = box;
  set.block_boxes.set(block.place, box);
}

void block_set_merged(CL_SET& set, CL_BLOCK& block) {
  block.flags |= CL_BLOCK_MERGED;
  // Only the index gets an empty box; block.box keeps its value.
  set.block_boxes.set(block.place, {});
}

void line_size_unit(CL_LINE& line) {
  constexpr i32 MIN_HEIGHT = 10;
  // Stays 0, for unknown, when the line is lower than 10 pixels.
  line.size_unit = 0;
  if (line.box.height() < MIN_HEIGHT) return;
  CMean sizes;
  // Clumps with a quarter height of 0 are unknown and would pull the mean down.
  for (const CL_CHAR* character : line.chars)
    for (const CLUMP* clump : character->clumps)
      if (clump->quarter_height > 0) sizes.Add(clump->quarter_height);
  line.size_unit = sizes.Get(5, 1, 5, 1);
}

void lines_size_units(CL_SET& set) {
  for (const auto& line : set.lines) line_size_unit(*line);
}

}  // namespace zenk
