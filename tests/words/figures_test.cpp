/*
 * Lays out words by hand, runs settle_figures over their region and compares the text of the
 * chosen readings afterwards. Words in one list are neighbours in one region, so a word's fate may
 * hang on those around it, and the order of a list matters. settled() fixes the heights of the
 * letters; tests that turn on ink, width, gaps or a second region build their own CHOSEN_WORDS.
 * Each expected text ends in a space, since text_after puts one behind every word.
 */
#include "Engine/words/repair/figures.h"

#include <gtest/gtest.h>

#include <memory>
#include <string>
#include <vector>

#include "host/text/languages.h"
#include "tests/core/boxed_clumps.h"
#include "tests/words/lattice.h"

using namespace zenk;

namespace {

// `mark_height` is the height in pixels of each full stop, comma or degree sign in the word; other
// characters are 20 high.
struct NUMBER {
  std::u16string read;
  i16 mark_height = 4;
};

std::string settled(const std::vector<NUMBER>& numbers) {
  CHOSEN_WORDS text;
  for (const NUMBER& number : numbers)
    text.add(number.read, [&number](LATTICE& line) {
      for (std::size_t i = 0; i < number.read.size(); ++i) {
        I2BOX& box = line.clumps[i]->letters.front()->box;
        const bool is_mark = std::u16string_view(u".,°").find(number.read[i]) != std::u16string_view::npos;
        // Only the top moves, so that marks stay on the line: with its foot at 40, a mark of 4
        // begins at 36 and a figure at 20.
        box.y0 = static_cast<i16>(box.y1 - (is_mark ? number.mark_height : 20));
      }
    });
  return text.text_after(settle_figures);
}

}  // namespace

TEST(Figures, HaveNoLettersThatLookLikeDigits) {
  EXPECT_EQ(
      settled({{u"l9O5."}, {u"$1.OO"}, {u"(I987),"}, {u"II."}, {u"OIl"}, {u"2o"}, {u"B2O"}, {u"17hOO,"}, {u"3hO"}}),
      "1905. $1.00 (1987), II. OIl 2o B2O 17h00, 3hO ");
  EXPECT_EQ(settled({{u"RMO.00"}, {u"RM1O.OO"}, {u"NO.12"}}), "RM0.00 RM10.00 NO.12 ");
  EXPECT_EQ(settled({{u"RM2.ø0"}, {u"$20.0c"}, {u"0.c0"}, {u"2.1c"}, {u"15c"}, {u"Bø2"}}),
            "RM2.00 $20.00 0.00 2.1c 15c Bø2 ");
  // Old-style figures.
  EXPECT_EQ(settled({{u"n7-120,"}, {u"4n"}, {u"98,"}, {u"no,"}, {u"124,"}, {u"no,"}, {u"he"}}),
            "117-120, 411 98, 110, 124, no, he ");
  EXPECT_EQ(settled({{u"3oo"}, {u"I9o8"}, {u"5оО"}, {u"І9"}}), "300 1908 500 19 ");
  EXPECT_EQ(settled({{u"(lo)"}, {u"(ll),"}, {u"(II)"}}), "(10) (11), (II) ");
  EXPECT_EQ(settled({{u"sshd(l),"}, {u"f(l)"}, {u"axis(I)"}}), "sshd(1), f(l) axis(1) ");
  EXPECT_EQ(settled({{u"bake[l8]);"}, {u"(2l,"}, {u"at(O5)"}, {u"(ld)"}, {u"to(ll,"}}),
            "bake[18]); (21, at(05) (ld) to(11, ");
  // The word before decides: "O;" follows "=" and "O)" follows "<", while "O," follows neither,
  // and "Ok" is no lone letter.
  EXPECT_EQ(settled({{u"="}, {u"O;"}, {u"<"}, {u"O)"}, {u"O,"}, {u"="}, {u"Ok"}}), "= 0; < 0) O, = Ok ");
  EXPECT_EQ(settled({{u"(l935b)."}, {u"l92b"}, {u"a1l935b"}}), "(1935b). l92b a1l935b ");  // works of a year
  // A ring of 20 is as tall as the figure beside it and so a nought; one of 8 stays.
  EXPECT_EQ(settled({{u"note;6°", 20}, {u"6°", 8}}), "note;60 6° ");
}

TEST(Figures, HaveNoZeroInTheirName) {
  // A full stop needs a number in the next word: "N0." changes before "34" and not before "He". A
  // colon needs none.
  EXPECT_EQ(settled({{u"N0.12"}, {u"N0."}, {u"34"}, {u"N0:"}, {u"N0,"}, {u"N0."}, {u"He"}}),
            "NO.12 NO. 34 NO: N0, N0. He ");
}
TEST(Figures, HaveSlashesInDates) {
  // The "1" of "23104/2017" is a slash, since 23 and 04 make a day and a month; 99 is no day, and
  // a lone "23104" has no year.
  EXPECT_EQ(settled({{u"23104/2017"}, {u"15/10I18"}, {u"99104/2017"}, {u"23104"}}),
            "23/04/2017 15/10/18 99104/2017 23104 ");
}
TEST(Figures, StandBetweenEqualBrackets) {
  EXPECT_EQ(settled({{u"<6%)"}, {u"Amount<RM)"}, {u"i<n)"}, {u"<b>"}}), "(6%) Amount(RM) i<n) <b> ");
}
TEST(Figures, HaveTheirPlaceInPostcodes) {
  EXPECT_EQ(
      settled({{u"HG4"}, {u"IPA,"}, {u"NI"}, {u"9GU"}, {u"YO1O"}, {u"OAB."}, {u"Y03"}, {u"5QN"}, {u"YO4"}, {u"4LP"}}),
      "HG4 1PA, N1 9GU YO10 0AB. YO3 5QN YO4 4LP ");
  EXPECT_EQ(settled({{u"GO"}, {u"OLD"}, {u"HI"}, {u"2ND"}, {u"A4"}, {u"ILLS"}}), "GO OLD HI 2ND A4 ILLS ");
}

