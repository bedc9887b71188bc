// The paper of a drawn page, and the outlines of it that are neither letters nor rules.
#pragma once

#include "Core/ocrclass/records/outline_node.h"
#include "host/image/image.h"

namespace zenk {

// The colour that most of the page's border has, as an index of the image, or POLY_NO_COLOR.
i32 page_background_index(const PIXELS& image);
// Gives the page and its regions that colour, and ends the outlines of paper around the page's content.
void set_page_colour(POLY_LIST& tree, const PIXELS& image, i32 background);
// Marks clouds of thousands of specks: they are no rules.
void mark_dense_outlines(POLY_LIST& tree, const PIXELS& image);
// Marks hatching, which is made of many bars side by side.
void mark_stripes(POLY_LIST& tree, const PIXELS& image);

}  // namespace zenk
