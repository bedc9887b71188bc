// The galley: the letters of a page in reading order, with breaks at the ends of lines, and its words.
//
// Each stage of the font recogniser writes down here what it finds about a letter; fonts and groups of fonts stand in
// the page's context (font_record.h). Boxes are pixels of image 4.
#pragma once

#include <span>
#include <vector>

#include "host/base/types.h"
#include "host/image/image.h"

namespace zenk {

struct GALLEY_LETTER {
  enum FLAG : u16 {
    WORD_START = 0x1,
    WORD_END = 0x2,
    LINE_END = 0x4,
    LEFT_OUT = 0x8,           // of its font group
    SMALL_CAPS_START = 0x10,  // first letter of a word in small capitals
    BOLD = 0x20,              // the decision
    FORCED_BREAK = 0x40,      // the line goes on in another run of text
    UNDERLINED = 0x80,
    SMALL_CAPS = 0x200,    // each letter of such a word
    FULL_CAPITAL = 0x400,  // taller than the others of such a word
    REGULAR_EVIDENCE = 0x2000,
    BOLD_EVIDENCE = 0x4000,
  };
  enum SLANT_MARK : u8 { SLANT_UNKNOWN = 1, IS_ITALIC = 2, IS_UPRIGHT = 4, TESTABLE = 8 };
  static constexpr i32 BREAK = 10;  // the code of a break

  i32 code = 0;  // class code
  i32 left = 0, top = 0, width = 0, height = 0;
  i32 template_index = 0;  // letters with the same one look alike; 0: none
  i32 letter = -1;         // its place among the page's letters; -1 for a break
  i32 font = 0;            // its font group, later its font; 0: none
  i32 word = -1;
  u16 flags = 0;
  u16 recognised = 0;  // LETTER_ATTRIBUTE as the letter was read: italic, bold, serif, sans serif
  u16 line_style = 0;  // the same bits, of nearly all words of its line
  u16 zone = 0, cell = 0;
  i32 ink = 0;         // pixels
  i32 density = 0;     // percent of ink in its box
  i32 stroke_run = 0;  // width of its stems; 0: not measured
  i32 stroke_width = 0;
  i32 bold_margin = 0;   // by how much a stroke test was passed
  u8 slant = 0;          // 0 unknown, 1 upright, from 3 on slanted, at most 15
  u8 style = 0;          // LETTER_SERIF or LETTER_SANS_SERIF by its strokes; 0 unknown
  u8 slant_mark = 0;     // SLANT_MARK
  u8 straight_runs = 0;  // long straight edges of an upright letter of this code

  bool is_break() const { return code == BREAK; }
  bool has(u16 flag) const { return flags & flag; }
  void set(u16 flag, bool on) { flags = static_cast<u16>(on ? flags | flag : flags & ~flag); }
  i32 right() const { return left + width; }
};

struct GALLEY_WORD {
  enum FLAG : u16 {
    STARTS_SENTENCE = 0x1,
    ENDS_SENTENCE = 0x2,
    STARTS_LINE = 0x4,
    ENDS_LINE = 0x8,
    BOLD = 0x10,
    ITALIC = 0x20,
    BOLD_LINE = 0x100,  // bold because a long line around it is
    UPRIGHT = 0x200,    // decided
  };
  i32 first = 0, length = 0;  // letters of the galley
  i32 letters = 0;            // letters and digits among them; of these:
  i32 bold_letters = 0, marked_bold = 0, capitals = 0, s_count = 0;
  i32 bold_votes = 0, regular_votes = 0;  // letters with evidence; votes of the other kind use them up
  i32 bold_evidence = 0;                  // bold_votes at first
  i32 mean_density = 0, mean_stroke = 0;  // percent, pixels; 0: none measured
  i32 font_group = 0;                     // font of its last letter
  i32 bold_prefix = -1;                   // letters before its first hyphen
  i32 slant_testable = 0, slant_upright = 0;
  i32 min_height = 0, max_height = 0;  // of letters and digits
  u16 zone = 0, cell = 0;
  u16 flags = 0;

  bool has(u16 flag) const { return flags & flag; }
  void set(u16 flag, bool on) { flags = static_cast<u16>(on ? flags | flag : flags & ~flag); }
};

struct GALLEY {
  const PIXELS* image = nullptr;
  i32 resolution = 300;  // dots per inch
  bool dot_matrix = false;
  bool is_clean = false;  // print whose letters leave no doubt
  std::vector<GALLEY_LETTER> letters;
  std::vector<GALLEY_WORD> words;

  std::span<GALLEY_LETTER> of(const GALLEY_WORD& word) {
    return std::span(letters).subspan(static_cast<std::size_t>(word.first), static_cast<std::size_t>(word.length));
  }
  std::span<const GALLEY_LETTER> of(const GALLEY_WORD& word) const {
    return std::span(letters).subspan(static_cast<std::size_t>(word.first), static_cast<std::size_t>(word.length));
  }
};

// The word from the first word start at or behind `cursor`, which then stands behind it; false when there is none.
bool galley_word_build(GALLEY_WORD& word, i32 index, std::span<GALLEY_LETTER> letters, i32& cursor);
// Makes the words anew from the letters as they are marked now.
void galley_words_build(GALLEY& galley);

}  // namespace zenk
