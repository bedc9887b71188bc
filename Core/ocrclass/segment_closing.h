// Joins the pieces of cut outlines on one side of a cut, and closes them into outlines again.
//
// Ends are taken in order along the cut; each is connected to the next one of the other kind. Every piece ends in an
// outline that turns once around, or it is deleted.
#pragma once

#include <memory>
#include <span>

#include "Core/ocrclass/outline_cutting.h"
#include "host/geometry.h"
#include "host/types.h"

namespace zenk {

// Outlines of the rule line that was removed, along which pieces may be connected; none for other cuts.
using CUT_CONTEXT = std::span<POLY_STEP* const>;

// Connects two ends and deletes them. The closed outline when they were partners; else nothing, the two pieces are one.
// `ok` is cleared when the context speaks against the connection.
std::unique_ptr<POLY_STEP> connect_segments(CUT_CONTEXT context, OUTLINE_SEGMENT* a, OUTLINE_SEGMENT* b, bool& ok);
bool join_segments(OUTLINE_SEGMENT& piece, CUT_CONTEXT context, OUTLINE_SEGMENT& next);  // appends `next`
std::unique_ptr<POLY_STEP> close_segment(OUTLINE_SEGMENT& piece);

// Closes both sides of a cut. `consumed` are the outlines that were cut; they come back when one side stays empty.
void segments_close_into_outlines(POLY_STEP& outline, SEGMENT_LIST& left, SEGMENT_LIST& right, POLY_LIST& consumed,
                                  POLY_LIST& left_out, POLY_LIST& right_out);
// Closes one list. Outlines below the least width and height are dropped; the others take in those of `children` that
// lie inside them.
void segments_to_outline_list(SEGMENT_LIST& segments, DLIST<POLY_BASE>& children, f32 least_width, f32 least_height,
                              POLY_BASE* parent, POLY_LIST& out);

// For line removal: the ends along both edges of a removed line, sorted. False when a connection was refused.
bool close_segment_pairs(SEGMENT_LIST& top, SEGMENT_LIST& bottom, CUT_CONTEXT context, POLY_BASE* parent,
                         POLY_LIST& out);
struct SEGMENT_LIMITS {
  f32 least_width = 0, least_height = 0;
  I2COORD page;  // outlines must lie within
};
bool segments_to_outlines(SEGMENT_LIST& top, SEGMENT_LIST& bottom, CUT_CONTEXT context, const SEGMENT_LIMITS& limits,
                          POLY_BASE* parent, POLY_LIST& out);

}  // namespace zenk
