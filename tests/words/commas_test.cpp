/*
 * Builds words with marks of given size and place, runs settle_commas over them and checks which
 * marks end up as commas, stops, hyphens or quotes. Three kinds of evidence are tried: the shape
 * of a mark against the lines of its text, the words around it, and what the rest of the page
 * shows. Pages come from TEXT, which has bare letters with marks; from SENTENCES, whose words
 * count as known ones; or from CHOSEN_WORDS directly. A change is made in the readings, which are
 * read again afterwards.
 */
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

// Rows grow downwards, so a mark whose lower edge is beyond 40 hangs below the line.
constexpr i16 BASELINE = 40, X_LINE = 20;

// Words of a letter and a mark, all read as a full stop.
struct TEXT {
  struct WORD {
    char16_t letter;
    i16 mark_height;
  };
  LATTICE line;
  std::vector<std::unique_ptr<WORD_ALT>> alternatives;

  // A word takes two clumps, one for its letter and one for its mark, hence twice as many clumps
  // as words and the step of 2.
  explicit TEXT(const std::vector<WORD>& words) : line(2 * static_cast<int>(words.size())) {
    for (int i = 0; const WORD& word : words) {
      const char16_t letter[] = {word.letter, 0};
      auto* reading = new WORD_CHOICE;
      const std::vector<WORD_ENTRY> entries{entry(i, letter, 20), entry(i + 1, u".", word.mark_height)};
      word_choice_resize(*reading, entries);
      // The region keeps bare pointers to the alternatives. Each is held by a unique_ptr, so it
      // stays where it is when the vector grows.
      alternatives.push_back(std::make_unique<WORD_ALT>());
      alternatives.back()->readings.push_front(reading);
      line.region.chosen_words.push_back({alternatives.back().get(), reading});
      i += 2;
    }
  }
  WORD_ENTRY entry(int at, std::u16string_view text, i16 height) {
    CLUMP& clump = *line.clumps[static_cast<std::size_t>(at)];
    clump.baseline = BASELINE, clump.x_line = X_LINE;
    // Marks begin at 36, whatever their height: one of 4 ends on the baseline at 40, one of 7
    // hangs down to 43.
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
  // The marks of height 7 become commas beside those of 4. Capitals do not matter here: the tall
  // mark after "B" turns into a comma like those after small letters.
  EXPECT_EQ(TEXT({{'a', 4}, {'B', 7}, {'c', 7}, {'d', 7}, {'e', 7}, {'f', 4}, {'G', 4}, {'H', 4}}).read(),
            "a.B,c,d,e,f.G.H.");
  EXPECT_EQ(TEXT({{'a', 7}, {'B', 4}, {'c', 7}, {'d', 7}, {'e', 4}, {'F', 4}, {'G', 4}}).read(), "a,B.c,d,e.F.G.");
  // Full stops alone differ a little, too.
  EXPECT_EQ(TEXT({{'a', 4}, {'b', 5}, {'c', 5}, {'d', 4}, {'e', 5}, {'f', 4}, {'g', 4}, {'h', 5}}).read(),
            "a.b.c.d.e.f.g.h.");
}

// Known words, of which the first ones show `lost` commas without a tail.
struct SENTENCES {
  CHOSEN_WORDS page;
  std::vector<std::unique_ptr<WORD_REC>> ends;

