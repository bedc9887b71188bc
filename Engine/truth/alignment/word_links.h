// Links the words inside pairs of lines, and mends the links where a word was cut or misread as a whole.
#pragma once

#include "Engine/truth/texts/diff_items.h"

namespace zenk {

struct DIFF_PAGE;

// Both pages with all their words.
struct WORD_SIDES {
  const DIFF_PAGE& gt_page;
  const DIFF_PAGE& engine_page;
  DIFF_ITEMS& gt_items;
  DIFF_ITEMS& engine_items;
};

// The pairs of lines stand in the order of the truth.
void link_words_in_lines(const WORD_SIDES& sides, std::span<const DIFF_LINK> pairs);
// Words without any letter in common that stand in the same gap.
void attach_unlinked_words(const WORD_SIDES& sides);
// A word that the engine read across the end of a line counts as one on both sides.
void join_broken_words(const WORD_SIDES& sides);
// A true word whose parts were found apart, with text between them that does not matter.
void split_words_at_tilde(const WORD_SIDES& sides);
// A word that is missing in one place and too many in another has moved, when there is only one such pair.
void link_moved_words(const WORD_SIDES& sides);

}  // namespace zenk
