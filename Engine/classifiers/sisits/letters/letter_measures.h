// Measures of a letter that limits are set on, by name. Those of the trainer are written in them.
//
// All look at one side of a glyph or its transposed form; places and lengths are percent of it, angles are degrees.
#pragma once

#include <string_view>

#include "Engine/classifiers/sisits/records/measure.h"

namespace zenk {

// From where a letter is looked at. ROWS and COLUMNS are its strokes and ink, LETTER the whole.
enum class VIEW : u8 { LEFT, RIGHT, TOP, BOTTOM, ROWS, COLUMNS, LETTER };

// A row of the table. The function always gets both a glyph and a side, so that measures of every
// kind share one signature and ignore what they do not need.
struct LETTER_MEASURE {
  std::string_view name;
  enum { OF_SIDE, OF_STROKES, OF_LETTER } kind;
  i32 (*of)(const GLYPH_PROFILES& glyph, const EDGE_PROFILE& side);

  i32 value(const GLYPH_VIEWS& letter, VIEW view) const {
    using enum VIEW;
    // In the transposed form the top of the letter is the left side and the bottom is the right
    // side, so four sides are read with the code for two.
    const bool is_across = view == TOP || view == BOTTOM || view == COLUMNS;
    const GLYPH_PROFILES& glyph = is_across ? letter.across : letter.upright;
    // ROWS, COLUMNS and LETTER get the left side only to fill the argument.
    return of(glyph, view == RIGHT || view == BOTTOM ? glyph.right : glyph.left);
  }
};

namespace letter_measure {

using GLYPH = const GLYPH_PROFILES&;
using SIDE = const EDGE_PROFILE&;

// Gives the number of a point and not a depth. The same number is used in side.fit, so both chains
// must keep the same points.
inline i32 bay(SIDE side) { return chain_peak_point(side.notch); }
// Lengths along a side are percent of its rows, depths percent of its range; mixing the two would
// put limits on different scales.
inline i32 of_length(SIDE side, i32 rows) { return percent_of(rows, side.count); }
inline i32 of_depth(SIDE side, i32 columns) { return percent_of(columns, side.range); }
inline i32 of_area(SIDE side, const POINT_CHAIN& c) { return percent_of(chain_area_all(c), side.count * side.range); }
// Rounds down: a side of 10 rows is read at rows 2, 5 and 7 for the three quarters.
inline i32 row_at(SIDE side, i32 quarter) { return std::min(quarter * side.count / 4, side.count - 1); }
// The split falls on a point of the chain, so the two halves can be unequal: with points at 0, 5
// and 30 in 40 rows it lies at row 5. Both half measures use it, so they meet without a gap.
inline i32 middle(SIDE side) { return std::max(chain_last_x_at_most(side.fit, side.count / 2), 0); }
// First or last row whose depth is at most a quarter of the range: for a range of 22, a depth of 5
// or less.
inline i32 near(SIDE side, bool last) {
  const i32 most = side.range / 4, end = side.count - 1;
  return last ? last_index_at_most(side.sample, 0, end, most) : first_index_at_most(side.sample, 0, end, most);
}
inline i32 third(GLYPH glyph, i32 number, std::size_t strokes) {
  // Neighbouring thirds share their border, so no row is lost or counted twice: 10 rows split into
  // 0 to 2, 3 to 5 and 6 to 9. The share is of the third's own rows, not of the whole glyph.
  const i32 from = number * glyph.height / 3, to = (number + 1) * glyph.height / 3;
  return run_class_stats(std::span(glyph.runs.runs).subspan(from, to - from)).share[strokes];
}
inline i32 place_of(GLYPH glyph, std::size_t strokes) {
  // Where no row has that many strokes there is no place to give, and the middle stands in for it.
  return glyph.runs.share[strokes] ? glyph.runs.pos[strokes] : 50;
}
// Looks only between the two ends of the chain, where ink often runs thin anyway; with no point
// between them it falls back to point 0.
inline i32 thinnest(const POINT_CHAIN& ink) { return std::max(range_argmin(ink.y, 1, ink.segs() - 1), 0); }
inline i32 ink_of_quarter(GLYPH glyph, i32 number) {
  const i32 all = range_sum(glyph.ink.sample, 0, glyph.height - 1);
  // The upper bound is the first row of the next quarter, hence the - 1 in the sum: 10 rows split
  // into 0 to 1, 2 to 4, 5 to 6 and 7 to 9. The result is percent of all the ink, so the four
  // quarters add up to about 100.
  const i32 from = number * glyph.height / 4, to = (number + 1) * glyph.height / 4;
  return percent_of(range_sum(glyph.ink.sample, from, to - 1), all);
}

}  // namespace letter_measure

// A limit names its measure by the place in this table, so moving or inserting a row changes what
// stored numbers refer to. Places are u8, which bounds the table at 256 rows.
inline constexpr auto LETTER_MEASURES = [] {
  using namespace letter_measure;
  constexpr auto OF_SIDE = LETTER_MEASURE::OF_SIDE, OF_STROKES = LETTER_MEASURE::OF_STROKES,
                 OF_LETTER = LETTER_MEASURE::OF_LETTER;
  // Turns are negative where a side bends outward, so the sharpest turn out is a minimum and the
  // sharpest turn in a maximum. Tallness is capped at 1000 so that very thin glyphs do not run off
  // the scale. The lean is half the difference of the two side angles, because a slant moves them
  // in opposite directions while a taper cancels out.
  return std::to_array<LETTER_MEASURE>({
      {"angle", OF_SIDE, [](GLYPH, SIDE s) { return chain_mean_angle(s.fit); }},
      {"steepness", OF_SIDE, [](GLYPH, SIDE s) { return chain_mean_abs_angle(s.fit); }},
      {"angle of the first half", OF_SIDE, [](GLYPH, SIDE s) { return chain_mean_angle(s.fit, 0, middle(s)); }},
      {"angle of the second half", OF_SIDE,
       [](GLYPH, SIDE s) { return chain_mean_angle(s.fit, middle(s), s.fit.segs()); }},
      {"longest piece", OF_SIDE, [](GLYPH, SIDE s) { return of_length(s, s.fit.dx[chain_longest_step(s.fit)]); }},
      {"angle of the longest", OF_SIDE, [](GLYPH, SIDE s) { return s.fit.angle[chain_longest_step(s.fit)]; }},
      {"place of the longest", OF_SIDE, [](GLYPH, SIDE s) { return of_length(s, s.fit.x[chain_longest_step(s.fit)]); }},
      {"straight stretch", OF_SIDE,
       [](GLYPH, SIDE s) { return of_length(s, chain_straight_run(s.fit, ANY_ANGLE, 15, true).length); }},
      {"bays", OF_SIDE, [](GLYPH, SIDE s) { return chain_peaks(s.notch).count; }},
      {"deepest bay", OF_SIDE, [](GLYPH, SIDE s) { return of_depth(s, s.notch.y[bay(s)]); }},
      {"place of the bay", OF_SIDE,
       [](GLYPH, SIDE s) { return s.notch.y[bay(s)] ? of_length(s, s.fit.x[bay(s)]) : 50; }},
      {"ground of the bay", OF_SIDE, [](GLYPH, SIDE s) { return of_depth(s, s.fit.y[bay(s)]); }},
      {"width of the bay", OF_SIDE,
       [](GLYPH, SIDE s) {
         const FEET feet = chain_peak_feet(s.notch, bay(s));
         // The width is measured between the feet on either side of the bay. Without a bay it is
         // 0, whereas the place of the bay is then 50.
         return s.notch.y[bay(s)] ? of_length(s, s.fit.x[feet.right] - s.fit.x[feet.left]) : 0;
       }},
      {"second bay", OF_SIDE,
       [](GLYPH, SIDE s) {
         // Stays 0 when the side has no other bay than the deepest.
         i32 depth = 0;
         // Skips the deepest by its point number and not by its depth, so a second bay of equal
         // depth still counts.
         for (const i32 other : chain_peaks(s.notch))
           if (other != bay(s)) depth = std::max(depth, s.notch.y[other]);
         return of_depth(s, depth);
       }},
      {"area of bays", OF_SIDE, [](GLYPH, SIDE s) { return of_area(s, s.notch); }},
      {"area", OF_SIDE, [](GLYPH, SIDE s) { return of_area(s, s.fit); }},
      {"area without bays", OF_SIDE, [](GLYPH, SIDE s) { return of_area(s, s.hull); }},
      {"steepness without bays", OF_SIDE, [](GLYPH, SIDE s) { return chain_mean_abs_angle(s.hull); }},
      {"sharpest turn out", OF_SIDE, [](GLYPH, SIDE s) { return range_min(s.fit.turn, 1, s.fit.segs() - 1); }},
      {"sharpest turn in", OF_SIDE, [](GLYPH, SIDE s) { return range_max(s.fit.turn, 1, s.fit.segs() - 1); }},
      {"first depth", OF_SIDE, [](GLYPH, SIDE s) { return of_depth(s, s[0]); }},
      {"depth at a quarter", OF_SIDE, [](GLYPH, SIDE s) { return of_depth(s, s[row_at(s, 1)]); }},
      {"depth in the middle", OF_SIDE, [](GLYPH, SIDE s) { return of_depth(s, s[row_at(s, 2)]); }},
      {"depth at three quarters", OF_SIDE, [](GLYPH, SIDE s) { return of_depth(s, s[row_at(s, 3)]); }},
      {"last depth", OF_SIDE, [](GLYPH, SIDE s) { return of_depth(s, s[s.count - 1]); }},
      {"first outermost point", OF_SIDE, [](GLYPH, SIDE s) { return of_length(s, s.fit.x[chain_low_point(s.fit)]); }},
      {"last outermost point", OF_SIDE,
       [](GLYPH, SIDE s) { return of_length(s, s.fit.x[range_argmin_last(s.fit.y, 0, s.fit.segs())]); }},
      {"start of what is near", OF_SIDE, [](GLYPH, SIDE s) { return of_length(s, near(s, false)); }},
      {"end of what is near", OF_SIDE, [](GLYPH, SIDE s) { return of_length(s, near(s, true)); }},
      {"first corner", OF_SIDE,
       [](GLYPH, SIDE s) { return chain_diagonal_cross_start(s.fit, 0, 0) / std::min(s.count, s.range); }},
      {"last corner", OF_SIDE,
       [](GLYPH, SIDE s) { return chain_diagonal_cross_end(s.fit, 0, 0) / std::min(s.count, s.range); }},

      {"one stroke", OF_STROKES, [](GLYPH g, SIDE) { return g.runs.share[1]; }},
      {"two strokes", OF_STROKES, [](GLYPH g, SIDE) { return g.runs.share[2]; }},
      {"three strokes", OF_STROKES, [](GLYPH g, SIDE) { return g.runs.share[3]; }},
      {"more strokes", OF_STROKES, [](GLYPH g, SIDE) { return g.runs.share[4]; }},
      {"place of one", OF_STROKES, [](GLYPH g, SIDE) { return place_of(g, 1); }},
      {"place of two", OF_STROKES, [](GLYPH g, SIDE) { return place_of(g, 2); }},
      {"place of three", OF_STROKES, [](GLYPH g, SIDE) { return place_of(g, 3); }},
      {"one in the first third", OF_STROKES, [](GLYPH g, SIDE) { return third(g, 0, 1); }},
      {"one in the second third", OF_STROKES, [](GLYPH g, SIDE) { return third(g, 1, 1); }},
      {"one in the last third", OF_STROKES, [](GLYPH g, SIDE) { return third(g, 2, 1); }},
      {"two in the first third", OF_STROKES, [](GLYPH g, SIDE) { return third(g, 0, 2); }},
      {"two in the second third", OF_STROKES, [](GLYPH g, SIDE) { return third(g, 1, 2); }},
      {"two in the last third", OF_STROKES, [](GLYPH g, SIDE) { return third(g, 2, 2); }},
      {"fullest", OF_STROKES,
       [](GLYPH g, SIDE) { return percent_of(g.ink.fit.y[chain_peak_point(g.ink.fit)], g.width); }},
      {"place of the fullest", OF_STROKES,
       [](GLYPH g, SIDE) { return percent_of(g.ink.fit.x[chain_peak_point(g.ink.fit)], g.height); }},
      {"thinnest", OF_STROKES, [](GLYPH g, SIDE) { return percent_of(g.ink.fit.y[thinnest(g.ink.fit)], g.width); }},
      {"place of the thinnest", OF_STROKES,
       [](GLYPH g, SIDE) { return percent_of(g.ink.fit.x[thinnest(g.ink.fit)], g.height); }},
      {"full places", OF_STROKES, [](GLYPH g, SIDE) { return chain_peaks_hyst(g.ink.fit).count; }},
      {"growth of ink", OF_STROKES, [](GLYPH g, SIDE) { return chain_mean_angle(g.ink.fit); }},
      {"ink of the first quarter", OF_STROKES, [](GLYPH g, SIDE) { return ink_of_quarter(g, 0); }},
      {"ink of the second quarter", OF_STROKES, [](GLYPH g, SIDE) { return ink_of_quarter(g, 1); }},
      {"ink of the third quarter", OF_STROKES, [](GLYPH g, SIDE) { return ink_of_quarter(g, 2); }},
      {"ink of the last quarter", OF_STROKES, [](GLYPH g, SIDE) { return ink_of_quarter(g, 3); }},

      {"tallness", OF_LETTER, [](GLYPH g, SIDE) { return std::min(percent_of(g.height, g.width), 1000); }},
      {"ink", OF_LETTER, [](GLYPH g, SIDE) { return g.ink_percent; }},
      {"lean of its sides", OF_LETTER,
       [](GLYPH g, SIDE) { return (chain_mean_angle(g.right.fit) - chain_mean_angle(g.left.fit)) / 2; }},
  });
}();

// The place of a measure in the table. A name that it does not have does not compile.
consteval u8 letter_measure_of(std::string_view name) {
  // An unknown name drives the loop past the end of the table, which is not allowed in a constant
  // expression, so the build stops there. Of two rows with the same name the first is found.
  u8 place = 0;
  while (LETTER_MEASURES[place].name != name) ++place;
  return place;
}

}  // namespace zenk
