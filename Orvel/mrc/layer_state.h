// What the steps of one request for layers work on, and hand to each other.
#pragma once

#include <memory>
#include <vector>

#include "host/image/image.h"
#include "host/page/layers.h"
#include "host/page/page.h"

namespace zenk {

struct LocateOrvelCtx;

// A layer on its way to the host; MrcLayer has the meaning of the members.
struct OwnedLayer {
  std::unique_ptr<CImage> image, mask;
  tagRECT place;  // in pixels of the colour image
  u32 colour = MRC_NO_SINGLE_COLOUR;
  LAYER_KIND kind = LAYER_KIND_BACKGROUND;
};

struct MrcClass {
  const LocateOrvelCtx& context;  // of the parsed page
  const CImage& colours;          // grey or colour, the page as it looks
  CImage selector;                // text and rules, as large as `colours`; a set bit is ink
  CImage selectorXor;             // ink within text blocks that the selector left out
  std::vector<OwnedLayer> layers;
};

}  // namespace zenk
