// Finds the columns of a page from its text lines.
//
// Long texts with straight margins are columns by themselves. What else stands on the page is cut into pieces of lines,
// which are sorted into columns, and these are put together where nothing parts them.
#pragma once

#include <vector>

#include "Core/ocrclass/records/outline_node.h"
#include "Engine/blocking/tidy/columns/column_merge.h"
#include "Engine/blocking/tidy/regions/boxup.h"
#include "host/base/geometry.h"
#include "host/base/types.h"

namespace zenk {

// A short text below a picture, which is not to be parted by columns.
inline constexpr u32 PICTURE_CAPTION = 0x2000;  // POLY_REGN::FLAG

// What the search for columns needs of a page. The texts have lines with fits and sizes, from top to bottom.
struct COLUMN_PAGE {
  const DLIST<POLY_BASE>& tree;
  const REGION_LIST& texts;
  i32 dpi = 300;
  f64 skew = 0;   // dy / dx
  u32 flags = 0;  // DECOMP_FLAG
  bool textual_pdf = false;
};
// Appends regions of type CONT_COL_REGN: the columns of running text, and those of tables. They know the alignment of
// their lines; the first also the size and width of their texts.
void make_column_regions(const COLUMN_PAGE& page, POLY_LIST& columns, POLY_LIST& table_columns);

// What the lines of a page say, before it is merged.
struct TEXTLINE_COLUMNS {
  COLUMN_LIST regular;       // columns of long texts with straight margins
  COLUMN_LIST stray_pieces;  // of headings, captions and what stands in others
  COLUMN_LIST other_pieces;
  COLUMN_LIST obstacles;         // large texts that others reach into, by their bottoms
  std::vector<LINE_REC*> lines;  // all of them, from top to bottom
};
TEXTLINE_COLUMNS collect_textline_columns(const COLUMN_PAGE& page, bool even_spacing);

// Horizontal rules and the like, wider than the limit, anywhere in the tree.
void collect_shape_boxes(const DLIST<POLY_BASE>& tree, COLUMN_LIST& boxes, i32 least_width);
// Rules that touch both boxes; whether one runs through the box and out of it on both sides.
i32 count_spanning_rules(const DLIST<POLY_BASE>& tree, const I2BOX& a, const I2BOX& b);
bool rule_crosses_box(const DLIST<POLY_BASE>& tree, const I2BOX& box);

// Makes one picture of two that a rule leads from one to the other, with no text between them: a drawing with its
// lines.
DISSOLVED join_pictures_along_rule(const REGION_LIST& texts, REGION_LIST& others, i32 dpi);
// Marks the captions (PICTURE_CAPTION).
void mark_picture_captions(const REGION_LIST& texts, const REGION_LIST& others, i32 dpi, i32 page_width);

}  // namespace zenk
