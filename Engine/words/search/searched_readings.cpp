/*
 * Follows the chain of search states back from an accepted end to its start and turns the steps
 * into a reading. Along the way a tally notes what kind of step each was, from which the reading
 * gets its class, language and length. The entries are gathered from last to first and turned
 * round before they are put into the reading. The scored reading then goes into a sorted list,
 * which drops the later of two equal texts.
 */
#include "Engine/words/search/searched_readings.h"

#include <algorithm>
#include <memory>
#include <vector>

#include "Core/debug/debug_windows.h"
#include "Core/ocrclass/records/clump.h"
#include "Core/ocrclass/records/letter.h"
#include "Engine/chop/search/letter_chopping.h"
#include "Engine/classifiers/pack/word_alternatives.h"
#include "Engine/words/search/spelling.h"
#include "host/text/characters.h"

namespace zenk {
namespace {

bool is_separator(u16 code) { return code == u'-' || code == u'/' || code == u':'; }

// What the steps of a way were part of; they are counted from the word's end.
struct TALLY {
  int words = 0, digits = 0, mixed = 0, units = 0, marks = 0, letters = 0;
  // CLASS_INT_DICT stands for not yet named: through name() the first dictionary met from the
  // word's end wins, and later ones leave it as it is.
  i32 dictionary_class = WORD_CHOICE::CLASS_INT_DICT;
  i32 language = -2;

  void add(i32 type, const CHOICE* choice) {
    const auto name = [&](i32 wanted) {
      if (dictionary_class == WORD_CHOICE::CLASS_INT_DICT) dictionary_class = wanted;
    };
    switch (type) {
      case PFSM_DIGIT:
        ++digits, ++letters;
        return;
      case PFSM_MIXED:
        ++mixed, ++letters;
        return;
      case PFSM_PUNCTUATION:
        // Steps come from the end, so a mark counts only with word letters behind it; a comma that
        // closes the word adds nothing.
        marks += words > 0;
        return;
      case PFSM_SIGN_BEFORE:
      case PFSM_SIGN_AFTER:
        ++units;
        return;
      case PFSM_AFTER_I:
        if (is_mark(choice)) return;
        name(WORD_CHOICE::CLASS_POST_I);
        language = LANG_ENGLISH;
        break;
      case PFSM_USER_WORD:
        name(WORD_CHOICE::CLASS_USER_DICT);
        break;
      case PFSM_DOCUMENT_WORD:
        name(WORD_CHOICE::CLASS_DOC_DICT);
        break;
      default:
        if (type > PFSM_DIGIT || is_mark(choice)) return;
        // Here the type itself is the language. Only the step of the last word letter sets it, as
        // `words` is still 0 then.
        if (words == 0 && type != PFSM_ANY_WORD && dictionary_class != WORD_CHOICE::CLASS_POST_I) {
          dictionary_class = WORD_CHOICE::CLASS_SYS_DICT;
          language = type;
        }
    }
    ++words, ++letters;
  }

