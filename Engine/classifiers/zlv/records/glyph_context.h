// One glyph on its way through the engine, and what it may be.
#pragma once

#include <array>
#include <vector>

#include "Engine/classifiers/zlv/records/byte_image.h"
#include "Engine/classifiers/zlv/records/char_info.h"
#include "host/base/types.h"

namespace zenk {

// A horizontal stretch of ink; the last column is in it.
struct ZLV_RUN {
  i16 row = 0, first = 0, last = 0;
};

// A piece of ink. Its box has its last row and column in it, as all boxes of this engine.
struct ZLV_GLYPH_PART {
  enum FLAGS : u32 { NO_EXTENTS = 1 << 1, MARKED = 1 << 7 };
  i16 top = 0, bottom = 0, left = 0, right = 0;
  std::vector<ZLV_RUN> runs;  // from the top, from the left
  i32 ink = 0;
  u32 flags = 0;
  u16 count = 0;
};

struct ZLV_CANDIDATE {
  enum SOURCES : u16 { TEMPLATES = 1, NETWORK = 4, MARK_NETWORK = 128 };
  enum FLAGS : u16 { VARIANT = 6, ADDED_I = 1 << 3, DEMOTED = 1 << 9 };
  u16 score = 0;  // 0 to 1000, higher is better
  u16 sources = 0;
  u16 flags = 0;
  std::array<u8, 2> attributes{};  // 1 and 255 contradict each other, 0 is not known; the second tells the slant
  ZLV_TEXT codes;
};

// The lines of text that the glyph stands in, as rows of the page.
struct ZLV_LINES {
  i32 cap_line = 0, mean_line = 0, baseline = 0, descender_line = 0;
};

struct ZLV_GLYPH_CONTEXT {
  i16 top = 0, bottom = 0, left = 0, right = 0;  // on the page
  u32 flags = 0;                                 // steps that are asked for or done; bits by recognize_glyph
  ZLV_IMAGE image;                               // of that size; empty until a step paints it from the runs
  u16 script = 0;
  i32 ink = 0;
  std::vector<ZLV_GLYPH_PART> parts;
  std::vector<ZLV_CANDIDATE> candidates;  // scores never rise
  bool no_strings = false;                // codes that stand for strings answer nothing
  u16 stroke_width = 0;

  i32 width() const { return right - left + 1; }
  i32 height() const { return bottom - top + 1; }
};

// Paints the runs, the first part as 1, the next as 2 ..., and counts the glyph's ink.
void zlv_image_from_runs(ZLV_GLYPH_CONTEXT& glyph, ZLV_IMAGE& image);

}  // namespace zenk
