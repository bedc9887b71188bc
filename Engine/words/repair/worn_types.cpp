/*
 * Finds which letter the page prints in place of another, and rereads typed words by that
 * exchange. Words that the dictionary lacks are gathered once; then, round by round, the exchange
 * that makes the most different known words of them is written back into the readings, through the
 * place kept for each letter. Words mended so leave the list. Where they were a large enough part,
 * the rest is tried by the cost of its spelling.
 */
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
#include "Engine/words/search/trigram_table.h"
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

// A typed word that the dictionary lacks: its letters, with the hyphens between them, and where each stands.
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
        // Quotes and commas drop out, but a hyphen stays once a letter stands before it. The place
        // counts all codes of the entry, those left out too, so that read_as() finds the right one
        // again.
        if (!ChrUIsAlpha(codes[c]) && (unknown.letters.empty() || codes[c] != u'-')) continue;
        unknown.letters += codes[c];
        unknown.places.push_back({i, c});
      }
    }
    while (!unknown.letters.empty() && !ChrUIsAlpha(unknown.letters.back()))
      unknown.letters.pop_back(), unknown.places.pop_back();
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
  // Fewer exchanges go first, and each set of places is looked up once, when its size is due: at
  // most 15 sets for four places. With "c" read for "o", "tcc" is asked as "toc", "tco" and then
  // "too".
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

// Of which damage makes most of the words; null when it makes too few.
const WORN* worst_type(std::span<const UNKNOWN_WORD> words, PFSM_FACTORY& dictionary) {
  constexpr std::size_t ENOUGH = 6;   // different words
  constexpr std::size_t ASKED = 300;  // a page of nonsense has thousands
  if (words.size() < ENOUGH) return nullptr;
  const WORN* worst = nullptr;
  // Different results count, not words: "tc" read six times gives a single "to". Starting at 5
  // asks for at least 6.
  std::size_t most = ENOUGH - 1;
  for (const WORN& type : TYPES) {
    std::set<std::u16string> known;
    for (const UNKNOWN_WORD& word : words.first(std::min(words.size(), ASKED)))
      if (const std::u16string other = exchanged(word.letters, type, dictionary); !other.empty()) known.insert(other);
    if (known.size() > most) worst = &type, most = known.size();
  }
  return worst;
}

void read_as(const UNKNOWN_WORD& word, std::u16string_view other) {
  for (std::size_t i = 0; i < other.size(); ++i) {
    if (other[i] == word.letters[i]) continue;
    const auto [entry, character] = word.places[i];
    // Fetched anew for each exchange: two letters of one entry may change, and the second must
    // keep the first.
    std::u16string codes = codes_of(word.reading->entries[entry]);
    codes[character] = other[i];
    read_letter_as(*word.reading, entry, codes);
  }
}

bool mend(const UNKNOWN_WORD& word, const WORN& type, PFSM_FACTORY& dictionary) {
  const std::u16string other = exchanged(word.letters, type, dictionary);
  read_as(word, other);
  return !other.empty();
}

// Names and halves of words are in no dictionary: there the letters beside tell which one was meant.
void mend_by_spelling(UNKNOWN_WORD& word, const WORN& type, i32 language) {
  constexpr std::size_t SHORTEST = 5;
  constexpr f32 CLEARLY = 3;
  if (word.letters.size() < SHORTEST) return;
  std::u16string best = word.letters;
  f32 cost = cost_of_spelling(best, language);
  // Letters are tried from left to right, each on top of the exchanges already kept, and an
  // exchange stays only where it lowers the cost by more than CLEARLY.
  for (char16_t& letter : best) {
    if (letter != type.read) continue;
    letter = type.meant;
    if (const f32 other = cost_of_spelling(best, language); other + CLEARLY < cost)
      cost = other;
    else
      letter = type.read;
  }
  // Must come before the letters are replaced, as read_as() changes only where the two differ.
  read_as(word, best);
  word.letters = best;
}

}  // namespace

void mend_worn_types(std::span<POLY_REGN* const> regions, PFSM_FACTORY& dictionary) {
  constexpr std::size_t FEW = 4;  // one in so many: other words are unknown for other reasons
  std::vector<UNKNOWN_WORD> words = unknown_words(regions, dictionary);
  // This ends because a type is chosen only if it mends at least six words, and those leave the
  // list.
  while (const WORN* const type = worst_type(words, dictionary)) {
    const std::size_t all = words.size();
    std::erase_if(words, [&](const UNKNOWN_WORD& word) { return mend(word, *type, dictionary); });
    // Of 40 words, 9 mended are too few to go on by spelling, 10 are enough. The next round sees
    // the letters as spelled here.
    if (FEW * (all - words.size()) < all) continue;
    for (UNKNOWN_WORD& word : words) mend_by_spelling(word, *type, regions.front()->language);
  }
}

}  // namespace zenk
