// Characters, lines and blocks made of clumps alone, and the searches and joins that every pass over them uses.
//
// All of it runs twice: over horizontal text, and over vertical text with x and y exchanged in every box but those of
// the clumps. So left, top, line and row always speak of the set's own coordinates.
//
// A set owns its characters, lines and blocks, a character its clumps; lines and blocks only name what they hold. What
// a pass absorbs is marked and stays, so that nothing dangles while passes run: no search finds it, and who sorts the
// lines or the blocks releases it. A character without a line stays in the set to its end.
#pragma once

#include <memory>
#include <vector>

#include "Core/ocrclass/base/owned_list.h"
#include "Core/ocrclass/records/clump.h"
#include "Engine/pparse/text_lines/text_map.h"
#include "host/base/geometry.h"
#include "host/base/types.h"

namespace zenk {

struct CL_BLOCK;

// Clumps that are taken as one character.
struct CL_CHAR : DLIST_PTR {  // in its line's `chars`
  I2BOX box;
  OWNED_DLIST<CLUMP> clumps;
  // What the first clump says. Passes ask again and again, and clumps lie all over the memory.
  u32 code = 0;
  i32 quarter_height = 0;

  CL_CHAR() = default;
  CL_CHAR(std::unique_ptr<CLUMP> clump, const I2BOX& box);
};

// Characters by their left edges. Lines join again and again, so lists join at once; the next reader sorts.
class CHAR_LIST {
 public:
  i32 size() const { return list_.size(); }
  bool empty() const { return list_.empty(); }
  auto begin() const { return sorted().begin(); }
  auto end() const { return sorted().end(); }
  CL_CHAR* front() const { return sorted().front(); }
  CL_CHAR* back() const { return sorted().back(); }
  CL_CHAR* get_next(const CL_CHAR* at) const { return list_.get_next(at); }  // null behind the last one
  CL_CHAR* get_prev(const CL_CHAR* at) const { return list_.get_prev(at); }

  void append(CL_CHAR* character);  // begins no further left than the last one
  void remove(CL_CHAR* character) { list_.unlink(character); }
  // Takes all of another list. A newcomer goes before a character with the same left edge.
  void join(CHAR_LIST& from);

 private:
  const DLIST<CL_CHAR>& sorted() const {
    if (!is_sorted_) sort();
    return list_;
  }
  void sort() const;

  mutable DLIST<CL_CHAR> list_;
  mutable bool is_sorted_ = true;
};

enum CL_LINE_FLAG : u32 {
  CL_MERGED = 0x1,       // absorbed by another line, and without characters
  CL_MARKED = 0x2,       // scratch of one pass, which clears it again
  CL_XLINE_GUESS = 0x4,  // its own characters do not tell `xline`
  CL_BASE_GUESS = 0x8,   // nor `baseline`
};

// No text has more characters in a line, not even on a wide sheet. A longer one is a picture that was taken for text:
// nothing that asks for its characters needs an answer, so that a page of dots costs no more than others.
constexpr i32 MAX_TEXT_CHARACTERS = 1000;

struct CL_LINE : TEXT_PIECE {  // `flags`: CL_LINE_FLAG
  I2BOX map_box;               // what it covers on the block map
  CHAR_LIST chars;
  CL_BLOCK* block = nullptr;  // null until there are blocks
  i32 xline = -1;             // y of the top of its small letters; -1 unknown
  i32 baseline = -1;          // the same
  i32 size_unit = -1;         // a quarter of the height of its text; 0 unknown, -1 to be made anew: line_size_unit
  i32 extent_left = 0;        // how far the text around it reaches
  i32 extent_right = 0;
  CL_LINE* left_link = nullptr;  // next line of its size in the same row
  CL_LINE* right_link = nullptr;

  bool is_too_long() const { return chars.size() > MAX_TEXT_CHARACTERS; }
};

enum CL_BLOCK_FLAG : u32 {
  CL_BLOCK_MERGED = 0x1,    // as CL_MERGED
  CL_BLOCK_VERTICAL = 0x2,  // of vertical text, with boxes that are back in page coordinates
};

// Lines that belong together, as in a paragraph.
struct CL_BLOCK : TEXT_PIECE {  // `flags`: CL_BLOCK_FLAG
  std::vector<CL_LINE*> lines;  // from top to bottom
  // Means over its lines; refresh_block.
  i32 line_size = 0;    // of their size units, wide lines count more
  i32 line_height = 0;  // of their boxes, in the same way
  i32 line_gap = 0;     // from one line's bottom to the next one's top; 0 with one line

