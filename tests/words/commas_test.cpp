#include "Engine/words/repair/commas.h"

#include <gtest/gtest.h>

#include <memory>
#include <string>
#include <vector>

#include "Core/ocrclass/records/word_lattice.h"
#include "host/base/strings.h"
#include "tests/words/lattice.h"

using namespace zenk;

namespace {

constexpr i16 BASELINE = 40, X_LINE = 20;

// Words of a letter and a mark, all read as a full stop.
struct TEXT {
  struct WORD {
    char16_t letter;
    i16 mark_height;
  };
  LATTICE line;
  std::vector<std::unique_ptr<WORD_ALT>> alternatives;

  explicit TEXT(const std::vector<WORD>& words) : line(2 * static_cast<int>(words.size())) {
    for (int i = 0; const WORD& word : words) {
      const char16_t letter[] = {word.letter, 0};
      auto* reading = new WORD_CHOICE;
      const std::vector<WORD_ENTRY> entries{entry(i, letter, 20), entry(i + 1, u".", word.mark_height)};
      word_choice_resize(*reading, entries);
      alternatives.push_back(std::make_unique<WORD_ALT>());
      alternatives.back()->readings.push_front(reading);
      line.region.chosen_words.push_back({alternatives.back().get(), reading});
      i += 2;
    }
  }
  WORD_ENTRY entry(int at, std::u16string_view text, i16 height) {
    CLUMP& clump = *line.clumps[static_cast<std::size_t>(at)];
    clump.baseline = BASELINE, clump.x_line = X_LINE;
    clump.box.y0 = BASELINE - 4, clump.box.y1 = static_cast<i16>(clump.box.y0 + height);
    clump.box.x1 = static_cast<i16>(clump.box.x0 + 4);
    LETTER_REC& letter = line.letter(at, at + 1, {{text}});
    return {&letter, letter.chosen};
  }
  std::string read() {
    POLY_REGN* const regions[] = {&line.region};
    settle_commas(regions);
    std::string text;
    for (const REGION_WORD& word : line.region.chosen_words) text += utf8(word.reading->text);
    return text;
  }
};

}  // namespace

TEST(Commas, AreTallerThanThePagesFullStops) {
  EXPECT_EQ(TEXT({{'a', 4}, {'B', 7}, {'c', 7}, {'d', 7}, {'e', 7}, {'f', 4}, {'G', 4}, {'H', 4}}).read(),
            "a.B,c,d,e,f.G.H.");
  // Full stops alone differ a little, too.
  EXPECT_EQ(TEXT({{'a', 4}, {'b', 5}, {'c', 5}, {'d', 4}, {'e', 5}, {'f', 4}, {'g', 4}, {'h', 5}}).read(),
            "a.b.c.d.e.f.g.h.");
}
