// The rules of ? ¿ # and %.
#include "Engine/classifiers/sisits/signs/sides.h"
#include "Engine/classifiers/sisits/signs/sign_verifiers.h"

namespace zenk {
namespace {

// --- ? and ¿ ---

// The rows between hook and dot.
struct NECK {
  i32 row = 0, place = 0;  // percent of the height
  i32 middle = 0;          // row of the gap
  bool is_empty = false;   // no ink there
};

// Fills `neck` for the tests that follow, which must not run before it. `middle` is set only when
// the letter has empty rows and otherwise stays 0, so it may be read only together with
// `is_empty`.
VERDICT find_neck(const GLYPH_PROFILES& glyph, NECK& neck) {
  const RUN_PROFILE& rows = glyph.runs;
  const POINT_CHAIN& ink = glyph.ink.fit;
  const i32 height = glyph.height;
  if (rows.share[0] > 30) return refuse();
  if (rows.share[0] > 0) {
    // The row worked out from the place of the empty rows may itself hold ink, so it is looked up.
    // If it is empty, `row` moves down to the last empty row before the dot, while `middle` stays
    // where the search began.
    neck.row = neck.middle = rows.pos[0] * (height - 1) / 100, neck.place = rows.pos[0];
    neck.is_empty = rows.runs[neck.row] == 0;
    if (neck.is_empty) {
      while (neck.row < height - 1 && rows.runs[neck.row + 1] == 0) ++neck.row;
      neck.place = percent_of(neck.row, height - 1);
    }
  } else {
    const i32 thinnest = range_argmin_last(ink.y, std::max(chain_last_x_at_most(ink, height / 2), 0), ink.segs() - 1);
    if (thinnest < 0) return refuse();
    neck.row = ink.x[thinnest], neck.place = percent_of(neck.row, height - 1);
    // The height of the dot as a percentage of its widest row. At height 40 with the neck in row
    // 31, 8 rows remain, and with 6 columns of ink that gives 133, which passes. The max keeps the
    // division from meeting 0.
    const i32 dot = (height - neck.row - 1) * 100 / std::max(range_max(ink.y, thinnest, ink.segs()), 1);
    if (is_outside(dot, 70, 160)) return refuse();
  }
  return is_outside(neck.place, 65, 95) ? refuse() : accept('?');
}

// The hook opens to the left; `row`: where most.
VERDICT test_opening_of_hook(const GLYPH_VIEWS& glyph, i32& row) {
  const POINT_CHAIN& left = glyph.left().fit;
  const RUN_PROFILE& rows = glyph.upright.runs;
  const i32 width = glyph.width(), height = glyph.height();
  const PEAKS bays = chain_peaks(glyph.left().notch);
  if (is_outside(bays.count, 1, 2)) return refuse();
  const i32 bay = bays[0], foot = chain_peak_feet(left, bay).left;
  row = left.x[bay];
  if (percent_of(left.x[foot], height) >= 50) return refuse();
  const i32 place = percent_of(row, height);
  if (place > 50) return refuse();
  // An opening in the upper 40 percent must be 30 percent of the width deeper than its upper foot,
  // and the ink behind it must reach 70 percent of the width. One at 40 to 50 percent is spared
  // both tests.
  if (place < 40 && (percent_of(left.y[bay] - left.y[foot], width) < 30 ||
                     percent_of(left.y[bay] + glyph.upright.ink.sample[row], width) < 70))
    return refuse();
  if (rows.runs[row] != 1) return refuse();
  // If no row above the opening cuts two strokes, the hook has no tip hanging down and needs no
  // further test. Otherwise the paper has to lead up behind the tip.
  const i32 parted = first_index_at_least(rows.runs, 0, row - 1, 2);
  if (parted < 0) return accept('?');
  // From the opening the paper leads up into the hook.
  const GLYPH_PLACE from{row, left.y[bay] - 2};
  const GLYPH_PLACE up = bitmap_edge_trace(glyph.upright, from, WAY_UP::up);
  // The way has to end at 30 percent of the width or farther right, below the top row, and no more
  // than 10 percent of the height below the first row with two strokes. Ending in the top row
  // would mean that it ran outside the letter. The diagonal probe is tried only if tracing the
  // edge fails.
  const auto is_inside = [&](GLYPH_PLACE end) {
    return percent_of(end.column, width) >= 30 && end.row != 0 && percent_of(end.row - parted, height) <= 10;
  };
  return is_inside(up) || is_inside(bitmap_diagonal_probe(glyph.upright, from, WAY_UP::up, WAY_SIDE::right))
             ? accept('?')
             : refuse();
}

// The back of the hook, which comes in above the dot. `bays`: on the right.
VERDICT test_back_of_hook(const GLYPH_VIEWS& glyph, i32 row, i32 neck, i32 bays) {
  const POINT_CHAIN& right = glyph.right().fit;
  const i32 height = glyph.height(), outermost = range_argmin_last(right.y, 0, right.segs());
  if (!chain_turns_nonneg(right, 0, chain_first_x_at_least(right, row))) return refuse();
  if (percent_of(right.x[outermost], height) > 55 || bays > 2) return refuse();
  // With bays, the first one marks where the hook comes in: at 55 percent of the height or lower
  // if it is alone, at 45 if a second follows, which must not lie below the neck. Without bays,
  // the last negative turn below the outermost point takes that part.
  if (bays) {
    const PEAKS found = chain_peaks(glyph.right().notch);
    if (percent_of(right.x[found[0]], height - 1) < (bays == 1 ? 55 : 45)) return refuse();
    if (chain_mean_angle(right, outermost, found[0]) < 10) return refuse();
    return bays == 2 && right.x[found[1]] > neck ? refuse() : accept('?');
  }
  const i32 last = last_index_at_most(right.turn, outermost, right.segs() - 1, -1);
  if (last <= outermost || percent_of(right.x[last], height) < 50) return refuse();
  return chain_mean_angle(right, outermost, right.segs()) < 15 ? refuse() : accept('?');
}

// Filled in steps: find_neck sets `neck`, then test_sides_of_question sets `row` and `bays`, and
// question_shape_ok reads them all.
struct HOOK {
  NECK neck;
  i32 row = 0;   // where it opens most
  i32 bays = 0;  // on the right
};
// Its sides, with the neck already found.
VERDICT test_sides_of_question(const GLYPH_VIEWS& glyph, HOOK& hook) {
  if (const VERDICT opening = test_opening_of_hook(glyph, hook.row); !opening.answer) return opening;
  hook.bays = chain_peaks(glyph.right().notch).count;
  return test_back_of_hook(glyph, hook.row, hook.neck.row, hook.bays);
}

// `parts_below`: rows between hook and dot cut two strokes.
VERDICT question_shape_ok(const GLYPH_VIEWS& glyph, const HOOK& hook, bool& parts_below) {
  const auto& [neck, row, bays] = hook;
  const POINT_CHAIN &top = glyph.top().fit, &bottom = glyph.bottom().fit;
  const i32 width = glyph.width(), height = glyph.height();
  parts_below = false;
  // Two bays on the right skip these counts and leave `parts_below` false. verify_question ignores
  // that flag, while verify_code_9a refuses on it.
  if (bays != 2) {
    if (run_profile_of_area(glyph.across, 0, row, width - 1, neck.row).share[2] > 25) return refuse();
    parts_below = glyph.row_runs(row, neck.row - 1).share[2] > 0;
    if (run_profile_of_area(glyph.across, 0, 0, width - 1, neck.row).share[3] >= 31) return refuse();
  }

  // The dot is what the bottom edge shows within this many rows of the base. `from` and `to` are
  // the first and last points that close to it, and both are the same when a single point is.
  const i32 dot = height - neck.row;
  const i32 from = first_index_at_most(bottom.y, 0, bottom.segs(), dot),
            to = last_index_at_most(bottom.y, 0, bottom.segs(), dot);
  const MEASURE start = point_of(bottom, from).x, end = point_of(bottom, to).x;
  if (from == to) {
    if (percent_of(start, width) < 20) return refuse();
  } else {
    if (percent_of(end - start, width) > 55) return refuse();
    // The dot stands below the end of the hook.
    const POINT_CHAIN& right = glyph.right().fit;
    const i32 last = right.x[std::max(chain_last_x_at_most(right, neck.middle), 0)] - 1;
    // width less the depth on the right is the column where the hook's end stops, so the sum is
    // how far the dot reaches beyond it. At width 20, a depth of 12 and an `end` of 14 give 6, or
    // 30 percent, which passes. `is_empty` is tested first because `last` means nothing without a
    // gap.
    if (neck.is_empty && percent_of(depth_of(glyph.right(), last) - width + end, width) > 35) return refuse();
  }
  const i32 first = first_index_at_most(top.y, 0, top.segs(), glyph.rows(51)),
            last = last_index_at_most(top.y, 0, top.segs(), glyph.rows(51));
  if (first < 0 || !chain_turns_nonneg(top, first, last)) return refuse();
  if (percent_of(top.x[last] - top.x[first], width - 1) < (neck.is_empty ? 40 : 80)) return refuse();
  return chain_mean_abs_angle(top, first, last) < (neck.is_empty ? 10 : 14) ? refuse() : accept('?');
}

// Upside down.
GLYPH_PROFILES glyph_rotate_180(const GLYPH_PROFILES& glyph) {
  GLYPH_PROFILES turned;
  turned.height = glyph.height, turned.width = glyph.width, turned.level = glyph.level;
  // Swaps neighbouring bits, then pairs, then halves of bytes, and at last the bytes: bit 0 goes
  // to 1, 3, 7 and then 63. A row starts at the high end of its word and comes out at the low end,
  // so the caller's shift moves it back. The turned glyph carries bits and size but no profiles,
  // which have to be built before they are read.
  const auto reversed = [](u64 bits) {
    constexpr u64 MASKS[] = {0x5555555555555555, 0x3333333333333333, 0x0F0F0F0F0F0F0F0F};
    for (i32 k = 0; k < 3; ++k) bits = (bits >> (1 << k) & MASKS[k]) | (bits & MASKS[k]) << (1 << k);
    return __builtin_bswap64(bits);
  };
  for (i32 row = 0; row < glyph.height; ++row)
    turned.bits[row] = reversed(glyph.bits[glyph.height - 1 - row]) << (GLYPH_SIDE - glyph.width);
  return turned;
}

// --- # ---

// The only bay of an end that is no dent in a slanted edge; -1: there is none, or more.
i32 only_gap(const EDGE_PROFILE& end) {
  i32 gap = -1, count = 0;
  for (const i32 bay : chain_peaks(end.notch)) {
    // A bay counts as a gap when its notch is nearly as deep as the edge itself, which means that
    // it opens at the glyph's border. Any other bay deeper than 2 spoils the end at once, and
    // shallower ones are passed over.
    if (std::abs(end.fit.y[bay] - end.notch.y[bay]) < 3)
      gap = bay, ++count;
    else if (end.notch.y[bay] > 2)
      return -1;
  }
  return count == 1 ? gap : -1;
}

// --- % ---

// Ink of the halves; `is_uneven`: the lower one differs from the others.
VERDICT test_balance_of_percent(const GLYPH_VIEWS& glyph, bool& is_uneven) {
  const auto &columns = glyph.across.ink.sample, &rows = glyph.upright.ink.sample;
  const i32 width = glyph.width(), height = glyph.height();
  // With an odd size the middle line belongs to both halves: at width 21 they are columns 0 to 10
  // and 10 to 20. `all` therefore counts that column twice.
  const i32 left = range_sum(columns, 0, (width + 1) / 2 - 1), right = range_sum(columns, width / 2, width - 1);
  const i32 upper = range_sum(rows, 0, (height + 1) / 2 - 1), lower = range_sum(rows, height / 2, height - 1);
  const auto part = [all = left + right](i32 parts) { return GLYPH_VIEWS::part_of(all, parts); };
  // The limits are shares of the ink in 128ths and differ by direction: of 128 parts, the right
  // half may hold 26 more than the left, but the left only 17 more than the right.
  if (right - left > part(26) || right - left < -part(17)) return refuse();
  if (upper - lower >= part(40) || upper - lower < -part(10)) return refuse();
  if (std::abs(left - lower) >= part(15) || std::abs(right - lower) > part(19)) return refuse();
  is_uneven = std::abs(right - lower) >= part(13) || std::abs(lower - upper) > part(10);
  return accept('%');
}

// The upper bowl is on the left and the lower one on the right.
VERDICT test_sides_of_percent(const GLYPH_VIEWS& glyph, const BAY& left, const BAY& right) {
  const i32 height = glyph.height();
  if (left.count == 0 || right.count == 0 || left.depth < 8 || right.depth < 10) return refuse();
  if (std::abs(left.place - 43) > 24 || std::abs(right.place - 53) >= 25) return refuse();
  // The two bays must lie evenly about the middle: places of 40 and 60 average 50 and pass, while
  // 60 and 62 average 61 and fail, although each is in its own range.
  if (std::abs((right.place + left.place) / 2 - 49) > 7) return refuse();
  const POINT_CHAIN &left_side = glyph.left().fit, &right_side = glyph.right().fit;
  const auto &on_left = glyph.left().sample, &on_right = glyph.right().sample;
  const i32 above = left_side.x[left.at], below = right_side.x[right.at];
  const i32 upper = range_argmin_last(on_left, 0, above), lower = range_argmin(on_right, below, height - 1);
  if (upper < glyph.rows(19) || lower > glyph.rows(109)) return refuse();
  // If on both sides the deepest row touches the outermost one, the edges jump in a single row
  // like square corners, and the sign has no bowls there.
  if (lower - range_argmax_last(on_right, below, lower) == 1 && range_argmax(on_left, upper, above) - upper == 1)
    return refuse();
  return chain_mean_angle(left_side, 0, left.at) > 20 || chain_mean_angle(right_side, right.at, right_side.segs()) < -20
             ? refuse()
             : accept('%');
}

VERDICT test_ends_of_percent(const GLYPH_VIEWS& glyph, const BAY& left, const BAY& right) {
  const POINT_CHAIN &top_side = glyph.top().fit, &bottom_side = glyph.bottom().fit;
  const i32 width = glyph.width(), height = glyph.height();
  const BAY top = bay_of(glyph.top(), 1), bottom = bay_of(glyph.bottom(), 1);
  if (top.count && chain_mean_angle(top_side, 0, top.at) > 20) return refuse();
  if (bottom.count && chain_mean_angle(bottom_side, bottom.at, bottom_side.segs()) < -20) return refuse();
  const bool is_open = bottom_side.y[bottom.at] - glyph.bottom().notch.y[bottom.at] < 3;
  if (bottom.count && is_open && std::abs(left.depth - right.depth) > 11) return refuse();
  if (top.count > 1 || bottom.count > 1) return refuse();
  if (top.count && top.depth >= 11 && std::abs(top.place - 50) > 25) return refuse();
  if (bottom.count) {
    const i32 slope = chain_mean_angle(bottom_side, chain_peak_feet(bottom_side, bottom.at).left, bottom.at);
    if (is_open && (bottom.depth < 14 || is_outside(slope, 40, 75))) return refuse();
    return bottom.depth > 10 && std::abs(bottom.place - 50) > 25 ? refuse() : accept('%');
  }
  if (left.place >= right.place) return refuse();

  // Without a gap below, the sign fills its four corners as its two bowls and its slash do.
  const auto near = [](const EDGE_PROFILE& side, i32 most, bool last) {
    const POINT_CHAIN& fit = side.fit;
    return point_of(fit, last ? last_index_at_most(fit.y, 0, fit.segs(), most)
                              : first_index_at_most(fit.y, 0, fit.segs(), most))
        .x;
  };
  const i32 low = glyph.rows(26) - 1, aside = glyph.columns(26) - 1;
  if (near(glyph.bottom(), low, false) < (width + 1) / 4 || near(glyph.bottom(), low, true) < (109 * width - 45) / 128)
    return refuse();
  if (near(glyph.top(), low, false) > (19 * width + 45) / 128 || near(glyph.top(), low, true) > (96 * width - 32) / 128)
    return refuse();
  if (near(glyph.left(), aside, false) > (height + 1) / 4 ||
      near(glyph.left(), aside, true) > (105 * height - 41) / 128)
    return refuse();
  return near(glyph.right(), aside, false) < (23 * height + 41) / 128 ||
                 near(glyph.right(), aside, true) < (96 * height - 32) / 128
             ? refuse()
             : accept('%');
}

// The sign slanted until its slash stands upright; false: it has none.
bool put_slash_upright(const GLYPH_VIEWS& glyph, const BAY& left, const BAY& right, GLYPH_VIEWS& slanted) {
  const auto &on_left = glyph.left().sample, &on_right = glyph.right().sample;
  const i32 width = glyph.width(), height = glyph.height();
  const i32 low = glyph.left().notch.x[left.at], high = glyph.right().notch.x[right.at];
  // The angle of the line from the lowest left end of the slash to its upper right one. It is
  // taken from the first outermost rows and again from the last, and the two may differ by 6
  // degrees at most, or these points do not belong to one straight stroke.
  const auto slope = [&](i32 from, i32 to) { return int_atan_deg(width - on_right[to] - on_left[from], from - to); };
  const i32 first = slope(range_argmin(on_left, low, height - 1), range_argmin(on_right, 0, high)),
            last = slope(range_argmin_last(on_left, low, height - 1), range_argmin_last(on_right, 0, high));
  if (is_outside(first, 11, 75) || std::abs(first - last) > 6) return false;
  // The mean is rounded up, so 30 and 33 give 32. The view to slant is chosen to keep the shear at
  // 45 degrees or less: a slash at 30 shears the transposed view by 30, one at 60 the upright view
  // by 90 - 60. Building the views can fail too, and then the result is false.
  const i32 angle = (first + 1 + last) / 2;
  slanted.upright = angle < 45 ? glyph_shear(glyph.across, angle) : glyph_shear(glyph.upright, 90 - angle);
  return glyph_views_build(slanted);
}

// Strokes beside the upright slash: one bowl above on its left, one below on its right.
VERDICT test_strokes_of_percent(const GLYPH_VIEWS& slanted) {
  const RUN_SHARES &rows = slanted.upright.runs, &columns = slanted.across.runs;
  // The place of lines with a given number of strokes is judged only if they are more than `least`
  // percent. A few stray lines therefore do no harm wherever they are.
  const auto is_odd = [](const RUN_SHARES& strokes, std::size_t count, i32 least, i32 place, i32 around) {
    return strokes.share[count] > least && std::abs(strokes.pos[count] - place) > around;
  };
  const i32 few_columns = percent_of(3, slanted.width() - 1), few_rows = 2 * percent_of(4, slanted.height() - 1);
  if (columns.share[3] > few_columns || columns.share[4] > few_columns) return refuse();
  if (is_odd(columns, 1, few_columns, 45, 10) || is_odd(columns, 2, few_columns, 52, 12)) return refuse();
  // The more rows cut four strokes, the nearer to the middle they must be centred: within 20
  // percent from a share above 5, within 7 above 15 and within 5 above 30.
  if (rows.share[4] > 60 || is_odd(rows, 4, 30, 50, 5) || is_odd(rows, 4, 15, 50, 7) || is_odd(rows, 4, 5, 50, 20))
    return refuse();
  return is_odd(rows, 1, few_rows, 48, 15) || is_odd(rows, 2, few_rows, 50, 26) || is_odd(rows, 3, few_rows, 40, 20)
             ? refuse()
             : accept('%');
}

VERDICT test_bowls_of_percent(const GLYPH_VIEWS& slanted, i32 slash) {
  const POINT_CHAIN &top = slanted.top().fit, &bottom = slanted.bottom().fit, &ink = slanted.column_ink();
  const POINT_CHAIN &left = slanted.left().fit, &right = slanted.right().fit;
  const i32 width = slanted.width(), height = slanted.height();
  const auto first_half = [&](const POINT_CHAIN& end) {
    return chain_area(end, 0, chain_last_x_at_most(end, slanted.columns(70)));
  };
  const auto second_half = [&](const POINT_CHAIN& end) {
    return chain_area(end, chain_first_x_at_least(end, slanted.columns(58)), end.segs());
  };
  const i32 below = second_half(bottom), above = first_half(top);
  // The free space lies under the left bowl and above the right one. Below, the left part must
  // exceed the right by the factor 1.6875, built from halves, eighths and sixteenths: 16 on the
  // right asks for more than 27. Above, the right part needs 1.25 times the left.
  if (first_half(bottom) <= below + below / 2 + below / 8 + below / 16) return refuse();
  if (second_half(top) < above + above / 4) return refuse();

  // The slash is taken to end on either side where the ink falls to about two thirds of its peak.
  // Whatever stands out beyond `from` and `to` then belongs to the bowls.
  const i32 least = GLYPH_VIEWS::part_of(ink.y[slash], 86);
  const i32 from = point_of(ink, last_index_at_most(ink.y, 0, slash, least)).x,
            to = point_of(ink, first_index_at_most(ink.y, slash, ink.segs(), least)).x;
  const auto reaches = [](const POINT_CHAIN& side, i32 most) {
    return std::pair(point_of(side, first_index_at_most(side.y, 0, side.segs(), most)).x,
                     point_of(side, last_index_at_most(side.y, 0, side.segs(), most)).x);
  };
  const auto [upper_start, upper_end] = reaches(left, from - 1);
  if (upper_start > slanted.rows(19) || upper_end > slanted.rows(102) || height - upper_end < 3 * upper_start)
    return refuse();
  const auto [lower_start, lower_end] = reaches(right, width - to - 2);
  const i32 rest = height - lower_end;
  if (lower_start < (height + 2) / 4 || lower_end < slanted.rows(96) || lower_start < rest / 4 + rest) return refuse();
  if (percent_of(to - from, width) > 30 || percent_of(deepest_of(slanted.right().notch), width) > 7) return refuse();
  return percent_of(deepest_of(slanted.left().notch), width) > 7 ? refuse() : accept('%');
}

}  // namespace

VERDICT verify_question(const GLYPH_VIEWS& glyph) {
  HOOK hook;
  bool parts_below = false;
  if (const VERDICT neck = find_neck(glyph.upright, hook.neck); !neck.answer) return neck;
  const VERDICT sides = test_sides_of_question(glyph, hook);
  return sides.answer ? question_shape_ok(glyph, hook, parts_below) : sides;
}

VERDICT verify_code_9a(const GLYPH_VIEWS& glyph) {
  constexpr i32 TURNED_QUESTION_MARK = 0x9A;
  const RUN_SHARES& rows = glyph.upright.runs;
  if ((rows.share[2] && rows.pos[2] < 55) || percent_of(glyph.height(), glyph.width()) > 300) return refuse();
  // Few letters need more than the first profiles of the turned one.
  GLYPH_PROFILES upside_down = glyph_rotate_180(glyph.upright);
  // The profiles are built as they are needed: strokes and ink for find_neck, the two edges for
  // the sides, and the transposed view last, for question_shape_ok. A new test placed earlier must
  // not read what is built later.
  run_profile_build(upside_down), ink_profile_build(upside_down);
  HOOK hook;
  if (const VERDICT neck = find_neck(upside_down, hook.neck); !neck.answer) return neck;
  edge_profile_left(upside_down), edge_profile_right(upside_down);
  GLYPH_VIEWS turned{.upright = upside_down, .across = {}};
  if (const VERDICT sides = test_sides_of_question(turned, hook); !sides.answer) return sides;
  turned.across = glyph_transpose(turned.upright);
  glyph_profiles_build(turned.across);
  bool parts_below = false;
  const VERDICT question = question_shape_ok(turned, hook, parts_below);
  if (!question.answer) return question;
  return parts_below ? refuse() : accept(TURNED_QUESTION_MARK);
}

VERDICT verify_hash(const GLYPH_VIEWS& glyph) {
  const RUN_SHARES &rows = glyph.upright.runs, &columns = glyph.across.runs;
  const POINT_CHAIN &left = glyph.left().fit, &right = glyph.right().fit, &ink = glyph.row_ink();
  const POINT_CHAIN &top = glyph.top().fit, &bottom = glyph.bottom().fit;
  const i32 width = glyph.width(), height = glyph.height();
  if (rows.share[0] || columns.share[0] || rows.share[3] || rows.share[4]) return refuse();
  if (columns.share[3] > 50 || columns.share[4] > 15 || left.count < 6) return refuse();
  const PEAKS on_left = chain_peaks(glyph.left().notch), on_right = chain_peaks(glyph.right().notch);
  if (is_outside(on_left.count, 1, 2) || is_outside(on_right.count, 1, 2)) return refuse();
  const i32 above = only_gap(glyph.top()), below = only_gap(glyph.bottom());
  if (above < 0 || below < 0) return refuse();
  const auto extent = [&](i32 row) { return width - glyph.right()[row] - glyph.left()[row]; };
  const i32 near = std::max(height / 8, 1), upper = extent(near), lower = extent(height - near - 1);
  if (std::abs(upper - lower) > 2 || std::max(upper, lower) - extent(height / 2) > 2) return refuse();

  const i32 from = left.y[on_left[0]], to = width - std::max(right.y[on_right[0]], right.y[on_right.back()]);
  if (to - from < 1 || from >= top.x[above] || to <= bottom.x[below]) return refuse();
  // The rows left between the tips of the two gaps: at height 40, gaps 18 and 19 deep leave 3.
  // With so few, the upper gap must lie to the right of the lower one, as it does between slanted
  // strokes.
  if (height - bottom.y[below] - top.y[above] < 4 && top.x[above] <= bottom.x[below]) return refuse();
  // The fullest peak in each half is a bar. On a tie the upper half keeps the later peak and the
  // lower half the earlier one, so both choices fall nearest the middle. -1 means that a half has
  // no peak.
  i32 first = -1, second = -1;  // both bars
  for (const i32 bar : chain_peaks(ink)) {
    if (ink.x[bar] < (height + 1) / 2)
      first = first < 0 || ink.y[bar] >= ink.y[first] ? bar : first;
    else
      second = second < 0 || ink.y[bar] > ink.y[second] ? bar : second;
  }
  if (first < 0 || second < 0 || std::abs(ink.y[first] - ink.y[second]) > 2) return refuse();
  const i32 bars = (ink.y[first] + ink.y[second]) / 2;
  if (bars < (width + 1) / 2 || ink.x[first] < height / 4 || ink.x[second] > height - height / 4) return refuse();
  // Between the bars the ink must drop by a quarter of the width and by 3 at least. At width 20,
  // bars of 18 and a thinnest row of 10 give 8, where 5 is enough.
  const i32 dip = bars - range_min(ink.y, first, second);
  if (dip < width / 4 || dip < 3) return refuse();
  const auto is_between = [&](const PEAKS& bays, const POINT_CHAIN& side) {
    return std::any_of(bays.begin(), bays.end(),
                       [&](i32 bay) { return !is_outside(side.x[bay], ink.x[first], ink.x[second]); });
  };
  return is_between(on_left, left) && is_between(on_right, right) ? accept('#') : refuse();
}

VERDICT verify_percent(const GLYPH_VIEWS& glyph) {
  const RUN_SHARES &rows = glyph.upright.runs, &columns = glyph.across.runs;
  const POINT_CHAIN& ink = glyph.row_ink();
  const i32 width = glyph.width(), height = glyph.height();
  if (rows.share[0] || columns.share[0] || rows.share[4] > 25 || columns.share[4] > 58) return refuse();
  bool is_uneven = false;
  if (const VERDICT balance = test_balance_of_percent(glyph, is_uneven); !balance.answer) return balance;
  const BAY top = bay_of(glyph.top(), 1), bottom = bay_of(glyph.bottom(), 1), left = bay_of(glyph.left(), 1),
            right = bay_of(glyph.right(), 1);
  if (top.count + bottom.count + left.count + right.count >= 6 && std::max(top.depth, bottom.depth) > 10)
    return refuse();
  if (const i32 fullest = range_argmax_last(ink.y, 0, ink.segs());
      percent_of(ink.y[fullest], width - 1) > 93 && percent_of(ink.x[fullest], height) > 66)
    return refuse();
  // Uneven ink in the lower half is accepted only with a gap in the bottom edge and with a gap in
  // the top edge, if any, no deeper than about two rows.
  if (is_uneven && (bottom.count == 0 || (top.count && top.depth > percent_of(2, height - 1)))) return refuse();
  if (const VERDICT sides = test_sides_of_percent(glyph, left, right); !sides.answer) return sides;
  if (const VERDICT ends = test_ends_of_percent(glyph, left, right); !ends.answer) return ends;

  // From here on the sign is measured with its slash upright. The slash then shows as the peak in
  // the ink of the columns, which must stand within 5 percent of the middle and fill at least 61
  // percent of the height before strokes and bowls are compared on both sides of it.
  GLYPH_VIEWS slanted;
  if (!put_slash_upright(glyph, left, right, slanted)) return refuse();
  const POINT_CHAIN& slashed = slanted.column_ink();
  const i32 slash = chain_peak_point(slashed);
  if (std::abs(percent_of(slashed.x[slash], slanted.width() - 1) - 50) > 5) return refuse();
  if (percent_of(slashed.y[slash], slanted.height() - 1) < 61) return refuse();
  if (const VERDICT strokes = test_strokes_of_percent(slanted); !strokes.answer) return strokes;
  return test_bowls_of_percent(slanted, slash);
}

}  // namespace zenk
