/*
 * Writes affix rules and a word list to a temporary folder, has them expanded, and compares the
 * resulting lines as a set, so that neither their order nor repeats matter.
 */
#include "tools/pack_words/spelling_forms.h"

#include <gtest/gtest.h>

#include <fstream>
#include <set>
#include <sstream>

#include "tests/temporary_folder.h"

namespace zenk {
namespace {

using Words = std::set<std::string>;

Words forms(const std::string& rules, const std::string& words) {
  const TEMPORARY_FOLDER folder;
  const std::string path = folder.file("xx");
  std::ofstream(path + ".aff") << rules;
  std::ofstream(path + ".dic") << words;
  std::string lines;
  EXPECT_TRUE(add_spelling_forms(path, lines));
  std::istringstream stream(lines);
  Words result;
  for (std::string line; std::getline(stream, line);) result.insert(line);
  return result;
}

// "tidy" has a consonant before its y and gives "tidies"; "day" has a vowel there and gives
// "days". Prefix and ending also combine, as in "untidies".
TEST(SpellingForms, AreStemsWithEndingsAndPrefixes) {
  EXPECT_EQ(forms("SET UTF-8\nPFX U Y 1\nPFX U 0 un .\nSFX S Y 2\nSFX S y ies [^aeiou]y\nSFX S 0 s [aeiou]y\n",
                  "3\ntidy/US\tpo:verb\nday/S\nnone\n"),
            (Words{"tidy", "tidies", "untidy", "untidies", "day", "days", "none"}));
}

// Alias 1 means flags 1 and 9, so "ev" counts only with an ending; "ler/2" leads on through alias
// 2 to "evlerim". Alias 3 is flag 8, which bars "falsch".
TEST(SpellingForms, FollowNumbersAliasesAndFurtherEndings) {
  EXPECT_EQ(forms("SET UTF-8\nFLAG num\nNEEDAFFIX 9\nFORBIDDENWORD 8\nAF 3\nAF 1,9\nAF 2\nAF 8\n"
                  "SFX 1 N 1\nSFX 1 0 ler/2 .\nSFX 2 N 1\nSFX 2 0 im .\n",
                  "3\nev/1\ngöz/2\nfalsch/3\n"),
            (Words{"evler", "evlerim", "göz", "gözim"}));
}

TEST(SpellingForms, ReadOldCodePages) {
  EXPECT_EQ(forms("SET ISO8859-7\nSFX A Y 1\nSFX A \xef \xef\xf5 \xef\n", "1\n\xeb\xfc\xe3\xef/A\n"),
            (Words{"λόγο", "λόγου"}));
  std::string lines;
  EXPECT_FALSE(add_spelling_forms("/nowhere/xx", lines));
}

}  // namespace
}  // namespace zenk
