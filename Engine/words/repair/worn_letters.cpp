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

// Whether the shape says something else, or hardly this.
bool is_doubtful(const WORD_ENTRY& entry) {
  constexpr i32 SURE = 50;  // score of pcc; small print and worn letters come near to it
  for (const CHOICE* choice : entry.letter->candidates)
    if (!choice->is_combined() && choice->source == CHOICE::PCC)
      return choice->D >= SURE || !choice_same_codes(*choice, *entry.choice);
  return true;
}

std::u16string others_of(char16_t code, bool may_be_any) {
  if (may_be_any) return u"abcdefghijklmnopqrstuvwxyz";
  for (const std::u16string_view alike : ALIKE)
    if (alike.find(code) != alike.npos) return std::u16string(alike);
  return {};
}

// Finds the one letter that must be another, and reads it so. None when that makes several words.
void mend(WORD_CHOICE& reading, i32 language, PFSM_FACTORY& dictionary) {
  const std::u16string text = reading.text;
  const std::u16string_view letters = letters_of(text);
  if (!may_be_misspelt(letters)) return;
  std::u16string word(letters);
  if (dictionary.has_word(word)) return;
  const std::size_t first = static_cast<std::size_t>(letters.data() - text.data()), end = first + word.size();
  const bool is_name = !ChrUIsLower(word.front());

  std::size_t place = 0, found_entry = 0;
  std::u16string found;
  for (std::size_t i = 0; i < reading.entries.size(); ++i) {
    const WORD_ENTRY& entry = reading.entries[i];
    if (!entry.letter || !entry.choice) return;
    const bool may_be_any = !is_name && is_doubtful(entry);
    for (int c = 0; c < entry.choice->count; ++c, ++place) {
      if (place < first || place >= end) continue;
      char16_t& letter = word[place - first];
      const char16_t read = letter;
      for (const char16_t other : others_of(read, may_be_any)) {
        if (other == read || is_other_form(read, other, word, language)) continue;
        letter = other;
        const bool is_word = dictionary.has_word(word);
        letter = read;
        if (!is_word) continue;
        if (!found.empty()) return;
        found = choice_codes_string(*entry.choice);
        found[static_cast<std::size_t>(c)] = other;
        found_entry = i;
      }
    }
  }
  if (!found.empty()) read_letter_as(reading, found_entry, found);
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
