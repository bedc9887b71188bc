#include "Engine/words/repair/edge_marks.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <memory>
#include <string>
#include <vector>

#include "tests/words/lattice.h"

using namespace zenk;

namespace {

// An asterisk stands for an apostrophe that is small, a grave accent for one that hangs too low; an underscore for a
// small full stop, a caret for a comma below the line, and a per cent sign for one that is smaller than half a full
// stop; "#" and "=" for an "o" and an "e" that are too low, "@" for a dot that was read as an "8", and "~" for a hyphen
// that is too short; "+" for a full stop that is the end of the letter before it.
std::string cleaned(const std::vector<std::u16string>& words) {
  CHOSEN_WORDS page;
  for (const std::u16string& word : words) {
    std::u16string text = word;
    std::ranges::replace(text, u'*', u'\'');
    std::ranges::replace(text, u'`', u'\'');
    std::ranges::replace(text, u'_', u'.');
    std::ranges::replace(text, u'^', u',');
    std::ranges::replace(text, u'%', u',');
    std::ranges::replace(text, u'~', u'-');
    std::ranges::replace(text, u'+', u'.');
    std::ranges::replace(text, u'#', u'o');
    std::ranges::replace(text, u'=', u'e');
    std::ranges::replace(text, u'@', u'8');
    page.add(text, [&word](LATTICE& line) {
      for (std::size_t i = 0; i < word.size(); ++i) {
        line.clumps[i]->baseline = 40, line.clumps[i]->x_line = 20;
        if (word[i] == u'*') line.clumps[i]->letters.front()->box = {0, 10, 4, 14};
        if (word[i] == u'`') line.clumps[i]->letters.front()->box = {0, 22, 6, 32};
        if (word[i] == u'\'') line.clumps[i]->letters.front()->box = {0, 10, 6, 20};
        if (word[i] == u'.') line.clumps[i]->letters.front()->box = {0, 34, 6, 40};
        if (word[i] == u'@') line.clumps[i]->letters.front()->box = {0, 37, 3, 40};
        if (word[i] == u'_') line.clumps[i]->letters.front()->box = {0, 36, 4, 40};
        if (word[i] == u'~') line.clumps[i]->letters.front()->box = {0, 28, 6, 32};
        if (word[i] == u'#') line.clumps[i]->letters.front()->box = {0, 28, 11, 40};
        if (word[i] == u'=') line.clumps[i]->letters.front()->box = {0, 28, 12, 34};
        if (word[i] == u'%') line.clumps[i]->letters.front()->box = {0, 37, 3, 42};
        const auto behind = static_cast<i16>(i > 0 ? line.clumps[i - 1]->box.x1 : 0);
        if (word[i] == u'+')
          line.clumps[i]->letters.front()->box = {static_cast<i16>(behind - 1), 32, static_cast<i16>(behind + 3), 36};
        if (word[i] == u'^') line.clumps[i]->letters.front()->box = {0, 44, 5, 52};
      }
    });
  }
  return page.text_after(drop_stray_edge_marks);
}

}  // namespace

TEST(EdgeMarks, AreDirtWhenTheyAreSmallerThanThePagesApostrophes) {
  EXPECT_EQ(cleaned({u"l'on", u"d'un", u"qu'il", u"la*", u"*du", u"boys'", u",et", u",U13"}),
            "l'on d'un qu'il la du boys' et ,U13 ");
  EXPECT_EQ(cleaned({u"`He", u"'He"}), "He 'He ");
  EXPECT_EQ(cleaned({u"house,:", u"St.,"}), "house, St., ");
  EXPECT_EQ(cleaned({u"l'on", u"la*"}), "l'on la' ");  // too few to tell
}

TEST(EdgeMarks, AreDirtWhereNoMarkStands) {
  EXPECT_EQ(cleaned({u"some^", u"si-,", u"a-b,"}), "some si- a-b, ");
  const std::vector<std::u16string> stops(5, u"it.");
  std::vector<std::u16string> words = {u"auto_matic", u"debian.org", u"e.g.", u"_ahead"};
  EXPECT_EQ(cleaned(words), "auto.matic debian.org e.g. .ahead ");  // too few to tell
  words.insert(words.end(), stops.begin(), stops.end());
  EXPECT_EQ(cleaned(words), "automatic debian.org e.g. ahead it. it. it. it. it. ");
}

TEST(EdgeMarks, AreDirtWhenTheyAreSmallerThanFullStops) {
  std::vector<std::u16string> words = {u"sont%", u"pap%iers", u"ici,"};
  EXPECT_EQ(cleaned(words), "sont, pap,iers ici, ");  // too few to tell
  words.insert(words.end(), 5, u"it.");
  EXPECT_EQ(cleaned(words), "sont papiers ici, it. it. it. it. it. ");
}

TEST(EdgeMarks, BeginNoWordsWhenTheyAreShort) { EXPECT_EQ(cleaned({u"~Voir", u"-Non"}), "Voir -Non "); }

TEST(EdgeMarks, AreTheEndsOfFaintLetters) { EXPECT_EQ(cleaned({u"intact+", u"intact."}), "intact intact. "); }

TEST(EdgeMarks, AreLowerThanAnyLetter) {
  EXPECT_EQ(cleaned({u"wives#", u"gar=", u"who", u"t#o"}), "wives. gar- who too ");
  EXPECT_EQ(cleaned({u"(67@9)", u"7@", u"it@is"}), "(67.9) 7. it8is ");
}

TEST(EdgeMarks, CloseWhatTheyOpen) {
  const auto sentence = [](const char16_t* first, const char16_t* last) {
    return cleaned({first, u"is", u"not", u"the", u"way", u"to", u"do", u"such", last});
  };
  EXPECT_EQ(sentence(u"'This", u"things.'"), "'This is not the way to do such things.' ");
  EXPECT_EQ(sentence(u"'This", u"things."), "This is not the way to do such things. ");
  // But for those that look like the page's apostrophes.
  EXPECT_EQ(cleaned({u"'Tis", u"not", u"the", u"way", u"to", u"do", u"such", u"things", u"l'on", u"d'un", u"qu'il"}),
            "'Tis not the way to do such things l'on d'un qu'il ");
  // Few words have an apostrophe: the page's other quotes tell.
  EXPECT_EQ(cleaned({u"'No'", u"'No'", u"'No'", u"'This", u"is", u"not", u"the", u"way", u"to", u"do", u"such"}),
            "'No' 'No' 'No' 'This is not the way to do such ");
}

TEST(EdgeMarks, AreTheOtherHalfOfBracketsAndQuotationMarks) {
  EXPECT_EQ(cleaned({u"M[uyden,", u"Perf.{", u"document[s]", u"[sic]", u"\"4.411."}),
            "Muyden, Perf. document[s] [sic] 4.411. ");
  EXPECT_EQ(cleaned({u"\"1984\"", u"\"7", u"days\""}), "\"1984\" \"7 days\" ");
}
