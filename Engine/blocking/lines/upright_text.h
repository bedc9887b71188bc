// Text that runs up or down the page, turned upright.
//
// Lines are made, and letters read, as if all text ran across. So each region of vertical text is turned by itself,
// with all that it owns, and turned back when its lines, or its words, are there. In between it lies in a place where
// nobody else looks for it.
#pragma once

#include <span>
#include <vector>

#include "Core/ocrclass/records/region.h"
#include "host/base/geometry.h"

namespace zenk {

// Turns what blocking keeps of a region's lines, for those who turn the region itself by a quarter.
void turn_blocking_clumps(POLY_REGN& region, I2COORD page, bool to_right);

// Takes the regions of vertical text from some, and keeps them upright as long as it lives. All of them must live as
// long. `page` is the size of their page.
class UprightText {
 public:
  UprightText(std::span<POLY_REGN* const> regions, I2COORD page);
  ~UprightText();
  UprightText(const UprightText&) = delete;
  UprightText& operator=(const UprightText&) = delete;

  const std::vector<POLY_REGN*>& regions() const { return regions_; }

 private:
  std::vector<POLY_REGN*> regions_;
  I2COORD page_;
};

}  // namespace zenk
