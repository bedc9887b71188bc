// What the search for line parts knows of the page's rule lines and of the clumps near them, while it runs.
//
// "Along" a line is x for a horizontal one and y for a vertical one, "across" the other. Pixels throughout.
#pragma once

#include <vector>

#include "Core/ocrclass/records/clump.h"
#include "Engine/pparse/records/axis.h"

namespace zenk {

struct LP_LINE {
  Axis axis = Axis::X;     // along which it runs
  i32 start = 0, end = 0;  // along
  i32 width = 0;
  f64 position = 0, slope = 0;  // across: at the start, and by how much it drifts

  f64 at(f64 along) const { return position + slope * (along - start); }
};

// A clump near a line.
struct LP_CLUMP {
  enum STATE : u8 { NONE, PART, CROSSED };

  CLUMP* clump = nullptr;
  STATE state = NONE;
  bool attached = false;  // was taken for a part of some line
  i32 score = 0;          // of the last verdict of the review: how near the letter stands that it came from
  i64 band_ink = 0;       // within the bands of the lines that cross it
  std::vector<u8> rows;   // not 0: the row's ink counts as inside a horizontal line already
};

// A line and the clumps that are its parts, ordered along it.
struct LP_GROUP {
  LP_LINE line;
  std::vector<LP_CLUMP*> parts;
  std::vector<i32> ends;    // of each part: the furthest end, along the line, of it and those before it
  i32 first = 0, last = 0;  // how far line and parts reach
};

// A clump and a line with parts that meet in a cell of the search grid.
struct LP_ENTRY {
  I2COORD cell;  // the first one, by columns
  LP_CLUMP* clump;
  LP_GROUP* group;
};

// Lines that touch a row or a column of the search grid.
struct LP_CELL {
  struct LINE {
    i32 index;
    i32 first;  // row or column that it touches
  };
  std::vector<LINE> lines;
};

}  // namespace zenk
