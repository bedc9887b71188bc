/*
 * Weighs readings of a word that differ in the strokes they begin with, and takes the unlikely
 * ones out of the running by their scores. take_notes records which forms occur among the slots
 * and finds a pair such as "in" and "In"; settle_word_beginnings then clears flags according to
 * the character before the word, and judge applies what is left to the readings. The readings must
 * have been scored before, since the scores are compared and changed here. No reading is removed,
 * so the slots stay as they were.
 */
#include "Engine/classifiers/pack/word_confusions.h"

#include <algorithm>
#include <cstdlib>
#include <string>

#include "Core/ocrclass/letters/letter_operations.h"
#include "Core/ocrclass/records/clump.h"
#include "Core/ocrclass/records/letter.h"
#include "host/text/characters.h"
#include "host/text/languages.h"

namespace zenk {

namespace {

// Taken off a score instead of replacing it, so that two readings ruled out once each keep their
// order.
constexpr i32 HOPELESS = 300000;

// Gives 0 behind the end, which is neither a letter nor a stroke, so that form_of can look ahead
// in a short text without testing its length.
char16_t code_at(const std::u16string& text, std::size_t at) { return at < text.size() ? text[at] : u'\0'; }
bool ends_at(const std::u16string& text, std::size_t at) { return at >= text.size() || !ChrUIsAlNum(text[at]); }
bool is_stroke(char16_t code) { return code == 'I' || code == 'l'; }

std::size_t first_letter(const std::u16string& text) {
  std::size_t at = 0;
  while (at < text.size() && !ChrUIsAlpha(text[at])) ++at;
  return at;
}

// The forms of a beginning that are taken for each other.
enum FORM { OTHER, FORM_Il, FORM_II, FORM_il, FORM_Ill, FORM_IlI };

// The last stroke names the longer forms: "Ill" and "IIl" are FORM_Ill, "III" and "IlI" are
// FORM_IlI. The word must end there, so "Il," is FORM_Il but "Illness" is OTHER. Quotes or digits
// in front are skipped.
FORM form_of(const std::u16string& text) {
  const std::size_t at = first_letter(text);
  const char16_t first = code_at(text, at), second = code_at(text, at + 1), third = code_at(text, at + 2);
  if (first == 'i') return second == 'l' && ends_at(text, at + 2) ? FORM_il : OTHER;
  if (first != 'I' || !is_stroke(second)) return OTHER;
  if (ends_at(text, at + 2)) return second == 'l' ? FORM_Il : FORM_II;
  if (!is_stroke(third) || !ends_at(text, at + 3)) return OTHER;
  return third == 'l' ? FORM_Ill : FORM_IlI;
}

// Two readings that differ only in whether they begin with 'i' or 'I'.
struct CASE_PAIR {
  WORD_CHOICE *lower = nullptr, *capital = nullptr;
  std::size_t at = 0;  // of the letter
};

// What the readings of one word look like.
struct NOTES {
  bool Il = false, II = false, il = false, Ill = false, IlI = false;
  bool quoted = false;
  CASE_PAIR pair;
};

// Compares with earlier slots alone, so two readings are paired when the later one is reached. The
// first find sets `lower` and `capital` together; that is why testing `lower` is enough elsewhere.
// Later finds replace a side where its word score is higher.
void note_case_pair(NOTES& notes, const READING_SLOTS& slots, int slot) {
  constexpr i32 NEAR = 1000;
  WORD_CHOICE& reading = *slots[slot];
  const std::size_t at = first_letter(reading.text);
  const char16_t first = code_at(reading.text, at);
  if (first != 'i' && first != 'I') return;
  std::u16string other_case = reading.text;
  other_case[at] = first == 'i' ? u'I' : u'i';
  // The letters must have scored nearly alike, the more so the longer the word: a count of 4
  // allows a difference of 250, a count of 10 one of 100.
  const i32 distance = NEAR / std::max(word_choice_count(reading), 1);
  for (int earlier = 0; earlier < slot; ++earlier) {
    WORD_CHOICE* other = slots[earlier];
    if (!other || other->text != other_case || std::abs(i64{other->letters_score} - reading.letters_score) > distance)
      continue;
    WORD_CHOICE *lower = first == 'i' ? &reading : other, *capital = first == 'i' ? other : &reading;
    if (!notes.pair.lower || lower->word_score > notes.pair.lower->word_score)
      notes.pair.lower = lower, notes.pair.at = at;
    if (!notes.pair.capital || capital->word_score > notes.pair.capital->word_score) notes.pair.capital = capital;
    return;
  }
}

NOTES take_notes(const READING_SLOTS& slots) {
  NOTES notes;
  for (int slot = 0; slot < READING_SLOTS::COUNT; ++slot) {
    if (!slots[slot]) continue;
    const std::u16string& text = slots[slot]->text;
    // Without a quotation mark the search gives npos, which is not less than any position, so the
    // flag stays as it is.
    notes.quoted |= text.find_first_of(u"\"\u00ab\u201e") < first_letter(text);
    switch (form_of(text)) {
      case FORM_Il:
        notes.Il = true;
        break;
      case FORM_II:
        notes.II = true;
        break;
      case FORM_il:
        notes.il = true;
        break;
      case FORM_Ill:
        notes.Ill = true;
        break;
      case FORM_IlI:
        notes.IlI = true;
        break;
      case OTHER:
        note_case_pair(notes, slots, slot);
        break;
    }
  }
  return notes;
}

// Inside a sentence a word begins with a small letter, unless only its capital form is a word.
bool prefers_lower(const NOTES& notes) {
  const auto& [lower, capital, at] = notes.pair;
  if (!lower || notes.quoted) return false;
  // Relies on the order of the origins: whatever stands up to SYS_DICT counts as known. A new
  // origin has to be placed with this in mind.
  const auto is_known = [](const WORD_CHOICE& reading) { return reading.origin <= WORD_CHOICE::SYS_DICT; };
  if (is_known(*capital) && !is_known(*lower)) return false;
  const std::u16string& text = lower->text;
  // "inc" and "inc." do not count in favour of the small letter, but "income" does, as a letter
  // follows. A capital further on, as in "iPad", speaks against it too.
  const bool is_inc = text.compare(at, 3, u"inc") == 0 && !ChrUIsAlpha(code_at(text, at + 3));
  return !is_inc && std::none_of(text.begin() + static_cast<std::ptrdiff_t>(at) + 1, text.end(), ChrUIsUpper);
}

bool begins_without_dot(const WORD_CHOICE& reading) {
  const auto first = std::ranges::find_if(reading.entries, [](const WORD_ENTRY& entry) {
    return entry.choice && ChrUIsAlpha(choice_code(*entry.choice, 0));
  });
  // Without an entry that begins with a letter, or without its picture, the answer is false and
  // the small letter keeps its preference.
  return first != reading.entries.end() && first->letter && lacks_dot(*first->letter);
}

// The last character of the word before.
struct BEFORE {
  bool exists = false, on_line = false;
  u16 code = 0;
};
// Goes back in two steps: from the word's first clump to the letter that ends there, and from that
// one's first clump, the gap, to the surest letter that ends at the gap. If a step fails, the
// result says that nothing stands before.
BEFORE character_before(const WORD_ALT& word) {
  const CLUMP* first = word.first_word ? word.first_word->first_clump : nullptr;
  if (!first) return {};
  const auto has_choice = [](const LETTER_REC* letter) { return !letter->candidates.empty(); };
  const auto space = std::ranges::find_if(first->ending_letters, has_choice);
  if (space == first->ending_letters.end() || !(*space)->first_clump) return {};
  const CLUMP& gap = *(*space)->first_clump;
  const LETTER_REC* best = nullptr;
  for (const LETTER_REC* letter : gap.ending_letters)
    if (has_choice(letter) && (!best || letter->confidence > best->confidence)) best = letter;
  if (!best) return {};
  const CHOICE* chosen = best->chosen ? best->chosen : best->candidates.front();
  return {true, !clump_test_flags(gap, CLUMP::LINE_END), choice_code(*chosen, 0)};
}

// `total` is the sum of letter and word score, so both have to fall by the same amount.
void rule_out(WORD_CHOICE& reading) {
  reading.word_score -= HOPELESS;
  reading.total -= HOPELESS;
}

void judge(const READING_SLOTS& slots, const NOTES& notes, bool lower_wins) {
  const auto& [lower, capital, at] = notes.pair;
  // How far the winner's word score lies behind the loser's, or 0. It is taken before the loop,
  // because rule_out changes these scores. With 300 for "in" and 500 for "In", a winning "in"
  // gains 200 and so takes the loser's standing against the other readings.
  const i32 trailing =
      lower
          ? std::max(lower_wins ? capital->word_score - lower->word_score : lower->word_score - capital->word_score, 0)
          : 0;
  for (WORD_CHOICE* reading : slots.readings) {
    if (!reading) continue;
    switch (form_of(reading->text)) {
      case FORM_Il:
        if (!notes.Il) rule_out(*reading);
        continue;
      case FORM_II:
        if (!notes.II) rule_out(*reading);
        continue;
      case FORM_il:
        if (!notes.il) rule_out(*reading);
        continue;
      case FORM_Ill:
      case FORM_IlI:
        // Once a form ending in 'I' was read, "Ill" goes and "III" stays. If there was none, "Ill"
        // is left alone.
        if (notes.IlI && reading->text.find(u'l') != reading->text.npos) rule_out(*reading);
        continue;
      case OTHER:
        break;
    }
    if (!lower) continue;
    // Compared by text, so that the same reading in another slot shares the fate of the one in the
    // pair.
    if (reading->text == (lower_wins ? capital : lower)->text) {
      rule_out(*reading);
    } else if (reading->text == (lower_wins ? lower : capital)->text) {
      reading->word_score += trailing;
      reading->total += trailing;
    }
  }
}

}  // namespace

bool lacks_dot(const LETTER_REC& letter) {
  constexpr i32 VISIBLE = 6;  // pixels between the dot, which is as wide as the stroke, and what stands below it
  const CLUMP* const clump = letter.first_clump;
  // With several clumps or outlines one of them could be the dot, so nothing is claimed.
  if (!clump || letter.clump_count != 1 || clump->outlines.size() > 1) return false;
  const i32 room = clump->x_line - letter.box.y0, dot = letter.box.width();
  // A stroke 4 pixels wide needs 10 pixels above the x line, for a dot of 4 and a space of 6; one
  // 8 wide needs 16.
  return room - dot >= std::max(VISIBLE, dot);
}

void settle_word_beginnings(const LangPack& pack, const READING_SLOTS& slots, const WORD_ALT& word) {
  // The flags first say which forms were read. Below they are cleared for forms that do not suit
  // the place, and judge rules out the readings whose flag is gone.
  NOTES notes = take_notes(slots);
  // "Il" is a word of these languages, "Ill" and "III" are both found in English.
  const bool is_known = pack.current_language >= 0;  // that of the text; else one of the page's
  const LANGUAGE& language = language_row(is_known ? pack.current_language : static_cast<i32>(pack.language_code));
  const bool has_Il = language.has(LANGUAGE::ARTICLE_IL);
  const bool is_article = has_Il && (notes.Il || notes.II || notes.il);
  const bool is_numeral = language.has(LANGUAGE::WORD_ILL) && (notes.Ill || notes.IlI);
  if (!is_article && !is_numeral && !notes.pair.lower) return;

  bool lower_wins = prefers_lower(notes);
  const BEFORE before = character_before(word);
  // A sentence begins here, which favours capitals: of "Il", "il" and "II" only "Il" stays. If
  // "Il" was not read, "il" still beats "II".
  if (before.exists && before.code == '.') {
    if (notes.Il)
      notes.il = notes.II = lower_wins = false;
    else if (notes.il)
      notes.II = false;
    lower_wins = false;
  } else if (!before.on_line) {
    if (notes.Il || notes.il) notes.II = false;
    if (!before.exists) lower_wins = false;
  }
  // `lower_wins` implies that the pair exists, so the pointer can be followed.
  if (lower_wins && begins_without_dot(*notes.pair.lower)) lower_wins = false;
  const bool goes_on = before.on_line && ChrUIsAlNum(before.code) && !notes.quoted;
  // In the middle of a sentence "Il" gives way to "il" or "II", but stays when it is the sole form
  // read.
  if (goes_on && (notes.il || notes.II)) notes.Il = false;
  // Only inside a sentence is "Ill" unlikely.
  if (!goes_on && !is_article && !notes.pair.lower) return;
  judge(slots, notes, lower_wins);
}

}  // namespace zenk
