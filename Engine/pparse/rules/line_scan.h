// What the steps of line removal hand to each other: the search that is going on, the lines that it has found, and the
// pieces of an outline that is being taken apart.
#pragma once

#include <algorithm>
#include <memory>
#include <vector>

#include "Core/ocrclass/base/owned_list.h"
#include "Core/ocrclass/records/region.h"
#include "Core/ocrclass/records/zone_part.h"
#include "Core/ocrclass/rule_edges/line_segments.h"
#include "Core/ocrclass/rule_edges/line_work_record.h"
#include "host/image/image.h"

namespace zenk {

enum LINE_REMOVAL_FLAG : u32 {
  LINES_HORIZONTAL_ONLY = 0x2,
  LINES_VERTICAL_ONLY = 0x4,
  LINES_TRY_ALL = 0x8,           // every outline may be a line
  LINES_COLOUR_PAGE = 0x10,      // grey, colour and PDF pages; set by itself for images of more than one bit
  LINES_NO_SURROUNDINGS = 0x20,  // does not ask what lies around a line: regions, drawings, the page's margin
  LINES_SKIP_SMALL = 0x80,       // leaves small and round outlines alone
  LINES_GIVEN_ONLY = 0x200,      // only lines along one of the given ones
  LINES_POSITIVE_ONLY = 0x400,   // only dark outlines, or only light ones
  LINES_NEGATIVE_ONLY = 0x800,
  LINES_SKIP_LETTERS = 0x1000,  // leaves outlines of a character's size alone
};

class RULE_MAP;

// A line and the region that it lies in.
struct FoundLine {
  POLY_REGN* region;
  std::unique_ptr<ZONE_PART> line;
};

// What one call works with.
struct LineScan {
  LINE_WORK_RECORD work;
  u32 flags = 0;  // LINE_REMOVAL_FLAG
  const DLIST<ZONE_PART>* given_lines = nullptr;
  const SEGMENT_PARAMS* parameters = nullptr;  // null: the defaults hold
  std::vector<FoundLine> found;                // joined to the regions' lines when all outlines have been searched
  RULE_MAP* rules = nullptr;                   // only what is left of these is sought; null: lines are
  bool knows_rules = false;                    // those that the image shows as a whole have been taken out
  i32 depth = 0;                               // how many outlines are being taken apart, one inside the other

  explicit LineScan(const PIXELS& image) : work(image) {}
  bool has(LINE_REMOVAL_FLAG flag) const { return flags & flag; }
  i32 x_res() const { return work_image_resolution(work); }
  i32 y_res() const { return work_image_y_resolution(work); }
  i32 line_width() const { return parameters ? parameters->line_width : SEGMENT_PARAMS{}.line_width; }
  i32 segment_width() const { return line_width() != 0 ? line_width() : x_res() / 8; }
  // Whether only dark outlines are asked for and this one is light, or the other way round.
  bool is_other_ink(const POLY_BASE& outline) const {
    return has(LINES_POSITIVE_ONLY) ? outline.area < 0 : has(LINES_NEGATIVE_ONLY) && outline.area > 0;
  }
};

// The lines found so far. New ones go to the ends of the lists; none leaves them.
class LineCollection {
 public:
  LINE_LISTS& lists;

  LineCollection(LINE_LISTS& l, const LineScan& scan);
  // Whether a horizontal line has a corner near the point. Costs O(1), whatever the number of lines.
  bool has_corner_near(I2COORD point);

 private:
  struct CORNER {
    I2COORD point;
    i32 next;  // in the same square; -1: none
  };

  void take_new_lines();
  i32 column_of(i32 x) const { return std::clamp(x / size_, 0, columns_ - 1); }
  i32 row_of(i32 y) const { return std::clamp(y / size_, 0, rows_ - 1); }
  i32& first_in(i32 column, i32 row) { return squares_[row * columns_ + column]; }

  const i32 reach_, size_;              // pixels; what is near a point lies in four squares at most
  const i32 columns_, rows_;            // squares of the page
  const LINE_SEGMENT* last_ = nullptr;  // of the lines whose corners are known
  std::vector<CORNER> corners_;
  std::vector<i32> squares_;  // the last corner that was added to each; none before there is one
};

// The pieces of one outline on their way back into the tree. Each stands in exactly one list.
struct OutlineParts {
  POLY_LIST line_outlines;            // POLY_PART_OF_LINE
  OWNED_DLIST<ZONE_PART> rule_lines;  // that they form
  POLY_LIST characters;               // cut free of lines; former children too
  POLY_LIST done;                     // no lines
  POLY_LIST unchanged;                // as large as the outline itself

  void add_line(std::unique_ptr<POLY_STEP> piece, std::unique_ptr<ZONE_PART> line);
};

}  // namespace zenk
