// Unicode classes, the internal codes that split a letter into base and accent, and the vertical shape of characters.
//
// Everything here runs for each candidate of each letter, so the classes and the internal codes are tables, built from
// ICU's data at their first use.
#include "host/text/characters.h"

#include <unicode/uchar.h>
#include <unicode/unorm2.h>

#include <algorithm>
#include <array>
#include <string_view>

#include "host/text/decomposition.h"
#include "host/text/letter_shapes.h"

namespace zenk {
namespace {

enum CHAR_CLASS : u8 { ALPHA = 1, DIGIT = 2, LOWER = 4, UPPER = 8, PUNCT = 16, MISC = 32 };

u8 class_of_category(UCharCategory category) {
  switch (category) {
    case U_LOWERCASE_LETTER:
      return ALPHA | LOWER;
    case U_UPPERCASE_LETTER:
    case U_TITLECASE_LETTER:
      return ALPHA | UPPER;
    case U_MODIFIER_LETTER:
    case U_OTHER_LETTER:
      return ALPHA;
    case U_DECIMAL_DIGIT_NUMBER:
      return DIGIT;
    case U_DASH_PUNCTUATION:
    case U_START_PUNCTUATION:
    case U_END_PUNCTUATION:
    case U_CONNECTOR_PUNCTUATION:
    case U_OTHER_PUNCTUATION:
    case U_INITIAL_PUNCTUATION:
    case U_FINAL_PUNCTUATION:
      return PUNCT;
    case U_MATH_SYMBOL:
    case U_CURRENCY_SYMBOL:
    case U_MODIFIER_SYMBOL:
    case U_OTHER_SYMBOL:
    case U_OTHER_NUMBER:
      return MISC;
    default:
      return 0;
  }
}

using ClassTable = std::array<u8, 0x10000>;

bool has_class(u16 code, u8 classes) {
  static const ClassTable table = [] {
    ClassTable t{};
    const auto put_range = [](const void* context, UChar32 start, UChar32 limit, UCharCategory category) -> UBool {
      auto& out = *static_cast<ClassTable*>(const_cast<void*>(context));
      const auto end = std::min<UChar32>(limit, out.size());
      for (UChar32 c = start; c < end; ++c) out[c] = class_of_category(category);
      return limit < static_cast<UChar32>(out.size());  // false ends the walk
    };
    u_enumCharTypes(put_range, &t);
    return t;
  }();
  return table[code] & classes;
}

constexpr u8 NO_ACCENT = ' ';

// The sign that stands for a combining mark in the high byte of an internal code, 0 for any other mark.
u8 accent_sign(UChar mark) {
  switch (mark) {
    case 0x300:
      return '`';
    case 0x301:
      return '\'';
    case 0x302:
      return '^';
    case 0x303:
      return '~';
    case 0x304:
      return '-';  // macron
    case 0x306:
      return '(';  // breve
    case 0x307:
      return '.';
    case 0x308:
      return ':';
    case 0x30A:
      return '*';  // ring
    case 0x30B:
      return '"';  // double acute
    case 0x30C:
      return '<';  // caron
    case 0x327:
      return ',';  // cedilla
    case 0x328:
      return ';';  // ogonek
    default:
      return 0;
  }
}

// Both directions between accented letters and their internal codes. Every accented Latin letter lies below the end.
struct AccentedLetters {
  static constexpr int END = 0x2000;
  std::array<u16, END> internal{};       // by Unicode code; 0: no base letter with one known accent
  std::array<u16, 128 * 128> unicode{};  // by accent sign and base letter; 0: no such letter

  static int slot(u16 internal_code) { return (internal_code >> 8) << 7 | (internal_code & 0x7F); }

