// Where the rules of a page run, and what of its ink belongs to them.
//
// A worn print or a pale scan breaks rules into dashes, corners and crosses, which look like letters each by itself.
// They are told by the whole rules that they lie on.
#pragma once

#include <vector>

#include "Core/ocrclass/base/owned_list.h"
#include "Core/ocrclass/records/chain_outline.h"
#include "Core/ocrclass/records/zone_part.h"
#include "host/image/image.h"

namespace zenk {

class RULE_MAP {
 public:
  explicit RULE_MAP(const PIXELS& image);
  // The record is referred to, and must not move any more.
  void add(ZONE_PART& rule);

  // How an outline belongs to rules that go on beyond it: one or more run through it, or it is nothing but pieces of
  // them, with all of its holes. Only the former counts when the outline is long enough not to be a letter.
  enum class PLACE { NONE, ACROSS, PIECE };
  PLACE place_of(const POLY_STEP& outline);
  // The same by the box alone, which never tells a piece.
  PLACE place_of(const I2BOX& box);
  // Those that run through what was asked for last.
  const std::vector<ZONE_PART*>& rules() const { return through_; }
  // The rule of the same direction that a line lies on, or null.
  ZONE_PART* rule_under(const ZONE_PART& line) const;
  // Whether an upright stroke reaches from one horizontal rule to another one.
  bool stands_between_rules(const POLY_STEP& stroke) const;

 private:
  bool is_long(const I2BOX& box) const;
  bool is_covered(const POLY_STEP& outline) const;
  bool has_row_near(f32 x, f32 y, f32 thickness) const;

  i32 resolution_;
  std::vector<std::vector<ZONE_PART*>> rows_, columns_;  // horizontal rules by the bands of rows they run through
  // Those that run through the outline asked for last, and all that come close to it.
  std::vector<ZONE_PART*> through_, near_;
};

// Finds the rules that the image shows, each from end to end, and those that only the host page knows.
void find_whole_rules(const PIXELS& image, OWNED_DLIST<ZONE_PART>& rules);

}  // namespace zenk
