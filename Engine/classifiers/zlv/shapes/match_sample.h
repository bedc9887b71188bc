// A glyph in the form in which it is compared with templates.
#pragma once

#include <span>
#include <vector>

#include "Engine/classifiers/zlv/records/byte_image.h"
#include "Engine/classifiers/zlv/records/template_set.h"
#include "host/base/types.h"

namespace zenk {

struct BUILTIN_TEMPLATE;
struct ZLV_ENGINE;

struct ZLV_SAMPLE {
  ZLV_TEMPLATE_ENTRY entry;   // its bits
  u8 width_ratio = 0;         // min(255, 128 * width / height), the height in horizontal dots
  i16 slant = 0;              // how far its top lies right of its bottom; upright glyphs have some 22
  bool is_small = false;      // lower than 12 such dots
  std::vector<u8> positions;  // of ink in the grid, rising

  u8 aspect() const { return width_ratio / 16; }  // as templates have it
};

// False for a glyph that is far too wide or too narrow. `reworks`: very narrow ones are made shorter first.
bool zlv_make_sample(const ZLV_ENGINE& engine, const ZLV_IMAGE& image, bool reworks, ZLV_SAMPLE& sample);
// Of the core of a bold glyph, as a lighter face would draw it. False also when the glyph is not that bold.
bool zlv_make_eroded_sample(const ZLV_ENGINE& engine, const ZLV_IMAGE& image, ZLV_SAMPLE& sample);

// Grids are images of 12 x 12 pixels, row by row.
void zlv_pack_bitmap(std::span<const u8, ZLV_GRID_PIXELS> grid, ZLV_TEMPLATE_ENTRY& entry);
void zlv_unpack_bitmap(const ZLV_TEMPLATE_ENTRY& entry, std::span<u8, ZLV_GRID_PIXELS> grid);

// Puts built-in templates beside those of the shape file.
void zlv_add_builtin_templates(ZLV_ENGINE& engine, std::span<const BUILTIN_TEMPLATE> rows);

}  // namespace zenk
