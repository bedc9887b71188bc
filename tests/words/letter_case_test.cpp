#include "Engine/words/repair/letter_case.h"

#include <gtest/gtest.h>

#include <string>
#include <vector>

#include "Core/ocrclass/records/chain_outline.h"
#include "Core/ocrclass/records/text_line.h"
#include "Core/ocrclass/records/word_lattice.h"
#include "host/base/strings.h"
#include "host/text/characters.h"
#include "tests/words/lattice.h"

using namespace zenk;

namespace {

constexpr i16 BASELINE = 60, X_LINE = 40;
constexpr i32 DOUBTFUL = -60000, SURE = -10;

struct PRINTED {
  char16_t code;
  i16 top, bottom = BASELINE;
  i32 confidence = DOUBTFUL;
};

std::string settled(const std::vector<PRINTED>& word) {
  LATTICE line(static_cast<int>(word.size()));
  WORD_ALT alternative;
  auto* reading = new WORD_CHOICE;
  alternative.readings.push_front(reading);
  std::vector<WORD_ENTRY> entries;
  for (int i = 0; const PRINTED& letter : word) {
    CLUMP& clump = *line.clumps[static_cast<std::size_t>(i)];
    clump.baseline = BASELINE, clump.x_line = X_LINE;
    clump.box.y0 = letter.top, clump.box.y1 = letter.bottom;
    LETTER_REC& made = line.letter(i, i + 1, {{{&letter.code, 1}, letter.confidence}});
    entries.push_back({&made, made.chosen});
    ++i;
  }
  word_choice_resize(*reading, entries);
  line.region.chosen_words.push_back({&alternative, reading});
  POLY_REGN* const regions[] = {&line.region};
  settle_case(regions);
  return utf8(reading->text);
}

}  // namespace

TEST(LetterCase, ShowsInTheSmallLettersBeside) {
  const std::vector<std::pair<std::vector<PRINTED>, std::string>> words{
      {{{'w', 40}, {'a', 40}, {'Y', 41, 68}, {'S', 39}}, "ways"},
      {{{'W', 31}, {'a', 40}, {'y', 40, 68}, {'s', 40}}, "Ways"},
      // On a line that was laid too low, small letters are no higher than each other.
      {{{'T', 28}, {'h', 28}, {'e', 35, 55}, {'Y', 35}}, "They"},
      {{{'C', 32}, {'O', 32}, {'X', 32}}, "COX"},
      {{{'n', 30}, {'O', 30}}, "no"},                          // alone in a cell
      {{{'P', 37}, {'a', 39}, {'i', 36}, {'n', 39}}, "Pain"},  // a narrow face
      // Raised letters and dirty ones are no measure.
      {{{'M', 31}, {'l', 30, 47}, {'l', 30, 47}, {'e', 34, 47}}, "Mlle"},
      {{{'M', 30}, {'a', 30}, {'r', 28}}, "Mar"},
      // In some faces capitals rise little above small letters, but all of them do.
      {{{'o', 40}, {'(', 30}, {'R', 37}, {'M', 37}, {')', 30}}, "o(RM)"},
      {{{'l', 30}, {'.', 58}, {'T', 30}}, "I.T"},
      // Small capitals.
      {{{'I', 40}, {'B', 40}, {'m', 40}, {'\'', 30, 40}, {'s', 40}}, "IBM's"},
      {{{'D', 30}, {'o', 40}}, "Do"},
      {{{'a', 40}, {'s', 29}, {'u', 40}, {'s', 37}}, "aSus"},
      {{{'R', 30}, {'o', 40}, {'c', 40}, {'k', 30}}, "Rock"},
      // No word begins so small.
      {{{'"', 30, 36}, {'l', 30}, {'n', 40}, {'d', 30}, {'e', 40}, {'m', 40}}, "\"Indem"},
      {{{'l', 30}, {'l', 30}, {'a', 40}, {'m', 40}, {'a', 40}}, "llama"},
      {{{'l', 30}, {'b', 30}, {'.', 58}}, "lb."},
      {{{'l', 30}, {'x', 40}, {'v', 40}}, "lxv"},  // a Roman number
      // The first word of a text. An "i" has a dot, a second outline.
      {{{'i', 30}, {'f', 30}}, "If"},
      {{{'i', 40}, {'f', 30}}, "if"},
      {{{'i', 30, BASELINE, SURE}, {'f', 30}}, "if"},  // its dot touches it
  };
  for (const auto& [word, text] : words) EXPECT_EQ(settled(word), text);
}

