// What is known of a small picture of one character, as pattern files keep it.
//
// Characters are held as codes of these files: two bytes, which stay the same when the letter classifier learns anew.
// Plain letters have a page of their own, so that one byte is enough where two of them share a picture.
#pragma once

#include <array>
#include <string>

#include "host/base/types.h"

namespace zenk {

struct PATTERN_HEADER {
  static constexpr u32 NO_ID = 0xFFFFFFFF;
  static constexpr u8 UNKNOWN_CURVES = 255;
  enum REFERENCE : u16 {  // `ref_tag`; what is below them belongs to the number of another pattern
    FIRST_TAG = 0xFF00,
    COUNT = 0xFF01,    // of equal pictures on a page
    GROUP = 0xFF02,    // a group's number
    SECTION = 0xFF03,  // a section's number
    NONE = 0xFFFF,
  };
  enum FLAG : u16 {
    IGNORED = 0x08,
    SURE = 0x20,
    TWO_LETTERS = 0x40,  // each of the codes is one byte
    ONE_LETTER = 0x80,   // the codes are the two bytes of one
    CODE_KIND = 0xC0,    // neither of them: Unicode
  };

  u32 id = NO_ID;  // within its store
  u16 ref = NONE, ref_tag = NONE;
  u16 code1 = 0, code2 = 0;
  u16 flags = 0;
  u8 font_class = 0;
  u8 norm_height = 0;          // of the character, in 1/64 of its line's capitals
  i8 norm_base = 0;            // of its bottom above the baseline, in the same unit
  u8 is_patch = 0;             // a shape to compare with; else a letter to learn from
  u8 curves = UNKNOWN_CURVES;  // of its outline; a patch keeps its radius here
  u8 deviation = 0;            // that a patch allows, 0 to 7
  u16 width = 0, height = 0;   // pixels

  u32 parent() const { return static_cast<u32>(ref_tag) << 16 | ref; }
  void set_parent(u32 number) { ref = static_cast<u16>(number), ref_tag = static_cast<u16>(number >> 16); }
  bool is_unicode() const { return (flags & CODE_KIND) == 0 && code1 != 0; }
  bool is_half_accent() const { return (flags & ONE_LETTER) != 0 && (code2 & 0x80) != 0; }
};
static_assert(sizeof(PATTERN_HEADER) == 24);

// The code of a character, 0 for one that has none; and the character of a code.
u16 pattern_code(u16 character);
u16 character_of_pattern_code(u16 code);
// Takes the character into the header. What has no code is kept as Unicode; U+FFFD leaves the pattern without one.
void set_pattern_character(PATTERN_HEADER& header, u16 character);
// The characters of a pattern, whatever their kind; 0 for none.
std::array<u16, 2> pattern_characters(const PATTERN_HEADER& header);
std::u16string pattern_text(const PATTERN_HEADER& header);
void pattern_codes_to_unicode(PATTERN_HEADER& header);

// The text line that the character stood on, in pixels of its picture. A height of 0: nothing is known of it.
struct PATTERN_LINE {
  f32 cap_height = 0, x_height = 0;
  f32 baseline = 0;  // from the top of the picture
};
PATTERN_LINE pattern_line(const PATTERN_HEADER& header);

}  // namespace zenk
