// A glyph in the form in which it is compared with templates.
#pragma once

#include <array>
#include <vector>

#include "Engine/classifiers/zlv/records/byte_image.h"
#include "Engine/classifiers/zlv/records/template_set.h"
#include "host/base/types.h"

namespace zenk {

struct ZLV_ENGINE;

struct ZLV_SAMPLE {
  ZLV_TEMPLATE_ENTRY entry;  // its bits
  u8 width_ratio = 0;        // min(255, 128 * width / height), the height in horizontal dots
  i16 slant = 0;
  bool is_small = false;      // lower than 12 such dots
  std::vector<u8> positions;  // of ink in the grid, rising
};

// False for a glyph that is far too wide or too narrow. `reworks`: very narrow ones are made shorter first.
bool zlv_make_sample(const ZLV_ENGINE& engine, const ZLV_IMAGE& image, bool reworks, ZLV_SAMPLE& sample);

void zlv_pack_bitmap(const std::array<u8, ZLV_GRID_PIXELS>& grid, ZLV_TEMPLATE_ENTRY& entry);
void zlv_unpack_bitmap(const ZLV_TEMPLATE_ENTRY& entry, std::array<u8, ZLV_GRID_PIXELS>& grid);

// The templates that every engine has, and those of its languages.
void zlv_add_builtin_templates(ZLV_ENGINE& engine);

}  // namespace zenk