// Typed letters stand above and below their line, but keep their height.
TEST(LetterCase, ShowsInTheHeightOfTypedLetters) {
  constexpr i16 SMALL = 22, TALL = 30, TAIL = 8, RAISED = 3;
  LINE_REC line;
  line_set_flags(line, LINE_REC::FIXED_PITCH);
  WORD_REC place;
  place.line = &line;
  CHOSEN_WORDS page;
  // Heights as "x" for small, "X" for tall, "p" for letters with a tail, "q" for those that stand too high.
  const auto type = [&](std::u16string_view text, std::string_view heights) {
    const auto lay = [&](LATTICE& word) {
      for (std::size_t i = 0; i < text.size(); ++i) {
        LETTER_REC& letter = *word.clumps[i]->letters.front();
        word.clumps[i]->baseline = BASELINE;
        letter.box.y1 = static_cast<i16>(BASELINE + (heights[i] == 'p' ? TAIL : heights[i] == 'q' ? 0 : -RAISED));
        letter.box.y0 = static_cast<i16>(letter.box.y1 - (heights[i] == 'x' ? SMALL : TALL));
      }
    };
    page.add(text, lay).alternative.first_word = &place;
  };
  for (int i = 0; i < 2; ++i) type(u"near", "xxxx"), type(u"HEAD", "XXXX"), type(u"gggg", "pppp");
  type(u"yOU", "pxx");
  type(u"sO", "Xx");
  type(u"RECEIvED", "XXXXXXXX");
  type(u"Pace", "pxxx");
  type(u"born", "XXxx");      // dirt above the "o"
  type(u"rePaid", "xxXxXX");  // a tail that the baseline has swallowed
  type(u"RWM/mc", "XXX/xx");
  EXPECT_EQ(page.text_after(settle_case), "near HEAD gggg near HEAD gggg you So RECEIVED pace born repaid RWM/mc ");

  // This machine's "p" stands too high, as it shows inside words.
  for (int i = 0; i < 3; ++i) type(u"upper", "xqqxx");
  type(u"Pan", "qxx");
  EXPECT_TRUE(page.text_after(settle_case).ends_with(" upper pan "));
}

// Narrow type of small size leaves little of the gap of a "C", but no ring is without a hole.
TEST(LetterCase, RingsWithoutAHoleAreOpen) {
  const auto read = [](std::u16string_view word, bool has_hole) {
    POLY_STEP ring;
    if (has_hole) poly_add_child(ring, new POLY_STEP);
    CHOSEN_WORDS page;
    page.add(word, [&](LATTICE& letters) {
      for (CLUMP* clump : letters.clumps) clump->baseline = BASELINE, clump->x_line = X_LINE;
      CLUMP& last = *letters.clumps[word.size() - 1];
      last.outlines.push_back(&ring);
      CHOICE open = choice_init(CHOICE::PCC, 0, u'C');
      open.rank = 0;
      choice_list_add(last.letters.front()->candidates, open);
    });
    return page.text_after(settle_case);
  };
  EXPECT_EQ(read(u"DO", false), "DC ");
  EXPECT_EQ(read(u"DO", true), "DO ");
  EXPECT_EQ(read(u"0", false), "C ");
  EXPECT_EQ(read(u"MEMO", false), "MEMO ");  // a word
}

TEST(LetterCase, ASlashBeforeAVerbIsAnI) {
  const auto read = [](std::u16string_view next, i32 dictionary_class) {
    CHOSEN_WORDS text;
    text.region.language = LANG_ENGLISH;
    text.add(u"/", [](LATTICE&) {});
    WORD_CHOICE& behind = *text.add(next, [](LATTICE&) {}).alternative.readings.front();
    behind.origin = WORD_CHOICE::SYS_DICT, behind.dictionary_class = dictionary_class;
    return text.text_after(settle_case);
  };
  EXPECT_EQ(read(u"am", WORD_CHOICE::CLASS_POST_I), "I am ");
  EXPECT_EQ(read(u"or", WORD_CHOICE::CLASS_SYS_DICT), "/ or ");
}

// "Ibid.", "Sol."
TEST(LetterCase, ASlashAtTheEndOfAnItalicWordIsAStroke) {
  const auto read = [](std::u16string_view word, bool is_italic) {
    CHOSEN_WORDS text;
    word_alt_set_flag(text.add(word, [](LATTICE&) {}).alternative, WORD_ALT::ITALIC, is_italic);
    return text.text_after(settle_case);
  };
  EXPECT_EQ(read(u"/bid.,", true), "Ibid., ");
  EXPECT_EQ(read(u"So/.", true), "Sol. ");
  EXPECT_EQ(read(u"So/.", false), "So/. ");
  EXPECT_EQ(read(u"and/or", true), "and/or ");
}
