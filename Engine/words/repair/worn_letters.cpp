#include "Engine/words/repair/worn_letters.h"

#include <algorithm>
#include <string>
#include <string_view>

#include "Core/ocrclass/records/candidate.h"
#include "Core/ocrclass/records/letter.h"
#include "Core/ocrclass/records/region.h"
#include "Core/ocrclass/records/word_lattice.h"
#include "Engine/words/readings/letter_codes.h"
#include "host/text/characters.h"

namespace zenk {

namespace {

constexpr std::u16string_view ALIKE[] = {u"eco", u"nu", u"bh"};

// Another vowel can make another form of the word, or another name: "limite" and "limito", "Gorden" and "Gordon".
bool is_other_form(char16_t code, char16_t other, std::u16string_view word, i32 language) {
  const auto is_vowel = [](char16_t c) { return c == u'e' || c == u'o'; };
  const bool has_such_forms = language != LANG_ENGLISH && language != LANG_GERMAN;
  return is_vowel(code) && is_vowel(other) && (has_such_forms || !ChrUIsLower(word.front()));
}

// Short words turn into each other, and names have capitals.
bool may_be_misspelt(std::u16string_view word) {
  constexpr std::size_t LEAST_LETTERS = 5;
  return word.size() >= LEAST_LETTERS && ChrUIsAlpha(word.front()) && std::ranges::all_of(word.substr(1), ChrUIsLower);
}

// The letters between the marks on both sides.
std::u16string_view letters_of(std::u16string_view text) {
  while (!text.empty() && !ChrUIsAlNum(text.front())) text.remove_prefix(1);
  while (!text.empty() && !ChrUIsAlNum(text.back())) text.remove_suffix(1);
  return text;
}

struct Exchange {
  std::size_t at = 0;  // in the word
  char16_t code = 0;   // 0: none makes a word, or several do
};

Exchange find_exchange(const std::u16string& word, i32 language, PFSM_FACTORY& dictionary) {
  Exchange found;
  std::u16string other = word;
  for (std::size_t at = 0; at < word.size(); ++at)
    for (const std::u16string_view alike : ALIKE) {
      if (alike.find(word[at]) == alike.npos) continue;
      for (const char16_t code : alike) {
        other[at] = code;
        if (code == word[at] || is_other_form(word[at], code, word, language) || !dictionary.has_word(other)) continue;
        if (found.code) return {};
        found = {at, code};
      }
      other[at] = word[at];
    }
  return found;
}

void mend(WORD_CHOICE& reading, i32 language, PFSM_FACTORY& dictionary) {
  const std::u16string text = reading.text;
  const std::u16string_view letters = letters_of(text);
  if (!may_be_misspelt(letters)) return;
  const std::u16string word(letters);
  if (dictionary.has_word(word)) return;
  const Exchange exchange = find_exchange(word, language, dictionary);
  if (!exchange.code) return;
  std::size_t place = exchange.at + static_cast<std::size_t>(letters.data() - text.data());
  for (std::size_t i = 0; i < reading.entries.size(); ++i) {
    const CHOICE* const choice = reading.entries[i].choice;
    if (!choice) return;
    if (place < choice->count) {
      std::u16string codes = choice_codes_string(*choice);
      codes[place] = exchange.code;
      return read_letter_as(reading, i, codes);
    }
    place -= choice->count;
  }
}

}  // namespace

void mend_worn_letters(std::span<POLY_REGN* const> regions, PFSM_FACTORY& dictionary) {
  for (const POLY_REGN* region : regions) {
    bool goes_on = false;  // from the line before
    for (const REGION_WORD& word : region->chosen_words) {
      if (!word.reading || word_alt_test_flag(*word.alternative, WORD_ALT::EXCLUDED)) continue;
      const bool is_rest = std::exchange(goes_on, word.reading->text.ends_with(u'-'));
      if (!is_rest && !goes_on && word.reading->origin > WORD_CHOICE::SYS_DICT)
        mend(*word.reading, region->language, dictionary);
    }
  }
}

}  // namespace zenk
