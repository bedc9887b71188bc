// What the foreground step works on: the page in colour, and the words and cells whose colours it finds.
#pragma once

#include <algorithm>
#include <vector>

#include "Engine/cpparse/foreground/colour_pixels.h"
#include "host/base/geometry.h"
#include "host/page/page.h"

namespace zenk {

// A word, or a cell of a table.
struct PrintedItem {
  tagRECT box;                 // in the recognition image
  i32 first = 0, letters = 0;  // of a word: its letters; of a cell: its number, and 0
  i32 zone = 0;                // of a word
  RGB8 text;                   // of a cell: its fill
  RGB8 ground{255, 255, 255};
  RGB8 smeared;                // of a word in a coarse scan: the colour of all that its ink takes from the ground
  i32 thickness = 100;         // percent of its ink that an erosion leaves
  bool has_ground = false;     // enough of it was seen
  bool is_inverse = false;     // light on dark
  bool text_dominant = false;  // nearly all of its pixels have one colour
};

struct CForeground {
  CPage& page;
  const CImage& ink;            // the recognition image
  const ColourPixels& colours;  // of the image that has the colours
  f32 scale = 1;                // pixels of `ink` to one of them
  i32 enlarged = 1;             // pixels of `ink` to one of the scan, which blurs what is smaller
  bool textual_pdf = false;
  bool text_on_graphics = false;  // pictures lie behind the text: what surrounds a word tells nothing
  bool letters_alone = false;     // each letter is an item

  // Of a pixel of `ink`.
  u8 index_at(i32 x, i32 y) const { return colours.index_at(column(x), row(y)); }
  RGB8 colour_at(i32 x, i32 y) const { return colours.colour_at(column(x), row(y)); }
  i32 column(i32 x) const {
    return scale == 1 ? x : std::min(static_cast<i32>(static_cast<f32>(x) / scale), colours.width() - 1);
  }
  i32 row(i32 y) const {
    return scale == 1 ? y : std::min(static_cast<i32>(static_cast<f32>(y) / scale), colours.height() - 1);
  }
};

}  // namespace zenk
