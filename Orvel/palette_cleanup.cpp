/*
 * Leaves images untouched; null and false tell the caller to keep its own.
 */
#include "Orvel/palette_cleanup.h"

namespace zenk {

std::unique_ptr<CImage> merge_near_palette_colours(const CImage&) { return nullptr; }
void free_two_palette_entries(CImage&) {}
bool whiten_colour_texture(CImage&) { return false; }

}  // namespace zenk
