// The rules of l, I and 1: one upright stroke, whose arms tell what it may be.
#include "Engine/classifiers/glyphs/upright_stroke.h"
#include "Engine/classifiers/sisits/letters/letter_verifiers.h"

namespace zenk {
namespace {

using enum UPRIGHT_STROKE::ARM;

// Answers that leave several characters open. Where the rules can settle on one, they pass a plain
// character such as 'l' instead.
constexpr i32 L_I_OR_1 = look_alikes("lI1"), L_OR_1 = look_alikes("l1");

// The first bend of a side between two rows, in percent: how it turns, below 0 inwards. 1: it is straight there.
i32 l_bend_test(const POINT_CHAIN& c, i32 height, i32 from, i32 to) {
  // Both limits are percentages of the height. The loop starts at point 1 at the earliest, because
  // a bend is judged by the step before its point as well as by the one after it.
  const i32 first = chain_first_x_at_least(c, div_round(from * height, 100));
  const i32 last = chain_last_x_at_most(c, div_round(to * height, 100));
  // A bend counts when it turns by more than 35 and its two steps together shift the side by more
  // than 3 pixels, so small jags pass. An inward turn of -70 comes back as -70, an outward one of
  // 50 as 0. A caller that refuses results below 1 therefore refuses both kinds.
  for (i32 k = std::max(first, 1); k <= last; ++k)
    if (std::abs(c.turn[k]) > 35 && std::abs(c.dy[k - 1]) + std::abs(c.dy[k]) > 3) return std::min(c.turn[k], 0);
  return 1;
}

// A flat bar as wide as the letter over a narrow foot: a T.
bool l_bar_test(const GLYPH_VIEWS& glyph) {
  const POINT_CHAIN &top = glyph.top().fit, &bottom = glyph.bottom().fit;
  const i32 width = glyph.width(), height = glyph.height();
  // The bar must be a single flat step on the letter's upper edge, with at most one more step on
  // either side. Outline depths count from the edge, so a depth of 0 is the edge itself.
  const i32 first = chain_low_point(top), last = range_argmin_last(top.y, 0, top.segs());
  if (top.y[first] || last != first + 1 || first > 1 || last < top.segs() - 1) return false;
  if (percent_of(std::max(top.y[0], top.y[top.segs()]), height) > 12) return false;
  const i32 bar = top.x[last] - top.x[first];
  if (percent_of(bar, width) < 85) return false;
  // The foot is what the bottom outline holds within 2 pixels of the lower edge. Its middle must
  // lie at about 40 to 57 percent of the width, given in 128ths. Under a bar of 20 columns it may
  // span 5, while 6 would already be 30 percent.
  const i32 from = point_of(bottom, chain_first_y_at_most(bottom, 2)).x;
  const i32 to = point_of(bottom, chain_last_y_at_most(bottom, 2)).x;
  return !is_outside((from + to) / 2, glyph.columns(51), glyph.columns(73)) && to - from < bar &&
         percent_of(to - from, bar) < 30;
}

// Where the ink of the rows grows to a foot: its row, 0 for none, -1 for one that no such letter has.
i32 l_bottom_hook(const GLYPH_VIEWS& glyph) {
  const POINT_CHAIN& ink = glyph.row_ink();
  const i32 last_row = glyph.height() - 1, last_column = glyph.width() - 1;
  if (ink.count < 5) return 0;
  // In this chain x is a row and y the ink in it, so the largest turn marks where the ink begins
  // to grow fastest.
  i32 k = range_argmax(ink.turn, 1, ink.segs());
  if (k < 2) return 0;
  const i32 place = percent_of(ink.x[k], last_row);
  if (place < 11) return 0;
  // Growth that starts in the top fifth, or is complete only at 56 percent of the height or lower,
  // gives no row. It is harmless if the ink was already 28 percent of what it grows to: 4 growing
  // to 10 gives 0, 2 growing to 10 gives -1.
  if (place < 20 || percent_of(point_of(ink, k + 1).x, last_row) >= 56)
    return percent_of(ink.y[k], point_of(ink, k + 1).y) >= 28 ? 0 : -1;
  // Past 35 percent the search is repeated among the earlier points. The new point may be too near
  // the start, so k is tested again below.
  if (place > 35) k = range_argmax(ink.turn, 1, k - 1);
  if (k < 2 || ink.turn[k] < 30 || (ink.turn[k] < 50 && point_of(ink, k + 1).turn > -20)) return 0;
  if (ink.dy[k] < 2 || percent_of(ink.dy[k], last_column) < 40 || percent_of(ink.x[k], last_column) > 200) return 0;
  return ink.x[k];
}

// A bracket or a slash: both sides bend the same way.
bool is_curved(const GLYPH_VIEWS& glyph, i32 slant) {
  const EDGE_PROFILE &left = glyph.left(), &right = glyph.right();
  for (const auto chain : {&EDGE_PROFILE::fit, &EDGE_PROFILE::coarse}) {
    // The right side is measured from the right edge, so its angles are mirrored. Two parallel
    // sides therefore have opposite signs, and one side turns outwards where the other turns
    // inwards. Either side may be the outer one.
    const POINT_CHAIN &a = left.*chain, &b = right.*chain;
    if (left.fit.count < 3 || right.fit.count < 3 || left.fit.count + right.fit.count < 5) continue;
    const auto bends = [](const POINT_CHAIN& outer, const POINT_CHAIN& inner, const POINT_CHAIN& bays) {
      return chain_turns_nonneg_all(outer) && chain_turns_nonpos(inner, 0, inner.segs()) &&
             range_max(outer.turn, 1, outer.segs() - 1) < 50 && range_min(inner.turn, 1, inner.segs() - 1) >= -49 &&
             chain_peaks(bays).count == 0;
    };
    if (!bends(a, b, left.notch) && !bends(b, a, right.notch)) continue;
    // Both sides must really curve, yet follow the letter's own lean on average. With a slant of
    // -10 the left side's mean angle must lie between -16 and -4, the right side's between 4 and
    // 16.
    if (chain_mean_angle_dev(a, slant) + chain_mean_angle_dev(b, -slant) > 15 &&
        std::abs(chain_mean_angle(a) - slant) < 6 && std::abs(chain_mean_angle(b) + slant) < 6)
      return true;
  }
  return false;
}

// test_outline_of_l fills this from the original view. verify_l and DECISION read it later, when
// they may be working on a straightened one.
struct FOUND {
  bool is_broken = false;      // a gap in its middle
  bool is_bent = false;        // the left side bends in sharply, as under the flag of a one
  bool has_flag_left = false;  // a small one, at the top
  bool has_rising_foot = false;
  // The tests compare this with octal literals, one digit for each stretch of rows: 012 is the
  // number ten, not twelve.
  i32 sequence = 0;            // of strokes, row by row
  i32 dips = 0, last_dip = 0;  // bays of the top, and the depth of the last
};

VERDICT test_outline_of_l(const GLYPH_VIEWS& glyph, FOUND& found) {
  const RUN_PROFILE& rows = glyph.upright.runs;
  const RUN_SHARES& columns = glyph.across.runs;
  const POINT_CHAIN &left = glyph.left().fit, &right = glyph.right().fit, &bottom = glyph.bottom().fit;
  const POINT_CHAIN& dips = glyph.top().notch;
  const i32 width = glyph.width(), height = glyph.height();
  // Noted before any refusal, since a gap does not rule the letter out by itself. Rows without ink
  // pass if their mean position is 47 to 53 percent of the height; a column without ink is refused
  // outright.
  found.is_broken = rows.share[0];
  if (columns.share[0] || (rows.share[0] && is_outside(rows.pos[0], 47, 53))) return refuse();
  if (rows.share[1] < 60 || is_outside(rows.pos[1], 30, 65)) return refuse();
  if (rows.share[2] > 40 || rows.share[3] > 10 || rows.share[4]) return refuse();
  if (columns.share[3] > 40 || columns.share[4]) return refuse();
  found.sequence = run_sequence_code(std::span(rows.runs).first(height), 2);
  // The width is taken a little below the middle, from outer edge to outer edge, and held against
  // the height: at 20 rows, 8 columns still pass.
  const i32 low = std::min(glyph.rows(70), height - 1);
  if (percent_of(width - glyph.right()[low] - glyph.left()[low], height) > 40) return refuse();

  const i32 on_left = chain_longest_step(left), on_right = chain_longest_step(right);
  // One long straight edge is enough, on whichever side it is, but it must cover about 40 percent
  // of the height. The left angle is negated so that a lean to the right is positive for both
  // sides, and more of it is allowed than of a lean to the left.
  const bool is_left_longer = left.dx[on_left] >= right.dx[on_right];
  if (std::max(left.dx[on_left], right.dx[on_right]) < glyph.rows(51)) return refuse();
  if (is_outside(is_left_longer ? -left.angle[on_left] : right.angle[on_right], -10, 25)) return refuse();
  if (left.count == 3 && !is_outside(percent_of(left.x[1], height), 21, 65) && left.turn[1] > 23) return refuse();
  const POINT second = point_of(left, 1);
  found.has_flag_left = second.x < height / 4 && second.turn < -20 && left.angle[0] < -10;
  const PEAKS bays = chain_peaks(dips);
  // A dip of 1 or 2 pixels is taken as noise, and one of at least half the height as the space
  // beside the stem. What lies between is refused: at height 20, depths 3 to 9.
  for (const i32 dip : bays)
    if (const i32 depth = glyph.top().fit.y[dip]; depth > 2 && 2 * depth < height) return refuse();
  found.dips = bays.count, found.last_dip = bays.count ? dips.y[bays.back()] : 0;
  const POINT_CHAIN& below = glyph.bottom().notch;
  if (percent_of(below.y[chain_peak_point(below)], height - 1) > 33) return refuse();
  if (const i32 half = chain_last_x_at_most(right, height / 2); half > 1 && range_min(right.angle, 1, half - 1) < -55)
    return refuse();

  // With a foot, the bend test stops at half the height instead of 60 percent, so that the turn
  // into the foot is less likely to count as a bend of the stem.
  const bool has_foot = found.sequence == 012 || (found.sequence == 0121 && rows.pos[2] >= 51);
  const i32 bend = l_bend_test(left, height, 30, has_foot ? 50 : 60);
  found.is_bent = bend < -64;
  // A result of 1 is straight and passes, and below -64 the letter goes on as bent. Of the rest
  // only 0, an outward bend, passes, and only if the letter has a gap; -50 is refused.
  if (!found.is_bent && bend <= 0 && !(found.is_broken && bend == 0)) return refuse();
  // Must come before the slant: that is measured between rows 2 and height - 3, which are height -
  // 5 apart, so six rows are the fewest that leave a positive distance.
  if (height < 6) return refuse();
  const i32 slant = int_atan_deg(height - 5, glyph.middle_of(height - 3) - glyph.middle_of(2));
  if (is_curved(glyph, slant)) return refuse();
  const i32 foot = range_argmin_last(bottom.y, 0, bottom.segs());
  // The lowest point must not be the last one, because the step after it is examined. That step
  // has to climb by 21 to 39 degrees over at least 3 columns and 30 percent of the width.
  found.has_rising_foot = foot < bottom.segs() && !is_outside(bottom.angle[foot], 21, 39) && bottom.dx[foot] > 2 &&
                          percent_of(bottom.dx[foot], width) >= 30;
  return accept('l');
}

// The ink along the stem: no pinch, and a foot that ends the letter.
VERDICT test_ink_of_l(const GLYPH_VIEWS& glyph, const UPRIGHT_STROKE& stroke) {
  const POINT_CHAIN& ink = glyph.row_ink();
  const i32 width = glyph.width(), height = glyph.height(), near = glyph.rows(13);
  // About a tenth of the height is left out at both ends, where a stroke may taper. In between, a
  // stem of width 6 may thin to 2 pixels of ink but not to 1.
  const i32 least = range_min(ink.y, chain_first_x_at_least(ink, near), chain_last_x_at_most(ink, height - near));
  if (stroke.width > 3 && least >= 0 && 3 * least < stroke.width) return refuse();
  const i32 pinch = chain_low_point(ink);
  // A nearly empty row in the upper part that widens again at once. It is refused only if its
  // neighbours are close together and the ink then grows by more than 35 percent of the width.
  if (pinch > 0 && ink.y[pinch] <= 2 && ink.turn[pinch] >= 91 && ink.x[pinch] < glyph.rows(51) &&
      point_of(ink, pinch + 1).x - ink.x[pinch - 1] < glyph.rows(26) && percent_of(ink.dy[pinch], width) > 35)
    return refuse();
  const i32 foot = range_argmax(ink.y, chain_first_x_at_least(ink, height / 2), ink.segs());
  // Looks below the fullest row of the lower half for the place where the ink has halved. If that
  // comes before 90 percent of the height, the stroke goes on beneath its foot.
  const i32 end = first_index_at_most(ink.y, foot, ink.segs(), point_of(ink, foot).y / 2);
  if (end > 0 && percent_of(ink.x[end], height - 1) < 90 && point_of(ink, foot).y - ink.y[end] > 3) return refuse();
  return accept('l');
}

// A full row in the upper half is the bar of another letter: 0 none, 1 perhaps, 2 surely.
i32 bar_of(const GLYPH_VIEWS& glyph, const UPRIGHT_STROKE& stroke) {
  const POINT_CHAIN& ink = glyph.row_ink();
  const i32 height = glyph.height(), below = stroke.arms[BOTTOM_LEFT], right = stroke.arms[TOP_RIGHT];
  const i32 fullest = range_argmax(ink.y, 0, chain_last_x_at_most(ink, height / 2));
  const i32 row = ink.x[fullest], full = ink.y[fullest];
  // A bar has to be clearly wider than the stem: at stem width 7, a row of 10 counts (70 against
  // 63) and a row of 9 does not.
  if (is_outside(row, glyph.rows(13), glyph.rows(51)) || height >= 6 * full || 7 * full <= 9 * stroke.width) return 0;
  if (row >= glyph.rows(26)) return 2;
  // In this upper fifth an arm at the bottom left speaks for a serif, so with it the answer is at
  // most 1. Without it a bar is sure from 19/128 of the height, or already from just below 13/128
  // if the top right arm is 2 or longer.
  if ((row < glyph.rows(19) || below >= 1) && (row <= glyph.rows(13) || below >= 1 || right < 2))
    return row >= glyph.rows(18) && right >= 2 ? 1 : 0;
  return 2;
}

// What the arms say. The answer of each pattern is in the order of its bits: from a bare stem to one with four arms.
class DECISION {
 public:
  DECISION(const GLYPH_VIEWS& original, const UPRIGHT_STROKE& stroke, const FOUND& found)
      : stroke_(stroke), found_(found), glyph_(stroke.glyph(original)), bar_(bar_of(glyph_, stroke)) {
    shape_.slant = stroke.slant;
  }

