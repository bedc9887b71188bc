/*
 * Checks what merge_fragments joins and what it leaves apart, by the number of clumps left in the
 * region. Hand-placed boxes, each a clump with one outline, try single rules close to their
 * limits. Drawn pages show how often merging goes wrong over many letters, and drawn combs show
 * that two halves side by side join when they have many strokes. The clump list is changed in
 * place, so a page is built anew for each call.
 */
#include "Engine/pparse/neighbours/fragment_merging.h"

#include <gtest/gtest.h>

#include <string_view>

#include "Core/ocrclass/records/letter.h"
#include "Engine/pparse/clumps/clump_classify.h"
#include "Engine/pparse/records/decomp_flags.h"
#include "drawn/sample_pages.h"
#include "tests/core/boxed_clumps.h"
#include "tests/pparse/drawn_clumps.h"

namespace zenk {
namespace {

struct MergeCase {
  const char* name;
  std::vector<I2BOX> boxes;
  std::size_t left;  // clumps afterwards
  u32 flags = DECOMP_WHOLE_LETTERS;
};

// The frame is a piece too: a count of 10 gives eleven boxes that become one clump, 11 gives
// twelve that stay twelve. Pieces step by 3, so the eleventh ends at 134, still inside the frame's
// 140.
std::vector<I2BOX> pieces_in_frame(i32 count) {
  std::vector<I2BOX> boxes{{100, 100, 140, 140}};
  for (i32 i = 0; i < count; ++i) boxes.push_back({102 + 3 * i, 110, 104 + 3 * i, 112});
  return boxes;
}

// A heap of 60 x 60 pixels, more than common letters have, that fills less than half of its box.
std::vector<I2BOX> large_heap(std::vector<I2BOX> around) {
  // The strokes overlap on rows 510 to 512 and cover 720 + 600 - 24 = 1296 of 3600 pixels.
  std::vector<I2BOX> boxes{{500, 500, 560, 512}, {500, 510, 512, 560}};
  boxes.insert(boxes.end(), around.begin(), around.end());
  return boxes;
}

TEST(FragmentMerging, PiecesOfALetterBecomeOneClump) {
  // Some cases are pairs that differ in one measure: a stroke 5 pixels wide joins its letter, one
  // 4 wide does not; two strokes join between neighbours that are both 16 wide, but not if the
  // right one is 24. Flags given in a case replace the default, they do not add to it.
  const MergeCase cases[] = {
      {"ten pieces inside", pieces_in_frame(10), 1},
      {"eleven are no letter", pieces_in_frame(11), 12},
      {"specks do not join", {{100, 100, 103, 103}, {104, 100, 107, 103}}, 2},
      {"a large heap among letters of its size",
       large_heap({{570, 500, 600, 560}, {460, 500, 490, 560}, {440, 500, 450, 510}}), 4},
      {"among smaller ones", large_heap({{570, 500, 580, 510}, {460, 500, 470, 510}, {440, 500, 450, 510}}), 5},
      {"a stroke beside the rest of its letter", {{100, 102, 105, 122}, {107, 100, 117, 124}}, 1},
      {"a thin one", {{100, 102, 104, 122}, {106, 100, 116, 124}}, 2},
      {"a stroke above the rest", {{102, 100, 122, 105}, {100, 107, 124, 117}}, 1, DECOMP_VERTICAL},
      {"only where text may run downwards", {{102, 100, 122, 105}, {100, 107, 124, 117}}, 2},
      {"two strokes between like letters",
       {{100, 100, 116, 116}, {118, 100, 132, 105}, {118, 111, 132, 116}, {134, 100, 150, 116}},
       3},
      {"between letters of two sizes",
       {{100, 100, 116, 116}, {118, 100, 132, 105}, {118, 111, 132, 116}, {134, 100, 158, 116}},
       4},
  };
  for (const MergeCase& c : cases) {
    BOXED_CLUMPS page(c.boxes);
    classify_clumps(page.region.clumps, {});
    merge_fragments(page.region.box, page.region.clumps, 300, c.flags);
    EXPECT_EQ(page.region.clumps.size(), static_cast<int>(c.left)) << c.name;
    // Merging must neither lose nor double an outline, and the boxes of a clump and of its first
    // letter must grow with the outlines it takes in.
    std::size_t outlines = 0;
    for (const CLUMP* clump : page.region.clumps) {
      outlines += clump->outlines.size();
      I2BOX box;
      for (const POLY_STEP* outline : clump->outlines) box |= outline->box;
      EXPECT_EQ(clump->box, box) << c.name;
      EXPECT_EQ(clump->letters.front()->box, box) << c.name;
    }
    EXPECT_EQ(outlines, c.boxes.size()) << c.name;
  }
}

// What became of a drawn page's letters. Those that consist of several parts by nature do not count.
struct LetterCounts {
  i32 whole = 0, broken = 0, joined = 0;

