// Who owns what among clumps, letters, words and regions, and what stays whole when one of them ends.
#include <gtest/gtest.h>

#include <algorithm>

#include "Core/ocrclass/records/chain_outline.h"
#include "Core/ocrclass/records/clump.h"
#include "Core/ocrclass/records/letter.h"
#include "Core/ocrclass/records/region.h"
#include "Core/ocrclass/records/text_line.h"
#include "Core/ocrclass/records/word_lattice.h"
#include "Core/ocrclass/records/zone_part.h"

namespace zenk {
namespace {

// A line of clumps with a letter over every run of up to three of them.
struct LINE_OF_CLUMPS {
  OWNED_DLIST<CLUMP> clumps;
  std::vector<CLUMP*> at;

  explicit LINE_OF_CLUMPS(int count) {
    for (int i = 0; i < count; ++i) {
      at.push_back(new CLUMP);
      clumps.append_at_end(at.back());
    }
    // Spans go in as 3, 1, 2, so a sorted list shows letter_enter's doing and not the order of the
    // calls. The end clump is the one behind the letter: a letter over clumps 1 and 2 ends at 3,
    // and one that reaches the end of the line has nullptr.
    for (const int span : {3, 1, 2})
      for (int i = 0; i + span <= count; ++i)
        letter_enter(letter_init(at[i], i + span < count ? at[i + span] : nullptr, {}, span, 0));
  }
};

TEST(PageRecords, ALetterStandsInItsFirstAndItsEndClump) {
  LINE_OF_CLUMPS line(5);
  std::vector<int> spans;
  for (const LETTER_REC* letter : line.at[1]->letters) spans.push_back(letter->clump_count);
  EXPECT_EQ(spans, (std::vector{1, 2, 3}));
  EXPECT_EQ(line.at[3]->ending_letters.size(), 3u);

  // This one-clump letter ends at clump 2. Moving its end has to take it off that clump's list as
  // well as enter it once in the new one.
  LETTER_REC* letter = line.at[1]->letters.front();
  letter_set_end_clump(*letter, line.at[3]);
  EXPECT_EQ(std::ranges::count(line.at[3]->ending_letters, letter), 1);
  EXPECT_EQ(std::ranges::count(line.at[2]->ending_letters, letter), 0);
}

// Letters refer to clumps at both their ends, so a clump that goes must leave no letter behind
// that still ends at it, whether its neighbours went before it or not.
TEST(PageRecords, ClumpsMayEndInAnyOrder) {
  const std::vector<int> orders[] = {{0, 1, 2, 3}, {3, 2, 1, 0}, {2, 0, 3, 1}};
  for (const std::vector<int>& order : orders) {
    LINE_OF_CLUMPS line(4);
    for (const int i : order) {
      // The list owns its clumps, so one is unlinked before it is deleted; otherwise the list
      // would end it again together with the line.
      line.clumps.unlink(line.at[i]);
      delete line.at[i];
      for (const CLUMP* clump : line.clumps)
        for (const LETTER_REC* letter : clump->letters) EXPECT_NE(letter->end_clump, line.at[i]);
    }
  }
}

TEST(PageRecords, APairEndsWithTheFirstOfItsClumps) {
  struct COUNTED : CLUMP_PAIR {
    explicit COUNTED(int& n) : count(n) {}
    ~COUNTED() override { ++count; }
    int& count;
  };
  int ended = 0;
  CLUMP twin;
  {
    // The inner scope ends this clump while the twin lives on. Both link to one pair, so the pair
    // is deleted once here and the twin's link is cleared, or the twin would point at a pair that
    // is gone.
    CLUMP clump;
    auto* pair = new COUNTED(ended);
    pair->clump = &clump;
    pair->twin = &twin;
    clump.neighbour_link = twin.neighbour_link = pair;
  }
  EXPECT_EQ(ended, 1);
  EXPECT_EQ(twin.neighbour_link, nullptr);
}

TEST(PageRecords, AbsorbingKeepsWhatBothHave) {
  POLY_STEP outlines[2];
  outlines[0].box = {0, 0, 10, 10};
  outlines[1].box = {12, 2, 20, 12};
  const std::unique_ptr<CLUMP> first = clump_from_outline(outlines[0]);
  std::unique_ptr<CLUMP> second = clump_from_outline(outlines[1]);
  // Flags do not all merge alike. ROW_RUN is on both and stays; ROW_RUN_SURE and VERTICAL are on
  // the first alone, yet only VERTICAL stays; LABEL, on the second alone, is not taken over.
  clump_set_flags(*first, CLUMP::ROW_RUN | CLUMP::ROW_RUN_SURE | CLUMP::VERTICAL);
  clump_set_flags(*second, CLUMP::ROW_RUN | CLUMP::LABEL);
  second->baseline = 10;
  second->x_line = 4;
  letter_enter(letter_init(first.get(), second.get(), first->box, 1, 0));
  clump_absorb(*first, std::move(second));
  EXPECT_EQ(first->flags, static_cast<u32>(CLUMP::ROW_RUN | CLUMP::VERTICAL));
  EXPECT_EQ(first->box, I2BOX(0, 0, 20, 12));
  EXPECT_EQ(first->outlines, (std::vector{&outlines[0], &outlines[1]}));
  EXPECT_EQ(first->x_line, 4);
  EXPECT_TRUE(first->letters.empty());
}

TEST(PageRecords, TheSpaceKindLeavesItsFormerOneBehind) {
  CLUMP clump;
  clump_set_space_kind(clump, 1);
  clump_set_space_kind(clump, 3);
  EXPECT_EQ(clump_space_kind(clump), 3);
  EXPECT_EQ(clump_space_subkind(clump), 1);
}

TEST(PageRecords, TopAndReferenceCandidate) {
  LETTER_REC letter;
  EXPECT_EQ(letter_top_choice(letter), nullptr);
  EXPECT_EQ(choice_code(letter_pcc_or_zlv_choice(letter), 0), CODE_REJECT);
  for (const auto& [source, code] :
       {std::pair{CHOICE::ZLV, u16{15}}, {CHOICE::ZLV, u16{'b'}}, {CHOICE::PCC, u16{'c'}}}) {
    auto* choice = new CHOICE;
    choice->source = source;
    choice->codes[0] = code;
    choice->count = 1;
    letter.candidates.append_at_end(choice);
  }
  // The code 15 is passed over as a reject, which makes 'b' the top. The other function takes PCC
  // before ZLV, although the PCC candidate was appended last.
  EXPECT_EQ(choice_code(*letter_top_choice(letter), 0), 'b');
  EXPECT_EQ(choice_code(letter_pcc_or_zlv_choice(letter), 0), 'c');
  letter.chosen = letter.candidates.front();  // a reject
  // Being chosen does not lift a reject to the top, while letter_pcc_or_zlv_choice returns the
  // chosen one, a reject though it is.
  EXPECT_EQ(choice_code(*letter_top_choice(letter), 0), 'b');
  EXPECT_EQ(&letter_pcc_or_zlv_choice(letter), letter.chosen);
}

// Words of one clump each with a space behind it, and the empty one that ends the region.
struct REGION_OF_WORDS {
  POLY_REGN region;
  std::vector<WORD_REC*> words;