  // The bits are 1 top left, 2 bottom left, 4 top right and 8 bottom right, so 13 lacks only the
  // bottom left; 7 and 14 have no case and are refused. Where an arm is too weak to matter, a rule
  // calls this again with a smaller pattern. The number falls with each such call, so the calls
  // end.
  VERDICT of(i32 pattern) {
    switch (pattern) {
      case 0:
        return bare();
      case 1:
        return with_flag();
      case 2:
        if (glyph_.right().fit.angle[glyph_.right().fit.segs() - 1] >= 0 && longest_ > stem_ / 2) return refuse();
        return sans(L_I_OR_1);
      case 3:
        // An arm less than half as long as the other is ignored: 5 above and 2 below is judged as
        // a flag alone.
        if (tl_ > 2 * bl_) return of(1);
        if (stroke_.longest == BOTTOM_LEFT && !arms_are_alike(tl_, bl_) && br_ < 0) return of(2);
        return both_left();
      case 4:
        return longest_ > stem_ / 2 ? refuse() : sans(L_I_OR_1);
      case 5:
        // The division drops the remainder, so 39 rows by 20 columns give 1 and are refused; the
        // letter must be at least twice as high as wide.
        return height_ / width_ < 2 || tl_ < 2 * tr_ ? refuse() : answer(L_I_OR_1);
      case 6:
        if (stroke_.longest != BOTTOM_LEFT || longest_ > 2 * stem_ || glyph_.upright.runs.share[2]) return refuse();
        return answer(L_I_OR_1);
      case 8:
        if (bar_) return refuse();
        if (percent_of(width_, height_) < 45 && chain_diagonal_cross_end(glyph_.left().fit, 0, 0) > 400)
          return answer('l');
        return foot_on_right(false);
      case 9:
        return foot_on_right(true);
      case 10:
      case 11:
        return both_feet();
      case 12:
        return both_right();
      case 13:
        return all_but_bottom_left();
      case 15:
        if (l_bar_test(glyph_)) return refuse();
        // A top right arm under half of each other arm is dropped, which leaves pattern 11.
        if (stroke_.shortest == TOP_RIGHT && 2 * shortest_ < std::min({tl_, bl_, br_})) return of(11);
        return all_four();
      default:
        return refuse();
    }
  }

