// What the engine knows about each class code: where its top and bottom may lie in a line, what it is easily taken for,
// which letter and accent it is made of, and in which sets of languages it occurs.
//
// Class codes are the engine's own character set (code page 21 of the host layer). Up to 127 they are ASCII.
#pragma once

#include <algorithm>
#include <array>
#include <span>

#include "host/base/types.h"

namespace zenk {

inline constexpr int CLASS_CODES = 479;
inline constexpr int CLASSES_WITH_ATTRIBUTES = 460;  // the codes from here on have neither attributes nor look-alikes

// Where the edges of a character may lie.
enum CLASS_ATTR : u16 {
  BOTTOM_AT_DESCENDER = 0x01,
  BOTTOM_AT_BASELINE = 0x02,
  BOTTOM_AT_X_LINE = 0x04,
  BOTTOM_AT_CAP_LINE = 0x08,
  TOP_AT_DESCENDER = 0x10,
  TOP_AT_BASELINE = 0x20,
  TOP_AT_X_LINE = 0x40,
  TOP_AT_CAP_LINE = 0x80,
  BOTTOM_ABOVE_BASELINE = 0x100,  // halfway to the x-line
  BOTTOM_BELOW_BASELINE = 0x200,  // halfway to the descender line
  TOP_ABOVE_BASELINE = 0x1000,    // halfway to the x-line
  TOP_ABOVE_X_LINE = 0x4000,      // halfway to the cap line
};

enum CLASS_TYPE : u8 {
  CLASS_IS_ACCENTED = 0x2,
  CLASS_IS_DOTTED = 0x4,
  CLASS_IS_SIGN = 0x8,  // punctuation or symbol; as a glyph it may be a detached dot
};

// Class codes that stand for accents.
namespace mark {
inline constexpr u16 DOUBLE_ACUTE = 34, DOT = 46, STROKE = 47, CIRCUMFLEX = 94, OGONEK = 99, TILDE = 126,
                     DIAERESIS = 150, CEDILLA = 151, RING = 152, ACUTE = 234, GRAVE = 235, CARON = 236, BREVE = 237,
                     MACRON = 238;
}

struct CLASS_COMPOSITION {
  u16 base = 0;
  u16 mark = 0;  // 0: no accent
};

extern const std::array<u16, CLASSES_WITH_ATTRIBUTES> class_attr_table;  // CLASS_ATTR
extern const std::array<u16, CLASSES_WITH_ATTRIBUTES> class_alt_table;   // the next look-alike; the code itself: none
extern const std::array<CLASS_COMPOSITION, CLASS_CODES> class_compose_table;
extern const std::array<u8, CLASS_CODES> class_type_table;  // CLASS_TYPE

// A short list of class codes, returned by value.
class CLASS_LIST {
 public:
  static constexpr int CAPACITY = 28;  // the longest ring has 22 codes

  void push_back(u16 code) {
    if (size_ < CAPACITY) codes_[size_++] = code;
  }
  int size() const { return size_; }
  bool empty() const { return size_ == 0; }
  u16 operator[](int i) const { return codes_[i]; }
  const u16* begin() const { return codes_.data(); }
  const u16* end() const { return codes_.data() + size_; }

 private:
  std::array<u16, CAPACITY> codes_;
  int size_ = 0;
};

// Each of the 32 language sets has three tables of its members.
enum LANGSET_TABLE : int {
  LANGSET_FULL = 0,
  LANGSET_NUMERIC = 1,  // digits and punctuation, with the few letters that numbers carry
  LANGSET_LETTERS = 2,
};
// False for any other set or table.
bool char_in_language_set(int code, int set, int table);

// The code and then its look-alikes, in the order of their ring; empty for codes without attributes.
CLASS_LIST char_alternatives_all(int code);
// Of these, the members of a language set.
CLASS_LIST char_alternatives(int code, int set, int table);
// The attributes of all char_alternatives together, without the halfway positions.
u16 char_attributes_with_alts(int code, int set, int table);

// The class of a base letter with an accent, 0 when there is none. The dot of i and j adds nothing.
u16 accent_code_index(int base, int mark);
// The accents that the letters of a language set may carry.
std::span<const u16> accent_marks_for_group(int set);
// True for an accent or a punctuation mark that stays detached from letters in this set.
bool punct_class_test(int code, int set);

}  // namespace zenk
