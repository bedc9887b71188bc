/*
 * Checks what is worked out for a letter from its clumps: which of them belong to it, its shape
 * and place, its candidates, flags and cuts, and its picture. A letter knows its first clump, an
 * end clump that is no longer part of it, and a count, so many of the functions need the clump
 * list as well. The tests trace small drawn pictures into clumps, put them in a list and form
 * letters over parts of it; the last one gives a letter an image that replaces its clumps.
 */
#include "Core/ocrclass/letters/letter_operations.h"

#include <gtest/gtest.h>

#include <random>

#include "Core/ocrclass/letters/letter_image.h"
#include "Core/ocrclass/records/clump.h"
#include "tests/core/traced_bitmap.h"

namespace zenk {
namespace {

// Clumps in a row, each traced from a picture of its own, in a list that does not own them.
struct CLUMP_ROW {
  // Declared before the list, so that the list is destroyed first, while its clumps still exist.
  std::vector<std::unique_ptr<JOINED_CLUMP>> owned;
  DLIST<CLUMP> list;

  // The reference stays good when more clumps are added: the vector may move its pointers, but not
  // the clumps behind them.
  CLUMP& add(const std::vector<std::string>& rows, I2COORD at) {
    owned.push_back(clump_from_bitmap(bitmap_of(rows), at, nullptr));
    list.append_at_end(owned.back().get());
    return *owned.back();
  }
};

const std::vector<std::string> BLOCK{"####", "####", "####", "####"};
const std::vector<std::string> STROKE{"#", "#", "#", "#", "#", "#", "#", "#", "#"};
const std::vector<std::string> LETTER_I{"##", "##", "..", "##", "##", "##", "##"};
const std::vector<std::string> RING{"#####", "#...#", "#.#.#", "#...#", "#####"};

TEST(LetterOperations, WalkTheClumpsOfTheLetterOnly) {
  CLUMP_ROW row;
  CLUMP &a = row.add(BLOCK, {0, 0}), &b = row.add(BLOCK, {10, 0}), &c = row.add(BLOCK, {20, 0});
  // Counts the clumps that a walk from the first one visits. The walk stops when the count is used
  // up or the list ends, so without an end clump a count of 9 still gives the 3 that are there.
  const auto count = [&](CLUMP* end, i32 clumps) {
    const std::unique_ptr<LETTER_REC> letter = letter_init(&a, end, a.box, clumps, 0);
    i32 seen = 0;
    for (const CLUMP* clump : LETTER_CLUMPS(*letter, row.list)) seen += clump != nullptr;
    return seen;
  };
  EXPECT_EQ(count(&b, 1), 1);
  EXPECT_EQ(count(&c, 2), 2);
  EXPECT_EQ(count(nullptr, 1), 1);
  EXPECT_EQ(count(nullptr, 2), 2);  // the open end of a list, or an end clump that is gone
  EXPECT_EQ(count(nullptr, 9), 3);
  EXPECT_EQ(count(&a, 0), 0);
}

TEST(LetterOperations, ShapeAndPlace) {
  CLUMP_ROW row;
  CLUMP &block = row.add(BLOCK, {0, 0}), &stroke = row.add(STROKE, {3, 0}), &far = row.add(BLOCK, {20, 4});
  LETTER_REC &one = *letter_for_clump(block, &stroke), &two = *letter_from_clump_range(block, &far, row.list),
             &last = *letter_for_clump(far, nullptr);
  EXPECT_TRUE(letter_is_compact(one, row.list));
  EXPECT_FALSE(letter_is_compact(two, row.list));
  EXPECT_EQ(letter_centre_x(one, row.list), 2);
  // The centres are weighted with the length round each clump: 2 * (4 + 4) = 16 for the block at 2
  // and 2 * (1 + 9) = 20 for the stroke at 3.5. The 4 over 2 adds a centre of 2 with weight 2,
  // which makes 106 / 38, about 2.79.
  EXPECT_NEAR(letter_centre_x(two, row.list), (4 + 16 * 2 + 20 * 3.5) / 38, 1e-9);
  // The stroke starts at column 3 and the block ends at 4, so they share one column. A letter with
  // nothing behind it has no overlap.
  EXPECT_EQ(letter_neighbour_overlap(one, row.list), 1);
  EXPECT_EQ(letter_neighbour_overlap(two, row.list), 0);
  EXPECT_EQ(letter_neighbour_overlap(last, row.list), 0);

  I2BOX box;
  // The block ends at row 4, which is outside of it, so the stroke alone has ink in rows 4 to 6.
  letter_box_in_yrange(two, 4, 7, row.list, box);
  EXPECT_EQ(box, I2BOX(3, 4, 4, 7));
}

TEST(LetterOperations, PartsAboveTheBody) {
  CLUMP_ROW row;
  CLUMP& clump = row.add(LETTER_I, {5, 10});
  // The dot fills rows 10 and 11, row 12 is blank and the body starts on the x line at 13. A
  // single part is given as the first, and last stays null.
  clump.x_line = 13;
  const LETTER_REC& letter = *letter_for_clump(clump, nullptr);
  const PARTS_ABOVE parts = letter_parts_above(letter, row.list);
  EXPECT_EQ(parts.count, 1);
  EXPECT_EQ(parts.first->box, I2BOX(5, 10, 7, 12));
  EXPECT_EQ(parts.last, nullptr);
  EXPECT_EQ(parts.body_top, 13);
}

TEST(LetterOperations, CandidatesOfOtherSources) {
  LETTER_REC letter;
  choice_list_add(letter.candidates, choice_init(CHOICE::PCC, 1, 'a'));
  letter_choose_code(letter, 'a');
  EXPECT_EQ(letter.chosen, nullptr);
  CHOICE best = choice_init(CHOICE::CSEL, 1, 'a');
  best.rank = 0;
  // The list hands back its own entry, and the choice must point to that one, not to the local
  // candidate it was made from.
  const CHOICE& entered = choice_list_add(letter.candidates, best);
  letter_choose_code(letter, 'a');
  EXPECT_EQ(letter.chosen, &entered);
  EXPECT_TRUE(letter_has_code_from_other_source(letter, 'a', CHOICE::CSEL));
  EXPECT_FALSE(letter_has_code_from_other_source(letter, 'b', CHOICE::CSEL));
}

TEST(LetterOperations, ConfirmedClumpsAreRemembered) {
  CLUMP_ROW row;
  row.add(BLOCK, {0, 0});
  CLUMP& second = row.add(BLOCK, {8, 0});
  LETTER_REC& letter = *letter_from_clump_range(*row.list.front(), nullptr, row.list);
  EXPECT_FALSE(letter_has_flagged_clump(letter, row.list));
  clump_set_flags(second, CLUMP::CONFIRMED);
  EXPECT_TRUE(letter_has_flagged_clump(letter, row.list));
  // A yes is kept once it has been given, so taking the flag off the clump changes nothing. The no
  // before it was not kept, and marking the letter as unconfirmed overrules the stored yes.
  clump_set_flags(second, CLUMP::CONFIRMED, false);
  EXPECT_TRUE(letter_has_flagged_clump(letter, row.list));
  letter_set_flags(letter, LETTER_REC::UNCONFIRMED);
  EXPECT_FALSE(letter_has_flagged_clump(letter, row.list));
}

TEST(LetterOperations, CountsWhereStrongCutsStart) {
  CLUMP_ROW row;
  CLUMP& clump = row.add(BLOCK, {0, 0});
  POLY_STEP& outline = *clump.outlines.front();
  CHOP_PT* last = nullptr;
  for (const int value : {30, 60, 70, 90}) {
    last = &chop_pt_create(outline.start, -1, false, outline, 0, outline.chops);
    last->value = static_cast<i16>(value);
  }
  // The point of 90 would be the strongest, but one with a next_chop is left out. As 30 is too
  // weak to count, 60 and 70 remain.
  last->next_chop = outline.chops.front();  // within a cut
  LETTER_REC& letter = *letter_for_clump(clump, nullptr);
  letter_chop_stats(letter);
  EXPECT_EQ(letter.strong_chops, 2);
  EXPECT_EQ(letter.max_chop_strength, 70);
}

// A visitor that takes outlines away is called until none is small any more.
TEST(LetterOperations, VisitsSmallOutlinesAnewAfterEachChange) {
  CLUMP_ROW row;
  CLUMP& clump = row.add({"########.#",  //
                          "########..",  //
                          "########.#",  //
                          "########..",  //
                          "########.#"},
                         {0, 0});
  LETTER_REC* letter = letter_for_clump(clump, nullptr);
  int calls = 0;
  // There are three dots beside a body of 8 * 5 = 40 pixels. The first call leaves its dot alone;
  // the next three take one away each, and true makes the visit start again, which brings back the
  // dot that was passed over. That makes four calls.
  const i32 largest = letter_visit_small_outlines(letter, row.list, [&](LETTER_REC*&, POLY_STEP& outline) {
    if (++calls == 1) return false;
    std::erase(clump.outlines, &outline);
    return true;
  });
  EXPECT_EQ(largest, 40);
  EXPECT_EQ(clump.outlines.size(), 1u);
  EXPECT_EQ(calls, 4);
}

// The widest gap of the intervals so far, found by marking columns.
TEST(LetterOperations, SpansKeepTheirLargestGap) {
  GAPPED_SPAN span{0, 10};
  extend_span(span, 20, 30);
  EXPECT_EQ(span.gap_start, 10);
  EXPECT_EQ(span.gap_end, 20);
  // The new interval splits the gap from 10 to 20 into 2 and 6 columns, and the wider part, 14 to
  // 20, is kept.
  extend_span(span, 12, 14);
  EXPECT_EQ(span.gap_start, 14);

  // Intervals from left to right: the gap is the widest one between columns that are covered.
  std::mt19937 random(3);
  for (int round = 0; round < 200; ++round) {
    // No start can be less than left + 1, so start - right is at least -4 in the first step and -5
    // loses to it. With right = 8 and a start of 15 the gap is 7.
    i32 left = static_cast<i32>(random() % 10), right = left + 5, widest = -5;
    GAPPED_SPAN growing{left, right};
    for (int i = 0; i < 8; ++i) {
      const i32 start = left + 1 + static_cast<i32>(random() % 20), end = start + 1 + static_cast<i32>(random() % 9);
      widest = std::max(widest, start - right);
      extend_span(growing, start, end);
      left = start;
      // An interval may end inside an earlier one, so the right edge must not go back.
      right = std::max(right, end);
      // As long as the intervals touch or overlap there is no gap to compare.
      if (widest > 0) {
        ASSERT_EQ(growing.gap_end - growing.gap_start, widest);
      }
      ASSERT_EQ(growing.end, right);
    }
  }
}

TEST(LetterImage, DrawsTheLetterUprightAndTurned) {
  CLUMP_ROW row;
  row.add(RING, {10, 20});
  row.add({"#"}, {17, 22});
  row.add(BLOCK, {30, 20});
  const LETTER_REC& letter = *letter_from_clump_range(*row.list.front(), row.list.back(), row.list);
  EXPECT_EQ(rows_of(letter_render_pixels(letter, row.list)),
            (std::vector<std::string>{"#####...", "#...#...", "#.#.#..#", "#...#...", "#####..."}));
  // The bitmap is turned by half a circle, which brings the single dot to the left. The margins
  // are left, top, right and bottom of the turned picture: 1 + 8 + 2 columns and 0 + 5 + 1 rows.
  EXPECT_EQ(rows_of(letter_render_bitmap(letter, row.list, {1, 0, 2, 1})),
            (std::vector<std::string>{"....#####..", "....#...#..", ".#..#.#.#..", "....#...#..", "....#####..",
                                      "..........."}));
  // Ten columns would fit into 2 bytes, but rows are filled up to 4.
  EXPECT_EQ(letter_render_pixels(letter, row.list, {1, 1, 1, 1}).bytes_per_line(), 4);
}

TEST(LetterImage, ALettersOwnImageStandsForItsClumps) {
  CLUMP_ROW row;
  CLUMP& clump = row.add(BLOCK, {10, 20});
  clump.x_line = 7;
  LETTER_REC& letter = *letter_for_clump(clump, nullptr);
  const PIXELS image = bitmap_of({"##.", "...", "..#"});
  letter_set_image_clump(letter, std::make_unique<PIXELS>(image), {10, 21});
  EXPECT_EQ(letter.box, I2BOX(10, 21, 13, 24));
  EXPECT_EQ(letter.joined_clump->x_line, 7);
  EXPECT_EQ(rows_of(letter_render_pixels(letter, row.list)), rows_of(image));
  // The image is kept apart from the joined clump, so the letter does not fall back to the block
  // it was traced from.
  letter.joined_clump.reset();
  EXPECT_EQ(rows_of(letter_render_pixels(letter, row.list)), rows_of(image));
  EXPECT_EQ(rows_of(letter_render_bitmap(letter, row.list)), (std::vector<std::string>{"#..", "...", ".##"}));

  const PIXELS blank = empty_bitmap(4, 4);  // nothing to take the box from
  letter_set_image_clump(letter, blank, {});
  EXPECT_EQ(letter.box, I2BOX(10, 21, 13, 24));
}

}  // namespace
}  // namespace zenk
