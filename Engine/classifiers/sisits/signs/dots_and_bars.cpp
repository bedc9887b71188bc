// The rules of ! : ; and =, which are two parts above each other.
#include "Engine/classifiers/sisits/signs/sign_verifiers.h"

namespace zenk {
namespace {

// Rows of the upper part, and the first row of the lower one.
struct TWO_PARTS {
  // `upper` is also the first row after the upper part, so `lower` - `upper` is the height of the
  // gap.
  i32 upper = 0, lower = 0;
};
// Looks for blank rows, where the left depth equals the full width. Returns nothing when the parts
// are joined, or when the blank shows just at the first point and the row profile has none.
std::optional<TWO_PARTS> find_parts(const GLYPH_VIEWS& glyph) {
  const EDGE_PROFILE& left = glyph.left();
  const POINT_CHAIN& fit = left.fit;
  const i32 width = glyph.width(), height = glyph.height();
  const RUN_SHARES& rows = glyph.upright.runs;
  const i32 first = first_index_at_least(fit.y, 0, fit.segs(), width);
  if (first < 1 && !rows.share[0]) return {};
  TWO_PARTS parts;
  // This is a rough place inside the gap, which the loops then widen to its borders. With height
  // 20 and blank rows 12 to 14, a position of 65 percent gives row 13, and the result is 12 and
  // 15.
  parts.upper = parts.lower = rows.pos[0] * height / 100;
  if (first >= 1) parts = {fit.x[first], fit.x[last_index_at_least(fit.y, 0, fit.segs(), width)]};
  while (parts.upper > 0 && left[parts.upper - 1] == width) --parts.upper;
  while (parts.lower < height - 1 && left[parts.lower] == width) ++parts.lower;
  return parts;
}

i32 width_until(const GLYPH_VIEWS& glyph, i32 row) {
  // The smallest depth on each side is taken over all points of the part, so the result is its
  // full extent and not the width of one row.
  const auto reach = [&](const POINT_CHAIN& side) { return range_min(side.y, 0, chain_last_x_at_most(side, row)); };
  return glyph.width() - reach(glyph.left().fit) - reach(glyph.right().fit);
}
i32 width_from(const GLYPH_VIEWS& glyph, i32 row) {
  const auto reach = [&](const POINT_CHAIN& side) {
    return range_min(side.y, chain_first_x_at_least(side, row), side.segs());
  };
  return glyph.width() - reach(glyph.left().fit) - reach(glyph.right().fit);
}
// `to` is exclusive, so a part can be given as its first row and the first row after it.
i32 ink_between(const GLYPH_VIEWS& glyph, i32 from, i32 to) {
  return range_sum(glyph.upright.ink.sample, from, to - 1);
}

// The bar of an exclamation mark gets no wider downwards. `most`: how far a side may turn out.
bool widens(const POINT_CHAIN& side, i32 end, i32 most, i32 height) {
  // Looks at the sharpest outward bend within the bar. It counts if it is strong in itself, if the
  // step after it moves the side by more than 2, or if it lies low on the bar.
  const i32 k = range_argmin(side.turn, 1, end - 1);
  if (k < 0 || side.turn[k] >= most) return false;
  return side.turn[k] < -50 || std::abs(side.dy[k]) > 2 || side.x[k] > GLYPH_VIEWS::part_of(height, 83);
}

}  // namespace

VERDICT verify_exclam(const GLYPH_VIEWS& glyph) {
  const RUN_SHARES& rows = glyph.upright.runs;
  const POINT_CHAIN &left = glyph.left().fit, &right = glyph.right().fit;
  const i32 width = glyph.width(), height = glyph.height();
  if (rows.share[2] + rows.share[3] + rows.share[4] || rows.share[1] < 60) return refuse();
  if (chain_mean_abs_angle(left) > 27) return refuse();
  const auto parts = find_parts(glyph);
  if (!parts) return refuse();
  const i32 bar = parts->upper, start = parts->lower, dot = height - start, gap = start - bar;
  const i32 dot_width = width_from(glyph, start);
  const i32 left_end = chain_last_x_at_most(left, bar), right_end = chain_last_x_at_most(right, bar);
  if (left_end < 1 || right_end < 1) return refuse();
  if (widens(left, left_end, -30, bar) || widens(right, right_end, -35, bar)) return refuse();
  // Takes the angle of the longest step of each side. Leaning gives opposite signs that cancel,
  // while tapering adds up: 10 and -10 pass, 20 and 20 make 40 and are refused.
  const auto slope = [](const POINT_CHAIN& side, i32 end) { return side.angle[range_argmax(side.dx, 0, end - 1)]; };
  if (std::abs(slope(left, left_end) + slope(right, right_end)) > 35) return refuse();
  if (glyph.row_runs(0, bar - 2).share[0] || glyph.row_runs(start, height - 1).share[0]) return refuse();
  // The bar must be clearly taller than the dot. A bar of 30 rows, a gap of 5 and a dot of 5 by 5
  // pass this and the next test: 75 percent of the height, a square dot, a gap of 16 percent.
  if (is_outside(percent_of(bar, height), 50, 90) || dot > GLYPH_VIEWS::part_of(bar, 70)) return refuse();
  if (is_outside(percent_of(dot, dot_width), 40, 500) || percent_of(gap, bar) > 54 || percent_of(dot, gap) < 30)
    return refuse();
  if (percent_of(ink_between(glyph, start, height), dot_width * dot) < 60) return refuse();
  const i32 upper = chain_last_x_at_most(left, 2 * bar / 3);
  // In the upper two thirds, a sudden step inwards by more than about a quarter of the width means
  // a head or a flag, not a plain bar.
  for (i32 k = 0; k < upper; ++k)
    if (left.angle[k] > 65 && left.dy[k] > (width + 2) / 4) return refuse();

  const i32 last = bar - 1;
  // These are the columns that the bar alone covers, with `to` exclusive. The dot may be wider or
  // shifted and must not count here.
  const i32 from = range_min(left.y, 0, chain_first_x_at_least(left, last)),
            to = width - range_min(right.y, 0, chain_first_x_at_least(right, last));
  if (to - 3 * from > 2 * bar) return refuse();
  const RUN_SHARES columns = run_profile_of_area(glyph.across, from, 0, to - 1, last);
  if (columns.share[2] + columns.share[3] + columns.share[4] > 25) return refuse();
  const i32 below = chain_first_x_at_least(left, start);
  // The dot must come near the left edge of the whole glyph, within 10 percent of the height.
  return below < 0 || percent_of(range_min(left.y, below, left.segs()), height) > 10 ? refuse() : accept('!');
}

VERDICT verify_colon(const GLYPH_VIEWS& glyph) {
  const RUN_SHARES& rows = glyph.upright.runs;
  const i32 width = glyph.width(), height = glyph.height();
  if (rows.share[2] + rows.share[3] + rows.share[4] > 8) return refuse();
  const PEAKS bays = chain_peaks(glyph.left().notch);
  if (bays.count > 2 || (bays.count == 2 && glyph.left().fit.turn[bays[1]] < -115)) return refuse();
  if (chain_peaks(glyph.right().notch).count > 1) return refuse();
  const auto parts = find_parts(glyph);
  if (!parts) return refuse();
  const i32 dot = parts->upper, start = parts->lower, lower = height - start, gap = start - dot;
  const i32 dot_width = width_until(glyph, dot - 1), lower_width = width_from(glyph, start);
  // A gap of more than one row must be fully blank.
  if (gap > 1 && glyph.row_runs(dot, start - 1).share[0] < 100) return refuse();
  // The upper dot should be about square. Differences up to 2 pass because they mean little at
  // small sizes; beyond that, neither side may be more than twice the other.
  if (std::abs(dot - dot_width) > 2 && (2 * dot < dot_width || 2 * dot_width < dot)) return refuse();
  if (dot - lower > 3) return refuse();
  if (std::abs(lower_width - dot_width) > 1 && is_outside(percent_of(lower_width, dot_width), 68, 260)) return refuse();
  // A middle row much narrower than the whole dot shows a slanted or ragged shape.
  const i32 middle = width - glyph.right()[dot / 2] - glyph.left()[dot / 2];
  if (dot_width - middle > 2 && percent_of(middle, dot_width) < 75) return refuse();
  const i32 ink = ink_between(glyph, 0, dot), lower_ink = ink_between(glyph, start, height);
  // Equal ink gives 32, so the lower part may have from about 0.6 to 4.4 times the ink of the
  // upper one, which leaves room for a tail. The test for 0 must come before the division.
  if (ink == 0 || is_outside(32 * lower_ink / ink, 20, 140)) return refuse();
  if (dot > 2 && percent_of(ink, dot_width * dot) < 60) return refuse();
  // A clearly taller lower part has a tail. With parts of 5 and 9 rows and a gap of 6, it takes 45
  // percent of the height and the sign is a semicolon. Longer tails under a small gap are left
  // open or refused.
  if (std::abs(dot - lower) > 2 && percent_of(dot, lower) < 76) {
    const i32 share = percent_of(lower, height);
    if (percent_of(gap, height) > 35 || share < 50) return accept(';');
    return share > 70 || percent_of(lower_width, lower) < 25 ? refuse() : accept(look_alikes("ij;\xA7"));
  }
  return lower < 3 || percent_of(lower_ink, lower_width * lower) >= 60 ? accept(':') : refuse();
}

VERDICT verify_equals(const GLYPH_VIEWS& glyph) {
  const RUN_SHARES& rows = glyph.upright.runs;
  const POINT_CHAIN& ink = glyph.row_ink();
  const i32 width = glyph.width(), height = glyph.height();
  if (percent_of(height, width) >= 101 || rows.share[2] + rows.share[3] + rows.share[4] >= 9) return refuse();
  const auto parts = find_parts(glyph);
  // With no blank row, two rows of nearly full width must lie well apart, one high and one low,
  // and some row between them must be almost empty.
  if (!parts) {  // both bars touch
    const PEAKS bars = chain_peaks(ink);
    if (width < 2 * height || bars.count != 2 || std::min(ink.y[bars[0]], ink.y[bars[1]]) < width - 2) return refuse();
    if (ink.x[bars[0]] > glyph.rows(51) || ink.x[bars[1]] < glyph.rows(77)) return refuse();
    return range_min(ink.y, bars[0], bars[1]) <= glyph.columns(13) ? accept('=') : refuse();
  }
  const i32 upper = parts->upper, lower = height - parts->lower;
  const i32 upper_width = width_until(glyph, upper - 1), lower_width = width_from(glyph, parts->lower);
  if (parts->lower - upper > 1 && glyph.row_runs(upper, parts->lower - 1).share[0] < 100) return refuse();
  // Each bar is meant to be long and flat: the upper one must be at least three times as wide as
  // it is high, and the tests below hold the lower one to a similar size.
  if (3 * upper > upper_width) return refuse();
  // Small differences pass outright. Otherwise 80 and 125 percent allow the same ratio either way,
  // since 4 to 5 and 5 to 4 are the limits.
  if (std::abs(upper - lower) > 2 && is_outside(percent_of(upper, lower), 80, 125)) return refuse();
  return std::abs(upper_width - lower_width) < 3 || !is_outside(percent_of(upper_width, lower_width), 80, 125)
             ? accept('=')
             : refuse();
}

}  // namespace zenk
