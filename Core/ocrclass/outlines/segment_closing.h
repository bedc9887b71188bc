// Joins the pieces of cut outlines on one side of a cut, and closes them into outlines again.
//
// Ends are taken in order along the cut; each is connected to the next one of the other kind, the end of one piece to
// the start of another. Where they stand apart, a straight line joins them.
#pragma once

#include <memory>
#include <span>
#include <vector>

#include "Core/ocrclass/outlines/outline_cutting.h"
#include "host/base/geometry.h"
#include "host/base/types.h"
#include "host/image/image.h"

namespace zenk {

// Where an outline has ink, along which a line may run on. A page of one bit tells that by itself; else the outline
// is drawn when it is first asked for, so all lines of an outline should share this.
class LINE_INK {
 public:
  LINE_INK(const POLY_STEP& outline, const PIXELS& page);
  // How many steps of a way have no ink on either side.
  i32 bare_steps(I2COORD from, std::span<const u8> way);

 private:
  const POLY_STEP* outline_;
  const PIXELS* page_;
  I2BOX area_;  // that the bitmap shows
  PIXELS drawn_;
  bool inverse_;
};

// Connects two ends and deletes them. The closed outline when they were partners; else nothing, the two pieces are one.
std::unique_ptr<POLY_STEP> connect_segments(OUTLINE_SEGMENT* a, OUTLINE_SEGMENT* b);
void join_segments(OUTLINE_SEGMENT& piece, OUTLINE_SEGMENT& next);  // appends `next`
std::unique_ptr<POLY_STEP> close_segment(OUTLINE_SEGMENT& piece);
// Connects all ends of one list, in order, and appends the outlines that close.
void segments_to_outline_list(SEGMENT_LIST& segments, POLY_LIST& out);

// Turns the links of the chop points in and below an outline that still name points of outlines that were cut (sorted
// by address) to the copies that those have left. Points without a copy are gone.
void segment_list_relink(POLY_STEP& outline, std::span<const POLY_BASE* const> cut);

// Closes both sides of a cut. `opened` are the outline itself and those of its holes that were cut; they keep what lies
// in them, all else below the outline moves into the new ones. False when the cut parts nothing: then all stays as it
// was, and nothing comes out.
bool segments_close_into_outlines(POLY_STEP& outline, std::span<POLY_STEP* const> opened, SEGMENT_LIST& left,
                                  SEGMENT_LIST& right, POLY_LIST& left_out, POLY_LIST& right_out);

}  // namespace zenk
