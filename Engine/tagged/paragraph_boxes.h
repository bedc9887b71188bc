// Paragraphs become boxes: one for each region that holds a part of it, without large gaps between its lines.
//
// The steps are called in this order. Boxes keep clear of other regions, tables, figures, groups and each other.
#pragma once

#include "Engine/tagged/records/tag_records.h"

namespace zenk {

void add_paragboxes(TaggedPdfParse& parse);
// Text goes before pictures.
void cut_paragraphs_from_figures(TaggedPdfParse& parse);
// Splits boxes where something stands between their lines.
void separate_paragboxes(TaggedPdfParse& parse);
// Gives boxes that something reaches into a shape that follows their lines.
void complete_paragboxes(TaggedPdfParse& parse);

// The regions that blocks may lie in: containers, then the page when leftovers are its.
std::vector<TAG_REGION*> regions_in_order(TaggedPdfParse& parse);
// No longer a group, nor in the way of anything.
void drop_group(TaggedPdfParse& parse, TAG_GROUP& group);

}  // namespace zenk