  // Each pair is a stop before a small letter, which speaks for a comma that lost its tail. With 0
  // the page gives no such hint.
  explicit SENTENCES(int lost) {
    while (lost-- > 0) add(u"house."), add(u"but");
  }
  void add(std::u16string_view text, u32 gap = 0) {
    CHOSEN_WORDS::WORD& word = page.add(text, [gap](LATTICE& letters) {
      for (CLUMP* clump : letters.clumps) clump->baseline = BASELINE, clump->x_line = X_LINE;
      // The flags for what follows the word, such as a tab or the end of the line, belong on its
      // end clump.
      clump_set_flags(letters.end(), gap);
    });
    ends.push_back(std::make_unique<WORD_REC>());
    ends.back()->end_clump = &word.letters.end();
    word.alternative.last_word = ends.back().get();
    WORD_CHOICE& reading = *word.alternative.readings.front();
    // Marks the word as found in the system dictionary, so that the tests need no dictionary of
    // their own.
    reading.origin = WORD_CHOICE::SYS_DICT, reading.dictionary_class = WORD_CHOICE::CLASS_SYS_DICT;
  }
  // What the first of two more words says.
  std::string read(std::u16string_view word, std::u16string_view next, u32 gap = 0) {
    add(word, gap), add(next);
    page.text_after(settle_commas);
    // The word in question is the last but one, as `next` was added after it.
    return utf8(page.region.chosen_words[page.words.size() - 2].reading->text);
  }
};

TEST(Commas, StandWhereASentenceGoesOn) {
  // A small letter after the stop shows that the sentence goes on, so it was a comma. A capital
  // leaves the stop, and so does an abbreviation such as "Doc." or "(etc.".
  EXPECT_EQ(SENTENCES(0).read(u"house.", u"but"), "house,");
  EXPECT_EQ(SENTENCES(0).read(u"house.", u"But"), "house.");
  EXPECT_EQ(SENTENCES(0).read(u"Doc.", u"but"), "Doc.");
  EXPECT_EQ(SENTENCES(0).read(u"(etc.", u"but"), "(etc.");
  EXPECT_EQ(SENTENCES(0).read(u"Hist.", u"of"), "Hist.");
  // "xiv." is a Roman number, as may follow a shortened title, so the stop stays. "ill" is an
  // ordinary word although it looks much like one.
  EXPECT_EQ(SENTENCES(0).read(u"Mark.", u"xiv."), "Mark.");
  EXPECT_EQ(SENTENCES(0).read(u"Mark.", u"ill"), "Mark,");
  EXPECT_EQ(SENTENCES(0).read(u"house...", u"but"), "house...");
  EXPECT_EQ(SENTENCES(0).read(u"(Paris.", u"1985),"), "(Paris,");
  // A month is often shortened before its year, so "(Jan." keeps the stop that "(Paris." has to
  // give up.
  EXPECT_EQ(SENTENCES(0).read(u"(Jan.", u"1985),"), "(Jan.");
  EXPECT_EQ(SENTENCES(0).read(u"1985).", u"pp."), "1985),");
  // Across a tab the next word is no continuation, so its small letter proves nothing.
  EXPECT_EQ(SENTENCES(0).read(u"house.", u"but", CLUMP::TAB), "house.");
}

TEST(Commas, AndStopsMayTouchTheirLetters) {
  const auto read = [](const std::vector<std::u16string_view>& words) {
    CHOSEN_WORDS text;
    for (const std::u16string_view word : words) text.add(word, [](LATTICE&) {});
    return text.text_after(settle_commas);
  };
  // A single capital between an initial and a capitalised word is an initial as well and gets its
  // stop back. The comma read after "L" or "cit" stays behind the restored stop. After "Plan", or
  // before a small letter, nothing is added.
  EXPECT_EQ(read({u"F.", u"L", u"Alt"}), "F. L. Alt ");
  EXPECT_EQ(read({u"F.", u"L,", u"and"}), "F. L., and ");
  EXPECT_EQ(read({u"op.", u"cit,", u"p."}), "op. cit., p. ");
  EXPECT_EQ(read({u"Plan", u"B", u"Alt"}), "Plan B Alt ");
  EXPECT_EQ(read({u"F.", u"L", u"alt"}), "F. L alt ");
}

// A page whose commas are whole has a few abbreviations at most; on others most of what looks like one is none.
TEST(Commas, LoseTheirTailsOnWholePages) {
  // A short word like "it." may be an abbreviation, and on a page without other lost commas it
  // gets the benefit of the doubt.
  EXPECT_EQ(SENTENCES(0).read(u"it.", u"but"), "it.");
  const std::pair<std::u16string_view, const char*> words[] = {
      {u"it.", "it,"},   {u"him).", "him),"}, {u"1989.", "1989,"}, {u"e.g..", "e.g.,"},
      {u"Doc.", "Doc."}, {u"al.", "al."},     {u"3.", "3."},       {u"e.g.", "e.g."},
  };
  // Three lost commas on the page turn the scales for "it.", while known abbreviations and the
  // bare number "3." still keep their stops. Each word gets a page of its own, so none influences
  // another.
  for (const auto& [word, read] : words) EXPECT_EQ(SENTENCES(3).read(word, u"but"), read);
  SENTENCES line_end(3);
  line_end.page.region.box.x1 = 300;  // where the next word would not fit
  // The line is full, so its end is mere wrapping and the sentence goes on in the next one. The
  // shorter "house." leaves room for "but", so there the line ends on purpose and the stop stays.
  EXPECT_EQ(line_end.read(u"a long house.", u"but", CLUMP::LINE_END), "a long house,");
  EXPECT_EQ(line_end.read(u"house.", u"but", CLUMP::LINE_END), "house.");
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
    // In each entry "12," has kept its tail, while "acorn." and "34." stand in the same way before
    // a number and have lost theirs. Ten entries make this a habit of the page.
    for (const std::u16string_view text : {u"acorn.", u"12,", u"34.", u"56"}) index.add(text, place);
    expected += "acorn, 12, 34, 56 ";
  }
  // "vol." also stands before a number, but as an abbreviation, so it must keep its stop even in
  // such an index.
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
  // A mark of 6 by 6 that ends at 40 sits on the baseline and is a full stop, whether it was read
  // as a bullet or a hyphen. One that ends at 33 is too high for that, and one of 12 by 3 is too
  // flat.
  EXPECT_EQ(read(u"day•", {60, 34, 66, 40}), "day. ");
  EXPECT_EQ(read(u"day-", {60, 34, 66, 40}), "day. ");
  EXPECT_EQ(read(u"day-", {60, 29, 66, 33}), "day- ");
  EXPECT_EQ(read(u"day-", {60, 37, 72, 40}), "day- ");
}

