// The way to the tests, and those of digits and capitals.
#include "Engine/fcon/strokes/stroke_tests.h"

#include <array>
#include <string_view>

#include "Engine/fcon/strokes/slant_by_ink.h"
#include "host/page/letters.h"

namespace zenk {
namespace {

using OUT = SHAPE_TEST_OUT;

struct STEM {
  i32 slant = 0, length = 0;  // of the longest straight run, in degrees to the right, and in percent of the height
};
// The side's angle grows as the left margin widens downwards, which is a lean to the left; hence
// the minus sign. Without a straight run the length tells the caller that there is no stem.
STEM stem_on_the_left(const GLYPH_VIEWS& glyph, i32 tolerance) {
  const POINT_CHAIN& side = glyph.left().fit;
  const RUN run = chain_straight_run(side, ANY_ANGLE, tolerance);
  return {-chain_angle(side, run.start, run.end), percent_of(run.length, glyph.height())};
}
i32 mean_angle_of_run(const POINT_CHAIN& side, i32 tolerance) {
  const RUN run = chain_straight_run(side, ANY_ANGLE, tolerance);
  return run.length ? chain_mean_angle(side, run.start, run.end) : 0;
}

// A 2 has a single bay on its left, under the hook. When a row from there down is crossed by two
// strokes in a large enough share, the end of the base rises as a serif.
bool test_two(const GLYPH_VIEWS& glyph, OUT& out) {
  const PEAKS bays = chain_peaks(glyph.left().notch);
  if (bays.count != 1) return false;
  const i32 row = glyph.left().notch.x[bays[0]];
  if (glyph.row_runs(row, glyph.height() - 1).share[2]) out.style = OUT::SERIF;
  return true;
}

// The bar is the highest peak of ink over the rows, and its right foot in the chain is where it
// ends below. If it ends only with the chain, there is no stem under it to look at, and the style
// stays open.
bool test_four(const GLYPH_VIEWS& glyph, OUT& out) {
  const POINT_CHAIN& ink = glyph.row_ink();
  const i32 end = chain_peak_feet(ink, chain_peak_point(ink)).right;  // of the bar
  const i32 row = ink.x[end];
  if (end != ink.segs() && glyph.has_foot(row, row + 1, row + 1, 1)) out.style = OUT::SERIF;
  return true;
}

// The one opening from below is the space between the legs; serifs are sought on the legs
// underneath its top.
bool test_cap_a(const GLYPH_VIEWS& glyph, OUT& out) {
  const PEAKS openings = chain_peaks(glyph.bottom().notch);
  if (openings.count != 1) return false;
  // The bottom side is measured upwards: height 30 and a depth of 9 put the top of the opening at
  // row 21, and the result is 23. In a shallow opening the row can pass the last one, hence the
  // check that follows.
  const i32 row = glyph.height() - glyph.bottom().fit.y[openings[0]] + 2;
  if (row < glyph.height() && glyph.has_foot(row - 1, row, row, 2)) out.style = OUT::SERIF;
  return true;
}

// B, E, F and L: a stem on the left and strokes that go out from it.
struct ARMED_STEM {
  bool to_the_middle;  // the stem may reach there
  i32 tolerance;
  i32 steepest, flattest;  // slants that a stem without a full column can have
  i32 full_edge;           // percent of the height
};
// The slant of the stem; nothing when there is none.
std::optional<i32> armed_stem(const GLYPH_VIEWS& glyph, const ARMED_STEM& rule, bool by_longest_piece) {
  const POINT_CHAIN &columns = glyph.column_ink(), &side = glyph.left().fit;
  const i32 middle = glyph.width() / 2;
  // The limit falls on a point of the chain, so it may lie somewhat beyond the middle in the first
  // case and short of it in the second.
  const i32 last = rule.to_the_middle ? chain_first_x_at_least(columns, middle) : chain_last_x_at_most(columns, middle);
  constexpr i32 FULL = 80, LONG = 45;  // percent of the height
  // An upright stem fills a column. A slanted one spreads over several, so a straight left side of
  // 45 percent of the height is accepted in its place.
  const bool is_full = percent_of(range_max(columns.y, 0, last), glyph.height()) >= FULL;
  const auto [slant, length] = stem_on_the_left(glyph, rule.tolerance);
  if (!is_full && length < LONG) return {};
  if (!by_longest_piece) return slant;
  if (is_full) return -side.angle[chain_longest_step(side)];
  // Without a full column the lean itself must explain why. For B, with limits 5 and 30, a slant
  // of 12 passes and one of 2 is refused, since so upright a stem would have filled a column.
  return slant >= rule.flattest && slant <= rule.steepest ? std::optional(slant) : std::nullopt;
}

// Two strokes in at least 5 percent of the rows.
bool has_strokes_beside_stem(const GLYPH_VIEWS& glyph) { return glyph.upright.runs.share[2] >= 5; }

// Reports a slant and at most a sans style; serifs of a B are not judged here.
bool test_cap_b(const GLYPH_VIEWS& glyph, OUT& out) {
  const auto slant = armed_stem(glyph, {true, 30, 30, 5, 91}, true);
  if (!slant) return false;
  out.slant = *slant;
  if (glyph.stem_edge() > 90) out.style = OUT::SANS;
  return true;
}

// Serifs at the ends of the arms hang beside the stem.
template <bool LONG_ARMS>
bool test_cap_e(const GLYPH_VIEWS& glyph, OUT& out) {
  // With long arms the slant of the straight run is taken as it is and the limits are not applied.
  // The other form takes the longest piece, and limits it to -5 to 25 degrees if no column is
  // full.
  const auto slant = armed_stem(glyph, {false, 15, 25, LONG_ARMS ? 5 : -5, 91}, !LONG_ARMS);
  if (!slant) return false;
  out.slant = *slant;
  if (has_strokes_beside_stem(glyph))
    out.style = OUT::SERIF;
  else if (glyph.stem_edge() > 90)
    out.style = OUT::SANS;
  return true;
}

// Differs from E and F in that a lean of 5 degrees or more, with nothing beside the stem, also
// counts as sans.
bool test_cap_l(const GLYPH_VIEWS& glyph, OUT& out) {
  const auto slant = armed_stem(glyph, {false, 15, 25, 5, 91}, true);
  if (!slant) return false;
  out.slant = *slant;
  if (has_strokes_beside_stem(glyph))
    out.style = OUT::SERIF;
  else if (glyph.stem_edge() > 90 || out.slant >= 5)
    out.style = OUT::SANS;
  return true;
}

bool test_cap_d(const GLYPH_VIEWS& glyph, OUT& out) {
  const POINT_CHAIN& side = glyph.left().fit;
  if (side.count > 2) {
    // Only inner joints are asked, since a turn needs a piece on both sides.
    const i32 sharpest = range_argmin(side.turn, 1, side.segs());
    if (side.turn[sharpest] < -89) {
      // The margin widens by 3 or more and at once comes back: a dent that the straight back of a
      // D does not have.
      if (side.dy[sharpest] < -2 && side.dy[sharpest - 1] >= 3) return false;
    } else if (side.angle[chain_longest_step(side)] > -5 && side.turn[sharpest] < -30) {
      out.style = OUT::SERIF;
    }
  }
  // Comes after the serif check on purpose: a clean stem edge outweighs a single corner.
  if (glyph.stem_edge() > 90) out.style = OUT::SANS;
  // Without the rounding at both ends.
  i32 from = 0, to = side.segs();
  // The end pieces would tilt the mean. If nothing is left between them, the slant is 0.
  if (to > 0 && side.angle[0] < -55) ++from;
  if (to > from && side.angle[to - 1] >= 56) --to;
  out.slant = from < to ? -chain_mean_angle(side, from, to) : 0;
  return true;
}

// Exactly one broad peak of ink must lie in the middle, from 30 to 70 percent of the height.
// Serifs make two more, above and below it.
bool test_cap_h(const GLYPH_VIEWS& glyph, OUT& out) {
  const POINT_CHAIN& ink = glyph.row_ink();
  const BROAD_PEAKS bars = chain_count_peaks(ink, 4);
  const auto is_middle = [&](i32 bar) { return std::abs(percent_of(ink.x[bar], glyph.height() - 1) - 50) < 21; };
  if (std::ranges::count_if(bars, is_middle) != 1) return false;
  // The right margin is measured from the other side, so its angle has the opposite sign. Left -8
  // and right 6 give (6 + 8) >> 1 = 7 degrees.
  out.slant = (mean_angle_of_run(glyph.right().fit, 21) - mean_angle_of_run(glyph.left().fit, 21)) >> 1;
  // With three peaks the first is the row of the upper serifs; the head is tested from its start
  // to the end of the bar.
  const i32 top = bars.count == 3 ? ink.x[bars.feet[0].left] : 0;
  if (bars.count == 3 && glyph.has_head(top, ink.x[bars.feet[1].right], top, 2))
    out.style = OUT::SERIF;
  else if (glyph.stem_edge() > 90 || out.slant >= 5)
    out.style = OUT::SANS;
  return true;
}

// A K has one opening between its legs. Bays only one pixel deep are taken for roughness and do
// not count.
bool test_cap_k(const GLYPH_VIEWS& glyph, OUT& out) {
  const POINT_CHAIN &legs = glyph.bottom().notch, &side = glyph.left().fit, &columns = glyph.column_ink();
  i32 opening = -1, deep = 0;
  for (const i32 peak : chain_peaks(legs))
    if (legs.y[peak] > 1) opening = peak, ++deep;
  if (deep != 1) return false;

  const RUN run = chain_straight_run(side, ANY_ANGLE, 15, true);
  const i32 angle = run.length ? chain_mean_angle(side, run.start, run.end) : 0;
  const i32 fullest = range_max(columns.y, 0, chain_last_x_at_most(columns, glyph.width() * 26 / 100));
  // An unlikely angle is forgiven when a column in the left quarter is filled but for two pixels,
  // for then there surely is a stem.
  if ((angle < -25 || angle > 10) && fullest < glyph.height() - 2) return false;
  out.slant = -angle;

  // The last point left of the opening that still stands on the ground: the end of the stem's
  // foot. Without one the slant is kept and the style left open.
  const i32 leg = last_index_at_most(legs.y, 0, opening, glyph.height() < 15 ? 1 : 2);
  if (leg < 0 || leg >= legs.segs()) return true;
  const i32 above = glyph.bottom().fit.y[leg + 1];
  if (above < 3) return false;
  const i32 row = glyph.height() - above;
  if (glyph.has_foot(row, glyph.height() - 1, row, 2))
    out.style = OUT::SERIF;
  else if (glyph.stem_edge() > 90)
    out.style = OUT::SANS;
  return true;
}

// Does not check the shape, so the outer sides alone decide, and every glyph is accepted.
bool test_cap_m(const GLYPH_VIEWS& glyph, OUT& out) {
  out.slant = (mean_angle_of_run(glyph.right().fit, 10) - mean_angle_of_run(glyph.left().fit, 10)) >> 1;
  if (glyph.stem_edge() > 90) out.style = OUT::SANS;
  return true;
}

bool test_cap_n(const GLYPH_VIEWS& glyph, OUT& out) {
  const POINT_CHAIN &left = glyph.left().fit, &right = glyph.right().fit;
  const RUN l = chain_straight_run(left, ANY_ANGLE, 10), r = chain_straight_run(right, ANY_ANGLE, 10);
  // Both margins together do not change along two parallel stems.
  std::array<i32, GLYPH_SIDE> margins;
  // When the left margin goes from 6 to 0 and the right one from 0 to 6, the sum stays 6. The
  // least sum is taken off and the rest limited to the width before the fit.
  const i32 height = glyph.height();
  for (i32 row = 0; row < height; ++row) margins[row] = glyph.left()[row] + glyph.right()[row];
  const i32 least = range_min(margins, 0, height - 1);
  for (i32 row = 0; row < height; ++row) margins[row] = std::min(margins[row] - least, glyph.width());
  POINT_CHAIN sum;
  profile_fit(std::span(margins).first(height), glyph.width(), sum);
  const i32 from = chain_last_x_at_most(sum, height / 3), to = chain_first_x_at_least(sum, 2 * height / 3);
  // Only the middle third is judged, since serifs disturb the margins near the ends. A bend of
  // more than 15 degrees means the sides are not parallel.
  if (from < to && std::abs(chain_mean_angle(sum, from, to)) > 15) return false;
  out.slant = (chain_angle(right, r.start, r.end) - chain_angle(left, l.start, l.end)) >> 1;
  const i32 bays = chain_area_all(glyph.left().notch);
  // Serifs leave a hollow between them on the left; below one percent of the box there is none.
  if (bays * 100 < glyph.width() * height) out.style = OUT::SANS;
  return true;
}

bool test_cap_r(const GLYPH_VIEWS& glyph, OUT& out) {
  const POINT_CHAIN& bays = glyph.left().notch;
  out.slant = stem_on_the_left(glyph, 15).slant;
  // In an upright R a hollow of 13 percent of the width lies between serifs. In a slanted one the
  // lean makes such a hollow by itself, so it proves nothing. The stem edge has the last word.
  if (out.slant <= 5 && percent_of(bays.y[chain_peak_point(bays)], glyph.width() - 1) >= 13) out.style = OUT::SERIF;
  if (glyph.stem_edge() > 90) out.style = OUT::SANS;
  return true;
}

bool test_cap_t(const GLYPH_VIEWS& glyph, OUT& out) {
  const POINT_CHAIN& side = glyph.left().fit;
  // In a narrow letter the bar overhangs the stem by few pixels and the fitted step below it is
  // less steep: width 10 asks for 30 degrees, width 20 for 60.
  const i32 width = glyph.width(), steep = width < 12 ? 30 : width < 15 ? 40 : width < 18 ? 50 : 60;
  const i32 under_bar = first_index_at_least(side.angle, 0, side.segs() - 1, steep);
  if (under_bar < 0) return false;
  // Below the step, the piece that covers the most rows is the stem. A still longer piece above
  // the step gives the slant instead, though the stem must pass the angle check first.
  const i32 stem = range_argmax(side.dx, under_bar, side.segs() - 1);
  i32 angle = side.angle[stem];
  if (angle < -25 || angle > 10) return false;
  if (const i32 before = range_argmax(side.dx, 0, under_bar - 1); before >= 0 && side.dx[before] > side.dx[stem])
    angle = side.angle[before];
  out.slant = -angle;
  if (glyph.has_foot(glyph.height() / 2, glyph.rows(96), glyph.rows(96), 1)) out.style = OUT::SERIF;
  return true;
}

// "5" is missing, as are "3", "a", "g", "x" and others: their strokes show neither slant nor serifs.
struct FAMILY {
  std::string_view characters;
  STROKE_TEST test;
};
// Characters in one string share a test. They must be below 128 to fit the table, and one listed
// twice would get the later test.
constexpr FAMILY FAMILIES[] = {
    {"2", test_two},       {"$0Oo", stroke_test_o}, {"4", test_four},        {"A", test_cap_a},
    {"B", test_cap_b},     {"D", test_cap_d},       {"E", test_cap_e<true>}, {"F", test_cap_e<false>},
    {"H", test_cap_h},     {"K", test_cap_k},       {"L", test_cap_l},       {"M", test_cap_m},
    {"N", test_cap_n},     {"R", test_cap_r},       {"T", test_cap_t},       {"b", stroke_test_b},
    {"Cc", stroke_test_c}, {"d", stroke_test_d},    {"e", stroke_test_e},    {"f", stroke_test_f},
    {"h", stroke_test_h},  {"ij", stroke_test_i},   {"k", stroke_test_k},    {"1Il", stroke_test_one},
    {"m", stroke_test_m},  {"n", stroke_test_n},    {"Pp", stroke_test_p},   {"q", stroke_test_q},
    {"r", stroke_test_r},  {"Ss", stroke_test_s},   {"t", stroke_test_t},    {"Uu", stroke_test_u},
    {"Ww", stroke_test_w}, {"Yy", stroke_test_y}};

STROKE_TEST test_of(i32 code) {
  // Built at the first call and kept. Characters without a family stay null, which the caller must
  // check.
  static const auto TESTS = [] {
    std::array<STROKE_TEST, 128> tests{};
    for (const auto& [characters, test] : FAMILIES)
      for (const char c : characters) tests[static_cast<u8>(c)] = test;
    return tests;
  }();
  return code > 0 && code < std::ssize(TESTS) ? TESTS[code] : nullptr;
}

// 0 for a letter that leans back, 1 upright, and one more for every two degrees.
u8 slant_code(i32 degrees) {
  constexpr i32 LEANS_BACK = -3, MOST = 15;
  // 7 degrees give 3, and from 30 on it stays at 15. From -3 to 3 the code is 1.
  return degrees < LEANS_BACK ? u8{0} : static_cast<u8>(std::clamp(std::abs(degrees) / 2, 1, MOST));
}

}  // namespace

void stroke_test_dispatch(GALLEY_LETTER& letter, const PIXELS& image) {
  constexpr i32 NARROWEST = 5, LOWEST = 8;
  letter.slant = letter.style = 0;
  const STROKE_TEST test = test_of(letter.code);
  GLYPH_VIEWS glyph;
  SHAPE_TEST_OUT out;
  // The order matters: the glyph is built only for a letter that has a test and is large enough,
  // and tested only if it could be built. What a refusing test wrote to `out` is dropped.
  if (test && letter.width >= NARROWEST && letter.height >= LOWEST && stroke_glyph_build(glyph, letter, image) &&
      test(glyph, out)) {
    letter.slant = slant_code(out.slant);
    if (out.style == OUT::SERIF) letter.style = LETTER_SERIF;
    if (out.style == OUT::SANS) letter.style = LETTER_SANS_SERIF;
  }
  // Code 0 serves both for unknown and for leaning back, so a letter that a test found leaning
  // back is asked here again.
  if (!letter.slant) letter.slant = slant_by_ink(letter, image);
  constexpr u16 FACES = LETTER_SERIF | LETTER_SANS_SERIF;
  // The recogniser's own opinion fills in only where the strokes gave no style. If both of its
  // flags are set, serif wins.
  if (!letter.style && letter.recognised & FACES)
    letter.style = letter.recognised & LETTER_SERIF ? LETTER_SERIF : LETTER_SANS_SERIF;
}

}  // namespace zenk
