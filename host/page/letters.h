// The host's letters: what a recognition hands over.
//
// A page's letters stand in page order, grouped by zone. Spaces are letters of code 32. Pointers into the container end
// with the next insertion or deletion.
#pragma once

#include <span>
#include <string>
#include <vector>

#include "host/base/geometry.h"
#include "host/base/types.h"
#include "host/page/table.h"

namespace zenk {

#pragma pack(push, 1)
struct LETTER {
  u16 left = 0, top = 0, width = 0, height = 0;
  u8 fg_colour = 0, bg_colour = 0;  // places in the container's colour table, 0 none
  u8 leader_kind = 0;               // of a space: LEADER_KIND, or 0
  u8 reserved0 = 0;
  i16 size = 0;         // letter size of the line: baseline minus cap line
  i16 baseline = 0;     // y
  u16 zone = 0;         // index of the OCR zone
  u16 code = 0;         // UTF-16; 32 space, 0xFFFD replacement
  u8 confidence = 0;    // low 7 bits: 0 sure to 99; bit 7: no dictionary confirms; 255 not recognised
  u8 filledness = 0;    // the font's ink share in percent
  u8 alternatives = 0;  // how many, each a zero-ended string
  u8 reserved1 = 0;
  u32 alternatives_offset = 0;  // into the container's buffer
  u16 spaces = 0;               // count of a space or leader
  u16 reserved2 = 0;
  u16 attributes = 0;        // LETTER_* below
  u16 attributes_fixed = 0;  // non-zero: leave the font attributes alone
  u32 status = 0;            // STATUS_* below
  u16 marks = 0;             // MARK_* below
  u8 line_start = 0;         // bit 0: first letter of a line
  u8 reserved3 = 0;
  u32 cell = 0;             // index of the table cell
  u16 dictionary = 0xFFFF;  // 0xFFFF none
  u16 unused = 0;
  u8 underline_size = 0, underline_gap = 0;
  u16 reserved4 = 0;
};
#pragma pack(pop)
static_assert(sizeof(LETTER) == 56);

enum LEADER_KIND : u8 { LEADER_DOTTED = 2, LEADER_LINE = 3, LEADER_DASHED = 4 };
enum LETTER_ATTRIBUTE : u16 {
  LETTER_UPRIGHT = 0x1,
  LETTER_ITALIC = 0x2,
  LETTER_REGULAR = 0x4,
  LETTER_BOLD = 0x8,
  LETTER_SANS_SERIF = 0x10,
  LETTER_SERIF = 0x20,
  LETTER_PROPORTIONAL = 0x40,
  LETTER_FIXED_PITCH = 0x80,
  LETTER_SMALL_CAPITAL = 0x100,
  LETTER_UNDERLINED = 0x200,
  LETTER_GROUP = 0x1800,
  LETTER_CONTINUATION = 0x6000,
  LETTER_ZONE_MARK = 0x8000,
};
enum LETTER_STATUS : u32 {
  STATUS_BULLET = 0x1,      // the sign before an item of a list
  STATUS_MODULE_SHIFT = 5,  // bits 5 to 9: the recognition module that read the letter
  STATUS_MODULE_MASK = 0x3E0,
  STATUS_SET = 0x400,
  STATUS_CONFIDENT = 0x10000,
  STATUS_NARROW = 0x20000,
  STATUS_NOISY = 0x80000,
  STATUS_UNKNOWN_LANGUAGE = 0x40000000,
};
inline constexpr u8 NOT_IN_DICTIONARY = 0x80;  // of LETTER::confidence
inline constexpr i32 ENGINE_MODULE = 15;       // this engine's number among the recognition modules
enum LETTER_MARK : u16 {
  MARK_LINE_END = 0x1,
  MARK_PARAGRAPH_END = 0x2,
  MARK_WORD_END = 0x4,
  MARK_ZONE_END = 0x8,
  MARK_PAGE_END = 0x10,
  MARK_CELL_END = 0x20,
  MARK_ROW_END = 0x40,
  MARK_LAYOUT_END = 0x80,
  MARK_ENDS = 0xFF,
  MARK_OUTER_ENDS = MARK_ENDS & ~MARK_WORD_END,  // of a line or more
  MARK_DIRECTION = 0x700,                        // 0 horizontal, or one of those below, or 0x100 vertical
  MARK_TURNED_LEFT = 0x200,
  MARK_TURNED_RIGHT = 0x300,
  MARK_RIGHT_TO_LEFT = 0x400,
};

inline constexpr u16 SPACE_CODE = 32;

class CLetterCont {
 public:
  LETTER* GetText(i32& count);  // null when empty
  int Count() const { return static_cast<int>(letters_.size()); }
  LETTER* Last() { return letters_.empty() ? nullptr : &letters_.back(); }
  const std::vector<LETTER>& letters() const { return letters_; }
  std::vector<LETTER>& letters() { return letters_; }

