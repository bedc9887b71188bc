/*
 * Finds the best chain of matching letters between a range of the true text and one of the
 * recognised page. CHAIN_LETTERS sorts the true letters into buckets by code once, so that several
 * engine ranges can be compared with them. CHAIN_SEARCH then walks along the engine's letters,
 * collects the links that each may have, and hangs them behind the best chain before them, where
 * gaps cost points. The dense search links equal letters and ANY_TEXT alone, and allows no gap on
 * the engine's side.
 */
#include "Engine/truth/alignment/letter_chain.h"

#include <algorithm>
#include <string_view>

#include "Engine/truth/texts/gt_page.h"
#include "host/text/characters.h"

namespace zenk {

namespace {

// Points for a whole link, not for each letter: m for rn brings 6, while r and n read rightly
// bring 20.
enum WEIGHT : i32 { SAME_LETTER = 10, OTHER_CASE = 8, THIN_STROKE = 8, SEVERAL_LETTERS = 6, ANYTHING = 5, ALIKE = 2 };

// What the engine reads for what is printed.
struct CONFUSION {
  std::u16string_view engine, truth;
};
constexpr CONFUSION chain_confusions[] = {
    {u"U", u"ll"}, {u"U", u"li"}, {u"U", u"il"},  {u"a", u"o"},   {u"b", u"h"},  {u"c", u"e"},  {u"cl", u"d"},
    {u"d", u"cl"}, {u"e", u"c"},  {u"f", u"t"},   {u"iii", u"m"}, {u"ii", u"n"}, {u"ii", u"u"}, {u"i", u"l"},
    {u"li", u"h"}, {u"m", u"rn"}, {u"nn", u"rm"}, {u"o,", u"a"},  {u"rn", u"m"}, {u"r", u"T"},  {u"m", u"ra"},
    {u"I", u"l"},  {u"I", u"1"},  {u"1", u"I"},   {u"1", u"l"},   {u"l", u"1"},  {u"l", u"I"},
};

bool is_thin_stroke(char16_t code) { return code == '1' || code == 'I' || code == 'l'; }

i32 weight_of(const CONFUSION& confusion) {
  if (confusion.engine.size() > 1 || confusion.truth.size() > 1) return SEVERAL_LETTERS;
  return is_thin_stroke(confusion.engine[0]) && is_thin_stroke(confusion.truth[0]) ? THIN_STROKE : ALIKE;
}

u16 code_at(const DIFF_PAGE& page, i32 i) { return plain_code(page.letters[i].code); }

bool says(const DIFF_PAGE& page, LETTER_RANGE range, i32 at, std::u16string_view text) {
  if (range.end - at < static_cast<i32>(text.size())) return false;
  for (const char16_t code : text)
    if (code_at(page, at++) != code) return false;
  return true;
}

using LETTER_LINKS = std::vector<CHAIN_LINK>;

// The letters of the truth that the engine's letter `at` may stand for.
void chain_link_letters(const CHAIN_LETTERS& letters, const DIFF_PAGE& page, LETTER_RANGE range, i32 at,
                        LETTER_LINKS& links) {
  const auto link_code = [&](u16 code, i32 weight) {
    // A bucket also holds other codes with the same remainder, hence the second comparison.
    for (const i32 i : letters.bucket(code))
      if (code_at(letters.page, i) == code) links.push_back({{i, i + 1}, {at, at + 1}, weight});
  };
  const u16 code = code_at(page, at);
  link_code(code, SAME_LETTER);
  if (ChrUIsAlpha(code)) {
    const u16 other = ChrUIsUpper(code) ? ChrUConv2Lower(code) : ChrUConv2Upper(code);
    if (other != code) link_code(other, OTHER_CASE);
  }
  for (const CONFUSION& confusion : chain_confusions) {
    if (!says(page, range, at, confusion.engine)) continue;
    for (const i32 i : letters.bucket(confusion.truth[0]))
      if (says(letters.page, letters.range, i, confusion.truth))
        links.push_back({{i, i + static_cast<i32>(confusion.truth.size())},
                         {at, at + static_cast<i32>(confusion.engine.size())},
                         weight_of(confusion)});
  }
}

void chain_link_letters_dense(const CHAIN_LETTERS& letters, const DIFF_PAGE& page, i32 at, LETTER_LINKS& links) {
  const u16 code = code_at(page, at);
  for (const i32 i : letters.bucket(code))
    if (code_at(letters.page, i) == code) links.push_back({{i, i + 1}, {at, at + 1}, SAME_LETTER});
  for (const i32 i : letters.bucket(ANY_TEXT))
    if (code_at(letters.page, i) == ANY_TEXT) links.push_back({{i, i + 1}, {at, at + 1}, ANYTHING});
}

// All chains form a tree: each link knows the one before it.
template <bool DENSE>
class CHAIN_SEARCH {
 public:
  CHAIN_SEARCH(const CHAIN_LETTERS& letters, const DIFF_PAGE& page, LETTER_RANGE range)
      : letters_(letters), page_(page), range_(range), best_(static_cast<std::size_t>(letters.range.length()), NONE) {}

  LETTER_CHAIN run() {
    LETTER_LINKS links;
    for (i32 at = range_.first; at < range_.end; ++at) {
      links.clear();
      if constexpr (DENSE)
        chain_link_letters_dense(letters_, page_, at, links);
      else
        chain_link_letters(letters_, page_, range_, at, links);
      for (const CHAIN_LINK& link : links) extend(link);
    }
    return longest();
  }

