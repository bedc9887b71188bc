// What a PDF file says of a page that was drawn from it. No PDF library is needed for it.
#pragma once

#include <vector>

#include "host/base/geometry.h"
#include "host/base/types.h"
#include "host/page/table.h"

namespace zenk {

// One character as the file sets it, in pixels of the page. A ligature gives one for each of its characters, all with
// the same box. Spaces are left out.
struct PDF_LETTER {
  tagRECT box;                 // of its ink, or of its place in the line where the font is not there
  f32 x = 0, y = 0;            // where it stands on its baseline
  f32 next_x = 0, next_y = 0;  // where a letter behind it stands
  f32 size = 0;                // of the type
  u32 code = 0;                // UTF-32; 0xFFFD where the file does not tell
  u32 colour = NO_COLOUR;
  u16 attributes = 0;  // LETTER_ATTRIBUTE
  bool behind_space = false;
  bool in_ligature = false;  // with the letter before it
};

struct PDF_INFO {
  std::vector<PDF_LETTER> letters;  // in the order of the file
};

}  // namespace zenk
