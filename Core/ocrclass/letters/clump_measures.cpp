/*
 * Turns a clump's outlines into numbers: lengths, areas, shape ratios, extents in a stripe,
 * distances and gaps. The geometry of a single outline is left to the outline functions, and the
 * code here sums, compares or filters their results. The stripe functions widen a box that the
 * caller passes in, so what it held before stays part of the result. Gaps run through a chain:
 * outlines are projected on a direction, the two projections are subtracted, and clump_gap clamps
 * the difference and may keep it in the first clump. That cache is the one thing written to a
 * clump here.
 */
#include "Core/ocrclass/letters/clump_measures.h"

#include <cmath>

#include "Core/ocrclass/records/chain_outline.h"
#include "Core/ocrclass/records/clump.h"
#include "Core/ocrclass/records/letter.h"
#include "Core/ocrclass/records/outline_measures.h"
#include "host/base/settings.h"
#include "host/text/characters.h"

namespace zenk {

namespace {

// Perimeter and ink of all outlines, as the shape measures take them.
struct SHAPE_SUM {
  f32 perimeter = 0;
  i64 area = 0;

  explicit SHAPE_SUM(const CLUMP& clump) {
    for (const POLY_STEP* outline : clump.outlines) {
      perimeter += outline_perimeter_with_holes(*outline);
      area += poly_area_with_children(*outline);
    }
    // The sign is dropped after summing, so outlines whose areas differ in sign would partly
    // cancel instead of adding up.
    area = std::abs(area);
  }
};

// Widens the box by what the outline has between two columns.
void add_columns(const POLY_STEP& outline, i32 x_lo, i32 x_hi, I2BOX& box) {
  // An outline that lies wholly between the columns gives its ready box; one that crosses a border
  // has to be walked, as its full height may belong to the part outside.
  if (x_lo <= outline.box.x0 && outline.box.x1 <= x_hi)
    box |= outline.box;
  else
    outline_y_extent_in_xrange(outline, x_lo, x_hi, box);
}

// Positive for a shared stretch, 0 when the ends touch, negative for a gap: 0..10 and 6..20 give
// 4, 0..5 and 8..20 give -3.
i32 overlap(i32 a0, i32 a1, i32 b0, i32 b1) { return std::min(a1, b1) - std::max(a0, b0); }

// Smallest possible squared distance of two outlines.
i64 least_distance2(const POLY_STEP& a, const POLY_STEP& b) {
  // No two points can be closer than the boxes around them, which makes this a cheap lower bound.
  // Boxes 3 apart across and 4 apart down give 25; overlapping ones give 0.
  const i64 dx = std::max(0, -a.box.h_overlap(b.box)), dy = std::max(0, -a.box.v_overlap(b.box));
  return dx * dx + dy * dy;
}

}  // namespace

i32 clump_length(const CLUMP& clump) {
  i64 sum = 0;
  for (const POLY_STEP* outline : clump.outlines) sum += poly_length_with_children(*outline);
  return static_cast<i32>(sum);
}

i32 clump_area(const CLUMP& clump) {
  i64 sum = 0;
  // The sum keeps its sign; callers that need a magnitude take the absolute value themselves.
  for (const POLY_STEP* outline : clump.outlines) sum += poly_area_of_text(*outline);
  return static_cast<i32>(sum);
}

f32 clump_shape_factor(const CLUMP& clump) {
  const SHAPE_SUM shape(clump);
  // A square of side s has 16s² as its squared perimeter, hence the 16. The outline count keeps
  // separate parts from raising the value: two equal squares give 64s² / (16 · 2s² · 2) = 1.
  return shape.perimeter * shape.perimeter /
         (16 * static_cast<f32>(shape.area) * static_cast<f32>(clump.outlines.size()));
}

f32 outline_compactness(const POLY_BASE& node) {
  const f32 perimeter = outline_perimeter_with_holes(node);
  // 0.0625 is the same 1/16 as in the factor of a whole clump; no outline count is needed for one
  // node.
  return perimeter * perimeter * 0.0625f / std::abs(static_cast<f32>(poly_area_with_children(node)));
}

f64 clump_thickness(const CLUMP& clump) {
  const SHAPE_SUM shape(clump);
  // A long stroke has about twice its length as perimeter, so twice the area by perimeter comes
  // near its width: 100 by 4 gives 800 / 208, about 3.8.
  return 2.0 * static_cast<f64>(shape.area) / shape.perimeter;
}

i32 clump_hole_count(const CLUMP& clump) {
  i32 count = 0;
  // Counts direct children only, not what is nested inside them.
  for (const POLY_STEP* outline : clump.outlines) count += outline->children.size();
  return count;
}

f64 clump_mean_x(const CLUMP& clump) {
  // Both sides of the box count as one point each, so the divisor is never 0 and a clump without
  // outlines gets the centre of its box. A box 10..20 and 8 points with mean 14 give (30 + 112) /
  // 10 = 14.2.
  f64 sum = clump.box.x0 + clump.box.x1, points = 2;
  for (const POLY_STEP* outline : clump.outlines) {
    sum += outline->count * outline_mean_x(*outline);
    points += outline->count;
  }
  return sum / points;
}

u16 clump_reading(const CLUMP& clump) {
  const LETTER_REC* letter = clump.letters.front();
  const CHOICE* reading = letter ? letter->candidates.front() : nullptr;
  return reading ? choice_code(*reading, 0) : 0;
}

bool clump_is_alnum_letter(const CLUMP& clump) {
  constexpr f32 LEAST_SHAPE_FACTOR = 2;
  const u16 code = clump_reading(clump);
  const bool is_stroke = code == '1' || code == 'I' || code == 'l';
  // The shape factor comes last because it has to visit the outlines. Where it is not a number,
  // the comparison is false and so is the answer.
  return ChrUIsAlNum(code) && !is_stroke && clump_shape_factor(clump) > LEAST_SHAPE_FACTOR;
}

void clump_box_in_xrange(const CLUMP& clump, i32 x_lo, i32 x_hi, I2BOX& box) {
  for (const POLY_STEP* outline : clump.outlines)
    if (overlap(outline->box.x0, outline->box.x1, x_lo, x_hi) > 0) add_columns(*outline, x_lo, x_hi, box);
}

void clump_y_extent_in_xrange(const CLUMP& clump, i32 x_lo, i32 x_hi, I2BOX& box) {
  const POLY_STEP* most = nullptr;
  i32 most_overlap = 0;
  for (const POLY_STEP* outline : clump.outlines) {
    const i32 common = overlap(outline->box.x0, outline->box.x1, x_lo, x_hi);
    // The strict comparison lets the first of equals win and leaves the box alone when no outline
    // really enters the stripe.
    if (common > most_overlap) most = outline, most_overlap = common;
  }
  if (most) add_columns(*most, x_lo, x_hi, box);
}

void clump_x_extent_in_yband(const CLUMP& clump, i32 y_lo, i32 y_hi, I2BOX& box) {
  constexpr i32 ANYWHERE = 2147483647;
  for (const POLY_STEP* outline : clump.outlines) {
    if (overlap(outline->box.y0, outline->box.y1, y_lo, y_hi) <= 0) continue;
    if (y_lo <= outline->box.y0 && outline->box.y1 <= y_hi)
      box |= outline->box;
    else
      outline_x_extent_in_yband(*outline, y_lo, y_hi, box, -ANYWHERE, ANYWHERE);
  }
}

NEAREST_POINTS clump_min_distance(const CLUMP& a, const CLUMP& b) {
  NEAREST_POINTS nearest;
  if (&a == &b) {
    nearest.distance2 = 0;
    return nearest;
  }
  for (const POLY_STEP* of_a : a.outlines)
    for (const POLY_STEP* of_b : b.outlines) {
      // Skips the costly point search when even the boxes are no closer than the best pair so far.
      // If either clump has no outlines, the default result is returned.
      if (least_distance2(*of_a, *of_b) >= nearest.distance2) continue;
      const NEAREST_POINTS pair = outline_nearest_points(*of_a, *of_b);
      if (pair.distance2 < nearest.distance2) nearest = pair;
    }
  return nearest;
}

PROJECTION clump_projection_extent(const CLUMP& clump, I2COORD direction) {
  const f64 length =
      std::sqrt(static_cast<f64>(direction.x) * direction.x + static_cast<f64>(direction.y) * direction.y);
  // Divides the length of the direction out again, so (3, 4) turns an extent of 50 into 10. A zero
  // direction puts each outline at 0 instead of dividing by zero.
  const f64 scale = length > 0 ? 1 / length : 0;
  PROJECTION projection;
  for (const POLY_STEP* outline : clump.outlines) {
    const EXTENT extent = outline_project_extent(*outline, direction);
    projection.lo = std::min(projection.lo, static_cast<i32>(extent.lo * scale));
    projection.hi = std::max(projection.hi, static_cast<i32>(extent.hi * scale));
  }
  return projection;
}

i32 clump_gap_along(const CLUMP& a, const CLUMP& b, I2COORD direction) {
  // The order matters: `a` is the clump that comes first along the direction, and a negative
  // result means that the two overlap.
  const i32 gap = clump_projection_extent(b, direction).lo - clump_projection_extent(a, direction).hi;
  return static_cast<i32>(gap + 0.5);  // of an overlap this leaves one pixel less
}

i32 clump_gap(CLUMP& a, const CLUMP& b, I2COORD direction) {
  if (&a == &b) return 0;
  const bool is_next = a.next == &b;
  if (is_next && a.gap_cache != NOT_SET) return a.gap_cache;
  // A clump without outlines is farther away than the cache can tell.
  const i32 gap = std::clamp(clump_gap_along(a, b, -direction), NOT_SET + 1, 32767);
  // The clamp makes the value fit and keeps a real gap from looking like NOT_SET. Gaps to clumps
  // other than the next are not stored, as the field has room for one pair.
  if (is_next) a.gap_cache = static_cast<i16>(gap);
  return gap;
}

int clump_quote_wider_part(const CLUMP& clump) {
  if (clump.outlines.empty()) return 0;
  const POLY_STEP& outline = *clump.outlines.front();
  const i64 upper = outline_row_run_width(outline, clump.box, 1, 2);
  const i64 lower = outline_row_run_width(outline, clump.box, 2, 1);
  const i64 percent = sts_quoteWiderPartRate;
  // With a rate of 130, widths of 20 above and 27 below give 2700 > 2600, so the lower part is the
  // heavy one; at 26 neither is. Two zero widths also give 0.
  if (upper < lower) return 100 * lower > percent * upper ? -1 : 0;
  return 100 * upper > percent * lower ? 1 : 0;
}

}  // namespace zenk
