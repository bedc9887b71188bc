/*
 * Compares the words of a region with a store of letters whose text and places are already known,
 * and moves word borders to agree with it. Words are walked in order, and each clump is matched to
 * a known letter by its box. Where the known text starts a word inside one of ours, the word is
 * split there; where it runs on across a space of ours, that space gets grade 1. The last letter
 * and its match are carried from word to word, so the order of the walk matters.
 */
#include "Engine/words/repair/known_text.h"

#include <string_view>

#include "Core/ocrclass/letters/letter_operations.h"
#include "Core/ocrclass/records/candidate.h"
#include "Core/ocrclass/records/clump.h"
#include "Core/ocrclass/records/letter.h"
#include "Core/ocrclass/records/region.h"
#include "Core/ocrclass/records/text_line.h"
#include "Core/ocrclass/records/word_lattice.h"
#include "Engine/words/repair/word_surgery.h"
#include "host/text/characters.h"

namespace zenk {

namespace {

// Strokes and marks that pieces of other letters are taken for.
bool is_thin(u16 code) {
  constexpr std::u16string_view THIN = u"Iilrt!()1'`\"=[]{}<>/\\,-._:;~*|+^\u00a1";
  return THIN.find(static_cast<char16_t>(code)) != THIN.npos;
}
// I, l and O are left out because they are easily taken for the digits 1 and 0.
bool is_sure_letter(u16 code) { return ChrUIsAlpha(code) && code != 'I' && code != 'O' && code != 'l'; }

// A letter without candidates gives 0, which is not among the thin codes and so does not hold back
// a split.
u16 first_code(const LETTER_REC& letter) {
  return letter.candidates.empty() ? u16{0} : choice_code(*letter.candidates.front(), 0);
}

class KNOWN_TEXT {
 public:
  KNOWN_TEXT(POLY_REGN& region, const BOX_GRID<const KNOWN_LETTER_BOX>& store, const KNOWN_LETTERS& letters)
      : region_(region), store_(store), letters_(letters) {}

  void break_words() {
    CLUMP* space = region_.words.empty() ? nullptr : space_before(*region_.words.front());
    for (WORD_REC* word = region_.words.front(); word; word = region_.words.get_next(word)) {
      const WORD_ALT* alternative = word->alternatives.front();
      const bool is_settled = !alternative || word_alt_test_flag(*alternative, WORD_ALT::EXCLUDED) || !word->line ||
                              line_test_flags(*word->line, LINE_REC::FIXED_PITCH);
      if (!is_settled) break_word(*word, space);
      // A settled word leaves no space behind, since its letters never reached `previous_code_`
      // and the next word would be compared with an older letter.
      space = is_settled ? nullptr : word->end_clump;
    }
    removed_.forget(region_);
  }

 private:
  CLUMP* space_before(const WORD_REC& word) const {
    return word.first_clump ? region_.clumps.get_prev(word.first_clump) : nullptr;
  }

  const KNOWN_LETTER_BOX* known_at(const CLUMP& clump, const CLUMP* before) const {
    const CLUMP* next = region_.clumps.get_next(&clump);
    // A space is no neighbour to match by, so the last letter of a word is looked up without one.
    if (next && clump_space_kind(*next)) next = nullptr;
    return grid_neighbours_b(store_, clump.box, before ? &before->box : nullptr, next ? &next->box : nullptr).first;
  }

  bool is_space(std::ptrdiff_t at) const { return at >= 0 && at < letters_.count && letters_.letters[at].code == ' '; }
  // `known` must point into `letters_.letters`, as its index comes from pointer subtraction. No
  // match counts as a start, which keeps the space before it as it is.
  bool starts_word(const KNOWN_LETTER_BOX* known) const {
    return !known || known == letters_.letters || is_space(known - letters_.letters - 1);
  }
  // One letter between two spaces: text that is set wide, not a word.
  bool stands_alone(const KNOWN_LETTER_BOX& known) const {
    const std::ptrdiff_t at = &known - letters_.letters;
    // In "w o r d" the r at 4 has spaces at 5 and 1, so it stands alone; in "it is a test" the a
    // at 6 has letters at 3 and 4, so a split before it is still allowed.
    return is_space(at + 1) && (at < 3 || is_space(at - 2) || is_space(at - 3));
  }

  void break_word(WORD_REC& word, CLUMP* space) {
    const CLUMP* before = nullptr;
    LETTER_REC* left = nullptr;
    for (CLUMP* clump = word.first_clump; clump && clump != word.end_clump; clump = region_.clumps.get_next(clump)) {
      LETTER_REC* letter = letter_first_main(clump->letters);
      if (clump_space_kind(*clump) || !letter) continue;
      const u16 code = first_code(*letter);
      const KNOWN_LETTER_BOX* known = known_at(*clump, before);
      const bool starts = starts_word(known);
      if (!before) {
        // Digits on either side leave the space alone, and at least one side must be a sure
        // letter.
        const bool weak = space && clump_space_kind(*space) && known && !starts &&
                          !clump_test_flags(*space, CLUMP::TAB | CLUMP::LINE_END) && !ChrUIsDigit(previous_code_) &&
                          !ChrUIsDigit(code) && (is_sure_letter(previous_code_) || is_sure_letter(code));
        if (weak) space_set_grade(1, *space);
      } else if (known && known != previous_known_ && starts && left && !stands_alone(*known) &&
                 !letter_test_flags(*letter, LETTER_REC::SPACED) && !letter_test_flags(*left, LETTER_REC::SPACED) &&
                 !(is_thin(previous_code_) && is_thin(code)) &&
                 word_split_alternative(2, word, *left, *letter, region_, removed_)) {
        return;  // from this clump on it is the next word
      }
      previous_known_ = known;
      previous_code_ = code;
      before = clump;
      left = letter;
    }
  }

  POLY_REGN& region_;
  const BOX_GRID<const KNOWN_LETTER_BOX>& store_;
  const KNOWN_LETTERS& letters_;
  REMOVED_LETTERS removed_;
  const KNOWN_LETTER_BOX* previous_known_ = nullptr;
  // A digit to begin with, so the space before the region's first word is never regraded.
  u16 previous_code_ = '0';
};

}  // namespace

void words_from_known_text(std::span<POLY_REGN* const> regions, const BOX_GRID<const KNOWN_LETTER_BOX>& store,
                           const KNOWN_LETTERS& letters) {
  if (!grid_is_built(store)) return;
  // A fresh object for each region keeps the last letter of one from being compared with the first
  // of the next.
  for (POLY_REGN* region : regions) KNOWN_TEXT(*region, store, letters).break_words();
}

}  // namespace zenk
