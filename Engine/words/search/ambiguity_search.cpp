/*
 * Offers other readings for strings of letters that are easily confused. A trie holds the printed
 * strings, and the node where one ends lists what it may have meant. Searches walk the trie along
 * the candidates of neighbouring letters; steps_ holds the path so far, and each branch cuts it
 * back to the length at which it began. A string that matches gives its meanings, as new
 * candidates, to the letter over the same clumps, which is made and classified if there is none.
 * The rows must be loaded for the language before a search.
 */
#include "Engine/words/search/ambiguity_search.h"

#include <algorithm>
#include <span>
#include <string_view>

#include "Core/ocrclass/records/candidate.h"
#include "Core/ocrclass/records/letter.h"
#include "Engine/classifiers/letter_reading.h"
#include "host/text/characters.h"
#include "host/text/languages.h"
#include "thresholds/startup.h"

namespace zenk {
namespace {

constexpr i32 LEAST_SCORE = -300000;

struct Ambiguity {
  std::u16string_view printed, meant;
};
// Rows work one way, and a string with several rows gives several proposals: "H" offers both "ll"
// and "li".
constexpr Ambiguity AMBIGUITIES[] = {
    {u"H", u"ll"},  {u"H", u"li"}, {u"U", u"ll"}, {u"U", u"li"}, {u"U", u"il"}, {u"b", u"h"},
    {u"c", u"e"},   {u"cl", u"d"}, {u"d", u"cl"}, {u"e", u"c"},  {u"f", u"t"},  {u"iii", u"m"},
    {u"ii", u"n"},  {u"ii", u"u"}, {u"i", u"l"},  {u"li", u"h"}, {u"ll", u"n"}, {u"m", u"rn"},
    {u"nn", u"rm"}, {u"rn", u"m"}, {u"r", u"T"},  {u"m", u"ra"}, {u"t", u"f"},
};
// Touching letters that were cut in the wrong places, and what is left of broken ones.
constexpr Ambiguity WRONG_CUTS[] = {
    {u"vv", u"w"},  {u"VV", u"W"},  {u"YV", u"W"},  {u"yr", u"y"},    {u"u", u"a"},   {u"n", u"a"},
    {u"lm", u"ha"}, {u"lm", u"hu"}, {u"lm", u"bu"}, {u"mul", u"und"}, {u"mn", u"nm"}, {u"ld", u"bl"},
    {u"bd", u"bl"}, {u"m", u"ca"},  {u"nm", u"ma"}, {u"tm", u"an"},   {u"hm", u"la"}, {u"num", u"man"},
};
// Where words end in "o" and "a" alike these would only do harm.
constexpr Ambiguity A_AND_O[] = {{u"a", u"o"}, {u"o,", u"a"}};
// An "ı" that touches the letter before it. And the two halves of an "æ".
constexpr Ambiguity DOTLESS_I[] = {{u"h", u"lı"}, {u"n", u"rı"}, {u"m", u"ın"}, {u"m", u"nı"}};
constexpr Ambiguity JOINED_AE[] = {{u"ae", u"æ"}};
constexpr Ambiguity ACCENTED_I[] = {{u"i", u"ì"}, {u"i", u"í"}, {u"ì", u"i"}, {u"í", u"i"}};

std::vector<u16> terminated(std::u16string_view text) {
  std::vector<u16> codes(text.begin(), text.end());
  // The trie is handed a bare pointer, so the zero tells it where the string ends.
  codes.push_back(0);
  return codes;
}

bool has_codes(const CHOICE_LIST& list, std::span<const u16> codes) {
  for (const CHOICE* choice : list)
    if (std::ranges::equal(choice_codes(*choice), codes)) return true;
  return false;
}

// --- What classifiers say by themselves ---

bool is_first_answer(const CHOICE& choice) {
  return !choice.is_combined() && choice.rank == 0 && choice_code(choice, 0) != CODE_REJECT;
}

// All name the same, and the page has prints like it: this is no piece of another letter.
bool is_known_to_all(const LETTER_REC& letter) {
  constexpr i32 SAME_PRINT = 3;  // score of amm
  const CHOICE* first = nullptr;
  bool is_on_page = false;
  for (const CHOICE* choice : letter.candidates) {
    if (!is_first_answer(*choice)) continue;
    if (!first) first = choice;
    if (!choice_same_codes(*first, *choice)) return false;
    is_on_page |= choice->source == CHOICE::AMM && choice->score <= SAME_PRINT;
  }
  return is_on_page;
}

}  // namespace

AMBISRCH::AMBISRCH() { load(LANG_ENGLISH); }

void AMBISRCH::load(i32 language) {
  if (language == language_) return;
  // Rows of the former language must not stay. clear() also sets the language to none, so that a
  // load() after it fills the trie again even for the same language.
  clear();
  const auto add = [&](std::span<const Ambiguity> rows) {
    for (const Ambiguity& row : rows)
      trie_.add_word(terminated(row.printed).data()).add_sublist(terminated(row.meant).data());
  };
  add(AMBIGUITIES);
  add(WRONG_CUTS);
  if (!language_row(language).has(LANGUAGE::ENDS_IN_A_OR_O)) add(A_AND_O);
  if (language_row(language).has(LANGUAGE::ACCENTED_I)) add(ACCENTED_I);
  if (ChrIsLetterOfLanguage(language, u'ı')) add(DOTLESS_I);
  if (ChrIsLetterOfLanguage(language, u'æ')) add(JOINED_AE);
  language_ = language;
}

void AMBISRCH::clear() {
  trie_.clear();
  language_ = LANG_NONE;
}

void AMBISRCH::search_reading(const PIECE_READERS& readers, const WORD_CHOICE& reading) {
  if (reading.entries.empty() || !reading.entries.back().letter) return;
  readers_ = &readers;
  end_ = reading.entries.back().letter->end_clump;
  // The head has no letter, so the string that is found starts at steps_[1].
  steps_ = {{&trie_.get_head(), nullptr}};
  // Each letter of the reading starts a string, but those behind it come from the clumps and may
  // be cut otherwise than in the reading.
  for (const WORD_ENTRY& entry : reading.entries)
    if (entry.letter && !clump_space_kind(*entry.letter->first_clump)) search_letter(*entry.letter, true);
}

void AMBISRCH::search_clumps(const PIECE_READERS& readers, CLUMP& first, const CLUMP* end) {
  readers_ = &readers;
  end_ = end;
  steps_ = {{&trie_.get_head(), nullptr}};
  for (CLUMP* clump = &first; clump && clump != end; clump = readers.region.clumps.get_next(clump))
    for (LETTER_REC* letter : clump->letters) search_letter(*letter, false);
}

// Spells on with each of the letter's candidates, and from there with the letters behind it.
void AMBISRCH::search_letter(LETTER_REC& letter, bool pass_breaks) {
  const std::size_t depth = steps_.size();
  for (const CHOICE* choice : letter.candidates) {
    // Proposals do not feed on proposals, or the "m" offered for "rn" would be offered as "ra" in
    // turn.
    if (choice->source == CHOICE::AMBI) continue;
    bool spelled = true;
    for (const u16 code : choice_codes(*choice))
      spelled = spelled && ((pass_breaks && code == CODE_BREAK) || push(letter, code));
    if (spelled) {
      // A candidate of nothing but breaks adds no step: the node on top would be the one from
      // before, and at the start there would be no first letter to propose for.
      if (steps_.size() > depth && steps_.back().node->flag(0)) propose();
      if (letter.end_clump && letter.end_clump != end_)
        for (LETTER_REC* next : letter.end_clump->letters) search_letter(*next, false);
    }
    // Also takes back what a candidate had pushed before one of its codes failed.
    steps_.resize(depth);
  }
}

bool AMBISRCH::push(LETTER_REC& letter, u16 code) {
  const TRIE_NODE* node = steps_.size() <= MAX_STEPS ? steps_.back().node->try_find_it(code) : nullptr;
  // One step for each code: a candidate "rn" of a single letter makes two steps with that same
  // letter.
  if (node) steps_.push_back({node, &letter});
  return node != nullptr;
}

// Gives what the string may be instead to the letter over just its clumps.
void AMBISRCH::propose() {
  CLUMP& first = *steps_[1].letter->first_clump;
  CLUMP* end = steps_.back().letter->end_clump;
  LETTER_REC* whole = nullptr;
  for (LETTER_REC* letter : first.letters)
    if (letter->end_clump == end && !whole) whole = letter;
  if (!whole) {
    const auto is_sure = [](const STEP& step) { return step.letter && is_known_to_all(*step.letter); };
    // The halves of an "æ" are known letters, too.
    const bool is_joined_ae = steps_.back().node->sublists().front() == std::vector<u16>{u'æ'};
    // Letters known to all are not joined into a new one; a letter that already stands over these
    // clumps gets the proposals regardless.
    if (!is_joined_ae && std::ranges::any_of(steps_, is_sure)) return;
    whole = letter_from_clump_range(first, end, readers_->region.clumps);
    if (!whole) return;
    lp_classify_letter(readers_->pack, *whole, nullptr, readers_->font, readers_->classifiers, readers_->region);
  }
  for (const std::vector<u16>& meant : steps_.back().node->sublists()) {
    // Keeps out what a classifier or an earlier search has already named.
    if (has_codes(whole->candidates, meant)) continue;
    CHOICE choice = choice_init_combined(CODE_NULL, CHOICE::AMBI, LEAST_SCORE);
    choice_set_codes(choice, meant);
    choice_list_add(whole->candidates, choice);
  }
}

namespace {
// The functions below share this object, whose path and readers belong to one search at a time.
ProcessObject<AMBISRCH> process_search;
}  // namespace

void ambig_trie_load(i32 language) { process_search.get().load(language); }
void ambig_trie_clear() { process_search.get().clear(); }
void ambisrch_reading(const PIECE_READERS& readers, const WORD_CHOICE& reading) {
  process_search.get().search_reading(readers, reading);
}
void ambisrch_clumps(const PIECE_READERS& readers, CLUMP& first, const CLUMP* end) {
  process_search.get().search_clumps(readers, first, end);
}

}  // namespace zenk