 private:
  // Passes on shape_ as it stands, so a rule must set the style before it answers.
  VERDICT answer(i32 code) const { return accept(code, shape_, detail()); }
  VERDICT sans(i32 code) {
    shape_.style = SHAPE_TEST_OUT::SANS;
    return answer(code);
  }
  // The arms, 0 to 7 each.
  i32 detail() const {
    i32 bits = 0;
    // Three bits for each arm, in index order. Arms of 2, 0, 9 and -1 become 2, 0, 7 and 0, which
    // gives 2 + 7 * 64 = 450.
    for (i32 arm = 0; arm < ARMS; ++arm) bits |= std::clamp(stroke_.arms[arm], 0, 7) << 3 * arm;
    return bits;
  }

  VERDICT bare() {
    if (found_.has_flag_left || glyph_.upright.runs.share[1] < 80) return refuse();
    // Comes before the bar and bend tests, so a steep stroke is settled without them.
    if (stroke_.slant > 20) return answer('/');
    if (tl_ >= 1 && bl_ >= 1 && tr_ < 0 && br_ < 0) return refuse();
    if (bar_ == 2 || (bar_ == 1 && tr_ - tl_ > 1 && tr_ >= 2 * tl_)) return refuse();
    if (l_bend_test(glyph_.left().fit, height_, 30, 65) < 1 && !found_.is_broken) return refuse();
    if (l_bar_test(glyph_)) return refuse();
    const auto arms = std::ranges::count_if(stroke_.arms, [](i32 arm) { return arm >= 2; });
    if (arms < 2) {
      shape_.style = SHAPE_TEST_OUT::SANS;
      const i32 hook = stroke_.straightened ? 0 : l_bottom_hook(glyph_);
      if (hook < 0) return refuse();
      if (hook > 0) return answer('i');
    }
    // The more a stem leans, the less a slash can be ruled out. One arm of 2 or more raises the
    // limit: a slant of 11 keeps the slash open for a bare stem only.
    if (stroke_.slant > (arms ? 12 : 10)) return answer(look_alikes("lI1/"));
    return answer(found_.is_broken && height_ > 8 * width_ ? '|' : L_I_OR_1);
  }

