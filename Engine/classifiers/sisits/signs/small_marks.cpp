// The rules of small marks: dots, commas, quotes, accents and dashes.
//
// Size and place tell them apart, and a rule set sees neither: most answers are groups. What has clear strokes of
// another character is asked before.
#include "Engine/classifiers/sisits/signs/sign_verifiers.h"

namespace zenk {
namespace {

// Sorts a small mark by the slopes, bends and bays of its four sides and by how its ink is spread.
// The glyph is wrapped once in a set of measurements, which a chain of tests then reads from the
// most particular shape to the least: circumflex, two dots, leaning stroke, bar or wave, dash.
// What passes them all by is summed up side by side and sorted into dots, commas and quotes, or
// refused. The first test that holds decides, so each later one may rely on the earlier ones
// having failed.
constexpr i32 CIRCUMFLEX = 0x80, DIAERESIS = 0x81, TILDE = 0x84;

// A mark and how it lies.
struct MARK {
  // This reference, and those to the run shares below, point into the caller's glyph, so a mark
  // must not outlive it.
  const GLYPH_VIEWS& glyph;
  const i32 width = glyph.width(), height = glyph.height();
  // Height in percent of width: 20 wide and 10 high gives 50, a square 100. Fields are initialised
  // in the order of their declaration, so width and height must stay above.
  const i32 tallness = percent_of(height, width);
  const i32 top = chain_mean_angle(glyph.top().fit), bottom = chain_mean_angle(glyph.bottom().fit);
  const i32 left = chain_mean_angle(glyph.left().fit), right = chain_mean_angle(glyph.right().fit);
  const RUN_SHARES &rows = glyph.upright.runs, &columns = glyph.across.runs;

