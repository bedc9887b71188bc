/*
 * Draws specks into a scan but not into its cleaned copy, has the thin marks joined, and looks at
 * which ink came back into the copy.
 */
#include "host/scan/thin_marks.h"

#include <gtest/gtest.h>

#include <vector>

#include "host/image/ink_labels.h"

namespace zenk {
namespace {

void fill(CImage& bw, const tagRECT& box) {
  // The leftmost pixel is the highest bit of its byte; right and bottom edges are exclusive.
  for (i32 y = box.top; y < box.bottom; ++y)
    for (i32 x = box.left; x < box.right; ++x) bw.row(y)[x / 8] |= static_cast<u8>(0x80 >> x % 8);
}

// How low the dot reaches at 300 dpi, with such specks around it.
i32 bottom_of_dot(const std::vector<tagRECT>& specks) {
  constexpr tagRECT DOT{40, 40, 45, 45};
  CImage clean;
  EXPECT_TRUE(clean.Create(100, 100, 300, 300, 1));
  fill(clean, DOT);
  CImage scan = clean;
  for (const tagRECT& speck : specks) fill(scan, speck);
  join_thin_marks(scan, clean, 300);
  const std::vector<tagRECT> pieces = INK_LABELS::boxes_of(clean);
  // A speck that came back without touching the dot would make a second piece and give -1, so a
  // lower bottom proves a joined tail.
  return pieces.size() == 1 ? pieces.front().bottom : -1;
}

TEST(ThinMarks, AreTailsBelowADot) {
  EXPECT_EQ(bottom_of_dot({}), 45);
  EXPECT_EQ(bottom_of_dot({{43, 47, 44, 48}}), 48);
  // The tail may be broken twice: gaps of 1 and 2 pixels lead down to 51.
  EXPECT_EQ(bottom_of_dot({{44, 46, 45, 48}, {42, 50, 43, 51}}), 51);
  EXPECT_EQ(bottom_of_dot({{43, 52, 44, 53}}), 45);  // too far off
  EXPECT_EQ(bottom_of_dot({{50, 47, 51, 48}}), 45);  // beside it
  EXPECT_EQ(bottom_of_dot({{43, 37, 44, 38}}), 45);  // above
}

TEST(ThinMarks, AreDashesInARowBetweenLetters) {
  for (const bool has_letters : {true, false}) {
    CImage clean;
    ASSERT_TRUE(clean.Create(200, 100, 300, 300, 1));
    if (has_letters) fill(clean, {40, 30, 46, 60}), fill(clean, {76, 30, 82, 60});
    CImage scan = clean;
    // Three dashes of 3 pixels with gaps of 3, at heights 45, 46 and 45. Between letters they
    // become one piece, three with the letters; without letters nothing comes back.
    for (i32 x = 52; x < 70; x += 6) fill(scan, {x, 45 + x % 4 / 2, x + 3, 46 + x % 4 / 2});
    join_thin_marks(scan, clean, 300);
    EXPECT_EQ(INK_LABELS::boxes_of(clean).size(), has_letters ? 3u : 0u);
  }
}

}  // namespace
}  // namespace zenk
