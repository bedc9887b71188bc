// Rules that a worn print or a pale scan has broken: they are found as a whole in the image, because their pieces look
// like dashes, corners and letters each by itself.
#pragma once

#include <vector>

#include "Core/ocrclass/chain_outline.h"
#include "Core/ocrclass/owned_list.h"
#include "Core/ocrclass/zone_part.h"
#include "host/image.h"
#include "host/page.h"

namespace zenk {

class WORN_RULES {
 public:
  // The rules of the host page, or those that the image shows when the page has none.
  explicit WORN_RULES(const PIXELS& image);

  const DLIST<ZONE_PART>& rules() const { return rules_; }
  // How an outline belongs to a rule that goes on beyond it.
  enum class PLACE { NONE, ACROSS, PIECE };  // a piece lies wholly on it
  PLACE place_of(const POLY_STEP& outline) const;
  // Whether one rule runs through both points.
  bool join(F4COORD a, F4COORD b) const;

 private:
  void add(const RLINE& line);

  i32 resolution_;
  OWNED_DLIST<ZONE_PART> rules_;
  std::vector<std::vector<const ZONE_PART*>> rows_, columns_;  // horizontal rules by the bands of rows they run through
};

}  // namespace zenk
