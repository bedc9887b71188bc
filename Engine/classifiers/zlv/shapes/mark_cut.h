// Cuts the accent off a letter, so that it can be told apart on its own.
#pragma once

#include "Engine/classifiers/zlv/records/byte_image.h"

namespace zenk {

// What stands above the letter's body, without the paper around it. Empty when nothing does. `from_right`: the mark may
// also hang at the letter's upper right, as the horns of Vietnamese letters do.
ZLV_IMAGE zlv_cut_mark_part(const ZLV_IMAGE& image, bool from_right);

}  // namespace zenk