  AccentedLetters() {
    for (int code = 0x80; code < END; ++code) {
      const Decomposed d = decompose(static_cast<u16>(code));
      const u8 sign = d.length == 2 && d.base() < 0x80 ? accent_sign(d.text[1]) : 0;
      if (!sign) continue;
      internal[code] = static_cast<u16>(sign << 8 | d.base());
      unicode[slot(internal[code])] = static_cast<u16>(code);
    }
  }
};

const AccentedLetters& accented_letters() {
  static const AccentedLetters table;
  return table;
}

}  // namespace

Decomposed decompose(u16 code) {
  static const UNormalizer2* const normalizer = [] {
    UErrorCode error = U_ZERO_ERROR;
    return unorm2_getNFDInstance(&error);
  }();
  Decomposed result;
  result.text[0] = code;
  if (code < 0x80 || !normalizer) return result;
  UErrorCode error = U_ZERO_ERROR;
  const int length = unorm2_getDecomposition(normalizer, code, result.text, std::size(result.text), &error);
  if (length > 0 && U_SUCCESS(error)) result.length = length;
  return result;
}

bool is_mark_above(char16_t mark) {
  constexpr int ABOVE = 230;  // lower combining classes name marks below the letter
  return u_getCombiningClass(mark) >= ABOVE;
}

bool ChrUIsAlpha(u16 code) { return has_class(code, ALPHA); }
bool ChrUIsDigit(u16 code) { return has_class(code, DIGIT); }
bool ChrUIsAlNum(u16 code) { return has_class(code, ALPHA | DIGIT); }
bool ChrUIsLower(u16 code) { return has_class(code, LOWER); }
bool ChrUIsUpper(u16 code) { return has_class(code, UPPER); }
bool ChrUIsPunct(u16 code) { return has_class(code, PUNCT); }
bool ChrUIsMisc(u16 code) { return has_class(code, MISC); }

u16 ChrUConv2Lower(u16 code) {
  const UChar32 lower = u_tolower(code);
  return lower <= 0xFFFF ? static_cast<u16>(lower) : code;
}

u16 ChrUConv2Upper(u16 code) {
  const UChar32 upper = u_toupper(code);
  return upper <= 0xFFFF ? static_cast<u16>(upper) : code;
}

// Codes that are no accented Latin letter keep seven bits in the low byte, marked by its top bit, and the rest in the
// high byte. There is no room for codes from 0x8000 on: they count as a space.
u16 U2I(u16 unicode) {
  if (unicode < 0x80) return static_cast<u16>(NO_ACCENT << 8 | unicode);
  if (unicode >= 0x8000) return NO_ACCENT << 8 | ' ';
  if (unicode < AccentedLetters::END)
    if (const u16 internal = accented_letters().internal[unicode]) return internal;
  return static_cast<u16>((unicode >> 7) << 8 | 0x80 | (unicode & 0x7F));
}

u16 qI2U(u16 internal) {
  if (internal & 0x80) return static_cast<u16>((internal >> 8) << 7 | (internal & 0x7F));
  if (internal < 0x8000)
    if (const u16 unicode = accented_letters().unicode[AccentedLetters::slot(internal)]) return unicode;
  return internal & 0x7F;  // an accent that the letter cannot carry is dropped
}

bool ChrIsLower(u16 internal) { return ChrUIsLower(qI2U(internal)); }
bool ChrIsUpper(u16 internal) { return ChrUIsUpper(qI2U(internal)); }
bool ChrIsDigit(u16 internal) { return ChrUIsDigit(qI2U(internal)); }

void ChrUFindValidSublines(u16 unicode, int T, int X, int B, int D, int tol, int& top_lo, int& top_hi, int& bot_lo,
                           int& bot_hi) {
  const u16 shape = letter_shape(unicode);
  const bool is_tall = shape & (TOP_AT_CAPS | MARK_ABOVE), may_be_small = shape & TOP_AT_SMALL && !(shape & MARK_ABOVE);
  const bool may_hang = shape & (FOOT_BELOW | MARK_BELOW);
  const int highest_top = is_tall || !shape ? T : X, lowest_top = !shape ? D : may_be_small ? X : T;
  const int highest_bottom = !shape ? T : shape & FOOT_ON_LINE ? B : D, lowest_bottom = may_hang || !shape ? D : B;
  top_lo = std::min(top_lo, highest_top - tol);
  top_hi = std::max(top_hi, lowest_top + tol);
  bot_lo = std::min(bot_lo, highest_bottom - tol);
  bot_hi = std::max(bot_hi, lowest_bottom + tol);
}

}  // namespace zenk
