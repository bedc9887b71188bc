// What is compared: words, lines, letters or cuts of one side, and the links to their partners on the other.
#pragma once

#include <algorithm>
#include <memory>
#include <span>
#include <vector>

#include "host/base/geometry.h"
#include "host/base/types.h"

namespace zenk {

struct DIFF_ITEM;
struct DIFF_PAGE;

// Letters of a page, from `first` up to `end`.
struct LETTER_RANGE {
  i32 first = 0, end = 0;

  i32 length() const { return end - first; }
  bool overlaps(const LETTER_RANGE& other) const { return std::min(end, other.end) > std::max(first, other.first); }
};

struct DIFF_LINK {
  DIFF_ITEM* item = nullptr;
  DIFF_ITEM* partner = nullptr;
  LETTER_RANGE range, partner_range;  // the letters on both sides that the link is about
  i32 type = 0;                       // how well both agree; 0 when nobody has measured it
};

struct DIFF_ITEM {
  enum STATE : i32 {
    ALONE = 0,
    EXPLAINED = 1,  // without partner, and known why
    PAIR = 2,
    RIGHT = 3,   // a pair that agrees
    PIECE = 4,   // one of the several items of a split or join
    WHOLE = 5,   // the single one
    TANGLE = 6,  // of a group with several items on both sides
  };

  I2BOX box;
  I2BOX partner_box;  // where its partners stand on the other page
  LETTER_RANGE range;
  i32 number = 0;  // of a word its line, of a line its block
  i32 place = 0;   // in its list
  std::vector<DIFF_LINK> links;
  i32 state = ALONE;
  i32 error = 0;                 // the counter that it is reported under
  const void* source = nullptr;  // the letter or chop point that it stands for
};

// Items know their place, which number_items() restores after the list has changed.
using DIFF_ITEMS = std::vector<std::unique_ptr<DIFF_ITEM>>;
void number_items(DIFF_ITEMS& items);
inline DIFF_ITEM* item_at(const DIFF_ITEMS& items, i32 place) {
  return place >= 0 && place < static_cast<i32>(items.size()) ? items[place].get() : nullptr;
}
// A copy of both lists whose links lead to the copies.
void copy_items(const DIFF_ITEMS& gt_items, const DIFF_ITEMS& engine_items, DIFF_ITEMS& gt_copy,
                DIFF_ITEMS& engine_copy);

// The words and lines of the letters that are not ALIGNED yet; both lists are emptied first.
void page_words_and_lines(const DIFF_PAGE& page, DIFF_ITEMS& lines, DIFF_ITEMS& words);

// The same whatever is aligned: each run of letters up to a line's end, and up to any blank. They are appended.
void page_line_items(const DIFF_PAGE& page, DIFF_ITEMS& lines);
void page_word_items(const DIFF_PAGE& page, DIFF_ITEMS& words);

// Links two words with each other; `range` are the first one's letters that speak for it.
void link_words(DIFF_ITEM& gt_word, DIFF_ITEM& engine_word, LETTER_RANGE range);
bool is_linked(const DIFF_ITEM& item, const DIFF_ITEM& partner);

// Keeps the links by falling type: all from `threshold` on, and the best one below it.
void link_list_insert_typed(std::vector<DIFF_LINK>& links, const DIFF_LINK& link, i32 threshold);

// Links items whose boxes overlap, unless `same_object` denies it. Of equal boxes each becomes the other's only
// partner. The cost grows with the items times those that share their 64 pixels.
template <class SAME>
void find_partners(DIFF_ITEMS& gt_items, DIFF_ITEMS& engine_items, SAME&& same_object);

// --- Implementation ---

using ITEM_PAIRS = std::vector<std::pair<DIFF_ITEM*, DIFF_ITEM*>>;
ITEM_PAIRS overlapping_items(const DIFF_ITEMS& gt_items, const DIFF_ITEMS& engine_items);
void make_equal_boxes_exclusive(DIFF_ITEMS& items);

template <class SAME>
void find_partners(DIFF_ITEMS& gt_items, DIFF_ITEMS& engine_items, SAME&& same_object) {
  for (const auto& [gt_item, engine_item] : overlapping_items(gt_items, engine_items))
    if (same_object(*gt_item, *engine_item)) link_words(*gt_item, *engine_item, gt_item->range);
  make_equal_boxes_exclusive(gt_items);
  make_equal_boxes_exclusive(engine_items);
}

}  // namespace zenk
