/*
 * Checks that the last letter of a line becomes a hyphen when it looks like one and the word goes
 * on in the next line. The helper lays out two words with a line end between them, runs
 * settle_line_hyphens over them with English dictionaries, and returns the resulting text.
 */
#include "Engine/words/repair/line_hyphens.h"

#include <gtest/gtest.h>

#include <string>

#include "host/text/dictionary.h"
#include "tests/words/lattice.h"

using namespace zenk;

namespace {

enum LAST { LETTER, DASH, DOUBTFUL_LETTER };

// Two words, with the end of a line between them.
std::string settled(std::u16string_view word, LAST last, std::u16string_view next) {
  const i32 language = LANG_ENGLISH;
  DICT_MGR dictionaries;
  dictionaries.set_langs(&language, 1);
  dictionaries.init_all();
  PFSM_FACTORY machines(dictionaries);
  CHOSEN_WORDS text;
  text.add(word, [last](LATTICE& line) {
    constexpr int TOP = 20, BASELINE = 40;
    for (CLUMP* clump : line.clumps) clump->x_line = TOP, clump->baseline = BASELINE;
    LETTER_REC& letter = *line.clumps[line.clumps.size() - 2]->letters.front();
    letter.box.y0 = last == DASH ? 28 : TOP, letter.box.y1 = last == DASH ? 33 : BASELINE;
    if (last == DOUBTFUL_LETTER) letter.chosen->confidence = -20000;
    clump_set_flags(line.end(), CLUMP::LINE_END);
  });
  text.add(next, [](LATTICE&) {});
  return text.text_after([&](std::span<POLY_REGN* const> regions) { settle_line_hyphens(regions, machines); });
}

}  // namespace

TEST(LineHyphens, AreReadWhereTheWordGoesOn) {
  EXPECT_EQ(settled(u"bare", DASH, u"racks,"), "bar- racks, ");
  EXPECT_EQ(settled(u"bar.", DASH, u"racks"), "bar- racks ");
  EXPECT_EQ(settled(u"bare", DOUBTFUL_LETTER, u"racks"), "bar- racks ");
  // A sure letter of full height stays, though "barracks" is a word.
  EXPECT_EQ(settled(u"bare", LETTER, u"racks"), "bare racks ");
  EXPECT_EQ(settled(u"bare", DASH, u"Racks"), "bare Racks ");
  // "barwalls" is no word, so even the shape of a dash changes nothing.
  EXPECT_EQ(settled(u"bare", DASH, u"walls"), "bare walls ");
}
