// The page's frames and rule lines after recognition, brought in line with each other.
//
// To be written; until then they stay as zone location has left them.
#pragma once

#include <span>

#include "host/page/page.h"

namespace zenk {

struct POLY_REGN;

// Makes frames of the boxes that page parse found. `retain` is the host's wish for colours, `palette` that of the
// regions or null.
void add_frames(std::span<POLY_REGN* const> nontext_blocks, const u8* palette, CPage& page, i32 retain);
void MergeOriginalFrames(CPage& page);
void restore_saved_lines(CPage& page, u32 descriptor);      // those that zone location has set aside
void add_rulelines(CPage& page);                            // to the sides of frames
void remove_line_zones_from_frame_boundaries(CPage& page);  // rules that only repeat a frame
void filter_rule_lines(CPage& page);                        // drops what is too short on this page

}  // namespace zenk