TEST(Commas, AreNoLowQuotes) {
  CHOSEN_WORDS text;
  for (const std::u16string_view word : {u"Befehl„", u"„Nein", u"sing..„in", u"„„famous"})
    text.add(word, [](LATTICE&) {});
  // At the end of a word the low quote is a comma, at its start it may be a real quote. Beside
  // stops, or doubled, each one stands for two full stops.
  EXPECT_EQ(text.text_after(settle_commas), "Befehl, „Nein sing....in ....famous ");
}

TEST(Commas, AreNoSignsThatNeverFollowALetter) {
  const auto read = [](const char16_t* text, i16 top, i16 bottom, const char16_t* other = u"le") {
    CHOSEN_WORDS page;
    const auto place = [&](LATTICE& letters) {
      for (const CLUMP* clump : letters.clumps)
        if (LETTER_REC* letter = clump->letters.front())
          letter->first_clump->baseline = BASELINE, letter->first_clump->x_line = X_LINE;
      // The clump before the end one holds the last letter, the sign in question. In "note''" this
      // places the second apostrophe only.
      LETTER_REC& last = *letters.clumps[letters.clumps.size() - 2]->letters.front();
      last.box.y0 = top, last.box.y1 = bottom;
    };
    page.add(text, place);
    page.add(other, place);
    return page.text_after(settle_commas);
  };
  // The place of the sign tells what it was: from 28 to 34 it floats between the lines and is a
  // hyphen, from 33 to 40 it sits on the baseline and is a full stop. The asterisk is high up,
  // where it belongs, and stays.
  EXPECT_EQ(read(u"es\u00ab", 28, 34), "es- le ");
  EXPECT_EQ(read(u"es~", 33, 40), "es. le ");
  EXPECT_EQ(read(u"note*", 12, 22), "note* le ");
  EXPECT_EQ(read(u"note''", 12, 22), "note\" le ");
  // Another word opens with the matching quote, so here the closing one is real.
  EXPECT_EQ(read(u"mot\u00bb", 28, 34, u"\u00able"), "mot» «le ");
}

// In columns of single letters every number is a word of the dictionary.
TEST(Commas, NorIsALoneLetterTheWordThatItHardlyLooksLike) {
  const auto read = [](const char16_t* sign, const char16_t* likely, i32 score) {
    CHOSEN_WORDS page;
    page.add(sign, [=](LATTICE& letters) {
      for (CLUMP* clump : letters.clumps) clump->baseline = BASELINE, clump->x_line = X_LINE;
      LETTER_REC& letter = *letters.clumps[0]->letters.front();
      // The reading gets a poor score of its own, and the likelier sign is added as one more
      // candidate beside it.
      letter.chosen->confidence = score;
      choice_list_add(letter.candidates, choice_init_combined(likely[0], CHOICE::RCOMB, -10));
    });
    return page.text_after(settle_commas);
  };
  // At -6000 the "0" gives way to "C", at -3000 it is still good enough. "I" against "l" and "p"
  // against "P" stay even at -9000, as their shapes hardly tell them apart.
  EXPECT_EQ(read(u"0", u"C", -6000), "C ");
  EXPECT_EQ(read(u"0", u"C", -3000), "0 ");
  EXPECT_EQ(read(u"I", u"l", -9000), "I ");
  EXPECT_EQ(read(u"p", u"P", -9000), "p ");
}

