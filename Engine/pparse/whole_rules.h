// The rules that a 1-bit page shows as a whole, and what is left of its outlines without them.
//
// A table with text on its rules is one outline of thousands of bends. It is much less work to follow the few rules
// through the image, and to trace what is left, than to tell the rules from the letters by the bends.
#pragma once

#include <vector>

#include "Core/ocrclass/chain_outline.h"
#include "Core/ocrclass/owned_list.h"
#include "Core/ocrclass/zone_part.h"
#include "Engine/pparse/rule_eraser.h"
#include "Engine/pparse/rule_map.h"
#include "host/image.h"

namespace zenk {

class WHOLE_RULES {
 public:
  explicit WHOLE_RULES(const PIXELS& page);

  bool empty() const { return rules_.empty(); }
  // Whether ink of a rule lies in the box.
  bool touch(const I2BOX& box) const;
  // Whether one of them runs through the box and goes on beyond it.
  bool go_on_beyond(const I2BOX& box);
  // Notes an outline with its holes, which is not needed any more then.
  void add(const POLY_STEP& outline);
  // What is left of the outlines that were added, as new ones, with the content of their holes, and the rules that ran
  // through them with theirs.
  void take_out(POLY_LIST& content, POLY_LIST& rest, OWNED_DLIST<ZONE_PART>& rules, POLY_LIST& rule_outlines);

 private:
  static constexpr i32 CELL_WIDTH = 64, CELL_HEIGHT = 16;  // pixels

  bool runs_through_added(const ZONE_PART& rule) const;

  const PIXELS& page_;
  PIXELS added_;  // the ink of the outlines
  I2BOX area_;    // around them
  RULE_ERASER eraser_;
  struct RULE {
    std::unique_ptr<ZONE_PART> line;  // null when it was given away
    POLY_LIST outlines;
  };
  std::vector<RULE> rules_;
  RULE_MAP map_;           // of those that are still here
  std::vector<u8> cells_;  // whether there is ink of rules
  i32 cells_wide_ = 0;
};

}  // namespace zenk
