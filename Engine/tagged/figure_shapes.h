// Figures cut into shapes that a region can have.
#pragma once

#include "Engine/tagged/records/tag_records.h"

namespace zenk {

// Takes the shape out of the figure, each of its rectangles grown by so much. A figure without rest is dropped.
void cut_from_figure(TAG_FIGURE& figure, const SSFT_Shape& shape, i32 margin);
// Sets the box to that of the shape; drops the figure when nothing is left.
void fit_box(TAG_FIGURE& figure);

// Two figures where a container's edge runs through one: the part inside becomes a new one.
void split_by_container(TaggedPdfParse& parse, TAG_FIGURE& figure, TAG_REGION& container);
// The same for a group, with a gap around it.
void split_by_group(TaggedPdfParse& parse, TAG_FIGURE& figure, TAG_GROUP& group);

// Rectangles of one shape, put together to such as have a simple outline: a piece takes each next rectangle that stands
// right below its last one.
std::vector<SSFT_Shape> pizza_boxes(std::vector<tagRECT> rects);

// Leaves out slivers and small steps at the sides, and splits what has no simple outline.
void tidy_figures(TaggedPdfParse& parse);

}  // namespace zenk
