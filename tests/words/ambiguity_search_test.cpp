/*
 * Lets the search add likely misreadings as further candidates to the letters of a word, then
 * collects what it added. A LATTICE gives one clump per letter and one more for the end; proposals
 * can span several clumps, so they are looked up by first and end clump. Proposals are told from
 * what was there before by their source, CHOICE::AMBI.
 */
#include "Engine/words/search/ambiguity_search.h"

#include <gtest/gtest.h>

#include <set>
#include <string>

#include "Engine/classifiers/classifier_set.h"
#include "Engine/classifiers/pack/language_pack.h"
#include "host/text/characters.h"
#include "tests/words/lattice.h"

using namespace zenk;

namespace {

// What was proposed for the letter over the clumps.
std::set<std::u16string> proposals(const LATTICE& word, std::size_t first, std::size_t end) {
  // Being a set, this hides the order and any repetition; a test for duplicates has to count the
  // candidates themselves.
  std::set<std::u16string> texts;
  for (const LETTER_REC* letter : word.clumps[first]->letters)
    if (letter->end_clump == word.clumps[end])
      for (const CHOICE* choice : letter->candidates)
        if (choice->source == CHOICE::AMBI) texts.insert(choice_codes_string(*choice));
  return texts;
}
WORD_CHOICE reading_of(const LATTICE& word) {
  WORD_CHOICE reading;
  std::vector<WORD_ENTRY> entries;
  // Walks the word by going from each letter to the clump where it ends. The step reads
  // entries.back(), which is there because the body has just added it.
  for (const CLUMP* clump = word.clumps.front(); clump != word.clumps.back(); clump = entries.back().letter->end_clump)
    entries.push_back({clump->letters.front(), clump->letters.front()->candidates.front()});
  word_choice_resize(reading, entries);
  return reading;
}

// No classifier is there: letters are proposed for, and not read.
PIECE_READERS readers_of(LATTICE& word) { return {classifier_set(), language_pack(), word.region}; }

using TEXTS = std::set<std::u16string>;

}  // namespace

TEST(AmbiguitySearch, ProposesForOneLetterAndForSeveral) {
  AMBISRCH search;
  LATTICE word(u"mrniii");
  search.search_reading(readers_of(word), reading_of(word));
  // The clumps are m, r, n, i, i, i and the end. So 1 to 3 covers "rn", which may be an "m", and 3
  // to 6 covers "iii", which may be one too; 3 to 5 and 3 to 4 are shorter parts of the same run.
  EXPECT_EQ(proposals(word, 0, 1), (TEXTS{u"rn", u"ra", u"ca"}));
  EXPECT_EQ(proposals(word, 1, 3), TEXTS{u"m"});
  EXPECT_EQ(proposals(word, 3, 6), TEXTS{u"m"});
  EXPECT_EQ(proposals(word, 3, 5), (TEXTS{u"n", u"u"}));
  EXPECT_EQ(proposals(word, 3, 4), TEXTS{u"l"});

  search.search_clumps(readers_of(word), word.start(), &word.end());  // nothing twice
  int count = 0;
  for (const CHOICE* choice : word.clumps[0]->letters.front()->candidates) count += choice->source == CHOICE::AMBI;
  // The three are "rn", "ra" and "ca" from the first search; a second one over the same clumps
  // must add none again.
  EXPECT_EQ(count, 3);
}

TEST(AmbiguitySearch, MakesNoPieceOfALetterThatThePageKnows) {
  AMBISRCH search;
  LATTICE word(u"rn");
  // A candidate of source AMM and rank 0 marks the "r" as known. Without it "rn" would be offered
  // as "m", as in the test above.
  CHOICE known = choice_init(CHOICE::AMM, 0, 'r');
  known.rank = 0;
  choice_list_add(word.clumps[0]->letters.front()->candidates, known);
  search.search_reading(readers_of(word), reading_of(word));
  EXPECT_EQ(proposals(word, 0, 2), TEXTS{});
}

TEST(AmbiguitySearch, FollowsTheLanguage) {
  struct Row {
    i32 language;
    TEXTS a, i;
  };
  const Row rows[] = {{LANG_ENGLISH, {u"o"}, {u"l"}},
                      {LANG_ITALIAN, {}, {u"l", u"ì", u"í"}},
                      {LANG_PORTUGUESE, {u"o"}, {u"l", u"ì", u"í"}}};
  AMBISRCH search;
  for (const Row& row : rows) {
    LATTICE word(u"ai");
    // Loading replaces the pairs of the language before: Italian comes after English and must no
    // longer offer "o" for "a".
    search.load(row.language);
    search.search_reading(readers_of(word), reading_of(word));
    EXPECT_EQ(proposals(word, 0, 1), row.a);
    EXPECT_EQ(proposals(word, 1, 2), row.i);
  }
  search.clear();
  LATTICE word(u"m");
  // After clear even "m" gets no proposal, though a fresh AMBISRCH has three for it.
  search.search_clumps(readers_of(word), word.start(), &word.end());
  EXPECT_TRUE(proposals(word, 0, 1).empty());
}
