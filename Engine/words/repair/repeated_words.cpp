#include "Engine/words/repair/repeated_words.h"

#include <algorithm>
#include <cstddef>
#include <iterator>
#include <map>
#include <string>
#include <utility>
#include <vector>

#include "Core/ocrclass/records/candidate.h"
#include "Core/ocrclass/records/letter.h"
#include "Core/ocrclass/records/region.h"
#include "Core/ocrclass/records/word_lattice.h"
#include "Engine/classifiers/pack/known_words.h"
#include "Engine/words/readings/chosen_text.h"
#include "host/text/characters.h"
#include "host/text/word_machines.h"

namespace zenk {

namespace {

// A word without the marks around it.
struct PLAIN_WORD {
  WORD_CHOICE* reading;
  std::size_t first;  // entry of its first letter
  std::u16string text;
};

// Empty for words with figures, and where an entry says several letters.
std::u16string letters_of(const WORD_CHOICE& reading, std::size_t& first) {
  std::size_t end = reading.entries.size();
  for (first = 0; first < end && !ChrUIsAlpha(code_of(reading.entries[first]));) ++first;
  while (end > first && !ChrUIsAlpha(code_of(reading.entries[end - 1]))) --end;
  std::u16string text;
  for (std::size_t i = first; i < end; ++i) {
    const u16 code = code_of(reading.entries[i]);
    if (!code || ChrUIsDigit(code)) return {};
    text += static_cast<char16_t>(code);
  }
  return text;
}

// What the letter says for another code than the one that it was read as.
i64 evidence(const WORD_ENTRY& entry, char16_t code) {
  const CHOICE* other = nullptr;
  for (const CHOICE* choice : entry.letter->candidates)
    if (!other && choice->is_combined() && choice->count == 1 && choice_code(*choice, 0) == code) other = choice;
  return i64{damaged_letter_score(other, *entry.letter)} - damaged_letter_score(entry.choice, *entry.letter);
}

// A word that also begins a sentence keeps its capital there.
bool says_the_same(const std::u16string& other, const std::u16string& word, std::size_t i) {
  return other[i] == word[i] || (i == 0 && ChrUConv2Lower(other[i]) == ChrUConv2Lower(word[i]));
}

// What speaks for the other word of the same length; 0 or less: nothing does.
i64 lead_of(const std::u16string& other, const PLAIN_WORD& word) {
  constexpr std::size_t MOST = 2, PARTS = 3;  // of its letters may differ: two, and a third
  const std::size_t size = word.text.size();
  std::size_t differences = 0;
  i64 lead = known_word_advantage(std::ssize(other)) / 2;  // the page vouches less for a word than a dictionary
  for (std::size_t i = 0; i < size; ++i) {
    if (says_the_same(other, word.text, i)) continue;
    if (++differences > MOST || PARTS * differences > size) return 0;
    lead += evidence(word.reading->entries[word.first + i], other[i]);
  }
  return lead;
}

}  // namespace

void settle_repeated_words(std::span<POLY_REGN* const> regions, PFSM_FACTORY& dictionary) {
  constexpr std::size_t SHORTEST = 3;
  std::map<std::u16string, int> counts;
  std::vector<PLAIN_WORD> words;
  for_chosen_words(regions, [&](const CHOSEN_WORD& word) {
    PLAIN_WORD plain{&word.reading, 0, {}};
    plain.text = letters_of(word.reading, plain.first);
    if (plain.text.size() < SHORTEST) return;
    ++counts[plain.text];
    words.push_back(std::move(plain));
  });
  std::map<std::size_t, std::vector<const std::u16string*>> repeated;  // by length
  std::ptrdiff_t known = 0;
  for (const auto& [text, count] : counts) {
    if (count > 1) repeated[text.size()].push_back(&text);
    known += dictionary.has_word(text);
  }
  // Without a list of the page's language every form of a word is unknown.
  if (2 * known < std::ssize(counts)) return;
  for (const PLAIN_WORD& word : words) {
    if (counts[word.text] > 1 || dictionary.has_word(word.text)) continue;
    const std::u16string* likely = nullptr;
    i64 most = 0;
    for (const std::u16string* other : repeated[word.text.size()])
      if (const i64 lead = lead_of(*other, word); lead > most) likely = other, most = lead;
    for (std::size_t i = 0; likely && i < word.text.size(); ++i)
      if (!says_the_same(*likely, word.text, i)) read_letter_as(*word.reading, word.first + i, (*likely)[i]);
  }
}

}  // namespace zenk