 private:
  // Also counts: a separator inside a dictionary word adds to `marks` and not to `letters`.
  bool is_mark(const CHOICE* choice) {
    const bool separator = choice && is_separator(choice_code(*choice, 0));
    marks += separator;
    return separator;
  }
};

// Letters or digits on both sides of a mark. An apostrophe is none, or a quotation mark ahead would make a compound of
// "don't"; nor is the hyphen of a word that was broken at the line's end.
bool has_inner_mark(const WORD_CHOICE& reading) {
  // Gives true for "a-b" but not for "a-" or "-b": a mark is noted only once a letter was seen.
  bool letter_seen = false, mark_seen = false;
  for (const WORD_ENTRY& entry : reading.entries) {
    const u16 code = entry.choice ? choice_code(*entry.choice, 0) : u16{0};
    if (code == CODE_NULL || code == CODE_REJECT || code == CODE_BREAK || code == u'\'' || code == u'’') continue;
    if (ChrUIsAlNum(code)) {
      if (mark_seen) return true;
      letter_seen = true;
      continue;
    }
    const CLUMP* end = entry.letter ? entry.letter->end_clump : nullptr;
    const bool line_end = code == u'-' && end && clump_test_flags(*end, CLUMP::LINE_END);
    mark_seen |= letter_seen && !line_end;
  }
  return false;
}

void classify(const TALLY& tally, WORD_CHOICE& reading) {
  i32 letters = tally.letters, kind = tally.dictionary_class;
  if (tally.mixed > 0 || (tally.words > 0 && tally.digits > 0)) {
    kind = WORD_CHOICE::CLASS_MIXED;
  } else if (tally.words > 0) {
    const bool joined = word_choice_display_text(reading) != word_choice_text(reading);
    if (joined || (tally.marks > 0 && has_inner_mark(reading))) kind = WORD_CHOICE::CLASS_COMPOUND;
  } else if (tally.digits > 0) {
    kind = tally.units > 0 ? WORD_CHOICE::CLASS_UNITNUM : WORD_CHOICE::CLASS_PURENUM;
  } else if (letters > 0) {
    kind = WORD_CHOICE::CLASS_MIXED;
  } else {
    // A way of marks alone still gets length 1 and keeps CLASS_INT_DICT.
    letters = 1;
  }
  reading.dictionary_class = kind;
  reading.language = tally.language;
  reading.rebuilt_length = letters;
}

// The candidate of a letter that is left out: one for each letter, however often it is searched.
CHOICE& dropped_candidate(LETTER_REC& letter) {
  for (CHOICE* choice : letter.candidates)
    if (choice->is_combined() && choice->source == CHOICE::WILDCARD && choice_code(*choice, 0) == CODE_NULL)
      return *choice;
  return choice_list_add(letter.candidates, choice_init_combined(CODE_NULL, CHOICE::WILDCARD, NO_CONFIDENCE));
}

// The letters that say the characters of a step, cut anew where that is needed; appended from the last to the first.
bool add_exchanged(const WORD_SEARCH_STATE& state, const PIECE_READERS* readers, std::vector<WORD_ENTRY>& entries) {
  // Both clumps are taken before chop_word, since a cut can end the step's letters; new ones are
  // then found by spelling the characters over the same clumps.
  CLUMP& first = *state.letter->first_clump;
  CLUMP* end = state.last->end_clump;
  if (!readers || !chop_word(state.characters.codes(), first, end, *readers)) return false;
  const std::vector<WORD_ENTRY> spelled = spell_exact_path(state.characters.codes(), first, end);
  entries.insert(entries.end(), spelled.rbegin(), spelled.rend());
  return !spelled.empty();
}

}  // namespace

CHOICE& word_joint_choice() {
  static CHOICE joint;
  // Set anew on each call, so that changes a caller made to the one shared object do not last.
  return joint = choice_init(CHOICE::SYSTEM, 0, CODE_WORD_JOINT);
}

void add_searched_reading(const LangPack& pack, WORD_SEARCH_QUEUE& states, int state, const PIECE_READERS* readers,
                          READING_LIST& readings) {
  TALLY tally;
  std::vector<WORD_ENTRY> entries;
  for (int i = state; states[i].previous != WORD_SEARCH_STATE::NONE; i = states[i].previous) {
    const WORD_SEARCH_STATE& step = states[i];
    tally.add(step.type, step.choice);
    if (step.last) {
      if (!add_exchanged(step, readers, entries)) return;
    } else {
      entries.push_back({step.letter, step.choice ? step.choice : &dropped_candidate(*step.letter)});
    }
  }
  std::reverse(entries.begin(), entries.end());

  auto reading = std::make_unique<WORD_CHOICE>();
  reading->origin = WORD_CHOICE::SYS_DICT;
  if (!word_choice_resize(*reading, entries)) return;
  reading->search_cost = states[state].cost;
  classify(tally, *reading);
  // Of two words that look alike, the one that is met more often.
  constexpr i32 RARER = 100000;  // for the whole word
  // A rarity of 2 and a count of 5 give -40000; the division keeps long words from losing more
  // than short ones.
  reading->word_score = -RARER * states[state].machine.get_machine()->rarity() / word_choice_count(*reading);
  lp_word_alternative_score(pack, *reading);
  const i32 score = lp_sum_scores(*reading);
  if (const I2BOX* box = entries.empty() || !entries.front().letter ? nullptr : &entries.front().letter->box;
      box && debug_window_active(dictionary_window, box))
    debug_window_printf(dictionary_window, box, "%s", word_choice_print(*reading).c_str());

  // With equal score and equal cost the new reading goes ahead of the old one.
  SLIST_ITERATOR<WORD_CHOICE> at(readings);
  while (*at && (at->total > score || (at->total == score && at->search_cost < reading->search_cost))) ++at;
  const WORD_CHOICE& added = *reading;
  if (*at)
    at.insert(reading.release());
  else
    readings.append_at_end(reading.release());
  // The list is in order by now, so the first of two equal texts is the better one. The second may
  // be the reading just added; once it is deleted `added` must not be used, so the function
  // returns at once.
  bool seen = false;
  for (at.begin(); *at; ++at) {
    if (!word_choice_same_text(**at, added)) continue;
    if (seen) {
      delete at.remove();
      return;
    }
    seen = true;
  }
}

}  // namespace zenk
