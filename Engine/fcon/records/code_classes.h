// What the font recogniser asks of a class code: its kind, where its height belongs, its place in tables by character.
#pragma once

#include "host/base/types.h"

namespace zenk {

enum CODE_CLASS : u8 { CODE_DIGIT = 1, CODE_SMALL = 2, CODE_CAPITAL = 4, CODE_SIGN = 8, CODE_ACCENTED = 16 };

u8 code_class(i32 code);  // CODE_CLASS bits
// A slash or a colon may be a misread letter, and so may what has no code.
enum class CODE_KIND { sign, unsure, letter, digit };
CODE_KIND code_kind(i32 code);
inline bool is_letter_or_digit(i32 code) { return code_class(code) & (CODE_DIGIT | CODE_SMALL | CODE_CAPITAL); }

// Whether a letter is as high as capitals are, or as small letters without ascender and descender.
bool is_cap_high(i32 code);
bool is_x_high(i32 code);
// Also small letters with an ascender, which is a little higher than capitals in many fonts.
bool is_tall(i32 code);

// Plain letters and digits, then letters with accents: 0 to 124. -1: no class.
inline constexpr i32 CHARACTER_CLASSES = 125;
i32 character_class(i32 code);

}  // namespace zenk
