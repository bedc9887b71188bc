// Compares the letters and cuts of two outline trees: how outlines were put together, and where touching characters
// were divided. Both sides come from the engine, as the page files of an earlier run and the page at hand.
#pragma once

#include <span>

#include "Engine/truth/differences/err_count.h"

namespace zenk {

struct POLY_REGN;
using REGION_SPAN = std::span<POLY_REGN* const>;

// The chosen letters. Two stand for the same when they share ink.
class DIFF_GRP : public ERR_COUNT {
 public:
  // After those that all classes share, in the order of their names.
  enum COUNTER : i32 {
    ADDED_SPACE = SEGMENTATION_COUNTERS,
    DROPPED_SPACE,
    CASE_ONLY,
    MISREAD,
    PITCH,
    INVERSE,
    BOLD,  // this one, SLANT and SERIF are kept for the form of the summary
    UNDERLINE,
    SLANT,
    SERIF,
    CAP_LINE,
    X_LINE,
    BASELINE,
    DESCENDER_LINE,
    COUNTERS,
  };

  DIFF_GRP();
  void group_compare(const DIFF_PAGE& gt_page, const DIFF_PAGE& engine_page, REGION_SPAN gt_regions,
                     REGION_SPAN engine_regions);
  void display(MANWIN& window, MANWIN* gt_window) const override;  // in another colour where both say the same

 protected:
  bool check_match(DIFF_ITEM* gt_item, DIFF_ITEM& engine_item) override;
  bool check_added(DIFF_ITEM& item) override { return check_space(item, ADDED_SPACE); }
  bool check_dropped(DIFF_ITEM& item) override { return check_space(item, DROPPED_SPACE); }

 private:
  bool check_space(DIFF_ITEM& item, i32 space_counter);
};

// The cuts. Two are the same when they cross the same place.
class DIFF_CHOP : public ERR_COUNT {
 public:
  enum COUNTER : i32 { ADDED = SEGMENTATION_COUNTERS, DROPPED, TYPE_CHANGE = SEGMENTATION_COUNTERS + 8, COUNTERS };

  DIFF_CHOP();
  void chop_compare(const DIFF_PAGE& gt_page, const DIFF_PAGE& engine_page, REGION_SPAN gt_regions,
                    REGION_SPAN engine_regions);
  void display(MANWIN& window, MANWIN* gt_window) const override;  // from edge to edge, with the true ones in blue

 protected:
  bool check_match(DIFF_ITEM* gt_item, DIFF_ITEM& engine_item) override;
  bool check_added(DIFF_ITEM& item) override { return check_alone(item, ADDED); }
  bool check_dropped(DIFF_ITEM& item) override { return check_alone(item, DROPPED); }

 private:
  bool check_alone(DIFF_ITEM& item, i32 first_counter);
};

}  // namespace zenk
