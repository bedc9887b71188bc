/*
 * Cuts the letters of a page into items, words or lines, and links the items of two pages. Runs of
 * letters between separators become items with their range, number and place. For linking, a grid
 * over the pages finds pairs with overlapping boxes, and link_words notes each pair at both ends.
 * Code that drops a link here must drop its counterpart too. Places must be current before lists
 * are copied, as the copied links are found again through them.
 */
#include "Engine/truth/texts/diff_items.h"

#include <map>

#include "Engine/truth/texts/gt_page.h"

namespace zenk {

void number_items(DIFF_ITEMS& items) {
  for (std::size_t i = 0; i < items.size(); ++i) items[i]->place = static_cast<i32>(i);
}

// The copied links at first still lead to the original partners. Relinking reads a partner's place
// there and takes the copy at that place, so both lists must be copied before either is relinked,
// and the places of the originals must be right.
void copy_items(const DIFF_ITEMS& gt_items, const DIFF_ITEMS& engine_items, DIFF_ITEMS& gt_copy,
                DIFF_ITEMS& engine_copy) {
  const auto copy = [](const DIFF_ITEMS& from, DIFF_ITEMS& to) {
    to.clear();
    for (const auto& item : from) to.push_back(std::make_unique<DIFF_ITEM>(*item));
    number_items(to);
  };
  const auto relink = [](const DIFF_ITEMS& items, const DIFF_ITEMS& partners) {
    for (const auto& item : items)
      for (DIFF_LINK& link : item->links) link.item = item.get(), link.partner = item_at(partners, link.partner->place);
  };
  copy(gt_items, gt_copy);
  copy(engine_items, engine_copy);
  relink(gt_copy, engine_copy);
  relink(engine_copy, gt_copy);
}

// For "a b", LINE_BREAK, "c" the lines are letters 0 to 3 and 4 to 5. The words are 0 to 1 and 2
// to 3 with number 0, and 4 to 5 with number 1.
void page_words_and_lines(const DIFF_PAGE& page, DIFF_ITEMS& lines, DIFF_ITEMS& words) {
  lines.clear();
  words.clear();
  i32 block = 0;
  DIFF_ITEM* line = nullptr;
  DIFF_ITEM* word = nullptr;
  bool after_separator = true;
  for (i32 i = 0; i < page.count(); ++i) {
    const GT_LETTER& letter = page.letters[i];
    const bool aligned = gt_letter_test_flags(letter, GT_LETTER::ALIGNED);
    if (aligned || is_separator(letter.code)) {
      word = nullptr;
      // A single blank ends the word but keeps the line. An aligned letter ends both, so that what
      // is left on either side of it does not grow together.
      if (aligned || after_separator || letter.code != WORD_SPACE) line = nullptr;
      // Breaks count even where they are aligned, so that the number stays that of the block on
      // the page.
      if (letter.code == BLOCK_BREAK) ++block;
      after_separator = is_separator(letter.code);
      continue;
    }
    after_separator = false;
    if (!line) {
      line = lines.emplace_back(std::make_unique<DIFF_ITEM>()).get();
      line->range.first = i;
      line->number = block;
    }
    if (!word) {
      word = words.emplace_back(std::make_unique<DIFF_ITEM>()).get();
      word->range.first = i;
      // The line was made before its first word, so the last line in the list is the one this word
      // is in.
      word->number = static_cast<i32>(lines.size()) - 1;
    }
    word->range.end = line->range.end = i + 1;
    word->box |= letter.box;
  }
  number_items(lines);
  number_items(words);
}

bool is_linked(const DIFF_ITEM& item, const DIFF_ITEM& partner) {
  return std::ranges::any_of(item.links, [&](const DIFF_LINK& link) { return link.partner == &partner; });
}

namespace {

// Calls `take(range, number)` for each run of letters up to a separator that `ends` it; `number` counts the breaks of
// the next stronger kind before it.
template <class ENDS, class COUNTS, class TAKE>
void for_each_run(const DIFF_PAGE& page, ENDS&& ends, COUNTS&& counts, TAKE&& take) {
  // A run is handed over only at the separator behind it. This relies on the BLOCK_BREAK that ends
  // a page; letters without one behind them would not be taken.
  i32 first = 0, number = 0;
  for (i32 i = 0; i < page.count(); ++i) {
    const u16 code = page.letters[i].code;
    if (!ends(code)) continue;
    // A separator right behind another leaves an empty run, which is skipped, though its break
    // still counts.
    if (i > first) take(LETTER_RANGE{first, i}, number);
    first = i + 1;
    number += counts(code);
  }
}

// Sets the place from the length of the list, so a list that was numbered stays so without
// number_items().
void append_item(const DIFF_PAGE& page, LETTER_RANGE range, i32 number, DIFF_ITEMS& items) {
  auto item = std::make_unique<DIFF_ITEM>();
  item->range = range;
  item->number = number;
  item->place = static_cast<i32>(items.size());
  for (i32 i = range.first; i < range.end; ++i) item->box |= page.letters[i].box;
  items.push_back(std::move(item));
}

bool is_line_end(u16 code) { return code == LINE_BREAK || code == BLOCK_BREAK; }

}  // namespace

void page_line_items(const DIFF_PAGE& page, DIFF_ITEMS& lines) {
  for_each_run(
      page, is_line_end, [](u16 code) { return code == BLOCK_BREAK; },
      [&](LETTER_RANGE range, i32 block) { append_item(page, range, block, lines); });
}

// As no two separators stand in a row, the count of line ends is also the index of the word's line
// among those of page_line_items().
void page_word_items(const DIFF_PAGE& page, DIFF_ITEMS& words) {
  for_each_run(page, is_separator, is_line_end,
               [&](LETTER_RANGE range, i32 line) { append_item(page, range, line, words); });
}

// Does not look for an existing link: a second call for the same words adds a second one.
void link_words(DIFF_ITEM& gt_word, DIFF_ITEM& engine_word, LETTER_RANGE range) {
  gt_word.links.push_back({&gt_word, &engine_word, range, engine_word.range});
  engine_word.links.push_back({&engine_word, &gt_word, engine_word.range, range});
  gt_word.partner_box |= engine_word.box;
  engine_word.partner_box |= gt_word.box;
}

// Needs a list that is already sorted. A new link goes behind those of equal type. With threshold
// 50 and types 80, 60, 40, a link of type 45 goes before the 40, which is then dropped.
void link_list_insert_typed(std::vector<DIFF_LINK>& links, const DIFF_LINK& link, i32 threshold) {
  const auto at = std::ranges::find_if(links, [&](const DIFF_LINK& other) { return other.type < link.type; });
  links.insert(at, link);
  const auto below = std::ranges::find_if(links, [&](const DIFF_LINK& other) { return other.type < threshold; });
  if (below != links.end()) links.erase(below + 1, links.end());
}

ITEM_PAIRS overlapping_items(const DIFF_ITEMS& gt_items, const DIFF_ITEMS& engine_items) {
  constexpr i32 CELL = 64;
  const auto for_each_cell = [](const I2BOX& box, auto&& visit) {
    // A box from x 60 to 130 lies in the columns 0, 1 and 2. The row takes the low 16 bits of the
    // key.
    for (i32 y = std::max<i32>(box.y0, 0) / CELL; y <= box.y1 / CELL; ++y)
      for (i32 x = std::max<i32>(box.x0, 0) / CELL; x <= box.x1 / CELL; ++x) visit(x << 16 | y);
  };
  std::map<i32, std::vector<DIFF_ITEM*>> cells;
  for (const auto& item : engine_items) for_each_cell(item->box, [&](i32 cell) { cells[cell].push_back(item.get()); });

  ITEM_PAIRS pairs;
  std::vector<DIFF_ITEM*> found;
  for (const auto& item : gt_items) {
    found.clear();
    for_each_cell(item->box, [&](i32 cell) {
      const auto at = cells.find(cell);
      if (at == cells.end()) return;
      for (DIFF_ITEM* other : at->second)
        if (other->box.overlaps(item->box)) found.push_back(other);
    });
    // An item that shares several cells was found several times. Ordering by left edge and then
    // place brings its repeats together, which unique() needs.
    std::ranges::sort(found, [](const DIFF_ITEM* a, const DIFF_ITEM* b) {
      return std::pair(a->box.x0, a->place) < std::pair(b->box.x0, b->place);
    });
    const auto repeated = std::ranges::unique(found);
    found.erase(repeated.begin(), repeated.end());
    for (DIFF_ITEM* other : found) pairs.emplace_back(item.get(), other);
  }
  return pairs;
}

void make_equal_boxes_exclusive(DIFF_ITEMS& items) {
  const auto keep_only = [](DIFF_ITEM& item, const DIFF_ITEM& partner) {
    std::erase_if(item.links, [&](const DIFF_LINK& link) {
      if (link.partner == &partner) return false;
      // Partners belong to the other page, so this erases from another list than the one being
      // filtered.
      std::erase_if(link.partner->links, [&](const DIFF_LINK& back) { return back.partner == &item; });
      return true;
    });
  };
  for (const auto& item : items) {
    if (item->links.size() < 2) continue;
    const auto equal =
        std::ranges::find_if(item->links, [&](const DIFF_LINK& link) { return link.partner->box == item->box; });
    if (equal == item->links.end()) continue;
    // Taken out before keep_only(), which erases links and makes the iterator invalid.
    DIFF_ITEM* partner = equal->partner;
    // Who has nobody else must not be left alone.
    const bool someone_depends = std::ranges::any_of(item->links, [&](const DIFF_LINK& link) {
      return link.partner->box != item->box && link.partner->links.size() == 1;
    });
    if (someone_depends) continue;
    keep_only(*item, *partner);
    keep_only(*partner, *item);
  }
}

}  // namespace zenk
