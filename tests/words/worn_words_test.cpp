/*
 * Checks two ways to find the word behind letters of uncertain shape: find_likely_word looks for a
 * known word that the letters allow, and find_usual_word weighs what was read against how common
 * other words are. Both get a table with the cost of each character at each place, made by
 * `letters_like` from two texts. Without a clear answer the first returns an empty text, the
 * second the text it was given.
 */
#include "Engine/words/repair/worn_words.h"

#include <gtest/gtest.h>

#include <string>
#include <vector>

#include "host/base/strings.h"
#include "host/text/characters.h"
#include "host/text/dictionary.h"
#include "host/text/word_machines.h"
#include "host/text/word_shares.h"

using namespace zenk;

// Letters that look exactly like `text`, and by `cost` less like those of `other`.
static std::vector<LETTER_COSTS> letters_like(std::u16string_view text, std::u16string_view other, i32 cost,
                                              std::u16string_view characters) {
  constexpr i32 HOPELESS = 300000;
  std::vector<LETTER_COSTS> letters;
  for (std::size_t i = 0; i < text.size(); ++i) {
    LETTER_COSTS& costs = letters.emplace_back(characters.size(), HOPELESS);
    // The cost of `other` is written first, so that where both texts have the same letter the 0
    // below replaces it. `other` must be as long as `text`, and `characters` must contain the
    // letters of both, as the result of find is used unchecked.
    costs[characters.find(other[i])] = cost;
    costs[characters.find(text[i])] = 0;
  }
  return letters;
}

static std::string likely(std::u16string_view text, std::u16string_view other, i32 cost) {
  constexpr i32 language = LANG_ENGLISH;
  DICT_MGR dictionaries;
  dictionaries.set_langs(&language, 1);
  dictionaries.init_all();
  PFSM_FACTORY machines(dictionaries);
  const std::u16string characters = word_characters(language);
  return utf8(find_likely_word(characters, letters_like(text, other, cost, characters), machines));
}

TEST(WornWords, AreTheKnownOnesThatTheyLookLike) {
  // Two letters differ, so "hidden" costs 80000 here and is accepted. In the next line it costs
  // 180000 and nothing is found.
  EXPECT_EQ(likely(u"hiaaen", u"hidden", 40000), "hidden");
  EXPECT_EQ(likely(u"hiaaen", u"hidden", 90000), "");  // the letters speak against it
  // "mouse" costs 40000 for two letters, but "house" needs only the "o" and costs 20000.
  EXPECT_EQ(likely(u"hcuse", u"mouse", 20000), "");    // or a house
  EXPECT_EQ(likely(u"dcn't", u"don't", 20000), "don't");
}

TEST(WornWords, AreRatherTheUsualOnes) {
  const WORD_SHARES shares(LANG_ENGLISH);
  const std::u16string characters = word_characters(LANG_ENGLISH);
  const auto usual = [&](std::u16string_view text, std::u16string_view other, i32 cost) {
    return utf8(find_usual_word(text, characters, letters_like(text, other, cost, characters), shares));
  };
  EXPECT_EQ(usual(u"wes", u"was", 80000), "was");
  // Both are words, and the commoner one wins at 80000 but no longer at 200000. The same cost does
  // not turn "were" into "wore".
  EXPECT_EQ(usual(u"wore", u"were", 80000), "were");
  EXPECT_EQ(usual(u"wore", u"were", 200000), "wore");  // the letters speak against it
  EXPECT_EQ(usual(u"were", u"wore", 80000), "were");
  EXPECT_EQ(usual(u"some", u"same", 20000), "some");  // as usual
}
