/*
 * Runs one comparison of two pages and hands its results out by class. gt_diff_run has to come
 * first: it stores both pages, aligns their words, and gives the linked words to each class that
 * compares words. The windows and counters then go through the one class that gt_diff_select has
 * chosen, whereas the summaries take in every class that applies.
 */
#include "Engine/truth/differences/diff_all.h"

#include <ctime>

#include "Engine/truth/alignment/align_pages.h"
#include "Engine/truth/differences/diff_display.h"
#include "host/image/debug_window.h"

namespace zenk {

// The kind is a plain number from the caller, so unknown values end at null just like NO_CLASS,
// and the callers here test for it.
ERR_COUNT* DIFF_ALL::selected() {
  switch (kind) {
    case ZONES:
      return &zone;
    case WORDS:
      return &str;
    case ATTRIBUTES:
      return &attr;
    case LETTERS:
      return &grp;
    case CUTS:
      return &chop;
    default:
      return nullptr;
  }
}

void gt_diff_run(DIFF_ALL& set, DIFF_PAGE& gt_page, DIFF_PAGE& engine_page) {
  // Both pages must be set before has_outlines is asked, as it looks into them.
  set.gt_page = &gt_page;
  set.engine_page = &engine_page;
  // Taken before the alignment, so that the start handed to compare_timed covers that work as
  // well.
  const i64 start = std::clock();
  diffall_align(gt_page, engine_page, set.gt_items, set.engine_items);
  if (set.has_outlines()) {
    set.grp.group_compare(gt_page, engine_page, gt_page.regions, engine_page.regions);
    set.chop.chop_compare(gt_page, engine_page, gt_page.regions, engine_page.regions);
  }
  set.attr.compare(gt_page, engine_page, set.gt_items, set.engine_items);
  set.str.compare_timed(gt_page, engine_page, set.gt_items, set.engine_items, start);
  set.zone.compare(gt_page, engine_page, set.gt_items, set.engine_items);
}

void gt_diff_select(DIFF_ALL& set, u32 kind) { set.kind = kind; }

COUNTER_TABLE gt_diff_counters(DIFF_ALL& set) {
  ERR_COUNT* selected = set.selected();
  return selected ? selected->counter_table() : COUNTER_TABLE{};
}

i32 gt_diff_error_count(DIFF_ALL& set) {
  const ERR_COUNT* selected = set.selected();
  return selected ? selected->error_count() : 0;
}

void gt_diff_display(DIFF_ALL& set, MANWIN& engine_window, MANWIN* gt_window) {
  if (!set.gt_page || !set.engine_page) return;
  if (gt_window) gt_window->clear();
  // Without a layout the engine window is neither cleared nor given texts; differences are still
  // drawn on it.
  if (set.engine_page->laid_out) {
    engine_window.clear();
    draw_item_texts(*set.engine_page, engine_window, set.engine_items);
  }
  if (gt_window) draw_item_texts(*set.gt_page, *gt_window, set.gt_items);
  if (const ERR_COUNT* selected = set.selected()) selected->display(engine_window, gt_window);
}

std::string gt_diff_next_error(DIFF_ALL& set, i32 index, MANWIN& engine_window, MANWIN* gt_window) {
  const ERR_COUNT* selected = set.selected();
  return selected ? selected->show_error(index, engine_window, gt_window) : std::string();
}

std::string diffall_summary(const DIFF_ALL& set) {
  // The names below are strung together in the same order and under the same condition; a change
  // to one needs the same change to the other, or columns and names no longer match.
  std::string text = set.str.counts_text() + set.attr.counts_text() + set.zone.counts_text();
  if (set.has_outlines()) text += set.grp.counts_text() + set.chop.counts_text();
  return text;
}

std::string diffall_summary_names(const DIFF_ALL& set) {
  std::string text = set.str.names_text() + set.attr.names_text() + set.zone.names_text();
  if (set.has_outlines()) text += set.grp.names_text() + set.chop.names_text();
  return text;
}

}  // namespace zenk
