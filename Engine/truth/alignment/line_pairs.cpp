/*
 * Measures the candidate links between true and engine lines letter by letter, and stretches the
 * chosen pairs until they cover their lines. Both resolvers empty a true line's list, score
 * candidates with a letter chain and put back what holds, with the score as `type` and ranges
 * fitted to words. They share one mark, the ALIGNED flag on an engine line's first letter, which
 * align_line_candidates clears afterwards. Fitting works on one side at a time: it sorts the pairs
 * by that side and divides the letters left between neighbours at the widest gap.
 */
#include "Engine/truth/alignment/line_pairs.h"

#include <algorithm>
#include <tuple>

#include "Core/ocrclass/records/clump.h"
#include "Core/ocrclass/records/letter.h"
#include "Engine/truth/alignment/letter_chain.h"
#include "Engine/truth/texts/gt_page.h"

namespace zenk {

namespace {

// The writable twin of the one in letter_chain.h; a const page still gets that one.
GT_LETTER& letter_at(DIFF_PAGE& page, i32 i) { return page.letters[i]; }

// To the ends of the words at both ends, inside the line.
LETTER_RANGE widened(const DIFF_PAGE& page, LETTER_RANGE range, const LETTER_RANGE& line) {
  while (range.first > line.first && letter_at(page, range.first - 1).code != WORD_SPACE) --range.first;
  while (range.end < line.end && letter_at(page, range.end).code != WORD_SPACE) ++range.end;
  // In "the cat sat" the range "at s" becomes "cat sat".
  return range;
}

// To the words that are there as a whole; empty when none is.
LETTER_RANGE narrowed(const DIFF_PAGE& page, LETTER_RANGE range, const LETTER_RANGE& line) {
  // In "the cat sat" a range from 1 to 9 loses both broken words: the start moves to 4, the end
  // back to 7, and "cat" is left.
  if (range.first > line.first && letter_at(page, range.first - 1).code != WORD_SPACE) {
    while (range.first < line.end && letter_at(page, range.first).code != WORD_SPACE) ++range.first;
    if (range.first < line.end) ++range.first;
  }
  if (range.end < line.end)
    while (range.end > line.first && letter_at(page, range.end).code != WORD_SPACE) --range.end;
  // The length can be negative: in "hello" a range from 1 to 4 comes back as 5 to 0. The caller
  // has to test for that.
  return range;
}

// One letter speaks for the whole line, so the line must not be empty.
bool is_taken(const PAIRING_PASS& pass, const DIFF_ITEM& line) {
  return gt_letter_test_flags(letter_at(pass.engine_page, line.range.first), GT_LETTER::ALIGNED);
}
void take(PAIRING_PASS& pass, const DIFF_ITEM& line) {
  gt_letter_set_flags(letter_at(pass.engine_page, line.range.first), GT_LETTER::ALIGNED, true);
}

// One side of the links between lines.
struct SIDE {
  // Selects `range` or `partner_range`, so that the same code fits either side.
  LETTER_RANGE DIFF_LINK::*range;
  bool is_engine;
};

// The space behind a letter, in pixels.
i32 gap_after(const DIFF_PAGE& page, i32 i, bool is_engine) {
  const GT_LETTER& letter = letter_at(page, i);
  if (const LETTER_REC* read = letter.letter) {
    if (!read->first_clump) return 0;
    // A space that has a record of its own is as wide as its box; other letters are measured up to
    // the clump behind them.
    if (clump_space_kind(*read->first_clump)) return read->box.width();
    return read->end_clump ? read->end_clump->box.x0 - read->box.x1 : 0;
  }
  if (!is_engine || i + 1 >= page.count()) return 0;
  // A separator is measured from the letter in front of it to the one behind: edges at 40 and 55
  // give 15.
  const GT_LETTER& before = is_separator(letter.code) && i > 0 ? letter_at(page, i - 1) : letter;
  return letter_at(page, i + 1).box.x0 - before.box.x1;
}

// Ends one pair and begins the next at the widest gap of the letters between them.
void share_letters(const DIFF_PAGE& page, const SIDE& side, DIFF_LINK& left, DIFF_LINK& right) {
  const i32 from = (left.*side.range).end, to = (right.*side.range).first;
  // With at most one letter between the pairs, or with pairs that overlap, both ranges stay as
  // they are.
  if (from + 1 >= to) return;
  // Of equal gaps the first wins; without any gap the split stays at the first letter.
  i32 split = from, widest = 0;
  for (i32 i = from; i < to; ++i)
    if (const i32 gap = gap_after(page, i, side.is_engine); gap > widest) split = i, widest = gap;
  const GT_LETTER& letter = letter_at(page, split);
  const LETTER_REC* read = letter.letter;
  // A space at the split goes to neither pair, a letter to the left one: split at 12, the left
  // pair ends at 12 or 13, and the right one begins at 13. A true letter without a record is taken
  // for a space.
  const bool is_space =
      read ? read->first_clump && clump_space_kind(*read->first_clump) : !side.is_engine || is_separator(letter.code);
  (left.*side.range).end = is_space ? split : split + 1;
  (right.*side.range).first = split + 1;
}

void fit_line_ranges(const DIFF_PAGE& page, const DIFF_ITEMS& lines, std::vector<DIFF_LINK>& pairs, const SIDE& side) {
  // The walk below passes through the pairs once, so they must stand in the order of the page, as
  // must the lines.
  std::ranges::stable_sort(pairs, [&](const DIFF_LINK& a, const DIFF_LINK& b) {
    const LETTER_RANGE &x = a.*side.range, &y = b.*side.range;
    return std::tuple(x.first, x.end, -a.type) < std::tuple(y.first, y.end, -b.type);
  });
  std::size_t next = 0;
  for (const auto& line : lines) {
    while (next < pairs.size() && (pairs[next].*side.range).end <= line->range.first) ++next;
    const std::size_t first = next;
    while (next < pairs.size() && (pairs[next].*side.range).first < line->range.end) ++next;
    // A line without pairs is passed over; a single pair gets the whole line.
    if (first == next) continue;
    (pairs[first].*side.range).first = line->range.first;
    (pairs[next - 1].*side.range).end = line->range.end;
    for (std::size_t i = first + 1; i < next; ++i) share_letters(page, side, pairs[i - 1], pairs[i]);
  }
}

}  // namespace

void resolve_lines_sparse(PAIRING_PASS& pass, bool dense) {
  constexpr i32 GOOD = 7;  // points for each letter of the line
  for (const auto& line : pass.gt_lines) {
    const CHAIN_LETTERS letters(pass.gt_page, line->range);
    // Full agreement gives 10 points a letter, so a line of 40 letters is good at 280 of 400.
    const i32 good = GOOD * line->range.length();
    // The list is emptied first, so that it holds measured links only: chain scores cannot be
    // compared with the counts that candidates bring along.
    for (DIFF_LINK link : std::exchange(line->links, {})) {
      const DIFF_ITEM& partner = *link.partner;
      if (dense && is_taken(pass, partner)) continue;
      const LETTER_CHAIN chain = chain_score(letters, pass.engine_page, partner.range);
      // Below `good` a candidate has to beat the last link kept; from `good` on that comparison
      // does not apply.
      const bool is_worse = chain.score < good && !line->links.empty() && line->links.back().type >= chain.score;
      if (!is_worse && !chain.links.empty()) {
        link.type = chain.score;
        link.range = widened(pass.gt_page, chain.gt_range(), line->range);
        link.partner_range = widened(pass.engine_page, chain.engine_range(), partner.range);
        link_list_insert_typed(line->links, link, good);
        take(pass, partner);
      }
      // On a dense page the first free candidate is the only one measured, whether it gets linked
      // or not.
      if (dense) break;
    }
  }
}

// Gives a true line at most one engine line, the first free one that shares a whole word with it.
// Earlier true lines choose first, and what they take is closed to later ones.
void resolve_lines_dense(PAIRING_PASS& pass) {
  for (const auto& line : pass.gt_lines) {
    const CHAIN_LETTERS letters(pass.gt_page, line->range);
    for (DIFF_LINK link : std::exchange(line->links, {})) {
      const DIFF_ITEM& partner = *link.partner;
      if (is_taken(pass, partner)) continue;
      const LETTER_CHAIN chain = chain_score_dense(letters, pass.engine_page, partner.range);
      if (chain.links.empty()) continue;
      link.type = chain.score;
      link.range = narrowed(pass.gt_page, chain.gt_range(), line->range);
      link.partner_range = narrowed(pass.engine_page, chain.engine_range(), partner.range);
      // No whole word is left; the engine line is not taken and stays free for a later true line.
      if (link.range.length() <= 0 || link.partner_range.length() <= 0) continue;
      line->links.push_back(link);
      take(pass, partner);
      break;
    }
  }
}

void fit_engine_line_ranges(const DIFF_PAGE& page, const DIFF_ITEMS& lines, std::vector<DIFF_LINK>& pairs) {
  fit_line_ranges(page, lines, pairs, {&DIFF_LINK::partner_range, true});
}

void fit_gt_line_ranges(const DIFF_PAGE& page, const DIFF_ITEMS& lines, std::vector<DIFF_LINK>& pairs) {
  fit_line_ranges(page, lines, pairs, {&DIFF_LINK::range, false});
}

}  // namespace zenk
