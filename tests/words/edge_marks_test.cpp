#include "Engine/words/repair/edge_marks.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <memory>
#include <string>
#include <vector>

#include "Core/ocrclass/records/word_lattice.h"
#include "host/base/strings.h"
#include "tests/words/lattice.h"

using namespace zenk;

namespace {

// An asterisk stands for an apostrophe that is small.
std::string cleaned(const std::vector<std::u16string>& words) {
  std::vector<std::unique_ptr<LATTICE>> lines;
  std::vector<WORD_ALT> alternatives(words.size());
  POLY_REGN region;
  for (std::size_t n = 0; n < words.size(); ++n) {
    std::u16string text = words[n];
    std::ranges::replace(text, u'*', u'\'');
    LATTICE& line = *lines.emplace_back(std::make_unique<LATTICE>(text));
    for (std::size_t i = 0; i < text.size(); ++i) {
      line.clumps[i]->baseline = 40, line.clumps[i]->x_line = 20;
      if (words[n][i] == u'*') line.clumps[i]->letters.front()->box = {0, 10, 4, 14};
      if (words[n][i] == u'\'') line.clumps[i]->letters.front()->box = {0, 10, 6, 20};
    }
    alternatives[n].readings.push_front(line.reading().release());
    region.chosen_words.push_back({&alternatives[n], alternatives[n].readings.front()});
  }
  POLY_REGN* const regions[] = {&region};
  drop_stray_edge_marks(regions);
  std::string text;
  for (const REGION_WORD& word : region.chosen_words) text += utf8(word.reading->text) + ' ';
  return text;
}

}  // namespace

TEST(EdgeMarks, AreDirtWhenTheyAreSmallerThanThePagesApostrophes) {
  EXPECT_EQ(cleaned({u"l'on", u"d'un", u"qu'il", u"la*", u"*du", u"boys'", u",et", u",U13"}),
            "l'on d'un qu'il la du boys' et ,U13 ");
  EXPECT_EQ(cleaned({u"l'on", u"la*"}), "l'on la' ");  // too few to tell
}
