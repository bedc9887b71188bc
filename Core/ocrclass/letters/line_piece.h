// Pieces of a text line between gaps: whole clumps, or character-wide pieces of a wide one.
//
// Each says how sure its reading is about where its top and bottom stand in the line.
#pragma once

#include "host/base/geometry.h"
#include "host/base/lists.h"
#include "host/base/types.h"

namespace zenk {

struct CLUMP;
struct WORD_REC;

// Of tops and bottoms alike; 0 tells nothing.
enum LEVEL_CLASS : i32 {
  TOP_BASE_OR_X = 1,
  TOP_X = 2,
  TOP_X_OR_CAP = 3,
  TOP_CAP = 4,
  BOTTOM_BASE_OR_X = 1,
  BOTTOM_BASE = 2,
  BOTTOM_BASE_OR_DESCENDER = 3,
  BOTTOM_DESCENDER = 4,
};

struct LineGapRecord : DLIST_PTR {
  enum FLAG : u16 { OF_CUT_CLUMP = 0x1 };

  I2BOX box;
  CLUMP* clump = nullptr;
  WORD_REC* word = nullptr;
  i32 bottom_sure = 0, bottom_class = 0;  // LEVEL_CLASS; the first only when the reading is sure
  i32 top_sure = 0, top_class = 0;
  i32 index = -1;       // the subline it belongs to; -1 none
  i32 piece_state = 3;  // its part in the line's baseline
  f64 residual = 0;     // distance from that baseline
  f64 curve_parameter = 0;
  i16 baseline = -32767, descender_line = -32767, x_line = -32767, cap_line = -32767;  // -32767 not set
  u16 flags = 0;
};

inline bool gap_test_flags(const LineGapRecord& piece, u32 mask) { return (piece.flags & mask) != 0; }
inline void gap_set_flags(LineGapRecord& piece, u32 mask, bool on = true) {
  piece.flags = static_cast<u16>(on ? piece.flags | mask : piece.flags & ~mask);
}

// Classes of a whole clump, whose box the piece takes, and of a piece whose box is set.
void letter_char_class_scan(LineGapRecord& piece, CLUMP& clump);
void xheight_band_from_letters(LineGapRecord& piece, CLUMP& clump);

// Where a line of fixed pitch is cut.
struct PITCH_CUT {
  u16 position = 0;  // x
  i16 kind = 0;
};
inline int pitch_cut_kind(const PITCH_CUT& cut) { return cut.kind; }

}  // namespace zenk