 private:
  static constexpr i32 NONE = -1;
  struct NODE {
    CHAIN_LINK link;
    i32 score = 0;
    i32 before = NONE;
    // Set once another link hangs behind this one; the search for the final chain then passes over
    // it.
    bool goes_on = false;
  };

  // Indexed by the first true letter of the chain's last link, also where that link spans several
  // letters.
  i32& best_at(i32 gt_letter) { return best_[gt_letter - letters_.range.first]; }
  NODE& node(i32 i) { return nodes_[i]; }

  // The chain that `link` continues best, or none when it starts one of its own.
  i32 predecessor(const CHAIN_LINK& link, i32& gain) {
    const i32 at = link.engine.first;
    i32 found = NONE;
    gain = 0;
    for (i32 i = link.gt.first - 1, passed = 0; i >= letters_.range.first; --i, ++passed) {
      // From here on no chain can gain more.
      if (top_ - passed < 0 || (found != NONE && top_ - passed < gain)) break;
      if (const i32 chain = best_at(i); chain != NONE) {
        const NODE& last = node(chain);
        // Links stand in order on both sides, so the last one is the only one that may overlap.
        const bool follows = last.link.gt.end <= link.gt.first && last.link.engine.end <= at;
        if (follows && (!DENSE || last.link.engine.end == at)) {
          // The cost is the longer of the two gaps. A chain of 30 that ends with true letter 6 and
          // engine letter 5 loses 3 before a link of true letter 10 to engine letter 7: true
          // letters 7 to 9 are skipped, but engine letter 6 alone. So 27 is left.
          const i32 value = last.score - (DENSE ? passed : std::max(passed, at - last.link.engine.end));
          // Of equal ones that with fewer gaps: a lost word is one gap, not letters here and there.
          if (found == NONE || value > gain || (value == gain && last.score > node(found).score))
            found = chain, gain = value;
        }
      }
      // In a dense search a gap may cross ANY_TEXT and nothing else, at one point each.
      if (DENSE && code_at(letters_.page, i) != ANY_TEXT) break;
    }
    // A chain that the gap has brought below 0 would only cost points, so the link starts afresh;
    // one worth 0 is still continued.
    if (gain < 0) found = NONE;
    if (found == NONE) gain = 0;
    return found;
  }

  void extend(const CHAIN_LINK& link) {
    i32 gain = 0;
    const i32 before = predecessor(link, gain);
    const i32 score = link.weight + gain;
    i32& best = best_at(link.gt.first);
    // The old chain is charged a point for each engine letter since its end. With a score of 40
    // and an end at 12 it is worth 37 to a link that starts at 15, so a new score of 38 takes its
    // place.
    if (best != NONE && score <= node(best).score + node(best).link.engine.end - link.engine.first) return;
    if (before != NONE) node(before).goes_on = true;
    // The replaced node stays in nodes_, as other chains may hang on it by its index.
    best = static_cast<i32>(nodes_.size());
    nodes_.push_back({link, score, before});
    top_ = std::max(top_, score);
  }

  LETTER_CHAIN longest() {
    i32 last = NONE;
    // A chain that goes on is no candidate, even if its score was higher than that of what
    // follows. Of equal ones the first along the true text wins.
    for (const i32 chain : best_)
      if (chain != NONE && !node(chain).goes_on && (last == NONE || node(chain).score > node(last).score)) last = chain;
    LETTER_CHAIN result;
    if (last != NONE) result.score = node(last).score;
    for (; last != NONE; last = node(last).before) result.links.push_back(node(last).link);
    std::ranges::reverse(result.links);
    return result;
  }

  const CHAIN_LETTERS& letters_;
  const DIFF_PAGE& page_;
  const LETTER_RANGE range_;
  std::vector<i32> best_;  // of each true letter: the best chain that ends there
  std::vector<NODE> nodes_;
  i32 top_ = 0;  // the highest score so far
};

}  // namespace

CHAIN_LETTERS::CHAIN_LETTERS(const DIFF_PAGE& gt_page, LETTER_RANGE gt_range)
    : page(gt_page), range(gt_range), letters_(static_cast<std::size_t>(gt_range.length())) {
  const auto bucket_of = [&](i32 i) { return static_cast<std::size_t>(code_at(page, i) % BUCKETS); };
  // Counts are stored one place further on, so that the sums turn them into starts: buckets of 2,
  // 0 and 3 letters give 0, 2, 2, 5. Within a bucket the letters keep their order.
  for (i32 i = range.first; i < range.end; ++i) ++starts_[bucket_of(i) + 1];
  for (std::size_t i = 0; i < BUCKETS; ++i) starts_[i + 1] += starts_[i];
  std::array<i32, BUCKETS + 1> next = starts_;
  for (i32 i = range.first; i < range.end; ++i) letters_[next[bucket_of(i)]++] = i;
}

LETTER_CHAIN chain_score(const CHAIN_LETTERS& letters, const DIFF_PAGE& engine_page, LETTER_RANGE engine_range) {
  return CHAIN_SEARCH<false>(letters, engine_page, engine_range).run();
}

LETTER_CHAIN chain_score_dense(const CHAIN_LETTERS& letters, const DIFF_PAGE& engine_page, LETTER_RANGE engine_range) {
  return CHAIN_SEARCH<true>(letters, engine_page, engine_range).run();
}

}  // namespace zenk
