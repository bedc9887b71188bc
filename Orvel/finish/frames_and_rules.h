// The page's frames and rule lines after recognition, brought in line with each other. The order of these steps is that
// of `Orvel/post_process`.
#pragma once

#include <span>

#include "host/page/page.h"

namespace zenk {

struct POLY_REGN;

// Makes frames of the boxes that page parse found, and settles the page's colour. `retain` is the host's wish for
// colours, `palette` that of the regions or null.
void add_frames(std::span<POLY_REGN* const> nontext_blocks, const u8* palette, CPage& page, i32 retain);
// Puts those back that the host knew before, where they cut through no zone of the user's.
void MergeOriginalFrames(CPage& page);

// --- page_rule_lines ---

void restore_saved_lines(CPage& page, u32 descriptor);  // those that the host knew before and the page has lost
// Two frames close together become one with double sides, and so does one with two rules along a side. Frames without a
// side and a tone end.
void add_rulelines(CPage& page);
// Deletes rules inside of frames that only repeat a side; how many it has found on all sides.
i32 remove_line_zones_from_frame_boundaries(CPage& page);
void filter_rule_lines(CPage& page);  // leaves the rules that stand free, and gives frames those on their sides

}  // namespace zenk