  explicit REGION_OF_WORDS(const std::vector<int>& space_kinds) {
    for (const int kind : space_kinds) {
      auto* clump = new CLUMP;
      auto* space = new CLUMP;
      region.clumps.append_at_end(clump);
      region.clumps.append_at_end(space);
      clump_set_space_kind(*space, kind);
      auto* word = new WORD_REC;
      word->first_clump = clump;
      word->end_clump = space;
      word->box = {static_cast<i32>(words.size()) * 10, 0, static_cast<i32>(words.size()) * 10 + 8, 10};
      words.push_back(word);
    }
    words.push_back(new WORD_REC);
    for (WORD_REC* word : words) region.words.append_at_end(word);
    // A word is its own first alternative, with rank 1 and the next word as its follower. The
    // empty last word has no follower and gets none.
    for (std::size_t i = 0; i + 1 < words.size(); ++i)
      word_add_alternative(*words[i], *words[i], words[i + 1], words[i]->box, 1);
  }
};

TEST(PageRecords, ASpanReachesUpToASureSpace) {
  REGION_OF_WORDS r({1, 1, 3, 1});
  // Spaces of kind 1 are crossed, and the 3 behind word 2 stops the span. It holds words 0 to 2,
  // hence rank 3.
  WORD_ALT* span = word_span_alternative(*r.words[0], 2);
  EXPECT_EQ(span->first_word, r.words[0]);
  EXPECT_EQ(span->last_word, r.words[2]);
  EXPECT_EQ(span->next_word, r.words[3]);
  EXPECT_EQ(span->rank, 3);
  EXPECT_EQ(span->box, I2BOX(0, 0, 28, 10));
  // Asking again finds the same alternative and adds none. Word 3 has only the empty word behind
  // it and gives back the alternative it already had.
  EXPECT_EQ(word_span_alternative(*r.words[0], 2), span);
  EXPECT_EQ(word_span_alternative(*r.words[3], 2), r.words[3]->alternatives.front());
  EXPECT_EQ(word_span_alternative(*r.words[4], 2), nullptr);

  word_letters_set_mark(*span, 7, r.region.words);
  EXPECT_EQ(r.words[3]->mark, 0);
  EXPECT_EQ(word_alt_word_mark_max(*span, r.region.words), 7);
}

TEST(PageRecords, AnEmptyWordHandsOverWhatEndsAtIt) {
  REGION_OF_WORDS r({1, 1, 1});
  word_span_alternative(*r.words[0], 2);  // ends at the last word, as word 2 does
  // Equal first and end clumps make the word empty. Word 1's alternative led to word 2 and now
  // leads to word 3. The span from word 0 had word 2 as its last and goes, so word 0 keeps only
  // its own.
  r.words[2]->end_clump = r.words[2]->first_clump;
  word_remove_empty(*r.words[2], r.region.words);
  ASSERT_EQ(r.region.words.size(), 3);
  ASSERT_EQ(r.words[3]->incoming.size(), 1u);
  EXPECT_EQ(r.words[3]->incoming.front()->first_word, r.words[1]);
  EXPECT_EQ(r.words[0]->alternatives.size(), 1);

  word_remove_empty(*r.words[3], r.region.words);  // the last one: nothing may end at it any more
  EXPECT_TRUE(r.words[1]->alternatives.empty());
  EXPECT_EQ(r.words[0]->alternatives.size(), 1);
}

TEST(PageRecords, LettersAreCountedAnewAfterAnInsertion) {
  LINE_OF_CLUMPS line(4);
  auto* inserted = new CLUMP;
  line.clumps.insert_after(line.at[1], inserted);
  // The new clump lies between 1 and 2. Letters from 1 had 1, 2 and 3 clumps and now have one more
  // each; a letter that begins behind the new clump keeps its count.
  letters_resequence(line.at[0], nullptr, line.clumps);
  std::vector<int> spans;
  for (const LETTER_REC* letter : line.at[1]->letters) spans.push_back(letter->clump_count);
  EXPECT_EQ(spans, (std::vector{2, 3, 4}));
  EXPECT_EQ(line.at[2]->letters.front()->clump_count, 1);
}

TEST(PageRecords, ARegionEndsWithEverythingHungOnIt) {
  struct COUNTED : EXTENDER {
    explicit COUNTED(int& n) : count(n) {}
    ~COUNTED() override { ++count; }
    int& count;
  };
  int ended = 0;
  auto region = std::make_unique<POLY_REGN>();
  // The counters hang at two depths, two on the region and one on a line that it owns, so a count
  // of 3 shows that the line ended as well.
  region->parse_ext = std::make_unique<COUNTED>(ended);
  region->bk_regn = std::make_unique<COUNTED>(ended);
  auto* line = new LINE_REC;
  line->bk_line = std::make_unique<COUNTED>(ended);
  region->lines.append_at_end(line);
  region->rule_parts.append_at_end(new ZONE_PART);
  region->owned_nodes.append_at_end(new POLY_STEP);
  region->step_copy = std::make_unique<POLY_STEP>();
  region->step_copy->start = {5, 6};

  POLY_REGN copy;
  // The original goes before the copy is looked at, so step_copy has to be a node of the copy's
  // own. Lines are not copied.
  region_copy(copy, *region);
  region.reset();
  EXPECT_EQ(ended, 3);
  EXPECT_EQ(copy.step_copy->start, (I2COORD{5, 6}));
  EXPECT_TRUE(copy.lines.empty());
}

TEST(PageRecords, RuleLinesTurnWithTheirKinds) {
  constexpr I2COORD PAGE = {100, 200};
  ZONE_PART line;
  line.kind = PART_HORIZONTAL;
  line.box = {10, 20, 60, 22};
  line.p1 = {10, 21};
  line.p2 = {60, 21};
  ZONE_PART turned = line;
  zone_part_rotate_right(turned, PAGE);
  EXPECT_EQ(turned.kind, static_cast<u32>(PART_VERTICAL));
  EXPECT_LT(turned.p1.y, turned.p2.y);
  // A quarter turn swaps the sides of the page, so the way back starts from a page of 200 by 100.
  zone_part_rotate_left(turned, {PAGE.y, PAGE.x});
  EXPECT_EQ(turned.p1, line.p1);
  EXPECT_EQ(turned.p2, line.p2);
  EXPECT_EQ(turned.box, line.box);
}

}  // namespace
}  // namespace zenk
