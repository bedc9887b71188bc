// The rules that a 1-bit page shows as a whole, and what is left of its outlines without them.
//
// A table with text on its rules is one outline of thousands of bends. It is much less work to follow the few rules
// through the image, and to trace what is left, than to tell the rules from the letters by the bends.
#pragma once

#include <memory>
#include <vector>

#include "Core/ocrclass/base/owned_list.h"
#include "Core/ocrclass/records/chain_outline.h"
#include "Core/ocrclass/records/zone_part.h"
#include "Engine/pparse/rules/rule_eraser.h"
#include "Engine/pparse/rules/rule_map.h"
#include "host/image/image.h"

namespace zenk {

class RULE_REMOVAL {
 public:
  explicit RULE_REMOVAL(const PIXELS& page);

  bool empty() const { return rules_.empty(); }
  // Whether ink of a rule lies in the box.
  bool touch(const I2BOX& box) const;
  // Whether one of them runs through the box and goes on beyond it.
  bool go_on_beyond(const I2BOX& box);

  // Whether nothing but letters is left of an outline without them, as of an open table: a drawing has other lines,
  // too.
  bool leave_letters_alone(const POLY_STEP& outline) const;

  // Notes an outline, with its holes. It is not needed any more then.
  void add(const POLY_STEP& outline);
  // Makes outlines of what is left of those that were added, and puts the content of their holes where it belongs. The
  // rules that ran through them go to the last two lists.
  void take_out(POLY_LIST& content, POLY_LIST& rest, OWNED_DLIST<ZONE_PART>& rules, POLY_LIST& rule_outlines);

 private:
  static constexpr i32 CELL_WIDTH = 64, CELL_HEIGHT = 16;  // pixels
  struct RULE {
    std::unique_ptr<ZONE_PART> line;
    POLY_LIST outlines;  // none any more when they were given away
  };

  void find_inked_cells();
  void fill_added();
  void clear_added();
  i32 places_in_added(const ZONE_PART& rule) const;

  const PIXELS& page_;
  RULE_ERASER eraser_;
  std::vector<RULE> rules_;
  RULE_MAP map_;
  std::vector<u8> cells_;  // whether there is ink of rules
  i32 cells_wide_;
  PIXELS added_;  // the outlines that were added: first their edges, then their ink
  PIXELS view_;   // on the area around them
  I2BOX area_;    // which begins with a byte
};

}  // namespace zenk