  void AddLetter(const LETTER* letter);  // a copy without alternatives
  // A letter of code 32 at `x`, `count` spaces wide, on the line of the last letter; `underlined` marks the gap.
  // Nothing on an empty container.
  void AddSpace(u16 x, u16 count, bool underlined);
  void AddLineEnd();  // marks the last letter
  // Adds one zero-ended string to the letter's alternatives; false when it has 255.
  bool insertAltern(int letter, const u16* codes);
  const u16* Alternatives(const LETTER& letter) const {
    return letter.alternatives ? alternatives_.data() + letter.alternatives_offset : nullptr;
  }

  const std::vector<u16>& alternatives() const { return alternatives_; }

  // Replaces the letters. Those that come from this container keep their alternatives.
  void Attach(std::vector<LETTER>&& letters);
  std::vector<LETTER> Detach();
  void InsertLetter(int index, const LETTER& letter);
  // Puts a leader before the letter `index`, on the line of the letter `reference`, which is the one before or behind
  // it. What is put behind a line's last letter ends the line in its place. False when there is no such letter.
  bool InsertLeader(int index, int reference, const tagRECT& box, int count, u8 kind);
  // The same with a space on the line of the letter before it; `underlined` marks the gap.
  bool InsertSpace(int index, u16 x, int count, bool underlined);
  bool InsertBiDiSpace(int index, u16 x, int count, bool underlined);  // marked right to left
  void DeleteLetter(int index) { DeleteLetters(index, 1); }
  // The end marks of deleted letters are the caller's affair.
  void DeleteLetters(int first, int count);
  void Clear();

  // The letter's colours, 0x00BBGGRR. The container knows 255; of further ones the nearest known one is taken.
  void AddFGColour(LETTER& letter, u32 colour) { letter.fg_colour = colour_index(colour); }
  void AddBGColour(LETTER& letter, u32 colour) { letter.bg_colour = colour_index(colour); }
  u32 colour(u8 index) const { return index < colours_.size() ? colours_[index] : NO_COLOUR; }

  // UTF-8 text: a line feed after a line's end, an empty line after a zone's; leaders as the characters they stand for.
  std::string Text() const;
  bool WriteText(const char* file, bool, bool) const;

 private:
  // Leaves no letter with alternatives that the buffer does not hold.
  void check_alternatives(LETTER& letter) const;
  bool insert_gap(int index, int reference, LETTER gap);
  u8 colour_index(u32 colour);

  std::vector<LETTER> letters_;
  std::vector<u16> alternatives_;
  std::vector<u32> colours_{NO_COLOUR};
};

// The letters with each leader as the characters that Text() writes for it, in its box.
std::vector<LETTER> with_leaders_spelled(std::span<const LETTER> letters);
// The box of each word: letters of one zone up to a space or an end mark.
std::vector<tagRECT> DecompCreateWordRects(const CLetterCont& letters);

// "LCS1", u32 letter count, the records, u32 length and the u16 data of the alternatives; little-endian. 0 on success.
int OcrWriteLcs(const CLetterCont& letters, const char* path);
inline i32 right_of(const LETTER& letter) { return letter.left + letter.width; }
inline tagRECT rect_of(const LETTER& letter) {
  return {letter.left, letter.top, right_of(letter), letter.top + letter.height};
}
inline bool ends_line(const LETTER& letter) { return letter.marks & MARK_LINE_END; }

}  // namespace zenk
