// Maps of a page: 8-bit images of a pixel a cell. What lies around each cell takes its place. Private to host/.
#pragma once

#include "host/image/image.h"

namespace zenk {

// The darkest of a cell and the eight around it.
void take_darkest_around(CImage& map);
// The mean of the same nine.
void take_mean_around(CImage& map);
// The brightest cell of the map, when with each step away a 200th of it is lost.
void take_brightest_around(CImage& map);

// The darker cells of two maps of one size.
void take_darker(CImage& map, const CImage& other);
// The brightest of each 2 x 2 cells; what is left over at the right and the lower edge is dropped.
bool halve_to_brightest(const CImage& map, CImage& out);

// Gives each pixel of a row what its cell holds. `pixels` has room_for_cells().
void spread_cells(const u8* cells, i32 count, i32 size, u8* pixels);
constexpr i32 LARGEST_CELL = 16;  // pixels
constexpr std::size_t room_for_cells(i32 count, i32 size) {
  return static_cast<std::size_t>(count) * static_cast<std::size_t>(size) + LARGEST_CELL;
}

}  // namespace zenk
