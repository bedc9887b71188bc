// What the shape of a letter tells of its size and its place in the line, in all alphabets.
//
// One table, so that Greek, Cyrillic and accented letters get what plain Latin ones get. Many capitals are small
// letters in another size: only their line and their word tell a "C" from a "c". In Cyrillic most are, in Greek few.
#pragma once

#include <string_view>

#include "host/base/types.h"

namespace zenk {

enum LETTER_SHAPE : u16 {
  // Where the letter without its marks ends, above and below. Two of a pair: between both.
  TOP_AT_CAPS = 0x1,
  TOP_AT_SMALL = 0x2,  // the x-line
  FOOT_ON_LINE = 0x4,
  FOOT_BELOW = 0x8,
  MARK_ABOVE = 0x10,  // dots and accents
  MARK_BELOW = 0x20,
  ALIKE = 0x40,         // its other case is the same in another size,
  ALMOST_ALIKE = 0x80,  // but for a stroke, as "u" and "U" in faces with serifs,
  ALIKE_BELOW = 0x100,  // or when it stands lower, as "p" and "P"
  STROKE = 0x200,       // little more than that: other letters, figures and signs look the same
  DIGIT_SHAPE = 0x400,
  BOTH_CASES = ALIKE | ALMOST_ALIKE,
  EDGES = TOP_AT_CAPS | TOP_AT_SMALL | FOOT_ON_LINE | FOOT_BELOW | MARK_ABOVE | MARK_BELOW | DIGIT_SHAPE,
};

u16 letter_shape(u16 code);  // of LETTER_SHAPE; 0 for what is neither letter nor figure
u16 letter_without_marks(u16 code);

// What fills the band between baseline and x-line: "a", "ж".
inline bool is_small_on_line(u16 code) { return (letter_shape(code) & EDGES) == (TOP_AT_SMALL | FOOT_ON_LINE); }
// What fills the one between baseline and cap line, and has no twin in the other case: "b", "R", "Б".
inline bool is_tall_of_own_shape(u16 code) {
  const u16 shape = letter_shape(code);
  return (shape & EDGES) == (TOP_AT_CAPS | FOOT_ON_LINE) && !(shape & (BOTH_CASES | ALIKE_BELOW | STROKE));
}
// What ends at the x-line, wherever it stands: also "p".
inline bool shows_x_line(u16 code) {
  return (letter_shape(code) & (TOP_AT_CAPS | TOP_AT_SMALL | MARK_ABOVE)) == TOP_AT_SMALL;
}
inline bool is_alike_in_both_cases(u16 code) { return letter_shape(code) & BOTH_CASES; }
// Strokes, marks and the widest letters: what dirt, pieces of letters and letters that touch are most often taken for.
bool is_easily_mistaken(u16 code);

inline bool is_one_of(u16 code, std::u16string_view codes) {
  return codes.find(static_cast<char16_t>(code)) != codes.npos;
}

}  // namespace zenk
