// Dark bands, and light letters that run into their edges.
#include <gtest/gtest.h>

#include "host/image/image_ops.h"

namespace zenk {
namespace {

// Draws one wide dark bar on a small page of one bit per pixel, cuts light shapes out of it, and
// checks what CloseDarkBands fills in and what it leaves alone. The tests start from the same page
// and differ in what they cut or add.
constexpr tagRECT BAND{100, 100, 900, 160};

CImage page_with_band() {
  CImage bw;
  EXPECT_TRUE(bw.Create(1000, 300, 300, 300, 1));
  bw.SetRect(&BAND);
  return bw;
}

// Ink in either of two rows will do, so an edge closed one pixel higher passes too.
bool is_row_dark(const CImage& bw, const tagRECT& part) {
  for (i32 x = part.left; x < part.right; ++x)
    if (!bw.GetPixel(x, part.top) && !bw.GetPixel(x, part.top - 1)) return false;
  return true;
}

TEST(DarkBandsTest, EdgesAreClosedWhereLettersRunIntoThem) {
  CImage bw = page_with_band();
  const tagRECT above{200, 100, 230, 140}, below{260, 120, 270, 160};
  bw.ClearRect(&above), bw.ClearRect(&below);
  ASSERT_EQ(CloseDarkBands(bw), ERR_OK);
  EXPECT_TRUE(is_row_dark(bw, above));
  EXPECT_TRUE(is_row_dark(bw, {below.left, below.bottom, below.right, below.bottom + 1}));
  EXPECT_FALSE(bw.GetPixel(215, 110)) << "the letter stays light";
}

TEST(DarkBandsTest, LightRulesAndDarkLettersStay) {
  CImage bw = page_with_band();
  const tagRECT rule{500, 100, 504, 160};
  bw.ClearRect(&rule);
  // A row of heavy letters "U", which touch.
  for (i32 x = 100; x < 900; x += 80) {
    // Neighbours share their sides and make a bar 800 wide, with bays 24 wide open at the top.
    const tagRECT letter{x, 200, x + 80, 280}, bay{x + 28, 200, x + 52, 260};
    bw.SetRect(&letter), bw.ClearRect(&bay);
  }
  CImage after = bw;
  ASSERT_EQ(CloseDarkBands(after), ERR_OK);
  ASSERT_EQ(XorImgs(after, bw), ERR_OK);
  EXPECT_TRUE(IsImgEmpty(after));
}

}  // namespace
}  // namespace zenk
