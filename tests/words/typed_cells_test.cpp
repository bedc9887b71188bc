/*
 * Mends typewritten words in which one letter was read as two. The helper lays letters out on a
 * fixed pitch, offers the joined letter in the lattice and returns the text after mending. The
 * cases show when the joined letter is taken and when the reading stays as it was.
 */
#include "Engine/words/repair/typed_cells.h"

#include <gtest/gtest.h>

#include <string>
#include <vector>

#include "Core/ocrclass/records/text_line.h"
#include "Core/ocrclass/records/word_lattice.h"
#include "host/base/strings.h"
#include "host/text/dictionary.h"
#include "tests/words/lattice.h"

using namespace zenk;

namespace {

// The letters that begin at `halves` and the ones behind them stand in one cell, and look like `meant` together.
std::string mended(std::u16string_view text, std::size_t halves, std::u16string_view meant, bool is_typed = true) {
  constexpr i32 language = LANG_ENGLISH;
  constexpr i16 PITCH = 20;
  DICT_MGR dictionaries;
  dictionaries.set_langs(&language, 1);
  dictionaries.init_all();
  PFSM_FACTORY machines(dictionaries);
  LATTICE word(text);
  for (std::size_t i = 0; i < text.size(); ++i) {
    I2BOX& box = word.clumps[i]->letters.front()->box;
    // For "tlre" with halves at 1, l covers 20 to 28 and r 29 to 37, both in the second cell, and
    // e moves up to 40.
    const i32 x = PITCH * static_cast<i32>(i > halves ? i - 1 : i) + (i == halves + 1 ? 9 : 0);
    box.x0 = static_cast<i16>(x), box.x1 = static_cast<i16>(x + (i == halves || i == halves + 1 ? 8 : 16));
  }
  LINE_REC line;
  line_set_flags(line, LINE_REC::FIXED_PITCH, is_typed);
  line.pitch = PITCH;
  WORD_REC place;
  place.line = &line;
  WORD_ALT alternative;
  alternative.first_word = &place;
  WORD_CHOICE* const reading = word.reading().release();
  alternative.readings.push_front(reading);
  word.region.chosen_words.push_back({&alternative, reading});
  // Added after the reading was made, so that the reading still holds the two halves and the
  // joined letter is merely on offer.
  word.letter(static_cast<int>(halves), static_cast<int>(halves) + 2, {{meant}});
  POLY_REGN* const regions[] = {&word.region};
  mend_typed_words(regions, machines);
  return utf8(reading->text);
}

}  // namespace

TEST(TypedCells, HoldOneLetterEach) {
  EXPECT_EQ(mended(u"tlre", 1, u"h"), "the");
  // The joined letter is offered as a capital P, but the mended word has it small.
  EXPECT_EQ(mended(u"leadershilo.", 9, u"P"), "leadership.");
  EXPECT_EQ(mended(u"19/41", 2, u"4"), "1941");
  EXPECT_EQ(mended(u"non\u2013Jelvish", 6, u"w"), "non-Jewish");
  EXPECT_EQ(mended(u"Melrzer", 2, u"h"), "Melrzer");  // no word
  EXPECT_EQ(mended(u"10:36", 2, u"3"), "10:36");      // a column of times is no typewriting
  EXPECT_EQ(mended(u"tlre", 1, u"h", false), "tlre");
}
