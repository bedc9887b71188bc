// What the shapes of letters tell of their size, in all scripts.
//
// Many capitals are small letters in another size: only their line and their word tell a "C" from a "c". In Cyrillic
// most are, in Greek few.
#pragma once

#include <string_view>

#include "host/base/types.h"

namespace zenk {

// Capitals that are small letters in another size, or on another place in the line.
inline constexpr std::u16string_view CAPITALS_LIKE_SMALL =
    u"CKMOPSUVWXYZ"
    u"ΙΚΟΠΡΤΦΧΨ"
    u"ВГДЖЗИЙКЛМНОПРСТУФХЦЧШЩЪЫЬЭЮЯЄЅЇЉЊЌЃЎЏҐ";
// Capitals of shapes that no small letter has.
inline constexpr std::u16string_view CAPITALS_OF_OWN_SHAPE =
    u"ABDEFGHLNQRT"
    u"ΑΒΓΔΕΖΗΘΛΜΝΞΣΥΩ"
    u"АБЕЂЋ";
// Small letters that end at the x-line, and those of them that are capitals in another size.
inline constexpr std::u16string_view SMALL_UP_TO_X_LINE =
    u"acemnorsuvwxz"
    u"αγεηικμνοπρςστυφχψω"
    u"авгдежзиклмнопрстухцчшщъыьэюяєѕљњџ";
inline constexpr std::u16string_view SMALL_LIKE_CAPITALS =
    u"cmosuvwxz"
    u"κοπτ"
    u"вгджзиклмнопстхцчшщъыьэюяєѕљњџ";
// Small letters of shapes that no capital has.
inline constexpr std::u16string_view SMALL_OF_OWN_SHAPE =
    u"aenru"
    u"αγεημνσςυω"
    u"ае";

inline bool is_one_of(u16 code, std::u16string_view codes) {
  return codes.find(static_cast<char16_t>(code)) != codes.npos;
}

}  // namespace zenk
