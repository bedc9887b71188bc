// How large the layers of a page become.
#pragma once

#include "host/base/geometry.h"
#include "host/base/layer_settings.h"
#include "host/page/layers.h"

namespace zenk {

// The resolution of a layer, at least 1. `selector_dpi` is that of the mask, `page_dpi` that of the scan; `reduction`
// is the three bits of the request that speak of this layer, moved to the lowest place.
i32 layer_dpi(const LayerResolution& settings, i32 page_dpi, i32 selector_dpi, u32 reduction);

inline u32 foreground_reduction(u16 request) { return request / REQUEST_FOREGROUND_HALF & 7; }
inline u32 background_reduction(u16 request) { return request / REQUEST_BACKGROUND_HALF & 7; }

// A page's size in pixels at another resolution, at least 1 x 1.
tagSIZE size_at(tagSIZE page, i32 page_dpi, i32 dpi);

}  // namespace zenk
