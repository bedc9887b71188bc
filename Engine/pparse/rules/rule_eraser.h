// Takes whole rules out of a page's bitmap, and leaves the letters on them as they were printed.
//
// Letters that stand on a rule, hang from it or cross it are told from the rule by how far the ink reaches beyond the
// two edges that the rule has where it runs alone.
#pragma once

#include <memory>

#include "Core/ocrclass/records/outline_node.h"
#include "Core/ocrclass/records/zone_part.h"
#include "host/image/image.h"

namespace zenk {

class RULE_ERASER {
 public:
  // Works on a copy of the page, which must have 1 bit a pixel and outlive the eraser.
  explicit RULE_ERASER(const PIXELS& page);
  ~RULE_ERASER();

  // The page's ink without the rules taken out so far.
  const PIXELS& rest() const { return rest_; }
  // Appends the outlines of what was taken out, piece by piece along the rule: none when there was no rule after all.
  // Take the horizontal rules first: they keep what upright ones cover.
  void take_out(const ZONE_PART& rule, POLY_LIST& pieces);
  // Puts such pieces back.
  void put_back(const POLY_LIST& pieces);

 private:
  struct WORKSPACE;  // kept from rule to rule

  PIXELS rest_;
  std::unique_ptr<WORKSPACE> work_;
};

}  // namespace zenk