  // A letter swallowed by a larger clump has no piece inside its box, so it adds to joined but to
  // neither whole nor broken. A clump that juts out of the box without covering it counts nowhere.
  LetterCounts(const drawn::Drawing& drawing, const DLIST<CLUMP>& clumps) {
    constexpr std::u32string_view OF_PARTS = U"ij!?:;=%\"";
    for (const drawn::Letter& letter : drawing.letters) {
      if (OF_PARTS.find(letter.character) != OF_PARTS.npos) continue;
      const I2BOX box = to_box(letter.box);
      i32 pieces = 0;
      bool with_others = false;
      for (const CLUMP* clump : clumps) {
        const bool inside = box.contains(clump->box);
        pieces += inside;
        with_others |= !inside && clump->box.contains(box);
      }
      whole += pieces == 1, broken += pieces > 1, joined += with_others;
    }
  }
};

TEST(FragmentMerging, BrokenLettersAreMendedAndOthersStayApart) {
  const struct {
    i32 dpi;
    f64 darkness;
    f64 most_broken, most_joined;  // shares
  } cases[] = {{150, 0.5, 0.08, 0.03}, {300, 0.5, 0.003, 0.01}, {300, 0.2, 0.02, 0.01}};
  for (const auto& c : cases) {
    drawn::Drawing drawing = drawn::draw(drawn::columns_page(1), {.dpi = c.dpi, .darkness = c.darkness});
    for (const u32 flags : {DECOMP_WHOLE_LETTERS, DECOMP_EAST_ASIAN}) {
      SCOPED_TRACE(testing::Message() << c.dpi << " dpi, darkness " << c.darkness << ", flags " << flags);
      DRAWN_CLUMPS page(drawing);
      merge_fragments(page.region.box, page.region.clumps, c.dpi, flags);
      const LetterCounts letters(drawing, page.region.clumps);
      // The limit is a share of the whole letters: at 0.08, 1000 whole ones allow fewer than 80
      // broken. A page without whole letters fails, as 0 is not less than 0.
      EXPECT_LT(letters.broken, letters.whole * c.most_broken);
      EXPECT_LT(letters.joined, letters.whole * c.most_joined);
    }
  }
}

// Two rows of characters that consist of two combs each, the second one a bit higher.
CImage rows_of_combs(i32 teeth) {
  constexpr i32 SIZE = 40, PITCH = 46, GAP = 2, COUNT = 10, STROKE = 2;
  CImage image;
  image.Create(PITCH * COUNT + SIZE, 5 * SIZE, 1);
  image.x_res = image.y_res = 300;
  const auto fill = [&image](i32 left, i32 top, i32 width, i32 height) {
    for (i32 y = top; y < top + height; ++y)
      for (i32 x = left; x < left + width; ++x) image.row(y)[x / 8] |= static_cast<u8>(0x80 >> x % 8);
  };
  for (const i32 top : {SIZE, 3 * SIZE})
    for (i32 i = 0; i < 2 * COUNT; ++i) {
      // An even i and the one after it form a character. For i = 3, the right half of the second,
      // left is 20 + 46 + 21 = 87. Halves are 19 wide, so they stand 2 pixels apart and characters
      // 6.
      const i32 left = SIZE / 2 + i / 2 * PITCH + i % 2 * (SIZE + GAP) / 2, height = SIZE + i % 2;
      fill(left, top, STROKE, height);
      // The first tooth lies at the top and the last ends flush with the foot. There must be at
      // least 2, since teeth - 1 is the divisor.
      for (i32 tooth = 0; tooth < teeth; ++tooth)
        fill(left, top + tooth * (height - STROKE) / (teeth - 1), (SIZE - GAP) / 2, STROKE);
    }
  return image;
}

// Where characters have many strokes, two parts beside each other are one. Letters would stand like that.
TEST(FragmentMerging, TellsCharactersFromLetters) {
  for (const i32 teeth : {2, 8}) {
    drawn::Drawing drawing;
    drawing.bw = rows_of_combs(teeth);
    DRAWN_CLUMPS page(drawing);
    ASSERT_EQ(page.region.clumps.size(), 40);
    merge_fragments(page.region.box, page.region.clumps, 300, DECOMP_EAST_ASIAN);
    EXPECT_EQ(page.region.clumps.size(), teeth == 2 ? 40 : 20) << teeth;
  }
}

}  // namespace
}  // namespace zenk