  VERDICT with_flag() {
    const POINT_CHAIN &top = glyph_.top().fit, &left = glyph_.left().fit;
    if (stroke_.has_foot) return refuse();
    // A flag of 1 or 2 pixels is no evidence, so the stem is judged as bare.
    if (longest_ <= 2) return of(0);
    if (stroke_.flag_falls) return answer('1');
    if (stroke_.straightened) {
      const i32 from = chain_first_y_at_most(top, 60 * height_ / 100), to = chain_first_y_at_most(top, 1);
      // A flag that is flat and has little area under it could also be the bar of a 7, which is
      // why that digit stays in the answer unless the foot rises.
      if (percent_of(chain_area(top, from, to), width_ * width_) < 10 &&
          chain_mean_angle(top, from, top.segs()) > -13) {
        const i32 start = point_of(top, chain_first_y_at_most(top, 2)).x;
        if (height_ / width_ < 3 && percent_of(start, width_) < 30 && top.angle[chain_longest_step(top)] > -15)
          return refuse();
        return answer(found_.has_rising_foot ? L_OR_1 : look_alikes("17"));
      }
    } else if (percent_of(height_, width_) < 140) {
      return refuse();
    }
    const i32 start = chain_last_x_at_most(left, 1);
    if (stroke_.has_head && point_of(left, start + 1).turn > 55 && point_of(left, start).angle > 5) return refuse();
    return sans(L_OR_1);
  }

