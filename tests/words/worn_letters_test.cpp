/*
 * Checks how mend_worn_letters corrects a word whose letters were misread, and above all when it
 * must leave the word alone. `mended` builds a region with a single chosen word, gives each letter
 * candidates as the classifiers would, links the word to its line, and returns the text
 * afterwards. Words that are expected back unchanged matter as much as mended ones, since names,
 * rare words and clean print must survive.
 */
#include "Engine/words/repair/worn_letters.h"

#include <gtest/gtest.h>

#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <string>
#include <vector>

#include "Core/ocrclass/records/text_line.h"
#include "Core/ocrclass/records/word_lattice.h"
#include "host/base/strings.h"
#include "host/text/dictionary.h"
#include "tests/temporary_folder.h"
#include "tests/words/lattice.h"

using namespace zenk;

namespace {

// The shape of each letter says what it is read as, but for one, which may be something else, too. On clean print csel
// knows them all.
struct PRINT {
  // npos equals no index, so by default no letter is doubtful.
  std::size_t doubtful = std::u16string_view::npos;
  char16_t other = 0;
  bool is_clean = false, is_typed = false, are_touching = false;
};
std::string mended(std::u16string_view text, const PRINT& print = {}, i32 language = LANG_ENGLISH) {
  // Loaded anew in each call, so a test that sets ZENK_DATA first gets its own words.
  DICT_MGR dictionaries;
  dictionaries.set_langs(&language, 1);
  dictionaries.init_all();
  PFSM_FACTORY machines(dictionaries);
  LATTICE line(text);
  line.region.language = language;
  for (std::size_t i = 0; i < text.size(); ++i) {
    CHOICE_LIST& candidates = line.clumps[i]->letters.front()->candidates;
    // A letter that is sure of itself has 10. The doubtful one has 90, with the other character
    // close behind at 99.
    choice_list_add(candidates, choice_init(CHOICE::PCC, i == print.doubtful ? 90 : 10, text[i]));
    if (i == print.doubtful) choice_list_add(candidates, choice_init(CHOICE::PCC, 99, print.other));
    // Moves the right edge of each box by 4 into the next letter, so that neighbours overlap.
    if (print.are_touching) line.clumps[i]->letters.front()->box.x1 += 4;
    if (print.is_clean) choice_list_add(candidates, choice_init(CHOICE::CSEL, 0, text[i]));
  }
  LINE_REC typed_line;
  if (print.is_typed) line_set_flags(typed_line, LINE_REC::FIXED_PITCH);
  WORD_REC place;
  place.line = &typed_line;
  WORD_ALT word;
  word.first_word = &place;
  // The same reading is in the list of the word and among the chosen ones. Its text is read again
  // after the call, so mending has to change this very record.
  WORD_CHOICE* const reading = line.reading().release();
  word.readings.push_front(reading);
  line.region.chosen_words.push_back({&word, reading});
  POLY_REGN* const regions[] = {&line.region};
  mend_worn_letters(regions, machines);
  return utf8(reading->text);
}

}  // namespace

TEST(WornLetters, AreReadAsTheWordHasThem) {
  EXPECT_EQ(mended(u"(neeessary,"), "(necessary,");
  EXPECT_EQ(mended(u"Fanoy:"), "Fancy:");
  EXPECT_EQ(mended(u"fathor"), "father");
  EXPECT_EQ(mended(u"bousc"), "bousc");    // two letters
  EXPECT_EQ(mended(u"Gorden"), "Gorden");  // a name
  EXPECT_EQ(mended(u"ABOUE"), "ABOUE");
  EXPECT_EQ(mended(u"tbe"), "tbe");
  EXPECT_EQ(mended(u"panoplied"), "panoplied");  // a word that the dictionary lacks
  // The shape of the "f" leaves room for an "i", which makes a word. With "t" as the other
  // character, in the next line, no word comes of it and the "f" stays.
  EXPECT_EQ(mended(u"livfng", {3, u'i'}), "living");
  EXPECT_EQ(mended(u"livfng", {3, u't'}), "livfng");
  // Two letters become one here, so a mended text may be shorter than what was read.
  EXPECT_EQ(mended(u"cornplete"), "complete");
  EXPECT_EQ(mended(u"adMit"), "admit");
  EXPECT_EQ(mended(u"TUrning"), "Turning");
  EXPECT_EQ(mended(u"HandBook"), "HandBook");
  // A comma inside a word is dropped where a known word remains, and the full stop at the end is
  // kept. "any.one" in the next line keeps its stop.
  EXPECT_EQ(mended(u"nece,ssary."), "necessary.");
  EXPECT_EQ(mended(u"any.one"), "any.one");
  EXPECT_EQ(mended(u"she'll"), "she'll");
  // Rare words in clean print.
  EXPECT_EQ(mended(u"doorns", {.is_clean = true}), "doorns");
  EXPECT_EQ(mended(u"salvors", {.is_clean = true}), "salvors");
}

