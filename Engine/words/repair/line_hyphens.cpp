/*
 * Reads the last letter of a line as a hyphen when the word before it and the small letters that
 * begin the next line make a word the dictionary has. The letter must also look like a dash or be
 * a doubtful reading. The same join answers whether a hyphen that was already read parts a known
 * word.
 */
#include "Engine/words/repair/line_hyphens.h"

#include <algorithm>
#include <string>
#include <string_view>
#include <vector>

#include "Core/ocrclass/records/candidate.h"
#include "Core/ocrclass/records/clump.h"
#include "Core/ocrclass/records/letter.h"
#include "Core/ocrclass/records/region.h"
#include "Core/ocrclass/records/word_lattice.h"
#include "Engine/analysis/confidence.h"
#include "Engine/words/readings/chosen_text.h"
#include "host/text/characters.h"

namespace zenk {

namespace {

// The small letters that begin the next line; none where the word does not end its own.
std::u16string rest_of(const CHOSEN_WORD& word) {
  const std::vector<REGION_WORD>& words = word.region.chosen_words;
  const std::vector<WORD_ENTRY>& entries = word.reading.entries;
  const CLUMP* const end = entries.empty() || !entries.back().letter ? nullptr : entries.back().letter->end_clump;
  // The next word is sought in the same region only, so the last word of a region has no rest.
  if (!end || !clump_test_flags(*end, CLUMP::LINE_END) || word.at + 1 >= words.size() || !words[word.at + 1].reading)
    return {};
  const std::u16string& next = words[word.at + 1].reading->text;
  return {next.begin(), std::ranges::find_if_not(next, ChrUIsLower)};
}

// Quotes or brackets before the start do not count: "(to" and "day" have 2 and 3 letters, just
// enough for "today".
bool make_word(std::u16string_view start, std::u16string_view rest, PFSM_FACTORY& dictionary) {
  constexpr std::size_t SHORTEST = 5, SHORTEST_PART = 2;
  while (!start.empty() && !ChrUIsAlpha(start.front())) start.remove_prefix(1);
  return start.size() >= SHORTEST_PART && rest.size() >= SHORTEST_PART && start.size() + rest.size() >= SHORTEST &&
         dictionary.has_word(std::u16string(start).append(rest));
}

// A dash, however thick, or what the classifiers know for no letter; no higher than small ones.
bool may_be_hyphen(const WORD_ENTRY& entry) {
  constexpr f32 FLAT = 1.2f, LOW = 0.7f, HIGHEST = 1.1f;
  // Confidences of choices are a tenth of what right_in gives.
  constexpr i32 UNLIKELY = right_in(0.08) / 10;
  const CLUMP& clump = *entry.letter->first_clump;
  const I2BOX& box = entry.letter->box;
  const auto x_height = static_cast<f32>(clump.baseline - clump.x_line);
  const auto width = static_cast<f32>(box.width()), height = static_cast<f32>(box.height());
  // With an x-height of 20, a box 15 wide and 10 high passes: 15 is over 12, and 10 under 14.
  if (width >= FLAT * height && height < LOW * x_height) return true;
  return ChrUIsAlNum(code_of(entry)) && entry.choice->confidence < UNLIKELY && height < HIGHEST * x_height &&
         static_cast<f32>(clump.baseline - box.y0) < HIGHEST * x_height;
}

}  // namespace

void settle_line_hyphens(std::span<POLY_REGN* const> regions, PFSM_FACTORY& dictionary) {
  for_chosen_words(regions, [&dictionary](const CHOSEN_WORD& word) {
    const std::u16string rest = rest_of(word);
    std::u16string_view start = word.reading.text;
    // A rest proves that there is a last entry. Its code must also end the text, since the cut
    // below takes one character for that entry.
    if (rest.empty() || start.empty() || start.back() != code_of(word.reading.entries.back()) || start.back() == u'-')
      return;
    start.remove_suffix(1);
    if (may_be_hyphen(word.reading.entries.back()) && make_word(start, rest, dictionary))
      read_letter_as(word.reading, word.reading.entries.size() - 1, u'-');
  });
}

bool is_part_of_known_word(const CHOSEN_WORD& word, PFSM_FACTORY& dictionary) {
  std::u16string_view text = word.reading.text;
  if (!text.ends_with(u'-')) return false;
  text.remove_suffix(1);
  // Without a rest this is false, as both parts need two letters.
  return make_word(text, rest_of(word), dictionary);
}

}  // namespace zenk
