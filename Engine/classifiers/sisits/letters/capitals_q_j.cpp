// The rules of Q and J.
#include "Engine/classifiers/sisits/letters/capitals.h"
#include "Engine/classifiers/sisits/letters/letter_verifiers.h"

namespace zenk {
namespace {

// --- Q ---

enum class BALANCE { none, sharp, even };

// How much the upper corners are cut off. `left`, `right`: down to which row.
BALANCE q_corner_balance(const GLYPH_VIEWS& glyph, i32 left, i32 right) {
  // The depths in `top.y` count rows from above, so `left` and `right` pick the stretch of the
  // upper edge that is judged. A back turn outside that stretch does not matter here.
  const POINT_CHAIN& top = glyph.top().fit;
  const i32 from = first_index_at_most(top.y, 0, top.segs(), left),
            to = last_index_at_most(top.y, 0, top.segs(), right);
  // A negative `to` means that no point lies that high. It must be caught here, before it serves
  // as an index below.
  if (to < 0 || !chain_turns_nonneg(top, from, to)) return BALANCE::none;
  const i32 start = std::max(first_index_at_most(top.y, 0, top.segs(), right), 0);
  const i32 is_single = glyph.upright.ink.sample[0] == 1;
  const i32 on_left = chain_diagonal_cross_start(top, top.x[start], is_single),
            on_right = chain_diagonal_cross_end(top, glyph.width() - top.x[to] - 1, is_single);
  // The right cut is measured against the left one. With 10 on the left, 3 on the right gives 30
  // and sharp corners, while 4 gives 40 and even ones.
  return percent_of(on_right, on_left) < 38 ? BALANCE::sharp : BALANCE::even;
}

// The tail, looked at from within the ring: rows `top` and below.
enum class TAIL { none, beside, across };
TAIL q_tail_kind(const GLYPH_VIEWS& glyph, i32 top) {
  const i32 width = glyph.width(), height = glyph.height();
  // The cut is taken from the sideways view, so the left edge of the copy is the rim met when
  // going down from row `top`: x counts columns and y tells how deep the bay is. The profiles
  // belong to the whole glyph and have to be built anew for the copy.
  GLYPH_PROFILES part = glyph_copy_rect(glyph.across, 0, top, width - 1, height - 1);
  edge_profile_left(part), run_profile_build(part);
  const POINT_CHAIN& bays = part.left.notch;
  const PEAKS found = chain_peaks(bays);
  if (is_outside(found.count, 1, 2)) return TAIL::none;
  // A bay as deep as the whole part is a column where no ink was met, so nothing closes the ring
  // there.
  for (const i32 bay : found)
    if (bays.y[bay] == part.width) return TAIL::none;
  const i32 first = found[0];
  // One bay means that the tail has no rise of its own with paper on both sides. It still counts
  // as crossing if the bay is not too deep and the edge turns sharply, by 60 or more, at the next
  // point.
  if (found.count == 1) {
    const POINT next = point_of(bays, first + 1);
    const bool is_tail = percent_of(bays.y[first], width) <= 65 && next.y >= 2 && next.turn >= 60;
    return is_tail ? TAIL::across : TAIL::none;
  }
  // The shallowest stretch between the two bays is the top of the tail; `from` and `to` are its
  // ends. In a glyph 40 wide, ends at columns 16 and 20 give a middle of 18, or 45 percent, which
  // lies within 35 to 63.
  const i32 second = found[1], from = range_argmin(bays.y, first, second),
            to = range_argmin_last(bays.y, first, second);
  if (bays.y[from] == 0 || is_outside(percent_of((bays.x[to] + bays.x[from]) / 2, width), 35, 63)) return TAIL::none;
  // A spike at most a column wide, with the next point close by and more than one stroke in its
  // column, is not taken for a tail.
  if (bays.x[from] >= bays.x[to] - 1 && point_of(bays, to + 1).x <= bays.x[from] + 2 &&
      run_profile_of_glyph(part).runs[bays.x[from]] > 1)
    return TAIL::none;
  // Bays of like depth with a steep flank down to the second one mean a tail that crosses the
  // ring. Any other pair that got this far stands beside it.
  const bool is_even = percent_of(bays.y[first] - bays.y[second], width) < 21;
  return is_even && chain_mean_angle(bays, to, second) >= 53 ? TAIL::across : TAIL::beside;
}

// The same from the nearest row above that cuts only the ring.
bool q_tail_bad(const GLYPH_VIEWS& glyph, i32 row) {
  const auto& strokes = glyph.upright.runs.runs;
  while (row > 0 && strokes[row] != 2) --row;
  // The view starts two rows above the row found, so that it begins within the ring. If the search
  // had to climb above `rows(51)`, the tail counts as bad without a look.
  return row < glyph.rows(51) || q_tail_kind(glyph, row - 2) == TAIL::none;
}

// A ring whose tail does not stand out on the right.
VERDICT q_closed_ok(const GLYPH_VIEWS& glyph) {
  const POINT_CHAIN &left = glyph.left().fit, &right = glyph.right().fit, &bottom = glyph.bottom().fit;
  const i32 width = glyph.width(), height = glyph.height();
  if (glyph.across.runs.share[3] > 40) return refuse();
  struct ARC {
    i32 end = 0, bent = 0;
    bool is_round = false;
  };
  const auto measure = [&](const POINT_CHAIN& side) {
    // The arc ends at the first inner point where the side stops turning onwards. If there is
    // none, the whole side is one bend and its last point is the end; otherwise the arc must cover
    // at least 75 percent of the height.
    ARC arc{.end = first_index_at_most(side.turn, 1, side.segs() - 1, 0)};
    const bool is_whole = arc.end < 0;
    if (is_whole) arc.end = side.segs();
    arc.bent = chain_mean_abs_angle(side, 0, arc.end);
    arc.is_round = (is_whole || percent_of(side.x[arc.end], height) >= 75) && !is_outside(arc.bent, 5, 40);
    return arc;
  };
  const ARC on_right = measure(right), on_left = measure(left);
  if (!on_right.is_round || !on_left.is_round || std::abs(on_right.bent - on_left.bent) > 18) return refuse();
  const i32 row = right.x[on_right.end];
  if (q_corner_balance(glyph, row, row) != BALANCE::even) return refuse();
  // `pos` is a percentage, so it is turned into a row first: 30 in a glyph of height 40 gives row
  // 12.
  const TAIL tail = q_tail_kind(glyph, glyph.upright.runs.pos[2] * height / 100);
  if (tail == TAIL::none) return refuse();
  const i32 low = chain_low_point(bottom), end = last_index_at_most(bottom.y, 0, bottom.segs(), 1);
  if (tail == TAIL::beside) return percent_of(point_of(bottom, end).x, width) < 82 ? refuse() : accept('Q');
  // For a crossing tail, the midpoint between the lowest point and the last point within a row of
  // the bottom must lie near or right of the centre.
  if (is_outside((point_of(bottom, end).x + bottom.x[low]) / 2, glyph.columns(54), glyph.columns(74))) return refuse();
  if (end <= low) return accept('Q');
  return end < bottom.segs() - 1 && low > 1 && bottom.turn[end + 1] < 1 && bottom.turn[low - 1] < 1 ? accept('Q')
                                                                                                    : refuse();
}

// Where the ring ends on the right, above the tail.
VERDICT find_ring_end(const GLYPH_VIEWS& glyph, i32 bay, i32& end) {
  const POINT_CHAIN& right = glyph.right().fit;
  // The answer 'Q' only lets the caller go on; what it needs is `end`. The bay itself is the end
  // if the side bends one way down to it.
  end = bay;
  if (chain_turns_nonneg(right, 0, bay)) return accept('Q');
  end = bay - 1;
  // Otherwise the ring may end one point earlier, for example at 4 for a bay at 5, if the piece
  // between is short and does not turn onwards. Refusing small `bay` values first keeps the look
  // at `end - 1` below inside the chain.
  if (bay <= 3 || right.turn[end] > 0 || percent_of(right.dx[end], glyph.height()) > 12) return refuse();
  if (right.dy[end - 1] > 2 && chain_mean_angle(right, range_argmin_last(right.y, 0, end), end) > 45) return refuse();
  return chain_turns_nonneg(right, 0, end) ? accept('Q') : refuse();
}

// --- J ---

// How far a side steps back near its top, percent of the height.
i32 j_side_step(const GLYPH_VIEWS& glyph, const POINT_CHAIN& side) {
  const i32 end = chain_last_x_at_most(side, glyph.rows(51));
  // With no segment above the limit the search gives a negative index, and the answer is 0, which
  // the caller reads as no step. A step 6 deep in a glyph of height 40 gives 15.
  const i32 step = range_argmax(side.angle, 0, end - 1);
  return step < 0 || side.angle[step] < 21 ? 0 : percent_of(side.dy[step], glyph.height());
}

// The stem's right edge runs down and then in, without a foot.
VERDICT test_right_of_j(const GLYPH_VIEWS& glyph) {
  const POINT_CHAIN& right = glyph.right().fit;
  const i32 height = glyph.height(), last = right.segs() - 1;
  const i32 start = std::max(chain_last_x_at_most(right, glyph.rows(51)), 0);
  if (right.segs() - start < 2 || is_outside(right.angle[start], -10, 30)) return refuse();
  // A drop of more than 10 from one angle to the next would be a foot turning outwards. It is
  // forgiven on a piece that shifts by one column at most, is not the last and ends by
  // `rows(115)`.
  for (i32 k = start + 1; k <= last; ++k)
    if (right.angle[k] < right.angle[k - 1] - 10 &&
        (k == last || std::abs(right.dy[k]) > 1 || right.x[k + 1] > glyph.rows(115)))
      return refuse();
  if (right.segs() - start == 2 && is_outside(right.turn[last], 15, 70)) return refuse();
  const i32 middle = std::max(chain_last_x_at_most(right, (height + 1) / 2), 0);
  // A strong outward slope of the upper half refuses the letter, but only if it is measured over
  // more than 15 percent of the height; a shorter stretch says too little.
  return percent_of(right.x[middle], height) > 15 && chain_mean_angle(right, 0, middle) < -15 ? refuse() : accept('J');
}

VERDICT test_hook_of_j(const GLYPH_VIEWS& glyph) {
  const POINT_CHAIN& left = glyph.left().fit;
  const i32 last = left.segs() - 1, most = glyph.height() < 20 ? 5 : 15, low = glyph.rows(115);
  const i32 start = std::max(chain_last_x_at_most(left, glyph.rows(51)), 0);
  if (left.count - start < 3) return refuse();
  i32 steepest = 0, sharpest = 0;
  for (i32 k = start; k <= last; ++k) {
    // Inward slopes above `most` are let pass on small pieces that end by `low`, since a shift of
    // two columns may be mere roughness.
    if (left.angle[k] > most && (std::abs(left.dy[k]) > 2 || left.x[k + 1] > low)) return refuse();
    steepest = std::min(steepest, left.angle[k]);
    // The last segment has no successor, so it must be sorted out before `k + 1` is read. Turns
    // into small pieces are not measured either.
    if (k == last || (std::abs(left.dy[k + 1]) <= 2 && left.x[k + 2] <= low)) continue;
    const i32 turn = left.angle[k + 1] - left.angle[k];
    // A turn back by more than 10 ends the hook, and what follows it is not looked at.
    if (turn > 10) break;
    sharpest = std::min(sharpest, turn);
  }
  // The hook needs both a slope of -20 or beyond and a single turn of -15 or beyond. Angles 2 and
  // then -25 pass, with a turn of -27; a slow bend in steps of 10 does not.
  return steepest > -20 || sharpest > -15 ? refuse() : accept('J');
}

}  // namespace

VERDICT verify_cap_q(const GLYPH_VIEWS& glyph) {
  const POINT_CHAIN &left = glyph.left().fit, &right = glyph.right().fit, &ink = glyph.row_ink();
  const POINT_CHAIN &top = glyph.top().fit, &bottom = glyph.bottom().fit, &bays = glyph.right().notch;
  const i32 width = glyph.width(), height = glyph.height();
  const PEAKS full = chain_peaks(ink), found = chain_peaks(bays);
  if (full.count < 2 || found.count > 1) return refuse();
  // Without a bay on the right there is no row where the tail parts from the ring, and all the
  // tests below are built on that row.
  if (!found.count) return q_closed_ok(glyph);

  // Points of `notch` and `fit` share their numbers, so `bay` is a valid index in `right` too.
  const i32 bay = found[0], tail = bays.x[bay], place = percent_of(tail, height);
  const i32 inset = percent_of(right.y[bay], width);
  if (is_outside(place, 63, 94) || percent_of(bays.y[bay], width) > 75 || right.y[bay] == width) return refuse();
  i32 ring_end = 0;
  if (const VERDICT end = find_ring_end(glyph, bay, ring_end); !end.answer) return end;
  const i32 right_bent = chain_mean_abs_angle(right, 0, ring_end);
  if (is_outside(right_bent, 7, 40)) return refuse();
  // A walk down and to the left from the end of the ring must be stopped before the bottom row;
  // otherwise the ring is open there.
  if (bitmap_diagonal_probe(glyph.upright, {tail, width - right.y[ring_end]}, WAY_UP::down, WAY_SIDE::left).row ==
      height - 1)
    return refuse();
  const RUN_SHARES above = glyph.row_runs(0, tail - 1);
  if (above.share[1] > 60 || above.share[2] < 36 || above.share[3] > 38 || above.share[4] > 18) return refuse();
  // Many rows with three strokes are fine if they lie low, where the tail enters the ring. Between
  // 65 and 74 percent the tail itself has to decide. `pos` refers to the rows above the tail,
  // hence the factor `tail`: 70 of 30 rows is row 21.
  if (above.share[3] > 20 && (above.pos[3] < 65 || (above.pos[3] < 75 && q_tail_bad(glyph, above.pos[3] * tail / 100))))
    return refuse();

  if (left.count < 4) return refuse();
  i32 left_end = first_index_at_most(left.turn, 1, left.segs() - 1, 0);
  const bool is_round = left_end < 0;
  if (is_round) {
    left_end = left.segs();
  } else {
    const i32 end_place = percent_of(left.x[left_end], height);
    if (is_outside(end_place, 65, 95) || (end_place < 77 && percent_of(left.y[left_end], width) > 52)) return refuse();
    if (chain_mean_angle(left, left_end, left.segs()) < -20 && chain_mean_abs_angle(bottom) < 10) return refuse();
  }
  const i32 left_bent = chain_mean_abs_angle(left, 0, left_end);
  if (is_outside(left_bent, 10, 40) || chain_mean_angle(left, 0, left_end) < -17 ||
      std::abs(right_bent - left_bent) > 18)
    return refuse();
  // The left corner is followed down to the end of the left arc, the right one down to the tail.
  const BALANCE corners = q_corner_balance(glyph, left.x[left_end], tail);
  if (corners == BALANCE::none) return refuse();
  if (is_round && inset > 55 && percent_of(tail, point_of(top, last_index_at_most(top.y, 0, top.segs(), tail)).x) < 107)
    return refuse();
  const i32 end = last_index_at_most(bottom.y, 0, bottom.segs(), height - tail);
  if (percent_of(point_of(bottom, end).x, width) < 50 || point_of(bottom, end).turn > 150) return refuse();
  const PEAKS dents = chain_peaks(glyph.bottom().notch);
  if (dents.count > 1) return refuse();
  // The column stays 0 when the bottom has no dent. A glyph with sharp corners then fails the
  // range of 35 to 65 further down.
  i32 tail_column = 0;
  if (dents.count) {
    tail_column = bottom.x[dents[0]];
    if (bottom.y[dents[0]] >= height - tail && tail_column >= width - right.y[ring_end]) return refuse();
  }
  for (const i32 k : full)
    if (ink.x[k] > height / 4 && ink.x[k] < height / 2 && ink.y[k] > glyph.columns(93)) return refuse();
  if (corners == BALANCE::even) return accept('Q');
  // Sharp corners make a weaker Q, so the dent, the place of the tail, the inset and the
  // proportions must all fit as well. A glyph 20 wide and 32 high gives 62 and passes.
  if (is_outside(percent_of(tail_column, width), 35, 65) || is_outside(place, 65, 85) || inset > 40) return refuse();
  return is_outside(percent_of(width, height), 58, 72) ? refuse() : accept('Q');
}

VERDICT verify_cap_j(const GLYPH_VIEWS& glyph) {
  const RUN_SHARES &rows = glyph.upright.runs, &columns = glyph.across.runs;
  const POINT_CHAIN &ink = glyph.row_ink(), &bottom = glyph.bottom().fit, &foot = glyph.bottom().coarse;
  const i32 width = glyph.width(), height = glyph.height();
  // A blank row refuses at once, as the letter is in one piece from top to bottom.
  if (rows.share[0] || rows.share[1] < 45 || rows.share[2] > 45 || columns.share[2] > 65) return refuse();
  if (rows.share[3] + rows.share[4] > 10 || columns.share[3] + columns.share[4] > 10) return refuse();
  // Rows with two strokes come from the hook and the stem side by side, so they must lie low.
  if (rows.share[2] && rows.pos[2] < 60) return refuse();
  if (deepest_of(glyph.right().notch) > 2) return refuse();
  if (const VERDICT side = test_right_of_j(glyph); !side.answer) return side;
  if (const VERDICT hook = test_hook_of_j(glyph); !hook.answer) return hook;

  const i32 half = (height + 1) / 2, middle = (width + 1) / 2;
  if (point_of(foot, chain_last_x_at_most(foot, middle)).x > half) return refuse();
  const i32 end = last_index_at_most(foot.y, chain_first_x_at_least(foot, middle), foot.segs(), half);
  // No point within the range gives a negative `end`, which passes; a found one must close a
  // stretch that bends one way.
  if (end == 0 || (end > 0 && !chain_turns_nonneg(foot, 0, end))) return refuse();
  const i32 left_step = j_side_step(glyph, glyph.left().fit), right_step = j_side_step(glyph, glyph.right().fit);
  if (right_step > 15 && right_step - left_step > 15) return refuse();
  // A step on the left alone needs rows with two strokes to back it up. Without them the right
  // side must step too, and by nearly as much: 20 against 8 passes, 20 against 4 does not.
  if (left_step && !rows.share[2] && (!right_step || (left_step > 15 && left_step - right_step > 15))) return refuse();
  if (const PEAKS full = chain_peaks(ink);
      full.count > 1 && ink.x[full[1]] < height / 2 && ink.y[full[1]] > ink.y[full[0]])
    return refuse();
  // With no step on either side and a strongly bent bottom, the shape fits a closing bracket as
  // well, so both readings are handed back.
  if (!left_step && !right_step && bottom.angle[0] >= 0 && chain_mean_angle(bottom) > 30)
    return accept(look_alikes("J)"));
  return accept('J');
}

}  // namespace zenk
