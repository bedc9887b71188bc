#include "Engine/words/repair/worn_letters.h"

#include <gtest/gtest.h>

#include <string>
#include <vector>

#include "Core/ocrclass/records/word_lattice.h"
#include "host/base/strings.h"
#include "host/text/dictionary.h"
#include "tests/words/lattice.h"

using namespace zenk;

namespace {

std::string mended(i32 language, std::u16string_view text) {
  DICT_MGR dictionaries;
  dictionaries.set_langs(&language, 1);
  dictionaries.init_all();
  PFSM_FACTORY machines(dictionaries);
  LATTICE line(text);
  line.region.language = language;
  WORD_ALT word;
  WORD_CHOICE* const reading = line.reading().release();
  word.readings.push_front(reading);
  line.region.chosen_words.push_back({&word, reading});
  POLY_REGN* const regions[] = {&line.region};
  mend_worn_letters(regions, machines);
  return utf8(reading->text);
}

}  // namespace

TEST(WornLetters, AreReadAsTheWordHasThem) {
  EXPECT_EQ(mended(LANG_ENGLISH, u"(neeessary,"), "(necessary,");
  EXPECT_EQ(mended(LANG_ENGLISH, u"Fanoy:"), "Fancy:");
  EXPECT_EQ(mended(LANG_ENGLISH, u"fathor"), "father");
  EXPECT_EQ(mended(LANG_ENGLISH, u"bousc"), "bousc");    // two letters
  EXPECT_EQ(mended(LANG_ENGLISH, u"Gorden"), "Gorden");  // a name
  EXPECT_EQ(mended(LANG_ENGLISH, u"ABOUE"), "ABOUE");
  EXPECT_EQ(mended(LANG_ENGLISH, u"tbe"), "tbe");
}
