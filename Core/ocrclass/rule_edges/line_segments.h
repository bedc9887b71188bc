// Straight edges of an outline, and the lines that they form.
//
// An edge segment is a stretch of an outline, or of a hole in it, that runs along an axis. Segments of one direction on
// one straight line form a line, even with gaps between them. The two edges of a stroke run in opposite directions:
// such lines are partners. Around ink EAST is a lower edge, NORTH a right, WEST an upper and SOUTH a left one; with
// POLY_INVERSE it is the other way round.
//
// An offset tells where an edge lies across its direction once the page's local skew is taken out: y for rows, growing
// downwards, x for columns. Segments of one line share it, partners differ by the thickness of their stroke.
#pragma once

#include <array>
#include <vector>

#include "Core/ocrclass/base/owned_list.h"
#include "Core/ocrclass/records/chain_outline.h"
#include "Core/ocrclass/rule_edges/edge_course.h"
#include "host/base/geometry.h"
#include "host/base/types.h"

namespace zenk {

struct LINE_SEGMENT;
struct LINE_WORK_RECORD;
struct SEGMENT_PARAMS;

struct EDGE_SEGMENT {
  I2COORD start, end;                  // points of the outline
  i32 start_index = 0, end_index = 0;  // theirs; the end may be 0 or the step count where the chain closes
  F4COORD fitted_start, fitted_end;    // the same places along the direction, at the mean of the edge around
  POLY_STEP* outline = nullptr;        // not owned; gone once lines were cut out of it
  i32 outline_number = 0;              // 0: the outline that was searched; its k-th chain-coded child: k
  f32 offset = 0;
  LINE_SEGMENT* line = nullptr;  // that it belongs to; may be the partner of the line that holds it
};

inline i32 way_along(const EDGE_SEGMENT& segment, DIRECTION d) {
  return place_along(segment.end, d) - place_along(segment.start, d);
}

// Partners point at each other; the one that ends first clears the other's pointer.
struct LINE_SEGMENT : DLIST_PTR {
  DIRECTION direction = EAST;
  bool keep = true;        // counts as a line
  bool saved_keep = true;  // `keep` before the lines were paired
  bool own = false;        // some of it lies on the outline that was searched, not only on its children
  I2COORD start, end;      // of its first and its last segment, as the next two
  F4COORD fitted_start, fitted_end;
  I2BOX box;       // around the ends of all segments
  i32 length = 0;  // sum of the segments' lengths along the direction
  f32 fill = 0;    // that sum as a share of the way from end to end
  f32 offset = 0;  // mean, weighted by length
  i32 whole = 0;   // way from end to end of the broken line that it is a piece of; 0: of none
  LINE_SEGMENT* partner = nullptr;
  std::vector<EDGE_SEGMENT> segments;  // in order along the direction
  EDGE_COURSE course;                  // known once touching characters were looked for

  LINE_SEGMENT() = default;
  ~LINE_SEGMENT() {
    if (partner && partner->partner == this) partner->partner = nullptr;
  }
  LINE_SEGMENT(const LINE_SEGMENT&) = delete;
  LINE_SEGMENT& operator=(const LINE_SEGMENT&) = delete;
};

using LINE_LIST = OWNED_DLIST<LINE_SEGMENT>;
// Lines by direction.
struct LINE_LISTS : std::array<LINE_LIST, 4> {};

// Finds the lines of an outline and its chain-coded children. `kept` gets those that are the edges of a stroke at least
// `segment_width` long: each has a partner in the list of the opposite direction, and the lists are sorted by offset.
// All others go to the end of `others`, or are deleted when that is null. `kept` must be empty. The outline stays as it
// is. Without parameters the defaults hold. Lines that are not wanted are not looked for.
enum class WANTED_LINES : u8 { ALL, ROWS, COLUMNS };
void find_line_segments(LINE_WORK_RECORD& work, POLY_STEP& outline, i32 segment_width, LINE_LISTS& kept,
                        LINE_LISTS* others, const SEGMENT_PARAMS* parameters = nullptr,
                        WANTED_LINES wanted = WANTED_LINES::ALL);

}  // namespace zenk
