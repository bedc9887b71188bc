/*
 * Tests how clumps are judged by shape and by what a reader makes of them. looks_like_dot goes by
 * size, edge length, parts and holes. classify_clumps hands clumps without a letter to a reader
 * function, then sets class and flags from the candidates it returned. The reader here plays back
 * a fixed table instead of recognising anything.
 */
#include "Engine/pparse/clumps/clump_classify.h"

#include <gtest/gtest.h>

#include <vector>

#include "Core/ocrclass/records/chain_outline.h"
#include "Core/ocrclass/records/clump.h"
#include "Core/ocrclass/records/letter.h"

namespace zenk {
namespace {

// Clumps point to their outlines, so the fixture's list keeps these until the clumps local to a
// test are gone.
class ClumpClassify : public testing::Test {
 protected:
  ClumpClassify() { engine_state().allow(); }

  // An outline of its box's area, with edges so long.
  POLY_STEP& outline(const I2BOX& box, i32 length, i32 holes = 0) {
    auto* made = new POLY_STEP;
    made->box = box;
    made->area = box.width() * box.height();
    made->count = length;
    for (i32 i = 0; i < holes; ++i) made->children.append_at_end(new POLY_STEP);
    outlines_.append_at_end(made);
    return *made;
  }
  POLY_LIST outlines_;
};

// For a box of 15 x 30 an edge of 90 is exactly its perimeter, as compact as it can be, while 200
// is more than twice that. At 15 x 50 even the bare perimeter of 130 does not make a dot.
TEST_F(ClumpClassify, DotsAreKnownByTheirShape) {
  const struct {
    I2BOX box;
    std::size_t outlines;
    i32 length, holes;
    bool is_dot;
  } cases[] = {
      {{0, 0, 20, 5}, 1, 50, 0, false},   {{0, 0, 11, 11}, 2, 400, 0, true},   // by their size alone
      {{0, 0, 15, 30}, 1, 90, 0, true},   {{0, 0, 15, 30}, 1, 200, 0, false},  // compact, or not
      {{0, 0, 15, 30}, 2, 90, 0, false},  {{0, 0, 15, 30}, 1, 90, 2, false},   // two parts, two holes
      {{0, 0, 15, 50}, 1, 130, 0, false},
  };
  for (const auto& c : cases) {
    CLUMP clump;
    for (std::size_t i = 0; i < c.outlines; ++i) clump.outlines.push_back(&outline(c.box, c.length, c.holes));
    clump.box = c.box;
    EXPECT_EQ(looks_like_dot(clump), c.is_dot) << c.box.width() << " x " << c.box.height() << ", " << c.length;
  }
}

// One answer of the reader, each candidate with its score, where lower is better, and what the
// clump should become.
struct READING {
  std::vector<std::pair<char16_t, i32>> candidates;
  int clump_class;
  bool hangs;
};

// An 'a' with score 0 gives class 1 and with score 3 leaves 0. An 'l' in first place keeps the
// clump at 0 even with an 'a' close behind.
TEST_F(ClumpClassify, SureReadingsMarkTheirClumps) {
  const READING readings[] = {
      {{{'o', 0}, {'g', 2}}, 1, true}, {{{'a', 0}}, 1, false},           {{{'l', 0}}, 0, false}, {{{'a', 3}}, 0, false},
      {{{'g', 3}}, 0, false},          {{{'l', 0}, {'a', 1}}, 0, false}, {{}, 0, false},
  };
  DLIST<CLUMP> clumps;
  std::vector<std::unique_ptr<CLUMP>> owned;
  for (std::size_t i = 0; i < std::size(readings); ++i) {
    owned.push_back(clump_from_outline(outline({0, 0, 20, 30}, 100)));
    clump_set_class(*owned.back(), 0);
    clumps.append_at_end(owned.back().get());
  }
  const READING* next = readings;
  // The reader does not look at which clump it gets, so it must be called once for each one and in
  // list order to stay in step with the table.
  const CLUMP_READER reader = [&](LETTER_REC& letter, DLIST<CLUMP>&, POLY_REGN*) {
    for (const auto& [code, score] : next->candidates)
      choice_list_add(letter.candidates, choice_init(CHOICE::CSEL, score, code));
    ++next;
  };
  classify_clumps(clumps, reader);
  for (std::size_t i = 0; i < std::size(readings); ++i) {
    EXPECT_EQ(clump_class(*owned[i]), readings[i].clump_class) << i;
    EXPECT_EQ(clump_test_flags(*owned[i], CLUMP::LETTER_LIKE), readings[i].hangs) << i;
    EXPECT_EQ(clump_first_code(*owned[i]), readings[i].candidates.empty() ? 0 : readings[i].candidates[0].first) << i;
  }

  // What has a letter keeps it. Without a reader, new clumps get one that says nothing.
  owned.push_back(clump_from_outline(outline({0, 0, 20, 30}, 100)));
  clumps.append_at_end(owned.back().get());
  classify_clumps(clumps, {});
  ASSERT_FALSE(owned.back()->letters.empty());
  EXPECT_TRUE(owned.back()->letters.front()->candidates.empty());
  EXPECT_EQ(clump_first_code(*owned.front()), 'o');
  // The list is declared before the owners and so outlives them; it has to let go of the clumps
  // while they still exist.
  clumps.clear();
}

}  // namespace
}  // namespace zenk
