/*
 * Links the words of a recognised page with those of its true text. The ALIGNED flags of the
 * letters carry the state: they are cleared first, each pass then pairs lines and adds to the same
 * list of links, and the passes end when one leaves the number of aligned true letters as it was.
 * After that the line ranges are fitted and the words linked, leftovers and moved words last.
 */
#include "Engine/truth/alignment/align_pages.h"

#include "Engine/truth/alignment/line_beam.h"
#include "Engine/truth/alignment/line_candidates.h"
#include "Engine/truth/alignment/line_pairs.h"
#include "Engine/truth/alignment/word_links.h"
#include "Engine/truth/texts/gt_page.h"

namespace zenk {

namespace {

std::size_t aligned_letters(const DIFF_PAGE& page) {
  return static_cast<std::size_t>(std::ranges::count_if(
      page.letters, [](const GT_LETTER& letter) { return gt_letter_test_flags(letter, GT_LETTER::ALIGNED); }));
}

}  // namespace

void diffall_align(DIFF_PAGE& gt_page, DIFF_PAGE& engine_page, DIFF_ITEMS& gt_items, DIFF_ITEMS& engine_items) {
  for (DIFF_PAGE* page : {&gt_page, &engine_page})
    for (GT_LETTER& letter : page->letters) gt_letter_set_flags(letter, GT_LETTER::ALIGNED, false);
  // Taken before any letter is aligned and kept for fitting the ranges at the end; each pass
  // builds lists of its own.
  DIFF_ITEMS gt_lines, engine_lines;
  page_words_and_lines(gt_page, gt_lines, gt_items);
  page_words_and_lines(engine_page, engine_lines, engine_items);

  // The links outlive the lines that they were made of: from here on only their ranges count.
  std::vector<DIFF_LINK> pairs;
  // Declared outside the loop, so its value carries over from pass to pass.
  bool dense = false;
  for (bool is_first_pass = true;; is_first_pass = false) {
    const std::size_t before = aligned_letters(gt_page);
    PAIRING_PASS pass{gt_page, engine_page, {}, {}, {}, {}};
    page_words_and_lines(gt_page, pass.gt_lines, pass.gt_words);
    page_words_and_lines(engine_page, pass.engine_lines, pass.engine_words);
    align_line_candidates(pass, is_first_pass, dense);
    if (!dense) filter_line_links(pass);
    align_beam_search(pass, pairs);
    if (aligned_letters(gt_page) == before) break;
  }

  fit_engine_line_ranges(engine_page, engine_lines, pairs);
  fit_gt_line_ranges(gt_page, gt_lines, pairs);
  const WORD_SIDES sides{gt_page, engine_page, gt_items, engine_items};
  link_words_in_lines(sides, pairs);
  attach_unlinked_words(sides);
  join_broken_words(sides);
  split_words_at_tilde(sides);
  link_moved_words(sides);
}

}  // namespace zenk
