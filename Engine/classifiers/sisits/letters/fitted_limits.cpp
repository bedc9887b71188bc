// Written by `train sisits-limits`: from where a letter is looked at, what is measured, and from and to which
// value the character's letters have it.
#include "Engine/classifiers/sisits/letters/fitted_limits.h"

namespace zenk {
namespace {

using enum VIEW;

// clang-format off
constexpr LIMIT OF_70[] = {  // p
    {RIGHT, "end of what is near", 39, 77},
    {LEFT, "angle of the second half", LOWEST, 5},
    {LEFT, "depth at three quarters", LOWEST, 27},
    {LETTER, "tallness", 91, HIGHEST},
    {ROWS, "one in the last third", 53, HIGHEST},
    {RIGHT, "straight stretch", LOWEST, 57},
    {ROWS, "ink of the third quarter", 12, HIGHEST},
    {ROWS, "three strokes", LOWEST, 19},
    {RIGHT, "angle of the first half", LOWEST, 5},
    {ROWS, "ink of the first quarter", 20, HIGHEST},
    {BOTTOM, "depth at three quarters", LOWEST, 52},
    {RIGHT, "sharpest turn out", LOWEST, -25},
    {BOTTOM, "end of what is near", LOWEST, 77},
    {TOP, "last depth", LOWEST, 42},
    {BOTTOM, "steepness without bays", 10, HIGHEST},
    {ROWS, "two in the second third", 24, HIGHEST},
    {BOTTOM, "deepest bay", LOWEST, 76},
    {BOTTOM, "place of the bay", LOWEST, 57},
    {BOTTOM, "start of what is near", LOWEST, 15},
    {BOTTOM, "last depth", LOWEST, 80},
    {RIGHT, "steepness without bays", LOWEST, 34},
    {LEFT, "straight stretch", 43, HIGHEST},
    {BOTTOM, "angle of the second half", 1, HIGHEST},
    {TOP, "first corner", LOWEST, 77},
    {LEFT, "last corner", LOWEST, 58},
    {ROWS, "place of three", LOWEST, 52},
    {RIGHT, "angle of the second half", -7, HIGHEST},
    {LEFT, "end of what is near", 87, HIGHEST},
};

// verify_f asks for these limits after its own tests have passed, and the letter has to keep to
// the whole set. LOWEST or HIGHEST leaves one end open: "one stroke" asks for 69 or more with no
// upper end, while "depth in the middle" on the right is closed at both, from 16 to 71.
constexpr LIMIT OF_66[] = {  // f
    {LEFT, "angle of the second half", LOWEST, 10},
    {RIGHT, "start of what is near", LOWEST, 11},
    {ROWS, "ink of the first quarter", LOWEST, 33},
    {RIGHT, "first outermost point", LOWEST, 42},
    {RIGHT, "depth at three quarters", 16, HIGHEST},
    {RIGHT, "depth in the middle", 16, 71},
    {TOP, "first corner", 29, HIGHEST},
    {ROWS, "place of the thinnest", 1, HIGHEST},
    {LEFT, "first corner", 29, 137},
    {RIGHT, "angle of the second half", -28, 25},
    {RIGHT, "place of the longest", 3, HIGHEST},
    {BOTTOM, "last depth", 49, HIGHEST},
    {RIGHT, "place of the bay", LOWEST, 56},
    {LEFT, "depth at three quarters", LOWEST, 46},
    {RIGHT, "sharpest turn out", LOWEST, -12},
    {LEFT, "angle of the first half", -67, HIGHEST},
    {LEFT, "steepness without bays", LOWEST, 27},
    {BOTTOM, "first depth", LOWEST, 73},
    {RIGHT, "width of the bay", LOWEST, 96},
    {TOP, "sharpest turn in", -43, HIGHEST},
    {ROWS, "one stroke", 69, HIGHEST},
};

// Each row here is open at one end. The rows on strokes follow the build that y_main_test looks
// for: two strokes common in the first third and placed no lower than 42, one stroke present in
// the second third. They narrow what that test lets through and do not replace it. verify_y puts
// the capital under this set as well.
constexpr LIMIT OF_79[] = {  // y
    {BOTTOM, "angle of the second half", 8, HIGHEST},
    {LEFT, "sharpest turn out", LOWEST, 12},
    {TOP, "ground of the bay", LOWEST, 61},
    {LEFT, "straight stretch", LOWEST, 88},
    {TOP, "steepness without bays", LOWEST, 25},
    {COLUMNS, "one in the last third", 29, HIGHEST},
    {TOP, "last depth", LOWEST, 12},
    {LEFT, "steepness without bays", LOWEST, 23},
    {ROWS, "one in the second third", 10, HIGHEST},
    {ROWS, "place of two", LOWEST, 42},
    {BOTTOM, "depth in the middle", LOWEST, 60},
    {COLUMNS, "three strokes", LOWEST, 27},
    {LEFT, "longest piece", LOWEST, 80},
    {LEFT, "angle of the longest", -9, HIGHEST},
    {BOTTOM, "steepness without bays", 18, HIGHEST},
    {RIGHT, "depth at three quarters", 25, HIGHEST},
    {LEFT, "depth in the middle", 17, HIGHEST},
    {LEFT, "angle", LOWEST, 21},
    {COLUMNS, "more strokes", LOWEST, 8},
    {ROWS, "thinnest", LOWEST, 36},
    {RIGHT, "last corner", 72, HIGHEST},
    {ROWS, "two in the first third", 46, HIGHEST},
    {BOTTOM, "last depth", 58, HIGHEST},
    {COLUMNS, "place of one", 37, HIGHEST},
    {COLUMNS, "place of the fullest", LOWEST, 70},
    {ROWS, "growth of ink", LOWEST, 8},
    {COLUMNS, "place of three", LOWEST, 75},
};

// verify_b passes two kinds of answer through these limits: its b, and the slanted h it finds when
// the bowl is open below. A change here therefore moves the reading of such an h, too. Three
// measures are closed at both ends, among them the ink of the first quarter, where 3 is too little
// and 22 too much.
constexpr LIMIT OF_62[] = {  // b
    {RIGHT, "straight stretch", LOWEST, 62},
    {ROWS, "one in the first third", 62, HIGHEST},
    {RIGHT, "area without bays", 13, HIGHEST},
    {TOP, "last depth", 30, 74},
    {BOTTOM, "last depth", LOWEST, 53},
    {RIGHT, "steepness without bays", 11, HIGHEST},
    {LEFT, "steepness without bays", LOWEST, 20},
    {COLUMNS, "ink of the third quarter", LOWEST, 26},
    {TOP, "last corner", 62, HIGHEST},
    {RIGHT, "last depth", 9, 74},
    {RIGHT, "ground of the bay", 47, HIGHEST},
    {TOP, "depth at three quarters", LOWEST, 52},
    {BOTTOM, "depth at a quarter", LOWEST, 13},
    {LEFT, "deepest bay", LOWEST, 25},
    {RIGHT, "last outermost point", LOWEST, 87},
    {RIGHT, "area of bays", LOWEST, 5},
    {LEFT, "angle of the second half", LOWEST, 9},
    {RIGHT, "depth at three quarters", LOWEST, 24},
    {LETTER, "tallness", 97, HIGHEST},
    {ROWS, "three strokes", LOWEST, 13},
    {RIGHT, "longest piece", LOWEST, 56},
    {RIGHT, "start of what is near", 19, HIGHEST},
    {RIGHT, "angle", -18, HIGHEST},
    {TOP, "start of what is near", LOWEST, 35},
    {RIGHT, "angle of the first half", LOWEST, 18},
    {BOTTOM, "depth at three quarters", LOWEST, 66},
    {BOTTOM, "end of what is near", 65, HIGHEST},
    {RIGHT, "first corner", 61, HIGHEST},
    {ROWS, "one in the second third", LOWEST, 81},
    {ROWS, "ink of the first quarter", 4, 21},
};

// Only the steepness of the bottom without its bays is closed at both ends, 20 to 46, so a bottom
// that is too flat and one that is too steep both fall out. The other rows cut off one side each.
// verify_w sends the small and the capital w through this one set.
constexpr LIMIT OF_77[] = {  // w
    {BOTTOM, "steepness without bays", 20, 46},
    {COLUMNS, "ink of the third quarter", 13, HIGHEST},
    {BOTTOM, "end of what is near", LOWEST, 93},
    {LETTER, "tallness", LOWEST, 153},
    {TOP, "depth in the middle", LOWEST, 71},
    {LEFT, "depth at three quarters", LOWEST, 30},
    {RIGHT, "depth at three quarters", LOWEST, 50},
    {TOP, "steepness without bays", LOWEST, 13},
    {BOTTOM, "deepest bay", 4, HIGHEST},
    {TOP, "start of what is near", LOWEST, 6},
    {BOTTOM, "depth at a quarter", LOWEST, 53},
    {BOTTOM, "place of the bay", LOWEST, 57},
    {BOTTOM, "depth in the middle", LOWEST, 83},
    {TOP, "last depth", LOWEST, 16},
    {LEFT, "area of bays", LOWEST, 5},
    {ROWS, "place of three", LOWEST, 66},
    {ROWS, "ink of the first quarter", LOWEST, 39},
    {COLUMNS, "more strokes", LOWEST, 7},
    {LEFT, "angle of the longest", -44, HIGHEST},
    {TOP, "area without bays", LOWEST, 12},
    {RIGHT, "last outermost point", LOWEST, 78},
    {LEFT, "deepest bay", LOWEST, 44},
};

// These belong to the g of one storey: verify_9c asks for them, while verify_g gives its answer
// without fitted limits, so a change here leaves the g of two storeys alone. The left bay is held
// in width, 10 to 66, and even more tightly in place, 65 to 82: a bay at 60 or at 85 is out.
constexpr LIMIT OF_9C[] = {  // g
    {RIGHT, "angle", -3, HIGHEST},
    {LEFT, "sharpest turn in", 28, HIGHEST},
    {ROWS, "one in the last third", 10, HIGHEST},
    {ROWS, "two strokes", 13, HIGHEST},
    {LEFT, "width of the bay", 10, 66},
    {ROWS, "place of two", LOWEST, 55},
    {ROWS, "three strokes", LOWEST, 13},
    {RIGHT, "first corner", LOWEST, 31},
    {ROWS, "ink of the third quarter", 19, HIGHEST},
    {RIGHT, "depth at three quarters", LOWEST, 41},
    {BOTTOM, "last outermost point", LOWEST, 84},
    {LEFT, "place of the longest", LOWEST, 52},
    {TOP, "area without bays", LOWEST, 21},
    {LEFT, "place of the bay", 65, 82},
    {RIGHT, "angle of the second half", LOWEST, 33},
    {TOP, "ground of the bay", LOWEST, 98},
    {BOTTOM, "first corner", LOWEST, 81},
    {TOP, "angle of the first half", LOWEST, 15},
    {RIGHT, "width of the bay", LOWEST, 90},
    {ROWS, "two in the second third", 29, HIGHEST},
    {LEFT, "steepness without bays", 4, HIGHEST},
    {LEFT, "angle", -22, HIGHEST},
    {ROWS, "ink of the second quarter", LOWEST, 37},
    {LETTER, "tallness", 83, HIGHEST},
    {BOTTOM, "sharpest turn out", LOWEST, 106},
    {COLUMNS, "ink of the second quarter", LOWEST, 40},
    {RIGHT, "angle of the longest", LOWEST, 33},
    {LEFT, "first outermost point", LOWEST, 96},
    {COLUMNS, "place of three", 23, HIGHEST},
    {RIGHT, "steepness", LOWEST, 32},
    {LEFT, "angle of the first half", LOWEST, 23},
    {LEFT, "longest piece", LOWEST, 62},
    {TOP, "steepness without bays", LOWEST, 43},
    {TOP, "last corner", LOWEST, 82},
};

// The same name in two views is two measures. "steepness without bays" must be 39 or more at the
// bottom but 20 or less at the top, which together ask for a steep foot under a fairly level top.
// Neither row says that alone, so they are best changed with an eye on each other.
constexpr LIMIT OF_76[] = {  // v
    {BOTTOM, "steepness without bays", 39, HIGHEST},
    {TOP, "steepness without bays", LOWEST, 20},
    {LEFT, "area of bays", LOWEST, 13},
    {BOTTOM, "last corner", LOWEST, 130},
    {LEFT, "depth in the middle", LOWEST, 33},
    {LETTER, "ink", LOWEST, 64},
    {LEFT, "place of the bay", LOWEST, 52},
    {BOTTOM, "depth in the middle", LOWEST, 38},
    {TOP, "start of what is near", LOWEST, 7},
    {LEFT, "angle of the second half", -9, HIGHEST},
    {RIGHT, "last corner", 47, HIGHEST},
    {RIGHT, "depth at three quarters", LOWEST, 59},
    {ROWS, "one in the last third", 24, HIGHEST},
    {LETTER, "tallness", LOWEST, 171},
    {BOTTOM, "last depth", 52, HIGHEST},
    {RIGHT, "area of bays", LOWEST, 19},
    {COLUMNS, "ink of the second quarter", 15, HIGHEST},
    {ROWS, "place of two", LOWEST, 73},
    {LEFT, "first outermost point", LOWEST, 74},
    {COLUMNS, "ink of the first quarter", 1, HIGHEST},
};

// The right side is limited both with its bays and without them. Its steepness must reach 16 with
// bays and may not pass 18 without, so a steep side has to owe its slope to the bays: 30 with and
// 12 without keeps both limits, 30 and 25 does not. Since each row was fitted to what the rows
// before it had left, taking one out lets in letters that the later rows were not chosen to stop.
constexpr LIMIT OF_6B[] = {  // k
    {RIGHT, "area", 18, HIGHEST},
    {RIGHT, "depth at three quarters", 10, 53},
    {RIGHT, "area of bays", 3, HIGHEST},
    {ROWS, "ink of the first quarter", LOWEST, 23},
    {COLUMNS, "place of the fullest", LOWEST, 59},
    {LETTER, "tallness", 101, HIGHEST},
    {TOP, "last corner", 63, HIGHEST},
    {BOTTOM, "depth in the middle", LOWEST, 42},
    {ROWS, "three strokes", LOWEST, 13},
    {RIGHT, "place of the bay", 38, 78},
    {LEFT, "steepness without bays", LOWEST, 18},
    {COLUMNS, "place of three", LOWEST, 71},
    {ROWS, "ink of the second quarter", LOWEST, 33},
    {RIGHT, "steepness without bays", LOWEST, 18},
    {TOP, "depth in the middle", LOWEST, 79},
    {BOTTOM, "place of the bay", LOWEST, 53},
    {TOP, "depth at a quarter", LOWEST, 74},
    {BOTTOM, "ground of the bay", LOWEST, 41},
    {BOTTOM, "angle of the first half", -29, HIGHEST},
    {RIGHT, "steepness", 16, HIGHEST},
    {ROWS, "one in the first third", 58, HIGHEST},
    {RIGHT, "area without bays", 10, HIGHEST},
    {LEFT, "angle of the longest", -27, 18},
    {BOTTOM, "steepness without bays", LOWEST, 31},
    {BOTTOM, "angle", LOWEST, 28},
    {TOP, "steepness", 9, HIGHEST},
    {RIGHT, "angle of the first half", LOWEST, 30},
    {RIGHT, "angle of the second half", LOWEST, 34},
    {TOP, "angle of the second half", -59, HIGHEST},
    {TOP, "longest piece", LOWEST, 78},
    {TOP, "place of the longest", LOWEST, 71},
    {TOP, "second bay", LOWEST, 49},
    {TOP, "area without bays", LOWEST, 51},
    {BOTTOM, "last depth", LOWEST, 74},
    {ROWS, "two strokes", LOWEST, 76},
    {ROWS, "ink of the third quarter", 16, HIGHEST},
    {COLUMNS, "ink of the third quarter", LOWEST, 46},
    {LETTER, "ink", 15, HIGHEST},
};

// An upper limit below zero asks for more, not less: "sharpest turn out" up to -46 is kept by -60
// and broken by -30, so the left side must have a marked bend of this kind. Rows with one stroke,
// 23 or more, and with two, 26 or more, are both required, so a shape made of just one of them
// falls out.
constexpr LIMIT OF_71[] = {  // q
    {LEFT, "last corner", 70, HIGHEST},
    {TOP, "depth at a quarter", LOWEST, 25},
    {RIGHT, "steepness", LOWEST, 24},
    {RIGHT, "steepness without bays", LOWEST, 19},
    {LEFT, "deepest bay", LOWEST, 31},
    {COLUMNS, "place of the fullest", 40, HIGHEST},
    {ROWS, "two strokes", 26, HIGHEST},
    {ROWS, "place of two", LOWEST, 46},
    {LEFT, "sharpest turn out", LOWEST, -46},
    {LEFT, "last outermost point", LOWEST, 65},
    {LEFT, "depth in the middle", LOWEST, 20},
    {BOTTOM, "sharpest turn out", LOWEST, 88},
    {RIGHT, "deepest bay", LOWEST, 21},
    {TOP, "steepness without bays", LOWEST, 38},
    {RIGHT, "straight stretch", 47, HIGHEST},
    {COLUMNS, "one in the second third", LOWEST, 53},
    {BOTTOM, "last corner", LOWEST, 93},
    {LEFT, "ground of the bay", LOWEST, 84},
    {RIGHT, "ground of the bay", LOWEST, 69},
    {TOP, "longest piece", LOWEST, 88},
    {LEFT, "area of bays", LOWEST, 8},
    {BOTTOM, "area", 11, HIGHEST},
    {ROWS, "one stroke", 23, HIGHEST},
    {COLUMNS, "two strokes", LOWEST, 80},
    {ROWS, "ink of the first quarter", 19, HIGHEST},
};

// The sharpest turn out has an upper limit on the right and left, -57 and -46, but a lower one at
// the top, -172. The place of the open end decides what a row means, and the lesser number has to
// stand first: with the two swapped, no value could lie in the range.
constexpr LIMIT OF_7A[] = {  // z
    {RIGHT, "deepest bay", 9, HIGHEST},
    {LEFT, "angle of the second half", LOWEST, -12},
    {LEFT, "depth in the middle", 11, 49},
    {ROWS, "ink of the third quarter", LOWEST, 25},
    {BOTTOM, "steepness without bays", LOWEST, 27},
    {RIGHT, "angle", -2, HIGHEST},
    {RIGHT, "depth in the middle", 25, HIGHEST},
    {RIGHT, "angle of the longest", -3, HIGHEST},
    {RIGHT, "area without bays", LOWEST, 18},
    {RIGHT, "sharpest turn out", LOWEST, -57},
    {LETTER, "lean of its sides", 3, HIGHEST},
    {LEFT, "sharpest turn out", LOWEST, -46},
    {TOP, "steepness without bays", LOWEST, 25},
    {RIGHT, "depth at a quarter", LOWEST, 33},
    {LETTER, "tallness", 80, 238},
    {TOP, "depth at three quarters", LOWEST, 35},
    {COLUMNS, "ink of the second quarter", LOWEST, 44},
    {TOP, "depth in the middle", LOWEST, 49},
    {BOTTOM, "angle of the second half", LOWEST, 45},
    {LEFT, "width of the bay", LOWEST, 96},
    {BOTTOM, "area of bays", LOWEST, 32},
    {TOP, "sharpest turn out", -172, HIGHEST},
    {BOTTOM, "depth at a quarter", LOWEST, 27},
    {BOTTOM, "steepness", LOWEST, 60},
    {COLUMNS, "ink of the third quarter", LOWEST, 44},
};

// A digit, kept under its character code 0x32 and not under the number 2. The middle is held from
// both sides in opposite ways: the depth must be 17 or more on the left but 31 or less on the
// right.
constexpr LIMIT OF_32[] = {  // 2
    {RIGHT, "depth in the middle", LOWEST, 31},
    {TOP, "straight stretch", LOWEST, 84},
    {LEFT, "ground of the bay", 47, HIGHEST},
    {TOP, "last outermost point", LOWEST, 86},
    {LEFT, "angle", LOWEST, -7},
    {LEFT, "depth in the middle", 17, HIGHEST},
    {BOTTOM, "angle of the longest", LOWEST, 20},
    {TOP, "last corner", 14, HIGHEST},
    {RIGHT, "first corner", 14, HIGHEST},
    {BOTTOM, "deepest bay", LOWEST, 39},
    {RIGHT, "angle of the first half", -55, HIGHEST},
    {LEFT, "end of what is near", 84, HIGHEST},
    {LEFT, "angle of the first half", LOWEST, 19},
    {BOTTOM, "place of the bay", 8, HIGHEST},
    {ROWS, "thinnest", LOWEST, 41},
};

// An open top and a closed foot come out as opposite limits on bays: the deepest bay of the top
// must reach 53, while the bays of the bottom may have an area of 29 at most. One is a depth and
// the other an area, so the two numbers cannot be weighed against each other.
constexpr LIMIT OF_75[] = {  // u
    {ROWS, "ink of the last quarter", 21, HIGHEST},
    {BOTTOM, "steepness without bays", 2, HIGHEST},
    {TOP, "steepness without bays", LOWEST, 20},
    {BOTTOM, "depth at a quarter", LOWEST, 13},
    {BOTTOM, "area of bays", LOWEST, 29},
    {BOTTOM, "steepness", LOWEST, 48},
    {ROWS, "one in the first third", LOWEST, 35},
    {RIGHT, "angle of the second half", LOWEST, 27},
    {TOP, "sharpest turn out", -168, HIGHEST},
    {TOP, "deepest bay", 53, HIGHEST},
    {COLUMNS, "one in the second third", 8, HIGHEST},
    {BOTTOM, "end of what is near", 57, HIGHEST},
    {BOTTOM, "angle of the first half", LOWEST, 42},
    {TOP, "angle of the first half", -41, HIGHEST},
    {LEFT, "depth at a quarter", LOWEST, 25},
};

// clang-format on

}  // namespace

// The arrays have static storage, so the span stays valid after the return. Its length comes from
// the array's type: a row added to a table is counted without further change, but a new table
// needs a case here, or its character falls to the default.
std::span<const LIMIT> fitted_limits(char character) {
  switch (character) {
    // The labels are the character codes that also name the tables. In ASCII 0x66 is f, so the
    // call of verify_f with 'f' finds OF_66.
    case '\x70':
      return OF_70;
    case '\x66':
      return OF_66;
    case '\x79':
      return OF_79;
    case '\x62':
      return OF_62;
    case '\x77':
      return OF_77;
    // This code lies above 0x7F and is negative where char is signed. The label still matches,
    // because label and argument are both plain char; a comparison with the int 0x9C would fail
    // there.
    case '\x9C':
      return OF_9C;
    case '\x76':
      return OF_76;
    case '\x6B':
      return OF_6B;
    case '\x71':
      return OF_71;
    case '\x7A':
      return OF_7A;
    case '\x32':
      return OF_32;
    case '\x75':
      return OF_75;
    // A character without a table, such as h or d, is no error: it gets an empty span, with no
    // limit in it.
    default:
      return {};
  }
}

}  // namespace zenk
