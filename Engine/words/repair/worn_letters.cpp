#include "Engine/words/repair/worn_letters.h"

#include <algorithm>
#include <map>
#include <span>
#include <string>
#include <string_view>
#include <utility>

#include "Core/ocrclass/records/candidate.h"
#include "Core/ocrclass/records/letter.h"
#include "Core/ocrclass/records/region.h"
#include "Core/ocrclass/records/word_lattice.h"
#include "Engine/words/readings/chosen_text.h"
#include "Engine/words/repair/worn_words.h"
#include "host/text/characters.h"
#include "host/text/languages.h"
#include "host/text/word_shares.h"
#include "thresholds/startup.h"

namespace zenk {

namespace {

constexpr std::u16string_view ALIKE[] = {u"eco", u"nu", u"bh"};

// Languages whose verbs have endings that look like each other: "pasarnos" and "pasamos".
bool has_many_endings(i32 language) { return !language_row(language).has(LANGUAGE::FEW_ENDINGS); }

// Another vowel can make another form of the word, or another name: "limite" and "limito", "Gorden" and "Gordon".
bool is_other_form(char16_t code, char16_t other, std::u16string_view word, i32 language) {
  const auto is_vowel = [](char16_t c) { return c == u'a' || c == u'e' || c == u'o'; };
  return is_vowel(code) && is_vowel(other) && (has_many_endings(language) || !ChrUIsLower(word.front()));
}

// Short words turn into each other, and names have capitals.
constexpr std::size_t LEAST_LETTERS = 5;
bool may_be_misspelt(std::u16string_view word) {
  return ChrUIsAlpha(word.front()) && std::ranges::all_of(word.substr(1), ChrUIsLower);
}

// The letters between the marks on both sides.
std::u16string_view letters_of(std::u16string_view text) {
  while (!text.empty() && !ChrUIsAlNum(text.front())) text.remove_prefix(1);
  while (!text.empty() && !ChrUIsAlNum(text.back())) text.remove_suffix(1);
  return text;
}

// What one classifier believes first; null: it was not asked.
const CHOICE* first_of(const LETTER_REC& letter, u8 source) {
  for (const CHOICE* choice : letter.candidates)
    if (!choice->is_combined() && choice->source == source) return choice;
  return nullptr;
}

constexpr i32 CSEL_EXACT = 5;  // its score; letters of clean print have 0

// How sure the shape is of what the letter was read as.
enum class SHAPE { EXACT, LIKELY, DOUBTFUL };
SHAPE shape_of(const WORD_ENTRY& entry) {
  constexpr i32 EXACT = 25, LIKELY = 50;  // scores of pcc; small print and worn letters come near to the second one
  const CHOICE *const pcc = first_of(*entry.letter, CHOICE::PCC), *const csel = first_of(*entry.letter, CHOICE::CSEL);
  if (!pcc || pcc->score >= LIKELY || !choice_same_codes(*pcc, *entry.choice)) return SHAPE::DOUBTFUL;
  return pcc->score < EXACT && csel && csel->score <= CSEL_EXACT ? SHAPE::EXACT : SHAPE::LIKELY;
}

// Where nearly all small letters look exactly as they should, what is no known word is a rare one.
bool is_clean(std::span<POLY_REGN* const> regions) {
  constexpr std::ptrdiff_t ONE_OF = 20;  // may look otherwise
  std::ptrdiff_t letters = 0, others = 0;
  for_chosen_words(regions, [&](const CHOSEN_WORD& word) {
    for (const WORD_ENTRY& entry : word.reading.entries) {
      const CHOICE* const csel = entry.letter ? first_of(*entry.letter, CHOICE::CSEL) : nullptr;
      if (!csel || csel->count != 1 || !ChrUIsLower(choice_code(*csel, 0))) continue;
      ++letters, others += csel->score > CSEL_EXACT;
    }
  });
  return ONE_OF * others < letters;
}

// Whether the dictionary knows most words: on a page in another language its own usual words would only spoil others.
bool is_in_own_language(std::span<POLY_REGN* const> regions, PFSM_FACTORY& dictionary) {
  constexpr std::size_t LEAST = 3;  // letters; shorter ones are words of many languages
  std::ptrdiff_t words = 0, known = 0;
  for_chosen_words(regions, [&](const CHOSEN_WORD& word) {
    const std::u16string_view letters = letters_of(word.reading.text);
    if (letters.size() < LEAST || !std::ranges::all_of(letters, ChrUIsLower)) return;
    ++words, known += dictionary.has_word(std::u16string(letters));
  });
  return 2 * known > words;
}

// Small letters that may have been meant in place of the entry's character `at`.
std::u16string others_of(const WORD_ENTRY& entry, int at, SHAPE shape) {
  std::u16string others;
  if (shape == SHAPE::EXACT) return others;
  const auto code = static_cast<char16_t>(choice_code(*entry.choice, at));
  for (const std::u16string_view alike : ALIKE)
    if (alike.find(code) != alike.npos) others = alike;
  if (shape == SHAPE::LIKELY) return others;
  for (const CHOICE* choice : entry.letter->candidates) {
    const auto other = static_cast<char16_t>(ChrUConv2Lower(choice_code(*choice, at)));
    if (choice->count == entry.choice->count && ChrUIsLower(other) && others.find(other) == others.npos)
      others += other;
  }
  return others;
}

// Finds the one letter that must be another, and reads it so. None when that makes several words.
bool exchange_letter(WORD_CHOICE& reading, i32 language, PFSM_FACTORY& dictionary) {
  const std::u16string text = reading.text;
  const std::u16string_view letters = letters_of(text);
  std::u16string word(letters);
  const std::size_t first = static_cast<std::size_t>(letters.data() - text.data()), end = first + word.size();
  const bool is_name = !ChrUIsLower(word.front());

  std::size_t place = 0, found_entry = 0;
  std::u16string found;
  for (std::size_t i = 0; i < reading.entries.size(); ++i) {
    const WORD_ENTRY& entry = reading.entries[i];
    if (!entry.letter || !entry.choice) return false;
    // Names look like other names.
    const SHAPE shape = is_name ? std::min(shape_of(entry), SHAPE::LIKELY) : shape_of(entry);
    for (int c = 0; c < entry.choice->count; ++c, ++place) {
      if (place < first || place >= end) continue;
      char16_t& letter = word[place - first];
      const char16_t read = letter;
      for (const char16_t other : others_of(entry, c, shape)) {
        if (other == read || is_other_form(read, other, word, language)) continue;
        letter = other;
        const bool is_word = dictionary.has_word(word);
        letter = read;
        if (!is_word) continue;
        if (!found.empty()) return false;
        found = choice_codes_string(*entry.choice);
        found[static_cast<std::size_t>(c)] = other;
        found_entry = i;
      }
    }
  }
  if (!found.empty()) read_letter_as(reading, found_entry, found);
  return !found.empty();
}

// A broken letter that was read as two. The second one is left out then.
struct BROKEN {
  std::u16string_view read;
  char16_t meant;
};
constexpr BROKEN BROKEN_LETTERS[] = {{u"rn", u'm'}, {u"vv", u'w'}, {u"cl", u'd'}, {u"II", u'H'}, {u"ll", u'H'}};

void join_letters(WORD_CHOICE& reading, PFSM_FACTORY& dictionary) {
  std::u16string text;
  for (const WORD_ENTRY& entry : reading.entries) {
    if (!code_of(entry)) return;
    text += static_cast<char16_t>(code_of(entry));
  }
  for (const auto& [read, meant] : BROKEN_LETTERS) {
    const std::size_t at = text.find(read);
    if (at == text.npos) continue;
    std::u16string joined = text;
    joined.replace(at, read.size(), 1, meant);
    if (!dictionary.has_word(std::u16string(letters_of(joined)))) continue;
    read_letter_as(reading, at, meant);
    return read_letter_as(reading, at + 1, CODE_NULL);
  }
}

// Letters of some languages that print makes look like others, as an "ı" that touches the letter before it, or like
// two: both halves of an "æ" are letters, too, so are those of an "ü" in faint print, and a "ť" has an apostrophe.
struct OWN_LETTER {
  char16_t letter;
  std::u16string_view read, meant;
};
constexpr OWN_LETTER OWN_LETTERS[] = {
    {u'ı', u"h", u"lı"}, {u'ı', u"n", u"rı"}, {u'ı', u"m", u"ın"}, {u'ı', u"m", u"nı"},
    {u'æ', u"ae", u"æ"}, {u'æ', u"AE", u"Æ"}, {u'ü', u"ii", u"ü"}, {u'œ', u"ce", u"œ"},
    {u'ť', u"t'", u"ť"}, {u'ľ', u"l'", u"ľ"}, {u'ľ', u"I'", u"ľ"}, {u'ď', u"d'", u"ď"},
};

bool spell_in_own_letters(WORD_CHOICE& reading, i32 language, PFSM_FACTORY& dictionary) {
  const std::vector<WORD_ENTRY> entries = reading.entries;
  std::u16string text;
  for (const WORD_ENTRY& entry : entries) {
    if (!code_of(entry)) return false;
    text += static_cast<char16_t>(code_of(entry));
  }
  std::ranges::replace(text, u'’', u'\'');
  for (const auto& [letter, read, meant] : OWN_LETTERS) {
    if (!ChrIsLetterOfLanguage(language, letter)) continue;
    for (std::size_t at = text.find(read); at != text.npos; at = text.find(read, at + 1)) {
      std::u16string word = text;
      word.replace(at, read.size(), meant);
      if (!dictionary.has_word(std::u16string(letters_of(word)))) continue;
      read_letter_as(reading, at, meant);
      if (read.size() > 1) read_letter_as(reading, at + 1, CODE_NULL);
      return true;
    }
  }
  return false;
}

// French dictionaries have "coeur" beside "cœur". In print the halves of an "œ" are one piece of ink; typewriters have
// none.
void join_halves_of_oe(WORD_CHOICE& reading, i32 language, PFSM_FACTORY& dictionary) {
  if (!ChrIsLetterOfLanguage(language, u'œ')) return;
  const std::size_t at = reading.text.find(u"oe");
  if (at == reading.text.npos || reading.text.size() != reading.entries.size()) return;
  if (reading.entries[at].letter->box.x1 < reading.entries[at + 1].letter->box.x0) return;
  std::u16string word = reading.text;
  word.replace(at, 2, 1, u'œ');
  if (!dictionary.has_word(std::u16string(letters_of(word)))) return;
  read_letter_as(reading, at, u'œ');
  read_letter_as(reading, at + 1, CODE_NULL);
}

// Czech and Slovak words have no apostrophe: it is the mark of a "ť", "ľ" or "ď". Behind a word that begins with a
// quote it may be another quote.
void read_marks_beside_letters(WORD_CHOICE& reading, i32 language) {
  constexpr std::u16string_view PLAIN = u"tld", MARKED = u"ťľď", APOSTROPHES = u"'’";
  if (!ChrIsLetterOfLanguage(language, u'ť') || reading.text.empty() || !ChrUIsAlNum(reading.text.front())) return;
  for (std::size_t i = 0; i + 1 < reading.entries.size(); ++i) {
    const std::size_t letter = PLAIN.find(code_of(reading.entries[i]));
    if (letter == PLAIN.npos || APOSTROPHES.find(code_of(reading.entries[i + 1])) == APOSTROPHES.npos) continue;
    read_letter_as(reading, i, MARKED[letter]);
    read_letter_as(reading, i + 1, CODE_NULL);
  }
}

// "a,rmé": dirt inside a word that is known without it. Else it may be two words that have lost the space between them.
bool drop_inner_mark(WORD_CHOICE& reading, PFSM_FACTORY& dictionary) {
  constexpr std::u16string_view MARKS = u".,:;'*^~";
  const std::u16string text = codes_of(reading);
  const std::u16string_view word = letters_of(text);
  const std::size_t at = word.find_first_of(MARKS);
  if (at == word.npos || word.find_first_of(MARKS, at + 1) != word.npos || !ChrUIsLower(word[at - 1]) ||
      !ChrUIsLower(word[at + 1]))
    return false;
  const std::u16string before(word.substr(0, at)), behind(word.substr(at + 1));
  const bool are_two =
      before.size() > 1 && behind.size() > 1 && dictionary.has_word(before) && dictionary.has_word(behind);
  if (are_two || dictionary.has_word(std::u16string(word)) || !dictionary.has_word(before + behind)) return false;
  read_letter_as(reading, static_cast<std::size_t>(word.data() - text.data()) + at, CODE_NULL);
  return true;
}

// "imMer", "TUrning": the wide letters are taken for capitals most, and a "u" that the arm of a "T" touches. Others
// inside a word may be meant, as in names.
bool lower_inner_capitals(WORD_CHOICE& reading, PFSM_FACTORY& dictionary) {
  const auto is_wide = [](u16 code) { return code == 'M' || code == 'W' || code == 'U'; };
  std::u16string word(letters_of(reading.text));
  const auto capitals = std::count_if(word.begin() + 1, word.end(), ChrUIsUpper);
  if (capitals == 0 || 2 * capitals >= std::ssize(word)) return false;
  for (char16_t& letter : std::span(word).subspan(1))
    if (is_wide(letter)) letter = static_cast<char16_t>(ChrUConv2Lower(letter));
  if (std::any_of(word.begin() + 1, word.end(), ChrUIsUpper) || !dictionary.has_word(word)) return false;
  bool is_first = true;
  for (std::size_t i = 0; i < reading.entries.size(); ++i) {
    const u16 code = code_of(reading.entries[i]);
    if (!std::exchange(is_first, is_first && !ChrUIsAlNum(code)) && is_wide(code))
      read_letter_as(reading, i, ChrUConv2Lower(code));
  }
  return true;
}

// Calls `visit(word)` until one is taken.
template <class VISIT>
bool any_word(std::u16string_view words, VISIT visit) {
  while (!words.empty()) {
    const std::size_t end = std::min(words.find(u' '), words.size());
    if (visit(words.substr(0, end))) return true;
    words.remove_prefix(std::min(end + 1, words.size()));
  }
  return false;
}

// "tne", "una": hardly any short word is meant so often as the few that make up most of any text.
bool read_as_common_word(WORD_CHOICE& reading, i32 language, PFSM_FACTORY& dictionary) {
  constexpr std::u16string_view WORN_ALIKE[] = {u"aceos", u"adu", u"nuhm", u"bh", u"ft", u"il"};
  const LANGUAGE& row = language_row(language);
  const std::u16string text = codes_of(reading);
  const std::u16string_view word = letters_of(text);
  if (word.size() < 2 || word.size() >= LEAST_LETTERS || !std::ranges::all_of(word, ChrUIsLower)) return false;
  const auto is_same = [word](std::u16string_view other) { return other == word; };
  const bool is_misread = any_word(row.misread_words, is_same), is_short = word.size() < 3 || text.ends_with(u'.');
  if (!is_misread && (is_short || dictionary.has_word(std::u16string(word)))) return false;
  return any_word(row.common_words, [&](std::u16string_view common) {
    if (common.size() != word.size()) return false;
    const auto [read, meant] = std::ranges::mismatch(word, common);
    const auto are_alike = [&](std::u16string_view alike) {
      return alike.find(*read) != alike.npos && alike.find(*meant) != alike.npos;
    };
    if (!std::equal(read + 1, word.end(), meant + 1) || std::ranges::none_of(WORN_ALIKE, are_alike)) return false;
    read_letter_as(reading, static_cast<std::size_t>(&*read - text.data()), *meant);
    return true;
  });
}

// Where a language sets a space before "!" and "?", one may stand there.
bool follows_word(const CHOSEN_WORD& word) {
  const WORD_CHOICE* const before = word.at > 0 ? word.region.chosen_words[word.at - 1].reading : nullptr;
  return language_row(word.region.language).has(LANGUAGE::SPACED_MARKS) && before && before->text.size() > 1 &&
         ChrUIsLower(before->text.back());
}

// Read once for the process, when a page with worn typewriting first asks.
struct SHARES {
  std::map<i32, WORD_SHARES> of_language;
};
ProcessObject<SHARES> word_shares;
const WORD_SHARES& shares_of(i32 language) {
  return word_shares.get().of_language.try_emplace(language, language).first->second;
}

void mend(WORD_CHOICE& reading, i32 language, bool is_clean, PFSM_FACTORY& dictionary) {
  const std::u16string_view word = letters_of(reading.text);
  if (!dictionary.has_word(std::u16string(word)) && spell_in_own_letters(reading, language, dictionary)) return;
  if (word.size() < LEAST_LETTERS) return;
  if (drop_inner_mark(reading, dictionary)) return;
  if (lower_inner_capitals(reading, dictionary) || is_clean || dictionary.has_word(std::u16string(word))) return;
  if (may_be_misspelt(word) && exchange_letter(reading, language, dictionary)) return;
  if (!has_many_endings(language)) join_letters(reading, dictionary);
}

}  // namespace

void mend_worn_letters(std::span<POLY_REGN* const> regions, PFSM_FACTORY& dictionary) {
  const bool clean = is_clean(regions);
  const bool has_usual_words = !clean && is_in_own_language(regions, dictionary);
  const POLY_REGN* region = nullptr;
  bool goes_on = false;  // from the line before
  const std::u16string characters = regions.empty() ? u"" : word_characters(regions.front()->language);
  for_chosen_words(regions, [&](const CHOSEN_WORD& word) {
    if (std::exchange(region, &word.region) != &word.region) goes_on = false;
    const bool is_rest = std::exchange(goes_on, word.reading.text.ends_with(u'-'));
    read_marks_beside_letters(word.reading, region->language);
    if (!is_typed(word.alternative)) join_halves_of_oe(word.reading, region->language, dictionary);
    const bool is_identifier = word.reading.text.find(u'_') != word.reading.text.npos;
    if (is_rest || goes_on || is_identifier) return;
    if (!clean && is_typed(word.alternative) && follows_word(word) && read_as_spaced_mark(word.reading, word.region))
      return;
    if (has_usual_words && is_typed(word.alternative) &&
        read_as_usual_word(word.reading, word.region, characters, shares_of(region->language)))
      return;
    if (!clean && is_typed(word.alternative) && read_as_common_word(word.reading, region->language, dictionary)) return;
    if (word.reading.origin <= WORD_CHOICE::SYS_DICT) return;
    const bool is_worn = !clean && !dictionary.has_word(std::u16string(letters_of(word.reading.text)));
    if (is_worn && read_as_likely_word(word.reading, word.region, characters, dictionary)) return;
    mend(word.reading, region->language, clean, dictionary);
  });
}

}  // namespace zenk
