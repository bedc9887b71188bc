/*
 * Checks that a doubtful word is corrected to a similar one that the page repeats. The helper puts
 * some known words in front, sets the confidence of the last word's letters, runs
 * settle_repeated_words with English dictionaries and returns the text without the words in front.
 * The remaining cases list what must stop a correction.
 */
#include "Engine/words/repair/repeated_words.h"

#include <gtest/gtest.h>

#include <string>
#include <vector>

#include "host/text/dictionary.h"
#include "host/text/word_machines.h"
#include "tests/words/lattice.h"

using namespace zenk;

namespace {

// The text of a page behind the words that it begins with. `doubt`: how sure the letters of its last word are.
std::string settled(const std::vector<std::u16string>& words, i32 doubt,
                    const std::vector<std::u16string>& beginning = {u"with", u"from", u"they"}) {
  constexpr i32 language = LANG_ENGLISH;
  DICT_MGR dictionaries;
  dictionaries.set_langs(&language, 1);
  dictionaries.init_all();
  // The machines are made from the dictionaries, which therefore have to be initialised first and
  // outlive them.
  PFSM_FACTORY machines(dictionaries);
  CHOSEN_WORDS page;
  std::size_t start = 0;
  // Counts the characters of the beginning, one space after each word, so that substr can cut it
  // off.
  for (const std::u16string& word : beginning) page.add(word, [](LATTICE&) {}), start += word.size() + 1;
  for (const std::u16string& word : words)
    page.add(word, [&](LATTICE& letters) {
      // The end clump may have no letter, hence the null check. The last word is told by its
      // address, since an earlier word may be spelled the same.
      for (CLUMP* clump : letters.clumps)
        if (LETTER_REC* letter = clump->letters.front(); letter && &word == &words.back())
          letter->chosen->confidence = static_cast<i16>(doubt / 10);
    });
  return page.text_after([&](std::span<POLY_REGN* const> regions) { settle_repeated_words(regions, machines); })
      .substr(start);
}

}  // namespace

TEST(RepeatedWords, AreKnownToThePage) {
  constexpr i32 DOUBTFUL = -100000, CLEAR = -10;
  // Two sure readings outvote one doubtful one, and the punctuation around each word stays as it
  // was.
  EXPECT_EQ(settled({u"Fraenkel", u"Fraenkel,", u"Fruenkel."}, DOUBTFUL), "Fraenkel Fraenkel, Fraenkel. ");
  EXPECT_EQ(settled({u"Fraenkel", u"Fruenkel"}, DOUBTFUL), "Fraenkel Fruenkel ");      // either may be right
  EXPECT_EQ(settled({u"Wells", u"Wells", u"Walls"}, DOUBTFUL), "Wells Wells Walls ");  // a word
  // The letters of the last word are sure, so its different spelling stands.
  EXPECT_EQ(settled({u"Gorden", u"Gorden", u"Gordon"}, CLEAR), "Gorden Gorden Gordon ");
  // The words differ in nothing but the capital, which is kept.
  EXPECT_EQ(settled({u"qualsiat", u"qualsiat", u"Qualsiat"}, DOUBTFUL), "qualsiat qualsiat Qualsiat ");
  EXPECT_EQ(settled({u"Gst", u"Gst", u"Bst"}, DOUBTFUL), "Gst Gst Bst ");        // found anywhere
  EXPECT_EQ(settled({u"No12", u"No12", u"No72"}, DOUBTFUL), "No12 No12 No72 ");  // figures are all alike
}

TEST(RepeatedWords, ChangeNothingWhereNoWordIsKnown) {
  // The words in front are not English here, so even a doubtful word next to two alike is left as
  // it is.
  EXPECT_EQ(settled({u"grada", u"grada", u"gradu"}, -100000, {u"glavna", u"ulica"}), "grada grada gradu ");
}
