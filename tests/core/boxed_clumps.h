// A region with a clump for each of some boxes, to lay out neighbourhoods by hand. Their outlines are rectangles.
#pragma once

#include <vector>

#include "Core/ocrclass/outlines/image_outlines.h"
#include "Core/ocrclass/records/chain_outline.h"
#include "Core/ocrclass/records/clump.h"
#include "Core/ocrclass/records/region.h"

namespace zenk {

struct BOXED_CLUMPS {
  POLY_LIST tree;
  POLY_REGN& region;
  std::vector<CLUMP*> clumps;  // in the order of the boxes

  explicit BOXED_CLUMPS(const std::vector<I2BOX>& boxes, i32 width = 1000, i32 height = 1000)
      : region(region_from_box(width, height, tree)) {
    for (const I2BOX& box : boxes) add(box);
  }

  CLUMP& add(const I2BOX& box) {
    std::vector<u8> codes;  // counter-clockwise from the upper left corner
    for (const auto& [code, length] :
         {std::pair(3, box.height()), {0, box.width()}, {1, box.height()}, {2, box.width()}})
      codes.insert(codes.end(), static_cast<std::size_t>(length), static_cast<u8>(code));
    auto* outline = new POLY_STEP;
    region.children.append_at_end(outline);
    outline->parent = &region;
    outline_set_chain(*outline, box.top_left(), codes);
    outline->parent = &region;
    poly_set_flag(*outline, POLY_CLUMP);
    clumps.push_back(clump_from_outline(*outline).release());
    region.clumps.append_at_end(clumps.back());
    return *clumps.back();
  }
};

}  // namespace zenk
