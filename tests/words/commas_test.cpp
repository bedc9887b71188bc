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

// No mark of the page is taller than another: the scan has lost the commas' tails.
TEST(Commas, StandWhereASentenceGoesOn) {
  const auto first_word = [](std::u16string_view before, std::u16string_view next, u32 gap) {
    LATTICE line(std::u16string(before) + std::u16string(next));
    WORD_ALT words[2];
    WORD_REC end;
    end.end_clump = &line.end();
    clump_set_flags(line.end(), gap);
    words[0].last_word = &end;
    for (std::size_t i = 0, at = 0; i < 2; ++i) {
      auto* reading = new WORD_CHOICE;
      words[i].readings.push_front(reading);
      std::vector<WORD_ENTRY> entries;
      for (std::size_t left = i == 0 ? before.size() : next.size(); left > 0; --left, ++at) {
        line.clumps[at]->baseline = BASELINE, line.clumps[at]->x_line = X_LINE;
        entries.push_back({line.clumps[at]->letters.front(), line.clumps[at]->letters.front()->chosen});
      }
      word_choice_resize(*reading, entries);
      reading->origin = WORD_CHOICE::SYS_DICT;
      reading->dictionary_class = WORD_CHOICE::CLASS_SYS_DICT;
      line.region.chosen_words.push_back({&words[i], reading});
    }
    POLY_REGN* const regions[] = {&line.region};
    settle_commas(regions);
    return utf8(line.region.chosen_words.front().reading->text);
  };
  EXPECT_EQ(first_word(u"house.", u"but", 0), "house,");
  EXPECT_EQ(first_word(u"house.", u"But", 0), "house.");
  EXPECT_EQ(first_word(u"Doc.", u"but", 0), "Doc.");
  EXPECT_EQ(first_word(u"house...", u"but", 0), "house...");
  EXPECT_EQ(first_word(u"house.", u"but", CLUMP::TAB), "house.");
}

// The scan has lost the tails of most of them.
TEST(Commas, StandBeforeThePagesOfAnIndex) {
  CHOSEN_WORDS index;
  const auto place = [](LATTICE& letters) {
    for (const CLUMP* clump : letters.clumps)
      if (LETTER_REC* letter = clump->letters.front())
        letter->first_clump->baseline = BASELINE, letter->first_clump->x_line = X_LINE;
  };
  std::string expected;
  for (int entry = 0; entry < 10; ++entry) {
    for (const std::u16string_view text : {u"acorn.", u"12,", u"34.", u"56"}) index.add(text, place);
    expected += "acorn, 12, 34, 56 ";
  }
  for (const std::u16string_view text : {u"law,", u"vol.", u"3"}) index.add(text, place);
  EXPECT_EQ(index.text_after(settle_commas), expected + "law, vol. 3 ");
}

TEST(Commas, AndFullStopsAreNoBulletsOrHyphens) {
  const auto read = [](std::u16string_view word, const I2BOX& last) {
    CHOSEN_WORDS text;
    text.add(word, [&](LATTICE& line) {
      CLUMP& clump = *line.clumps[word.size() - 1];
      clump.baseline = BASELINE, clump.x_line = X_LINE;
      clump.letters.front()->box = last;
    });
    return text.text_after(settle_commas);
  };
  EXPECT_EQ(read(u"day•", {60, 34, 66, 40}), "day. ");
  EXPECT_EQ(read(u"day-", {60, 34, 66, 40}), "day. ");
  EXPECT_EQ(read(u"day-", {60, 29, 66, 33}), "day- ");
  EXPECT_EQ(read(u"day-", {60, 37, 72, 40}), "day- ");
}

TEST(Commas, AreNoLowQuotes) {
  CHOSEN_WORDS text;
  for (const std::u16string_view word : {u"Befehl„", u"„Nein", u"sing..„in", u"„„famous"})
    text.add(word, [](LATTICE&) {});
  EXPECT_EQ(text.text_after(settle_commas), "Befehl, „Nein sing....in ....famous ");
}

