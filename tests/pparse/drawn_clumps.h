// A drawn page's outlines as clumps of one region, as they stand before the search for neighbours.
#pragma once

#include <algorithm>

#include "Core/ocrclass/outlines/image_outlines.h"
#include "Core/ocrclass/records/chain_outline.h"
#include "Core/ocrclass/records/clump.h"
#include "Core/ocrclass/records/region.h"
#include "drawn/drawn_page.h"

namespace zenk {

struct DRAWN_CLUMPS {
  PIXELS image;
  POLY_LIST tree;
  POLY_REGN& region;

  explicit DRAWN_CLUMPS(drawn::Drawing& drawing)
      : image(drawing.bw), region(region_from_box(image.x_size(), image.y_size(), tree)) {
    load_outlines_into_tree(image, tree, false);
    for (POLY_BASE* node : region.children) {
      if (std::max(node->box.width(), node->box.height()) > image.x_resolution()) continue;
      poly_set_flag(*node, POLY_CLUMP);
      region.clumps.append_at_end(clump_from_outline(*as_outline(node)).release());
    }
  }
};

}  // namespace zenk
