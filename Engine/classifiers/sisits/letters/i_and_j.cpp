// The rules of i and j: a dot over a stem, whose foot tells them apart.
#include "Engine/classifiers/sisits/letters/letter_verifiers.h"

namespace zenk {
namespace {

// The same byte stands last in the look-alike list of verify_ij, so the two must change together.
constexpr i32 INVERTED_EXCLAMATION = 0xA7;

// An i with serifs whose dot has grown onto its stem: the left side steps in below the dot and below the head.
bool i_quick_test(const GLYPH_VIEWS& glyph) {
  const RUN_SHARES &rows = glyph.upright.runs, &columns = glyph.across.runs;
  const POINT_CHAIN &left = glyph.left().fit, &right = glyph.right().fit, &bays = glyph.right().notch;
  const i32 width = glyph.width(), height = glyph.height();
  // An empty row fails here, since this test wants a dot that touches its stem. False is no
  // refusal: verify_ij goes on to look for a gap.
  if (rows.share[0] || rows.share[1] < 85 || rows.share[2] > 10 || rows.share[3] > 10 || rows.share[4]) return false;
  if (columns.share[0] || columns.share[4] || columns.share[3] > 25 || left.angle[0] > 15) return false;

  // Passes over the points where the side turns inward and stops at a turn of zero or outward;
  // segs() or more means there was none.
  const auto next_bend = [&](i32 k) {
    while (k < left.segs() && left.turn[k] >= 1) ++k;
    return k;
  };
  const i32 dot = next_bend(1), head = next_bend(dot + 1);
  // The test of head must come first: it also fails when no dot bend was found, and so keeps the
  // lookups behind it on real points.
  if (head >= left.segs() || is_outside(percent_of(left.x[dot], height), 15, 31) || left.angle[dot] > -52) return false;
  if (is_outside(percent_of(left.x[head], height), 32, 55)) return false;
  const i32 reach = range_min(left.y, dot, head);
  if (reach > 2 && percent_of(reach, width) > 22) return false;
  // A short slanting piece right under the head is its serif, so the straight part of the stem is
  // measured from the next point.
  const i32 from = left.dx[head] <= glyph.rows(15) && !is_outside(left.angle[head], 1, 59) ? head + 1 : head;
  // Joins pieces that bend by less than 25 degrees into one stretch. It can start past the last
  // point, which is why the length must be known before it is compared.
  i32 foot = from + 1;
  while (foot < left.segs() && std::abs(left.turn[foot]) < 25) ++foot;
  const MEASURE length = point_of(left, foot).x - point_of(left, from).x;
  if (!length.is_known() || is_outside(percent_of(length, height), 20, 55)) return false;
  if (is_outside(chain_angle(left, from, foot), -10, 10) || left.angle[foot] > -20) return false;

  // The longest piece on the right is taken for the stem: it must start in the upper half, cover
  // at least 26 percent of the height and stand within 10 degrees of upright.
  const i32 stem = chain_longest_step(right);
  if (percent_of(right.x[stem], height) > 50 || percent_of(right.dx[stem], height) < 26) return false;
  if (is_outside(right.angle[stem], -10, 10)) return false;
  if (stem > 0 && right.turn[stem] < 0) {
    // A bend outward of up to 9 degrees after a short piece is a blunted corner, so the real
    // corner is looked for one point earlier.
    const bool is_soft = right.turn[stem] >= -9 && stem >= 2 && right.dx[stem - 1] <= glyph.rows(15);
    const i32 corner = is_soft ? stem - 1 : stem;
    if (!chain_turns_nonneg(right, 0, corner) || percent_of(point_of(right, corner - 1).dy, width) > 28) return false;
  }
  // A notch above the stem is allowed if the side only turns inward down to it and the piece
  // before it is narrower than 34 percent of the width or at least 55 degrees steep.
  if (const i32 bay = range_argmax(bays.y, 0, stem); stem > 0 && bays.y[bay] > 1) {
    const POINT before = point_of(right, bay - 1);
    if (!chain_turns_nonneg(right, 0, bay) || (percent_of(before.dy, width) >= 34 && before.angle < 55)) return false;
  }
  // Below the stem the right side must either end or step outward, as a foot serif does.
  return stem >= right.segs() - 1 || right.angle[stem + 1] < -14;
}

// --- Dot and stem ---

struct DOTTED {
  i32 dot = 0;                      // height of the dot, rows
  i32 stem = 0;                     // first row of the stem
  i32 length = 0;                   // of the stem
  i32 dot_left = 0, dot_right = 0;  // how far the dot stays from the letter's edges
  i32 dot_width = 0;
  i32 left = 0, right = 0;  // points where the stem begins
  bool is_narrow = false;   // the stem is much thinner than its head and foot
};

// The first row with ink below the gap; 0: there is no gap.
i32 i_stem_top(const GLYPH_VIEWS& glyph) {
  // The place is a percentage, and adding 50 rounds it to the nearest row: 30 percent of 40 rows
  // gives 1250 / 100 = 12.
  const i32 height = glyph.height(), gap = (glyph.upright.runs.pos[0] * height + 50) / 100;
  if (gap >= height || glyph.upright.ink.sample[gap]) return 0;
  i32 row = gap;
  while (row < height && !glyph.upright.ink.sample[row]) ++row;
  return row;
}

VERDICT find_dot(const GLYPH_VIEWS& glyph, DOTTED& parts, i32& stem_top) {
  const POINT_CHAIN &left = glyph.left().fit, &right = glyph.right().fit;
  const std::span<const i32> ink(glyph.upright.ink.sample);
  const i32 width = glyph.width(), height = glyph.height(), deepest = chain_peak_point(left);
  stem_top = i_stem_top(glyph);
  // A left depth equal to the whole width is a row without ink, so the outline itself shows the
  // gap.
  const bool shows_gap = left.y[deepest] == width;
  if (!shows_gap && (!glyph.upright.runs.share[0] || !stem_top)) return refuse();
  const i32 gap = shows_gap ? left.x[deepest] : stem_top;
  if (ink[gap] == 0) {
    // Searches up and down from the empty row. With ink in rows 0 to 5 and again from row 9, a gap
    // at row 7 gives a dot 6 rows high and a stem starting at row 9.
    parts.dot = last_index_at_least(ink, 0, gap, 1) + 1;
    parts.stem = first_index_at_least(ink, gap, height - 1, 1);
  } else {
    parts.dot = gap + 1, parts.stem = gap;
  }
  if (parts.stem < 0) return refuse();
  parts.length = height - parts.stem;
  parts.left = chain_first_x_at_least(left, parts.stem), parts.right = chain_first_x_at_least(right, parts.stem);
  // A sharp, almost level step outward is the edge of the gap and not the side of the stem, so the
  // stem starts one point later.
  if (right.turn[parts.right] < -50 && right.angle[parts.right] < -75) ++parts.right;
  if (parts.dot > 1 && glyph.row_runs(0, parts.dot - 2).share[1] != 100) return refuse();

  // Least depth of a side over the rows of the dot. In a glyph 20 wide, 6 on the left and 5 on the
  // right leave a dot 9 wide.
  const auto reach = [&](const POINT_CHAIN& c) { return range_min(c.y, 0, chain_last_x_at_most(c, parts.dot - 1)); };
  parts.dot_left = reach(left), parts.dot_right = reach(right);
  parts.dot_width = width - parts.dot_left - parts.dot_right;
  const auto width_at = [&](i32 row) { return width - glyph.left()[row] - glyph.right()[row]; };
  i32 widest = 0, thinnest = width;
  for (i32 row = parts.stem; row < height; ++row) {
    widest = std::max(widest, width_at(row));
    // The two rows at either end are left out, so serifs do not hide a thin stem. A stem of four
    // rows or fewer keeps the full width here and does not count as narrow.
    if (row > parts.stem + 1 && row < height - 2) thinnest = std::min(thinnest, width_at(row));
  }
  parts.is_narrow = percent_of(thinnest, width) < 68;

  const i32 dot = parts.dot, dot_width = parts.dot_width;
  if (parts.dot_right > glyph.columns(83)) return refuse();
  // The dot may take at most a third of the height: in 30 rows a dot of 10 passes and one of 11 is
  // refused.
  if (is_outside(percent_of(dot, dot_width), 33, 400) || 3 * dot > height) return refuse();
  if (percent_of(dot, parts.length) > 50 || is_outside(percent_of(parts.stem, height), 15, 50)) return refuse();
  if (percent_of(parts.stem - dot, parts.length) > 65 || percent_of(dot_width, widest) < 13) return refuse();
  // At least half of the dot's box must be inked: a box 9 wide and 6 high has 54 places and needs
  // 27.
  if (percent_of(range_sum(ink, 0, dot - 1), dot_width * dot) < 50) return refuse();
  return accept('i');
}

// --- The foot ---

struct HOOKS {
  i32 right = 0, left = 0;  // points where the sides turn off the stem; the last ones when they do not
  bool differ = false;      // by so much that the letter may be an upside-down question mark
};

// Works on the rows from parts.stem down, so find_dot must have accepted first. It fills shape and
// hooks, which verify_ij reads only after an accept.
VERDICT test_stem(const GLYPH_VIEWS& glyph, const DOTTED& parts, i32 stem_top, SHAPE_TEST_OUT& shape, HOOKS& hooks) {
  const POINT_CHAIN &left = glyph.left().fit, &right = glyph.right().fit, &bays = glyph.right().notch;
  const i32 width = glyph.width(), height = glyph.height(), length = parts.length;
  const i32 left_end = left.segs(), right_end = right.segs();
  const i32 near_left = range_min(left.y, parts.left, left_end),
            near_right = range_min(right.y, parts.right, right_end);
  // The right side may stay much further from the edge than the left.
  if (near_left > std::max(2, glyph.columns(19)) || near_right > std::max(2, glyph.columns(51))) return refuse();
  const i32 left_edge = range_argmax(left.dx, parts.left, left_end - 1);
  const i32 right_edge = range_argmax(right.dx, parts.right, right_end - 1);
  const POINT on_left = point_of(left, left_edge), on_right = point_of(right, right_edge);
  if (on_left.dx > length / 2 && on_right.dx > length / 2) {
    const bool is_upright =
        abs(on_left.angle) < 5 && abs(on_right.angle) < 5 && abs(on_left.angle + on_right.angle) < 10;
    if (is_upright && parts.dot_left - on_left.y > 2) return refuse();
    // Depths are measured inward from either side, so a lean to the right gives a negative angle
    // on the left and a positive one on the right: -10 and 10 give 10. A stem that only tapers, 5
    // and 5, gives 0.
    shape.slant = (on_right.angle - on_left.angle) / 2;
  }
  // Refuses a spike on the right in the upper half of the stem, where the side steps at least 3
  // columns and turns back in by more than 110 degrees.
  for (i32 k = parts.right; k < chain_last_x_at_most(right, parts.stem + length / 2); ++k)
    if (right.turn[k] > 110 && abs(point_of(right, k - 1).dy) >= 3 && right.dy[k] > 2) return refuse();

  // In a glyph under 7 columns a single column makes a steeper angle, so a sharper turn is asked
  // for.
  const i32 sharp = width < 7 ? -35 : -25;
  hooks.right = parts.right;
  while (hooks.right < right_end && right.turn[hooks.right] > sharp) ++hooks.right;
  // A hook on the right belongs to the foot, so one in the upper half of the stem refuses the
  // letter.
  if (right.x[hooks.right] - parts.stem < length / 2) return refuse();
  if (hooks.right < right_end) {
    if (percent_of(right.y[hooks.right], height) > 40) return refuse();
    shape.style = SHAPE_TEST_OUT::SERIF;
  }
  // Without an outward turn the left side has no hook, but then it must keep close to the angle of
  // its longest piece.
  if (chain_turns_nonneg(left, parts.left, left_end)) {
    if (chain_mean_angle_dev(left, parts.left, left_end, on_left.angle) > 10) return refuse();
    hooks.left = left_end;
  } else {
    hooks.left = parts.left;
    while (hooks.left < left_end && left.turn[hooks.left] >= 1) ++hooks.left;
  }

  const RUN_SHARES rows = glyph.row_runs(stem_top ? stem_top : parts.stem, height - 1);
  const i32 parted = rows.share[2] + rows.share[3] + rows.share[4];
  if (rows.share[0] || parted > 63) return refuse();
  if (run_profile_of_area(glyph.across, 0, parts.stem, width - 1, height - 1).share[3] > 30) return refuse();

  // A head that reaches left over a plain stem.
  const i32 bay = range_argmax(bays.y, parts.right, bays.segs());
  // Many rows with several strokes, or a deep bay on the right, are allowed only for a slanted
  // form, which the tests below must confirm.
  if (parted >= 30 || percent_of(point_of(bays, bay).y, width) >= 39) {
    const i32 head = hooks.left;
    if (left.x[head] - parts.stem > length / 2) return refuse();
    if (left.turn[head] > -50 && parts.dot_right > 1 && percent_of(parts.dot_right, width) > 12) return refuse();
    i32 foot = head + 1;
    while (foot < left_end && std::abs(left.turn[foot]) < 22) ++foot;
    const MEASURE straight = point_of(left, foot).x - left.x[head];
    // A stem under 20 rows needs a straight part of 20 percent, a longer one 25: 4 of 16 rows are
    // enough, and 10 of 40.
    if (percent_of(straight, length) < (length < 20 ? 20 : 25)) return refuse();
    if (is_outside(chain_angle(left, head, foot), -35, 5)) return refuse();
    if (foot < left_end && !chain_turns_nonneg(left, foot, left_end)) return refuse();
    // If the right side turns outward at all, it must do so steeply, before its last piece, and
    // then turn only inward, as a rounded foot does.
    if (range_min(right.turn, parts.right, right_end) < 0) {
      i32 turn = parts.right;
      while (turn < right_end && right.turn[turn] >= 1) ++turn;
      if (right.angle[turn] > -50 || turn >= right_end - 1 || !chain_turns_nonneg(right, turn, right_end))
        return refuse();
    }
    // Replaces the SERIF that a hook on the right may have set above.
    shape.style = SHAPE_TEST_OUT::ITALIC;
  }
  if (hooks.right < right_end && hooks.left < left_end) {
    // Compares how sharply the two sides turn off the stem: -100 and -30 differ by 70, which is
    // kept as doubtful, while more than 75 is refused.
    const i32 differ = std::abs(left.turn[hooks.left] - right.turn[hooks.right]);
    if (differ > 75) return refuse();
    hooks.differ = differ > 60;
  }
  return accept('i');
}

// Of the points from k on, the one behind which a side falls back most; 0: none.
i32 sharpest_drop(const POINT_CHAIN& c, i32 from) {
  i32 best = 0;
  // The first candidate is compared with 0, so only steps outward count, and of equal steps the
  // upper one stays.
  for (i32 k = std::max(from, 0); k < c.segs(); ++k)
    if (c.turn[k] < -15 && c.dy[k] < (best ? c.dy[best] : 0)) best = k;
  return best;
}

// The stem grows wider to its foot, as that of an inverted exclamation mark.
bool i_tail_test(const GLYPH_VIEWS& glyph, const DOTTED& parts) {
  const POINT_CHAIN& ink = glyph.row_ink();
  const std::span<const i32> rows(glyph.upright.ink.sample);
  const i32 height = glyph.height(), thinnest = range_argmin_last(ink.y, 0, ink.segs());
  const POINT next = point_of(ink, thinnest + 1);
  // After a sharp bend the ink stays almost even for most of the stem, so it does not grow toward
  // the foot.
  if (next.turn < -55 && percent_of(next.dx, parts.length) >= 76 && next.angle < 6) return false;
  // A last piece that falls off steeply is the rounded end of the stem and would spoil the mean
  // angle.
  const i32 end = point_of(ink, ink.segs() - 1).angle < -60 ? ink.segs() - 1 : ink.segs();
  const i32 fall = range_argmin(ink.angle, thinnest, end - 1);
  if (point_of(ink, fall).angle < 0 && percent_of(ink.x[fall] - parts.stem, parts.length) < 50) return false;
  if (thinnest < end - 2) {
    const POINT bend = point_of(ink, range_argmax(ink.turn, thinnest + 1, end));
    // Ink that jumps suddenly, or only near the bottom, is a serif and not a steady widening.
    if (bend.turn > 30 && (bend.dy > 2 || percent_of(bend.x, height) > 75)) return false;
  }
  // Leaves out the steep rise from the thinnest place into the stem.
  const i32 from = thinnest + (ink.angle[thinnest] >= 51);
  if (chain_mean_angle(ink, from, end) > 14) return true;
  // When the slope does not decide, the ink of the halves does. With first 10 and height 31, half
  // is 10: rows 10 to 19 against 20 to 30, the odd row going to the lower half.
  const i32 first = point_of(ink, from).x, half = (height - first) / 2;
  const i32 upper = range_sum(rows, first, first + half - 1), lower = range_sum(rows, first + half, height - 1);
  return percent_of(upper, lower) < 60;
}

}  // namespace

// The quick test comes first because find_dot would refuse a dot that has no gap under it. After
// that find_dot, test_stem and the hook tests each need what the step before found, and a refusal
// is passed on as it is.
VERDICT verify_ij(const GLYPH_VIEWS& glyph) {
  const RUN_SHARES &rows = glyph.upright.runs, &columns = glyph.across.runs;
  const POINT_CHAIN &left = glyph.left().fit, &right = glyph.right().fit;
  const i32 width = glyph.width(), height = glyph.height();
  if (i_quick_test(glyph)) return accept('i', {.style = SHAPE_TEST_OUT::SERIF});
  if (rows.share[3] || rows.share[4] || columns.share[4]) return refuse();
  if (rows.share[1] < 30 || is_outside(rows.pos[1], 35, 65)) return refuse();
  DOTTED parts;
  i32 stem_top = 0;
  if (const VERDICT dot = find_dot(glyph, parts, stem_top); !dot.answer) return dot;
  SHAPE_TEST_OUT shape;
  HOOKS hooks;
  if (const VERDICT stem = test_stem(glyph, parts, stem_top, shape, hooks); !stem.answer) return stem;

  const i32 length = parts.length, dot = parts.dot, middle = parts.stem + (length + 1) / 2;
  const i32 thickness = width - depth_of(glyph.right(), middle) - depth_of(glyph.left(), middle);
  if (percent_of(thickness, length) > 75) return refuse();
  // A dot at most half as high as wide is a bar, which could be the top of another character. At 9
  // wide and 5 high, a stem 4 thick is refused and one 5 thick passes.
  if (dot <= (parts.dot_width + 1) / 2) {
    if (parts.dot_width - thickness >= 3 && thickness < (parts.dot_width + 1) / 2) return refuse();
    // The middle of a stem of one row lies below the glyph, hence the test against height.
    if (middle < height && glyph.middle_of(middle) - glyph.middle_of(dot / 2) > glyph.columns(19)) return refuse();
  }
  const POINT_CHAIN& below = glyph.bottom().notch;
  // Seen from below, a deep bay means the letter stands on two feet.
  if (percent_of(below.y[chain_peak_point(below)], height) > 15) return refuse();

  // Hooks in the lower part of the stem.
  const i32 low = parts.stem + GLYPH_VIEWS::part_of(length, 51);
  const i32 left_hook = sharpest_drop(left, chain_first_x_at_least(left, low));
  const i32 right_from = std::max(chain_first_x_at_least(right, low), 0), right_hook = sharpest_drop(right, right_from);
  i32 right_rise = 0;
  // Finds the widest step by which the right side moves inward over a long enough piece, as it
  // does above a tail that swings left; 0 means none.
  for (i32 k = right_from; k < right.segs(); ++k)
    if (right.dx[k] > std::max(2, glyph.rows(15)) && right.turn[k] >= 16 && right.turn[k] <= 74 &&
        right.dy[k] > (right_rise ? right.dy[right_rise] : 0))
      right_rise = k;
  if (parts.is_narrow && 2 * length < height) return refuse();
  if (percent_of(parts.stem - dot, height) > 35) return refuse();
  if (parts.is_narrow && !left_hook && !right_hook && hooks.left < left.segs() && left.y[hooks.left] > width / 2 &&
      hooks.right == right.segs() && 3 * dot > length)
    return refuse();
  // Must come before the decisions below, which would not offer the second look-alike.
  if (hooks.differ) return accept(look_alikes("i\x9A"), shape);

  const i32 half = parts.stem + length / 2, below_half = chain_first_x_at_least(left, half);
  const bool is_plain = width > 2 && range_min(left.turn, parts.left, left.segs()) >= -30 &&
                        range_min(right.turn, parts.right, right.segs()) >= -30 &&
                        (below_half < 0 || range_min(left.angle, below_half, left.segs() - 1) > -35);
  // A tail to the left needs both sides to agree: the left one moves out while the right one moves
  // in.
  const bool hooks_left = left_hook && right_rise && !right_hook;
  if (hooks_left && parts.is_narrow && 3 * dot > length) return refuse();
  if (is_plain) return accept(i_tail_test(glyph, parts) ? INVERTED_EXCLAMATION : look_alikes("ij;\xA7"), shape);
  if (hooks_left) {
    const i32 reach = range_min(left.y, below_half, left.segs());
    // The tail must reach more than 2 columns beyond the left side at half the stem: from a depth
    // of 8, a reach of 5 gives j and 6 leaves the choice open.
    return accept(reach < depth_of(glyph.left(), half) - 2 ? 'j' : look_alikes("ij;"), shape);
  }
  return accept(right_hook ? 'i' : look_alikes("ij;"), shape);
}

}  // namespace zenk