  i32 line_total() const { return static_cast<i32>(lines.size()); }
};

// All text of one direction.
struct CL_SET {
  CL_SET() = default;
  CL_SET(CL_SET&&) = delete;  // lines must end before the characters that are linked in them

  std::vector<std::unique_ptr<CL_CHAR>> chars;    // by their left edges
  std::vector<std::unique_ptr<CL_LINE>> lines;    // by their bottoms before and after process_lines
  std::vector<std::unique_ptr<CL_BLOCK>> blocks;  // by their bottoms before and after merge_blocks
  TextMap<CL_LINE> line_map;                      // of `lines`. It changes their boxes
  TextMap<CL_BLOCK> block_map;                    // of `blocks`, in the same way
  i32 max_line_height = 0;                        // when the lines were made
  i32 dpi = 0;
  bool turned = false;              // x and y are exchanged
  bool page_parse = false;          // clumps of a page image, among them specks; else letters that the page has
  bool boxes_as_baselines = false;  // a line's levels are its box's, as nothing has been read yet

  i32 char_count() const { return static_cast<i32>(chars.size()); }
  i32 line_count() const { return static_cast<i32>(lines.size()); }
  i32 block_count() const { return static_cast<i32>(blocks.size()); }
  CL_LINE& line(i32 place) const { return *lines[static_cast<u32>(place)]; }
  CL_BLOCK& block(i32 place) const { return *blocks[static_cast<u32>(place)]; }
};

// --- Characters ---

// The code that its first clump was read as; 0 unknown, as always on a page image.
inline u32 cl_char_code(const CL_CHAR& character) { return character.code; }
inline i32 cl_char_quarter_height(const CL_CHAR& character) { return character.quarter_height; }  // 0 unknown
// A thin clump that may still be a character: more than a speck, and no piece of a rule.
bool clump_is_small_char(const CLUMP& clump);

// --- Turning ---

constexpr I2BOX transpose_box(const I2BOX& box) { return {box.y0, box.x0, box.y1, box.x1}; }
void transpose_block(CL_BLOCK& block);  // with its lines and their characters

inline void cl_line_set_flag(CL_LINE& line, u32 flag, bool on = true) {
  line.flags = on ? line.flags | flag : line.flags & ~flag;
}

// --- Finding lines ---

// Of the lines in an area that begin right of its left edge and fit(line), the one that begins first.
template <class FITS>
CL_LINE* nearest_right(const CL_SET& set, const I2BOX& area, FITS&& fits) {
  return set.line_map.nearest<Side::left>(area,
                                          [&](const CL_LINE& line) { return line.box.x0 > area.x0 && fits(line); });
}
// The same towards the left: of the lines that end left of its right edge, the one that ends last.
template <class FITS>
CL_LINE* nearest_left(const CL_SET& set, const I2BOX& area, FITS&& fits) {
  return set.line_map.nearest<Side::right>(area,
                                           [&](const CL_LINE& line) { return line.box.x1 < area.x1 && fits(line); });
}

constexpr i32 FAR_OFF = 32767;  // pixels: beyond every page

// The nearest line beside a line, in its rows, and no further away than `reach`. It may reach into the line by a
// quarter of the line's width.
CL_LINE* find_right_line(const CL_SET& set, const CL_LINE& line, i32 reach = FAR_OFF);
CL_LINE* find_left_line(const CL_SET& set, const CL_LINE& line, i32 reach = FAR_OFF);
// The nearest line that lies wholly above or below a line and shares columns with it.
CL_LINE* find_line_above(const CL_SET& set, const CL_LINE& line, i32 reach = FAR_OFF);
CL_LINE* find_line_below(const CL_SET& set, const CL_LINE& line, i32 reach = FAR_OFF);

// --- Joining lines ---

// Gives a line all that another one holds, with its box. The other one is merged from then on.
void absorb_line(CL_SET& set, CL_LINE& line, CL_LINE& absorbed);
// Its characters only: both lines keep their boxes, and `from` is empty afterwards.
void merge_char_lists(CL_LINE& into, CL_LINE& from);
void compact_lines(CL_SET& set);         // releases merged lines
void sort_lines_by_bottom(CL_SET& set);  // the same; those with one bottom come by their ranks
// A quarter of the height of its text, from what the neighbourhood search found for its clumps. Made anew only when the
// line has joined another one.
i32 line_size_unit(CL_LINE& line);
void lines_size_units(CL_SET& set);

}  // namespace zenk
