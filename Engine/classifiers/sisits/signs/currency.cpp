// The rules of £ ¢ ¤ and ¥.
#include "Engine/classifiers/sisits/signs/sides.h"
#include "Engine/classifiers/sisits/signs/sign_verifiers.h"

namespace zenk {
namespace {

// --- £ ---

// The hook and the foot open to the right, with the bar between them.
struct BAYS_OF_POUND {
  // Filled by code_8c_right_notches. The later tests use the rows to cut the sign into the parts
  // above the hook, from the bar down, and from the foot down.
  i32 hook = 0, bar = 0, foot = 0;  // rows
  i32 bar_reach = 0;                // of the bar behind the foot, percent of the width
};

VERDICT code_8c_right_notches(const GLYPH_VIEWS& glyph, BAYS_OF_POUND& bays) {
  const POINT_CHAIN &right = glyph.right().fit, &notch = glyph.right().notch;
  const i32 width = glyph.width(), height = glyph.height(), slope = chain_mean_angle(glyph.left().fit);
  const PEAKS found = chain_peaks(notch);
  if (is_outside(found.count, 2, 3)) return refuse();
  const i32 first = found[0], second = found[1];
  if (is_outside(percent_of(notch.x[first], height), 17, 63) || percent_of(right.y[second], width) < 35)
    return refuse();
  // The line through the two bays on the right is compared with the left side. As depths run in
  // opposite directions there, a common slant cancels out in the sum.
  if (slope + chain_angle(right, first, second) > 25) return refuse();
  // The bar is what comes out between the two bays, so it reaches from the right foot of the first
  // to the left foot of the second.
  const FEET upper = chain_peak_feet(right, first), lower = chain_peak_feet(right, second);
  if (percent_of(notch.x[lower.left] + notch.x[upper.right], 2 * height) < 30) return refuse();
  const i32 thick = notch.x[lower.left] - notch.x[upper.right];
  // The bar must be thin, both for the sign and against the lower bay. If that bay spans 5 rows, a
  // bar of 9 is just allowed, at 180 percent.
  if (percent_of(thick, height) > 20 || percent_of(thick, notch.x[lower.right] - notch.x[lower.left]) > 180)
    return refuse();
  // A bar that touches the right border is accepted only if the left side slants strongly.
  if (right.y[upper.right] == 0 && slope > -18) return refuse();
  const i32 reach = range_min(right.y, upper.right, lower.left);
  if (percent_of(right.y[second] - reach, width - 1) < 12) return refuse();
  // The last value is positive when the bar ends further from the right border than the foot does.
  // A hook in row 0 is refused afterwards, as it leaves nothing above it to test.
  bays = {right.x[first], right.x[upper.right], right.x[second], percent_of(reach - right.y[lower.right], width - 1)};
  return bays.hook == 0 ? refuse() : accept('L');
}

// `foot`: how long it is; `gap`: how deep the one on its left is.
VERDICT code_8c_bottom_ok(const GLYPH_VIEWS& glyph, i32& foot, i32& gap) {
  const POINT_CHAIN &bottom = glyph.bottom().fit, &gaps = glyph.bottom().notch;
  const i32 width = glyph.width(), height = glyph.height(), near = glyph.rows(38);
  const i32 from = first_index_at_most(bottom.y, 0, bottom.segs(), near),
            to = last_index_at_most(bottom.y, 0, bottom.segs(), near);
  // If no point is near the bottom the length is 0 and the next line refuses, so below it `from`
  // and `to` are valid.
  foot = from < 0 ? 0 : bottom.x[to] - bottom.x[from], gap = 0;
  if (percent_of(foot, width) < 68 || percent_of(foot, height) < 33) return refuse();
  const PEAKS found = chain_peaks(gaps);
  if (found.count > 2) return refuse();
  if (!found.count) return chain_mean_abs_angle(bottom, from, to) > 24 ? refuse() : accept('L');
  const i32 first = found[0], place = percent_of(gaps.x[first], width);
  if (percent_of(gaps.y[first], height) > 16) return refuse();
  // A bay that lies well above the bottom line belongs to the rising end, so it must be far to the
  // right and `gap` stays 0. Any other bay is a gap in the foot itself and has to lie in the left
  // part.
  if (gaps.y[first] < bottom.y[first] - glyph.rows(13)) return place < 75 ? refuse() : accept('L');
  gap = gaps.y[first];
  return place > 55 ? refuse() : accept('L');
}

// Above the hook's end columns cut the arc, below it the foot and little else.
VERDICT test_strokes_of_pound(const GLYPH_VIEWS& glyph, const BAYS_OF_POUND& bays) {
  const i32 width = glyph.width(), height = glyph.height();
  // The areas are given column first. Both include their border row: the hook's row ends the upper
  // one, the foot's row starts the lower one.
  const RUN_SHARES above = run_profile_of_area(glyph.across, 0, 0, width - 1, bays.hook),
                   below = run_profile_of_area(glyph.across, 0, bays.foot, width - 1, height - 1);
  if (above.share[1] < 50 || above.share[2] > 17 || above.share[3] || above.share[4]) return refuse();
  if (below.share[2] > 45 || below.share[3] > 12 || below.share[4]) return refuse();
  const RUN_SHARES rows = glyph.row_runs(bays.bar, height - 1);
  return rows.share[3] > 30 || rows.share[2] > 70 || rows.share[4] || rows.share[1] < 20 ? refuse() : accept('L');
}

// --- ¢ ---

enum class END { top, bottom };

// The bar stands out from the c.
bool code_91_end_ok(const GLYPH_VIEWS& glyph, END end) {
  const bool is_bottom = end == END::bottom;
  const POINT_CHAIN& edge = is_bottom ? glyph.bottom().fit : glyph.top().fit;
  const i32 width = glyph.width(), height = glyph.height();
  // The points within two pixels of the border are the tip of the bar. One point must come before
  // them, as the step that leads up to the tip is read below.
  const i32 from = chain_first_y_at_most(edge, 2), to = chain_last_y_at_most(edge, 2);
  if (from < 1) return false;
  const i32 middle = (edge.x[from] + edge.x[to]) / 2;
  // The tip may lie further right at the top than at the bottom, which leaves room for a slanting
  // bar.
  if (is_outside(middle, glyph.columns(is_bottom ? 26 : 45), glyph.columns(is_bottom ? 70 : 102))) return false;
  if (from > 1 && to + 1 < edge.segs() &&
      (is_bottom ? chain_mean_angle(edge, to + 1, edge.segs()) < 10 : chain_mean_angle(edge, 0, from - 1) > 5))
    return false;
  if (edge.x[to] - edge.x[from] > glyph.columns(26) || edge.angle[from - 1] > -40 || edge.angle[to] < -30) return false;
  // The third row from the end is still in the bar if it stands out, so the span of ink there has
  // to be narrow.
  const i32 row = is_bottom ? height - 3 : 2;
  return width - depth_of(glyph.left(), row) - depth_of(glyph.right(), row) <= glyph.columns(is_bottom ? 41 : 54);
}

VERDICT test_back_of_cent(const GLYPH_VIEWS& glyph) {
  const POINT_CHAIN& left = glyph.left().fit;
  const i32 height = glyph.height();
  if (percent_of(left.y[0], glyph.width()) < 35 || left.angle[0] > 0) return refuse();
  const i32 slope = chain_angle(left, 0, left.segs());
  if (is_outside(slope, -32, 4)) return refuse();
  // A back without inward turns must be properly curved, so a straight stem and a sharp corner
  // both fail. With inward turns there are two cases: a moderate one right at the top, where the
  // bar leaves the c, or one in the lower part.
  if (chain_turns_nonneg_all(left))
    return is_outside(chain_mean_angle_dev(left, slope), 20, 35) ? refuse() : accept('c');
  if (left.segs() < 4) return refuse();
  const bool is_stepped = left.turn[1] < 0;
  if (is_stepped && is_outside(left.turn[1], -65, -20)) return refuse();
  return percent_of(left.x[turning_point(left, is_stepped)], height) < 65 ? refuse() : accept('c');
}

// --- ¤ ---

// How far ink stays from the corners of the sign, and from its sides between them; percent.
VERDICT test_corners_of_currency(const GLYPH_VIEWS& glyph) {
  const RUN_SHARES &rows = glyph.upright.runs, &columns = glyph.across.runs;
  const i32 width = glyph.width(), height = glyph.height(), upper = glyph.rows(26), lower = glyph.rows(102);
  // The least blank space on one side within a band of rows. One row close to the border is enough
  // to make the corner count as filled.
  const auto near = [&](const EDGE_PROFILE& side, i32 from, i32 to) {
    return percent_of(range_min(side.sample, from, to), width);
  };
  const i32 top_left = near(glyph.left(), 0, upper), top_right = near(glyph.right(), 0, upper),
            bottom_left = near(glyph.left(), lower, height - 1), bottom_right = near(glyph.right(), lower, height - 1);
  if (top_left > 20) return refuse();
  const i32 uneven = std::abs(top_left - bottom_right);
  // Rows and columns are compared by how far their shares of one and of two runs differ. With 40
  // and 50 for columns and 50 and 45 for rows, the differences are 10 and 5, so the sign is even.
  // The limits for the corners depend on this.
  const bool is_even =
      std::abs(std::abs(columns.share[1] - rows.share[1]) - std::abs(columns.share[2] - rows.share[2])) < 6;
  if (is_even ? bottom_right > 25 || uneven > 7 || top_right > 10 || bottom_left > 10
              : bottom_right > 20 || top_right > 5 || bottom_left > 5 || uneven >= 11)
    return refuse();

  // How far a side draws back between its ends. The end points are left out, as the corners have
  // been tested already.
  const auto bulge = [&](const POINT_CHAIN& side) {
    return side.count < 3 ? 0 : percent_of(range_max(side.y, 1, side.segs() - 1), width);
  };
  const i32 left = bulge(glyph.left().fit), right = bulge(glyph.right().fit), apart = std::abs(left - right);
  if (left > 35 || right > 35 || apart > 20) return refuse();
  // Sides of 8 and 20 percent pass, though they are 12 apart; 8 and 21 do not, because the larger
  // one is over 20.
  return apart > 10 && (std::min(left, right) > 10 || std::max(left, right) > 20) ? refuse() : accept('o');
}

VERDICT test_bays_of_currency(const GLYPH_VIEWS& glyph) {
  const auto depth = [](const EDGE_PROFILE& side) { return percent_of(deepest_of(side.notch), side.range); };
  const i32 left = depth(glyph.left()), right = depth(glyph.right()), top = depth(glyph.top()),
            bottom = depth(glyph.bottom());
  const i32 across = std::abs(left - right), along = std::abs(top - bottom);
  // Opposite sides are compared first, then the two differences with each other. Left 12 and right
  // 4 with equal top and bottom give 8 as `uneven`.
  const i32 deepest = std::max({left, right, top, bottom}),
            uneven = std::max({across, along, std::abs(across - along)});
  return deepest > 25 || uneven > 20 || (deepest > 20 && uneven > 10) ? refuse() : accept('o');
}

// Where the sides begin and end that lie near the edges.
VERDICT test_sides_of_currency(const GLYPH_VIEWS& glyph) {
  const POINT_CHAIN &left = glyph.left().fit, &right = glyph.right().fit;
  const i32 width = glyph.width(), height = glyph.height(), near = glyph.columns(13);
  // Only the points near the right border count: `from` and `to` are the rows where they begin and
  // end. The left side is then asked to stay near its border down to at least 75 percent of the
  // height.
  const i32 from = percent_of(point_of(right, first_index_at_most(right.y, 0, right.segs(), near)).x, height),
            to = percent_of(point_of(right, last_index_at_most(right.y, 0, right.segs(), near)).x, height);
  if (from > 15) return refuse();
  if (percent_of(point_of(left, last_index_at_most(left.y, 0, left.segs(), near)).x, height) < 75) return refuse();
  const i32 last_row = percent_of(std::max(last_index_at_most(glyph.left().sample, 0, height - 1, 1), 0), height);
  if (to > 35 && deepest_of(glyph.top().notch) == 0 && last_row < 85) return refuse();
  if (to < 70 && chain_mean_angle(right, chain_last_x_at_most(right, height / 2), right.segs()) > 25) return refuse();

  const auto& below = glyph.bottom().sample;
  const auto& above = glyph.top().sample;
  // A search that found nothing counts as place 0, the left border.
  const auto place = [&](i32 column) { return percent_of(std::max(column, 0), width); };
  const i32 last_below = last_index_at_most(below, 0, width - 1, 1),
            last_above = last_index_at_most(above, 0, width - 1, 1);
  // The deepest blank in a strip of columns that ends at `column`: it shows whether the edge has a
  // dent just before its last ink.
  const auto rise = [&](const auto& side, i32 column) {
    return percent_of(range_max(side, std::max(column - glyph.columns(19), 0), column), height);
  };
  const i32 bottom_to = place(last_below), bottom_from = place(first_index_at_most(below, 0, width - 1, 1));
  const i32 top_to = place(last_above), top_from = place(first_index_at_most(above, 0, width - 1, 1));
  if (bottom_to < 75 && rise(below, last_below) < 10 && rise(above, last_above) < 10) return refuse();
  // The gaps between the arms are measured only if a row near the top cuts just two strokes; the
  // condition also keeps that row in the upper half.
  if (const i32 row = glyph.rows(19); row < height - row && glyph.upright.runs.runs[row] == 2) {
    struct GAP {
      i32 width = 0, depth = 0;  // percent
    };
    const auto gap_of = [&](const POINT_CHAIN& notch) {
      const i32 at = chain_peak_point(notch);
      // The gap runs from the last point before its deepest one to the first point after it where
      // the depth is at most one pixel.
      const MEASURE start = point_of(notch, last_index_at_most(notch.y, 0, at, 1)).x,
                    end = point_of(notch, first_index_at_most(notch.y, at, notch.segs(), 1)).x;
      return GAP{percent_of(end - start, width), percent_of(notch.y[at], height)};
    };
    const GAP bottom = gap_of(glyph.bottom().notch), top = gap_of(glyph.top().notch);
    if (std::max(bottom.width, top.width) < 55 && bottom.depth >= 16 && top.depth > 15) return refuse();
  }
  // The spans of ink along top and bottom are compared. If both end early, they may not both begin
  // at the left border; if they end far to the right, they may not begin too late.
  if (bottom_to < 85 && top_to < 85) {
    if (bottom_from < 5 && top_from < 5) return refuse();
  } else if ((std::min(bottom_to, top_to) >= 95 && std::min(bottom_from, top_from) > 10) ||
             (top_to >= 93 && top_from > 25)) {
    return refuse();
  }
  if (!is_outside(top_to, 71, 79) && top_from < 7) return refuse();
  // Only a sign whose top and bottom both stretch over nearly the whole width could be a frame, so
  // the others are accepted here.
  if (bottom_to <= 80 || bottom_from >= 15 || top_to <= 80 || top_from >= 15) return accept('o');

  // Four long straight sides are a frame.
  const auto is_frame_side = [](const EDGE_PROFILE& side) {
    const i32 longest = chain_longest_step(side.fit);
    return percent_of(side.fit.dx[longest], side.count) >= 56 && std::abs(side.fit.angle[longest]) <= 4;
  };
  return is_frame_side(glyph.left()) && is_frame_side(glyph.right()) && is_frame_side(glyph.top()) &&
                 is_frame_side(glyph.bottom()) && glyph.upright.runs.share[2] > 55
             ? refuse()
             : accept('o');
}

// --- ¥ ---

// A bar that crosses the stem.
struct BAR_OF_YEN {
  // One peak of the row ink. bars_of_yen sets the first four by position and leaves `turn` at 0
  // unless the left side goes in just there.
  i32 row = 0, place = 0;  // percent of the height
  i32 ink = 0, share = 0;  // pixels, percent of the width
  i32 turn = 0;            // of the left side there
};

// The fork above, seen from the top.
VERDICT test_fork_of_yen(const GLYPH_VIEWS& glyph, GLYPH_PLACE& ground) {
  const POINT_CHAIN &top = glyph.top().fit, &dips = glyph.top().notch;
  const POINT_CHAIN &left = glyph.left().fit, &right = glyph.right().fit;
  const i32 width = glyph.width(), height = glyph.height();
  if (chain_peaks(dips).count != 1) return refuse();
  const i32 fork = chain_peak_point(dips);
  const FEET feet = chain_peak_feet(dips, fork);
  const i32 from = percent_of(dips.x[feet.left], width), to = percent_of(dips.x[feet.right], width);
  if (percent_of(dips.x[feet.right] - dips.x[feet.left], width) < 12 || from > 66 || to < 48) return refuse();
  // `row` is the depth of the dip itself, while `top.y` also counts the blank rows above the rim.
  // Their difference is the row of the rim: 14 - 12 gives 2.
  ground = {dips.y[fork], dips.x[fork]};
  if (is_outside(percent_of(ground.row, height), 12, 46) || is_outside(percent_of(ground.column, width), 24, 70))
    return refuse();
  const auto deepest = [&](const POINT_CHAIN& side) {
    return range_max(side.y, chain_first_x_at_least(side, top.y[fork] - ground.row),
                     chain_last_x_at_most(side, top.y[fork]));
  };
  // From the rim down to the ground neither side may come in as far as the ground's column, or an
  // arm would be missing.
  if (deepest(left) >= ground.column || deepest(right) > width - ground.column) return refuse();
  if (percent_of(first_index_at_most(glyph.right().sample, 0, height - 1, 2), height) > 7) return refuse();
  const i32 wide = glyph.columns(38);
  if (steep_step_max(right, height / 4) > wide && steep_step_max(left, height / 4) < wide) return refuse();
  return left.dx[0] > glyph.rows(15) && left.angle[0] < -30 ? refuse() : accept('Y');
}

std::vector<BAR_OF_YEN> bars_of_yen(const GLYPH_VIEWS& glyph, i32 fork) {
  const POINT_CHAIN &ink = glyph.row_ink(), &left = glyph.left().fit, &bays = glyph.left().notch;
  const i32 width = glyph.width(), height = glyph.height();
  i32 bay_place = -1;
  if (const PEAKS found = chain_peaks(bays); found.count) {
    // The place of the first bay on the left comes from the raw samples, at the deepest row from
    // the bay to its lower foot. If that range is empty, the point of the bay is used.
    const i32 row =
        range_argmax_last(glyph.left().sample, bays.x[found[0]], bays.x[chain_peak_feet(bays, found[0]).right] - 1);
    bay_place = percent_of(row < 0 ? bays.x[found[0]] : row, height);
  }
  const i32 below_fork = percent_of(fork + 1, height), beside_fork = GLYPH_VIEWS::part_of(percent_of(fork, height), 96);
  std::vector<BAR_OF_YEN> bars;
  i32 widest = 0;
  for (const i32 peak : chain_peaks(ink)) {
    BAR_OF_YEN bar{ink.x[peak], percent_of(ink.x[peak], height), ink.y[peak], percent_of(ink.y[peak], width)};
    // Bars lie above 76 percent of the height. One that is not below the fork counts only if the
    // left side has a bay and the bar lies under it, so that full rows in the arms are not taken
    // for bars.
    if (bar.place >= 76 ||
        (bar.place <= below_fork && (bay_place < 0 || bar.place <= beside_fork || bar.place <= bay_place)))
      continue;
    const i32 from = chain_first_x_at_least(left, bar.row - 3), end = std::min(bar.row + glyph.rows(32), height);
    i32 to = from;
    while (to < left.segs() && left.x[to + 1] < end) ++to;
    // The turn is read where the left side goes in most steeply, from three rows above the bar to
    // some way below it.
    if (const i32 steepest = range_argmax(left.angle, from, to); steepest >= 0 && left.angle[steepest] > 0)
      bar.turn = left.turn[steepest];
    widest = std::max(widest, bar.share);
    bars.push_back(bar);
  }
  // This has to wait until all peaks are seen, as the limit depends on the widest bar. Bars much
  // shorter than that are dropped.
  std::erase_if(bars, [&](const BAR_OF_YEN& bar) { return bar.share <= GLYPH_VIEWS::part_of(widest, 102); });
  return bars;
}

}  // namespace

VERDICT verify_code_8c(const GLYPH_VIEWS& glyph) {
  constexpr i32 POUND = 0x8C;
  const POINT_CHAIN &left = glyph.left().fit, &top = glyph.top().fit, &ink = glyph.row_ink();
  const POINT_CHAIN &notch = glyph.left().notch, &columns = glyph.column_ink();
  const i32 width = glyph.width(), height = glyph.height();
  BAYS_OF_POUND bays;
  // Goes first, because `bays` gives the rows for the later tests.
  if (const VERDICT found = code_8c_right_notches(glyph, bays); !found.answer) return found;
  if (percent_of(left.x[turning_point(left)], height - 1) < 28) return refuse();
  const PEAKS on_left = chain_peaks(notch);
  if (is_outside(on_left.count, 1, 2)) return refuse();
  // With two bays on the left the upper one is where the bar meets the stem, so it must be shallow
  // and near the bar's row. The lower one is tested in either case.
  if (on_left.count == 2 && (percent_of(notch.y[on_left[0]], width - 1) > 23 ||
                             percent_of(std::abs(bays.bar - notch.x[on_left[0]]), height) > 15))
    return refuse();
  const i32 lower = on_left.back();
  if (percent_of(notch.x[lower], height - 1) < 47 || percent_of(left.y[lower], width - 1) > 49) return refuse();
  i32 foot = 0, gap = 0;
  if (const VERDICT bottom = code_8c_bottom_ok(glyph, foot, gap); !bottom.answer) return bottom;
  // The top must be curved without much of a slant overall: the signed mean is kept small, the
  // mean of the absolute angles large.
  if (is_outside(chain_mean_angle(top), -35, 9) || chain_mean_abs_angle(top) < 14) return refuse();
  if (percent_of(deepest_of(glyph.top().notch), height) > 9) return refuse();
  if (percent_of(foot, width) < 80 && percent_of(top.x[chain_low_point(top)], width) < 43) return refuse();
  const i32 stem = chain_peak_point(columns);
  if (percent_of(columns.y[stem], height) > 85 && percent_of(columns.x[stem], width) < 16) return refuse();
  if (const VERDICT strokes = test_strokes_of_pound(glyph, bays); !strokes.answer) return strokes;
  // From here on the form is settled, and the rest looks for one sign that the bar or the foot is
  // real. Enough rows with two runs below the bar decide at once, by their place.
  if (const RUN_SHARES rows = glyph.row_runs(bays.bar, height - 1); rows.share[2] >= 10)
    return rows.pos[2] < 30 ? refuse() : accept(POUND);
  if (gap) return accept(POUND);
  const PEAKS full = chain_peaks(ink);
  // The first full row at or below the hook is taken as the bar. If it holds over 90 percent of
  // the ink of the fullest row after it, such as 19 pixels against 20, bar and foot are alike and
  // only a strong slant lets the sign pass.
  const auto bar = std::find_if(full.begin(), full.end(), [&](i32 k) { return ink.x[k] >= bays.hook; });
  if (bar != full.end() && *bar < ink.segs() && percent_of(ink.y[*bar], range_max(ink.y, *bar + 1, ink.segs())) > 90)
    return chain_mean_angle(left) > -18 ? refuse() : accept(POUND);
  if (bays.bar_reach >= 20 || percent_of(foot, height - 1) >= 73) return accept(POUND);
  return percent_of(glyph.left()[bays.foot], glyph.right()[bays.foot]) > 38 ? refuse() : accept(POUND);
}

VERDICT verify_code_91(const GLYPH_VIEWS& glyph) {
  constexpr i32 CENT = 0x91;
  const RUN_SHARES& columns = glyph.across.runs;
  const POINT_CHAIN &right = glyph.right().fit, &bays = glyph.right().notch;
  const i32 width = glyph.width(), height = glyph.height();
  if (columns.share[4] || columns.share[3] > 35) return refuse();
  if (const VERDICT back = test_back_of_cent(glyph); !back.answer) return back;
  if (deepest_of(glyph.bottom().notch) > 1 || deepest_of(glyph.top().notch) > 1) return refuse();
  const PEAKS found = chain_peaks(bays);
  if (is_outside(found.count, 1, 2)) return refuse();
  // The lowest bay on the right is the opening of the c. It is followed both ways to where its
  // depth falls to one pixel.
  const i32 bay = found.back(), from = last_index_at_most(bays.y, 0, bay, 1),
            to = first_index_at_most(bays.y, bay, bays.segs(), 1);
  // More than two steps are needed, so that the points just inside the two ends are different and
  // give a range of rows.
  if (from < 0 || to < 0 || from >= to - 2) return refuse();
  if (is_outside(percent_of((bays.x[to] + bays.x[from]) / 2, height), 38, 58) || percent_of(right.y[bay], width) < 30)
    return refuse();
  // Either the bar shows inside the opening, as a second run in at least 75 percent of its rows,
  // or it must stand out at both the top and the bottom.
  if (glyph.row_runs(bays.x[from + 1], bays.x[to - 1]).share[2] < 75 &&
      (!code_91_end_ok(glyph, END::bottom) || !code_91_end_ok(glyph, END::top)))
    return refuse();
  return percent_of(glyph.upright.ink.sample[height - 1], width) > 23 ? refuse() : accept(CENT);
}

VERDICT verify_code_f2(const GLYPH_VIEWS& glyph) {
  constexpr i32 CURRENCY = 0xF2;
  const RUN_SHARES &rows = glyph.upright.runs, &columns = glyph.across.runs;
  const auto& ink = glyph.upright.ink;
  const i32 width = glyph.width(), height = glyph.height();
  if (is_outside(percent_of(width, height), 80, 130)) return refuse();
  if (is_outside(rows.share[1], 15, 85) || rows.share[1] + rows.share[2] < 85 || rows.share[3] > 15 ||
      (rows.share[3] >= 10 && rows.share[2] < 30))
    return refuse();
  if (is_outside(columns.share[1], 15, 90) || columns.share[1] + columns.share[2] < 80 || columns.share[3] > 20 ||
      (columns.share[3] >= 10 && columns.share[2] < 40))
    return refuse();
  // The sign looks much the same from the side and from above, so rows and columns must have
  // similar shares.
  if (std::abs(columns.share[1] - rows.share[1]) > 40 || std::abs(columns.share[2] - rows.share[2]) > 40)
    return refuse();
  if (const VERDICT corners = test_corners_of_currency(glyph); !corners.answer) return corners;
  if (const VERDICT bays = test_bays_of_currency(glyph); !bays.answer) return bays;
  if (const VERDICT sides = test_sides_of_currency(glyph); !sides.answer) return sides;
  // The fuller of two neighbouring rows is used, so one thin border row does not decide.
  const auto fuller = [&](i32 a, i32 b) { return percent_of(std::max<i32>(ink_of(ink, a), ink_of(ink, b)), width); };
  const i32 top = fuller(0, 1), foot = fuller(height - 2, height - 1);
  // Refused only if all four hold: full rows at top and foot, and many more two-run rows than
  // two-run columns. Ends of 80 and 85 with shares of 60 and 35 are refused; ends of 75 and 80
  // pass, since their sum is under 161.
  return std::min(top, foot) < 71 || top + foot < 161 || rows.share[2] < 41 || rows.share[2] - columns.share[2] < 21
             ? accept(CURRENCY)
             : refuse();
}

VERDICT verify_code_f8(const GLYPH_VIEWS& glyph) {
  constexpr i32 YEN = 0xF8;
  const RUN_SHARES& rows = glyph.upright.runs;
  const auto& ink = glyph.upright.ink.sample;
  const i32 width = glyph.width(), height = glyph.height();
  // No row may be blank. The least height of four keeps the three last rows, read further down,
  // inside the sign.
  if (height < 4 || rows.share[0] || rows.share[1] < 45 || is_outside(rows.pos[1], 45, 80)) return refuse();
  if (rows.share[2] > 55 || rows.pos[2] > 33 || rows.share[3] || rows.share[4] || glyph.across.runs.share[0])
    return refuse();
  GLYPH_PLACE fork;
  if (const VERDICT found = test_fork_of_yen(glyph, fork); !found.answer) return found;
  const std::vector<BAR_OF_YEN> bars = bars_of_yen(glyph, fork.row);
  if (bars.empty()) return refuse();

  // The stem runs from the fork's ground to the foot, and the bars have their middle on it.
  const i32 foot = range_argmax_last(ink, height - 3, height - 1);
  // The line below divides by the distance between these two rows, so they must differ.
  if (foot == fork.row) return refuse();
  // The middle of the ink in that row: with width 30, 12 blank on the left and 13 on the right,
  // the ink covers columns 12 to 16 and the result is 14.
  const i32 foot_middle = glyph.left()[foot] + ((width - glyph.right()[foot] - glyph.left()[foot] - 1) >> 1);
  const i32 row =
      std::max_element(bars.begin(), bars.end(), [](const auto& a, const auto& b) { return a.ink < b.ink; })->row;
  // The stem's column in the bar's row, on the straight line from fork to foot. With the fork at
  // row 10, column 14, and the foot at row 38, column 16, row 24 gives 14 + 14 * 2 / 28 = 15.
  const i32 expected = fork.column + (row - fork.row) * (foot_middle - fork.column) / (foot - fork.row);
  const i32 middle = glyph.left()[row] + ((width - glyph.right()[row] - glyph.left()[row] - 1) >> 1);
  if (percent_of(std::abs(middle - expected), width) > 25) return refuse();
  // Three or more bars are enough. With one or two, they must be wide and low enough, and the left
  // side must turn outward at one of them; with one bar `first` and `last` are the same.
  if (bars.size() > 2) return accept(YEN);
  const BAR_OF_YEN &first = bars.front(), &last = bars.back();
  if (std::max(first.share, last.share) < 48 || first.place < (bars.size() == 1 ? 30 : 22)) return refuse();
  return first.turn < 1 && last.turn < 1 ? refuse() : accept(YEN);
}

}  // namespace zenk