TEST(Commas, AreNoHyphensOnTheLine) {
  const auto read = [](i16 bottom) {
    CHOSEN_WORDS page;
    page.add(u"7-40", [bottom](LATTICE& letters) {
      // The clumps name a baseline of 47, yet a mark that ends at 40 has to count as lying on the
      // line and one that ends at 35 as a hyphen.
      for (CLUMP* clump : letters.clumps) clump->baseline = BASELINE + 7, clump->x_line = X_LINE;  // too low
      letters.clumps[1]->letters.front()->box.y1 = bottom;
    });
    return page.text_after(settle_commas);
  };
  EXPECT_EQ(read(BASELINE), "7.40 ");
  EXPECT_EQ(read(BASELINE - 5), "7-40 ");
}

TEST(Commas, HangInSemicolons) {
  const auto read = [](std::u16string_view sign, i16 dot_height, i16 height, i16 bottom,
                       const char16_t* next = u"But") {
    // Three lost commas on the page make it believable that the lower part of a semicolon lost its
    // tail too.
    SENTENCES page(3);
    LATTICE line(3);
    for (CLUMP* clump : line.clumps) clump->baseline = BASELINE, clump->x_line = X_LINE;
    line.clumps[1]->box = {20, 24, 24, static_cast<i16>(24 + dot_height)};
    line.clumps[2]->box = {20, static_cast<i16>(bottom - height), 24, bottom};
    LETTER_REC& first = line.letter(0, 1, {{u"a"}});
    // The sign is one letter over two clumps, the dot and the part below it, so their boxes can be
    // compared.
    LETTER_REC& mark = line.letter(1, 3, {{sign}});
    WORD_ALT word;
    auto* reading = new WORD_CHOICE;
    word.readings.push_front(reading);
    word_choice_resize(*reading, std::vector<WORD_ENTRY>{{&first, first.chosen}, {&mark, mark.chosen}});
    page.page.region.chosen_words.push_back({&word, reading});
    page.add(next);
    page.page.text_after(settle_commas);
    return utf8(reading->text);
  };
  // Two parts of equal size that end on the baseline are a colon. The lower one makes a semicolon
  // if it hangs down to 44, or if it is clearly taller than the dot, as 6 is to 4; 6 to 5 is not
  // enough.
  EXPECT_EQ(read(u";", 5, 5, 40), "a:");
  EXPECT_EQ(read(u";", 5, 5, 44), "a;");
  EXPECT_EQ(read(u";", 4, 8, 41), "a;");
  EXPECT_EQ(read(u";", 4, 6, 41), "a;");
  EXPECT_EQ(read(u";", 5, 6, 41), "a:");
  // Its tail is lost, and the sentence goes on.
  EXPECT_EQ(read(u";", 5, 6, 40, u"but"), "a;");
  // A small letter after it tips the doubtful 6 to 5 towards a semicolon, while "But" leaves the
  // colon. With equal parts, 5 and 5, even "but" changes nothing.
  EXPECT_EQ(read(u":", 5, 6, 41, u"but"), "a;");
  EXPECT_EQ(read(u":", 5, 6, 41), "a:");
  EXPECT_EQ(read(u":", 5, 5, 40, u"but"), "a:");
}

// They were cut, to free the letters that they touch.
TEST(Commas, AndDashesInTwoPiecesAreWhole) {
  const auto read = [](std::u16string_view word, i16 second) {
    CHOSEN_WORDS text;
    text.add(word, [second](LATTICE& line) {
      line.clumps[1]->letters.front()->box = {20, 30, 30, 32};
      // The first piece ends at 30. A second one that begins there touches it, and the two become
      // one dash; from 33 a gap of 3 keeps them apart. Two plain hyphens stay even when they
      // touch.
      line.clumps[2]->letters.front()->box = {second, 30, 40, 32};
    });
    return text.text_after(settle_commas);
  };
  EXPECT_EQ(read(u"a-\u2014b", 30), "a\u2014b ");
  EXPECT_EQ(read(u"a-\u2014b", 33), "a-\u2014b ");
  EXPECT_EQ(read(u"a--b", 30), "a--b ");  // typed
}
