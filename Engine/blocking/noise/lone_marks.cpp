#include "Engine/blocking/noise/lone_marks.h"

#include <algorithm>
#include <cstdlib>

#include "Core/ocrclass/letters/clump_measures.h"
#include "Engine/blocking/records/region_blocking.h"

namespace zenk {

namespace {

template <class VISIT>
void for_each_clump(const POLY_REGN& region, VISIT visit) {
  for (const LINE_REC* line : region.lines)
    for (const CLUMP* clump : blocking_of(*line).clumps) visit(*clump);
}

// The middle height of the page's letters; 0 without any.
i32 height_of_letters(const std::vector<POLY_REGN*>& texts) {
  std::vector<i32> heights;
  for (const POLY_REGN* region : texts)
    for_each_clump(*region, [&heights](const CLUMP& clump) {
      if (reads_as_alnum(clump)) heights.push_back(clump.box.height());
    });
  if (heights.empty()) return 0;
  const auto middle = heights.begin() + std::ssize(heights) / 2;
  std::ranges::nth_element(heights, middle);
  return *middle;
}

constexpr f64 USUAL = 0.95, SMALL = 0.75;  // heights, of the page's letters

bool may_be_letter(const CLUMP& clump, f64 least_height) {
  constexpr f64 THINNEST = 0.05, THICKEST = 0.3;  // the strokes: of the letter's height
  const i32 height = clump.box.height();
  if (height < least_height || !reads_as_alnum(clump)) return false;
  const f64 stroke = clump_thickness(clump);
  return stroke >= THINNEST * height && stroke <= THICKEST * height;
}

// Digits of a label, letters set wide and those in the fields of a form have no line to speak for them. They are level
// and of one size.
bool is_row_of_letters(const POLY_REGN& region, i32 usual_height) {
  constexpr f64 ALIKE = 1.2, ALIKE_IN_WORD = 1.6;
  constexpr i32 LABEL = 4, WIDEST_GAP = 4;  // letters; heights
  const OWNED_DLIST<CLUMP>& clumps = blocking_of(*region.lines.front()).clumps;
  if (region.lines.size() != 1) return false;
  const bool is_word = clumps.size() > LABEL;
  i32 pairs = 0, like_letters = 0;
  for (const CLUMP *clump = clumps.front(), *next; (next = clumps.get_next(clump)); clump = next) {
    const i32 height = clump->box.height(), next_height = next->box.height();
    const i32 widest = is_word ? WIDEST_GAP * height : height;
    ++pairs;
    like_letters += std::min(height, next_height) >= USUAL * usual_height &&
                    approximately_equal_int(height, next_height, is_word ? ALIKE_IN_WORD : ALIKE) &&
                    6 * std::abs(clump->box.y1 - next->box.y1) <= height && next->box.x0 - clump->box.x1 <= widest;
  }
  return is_word ? 4 * like_letters >= 3 * pairs : like_letters == pairs;
}

// Two short strokes side by side say that what stands above is meant again.
bool is_ditto_mark(const POLY_REGN& region, i32 usual_height) {
  constexpr f64 LEAST_HEIGHT = 0.4, ALIKE = 1.3;
  const OWNED_DLIST<CLUMP>& clumps = blocking_of(*region.lines.front()).clumps;
  if (region.lines.size() != 1 || clumps.size() != 2) return false;
  const I2BOX &left = clumps.front()->box, &right = clumps.back()->box;
  const i32 height = left.height();
  const auto is_stroke = [](const I2BOX& box) { return 2 * box.height() >= 3 * box.width(); };
  return height >= LEAST_HEIGHT * usual_height && is_stroke(left) && is_stroke(right) &&
         approximately_equal_int(height, right.height(), ALIKE) &&
         approximately_equal_int(left.width(), right.width(), ALIKE) && 4 * std::abs(left.y0 - right.y0) <= height &&
         right.x0 - left.x1 <= height;
}

bool holds_text(const POLY_REGN& region, i32 usual_height) {
  constexpr i32 IN_LINE = 2, SURELY_IN_LINE = 4;  // line score of each clump
  constexpr i32 LARGE = 3;                        // letters of a title do not see each other
  i32 clumps = 0, tallest = 0;
  bool any_letter = false, any_small_letter = false;
  for_each_clump(region, [&](const CLUMP& clump) {
    ++clumps;
    tallest = std::max(tallest, clump.box.height());
    any_letter = any_letter || may_be_letter(clump, USUAL * usual_height);
    any_small_letter = any_small_letter || may_be_letter(clump, SMALL * usual_height);
  });
  if (clumps == 1) return any_small_letter;
  if (is_ditto_mark(region, usual_height)) return true;
  const bool is_title = clumps > 2 && blocking_of(region)->med_size >= LARGE * usual_height;
  if (region.textline < IN_LINE * clumps && !is_title) return any_letter && is_row_of_letters(region, usual_height);
  return any_letter || (region.textline >= SURELY_IN_LINE * clumps && 2 * tallest >= usual_height);
}

// Worn rules leave dashes, and dirt between two lines makes a line of its own.
bool is_line_of_marks(const LINE_REC& record, i32 usual_height) {
  constexpr f64 LOW = 0.5;
  const BK_LINE& line = blocking_of(record);
  if (line_test_flags(record, LINE_REC::KEEP) || line.clumps.empty()) return false;
  if (line.clumps.size() == 1) return !may_be_letter(*line.clumps.front(), SMALL * usual_height);
  i32 low = 0, dashes = 0;
  for (const CLUMP* clump : line.clumps) {
    const bool is_low = clump->box.height() < LOW * usual_height;
    low += is_low;
    dashes += is_low && clump->box.width() >= 2 * clump->box.height();
  }
  return low == line.clumps.size() || 4 * dashes >= 3 * line.clumps.size();
}

void remove_lines_of_marks(POLY_REGN& region, i32 usual_height) {
  bool any_removed = false;
  for (LINE_REC *line = region.lines.front(), *next; line; line = next) {
    next = region.lines.get_next(line);
    if (!is_line_of_marks(*line, usual_height)) continue;
    region_delete_line(region, *line);
    any_removed = true;
  }
  if (any_removed) bk_regn_height_stats(*blocking_of(region), region);
}

}  // namespace

void remove_lone_marks(std::vector<POLY_REGN*>& texts) {
  const i32 usual_height = height_of_letters(texts);
  std::erase_if(texts, [usual_height](POLY_REGN* region) {
    const bool is_free = region->text_state == STATE_UNDECIDED && !region->lines.empty() &&
                         !region_test_flags(*region, POLY_REGN::FROM_ZONE);
    if (!is_free) return false;
    if (holds_text(*region, usual_height)) {
      if (region->lines.size() > 1) remove_lines_of_marks(*region, usual_height);
      return false;
    }
    region->type = NOISE_REGN;
    return true;
  });
}

}  // namespace zenk
