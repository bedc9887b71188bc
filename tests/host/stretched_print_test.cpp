// Lines of blocks in place of letters, as a printer of receipts sets them.
#include "host/scan/stretched_print.h"

#include <gtest/gtest.h>

#include <algorithm>

#include "host/image/ink_labels.h"
#include "host/page/page.h"

namespace zenk {
namespace {

// Blocks of 12 by 20 pixels with gaps of 4 between them; print() scales the gaps along with the
// widths.
constexpr i32 LETTERS = 8, PITCH = 16, WIDTH = 12, HEIGHT = 20, LEFT = 100;

// The ink stays as drawn, while the page gets clones of it, so a test can compare the page's image
// with the untouched drawing.
struct StretchedPrint : testing::Test {
  CPage page;
  CImage ink;

  void SetUp() override { ASSERT_TRUE(ink.Create(800, 800, 1)); }
  // Its letters are so many times as wide and high as others.
  void print(i32 top, i32 wide, i32 high) {
    for (i32 i = 0; i < LETTERS; ++i) {
      const i32 left = LEFT + i * wide * PITCH;
      const tagRECT letter{left, top, left + wide * WIDTH, top + high * HEIGHT};
      ink.SetRect(&letter);
    }
  }
  void attach() {
    for (const int index : {IMAGE_PREPROCESSED, IMAGE_PAGE_PARSE, IMAGE_OCR}) page.Attach(index, ink.Clone());
  }
  // The first letter whose top lies there or below.
  tagRECT letter_from(i32 top) const {
    // Each block is one connected piece of ink, so the boxes of the pieces are the letters. At
    // least one must lie at or below the given top, since the smallest is read without a check.
    std::vector<tagRECT> boxes = INK_LABELS::boxes_of(*page.GetImage(IMAGE_OCR));
    std::erase_if(boxes, [top](const tagRECT& box) { return box.top < top; });
    return *std::ranges::min_element(boxes, {}, [](const tagRECT& box) { return std::pair(box.top, box.left); });
  }
};

TEST_F(StretchedPrint, HasTheShapeOfOtherLettersWhileItIsRead) {
  constexpr i32 WIDE = 50, TALL = 650;
  print(WIDE, 2, 1), print(TALL, 1, 2);
  // Thirteen rows of plain letters set the shape that the two stretched lines are measured
  // against.
  for (i32 top = 100; top < 600; top += 40) print(top, 1, 1);
  attach();
  CZone zone;
  tagRECT title;
  {
    // The line is narrowed only while this object lives; the inner block ends its life before the
    // checks of what is put back.
    const STRETCHED_PRINT print(page);
    title = letter_from(WIDE);
    // The wide line spans 100 to 348. Halved about its middle, 224, it spans 162 to 286, so its
    // first letter runs from 162 to 174.
    EXPECT_EQ(title, (tagRECT{LEFT + LETTERS * PITCH / 2 - 2, WIDE, LEFT + LETTERS * PITCH / 2 + 10, WIDE + HEIGHT}));
    // The tall line, 650 to 690, shrinks about its middle in the same way, to 660 to 680.
    EXPECT_EQ(letter_from(TALL), (tagRECT{LEFT, TALL + HEIGHT / 2, LEFT + WIDTH, TALL + 3 * HEIGHT / 2}));
    EXPECT_EQ(letter_from(100), (tagRECT{LEFT, 100, LEFT + WIDTH, 100 + HEIGHT}));
    // Zone and letter are entered in the narrowed positions, as a reader would find them.
    zone.AddRect(title.left, title.top, title.left + LETTERS * PITCH, title.bottom);
    ASSERT_TRUE(page.InsertOCRZone(0, zone));
    LETTER letter;
    letter.left = static_cast<u16>(title.left), letter.top = WIDE, letter.width = WIDTH, letter.height = HEIGHT;
    page.GetLetters().AddLetter(&letter);
  }
  EXPECT_TRUE(std::equal(ink.data, ink.data + ink.height * ink.stride, page.GetImage(IMAGE_OCR)->data));
  // The letter goes back to the full width with the image: 162 to 174 becomes 100 to 124. The
  // zone's left edge moves from 162 to 100 likewise.
  EXPECT_EQ(rect_of(*page.GetLetters().Last()), (tagRECT{LEFT, WIDE, LEFT + 2 * WIDTH, WIDE + HEIGHT}));
  EXPECT_EQ(page.OCRZone(0).rect.left, LEFT);
}

// A heading in a larger type keeps its shape.
TEST_F(StretchedPrint, IsNoLargerPrint) {
  // Doubled both ways, the letters keep their proportions, so the image must stay unchanged even
  // while the object lives.
  print(50, 2, 2);
  for (i32 top = 100; top < 600; top += 40) print(top, 1, 1);
  attach();
  const STRETCHED_PRINT print(page);
  EXPECT_TRUE(std::equal(ink.data, ink.data + ink.height * ink.stride, page.GetImage(IMAGE_OCR)->data));
}

}  // namespace
}  // namespace zenk
