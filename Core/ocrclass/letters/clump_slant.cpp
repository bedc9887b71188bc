/*
 * Measures how far a clump leans to the right and keeps the result in the clump as a small number:
 * the pixels of rise for one pixel to the right, 0 for upright. The likely reading picks the
 * method, which may use holes, bands or extreme points; where none applies, strokes, curved sides
 * and holes are summed up. Each way yields a vector with y growing downwards, and measure_slant
 * turns it into the stored number. Callers get a direction from it, measured on first use or on
 * request, so the slant has to be reset when the shape changes.
 */
#include "Core/ocrclass/letters/clump_slant.h"

#include <algorithm>
#include <cstdlib>
#include <string_view>

#include "Core/ocrclass/letters/clump_measures.h"
#include "Core/ocrclass/letters/letter_operations.h"
#include "Core/ocrclass/outlines/outline_slant.h"
#include "Core/ocrclass/records/chain_outline.h"
#include "Core/ocrclass/records/clump.h"
#include "Core/ocrclass/records/outline_measures.h"
#include "host/text/characters.h"
#include "host/text/languages.h"
#include "host/text/letter_shapes.h"

namespace zenk {

namespace {

constexpr i32 STEEPEST = 8;  // of a slant that is kept; what rises more counts as upright

// The order counts: clump_slant_by_shape sends methods up to BAND_MEAN to the bands and later ones
// to the extremes.
enum METHOD {
  NO_METHOD,
  BAND_BOTH_SIDES,
  BAND_LEFT,
  BAND_RIGHT,
  BAND_MEAN,
  HOLES,
  EXTREMES_EITHER,
  EXTREMES_LEFT,
  EXTREMES_RIGHT
};
// The first set that holds a letter decides.
constexpr struct {
  // x and X stand in two sets; they are measured by BAND_MEAN because that set comes first.
  std::u16string_view letters;
  METHOD method;
} METHODS[] = {
    {u"vVY", BAND_BOTH_SIDES},     {u"npkbrhEGFPDKLRB", BAND_LEFT}, {u"qldJ1", BAND_RIGHT},
    {u"uxwNAUHIXTW0/", BAND_MEAN}, {u"xszgSZX28", EXTREMES_EITHER}, {u"7y", EXTREMES_LEFT},
    {u"35", EXTREMES_RIGHT},
};

// What the clump most likely reads as.
struct READING {
  // Without a candidate the code stays a reject and `is_single` false, which leads to the
  // measurement by holes.
  u16 code = CODE_REJECT;
  bool is_single = false;  // one character, not several joined ones

