// Puts ink on the pixels of a scan: glyphs, polygons, tones in halftone dots.
//
// Every plane is a 1-bit image; where a grey or colour image is wanted too, the same ink is blended into it with soft
// edges. A pixel is ink when enough of it is covered.
#pragma once

#include <functional>
#include <span>
#include <unordered_map>
#include <vector>

#include "drawn/dice.h"
#include "drawn/typesetting.h"

namespace zenk::drawn {

// A glyph as pixels. Positions count from the pixel that holds the glyph's origin.
struct Stamp {
  i32 x = 0, y = 0, width = 0, height = 0;  // of the ink
  std::vector<u8> bits;                     // rows padded to bytes
  i32 soft_x = 0, soft_y = 0, soft_width = 0, soft_height = 0;
  std::vector<u8> coverage;  // only where soft edges are wanted

  i32 stride() const { return (width + 7) / 8; }
};

// The grey or colour image that is painted beside the planes. Null image: none.
class Canvas {
 public:
  explicit Canvas(CImage* image) : image_(image) {}
  bool wanted() const { return image_ != nullptr; }
  void blend(i32 x, i32 y, i32 width, i32 height, const u8* coverage, i32 stride, RGB8 ink);
  void set(i32 x, i32 y, RGB8 ink, i32 coverage);  // inside the image
  const CImage* image() const { return image_; }

 private:
  CImage* image_;
};

struct Raster {  // a picture before printing
  i32 width = 0, height = 0;
  std::vector<RGB8> pixels;
};

constexpr u8 grey_of(RGB8 c) { return static_cast<u8>((77 * c.r + 150 * c.g + 29 * c.b) / 256); }
// Eight pixels of a 1-bit image from x on, the first in the highest bit; paper outside.
u32 eight_pixels(const CImage& plane, i32 x, i32 y);
// Sets or clears pixels; the rows must lie inside the plane.
void add_bits(CImage& plane, i32 x, i32 y, i32 width, i32 height, const u8* bits);
void clear_bits(CImage& plane, i32 x, i32 y, i32 width, i32 height, const u8* bits);

class Press {
 public:
  Press(const Placing& placing, i32 dpi, f64 darkness, CImage* canvas);
  ~Press();
  Press(const Press&) = delete;
  Press& operator=(const Press&) = delete;

  // The glyph, with its origin to a quarter of a pixel; (x, y) is the pixel that holds it.
  const Stamp& stamp(const SetFont& font, i32 font_number, Turn turn, const SetGlyph& glyph, i32& x, i32& y);
  // A line between two points of the page, and the box of its ink.
  tagRECT rule(CImage& plane, Point from, Point to, const Stroke& stroke, Dice& dice);
  // What `draw` paints within the area, both in points of the page.
  tagRECT drawing(CImage& plane, const Area& area, const std::function<void(cairo_t*)>& draw);
  // A picture in halftone dots, so many to the inch.
  void halftone(CImage& plane, const Area& area, const Raster& picture, f64 screen);

  Canvas canvas;

 private:
  struct Patch;
  // With `colour` it is painted on the canvas as well.
  tagRECT ink_patch(CImage* plane, const tagRECT& box, cairo_antialias_t edges, const RGB8* colour,
                    const std::function<void(cairo_t*)>& draw);
  const cairo_path_t* outline(const SetFont& font, i32 font_number, u32 glyph);

  Placing placing_;
  f64 scale_;      // pixels to the point
  i32 ink_limit_;  // coverage from which a pixel is ink
  std::unique_ptr<Patch> patch_;
  std::unordered_map<u64, Stamp> stamps_;
  std::unordered_map<i32, cairo_scaled_font_t*> outline_fonts_;
  std::unordered_map<u64, cairo_path_t*> outlines_;
};

}  // namespace zenk::drawn
