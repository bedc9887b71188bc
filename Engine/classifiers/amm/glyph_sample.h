// A letter as amm compares it: its bitmap, anchored to the middle of its line's body, or to its centre of gravity.
//
// The reference pixel of a bitmap lies in the middle of its rows and columns, and rows have an odd number of words: two
// bitmaps of any size lie rightly on each other as soon as their middles do, and no bit need be moved for it. Here, and
// only here, a set bit is paper, so that all that lies outside a bitmap can stand for set bits.
#pragma once

#include <vector>

#include "host/base/geometry.h"
#include "host/base/types.h"
#include "host/image/image.h"

namespace zenk {

struct AMM_BITMAP {
  i32 width = 0, height = 0;  // pixels, even
  std::vector<u32> words;     // a column of 32 pixels after the other, row by row; the leftmost is the highest bit
  // Rows, and words of them, that hold all its ink: bitmaps are mostly margin. All of a plane that holds paper.
  struct EXTENT {
    i32 top = 0, bottom = 0, left = 0, right = 0;
  } ink;

  bool empty() const { return words.empty(); }
  static i32 row_words(i32 width) { return 2 * ((width + 31) / 64) + 1; }
  i32 row_words() const { return empty() ? 0 : row_words(width); }
  i32 rows() const { return empty() ? 0 : height; }
  u32 word(i32 column, i32 row) const { return words[static_cast<std::size_t>(column * height + row)]; }
};

// A letter that is to be learned or found.
struct AMM_GLYPH {
  const PIXELS& image;   // its box, 1 bit, ink black
  I2BOX box;             // on the page; tells it from all others
  f32 band_middle = 0;   // middle of the line's body, in rows from the image's top
  f32 band_height = 0;   // baseline to x-line; 0: no line to measure it by
  u32 font = 0;          // of its word; 0 is like any
  f32 confidence = 0;    // of a letter that is learned
  bool is_tall = false;  // one stroke that rises above small letters
  bool has_dot = false;  // known of letters that are to be found
};

struct AMM_SAMPLE {
  I2BOX box;        // of the letter on the page; empty: any
  i32 letters = 1;  // that looked like this one and were not kept themselves, and the letter itself
  u32 font = 0;
  f32 width = 0;                    // of the image; by centre of gravity: how far the ink spreads to the sides
  f32 height = 0;                   // of the line's body; by centre of gravity: how far the ink spreads up and down
  f32 x_phase = 0, y_fraction = 0;  // of the anchor within its pixel
  f32 centroid_y = 0;               // from the reference row
  i32 ink = 0;                      // pixels
  AMM_BITMAP first;                 // the reference pixel is the one that holds the centroid ...
  AMM_BITMAP second;                // ... or the one behind it
};

inline bool amm_same_letter(const I2BOX& a, const I2BOX& b) { return !a.is_empty() && a == b; }

struct INK_MOMENTS {
  i32 ink = 0;
  f32 x = 0, y = 0;                // centroid
  f32 x_spread = 0, y_spread = 0;  // standard deviations
};
INK_MOMENTS amm_ink_moments(const PIXELS& image);

// Lays the image around its pixel (x, y), which may lie outside.
AMM_BITMAP amm_bitmap_from_pixels(const PIXELS& image, i32 x, i32 y);
AMM_SAMPLE amm_make_bl_sample(const AMM_GLYPH& glyph);   // by its place on the line
AMM_SAMPLE amm_make_cog_sample(const AMM_GLYPH& glyph);  // by its centre of gravity

}  // namespace zenk
