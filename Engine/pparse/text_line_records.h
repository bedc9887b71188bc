// Characters, lines and blocks made of clumps alone, and the searches and joins that every pass over them uses.
//
// All of it runs twice: over horizontal text, and over vertical text with x and y exchanged in every box but those of
// the clumps. So left, top, line and row always speak of the set's own coordinates.
//
// A set owns its characters, lines and blocks, a character its clumps; lines and blocks only name what they hold. What
// a pass absorbs is marked and stays, so that nothing dangles while passes run: no search finds it, and compact_lines
// or compact_blocks releases it. A character without a line stays in the set to its end.
#pragma once

#include <memory>
#include <type_traits>
#include <vector>

#include "Core/ocrclass/clump.h"
#include "Core/ocrclass/owned_list.h"
#include "Engine/pparse/box_index.h"
#include "Engine/pparse/box_tree.h"
#include "Engine/pparse/line_agenda.h"
#include "host/geometry.h"
#include "host/types.h"

namespace zenk {

struct CL_BLOCK;

// Clumps that are taken as one character.
struct CL_CHAR : DLIST_PTR {  // in its line's `chars`
  I2BOX box;
  OWNED_DLIST<CLUMP> clumps;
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
  CL_MERGED = 0x1,       // absorbed: to be passed over, and released when the pass ends
  CL_MARKED = 0x2,       // scratch of one pass, which clears it again
  CL_XLINE_GUESS = 0x4,  // its own characters do not tell `xline`
  CL_BASE_GUESS = 0x8,   // nor `baseline`
};

struct CL_LINE {
  I2BOX box;      // of its characters. Change it with line_set_box
  I2BOX map_box;  // what it covers on the block map
  u32 flags = 0;  // CL_LINE_FLAG
  i32 place = 0;  // in the set's `lines`
  i64 rank = 0;   // the order in which passes take the lines: by their bottoms
  CHAR_LIST chars;
  CL_BLOCK* block = nullptr;  // null until there are blocks
  i32 xline = -1;             // y of the top of its small letters; -1 unknown
  i32 baseline = -1;          // the same
  i32 size_unit = -1;         // a quarter of the height of its text; 0 unknown, -1 to be made anew: line_size_unit
  i32 extent_left = 0;        // how far the text around it reaches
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
  std::vector<std::unique_ptr<CL_LINE>> lines;    // by their bottoms before and after process_lines
  std::vector<std::unique_ptr<CL_BLOCK>> blocks;  // by their bottoms
  BoxIndex line_boxes;                            // of `lines`, by their places; index_lines
  BoxTree block_boxes;                            // of `blocks`; index_blocks
  LineAgenda agenda;                              // what the passes over the lines have left to do
  mutable I2BOX looked_at;                        // holds all areas in which lines were searched for; the agenda's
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

inline void cl_line_set_flag(CL_LINE& line, u32 flag, bool on = true) {
  line.flags = on ? line.flags | flag : line.flags & ~flag;
}

// --- Finding lines. None of these answers a merged one ---

// Calls visit(line) for the lines in an area, in any order. A visitor that returns bool ends the walk with false. It
// must not join lines.
template <class VISIT>
void for_each_line_in(const CL_SET& set, const I2BOX& area, VISIT&& visit) {
  set.looked_at |= area;
  set.line_boxes.for_each(area, [&](i32 place) { return visit(set.line(place)); });
}

// The first line in an area, by its rank, that fits(line); null when there is none.
template <class FITS>
CL_LINE* first_line(const CL_SET& set, const I2BOX& area, FITS&& fits) {
  CL_LINE* first = nullptr;
  for_each_line_in(set, area, [&](CL_LINE& line) {
    if ((!first || line.rank < first->rank) && fits(line)) first = &line;
  });
  return first;
}

// Whether any line in an area fits(line).
template <class FITS>
bool has_line(const CL_SET& set, const I2BOX& area, FITS&& fits) {
  const CL_LINE* found = nullptr;
  set.line_boxes.for_each(area, [&](i32 place) {
    if (fits(set.line(place))) found = &set.line(place);
    return !found;
  });
  set.looked_at |= found ? found->box : area;  // as long as this one stands, the others do not matter
  return found;
}

// Whether any line that lies across an edge of an area, partly in it, fits(line).
template <class FITS>
bool has_line_across(const CL_SET& set, const I2BOX& area, FITS&& fits) {
  bool found = false;
  set.line_boxes.for_each_cut(area, [&](i32 place) {
    found = fits(set.line(place));
    return !found;
  });
  set.looked_at |= area;
  return found;
}

// Of the lines in an area that fit, the one whose edge comes first from one side; of equal ones, the first by its rank.
// `fits` is only asked about lines that would be nearer than the one found so far.
template <Side FROM, class FITS>
CL_LINE* nearest_line(const CL_SET& set, I2BOX area, FITS&& fits) {
  const auto distance = [](const I2BOX& box) -> i32 {
    return FROM == Side::left ? box.x0 : FROM == Side::above ? box.y0 : FROM == Side::right ? -box.x1 : -box.y1;
  };
  CL_LINE* nearest = nullptr;
  set.line_boxes.for_each_from<FROM>(area, [&](i32 place) {
    CL_LINE& line = set.line(place);
    const i32 nearer = nearest ? distance(nearest->box) - distance(line.box) : 1;
    if (nearer < 0 || (nearer == 0 && line.rank > nearest->rank) || !fits(line)) return;
    nearest = &line;
    // The walk goes on with what may still be nearer, or as near.
    if constexpr (FROM == Side::left) area.x1 = clamp_i16(line.box.x0 + 1);
    if constexpr (FROM == Side::above) area.y1 = clamp_i16(line.box.y0 + 1);
    if constexpr (FROM == Side::right) area.x0 = clamp_i16(line.box.x1 - 1);
    if constexpr (FROM == Side::below) area.y0 = clamp_i16(line.box.y1 - 1);
  });
  set.looked_at |= area;
  return nearest;
}

// Of the lines that begin right of an area's left edge, the one that begins first.
template <class FITS>
CL_LINE* nearest_right(const CL_SET& set, const I2BOX& area, FITS&& fits) {
  return nearest_line<Side::left>(set, area, [&](const CL_LINE& line) { return line.box.x0 > area.x0 && fits(line); });
}
// The same towards the left: of the lines that end left of an area's right edge, the one that ends last.
template <class FITS>
CL_LINE* nearest_left(const CL_SET& set, const I2BOX& area, FITS&& fits) {
  return nearest_line<Side::right>(set, area, [&](const CL_LINE& line) { return line.box.x1 < area.x1 && fits(line); });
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
void line_set_merged(CL_SET& set, CL_LINE& line);  // and no search finds it any more
// Gives a line all that another one holds, with its box. The other one is merged from then on.
void absorb_line(CL_SET& set, CL_LINE& line, CL_LINE& absorbed);
// Its characters only: both lines keep their boxes, and `from` is empty afterwards.
void merge_char_lists(CL_LINE& into, CL_LINE& from);
void compact_lines(CL_SET& set);         // releases merged lines; the others come by their ranks
void sort_lines_by_bottom(CL_SET& set);  // equal ones keep their order
void index_lines(CL_SET& set);           // for who brings `lines` into another order
// A quarter of the height of its text, from what the neighbourhood search found for its clumps. Made anew only when the
// line has joined another one.
i32 line_size_unit(CL_LINE& line);
void lines_size_units(CL_SET& set);

// --- Blocks ---

// Calls visit(block) for the blocks in an area that are not merged, in their order. A visitor that returns bool ends
// the walk with false. It may join them: a box that grows meanwhile counts as it is when the walk comes to it.
template <class VISIT>
void for_each_block_in(const CL_SET& set, const I2BOX& area, VISIT&& visit) {
  for (i32 i = set.block_boxes.next(0, area); i < set.block_count(); i = set.block_boxes.next(i + 1, area)) {
    CL_BLOCK& block = set.block(i);
    if (block.merged()) continue;
    if constexpr (std::is_same_v<decltype(visit(block)), bool>) {
      if (!visit(block)) return;
    } else {
      visit(block);
    }
  }
}

void index_blocks(CL_SET& set);
void block_set_box(CL_SET& set, CL_BLOCK& block, const I2BOX& box);
void block_set_merged(CL_SET& set, CL_BLOCK& block);  // and no area meets it any more

}  // namespace zenk
