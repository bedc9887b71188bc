// One comparison of a recognised page with its true text: both sides aligned, and every class of differences.
#pragma once

#include "Engine/truth/differences/diff_classes.h"
#include "Engine/truth/differences/diff_groups.h"
#include "Engine/truth/differences/diff_str.h"
#include "Engine/truth/differences/err_count.h"
#include "Engine/truth/texts/diff_items.h"
#include "Engine/truth/texts/gt_page.h"

namespace zenk {

class MANWIN;

struct DIFF_ALL {
  enum KIND : u32 {
    NO_CLASS = 0,
    ZONES = 2,
    WORDS = 3,
    ATTRIBUTES = 4,
    LETTERS = 5,
    CUTS = 6
  };  // what the windows show

  u32 kind = NO_CLASS;
  DIFF_PAGE* gt_page = nullptr;  // the caller's, who keeps them as long as the comparison is looked at
  DIFF_PAGE* engine_page = nullptr;
  DIFF_ITEMS gt_items, engine_items;  // the words of both, with their links
  DIFF_ZONE zone;
  DIFF_STR str;
  DIFF_ATTR attr;
  // Only of two pages with outlines.
  DIFF_GRP grp;
  DIFF_CHOP chop;

  ERR_COUNT* selected();  // null when no class is
  bool has_outlines() const { return gt_page && !gt_page->regions.empty() && !engine_page->regions.empty(); }
};

void gt_diff_run(DIFF_ALL& set, DIFF_PAGE& gt_page, DIFF_PAGE& engine_page);
void gt_diff_select(DIFF_ALL& set, u32 kind);
COUNTER_TABLE gt_diff_counters(DIFF_ALL& set);  // empty when no class is selected; so below
i32 gt_diff_error_count(DIFF_ALL& set);
void gt_diff_display(DIFF_ALL& set, MANWIN& engine_window, MANWIN* gt_window);
std::string gt_diff_next_error(DIFF_ALL& set, i32 index, MANWIN& engine_window, MANWIN* gt_window);

// All counters of a comparison in one line, each with a tab before it; those of letters and cuts only when both pages
// have outlines. And their names.
std::string diffall_summary(const DIFF_ALL& set);
std::string diffall_summary_names(const DIFF_ALL& set);

}  // namespace zenk
