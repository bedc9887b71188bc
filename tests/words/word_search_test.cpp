/*
 * Runs the dictionary search and the plain path readers on small lattices made by hand, and checks
 * the texts, their order and their classes. The fixture writes short word lists to a temporary
 * folder and points ZENK_DATA at it, so that the expected words are the listed ones. `search` then
 * empties the common list of readings, fills it anew and keeps the summary, so a test can look
 * only at the results of its latest search. Letters are given by the clumps where they begin and
 * end, and several may cover the same clumps.
 */
#include "Engine/words/search/word_search.h"

#include <gtest/gtest.h>

#include <cstdlib>
#include <fstream>
#include <string>
#include <vector>

#include "Engine/classifiers/pack/language_pack.h"
#include "Engine/words/search/letter_readings.h"
#include "Engine/words/search/trigram_beam.h"
#include "host/base/strings.h"
#include "host/text/characters.h"
#include "host/text/dictionary.h"
#include "tests/temporary_folder.h"
#include "tests/words/lattice.h"

using namespace zenk;

namespace {

class WordSearch : public testing::Test {
 protected:
  // The lists and the variable come before init_all, which has to find them. No pack is read from
  // disk; setting `loaded` alone lets the searches take the empty one.
  void SetUp() override {
    std::filesystem::create_directory(folder_.path() / "words");
    std::ofstream(folder_.path() / "words/en.txt") << "am\nbow\nbowl\ncart\nmodem\nmodern\n";
    std::ofstream(folder_.path() / "words/after-i.txt") << "am\n";
    std::ofstream(folder_.path() / "words/de.txt") << "Boot\nDampf\n";
    setenv("ZENK_DATA", folder_.path().c_str(), 1);
    const i32 languages[] = {LANG_ENGLISH, LANG_GERMAN};
    dictionaries_.set_langs(languages, 2);
    dictionaries_.init_all();
    pack_.loaded = true;
  }
  void TearDown() override { unsetenv("ZENK_DATA"); }

  // Texts in the order of the list.
  std::vector<std::u16string> search(LATTICE& word, const WORD_SEARCH_MODE& mode = {}) {
    // Deletes the readings of the search before, so pointers to them must not be used after
    // another call.
    readings_.delete_all();
    summary_ = word_search_run(pack_, word.start(), word.end(), mode, word.region, machines_, readings_);
    std::vector<std::u16string> texts;
    for (const WORD_CHOICE* reading : readings_) texts.push_back(reading->text);
    return texts;
  }
  using TEXTS = std::vector<std::u16string>;

  TEMPORARY_FOLDER folder_;
  DICT_MGR dictionaries_;
  // Keeps a reference to the dictionaries, which must therefore be declared above it: members are
  // built in this order and destroyed in the reverse one.
  PFSM_FACTORY machines_{dictionaries_};
  LangPack pack_;
  READING_LIST readings_;
  SEARCH_SUMMARY summary_;
};

}  // namespace

// The first candidates spell "h0w1,", which is no word. "bowl" needs the second candidate in three
// places, at -2000, -900 and -100, and is still the only reading.
TEST_F(WordSearch, FindsWordsAmongTheCandidates) {
  LATTICE word(5);
  word.letter(0, 1, {{u"h"}, {u"b", -2000}});
  word.letter(1, 2, {{u"0"}, {u"o", -900}, {u"O", -1200}});
  word.letter(2, 3, {{u"w"}, {u"vv", -100}});
  word.letter(3, 4, {{u"1"}, {u"l", -100}});
  word.letter(4, 5, {{u","}});
  EXPECT_EQ(search(word), TEXTS{u"bowl,"});
  EXPECT_EQ(summary_.readings, 1);
  EXPECT_EQ(summary_.farthest, 5);
  const WORD_CHOICE& reading = *readings_.front();
  EXPECT_EQ(reading.origin, WORD_CHOICE::SYS_DICT);
  EXPECT_EQ(reading.dictionary_class, WORD_CHOICE::CLASS_SYS_DICT);
  EXPECT_EQ(reading.language, LANG_ENGLISH);
  // The text has five characters, but the comma after the word is not counted.
  EXPECT_EQ(reading.rebuilt_length, 4);
}

