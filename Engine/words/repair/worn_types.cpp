#include "Engine/words/repair/worn_types.h"

#include <algorithm>
#include <set>
#include <string>
#include <utility>
#include <vector>

#include "Core/ocrclass/records/candidate.h"
#include "Core/ocrclass/records/letter.h"
#include "Core/ocrclass/records/region.h"
#include "Core/ocrclass/records/word_lattice.h"
#include "Engine/words/readings/chosen_text.h"
#include "host/text/characters.h"

namespace zenk {

namespace {

struct WORN {
  char16_t read, meant;
};
constexpr WORN TYPES[] = {{u'c', u'o'}, {u'c', u'e'}, {u'o', u'e'}, {u'e', u'o'}, {u'e', u'c'}, {u'o', u'c'},
                          {u'n', u'u'}, {u'u', u'n'}, {u'h', u'b'}, {u'b', u'h'}, {u'n', u'h'}, {u'h', u'n'}};

// Letters that touch are one entry.
struct PLACE {
  std::size_t entry, character;
};

// A typed word that the dictionary lacks: its letters, and where each of them stands.
struct UNKNOWN_WORD {
  WORD_CHOICE* reading;
  std::u16string letters;
  std::vector<PLACE> places;
};

std::u16string codes_of(const WORD_ENTRY& entry) {
  return entry.letter && entry.choice ? choice_codes_string(*entry.choice) : std::u16string();
}

std::vector<UNKNOWN_WORD> unknown_words(std::span<POLY_REGN* const> regions, PFSM_FACTORY& dictionary) {
  constexpr std::size_t SHORTEST = 2;
  std::vector<UNKNOWN_WORD> words;
  for_chosen_words(regions, [&](const CHOSEN_WORD& word) {
    if (!is_typed(word.alternative) || word.reading.text.ends_with(u'-')) return;
    UNKNOWN_WORD unknown{&word.reading, {}, {}};
    for (std::size_t i = 0; i < word.reading.entries.size(); ++i) {
      const std::u16string codes = codes_of(word.reading.entries[i]);
      for (std::size_t c = 0; c < codes.size(); ++c) {
        if (!ChrUIsAlpha(codes[c])) continue;
        unknown.letters += codes[c];
        unknown.places.push_back({i, c});
      }
    }
    if (unknown.letters.size() >= SHORTEST && !dictionary.has_word(unknown.letters))
      words.push_back(std::move(unknown));
  });
  return words;
}

// The word with some of these letters exchanged, as few as will do; empty when none is known.
std::u16string exchanged(const std::u16string& word, const WORN& type, PFSM_FACTORY& dictionary) {
  constexpr std::size_t MOST = 4;
  std::vector<std::size_t> places;
  for (std::size_t i = 0; i < word.size(); ++i)
    if (word[i] == type.read) places.push_back(i);
  if (places.empty() || places.size() > MOST) return {};
  for (std::size_t count = 1; count <= places.size(); ++count)
    for (unsigned chosen = 1; chosen < 1u << places.size(); ++chosen) {
      std::u16string other = word;
      std::size_t changes = 0;
      for (std::size_t i = 0; i < places.size(); ++i)
        if (chosen >> i & 1) other[places[i]] = type.meant, ++changes;
      if (changes == count && dictionary.has_word(other)) return other;
    }
  return {};
}

}  // namespace

void mend_worn_types(std::span<POLY_REGN* const> regions, PFSM_FACTORY& dictionary) {
  constexpr std::size_t ENOUGH = 6;   // different words
  constexpr std::size_t ASKED = 300;  // a page of nonsense has thousands
  const std::vector<UNKNOWN_WORD> words = unknown_words(regions, dictionary);
  const std::span<const UNKNOWN_WORD> asked(words.data(), std::min(words.size(), ASKED));
  if (words.size() < ENOUGH) return;
  const WORN* worn = nullptr;
  std::size_t most = ENOUGH - 1;
  for (const WORN& type : TYPES) {
    std::set<std::u16string> known;
    for (const UNKNOWN_WORD& word : asked)
      if (const std::u16string other = exchanged(word.letters, type, dictionary); !other.empty()) known.insert(other);
    if (known.size() > most) worn = &type, most = known.size();
  }
  if (!worn) return;
  for (const UNKNOWN_WORD& word : words) {
    const std::u16string other = exchanged(word.letters, *worn, dictionary);
    for (std::size_t i = 0; i < other.size(); ++i) {
      if (other[i] == word.letters[i]) continue;
      const auto [entry, character] = word.places[i];
      std::u16string codes = codes_of(word.reading->entries[entry]);
      codes[character] = other[i];
      read_letter_as(*word.reading, entry, codes);
    }
  }
}

}  // namespace zenk
