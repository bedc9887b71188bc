/*
 * Lays one line of four letter cells over which a hyphenated word and its two halves compete, lets
 * regroup_words choose between them, and compares the chosen texts. `grouped` puts a "|" after
 * each chosen word, so its result shows both what was read and where words were parted. Only the
 * score of the hyphen differs between the two cases.
 */
#include "Engine/words/repair/word_regrouping.h"

#include <gtest/gtest.h>

#include <string>
#include <vector>

#include "Core/ocrclass/records/word_lattice.h"
#include "Engine/classifiers/pack/language_pack.h"
#include "host/base/strings.h"
#include "tests/words/lattice.h"

using namespace zenk;

namespace {

// Two words of the dictionary, the first of which ends a line, and one word of both that it knows with a hyphen.
std::string grouped(i32 hyphen_score) {
  LATTICE line(4);
  clump_set_space_kind(*line.clumps[2], 3);
  LETTER_REC& space = line.letter(2, 3, {{u" "}});
  LETTER_REC &first = line.letter(0, 1, {{u"a"}}), &last = line.letter(3, 4, {{u"b"}});
  LETTER_REC& mark = line.letter(1, 2, {{u".", -10}, {u"-", hyphen_score}});
  const WORD_ENTRY a{&first, first.chosen}, b{&last, last.chosen};
  std::vector<WORD_ENTRY> marks;
  for (CHOICE* choice : mark.candidates) marks.push_back({&mark, choice});

  // `add` also passes words[to], and `to` goes up to 2, hence a third record for two words.
  WORD_REC* words[3];
  for (WORD_REC*& word : words) line.region.words.append_at_end(word = new WORD_REC);
  const auto add = [&](int from, int to, const std::vector<WORD_ENTRY>& entries) {
    auto* reading = new WORD_CHOICE;
    word_choice_resize(*reading, entries);
    reading->origin = WORD_CHOICE::SYS_DICT;
    // Each reading gets the same total, so it is the score of the hyphen that must tip the
    // balance.
    reading->total = -100;
    word_add_alternative(*words[from], *words[to - 1], words[to], {}, to - from)->readings.push_front(reading);
  };
  add(0, 1, {a, marks[0]});
  add(1, 2, {b});
  add(0, 2, {a, marks[1], {&space, space.chosen}, b});
  regroup_words({}, line.region);
  std::string text;
  for (const REGION_WORD& word : line.region.chosen_words) text += utf8(word.reading->text) + "|";
  return text;
}

}  // namespace

TEST(WordRegrouping, JoinsLinesAtHyphensOnly) {
  EXPECT_EQ(grouped(-2000), "a- b|");
  EXPECT_EQ(grouped(-200000), "a.|b|");
}