TEST(Commas, AreNoSignsThatNeverFollowALetter) {
  const auto read = [](const char16_t* text, i16 top, i16 bottom, const char16_t* other = u"le") {
    CHOSEN_WORDS page;
    const auto place = [&](LATTICE& letters) {
      for (const CLUMP* clump : letters.clumps)
        if (LETTER_REC* letter = clump->letters.front())
          letter->first_clump->baseline = BASELINE, letter->first_clump->x_line = X_LINE;
      LETTER_REC& last = *letters.clumps[letters.clumps.size() - 2]->letters.front();
      last.box.y0 = top, last.box.y1 = bottom;
    };
    page.add(text, place);
    page.add(other, place);
    return page.text_after(settle_commas);
  };
  EXPECT_EQ(read(u"es\u00ab", 28, 34), "es- le ");
  EXPECT_EQ(read(u"es~", 33, 40), "es. le ");
  EXPECT_EQ(read(u"note*", 12, 22), "note* le ");
  EXPECT_EQ(read(u"note''", 12, 22), "note\" le ");
  EXPECT_EQ(read(u"mot\u00bb", 28, 34, u"\u00able"), "mot» «le ");
}

// In columns of single letters every number is a word of the dictionary.
TEST(Commas, NorIsALoneLetterTheWordThatItHardlyLooksLike) {
  const auto read = [](const char16_t* sign, const char16_t* likely, i32 score) {
    CHOSEN_WORDS page;
    page.add(sign, [=](LATTICE& letters) {
      for (CLUMP* clump : letters.clumps) clump->baseline = BASELINE, clump->x_line = X_LINE;
      LETTER_REC& letter = *letters.clumps[0]->letters.front();
      letter.chosen->confidence = score;
      choice_list_add(letter.candidates, choice_init_combined(likely[0], CHOICE::RCOMB, -10));
    });
    return page.text_after(settle_commas);
  };
  EXPECT_EQ(read(u"0", u"C", -6000), "C ");
  EXPECT_EQ(read(u"0", u"C", -3000), "0 ");
  EXPECT_EQ(read(u"I", u"l", -9000), "I ");
  EXPECT_EQ(read(u"p", u"P", -9000), "p ");
}

TEST(Commas, AreNoHyphensOnTheLine) {
  const auto read = [](i16 bottom) {
    CHOSEN_WORDS page;
    page.add(u"7-40", [bottom](LATTICE& letters) {
      for (CLUMP* clump : letters.clumps) clump->baseline = BASELINE + 7, clump->x_line = X_LINE;  // too low
      letters.clumps[1]->letters.front()->box.y1 = bottom;
    });
    return page.text_after(settle_commas);
  };
  EXPECT_EQ(read(BASELINE), "7.40 ");
  EXPECT_EQ(read(BASELINE - 5), "7-40 ");
}

TEST(Commas, HangInSemicolons) {
  const auto read = [](i16 dot_height, i16 height, i16 bottom) {
    LATTICE line(3);
    for (CLUMP* clump : line.clumps) clump->baseline = BASELINE, clump->x_line = X_LINE;
    line.clumps[1]->box = {20, 24, 24, static_cast<i16>(24 + dot_height)};
    line.clumps[2]->box = {20, static_cast<i16>(bottom - height), 24, bottom};
    LETTER_REC& first = line.letter(0, 1, {{u"a"}});
    LETTER_REC& mark = line.letter(1, 3, {{u";"}});
    WORD_ALT word;
    auto* reading = new WORD_CHOICE;
    word.readings.push_front(reading);
    word_choice_resize(*reading, std::vector<WORD_ENTRY>{{&first, first.chosen}, {&mark, mark.chosen}});
    line.region.chosen_words.push_back({&word, reading});
    POLY_REGN* const regions[] = {&line.region};
    settle_commas(regions);
    return utf8(reading->text);
  };
  EXPECT_EQ(read(5, 5, 40), "a:");
  EXPECT_EQ(read(5, 5, 44), "a;");
  EXPECT_EQ(read(4, 8, 41), "a;");
  EXPECT_EQ(read(4, 6, 41), "a;");
  EXPECT_EQ(read(5, 6, 41), "a:");
}
