// Takes rule lines, underlines and frames out of an outline tree and leaves the letters that touch them whole.
//
// Afterwards the outlines of lines carry POLY_PART_OF_LINE and, as their shape class, the kind of their line; records
// of the lines hang on the regions around them (zone_parts_a); cells, boxes and table frames are regions of their own;
// and the pieces of a letter that was cut stand where its outline stood.
#pragma once

#include "Core/ocrclass/outline_node.h"
#include "Core/ocrclass/zone_part.h"
#include "host/image.h"

namespace zenk {

struct LINE_LISTS;  // straight edges by direction

enum LINE_REMOVAL_FLAG : u32 {
  LINES_HORIZONTAL_ONLY = 0x2,
  LINES_VERTICAL_ONLY = 0x4,
  LINES_TRY_ALL = 0x8,           // every outline may be a line
  LINES_COLOUR_PAGE = 0x10,      // grey, colour and PDF pages; set by itself for images of more than one bit
  LINES_NO_SURROUNDINGS = 0x20,  // does not ask what lies around a line: regions, drawings, the page's margin
  LINES_UNDER_PDF_TEXT = 0x40,   // set by itself
  LINES_SKIP_SMALL = 0x80,       // leaves small and round outlines alone
  LINES_GIVEN_ONLY = 0x200,      // only lines along one of the given ones
  LINES_POSITIVE_ONLY = 0x400,   // only dark outlines, or only light ones
  LINES_NEGATIVE_ONLY = 0x800,
  LINES_SKIP_LETTERS = 0x1000,  // leaves outlines of a character's size alone
};

struct SEGMENT_PARAMS {
  f64 partner_factor = 14.5;  // how far the two edges of a line may lie apart
  i32 line_width = 0;         // least length of an edge, pixels; 0: from the outline
};

// `outlines` are the children of one node, whose heights are set; they are set again afterwards. `lines` collects the
// edges that were no rule lines. Everything behind `flags` may be null.
void analyse_lines(const PIXELS& image, POLY_LIST& outlines, u32 flags, LINE_LISTS* lines = nullptr,
                   const DLIST<ZONE_PART>* given_lines = nullptr, const SEGMENT_PARAMS* parameters = nullptr);

}  // namespace zenk
