#include "Engine/words/repair/scrawl.h"

#include <gtest/gtest.h>

#include <string>
#include <vector>

#include "Core/ocrclass/records/text_line.h"
#include "Core/ocrclass/records/word_lattice.h"
#include "tests/words/lattice.h"

namespace zenk {
namespace {

// Words of three letters on one line, each with the mean score of its letters; behind them a text that is read well.
// Says which of them are junk.
std::string junk_of(const std::vector<i32>& scores, int text_words = 30) {
  const int count = static_cast<int>(scores.size()) + text_words;
  LATTICE lattice(3 * count);
  POLY_REGN& region = lattice.region;
  region.x_height = 10;
  LINE_REC line, text_line;
  std::vector<WORD_REC> words(static_cast<std::size_t>(count));
  std::vector<WORD_ALT> alternatives(words.size());
  for (int i = 0; i < count; ++i) {
    const bool is_text = i >= static_cast<int>(scores.size());
    std::vector<WORD_ENTRY> entries;
    for (int at = 3 * i; at < 3 * i + 3; ++at) {
      LETTER_REC& letter = lattice.letter(at, at + 1, {{u"x", is_text ? -10 : -50000}});
      entries.push_back({&letter, letter.chosen});
    }
    WORD_REC& word = words[static_cast<std::size_t>(i)];
    word.line = is_text ? &text_line : &line;
    WORD_ALT& alternative = alternatives[static_cast<std::size_t>(i)];
    alternative.first_word = alternative.last_word = &word;
    alternative.box = entries.front().letter->box;
    alternative.box |= entries.back().letter->box;
    auto* reading = new WORD_CHOICE;
    word_choice_resize(*reading, entries);
    reading->cls = is_text ? -1000 : scores[static_cast<std::size_t>(i)];
    reading->w = -50000;
    alternative.readings.push_front(reading);
    region.chosen_words.push_back({&alternative, reading});
  }
  POLY_REGN* const regions[] = {&region};
  mark_scrawl(regions);
  std::string junk;
  for (std::size_t i = 0; i < scores.size(); ++i)
    junk += word_alt_test_flag(alternatives[i], WORD_ALT::JUNK) ? 'j' : '.';
  return junk;
}

TEST(Scrawl, StandsAmongItsLike) {
  EXPECT_EQ(junk_of({-150000}), "j");
  EXPECT_EQ(junk_of({-150000, -120000}), "jj");
  EXPECT_EQ(junk_of({-150000, -2000, -30000}), "...");  // a word of worn print
  EXPECT_EQ(junk_of({-150000, -120000}, 2), "..");      // all of the page is like that
}

}  // namespace
}  // namespace zenk
