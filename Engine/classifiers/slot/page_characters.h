// Which characters may come up on the page, and in a region of it.
#pragma once

#include "host/base/types.h"

namespace zenk {

// Bits of POLY_REGN::character_sets.
enum CHARACTER_SET : u32 {
  SET_DIGITS = 0x1,
  SET_CAPITALS = 0x2,
  SET_SMALL_LETTERS = 0x4,
  SET_PUNCTUATION = 0x8,
  SET_SIGNS = 0x10,
};
// Letters without case belong to both sets of letters.
u32 character_sets_of(u16 code);

// False for a letter, or an inverted mark, of none of the page's languages.
bool is_character_of_page(u16 code);

}  // namespace zenk
