/*
 * Splitting and joining keep two chains in step: the clumps of a region, where a space is a clump
 * with letters of its own, and the words, each reaching from its first clump up to its end clump.
 * Alternatives hang between the words, so both operations also move the ends of the alternatives,
 * correct their ranks and mark them stale. Letters, candidates and spaces that drop out go to
 * REMOVED_LETTERS, since readings may still point at them. Once the repairs are done, its `forget`
 * clears the readings of stale alternatives first and only then frees those pieces.
 */
#include "Engine/words/repair/word_surgery.h"

#include <algorithm>
#include <utility>
#include <vector>

#include "Core/ocrclass/letters/letter_operations.h"
#include "Core/ocrclass/records/candidate.h"
#include "Core/ocrclass/records/text_line.h"

namespace zenk {

namespace {

void mark_stale(WORD_ALT& alternative) { word_alt_set_flag(alternative, WORD_ALT::STALE); }

// Candidates and spans of the words around have changed, back to the last sure space.
void mark_words_before(WORD_REC* word, const POLY_REGN& region) {
  // The given word is marked, too. The walk ends with the word that follows a sure space (kind 3),
  // or whose predecessor is missing or has no end clump.
  for (; word; word = region.words.get_prev(word)) {
    for (WORD_ALT* alternative : word->alternatives) mark_stale(*alternative);
    const WORD_REC* before = region.words.get_prev(word);
    if (!before || !before->end_clump || clump_space_kind(*before->end_clump) == 3) return;
  }
}

// From that word on.
WORD_REC* word_with(const CLUMP& clump, WORD_REC& from, const POLY_REGN& region) {
  for (WORD_REC* word = &from; word; word = region.words.get_next(word))
    for (const CLUMP* at = word->first_clump; at && at != word->end_clump; at = region.clumps.get_next(at))
      if (at == &clump) return word;
  return nullptr;
}

void measure_word(WORD_REC& word, const DLIST<CLUMP>& clumps) {
  if (!word.first_clump) return;
  // The box starts anew from the first clump, so that it can also shrink after a split.
  word.box = word.first_clump->box;
  for (const CLUMP* clump = word.first_clump; clump && clump != word.end_clump; clump = clumps.get_next(clump))
    word.box |= clump->box;
  word_count_letters(word, clumps);
}

// Letters that reach over the clump from before it no longer stand in one word.
void remove_letters_over(const CLUMP& space, WORD_REC& word, const DLIST<CLUMP>& clumps, REMOVED_LETTERS& removed) {
  // Counts the clumps from the one at hand up to the space. With two clumps before the space, a
  // letter on the first may cover 2 and one on the second only 1; whatever covers more reaches
  // across and is taken out.
  i32 distance = 0;
  for (CLUMP* clump = word.first_clump; clump && clump != &space; clump = clumps.get_next(clump)) ++distance;
  for (CLUMP* clump = word.first_clump; clump && clump != &space; clump = clumps.get_next(clump), --distance)
    for (SLIST_ITERATOR<LETTER_REC> at(clump->letters); *at;) {
      if (at->clump_count > distance) {
        std::unique_ptr<LETTER_REC> letter(at.remove());
        letter_set_end_clump(*letter, nullptr);
        removed.take(std::move(letter));
      } else {
        ++at;
      }
    }
}

}  // namespace

void REMOVED_LETTERS::forget(POLY_REGN& region) {
  if (empty()) return;
  // Chosen words point at readings that may be deleted below.
  region.chosen_words.clear();
  std::vector<const void*> gone;
  for (const std::unique_ptr<CHOICE>& candidate : candidates_) gone.push_back(candidate.get());
  for (const std::unique_ptr<LETTER_REC>& letter : letters_) gone.push_back(letter.get());
  // The letters of a removed space go with it, so readings that name them have to go as well.
  for (const std::unique_ptr<CLUMP>& space : spaces_)
    for (const LETTER_REC* letter : space->letters) gone.push_back(letter);
  std::ranges::sort(gone);
  const auto is_gone = [&](const void* piece) { return std::ranges::binary_search(gone, piece); };
  const auto names_gone = [&](const WORD_ALT& alternative) {
    for (const WORD_CHOICE* reading : alternative.readings)
      for (const WORD_ENTRY& entry : reading->entries)
        if (is_gone(entry.letter) || is_gone(entry.choice)) return true;
    return false;
  };
  for (WORD_REC* word : region.words)
    for (WORD_ALT* alternative : word->alternatives) {
      // A long alternative can name a space between words that have not changed themselves.
      if (names_gone(*alternative)) mark_stale(*alternative);
      // This also empties alternatives that a split or join marked earlier, even if they name
      // nothing that was removed.
      if (word_alt_test_flag(*alternative, WORD_ALT::STALE)) alternative->readings.delete_all();
    }
  candidates_.clear();
  letters_.clear();
  spaces_.clear();
}

void space_set_grade(int grade, CLUMP& space) {
  // Has to be read before the grade is changed. Only a step down from 3 adds the break candidate:
  // 3 to 2 does, 2 to 1 does not.
  const bool was_sure = clump_space_kind(space) == 3;
  clump_set_space_kind(space, grade);
  LETTER_REC* letter = space.letters.front();
  if (!letter || !was_sure || grade == 3) return;
  for (const CHOICE* choice : letter->candidates)
    if (choice_code(*choice, 0) == CODE_BREAK) return;
  letter->candidates.append_at_end(new CHOICE(choice_init_combined(CODE_BREAK, CHOICE::SYSTEM, 0)));
}

CLUMP* word_split_alternative(int grade, WORD_REC& from, LETTER_REC& left, LETTER_REC& right, POLY_REGN& region,
                              REMOVED_LETTERS& removed) {
  CLUMP& next = *right.first_clump;
  CLUMP* before = region.clumps.get_prev(&next);
  if (!before) return nullptr;
  // Something stands between the letters already. If it is a space it is returned as it is, with
  // its old grade, and no word changes.
  if (left.end_clump != &next) return clump_space_kind(*before) ? before : nullptr;
  WORD_REC* word = word_with(next, from, region);
  if (!word || word->first_clump == &next) return nullptr;

  CLUMP* space = space_clump_make(*before, &next, grade).release();
  region.clumps.insert_before(&next, space);
  remove_letters_over(*space, *word, region.clumps, removed);
  // The space now stands where these letters used to end. Its own letter is left out, as it ends
  // at the clump behind it. The loop runs over a copy because setting an end can change the list.
  for (LETTER_REC* letter : std::vector(next.ending_letters))
    if (letter->first_clump != space) letter_set_end_clump(*letter, space);

  auto* after = new WORD_REC;
  region.words.insert_after(word, after);
  after->first_clump = &next;
  // The second part takes over the old end and, below, the old kind; the first part now ends at
  // the new space with the new grade.
  after->end_clump = std::exchange(word->end_clump, space);
  after->line = word->line;
  after->word_value = word->word_value;
  after->mark = word->mark;
  after->kind = std::exchange(word->kind, grade);
  measure_word(*word, region.clumps);
  measure_word(*after, region.clumps);
  if (word->line && word->line->last_word == word) word->line->last_word = after;

  // What ended with the old word ends with its second part now, and covers a word more.
  WORD_REC* end = region.words.get_next(after);
  if (end)
    for (WORD_ALT* ending : end->incoming) {
      if (ending->last_word != word) continue;
      ending->last_word = after;
      // An alternative over the word before and this one goes from rank 2 to 3; 127 is the upper
      // limit.
      ending->rank = static_cast<u8>(std::min(ending->rank + 1, 127));
      mark_stale(*ending);
    }
  // The old alternative of the single word now spans both parts, so each part gets one of its own
  // with rank 1.
  for (const auto& [part, follower] : {std::pair{word, after}, std::pair{after, end}}) {
    WORD_ALT* own = word_add_alternative(*part, *part, follower, part->box, 1);
    own->font_index = part->word_value;
    mark_stale(*own);
  }
  mark_words_before(word, region);
  return space;
}

void word_split(WORD_REC& from, LETTER_REC& left, LETTER_REC& right, POLY_REGN& region, REMOVED_LETTERS& removed) {
  CLUMP* space = word_split_alternative(3, from, left, right, region, removed);
  LETTER_REC* letter = space ? space->letters.front() : nullptr;
  if (!letter) return;
  // A space that was there before may have had a lower grade.
  clump_set_space_kind(*space, 3);
  for (SLIST_ITERATOR<CHOICE> at(letter->candidates); *at;) {
    if (choice_code(**at, 0) == CODE_SPACE) {
      ++at;
      continue;
    }
    // The letter must not keep pointing at a candidate that has been set aside.
    if (letter->chosen == *at) letter->chosen = nullptr;
    if (letter->second_choice == *at) letter->second_choice = nullptr;
    removed.take(std::unique_ptr<CHOICE>(at.remove()));
  }
  WORD_REC* before = word_with(*left.first_clump, from, region);
  if (!before) return;
  if (before->end_clump == space) before->kind = 3;
  mark_words_before(before, region);
}

void word_join(WORD_REC& word, POLY_REGN& region, REMOVED_LETTERS& removed) {
  WORD_REC* next = region.words.get_next(&word);
  CLUMP* space = word.end_clump;
  if (!next || !next->first_clump || !space || !clump_space_kind(*space)) return;
  WORD_REC* end = region.words.get_next(next);

  // Alternatives over the first word, the second, or both: all of them cover the joined word from now on.
  for (WORD_ALT* ending : std::vector(next->incoming)) {
    ending->last_word = &word;
    ending->box |= next->box;
    word_alt_move(*ending, end);
    mark_stale(*ending);
  }
  while (WORD_ALT* starting = next->alternatives.pop_front()) {
    starting->first_word = &word;
    starting->box |= word.box;
    word.alternatives.append_at_end(starting);
    mark_stale(*starting);
  }
  if (end)
    for (WORD_ALT* ending : end->incoming) {
      // Those moved by the first loop already end with the joined word and are skipped. One that
      // began further left and covered both words loses a rank, say from 3 to 2; those that begin
      // with the joined word are settled at the end.
      if (ending->last_word != next) continue;
      ending->last_word = &word;
      if (ending->first_word != &word && ending->rank > 1) --ending->rank;
      mark_stale(*ending);
    }

  word.box |= next->box;
  word.end_clump = next->end_clump;
  word.kind = next->kind;
  word.clump_count = static_cast<i16>(word.clump_count + next->clump_count);
  if (word.line && word.line->last_word == next) word.line->last_word = &word;

  CLUMP* follower = region.clumps.get_next(space);
  // Letters that ended at the space must end at the clump behind it before the space is unlinked.
  for (LETTER_REC* letter : std::vector(space->ending_letters)) letter_set_end_clump(*letter, follower);
  for (LETTER_REC* letter : space->letters) letter_set_end_clump(*letter, nullptr);
  region.clumps.unlink(space);
  removed.take(std::unique_ptr<CLUMP>(space));
  region.words.unlink(next);
  delete next;

  // Of several that cover the same words the first one stays.
  std::vector<const WORD_REC*> ends;
  std::vector<WORD_ALT*> doubles;
  // Alternatives over the first word, the second and both now all run from the joined word to
  // itself, so two of the three are doubles. They are collected first, because deleting them
  // changes the list being walked.
  for (WORD_ALT* alternative : word.alternatives) {
    if (std::find(ends.begin(), ends.end(), alternative->last_word) != ends.end())
      doubles.push_back(alternative);
    else
      ends.push_back(alternative->last_word);
  }
  for (WORD_ALT* alternative : doubles) {
    // Chosen words that use a double have to go before it is deleted.
    std::erase_if(region.chosen_words, [&](const REGION_WORD& chosen) { return chosen.alternative == alternative; });
    word_delete_alternative(word, *alternative);
  }
  for (WORD_ALT* alternative : word.alternatives)
    if (alternative->last_word == &word) alternative->rank = 1;
  word_reindex_letters(word, region.words, region.clumps);
}

}  // namespace zenk
