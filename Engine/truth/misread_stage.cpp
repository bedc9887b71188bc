/*
 * Decides which step of recognition to blame for a misread word, by asking what the letters
 * already made could have said. The tests run in order, and the first that gives an answer ends
 * the search: candidates that spell the truth, then reference boxes, then a trial of other cuts,
 * and at last a comparison of text lengths.
 */
#include "Engine/truth/misread_stage.h"

#include <algorithm>
#include <vector>

#include "Core/ocrclass/places/box_grid.h"
#include "Core/ocrclass/records/clump.h"
#include "Core/ocrclass/records/letter.h"
#include "Engine/chop/search/letter_chopping.h"
#include "Engine/classifiers/classifier_set.h"
#include "Engine/classifiers/modules/reference_boxes.h"
#include "Engine/classifiers/pack/language_pack.h"
#include "Engine/truth/difference_report.h"
#include "Engine/words/search/spelling.h"
#include "thresholds/comparison_thresholds.h"

namespace zenk {

namespace {

// Whether each reference box of the word is the place of a letter, in whatever way to put its clumps together.
bool has_true_letters(const WORD_ALT& word, const POLY_REGN& region) {
  std::vector<I2BOX> letters;
  const CLUMP* const end = word.last_word->end_clump;
  for (const CLUMP* clump = word.first_word->first_clump; clump && clump != end; clump = region.clumps.get_next(clump))
    for (const LETTER_REC* letter : clump->letters) letters.push_back(letter->box);
  return std::ranges::all_of(reference_grid().overlapping(word.box), [&](const XY_BOX* reference) {
    const I2BOX box = grid_box(*reference);
    // More than half of the box must lie within the word in both directions, so that neighbours do
    // not count: of a box 20 wide, 11 are enough and 10 are not.
    const bool is_of_word = 2 * box.h_overlap(word.box) > box.width() && 2 * box.v_overlap(word.box) > box.height();
    return !is_of_word || std::ranges::any_of(letters, [&](const I2BOX& letter) {
      return refbox_compare(letter, reference) == REFBOX_MATCH::EXACT;
    });
  });
}

}  // namespace

const char* misread_stage_name(MISREAD_STAGE stage) {
  switch (stage) {
    case MISREAD_STAGE::CUTTING:
      return "cut wrongly";
    case MISREAD_STAGE::READING:
      return "read wrongly";
    case MISREAD_STAGE::SEARCH:
      return "lost in the search";
    default:
      return "";
  }
}

MISREAD_STAGE misread_stage(const std::u16string& truth, const std::u16string& read, const WORD_ALT& word,
                            POLY_REGN& region) {
  constexpr int BY_CANDIDATES = 1;  // of spell_cost
  if (!word.first_word || !word.last_word || !word.first_word->first_clump) return MISREAD_STAGE::UNKNOWN;
  CLUMP &first = *word.first_word->first_clump, *const end = word.last_word->end_clump;
  const std::vector<u16> codes(truth.begin(), truth.end());
  // The candidates at hand spell the truth, so neither the cuts nor the classifiers are to blame.
  if (spell_cost(codes, first, end) <= BY_CANDIDATES) return MISREAD_STAGE::SEARCH;
  // With reference boxes the answer is final, and no cuts are tried.
  if (grid_is_built(reference_grid()))
    return has_true_letters(word, region) ? MISREAD_STAGE::READING : MISREAD_STAGE::CUTTING;
  // A trial that fails proves nothing yet: short texts then go on to the comparison of lengths,
  // like long ones.
  if (std::ssize(truth) <= diffstr_cfs_enabled &&
      cuts_can_spell(codes, first, end, {classifier_set(), language_pack(), region, word.font_index}))
    return MISREAD_STAGE::CUTTING;
  // As many letters read as there are in the truth speak for right cuts: "e" read as "c" gives
  // READING, but "rn" read as "m", two against one, gives CUTTING.
  const bool same_letters = std::ranges::all_of(
      text_confusions(truth, read), [](const CONFUSED_TEXT& text) { return text.truth.size() == text.read.size(); });
  return same_letters ? MISREAD_STAGE::READING : MISREAD_STAGE::CUTTING;
}

}  // namespace zenk
