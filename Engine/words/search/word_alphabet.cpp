/*
 * Adds up signs from the codes in the top choice of each clump's first letter, and writes all
 * candidates of the word in the alphabet that the sum points to. The clumps around the word are
 * asked only when its own sum is zero.
 */
#include "Engine/words/search/word_alphabet.h"

#include <cstdlib>

#include "Core/ocrclass/letters/alphabets.h"
#include "Core/ocrclass/letters/word_clumps.h"
#include "Core/ocrclass/records/clump.h"
#include "Core/ocrclass/records/engine_state.h"
#include "Core/ocrclass/records/letter.h"
#include "Core/ocrclass/records/region.h"
#include "Core/ocrclass/records/word_lattice.h"

namespace zenk {

namespace {

i32 sign_of(const CLUMP& clump) {
  const LETTER_REC* letter = clump.letters.front();
  const CHOICE* choice = letter ? letter_top_choice(*letter) : nullptr;
  // Worn letters are taken for Latin ones more often than the other way round.
  constexpr i32 WEIGHT_OF_PAGE = 2;
  i32 sign = 0;
  if (choice)
    for (const u16 code : choice_codes(*choice)) {
      // A code of sign 1 counts 2, so beside one of sign -1 the sum is 2 - 1 = 1 and the page's
      // alphabet wins.
      const i32 own = alphabet_sign(code);
      sign += own > 0 ? WEIGHT_OF_PAGE : own;
    }
  return sign;
}

// What the letters on both sides say, near ones first.
i32 sign_of_neighbours(const WORD_ALT& word, const POLY_REGN& region) {
  constexpr i32 REACH = 40, ENOUGH = 3;
  const CLUMP *before = region.clumps.get_prev(word.first_word->first_clump), *after = word.last_word->end_clump;
  i32 sign = 0;
  // The sum is tested only between rounds, so both sides are heard equally far out. A side that
  // has run out is passed over.
  for (i32 i = 0; i < REACH && std::abs(sign) < ENOUGH && (before || after); ++i) {
    if (before) sign += sign_of(*before), before = region.clumps.get_prev(before);
    if (after) sign += sign_of(*after), after = region.clumps.get_next(after);
  }
  return sign;
}

}  // namespace

void settle_word_alphabet(const WORD_ALT& word, const POLY_REGN& region) {
  if (!special_script_flag() || !word.first_word || !word.first_word->first_clump || !word.last_word) return;
  i32 sign = 0;
  for (const CLUMP* clump : WORD_CLUMPS(word, region.clumps)) sign += sign_of(*clump);
  if (sign == 0) sign = sign_of_neighbours(word, region);
  // A sum that is zero even with the neighbours leaves the word in the page's alphabet.
  const ALPHABET alphabet = sign < 0 ? ALPHABET::LATIN : ALPHABET::OF_PAGE;
  for (const CLUMP* clump : WORD_CLUMPS(word, region.clumps))
    for (const LETTER_REC* letter : clump->letters)
      for (CHOICE* choice : letter->candidates) choice_set_alphabet(*choice, alphabet);
}

}  // namespace zenk
