/*
 * Deletes lines whose mean letter height, or mean distance for rows of dots, is below five pixels,
 * unless their single clump looks like joined letters or a bar. RemoveNoise first goes through the
 * lines of all regions, passing over vertical stacks, and then ends the regions left without
 * lines. The order matters: the stack test looks at the other regions in the list, so none may be
 * deleted before the loop is over.
 */
#include "Engine/blocking/noise/line_noise.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <functional>

#include "Core/ocrclass/letters/clump_measures.h"
#include "Engine/blocking/lines/joined_letters.h"

namespace zenk {

namespace {

// A solid bar, three to eleven times as wide as high.
bool is_rule(const CLUMP& clump) {
  constexpr f64 RATIO_UNIT = 3, MIDDLE = 2.33, TOLERANCE = 1.33;
  const i32 width = clump.box.width(), height = clump.box.height();
  if (height <= 0) return false;
  // A bar of 60 by 10 gives 2, which is 0.33 from the middle and passes; one of 120 by 10 gives 4,
  // which is 1.67 away and fails.
  const f64 ratio = static_cast<f64>(width) / height / RATIO_UNIT;
  return std::abs(ratio - MIDDLE) <= TOLERANCE && 2 * std::abs(clump_area(clump)) >= width * height;
}

bool is_noise(const LINE_REC& record) {
  constexpr f64 LEAST_X_HEIGHT = 5;  // pixels
  constexpr i32 LEAST_CAPITAL = 10;
  const BK_LINE& line = blocking_of(record);
  const bool is_repaired = line_test_flags(record, LINE_REC::HEIGHT_REPAIRED);
  i32 count = 0;
  i64 sum = 0;
  for (const CLUMP* clump : line.clumps) {
    const CLUMP* const next = line.clumps.get_next(clump);
    const bool is_of_run = clump_test_flags(*clump, CLUMP::ROW_RUN);
    // The last mark of a run has no distance to add and is not counted either. Dots at x 10, 22
    // and 34 give 24 / 2 = 12, so a leader stays however flat its dots are.
    if (is_of_run && !next) continue;
    ++count;
    if (is_of_run)
      sum += next->box.x0 - clump->box.x0;  // dots of a leader, and the like: their distance tells more
    else if (!is_repaired)
      sum += clump->baseline - clump->x_line;
  }
  if (count == 0) return true;
  if (static_cast<f64>(sum) / count >= LEAST_X_HEIGHT) return false;
  if (line.clumps.size() != 1) return true;
  const CLUMP& only = *line.clumps.front();
  const bool is_word =
      only.box.height() >= LEAST_CAPITAL && may_be_joined_letters(only);  // of which no height is known
  return !is_word && !is_rule(only);
}

}  // namespace

void count_removed(REMOVED_PIECES& counts, const CLUMP& clump) {
  const i32 area = std::abs(clump_area(clump));
  ++counts[0];
  // Areas of 1 to 3 have their own counters and larger ones share the last, so 7 goes to
  // counts[4]. A clump of area 0 shows in the total alone.
  if (area > 0) ++counts[std::min(area, 4)];
}

namespace {

// A region of nothing but dirt is a graphic, which may be a part of the one around it; else it ends.
void end_region(POLY_REGN& region) {
  region.type = GRAPHIC_REGN;
  const POLY_REGN* const around = as_region(region.parent);
  // A region that stays in the tree, or has no parent, is not deleted and lives on as a graphic.
  if (!region.parent || (around && (around->type == GRAPHIC_REGN || around->type == PICTURE_REGN))) return;
  region.parent->children.unlink(&region);
  delete &region;
}

}  // namespace

void RemoveNoise(std::vector<POLY_REGN*>& regions) {
  for (POLY_REGN* region : regions) {
    if (region_is_vertical_stack(*region, regions)) continue;
    bool any_removed = false;
    for (LINE_REC *line = region->lines.front(), *next; line; line = next) {
      next = region->lines.get_next(line);
      if (!is_noise(*line)) continue;
      // Counted first, while the line still has its clumps.
      for (const CLUMP* clump : blocking_of(*line).clumps) count_removed(region->removed_noise, *clump);
      region_delete_line(*region, *line);
      any_removed = true;
    }
    if (any_removed && !region->lines.empty()) bk_regn_height_stats(*blocking_of(*region), *region);
  }
  const auto is_empty = [](const POLY_REGN* region) {
    return region->lines.empty() && region->text_state != STATE_YES;
  };
  // The emptied regions are still needed after the split, so this is a partition: remove_if would
  // leave unspecified pointers at the end. The others keep their order.
  const auto emptied = std::ranges::stable_partition(regions, std::not_fn(is_empty));
  for (POLY_REGN* region : emptied) end_region(*region);
  regions.erase(emptied.begin(), emptied.end());
}

bool region_is_vertical_stack(const POLY_REGN& region, std::span<POLY_REGN* const> regions) {
  constexpr f32 LEAST_RATIO = 4.4f;  // of height to width
  constexpr f64 SAME_SIZE = 1.3;
  constexpr i32 REACH = 10;  // widths
  const I2BOX& box = region.box;
  const i32 width = box.width();
  if (region.type != TEXT_REGN || width <= 0 || static_cast<f32>(box.height()) / static_cast<f32>(width) < LEAST_RATIO)
    return false;
  const i32 count = region.lines.size();
  if (count < 2) return false;
  f64 widths = 0, heights = 0;
  for (const LINE_REC* line : region.lines) {
    const CLUMP* const first = blocking_of(*line).clumps.front();
    // This also ensures that front() can be followed without a check in the last test.
    if (!first) return false;
    widths += first->box.width(), heights += first->box.height();
  }
  const auto stands_beside = [&](const POLY_REGN* other) {
    return other->box.y0 < box.y0 && other->box.y1 > box.y1 && std::abs(other->box.x0 - box.x1) < REACH * width;
  };
  // Two or three lines are weak evidence, so they need a neighbour that reaches beyond them both
  // above and below. The region cannot be its own neighbour, as the comparisons are strict.
  if (count <= 3 && std::ranges::none_of(regions, stands_beside)) return false;
  return std::ranges::all_of(region.lines, [&](const LINE_REC* line) {
    const I2BOX& first = blocking_of(*line).clumps.front()->box;
    return approximately_equal_double(first.width(), widths / count, SAME_SIZE) &&
           approximately_equal_double(first.height(), heights / count, SAME_SIZE);
  });
}

}  // namespace zenk
