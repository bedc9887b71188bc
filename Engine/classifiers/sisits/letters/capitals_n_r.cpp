// The rules of N and R.
#include "Engine/classifiers/sisits/letters/capitals.h"
#include "Engine/classifiers/sisits/letters/letter_verifiers.h"

namespace zenk {
namespace {

// --- N ---

// The only bay deeper than two pixels; -1: there is none, or more.
i32 only_bay(const POINT_CHAIN& bays) {
  i32 only = -1, deep = 0;
  for (const i32 bay : chain_peaks(bays))
    if (bays.y[bay] > 2) only = bay, ++deep;
  return deep == 1 ? only : -1;
}

// The paper on one side of the diagonal, from its mouth on.
struct TRIANGLE {
  // Filled in stages: at comes from only_bay, then from, to and width from measure, and the slope
  // last. Nothing may read from or to before measure has returned true.
  i32 from = -1, at = -1, to = -1;  // points
  i32 width = 0;                    // columns
  i32 slope = 0;                    // of the diagonal's edge
};

// Whether more of its edge is steep than level.
bool is_steep(const POINT_CHAIN& bays, const TRIANGLE& part) {
  // Counts columns, not steps. Up to 40 percent may be flatter than 31 degrees: 3 of 10 columns
  // pass, 5 of 10 refuse.
  i32 level = 0, all = 0;
  for (i32 k = part.from; k < part.to; ++k) {
    all += bays.dx[k];
    if (std::abs(bays.angle[k]) < 31) level += bays.dx[k];
  }
  return percent_of(level, all) <= 40;
}

// Compares the two triangles of paper beside the diagonal, one open below and one open above.
// Their edges on the diagonal are two views of the same stroke, so their widths and slopes must
// agree.
VERDICT test_diagonal_of_n(const GLYPH_VIEWS& glyph, const BROAD_PEAKS& stems, i32 slant, bool has_plain_stem) {
  const POINT_CHAIN &above = glyph.top().notch, &below = glyph.bottom().notch, &columns = glyph.column_ink();
  const POINT_CHAIN &top = glyph.top().fit, &bottom = glyph.bottom().fit;
  const i32 width = glyph.width(), height = glyph.height();
  TRIANGLE lower{.at = only_bay(below)}, upper{.at = only_bay(above)};
  if (lower.at < 0 || upper.at < 0) return refuse();
  const i32 lower_depth = percent_of(below.y[lower.at], height - 1),
            upper_depth = percent_of(above.y[upper.at], height - 1);
  // The second limit is a ratio between the depths. Lower 40 and upper 60 give 150 and pass, lower
  // 30 and upper 60 give 200 and refuse.
  if (lower_depth < 23 || upper_depth < 26 || is_outside(percent_of(upper_depth, lower_depth), 30, 170))
    return refuse();
  // The diagonal falls from the upper left to the lower right, so the bay below lies left of the
  // one above. The mirrored letter fails here.
  if (below.x[lower.at] > above.x[upper.at]) return refuse();
  // A middle peak with more than half the height in ink should be the diagonal, so it has to stand
  // between the two bays. The order checked just above makes these two columns valid limits.
  if (stems.count == 3 && columns.y[stems[1]] > height / 2) {
    const i32 column = columns.x[stems[1]];
    if (column > width / 3 && column < 2 * width / 3 && is_outside(column, below.x[lower.at], above.x[upper.at]))
      return refuse();
  }
  // The triangles overlap in height by this many rows: with height 40, depths 26 and 24 give 10.
  // Such rows should cut both stems and the diagonal, so some must show three strokes.
  if (bottom.y[lower.at] - height + top.y[upper.at] > 3 && glyph.upright.runs.share[3] < 1) return refuse();

  // Walks from the deepest point to the nearest points on each side that are at most 2 deep. It
  // fails if one is missing or is the deepest point itself, as there would be no edge to measure.
  const auto measure = [](const POINT_CHAIN& bays, TRIANGLE& part) {
    part.from = last_index_at_most(bays.y, 0, part.at, 2),
    part.to = first_index_at_most(bays.y, part.at, bays.segs(), 2);
    if (part.from < 0 || part.to < 0 || part.from == part.at || part.to == part.at) return false;
    part.width = bays.x[part.to] - bays.x[part.from];
    return true;
  };
  if (!measure(above, upper) || !measure(below, lower)) return refuse();
  // The step before the mouth is the top of the left stem, and the test of from keeps the index
  // valid. More than 47 percent of the width is too broad for it.
  if (upper.from > 0 && percent_of(top.dx[upper.from - 1], width - 1) > 47) return refuse();
  if (std::abs(upper.width - lower.width) > width / 4 + 1) return refuse();

  const i32 few = std::min(glyph.columns(26), 4);
  // A level piece right at the deepest point means a blunt end where the diagonal should meet the
  // stem in a corner.
  if (bottom.angle[lower.at] > -20 && bottom.dx[lower.at] >= few) return refuse();
  // Seen from below, the paper gets shallower along the diagonal, so the slope is negative. It may
  // lie from -82 to -38.
  lower.slope = chain_angle(bottom, lower.at, lower.to);
  if (std::abs(lower.slope + 60) > 22 || !is_steep(below, lower) || !is_steep(above, upper)) return refuse();
  if (bottom.angle[lower.at - 1] < 20 && bottom.dx[lower.at - 1] >= upper.width) return refuse();
  // The other wall of the lower triangle is the left stem and has to be steep.
  if (chain_angle(bottom, lower.from, lower.at) < 60) return refuse();
  if (top.angle[upper.at - 1] < 20 && top.dx[upper.at - 1] >= upper.width) return refuse();
  upper.slope = chain_angle(top, upper.from, upper.at);
  // From above the same diagonal makes the paper deeper, so this slope is positive, from 37 to 83.
  if (std::abs(upper.slope - 60) > 23) return refuse();
  if (top.angle[upper.at] >= -19 && top.dx[upper.at] >= upper.width) return refuse();
  // The right stem must be steep too, and the two views of the diagonal must nearly cancel: -62
  // and 58 give -4, well within 18.
  if (chain_angle(top, upper.at, upper.to) > -60 || std::abs(lower.slope + upper.slope) > 18) return refuse();
  // Serifs or a slant change the mean angles of the bays, so the last test is kept for upright
  // letters with a plain stem.
  if (!has_plain_stem || std::abs(slant) >= 4) return accept('N');
  // A notch with two equal walls has a mean angle near 0. Here each bay must lean, with one wall
  // along the stem and the other along the diagonal.
  const bool leans =
      chain_mean_angle(top, upper.from, upper.to) >= 10 && chain_mean_angle(bottom, lower.from, lower.to) < -9;
  return leans ? accept('N') : refuse();
}

// --- R ---

// Where the bowl's lower edge meets the leg, on the right.
struct WAIST {
  i32 at = 0;  // point; the last one when the side shows no waist
  i32 row = 0;
  bool is_there = false;
};

// A side without a waist is not refused here. It gets half the height as its row, which later
// tests still use, and test_stem_of_r then applies other rules to it.
VERDICT find_waist_of_r(const GLYPH_VIEWS& glyph, WAIST& waist) {
  const POINT_CHAIN& right = glyph.right().fit;
  const i32 height = glyph.height();
  // The first inner point where the edge stops bending inwards is taken as the waist.
  waist.at = first_index_at_most(right.turn, 1, right.segs() - 1, 0);
  waist.is_there = waist.at >= 0, waist.row = height / 2;
  if (!waist.is_there) {
    waist.at = std::max(right.segs(), 1);
    return accept('R');
  }
  const i32 depth = right.y[waist.at];
  // Both ends walk over the rows of equal depth and stop one row outside. If rows 14 to 17 are
  // equal they stop at 13 and 18, which makes 4 rows and a waist at row 15.
  i32 above = right.x[waist.at], below = above;
  while (above > 0 && glyph.right()[above] == depth) --above;
  while (below < height && glyph.right()[below] == depth) ++below;
  // A waist this long is a straight side. With height 40 the limit is 2053 / 128 = 16 rows.
  if (below - above - 1 >= (51 * height + 13) / 128) return refuse();
  waist.row = (above + below) / 2;
  if (is_outside(waist.row, glyph.rows(45), glyph.rows(90))) return refuse();
  // If a short level piece follows the waist, the angle is taken from the step after it. Added to
  // the index, the flag counts as 0 or 1.
  const bool is_flat = right.y[waist.at + 1] == depth && right.dx[waist.at] < glyph.rows(19);
  return right.angle[waist.at + is_flat] < -70 ? refuse() : accept('R');
}

// Gives back the angle of the stem and whether the left side shows serifs. The angle is needed by
// test_gap_of_r and for the slant, so this has to run before both.
VERDICT test_stem_of_r(const GLYPH_VIEWS& glyph, const WAIST& waist, i32& angle, bool& has_serif) {
  const POINT_CHAIN &left = glyph.left().fit, &bays = glyph.left().notch, &right = glyph.right().fit;
  const i32 width = glyph.width(), height = glyph.height();
  const RUN stem = chain_straight_run(left, ANY_ANGLE, 15, true);
  const i32 length = percent_of(stem.length, height);
  angle = chain_angle(left, stem.start, stem.end);
  const i32 bay = chain_peak_point(bays);
  const FEET feet = chain_peak_feet(bays, bay);
  if (chain_mean_abs_angle(bays, feet.left, feet.right) > 22) return refuse();
  has_serif = angle >= -5 && percent_of(bays.y[bay], width - 1) > 12;
  // With a waist the right side must show a bowl. Without one it is nearly straight, and the rules
  // further down ask for two long parallel edges instead.
  if (waist.is_there) {
    if (length < 36 || is_outside(angle, -30, 10) || waist.at < 2) return refuse();
    const i32 start = std::max(chain_last_x_at_most(right, 1), 0);
    // The chord from the top of the bowl to the waist. An edge that stays within 13 degrees of it
    // on average is a straight line, not a bowl.
    const i32 chord = int_atan_deg(right.x[waist.at], right.y[waist.at] - right.y[start]);
    if (chain_mean_angle_dev(right, start, waist.at, chord) < 13) return refuse();
    return right.angle[waist.at - 1] < 0 ? refuse() : accept('R');
  }
  if (glyph.upright.runs.share[3] > 5 || glyph.across.runs.share[3] > 5) return refuse();
  const RUN edge = chain_straight_run(right, ANY_ANGLE, 15, true);
  const i32 beside = chain_angle(right, edge.start, edge.end);
  // Paper angles of parallel edges have opposite signs, so the sum is compared: stem -8 and right
  // edge 10 give 2 and pass.
  if (percent_of(edge.length, height) < 70 || length < 70 || std::abs(beside + angle) > 10) return refuse();
  return is_outside(angle, -30, 10) || is_outside(beside, -10, 30) ? refuse() : accept('R');
}

// The gap between stem and leg, from below.
VERDICT test_gap_of_r(const GLYPH_VIEWS& glyph, const WAIST& waist, i32 stem) {
  // Judges the paper between stem and leg mostly against the rows below the waist, so it depends
  // on the row that find_waist_of_r has set, also when that is just half the height.
  const POINT_CHAIN &right = glyph.right().fit, &right_bays = glyph.right().notch;
  const POINT_CHAIN &top = glyph.top().fit, &bottom = glyph.bottom().fit, &gaps = glyph.bottom().notch;
  const RUN_PROFILE& columns = glyph.across.runs;
  const i32 width = glyph.width(), height = glyph.height(), below = height - waist.row;
  const PEAKS dips = chain_peaks(glyph.top().notch), found = chain_peaks(gaps);
  if (dips.count > 1 || found.count != 1) return refuse();
  // One dip in the upper edge is tolerated if it reaches down to the waist and lies more than 2
  // rows deeper than its notch alone accounts for.
  if (dips.count && (top.y[dips[0]] < right.x[waist.at] || top.y[dips[0]] <= glyph.top().notch.y[dips[0]] + 2))
    return refuse();
  const i32 gap = found[0], depth = gaps.y[gap];
  // The gap must take up enough of the height below the waist, and it must open at the foot of the
  // letter: the two depths may differ by 3 rows at most.
  if (bottom.y[gap] < GLYPH_VIEWS::part_of(below, 51) || depth < bottom.y[gap] - 3) return refuse();
  const i32 foot = chain_last_y_at_most(bottom, 1);
  if (foot >= 0 && foot < bottom.segs() && percent_of(bottom.x[foot], width) < 88 &&
      chain_turns_nonneg(bottom, foot, bottom.segs()) &&
      !is_outside(chain_mean_angle(bottom, foot, bottom.segs()), 21, 54)) {
    // The lowest point of the right side that does not bend inwards. If there is none, the first
    // point stands in so that the index stays valid.
    const i32 last = std::max(last_index_at_most(right.turn, 1, right.segs() - 1, 0), 0);
    if (percent_of(right.x[last], height) < 60 && !is_outside(glyph.upright.runs.share[3], 1, 19)) return refuse();
  }
  const i32 bay = chain_peak_point(right_bays), outermost = range_argmin(right.y, bay, right.segs());
  // Between the deepest bay and the tip of the leg the paper at the right must not reach the gap's
  // column, or the leg would be cut off. With width 40 and the gap at column 18 the limit is 21.
  if (outermost > bay && range_max(right.y, bay, outermost) > width - gaps.x[gap] - 1) return refuse();
  // The gap should rise steeply beside the stem. If the step up to this depth starts near the
  // foot, it needs at least 60 degrees.
  const i32 wall = first_index_at_least(gaps.y, 0, gap, GLYPH_VIEWS::part_of(below, 77));
  if (wall > 0 && gaps.angle[wall - 1] < 60 && gaps.y[wall - 1] < 2) return refuse();
  // With height 40 the limit is 3574 / 128 = 27 rows. Gaps up to that depth are done, and the
  // tests below are for deeper ones.
  if (depth <= (90 * height - 26) / 128) return accept('R');

  // A gap that reaches up to the top: the bowl is open.
  if (const PEAKS on_right = chain_peaks(right_bays); on_right.count == 1) {
    const i32 start = first_index_at_least(gaps.y, 0, gap, waist.row);
    if (start < 0 || (gaps.x[start] > glyph.columns(32) && right.y[on_right[0]] < glyph.columns(38))) return refuse();
  }
  const FEET feet = chain_peak_feet(gaps, gap);
  if (chain_mean_angle(bottom, feet.left, feet.right) + stem > -5) return refuse();
  // Going right from the gap, the first column with three strokes must follow one with two, so
  // that the strokes are added one at a time.
  const i32 bars = first_index_at_least(columns.runs, gaps.x[gap], width - 1, 3);
  return bars > 0 && columns.runs[bars - 1] != 2 ? refuse() : accept('R');
}

// Call this only if the waist is there. Otherwise waist.at is the last point, and the step after
// it does not exist.
VERDICT test_leg_of_r(const GLYPH_VIEWS& glyph, const WAIST& waist) {
  const POINT_CHAIN& right = glyph.right().fit;
  const i32 width = glyph.width(), height = glyph.height();
  i32 at = waist.at;
  // A short level piece at the waist still belongs to it, so the leg starts behind it.
  if (right.y[at + 1] == right.y[at] && right.dx[at] < glyph.rows(26)) ++at;
  if (right.x[at] > (96 * height - 32) / 128) return refuse();
  const POINT last = point_of(right, right.segs() - 1);
  // A last step that is nearly level across the letter and under 3 rows high is the underside of
  // the foot. It is left out of the leg.
  const i32 end = right.segs() - (last.angle > 80 && last.dx < 3);
  const RUN_SHARES below = glyph.row_runs(waist.row, height - 2);
  // An edge that never turns back outwards may close like a second bowl. It refuses if its
  // outermost point lies too high, the edge then draws in by more than 11 degrees, and few rows
  // show three strokes.
  if (chain_turns_nonneg(right, at, end)) {
    const i32 outermost = range_argmin(right.y, at, end);
    const i32 low = GLYPH_VIEWS::part_of(right.x[end] - waist.row, 77) + waist.row;
    if (outermost >= 0 && right.x[outermost] < low && chain_mean_angle(right, outermost, end) > 11 &&
        below.share[3] < 25)
      return refuse();
  } else if (below.share[2] < 20) {
    return refuse();
  }
  // Starts in the paper just right of the ink at the waist and goes up to the right. If it ends
  // more than a row higher and still inside the right outline, paper leads from the waist into the
  // bowl.
  const GLYPH_PLACE end_of_paper =
      bitmap_diagonal_probe(glyph.upright, {waist.row, width - right.y[at]}, WAY_UP::up, WAY_SIDE::right);
  return end_of_paper.row < waist.row - 1 && end_of_paper.column < width - glyph.right()[end_of_paper.row] - 1
             ? refuse()
             : accept('R');
}

}  // namespace

// Checks the shares and both outer sides first and the diagonal after that. Slant and style have
// to be set before test_diagonal_of_n, which takes both.
VERDICT verify_cap_n(const GLYPH_VIEWS& glyph) {
  const RUN_SHARES &rows = glyph.upright.runs, &columns = glyph.across.runs;
  const POINT_CHAIN &left = glyph.left().fit, &right = glyph.right().fit, &ink = glyph.row_ink();
  const i32 width = glyph.width(), height = glyph.height();
  if (rows.share[0] || columns.share[0] || rows.share[4] || columns.share[4]) return refuse();
  if (rows.share[1] > 50 || columns.share[3] > 15 || rows.share[2] < 20) return refuse();
  // Written as distances, these are bands: rows.pos[2] may lie from 36 to 70 and columns.pos[1]
  // from 41 to 75.
  if (std::abs(53 - rows.pos[2]) > 17 || columns.share[1] < 25 || std::abs(58 - columns.pos[1]) > 17) return refuse();
  if (percent_of(inner_depth(left), width - 1) > 38 || percent_of(inner_depth(right), width - 1) > 35) return refuse();
  const RUN on_left = chain_straight_run(left, ANY_ANGLE, 10, true),
            on_right = chain_straight_run(right, ANY_ANGLE, 10, true);
  const i32 left_length = percent_of(on_left.length, height - 1),
            right_length = percent_of(on_right.length, height - 1);
  // One long straight side is enough, so the other may be broken up by serifs.
  if (left_length < 50 && right_length < 50) return refuse();

  // The paper on both sides together does not grow along the letter.
  std::array<i32, GLYPH_SIDE> paper{};
  // A slant takes from one side what it adds to the other, so it cancels out in the sum. What is
  // left shows a letter that gets wider or narrower.
  for (i32 row = 0; row < height; ++row) paper[row] = glyph.left()[row] + glyph.right()[row];
  const i32 least = range_min(paper, 0, height - 1);
  // Taking off the least value makes the profile start at 0, and the upper limit keeps it within
  // the width passed to profile_fit.
  for (i32 row = 0; row < height; ++row) paper[row] = std::min(paper[row] - least, width);
  POINT_CHAIN both;
  profile_fit(std::span(paper).first(height), width, both);
  // The mean is taken over about the middle third, which keeps serifs at the top and the foot out
  // of it.
  if (std::abs(chain_mean_angle(both, chain_last_x_at_most(both, height / 3),
                                chain_first_x_at_least(both, 2 * height / 3))) > 15)
    return refuse();

  const i32 left_angle = chain_angle(left, on_left.start, on_left.end);
  const i32 right_angle = chain_angle(right, on_right.start, on_right.end);
  SHAPE_TEST_OUT shape{.slant = (right_angle - left_angle) >> 1};
  // When both sides are long and straight they must be parallel. As the signs are opposite, that
  // means a sum near 0.
  if (left_length >= 71 && right_length >= 71 && std::abs(right_angle + left_angle) > 10) return refuse();
  // Hardly any paper in the bays of the left side means a stem without serifs. This also decides
  // whether the stricter test at the end of test_diagonal_of_n applies.
  if (percent_of(chain_area_all(glyph.left().notch), height * width) < 1) shape.style = SHAPE_TEST_OUT::SANS;
  const i32 near = first_index_at_most(glyph.left().sample, 0, height - 1, 2);
  // The left side comes near the edge only some way down. The part above that row may differ from
  // the stem by 25 degrees on average, or the corner is cut away too much.
  if (!is_outside(percent_of(near, height), 11, 49) &&
      chain_mean_angle_dev(left, 0, chain_first_x_at_least(left, near), left_angle) > 25)
    return refuse();
  // The two bands are nearly mirrored, because a slant to the right makes the left angle negative
  // and the right one positive.
  if (is_outside(chain_mean_angle(left), -20, 15) || chain_mean_abs_angle(left) > 30) return refuse();
  if (is_outside(chain_mean_angle(right), -5, 25) || chain_mean_abs_angle(right) > 25) return refuse();
  const BROAD_PEAKS stems = chain_count_peaks(glyph.column_ink(), 2);
  const auto is_full = [&](i32 k) { return height - glyph.column_ink().y[k] < 3; };
  // More than two columns within 2 pixels of the full height, together with many rows of three
  // strokes, are three upright strokes and not a diagonal.
  if (std::count_if(stems.begin(), stems.end(), is_full) > 2 && rows.share[3] > 35) return refuse();
  if (const VERDICT found = test_diagonal_of_n(glyph, stems, shape.slant, shape.style == SHAPE_TEST_OUT::SANS);
      !found.answer)
    return found;

  const i32 from = chain_first_x_at_least(ink, (height + 2) / 4), to = chain_last_x_at_most(ink, glyph.rows(96));
  if (const i32 bar = range_argmax(ink.y, from, to); from < to && bar > 0) {
    const i32 high = glyph.rows(26);
    // A sharp spike in the row ink, up and down by more than this amount, is a level bar between
    // the stems. The test of bar > 0 protects the read of the step before it.
    if (-ink.dy[bar] > high && ink.turn[bar] < -120 && ink.dy[bar - 1] > high) return refuse();
  }
  // The left profile of the whole glyph ends at the left stem. Cutting off that half shows the
  // paper between the middle and the next stroke, and the profile has to be made anew for the
  // copy.
  GLYPH_PROFILES half = glyph_copy_rect(glyph.upright, 0, width / 2, height - 1, width - 1);
  edge_profile_left(half);
  const POINT_CHAIN& edge = half.left.fit;
  const i32 last = std::max(chain_last_y_at_most(edge, 1), 0), place = percent_of(edge.x[last], width);
  return place >= 56 && place < 70 && edge.angle[last] > 70 ? refuse() : accept('N', shape);
}

// The waist is found first because it divides the letter: bowl tests use the rows above it, gap
// and leg tests the rows below.
VERDICT verify_cap_r(const GLYPH_VIEWS& glyph) {
  const RUN_SHARES& rows = glyph.upright.runs;
  const POINT_CHAIN& right = glyph.right().fit;
  const i32 width = glyph.width(), height = glyph.height();
  if (rows.share[1] >= 60 || rows.share[2] < 43 || is_outside(rows.pos[2], 31, 67) || rows.share[3] >= 40)
    return refuse();
  if (glyph.across.runs.share[4] >= 10 || percent_of(width, height) > 140) return refuse();
  WAIST waist;
  if (const VERDICT found = find_waist_of_r(glyph, waist); !found.answer) return found;
  // Above the waist a row should cut the stem and the right side of the bowl, so two strokes are
  // expected and three are rare.
  const RUN_SHARES above = glyph.row_runs(0, waist.row - 1);
  if (above.share[2] < 20 || above.share[3] > 9) return refuse();
  const i32 end = waist.is_there ? waist.row + 1 : glyph.rows(77);
  // Limits the area to the columns the bowl reaches, so that a leg standing out further does not
  // thin the share. Columns through the bowl cut its upper and lower bar.
  const i32 reach = waist.is_there ? width - range_min(right.y, 0, waist.at) : width;
  if (run_profile_of_area(glyph.across, 0, 0, reach - 1, end).share[2] < 17) return refuse();
  if (chain_turns_nonneg(right, waist.at, right.segs())) {
    const i32 last = right.segs() - 1;
    // A very steep last step is the end of the foot and would spoil the mean, so it is dropped
    // unless it is the whole leg.
    const i32 to = waist.at != last && point_of(right, last).angle >= 81 ? last : right.segs();
    // A leg that goes outwards has a negative mean angle. One that does not must at least be
    // nearly straight.
    if (chain_mean_angle(right, waist.at, to) > -5 && chain_mean_abs_angle(right, waist.at, to) > 15) return refuse();
    const i32 outermost = range_argmin(right.y, waist.at, right.segs());
    const POINT at = point_of(right, outermost);
    // Looks for a corner at the outermost point well above the foot, followed by a turn the other
    // way. The bound on outermost makes sure that a next point exists.
    if (at.x < glyph.rows(102) && at.turn >= 81 && outermost < last + 1 && point_of(right, outermost + 1).turn < 0)
      return refuse();
  }
  i32 angle = 0;
  bool has_serif = false;
  if (const VERDICT stem = test_stem_of_r(glyph, waist, angle, has_serif); !stem.answer) return stem;
  if (const VERDICT gap = test_gap_of_r(glyph, waist, angle); !gap.answer) return gap;
  // Without a waist there is no point where a leg begins, so this test is left out.
  if (waist.is_there)
    if (const VERDICT leg = test_leg_of_r(glyph, waist); !leg.answer) return leg;
  SHAPE_TEST_OUT shape{.slant = -angle};
  if (has_serif) shape.style = SHAPE_TEST_OUT::SERIF;
  // Comes second on purpose of order: a stem edge of 91 or more replaces the serif style set just
  // before, while verify_cap_f lets serifs win.
  if (glyph.stem_edge() >= 91) shape.style = SHAPE_TEST_OUT::SANS;
  return accept('R', shape);
}

}  // namespace zenk
