// Templates that stand in no file: letters of small print, whose bars and counters run together on the grid.
// `train zlv-builtin` draws them.
#pragma once

#include <array>
#include <span>

#include "Engine/classifiers/zlv/records/template_set.h"
#include "host/base/types.h"

namespace zenk {

struct BUILTIN_TEMPLATE {
  std::array<u16, ZLV_GRID> rows;  // bit 11 is the leftmost pixel
  u8 code;
  u8 height, width;  // pixels, of the letter that it was made of
  u8 limit;          // as ZLV_TEMPLATE_ENTRY has it
};
extern const std::span<const BUILTIN_TEMPLATE> ZLV_BUILTIN_TEMPLATES;
// Of languages: letters that no shape file has, and section signs where these are common.
extern const std::span<const BUILTIN_TEMPLATE> ZLV_VIETNAMESE_TEMPLATES, ZLV_SECTION_SIGN_TEMPLATES;

}  // namespace zenk
