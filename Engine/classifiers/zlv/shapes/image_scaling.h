// Letter images brought to the size that is asked for: the grid of the templates above all.
//
// A pixel of the new image is ink when enough of the area that it covers is. How much is enough hangs on the letter:
// the blacker it is, the more, or its holes would close; thin strokes must not vanish.
#pragma once

#include "Engine/classifiers/zlv/records/byte_image.h"

namespace zenk {

// Fills `destination`, which has its size, with 0 and 1. False when the source holds no ink: nothing is changed then.
bool zlv_scale_image(const ZLV_IMAGE& source, ZLV_IMAGE& destination);

// Makes a tall thin letter upright and takes out most of its thin rows, so that a grid still shows its bars and feet.
void zlv_rework_narrow_glyph(ZLV_IMAGE& image);

}  // namespace zenk
