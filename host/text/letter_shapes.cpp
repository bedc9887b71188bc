/*
 * Works out from a code where its letter begins and ends in the line, and whether its other case
 * looks the same. The code is taken apart into a base letter and its marks; the base gives top and
 * foot through the lists below, and the marks add flags of their own. Codes below LETTERS_END are
 * worked out once into a table, others anew at each call.
 */
#include "host/text/letter_shapes.h"

#include <array>

#include "host/text/characters.h"
#include "host/text/decomposition.h"

namespace zenk {
namespace {

// Small letters that leave the band between x-line and baseline. The dots of "i" and "j" are marks.
constexpr std::u16string_view ASCENDERS = u"bdfhklßþðđħłŧƒβδζθλξψбфђћ";
constexpr std::u16string_view HALF_ASCENDERS = u"tґд";  // in italics "д" has one
constexpr std::u16string_view DESCENDERS = u"gjpqyŋþƒµβγζημξρςφχψруфјђ";
constexpr std::u16string_view SHORT_DESCENDERS = u"дцщџ";
constexpr std::u16string_view CAPITAL_DESCENDERS = u"JQДЦЩЏ";
constexpr std::u16string_view DOTTED = u"ijіј";

// Small letters whose capitals are the same.
constexpr std::u16string_view IN_ANOTHER_SIZE = u"cosvwxzκοπτвгжзиклмнопстхцчшщъыьэюяєѕљњџ";
constexpr std::u16string_view BUT_FOR_A_STROKE = u"mu";
constexpr std::u16string_view ON_ANOTHER_PLACE = u"pyρχру";
constexpr std::u16string_view STROKES = u"1IiJjlıΙιІіЈј";

u16 shape_of_body(u16 code) {
  const bool is_capital = ChrUIsUpper(code);
  if (is_capital || ChrUIsDigit(code))
    return static_cast<u16>(TOP_AT_CAPS | FOOT_ON_LINE | (is_capital ? 0 : DIGIT_SHAPE) |
                            (is_one_of(code, CAPITAL_DESCENDERS) ? FOOT_BELOW : 0));
  if (!ChrUIsLower(code)) return 0;
  // The first list that matches decides. "t" gets both tops, which means somewhere between them; a
  // small letter in neither list ends at the x-line.
  const int top = is_one_of(code, ASCENDERS)        ? TOP_AT_CAPS
                  : is_one_of(code, HALF_ASCENDERS) ? TOP_AT_CAPS | TOP_AT_SMALL
                                                    : TOP_AT_SMALL;
  const int foot = is_one_of(code, DESCENDERS)         ? FOOT_BELOW
                   : is_one_of(code, SHORT_DESCENDERS) ? FOOT_ON_LINE | FOOT_BELOW
                                                       : FOOT_ON_LINE;
  return static_cast<u16>(top | foot | (is_one_of(code, DOTTED) ? MARK_ABOVE : 0));
}

u16 shape_of(u16 code) {
  constexpr char16_t HORN = 0x31b;
  const Decomposed letter = decompose(code);
  const u16 base = letter.base(), small = ChrUConv2Lower(base);
  int shape = shape_of_body(base);
  if (!shape) return 0;
  // Where marks stand on marks, as in Vietnamese, nobody knows how tall the letter itself is.
  const bool is_plain = letter.length <= 2 && letter.text[1] != HORN;
  // One mark does no harm, so "ö" is as alike as "o"; with a horn or a second mark the flag is
  // left out.
  if (is_plain && is_one_of(small, IN_ANOTHER_SIZE)) shape |= ALIKE;
  if (is_plain && is_one_of(small, BUT_FOR_A_STROKE)) shape |= ALMOST_ALIKE;
  if (is_one_of(small, ON_ANOTHER_PLACE)) shape |= ALIKE_BELOW;
  // The case counts here, so the base is looked up and not its small form: "l" is a bare stroke,
  // "L" is not.
  if (is_one_of(base, STROKES)) shape |= STROKE;
  for (int i = 1; i < letter.length; ++i) shape |= is_mark_above(letter.text[i]) ? MARK_ABOVE : MARK_BELOW;
  return static_cast<u16>(shape);
}

constexpr u16 LETTERS_END = 0x530;  // of the alphabets that pages are read in, but for Vietnamese
struct KNOWN_LETTER {
  u16 shape, base;
};
// Filled at the first call, while other threads wait, and only read afterwards.
const std::array<KNOWN_LETTER, LETTERS_END>& letters_known() {
  static const std::array<KNOWN_LETTER, LETTERS_END> letters = [] {
    std::array<KNOWN_LETTER, LETTERS_END> table;
    for (u16 code = 0; code < LETTERS_END; ++code) table[code] = {shape_of(code), decompose(code).base()};
    return table;
  }();
  return letters;
}

}  // namespace

bool is_easily_mistaken(u16 code) {
  // Codes are compared as they stand, without taking marks off: "i" is found, "í" is not.
  constexpr std::u16string_view MISTAKEN =
      u"IJLfijlrt!()?13'`\"[]{}<>/\\,-.:;~|_+^¡=*#$&@%mMwW"
      u"ΙιωΩ"
      u"ІіЇїЈјЖжМмФфШшЩщЫыЮю";
  return is_one_of(code, MISTAKEN);
}

u16 letter_shape(u16 code) { return code < LETTERS_END ? letters_known()[code].shape : shape_of(code); }
u16 letter_without_marks(u16 code) { return code < LETTERS_END ? letters_known()[code].base : decompose(code).base(); }

}  // namespace zenk
