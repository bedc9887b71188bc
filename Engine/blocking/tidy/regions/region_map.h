// A coarse map of the page that says what covers each place: a byte for 8 x 8 pixels.
//
// It is painted from the lines of regions, so a region counts where its content is.
#pragma once

#include <vector>

#include "Engine/blocking/tidy/regions/boxup.h"
#include "host/base/geometry.h"
#include "host/base/types.h"

namespace zenk {

enum MAP_BIT : u8 {
  MAP_TEXT = 0x1,  // texts and tables
  MAP_NOISE = 0x4,
  MAP_GRAPHIC = 0x8,  // graphics and pictures
  MAP_IGNORED = 0x80,
};

class RegionMap {
 public:
  RegionMap(i32 page_width, i32 page_height);

  i32 width() const { return width_; }
  i32 height() const { return height_; }
  u8 at(i32 column, i32 row) const { return cells_[row * width_ + column]; }
  u8& at(i32 column, i32 row) { return cells_[row * width_ + column]; }

  // The cells that a box of pixels touches, clipped to the map.
  struct CELLS {
    i32 x0, y0, x1, y1;
    i32 count() const { return (x1 - x0) * (y1 - y0); }
  };
  CELLS cells_of(const I2BOX& box) const;

 private:
  i32 width_, height_;
  std::vector<u8> cells_;
};

enum class PAINT { SET, CLEAR };
void paint_map_cells(RegionMap& map, const I2BOX& box, u8 bit, PAINT how);
void paint_region_lines(RegionMap& map, const POLY_REGN& region, const I2BOX& box, PAINT how);
// Paints that part of the map anew.
void draw_region_map(RegionMap& map, const I2BOX& box, const REGION_LIST& texts, const REGION_LIST& others);

// Texts of strokes that lie on pictures or dirt become noise, and leave the list.
void demote_elongated_text_on_graphics(REGION_LIST& texts, const REGION_LIST& others, i32 dpi, RegionMap& map);

}  // namespace zenk
