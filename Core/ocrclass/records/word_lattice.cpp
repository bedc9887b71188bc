/*
 * Keeps the graph of words and word spans consistent while spans are added, words are removed and
 * clumps are put in. An alternative is reached from two sides: the list of its first word, which
 * owns it, and the `incoming` vector of the word after its span. word_alt_move keeps `next_word`
 * and `incoming` in step, and adding, deleting and word removal go through it. Once clumps have
 * changed, word_reindex_letters brings counts and ranks up to date.
 */
#include "Core/ocrclass/records/word_lattice.h"

#include <algorithm>
#include <cassert>

#include "Core/ocrclass/records/clump.h"
#include "Core/ocrclass/records/letter.h"

namespace zenk {

namespace {

constexpr i32 MAX_RANK = 127;

// The cap keeps the cast to the u8 field from wrapping: a span of 300 words is stored as 127, not
// as 44.
u8 capped_rank(i32 rank) { return static_cast<u8>(std::min(rank, MAX_RANK)); }

// The word after all that the word's own reading covers.
WORD_REC* word_after(const WORD_REC& word) {
  const WORD_ALT* own = word.alternatives.front();
  return own ? own->next_word : nullptr;
}

}  // namespace

void word_alt_move(WORD_ALT& alternative, WORD_REC* next) {
  if (alternative.next_word) std::erase(alternative.next_word->incoming, &alternative);
  alternative.next_word = next;
  if (next) next->incoming.push_back(&alternative);
}

u16 word_alt_word_mark_max(const WORD_ALT& alternative, const DLIST<WORD_REC>& words) {
  u16 mark = 0;
  for (const WORD_REC* word = alternative.first_word; word && word != alternative.next_word;
       word = words.get_next(word))
    mark = std::max(mark, word->mark);
  return mark;
}

void word_letters_set_mark(const WORD_ALT& alternative, u16 value, const DLIST<WORD_REC>& words) {
  for (WORD_REC* word = alternative.first_word; word && word != alternative.next_word; word = words.get_next(word))
    word->mark = value;
}

WORD_ALT* word_add_alternative(WORD_REC& first, WORD_REC& last, WORD_REC* next, const I2BOX& box, i32 rank) {
  auto* alternative = new WORD_ALT;
  // The front place is reserved for the word's own reading, because word_after follows the front
  // alternative to find the next word.
  if (rank < 2)
    first.alternatives.push_front(alternative);
  else
    first.alternatives.append_at_end(alternative);
  alternative->box = box;
  alternative->first_word = &first;
  alternative->last_word = &last;
  alternative->rank = capped_rank(rank);
  word_alt_move(*alternative, next);
  return alternative;
}

WORD_ALT* word_span_alternative(WORD_REC& word, int space_kind) {
  I2BOX box = word.box;
  i32 words = 1;
  WORD_REC* last = &word;
  // With spaces of kinds 1, 1, 3 after words A, B, C and `space_kind` 2, the walk passes A and B
  // and stops behind C, so the span is A to C with rank 3. A word whose `end_clump` is null is not
  // taken in.
  for (WORD_REC* next = word_after(word); next && next->end_clump; next = word_after(*next)) {
    if (last->end_clump && clump_space_kind(*last->end_clump) >= space_kind) break;
    last = next;
    box |= last->box;
    ++words;
  }
  if (last == &word) return word.alternatives.front();
  for (WORD_ALT* alternative : word.alternatives)
    if (alternative->first_word == &word && alternative->last_word == last) return alternative;
  return word_add_alternative(word, *last, word_after(*last), box, words);
}

void word_delete_alternative(WORD_REC& word, WORD_ALT& alternative) {
  for (SLIST_ITERATOR<WORD_ALT> at(word.alternatives); *at; ++at) {
    if (*at != &alternative) continue;
    // Has to come before the delete, or the word after the span would keep a dangling pointer in
    // `incoming`.
    word_alt_move(alternative, nullptr);
    delete at.remove();
    return;
  }
}

void word_count_letters(WORD_REC& word, const DLIST<CLUMP>& clumps) {
  i32 count = 0;
  for (const CLUMP* clump = word.first_clump; clump && clump != word.end_clump; clump = clumps.get_next(clump)) ++count;
  if (word.first_clump) word.clump_count = clamp_i16(count);
}

void letters_resequence(CLUMP* first, const CLUMP* end, const DLIST<CLUMP>& clumps) {
  for (CLUMP* clump = first; clump && clump != end; clump = clumps.get_next(clump)) {
    for (LETTER_REC* letter : clump->letters) {
      // Spans only grow: the end lies where it was, or further on.
      const i32 least = std::max(letter->clump_count - 1, 0);
      i32 count = 0;
      const CLUMP* at = clump;
      while (at && (count < least || at != letter->end_clump)) {
        at = clumps.get_next(at);
        ++count;
      }
      // When the list runs out before a non-null end is met, the old count stays.
      if (at == letter->end_clump) letter->clump_count = static_cast<u16>(count);
    }
  }
}

void word_reindex_letters(WORD_REC& word, const DLIST<WORD_REC>& words, const DLIST<CLUMP>& clumps) {
  word_count_letters(word, clumps);
  letters_resequence(word.first_clump, word.end_clump, clumps);
  for (WORD_ALT* alternative : word.alternatives) {
    i32 rank = 1;
    const WORD_REC* at = &word;
    for (; at && at != alternative->last_word; at = words.get_next(at)) ++rank;
    if (at) alternative->rank = capped_rank(rank);
  }
}

void word_remove_empty(WORD_REC& word, DLIST<WORD_REC>& words) {
  assert(word.first_clump == word.end_clump);
  WORD_REC* next = words.get_next(&word);
  // Iterates over a copy, since word_alt_move erases from the very vector that is being walked.
  // Each alternative is deleted through its first word, which may lie well before this one.
  for (WORD_ALT* alternative : std::vector(next ? next->incoming : word.incoming)) {
    word_alt_move(*alternative, nullptr);
    word_delete_alternative(*alternative->first_word, *alternative);
  }
  while (!word.incoming.empty()) word_alt_move(*word.incoming.front(), next);
  while (WORD_ALT* own = word.alternatives.front()) word_delete_alternative(word, *own);
  words.unlink(&word);
  delete &word;
}

}  // namespace zenk