// "modem" takes one letter across the last two clumps at -200, "modern" takes two at -300 each,
// -600 together, and so comes second. "mode" begins both words but is not listed itself, so it
// gives nothing.
TEST_F(WordSearch, SurerReadingsComeFirst) {
  LATTICE word(u"mode");
  LATTICE longer(6);
  for (int i = 0; i < 4; ++i)
    longer.letter(i, i + 1, {{std::u16string_view(u"mode").substr(static_cast<std::size_t>(i), 1)}});
  longer.letter(4, 5, {{u"r", -300}});
  longer.letter(5, 6, {{u"n", -300}});
  longer.letter(4, 6, {{u"m", -200}});
  EXPECT_EQ(search(longer), (TEXTS{u"modem", u"modern"}));
  EXPECT_TRUE(search(word).empty());
}

// "mod-" begins a word, but only where a line ends.
TEST_F(WordSearch, WordsMayGoOnInTheNextLine) {
  LATTICE word(u"mod-");
  EXPECT_TRUE(search(word).empty());
  clump_set_flags(word.end(), CLUMP::LINE_END);
  EXPECT_EQ(search(word), TEXTS{u"mod-"});
  EXPECT_EQ(readings_.front()->dictionary_class, WORD_CHOICE::CLASS_SYS_DICT);
  // The end of a line does not help here, as no listed word begins with "mud".
  LATTICE other(u"mud-");
  clump_set_flags(other.end(), CLUMP::LINE_END);
  EXPECT_TRUE(search(other).empty());
}

// Each row is read exactly as written, so only class and language are in question. "am" is in both
// English lists, and the one of words after "I" decides its class. Numbers belong to no language
// and have -2, while "bow-24" takes the language of its word. Quotes, a capital and an ending with
// an apostrophe leave "cart" an ordinary word.
TEST_F(WordSearch, ClassesSayWhatWasRead) {
  struct Row {
    std::u16string_view text;
    i32 kind, language;
  };
  const Row rows[] = {{u"am", WORD_CHOICE::CLASS_POST_I, LANG_ENGLISH},
                      {u"1,234", WORD_CHOICE::CLASS_PURENUM, -2},
                      {u"12%", WORD_CHOICE::CLASS_UNITNUM, -2},
                      {u"bow-cart", WORD_CHOICE::CLASS_COMPOUND, LANG_ENGLISH},
                      {u"bow-24", WORD_CHOICE::CLASS_MIXED, LANG_ENGLISH},
                      {u"Boot", WORD_CHOICE::CLASS_SYS_DICT, LANG_GERMAN},
                      {u"“Cart’s”", WORD_CHOICE::CLASS_SYS_DICT, LANG_ENGLISH}};
  for (const Row& row : rows) {
    LATTICE word(row.text);
    // Stops the test if nothing was found, since the next lines take the front of the list.
    ASSERT_EQ(search(word), TEXTS{std::u16string(row.text)});
    EXPECT_EQ(readings_.front()->dictionary_class, row.kind) << utf8(row.text);
    EXPECT_EQ(readings_.front()->language, row.language) << utf8(row.text);
  }
  // "Dampf" and "Boot" are both listed, but they are joined to a compound only where the region is
  // German. The second part is then matched in small letters, and `display` marks the joint with a
  // bar.
  LATTICE german(u"Dampfboot");
  EXPECT_TRUE(search(german).empty());
  german.region.language = LANG_GERMAN;
  EXPECT_EQ(search(german), TEXTS{u"Dampfboot"});
  EXPECT_EQ(readings_.front()->display, u"Dampf|boot");
  EXPECT_EQ(readings_.front()->dictionary_class, WORD_CHOICE::CLASS_COMPOUND);
}

// "x1" has the best candidates but is not alphabetic. Of the others "xl" loses 100, "xy" and "ql"
// lose 200 and "qy" 300. The restricted search stops with "xl"; the full one has it in front and
// more behind it.
TEST_F(WordSearch, RestrictedTakesTheFirstThatFits) {
  LATTICE word(2);
  word.letter(0, 1, {{u"x"}, {u"q", -100}});
  word.letter(1, 2, {{u"1"}, {u"l", -100}, {u"y", -200}});
  EXPECT_EQ(search(word, {.alphabetic = true, .restricted = true}), TEXTS{u"xl"});
  const TEXTS all = search(word, {.alphabetic = true});
  EXPECT_GT(all.size(), 1u);
  EXPECT_EQ(all.front(), u"xl");
}

