// Cutting outlines: into pieces along a straight cut or a chain of chop points, which segment_closing.h closes again.
#pragma once

#include <memory>
#include <vector>

#include "Core/ocrclass/chain_outline.h"
#include "Core/ocrclass/owned_list.h"
#include "host/geometry.h"
#include "host/lists.h"
#include "host/types.h"

namespace zenk {

// One end of a cut piece. A piece carries its steps and stands where they begin; its end marker has none and stands
// where they end. The two are partners, and every list of ends is sorted by their place along the cut.
struct OUTLINE_SEGMENT : SLIST_PTR {
  I2COORD start;
  std::vector<u8> steps;  // codes, one a byte
  OUTLINE_SEGMENT* partner = nullptr;
  f32 key = 0;                 // place along the cut
  bool mark = false;           // line removal: not to be matched
  OWNED_DLIST<CHOP_PT> chops;  // those strictly inside the piece, numbered from its first step

  bool is_piece() const { return !steps.empty(); }
};
using SEGMENT_LIST = OWNED_SLIST<OUTLINE_SEGMENT>;

struct SEGMENT_END {
  i32 index;  // of the outline's point
  I2COORD point;
  f32 key;
};
// Makes the piece from one point of the outline on to another, around its end if need be, and enters it and its marker.
// Nothing for a piece without steps. Both lists may be the same.
void make_segment_pair(const POLY_STEP& outline, const SEGMENT_END& from, const SEGMENT_END& to, SEGMENT_LIST& pieces,
                       SEGMENT_LIST& markers);
void outline_segment_from_stretch(OUTLINE_SEGMENT& segment, const POLY_STEP& outline, const SEGMENT_END& from, i32 to);
void segment_insert_sorted(OUTLINE_SEGMENT* segment, SEGMENT_LIST& list);
std::unique_ptr<OUTLINE_SEGMENT> outline_segment_copy(const OUTLINE_SEGMENT& segment);  // start, steps and key
void segment_list_relink(OUTLINE_SEGMENT& segment);  // its chop points' links, to the copies of their targets

// Both take over an outline that stands in no list, with all below it. It comes out in one of the lists: whole, or as
// closed outlines on both sides, and its holes are cut along with it. Left is the side where cross(vector, offset) < 0.
void cut_outline_segments(std::unique_ptr<POLY_STEP> outline, I2COORD point, I2COORD vector, POLY_LIST& left,
                          POLY_LIST& right);
// Along a chain; false when it does not start on the outline, which then stays whole.
bool rebuild_outlines_from_segments(std::unique_ptr<POLY_STEP> outline, DLIST<CHOP_PT>& chain, I2COORD vector,
                                    POLY_LIST& left, POLY_LIST& right);

}  // namespace zenk
