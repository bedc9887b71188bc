// The rules of v, k and x: strokes that cross the letter aslant.
#include "Engine/classifiers/sisits/letters/fitted_limits.h"
#include "Engine/classifiers/sisits/letters/letter_verifiers.h"

namespace zenk {
namespace {

// Where the arms of an x part on one side.
struct NOTCH {
  i32 row = 0, depth = 0;
};

std::optional<NOTCH> x_notch_point(const EDGE_PROFILE& side) {
  const POINT_CHAIN &fit = side.fit, &bays = side.notch;
  const i32 deepest_allowed = GLYPH_VIEWS::part_of(side.range, 77);
  const PEAKS found = chain_peaks(bays);
  // Points too shallow or too deep are no notch. If two bays count, it is open which of them parts
  // the arms, so the side gets no answer.
  const auto counts = [&](i32 bay) { return fit.y[bay] >= 2 && fit.y[bay] < deepest_allowed; };
  if (found.count == 0 || std::count_if(found.begin(), found.end(), counts) > 1) return {};
  i32 best = -1;
  for (i32 k = 0; k < fit.count; ++k)
    if (bays.y[k] > 1 && fit.y[k] < deepest_allowed && (best < 0 || fit.y[k] > fit.y[best])) best = k;
  // A notch at point 0 has no piece before it, and the angle of that piece is read below.
  if (best < 1) return {};
  if (fit.y[best] - bays.y[best] > 2 && percent_of(bays.y[best], fit.y[best]) < 40) return {};
  // Between a steep wall and a level one the notch lies half a piece further on.
  const i32 before = std::abs(fit.angle[best - 1]), behind = std::abs(fit.angle[best]);
  NOTCH notch{fit.x[best], fit.y[best]};
  // With a piece at 80 degrees before the point and one at 10 behind it that is 8 long, the notch
  // moves on by 4; the mirrored case moves it back. The two conditions exclude each other.
  if ((before > 70 && behind < 30) || (before >= 41 && behind < 5)) notch.row += fit.dx[best] / 2;
  if ((before < 30 && behind > 70) || (before < 5 && behind >= 31)) notch.row -= fit.dx[best - 1] / 2;
  return notch;
}

// The middle of what lies in the upper or lower half, and how far from the edge its ends are.
struct HALF {
  i32 from = 0, to = 0, depth = 0;
  // Takes the first and last point that lie no deeper than half the height, which are the tips of
  // the two arms. The chain is that of the top or bottom, so x is a column and y a distance from
  // that end.
  HALF(const POINT_CHAIN& end, i32 height) {
    const i32 first = chain_first_y_at_most(end, (height + 1) / 2), last = chain_last_y_at_most(end, (height + 1) / 2);
    from = point_of(end, first).x, to = point_of(end, last).x;
    depth = (point_of(end, first).y + point_of(end, last).y) / 2;
  }
  i32 width() const { return to - from; }
  i32 middle() const { return (from + to) / 2; }
};

VERDICT test_crossing(const GLYPH_VIEWS& glyph) {
  const i32 width = glyph.width(), height = glyph.height();
  if (is_outside(percent_of(chain_area_all(glyph.left().fit), chain_area_all(glyph.right().fit)), 50, 200))
    return refuse();
  const auto left = x_notch_point(glyph.left()), right = x_notch_point(glyph.right());
  if (!left || !right) return refuse();
  // Looks at the lower left part, out to the depth of the notch. One arm runs there, so any column
  // with three or four strokes rules out x.
  const RUN_SHARES below = run_profile_of_area(glyph.across, 0, left->row, left->depth, height - 1);
  if (below.share[2] > 40 || below.share[3] || below.share[4]) return refuse();
  const i32 row = (left->row + right->row) / 2, depth = left->depth + right->depth;
  if (runs_of(glyph.upright.runs, row) != 1) return refuse();
  if (depth > width || percent_of(depth, width) < 40) return refuse();
  if (percent_of(std::abs(left->row - right->row), height) > 35) return refuse();
  if (is_outside(percent_of(row, height), 25, 75)) return refuse();
  // The middle of the ink between the two notches: width 40 with depths 14 and 12 gives (14 + 28)
  // / 2 = 21, about 52 percent.
  const i32 column = (left->depth + width - right->depth) / 2;
  if (is_outside(percent_of(column, width), height >= 16 ? 38 : 35, 60)) return refuse();
  for (const EDGE_PROFILE* end : {&glyph.top(), &glyph.bottom()})
    if (percent_of(chain_area_all(end->notch), depth) < 4 || !x_notch_point(*end)) return refuse();
  return accept(look_alikes("xX"));
}

}  // namespace

VERDICT verify_v(const GLYPH_VIEWS& glyph) {
  const RUN_SHARES &rows = glyph.upright.runs, &columns = glyph.across.runs;
  if (rows.share[0] || columns.share[0] || rows.share[4] || columns.share[4] || glyph.height() < 3) return refuse();
  if (rows.share[3] > 40 || columns.share[3] > 15 || rows.pos[3] > 40 || columns.pos[3] > 40) return refuse();
  if (last_index_at_most(glyph.bottom().sample, 0, glyph.width() - 1, 1) > glyph.columns(104)) return refuse();
  // The right side may touch the letter's edge only in the upper part, because below it the stroke
  // runs inwards to the foot.
  if (last_index_at_most(glyph.right().sample, 0, glyph.height() - 1, 1) > glyph.rows(83)) return refuse();
  return within_limits(glyph, 'v', accept(look_alikes("vV")));
}

VERDICT verify_k(const GLYPH_VIEWS& glyph) {
  const RUN_SHARES& rows = glyph.upright.runs;
  if (rows.share[0] >= 5 || rows.share[3] >= 35 || rows.share[4] >= 5) return refuse();
  // Rows with one stroke must lie higher on average than those with two: above there is the stem
  // alone, further down the arm stands beside it.
  if (is_outside(rows.share[1], 21, 79) || is_outside(rows.pos[1], 6, 49)) return refuse();
  if (is_outside(rows.share[2], 21, 79) || is_outside(rows.pos[2], 46, 79)) return refuse();
  return within_limits(glyph, 'k', accept('k'));
}

VERDICT verify_x(const GLYPH_VIEWS& glyph) {
  const RUN_SHARES &rows = glyph.upright.runs, &columns = glyph.across.runs;
  const i32 width = glyph.width(), height = glyph.height(), area = width * height, third = height / 3;
  if (rows.share[0] || columns.share[0] || columns.share[3] > 45) return refuse();
  // Many strokes in one direction are tolerated as long as the other shows few: 30 and 8 pass, 30
  // and 12 do not.
  const i32 many_rows = rows.share[3] + rows.share[4], many_columns = columns.share[3] + columns.share[4];
  if ((many_rows >= 26 && many_columns > 10) || (many_columns >= 26 && many_rows > 10)) return refuse();
  const RUN_SHARES middle = glyph.row_runs(third, 2 * third - 1);
  if (middle.share[3] || middle.share[4]) return refuse();
  for (const EDGE_PROFILE* side : {&glyph.left(), &glyph.right()})
    if (percent_of(chain_area_all(side->notch), area) < 4) return refuse();
  if (glyph.top().notch.y[chain_peak_point(glyph.top().notch)] > height / 2) return refuse();

  const HALF top(glyph.top().fit, height), bottom(glyph.bottom().fit, height);
  if (is_outside(percent_of(top.width(), bottom.width()), 70, 133)) return refuse();
  // Sets the sideways shift between the upper and lower tips against their distance: 6 columns
  // over 36 rows give about 9 degrees, so the letter is straightened first. From -10 to 3 it is
  // tested as it stands. The crossing test compares the rows and columns of notches, which a slant
  // would move apart.
  const i32 slant = int_atan_deg(height - bottom.depth - top.depth, top.middle() - bottom.middle());
  if (slant < -10) return refuse();
  return test_crossing(slant >= 4 ? straightened(glyph, slant) : glyph);
}

}  // namespace zenk
