/*
 * Checks how the language of a region is settled from its words. Two short word lists go into a
 * temporary folder that ZENK_DATA points to, and each case loads dictionaries for its own
 * languages. The regions of a case are settled in one call, so one region can help to decide
 * another.
 */
#include "Engine/words/search/text_language.h"

#include <gtest/gtest.h>

#include <cstdlib>
#include <fstream>
#include <string_view>
#include <vector>

#include "host/text/characters.h"
#include "host/text/dictionary.h"
#include "tests/temporary_folder.h"
#include "tests/words/lattice.h"

using namespace zenk;

// Some words are of both languages. Czech has no list.
TEST(TextLanguage, IsThatOfTheWordsWhichNoOtherHas) {
  const TEMPORARY_FOLDER folder;
  std::filesystem::create_directory(folder.path() / "words");
  std::ofstream(folder.path() / "words/en.txt") << "a\nhouse\non\npage\nthe\n";
  std::ofstream(folder.path() / "words/fr.txt") << "a\nde\nhomme\nla\nmaison\non\npage\n";
  setenv("ZENK_DATA", folder.path().c_str(), 1);
  constexpr i32 UNDECIDED = LANG_ALL;
  const std::vector<std::u16string_view> french{u"La", u"page", u"de", u"l'homme,", u"on", u"a", u"la", u"maison"};
  const std::vector<std::u16string_view> english{u"On", u"the", u"page", u"the", u"house", u"the", u"house", u"the"};
  struct CASE {
    std::vector<i32> languages;
    std::vector<std::vector<std::u16string_view>> regions;
    std::vector<i32> expected;
  };
  // In the first case "Page" is in both lists and "12" in neither, so the second region can only
  // follow the first. Two words for each language leave the third case undecided, as do words
  // common to both in the fourth. In the last, "the" is only in the English list, but Finnish has
  // no list to set against it.
  const std::vector<CASE> cases{
      {{LANG_ENGLISH, LANG_FRENCH}, {french, {u"Page", u"12"}}, {LANG_FRENCH, LANG_FRENCH}},
      {{LANG_ENGLISH, LANG_FRENCH}, {french, english}, {LANG_FRENCH, LANG_ENGLISH}},
      {{LANG_ENGLISH, LANG_FRENCH}, {{u"la", u"maison", u"the", u"house"}}, {UNDECIDED}},
      {{LANG_ENGLISH, LANG_FRENCH}, {{u"on", u"a"}}, {UNDECIDED}},
      {{LANG_ENGLISH, LANG_FINNISH}, {{u"the", u"kirja", u"on", u"talon", u"edessa"}}, {UNDECIDED}},
  };
  for (const CASE& row : cases) {
    DICT_MGR dictionaries;
    dictionaries.set_langs(row.languages.data(), static_cast<int>(row.languages.size()));
    dictionaries.init_all();
    // Sized once, because regions keeps pointers into its elements and growth would move them.
    std::vector<CHOSEN_WORDS> texts(row.regions.size());
    std::vector<POLY_REGN*> regions;
    for (std::size_t i = 0; i < texts.size(); ++i) {
      for (const std::u16string_view word : row.regions[i]) texts[i].add(word, [](LATTICE&) {});
      regions.push_back(&texts[i].region);
    }
    settle_text_languages(regions, dictionaries);
    for (std::size_t i = 0; i < texts.size(); ++i)
      EXPECT_EQ(regions[i]->language, row.expected[i]) << (&row - cases.data()) << ", region " << i;
  }
  unsetenv("ZENK_DATA");
}
