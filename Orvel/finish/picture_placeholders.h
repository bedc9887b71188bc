// Small pictures inside the text of a drawn page: each gets a letter of its own, so that it keeps its place.
#pragma once

#include <span>

#include "Core/ocrclass/records/outline_node.h"
#include "host/page/page.h"

namespace zenk {

struct POLY_REGN;

inline constexpr u16 PICTURE_PLACEHOLDER = 0xFFFC;

// Puts a placeholder into the page's letters for each picture of the tree that stands in text, in a line or in a cell
// of a table. Pictures that are blocks of their own get none. Without text blocks there is nothing to do.
void place_pictures_in_text(CPage& page, POLY_LIST& outline_tree, std::span<POLY_REGN* const> text_blocks,
                            std::span<POLY_REGN* const> nontext_blocks);

// Each answers whether the picture has its place now.
bool place_picture_in_cell(CPage& page, const POLY_REGN& picture);
bool place_picture_in_flow(CPage& page, const POLY_REGN& picture);

// Makes one cell of the empty ones under a picture. The first of them, or -1 when rules, text or other pictures forbid
// it; then nothing changes. `merged` is the cell on the page, `position` the letter that follows it.
int merge_cells_under_box(CPage& page, int zone, const I2BOX& box, tagRECT& merged, int& position);
// False when two lines or a letter stand in the way.
bool insert_placeholder_in_line(CPage& page, int zone, const I2BOX& box);

// A placeholder with the properties of a letter, before or behind it.
void insert_placeholder_before(CPage& page, const I2BOX& box, int letter);
void insert_placeholder_after(CPage& page, const I2BOX& box, int letter);

i64 rect_box_overlap_area(const tagRECT& rect, const I2BOX& box);
i64 zone_box_overlap_area(const CZone& zone, const I2BOX& box);  // with all rectangles of the zone

}  // namespace zenk
