// A colour that a host has found, for ColorConsPalette.
#pragma once

#include "host/base/types.h"

namespace zenk {

struct COLOUR_ITEM {
  u32 own[3];  // the host's own, as `own2`: not read
  u32 weight;  // its pixels
  u32 own2;
  u32 index;  // its place in the palette; from 256 on it is left alone
};
static_assert(sizeof(COLOUR_ITEM) == 24);

}  // namespace zenk
