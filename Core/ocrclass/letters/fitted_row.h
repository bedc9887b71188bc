// Rows: straight lines fitted through points that are sampled cell by cell.
//
// A row keeps at most one point for each 16-pixel cell along it, sorted by cell. The main fit is a = slope * b + offset
// for rows along b; the cross fit, for rows sampled across, is b = slope * a + offset.
#pragma once

#include <memory>
#include <vector>

#include "host/base/lists.h"
#include "host/base/statistics.h"
#include "host/base/types.h"

namespace zenk {

struct CLUMP;

struct LSQ_POINT {
  i32 a = 0, b = 0;  // across the row (y of a horizontal one) and along it
  i32 key = 0;       // cell along the row
  i32 size = 0;
};

struct LSQ_ROW : DLIST_PTR {
  f64 slope = 0, offset = 0;
  f64 rms = 0;             // deviation of the points
  f64 band = 0;            // half the row's height: mean size of the points of a cross fit
  i32 start = 0, end = 0;  // extent along the row; the end lies a cell past the last point
  i32 weight_count = 0;
  i32 weight_sum = 0;       // after lsq_row_trim_ends the mean weight: a limit for gaps
  i32 count = 0;            // points of the main fit
  i32 pending = 0;          // misses since the last point; its user counts them
  i32 accepted = 0;         // misses that a later point made good
  i32 row_index = 0;        // its user's
  bool replaced = true;     // the last point given took another's place, or was dropped
  bool continuous = false;  // its user's
  std::vector<LSQ_POINT> points;
  LINLSQ sums;
};

// Appends the point, or lets it take the place of one in its cell when that fits better. True when it was appended. The
// slope stays until one of the next two.
bool lsq_row_add_point(LSQ_ROW& row, const LSQ_POINT& point);
void lsq_row_refit(LSQ_ROW& row);
void lsq_row_set_slope(LSQ_ROW& row, f64 slope);
void lsq_row_recompute(LSQ_ROW& row);                         // sums and extent from the points, with the slope kept
std::unique_ptr<LSQ_ROW> lsq_row_split(LSQ_ROW& row, i32 b);  // moves the points from b on into a new row
f64 lsq_row_distance(const LSQ_ROW& row, i32 a, i32 b);
// Whether the row stands out as a line: at least five points that deviate by less than `deviation`, and few misses.
bool lsq_row_is_outlier(const LSQ_ROW& row, f64 deviation);

// Cross fits. They leave `rms` and the sums of the main fit alone.
void lsq_row_insert_sample(LSQ_ROW& row, const LSQ_POINT& point, i32 weight);  // weight: a gap to count, or 0
bool lsq_row_trim_ends(LSQ_ROW& row);  // cuts sparse ends off; false when fewer than three points remain
void lsq_row_fit_cross(LSQ_ROW& row);
i32 lsq_row_fit_cross_slope(LSQ_ROW& row, f64 slope);  // with that slope; the number of points

// Deletes the clumps that lie on the row, and leaves their outlines in the tree; how many.
i32 lsq_row_claim_clumps(const LSQ_ROW& row, DLIST<CLUMP>& clumps);
struct ROW_CLUMPS {
  i32 plain = 0;
  i32 marked = 0;  // with CLUMP::ROW_RUN
};
ROW_CLUMPS lsq_row_count_clumps(const LSQ_ROW& row, const DLIST<CLUMP>& clumps);
// Those within the row's band and near [lo, hi].
i32 lsq_row_count_in_span(const LSQ_ROW& row, const DLIST<CLUMP>& clumps, i32 lo, i32 hi);

}  // namespace zenk
