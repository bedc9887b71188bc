/*
 * Changes which clumps a list holds and keeps everything that refers to them in step. A letter is
 * held by its first clump and noted at its end clump, the one just after its span, while words and
 * lines point at clumps and a clump caches the gap to its next. So references are redirected while
 * the old neighbours can still be asked for, then the clump is unlinked, and the gap cached before
 * it is forgotten. Copies of a range are made first and their letters linked afterwards by
 * position; clumps_merge_range carries such trial copies back into the line.
 */
#include "Core/ocrclass/letters/clump_merging.h"

#include <algorithm>
#include <span>
#include <utility>
#include <vector>

#include "Core/ocrclass/records/chain_outline.h"
#include "Core/ocrclass/records/letter.h"
#include "Core/ocrclass/records/region.h"
#include "Core/ocrclass/records/text_line.h"
#include "Core/ocrclass/records/word_lattice.h"

namespace zenk {

namespace {

// Searches the list of the letter's first clump, so `first_clump` must be right. The reference is
// dead afterwards.
void destroy_letter(LETTER_REC& letter) {
  for (SLIST_ITERATOR<LETTER_REC> at(letter.first_clump->letters); *at; ++at)
    if (*at == &letter) {
      delete at.remove();
      return;
    }
}

// Letters of one clump differ by where they end, and this test keeps a second one with the same
// end from being entered. A null end matches an open letter.
bool has_letter_to(const CLUMP& clump, const CLUMP* end) {
  for (const LETTER_REC* letter : clump.letters)
    if (letter->end_clump == end) return true;
  return false;
}

POLY_REGN* region_of(const CLUMP& clump, const DLIST<CLUMP>& clumps) {
  // The region is found through the parent of the first outline, so a clump without outlines
  // yields null and callers have to allow for that.
  return clump.outlines.empty() ? nullptr : region_of_clumps(clumps, clump.outlines.front()->parent);
}

void forget_gap_before(const CLUMP& clump, const DLIST<CLUMP>& clumps) {
  // The cached gap belongs to the clump on its left, so a change here makes the value in the
  // previous clump stale.
  if (CLUMP* previous = clumps.get_prev(&clump)) previous->gap_cache = NOT_SET;
}

// Links the letters of copied clumps as those of their sources are. Letters that reach beyond the last one end; its own
// are left open.
void link_copied_letters(std::span<const CLUMP* const> sources, std::span<CLUMP* const> copies) {
  // Written as `i + 1 <` so that an empty range does not wrap around below zero.
  for (std::size_t i = 0; i + 1 < copies.size(); ++i) {
    // Walks the copied letters in step with those of the source, which relies on both lists having
    // the same order.
    SLIST_ITERATOR<LETTER_REC> copy(copies[i]->letters);
    for (const LETTER_REC* letter : sources[i]->letters) {
      // Looks for the end among the later sources. For sources A, B, C, a letter of A that ends at
      // C gets end 2 and a count of 2. An open end matches no source, so that copy is deleted too.
      std::size_t end = i + 1;
      while (end < sources.size() && sources[end] != letter->end_clump) ++end;
      if (end == sources.size()) {
        // Removing already brings the iterator to the next letter; another step would put the two
        // lists out of line.
        delete copy.remove();
        continue;
      }
      letter_set_end_clump(**copy, copies[end]);
      copy->clump_count = static_cast<u16>(end - i);
      ++copy;
    }
  }
}

}  // namespace

void clumps_merge_range(CLUMP& target, CLUMP& first, CLUMP* end, DLIST<CLUMP>& trial, DLIST<CLUMP>& removed,
                        DLIST<POLY_BASE>& nodes, DLIST<POLY_BASE>& from) {
  // Letters that end at a copy end at the clump that it stands for.
  const auto link = [](LETTER_REC& letter) {
    // A null end stays null, and an end clump that stands for nothing is kept as it is.
    CLUMP* stands_for = letter.end_clump ? letter.end_clump->stands_for : nullptr;
    letter_set_end_clump(letter, stands_for ? stands_for : letter.end_clump);
  };

  // When `first` is the only clump of the range, the outlines of `target` stay as they are and
  // just the letters come back.
  if (trial.get_next(&first) != end) {
    // Has to be read before the old outlines are dropped, as it is taken from one of them.
    POLY_BASE* parent = target.outlines.empty() ? nullptr : target.outlines.front()->parent;
    DLIST_ITERATOR<POLY_BASE> place = clump_drop_outlines(target, nodes);
    const auto bring_outlines = [&](const CLUMP& clump) {
      for (POLY_STEP* outline : clump.outlines) {
        // The outline leaves its old list before it enters the new one, and it gets the parent
        // that target's outlines had.
        from.unlink(outline);
        outline->parent = parent;
        place.insert_before(outline);
      }
    };
    bring_outlines(first);
    clump_add_outlines(target, std::exchange(first.outlines, {}));
    i32 moved = 0;
    // Asks for the clump after `first` each time, because the previous one has just been unlinked.
    // A null `end` takes all that follow.
    while (CLUMP* clump = trial.get_next(&first)) {
      if (clump == end) break;
      trial.unlink(clump);
      removed.append_at_end(clump);
      bring_outlines(*clump);
      for (LETTER_REC* letter : clump->letters) link(*letter);
      ++moved;
    }
    // Done before the letters of `first` come in, so that those keep their own counts. With two
    // clumps moved, a count of 1 becomes 3.
    for (LETTER_REC* letter : target.letters) letter->clump_count = static_cast<u16>(letter->clump_count + moved);
  }

  while (LETTER_REC* next = first.letters.pop_front()) {
    std::unique_ptr<LETTER_REC> letter(next);
    letter->first_clump = &target;
    // The end is translated before the duplicate test, which compares it with ends in the line. If
    // target already has a letter with that end, its own stays and the incoming one is freed.
    link(*letter);
    if (!has_letter_to(target, letter->end_clump)) letter_enter(std::move(letter));
  }
}

CLUMP& letter_merge_clumps(std::unique_ptr<LETTER_REC> letter, DLIST<CLUMP>& clumps) {
  CLUMP &first = *letter->first_clump, *const end = letter->end_clump;
  POLY_REGN* region = region_of(first, clumps);
  // `letter` must not be in this list, or it would be freed here and used again below.
  first.letters.delete_all();
  i32 merged = 0;
  while (CLUMP* clump = clumps.get_next(&first)) {
    if (clump == end) break;
    clump->letters.delete_all();
    // Works on a copy of the list, since destroying letters may change the original during the
    // loop.
    for (LETTER_REC* ending : std::vector(clump->ending_letters)) destroy_letter(*ending);
    // Whatever in the region points at the clump is sent to `first` before the clump is absorbed
    // and gone.
    region_replace_clump(region, *clump, &first, &first);
    clumps.unlink(clump);
    clump_absorb(first, std::unique_ptr<CLUMP>(clump));
    ++merged;
  }
  // Letters that reach across the merged clumps count fewer now: three clumps merged into one pass
  // -2.
  letters_span_more(first, clumps, -merged);
  forget_gap_before(first, clumps);
  letter_set_end_clump(*letter, end);
  letter->clump_count = 1;
  letter_enter(std::move(letter));
  return first;
}

void clump_move_before(CLUMP& clump, CLUMP& first, CLUMP* end, CLUMP* target, DLIST<CLUMP>& clumps) {
  if (!target) {
    // Compares the distance from the left side of `first` with the one to the left side of `end`.
    // With `first` at 10, the clump at 14..18 and `end` at 40, 4 < 22 picks `first`. Without an
    // end it is `first` as well, so the target is not null below.
    const bool nearer_first = !end || clump.box.x0 - first.box.x0 < end->box.x0 - clump.box.x1;
    target = nearer_first ? &first : end;
  }
  if (target == &clump || target == clumps.get_next(&clump)) return;

  // From the start of the word on, letters that hold only one of the two no longer fit.
  CLUMP* at = &first;
  // Letters that begin earlier in the word can reach over the clump or the target, so the check
  // starts just after the last space.
  while (CLUMP* previous = clumps.get_prev(at)) {
    if (clump_space_kind(*previous)) break;
    at = previous;
  }
  for (; at && at != end; at = clumps.get_next(at)) {
    const auto fits = [&](const LETTER_REC& letter) {
      // After the move other clumps follow this one, so only its letters of a single clump stay
      // true.
      if (at == &clump) return letter.clump_count < 2;
      bool has_clump = false, has_target = false;
      for (const CLUMP* c = clumps.get_next(at); c && c != letter.end_clump; c = clumps.get_next(c)) {
        has_clump |= c == &clump;
        has_target |= c == target;
      }
      // A letter with both clumps or with neither still covers the same set after the move. The
      // scan starts behind `at`, so a letter that begins at the target goes if it holds the clump.
      return has_clump == has_target;
    };
    for (SLIST_ITERATOR<LETTER_REC> letter(at->letters); *letter;) {
      if (fits(**letter))
        ++letter;
      else
        delete letter.remove();
    }
  }

  const auto end_at = [](CLUMP& from, CLUMP* to) {
    // Iterates over a copy, as setting a new end takes the letter out of this very list.
    for (LETTER_REC* letter : std::vector(from.ending_letters)) letter_set_end_clump(*letter, to);
  };
  POLY_REGN* region = region_of(clump, clumps);
  region_replace_clump(region, clump, clumps.get_next(&clump), clumps.get_prev(&clump));
  // The ends are left open during the move, so that redirecting the ends at the target cannot
  // catch the clump's own letters; the last line sets them again.
  for (LETTER_REC* letter : clump.letters) letter_set_end_clump(*letter, nullptr);
  // Needs the clump still linked, because its next one is asked for.
  end_at(clump, clumps.get_next(&clump));
  forget_gap_before(clump, clumps);
  clumps.unlink(&clump);
  // Letters that ended at the target must now stop one clump earlier, or they would take in the
  // moved one.
  end_at(*target, &clump);
  clumps.insert_before(target, &clump);
  if (region && !clump_space_kind(*target)) {  // a space ends the word before it
    for (WORD_REC* word : region->words)
      if (word->first_clump == target) word->first_clump = &clump;
    for (LINE_REC* line : region->lines)
      if (line->first_clump == target) line->first_clump = &clump;
  }
  clump.gap_cache = NOT_SET;
  forget_gap_before(clump, clumps);
  for (LETTER_REC* letter : clump.letters) letter_set_end_clump(*letter, target);
}

CLUMP* clump_release(CLUMP& clump, POLY_REGN& region, int direction) {
  // Emptying the clump's list first leaves it no pointers to the outlines deleted here. Each must
  // have a parent.
  for (POLY_STEP* outline : std::exchange(clump.outlines, {})) {
    outline->parent->children.unlink(outline);
    delete outline;
  }
  CLUMP *next = region.clumps.get_next(&clump), *const previous = region.clumps.get_prev(&clump);

  // Letters over this clump and its neighbour would now say the same as those that end before it.
  if (next)
    for (LETTER_REC* letter : std::vector(next->ending_letters))
      if (letter->first_clump == &clump || has_letter_to(*letter->first_clump, &clump)) destroy_letter(*letter);
  letters_span_more(clump, region.clumps, -1);
  // Runs after the duplicates have been destroyed, so that no two letters of one clump get the
  // same end.
  for (LETTER_REC* letter : std::vector(clump.ending_letters)) letter_set_end_clump(*letter, next);
  while (LETTER_REC* own = clump.letters.pop_front()) {
    std::unique_ptr<LETTER_REC> letter(own);
    // Letters without a next clump, with an open end or with a twin there are freed. Those that
    // covered this clump alone are gone already, so a count here goes from 2 to 1, not to 0.
    if (!next || !letter->end_clump || has_letter_to(*next, letter->end_clump)) continue;
    letter->first_clump = next;
    --letter->clump_count;
    letter_enter(std::move(letter));
  }
  WORD_REC* emptied = region_replace_clump(&region, clump, next, previous);
  forget_gap_before(clump, region.clumps);
  region.clumps.unlink(&clump);
  delete &clump;

  if (emptied) {
    // The space beside it goes as well.
    emptied->first_clump = emptied->end_clump = nullptr;
    // Without a clump before it, even a negative direction takes the space after.
    const bool backwards = previous && direction < 0;
    if (!backwards && clump_space_kind(*next)) next = clump_release(*next, region, direction);
    if (backwards && clump_space_kind(*previous)) clump_release(*previous, region, direction);
    word_remove_empty(*emptied, region.words);
  }
  return next;
}

void delete_word(WORD_REC& word, POLY_REGN& region) {
  // Without a space behind it, nothing tells an emptied word from the one that ends the region.
  const bool ends_region = word.first_clump && !word.end_clump;
  if (word.first_clump == word.end_clump) return word_remove_empty(word, region.words);
  // The clumps are gathered first because releasing one deletes it, and the list could not be
  // followed from there.
  std::vector<CLUMP*> clumps;
  for (CLUMP* clump = word.first_clump; clump && clump != word.end_clump; clump = region.clumps.get_next(clump))
    clumps.push_back(clump);
  for (CLUMP* clump : clumps) clump_release(*clump, region, 0);
  if (ends_region) word_remove_empty(word, region.words);
}

void clump_range_clone(const CLUMP& first, const CLUMP& end, const DLIST<CLUMP>& clumps, TRIAL_PIECES& out) {
  std::vector<const CLUMP*> sources;
  std::vector<CLUMP*> copies;
  // `end` is copied too, so that letters of the range have a copy to end at.
  for (const CLUMP* clump = &first; clump; clump = clump == &end ? nullptr : clumps.get_next(clump)) {
    sources.push_back(clump);
    copies.push_back(clump_clone(*clump, out.outlines).release());
    out.clumps.append_at_end(copies.back());
  }
  link_copied_letters(sources, copies);
}

void letters_from_clump_range(const CLUMP& first, i32 n, const CLUMP& end, i32 area_limit, const POLY_STEP* excluded,
                              const DLIST<CLUMP>& clumps, DLIST<CLUMP>& out) {
  constexpr i32 ALL = -1;
  // A region of its own lets clump_release work on the copies without touching the real one.
  POLY_REGN scratch;
  std::vector<const CLUMP*> sources;
  std::vector<CLUMP*> copies;
  for (const CLUMP* clump = &first; clump; clump = clump == &end ? nullptr : clumps.get_next(clump), --n) {
    const bool is_end = clump == &end;
    // With n = 2, the first two clumps get `area_limit`, later ones 0 and the end ALL, as it
    // merely marks where letters stop and must not lose outlines.
    const i32 limit = is_end ? ALL : n > 0 ? area_limit : 0;
    sources.push_back(clump);
    copies.push_back(clump_clone_without_small(*clump, is_end ? nullptr : excluded, limit).release());
    scratch.clumps.append_at_end(copies.back());
  }
  link_copied_letters(sources, copies);

  // Calls `visit(letter, clump)` for the clumps of all letters but those of the end.
  const auto visit_spans = [&](auto&& visit) {
    for (CLUMP* clump : scratch.clumps)
      if (clump != copies.back())
        for (LETTER_REC* letter : clump->letters)
          for (const CLUMP* at = clump; at && at != letter->end_clump; at = scratch.clumps.get_next(at))
            visit(*letter, *at);
  };
  visit_spans([](LETTER_REC& letter, const CLUMP& clump) {
    if (!clump.outlines_left_out) return;
    letter.candidates.delete_all();  // it looks different now
    letter.chosen = letter.second_choice = nullptr;
  });
  // Runs over the vector, since releasing deletes members of the list. Only copies without
  // outlines are released, so none of the shared outlines is freed; spaces are kept although they
  // have none.
  for (CLUMP* copy : copies)
    if (copy != copies.back() && copy->outlines.empty() && !clump_space_kind(*copy)) clump_release(*copy, scratch, -1);
  // Comes after the releases, when the spans are final. A visit begins at the letter's first
  // clump, which clears the box and the count before anything is added.
  visit_spans([](LETTER_REC& letter, const CLUMP& clump) {
    if (&clump == letter.first_clump) letter.box = {}, letter.clump_count = 0;
    letter.box |= clump.box;
    ++letter.clump_count;
  });
  out.append_list(scratch.clumps);
}

}  // namespace zenk
