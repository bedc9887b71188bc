/*
 * Sorts class codes by what they stand for, from a Unicode conversion and two engine tables.
 * code_class looks its bits up in a table that the first call fills, and the other tests combine
 * those bits with the edges in class_attr_table. Codes outside the tables yield no bits, so the
 * tests need no range check by their callers.
 */
#include "Engine/fcon/records/code_classes.h"

#include <array>

#include "Core/ocrclass/characters/character_classes.h"
#include "host/text/characters.h"

namespace zenk {
namespace {

u8 class_of(int code) {
  u16 unicode = 0;
  if (!ChrConvCP2UnicodeBuffer(ENGINE_CODE_PAGE, static_cast<u16>(code), unicode)) return 0;
  u8 bits = 0;
  if (ChrUIsDigit(unicode)) bits |= CODE_DIGIT;
  if (ChrUIsLower(unicode)) bits |= CODE_SMALL;
  if (ChrUIsUpper(unicode)) bits |= CODE_CAPITAL;
  // Only what is no digit and no letter becomes a sign; blanks and control codes keep no bits.
  if (!bits && unicode > ' ') bits |= CODE_SIGN;
  if (class_type_table[code] & CLASS_IS_ACCENTED) bits |= CODE_ACCENTED;
  return bits;
}

u16 edges_of(i32 code) { return code >= 0 && code < CLASSES_WITH_ATTRIBUTES ? class_attr_table[code] : u16{0}; }

// Codes that follow each other and have classes.
struct RANGE {
  i32 first, last;
};
// The ranges must rise and not overlap, since character_class stops at the first one above its
// code. Their lengths add up to 125, which is CHARACTER_CLASSES; a change here moves the place of
// each later character.
constexpr RANGE WITH_CLASS[] = {{'0', '9'}, {'A', 'Z'}, {'a', 'z'}, {128, 129}, {132, 134}, {224, 231}, {248, 251},
                                {259, 266}, {271, 274}, {291, 292}, {297, 300}, {307, 308}, {333, 338}, {345, 346},
                                {369, 369}, {374, 381}, {386, 386}, {413, 418}, {427, 428}};

}  // namespace

u8 code_class(i32 code) {
  static const auto classes = [] {
    std::array<u8, CLASS_CODES> all{};
    for (int i = 0; i < CLASS_CODES; ++i) all[i] = class_of(i);
    return all;
  }();
  return code >= 0 && code < CLASS_CODES ? classes[code] : u8{0};
}

CODE_KIND code_kind(i32 code) {
  constexpr i32 NO_CODE = 15;
  // Letters are tested before the special codes. What has no bits at all, a negative code too,
  // ends as a sign.
  if (code_class(code) & (CODE_SMALL | CODE_CAPITAL)) return CODE_KIND::letter;
  if (code_class(code) & CODE_DIGIT) return CODE_KIND::digit;
  return code == NO_CODE || code == '/' || code == ':' ? CODE_KIND::unsure : CODE_KIND::sign;
}

bool is_cap_high(i32 code) {
  return code_class(code) & (CODE_DIGIT | CODE_CAPITAL) && !(code_class(code) & CODE_ACCENTED) &&
         !(edges_of(code) & BOTTOM_AT_DESCENDER);
}

bool is_x_high(i32 code) {
  constexpr u16 EDGES = BOTTOM_AT_DESCENDER | TOP_AT_CAP_LINE;
  return code_class(code) & CODE_SMALL && !(code_class(code) & CODE_ACCENTED) && edges_of(code) & TOP_AT_X_LINE &&
         !(edges_of(code) & EDGES);
}

bool is_tall(i32 code) {
  const bool is_dotted = code >= 0 && code < CLASS_CODES && class_type_table[code] & CLASS_IS_DOTTED;
  // The comparison with CODE_SMALL is exact, so a small letter with an accent fails it.
  return is_cap_high(code) || (code_class(code) == CODE_SMALL && !is_dotted && edges_of(code) & TOP_AT_CAP_LINE &&
                               !(edges_of(code) & BOTTOM_AT_DESCENDER));
}

i32 character_class(i32 code) {
  // Counts the characters of the ranges passed so far. For 'b', 10 digits and 26 capitals give 36,
  // and its place is 36 + 98 - 97 = 37.
  i32 before = 0;
  for (const auto& [first, last] : WITH_CLASS) {
    if (code < first) return -1;
    if (code <= last) return before + code - first;
    before += last - first + 1;
  }
  return -1;
}

}  // namespace zenk