TEST(WornLetters, OfShortTypedWordsAreThoseOfTheCommonOnes) {
  EXPECT_EQ(mended(u"tne", {.is_typed = true}), "the");
  EXPECT_EQ(mended(u"(tho,", {.is_typed = true}), "(the,");
  // "do" would be a word in English; only the language of the region makes it "de".
  EXPECT_EQ(mended(u"do", {.is_typed = true}, LANG_FRENCH), "de");
  // A known word, an unlikely change, a name, an abbreviation, and clean typing.
  for (const std::u16string_view same : {u"end", u"tqe", u"Tne", u"tne.", u"ot"})
    EXPECT_EQ(mended(same, {.is_typed = true}), utf8(same));
  EXPECT_EQ(mended(u"tne", {.is_clean = true, .is_typed = true}), "tne");
}

// Print makes an "ı" and a "ť" look like other letters, and both halves of an "æ" are letters, too.
TEST(WornLetters, OfOtherLanguagesLookLikeTwo) {
  const TEMPORARY_FOLDER folder;
  std::filesystem::create_directory(folder.path() / "words");
  // In print "lı" looks like "h" and "rı" like "n", so "ayrıhk" and "haklann" each gain a letter.
  std::ofstream(folder.path() / "words/tr.txt") << "ayrılık\nhakların\ntan\n";
  std::ofstream(folder.path() / "words/da.txt") << "værdighed\naer\n";
  std::ofstream(folder.path() / "words/sk.txt") << "byť\n";
  std::ofstream(folder.path() / "words/de.txt") << "für\n";
  // "coeur" is listed in both spellings, so the dictionary cannot decide and only touching letters
  // speak for "œ". "moelle" is listed in one, and stays as it is even when its letters touch.
  std::ofstream(folder.path() / "words/fr.txt") << "coeur\ncœur\nmoelle\n";
  setenv("ZENK_DATA", folder.path().c_str(), 1);
  EXPECT_EQ(mended(u"ayrıhk", {}, LANG_TURKISH), "ayrılık");
  EXPECT_EQ(mended(u"haklann,", {}, LANG_TURKISH), "hakların,");
  EXPECT_EQ(mended(u"tan", {}, LANG_TURKISH), "tan");
  EXPECT_EQ(mended(u"vaerdighed", {}, LANG_DANISH), "værdighed");
  EXPECT_EQ(mended(u"aer", {}, LANG_DANISH), "aer");
  EXPECT_EQ(mended(u"byt'", {}, LANG_SLOVAK), "byť");
  EXPECT_EQ(mended(u"fiir", {}, LANG_GERMAN), "für");
  EXPECT_EQ(mended(u"cceur", {}, LANG_FRENCH), "cœur");
  EXPECT_EQ(mended(u"coeur", {}, LANG_FRENCH), "coeur");
  EXPECT_EQ(mended(u"coeur", {.are_touching = true}, LANG_FRENCH), "cœur");
  EXPECT_EQ(mended(u"moelle", {.are_touching = true}, LANG_FRENCH), "moelle");
  // The tests after this one in the same process need the usual dictionaries again.
  unsetenv("ZENK_DATA");
}