// Of several pieces, as no plus is; of one piece, as no letter with an accent is.
TEST(Figures, AreToldFromOtherSignsByTheirPieces) {
  const auto read = [](std::u16string_view word, std::vector<I2BOX> pieces) {
    const BOXED_CLUMPS ink{std::move(pieces)};
    CHOSEN_WORDS text;
    text.region.language = LANG_ENGLISH;
    text.add(word, [&ink](LATTICE& line) {
      for (const CLUMP* part : ink.clumps) clump_add_outlines(*line.clumps[0], part->outlines);
    });
    return text.text_after(settle_figures);
  };
  EXPECT_EQ(read(u"+", {{0, 10, 20, 14}, {8, 0, 12, 4}, {8, 20, 12, 24}}), "÷ ");
  EXPECT_EQ(read(u"+", {{0, 0, 20, 20}}), "+ ");
  EXPECT_EQ(read(u"ó", {{0, 0, 20, 30}}), "6 ");
  EXPECT_EQ(read(u"ó", {{0, 10, 20, 30}, {8, 0, 14, 6}}), "ó ");
  // Flag or arm, stem and foot.
  EXPECT_EQ(read(u"4", {{0, 20, 8, 27}, {6, 10, 12, 40}, {0, 37, 16, 40}}), "1 ");
  // The bar runs on to 16, past the stem at 8 to 13; the arm of the "1" above ends at 8, within
  // its stem.
  EXPECT_EQ(read(u"4", {{0, 27, 16, 32}, {8, 10, 13, 40}, {5, 37, 16, 40}}), "4 ");
}

TEST(Figures, AreNarrowerThanTheCallOfAVerse) {
  const auto read = [](i16 width, std::u16string_view next) {
    CHOSEN_WORDS text;
    text.add(u"0", [width](LATTICE& line) {
      I2BOX& box = line.clumps[0]->letters.front()->box;
      box.x1 = static_cast<i16>(box.x0 + width), box.y1 = static_cast<i16>(box.y0 + 20);
    });
    text.add(next, [](LATTICE&) {});
    return text.text_after(settle_figures);
  };
  EXPECT_EQ(read(19, u"Lord"), "O Lord ");
  EXPECT_EQ(read(13, u"errors"), "0 errors ");
  EXPECT_EQ(read(19, u"25"), "0 25 ");
}

// Each in a cell of a table.
TEST(Figures, MayBeRoman) {
  const auto read = [](std::initializer_list<std::u16string_view> cells, u32 gap) {
    CHOSEN_WORDS page;
    // Keeps the records alive until text_after has run, as `last_word` only points to them.
    std::vector<std::unique_ptr<WORD_REC>> ends;
    for (const std::u16string_view cell : cells) {
      CHOSEN_WORDS::WORD& word = page.add(cell, [](LATTICE&) {});
      ends.push_back(std::make_unique<WORD_REC>());
      word.alternative.last_word = ends.back().get();
      word.alternative.last_word->end_clump = &word.letters.end();
      clump_set_flags(word.letters.end(), gap);
    }
    return page.text_after(settle_figures);
  };
  EXPECT_EQ(read({u"VIII", u"Ill", u"IX", u"Il"}, CLUMP::TAB), "VIII III IX Il ");
  EXPECT_EQ(read({u"yes", u"Ill", u"IX"}, CLUMP::TAB), "yes Ill IX ");
  EXPECT_EQ(read({u"VIII", u"Ill", u"IX"}, 0), "VIII Ill IX ");  // in a sentence
}

TEST(Figures, PartTheirDecimalsAlike) {
  EXPECT_EQ(settled({{u"36.00"}, {u"2.04"}, {u"1,033.96"}, {u"0,00", 5}}), "36.00 2.04 1,033.96 0.00 ");
  // A clear comma, thousands, and two prices each.
  EXPECT_EQ(settled({{u"36.00"}, {u"2.04"}, {u"33.96"}, {u"0,00", 8}, {u"1,000"}}), "36.00 2.04 33.96 0,00 1,000 ");
  // Two against two settles nothing, though these commas, 4 high, are smaller than the one of 5
  // that gave way above.
  EXPECT_EQ(settled({{u"3.50"}, {u"2.04"}, {u"7,10"}, {u"1,20"}}), "3.50 2.04 7,10 1,20 ");
}

TEST(Figures, OneAtTheFootOfThePage) {
  // The prose spans 100 to 800 both ways, so the boxes lie below it, above it and to its right;
  // only the first holds a page number.
  const struct {
    I2BOX box;
    std::string text;
  } cases[] = {{{500, 900, 510, 930}, "1 "}, {{500, 20, 510, 50}, "I "}, {{900, 700, 910, 730}, "I "}};
  for (const auto& [box, text] : cases) {
    CHOSEN_WORDS prose, number;
    const auto as_it_is = [](LATTICE&) {};
    prose.add(u"bridge", as_it_is);
    number.add(u"I", as_it_is);
    prose.region.box = {100, 100, 800, 800};
    number.region.box = box;
    // text_after hands over the region of the number alone; the step must see the prose too, to
    // tell what lies below it.
    const auto settle_both = [&prose](std::span<POLY_REGN* const> numbers) {
      POLY_REGN* const regions[] = {&prose.region, numbers.front()};
      settle_figures(regions);
    };
    EXPECT_EQ(number.text_after(settle_both), text) << box.y0;
  }
}
