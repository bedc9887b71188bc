// Counts what differs between two lists of items, by cause.
//
// Linked items form groups: a pair, a split, a join, or a tangle of several on both sides. A class derived from this
// one judges each group, and adds counters of its own. Totals are held as negative numbers and errors as positive ones;
// the summary prints both without their sign.
#pragma once

#include <span>
#include <string>
#include <vector>

#include "Engine/truth/texts/diff_items.h"
#include "host/base/geometry.h"
#include "host/base/types.h"

namespace zenk {

class MANWIN;
struct DIFF_PAGE;

// The counters that all classes share. Only the first three mean the same in a class without segmentation.
enum COMMON_COUNTER : i32 {
  COUNT_OK,
  COUNT_GT_TOTAL,
  COUNT_MATCH_TOTAL,  // errors inside pairs
  COUNT_ADD,
  COUNT_DROP,
  COUNT_SPLIT_IN,
  COUNT_SPLIT_OUT,
  COUNT_JOIN_IN,
  COUNT_JOIN_OUT,
  COUNT_MISCLV_IN,  // tangles
  COUNT_MISCLV_OUT,
  COUNT_MISCLV_GRP,
  COUNT_SEG_TOTAL,
  COUNT_ERR_TOTAL,
  SEGMENTATION_COUNTERS,
};
inline constexpr i32 PAIR_COUNTERS = 3;

struct COUNTER_TABLE {
  std::span<u8> enabled;  // errors of the others are not shown
  std::span<const i32> counts;
  std::span<const char* const> names;
};

class ERR_COUNT {
 public:
  virtual ~ERR_COUNT() = default;
  ERR_COUNT(const ERR_COUNT&) = delete;
  ERR_COUNT& operator=(const ERR_COUNT&) = delete;

  // Works on copies of the items, which carry their links.
  virtual void compare(const DIFF_PAGE& gt_page, const DIFF_PAGE& engine_page, const DIFF_ITEMS& gt_items,
                       const DIFF_ITEMS& engine_items);
  // Outlines the errors in both windows; the second one, with the true text, may be null.
  virtual void display(MANWIN& window, MANWIN* gt_window) const;

  std::string counts_text() const;  // a tab and a number for each counter
  std::string names_text() const;
  COUNTER_TABLE counter_table() { return {enabled_, counts_, names_}; }
  i32 count(i32 counter) const { return counts_[counter]; }
  i32 error_count() const;
  // Shows the surroundings of an error and says what it is; empty without such an error.
  std::string show_error(i32 index, MANWIN& window, MANWIN* gt_window) const;

  const DIFF_ITEMS& gt_items() const { return gt_items_; }
  const DIFF_ITEMS& engine_items() const { return engine_items_; }
  const std::vector<DIFF_ITEM*>& gt_errors() const { return gt_errors_; }

 protected:
  ERR_COUNT(std::span<const char* const> names, i32 common_counters);

  // True: explained, and no error of this class. Of a split, join or tangle the partner may be null.
  virtual bool check_match(DIFF_ITEM* gt_item, DIFF_ITEM& engine_item);
  virtual bool check_added(DIFF_ITEM&) { return false; }
  virtual bool check_dropped(DIFF_ITEM&) { return false; }
  virtual bool check_join(DIFF_ITEM&) { return false; }
  virtual bool check_split(DIFF_ITEM&) { return false; }

  void compare_own_items(const DIFF_PAGE& gt_page, const DIFF_PAGE& engine_page);
  i32& counter(i32 i) { return counts_[i]; }
  bool is_enabled(i32 i) const { return i >= 0 && i < static_cast<i32>(enabled_.size()) && enabled_[i]; }
  static void mark(DIFF_ITEM& gt_item, DIFF_ITEM& engine_item, i32 state, i32 error);  // with all their partners

  const DIFF_PAGE* gt_page_ = nullptr;
  const DIFF_PAGE* engine_page_ = nullptr;
  DIFF_ITEMS gt_items_, engine_items_;
  std::vector<DIFF_ITEM*> gt_errors_, engine_errors_;

 private:
  void match_items();
  void count_errors();
  std::vector<const DIFF_ITEM*> shown_errors() const;

  const std::span<const char* const> names_;
  const i32 common_counters_;
  std::vector<i32> counts_;
  std::vector<u8> enabled_;
};

}  // namespace zenk
