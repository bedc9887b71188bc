// What the steps of one request for layers work on, and hand to each other.
#pragma once

#include <memory>
#include <vector>

#include "host/base/settings.h"
#include "host/image/image.h"
#include "host/page/layers.h"
#include "host/page/page.h"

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
  CImage selector;  // text and rules, as large as `colours`; a set bit is ink
  PAGE_BLOCKS blocks;
  std::vector<OwnedLayer> layers;
};

inline tagRECT scaled(const tagRECT& rect, const CImage& from, const CImage& to) {
  const auto x = [&](i32 v) { return static_cast<i32>(i64{v} * to.width / from.width); };
  const auto y = [&](i32 v) { return static_cast<i32>(i64{v} * to.height / from.height); };
  return intersection({x(rect.left), y(rect.top), x(rect.right), y(rect.bottom)}, to.bounds());
}

}  // namespace zenk
