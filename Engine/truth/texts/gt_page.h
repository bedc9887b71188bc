// One side of a comparison: a page as a flat row of letters in reading order.
//
// The true text and the recognised one have the same form, so that every comparison reads both alike. Between words
// stands a space, between lines a LINE_BREAK, between blocks a BLOCK_BREAK; never two of them in a row, none in front,
// and a BLOCK_BREAK at the end.
#pragma once

#include <span>
#include <string>
#include <vector>

#include "Core/ocrclass/records/outline_node.h"
#include "Engine/truth/texts/diff_items.h"
#include "host/base/geometry.h"
#include "host/base/types.h"
#include "host/page/letters.h"

namespace zenk {

struct LETTER_REC;
struct POLY_REGN;
struct WORD_ALT;
struct WORD_CHOICE;

enum SEPARATOR : u16 { WORD_SPACE = 32, LINE_BREAK = 13, BLOCK_BREAK = 10 };
inline bool is_separator(u16 code) { return code <= WORD_SPACE; }
inline constexpr u16 ANY_TEXT = '~';  // in a true text: whatever stands there counts as right

struct GT_LETTER {
  enum FLAG : u16 { ALIGNED = 0x1 };  // lies in a line that has found its partner

  // Of recognised letters; null otherwise.
  LETTER_REC* letter = nullptr;
  WORD_ALT* word = nullptr;
  POLY_REGN* region = nullptr;
  I2BOX box;
  u16 style = 0;  // LETTER_ATTRIBUTE; of a pair, as upright and italic, neither bit is set when nobody knows
  u16 code = 0;   // UTF-16, or a SEPARATOR
  u16 flags = 0;
  i32 reading = 0;  // of a printed text; only letters of the first one have records here
};
inline bool gt_letter_test_flags(const GT_LETTER& letter, u16 mask) { return (letter.flags & mask) != 0; }
inline void gt_letter_set_flags(GT_LETTER& letter, u16 mask, bool on) {
  letter.flags = static_cast<u16>(on ? letter.flags | mask : letter.flags & ~mask);
}

// What the host keeps of a letter, as .lcs files hold it.
using LCS_RECORD = LETTER;

struct DIFF_PAGE {
  std::vector<GT_LETTER> letters;
  i32 width = 0, height = 0;
  bool laid_out = false;            // the boxes are those of layout_text_letters, not of a page
  POLY_LIST outline_tree;           // of a page file
  std::vector<POLY_REGN*> regions;  // whose words these are; none for pages read from text or boxes

  std::vector<GT_LETTER> overruled;  // what the engine has read where other readings of the page had the last word
  std::u16string left_out;           // what the engine has read and taken for noise, with a space before each word

  i32 count() const { return static_cast<i32>(letters.size()); }
  // Puts a separator behind the last letter, or makes the one that stands there a stronger one.
  void separate(GT_LETTER separator);
  void end_block();  // the last separator, if there is any text, becomes a BLOCK_BREAK
};

void diff_page_clear(DIFF_PAGE& page);
void page_extent(DIFF_PAGE& page);  // width and height from the boxes
// Gives the letters of a text without boxes cells of 12 x 40 pixels, line by line.
void layout_text_letters(DIFF_PAGE& page);

// The chosen words of the regions. `skip_marked` leaves out those that are surely noise, as the host's text does.
void gt_from_results(DIFF_PAGE& page, std::span<POLY_REGN* const> regions, bool skip_marked);
// Writes another reading of a word over its letters from `first` to `end`. Places that it leaves have the code 0.
void gt_letters_fill_word(DIFF_PAGE& page, const WORD_CHOICE& reading, LETTER_RANGE range, WORD_ALT& word);
void gt_letters_from_lcs(DIFF_PAGE& page, std::span<const LCS_RECORD> records);
// Has the page of the engine's results say what was printed in the end. Letters keep their records as far as they are
// the engine's.
void gt_take_printed(DIFF_PAGE& page, std::span<const LCS_RECORD> printed);

// The text of the letters from `first` to `end`, without line breaks.
std::u16string letter_range_text(const DIFF_PAGE& page, i32 first, i32 end);
// One form for quotes and dashes that differ in nothing but their typography.
u16 plain_code(u16 code);
std::u16string plain_text(std::u16string text);

}  // namespace zenk
