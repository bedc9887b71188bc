// Characters, lines and blocks made of clumps alone, and the searches and joins that every pass over them uses.
//
// All of it runs twice: over horizontal text, and over vertical text with x and y exchanged in every box but those of
// the clumps. So left, top, line and row always speak of the set's own coordinates.
//
// A set owns its characters, lines and blocks, a character its clumps; lines and blocks only name what they hold. What
// a pass absorbs is marked and stays until the pass ends, so that nothing dangles while it runs: every search passes
// over it, and compact_lines or compact_blocks releases it. A character without a line stays in the set to its end.
#pragma once

#include <memory>
#include <type_traits>
#include <vector>

#include "Core/ocrclass/clump.h"
#include "Core/ocrclass/owned_list.h"
#include "Engine/pparse/box_tree.h"
#include "host/geometry.h"
#include "host/types.h"

namespace zenk {

struct CL_BLOCK;
struct CL_LINE;

// Clumps that are taken as one character.
struct CL_CHAR {
  I2BOX box;
  OWNED_DLIST<CLUMP> clumps;
  CL_LINE* line = nullptr;  // null: in none
};

enum CL_LINE_FLAG : u32 {
  CL_MERGED = 0x1,       // absorbed: to be passed over, and released when the pass ends
  CL_MARKED = 0x2,       // scratch of one pass, which clears it again
  CL_XLINE_GUESS = 0x4,  // nothing confirms `xline`
  CL_BASE_GUESS = 0x8,   // nor `baseline`
};

struct CL_LINE {
  I2BOX box;                    // of its characters. Change it with line_set_box
  I2BOX map_box;                // what it covers on the block map
  u32 flags = 0;                // CL_LINE_FLAG
  std::vector<CL_CHAR*> chars;  // by their left edges
  CL_BLOCK* block = nullptr;    // null until there are blocks
  i32 place = 0;                // in the set's `lines`
  i32 xline = -1;               // y of the top of its small letters; -1 unknown
  i32 baseline = -1;            // the same
  i32 size_unit = 0;            // a quarter of the height of its text; 0 unknown
  i32 extent_left = 0;          // how far the text around it reaches
  i32 extent_right = 0;
  CL_LINE* left_link = nullptr;  // next line of its size in the same row
  CL_LINE* right_link = nullptr;

  bool merged() const { return flags & CL_MERGED; }
};

enum CL_BLOCK_FLAG : u32 {
  CL_BLOCK_MERGED = 0x1,    // as CL_MERGED
  CL_BLOCK_VERTICAL = 0x2,  // of vertical text, with boxes that are back in page coordinates
};

// Lines that belong together, as in a paragraph.
struct CL_BLOCK {
  I2BOX box;                    // of its lines. Change it with block_set_box
  u32 flags = 0;                // CL_BLOCK_FLAG
  i32 place = 0;                // in the set's `blocks`
  std::vector<CL_LINE*> lines;  // from top to bottom
  // Means over its lines; refresh_block.
  i32 line_size = 0;    // of their size units, wide lines count more
  i32 line_height = 0;  // of their boxes, in the same way
  i32 line_gap = 0;     // from one line's bottom to the next one's top; 0 with one line

