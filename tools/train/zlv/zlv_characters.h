// The characters of a code page as zlv learns them.
//
// Some look alike, as an 'o' and an 'O', and only the line tells them apart. They share one shape, which is learned;
// the others are offered with it.
#pragma once

#include <string_view>
#include <vector>

#include "Engine/classifiers/zlv/records/char_info.h"
#include "drawn/scripts.h"
#include "host/base/types.h"

namespace zenk::train {

struct CodePage {
  int host = 0;     // its number in the host
  u16 windows = 0;  // and in files
  drawn::Script script = drawn::Script::LATIN;
};
inline constexpr CodePage WESTERN{2, 1252}, CENTRAL{6, 1250}, TURKISH{7, 1254}, BALTIC{8, 1257},
    GREEK{5, 1253, drawn::Script::GREEK}, CYRILLIC{9, 1251, drawn::Script::CYRILLIC};

struct ZlvCharacters {
  std::vector<ZLV_TEXT> strings;
  std::vector<ZLV_GROUP_ROW> groups;
  std::vector<ZLV_CHAR_INFO> infos;
};
// Those of a language of the host; -1: all of the page.
ZlvCharacters zlv_characters(CodePage page, i32 language);

// The code of the shape that a character is learned as; 0: none. With `strict` off also those count as one that a
// network tells apart in most fonts, as 'o' and '0'.
u16 zlv_shape_code(CodePage page, char16_t character, bool strict = true);

// The mark above a letter, 1 to 15 as the accent check numbers them; 0: none, or one that is no part of its own.
u8 zlv_mark_class(char16_t character);

}  // namespace zenk::train
