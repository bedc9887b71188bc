/*
 * Compares linked words in two further respects: the style of their letters and their order on the
 * page. DIFF_ATTR walks both words of a pair letter by letter and counts the first difference of
 * style. DIFF_ZONE follows the true words in order and checks that their partners do not jump
 * backwards among the read letters. Totals in both run below zero, while the counters of single
 * styles run upwards.
 */
#include "Engine/truth/differences/diff_classes.h"

#include "Engine/truth/texts/gt_page.h"

namespace zenk {

namespace {

// The position is the number of the counter. From 3 on, names stand in pairs of added and dropped,
// and STYLES refers to them by these numbers.
constexpr const char* ATTRIBUTE_NAMES[] = {
    "a_ok",         "a_gttotal",    "a_matchtotal", "a_bold_add",   "a_bold_drop",  "a_italic_add", "a_italic_drop",
    "a_under_add",  "a_under_drop", "a_serif_add",  "a_serif_drop", "a_prop_add",   "a_prop_drop",  "a_small_add",
    "a_small_drop", "a_sub_add",    "a_sub_drop",   "a_super_add",  "a_super_drop", "a_drop_add",   "a_drop_drop",
    "a_inv_add",    "a_inv_drop",   "a_strike_add", "a_strike_drop"};
constexpr const char* ZONE_NAMES[] = {"z_ok", "z_gttotal", "z_matchtotal"};

// In the order in which differences are looked for. A style without an opposite bit is absent when its bit is not set.
struct STYLE {
  u16 on, off;
  i32 added;  // the counter; the next one counts those that were dropped
};
constexpr STYLE STYLES[] = {
    {LETTER_BOLD, LETTER_REGULAR, 3},
    {LETTER_ITALIC, LETTER_UPRIGHT, 5},
    {LETTER_UNDERLINED, 0, 7},
    {LETTER_SERIF, LETTER_SANS_SERIF, 9},
    {LETTER_PROPORTIONAL, LETTER_FIXED_PITCH, 11},
    {LETTER_SMALL_CAPITAL, 0, 13},
    {0x800, 0, 15},   // lowered
    {0x1000, 0, 17},  // raised
    {0x2000, 0, 19},  // an initial
    {0x8000, 0, 21},  // light on dark
    {0x400, 0, 23},   // struck through
};

// The counter of the first difference, 0 when there is none.
i32 style_difference(u16 truth, u16 read) {
  // Yields the counter itself: bold in the truth and regular in the reading gives 4, a_bold_drop,
  // and the reverse gives 3, a_bold_add. Where a style has an opposite bit and one side has
  // neither, that side counts as unknown and gives no difference.
  if (truth == 0 || truth == read) return 0;  // plain text knows nothing of type
  for (const STYLE& style : STYLES) {
    const auto has = [&](u16 word) { return (word & style.on) != 0; };
    const auto lacks = [&](u16 word) { return style.off ? (word & style.off) != 0 : !has(word); };
    if (has(truth) && lacks(read)) return style.added + 1;
    if (lacks(truth) && has(read)) return style.added;
  }
  return 0;
}

}  // namespace

DIFF_ATTR::DIFF_ATTR() : ERR_COUNT(ATTRIBUTE_NAMES, PAIR_COUNTERS) {}

bool DIFF_ATTR::check_match(DIFF_ITEM* gt_item, DIFF_ITEM& engine_item) {
  if (!gt_item || gt_item->state != DIFF_ITEM::PAIR) return false;
  i32 error = 0;
  i32 read = engine_item.range.first;
  const auto letter_of = [](const DIFF_PAGE& page, i32 i) -> const GT_LETTER& { return page.letters[i]; };
  // Ends at the first difference, so a word counts under one style at most, even when several
  // differ.
  for (i32 i = gt_item->range.first; i < gt_item->range.end && read < engine_item.range.end && !error; ++i) {
    // A run of these codes in the truth stands for any read letters. With such a code between "a"
    // and "b", and "axyb" read, the reading skips "x" and "y" and goes on at "b". At the end of
    // the true word the rest is accepted as it is.
    if (letter_of(*gt_page_, i).code == ANY_TEXT) {
      while (i + 1 < gt_item->range.end && letter_of(*gt_page_, i + 1).code == ANY_TEXT) ++i;
      if (i + 1 == gt_item->range.end) break;
      const u16 next = letter_of(*gt_page_, i + 1).code;
      while (read < engine_item.range.end && letter_of(*engine_page_, read).code != next) ++read;
      continue;
    }
    error = style_difference(letter_of(*gt_page_, i).style, letter_of(*engine_page_, read++).style);
  }
  if (error) {
    // The pair leaves the counter of its style raised by one and the total of mismatches lowered
    // by one.
    ++counter(error);
    --counter(COUNT_MATCH_TOTAL);
  }
  mark(*gt_item, engine_item, error ? DIFF_ITEM::PAIR : DIFF_ITEM::RIGHT, error);
  return !error;
}

DIFF_ZONE::DIFF_ZONE() : ERR_COUNT(ZONE_NAMES, PAIR_COUNTERS) {}

void DIFF_ZONE::compare(const DIFF_PAGE& gt_page, const DIFF_PAGE& engine_page, const DIFF_ITEMS& gt_items,
                        const DIFF_ITEMS& engine_items) {
  copy_items(gt_items, engine_items, gt_items_, engine_items_);
  gt_page_ = &gt_page;
  engine_page_ = &engine_page;
  gt_errors_.clear();
  engine_errors_.clear();
  for (i32 i = 0; i < PAIR_COUNTERS; ++i) counter(i) = 0;
  // The total is kept negative, like the counts of right and misplaced words below.
  counter(COUNT_GT_TOTAL) = -static_cast<i32>(gt_items_.size());
  for (const auto& item : engine_items_) item->state = DIFF_ITEM::ALONE, item->error = COUNT_OK;

  i32 previous = 0;
  for (const auto& item : gt_items_) {
    item->state = DIFF_ITEM::ALONE;
    if (item->links.empty()) continue;
    const i32 first = item->links.front().partner->range.first;
    // Equal places are in order too, as when two true words were read as one and share their
    // partner.
    if (first >= previous) {
      --counter(COUNT_OK);
      item->state = DIFF_ITEM::RIGHT;
    } else {
      --counter(COUNT_MATCH_TOTAL);
      item->state = DIFF_ITEM::PAIR, item->error = COUNT_MATCH_TOTAL;
      gt_errors_.push_back(item.get());
      for (const DIFF_LINK& link : item->links) {
        link.partner->state = DIFF_ITEM::PAIR, link.partner->error = COUNT_MATCH_TOTAL;
        engine_errors_.push_back(link.partner);
      }
    }
    // Moves on after a misplaced word as well: with partners at 0, 10, 5 and 7 only the third is
    // wrong, since 7 is measured against 5.
    previous = first;
  }
}

}  // namespace zenk
