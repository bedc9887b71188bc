#include "Engine/words/repair/worn_words.h"

#include <gtest/gtest.h>

#include <string>
#include <vector>

#include "host/base/strings.h"
#include "host/text/characters.h"
#include "host/text/dictionary.h"
#include "host/text/word_machines.h"

using namespace zenk;

// Letters that look exactly like `text`, and by `cost` less like those of `other`.
static std::string likely(std::u16string_view text, std::u16string_view other, i32 cost) {
  constexpr i32 language = LANG_ENGLISH, HOPELESS = 300000;
  DICT_MGR dictionaries;
  dictionaries.set_langs(&language, 1);
  dictionaries.init_all();
  PFSM_FACTORY machines(dictionaries);
  const std::u16string characters = word_characters(language);
  std::vector<LETTER_COSTS> letters;
  for (std::size_t i = 0; i < text.size(); ++i) {
    LETTER_COSTS& costs = letters.emplace_back(characters.size(), HOPELESS);
    costs[characters.find(other[i])] = cost;
    costs[characters.find(text[i])] = 0;
  }
  return utf8(find_likely_word(characters, letters, machines));
}

TEST(WornWords, AreTheKnownOnesThatTheyLookLike) {
  EXPECT_EQ(likely(u"hiaaen", u"hidden", 40000), "hidden");
  EXPECT_EQ(likely(u"hiaaen", u"hidden", 90000), "");  // the letters speak against it
  EXPECT_EQ(likely(u"hcuse", u"mouse", 20000), "");    // or a house
  EXPECT_EQ(likely(u"dcn't", u"don't", 20000), "don't");
}
