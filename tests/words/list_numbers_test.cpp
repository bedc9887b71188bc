#include "Engine/words/repair/list_numbers.h"

#include <gtest/gtest.h>

#include <memory>
#include <string>
#include <vector>

#include "Core/ocrclass/records/text_line.h"
#include "Core/ocrclass/records/word_lattice.h"
#include "host/base/strings.h"
#include "tests/words/lattice.h"

using namespace zenk;

namespace {

// Each word begins a line.
std::string settled(const std::vector<std::u16string>& words) {
  struct LINE {
    LATTICE letters;
    LINE_REC line;
    WORD_REC word;
    WORD_ALT alternative;

    explicit LINE(std::u16string_view text) : letters(text) {}
  };
  std::vector<std::unique_ptr<LINE>> lines;
  POLY_REGN region;
  for (const std::u16string& text : words) {
    LINE& line = *lines.emplace_back(std::make_unique<LINE>(text));
    line.line.first_word = &line.word;
    line.word.line = &line.line;
    line.alternative.first_word = &line.word;
    line.alternative.readings.push_front(line.letters.reading().release());
    region.chosen_words.push_back({&line.alternative, line.alternative.readings.front()});
  }
  POLY_REGN* const regions[] = {&region};
  settle_list_numbers(regions);
  std::string text;
  for (const REGION_WORD& word : region.chosen_words) text += utf8(word.reading->text) + ' ';
  return text;
}

}  // namespace

TEST(ListNumbers, GoUpOneByOne) {
  EXPECT_EQ(settled({u"159.", u"160.", u"Rome", u"461,", u"162."}), "159. 160. Rome 161. 162. ");
  EXPECT_EQ(settled({u"110.", u"lll.", u"112.", u"113."}), "110. 111. 112. 113. ");
  // Other numbers may follow each other by chance.
  EXPECT_EQ(settled({u"30", u"17", u"48", u"19", u"55"}), "30 17 48 19 55 ");
  EXPECT_EQ(settled({u"159.", u"160.", u"98.", u"162."}), "159. 160. 98. 162. ");
  EXPECT_EQ(settled({u"1", u"2", u"5", u"4"}), "1 2 5 4 ");
}
