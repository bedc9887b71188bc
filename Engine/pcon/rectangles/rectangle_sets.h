// Sets of rectangles: overlaps, subtraction of frames, and tidying.
//
// In a chained set a rectangle whose top is CONTINUES goes on where the one before it ends: its real top is that one's
// bottom.
#pragma once

#include <optional>
#include <span>
#include <vector>

#include "host/base/geometry.h"
#include "host/base/types.h"

namespace zenk {

struct CZone;
struct POLY_VECT;

inline constexpr i32 CONTINUES = -2147483647 - 1;

// Bands between the vertices of the polygon's two sides. Exact when every row crosses it at most twice.
std::vector<tagRECT> poly_main_rect(const POLY_VECT& polygon);
inline int poly_row_sweep_test(const POLY_VECT& polygon) { return static_cast<int>(poly_main_rect(polygon).size()); }

i64 rect_overlap_area(const tagRECT& a, const tagRECT& b);
i64 rect_list_overlap_area(std::span<const tagRECT> a, std::span<const tagRECT> b);  // summed over all pairs
bool rect_hits_any(const tagRECT& rect, std::span<const tagRECT> set);

// `a` without the rectangles of `b`, each grown sideways and up and down; only what an ungrown one touches is cut. A
// chained set, or nothing when no rectangle was cut.
std::optional<std::vector<tagRECT>> rect_list_subtract(std::span<const tagRECT> a, std::span<const tagRECT> b,
                                                       i32 grow_x, i32 grow_y);

struct RECT_LIMITS {
  i32 least_width = 0, least_height = 0;
  i32 width_ratio = 1, height_ratio = 1;  // the other side may be that many times longer; 0 counts as 1
};
// Joins what stacks up evenly, drops narrow rectangles, and trims flat ones to what they touch. Chained sets, both.
std::vector<tagRECT> rect_list_tidy(std::span<const tagRECT> rects, const RECT_LIMITS& limits);

// A chained set with the real top of each.
std::vector<tagRECT> unchained(std::vector<tagRECT> rects);

bool zone_flag_bit0(const CZone& zone);

}  // namespace zenk
