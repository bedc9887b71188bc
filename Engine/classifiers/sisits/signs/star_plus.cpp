// The rules of * and +.
#include "Engine/classifiers/sisits/signs/sides.h"
#include "Engine/classifiers/sisits/signs/sign_verifiers.h"

namespace zenk {
namespace {

// --- * ---

// The fullest row or column, and how many stand out.
struct FULLEST {
  // `place` and `ink` are percent, of the profile's length and of its range; `count` is a plain
  // number of peaks.
  i32 count = 0, place = 0, ink = 0;  // percent
};
// `count` leaves out peaks at either end of the chain. An inner one is taken when the step `dy` at
// it, or at the peak before it, is larger than an eighth of the range: with a range of 40, from 6
// on.
FULLEST fullest_of(const INK_PROFILE& profile) {
  const POINT_CHAIN& ink = profile.fit;
  const i32 least = profile.range / 8, at = chain_peak_point(ink);
  FULLEST found{.place = percent_of(ink.x[at], profile.count), .ink = percent_of(ink.y[at], profile.range)};
  i32 before = -1;
  for (const i32 k : chain_peaks(ink)) {
    const auto stands_out = [&](i32 peak) { return std::abs(ink.dy[peak]) > least; };
    found.count += k != 0 && k != ink.segs() && (stands_out(k) || (before >= 0 && stands_out(before)));
    before = k;
  }
  return found;
}

struct STAR {
  BAY top, bottom, left, right;
  FULLEST row, column;
};

bool is_in_middle(const GLYPH_VIEWS& glyph) {
  const POINT_CHAIN& top = glyph.top().fit;
  return top.x[chain_low_point(top)] >= glyph.columns(42) &&
         top.x[range_argmin_last(top.y, 0, top.segs())] <= glyph.columns(96);
}

// Rows or columns of the points on both sides are in the middle.
struct TIPS {
  // The first and the last place where the ink comes nearest to that side; equal for a single
  // sharp tip.
  i32 from = 0, to = 0;
};
// What lies between the two need not be as near: two equally far tips give one wide span, which
// the callers refuse by its width.
TIPS tips_of(const EDGE_PROFILE& side, i32 from, i32 to) {
  return {range_argmin(side.sample, from, to), range_argmin_last(side.sample, from, to)};
}
bool has_upright_ray(const GLYPH_VIEWS& glyph) {
  const i32 last = glyph.width() - 1;
  const TIPS top = tips_of(glyph.top(), 0, last), bottom = tips_of(glyph.bottom(), 0, last);
  return top.from >= glyph.columns(42) && top.to <= glyph.columns(90) && top.to - top.from < glyph.columns(32) &&
         bottom.from >= glyph.columns(42) && bottom.to <= glyph.columns(84) &&
         bottom.to - bottom.from < glyph.columns(32);
}
// `apart`: how many rows the two tips differ.
bool has_level_ray(const GLYPH_VIEWS& glyph, i32& apart) {
  // The first and the last row are left out of the search, unlike the outer columns in
  // `has_upright_ray`.
  const i32 last = glyph.height() - 2;
  const TIPS left = tips_of(glyph.left(), 1, last), right = tips_of(glyph.right(), 1, last);
  // Set before the verdict, so it holds a value even when that is false. A left tip in rows 10 to
  // 12 and a right one in 14 to 15 have their middles at 11 and 14: 3 apart.
  apart = std::abs((left.from + left.to) / 2 - (right.from + right.to) / 2);
  return left.from >= glyph.rows(42) && left.to <= glyph.rows(84) && left.to - left.from <= glyph.rows(26) &&
         right.from >= glyph.rows(42) && right.to <= glyph.rows(84) && right.to - right.from <= glyph.rows(26);
}

// One ray points up and two down, with a bay between these.
VERDICT test_star_on_two_rays(const GLYPH_VIEWS& glyph, const STAR& star) {
  const auto& [top, bottom, left, right, row, column] = star;
  const RUN_SHARES& rows = glyph.upright.runs;
  const POINT_CHAIN& right_side = glyph.right().fit;
  const i32 width = glyph.width(), height = glyph.height(), last = width - 1;
  if (percent_of(right_side.x[chain_low_point(right_side)], height - 1) > 60) return refuse();
  if (glyph.row_runs(glyph.left().fit.x[left.at], height - 1).share[3] > 17) return refuse();
  const auto& above = glyph.top().sample;
  // Compares the margins left and right of the top ray. In a width of 20 with ink near the top
  // from column 6 to 12 this is |20 - 12 - 6| = 2; a ray in the exact middle, 6 to 13, gives 1,
  // not 0.
  const i32 uneven = std::abs(width - last_index_at_most(above, 0, last, 2) - first_index_at_most(above, 0, last, 2));
  if (percent_of(uneven, last) > 40) return refuse();
  if (bottom.depth >= 48 && (left.depth < 10 || right.depth < 10 || uneven > glyph.columns(13))) return refuse();
  if (!rows.share[0] &&
      (bottom.depth >= 70 || top.depth >= 60 || rows.share[2] > 65 || right_side.y[right.at] > glyph.columns(83)))
    return refuse();
  if (std::abs(left.depth - right.depth) > 25) return refuse();
  // One bay at the left or right is enough. Below this both counts are 0, though the depths need
  // not be, and only a small sign with a nearly full row at 30 to 44 percent of its height can
  // still pass.
  if (left.count || right.count) return accept('*');
  if (std::max(height, width) > 20 || row.ink < 95 || std::abs(row.place - 37) > 7) return refuse();
  if (left.depth < 5 || right.depth < 5) return refuse();
  return std::abs(left.place - 57) > 7 || std::abs(right.place - 57) > 7 ? refuse() : accept('*');
}

// Tries several shapes in turn. The first two are final: a sign that meets one of their conditions
// is accepted or refused there and does not reach the later ones, so their order matters.
VERDICT test_star_on_one_ray(const GLYPH_VIEWS& glyph, const STAR& star) {
  const auto& [top, bottom, left, right, row, column] = star;
  const RUN_SHARES& rows = glyph.upright.runs;
  const i32 width = glyph.width(), height = glyph.height();
  i32 apart = 0;
  const bool is_upright = has_upright_ray(glyph), is_level = has_level_ray(glyph, apart);
  // An upright ray between two side bays. Its column must lie at 36 to 60 percent of the width,
  // and at least 5 away from the bay below.
  if (left.count == 1 && right.count == 1 && left.depth >= 9 && right.depth >= 9 && column.ink >= 66 &&
      std::abs(column.place - 48) <= 12 && (top.count == 2 || bottom.count == 2 || column.ink >= 96) &&
      std::abs(column.place - bottom.place) >= 5) {
    if (std::max(left.depth, right.depth) >= 50 && std::min(top.depth, bottom.depth) < 9) return refuse();
    if (rows.share[2] > 15 && std::abs(rows.pos[2] - 50) > 15) return refuse();
    return is_upright ? accept('*') : refuse();
  }
  if (top.count == 1 && bottom.count == 1 && top.depth >= 11 && bottom.depth >= 11 && row.ink >= 61 &&
      std::abs(row.place - 47) < 13 && (left.count == 2 || right.count == 2 || row.ink >= 81)) {
    if (std::max(top.depth, bottom.depth) >= 50 && std::min(right.depth, left.depth) < 10) return refuse();
    // In a low sign rows(6) may come to less than 2 rows; tips 2 apart are let pass at any size.
    return is_level && (apart < 3 || apart <= glyph.rows(6)) ? accept('*') : refuse();
  }
  if (std::max(height, width) > 22) return refuse();
  if (bottom.count == 1 && bottom.depth >= 20 && std::abs(bottom.place - 45) <= 10 &&
      glyph.bottom().hull.y[bottom.at] < 4 && right.place > left.place && top.count == 0 && row.ink >= 81 &&
      std::abs(row.place - 40) < 11 && is_in_middle(glyph))
    return accept('*');
  // Both must be 6 or more and one of them 10: 6 and 10 will do, 9 and 9 or 5 and 40 will not.
  const auto are_deep = [](i32 a, i32 b) { return std::min(a, b) >= 6 && std::max(a, b) >= 10; };
  if (are_deep(left.depth, right.depth) && column.ink >= 96 && std::abs(column.place - 50) < 10 &&
      (top.count == 2 || bottom.count == 2) && is_upright && (row.count == 0 || std::abs(row.place - 50) < 30))
    return accept('*');
  if (!are_deep(top.depth, bottom.depth) || std::abs(top.place - 45) >= 10 || std::abs(bottom.place - 45) >= 10)
    return refuse();
  if (row.ink < 96 || std::abs(row.place - 47) >= 10) return refuse();
  if (left.count != 2 && right.count != 2 && (column.count != 2 || column.ink < 96)) return refuse();
  return is_level && apart <= glyph.rows(6) ? accept('*') : refuse();
}

// --- + ---

// The white corners on one side of the sign, before its bar and behind it.
struct BAR_END {
  i32 from = 0, to = 0;  // rows or columns
  i32 paper = 0;         // pixels
};
// The bar ends where the chain comes within 2 pixels of the side; nothing is returned when it does
// so nowhere. The searches yield indices of chain points, which become rows or columns only
// through `fit.x`.
std::optional<BAR_END> bar_end(const EDGE_PROFILE& side) {
  const POINT_CHAIN& fit = side.fit;
  const i32 from = first_index_at_most(fit.y, 0, fit.segs(), 2), to = last_index_at_most(fit.y, 0, fit.segs(), 2);
  if (from < 0) return {};
  return BAR_END{fit.x[from], fit.x[to], chain_area(fit, 0, from) + chain_area(fit, to, fit.segs())};
}

}  // namespace

// Measures of the whole sign refuse first; the bays and fullest lines are then taken once and
// passed on in STAR. The choice between two rays and one is final: what one test refuses is not
// given to the other.
VERDICT verify_star(const GLYPH_VIEWS& glyph) {
  const RUN_SHARES &rows = glyph.upright.runs, &columns = glyph.across.runs;
  const i32 width = glyph.width(), height = glyph.height(), area = width * height;
  if (rows.share[0] > 30 || (rows.share[0] > 15 && is_outside(rows.pos[0], 35, 65))) return refuse();
  if (rows.share[4] || columns.share[4] || rows.share[3] > 40 || columns.share[3] > 40) return refuse();
  // In whole pixels: 24 by 30 passes, since 6 is not above 30 / 4 = 7, while 22 by 30 differs by 8
  // and does not.
  if (std::abs(height - width) > std::max(height, width) / 4) return refuse();
  // With an odd number of lines the middle one belongs to both halves, so that it does not tip the
  // balance: 7 lines give 0 to 3 and 3 to 6, 8 give 0 to 3 and 4 to 7.
  const auto halves = [](const INK_PROFILE& ink) {
    return std::pair(range_sum(ink.sample, 0, (ink.count + 1) / 2 - 1),
                     range_sum(ink.sample, ink.count / 2, ink.count - 1));
  };
  const auto [left_ink, right_ink] = halves(glyph.across.ink);
  const auto [upper_ink, lower_ink] = halves(glyph.upright.ink);
  const i32 most = div_round(area, 10);
  if (std::abs(right_ink - left_ink) >= most || is_outside(percent_of(left_ink + right_ink, area), 25, 75))
    return refuse();
  if (std::abs(upper_ink - lower_ink) >= most) return refuse();
  for (const EDGE_PROFILE* side : {&glyph.left(), &glyph.right(), &glyph.top(), &glyph.bottom()})
    if (chain_turns_nonneg_all(side->fit)) return refuse();

  // Filled and later unpacked by position: the order here and in each binding must stay that of
  // STAR's fields.
  const STAR star{bay_of(glyph.top(), 0),   bay_of(glyph.bottom(), 0),     bay_of(glyph.left(), 0),
                  bay_of(glyph.right(), 0), fullest_of(glyph.upright.ink), fullest_of(glyph.across.ink)};
  const auto& [top, bottom, left, right, row, column] = star;
  if (column.count > 4 || row.count > 4 || row.count + column.count > 7) return refuse();
  if ((row.ink >= 86 && is_outside(row.place, 20, 75)) || (column.ink > 85 && is_outside(column.place, 20, 75)))
    return refuse();
  const bool has_four_bays = top.count == 1 && bottom.count == 1 && left.count == 1 && right.count == 1;
  if (has_four_bays && left.depth >= 95 && top.depth >= 95 && std::abs(left.place - 40) <= 5 &&
      std::abs(top.place - 40) <= 5)
    return accept('*');
  // The counts are asked before `bottom.at` and `top.at` are used, so that here a hull is read
  // only where there is a bay.
  const bool stands_on_two = bottom.count && bottom.depth > 5 && std::abs(bottom.place - 45) < 17 &&
                             glyph.bottom().hull.y[bottom.at] < 3 &&
                             (top.count == 0 || glyph.top().hull.y[top.at] >= 3) && row.ink >= 61 &&
                             std::abs(row.place - 40) <= 10 && is_in_middle(glyph);
  return stands_on_two ? test_star_on_two_rays(glyph, star) : test_star_on_one_ray(glyph, star);
}

// A row of refusals with one way to '+': first the fullest row and column and their thickness,
// then where they meet the four sides, last the white corners and the dents.
VERDICT verify_plus(const GLYPH_VIEWS& glyph) {
  const RUN_SHARES &rows = glyph.upright.runs, &columns = glyph.across.runs;
  const POINT_CHAIN &row_ink = glyph.row_ink(), &column_ink = glyph.column_ink();
  const i32 width = glyph.width(), height = glyph.height(), area = width * height;
  if (rows.share[0] || rows.share[3] || rows.share[4] || columns.share[0] || columns.share[3] || columns.share[4])
    return refuse();
  if (rows.share[1] < 91 || columns.share[1] < 76) return refuse();
  const i32 bar = chain_peak_point(row_ink), stem = chain_peak_point(column_ink);
  const i32 low = glyph.rows(45), high = glyph.rows(77);
  if (row_ink.x[bar] < low || row_ink.x[range_argmax_last(row_ink.y, 0, row_ink.segs())] > high) return refuse();
  if (row_ink.y[bar] < glyph.columns(115) || column_ink.y[stem] < glyph.rows(64)) return refuse();
  if (column_ink.x[stem] < glyph.columns(45) ||
      column_ink.x[range_argmax_last(column_ink.y, 0, column_ink.segs())] > glyph.columns(70))
    return refuse();
  // Bar and stem are as thick as the chain points with at least half the peak's ink reach. The
  // peak itself qualifies, so neither search comes back empty.
  const auto full = [](const POINT_CHAIN& ink, i32 least) {
    return std::pair(ink.x[first_index_at_least(ink.y, 0, ink.segs(), least)],
                     ink.x[last_index_at_least(ink.y, 0, ink.segs(), least)]);
  };
  const auto [bar_from, bar_to] = full(row_ink, row_ink.y[bar] / 2);
  const auto [stem_from, stem_to] = full(column_ink, column_ink.y[stem] / 2);
  if (bar_from < low || bar_to > high || stem_from < glyph.columns(45) || stem_to > glyph.columns(83)) return refuse();

  const auto left = bar_end(glyph.left()), right = bar_end(glyph.right()), top = bar_end(glyph.top()),
             bottom = bar_end(glyph.bottom());
  if (!left || !right || !top || !bottom) return refuse();
  if (left->from < low || left->to > high || right->from < low || right->to > high) return refuse();
  const i32 quarter = GLYPH_VIEWS::part_of(area, 32);
  if (left->paper < GLYPH_VIEWS::part_of(area, 29) || right->paper < quarter) return refuse();
  const i32 thick = glyph.columns(26);
  if (top->from < glyph.columns(49) || top->to > glyph.columns(90) || top->to - top->from > thick) return refuse();
  if (bottom->from < glyph.columns(32) || bottom->to > glyph.columns(77) || bottom->to - bottom->from > thick)
    return refuse();
  // Sums of opposite edges let a stem lean but not stand off centre. An upright stem in columns 11
  // to 13 gives 24 twice; a leaning one, 12 to 14 above and 10 to 12 below, gives 12 + 12 and 10 +
  // 14, again 24.
  if (is_outside(top->from + bottom->to, glyph.columns(102), glyph.columns(134)) ||
      is_outside(bottom->from + top->to, glyph.columns(102), glyph.columns(134)))
    return refuse();
  if (top->paper < quarter || bottom->paper < quarter) return refuse();
  if (bays_deeper_than(glyph.top().notch, depth_of_dent(height)) ||
      bays_deeper_than(glyph.bottom().notch, depth_of_dent(height)))
    return refuse();
  // A dent at one side needs its like at the other: counts of 0 and 0 or 1 and 1 pass, 1 and 0 do
  // not.
  const i32 on_left = bays_deeper_than(glyph.left().notch, depth_of_dent(width) + 1),
            on_right = bays_deeper_than(glyph.right().notch, depth_of_dent(width) + 1);
  return on_left > 1 || on_left != on_right ? refuse() : accept('+');
}

}  // namespace zenk
