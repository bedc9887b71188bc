// What the steps of one request for layers work on, and hand to each other.
#pragma once

#include <memory>
#include <vector>

#include "host/base/layer_settings.h"
#include "host/image/image.h"
#include "host/page/layers.h"
#include "host/page/page.h"
#include "thresholds/layer_thresholds.h"

namespace zenk {

// A layer on its way to the host; MrcLayer has the meaning of the members.
struct OwnedLayer {
  std::unique_ptr<CImage> image, mask;
  tagRECT place;  // in pixels of the colour image
  u32 colour = MRC_NO_SINGLE_COLOUR;
  LAYER_KIND kind = LAYER_KIND_BACKGROUND;
};

// Where text and pictures stand, in pixels of the colour image.
struct PAGE_BLOCKS {
  std::vector<tagRECT> text;
  std::vector<std::vector<tagRECT>> pictures;  // the rectangles of each, without the text in it
};

struct LAYER_STATE {
  CPage& page;                                                       // its blocks, zones or letters tell what is text
  const CImage& colours;                                             // grey or colour, the page as it looks
  const bool multiSelector = sts_bMRCEnableMultiSelectorLayer != 0;  // a mask for each colour of the text
  // Up to 3 the engine makes the foreground by itself, from 4 on as the host makes its layers; up to 2, or from 3 on,
  // it does so with the background.
  const i32 fgMethod = sts_bMRCEnableNewFGCreate ? mrc_fg_new_THR : 3;
  const i32 bgMethod = sts_bMRCEnableNewBGCreate ? mrc_bg_new_THR : 2;
  CImage selector;     // text and rules, as large as `colours`; a set bit is ink
  CImage selectorXor;  // the ink that was left out of it
  PAGE_BLOCKS blocks;
  std::vector<OwnedLayer> layers;
};

inline i32 resolution_of(const CImage& image) {
  constexpr i32 ASSUMED = 300;
  return image.x_res > 0 ? image.x_res : ASSUMED;
}

// Of a grey or colour image: green is nearly grey.
inline i32 grey_of(const CImage& image, i32 x, i32 y) { return image.row(y)[image.bpp == 8 ? x : 3 * x + 1]; }

inline tagRECT scaled(const tagRECT& rect, const CImage& from, const CImage& to) {
  const auto x = [&](i32 v) { return static_cast<i32>(i64{v} * to.width / from.width); };
  const auto y = [&](i32 v) { return static_cast<i32>(i64{v} * to.height / from.height); };
  return intersection({x(rect.left), y(rect.top), x(rect.right), y(rect.bottom)}, to.bounds());
}

}  // namespace zenk
