// What may be the bullets of lists: the pieces of ink that lines of text begin with, judged by their size, their place
// and what stands below them.
//
// A sign that nobody knows is read as a letter, or as several, and not as the same in each line. What gives it away is
// that three lines or more begin with the same picture. Labels change from line to line: they stay letters.
#pragma once

#include <span>
#include <vector>

#include "Orvel/finish/sign_shapes.h"
#include "host/base/geometry.h"
#include "host/base/types.h"
#include "host/page/page.h"

namespace zenk {

struct CLUMP;
struct POLY_REGN;

// Why a candidate is none.
enum class REFUSAL : i32 {
  NONE = 0,
  SLIM_OF_LETTERS = 2,  // as slim as an "l", and read as several letters,
  SLIM_LETTER = 3,      // or as one
  TOO_SMALL = 7,
  FAR_FROM_TEXT = 8,
  BEFORE_NOTHING = 9,
  FIRST_ALONE = 10,  // the page's first letter is a line for itself
  WITHIN_LINE = 11,
  FIRST_WORD_ALONE = 12,
  WORD_WITHIN_LINE = 13,
  SAME_LETTER = 14,  // two candidates for one letter: the first,
  SAME_LETTER_AGAIN = 15,
  CLOSE_TO_TEXT = 16,
  IN_TABLE = 17,
  BELOW_BASELINE = 18,
  BEFORE_SIGN = 19,
  BEFORE_FULL_STOP = 20,
  LABEL = 21,   // read as a letter or digit,
  LABELS = 22,  // or as several
  SINGLE = 23,  // nothing like it stands above or below
  FAR_PAIR = 24,
  FAR_PAIR_AGAIN = 25,
  NO_SHAPE = 26,
  OUTSIDE_ZONE = 27,
};

struct BULLET_CANDIDATE {
  const CLUMP* clump = nullptr;
  const POLY_REGN* region = nullptr;
  I2BOX box;                  // of all pieces
  int shape = -1;             // bullet_shape_class
  int first = -1, last = -1;  // the letters that it was read as, or none
  int next = -1;              // the first letter of the text behind it
  int letters = 0;            // how many it was read as
  i32 gap = 0;                // to the text
  f64 fill = 0;               // ink in its box
  int group = -1;             // number of the first candidate that is like it
  u16 sign = 0;               // what its picture shows, when others in the column show the same; else 0
  REFUSAL refusal = REFUSAL::NONE;

  bool is_alive() const { return refusal == REFUSAL::NONE; }
};

// Lengths in pixels, from the resolution of the page.
struct BULLET_SIZES {
  i32 x_tolerance, y_tolerance;
  i32 word_gap;
  i32 least_width, least_height;
  tagSIZE dpi;

  explicit BULLET_SIZES(tagSIZE resolution);
};

// The proportions of a box: 0 to 9 for those that bullets have, 7 also for a dash, -1 for others.
int bullet_shape_class(tagSIZE size, i32 x_tolerance, i32 y_tolerance);
inline constexpr int SLIM_SHAPE = 6, DASH_SHAPE = 7;  // from DASH_SHAPE on wider than high

// All candidates, also refused ones, from region to region and from top to bottom.
std::vector<BULLET_CANDIDATE> find_bullet_candidates(std::span<POLY_REGN* const> text_blocks, CPage& page,
                                                     const BULLET_SIZES& sizes);

}  // namespace zenk
