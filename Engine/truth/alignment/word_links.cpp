/*
 * Links the words of the true text with the engine's, starting from pairs of lines, and adjusts
 * both lists of words. link_words_in_lines lays the ground by turning the letter chain of a pair
 * into word links. attach_unlinked_words and link_moved_words look only at words still without a
 * link, the one by their linked neighbours, the other by equal text. join_broken_words and
 * split_words_at_tilde change the lists themselves and so number them again. A link is stored with
 * both of its words, and whatever moves it has to change both.
 */
#include "Engine/truth/alignment/word_links.h"

#include <algorithm>
#include <string>
#include <unordered_map>

#include "Engine/truth/alignment/letter_chain.h"
#include "Engine/truth/texts/gt_page.h"

namespace zenk {

namespace {

// For each letter of a page its word, or for a separator the one behind it.
std::vector<i32> words_of_letters(const DIFF_PAGE& page, const DIFF_ITEMS& words) {
  // With words at 0 to 3 and 4 to 7, the space at 3 belongs to word 1. Letters behind the last
  // word get the last one. Without words every entry is 0, which is then no valid index.
  std::vector<i32> places(page.letters.size());
  std::size_t next = 0;
  for (std::size_t i = 0; i < places.size(); ++i) {
    while (next + 1 < words.size() && words[next]->range.end <= static_cast<i32>(i)) ++next;
    places[i] = static_cast<i32>(next);
  }
  return places;
}

// Removes one direction only; the partner's own link stays until the caller deals with it.
void remove_link(DIFF_ITEM& item, const DIFF_ITEM& partner) {
  std::erase_if(item.links, [&](const DIFF_LINK& link) { return link.partner == &partner; });
}

// `gone` has to follow the order of `items`: only its next entry is compared, and one out of order
// would hold up all behind it.
void drop_items(DIFF_ITEMS& items, const std::vector<const DIFF_ITEM*>& gone) {
  std::size_t next = 0;
  // `++next` is never 0 here, so it counts on and answers true at once.
  std::erase_if(items, [&](const auto& item) { return next < gone.size() && item.get() == gone[next] && ++next; });
  number_items(items);
}

}  // namespace

// The pairs are passed through once, so they and the words have to stand in the order of the true
// text.
void link_words_in_lines(const WORD_SIDES& sides, std::span<const DIFF_LINK> pairs) {
  // Without engine words the places looked up below would point into an empty list.
  if (sides.engine_items.empty()) return;
  const std::vector<i32> engine_words = words_of_letters(sides.engine_page, sides.engine_items);
  std::size_t next = 0;
  const DIFF_LINK* pair = nullptr;
  LETTER_CHAIN chain;
  for (const auto& word : sides.gt_items) {
    // Words of the same pair share one chain, which is scored only when the pair changes.
    if (!pair || !pair->range.overlaps(word->range)) {
      while (next < pairs.size() && pairs[next].range.end <= word->range.first) ++next;
      const bool found = next < pairs.size() && pairs[next].range.overlaps(word->range);
      pair = found ? &pairs[next] : nullptr;
      if (!pair) continue;
      chain = chain_score_items(sides.gt_page, pair->range, sides.engine_page, pair->partner_range);
    }
    // Finds the first link that ends behind the word's first letter: for a word from 10 to 14, one
    // ending at 10 is passed over and one ending at 11 is taken.
    auto link =
        std::ranges::lower_bound(chain.links, word->range.first + 1, {}, [](const CHAIN_LINK& l) { return l.gt.end; });
    for (; link != chain.links.end() && link->gt.first < word->range.end; ++link) {
      // A space agrees with a space, and no word with it.
      if (is_separator(letter_at(sides.gt_page, link->gt.first).code)) continue;
      DIFF_ITEM& partner = *sides.engine_items[engine_words[link->engine.first]];
      // If "today" was read as "to day", it gets two links, "to" with the first word and "day"
      // with the second. Further letters of a known partner only move the end of its range.
      const auto known = std::ranges::find(word->links, &partner, &DIFF_LINK::partner);
      if (known == word->links.end())
        link_words(*word, partner, link->gt);
      else
        known->range.end = link->gt.end;
    }
  }
}

void attach_unlinked_words(const WORD_SIDES& sides) {
  const DIFF_ITEMS& engine = sides.engine_items;
  // The whole word is the range, since no letters have been compared.
  const auto attach = [](DIFF_ITEM& word, DIFF_ITEM& partner) { link_words(word, partner, word.range); };
  for (const auto& word : sides.gt_items) {
    if (!word->links.empty()) continue;
    const DIFF_ITEM* before = item_at(sides.gt_items, word->place - 1);
    const DIFF_ITEM* after = item_at(sides.gt_items, word->place + 1);
    DIFF_ITEM* found = nullptr;
    if (before) {
      for (const DIFF_LINK& link : before->links) {
        DIFF_ITEM* next = item_at(engine, link.partner->place + 1);
        if (!next || !next->links.empty()) continue;
        const DIFF_ITEM* behind = item_at(engine, next->place + 1);
        // What follows must agree too: of A B C against A X C, B gets X. At the end of the text
        // both sides have to end together. Two unlinked words in a row stay unlinked.
        if (behind ? after && is_linked(*behind, *after) : !after) {
          found = next;
          break;
        }
      }
    } else if (after) {
      // With no word in front, the follower has to be linked with the engine's second word; then
      // first goes with first.
      for (const DIFF_LINK& link : after->links)
        if (link.partner->place == 1 && engine.front()->links.empty()) found = engine.front().get();
    }
    if (found) attach(*word, *found);
  }
}

void join_broken_words(const WORD_SIDES& sides) {
  std::vector<const DIFF_ITEM*> gone_engine, gone_gt;
  const auto ends_line = [](const DIFF_PAGE& page, const DIFF_ITEM& item) {
    return item.range.end < page.count() && letter_at(page, item.range.end).code == LINE_BREAK;
  };
  for (std::size_t i = 0; i + 1 < sides.engine_items.size(); ++i) {
    DIFF_ITEM &a = *sides.engine_items[i], &b = *sides.engine_items[i + 1];
    const WORD_ALT* reading = letter_at(sides.engine_page, a.range.end - 1).word;
    // The same reading on both sides of the gap means that the engine took the two pieces for one
    // word.
    const bool is_one_word = reading && reading == letter_at(sides.engine_page, b.range.first).word;
    if (!is_one_word || !ends_line(sides.engine_page, a) || a.links.size() != 1 || b.links.size() != 1) continue;
    DIFF_ITEM &gt_a = *a.links.front().partner, &gt_b = *b.links.front().partner;
    // The truth has to be broken in the same way: two adjacent words with one link each, the first
    // at the end of a line.
    const bool alike = gt_b.place == gt_a.place + 1 && gt_a.links.size() == 1 && gt_b.links.size() == 1;
    if (!alike || !ends_line(sides.gt_page, gt_a)) continue;
    const auto grow = [](DIFF_ITEM& item, const DIFF_ITEM& by) {
      item.box |= by.box;
      item.partner_box |= by.partner_box;
      item.range.end = by.range.end;
    };
    // The joined range runs across the line break, which now lies inside the word.
    grow(a, b);
    grow(gt_a, gt_b);
    // The link stands in both words with its sides exchanged, so four ranges have to change
    // together.
    a.links.front().range = gt_a.links.front().partner_range = a.range;
    gt_a.links.front().range = a.links.front().partner_range = gt_a.range;
    gone_engine.push_back(&b);
    gone_gt.push_back(&gt_b);
    // The second piece is about to be dropped and must not begin another pair.
    ++i;
  }
  // Collected in the engine's order, but drop_items needs that of the true words. Sorting comes
  // before any dropping, which numbers the items anew.
  std::ranges::sort(gone_gt, {}, &DIFF_ITEM::place);
  drop_items(sides.engine_items, gone_engine);
  drop_items(sides.gt_items, gone_gt);
}

void split_words_at_tilde(const WORD_SIDES& sides) {
  DIFF_ITEMS words;
  for (auto& entry : sides.gt_items) {
    // The old list holds empty pointers from here until it is replaced at the end.
    words.push_back(std::move(entry));
    DIFF_ITEM& word = *words.back();
    for (std::size_t k = 1; k < word.links.size(); ++k) {
      i32 tilde = word.links[k - 1].range.end;
      const i32 next = word.links[k].range.first;
      while (tilde < next && letter_at(sides.gt_page, tilde).code != ANY_TEXT) ++tilde;
      // Take "ab~cd" from 10 to 15 with links at 10 to 12 and 13 to 15: the tilde is at 12, the
      // word becomes 10 to 12 and the rest 13 to 15. The tilde belongs to neither.
      if (tilde >= next) continue;
      auto rest = std::make_unique<DIFF_ITEM>();
      rest->number = word.number;
      rest->range = {tilde + 1, word.range.end};
      for (i32 i = rest->range.first; i < rest->range.end; ++i) rest->box |= letter_at(sides.gt_page, i).box;
      word.range.end = tilde;
      for (std::size_t i = k; i < word.links.size(); ++i) {
        DIFF_ITEM& partner = *word.links[i].partner;
        // The partner has to forget the old word first, or it would stay linked with the left part
        // as well.
        remove_link(partner, word);
        link_words(*rest, partner, word.links[i].range);
      }
      // Cut only after the loop, which still reads these links.
      word.links.resize(k);
      words.push_back(std::move(rest));
      break;
    }
  }
  sides.gt_items = std::move(words);
  number_items(sides.gt_items);
}

void link_moved_words(const WORD_SIDES& sides) {
  struct PLACES {
    DIFF_ITEM* item[2] = {};
    i32 count[2] = {};
  };
  // A text is linked only if it is left over exactly once on both sides; otherwise it would be
  // open which words belong together. The order of the map therefore does not matter.
  std::unordered_map<std::u16string, PLACES> left_over;
  const auto collect = [&](const DIFF_PAGE& page, const DIFF_ITEMS& items, int side) {
    for (const auto& item : items) {
      if (!item->links.empty() || item->range.length() < 2) continue;
      PLACES& places = left_over[letter_range_text(page, item->range.first, item->range.end)];
      // A repeated text overwrites the item, but its count then rules it out.
      places.item[side] = item.get();
      ++places.count[side];
    }
  };
  collect(sides.gt_page, sides.gt_items, 0);
  collect(sides.engine_page, sides.engine_items, 1);
  for (const auto& [text, places] : left_over)
    if (places.count[0] == 1 && places.count[1] == 1)
      link_words(*places.item[0], *places.item[1], places.item[0]->range);
}

}  // namespace zenk
