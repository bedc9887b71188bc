/*
 * Settles which alphabet each chosen word is written in, Latin or that of the page, and then mends
 * signs that depend on the answer. Positive signs speak for the page's alphabet and negative ones
 * for Latin. The signs of all words are gathered before the first word is changed, so a word is
 * judged by what its neighbours' letters said and not by what was decided for them. A separate
 * pass joins an "N" and a small mark before a number into one number sign.
 */
#include "Engine/words/repair/alphabets.h"

#include <algorithm>
#include <cstdlib>
#include <numeric>
#include <utility>
#include <vector>

#include "Core/ocrclass/letters/alphabets.h"
#include "Core/ocrclass/records/engine_state.h"
#include "Core/ocrclass/records/letter.h"
#include "Engine/words/readings/chosen_text.h"
#include "host/text/characters.h"
#include "host/text/word_machines.h"

namespace zenk {

namespace {

// Letters that tell little decide where no other does: "cat" is Latin for its "t".
i32 sign_of(const WORD_CHOICE& reading) {
  const auto sum_of = [&reading](auto sign) {
    return std::accumulate(reading.text.begin(), reading.text.end(), 0,
                           [sign](i32 sum, u16 code) { return sum + sign(code); });
  };
  const i32 sure = sum_of(alphabet_sign);
  // A single character without a clear sign stays at 0, which leaves it to the dictionary and the
  // neighbours.
  return sure || reading.text.size() < 2 ? sure : sum_of(alphabet_sign_of_any);
}

// "XIX век", but "Х. Иванов".
bool is_roman_number(const WORD_CHOICE& reading) {
  constexpr std::u16string_view LOOK_OF_ROMAN = u"IVXІХΙΧ", LOOK_OF_X = u"XХΧ";
  std::size_t letters = 0, ten = 0;
  for (const u16 code : reading.text) {
    if (!ChrUIsAlpha(code)) continue;
    if (LOOK_OF_ROMAN.find(code) == LOOK_OF_ROMAN.npos) return false;
    ++letters, ten += LOOK_OF_X.find(code) != LOOK_OF_X.npos;
  }
  // "XIX" counts three letters and two tens and passes. "IV" has no ten and fails, and so does
  // "Х.", an initial with its full stop.
  return ten > 0 && (letters > 1 || !reading.text.ends_with(u'.'));
}

// "και" is one, also between Latin words; "a" may be English, too, where the page has both languages.
bool is_word_of_page(const WORD_CHOICE& reading, PFSM_FACTORY& dictionary) {
  const auto is_known_in = [&](ALPHABET alphabet) {
    std::u16string word(reading.text);
    for (char16_t& code : word) code = static_cast<char16_t>(code_in_alphabet(code, alphabet));
    // Figures and punctuation alone are no evidence for an alphabet, so a letter is required.
    return std::ranges::any_of(word, ChrUIsAlpha) && dictionary.has_word(word);
  };
  return is_known_in(ALPHABET::OF_PAGE) && !is_known_in(ALPHABET::LATIN);
}

// What the words around say, near ones first; 0 when all could be of either.
i32 sign_of_neighbours(const std::vector<i32>& signs, std::size_t at) {
  constexpr std::size_t REACH = 8;
  constexpr i32 ENOUGH = 3;
  i32 sign = 0;
  // Both sides of a distance are added before the sum is tested. With +2 and -1 next to the word
  // the sum is 1, and two words of +1 beyond them make it 3, which ends the search.
  for (std::size_t i = 1; i <= REACH && std::abs(sign) < ENOUGH; ++i) {
    if (at >= i) sign += signs[at - i];
    if (at + i < signs.size()) sign += signs[at + i];
  }
  return sign;
}

// The text may be older than its letters' candidates, which later trials have changed.
void set_alphabet(WORD_CHOICE& reading, ALPHABET alphabet) {
  for (const WORD_ENTRY& entry : reading.entries) {
    if (!entry.choice) continue;
    const auto before = entry.choice->codes;
    choice_set_alphabet(*entry.choice, alphabet);
    // Candidates that already had the right codes keep their old repair mark.
    if (entry.choice->codes != before) entry.choice->repair = CHOICE::THIS_STEP;
  }
  word_choice_resize(reading, std::vector<WORD_ENTRY>(reading.entries));
}

void set_italic_twins(WORD_CHOICE& reading, ALPHABET alphabet) {
  for (std::size_t i = 0; i < reading.entries.size(); ++i)
    if (const u16 code = code_of(reading.entries[i]))
      if (const u16 twin = code_of_italic_twin(code, alphabet); twin != code) read_letter_as(reading, i, twin);
}

// Greek words in capitals have no accents, but the dictionary gives them those of the small letters.
void drop_accents_of_capitals(WORD_CHOICE& reading) {
  constexpr std::u16string_view ACCENTED = u"ΆΈΉΊΌΎΏ", PLAIN = u"ΑΕΗΙΟΥΩ";
  // A lone capital keeps its accent, since it may begin a word in small letters.
  if (std::ranges::count_if(reading.text, ChrUIsAlpha) < 2 || std::ranges::any_of(reading.text, ChrUIsLower)) return;
  for (std::size_t i = 0; i < reading.entries.size(); ++i)
    if (const std::size_t at = ACCENTED.find(code_of(reading.entries[i])); at != ACCENTED.npos)
      read_letter_as(reading, i, PLAIN[at]);
}

// The accent of a Greek capital stands before it, and is taken for an apostrophe, or lost.
void set_accent_of_first(WORD_CHOICE& reading, PFSM_FACTORY& dictionary) {
  constexpr std::u16string_view PLAIN = u"ΑΕΗΙΟΥΩ", ACCENTED = u"ΆΈΉΊΌΎΏ", APOSTROPHES = u"'‘’΄";
  // Equal sizes let a place in the text serve as a place among the entries. Three characters
  // ensure that one follows the vowel even behind an apostrophe.
  if (reading.text.size() < 3 || reading.text.size() != reading.entries.size()) return;
  const std::size_t at = APOSTROPHES.find(reading.text[0]) != APOSTROPHES.npos ? 1 : 0;
  const std::size_t vowel = PLAIN.find(reading.text[at]);
  if (vowel == PLAIN.npos || !ChrUIsLower(reading.text[at + 1])) return;
  std::u16string word;
  for (const char16_t code : std::u16string_view(reading.text).substr(at))
    if (ChrUIsAlpha(code)) word += code;
  const bool is_known = dictionary.has_word(word);
  word[0] = ACCENTED[vowel];
  // The accent needs proof: for "'Ενα" the dictionary must lack "Ενα" and have "Ένα". Otherwise
  // the apostrophe stays, too.
  if (is_known || !dictionary.has_word(word)) return;
  read_letter_as(reading, at, ACCENTED[vowel]);
  if (at > 0) read_letter_as(reading, 0, CODE_NULL);
}

// Takes null for a missing neighbour at either end of the text. One capital is not enough, as it
// may be an initial.
bool is_in_capitals(const WORD_CHOICE* reading) {
  return reading && std::ranges::count_if(reading->text, ChrUIsUpper) > 1 &&
         std::ranges::none_of(reading->text, ChrUIsLower);
}

// "3АКОН" begins with a letter that looks like a three. "3А" may be the number of a house, but not amid capitals.
void read_three_as_letter(WORD_CHOICE& reading, int capitals_beside, PFSM_FACTORY& dictionary) {
  constexpr std::ptrdiff_t CLEARLY_A_WORD = 4;
  const std::size_t at = reading.text.find(u'3');
  const std::ptrdiff_t letters = std::ranges::count_if(reading.text, ChrUIsAlpha);
  if (at == reading.text.npos || reading.entries.size() != reading.text.size() || letters < (capitals_beside ? 1 : 2) ||
      std::ranges::count_if(reading.text, ChrUIsDigit) != 1)
    return;
  // The case follows the letter before: "ро3а" is tried as "роза", while a three at the start
  // becomes a capital.
  const char16_t letter = at > 0 && ChrUIsLower(reading.text[at - 1]) ? u'з' : u'З';
  std::u16string word;
  for (const char16_t code : reading.text)
    if (ChrUIsAlNum(code)) word += code == u'3' ? letter : code;
  // "3АКОН" has four other letters and needs no dictionary. "3А" is dropped without capitals
  // beside it, needs the dictionary with them on one side, and is accepted with them on both.
  if (letters >= CLEARLY_A_WORD || capitals_beside == 2 || dictionary.has_word(word))
    read_letter_as(reading, at, letter);
}

}  // namespace

void settle_alphabets(std::span<POLY_REGN* const> regions, PFSM_FACTORY& dictionary) {
  if (!special_script_flag()) return;
  std::vector<WORD_CHOICE*> readings;
  std::vector<i32> signs;
  for_chosen_words(regions, [&](const CHOSEN_WORD& word) {
    readings.push_back(&word.reading);
    signs.push_back(sign_of(word.reading));
  });
  for (std::size_t i = 0; i < readings.size(); ++i) {
    // The word's own letters outrank the dictionary, and the dictionary outranks the neighbours.
    // If all are silent the sign is 0, and the word goes to the page's alphabet.
    const i32 sign = signs[i] ? signs[i] : is_word_of_page(*readings[i], dictionary) ? 1 : sign_of_neighbours(signs, i);
    // A Roman number becomes Latin even when its own letters speak for the page.
    const bool is_latin = sign < 0 || is_roman_number(*readings[i]);
    const ALPHABET alphabet = is_latin ? ALPHABET::LATIN : ALPHABET::OF_PAGE;
    set_alphabet(*readings[i], alphabet);
    // Twins are exchanged where the word's own letters gave the sign; a guess from outside is too
    // weak for that.
    if (signs[i]) set_italic_twins(*readings[i], alphabet);
    if (is_latin) continue;
    if (language_group_mask() & LANG_GROUP_GREEK) {
      drop_accents_of_capitals(*readings[i]);
      set_accent_of_first(*readings[i], dictionary);
    } else if (language_group_mask() & LANG_GROUP_CYRILLIC) {
      const int capitals_beside = is_in_capitals(i > 0 ? readings[i - 1] : nullptr) +
                                  is_in_capitals(i + 1 < readings.size() ? readings[i + 1] : nullptr);
      read_three_as_letter(*readings[i], capitals_beside, dictionary);
    }
  }
}

void settle_number_signs(std::span<POLY_REGN* const> regions) {
  constexpr u16 NUMBER_SIGN = u'№';
  if (!(language_group_mask() & LANG_GROUP_CYRILLIC)) return;
  WORD_CHOICE* before = nullptr;
  for_chosen_words(regions, [&](const CHOSEN_WORD& word) {
    // Exchanged ahead of the tests, so that each early return still leaves this word as the one
    // before the next.
    WORD_CHOICE* const last = std::exchange(before, &word.reading);
    if (!last || last->entries.size() != 2 || last->text.size() != 2 || last->text[0] != u'N') return;
    if (word.reading.text.empty() || !ChrUIsDigit(word.reading.text[0])) return;
    LETTER_REC &first = *last->entries[0].letter, &second = *last->entries[1].letter;
    // What the second sign was read as does not matter, but it must be no wider than the "N" and
    // at most 2 taller.
    if (second.box.height() > first.box.height() + 2 || second.box.width() > first.box.width()) return;
    // The second letter takes the number sign while its place is still 1; then the entry of the
    // "N" is left out.
    read_letter_as(*last, 1, NUMBER_SIGN);
    word_choice_resize(*last, std::vector<WORD_ENTRY>(last->entries.begin() + 1, last->entries.end()));
  });
}

}  // namespace zenk
