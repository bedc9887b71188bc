/*
 * Checks that a letter which the type of a whole page spoils is found from many words together and
 * then mended in each. `mended` makes a page of typed words, runs mend_worn_types over all its
 * regions at once, and returns the words with a space after each.
 */
#include "Engine/words/repair/worn_types.h"

#include <gtest/gtest.h>

#include <string>
#include <vector>

#include "Core/ocrclass/records/text_line.h"
#include "Core/ocrclass/records/word_lattice.h"
#include "Engine/words/search/trigram_table.h"
#include "host/text/dictionary.h"
#include "tests/words/lattice.h"

using namespace zenk;

namespace {

std::string mended(const std::vector<std::u16string>& words) {
  constexpr i32 language = LANG_ENGLISH;
  DICT_MGR dictionaries;
  dictionaries.set_langs(&language, 1);
  dictionaries.init_all();
  PFSM_FACTORY machines(dictionaries);
  LINE_REC line;
  line_set_flags(line, LINE_REC::FIXED_PITCH);
  WORD_REC place;
  place.line = &line;
  CHOSEN_WORDS page;
  // All words share one record and with it the fixed pitch of the line. The empty function leaves
  // their letters as they were made.
  for (const std::u16string& word : words) page.add(word, [](LATTICE&) {}).alternative.first_word = &place;
  return page.text_after([&](std::span<POLY_REGN* const> regions) { mend_worn_types(regions, machines); });
}

}  // namespace

TEST(WornTypes, AreKnownByTheManyWordsThatTheySpoil) {
  // In five of these words a single "c" stands for "o", and in "hcncred" two do. "could" keeps its
  // "c", and "Xcq" is no word either way.
  EXPECT_EQ(mended({u"hcncred", u"frcm", u"wclf,", u"fcr", u"wcrk", u"mcst", u"could", u"Xcq"}),
            "honored from wolf, for work most could Xcq ");
  EXPECT_EQ(mended({u"hcncred", u"frcm", u"could"}), "hcncred frcm could ");  // may be names
  // What no dictionary has follows where its letters say so. Compounds keep their hyphen.
  ASSERT_EQ(trigram_table_load(), 0);
  EXPECT_EQ(mended({u"whioh", u"oould", u"oourse", u"esoape", u"oheer", u"so-oalled", u"Zuoker,", u"Boston"}),
            "which could course escape cheer so-called Zucker, Boston ");
}
