#include "host/loading/text_sense.h"

#include <unicode/uchar.h>

#include <algorithm>
#include <iterator>

#include "host/page/left_out.h"

namespace zenk {

f32 chance_of(std::span<const LETTER> word) {
  enum { IN_NO_DICTIONARY, IN_A_DICTIONARY, WITHOUT_LETTERS, KINDS };
  constexpr u8 NOT_IN_DICTIONARY = 0x80;    // of LETTER::confidence
  constexpr std::size_t LONGER[] = {3, 6};  // characters
  constexpr u8 LESS_SURE[] = {5, 20, 50};   // of the worst one
  // Of 100 such words on 56 scanned pages, each read in five ways. Rows are lengths, columns say how sure.
  constexpr u8 RIGHT[KINDS][std::size(LONGER) + 1][std::size(LESS_SURE) + 1] = {
      {{48, 27, 9, 4}, {78, 65, 25, 9}, {89, 75, 38, 11}},
      {{99, 88, 67, 42}, {99, 94, 83, 59}, {99, 96, 91, 75}},
      {{72, 36, 15, 11}, {95, 83, 58, 34}, {98, 87, 76, 29}}};
  int kind = WITHOUT_LETTERS;
  u8 worst = 0;
  for (const LETTER& letter : word) {
    if (letter.confidence & NOT_IN_DICTIONARY)
      kind = IN_NO_DICTIONARY;
    else if (kind == WITHOUT_LETTERS && u_isalpha(letter.code))
      kind = IN_A_DICTIONARY;
    worst = std::max<u8>(worst, letter.confidence & ~NOT_IN_DICTIONARY);
  }
  const auto length = std::ranges::upper_bound(LONGER, word.size()) - std::begin(LONGER);
  const auto sureness = std::ranges::upper_bound(LESS_SURE, worst) - std::begin(LESS_SURE);
  return static_cast<f32>(RIGHT[kind][length][sureness]) / 100;
}

TEXT_SENSE sense_of(const CLetterCont& letters, const std::function<bool(const LETTER&)>& counts) {
  TEXT_SENSE sense;
  for_each_word(letters, [&](std::span<const LETTER> word) {
    if (counts && !counts(word.front())) return;
    const f32 length = static_cast<f32>(word.size()), chance = chance_of(word);
    sense.right += chance * length, sense.wrong += (1 - chance) * length;
  });
  for (const LETTER& letter : letters.letters())
    if (!counts || counts(letter)) sense.wrong += static_cast<f32>(left_out_before(letter));
  return sense;
}

}  // namespace zenk