  explicit READING(const CLUMP& clump) {
    const LETTER_REC* letter = letter_first_main(clump.letters);
    const CHOICE* candidate = letter ? letter->candidates.front() : nullptr;
    if (!candidate) return;
    code = latin_twin(static_cast<char16_t>(choice_code(*candidate, 0)));
    is_single = candidate->count == 1;
  }
  // Without its accent.
  u16 base_letter() const { return is_single && code > 126 ? U2I(code) & 0xff : code; }
};

// The sum over the holes that are tall enough to lean, weighted by their area; the weight in all.
i64 add_holes(const POLY_STEP& outline, SLANT_SUM& sum) {
  constexpr i32 LEAST_WIDTH = 3;
  i64 weight = 0;
  for (const POLY_BASE* child : outline.children) {
    const POLY_STEP* hole = as_outline(child);
    // A hole as wide as it is high tells too little about a slant, so 5 by 5 is passed over and 5
    // by 6 is not.
    if (!hole || hole->box.width() < LEAST_WIDTH || hole->box.height() <= hole->box.width()) continue;
    const SLANT_VECTOR v = outline_halves_slant(*hole);
    // A hole without a result must not add its area, or it would pull the mean towards zero.
    if (v == SLANT_VECTOR{}) continue;
    const i64 area = std::abs(poly_area_of_text(*hole));
    sum.dx += area * v.dx;
    sum.dy += area * v.dy;
    weight += area;
  }
  return weight;
}

SHAPE_SLANT slant_of_holes(const CLUMP& clump, u16 code) {
  SLANT_SUM sum;
  i64 weight = 0;
  for (const POLY_STEP* outline : clump.outlines) weight += add_holes(*outline, sum);
  // A mean by area: holes of area 30 and 10 with dx 2 and 6 give (60 + 60) / 40 = 3. Large holes
  // count more than ragged small ones.
  if (weight > 0) return {HOLES, static_cast<i32>(sum.dx / weight), static_cast<i32>(sum.dy / weight)};
  // These lean by their hole or not at all.
  return {is_one_of(code, u"6Q") ? BAND_LEFT : code == '9' ? BAND_RIGHT : NO_METHOD};
}

SHAPE_SLANT slant_of_extremes(const CLUMP& clump, METHOD method) {
  const I2BOX& box = clump.box;
  const I2COORD centre{static_cast<i16>((box.x0 + box.x1) / 2), static_cast<i16>((box.y0 + box.y1) / 2)};
  // A side without any point keeps the centre, which makes its vector short or zero rather than
  // undefined.
  ROW_EXTREMES extremes{centre, centre, centre, centre};
  for (const POLY_STEP* outline : clump.outlines) outline_extremes_about_row(*outline, centre.y, extremes, true);

  const auto vector = [](I2COORD from, I2COORD to) { return SLANT_VECTOR{to.x - from.x, to.y - from.y}; };
  const SLANT_VECTOR right = vector(extremes.right_below, extremes.right_above);
  const SLANT_VECTOR left = vector(extremes.left_below, extremes.left_above);
  // Upwards is negative, so this asks for a rise of at least a third of the height: 10 pixels for
  // a box of 30.
  const auto is_tall = [&](SLANT_VECTOR v) { return box.height() <= -3 * v.dy; };
  // Compares the two leans crosswise, without a division. Right (3, -10) against left (1, -10)
  // gives -30 < -10, so the right side leans more.
  const bool right_leans_more = static_cast<i64>(right.dx) * left.dy < static_cast<i64>(left.dx) * right.dy;
  // For EXTREMES_EITHER the left side is also the answer when neither side is tall.
  const bool take_right =
      method == EXTREMES_RIGHT || (method == EXTREMES_EITHER && is_tall(right) && (!is_tall(left) || right_leans_more));
  const SLANT_VECTOR v = take_right ? right : left;
  // The method is named although the vector is zero, so the clump counts as upright and the
  // strokes are not tried.
  if (!is_steep_enough(v)) return {method};
  return {method, 10 * v.dx, 10 * v.dy};
}

SHAPE_SLANT slant_of_bands(const CLUMP& clump, METHOD method, u16 code) {
  constexpr f32 THIN = 0.45f, DENSE = 0.7f;  // ink by area of the box
  constexpr i32 EXTRA = 4;
  BAND_SLANT how{.top = std::max(clump.cap_line, clump.box.y0), .bottom = clump.box.y1, .mode = method};
  if (clump.baseline != NOT_SET) how.bottom = std::min(clump.baseline, clump.box.y1);
  how.long_runs = is_one_of(code, u"krh");
  const f32 fill =
      static_cast<f32>(std::abs(clump_area(clump))) / static_cast<f32>(clump.box.width() * clump.box.height());
  // Middling ink in the box: 300 pixels in 20 by 30 give 0.5 and qualify. Letters that are mere
  // strokes are left out.
  const bool is_narrow = THIN < fill && fill < DENSE && !is_one_of(code, u"lIJ1ij");
  if (is_narrow) how.upper = 0.65f, how.lower = 0.35f, how.ratio_limit += EXTRA;

  i32 dx = 0, dy = 0, count = 0;
  for (const POLY_STEP* outline : clump.outlines)
    if (const auto v = outline_band_slant(*outline, how)) dx += v->dx, dy += v->dy, ++count;
  // Takes the mean over the outlines that gave a vector, in whole pixels; with none, dx stays 0
  // and the clump is upright.
  if (count > 1) dx /= count, dy /= count;
  // The extra raises the limit in measure_slant, so steeper slants than usual are kept for these
  // clumps.
  return {method, dx, dy, is_narrow && dx != 0 ? EXTRA : 0};
}

// By the sides of round letters, the strokes of all others, and the holes.
SLANT_SUM slant_of_strokes(CLUMP& clump) {
  constexpr i32 QUARTER = 4;
  constexpr i64 WEIGHT_OF_HOLES = 4;
  const READING reading(clump);
  const u16 code = reading.base_letter();
  const bool is_large_round = is_one_of(code, u"CO"), is_round = is_large_round || is_one_of(code, u"ceo");
  const bool is_closed = is_one_of(code, u"oO");
  // The holes of these letters slope by design and would feign a slant.
  const bool has_sloping_hole = reading.is_single && is_one_of(code, u"4ae");

  i32 top = clump.x_line, bottom = clump.baseline;
  if (is_large_round) {
    top = clump.box.y0, bottom = clump.box.y1;
  } else if (top == bottom || top == NOT_SET || bottom == NOT_SET) {
    // Line levels that are missing or equal enclose no height to measure in, so the clump's own
    // top and bottom stand in.
    top = clump_robust_top(clump), bottom = clump_robust_bottom(clump);
  }

  SLANT_SUM sum, holes;
  for (const POLY_STEP* outline : clump.outlines) {
    if (is_round)
      outline_curved_side_slant(*outline, top, bottom, true, sum);
    else
      outline_stroke_slant(*outline, top, bottom, QUARTER, sum);
    if (is_closed) outline_curved_side_slant(*outline, top, bottom, false, sum);
    if (!has_sloping_hole) add_holes(*outline, holes);
  }
  // Holes count four times as much as the outer strokes.
  return {sum.dx + WEIGHT_OF_HOLES * holes.dx, sum.dy + WEIGHT_OF_HOLES * holes.dy};
}

u8 measure_slant(CLUMP& clump) {
  const SHAPE_SLANT shape = clump_slant_by_shape(clump);
  const SLANT_SUM sum = shape.method != NO_METHOD ? SLANT_SUM{shape.dx, shape.dy} : slant_of_strokes(clump);
  if (sum.dx < 1) return 0;  // upright, or leaning to the left
  // The half rounds the rise to the nearest whole pixel: dx 10 and dy -36 give 4.1, stored as 4.
  const f32 rise = 0.5f - static_cast<f32>(sum.dy) / static_cast<f32>(sum.dx);
  // Without extra, a rise by run of 8.4 becomes 8.9 and is kept as 8, while 8.5 becomes 9 and is
  // dropped to upright. The extra of 4 moves that limit to 13.
  const bool is_kept = 1 <= rise && rise < static_cast<f32>(STEEPEST + shape.extra + 1);
  return is_kept ? static_cast<u8>(rise) : 0;
}

}  // namespace

I2COORD clump_slant(CLUMP& clump, bool recompute) {
  if (recompute || clump.slant == SLANT_NOT_MADE) clump.slant = measure_slant(clump);
  return clump_cached_slant(clump);
}

I2COORD clump_cached_slant(const CLUMP& clump) {
  // (-1, 0) marks a slant not measured yet, as distinct from (0, -1) for upright; a slant of 4
  // becomes (1, -4).
  if (clump.slant == SLANT_NOT_MADE) return {-1, 0};
  if (clump.slant == 0) return {0, -1};
  return {1, static_cast<i16>(-clump.slant)};
}

SHAPE_SLANT clump_slant_by_shape(const CLUMP& clump) {
  const READING reading(clump);
  // Joined characters fit no set of single letters, so their holes are all that can be used; Q, 6
  // and 9 have a hole that shows the slant well enough.
  if (!reading.is_single || is_one_of(reading.code, u"Q69")) return slant_of_holes(clump, reading.code);
  for (const auto& [letters, method] : METHODS) {
    if (!is_one_of(reading.code, letters)) continue;
    return method <= BAND_MEAN ? slant_of_bands(clump, method, reading.code) : slant_of_extremes(clump, method);
  }
  return {};
}

}  // namespace zenk