  VERDICT both_left() const {
    if ((tr_ < 0 && br_ < 0) || l_bend_test(glyph_.left().fit, height_, 30, 65) < 1) return refuse();
    if (longest_ >= 3 && longest_ >= (width_ + 1) / 2) return refuse();
    return answer(longest_ < std::max(3, glyph_.columns(51)) ? L_I_OR_1 : look_alikes("l1]"));
  }

  VERDICT foot_on_right(bool has_flag) {
    if (tl_ > 2 * br_) return of(1);
    // Neither arm may exceed a quarter of the height, rounded up from the half: 5 at height 20.
    if (std::max(tl_, br_) > (height_ + 2) / 4) return refuse();
    if (stroke_.straightened) shape_.style = SHAPE_TEST_OUT::ITALIC;
    if (!has_flag) {
      if (stroke_.straightened && stroke_.has_foot && longest_ <= glyph_.columns(77)) return answer('l');
      return longest_ > stem_ ? refuse() : answer(L_I_OR_1);
    }
    if (found_.sequence == 01 && stem_ < GLYPH_VIEWS::part_of(tl_, 96) && std::abs(tl_ - br_) <= 2)
      return answer(look_alikes("lZ"));
    const POINT_CHAIN& left = glyph_.left().fit;
    if (bar_ || left.x[chain_low_point(left)] >= glyph_.rows(26)) return refuse();
    if (br_ <= glyph_.rows(26)) return answer(L_I_OR_1);
    // A long foot is accepted only if it stands apart from the stem, so that at least 35 percent
    // of the rows in the lowest quarter are cut into two runs.
    return glyph_.row_runs(3 * height_ / 4, height_ - 1).share[2] >= 35 ? answer(L_I_OR_1) : refuse();
  }

