// Regions that are too small, too thin or too empty for what they are taken for.
#pragma once

#include <vector>

#include "host/base/geometry.h"
#include "host/base/types.h"

namespace zenk {

struct POLY_BASE;
struct POLY_REGN;

// Behind the making of lines: both clean-ups below. Texts stay as they are where lines are numbered as courts want
// them, and where the host wants doubtful pieces to stay text.
struct CLEAN_OPTIONS {
  bool legal_pleading = false, is_lenient = false;
};
void region_clean_step(std::vector<POLY_REGN*>& texts, std::vector<POLY_REGN*>& others, i32 x_res, i32 y_res,
                       CLEAN_OPTIONS options);

// Small boxes are dissolved into what holds them; small graphics become noise, and so do those of nothing but specks.
// They leave the list. Slices of a picture stay while another one lies above or below.
void cleanup_small_regions(std::vector<POLY_REGN*>& regions, i32 x_res, i32 y_res);

// Takes texts that are strips, such as the edge of a sheet, out of the list and the tree, and ends them.
void remove_thin_text_regions(std::vector<POLY_REGN*>& texts, i32 x_res, i32 y_res);

// Small graphics that lie in one text, with nothing beside them in its rows, become its children: a drawn initial, the
// ornament of a heading. The text's outline grows to their top.
void absorb_small_graphics(const std::vector<POLY_REGN*>& texts, std::vector<POLY_REGN*>& others, i32 x_res, i32 y_res);

// Ends the rules inside the box that the node and those around it have.
void remove_parts_in_box(POLY_BASE* node, const I2BOX& box);

}  // namespace zenk
