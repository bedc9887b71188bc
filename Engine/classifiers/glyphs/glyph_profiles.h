// A letter as its profiles: how far its ink lies from each side, how much ink and how many strokes each row has.
//
// Rules for single characters are written in terms of these. Each profile is also drawn as a few straight pieces, a
// POINT_CHAIN, so that a rule can ask where a stem begins and which way it leans. The transposed glyph has the same
// profiles, of the columns: its left side is the top of the letter.
//
// Percentages are rounded, angles are whole degrees, above 0 where a profile's values grow.
#pragma once

#include <array>
#include <bit>
#include <span>

#include "host/base/types.h"

namespace zenk {

inline constexpr i32 GLYPH_SIDE = 64;  // rows and columns at most

// Straight pieces from point to point. Piece k leads from point k to the next one.
struct POINT_CHAIN {
  static constexpr i32 MOST_POINTS = 16;

  i32 count = 0;                            // points
  std::array<i32, MOST_POINTS> x{}, y{};    // row or column, and the value there
  std::array<i32, MOST_POINTS> dx{}, dy{};  // of the pieces; 0 at the last point
  std::array<i32, MOST_POINTS> angle{};     // of the pieces; 0 at the last point
  std::array<i32, MOST_POINTS> turn{};      // from the piece before, and from or to 0 at the ends
  i32 segs() const { return count - 1; }    // pieces, and the last point
  bool has(i32 point) const { return point >= 0 && point < count; }
};

struct EDGE_PROFILE {
  i32 count = 0, range = 0;            // rows, and the value of one without ink: the glyph's width
  std::array<i32, GLYPH_SIDE> sample;  // white pixels in front of the first ink
  POINT_CHAIN fit, coarse;             // the samples, closely and roughly
  POINT_CHAIN notch, hull;             // of `fit`: how deep each point lies in a bay, and the side with its bays filled
  i32 operator[](i32 row) const { return sample[row]; }
};

// Rows by how many strokes they cut: 0 to 3, and more.
struct RUN_SHARES {
  static constexpr i32 CLASSES = 5;
  std::array<i32, CLASSES> share{}, pos{};  // percent of the rows, and their mean place in percent
};
struct RUN_PROFILE : RUN_SHARES {
  i32 count = 0;                     // rows
  std::array<i32, GLYPH_SIDE> runs;  // strokes that each row cuts
};

struct INK_PROFILE {
  i32 count = 0, range = 0;
  std::array<i32, GLYPH_SIDE> sample;  // pixels of each row
  POINT_CHAIN fit;
};

struct GLYPH_PROFILES {
  i32 height = 0, width = 0;  // 1 to GLYPH_SIDE
  i32 level = 0;              // how often the letter was halved
  i32 ink_percent = 0, ink_median_row = 0;
  std::array<u64, GLYPH_SIDE> bits;  // rows; the leftmost pixel is the highest bit
  EDGE_PROFILE left, right;
  RUN_PROFILE runs;
  INK_PROFILE ink;

  static constexpr u64 column_bit(i32 column) { return u64{1} << (GLYPH_SIDE - 1 - column); }
  bool has_ink(i32 row, i32 column) const { return bits[row] & column_bit(column); }
};

// The direction of a vector, -180 to 180; 0 for none.
i32 int_atan_deg(i32 x, i32 y);

// --- Profiles of a glyph whose size and bits are set ---

void edge_profile_left(GLYPH_PROFILES& glyph);
void edge_profile_right(GLYPH_PROFILES& glyph);
void run_profile_build(GLYPH_PROFILES& glyph);
void ink_profile_build(GLYPH_PROFILES& glyph);
void glyph_ink_stats(GLYPH_PROFILES& glyph);
void glyph_profiles_build(GLYPH_PROFILES& glyph);  // all of them

// Strokes in some rows and columns of a glyph, both ends included. White gaps of one pixel do not part strokes.
RUN_PROFILE run_profile_of_area(const GLYPH_PROFILES& glyph, i32 y0, i32 x0, i32 y1, i32 x1);
RUN_PROFILE run_profile_of_glyph(const GLYPH_PROFILES& glyph);  // here they do
RUN_SHARES run_class_stats(std::span<const i32> runs);

// --- Straight pieces ---

// A chain of at most 16 points, the first and the last sample among them. Samples lie no farther from it than a limit
// that grows with the profile's size, and with the steepness of the piece.
void profile_fit(std::span<const i32> samples, i32 range, POINT_CHAIN& fit);
// Fits `fit`, and from it the other chains of a side.
void edge_chains_build(EDGE_PROFILE& profile);
// 128ths of a pixel.
i32 fit_tolerance(i32 count, i32 range);
i32 band_width(i32 tolerance, i32 angle);  // 256ths: how wide the band around a piece of that angle is

}  // namespace zenk
