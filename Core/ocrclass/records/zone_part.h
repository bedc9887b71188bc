// Zone parts: rule lines, underlines, column cuts and rows of repeated marks, each as a segment with a thickness.
//
// Coordinates are pixels for rule lines. Column cuts are made in 8-pixel cells and turned into pixels with the columns.
#pragma once

#include <string>
#include <vector>

#include "Core/ocrclass/records/outline_node.h"
#include "host/base/geometry.h"
#include "host/base/lists.h"
#include "host/base/types.h"

namespace zenk {

struct POLY_STEP;

// From 5 on, odd kinds are horizontal and the even one after them is the same for vertical lines. Outlines of a line
// carry its kind as their shape class.
enum ZONE_PART_KIND : u32 {
  PART_UNDERLINE = 3,      // an underline candidate
  PART_CROSSING_RULE = 4,  // vertical, crosses several pieces
  PART_HORIZONTAL = 5,     // rule line, column cut, or a repeated row
  PART_VERTICAL = 6,
  PART_FRAME_HORIZONTAL = 7,  // side of a cell, box or rectangle
  PART_FRAME_VERTICAL = 8,
  PART_GRID_HORIZONTAL = 9,  // of a grid with too few cells
  PART_GRID_VERTICAL = 10,
  PART_PIECE_HORIZONTAL = 11,  // a piece that belongs to a line of text
  PART_PIECE_VERTICAL = 12,
};

struct ZONE_PART : DLIST_PTR {
  I2BOX box;
  F4COORD p1, p2;                    // left or upper end first
  std::vector<POLY_STEP*> outlines;  // that it is made of; not owned. None once blocking may cut them
  i32 colour = POLY_NO_COLOR;        // that they had then
  f32 thickness = 0;
  f32 length = 0;
  u32 kind = 0;  // ZONE_PART_KIND

  // Of a column cut.
  u8 level = 0;       // search depth that made it
  u8 start_done = 0;  // that end is attached or extended
  u8 end_done = 0;
  f32 ink_ratio = 0;     // density on the side that gave `min_size`
  f32 first_length = 0;  // length when `min_size` was measured last
  f32 min_size = 0;      // text size on the side with the smaller text; -1 not measured
  f32 size_diff = 0;     // against the other side
  i32 ink = 0;           // set cells in its band; -1 not measured

  // Of a repeated row.
  i32 piece_size = 0, piece_count = 0;
  i32 style = 0;  // 0 solid, 1 dashed, 2 dotted
};

// Leaves the rule nothing of its outlines but their colour.
void zone_part_forget_outlines(ZONE_PART& part);
// A new record with everything but its place in a list and its outlines.
ZONE_PART* zone_part_from(const ZONE_PART& part);
void zone_part_shift(ZONE_PART& part, F4COORD offset);
// Quarter turns within a page; `extent` is its size before the turn.
void zone_part_rotate_right(ZONE_PART& part, I2COORD extent);
void zone_part_rotate_left(ZONE_PART& part, I2COORD extent);
constexpr u32 zone_part_pair_kind(u32 kind) { return kind < 3 || kind > 12 ? kind : kind & 1 ? kind + 1 : kind - 1; }
constexpr bool zone_part_is_odd_kind(u32 kind) { return kind >= 3 && kind <= 11 && kind & 1; }

// Into a list that is kept sorted by the start point: by x then y, or by y then x; ahead of equal ones.
void zone_part_insert_by_x(ZONE_PART* part, DLIST<ZONE_PART>& list);
void zone_part_insert_by_y(ZONE_PART* part, DLIST<ZONE_PART>& list);

// For records in cells; `offset` is in pixels. The first: whether it touches the page box of the debug views.
bool zone_part_overlaps_page(const ZONE_PART& part, I2COORD offset);
std::string zone_part_describe(const ZONE_PART& part, I2COORD offset);

}  // namespace zenk
