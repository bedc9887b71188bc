// What a PDF file says of a page that was drawn from it. No PDF library is needed for it.
//
// The page keeps it (`CPage::SetPdfInfo`). All places are pixels of its images 3 and 4.
#pragma once

#include <vector>

#include "host/base/geometry.h"
#include "host/base/types.h"
#include "host/page/letters.h"

namespace zenk {

// One character as the file sets it. A ligature gives one for each of its characters, all with the same box. Spaces are
// left out.
struct PDF_LETTER {
  tagRECT box;                 // of its ink, or of its place in the line where the font is not there
  f32 x = 0, y = 0;            // where it stands on its baseline
  f32 next_x = 0, next_y = 0;  // where a letter behind it stands
  f32 size = 0;                // of the type
  u32 code = 0;                // UTF-32; 0xFFFD where the file does not tell
  u32 colour = NO_COLOUR;
  u16 tag = 0;         // its place in the page's tags, from 1; 0: it has none
  u16 attributes = 0;  // LETTER_ATTRIBUTE
  bool behind_space = false;
  bool in_ligature = false;  // with the letter before it

  // The way that its line runs.
  enum QUARTER { TO_THE_RIGHT, UP, TO_THE_LEFT, DOWN };
  QUARTER quarter() const;
};

// What a tagged file says of some of its letters: the element of its structure that they stand in.
struct PDF_TAG {
  enum TYPE : u16 { PARAGRAPH = 0, TABLE = 1, CONTAINER_TABLE = 2, FIGURE = 5 };
  u64 element = 0;  // the same for all tags of one element; so are the other keys. 0: none
  u64 section = 0, group = 0, cell = 0;
  u16 type = PARAGRAPH;  // other values occur
  bool has_box = false;
  bool is_marked = false;  // its letters are to be underlined
  tagRECT box;
};

// A picture, or a part of one that can be seen.
struct PDF_BITMAP {
  tagRECT box;
  bool is_black_and_white = false;
  bool is_ground = false;   // the page's text stands on it
  bool is_in_line = false;  // of text, as zone location has found
};

struct PDF_INFO {
  std::vector<PDF_LETTER> letters;  // in the order of the file
  bool is_tagged = false;           // the file has a structure
  std::vector<PDF_TAG> tags;
  std::vector<PDF_BITMAP> bitmaps;
  std::vector<tagRECT> rules;  // drawn lines and thin bars, level or upright
  i32 graphics_mode = 0;       // above 0: mostly pictures, with some text of its own
};

// The page's information in the words of the engine. 0: success.
inline constexpr u32 PDF_IS_TAGGED = 0x10;
RECERR ImfGetAttribsFromPdfInfo(const PDF_INFO* info, u32& attributes);
// The lists stay the page's.
RECERR ImfGetTagsFromPdfInfo(PDF_INFO* info, PDF_TAG*& tags, u32& count);
RECERR ImfGetBitmapsFromPdfInfo(const PDF_INFO* info, const PDF_BITMAP*& bitmaps, u32& count);
// The boxes of the lines of text, as far as the file sets them in one go.
std::vector<tagRECT> ImfGetRectsFromPdfInfo(const PDF_INFO* info);
// The same area in boxes without common pixels.
std::vector<tagRECT> make_bounds_to_area(const std::vector<tagRECT>& rects);
// The lines of text that have a drawn rule right below them, or through them, with that rule.
std::vector<tagRECT> ruled_text_lines(const PDF_INFO& info);
// Gives letters that stand on a rule of their own LETTER_UNDERLINED.
void mark_underlined_letters(PDF_INFO& info);

// The letters as the engine looks at them: one for each, in the same order. `zone` is the number of its tag.
CLetterCont letters_for_engine(const PDF_INFO& info);

}  // namespace zenk
