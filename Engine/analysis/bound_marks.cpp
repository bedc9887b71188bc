/*
 * Decides from the spacing and text of neighbouring words whether a full stop or comma belongs to
 * the word before it, and whether a number continues behind such a mark. Both tests first measure
 * the gap relative to the letter height, which also rules out missing neighbours.
 */
#include "Engine/analysis/bound_marks.h"

#include "Core/ocrclass/records/clump.h"
#include "Core/ocrclass/records/word_lattice.h"
#include "host/text/characters.h"

namespace zenk {

namespace {

// In hundredths of the x-height at the first letter of the word at `i`; out of reach where they are on two lines.
i32 gap_before(std::span<const REGION_WORD> words, std::size_t i) {
  constexpr i32 FAR = 10000;
  if (i == 0 || !words[i].reading || !words[i - 1].reading) return FAR;
  const WORD_ALT &left = *words[i - 1].alternative, &right = *words[i].alternative;
  if (!left.last_word || !right.first_word || left.last_word->line != right.first_word->line) return FAR;
  const CLUMP* const clump = right.first_word->first_clump;
  const i32 x_height = clump ? clump->baseline - clump->x_line : 0;
  // A gap of 15 at an x-height of 20 gives 75: close enough for a mark, too far for digits behind
  // it. Overlapping boxes give a negative gap, which counts as close.
  return x_height > 0 ? 100 * (right.box.x0 - left.box.x1) / x_height : FAR;
}

}  // namespace

bool follows_closely(std::span<const REGION_WORD> words, std::size_t i) {
  constexpr i32 CLOSE = 100;
  if (gap_before(words, i) >= CLOSE) return false;
  const std::u16string &mark = words[i].reading->text, &before = words[i - 1].reading->text;
  const bool is_of_leader = i + 1 < words.size() && words[i + 1].reading && words[i + 1].reading->text == mark;
  return (mark == u"." || mark == u",") && !is_of_leader && !before.empty() && ChrUIsAlNum(before.back());
}

bool goes_on_behind_mark(std::span<const REGION_WORD> words, std::size_t i) {
  constexpr i32 CLOSE = 70;
  // When both tests pass, words[i - 2] exists and its text is not empty, which the lines below
  // rely on.
  if (gap_before(words, i) >= CLOSE || !follows_closely(words, i - 1)) return false;
  const std::u16string &before = words[i - 2].reading->text, &own = words[i].reading->text;
  return ChrUIsDigit(before.back()) && !own.empty() && ChrUIsDigit(own.front());
}

}  // namespace zenk
