// The outlines of pixels in a rule's strip: one for each piece, without a look at the rest of the page.
#pragma once

#include <span>
#include <vector>

#include "Core/ocrclass/records/outline_node.h"
#include "Engine/pparse/rules/rule_strip.h"

namespace zenk {

class STRIP_OUTLINES {
 public:
  // Appends the outlines of the set pixels, given as words in the order of the strip's own. A piece is one run of
  // pixels at each of its places: where a place has more, each of the others is a piece by itself.
  void append(const RULE_STRIP& strip, std::span<const u64> pixels, POLY_LIST& outlines);

 private:
  struct RUN {
    i32 from = 0, to = 0;  // pixels across
  };
  struct CORNER {
    i32 place = 0;  // from here on
    RUN run;
  };
  using PIECE = std::vector<CORNER>;

  void go_on(i32 place, std::span<const RUN> runs, POLY_LIST& outlines);
  void finish(PIECE& piece, i32 end, POLY_LIST& outlines);

  bool is_row_ = true;
  i32 first_ = 0;
  std::vector<PIECE> open_, next_, spare_;
  std::vector<RUN> runs_;
  std::vector<u64> before_;  // of each layer, the last place
  std::vector<u8> codes_;
};

}  // namespace zenk
