/*
 * Turns a word of the page into the letters that fonts are compared with, along with their
 * reading, confidence, ink and length of outline. clump_letter decides what counts as a letter,
 * word_letters collects them in the order of the region's clumps, and the constructor measures
 * them; the functions below it then work on that list.
 */
#include "Engine/words/fonts/font_word.h"

#include <algorithm>
#include <cstdlib>

#include "Core/ocrclass/letters/clump_measures.h"
#include "Core/ocrclass/letters/letter_operations.h"
#include "Core/ocrclass/records/candidate.h"
#include "Core/ocrclass/records/clump.h"
#include "Core/ocrclass/records/letter.h"
#include "Engine/classifiers/pack/candidate_confidence.h"
#include "Engine/words/fonts/word_marks.h"
#include "host/text/characters.h"

namespace zenk {

std::optional<WORD_LETTER> clump_letter(CLUMP& clump) {
  if (clump_space_kind(clump)) return std::nullopt;
  LETTER_REC* letter = letter_first_main(clump.letters);
  CHOICE* choice = letter ? letter_top_choice(*letter) : nullptr;
  if (!choice) return std::nullopt;
  return WORD_LETTER{&clump, letter, choice, choice_code(*choice, 0)};
}

// end_clump is the first clump behind the word; when it is null, the walk runs to the end of the
// region's clumps.
std::vector<WORD_LETTER> word_letters(const WORD_REC& word, const POLY_REGN& region) {
  std::vector<WORD_LETTER> letters;
  for (CLUMP* clump = word.first_clump; clump && clump != word.end_clump; clump = region.clumps.get_next(clump))
    if (const std::optional<WORD_LETTER> letter = clump_letter(*clump)) letters.push_back(*letter);
  return letters;
}

FONT_WORD::FONT_WORD(WORD_REC& a_word, const LangPack& a_pack, const POLY_REGN& a_region)
    : word(a_word),
      alternative(*a_word.alternatives.front()),
      region(a_region),
      pack(a_pack),
      italic_vote(word_italic_vote(alternative, region)),
      is_letter_like(clump_test_flags(*word.first_clump, CLUMP::LETTER_LIKE | CLUMP::IN_CELL)) {
  // The ink is taken without its sign, and the length is at least 1 because stroke_width divides
  // by it.
  for (const WORD_LETTER& one : word_letters(word, region))
    letters.push_back({one, lp_letter_confidence(pack, *one.letter, *one.choice, region),
                       static_cast<f32>(std::abs(clump_area(*one.clump))),
                       static_cast<f32>(std::max(clump_length(*one.clump), 1))});
}

bool fontmgr_word_skipped(const FONT_WORD& word) {
  // This holds for a word without any letters, too.
  return std::ranges::none_of(word.letters, [](const FONT_LETTER& one) { return ChrUIsAlNum(one.code); });
}

STROKE_MEANS fontmgr_word_stroke_means(const FONT_WORD& word) {
  STROKE_MEANS sum;
  f32 count = 0;
  for (const FONT_LETTER& one : word.letters) {
    if (!ChrUIsAlNum(one.code)) continue;
    sum.width += one.stroke_width();
    // Ink of 120 in a box of 10 by 30 adds 0.4.
    sum.filledness += one.ink / static_cast<f32>(std::max(one.clump->box.width() * one.clump->box.height(), 1));
    ++count;
  }
  return count > 0 ? STROKE_MEANS{sum.width / count, sum.filledness / count} : sum;
}

}  // namespace zenk
