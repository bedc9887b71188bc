/*
 * Checks the labelling of connected ink against two other ways to find the same pieces, contours
 * and Leptonica's seed fill. Random ink is labelled, and the boxes or the redrawn pieces are
 * compared. Pieces hang together over corners as well as sides.
 */
#include "host/image/ink_labels.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <random>
#include <tuple>

#include "host/image/image_ops.h"
#include "host/image/leptonica_bridge.h"

namespace zenk {
namespace {

// Ink enough for pieces that wind around and meet again.
CImage random_ink(i32 width, i32 height, u32 seed, u32 share) {
  CImage image;
  image.Create(width, height, 1);
  std::mt19937 random(seed);
  for (i32 y = 0; y < height; ++y)
    for (i32 x = 0; x < width; ++x)
      if (random() % 100 < share) image.row(y)[x / 8] |= static_cast<u8>(0x80 >> x % 8);
  return image;
}

// The ways list their boxes in different orders, so both lists are sorted by all four sides before
// comparing.
std::vector<tagRECT> in_order(std::vector<tagRECT> boxes) {
  std::ranges::sort(boxes, {}, [](const tagRECT& b) { return std::tuple(b.top, b.left, b.bottom, b.right); });
  return boxes;
}

TEST(InkLabels, FindThePiecesThatContoursGoAround) {
  for (const u32 share : {10, 35, 45, 60}) {
    const CImage ink = random_ink(203, 90, share, share);
    EXPECT_EQ(in_order(INK_LABELS(ink).boxes()), in_order(ImageSegmentation(ink, nullptr))) << share;
    EXPECT_EQ(in_order(INK_LABELS::boxes_of(ink)), in_order(ImageSegmentation(ink, nullptr))) << share;
  }
}

TEST(InkLabels, DrawEachPieceAlone) {
  const CImage ink = random_ink(203, 90, 3, 45);
  const INK_LABELS labels(ink);
  for (u32 piece = 0; piece < labels.piece_limit(); ++piece) {
    // Numbers below the limit need not belong to a piece.
    if (!labels.is_piece(piece)) continue;
    CImage alone;
    ASSERT_TRUE(labels.draw_piece(piece, alone));
    const tagRECT whole{0, 0, labels.box(piece).width(), labels.box(piece).height()};
    // Drawn alone, the piece starts at (0, 0), and a stray pixel of a neighbour within its box
    // would show up as a second box.
    EXPECT_EQ(INK_LABELS::boxes_of(alone), std::vector{whole});  // one piece, from edge to edge
  }
}

TEST(InkLabels, KeepPiecesThatHoldASeed) {
  CImage ink = random_ink(203, 90, 3, 33), kept;
  const CImage seeds = random_ink(203, 90, 4, 2);
  // With the seeds added to the ink, each seed lies on some piece and none is lost.
  OrImgs(ink, seeds);
  const INK_LABELS labels(ink, &seeds);
  ASSERT_TRUE(labels.draw(kept));
  const PixPtr filled(pixSeedfillBinary(nullptr, to_pix(seeds).get(), to_pix(ink).get(), 8));
  // Starts at 0, so a comparison that fails to run counts as a difference.
  l_int32 same = 0;
  pixEqual(to_pix(kept).get(), filled.get(), &same);
  EXPECT_TRUE(same);
  EXPECT_EQ(in_order(labels.boxes()), in_order(ImageSegmentation(kept, nullptr)));
}

}  // namespace
}  // namespace zenk
