// How the words of a page are set: face, size, bold, italic, underlined.
#pragma once

#include <string>
#include <vector>

#include "host/base/geometry.h"
#include "host/base/types.h"
#include "host/page/table.h"
#include "host/page/type_sizes.h"

namespace zenk {

class CPage;

const char* face_name(FACE face);  // "serif", "sans", "fixed" or "?"

struct WORD_FONT {
  std::u16string text;
  tagRECT box;  // in image 4
  FACE face = FACE::unknown;
  // Size of the type; 0 unknown. Letters tell how high they are, not how much room the maker of their font left around
  // them, so a family that is none of the usual ones may be some percent off.
  f64 points = 0;
  bool bold = false, italic = false, underlined = false;
  u32 colour = NO_COLOUR, ground = NO_COLOUR;  // 0x00BBGGRR
};

// The words in the order of the page's letters. What most of a word's letters say holds for the word.
std::vector<WORD_FONT> word_fonts(CPage& page);

}  // namespace zenk
