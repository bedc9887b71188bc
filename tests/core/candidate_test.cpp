// Candidates, their order in a letter's list, and the class numbers of their codes.
#include "Core/ocrclass/records/candidate.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <map>
#include <random>
#include <vector>

#include "Core/ocrclass/characters/class_index.h"
#include "Core/ocrclass/records/letter.h"

namespace zenk {
namespace {

using Codes = std::vector<u16>;

// The two calls must refer to the same storage, so choice_codes has to give a view of the
// candidate's codes and not a fresh container.
Codes codes_of(const CHOICE& choice) { return {choice_codes(choice).begin(), choice_codes(choice).end()}; }

// Scores stop at the ends of a signed byte. A combined confidence is stored as a tenth in 16 bits:
// -300000 becomes -30000, -1000000 would be -100000 and stops at -32768, and -7 is lost to 0.
TEST(Candidate, KeepsScoresAndCodesWithinTheirWidth) {
  EXPECT_EQ(choice_init(CHOICE::CSEL, 200, 'a').score, 127);
  EXPECT_EQ(choice_init(CHOICE::CSEL, -300, 'a').score, -128);
  EXPECT_EQ(choice_init_combined('a', CHOICE::RCOMB, -300000).confidence, -30000);
  EXPECT_EQ(choice_init_combined('a', CHOICE::RCOMB, -1000000).confidence, -32768);
  EXPECT_EQ(choice_init_combined('a', CHOICE::RCOMB, -7).confidence, 0);

  // A candidate holds 15 codes and the rest are cut off. Setting two codes afterwards must hide
  // the old ones: reading past the end gives 0.
  CHOICE choice = choice_init_codes(CHOICE::CSEL, 0, Codes(20, 'x'));
  EXPECT_EQ(codes_of(choice), Codes(15, 'x'));
  choice_set_codes(choice, Codes{'a', 'b'});
  EXPECT_EQ(choice_code(choice, 2), 0);
  // The result is the number of codes matched when the whole candidate begins the given text, so
  // "ab" matches 2 of "abc". A text shorter than the candidate gives 0.
  EXPECT_EQ(choice_codes_equal(choice, Codes{'a', 'b', 'c'}), 2);
  EXPECT_EQ(choice_codes_equal(choice, Codes{'a'}), 0);
}

TEST(Candidate, Text) {
  CHOICE choice = choice_init_codes(CHOICE::SISITS, 12, Codes{CODE_REJECT, 'a', 0xE9}, 300);
  choice.set(CHOICE::Dup | CHOICE::BadSL);
  EXPECT_EQ(choice_text(choice), "<Reject>aé[f,61,e9] D=12 R=127 t=300 C=SISITS -- Dup BadSL\n");
  // The confidence is printed multiplied by ten again, so it reads as it was given, apart from
  // what the division lost.
  EXPECT_EQ(choice_text(choice_init_combined('a', CHOICE::RCOMB, -300000)), "a[61] CLP=-300000 SLP=0 C=RCOMB\n");
  // A join code that stands alone gets a readable label, while the reject code among other codes
  // stays a raw character.
  EXPECT_EQ(choice_code_label(choice_init(CHOICE::CSEL, 0, CODE_JOIN)), u"[J]");
  EXPECT_EQ(choice_code_label(choice), u"\u000Faé");
}

// The order as it is described: each new candidate goes behind its equals.
template <class KEY>
void expect_order(CHOICE& (*put)(CHOICE_LIST&, const CHOICE&), KEY key) {
  std::mt19937 random(3);
  for (int round = 0; round < 300; ++round) {
    CHOICE_LIST list;
    std::vector<CHOICE> expected;
    for (u32 n = random() % 12; n > 0; --n) {
      // With only three values for each property, ties and repeated codes are frequent. The
      // confidences go in steps of 10 because smaller steps would vanish in the division by ten.
      CHOICE choice = random() % 3 ? choice_init(random() % 3, random() % 3, 'a' + random() % 3)
                                   : choice_init_combined('a' + random() % 3, CHOICE::RCOMB, random() % 3 * 10);
      // The class code serves as a name for the candidate: n is unique within a round, and neither
      // key nor the duplicate check looks at it.
      choice.class_code = static_cast<u16>(n);
      choice.rank = static_cast<i8>(random() % 3);
      choice.set(CHOICE::BadSL, random() % 2);
      put(list, choice);
      expected.push_back(choice);
    }
    std::stable_sort(expected.begin(), expected.end(),
                     [&](const CHOICE& a, const CHOICE& b) { return key(a) < key(b); });
    auto at = expected.begin();
    for (const CHOICE* choice : list) {
      ASSERT_EQ(choice->class_code, at->class_code);
      // A duplicate is judged by the final order, not by the order of adding. Combined and plain
      // candidates are kept apart, so a plain "a" behind a combined "a" is not marked.
      const bool repeated = std::any_of(expected.begin(), at, [&](const CHOICE& earlier) {
        return earlier.is_combined() == at->is_combined() && choice_same_codes(earlier, *at);
      });
      ASSERT_EQ(choice->test(CHOICE::Dup), repeated);
      ++at;
    }
    ASSERT_EQ(at, expected.end());
  }
}

TEST(Candidate, ListsKeepTheirOrderAndMarkDuplicates) {
  using Key = std::array<int, 4>;
  // Combined candidates come first, the most confident in front, hence the minus sign. The others
  // go by rank, score and source; elements left out of a key are zero.
  expect_order(&choice_list_add, [](const CHOICE& c) {
    return c.is_combined() ? Key{0, -c.confidence} : Key{1, c.rank, c.score, c.source};
  });
  // Inserting ignores the rank and puts candidates marked BadSL behind the other plain ones
  // instead.
  expect_order(&choice_list_insert, [](const CHOICE& c) {
    return c.is_combined() ? Key{0, -c.confidence} : Key{1, c.test(CHOICE::BadSL), c.score, c.source};
  });
}

TEST(Candidate, ResortingAndMarkingAnewAfterChanges) {
  CHOICE_LIST list;
  for (const char code : {'a', 'b', 'a', 'c'}) choice_list_add(list, choice_init_combined(code, CHOICE::RCOMB, 100));
  for (const char code : {'a', 'a'}) choice_list_add(list, choice_init(CHOICE::CSEL, 5, code));
  const auto state = [&] {
    std::string text;
    for (const CHOICE* choice : list)
      text += {static_cast<char>(choice->codes[0]), choice->test(CHOICE::Dup) ? '*' : ' '};
    return text;
  };
  EXPECT_EQ(state(), "a b a*c a a*");
  // Writing the field directly leaves the list unsorted until the next call. The second "a" then
  // moves to the front with 20 against 10 and loses its mark, which passes to the former first.
  list.get_next(list.get_next(list.front()))->confidence = 20;
  choice_list_resort_combined(list);
  EXPECT_EQ(state(), "a a*b c a a*");
  // With the front gone, the mark on the remaining combined "a" is out of date until the
  // duplicates are marked anew.
  delete list.pop_front();
  choice_list_mark_duplicates(list);
  EXPECT_EQ(state(), "a b c a a*");
}

TEST(Candidate, CopiesOfALetterNameTheirOwnCandidates) {
  LETTER_REC from, to, without;
  for (const char code : {'a', 'b', 'c'}) choice_list_add(from.candidates, choice_init(CHOICE::CSEL, 0, code));
  from.chosen = from.candidates.get_next(from.candidates.front());
  from.second_choice = from.candidates.front();
  from.flags = LETTER_REC::MISPLACED | LETTER_REC::BAD;
  to.flags = LETTER_REC::JOIN_WANTED | LETTER_REC::KNOWN;
  choice_list_add(to.candidates, choice_init(CHOICE::CSEL, 0, 'x'));
  // The copies go behind the "x" already there, and both pointers must name the copies, since
  // those in the source would dangle once it is gone. Of the flags, MISPLACED is taken over and
  // KNOWN stays, while JOIN_WANTED is cleared and BAD is not copied.
  letter_copy_choices(from, to);
  EXPECT_EQ(to.candidates.size(), 4);
  EXPECT_EQ(choice_code(*to.candidates.front(), 0), 'x');
  EXPECT_EQ(to.chosen, to.candidates.get_next(to.second_choice));
  EXPECT_EQ(choice_code(*to.chosen, 0), 'b');
  EXPECT_EQ(to.flags, static_cast<u32>(LETTER_REC::MISPLACED | LETTER_REC::KNOWN));

  // Copying from a letter without candidates still leaves a chosen one, a reject, and not a null
  // pointer.
  letter_copy_choices(LETTER_REC(), without);
  EXPECT_EQ(choice_code(*without.chosen, 0), CODE_REJECT);
}

TEST(ClassIndex, NumbersClassesInTheOrderOfTheirFirstSight) {
  std::mt19937 random(5);
  CLASSIND index;
  EXPECT_EQ(classind_index_of_code(index, 'a'), -1);
  index.reserve(10);
  std::map<Codes, i32> numbers;
  for (int i = 0; i < 3000; ++i) {
    Codes codes(1 + random() % 3);
    // Few distinct values, zero among them, make repeats common, yet there are enough combinations
    // to fill all 256 numbers.
    for (u16& code : codes) code = static_cast<u16>(random() % 8 << random() % 9);
    const auto known = numbers.find(codes);
    // The expected number has to be worked out before index_of, which adds an unknown class and so
    // raises the count. Once 256 classes exist, new ones get -1 while known ones are still found.
    const i32 expected = known != numbers.end() ? known->second : numbers.size() < 256 ? index.count() : -1;
    ASSERT_EQ(index.find(codes), known != numbers.end() ? expected : -1);
    ASSERT_EQ(index.index_of(codes), expected);
    if (expected >= 0) numbers[codes] = expected;
  }
  EXPECT_EQ(index.count(), 256);
  // Clearing the original shows that the copy has entries of its own.
  const CLASSIND copy = index;
  index.clear();
  for (const auto& [codes, number] : numbers) {
    EXPECT_EQ(copy.find(codes), number);
    EXPECT_EQ(codes_of(*copy.entry(number)), codes);
    EXPECT_EQ(copy.entry(number)->class_code, number);
  }
  EXPECT_EQ(copy.entry(256), nullptr);
}

TEST(ClassIndex, GivenNumbersMayLeaveGapsAndChange) {
  CLASSIND index;
  index.reserve(0);
  const Codes a{'a'}, b{'b'};
  EXPECT_EQ(index.set_at(7, a), 7);
  EXPECT_EQ(index.set_at(3, a), 3);
  EXPECT_EQ(index.find(a), 3);
  // The slots between given numbers are empty, and an empty text must not match them.
  EXPECT_EQ(index.find({}), -1);
  EXPECT_EQ(index.set_at(3, b), 3);
  // "a" stood at both 7 and 3; with 3 given to "b", the lookup has to fall back to 7. The count
  // below is the highest number plus one, gaps included.
  EXPECT_EQ(index.find(a), 7);
  EXPECT_EQ(index.find(b), 3);
  EXPECT_EQ(index.set_at(256, b), -1);
  EXPECT_EQ(index.count(), 8);
}

}  // namespace
}  // namespace zenk
