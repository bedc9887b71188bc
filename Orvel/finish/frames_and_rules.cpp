#include "Orvel/finish/frames_and_rules.h"

namespace zenk {

void add_frames(std::span<POLY_REGN* const>, const u8*, CPage&, i32) {}
void MergeOriginalFrames(CPage&) {}
void restore_saved_lines(CPage&, u32) {}
void add_rulelines(CPage&) {}
void remove_line_zones_from_frame_boundaries(CPage&) {}
void filter_rule_lines(CPage&) {}

}  // namespace zenk
