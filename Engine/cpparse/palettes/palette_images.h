// Images of indices and of cells, to look at while the colour parse is worked on.
#pragma once

#include "Engine/cpparse/palettes/colour_distance.h"
#include "host/image/image.h"

namespace zenk {

// `to` shows the pixels of `indexed`, which must outlive it, in the colours of a palette.
void attach_indexed_image(const CImage& indexed, const PALETTE& palette, CImage& to);
int save_palette_image(const CImage& indexed, const PALETTE& palette, const char* path);
void display_palette_image(const CImage& indexed, const PALETTE& palette, const char* title);
// Saves "c:\temp\NAME.tif" and opens a window, each when its threshold asks for it.
void show_palette_image(const CImage& indexed, const PALETTE& palette, const char* name);

}  // namespace zenk
