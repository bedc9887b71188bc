// The rules of { } [ and ].
#include "Engine/classifiers/sisits/signs/sides.h"
#include "Engine/classifiers/sisits/signs/sign_verifiers.h"

namespace zenk {
namespace {

// --- { } ---

bool is_one_even_stroke(const GLYPH_VIEWS& glyph) {
  // Each row is cut once, and the place of the ink averages near the middle, between 46 and 54
  // percent.
  const RUN_SHARES& rows = glyph.upright.runs;
  return rows.share[1] == 100 && !is_outside(rows.pos[1], 46, 54);
}

// The side with the tip, between the quarters of the height: it comes out and goes in again.
struct TIP_SIDE {
  // Indices into the chain, not rows. They may be negative or leave no room between them, which
  // test_tip checks before it reads a step.
  i32 from = 0, to = 0;  // points
};
TIP_SIDE middle_of(const GLYPH_VIEWS& glyph, const POINT_CHAIN& side) {
  // With height 40 these are the first point at or below row 10 and the last one at or above row
  // 30.
  return {chain_first_x_at_least(side, glyph.height() / 4), chain_last_x_at_most(side, 3 * glyph.height() / 4)};
}
// Serves both braces. The '{' only says that the test passed; verify_brace_close returns its own
// sign.
VERDICT test_tip(const GLYPH_VIEWS& glyph, const POINT_CHAIN& side, TIP_SIDE tip) {
  const i32 height = glyph.height();
  if (tip.from < 0 || tip.to < 1 || side.x[tip.from] > 3 * height / 4 || side.x[tip.to] < height / 4) return refuse();
  // At least two steps are needed, the first coming out and the last going in. With no inward turn
  // between them, the side has just one tip.
  if (tip.from >= tip.to - 1 || side.angle[tip.from] > -10 || side.angle[tip.to - 1] < 10) return refuse();
  return chain_turns_nonneg(side, tip.from, tip.to) ? accept('{') : refuse();
}

// The other side: two arms at the ends, and between them the back, which comes out less.
struct BACK_OF_BRACE {
  i32 upper = 0, lower = 0;              // points where the back begins and ends
  i32 upper_depth = 0, lower_depth = 0;  // of it behind the arms
};
VERDICT find_back(const GLYPH_VIEWS& glyph, const POINT_CHAIN& side, BACK_OF_BRACE& back) {
  const TIP_SIDE middle = middle_of(glyph, side);
  // The arms are the foremost points above and below the middle part. On equal depth the upper one
  // is the first and the lower one the last, so the points nearest the ends win. At height 64 they
  // must lie at or above row 13 and at or below row 51.
  const i32 height = glyph.height(), first = range_argmin(side.y, 0, middle.from),
            last = range_argmin_last(side.y, middle.to, side.segs());
  if (first < 0 || last < 0 || side.x[first] > glyph.rows(26) || side.x[last] < glyph.rows(102)) return refuse();
  back.upper = turning_point(side);
  // If no inner point qualifies, index 0 stands in so that the chain can still be read, and the
  // test of the rows below turns it down.
  back.lower = std::max(last_index_at_most(side.turn, 1, side.segs() - 1, 0), 0);
  if (side.x[back.upper] > height / 4 || side.x[back.lower] < 3 * height / 4) return refuse();
  back.upper_depth = side.y[back.upper] - side.y[first], back.lower_depth = side.y[back.lower] - side.y[last];
  // Both arms must stand out from the back by about the same amount. The allowed difference grows
  // with the sum of the two depths.
  return std::abs(back.upper_depth - back.lower_depth) > GLYPH_VIEWS::part_of(back.upper_depth + back.lower_depth, 26)
             ? refuse()
             : accept('{');
}

// --- [ ] ---

struct BRACKET {
  // Limits that differ between [ and ], while test_bracket holds the rest for both. The
  // initializers go by position, so the order of the fields matters.
  i32 least_inside = 0;               // straight, percent of the height
  i32 most_row = 0, least_angle = 0;  // of the upper arm
  i32 least_stem = 0;                 // 128ths of the height
};

struct FOUND_BRACKET {
  // Positive when the top leans to the right, whichever side the back is on.
  i32 lean = 0;
  i32 stem = 0;  // ink of its fullest column
};

// One straight back, and at its ends two equal bars to the other side.
VERDICT test_bracket(const GLYPH_VIEWS& glyph, const EDGE_PROFILE& back, const EDGE_PROFILE& open,
                     const BRACKET& limits, FOUND_BRACKET& found) {
  const RUN_SHARES& columns = glyph.across.runs;
  const POINT_CHAIN &inside = open.fit, &ink = glyph.row_ink(), &column_ink = glyph.column_ink();
  const i32 height = glyph.height();
  // Every row is one run. A column cuts either the stem once or both bars, so one and two runs
  // must make up all columns, with at least 20 percent for the stem.
  if (glyph.upright.runs.share[1] != 100 || columns.share[1] + columns.share[2] != 100 || columns.share[1] < 20)
    return refuse();
  const RUN outer = chain_straight_run(back.fit, ANY_ANGLE, 18, true),
            inner = chain_straight_run(inside, ANY_ANGLE, 18, true);
  if (percent_of(outer.length, height - 1) < 75 || percent_of(inner.length, height - 1) < limits.least_inside)
    return refuse();
  const i32 outer_angle = chain_mean_angle(back.fit, outer.start, outer.end);
  // The address tells which side the back is. Callers must pass the profiles of `glyph` itself; a
  // copy would give the lean the wrong sign.
  found.lean = &back == &glyph.left() ? -outer_angle : outer_angle;
  // Depths on the two sides are measured in opposite directions, so the angles of parallel edges
  // cancel out: 8 outside and -6 inside give 2, well within 10.
  if (std::abs(outer_angle + chain_mean_angle(inside, inner.start, inner.end)) > 10 || is_outside(found.lean, -5, 25))
    return refuse();
  const i32 upper = range_argmax(inside.angle, 0, inside.segs() - 2),
            lower = range_argmin(inside.angle, 1, inside.segs());
  if (upper < 0 || inside.x[upper] > glyph.rows(limits.most_row) || inside.angle[upper] < limits.least_angle)
    return refuse();
  if (inside.x[lower] < glyph.rows(90) || inside.angle[lower] > (found.lean > 5 ? -14 : -27)) return refuse();

  const i32 half = (height + 1) / 2;
  // The bars are the fullest rows of each half. On equal ink the innermost row is taken, so that
  // the feet found below lead into the stem and not to another row of the same bar.
  const i32 top = range_argmax_last(ink.y, 0, chain_last_x_at_most(ink, half)),
            bottom = range_argmax(ink.y, chain_first_x_at_least(ink, half), ink.segs());
  found.stem = range_max(column_ink.y, 0, column_ink.segs());
  if (top < 0 || bottom < 0 || ink.x[top] > glyph.rows(13) || ink.x[bottom] < glyph.rows(106)) return refuse();
  if (ink.y[top] < glyph.columns(51) || std::abs(ink.y[bottom] - ink.y[top]) > 2) return refuse();
  if (found.stem < glyph.rows(limits.least_stem)) return refuse();
  const i32 from = chain_peak_feet(ink, top).right, to = chain_peak_feet(ink, bottom).left;
  // Between the bars no row may hold more than half the upper bar plus one pixel: with 12 pixels,
  // 7 pass and 8 do not. If the feet have crossed over, only the first is looked at.
  return (from > to ? ink.y[from] : range_max(ink.y, from, to)) > ink.y[top] / 2 + 1 ? refuse() : accept('[');
}

VERDICT test_bays_of_bracket(const GLYPH_VIEWS& glyph, const EDGE_PROFILE& back, const EDGE_PROFILE& open) {
  const i32 high = depth_of_dent(glyph.height()), wide = depth_of_dent(glyph.width());
  if (bays_deeper_than(glyph.top().notch, high) || bays_deeper_than(glyph.bottom().notch, high)) return refuse();
  // The back and both ends must be without a real bay, and the open side must have exactly one.
  return bays_deeper_than(back.notch, wide) || bays_deeper_than(open.notch, wide) != 1 ? refuse() : accept('[');
}

// A stem over the whole height with hardly a bay: an l or 1 looks the same.
VERDICT tell_bracket_from_stem(const GLYPH_VIEWS& glyph, i32 bay_depth) {
  const auto& ink = glyph.across.ink.sample;
  const i32 width = glyph.width(), height = glyph.height(), high = glyph.rows(102);
  const auto full = std::count_if(ink.begin(), ink.begin() + width, [&](i32 pixels) { return pixels >= high; });
  // The bay must be deep for the thickness of the stem. With three full columns a bay of one pixel
  // is refused, since 2 < 3, and one of two pixels goes on.
  if (2 * bay_depth < full) return refuse();
  if (ink[width - 1] > glyph.rows(32)) return accept(']');
  const i32 last = last_index_at_most(glyph.top().sample, 0, width - 1, high - 1);
  if (last < width - 2) return refuse();
  // When the last columns do not settle it, the answer is the whole group of look-alikes and not a
  // single sign. A last column with its ink only in the upper half still speaks for the bracket.
  if (last == width - 2 || ink_of(glyph.across.ink, width - 2) <= glyph.rows(115)) return accept(look_alikes("l1]"));
  return glyph.bottom()[width - 1] > height / 2 ? accept(']') : accept(look_alikes("l1]"));
}

}  // namespace

VERDICT verify_brace_open(const GLYPH_VIEWS& glyph) {
  const POINT_CHAIN &left = glyph.left().fit, &right = glyph.right().fit;
  if (!is_one_even_stroke(glyph)) return refuse();
  const TIP_SIDE tip = middle_of(glyph, left);
  // This has to come first: it makes sure that `tip.from` and `tip.to` are usable as a range for
  // the lines below.
  if (const VERDICT found = test_tip(glyph, left, tip); !found.answer) return found;
  if (percent_of(left.x[range_argmin_last(left.y, tip.from, tip.to)], glyph.height()) < 39) return refuse();
  if (!chain_turns_nonneg(left, 0, tip.from) || !chain_turns_nonneg(left, tip.to, left.segs())) return refuse();
  if (percent_of(range_max(glyph.left().notch.y, 0, tip.from), glyph.width()) > 20) return refuse();
  BACK_OF_BRACE back;
  if (const VERDICT found = find_back(glyph, right, back); !found.answer) return found;
  // Between its ends the back may not come out steeply at any step.
  return first_index_at_most(right.angle, back.upper, back.lower - 2, -46) >= 0 ? refuse() : accept('{');
}

VERDICT verify_brace_close(const GLYPH_VIEWS& glyph) {
  const POINT_CHAIN &left = glyph.left().fit, &right = glyph.right().fit;
  if (!is_one_even_stroke(glyph)) return refuse();
  const TIP_SIDE middle = middle_of(glyph, right);
  TIP_SIDE tip = middle;
  // A level step at either end of the tip would fail the angles asked for in test_tip, so it is
  // dropped from `tip`. `middle` keeps the first choice for the tests of the parts above and
  // below.
  if (tip.from >= 0 && tip.from < right.segs() && right.y[tip.from + 1] == right.y[tip.from]) ++tip.from;
  if (tip.to > 0 && right.y[tip.to - 1] == right.y[tip.to]) --tip.to;
  if (const VERDICT found = test_tip(glyph, right, tip); !found.answer) return found;
  if (right.turn[tip.from] > 0 || right.turn[tip.to] > 0) return refuse();
  if (!chain_turns_nonneg(right, 0, middle.from) || !chain_turns_nonneg(right, middle.to, right.segs()))
    return refuse();
  BACK_OF_BRACE back;
  if (const VERDICT found = find_back(glyph, left, back); !found.answer) return found;
  if (back.upper_depth == 0 || back.lower_depth == 0) return refuse();
  const i32 fall = first_index_at_most(left.angle, back.upper, back.lower - 2, -46);
  // Looser than for the opening brace: a steep step outwards is refused only if a steep step
  // inwards follows it further down.
  return fall >= 0 && first_index_at_least(left.angle, fall + 1, back.lower - 2, 46) >= 0 ? refuse() : accept('}');
}

VERDICT verify_bracket_open(const GLYPH_VIEWS& glyph) {
  constexpr BRACKET OPEN{55, 13, 30, 45};
  if (!chain_turns_nonneg_all(glyph.left().fit)) return refuse();
  FOUND_BRACKET found;
  const VERDICT bracket = test_bracket(glyph, glyph.left(), glyph.right(), OPEN, found);
  return bracket.answer ? test_bays_of_bracket(glyph, glyph.left(), glyph.right()) : bracket;
}

VERDICT verify_bracket_close(const GLYPH_VIEWS& glyph) {
  constexpr BRACKET CLOSE{54, 19, 24, 38};
  const EDGE_PROFILE &left = glyph.left(), &right = glyph.right();
  const i32 height = glyph.height();
  FOUND_BRACKET found;
  if (const VERDICT bracket = test_bracket(glyph, right, left, CLOSE, found); !bracket.answer) return bracket;
  const i32 slope = chain_mean_angle(right.fit);
  // A stem that fills the height to within three pixels must be upright. A shorter one is expected
  // to slant: at height 40, stem 38 allows slopes from -4 to 4, and stem 30 allows 6 to 14.
  if (std::abs(height - found.stem < 4 ? slope : slope - 10) >= 5) return refuse();
  if (const VERDICT bays = test_bays_of_bracket(glyph, right, left); !bays.answer) return bays;
  const i32 bay_depth = deepest_of(left.notch);
  // Inward turns in the back are let through only for a leaning sign with a clear bay, and only if
  // the coarse chain has none.
  if (!chain_turns_nonneg_all(right.fit) && (found.lean < 5 || !chain_turns_nonneg_all(right.coarse) || bay_depth < 5))
    return refuse();
  // A short stem or a bay of five pixels or more settles it. Only a tall stem with a shallow bay
  // needs the comparison with l and 1.
  if (percent_of(found.stem, height) < 90 || bay_depth > 4) return accept(']');
  return tell_bracket_from_stem(glyph, bay_depth);
}

}  // namespace zenk
