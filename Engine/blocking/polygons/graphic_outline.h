// The step that turns block boxes into outlines, and what it does for everything that is no text.
//
// The boxes of a picture become slabs below each other, and its outline the staircase around them. Then it gives room
// to the texts beside it. What does not hang together any more becomes regions of its own.
#pragma once

#include "Core/ocrclass/records/outline_node.h"
#include "Engine/blocking/polygons/polygon_job.h"

namespace zenk {

// Outlines for all regions that do not keep their box. Texts and others may be split, or leave their lists.
void make_region_polygons(POLYGON_JOB& job);

// Gives the text the room that tables leave it. False when no letter of it stands outside the table.
bool table_cuts_text(POLYGON_JOB& job, const POLY_REGN& table, POLY_REGN& text);

void nontext_staircase_polygon(POLY_REGN& region);
// Narrows block boxes where texts and boxes beside the region have theirs.
void yield_to_text_blocks(POLYGON_JOB& job, POLY_REGN& region);
// Splits the region where its block boxes leave a gap.
void regroup_block_boxes(POLYGON_JOB& job, POLY_REGN& region);

// The outlines of a graphic that falls into several; empty when it is one, which then has its outline.
POLY_LIST graphic_region_pieces(POLY_REGN& region);

// Small regions become their box, and lose small notches, where nothing else stands.
bool box_if_free(const POLYGON_JOB& job, POLY_REGN& region);
void fill_polygon_notches(const POLYGON_JOB& job, POLY_REGN& region);
bool notch_is_free(const POLYGON_JOB& job, const POLY_REGN& region, const I2BOX& notch);

// Block boxes that stand on each other, one below the other. `blocks` come from top to bottom.
using BLOCK_CHAIN = std::vector<LINE_REC*>;
std::vector<BLOCK_CHAIN> chains_of(const std::vector<LINE_REC*>& blocks);

bool lies_below(const POLY_BASE& node, const POLY_BASE& ancestor);

}  // namespace zenk