// Up to five lengths of letters begin at each clump, 235 in all with six candidates each, far too
// many paths to follow one by one. The first search has no expected result; it only has to come to
// an end. With 50 letters nothing is tried at all, even though each has but one candidate, and
// `farthest` stays 0.
TEST_F(WordSearch, BoundsItsWork) {
  const std::u16string text(49, u'a');
  LATTICE word{std::u16string_view(text)};
  for (int i = 0; i < 49; ++i)
    for (int length = 1; length < 6 && i + length <= 49; ++length)
      word.letter(i, i + length, {{u"b"}, {u"c"}, {u"d"}, {u"e"}, {u"-"}, {u"f"}});
  search(word, {.alphabetic = true});
  LATTICE longer{std::u16string_view(text + u"a")};
  EXPECT_TRUE(search(longer, {.alphabetic = true}).empty());
  EXPECT_EQ(summary_.farthest, 0);
}

// "cart" is found although its "a" has -130000 and its "t" -60000, as the "t" is still the best
// candidate of its letter. Once the "r" has fallen to -130000 behind an "x", two letters speak for
// something else, and the word is given up.
TEST_F(WordSearch, LeavesOutWordsThatTheLettersSpeakAgainst) {
  LATTICE word(4);
  word.letter(0, 1, {{u"c"}});
  word.letter(1, 2, {{u"z"}, {u"a", -130000}});
  word.letter(2, 3, {{u"r"}});
  word.letter(3, 4, {{u"t", -60000}, {u"k", -70000}});
  EXPECT_EQ(search(word), TEXTS{u"cart"});
  word.clumps[2]->letters.front()->candidates.delete_all();
  choice_list_add(word.clumps[2]->letters.front()->candidates, choice_init_combined(u'x', CHOICE::RCOMB, -10));
  choice_list_add(word.clumps[2]->letters.front()->candidates, choice_init_combined(u'r', CHOICE::RCOMB, -130000));
  EXPECT_TRUE(search(word).empty());
}

// One may turn out to be there once its letter is cut anew; that several do is as unlikely as any other word.
TEST_F(WordSearch, BelievesFewLookAlikes) {
  for (const int proposed : {1, 2}) {
    LATTICE word(4);
    for (int i = 0; i < 4; ++i) {
      const std::u16string_view letter = std::u16string_view(u"cart").substr(static_cast<std::size_t>(i), 1);
      // The right letter stands behind an "x" at -300000, far worse than in the test above. It can
      // be believed only because its source is AMBI, and only for one letter of the word.
      if (i < proposed)
        word.letter(i, i + 1, {{u"x"}, {letter, -300000, CHOICE::AMBI}});
      else
        word.letter(i, i + 1, {{letter}});
    }
    EXPECT_EQ(search(word).size(), proposed == 1 ? 1u : 0u) << proposed;
  }
}

TEST_F(WordSearch, ReadsLettersAsOthersOnlyWhereNothingElseIsFound) {
  LATTICE word(5);
  for (int i = 0; i < 3; ++i)
    word.letter(i, i + 1, {{std::u16string_view(u"bow").substr(static_cast<std::size_t>(i), 1)}});
  word.letter(3, 4, {{u"."}}, 8);  // a speck
  word.letter(4, 5, {{u"l"}});
  EXPECT_TRUE(search(word).empty());
  // The transition "1>0" lets one letter be read as none, so the speck between "w" and "l" may be
  // dropped.
  EXPECT_EQ(search(word, {.transitions = "1>0"}), TEXTS{u"bowl"});
  // The first search leaves its wildcard among the candidates of the speck. A second one must find
  // the same word without adding another, which the count below checks.
  EXPECT_EQ(search(word, {.transitions = "1>0"}), TEXTS{u"bowl"});
  int dropped = 0;
  for (const CHOICE* choice : word.clumps[3]->letters.front()->candidates)
    dropped += choice->source == CHOICE::WILDCARD;
  EXPECT_EQ(dropped, 1);
  LATTICE plain(u"bow");
  // "bow" is found as it stands, so the transitions must not add any other reading.
  EXPECT_EQ(search(plain, {.transitions = "1>0 1>1 1>2 2>1 3>1"}), TEXTS{u"bow"});
}

