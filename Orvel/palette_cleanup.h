// Prepares palette images of PDF pages for their parse: fewer colours, and no texture.
#pragma once

#include <memory>

#include "host/image.h"

namespace zenk {

// The image with colours that hardly differ made one; null when there is nothing to do.
std::unique_ptr<CImage> merge_near_palette_colours(const CImage& image);
void free_two_palette_entries(CImage& image);  // page parse uses the last two
bool whiten_colour_texture(CImage& image);     // whether there was any

}  // namespace zenk
