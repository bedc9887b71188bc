// Regions for tests of what walks a page's tree.
#pragma once

#include "Core/ocrclass/records/region.h"

namespace zenk {

inline POLY_REGN& add_region(POLY_BASE& parent, const I2BOX& box, REGION_TYPE type) {
  auto* region = new POLY_REGN;
  vect_set_box(*region, box);
  region->type = type;
  poly_add_child(parent, region);
  return *region;
}

}  // namespace zenk
