// Measures of profiles and their straight pieces, which rules for single characters are made of.
//
// Ranges are closed: [i, j] holds both ends, and pieces i to j lead from point i to point j. Searches answer -1 when
// nothing is found or the range is empty. Any range may be asked for: what lies beyond the last value counts as not
// there, and a measure between points of which one was not found is 0.
#pragma once

#include <array>
#include <optional>

#include "Engine/classifiers/glyphs/glyph_profiles.h"

namespace zenk {

i32 percent_of(i32 a, i32 b);  // rounded; 0 when b is 0
i32 div_round(i32 a, i32 b);   // half away from 0

// --- Searches in values ---

using VALUES = std::span<const i32>;
i32 range_max(VALUES a, i32 i, i32 j);
i32 range_min(VALUES a, i32 i, i32 j);
i32 range_argmax(VALUES a, i32 i, i32 j);  // the first one
i32 range_argmin(VALUES a, i32 i, i32 j);
i32 range_argmax_last(VALUES a, i32 i, i32 j);
i32 range_argmin_last(VALUES a, i32 i, i32 j);
i32 first_index_at_least(VALUES a, i32 i, i32 j, i32 value);
i32 last_index_at_least(VALUES a, i32 i, i32 j, i32 value);
i32 first_index_at_most(VALUES a, i32 i, i32 j, i32 value);
i32 last_index_at_most(VALUES a, i32 i, i32 j, i32 value);
i32 range_sum(VALUES a, i32 i, i32 j);

// --- Points and pieces of a chain ---

i32 chain_angle(const POINT_CHAIN& c, i32 i, i32 j);  // from point i to point j
i32 chain_peak_point(const POINT_CHAIN& c);           // the highest
i32 chain_low_point(const POINT_CHAIN& c);
inline i32 deepest_of(const POINT_CHAIN& notch) { return notch.y[chain_peak_point(notch)]; }
i32 chain_longest_step(const POINT_CHAIN& c);  // the piece of most rows
i32 chain_first_x_at_least(const POINT_CHAIN& c, i32 x);
i32 chain_last_x_at_most(const POINT_CHAIN& c, i32 x);
i32 chain_first_y_at_most(const POINT_CHAIN& c, i32 y);
i32 chain_last_y_at_most(const POINT_CHAIN& c, i32 y);

// Means over pieces, by their rows.
i32 chain_mean_angle(const POINT_CHAIN& c, i32 i, i32 j);
i32 chain_mean_abs_angle(const POINT_CHAIN& c, i32 i, i32 j);
i32 chain_mean_angle_dev(const POINT_CHAIN& c, i32 i, i32 j, i32 angle);
// The profile counts as coming from 0 in front of its first point, and as going there behind its last.
i32 chain_mean_angle_capped(const POINT_CHAIN& c, i32 i, i32 j);
i32 chain_mean_y(const POINT_CHAIN& c, i32 i, i32 j);
// Over all pieces.
inline i32 chain_mean_angle(const POINT_CHAIN& c) { return chain_mean_angle(c, 0, c.segs()); }
inline i32 chain_mean_abs_angle(const POINT_CHAIN& c) { return chain_mean_abs_angle(c, 0, c.segs()); }
inline i32 chain_mean_angle_dev(const POINT_CHAIN& c, i32 angle) { return chain_mean_angle_dev(c, 0, c.segs(), angle); }

i32 chain_area(const POINT_CHAIN& c, i32 i, i32 j);
i32 chain_area_all(const POINT_CHAIN& c);
i32 chain_area_median_x(const POINT_CHAIN& c, i32 i, i32 j);  // where half of the area lies on each side

// The largest rise of the pieces steeper than 75 degrees that end at row x or before; 0: none.
i32 steep_step_max(const POINT_CHAIN& c, i32 x);
// Where piece k would reach 0, in eighths of a row; 0 when it is level.
i32 chain_segment_zero_x8(const POINT_CHAIN& c, i32 k);

// Whether the chain turns one way only, strictly between two points.
bool chain_turns_nonneg(const POINT_CHAIN& c, i32 i, i32 j);
bool chain_turns_nonpos(const POINT_CHAIN& c, i32 i, i32 j);
inline bool chain_turns_nonneg_all(const POINT_CHAIN& c) { return chain_turns_nonneg(c, 0, c.segs()); }
inline bool chain_turns_nonpos_all(const POINT_CHAIN& c) { return chain_turns_nonpos(c, 0, c.segs()); }

// --- Peaks ---

struct PEAKS {
  i32 count = 0;
  std::array<i32, POINT_CHAIN::MOST_POINTS> at;  // points
  i32 operator[](i32 i) const { return at[i]; }
  i32 back() const { return at[count - 1]; }
  const i32* begin() const { return at.data(); }
  const i32* end() const { return at.data() + count; }
  void add(i32 point) { at[count++] = point; }
};
PEAKS chain_peaks(const POINT_CHAIN& c);
PEAKS chain_peaks_hyst(const POINT_CHAIN& c);  // rises and falls of 2 and less do not count

struct FEET {
  i32 left = 0, right = 0;  // points
};
FEET chain_peak_feet(const POINT_CHAIN& c, i32 peak);
// A level piece that is longer than the fall before it ends the foot.
FEET chain_peak_feet_strict(const POINT_CHAIN& c, i32 peak);

// Peaks that rise by more than `depth` from the valleys between them; a single one must be as high as that.
struct BROAD_PEAKS : PEAKS {
  std::array<FEET, POINT_CHAIN::MOST_POINTS> feet;
};
BROAD_PEAKS chain_count_peaks(const POINT_CHAIN& c, i32 depth);

// --- Straight runs and turns ---

struct RUN {
  i32 start = 0, end = 0;  // points
  i32 length = 0;          // rows; 0: none
};
// The longest row of pieces in one direction. Pieces that leave it are passed over, or end the run.
inline constexpr i32 ANY_ANGLE = 90;
RUN chain_straight_run(const POINT_CHAIN& c, i32 angle, i32 tolerance, bool ends_at_miss = false);

// A piece steeper than `angle`, and a later one as steep the other way, less than `hi` and at least `lo` rows from the
// start of the first to the end of the second. The search begins at piece `from`; -1 is a piece that comes from 0.
struct SWING {
  i32 first = 0, second = 0;  // the point behind the first piece, and the second piece
};
std::optional<SWING> chain_find_zigzag(const POINT_CHAIN& c, i32 from, i32 angle, i32 lo, i32 hi);

// Where the chain meets a line that rises by 45 degrees from a point near its end; 256ths, 0: nowhere.
i32 chain_diagonal_cross_start(const POINT_CHAIN& c, i32 x, i32 y);
i32 chain_diagonal_cross_end(const POINT_CHAIN& c, i32 x, i32 y);

// Rows between two points of the profile's fit, 0 when the points between lie far from the line that joins them.
i32 fit_span_if_straight(const EDGE_PROFILE& profile, i32 i, i32 j);

// The stroke counts of rows that stay for more than `rows` rows, as octal digits: 0121 is one stroke, two, and one
// again. 0: none stays; -1: more than five do. Rows without ink count as 7.
i32 run_sequence_code(VALUES runs, i32 rows);

}  // namespace zenk
