// From the engine's regions to the page's OCR zones.
#pragma once

#include <span>
#include <vector>

#include "Core/ocrclass/records/outline_node.h"
#include "host/page/page.h"

namespace zenk {

struct POLY_REGN;

// The regions of a tree that stands in reading order get their numbers in it, from `first` on. Those of user zones take
// the zones' numbers.
void number_blocks(const POLY_LIST& tree, i32 first);

struct ZONE_SOURCE {
  const std::vector<POLY_REGN*>& text_blocks;
  const std::vector<POLY_REGN*>& nontext_blocks;
  const u8* palette = nullptr;  // of the regions' colours, 256 x (R, G, B)
  u32 descriptor = 0;
  u32 flags = 0;                 // DECOMP_FLAG
  bool keep_table_text = false;  // text of tables makes zones of its own
};

// Zones that a run makes carry this engine's module number, or this option when they are copies of a user zone.
inline constexpr u32 ZONE_MADE_FROM_USER = 0x1000000;
// Drops the zones that an earlier run has made. The host's own stay.
void drop_found_zones(CPage& page);

// Makes an OCR zone for each block, fills in those that table finding has made, and sorts all by their order.
RECERR zconv_blocks_to_zones(CPage& page, const ZONE_SOURCE& source);

// A debug window: text blocks blue, tables red, pictures yellow.
void show_block_list(const char* title, std::span<POLY_REGN* const> text_blocks,
                     std::span<POLY_REGN* const> nontext_blocks);

}  // namespace zenk
