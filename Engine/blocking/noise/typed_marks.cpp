#include "Engine/blocking/noise/typed_marks.h"

#include <algorithm>
#include <cstdlib>
#include <vector>

#include "Core/ocrclass/letters/clump_measures.h"
#include "Core/ocrclass/records/chain_outline.h"
#include "Core/ocrclass/records/clump.h"
#include "Core/ocrclass/records/text_line.h"
#include "Engine/blocking/records/line_blocking.h"
#include "host/text/characters.h"

namespace zenk {

namespace {

f32 x_height_of(const CLUMP& clump) { return static_cast<f32>(std::max(clump.baseline - clump.x_line, 1)); }

// In squared x-heights. Cuts can leave an outline that crosses itself, and seems to hold less than nothing.
f32 ink_of(const CLUMP& clump) {
  i32 area = 0;
  for (const POLY_STEP* outline : clump.outlines) area += std::abs(poly_area_of_text(*outline));
  return static_cast<f32>(area) / (x_height_of(clump) * x_height_of(clump));
}

// The pitch of the clump's line; 0 where it is not fixed.
i32 pitch_of(const CLUMP& clump) {
  const LINE_REC* line = clump.line_link ? clump.line_link->owner : nullptr;
  return line && line_test_flags(*line, LINE_REC::FIXED_PITCH) ? line->pitch : 0;
}

// A typewriter's full stop is as heavy as a bullet.
bool is_full_stop(const CLUMP& clump) {
  const u16 code = clump_reading(clump);
  const i32 body = clump.baseline - clump.x_line;
  return (code == '.' || code == 0x2022) && 4 * std::abs(clump.box.y1 - clump.baseline) <= body &&
         3 * std::max(clump.box.width(), clump.box.height()) < 2 * body;
}

bool is_one_cell_apart(const CLUMP& before, const CLUMP& after, i32 pitch) {
  constexpr f64 LEAST = 1.7, MOST = 2.4;  // cells from the letter before a blank to the one behind it
  const f64 cells = 0.5 * (after.box.x0 + after.box.x1 - before.box.x0 - before.box.x1) / pitch;
  return cells >= LEAST && cells <= MOST;
}

// Typewriters have no "1" of their own, and letters look like other figures, too.
bool may_be_figure(const CLUMP& clump) {
  const u16 code = clump_reading(clump);
  return ChrUIsDigit(code) || code == 'l' || code == 'I' || code == 'O' || code == 'o';
}

}  // namespace

TYPED_MARKS::TYPED_MARKS(const POLY_REGN& region) : region_(region), least_ink_(0.03f) {
  constexpr f32 WORN = 0.5f, SPECK = 0.02f;
  std::vector<f32> stops;
  for (const CLUMP* clump : region.clumps)
    if (!clump_space_kind(*clump) && pitch_of(*clump) > 0 && is_full_stop(*clump) && ink_of(*clump) > SPECK)
      stops.push_back(ink_of(*clump));
  if (stops.empty()) return;
  const auto middle = stops.begin() + static_cast<std::ptrdiff_t>(stops.size() / 2);
  std::ranges::nth_element(stops, middle);
  least_ink_ = WORN * *middle;
}

bool TYPED_MARKS::is_dirt(const CLUMP& clump) const {
  const i32 pitch = pitch_of(clump);
  if (pitch > 0 && is_written_above(clump)) return true;
  if (pitch <= 0 || clump.baseline <= clump.x_line || clump_test_flags(clump, CLUMP::ROW_RUN) ||
      ink_of(clump) >= least_ink_)
    return false;
  // A dash has little ink, too.
  const I2BOX& box = clump.box;
  if (box.width() >= 2 * box.height() && 4 * box.width() >= pitch && box.y0 > clump.x_line && box.y1 < clump.baseline)
    return false;
  const CLUMP *before = neighbour(clump, false), *after = neighbour(clump, true);
  if (!before || !after) return false;
  // The strokes of a broken letter are small, too, but fill a cell.
  f32 ink = 0;
  for (const CLUMP* in_cell = region_.clumps.get_next(before); in_cell != after;
       in_cell = region_.clumps.get_next(in_cell))
    ink += ink_of(*in_cell);
  if (ink >= least_ink_) return false;
  // Better a speck too many than a number without its point.
  if (may_be_figure(*before) && may_be_figure(*after)) return false;
  // Behind a word that ends with a mark two cells are free; that one may be worn.
  return is_one_cell_apart(*before, *after, pitch);
}

bool TYPED_MARKS::is_apostrophe(const CLUMP& clump) const {
  const i32 pitch = pitch_of(clump), body = clump.baseline - clump.x_line;
  const I2BOX& box = clump.box;
  const bool is_upright = 2 * box.height() >= 3 * box.width() && 3 * box.height() >= body;
  const bool is_high = box.y0 < clump.x_line && 2 * (box.y1 - clump.x_line) <= body;
  if (pitch <= 0 || body <= 0 || !is_upright || !is_high || box.height() > 3 * body / 2) return false;
  const CLUMP *before = neighbour(clump, false), *after = neighbour(clump, true);
  if (!before || !after || !is_one_cell_apart(*before, *after, pitch)) return false;
  const i32 middle = (before->box.x0 + before->box.x1 + after->box.x0 + after->box.x1) / 4;
  return 5 * std::abs((box.x0 + box.x1) / 2 - middle) <= 2 * pitch;
}

// A letter or stroke of a pen over the blank between two words: as large as a letter, and higher than capitals.
bool TYPED_MARKS::is_written_above(const CLUMP& clump) const {
  const i32 body = clump.baseline - clump.x_line;
  const I2BOX& box = clump.box;
  if (body <= 0 || 5 * box.height() < 4 * body || 5 * box.width() < 3 * body) return false;
  const CLUMP *before = neighbour(clump, false), *after = neighbour(clump, true);
  if (!before || !after || !is_one_cell_apart(*before, *after, pitch_of(clump))) return false;
  // Letters stand off their line, and some have tails.
  const i32 baseline = std::min<i32>({clump.baseline, before->box.y1, after->box.y1});
  return 5 * (baseline - box.y0) >= 8 * body && 2 * (baseline - box.y1) >= body;
}

// The next clump of the line that has the ink of a mark.
const CLUMP* TYPED_MARKS::neighbour(const CLUMP& clump, bool after) const {
  const CLUMP* other = &clump;
  do other = after ? region_.clumps.get_next(other) : region_.clumps.get_prev(other);
  while (other && other->line_link == clump.line_link && !clump_space_kind(*other) && ink_of(*other) < least_ink_);
  return other && other->line_link == clump.line_link && !clump_space_kind(*other) ? other : nullptr;
}

}  // namespace zenk