  i32 line_total() const { return static_cast<i32>(lines.size()); }
  bool merged() const { return flags & CL_BLOCK_MERGED; }
};

// All text of one direction.
struct CL_SET {
  std::vector<std::unique_ptr<CL_CHAR>> chars;    // by their left edges
  std::vector<std::unique_ptr<CL_LINE>> lines;    // by their bottoms; while blocks are made and merged: in any order
  std::vector<std::unique_ptr<CL_BLOCK>> blocks;  // by their bottoms
  BoxTree line_boxes;                             // of `lines`, place by place; index_lines
  BoxTree block_boxes;                            // of `blocks`; index_blocks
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
u32 cl_char_code(const CL_CHAR& character);
i32 cl_char_quarter_height(const CL_CHAR& character);  // of its first clump; 0 unknown
// A thin clump that may still be a character: more than a speck, and no piece of a rule.
bool clump_is_small_char(const CLUMP& clump);

// --- Turning ---

constexpr I2BOX transpose_box(const I2BOX& box) { return {box.y0, box.x0, box.y1, box.x1}; }
void transpose_block(CL_BLOCK& block);  // with its lines and their characters

// --- Finding lines. The set's lines must be sorted by their bottoms; none of these answers a merged one ---

inline void cl_line_set_flag(CL_LINE& line, u32 flag, bool on = true) {
  line.flags = on ? line.flags | flag : line.flags & ~flag;
}

// The place of the first line whose bottom lies below y; line_count() when there is none.
inline i32 band_index(const CL_SET& set, i32 y) { return set.line_boxes.first_below(y); }

// Calls visit(item) for the lines or blocks from a place on that overlap an area and are not merged, in their order. A
// visitor that returns bool ends the walk with false. It may join them: a box that grows meanwhile counts as it is when
// the walk comes to it.
template <class ITEMS, class VISIT>
void for_each_overlap(const ITEMS& items, const BoxTree& boxes, i32 from, const I2BOX& area, VISIT&& visit) {
  for (i32 i = boxes.next(from, area); i < boxes.size(); i = boxes.next(i + 1, area)) {
    auto& item = *items[static_cast<u32>(i)];
    if (item.merged()) continue;
    if constexpr (std::is_same_v<decltype(visit(item)), bool>) {
      if (!visit(item)) return;
    } else {
      visit(item);
    }
  }
}
template <class VISIT>
void for_each_line_in(const CL_SET& set, i32 from, const I2BOX& area, VISIT&& visit) {
  for_each_overlap(set.lines, set.line_boxes, from, area, visit);
}
template <class VISIT>
void for_each_block_in(const CL_SET& set, const I2BOX& area, VISIT&& visit) {
  for_each_overlap(set.blocks, set.block_boxes, 0, area, visit);
}

// The first line of the set in an area that fits(line); null when there is none.
template <class FITS>
CL_LINE* first_line(const CL_SET& set, i32 from, const I2BOX& area, FITS&& fits) {
  CL_LINE* found = nullptr;
  for_each_line_in(set, from, area, [&](CL_LINE& line) {
    if (fits(line)) found = &line;
    return !found;
  });
  return found;
}

// Of the lines that begin right of an area's left edge, the one that begins first; of equal ones, the first of the set.
template <class FITS>
CL_LINE* nearest_right(const CL_SET& set, I2BOX area, FITS&& fits) {
  CL_LINE* nearest = nullptr;
  const i32 edge = area.x0;
  for_each_line_in(set, 0, area, [&](CL_LINE& line) {
    if (line.box.x0 <= edge || !fits(line)) return;
    nearest = &line;
    area.x1 = line.box.x0;  // the walk goes on with what may still be nearer
  });
  return nearest;
}

// The same towards the left: of the lines that end left of an area's right edge, the one that ends last.
template <class FITS>
CL_LINE* nearest_left(const CL_SET& set, I2BOX area, FITS&& fits) {
  CL_LINE* nearest = nullptr;
  const i32 edge = area.x1;
  for_each_line_in(set, 0, area, [&](CL_LINE& line) {
    if (line.box.x1 >= edge || !fits(line)) return;
    nearest = &line;
    area.x0 = line.box.x1;
  });
  return nearest;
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

void line_set_box(CL_SET& set, CL_LINE& line, const I2BOX& box);
void block_set_box(CL_SET& set, CL_BLOCK& block, const I2BOX& box);
void block_set_merged(CL_SET& set, CL_BLOCK& block);  // and no area meets it any more
// Gives a line all that another one holds, with its box. The other one is merged from then on.
void absorb_line(CL_SET& set, CL_LINE& line, CL_LINE& absorbed);
// Its characters only: both lines keep their boxes, and `from` is empty afterwards.
void merge_char_lists(CL_LINE& into, CL_LINE& from);
void compact_lines(CL_SET& set);         // releases merged lines; the others keep their order
void sort_lines_by_bottom(CL_SET& set);  // equal ones keep their order
void index_lines(CL_SET& set);           // for who brings `lines` into another order
void index_blocks(CL_SET& set);
void line_size_unit(CL_LINE& line);  // makes it anew, from what the neighbourhood search found for its clumps
void lines_size_units(CL_SET& set);

}  // namespace zenk
