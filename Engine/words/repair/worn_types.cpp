#include "Engine/words/repair/worn_types.h"

#include <algorithm>
#include <compare>
#include <map>
#include <optional>
#include <set>
#include <string>
#include <utility>
#include <vector>

#include "Core/ocrclass/records/candidate.h"
#include "Core/ocrclass/records/letter.h"
#include "Core/ocrclass/records/region.h"
#include "Core/ocrclass/records/text_line.h"
#include "Core/ocrclass/records/word_lattice.h"
#include "Engine/words/readings/chosen_text.h"
#include "host/text/characters.h"

namespace zenk {

namespace {

// A type that has lost a stroke, and what it looks like then.
struct WORN {
  char16_t read, meant;
  auto operator<=>(const WORN&) const = default;
};

// A typed word of small letters that the dictionary lacks: its text, and the entry of each letter.
struct UNKNOWN_WORD {
  WORD_CHOICE* reading;
  std::u16string letters;
  std::vector<std::size_t> entries;
};

bool is_typed(const WORD_ALT& word) {
  const LINE_REC* line = word.first_word ? word.first_word->line : nullptr;
  return line && line_test_flags(*line, LINE_REC::FIXED_PITCH);
}

std::vector<UNKNOWN_WORD> unknown_words(std::span<POLY_REGN* const> regions, PFSM_FACTORY& dictionary) {
  constexpr std::size_t SHORTEST = 2;
  std::vector<UNKNOWN_WORD> words;
  for_chosen_words(regions, [&](const CHOSEN_WORD& word) {
    if (!is_typed(word.alternative) || word.reading.text.ends_with(u'-')) return;
    UNKNOWN_WORD unknown{&word.reading, {}, {}};
    for (std::size_t i = 0; i < word.reading.entries.size(); ++i) {
      const u16 code = code_of(word.reading.entries[i]);
      if (!ChrUIsAlpha(code)) continue;
      unknown.letters += static_cast<char16_t>(code);
      unknown.entries.push_back(i);
    }
    if (unknown.letters.size() >= SHORTEST && !dictionary.has_word(unknown.letters))
      words.push_back(std::move(unknown));
  });
  return words;
}

// Exchanges letters from `at` on until a word is known, as few as will do; false when none is.
bool exchange_letters(const PFSM* before, const WORN& type, std::u16string& word, std::size_t at) {
  const PFSM_HANDLE place(before);
  if (!place.is_set() || at == word.size()) return place.at_end();
  if (exchange_letters(place.advance(word[at]), type, word, at + 1)) return true;
  if (word[at] != type.read) return false;
  word[at] = type.meant;
  if (exchange_letters(place.advance(type.meant), type, word, at + 1)) return true;
  word[at] = type.read;
  return false;
}

// The words that become known by an exchange.
using EXCHANGES = std::map<WORN, std::set<std::u16string>>;

// The first letter of each row, worn, looks like the others: it has lost a stroke, or what closes it.
constexpr std::u16string_view LOOKS_LIKE[] = {u"daocuen", u"bohn", u"hbn", u"eco", u"ceo", u"oce", u"nuh", u"un",
                                              u"ftir",    u"tri",  u"kxn", u"pno", u"gao", u"qao", u"wvu"};

void note_exchanges(const std::u16string& word, PFSM_FACTORY& dictionary, EXCHANGES& exchanges) {
  for (const std::u16string_view looks : LOOKS_LIKE)
    for (const char16_t read : looks.substr(1)) {
      const WORN type{read, looks.front()};
      std::u16string other = word;
      if (word.find(read) != word.npos && exchange_letters(dictionary.get_dict_machine(), type, other, 0))
        exchanges[type].insert(other);
    }
}

// The exchange that makes most words. One is no accident where it makes many; a type that is known to be worn may look
// different each time.
std::optional<WORN> most_likely(const EXCHANGES& exchanges, const std::set<char16_t>& known_as_worn) {
  constexpr std::size_t ENOUGH = 6, ENOUGH_OF_WORN = 3;  // different words
  std::optional<WORN> worn;
  std::size_t most = 0;
  for (const auto& [exchange, words] : exchanges) {
    if (words.size() < (known_as_worn.contains(exchange.meant) ? ENOUGH_OF_WORN : ENOUGH) || words.size() <= most)
      continue;
    worn = exchange, most = words.size();
  }
  return worn;
}

}  // namespace

void mend_worn_types(std::span<POLY_REGN* const> regions, PFSM_FACTORY& dictionary) {
  constexpr std::size_t ASKED = 300;  // a page of nonsense has thousands
  std::vector<UNKNOWN_WORD> words = unknown_words(regions, dictionary);
  std::set<char16_t> known_as_worn;
  while (true) {
    EXCHANGES exchanges;
    for (const UNKNOWN_WORD& word : std::span(words).first(std::min(words.size(), ASKED)))
      note_exchanges(word.letters, dictionary, exchanges);
    const std::optional<WORN> worn = most_likely(exchanges, known_as_worn);
    if (!worn) return;
    known_as_worn.insert(worn->meant);
    std::erase_if(words, [&](const UNKNOWN_WORD& word) {
      std::u16string other = word.letters;
      if (!exchange_letters(dictionary.get_dict_machine(), *worn, other, 0)) return false;
      for (std::size_t i = 0; i < other.size(); ++i)
        if (other[i] != word.letters[i]) read_letter_as(*word.reading, word.entries[i], other[i], CHOICE::WORN_TYPES);
      return true;
    });
  }
}

}  // namespace zenk