  // Both ends count: ink(0, height - 1) is the whole mark.
  i32 ink(i32 from, i32 to) const { return range_sum(glyph.upright.ink.sample, from, to); }
};

// Reads the finer fitted outline; rules that ask the coarse one instead let small dents pass.
bool is_convex(const EDGE_PROFILE& side) { return chain_turns_nonneg_all(side.fit); }

// --- Accents and dashes ---

// A circumflex: a roof over one bay.
bool mark_code_80(const MARK& mark) {
  // The bay's point number is found on the notch chain and then used on the fitted one, here and
  // in the tests below. That works only while both chains number their points alike.
  const EDGE_PROFILE &top = mark.glyph.top(), &bottom = mark.glyph.bottom();
  const PEAKS bays = chain_peaks(bottom.notch);
  if (mark.columns.share[1] != 100 || bays.count != 1 || bottom.fit.turn[bays[0]] < -110) return false;
  if (mark.left > -5 || mark.right > -5) return false;
  if (chain_find_zigzag(bottom.notch, 0, 65, mark.width / 3, mark.width)) return false;
  if (!is_convex(top) || is_outside(mark.top, -10, 10)) return false;
  const i32 bent = chain_mean_abs_angle(top.fit);
  // A roof this flat could be a bar, so it needs more proof: a coarse outline of just two slopes,
  // at least one of them clear, with the ridge near the middle. In a mark 41 wide, a ridge at 20
  // lies at 50 percent and passes, one at 10 lies at 25 and fails.
  if (bent < 25) {
    const POINT_CHAIN& roof = top.coarse;
    if (bent < 16 || mark.tallness > 50 || roof.count != 3) return false;
    if (roof.angle[0] >= -9 && roof.angle[1] < 10) return false;
    if (is_outside(percent_of(roof.x[1], mark.width - 1), 30, 70)) return false;
  }
  return is_convex(mark.glyph.left()) && is_convex(mark.glyph.right());
}

// Two dots side by side, or what is left of the gap between them.
bool is_diaeresis(const MARK& mark) {
  const RUN_SHARES &rows = mark.rows, &columns = mark.columns;
  if (columns.share[2] || columns.share[3] || columns.share[4] || rows.share[3] || rows.share[4]) return false;
  if (mark.tallness >= 71 || columns.share[0] > 40) return false;
  i32 gap = columns.pos[0];
  // With no empty column the dots touch at their edges. The gap is then sought as an inner point
  // where the column ink falls to zero in a sharp turn; the end points are left out because ink
  // may fade there anyway.
  if (!columns.share[0]) {
    const POINT_CHAIN& ink = mark.glyph.column_ink();
    const i32 least = range_argmin(ink.y, 1, ink.segs() - 1);
    if (least < 0 || ink.y[least] || ink.turn[least] < 100) return false;
    gap = percent_of(ink.x[least], mark.width);
  }
  // The gap may lie from 40 to 60 percent of the width, and the outer sides must be convex and
  // lean much alike, as two equal dots have them.
  return std::abs(50 - gap) < 11 && is_convex(mark.glyph.left()) && is_convex(mark.glyph.right()) &&
         std::abs(mark.right - mark.left) < 31;
}

// A compact stroke that leans: 1 as an acute accent does, -1 as a grave one.
i32 mark_slanted_blob(const MARK& mark, i32& detail) {
  // Any bay, on whichever side, rules the mark out before its slopes are looked at.
  const GLYPH_VIEWS& glyph = mark.glyph;
  for (const EDGE_PROFILE* side : {&glyph.left(), &glyph.right(), &glyph.top(), &glyph.bottom()})
    if (!chain_turns_nonneg_all(side->coarse) || deepest_of(side->notch)) return 0;
  if ((mark.columns.share[1] != 100 && mark.rows.share[1] != 100) || mark.tallness < 50) return 0;
  // A leaning stroke leaves corners of its box empty; more than three quarters of ink means a
  // block or a dot.
  if (percent_of(mark.ink(0, mark.height - 1), mark.width * mark.height) > 75) return 0;
  const bool is_acute = mark.bottom >= 9 && mark.top < -8 && mark.left < -4;
  const bool is_grave = mark.bottom <= -9 && mark.top >= 9 && mark.left >= 5;
  if (!is_acute && !is_grave) return 0;
  // Set before the last test, so a mark that fails on its right side still leaves 50 - left
  // behind, and the caller hands that on to later answers. An acute mark with left -10 and right 7
  // gives 60, then 67.
  detail = 50 - mark.left;
  if (is_acute ? mark.right < 5 : mark.right > -5) return 0;
  detail += mark.right;
  return is_acute ? 1 : -1;
}

// A flat bar: 1; one with a wave, as a tilde has it: -1.
i32 mark_thin_bar(const MARK& mark) {
  const POINT_CHAIN &top = mark.glyph.top().fit, &bottom = mark.glyph.bottom().fit;
  const POINT_CHAIN &above = mark.glyph.top().notch, &below = mark.glyph.bottom().notch;
  const i32 width = mark.width, height = mark.height, area = height * width;
  // Marks flatter than 20 percent, or less than three pixels wider than high, give 0 here and are
  // left to the dash test.
  if (mark.columns.share[1] != 100 || is_outside(mark.tallness, 20, 55) || width - height < 3) return 0;
  const i32 dip = chain_peak_point(above), hollow = chain_peak_point(below);
  const i32 dip_depth = above.y[dip], hollow_depth = below.y[hollow];
  if (std::max(dip_depth, hollow_depth) > height / 2 && percent_of(std::abs(dip_depth - hollow_depth), height) > 30)
    return 0;
  const bool has_both = dip_depth && hollow_depth;
  // A dip and a hollow nearly opposite each other make a waist, not a wave.
  if (has_both && percent_of(std::abs(above.x[dip] - below.x[hollow]), width) < 15) return 0;
  if (mark.bottom > 18) return 0;
  // The ends of a bar may be steep, so the first slope of the top and those behind this point are
  // not held against it. At a width of 40 the limit is column 33.
  const i32 near_end = chain_last_x_at_most(top, (109 * width - 45) / 128);
  if (top.count > 2 && range_max(top.angle, 1, near_end) > 50) return 0;
  if (bottom.count > 2 && range_max(bottom.angle, 0, bottom.segs() - 2) > 50) return 0;
  if (deepest_of(mark.glyph.left().notch) || deepest_of(mark.glyph.right().notch)) return 0;

  // Only this order of dip and hollow counts as a wave; the mirrored one is answered as a flat
  // bar.
  const bool is_wave = has_both && above.x[dip] > width / 2 && below.x[hollow] < width / 2;
  if (!is_wave) return 1;
  // Above zero when the outline is more bent before the point than behind it.
  const auto more_bent_before = [](const POINT_CHAIN& c, i32 point) {
    return chain_mean_abs_angle(c, 0, point) - chain_mean_abs_angle(c, point, c.segs());
  };
  if (percent_of(chain_area_all(above), area) < 6 && mark.top >= -8 && more_bent_before(top, dip) < 9) return 1;
  const bool has_hollow = percent_of(chain_area_all(below), area) > 5 || mark.bottom > 8;
  // The condition takes in both sides of the "or": either a marked hollow or a lower edge bent
  // more behind it makes a tilde.
  return has_hollow || more_bent_before(bottom, hollow) < -8 ? -1 : 1;
}

bool mark_is_dash(const MARK& mark) {
  const POINT_CHAIN &top = mark.glyph.top().fit, &bottom = mark.glyph.bottom().fit;
  const RUN_SHARES& columns = mark.columns;
  const i32 width = mark.width, height = mark.height;
  if (columns.share[0] || columns.share[1] < 91 || columns.share[2] || columns.share[3] || columns.share[4])
    return false;
  // Width must be about 1.8 times the height: 18 by 10 gives 115 and passes, 17 by 10 gives 108
  // and fails.
  if (64 * width / height < 115) return false;
  // A step of one pixel makes a steeper angle on a short edge, so narrow marks are given more
  // room.
  const i32 most_bent = width < 11 ? 24 : 20;
  if (chain_mean_abs_angle(top) > most_bent || chain_mean_abs_angle(bottom) > most_bent) return false;
  if (is_outside(mark.top, -10, 10) || is_outside(mark.bottom, -10, 10)) return false;
  // Ends that taper are those of an accent, and so is a hump.
  const POINT top_end = point_of(top, top.segs() - 1), bottom_end = point_of(bottom, bottom.segs() - 1);
  const bool ends_late = top_end.x > height / 2 && bottom_end.x > height / 2;
  if (ends_late && top_end.angle < -5 && bottom_end.angle > 5) return false;
  const bool starts_early = top.dx[0] < height / 2 && bottom.dx[0] < height / 2;
  if (starts_early && top.angle[0] >= 6 && bottom.angle[0] < -5) return false;
  // The first and last points where the top reaches furthest out. If both lie in the middle half,
  // with clear slopes on either side, the top is a hump; at a width of 40 that means behind 10 and
  // before 30.
  const i32 first = chain_low_point(top), last = range_argmin_last(top.y, 0, top.segs());
  if (top.x[first] > width / 4 && top.x[last] < 3 * width / 4 && chain_mean_angle(top, 0, first) < -20 &&
      chain_mean_angle(top, last, top.segs()) > 20)
    return false;
  const PEAKS bays = chain_peaks(mark.glyph.right().notch);
  if (bays.count && mark.glyph.right().notch.y[bays[0]] > width / 2) return false;
  // One pixel of dent is let pass at any size. Beyond that the limit is a quarter of height - 1:
  // at nine rows a depth of 2 passes and 3 fails.
  for (const EDGE_PROFILE* side : {&mark.glyph.bottom(), &mark.glyph.top()})
    if (const i32 depth = deepest_of(side->notch); depth > 1 && 16 * depth > 4 * height - 4) return false;
  // Below five rows the share of ink isn't asked, as a single row would shift it too much.
  return height < 5 || mark.ink(0, height - 1) >= height * width / 2;
}

// --- Dots, commas and quotes ---

// The left or the right side of a mark.
struct LR_SUMMARY {
  bool is_plain = false;  // no bend inwards
  i32 mean = 0;           // angle
  i32 notch_row = 0;      // percent; 0: no deep bay
  i32 corners = 0;
  bool has_hook = false;
};

// False: no small mark has such a side. `middle`: the row with half of the ink above it, in percent.
bool mark_lr_summary(const MARK& mark, const EDGE_PROFILE& side, i32 middle, LR_SUMMARY& summary) {
  const POINT_CHAIN& fit = side.fit;
  const i32 last_row = mark.height - 1;
  summary.mean = chain_mean_angle(fit), summary.is_plain = chain_turns_nonneg_all(side.coarse);
  const PEAKS bays = chain_peaks(side.notch);
  if (bays.count > 1) return false;
  // A deep bay settles the side: it counts as one corner, the hook and step tests are skipped, and
  // the rest of the outline must be convex. The bay must also keep away from the heavy end: with
  // the middle at 40 percent, a bay at 20 is refused.
  if (bays.count == 1 && side.notch.y[bays[0]] > mark.width / 4) {
    const FEET bay = chain_peak_feet(fit, bays[0]);
    summary.notch_row = percent_of(fit.x[bays[0]], mark.height), summary.corners = 1;
    const bool is_in_place = middle < 50 ? summary.notch_row >= 25 : summary.notch_row <= 75;
    return is_in_place && chain_turns_nonneg(fit, 0, bay.left) && chain_turns_nonneg(fit, bay.right, fit.segs());
  }

  if (!is_outside(mark.top, -14, 14)) {
    // Sides are told apart by address, so callers must pass the glyph's own profile and not a
    // copy. A hook is a steep step near the edge behind which the outline stays beyond half the
    // width.
    if (&side == &mark.glyph.left()) {
      const i32 steepest = range_argmax(fit.angle, 0, fit.segs());
      summary.has_hook = fit.angle[steepest] >= 66 && fit.x[steepest] < 50 && fit.y[steepest] < mark.width / 3 &&
                         range_min(fit.y, steepest + 1, fit.segs()) > mark.width / 2;
    }
    // Looks for the first slope far steeper than the side's mean. If it ends in the upper 40
    // percent, the mark has a shoulder that no dot or comma has, unless it was taken for a hook.
    i32 step = 0;
    while (step < fit.segs() - 1 && (fit.angle[step] - summary.mean <= 35 || fit.dy[step] <= 1)) ++step;
    if (!summary.has_hook && step < fit.segs() - 1 && percent_of(fit.x[step + 1], last_row) < 40) return false;
  }
  if (!is_outside(mark.bottom, -14, 14)) {
    // The same search from the lower end upwards; steps of a pixel or two are forgiven.
    i32 step = fit.segs() - 1;
    while (step >= 1 && fit.angle[step] + summary.mean >= -35) --step;
    const bool is_low = step >= 1 && percent_of(fit.x[step], last_row) >= 61;
    if (is_low && (fit.dy[step] > 2 || fit.dx[step] >= 3)) return false;
  }
  // A point adds one corner at most, however many of the three conditions it meets.
  for (i32 k = 1; k < fit.segs(); ++k)
    summary.corners += fit.turn[k] < -60 || fit.angle[k - 1] >= 71 || fit.angle[k] < -70;
  return true;
}

// The upper or lower end of a mark.
struct TB_SUMMARY {
  i32 mean = 0;                     // angle, as if the mark were as wide as high
  i32 first_col = 0, last_col = 0;  // where it is outermost, percent
};

bool mark_tb_summary(const MARK& mark, const EDGE_PROFILE& end, TB_SUMMARY& summary) {
  const POINT_CHAIN& fit = end.fit;
  const i32 near = mark.glyph.rows(51);
  // Tallness can't be zero here, since the caller refuses marks outside 50 to 500 first. An angle
  // of 12 in a mark twice as high as wide becomes 6.
  summary.mean = 100 * chain_mean_angle(fit) / mark.tallness;
  summary.first_col = percent_of(fit.x[chain_low_point(fit)], mark.width);
  summary.last_col = percent_of(fit.x[range_argmin_last(fit.y, 0, fit.segs())], mark.width);
  // Only the stretch between the outermost points near the edge has to be convex; what lies deeper
  // belongs to the sides.
  return chain_turns_nonneg(fit, chain_first_y_at_most(fit, near), chain_last_y_at_most(fit, near));
}

// Two strokes that hang from one: their heads touch.
bool is_double_quote(const MARK& mark) {
  const GLYPH_VIEWS& glyph = mark.glyph;
  const RUN_SHARES& rows = mark.rows;
  if (is_outside(mark.tallness, 60, 85) || mark.columns.share[1] != 100) return false;
  // Rows with one run must lie above and rows with two below, which is the joined head and the two
  // free strokes.
  if (rows.share[2] < 50 || rows.share[1] + rows.share[2] < 95 || rows.pos[1] > 35 || rows.pos[2] < 60) return false;
  for (const EDGE_PROFILE* side : {&glyph.top(), &glyph.left(), &glyph.right()})
    if (!chain_turns_nonneg_all(side->coarse)) return false;
  if (chain_mean_abs_angle(glyph.top().fit) > 15 || is_outside(mark.left, 0, 20) || is_outside(mark.right, 0, 20))
    return false;
  const POINT_CHAIN& notch = glyph.bottom().notch;
  const PEAKS bays = chain_peaks(notch);
  if (bays.count != 1 || notch.y[bays[0]] < mark.height / 2) return false;
  // The feet of the bay show that it parts the strokes near the middle and not at one side.
  const FEET bay = chain_peak_feet(notch, bays[0]);
  return percent_of(notch.x[bay.left], mark.width) <= 40 && percent_of(notch.x[bay.right], mark.width) >= 40;
}

VERDICT mark_classify_rest(const MARK& mark, i32 detail) {
  const i32 width = mark.width, height = mark.height, tallness = mark.tallness;
  if (is_outside(tallness, 50, 500)) return refuse();
  // Too many rows with several runs leave only the double quote, so the tests below can take the
  // mark for a single stroke.
  if (mark.rows.share[1] < 80) return is_double_quote(mark) ? accept('"', {}, detail) : refuse();
  if (mark.columns.share[3] || mark.columns.share[4]) return refuse();
  constexpr i32 SMALL = 16;
  if (width < SMALL && height < SMALL && run_profile_of_glyph(mark.glyph.across).share[3] > 15) return refuse();

  const POINT_CHAIN& ink = mark.glyph.row_ink();
  const i32 middle = percent_of(chain_area_median_x(ink, 0, ink.segs()), height - 1);
  LR_SUMMARY left, right;
  TB_SUMMARY top, bottom;
  if (!mark_lr_summary(mark, mark.glyph.left(), middle, left)) return refuse();
  if (!mark_lr_summary(mark, mark.glyph.right(), middle, right)) return refuse();
  if (!mark_tb_summary(mark, mark.glyph.top(), top) || !mark_tb_summary(mark, mark.glyph.bottom(), bottom))
    return refuse();
  // A deep bay counts as a corner, so bays on both sides end here too.
  if (left.corners + right.corners > 1) return refuse();

  const i32 taper = left.mean - right.mean, tilt = top.mean - bottom.mean;
  // The detail comes from the taper here; the one passed in serves the double quote alone.
  const auto answer = [&](i32 code) { return accept(code, {}, 50 - taper); };
  constexpr i32 DOT_COMMA_OR_QUOTE = look_alikes(".,`'"), COMMA_OR_QUOTE = look_alikes("',");
  constexpr i32 COMMA_QUOTE_OR_GRAVE = look_alikes(",'`");
  const bool is_comma_with_hook = left.has_hook && left.corners == 1 && !right.corners &&
                                  !is_outside(left.mean + bottom.mean, -9, 14) && std::abs(top.mean) < 10 &&
                                  std::abs(right.mean) < 10;
  // Asked before every row must have a single run, because a hook may split a few rows in two.
  if (is_comma_with_hook && !is_outside(tallness, 106, 144)) return answer(COMMA_QUOTE_OR_GRAVE);
  if (mark.rows.share[1] != 100) return refuse();

  // Dots are as heavy below as above; commas and quotes taper.
  const i32 weight_below = percent_of(mark.ink(height - height / 2, height - 1), mark.ink(0, height / 2 - 1));
  // With an odd height the middle row is in neither half: of nine rows, 0 to 3 are weighed against
  // 5 to 8.
  const bool is_even = left.is_plain && right.is_plain && std::abs(taper) < 10 && std::abs(tilt) < 10;
  if (is_even && !is_outside(tallness, 81, 119)) {
    if (height < 8 || weight_below >= 70) return answer('.');
    return answer(weight_below >= 65 && is_convex(mark.glyph.left()) ? DOT_COMMA_OR_QUOTE : COMMA_OR_QUOTE);
  }
  if (tallness > 60 && tallness < 180) {
    if (height < 8) return answer(DOT_COMMA_OR_QUOTE);
    // The ink fills over four fifths of the box, so its slopes say little and weight decides. At
    // 11 by 11 the limit is 80.
    if (chain_area_all(ink) > (4 * height - 4) * (width - 1) / 5)
      return answer(weight_below >= 75 ? DOT_COMMA_OR_QUOTE : COMMA_OR_QUOTE);
  }
  if (right.notch_row) return left.is_plain ? answer('\'') : refuse();
  if (left.notch_row) return right.is_plain ? answer(COMMA_OR_QUOTE) : refuse();
  // A strong taper is enough alone, a weaker one needs the ends to tilt with it: 20 passes with a
  // tilt of 31, but falls through with 30.
  if (taper >= 36 || (taper >= 16 && tilt > 30)) return answer('\'');
  if (taper < -35 || (taper < -15 && tilt < -30)) return answer(middle >= 40 ? COMMA_QUOTE_OR_GRAVE : COMMA_OR_QUOTE);
  // Midpoint of where the lower end reaches furthest down: columns at 10 and 30 percent give 20, a
  // foot at the left.
  const i32 foot = (bottom.first_col + bottom.last_col) / 2;
  if (foot < 25) return answer(COMMA_OR_QUOTE);
  if (foot > 75) return answer('\'');
  return answer(tallness > 250 ? COMMA_QUOTE_OR_GRAVE : DOT_COMMA_OR_QUOTE);
}

}  // namespace

// Tries the tests in a fixed order and answers with the first that holds. The bar test must
// precede the dash test, since it alone can tell a tilde, and the dash test then takes the flatter
// marks it left.
VERDICT verify_small_marks(const GLYPH_VIEWS& glyph) {
  const MARK mark{glyph};
  i32 detail = 0;
  if (mark_code_80(mark)) return accept(CIRCUMFLEX);
  if (is_diaeresis(mark)) return accept(DIAERESIS);
  // A hexadecimal escape swallows each hex digit behind it, so a letter from a to f or a digit
  // must not directly follow these codes in the string.
  if (const i32 lean = mark_slanted_blob(mark, detail))
    return accept(lean > 0 ? look_alikes("\x83,'") : look_alikes("\x82`"), {}, detail);
  if (const i32 bar = mark_thin_bar(mark)) return accept(bar > 0 ? look_alikes("-_\x84") : TILDE, {}, detail);
  if (mark_is_dash(mark)) return accept(look_alikes("-_"), {}, detail);
  return mark_classify_rest(mark, detail);
}

}  // namespace zenk
