// What else two pages can differ in: the type of letters that both read alike, and the order of their text.
#pragma once

#include "Engine/truth/differences/err_count.h"

namespace zenk {

// Bold, italic, underlined ... Of each word the first difference counts.
class DIFF_ATTR : public ERR_COUNT {
 public:
  DIFF_ATTR();

 protected:
  bool check_match(DIFF_ITEM* gt_item, DIFF_ITEM& engine_item) override;
};

// Each step back on the page, in the order of the truth, is an error.
class DIFF_ZONE : public ERR_COUNT {
 public:
  DIFF_ZONE();
  void compare(const DIFF_PAGE& gt_page, const DIFF_PAGE& engine_page, const DIFF_ITEMS& gt_items,
               const DIFF_ITEMS& engine_items) override;
};

}  // namespace zenk
