// What the tags of a PDF page come to: its paragraphs, tables, figures and groups, on their way to regions of the page.
//
// Records are never removed while the page is laid out: one that has no place is dropped, and all steps pass it over.
// Lists may grow while a step goes over them; references into them stay good.
#pragma once

#include <deque>
#include <limits>
#include <optional>
#include <vector>

#include "host/base/geometry.h"
#include "host/base/shapes.h"
#include "host/base/types.h"

namespace zenk {

class PIXELS;
struct POLY_REGN;

// Gives way to the first box that it is united with.
inline constexpr tagRECT NO_BOX{std::numeric_limits<i32>::max(), std::numeric_limits<i32>::max(),
                                std::numeric_limits<i32>::min(), std::numeric_limits<i32>::min()};
constexpr tagRECT grown(const tagRECT& box, i32 by) {
  return {box.left - by, box.top - by, box.right + by, box.bottom + by};
}
constexpr bool lies_inside(const tagRECT& inner, const tagRECT& box) { return intersection(inner, box) == inner; }
constexpr bool meet(const tagRECT& a, const tagRECT& b) { return !intersection(a, b).is_empty(); }
constexpr bool share_rows(const tagRECT& a, const tagRECT& b) { return a.bottom > b.top && a.top < b.bottom; }
constexpr bool share_columns(const tagRECT& a, const tagRECT& b) { return a.right > b.left && a.left < b.right; }

// A region that was on the page before: the page itself, a container, or what the tags must leave alone.
struct TAG_REGION {
  POLY_REGN* region = nullptr;
  SSFT_Shape shape;  // empty for the page
  tagRECT box;
  bool is_page = false;
};

// A part of the page that holds several blocks, such as a text frame.
struct TAG_GROUP {
  u64 key = 0;
  tagRECT box = NO_BOX;
  POLY_REGN* region = nullptr;  // made for it at the end
  TAG_REGION* container = nullptr;
  bool dropped = false;
};

struct TAG_BLOCK {
  TAG_GROUP* group = nullptr;
  TAG_REGION* container = nullptr;  // the region that holds it, once that is known
  u32 section = 0;
  tagRECT box = NO_BOX;
  SSFT_Shape shape;
  bool dropped = false;  // of a paragraph also: all its letters have gone into boxes

  // A group that was dropped holds nothing.
  const TAG_GROUP* own_group() const { return group && !group->dropped ? group : nullptr; }
};

struct TAG_PARA : TAG_BLOCK {
  u64 key = 0;
  std::vector<tagRECT> letters;  // in the order of the file
  i32 order = 0;                 // -1, -2, ... as the blocks appear
  bool intact = true;            // no letter was taken away
};

struct TAG_TABLE : TAG_BLOCK {
  struct CELL {
    u64 key = 0;
    tagRECT box;
  };
  u64 key = 0;
  std::vector<tagRECT> letters;
  std::vector<CELL> cells;    // by their first letters
  i32 order = 0;              // from 1 on at the end, as that of paragraph boxes
  bool is_container = false;  // drawn as a table to place other blocks
};

struct TAG_FIGURE : TAG_BLOCK {};

// What one region holds of a paragraph, without a large gap.
struct PARAGBOX : TAG_BLOCK {
  std::vector<tagRECT> letters;
  std::vector<tagRECT> lines;  // from top to bottom
  i32 order = 0;
  bool intact = false;   // the whole paragraph
  bool reshape = false;  // something is in its way: the shape must follow the lines
};

struct TaggedPdfParse {
  const PIXELS* image = nullptr;  // while there is one
  i32 width = 0, height = 0;      // of the page
  i32 next_order = -1;

  std::optional<TAG_REGION> page_region;
  bool leftovers_to_page = false;  // what lies in no container belongs to the page
  std::deque<TAG_REGION> containers, other_regions;
  SSFT_Shape container_shape, other_shape;
  SSFT_Shape group_shape;    // of the groups that stay
  SSFT_Shape blocked_shape;  // other regions and tables: no paragraph may lie there

  std::deque<TAG_PARA> paragraphs;
  std::deque<TAG_TABLE> tables;
  std::deque<TAG_FIGURE> figures;
  std::deque<TAG_GROUP> groups;
  std::deque<PARAGBOX> paragraph_boxes;

  tagRECT page_box() const { return {0, 0, width, height}; }
};

// Left and right exchanged: what works on left sides serves right ones, too.
constexpr tagRECT mirrored(const tagRECT& rect) { return {-rect.right, rect.top, -rect.left, rect.bottom}; }

}  // namespace zenk
