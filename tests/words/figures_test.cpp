#include "Engine/words/repair/figures.h"

#include <gtest/gtest.h>

#include <memory>
#include <string>
#include <vector>

#include "Core/ocrclass/records/word_lattice.h"
#include "host/base/strings.h"
#include "tests/words/lattice.h"

using namespace zenk;

namespace {

struct NUMBER {
  std::u16string read;
  i16 mark_height = 4;
};

std::string settled(const std::vector<NUMBER>& numbers) {
  std::vector<std::unique_ptr<LATTICE>> lines;
  std::vector<WORD_ALT> alternatives(numbers.size());
  POLY_REGN region;
  for (std::size_t n = 0; n < numbers.size(); ++n) {
    LATTICE& line = *lines.emplace_back(std::make_unique<LATTICE>(numbers[n].read));
    for (std::size_t i = 0; i < numbers[n].read.size(); ++i) {
      I2BOX& box = line.clumps[i]->letters.front()->box;
      const bool is_mark = numbers[n].read[i] == u'.' || numbers[n].read[i] == u',';
      box.y0 = static_cast<i16>(box.y1 - (is_mark ? numbers[n].mark_height : 20));
    }
    alternatives[n].readings.push_front(line.reading().release());
    region.chosen_words.push_back({&alternatives[n], alternatives[n].readings.front()});
  }
  POLY_REGN* const regions[] = {&region};
  settle_figures(regions);
  std::string text;
  for (const REGION_WORD& word : region.chosen_words) text += utf8(word.reading->text) + ' ';
  return text;
}

}  // namespace

TEST(Figures, HaveNoLettersThatLookLikeDigits) {
  EXPECT_EQ(settled({{u"l9O5."}, {u"$1.OO"}, {u"(I987),"}, {u"II."}, {u"OIl"}, {u"2o"}, {u"B2O"}}),
            "1905. $1.00 (1987), II. OIl 2o B2O ");
}

TEST(Figures, PartTheirDecimalsAlike) {
  EXPECT_EQ(settled({{u"36.00"}, {u"2.04"}, {u"1,033.96"}, {u"0,00", 5}}), "36.00 2.04 1,033.96 0.00 ");
  // A clear comma, thousands, and two prices each.
  EXPECT_EQ(settled({{u"36.00"}, {u"2.04"}, {u"33.96"}, {u"0,00", 8}, {u"1,000"}}), "36.00 2.04 33.96 0,00 1,000 ");
  EXPECT_EQ(settled({{u"3.50"}, {u"2.04"}, {u"7,10"}, {u"1,20"}}), "3.50 2.04 7,10 1,20 ");
}
