// The rules of letters with a bowl: a in both its forms, and o with its look-alikes.
#include "Engine/classifiers/sisits/letters/letter_verifiers.h"

namespace zenk {
namespace {

// The last of the deepest points of a side's bays; the side's last point when it has none.
i32 deepest_bay(const EDGE_PROFILE& side) { return range_argmax_last(side.notch.y, 0, side.notch.segs()); }

// The points of a side that lie nearest to the letter's edge, from the first to the last.
struct REACH {
  // These are point indices, not rows or columns. They are negative when no point lies within the
  // depth, which test_head_of_a checks before it uses them.
  i32 from = -1, to = -1;
  REACH(const POINT_CHAIN& c, i32 depth) : from(chain_first_y_at_most(c, depth)), to(chain_last_y_at_most(c, depth)) {}
};

// --- a of two storeys ---

// A side that swings out, in and out again: a head, the neck below it and a bowl.
bool bowl_turn_test(const POINT_CHAIN& c, i32 height, i32 least_angle) {
  // Walks the side from the top by the sign of its turns: the first negative turn is the neck, and
  // the next positive one after it starts the bowl.
  if (c.count < 5) return false;
  i32 neck = 1;
  while (neck < c.segs() && c.turn[neck] >= 0) ++neck;
  // The neck must lie in the upper 55 percent of the height, and the step into it must lead
  // inwards by at least least_angle. In a height of 20, row 11 still passes and row 12 does not.
  if (neck == c.segs() || percent_of(c.x[neck], height) > 55 || c.angle[neck - 1] < least_angle) return false;
  i32 bowl = neck + 1;
  while (bowl < c.segs() && c.turn[bowl] <= 0) ++bowl;
  // The step that leaves the neck must lead outwards again, which is a negative angle since y is
  // the depth of the side.
  if (bowl >= c.segs() || percent_of(c.x[bowl - 1], height) > 60 || c.angle[bowl - 1] >= 0) return false;
  // From the bowl on, a single inward turn refuses the side, and so does a corner sharper than 100
  // degrees.
  for (i32 k = bowl; k < c.segs(); ++k)
    if (is_outside(c.turn[k], 0, 100)) return false;
  return true;
}

// The foot is broad and round on the left, and full on the right.
VERDICT test_foot_of_a(const GLYPH_VIEWS& glyph) {
  // Checks the width of the foot first, then its left half by its turns, and its right half by the
  // area left empty under it.
  const EDGE_PROFILE& bottom = glyph.bottom();
  const i32 width = glyph.width(), height = glyph.height();
  const REACH foot(bottom.fit, glyph.rows(51));
  if (percent_of(point_of(bottom.fit, foot.to).x - point_of(bottom.fit, foot.from).x, width) < 70) return refuse();
  if (bottom.fit.count >= 3 && bottom.fit.angle[0] > 0) return refuse();
  if (!chain_turns_nonneg(bottom.coarse, 0, chain_last_x_at_most(bottom.coarse, width / 2))) return refuse();
  const POINT_CHAIN& hull = bottom.hull;
  const POINT before_last = point_of(hull, hull.segs() - 1);
  // The comparison yields 0 or 1: a steep last step that starts close to the bottom edge is left
  // out, so that the end of the stem does not count as empty area.
  const i32 end = hull.segs() - (before_last.angle > 70 && percent_of(before_last.y, height) < 15);
  const i32 lowest = range_argmin(hull.y, chain_first_x_at_least(hull, width / 2), end);
  // The empty area right of the lowest point is compared with the whole rectangle above that
  // stretch. With 5 columns and a height of 24 that is 120, so an area of 16 is 13 percent and
  // refuses.
  const MEASURE corner = (width - point_of(hull, lowest).x) * height;
  if (percent_of(chain_area(hull, lowest, end), corner) > 12) return refuse();
  return accept('a');
}

// The head must span at least 45 percent of the width near the top and bend one way only, and so
// must the upper half of the right side.
VERDICT test_head_of_a(const GLYPH_VIEWS& glyph) {
  const POINT_CHAIN &top = glyph.top().fit, &coarse = glyph.top().coarse, &right = glyph.right().fit;
  const REACH head(top, glyph.rows(38)), rough(coarse, glyph.rows(38));
  if (head.from < 0 || percent_of(top.x[head.to] - top.x[head.from], glyph.width()) < 45) return refuse();
  // The range takes in one more point on either side, so that the corners at both ends of the head
  // are tested too; the lower bound is held at 0.
  if (!chain_turns_nonneg(coarse, std::max(rough.from - 1, 0), rough.to + 1)) return refuse();
  if (!chain_turns_nonneg(right, 0, chain_last_x_at_most(right, glyph.height() / 2))) return refuse();
  return accept('a');
}

// The paper between head and bowl is open to the left, and ends at the stem. `right_bay`: how far the right side comes
// in below it. Where the head reaches down to the bowl, the letter may be an 8.
VERDICT test_neck_of_a(const GLYPH_VIEWS& glyph, i32 right_bay) {
  const POINT_CHAIN &left = glyph.left().fit, &bays = glyph.left().notch, &right = glyph.right().fit;
  const i32 width = glyph.width(), height = glyph.height(), middle = glyph.columns(51);
  const i32 neck = deepest_bay(glyph.left());
  // Without a bay only the depth at half height is checked here; verify_a puts stricter tests to
  // such a letter afterwards.
  if (neck == bays.segs()) {
    const MEASURE depth = point_of(left, chain_last_x_at_most(left, height / 2)).y;
    return depth > width / 2 ? refuse() : accept('a');
  }
  i32 answer = 'a';
  // bay is measured from the hull of the side and depth from the letter's edge, so their
  // difference is how far the hull itself is set back.
  const i32 bay = bays.y[neck], depth = left.y[neck];
  const i32 bowl = first_index_at_most(bays.y, neck + 1, bays.segs(), glyph.columns(19)) - 1;
  const POINT bowl_top = point_of(left, bowl);
  if (bay >= glyph.columns(83)) {
    const RUN_SHARES behind = run_profile_of_area(glyph.across, width - depth, 0, width - 1, left.x[neck]);
    if (behind.share[2] > 15) return refuse();
  } else if (bowl >= 0) {
    // On the left side x is a row and y a column, so one column less than the depth is the paper
    // just outside the bowl. A walk from there that gets down past half the height has found no
    // bowl in its way.
    const GLYPH_PLACE from{bowl_top.x, bowl_top.y - 1};
    const GLYPH_PLACE end = bitmap_diagonal_probe(glyph.upright, from, WAY_UP::down, WAY_SIDE::right);
    if (end.column > from.column && end.row > from.row + 1 && end.row > height / 2) return refuse();
  }
  if (bay < 3 || bay < glyph.columns(45)) {
    const auto walk_up = [&](GLYPH_PLACE from) {
      return bitmap_diagonal_probe(glyph.upright, from, WAY_UP::up, WAY_SIDE::right);
    };
    const GLYPH_PLACE end = walk_up({left.x[neck], depth - 1});
    const INK_PROFILE& ink = glyph.upright.ink;
    // A last row with less than half the ink of the row above is taken as rounded off, and the
    // lower corner is then measured from that row above: 5 pixels below 12 count as rounded.
    const bool has_corner = 2 * ink_of(ink, height - 1) < ink_of(ink, height - 2);
    if (end.column < middle &&
        chain_diagonal_cross_start(right, 0, 0) - chain_diagonal_cross_end(right, has_corner, 0) < 500) {
      // The second walk starts one place further along the diagonal, past what stopped the first.
      // If it also ends left of the middle, the letter is neither a nor 8.
      if (walk_up({end.row - 1, end.column + 1}).column < middle) return refuse();
      if (bowl_turn_test(right, height, 1)) return refuse();
      // Returns a group instead of a character: the dispatcher then asks the class of 8, and when
      // that refuses, a is what remains.
      answer = look_alikes("a8");
    }
  }
  if (depth > width / 2) {
    // Here head and bowl both stand far back from the left edge, which the depth of the bay alone
    // would not show.
    if (depth - bay > middle) return refuse();
    const POINT_CHAIN& top = glyph.top().fit;
    const MEASURE head_end = point_of(top, REACH(top, glyph.rows(38)).to).x;
    if (depth - bay >= (width + 2) / 4 && right_bay == 0 && height - bowl_top.x > head_end) return refuse();
  }
  return accept(answer);
}

// --- Round letters ---

// Corners that the scan has rounded off: outermost rows and columns with much less ink than the next. Lengths are then
// measured from the next.
struct ROUNDED {
  i32 left = 0, right = 0, top = 0, bottom = 0;  // 0 or 1
};
// Multiplying avoids the loss of a division, and equality counts: 4 against 8 is half, 5 against 8
// is not.
constexpr bool is_half(MEASURE outer, MEASURE inner) { return 2 * outer <= inner; }

// How much of each corner of a side is cut off, in 256ths of a pixel.
struct CUT {
  // top belongs to the start of the chain and bottom to its end. A difference of 512 between two
  // cuts is two whole pixels.
  i32 top = 0, bottom = 0;
  i32 both() const { return top + bottom; }
  CUT(const POINT_CHAIN& side, const ROUNDED& rounded, i32 outer)
      : top(chain_diagonal_cross_start(side, rounded.top, outer)),
        bottom(chain_diagonal_cross_end(side, rounded.bottom, outer)) {}
};

// --- a of one storey ---

// A bowl that is closed by a stem on its right.
VERDICT test_bowl_of_9b(const GLYPH_VIEWS& glyph) {
  const POINT_CHAIN &left = glyph.left().fit, &ink = glyph.column_ink();
  const i32 width = glyph.width(), height = glyph.height();
  const PEAKS strokes = chain_peaks_hyst(ink);
  const auto on_right = std::find_if(strokes.begin(), strokes.end(), [&](i32 k) { return ink.x[k] >= width / 2; });
  // The distance is the number of ink peaks left of the middle, which must be exactly one: peaks
  // at columns 3 and 16 of 20 pass, and another at 8 refuses.
  if (on_right - strokes.begin() != 1) return refuse();

  // Becomes 1 when the first step ends within the top few rows; that short step is then left out
  // of the turn test, so that a clipped corner does not refuse the bowl.
  const i32 start = point_of(left, 1).x < std::min(3, glyph.rows(15));
  if (left.count - start < 3 || !chain_turns_nonneg(left, start, left.segs())) return refuse();
  if (chain_diagonal_cross_end(left, 0, 0) - chain_diagonal_cross_start(left, 0, 0) > 400) return refuse();
  const POINT_CHAIN& bays = glyph.bottom().notch;
  const i32 deepest = chain_peak_point(bays);
  // A bay in the bottom may be the gap between bowl and stem, so it is allowed while it stays
  // shallow, small in area and away from the left edge.
  if (bays.y[deepest] > 1) {
    if (percent_of(bays.y[deepest], height) > 40 || percent_of(chain_area_all(bays), width * height) > 10)
      return refuse();
    if (percent_of(bays.x[deepest], width) < 32) return refuse();
    if (glyph.column_runs(bays.x[deepest], width - 1).share[3] > 10 && chain_mean_angle(left) > -17) return refuse();
  }
  const POINT_CHAIN& bottom = glyph.bottom().fit;
  const i32 lowest = chain_low_point(bottom);
  // Refuses a bottom whose longest step runs down to its lowest point in the right half; lowest -
  // 1 is the step that ends in that point.
  if (lowest > 0 && bottom.x[lowest] > width / 2 && lowest - 1 == chain_longest_step(bottom) &&
      bottom.angle[lowest - 1] < -10)
    return refuse();
  const POINT last_step = point_of(bottom, bottom.segs() - 1);
  if (bottom.y[bottom.segs()] == 0 && last_step.dx > width / 2 && last_step.angle < 1 && chain_mean_angle(left) < -3)
    return refuse();
  return accept(0x9B);
}

// The right side may have a bay only in its lower part, and must otherwise stay close to a
// straight edge. The tests go from the bay to the first bend, then to the slope of the whole side.
VERDICT test_stem_of_9b(const GLYPH_VIEWS& glyph) {
  const POINT_CHAIN &right = glyph.right().fit, &bays = glyph.right().notch, &coarse = glyph.right().coarse;
  const i32 width = glyph.width(), height = glyph.height();
  const i32 deepest = deepest_bay(glyph.right()), bay = bays.y[deepest];
  if (bay > 1 && (percent_of(bay, height) > 30 || percent_of(bays.x[deepest], height) < 40)) return refuse();
  // Stops at the first inner point that does not turn outwards; when there is none, bend equals
  // segs() and the bend tests are skipped.
  i32 bend = 1;
  while (bend < right.segs() && right.turn[bend] >= 1) ++bend;
  if (bend < right.segs()) {
    if (right.x[bend] > glyph.rows(51)) {
      if (chain_mean_abs_angle(right, 0, bend) > 30) return refuse();
    } else if (right.turn[bend] < -30 && right.angle[bend - 1] < 15) {
      return refuse();
    }
  }
  const i32 from = chain_last_x_at_most(right, glyph.rows(19));
  // Leaves out about a quarter of the height at the bottom, rounded: 6 rows of 22, so the stretch
  // ends at the first point from row 16 on.
  const i32 to = chain_first_x_at_least(right, height - (height + 2) / 4);
  if (percent_of(range_max(right.y, from, to), width) > 40) return refuse();
  if (range_max(right.angle, 0, chain_last_x_at_most(right, height / 2) - 1) > 70) return refuse();
  // With both means positive, both sides come in on the way down and the letter narrows towards
  // its foot.
  if (chain_mean_angle(right) > 10 && chain_mean_angle(glyph.left().fit) > 0) return refuse();
  // A side without inward turns whose steps stray far from the direction of its longest one is a
  // curve, not a stem.
  if (chain_turns_nonneg_all(coarse) && chain_mean_angle_dev(coarse, coarse.angle[chain_longest_step(coarse)]) > 23)
    return refuse();
  if (deepest == 0) return accept(0x9B);

  const i32 row = right.x[deepest];
  // Since row lies below half the height, the range of rows that follows is never empty.
  if (row > height / 2 && bay < height - row - 1) {
    const RUN_SHARES strokes = glyph.row_runs(height / 2, row - 1);
    if (strokes.share[3] || strokes.share[4]) return refuse();
  }
  const i32 foot = chain_peak_feet(bays, deepest).left;
  if (right.x[foot] > glyph.rows(51) && right.turn[foot] >= 1 &&
      right.x[range_argmin_last(right.y, 0, deepest)] > glyph.rows(13))
    return refuse();
  return accept(0x9B);
}

// Accepts a shallow bay only in the right half of the top, where bowl and stem meet. Unless the
// left corner is clearly rounder than the right one, the stem has to prove itself by its length.
VERDICT test_top_of_9b(const GLYPH_VIEWS& glyph) {
  const POINT_CHAIN &top = glyph.top().fit, &bays = glyph.top().notch, &right = glyph.right().fit;
  const i32 width = glyph.width(), height = glyph.height(), deepest = chain_peak_point(bays);
  if (bays.y[deepest] > 1) {
    if (percent_of(bays.y[deepest], height) > 25 || percent_of(bays.x[deepest], width) < 50) return refuse();
    if (percent_of(chain_area_all(bays), width * height) > 5) return refuse();
  }
  const i32 end = point_of(top, chain_last_y_at_most(top, height / 2)).x;
  if (chain_diagonal_cross_start(top, 0, 0) - chain_diagonal_cross_end(top, width - end - 1, 0) < 400) {
    const i32 at_edge = chain_first_y_at_most(right, 1);
    const i32 row = right.x[at_edge < 0 ? chain_low_point(right) : at_edge];
    if (row > height / 2) return refuse();
    // The longest step of the right side must cover about nine tenths of the rows below the point
    // where it reaches its edge. With a height of 30 and row 4 the limit is 2939 / 128, so 22 of
    // 26 rows.
    if (right.dx[chain_longest_step(right)] < ((height - row) * 115 - 51) / 128) return refuse();
  }
  const i32 highest = chain_low_point(top);
  // The bound above 1 ensures that the point before the highest is an inner one, where a turn
  // exists.
  return highest > 1 && top.turn[highest - 1] < -65 ? refuse() : accept(0x9B);
}

// A letter without any bay is an o, unless its corners on the left are much rounder than those on the right.
bool is_round_on_left(const GLYPH_VIEWS& glyph) {
  const INK_PROFILE &rows = glyph.upright.ink, &columns = glyph.across.ink;
  const i32 width = glyph.width(), height = glyph.height();
  const ROUNDED rounded{.left = is_half(ink_of(columns, 0), ink_of(columns, 1)),
                        .right = is_half(ink_of(columns, width - 1), ink_of(columns, width - 2)),
                        .top = is_half(ink_of(rows, 0), ink_of(rows, 1)),
                        .bottom = is_half(ink_of(rows, height - 1), ink_of(rows, height - 2))};
  const i32 left = CUT(glyph.left().fit, rounded, rounded.left).both();
  const i32 right = CUT(glyph.right().fit, rounded, rounded.right).both();
  // Both conditions are needed: 900 against 350 passes, while 1400 against 800 differs by enough
  // but is only 175 percent.
  return left - right >= 500 && percent_of(left, right) >= 200;
}

}  // namespace

// Runs the stroke counts first, then bowl, foot, head and neck. The neck's verdict is kept and
// returned at the end, since it may name a or the group a8; what comes after it can only refuse.
VERDICT verify_a(const GLYPH_VIEWS& glyph) {
  const RUN_SHARES &rows = glyph.upright.runs, &columns = glyph.across.runs;
  const EDGE_PROFILE &left = glyph.left(), &right = glyph.right(), &bottom = glyph.bottom(), &top = glyph.top();
  const i32 width = glyph.width(), height = glyph.height();
  if (rows.share[4] >= 11 || rows.share[3] >= 31) return refuse();
  const RUN_SHARES upper = glyph.row_runs(0, height / 2 - 1);
  if (upper.share[3] > 10 || upper.share[4]) return refuse();
  if (!bowl_turn_test(left.fit, height, 0)) return refuse();
  if (const VERDICT foot = test_foot_of_a(glyph); !foot.answer) return foot;
  // This is an integer division, so a letter 29 high and 10 wide still passes and one 30 high does
  // not.
  if (height / width > 2) return refuse();
  if (const VERDICT head = test_head_of_a(glyph); !head.answer) return head;

  i32 right_bay = 0;
  // right_bay stays 0 unless the bay is deeper than one pixel; such a bay must be single, shallow
  // and low. The value handed on is the depth from the letter's edge, not from the hull.
  if (const i32 deepest = deepest_bay(right), depth = right.notch.y[deepest]; depth > 1) {
    if (percent_of(depth, height) > 20 || percent_of(right.notch.x[deepest], height) < 60) return refuse();
    if (chain_peaks(right.notch).count > 1 || columns.share[3] < 10) return refuse();
    right_bay = right.fit.y[deepest];
  }
  const VERDICT neck = test_neck_of_a(glyph, right_bay);
  if (!neck.answer) return neck;
  if (const i32 deepest = deepest_bay(bottom), depth = bottom.notch.y[deepest]; depth > 1) {
    if (percent_of(chain_area_all(bottom.notch), width * height) > 5) return refuse();
    if (percent_of(depth, height) > 25 || percent_of(bottom.notch.x[deepest], width) < 35) return refuse();
  }
  if (rows.share[3] > 10 && range_max(top.notch.y, chain_first_x_at_least(top.notch, width / 2), top.notch.segs()) < 2)
    return refuse();
  const i32 left_bay = chain_peak_point(left.notch);
  // Bays from left and right that together span the width leave no stem to join head and bowl. At
  // a width of 18, depths of 6 and 12 refuse.
  if (right_bay > (width + 2) / 4 && left_bay > 0 && right_bay + left.fit.y[left_bay] >= width) return refuse();
  // Despite its name this is true when the left side has no bay at all, because deepest_bay then
  // returns the last point.
  const bool is_open = deepest_bay(left) == left.notch.segs();
  if (columns.share[3] < 10 || is_open) {
    if (rows.share[2] > 25 || rows.pos[2] < 65) return refuse();
    if (percent_of(width, height) < 75 || chain_mean_abs_angle(bottom.fit) > 25) return refuse();
  }
  return neck;
}

VERDICT verify_9b(const GLYPH_VIEWS& glyph) {
  const RUN_SHARES &rows = glyph.upright.runs, &columns = glyph.across.runs;
  if (percent_of(glyph.height(), glyph.width()) < 65) return refuse();
  if (rows.share[2] < 50 || rows.share[3] + rows.share[4] > 45) return refuse();
  if (columns.share[2] < 35 || columns.share[3] + columns.share[4] > 15) return refuse();
  if (glyph.row_runs(0, glyph.height() / 2 - 1).share[3] > 30) return refuse();
  // Each test can only refuse; the 0x9B they return on success is dropped, and the final verdict
  // with its style is made below.
  for (const auto test : {test_bowl_of_9b, test_stem_of_9b, test_top_of_9b})
    if (const VERDICT verdict = test(glyph); !verdict.answer) return verdict;
  const POINT_CHAIN& right = glyph.right().fit;
  // With no inward turn on these three sides the letter has the outline of an o, so only a clearly
  // rounder left side still speaks for the stem.
  if (chain_turns_nonneg_all(glyph.bottom().fit) && chain_turns_nonneg_all(right) &&
      chain_turns_nonneg_all(glyph.top().fit) && !is_round_on_left(glyph))
    return refuse();

  SHAPE_TEST_OUT shape;
  const i32 sharpest = range_argmin(right.turn, 1, right.segs() - 1);
  // A sharp inward corner low on the right side, where the stem runs out into a hook, marks the
  // style as italic.
  if (rows.share[3] && point_of(right, sharpest).turn < -55 && percent_of(right.x[sharpest], glyph.height()) > 55)
    shape.style = SHAPE_TEST_OUT::ITALIC;
  return accept(0x9B, shape);
}

// The classes of o, O and 0 differ by their place in the line only.
VERDICT verify_o(const GLYPH_VIEWS& glyph) {
  const RUN_PROFILE &rows = glyph.upright.runs, &columns = glyph.across.runs;
  const POINT_CHAIN &left = glyph.left().fit, &right = glyph.right().fit;
  const i32 width = glyph.width(), height = glyph.height();
  // Small letters get wider limits for bends and corners, as one pixel weighs more there, but a
  // single percent of three-stroke lines already refuses them.
  const bool is_small = height < 10;
  if (height < 6) return refuse();
  for (const EDGE_PROFILE* side : {&glyph.left(), &glyph.right(), &glyph.top(), &glyph.bottom()}) {
    if (!chain_turns_nonneg_all(side->coarse) || chain_peaks(side->notch).count) return refuse();
    // Two points make one straight step, which no side of a round letter is.
    if (side->fit.count == 2) return refuse();
  }
  const auto is_ring = [&](const RUN_PROFILE& runs) {
    if (runs.share[4] || runs.share[3] >= (is_small ? 1 : 10)) return false;
    // The literal is octal because of its leading zero, 81 in decimal; without the zero the
    // comparison would be a different one.
    return runs.share[2] > (is_small ? 20 : 30) || run_sequence_code(std::span(runs.runs).first(runs.count), 2) == 0121;
  };
  if (!is_ring(rows) || !is_ring(columns)) return refuse();
  if (is_outside(rows.pos[2], 38, 62)) return refuse();

  // Both sides, and both ends, bend alike around the axis.
  const i32 slant = int_atan_deg(height - 5, glyph.middle_of(height - 3) - glyph.middle_of(2));
  // The slant comes from rows 2 and height - 3, which lie height - 5 apart; the refusal below 6
  // rows keeps that positive. The right side is seen from the other direction, so its slant has
  // the opposite sign.
  const i32 bent_left = chain_mean_angle_dev(left, slant), bent_right = chain_mean_angle_dev(right, -slant);
  if (std::abs(bent_left - bent_right) > 11) return refuse();
  const i32 bent_below = chain_mean_angle_dev(glyph.bottom().fit, slant);
  const i32 bent_above = chain_mean_angle_dev(glyph.top().fit, -slant);
  if (std::abs(bent_below - bent_above) > (is_small ? 25 : 14)) return refuse();
  for (const POINT_CHAIN* side : {&left, &right}) {
    const i32 longest = chain_longest_step(*side);
    if (percent_of(side->dx[longest], height) > 70 && std::abs(side->angle[longest]) > 5) return refuse();
  }
  const i32 straight = percent_of(right.dx[chain_longest_step(right)], height);
  // A nearly straight right side against a round left one is refused; the longer the straight
  // part, the less bend on the left is enough.
  if ((straight >= 81 && bent_left > 15) || (straight >= 71 && bent_left > 20)) return refuse();

  // So do the corners.
  const auto is_short = [](const INK_PROFILE& ink, i32 outer, i32 inner) {
    return percent_of(ink_of(ink, outer), ink_of(ink, inner)) < 60;
  };
  const INK_PROFILE &row_ink = glyph.upright.ink, &column_ink = glyph.across.ink;
  // Columns are judged by the looser limit: 5 pixels beside 9 are short, yet not half.
  const ROUNDED rounded{.left = is_short(column_ink, 0, 1),
                        .right = is_short(column_ink, width - 1, width - 2),
                        .top = is_half(ink_of(row_ink, 0), ink_of(row_ink, 1)),
                        .bottom = is_half(ink_of(row_ink, height - 1), ink_of(row_ink, height - 2))};
  const CUT cut_left(left, rounded, rounded.left), cut_right(right, rounded, rounded.right);
  const auto differ = [](i32 a, i32 b, i32 most) {
    // Cuts must differ both in pixels and in proportion: 300 and 700 do, 1000 and 700 do not,
    // being within 45 to 220 percent.
    return std::abs(a - b) > most && is_outside(percent_of(a, b), 45, 220);
  };
  if (differ(cut_left.both(), cut_right.both(), is_small ? 400 : 256)) return refuse();
  // Compares diagonally opposite corners, because a slant cuts these two alike.
  if (differ(cut_left.top, cut_right.bottom, is_small ? 800 : 512)) return refuse();
  const i32 below = first_index_at_most(glyph.bottom().sample, 0, width - 1, 1);
  const i32 beside = first_index_at_most(glyph.right().sample, 0, height - 1, 1);
  if (below > width / 2 || beside > height / 2) return refuse();
  // All five characters belong to this one class, so the dispatcher finds no further class to ask
  // and the result stays a group.
  return accept(look_alikes("oO0\xB7\x85"), {.slant = -slant});
}

}  // namespace zenk
