#include "Engine/blocking/noise/underline_restore.h"

#include <algorithm>
#include <vector>

#include "Engine/blocking/lines/line_baseboxes.h"
#include "Engine/blocking/lines/line_fit.h"
#include "Engine/blocking/noise/line_noise.h"

namespace zenk {

namespace {

constexpr f64 LONG = 1.5, FLAT = 0.1;  // in x-heights

// The letter of the line that stands nearest to the clump and has levels; null without any.
const CLUMP* letter_at(const BK_LINE& line, const CLUMP& clump) {
  const LineGapRecord* const basebox = bk_line_piece_for_clump(line, clump);
  return basebox && basebox->clump->baseline != NOT_SET ? basebox->clump : nullptr;
}

bool is_underline(const CLUMP& clump, const CLUMP& letter) {
  const I2BOX& box = clump.box;
  const i32 x_height = letter.baseline - letter.x_line;
  if (box.y1 <= letter.baseline) return false;
  const bool is_rule = box.width() > LONG * x_height && box.height() <= FLAT * x_height;
  return is_rule || (box.y0 > letter.baseline && box.height() <= FLAT * box.width());
}

// Around several letters: a frame, or a stroke of a pen.
bool encloses_letters(const CLUMP& clump, const BK_LINE& line, i32 size) {
  constexpr f64 TALL = 3.5, LEAST_LETTER = 0.4;
  constexpr int MOST_INSIDE = 2;
  if (clump.box.height() <= TALL * size) return false;
  return std::ranges::count_if(line.clumps, [&](const CLUMP* letter) {
           return letter->box.height() > LEAST_LETTER * size && clump.box.contains(letter->box);
         }) > MOST_INSIDE;
}

bool is_of_line(const CLUMP& clump, const CLUMP& letter, const BK_LINE& line, i32 size) {
  const bool reaches_into_body = clump.box.y0 < letter.descender_line && clump.box.y1 > letter.x_line;
  return reaches_into_body && !encloses_letters(clump, line, size);
}

// A comma or the like that hangs low.
bool is_mark(const CLUMP& piece, const BK_LINE& line) {
  constexpr i32 LONGEST = 12;  // heights
  const CLUMP* const letter = letter_at(line, piece);
  const I2BOX& box = piece.box;
  return letter && !piece.letters.empty() && box.width() <= LONG * (letter->baseline - letter->x_line) &&
         letter->box.h_overlap(box) < FLAT * box.width() && box.width() <= LONGEST * box.height();
}

void restore_line_underlines(BK_LINE& line, POLY_REGN& region) {
  const i32 size = blocking_of(region)->med_size;
  std::vector<CLUMP*> returning;
  while (CLUMP* clump = line.set_apart.pop_front()) {
    const CLUMP* const letter = letter_at(line, *clump);
    if (letter && is_underline(*clump, *letter)) {
      line.underlines.append_at_end(clump);
    } else if (!letter || is_of_line(*clump, *letter, line, size)) {
      if (letter) clump_set_ranges(*clump, letter->baseline, letter->x_line, letter->cap_line, letter->descender_line);
      returning.push_back(clump);
    } else {
      count_removed(region.removed_restored, *clump);
      region.reference_clumps.append_at_end(clump);
    }
  }
  for (DLIST_ITERATOR piece(line.underlines); *piece;) {
    if (is_mark(**piece, line))
      returning.push_back(piece.remove());
    else
      ++piece;
  }
  for (CLUMP* clump : returning) bk_line_add_clump(line, std::unique_ptr<CLUMP>(clump));
}

}  // namespace

void restore_underlines(std::span<POLY_REGN* const> regions) {
  for (POLY_REGN* region : regions)
    for (LINE_REC* line : region->lines) restore_line_underlines(blocking_of(*line), *region);
}

}  // namespace zenk
