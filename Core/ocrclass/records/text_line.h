// Text lines of a region, from top to bottom.
//
// Blocking makes them, fits their baselines and hangs its own record on them; word recognition finds its words there.
#pragma once

#include <memory>
#include <vector>

#include "Core/ocrclass/base/extender.h"
#include "Core/ocrclass/records/baseline_curve.h"
#include "host/base/geometry.h"
#include "host/base/lists.h"
#include "host/base/types.h"

namespace zenk {

struct CLUMP;
struct POLY_REGN;
struct WORD_REC;

// What the font manager notes of one font in a line.
struct FONT_SAMPLE {
  u32 font = 0;
  f32 first_gap = 0, second_gap = 0;
  u32 count = 0;
  f32 mean = 0, deviation = 0;
  u32 samples = 0;
};

// x values. A line has both left values and both right values equal; the block boxes of a polygon use all four.
struct LINE_EXTENT {
  i16 left_limit = 0, left_window = 0, right_limit = 0, right_window = 0;
};

struct LINE_REC : DLIST_PTR {
  enum FLAG : u32 {
    KEEP = 0x1,  // region tidying leaves the line alone
    FIXED_PITCH = 0x2,
    HEIGHT_REPAIRED = 0x4,  // x-height measured anew after noise removal
    REFIT = 0x8,            // the baseline needs its neighbours
    INDENTED = 0x10,
    SHORT = 0x20,
  };

  I2BOX box;
  I2BOX second_box;                    // blocking's
  std::unique_ptr<EXTENDER> bk_line;   // blocking's BK_LINE
  std::unique_ptr<EXTENDER> line_ext;  // for a stage in between
  POLY_REGN* region = nullptr;
  CLUMP* first_clump = nullptr;
  CLUMP* last_clump = nullptr;  // the space that ends the line
  CLUMP* reference_clump = nullptr;
  WORD_REC* first_word = nullptr;
  WORD_REC* last_word = nullptr;
  LINE_EXTENT extent;
  i32 pitch = 0;
  f32 size = 0;  // x-height
  std::vector<FONT_SAMPLE> stat_entries;
  BASE_CURVE base_curve;
  u32 flags = 0;  // FLAG
};

inline bool line_test_flags(const LINE_REC& line, u32 mask) { return (line.flags & mask) != 0; }
inline void line_set_flags(LINE_REC& line, u32 mask, bool on = true) {
  line.flags = on ? line.flags | mask : line.flags & ~mask;
}

}  // namespace zenk