  VERDICT both_feet() {
    if (br_ > glyph_.rows(38) && !arms_are_alike(bl_, br_)) return refuse();
    const bool is_end = stroke_.straightened && stroke_.longest == TOP_LEFT && longest_ <= stem_;
    if (is_end || bl_ < 3 || br_ < 3) return answer(L_I_OR_1);
    shape_.style = SHAPE_TEST_OUT::SERIF;
    return answer(L_OR_1);
  }

  VERDICT both_right() const {
    if (stroke_.longest == BOTTOM_RIGHT && longest_ > glyph_.rows(26) && !arms_are_alike(tr_, br_)) return refuse();
    if (l_bend_test(glyph_.left().fit, height_, 30, 65) < 1) return refuse();
    if (bar_ || tl_ - bl_ >= 3 || (tl_ >= 1 && bl_ < 0)) return refuse();
    if (longest_ <= 2) return answer(L_I_OR_1);
    if (longest_ >= (width_ + 1) / 2) return refuse();
    return answer(longest_ < glyph_.columns(51) ? L_I_OR_1 : look_alikes("l1["));
  }

  VERDICT all_but_bottom_left() {
    switch (stroke_.longest) {
      case BOTTOM_LEFT:
        break;
      case BOTTOM_RIGHT:
        if (stroke_.straightened && !bar_ && longest_ <= glyph_.columns(77)) {
          shape_.style = SHAPE_TEST_OUT::ITALIC;
          return answer('l');
        }
        if (!arms_are_alike(tl_, br_) && !arms_are_alike(tr_, br_)) return refuse();
        break;
      default:
        // The left flag is not clearly the longer top arm and does not match the foot. The letter
        // can then pass only as one with both arms on the right, and only if the flag is at most a
        // third of the foot.
        if ((tl_ - tr_ <= 1 || tl_ < 2 * tr_) && !arms_are_alike(tl_, br_))
          return br_ < 3 * tl_ || tr_ - br_ >= 2 ? refuse() : of(12);
        if (l_bar_test(glyph_)) return refuse();
        if (stroke_.longest == TOP_RIGHT && 2 * longest_ > 3 * std::max(tl_, bl_)) return refuse();
    }
    return bar_ ? refuse() : answer(L_I_OR_1);
  }

