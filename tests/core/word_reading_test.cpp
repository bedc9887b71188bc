/*
 * Tests the readings of a word: the texts made from their entries, the rule at a line's end, the
 * test for a final one, and the order in a list. An entry pairs a letter with the candidate chosen
 * for it; one without a letter was inserted. The last test compares the list with a plain stable
 * sort.
 */
#include "Core/ocrclass/records/word_reading.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <random>

#include "Core/ocrclass/records/candidate.h"
#include "Core/ocrclass/records/clump.h"
#include "Core/ocrclass/records/letter.h"

namespace zenk {
namespace {

class WordReading : public testing::Test {
 protected:
  WordReading() {
    letter.first_clump = &clump;
    last.first_clump = &line_end;
    clump_set_flags(line_end, CLUMP::LINE_END);
  }
  // The letters were only pointed at the clumps and never put in their `letters` lists, so the
  // pointers are taken back before the members are destroyed.
  ~WordReading() override { letter.first_clump = last.first_clump = nullptr; }

  CLUMP clump, line_end;
  LETTER_REC letter, last;  // `last` stands at a line's end
  CHOICE a = choice_init(CHOICE::CSEL, 0, 'a'), b = choice_init(CHOICE::CSEL, 0, 'b');
  CHOICE hyphen = choice_init(CHOICE::CSEL, 0, '-'), no_space = choice_init(CHOICE::SYSTEM, 0, CODE_BREAK);
};

TEST_F(WordReading, TextsLeaveOutWhatWasInserted) {
  WORD_CHOICE reading;
  EXPECT_TRUE(word_choice_resize(reading, std::vector<WORD_ENTRY>{{&letter, &a}, {nullptr, &no_space}, {&letter, &b}}));
  EXPECT_EQ(reading.text, u"ab");
  // Nothing visible was inserted, so the display text stays empty; the hyphen below fills it with
  // "a-b".
  EXPECT_EQ(reading.display, u"");
  EXPECT_EQ(word_choice_count(reading), 2);
  EXPECT_TRUE(b.test(CHOICE::WUsed));
  EXPECT_FALSE(no_space.test(CHOICE::WUsed));

  EXPECT_TRUE(word_choice_resize(reading, std::vector<WORD_ENTRY>{{&letter, &a}, {nullptr, &hyphen}, {&letter, &b}}));
  EXPECT_EQ(reading.text, u"ab");
  EXPECT_EQ(word_choice_display_text(reading), u"a-b");
  EXPECT_EQ(word_choice_print(reading), "TOPCHOICE[MIXED] rank 1 cls=0, pri=0, w=0, =0, n=0[61][62]:ab[a-b]\n");
  // The span lies within the entries being replaced, so they must not be overwritten before they
  // are read.
  EXPECT_TRUE(word_choice_resize(reading, std::span(reading.entries).last(1)));  // of its own
  EXPECT_EQ(reading.text, u"b");
  EXPECT_EQ(word_choice_entry(reading, 0).choice, &b);
  // An index past the end or below 0 gives an empty entry.
  EXPECT_EQ(word_choice_entry(reading, 1).choice, nullptr);
  EXPECT_EQ(word_choice_entry(reading, -1).letter, nullptr);
}

TEST_F(WordReading, GoesOnInTheNextLineOnlyBehindAHyphen) {
  WORD_CHOICE reading;
  EXPECT_TRUE(word_choice_resize(reading, std::vector<WORD_ENTRY>{{&letter, &a}, {&last, &hyphen}, {&letter, &b}}));
  EXPECT_TRUE(word_choice_resize(reading, std::vector<WORD_ENTRY>{{&letter, &hyphen}, {&last, &no_space}}));
  // `last` read as an ordinary letter is refused, while a hyphen there, or a break behind a
  // hyphen, is accepted.
  EXPECT_FALSE(word_choice_resize(reading, std::vector<WORD_ENTRY>{{&letter, &b}, {&last, &a}}));
  EXPECT_FALSE(a.test(CHOICE::WUsed) && word_choice_text_length(reading) == 0);
}

TEST(WordReadings, EndInOne) {
  const std::pair<std::u16string, bool> rows[] = {{u"1", true}, {u".I", true}, {u"(1", true},
                                                  {u"", false}, {u"l", false}, {u"a1", false}};
  for (const auto& [text, expected] : rows) {
    WORD_CHOICE reading;
    reading.text = text;
    EXPECT_EQ(word_choice_ends_in_one(reading), expected);
  }
}

TEST(WordReadings, StandByScoreBehindTheLeadingGroup) {
  std::mt19937 random(9);
  for (int round = 0; round < 300; ++round) {
    READING_LIST list;
    std::vector<const WORD_CHOICE*> expected;
    for (u32 n = random() % 10; n > 0; --n) {
      auto reading = std::make_unique<WORD_CHOICE>();
      // Three texts and three scores for up to nine readings make ties and repeats frequent.
      reading->text = static_cast<char16_t>('a' + random() % 3);
      reading->letters_score = static_cast<i32>(random() % 3);
      word_choice_set_flags(*reading, WORD_CHOICE::HEAD, random() % 2);
      // The list takes ownership; the address stays valid for the comparison below.
      expected.push_back(&word_choice_list_add(list, std::move(reading)));
    }
    const auto in_head = [](const WORD_CHOICE* r) { return word_choice_test_flags(*r, WORD_CHOICE::HEAD); };
    std::stable_sort(expected.begin(), expected.end(), [&](const WORD_CHOICE* a, const WORD_CHOICE* b) {
      // The leading group comes first whatever its score, then higher scores. A leading reading
      // with 0 goes before another with 2, as false sorts before true. Equal keys keep the order
      // in which they were added.
      return std::pair(!in_head(a), -a->letters_score) < std::pair(!in_head(b), -b->letters_score);
    });
    auto at = expected.begin();
    for (const WORD_CHOICE* reading : list) {
      ASSERT_EQ(reading, *at);
      // A repeat counts only within its own group, and the first of equal texts isn't marked.
      const bool repeated = std::any_of(expected.begin(), at, [&](const WORD_CHOICE* earlier) {
        return in_head(earlier) == in_head(reading) && word_choice_same_text(*earlier, *reading);
      });
      ASSERT_EQ(word_choice_test_flags(*reading, WORD_CHOICE::DUPLICATE), repeated);
      ++at;
    }
  }
}

}  // namespace
}  // namespace zenk
