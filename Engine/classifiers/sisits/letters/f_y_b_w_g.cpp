// The rules of f, y, b, w and g.
#include "Engine/classifiers/sisits/letters/fitted_limits.h"
#include "Engine/classifiers/sisits/letters/letter_verifiers.h"

namespace zenk {
namespace {

// Two arms that meet in a stem: a bay from above, two strokes beside it and one below.
bool y_main_test(const GLYPH_VIEWS& glyph) {
  // Depths in the top view count downwards, so the value of fit at the deepest point of notch is
  // the row where ink first shows under the bay: the fork. A share of 40 of the rows above it must
  // have two strokes, and the same share from it on must have one.
  const POINT_CHAIN &bays = glyph.top().notch, &top = glyph.top().fit;
  const i32 fork = top.y[chain_peak_point(bays)], height = glyph.height();
  // The depth test stands first because && then skips the rest for a flat top, whose fork at row 0
  // would leave no rows in 0 to fork - 1.
  return percent_of(deepest_of(bays), height) >= 20 && glyph.row_runs(0, fork - 1).share[2] >= 40 &&
         glyph.row_runs(fork, height - 1).share[1] >= 40;
}

// How a stem on the left leans.
i32 slant_of_stem(const GLYPH_VIEWS& glyph) {
  const POINT_CHAIN& left = glyph.left().fit;
  const RUN stem = chain_straight_run(left, ANY_ANGLE, 15, true);
  // Angles are positive where a side moves away from its edge on the way down. A stem that leans
  // to the right starts far from the left edge and nears it, say at -12, so the sign is turned and
  // the slant becomes 12.
  return -chain_angle(left, stem.start, stem.end);
}

// --- g ---

struct TAIL_SHAPE {
  bool is_good = false;  // a g may have it
  // Set before the last test of is_good, so it means nothing unless is_good holds, too.
  bool is_loop = false;  // it curls in from below
};

TAIL_SHAPE g_tail_test(const GLYPH_VIEWS& glyph, i32 row) {
  const POINT_CHAIN &bottom = glyph.bottom().fit, &bays = glyph.bottom().notch;
  TAIL_SHAPE tail;
  // The row counts from the top but bottom.y from the lowest row, hence the conversion: with
  // height 40 and a waist at row 24, the limit is 40 - 24 - 1 = 15, the distance from row 24 to
  // row 39.
  const i32 from = chain_first_y_at_most(bottom, glyph.height() - row - 1);
  const i32 to = chain_last_y_at_most(bottom, glyph.rows(51));
  // Without an inward turn between the two points the tail is plainly round and goes straight to
  // the last test. With one, it must have a single bay that is deep, narrow and nearly level
  // inside, and a smooth outline on both sides of it.
  if (!chain_turns_nonneg(bottom, from, to)) {
    const PEAKS found = chain_peaks(bays);
    if (found.count != 1 || percent_of(bays.y[found[0]], glyph.width()) < 20) return tail;
    const FEET bay = chain_peak_feet(bays, found[0]);
    const bool is_smooth = chain_turns_nonneg(bottom, from, bay.left) && chain_turns_nonneg(bottom, bay.right, to);
    if (!is_smooth || bays.x[bay.right] - bays.x[bay.left] > glyph.columns(77)) return tail;
    if (chain_mean_abs_angle(bottom, bay.left, bay.right) > 10 || bottom.y[found[0]] < glyph.width() / 10) return tail;
    tail.is_loop = true;
  }
  tail.is_good = from >= 0 && chain_mean_abs_angle(bottom) >= 10;
  return tail;
}

}  // namespace

VERDICT verify_f(const GLYPH_VIEWS& glyph) {
  const i32 width = glyph.width(), height = glyph.height();
  for (i32 row = 0; row < height; ++row) {
    const i32 strokes = glyph.upright.runs.runs[row];
    // A crossbar or hook may give two strokes in a row, but between these limits a row must have
    // exactly one. A row with no ink refuses as well, so a letter broken across its whole width
    // fails.
    const bool is_stem = row >= glyph.rows(42) && row < glyph.rows(102);
    if (strokes < 1 || strokes > (is_stem ? 1 : 2)) return refuse();
  }
  if (percent_of(ink_of(glyph.upright.ink, 1), width) > 80) return refuse();
  const POINT_CHAIN &top = glyph.top().fit, &below = glyph.bottom().notch;
  const i32 hook = chain_first_y_at_most(top, (height + 1) / 2);
  if (point_of(glyph.top().notch, hook).y > 1) return refuse();
  if (percent_of(top.x[chain_low_point(top)], width) < 25) return refuse();
  // The mean must be negative, that is, the outline climbs to the right, while the mean without
  // signs must reach 8, so that a nearly level top fails.
  if (chain_mean_angle(top, hook, top.segs()) >= 0 || chain_mean_abs_angle(top, hook, top.segs()) < 8) return refuse();
  const PEAKS bays = chain_peaks(below);
  if (percent_of(deepest_of(below), height) > 25 || bays.count > 3) return refuse();
  if (bays.count == 2 && below.y[bays[1]] > 1) return refuse();
  return within_limits(glyph, 'f', accept('f'));
}

VERDICT verify_y(const GLYPH_VIEWS& glyph) {
  if (glyph.upright.runs.share[4] > 8 || !y_main_test(glyph)) return refuse();
  return within_limits(glyph, 'y', accept(look_alikes("yY")));
}

VERDICT verify_b(const GLYPH_VIEWS& glyph) {
  const RUN_SHARES &rows = glyph.upright.runs, &columns = glyph.across.runs;
  const i32 height = glyph.height();
  if (percent_of(height, glyph.width()) < 85) return refuse();
  if (is_outside(rows.share[1], 16, 69) || is_outside(rows.pos[1], 5, 47)) return refuse();
  if (is_outside(rows.share[2], 26, 89) || is_outside(rows.pos[2], 48, 84)) return refuse();
  if (rows.share[3] >= 22 || rows.share[4] || rows.share[0] >= 5) return refuse();
  if (columns.share[3] >= 16 && columns.pos[3] > 45) return refuse();
  // A bowl that is open below is the arch of an h, whose leg only italics bend inwards.
  const POINT_CHAIN& below = glyph.bottom().notch;
  const i32 bay = chain_peak_point(below);
  // fit minus notch is how far the hull stands above the lowest row at this point. Below 2, the
  // bay opens at the very ground, as between two legs. The answer then turns to h, yet still has
  // to keep to the limits of b.
  if (percent_of(below.y[bay], height) >= 20 && glyph.bottom().fit.y[bay] - below.y[bay] < 2) {
    const i32 slant = slant_of_stem(glyph);
    if (slant < 16) return refuse();
    return within_limits(glyph, 'b', accept('h', {.style = SHAPE_TEST_OUT::ITALIC, .slant = slant}));
  }
  return within_limits(glyph, 'b', accept('b'));
}

VERDICT verify_w(const GLYPH_VIEWS& glyph) {
  const RUN_SHARES& columns = glyph.across.runs;
  const POINT_CHAIN &left = glyph.left().notch, &right = glyph.right().notch, &hull = glyph.top().hull;
  const i32 width = glyph.width(), height = glyph.height(), area = (height - 1) * (width - 1);
  if (columns.share[3] > 40 || (columns.share[3] >= 18 && columns.pos[3] > 60)) return refuse();
  const auto has_many = [](i32 strokes) { return strokes >= 5; };
  const auto rows = std::span(glyph.upright.runs.runs).first(static_cast<std::size_t>(height));
  if (percent_of(static_cast<i32>(std::ranges::count_if(rows, has_many)), height) > 35) return refuse();
  if (percent_of(chain_area_all(right), area) > 2 || percent_of(chain_area_all(left), area) > 8) return refuse();
  const i32 bay = range_argmax_last(left.y, 0, left.segs());
  if (left.y[bay] > 1 && left.x[bay] > glyph.rows(70)) return refuse();
  if (percent_of(deepest_of(right), height) >= 10) {
    // For a width of 21 these are columns 10 to 19, the right half without the last column. More
    // than 21 / 4 = 5 of them with two or more strokes refuse the letter.
    const auto behind = std::span(glyph.across.runs.runs).subspan(width / 2, width / 2);
    if (std::ranges::count_if(behind, [](i32 strokes) { return strokes >= 2; }) > width / 4) return refuse();
  }
  if (chain_mean_abs_angle(hull) > 15 || percent_of(chain_area_all(hull), area) > 15) return refuse();
  return within_limits(glyph, 'w', accept(look_alikes("wW")));
}

VERDICT verify_g(const GLYPH_VIEWS& glyph) {
  const POINT_CHAIN &right = glyph.right().fit, &right_bays = glyph.right().notch;
  const POINT_CHAIN &left = glyph.left().fit, &left_bays = glyph.left().notch, &top = glyph.top().fit;
  const RUN_PROFILE& rows = glyph.upright.runs;
  const i32 width = glyph.width(), height = glyph.height();
  const PEAKS found = chain_peaks(right_bays);
  if (found.count < 1 || found.count > 2) return refuse();
  if (found.count == 2 &&
      (percent_of(right.x[found[0]], height) > 25 || percent_of(right_bays.y[found[0]], width) > 35))
    return refuse();
  // back() takes the last bay, the waist between the bowls. right.y counts the paper columns from
  // the right edge, so column is the last paper column before the ink: width 30 and 12 columns of
  // paper give 18, with ink at 17.
  const i32 bay = found.back(), row = right.x[bay], column = width - right.y[bay];
  const i32 depth = percent_of(right_bays.y[bay], width);
  if (is_outside(percent_of(row, height), 40, 65) || depth < 20) return refuse();
  if (percent_of(height, width) < 160) {
    const GLYPH_PLACE end = bitmap_diagonal_probe(glyph.upright, {row, column}, WAY_UP::up, WAY_SIDE::left);
    if (end.row < row - 2 && end.column < column - 2) return refuse();
  }

  // The upper bowl, and not more strokes below it.
  const RUN_SHARES upper = run_profile_of_area(glyph.across, 0, 0, width - 1, row);
  if (upper.share[2] < 14 || is_outside(upper.pos[2], 25, 65)) return refuse();
  i32 above = 0, below = 0;  // rows with two strokes
  for (i32 y = 0; y < height; ++y) {
    if (y >= row && rows.runs[y] > 2) return refuse();
    (y < row ? above : below) += rows.runs[y] == 2;
  }
  const bool is_closed = chain_turns_nonneg(right, 0, bay);
  if (is_closed && (percent_of(above, height) < 10 || below > above)) return refuse();

  i32 middle = row;
  // A deep bay may have a flat end over several rows, and the lower part is to be measured from
  // its middle. If rows 19 to 22 are equally deep, middle is 41 / 2 = 20, whichever of them the
  // chain has as its point.
  if (depth >= 40) {
    i32 first = row, last = row;
    while (depth_of(glyph.right(), first - 1) == right.y[bay]) --first;
    while (depth_of(glyph.right(), last + 1) == right.y[bay]) ++last;
    middle = (first + last) / 2;
  } else if (chain_turns_nonneg(right, 0, chain_first_x_at_least(right, row / 2)) &&
             right.x[range_argmin_last(right.y, 0, bay - 1)] >= row / 2) {
    return refuse();
  }
  const GLYPH_PLACE end = bitmap_diagonal_probe(glyph.upright, {middle, column}, WAY_UP::down, WAY_SIDE::left);
  if (percent_of(end.row - middle, height) > 10) return refuse();
  if (chain_turns_nonneg_all(left) && chain_mean_abs_angle(left) > 23) return refuse();

  const PEAKS left_found = chain_peaks(left_bays);
  i32 left_depth = 0;
  TAIL_SHAPE tail;
  if (left_found.count > 2) return refuse();
  if (left_found.count == 2) {
    const i32 first = percent_of(left_bays.y[left_found[0]], width);
    if (first > 25 || (first > 5 && percent_of(left.x[left_found[0]], height) < 28)) return refuse();
  }
  if (left_found.count) {
    const i32 waist = left_found.back(), waist_row = left.x[waist];
    left_depth = percent_of(left_bays.y[waist], width);
    if (left_depth > 10 && percent_of(waist_row, height) < 30) return refuse();
    const FEET feet = chain_peak_feet(left, waist);
    if (percent_of(left.x[feet.left], height) < 8 || percent_of(left.x[feet.right], height) > 93) return refuse();
    if (percent_of(middle - waist_row, height) > 20) return refuse();
    if (left_depth >= 51 && depth < 50) return refuse();
    tail = g_tail_test(glyph, waist_row);
    if (!tail.is_good) return refuse();
  }
  const RUN_SHARES lower = run_profile_of_area(glyph.across, 0, middle, width - 1, height - 1);
  if (lower.share[2] < (tail.is_loop ? 15 : 20)) return refuse();
  if (is_outside(lower.pos[2], tail.is_loop ? 5 : 30, tail.is_loop ? 85 : 60)) return refuse();

  const i32 from = chain_first_y_at_most(top, glyph.rows(51)), to = chain_last_y_at_most(top, glyph.rows(51));
  for (const i32 peak : chain_peaks(top))
    if (peak > from && peak < to && (percent_of(top.y[peak], height) > 20 || percent_of(top.x[peak], width) < 50))
      return refuse();
  if (chain_mean_angle(top, from, to) > 6) return refuse();
  // B and 8 come into the answer only if the right side has no inward turn above the waist and the
  // left bay is shallower than 51. Otherwise the shape leaves just g.
  return accept(left_depth < 51 && is_closed ? look_alikes("gB8") : 'g');
}

// A g of one storey.
VERDICT verify_9c(const GLYPH_VIEWS& glyph) {
  const POINT_CHAIN &right = glyph.right().fit, &bays = glyph.right().notch;
  const PEAKS found = chain_peaks(bays);
  if (found.count > 2) return refuse();
  for (const i32 bay : found)
    if (percent_of(bays.y[bay], glyph.width()) > 20) return refuse();
  if (found.count && right.angle[0] < 0 && chain_turns_nonneg(right, 0, chain_first_x_at_least(right, glyph.rows(38))))
    return refuse();
  // The 9 has to come before the escape: a hex escape takes in the hex digits that follow it, so
  // with the 9 behind, both would be read as one character code.
  return within_limits(glyph, '\x9C', accept(look_alikes("9\x9C")));
}

}  // namespace zenk