  VERDICT all_four() {
    const RUN_SHARES& rows = glyph_.upright.runs;
    if (stroke_.longest == TOP_LEFT || stroke_.longest == TOP_RIGHT) {
      // Two equal top arms that both differ from the arms below them are a crossbar rather than
      // serifs.
      if (arms_are_alike(tl_, tr_) && !arms_are_alike(tl_, bl_) && !arms_are_alike(tr_, br_)) return refuse();
      if (stroke_.longest == TOP_RIGHT) {
        if (2 * longest_ > 3 * std::max(tl_, bl_)) return refuse();
        if (height_ < 24 && percent_of(width_, height_) >= 71 && found_.last_dip) return refuse();
        const i32 apart = tr_ - br_;
        if (tr_ - bl_ >= 2 && tr_ >= 2 * bl_ && apart >= 2 && apart >= br_ / 2) return refuse();
      }
    }
    if (stroke_.longest == BOTTOM_RIGHT && 2 * longest_ > 3 * bl_) {
      if (rows.share[2] >= 16 && rows.pos[2] > 60) return refuse();
      if (!arms_are_alike(br_, tl_) && !arms_are_alike(br_, bl_) && !arms_are_alike(br_, tr_)) return refuse();
    }
    // Likeness need not carry over from pair to pair, so the four arms are compared all the way
    // round. Only an even set of at least 3 pixels settles on I.
    const bool are_even = arms_are_alike(tl_, tr_) && arms_are_alike(bl_, br_) && arms_are_alike(tl_, bl_);
    if (!are_even || !arms_are_alike(tr_, br_)) return answer(L_I_OR_1);
    if (stroke_.straightened) shape_.style = SHAPE_TEST_OUT::ITALIC;
    if (longest_ < 3) return answer(L_I_OR_1);
    shape_.style = SHAPE_TEST_OUT::SERIF;
    return answer('I');
  }

  // Members are initialised in the order of their declaration: bar_ and the sizes read glyph_, and
  // longest_ reads stroke_. The references also mean that the caller's stroke and FOUND must
  // outlive this object.
  const UPRIGHT_STROKE& stroke_;
  const FOUND& found_;
  const GLYPH_VIEWS& glyph_;
  const i32 bar_;
  const i32 width_ = glyph_.width(), height_ = glyph_.height(), stem_ = stroke_.width;
  const i32 tl_ = stroke_.arms[TOP_LEFT], bl_ = stroke_.arms[BOTTOM_LEFT], tr_ = stroke_.arms[TOP_RIGHT],
            br_ = stroke_.arms[BOTTOM_RIGHT];
  const i32 longest_ = stroke_.arms[stroke_.longest], shortest_ = stroke_.arms[stroke_.shortest];
  SHAPE_TEST_OUT shape_;
};

}  // namespace

VERDICT verify_l(const GLYPH_VIEWS& original) {
  FOUND found;
  // The outline is tested first because it fills found and needs no stroke. The ink and the arms
  // are then read from the view that the stroke selects. An answer of 0 is a refusal and is passed
  // on as it is.
  if (const VERDICT outline = test_outline_of_l(original, found); !outline.answer) return outline;
  const auto stroke = upright_stroke_of(original);
  if (!stroke) return refuse();
  const GLYPH_VIEWS& glyph = stroke->glyph(original);
  if (const VERDICT ink = test_ink_of_l(glyph, *stroke); !ink.answer) return ink;
  if (!stroke->has_head && !stroke->has_foot && (stroke->pattern || l_bottom_hook(glyph) > 0)) {
    const POINT_CHAIN& ink = glyph.row_ink();
    const i32 flag = chain_first_y_at_most(glyph.top().fit, glyph.rows(51));
    // Finds the thinnest row above the one where the top outline reaches the stem. Ink that goes
    // 5, 3, 6 there is a real notch and is refused, while 4, 3, 6 is not, as it loses only one
    // pixel.
    const i32 k = range_argmin(ink.y, 1, chain_first_x_at_least(ink, point_of(glyph.top().fit, flag).y));
    const MEASURE next = point_of(ink, k + 1).y;
    if (k > 0 && stroke->pattern > 4 && ink.y[k] + 4 <= next) return refuse();
    if (k > 0 && ink.y[k] + 2 < next && ink.y[k] + 1 < ink.y[k - 1]) return refuse();
  }
  // A bent left side leaves only the digit one, and DECISION is not asked. The flag must show as a
  // single deep bay in the right half of the top, with 26 to 39 percent of the rows cut in two.
  if (found.is_bent) {
    const RUN_SHARES& rows = original.upright.runs;
    const POINT_CHAIN& dips = original.top().notch;
    const i32 dip = chain_peak_point(dips);
    const bool is_flag = !stroke->straightened && found.dips == 1 && dips.x[dip] > original.width() / 2 &&
                         dips.y[dip] > original.height() / 4;
    if (!is_flag || is_outside(rows.share[2], 26, 39) || is_outside(rows.pos[2], 61, 79)) return refuse();
    return accept('1');
  }
  return DECISION(original, *stroke, found).of(stroke->pattern);
}

}  // namespace zenk
