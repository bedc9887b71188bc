/*
 * Checks that a misread number in a numbered list is put right from its neighbours. The helper
 * gives each word a line of its own, runs settle_list_numbers and returns the text of the whole
 * list.
 */
#include "Engine/words/repair/list_numbers.h"

#include <gtest/gtest.h>

#include <memory>
#include <string>
#include <vector>

#include "Core/ocrclass/records/text_line.h"
#include "tests/words/lattice.h"

using namespace zenk;

namespace {

// Each word begins a line.
std::string settled(const std::vector<std::u16string>& words) {
  struct LINE {
    LINE_REC line;
    WORD_REC word;
  };
  std::vector<std::unique_ptr<LINE>> lines;
  CHOSEN_WORDS text;
  for (const std::u16string& word : words) {
    // Held by pointer, because the words and lines point at each other and must not move when the
    // vector grows.
    LINE& line = *lines.emplace_back(std::make_unique<LINE>());
    line.line.first_word = &line.word;
    line.word.line = &line.line;
    text.add(word, [](LATTICE&) {}).alternative.first_word = &line.word;
  }
  return text.text_after(settle_list_numbers);
}

}  // namespace

TEST(ListNumbers, GoUpOneByOne) {
  // Between 160 and 162 the misread 461 can be 161, and its comma becomes a full stop like the
  // others. "Rome" does not break the count.
  EXPECT_EQ(settled({u"159.", u"160.", u"Rome", u"461,", u"162."}), "159. 160. Rome 161. 162. ");
  EXPECT_EQ(settled({u"110.", u"lll.", u"112.", u"113."}), "110. 111. 112. 113. ");
  EXPECT_EQ(settled({u"l.", u"2.", u"3."}), "1. 2. 3. ");
  EXPECT_EQ(settled({u"1.", u"2,", u"g.", u"4.", u"5."}), "1. 2. 3. 4. 5. ");
  EXPECT_EQ(settled({u"1.", u"2.", u"E.", u"3."}), "1. 2. E. 3. ");  // an initial
  // Other numbers may follow each other by chance.
  EXPECT_EQ(settled({u"30", u"17", u"48", u"19", u"55"}), "30 17 48 19 55 ");
  // 161 would fit here too, but 98 has two figures, not three, and is kept.
  EXPECT_EQ(settled({u"159.", u"160.", u"98.", u"162."}), "159. 160. 98. 162. ");
  EXPECT_EQ(settled({u"1", u"2", u"5", u"4"}), "1 2 5 4 ");
  EXPECT_EQ(settled({u"101", u"102", u"102", u"104"}), "101 102 102 104 ");  // pages of headings
}
