#include "Engine/words/repair/words_run_together.h"

#include <gtest/gtest.h>

#include <string>
#include <string_view>
#include <vector>

#include "host/base/strings.h"
#include "host/text/dictionary.h"

using namespace zenk;

namespace {

// The letters with a space where a word begins. Digits stand for the gap before the next letter; without one it is
// `usual`. A "&" joins two letters to one that says both.
std::string parted(std::string_view row, i32 usual) {
  constexpr i32 language = LANG_ENGLISH;
  DICT_MGR dictionaries;
  dictionaries.set_langs(&language, 1);
  dictionaries.init_all();
  PFSM_FACTORY machines(dictionaries);
  LETTER_RUN run;
  std::vector<std::string> letters;
  i32 gap = usual;
  for (std::size_t i = 0; i < row.size(); ++i) {
    if (row[i] >= '0' && row[i] <= '9') {
      gap = row[i] - '0';
      continue;
    }
    std::vector<u16> codes{static_cast<u16>(row[i])};
    if (i + 1 < row.size() && row[i + 1] == '&') codes.push_back(static_cast<u16>(row[i += 2]));
    CHOICE choice = choice_init_combined(0, CHOICE::RCOMB, -10);
    choice_set_codes(choice, codes);
    EXPECT_TRUE(run.add(choice, gap));
    letters.emplace_back(codes.begin(), codes.end());
    gap = usual;
  }
  for (const std::size_t start : run.word_starts(machines)) letters[start].insert(0, " ");
  std::string text;
  for (const std::string& letter : letters) text += letter;
  return text;
}

}  // namespace

TEST(WordsRunTogether, PartWhereAllAreKnown) {
  EXPECT_EQ(parted("KEEP5THIS", 3), "KEEP THIS");
  EXPECT_EQ(parted("a&nd2other3excellen1t1fiddling", 0), "and other excellent fiddling");
  EXPECT_EQ(parted("and2other3excellem2fiddling", 0), "and other excellem fiddling");  // one is misread
  EXPECT_EQ(parted("ofWoolvershire", 3), "of Woolvershire");                           // whatever the name
  EXPECT_EQ(parted("pa4no3plied", 2), "panoplied");                                    // letters that do not touch
  EXPECT_EQ(parted("together", 0), "together");
  EXPECT_EQ(parted("South3old", 3), "Southold");
  EXPECT_EQ(parted("o&nt&hi&s", 0), "onthis");  // hardly any letter stands alone
  EXPECT_EQ(parted("xqz3vwk3there", 0), "xqzvwkthere");
}