TEST_F(WordSearch, PlainReadingsTakeTheBestPath) {
  LATTICE word(4);
  word.letter(0, 1, {{u"“"}});
  word.letter(1, 2, {{u"N"}, {u"n", -100}});
  word.letter(2, 3, {{u"0"}, {u"O", -400}, {u"o", -500}});
  word.letter(3, 4, {{u"."}});
  // A second way across the two middle clumps. At -3000 it loses to "N" and "0", though it needs
  // one letter less.
  word.letter(1, 3, {{u"W", -3000}});
  // Gives a text for a null reading, too, so that a reader that finds nothing can be compared like
  // the others.
  const auto text = [](const std::unique_ptr<WORD_CHOICE>& reading) { return reading ? reading->text : u"none"; };
  EXPECT_EQ(text(word_best_path_reading(pack_, word.start(), word.end(), word.region)), u"“N0.");
  EXPECT_EQ(text(word_alpha_reading(0, pack_, word.start(), word.end(), word.region)), u"none");
  // Both of these pass over the digit and take "O" at -400 rather than "o" at -500.
  EXPECT_EQ(text(word_alternatives_try3(pack_, word.start(), word.end(), word.region)), u"“NO.");
  EXPECT_EQ(text(word_alternatives_try3b(pack_, word.start(), word.end(), word.region)), u"“NO.");
  EXPECT_FALSE(word_alpha_reading(2, pack_, word.start(), word.start(), word.region));
  // The readers share the clumps of one lattice, so none may leave hypotheses on them for the
  // next.
  for (const CLUMP* clump : word.clumps) EXPECT_TRUE(clump->hypotheses.empty());

  LATTICE unread(2);
  unread.letter(0, 1, {{u"a"}});
  // The only candidate of this letter is no printable character. The path still goes through it to
  // the end, but the text leaves it out.
  unread.letter(1, 2, {{u"\x0f", -300000}});
  EXPECT_EQ(text(word_best_path_reading(pack_, unread.start(), unread.end(), unread.region)), u"a");
}

// Searches keep room for usual words, and must not end there.
TEST_F(WordSearch, ReadsTheLongestWordsWhole) {
  // 42 characters, one for each clump, which is still below the 49 that a search accepts in
  // BoundsItsWork.
  const std::u16string longest = u"Donaudampfschifffahrtsgesellschaftskapitän";
  LATTICE word(longest);
  const auto plain = word_best_path_reading(pack_, word.start(), word.end(), word.region);
  ASSERT_TRUE(plain);
  EXPECT_EQ(plain->text, longest);
  EXPECT_EQ(trigram_beam(pack_, LANG_GERMAN, {.kinds = 0.2f}, word.start(), word.end(), word.region, 2, 20, readings_),
            1);
  EXPECT_EQ(readings_.front()->text, longest);
}

// Two paths spell "an": "a" with "n", and the single letter over both clumps. They count as one
// text, so the second place goes to "on" and not to "an" again. An empty range gives no readings.
TEST_F(WordSearch, TrigramsGiveDifferentTexts) {
  LATTICE word(2);
  word.letter(0, 1, {{u"a"}, {u"o", -50}});
  word.letter(1, 2, {{u"n"}});
  word.letter(0, 2, {{u"an", -9000}});
  EXPECT_EQ(trigram_beam(pack_, LANG_ENGLISH, {.kinds = 0.2f}, word.start(), word.end(), word.region, 2, 20, readings_),
            2);
  ASSERT_EQ(readings_.size(), 2);
  EXPECT_EQ(readings_.front()->text, u"an");
  EXPECT_EQ(readings_.front()->rank, 1);
  EXPECT_EQ(readings_.get_next(readings_.front())->text, u"on");
  EXPECT_EQ(trigram_beam(pack_, LANG_ENGLISH, {}, word.start(), word.start(), word.region, 2, 20, readings_), 0);
}
