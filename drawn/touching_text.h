// Text whose letters touch, as tight setting and heavy print leave it, with the places where they do.
//
// Takes the letters of a drawn page and pushes them together until groups of two to four hang together. Every letter
// keeps its pixels, so it is known which of them belong to whom.
#pragma once

#include <vector>

#include "drawn/drawn_page.h"
#include "host/base/geometry.h"
#include "host/base/types.h"
#include "host/image/image.h"

namespace zenk::drawn {

// One place where two letters meet; serifs often do at the foot and at the head.
struct Contact {
  i32 top = 0, bottom = 0;  // rows, half open
  f64 x = 0;                // the middle of what they share, or of the seam between them
  f64 half_width = 0;       // of what they share
};
struct Joint {
  i32 left = 0, right = 0;        // letters
  std::vector<Contact> contacts;  // from top to bottom
};

struct TouchingText {
  CImage image;                          // 1 bit
  std::vector<Letter> letters;           // as in the drawing, with their boxes here
  std::vector<std::vector<i32>> groups;  // letters that hang together, from left to right; single ones too
  std::vector<Joint> joints;
  // Of each letter's line: where the small letters stand.
  struct Rows {
    i32 cap_line = 0, x_line = 0, baseline = 0, descender_line = 0;
  };
  std::vector<Rows> rows;  // by line
};

// `deepest`: how many pixels letters run into each other at the most, at 300 dpi; the least is 0, and all are as
// frequent. Below 0 all letters stay where they are.
TouchingText push_together(const Drawing& drawing, i32 deepest, u32 seed);

// A word of which at least two letters touch.
TouchingText touching_word(const char* word);

}  // namespace zenk::drawn
