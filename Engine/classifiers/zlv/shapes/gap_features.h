// What networks see of a glyph: its contours by direction, and how deep its bays are.
#pragma once

#include <array>

#include "Engine/classifiers/zlv/records/byte_image.h"
#include "Engine/classifiers/zlv/records/network.h"
#include "host/base/types.h"

namespace zenk {

// All 0, and false, for a glyph without contours to measure. Networks take each byte twice.
bool zlv_make_feature_vector(const ZLV_IMAGE& image, std::array<u8, ZLV_FEATURES>& features);

}  // namespace zenk
