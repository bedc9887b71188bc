// Words are put together anew where their letters were cut in the wrong places, and only there.
#include "Engine/words/repair/touching_words.h"

#include <gtest/gtest.h>

#include <memory>
#include <string>
#include <vector>

#include "Core/ocrclass/records/candidate.h"
#include "Core/ocrclass/records/word_lattice.h"
#include "Engine/words/page_languages.h"
#include "Engine/words/search/dictionaries.h"
#include "host/base/strings.h"
#include "host/page/page.h"
#include "host/text/characters.h"
#include "tests/chop/touching_clumps.h"

namespace zenk {
namespace {

// Prints the word with letters that touch, has each group of them read with `printed` as `read`, and mends it.
std::string mended(const std::string& word, char32_t printed, const std::u16string& read) {
  drawn::TouchingText text = drawn::touching_word(word.c_str());
  TOUCHING_CLUMPS clumps(text);
  std::vector<WORD_ENTRY> entries;
  for (CLUMP* clump : clumps.region.clumps) {
    std::vector<u16> codes;
    for (const drawn::Letter& letter : text.letters) {
      const i32 middle = (letter.box.left + letter.box.right) / 2;
      if (middle < clump->box.x0 || middle >= clump->box.x1) continue;
      const std::u16string says =
          letter.character == printed ? read : std::u16string(1, static_cast<char16_t>(letter.character));
      codes.insert(codes.end(), says.begin(), says.end());
    }
    LETTER_REC& letter = *clump->letters.front();
    CHOICE choice = choice_init_combined(0, CHOICE::RCOMB, -10);
    choice_set_codes(choice, codes);
    entries.push_back({&letter, letter.chosen = &choice_list_add(letter.candidates, choice)});
  }
  WORD_ALT alternative;
  alternative.readings.push_front(new WORD_CHOICE);
  WORD_CHOICE& reading = *alternative.readings.front();
  word_choice_resize(reading, entries);
  clumps.region.language = LANG_ENGLISH;
  clumps.region.chosen_words.push_back({&alternative, &reading});
  POLY_REGN* const regions[] = {&clumps.region};
  mend_touching_words(regions, word_machines());
  return utf8(reading.text);
}

TEST(TouchingWords, AreReadAlongTheirTrueBorders) {
  CPage page;
  page.SetEnabledLanguages(std::vector<i32>{LANG_ENGLISH});
  ASSERT_EQ(LoadLangPack(page), ERR_OK);
  ASSERT_EQ(ReloadRecognizers(page, 300), ERR_OK);
  struct ROW {
    const char* word;
    char32_t printed;
    std::u16string read;
    const char* mended;
  };
  const ROW ROWS[] = {
      {"summer", U'm', u"rn", "summer"},
      {"algorithm", U'h', u"ln", "algorithm"},
      {"mine", U'm', u"rn", "mine"},
      // Another case looks other, too.
      {"Home", U'H', u"h", "Home"},
      // Of no dictionary, as it stands there.
      {"vurnumu", 0, u"", "vurnumu"},
  };
  for (const ROW& row : ROWS) EXPECT_EQ(mended(row.word, row.printed, row.read), row.mended);
  ClearRecognitionData();
}

}  // namespace
}  // namespace zenk
