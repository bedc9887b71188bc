/*
 * Walks each region's chosen words in threes and corrects the middle one. Between two words of one
 * font it may join that font; between different fonts its own font may take over a neighbour's
 * size, the left one being tried first. A changed index is seen by the next three words, and a
 * changed size by all words that share the font record.
 */
#include "Engine/words/fonts/size_smoothing.h"

#include <cmath>

#include "Core/ocrclass/records/clump.h"
#include "Core/ocrclass/records/word_lattice.h"
#include "Engine/words/fonts/font_merging.h"
#include "Engine/words/fonts/font_samples.h"
#include "Engine/words/fonts/font_scores.h"
#include "Engine/words/fonts/word_heights.h"

namespace zenk {

namespace {

// Beyond the checks of the word itself, the two fonts as wholes must be alike in boldness.
bool is_of_font(FONT_WORD& word, const FONTSTAT& own, const FONTSTAT& around) {
  return !fontmgr_italic_conflict(word, around) && !fontmgr_mark_conflict(word, around) &&
         !fontmgr_word_misfits_font(word, around) && !fontmgr_serif_uniform(word, around) &&
         fontmgr_class_boldness_compare(own, around, MERGE_PASS::FIRST, word.pack) >= 1;
}

// The font takes the size of a neighbour that is well measured and nearer to what the word's line says.
bool take_size(FONT_WORD& word, FONTSTAT& font, const FONTSTAT* neighbour, i32 line_size) {
  if (!neighbour || fontmgr_word_misfits_font(word, *neighbour)) return false;
  FONT_MEASURE& size = font.heights[FONTSTAT::SIZE];
  const FONT_MEASURE& other = neighbour->heights[FONTSTAT::SIZE];
  const f32 line = static_cast<f32>(line_size);
  // The neighbour needs more than a quarter of the font's samples: against 10 it needs 3, as the
  // division rounds down. With a line size of 40 and a word of 34, a neighbour's 37 is nearer and
  // passes.
  if (std::abs(other.count) <= std::abs(size.count) / 4 ||
      std::abs(other.mean - line) >= std::abs(static_cast<f32>(word.heights.size) - line))
    return false;
  // Only the mean moves; the count and spread remain those of the font's own samples.
  size.mean = other.mean;
  return true;
}

void smooth(const WORD_REC& before, WORD_REC& word, const WORD_REC& after, const POLY_REGN& region,
            const LangPack& pack, FONTSTAT_TABLE& table) {
  constexpr f64 SAME_SIZE = 1.15;
  FONTSTAT* own = fontstat_get(table, word.word_value);
  // A word with the font of its left neighbour does not stand alone.
  if (!own || before.word_value == word.word_value || !word.first_clump || !word.alternatives.front()) return;
  FONT_WORD measured(word, pack, region);
  fontmgr_word_heights(measured);
  const FONTSTAT *left = fontstat_get(table, before.word_value), *right = fontstat_get(table, after.word_value);
  if (left && left == right) {
    if (!is_of_font(measured, *own, *left)) return;
    word.word_value = left->font_index;
    // The alternatives keep the same index as the word, so choosing another reading later does not
    // bring back the old font.
    for (WORD_ALT* alternative : word.alternatives) alternative->font_index = word.word_value;
    return;
  }
  const i32 line_size = word.first_clump->baseline - word.first_clump->cap_line;
  // The line agrees with the word's own height within the factor, so there is no contradiction to
  // resolve.
  if (approximately_equal_int(line_size, measured.heights.size, SAME_SIZE)) return;
  if (!take_size(measured, *own, left, line_size)) take_size(measured, *own, right, line_size);
}

}  // namespace

void paws_size_smoothing(std::span<POLY_REGN* const> regions, const LangPack& pack, FONTSTAT_TABLE& table) {
  for (POLY_REGN* region : regions) {
    const std::vector<REGION_WORD>& words = region->chosen_words;
    // The first and last words have a neighbour on one side only and are never the middle one.
    for (std::size_t i = 2; i < words.size(); ++i)
      smooth(*words[i - 2].alternative->first_word, *words[i - 1].alternative->first_word,
             *words[i].alternative->first_word, *region, pack, table);
  }
}

}  // namespace zenk
