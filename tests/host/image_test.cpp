// Images: pieces at any bit offset, scaling, turning, and the way to files and back.
#include "host/image/image.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cstdio>
#include <functional>
#include <random>
#include <string>

#include "host/image/leptonica_bridge.h"
#include "tests/temporary_folder.h"

namespace zenk {
namespace {

// The two resolutions differ so that a quarter turn can be seen to swap them. A fixed seed gives
// the same image in each run, and another seed gives one to tell apart from it.
CImage random_image(i32 w, i32 h, i32 bpp, unsigned seed = 1) {
  CImage image;
  EXPECT_TRUE(image.Create(w, h, 200, 300, bpp));
  std::mt19937 random(seed);
  for (i32 y = 0; y < h; ++y)
    for (i32 x = 0; x < w; ++x) {
      if (bpp == 1 && random() % 2) image.row(y)[x / 8] |= static_cast<u8>(0x80 >> x % 8);
      for (i32 c = 0; c < bpp / 8; ++c) image.row(y)[x * bpp / 8 + c] = static_cast<u8>(random());
    }
  return image;
}

// The image has this size, `pixel` says what stands where, and the spare bits of its rows are 0.
void expect_pixels(const CImage& image, i32 w, i32 h, const std::function<u32(i32, i32)>& pixel) {
  // A wrong size ends this helper before it reads pixels that may not exist, though the calling
  // test goes on.
  ASSERT_EQ(image.width, w);
  ASSERT_EQ(image.height, h);
  int wrong = 0;
  for (i32 y = 0; y < h; ++y) {
    for (i32 x = 0; x < w; ++x) wrong += image.GetPixel(x, y) != pixel(x, y);
    // In a row of 203 pixels the last byte holds three, and the mask 0xff >> 3 = 0x1f covers the
    // five spare bits.
    if (image.bpp == 1 && w % 8) wrong += (image.row(y)[w / 8] & (0xff >> w % 8)) != 0;
  }
  EXPECT_EQ(wrong, 0);
}

TEST(ImageTest, PiecesMoveBetweenAnyOffsets) {
  for (const i32 bpp : {1, 8, 24}) {
    const CImage source = random_image(203, 9, bpp);
    // The areas start on and off byte borders. The last two reach beyond the source: {199, 2, 900,
    // 99} is cut to 4 x 7 pixels and {-5, -5, 1, 1} to a single one.
    for (const tagRECT& area :
         {tagRECT{0, 0, 203, 9}, {3, 1, 130, 5}, {64, 0, 128, 2}, {199, 2, 900, 99}, {-5, -5, 1, 1}}) {
      const tagRECT cut = intersection(area, source.bounds());
      CImage part;
      ASSERT_TRUE(source.GetImageArea(part, &area, nullptr, 0));
      expect_pixels(part, cut.width(), cut.height(),
                    [&](i32 x, i32 y) { return source.GetPixel(cut.left + x, cut.top + y); });
      CImage through_pix;
      // The same area, taken through Leptonica's format and back, must equal the piece cut
      // directly.
      ASSERT_TRUE(from_pix(to_pix(source, &area).get(), through_pix));
      expect_pixels(through_pix, cut.width(), cut.height(), [&](i32 x, i32 y) { return part.GetPixel(x, y); });
      // At -2 the piece loses its left edge, and at 77 the wide ones run over the right edge of
      // the target. What lies around the piece must stay as it was.
      for (const i16 at : {-2, 0, 5, 77}) {
        const CImage before = random_image(150, 12, bpp, 2);
        CImage target = before;
        target.CopyRect(source, &area, {at, 4});
        // The target point belongs to the corner of the area as asked for, not as cut. The area
        // {-5, -5, 1, 1} copied to (5, 4) therefore puts its one real pixel at (10, 9).
        const tagRECT to{at + cut.left - area.left, 4 + cut.top - area.top, at + cut.right - area.left,
                         4 + cut.bottom - area.top};
        expect_pixels(target, 150, 12, [&](i32 x, i32 y) {
          const bool inside = x >= to.left && x < to.right && y >= to.top && y < to.bottom;
          return inside ? source.GetPixel(x - at + area.left, y - 4 + area.top) : before.GetPixel(x, y);
        });
      }
    }
  }
}

TEST(ImageTest, BorrowedRowsAreNotTouchedBeyondTheirPixels) {
  // A row is 5 bytes long, but 19 pixels fill only two bytes and three bits. Setting these three
  // in 0x55 gives 0xf5, and the other bits and the last two bytes belong to the owner of the
  // memory.
  std::vector<u8> bytes(3 * 5, 0x55);
  CImage image;
  image.Attach(bytes.data(), 19, 3, 5, 1, 300, 300);
  image.SetRect(nullptr);
  EXPECT_EQ(bytes,
            (std::vector<u8>{255, 255, 0xf5, 0x55, 0x55, 255, 255, 0xf5, 0x55, 0x55, 255, 255, 0xf5, 0x55, 0x55}));
  // Pixels 7 and 8 of the second row lie on both sides of a byte border: the last bit of one byte
  // and the first of the next.
  const tagRECT middle{7, 1, 9, 2};
  image.InvertRect(&middle);
  EXPECT_EQ(bytes[5], 0xfe);
  EXPECT_EQ(bytes[6], 0x7f);
  // The borrowed rows have foreign bits behind their pixels, but a copy has rows of its own, whose
  // spare bits must be 0.
  const CImage copy = image;
  expect_pixels(copy, 19, 3, [&](i32 x, i32 y) { return image.GetPixel(x, y); });
}

TEST(ImageTest, StretchKeepsLosesOrMixesInk) {
  const CImage ink = random_image(301, 40, 1), grey = random_image(301, 40, 8);
  for (const tagSIZE size : {tagSIZE{100, 13}, {37, 40}, {301, 7}}) {
    // Pixels of the source cell that belongs to a target pixel, gathered by `join`.
    const auto gather = [&](const CImage& source, i32 x, i32 y, u32 first, auto join) {
      // Cells are cut by whole-number division, so their sizes vary: from 301 to 100 columns, the
      // first takes columns 0 to 2 and the last 297 to 300.
      for (i32 v = y * 40 / size.cy; v < (y + 1) * 40 / size.cy; ++v)
        for (i32 u = x * 301 / size.cx; u < (x + 1) * 301 / size.cx; ++u) first = join(first, source.GetPixel(u, v));
      return first;
    };
    const auto darkest = [](u32 a, u32 b) { return std::min(a, b); };
    const auto lightest = [](u32 a, u32 b) { return std::max(a, b); };
    CImage out;
    // Mode 0 takes the first pixel of each cell and ignores the rest.
    ASSERT_TRUE(ink.GetImageArea(out, nullptr, &size, 0));
    expect_pixels(out, size.cx, size.cy,
                  [&](i32 x, i32 y) { return ink.GetPixel(x * 301 / size.cx, y * 40 / size.cy); });
    // Mode 1 keeps ink: one inked pixel is enough. Ink is 1 here but dark, thus low, in grey
    // images, so the same mode takes the greatest value here and the least there.
    ASSERT_TRUE(ink.GetImageArea(out, nullptr, &size, 1));
    expect_pixels(out, size.cx, size.cy, [&](i32 x, i32 y) { return gather(ink, x, y, 0, lightest); });
    // Mode 2 loses ink: a target pixel is inked only if its whole cell is.
    ASSERT_TRUE(ink.GetImageArea(out, nullptr, &size, 2));
    expect_pixels(out, size.cx, size.cy, [&](i32 x, i32 y) { return gather(ink, x, y, 1, darkest); });
    ASSERT_TRUE(grey.GetImageArea(out, nullptr, &size, 1));
    expect_pixels(out, size.cx, size.cy, [&](i32 x, i32 y) { return gather(grey, x, y, 255, darkest); });
    ASSERT_TRUE(grey.GetImageArea(out, nullptr, &size, 2));
    expect_pixels(out, size.cx, size.cy, [&](i32 x, i32 y) { return gather(grey, x, y, 0, lightest); });
  }
  CImage out;
  CImage ramp;
  ASSERT_TRUE(ramp.Create(4, 2, 8));
  for (i32 x = 0; x < 4; ++x) ramp.row(0)[x] = ramp.row(1)[x] = static_cast<u8>(60 * x);
  const tagSIZE smaller{3, 1}, larger{8, 2};
  // Mode 3 weighs pixels by the share that is covered. Each target pixel spans 4/3 of a source
  // pixel, so the first is (0 + 60 / 3) / (4 / 3) = 15.
  ASSERT_TRUE(ramp.GetImageArea(out, nullptr, &smaller, 3));  // each takes a third of its neighbour
  expect_pixels(out, 3, 1, [](i32 x, i32) { return 15 + 75 * x; });
  // When growing, greys are mixed between the middles of pixels: target pixel 1 lies at 0.25 and
  // gets 15. Beyond the outer middles the edge value is repeated, hence the clamp.
  ASSERT_TRUE(ramp.GetImageArea(out, nullptr, &larger, 3));
  expect_pixels(out, 8, 2, [](i32 x, i32) { return std::clamp(30 * x - 15, 0, 180); });
  ASSERT_TRUE(ink.GetImageArea(out, nullptr, nullptr, 3));  // grey even at its own size
  expect_pixels(out, 301, 40, [&](i32 x, i32 y) { return ink.GetPixel(x, y) ? 0 : 255; });

  const tagRECT outside{500, 0, 600, 10};
  EXPECT_FALSE(ink.GetImageArea(out, &outside, nullptr, 0));
  EXPECT_EQ(GetImgErrorCode(), ERR_NO_IMAGE);
  EXPECT_EQ(out.width, 301);  // untouched
  const tagSIZE huge{40000, 1};
  EXPECT_FALSE(ink.GetImageArea(out, nullptr, &huge, 0));
  EXPECT_EQ(GetImgErrorCode(), ERR_IMAGE_SIZE);
}

// Code 2 is a quarter turn clockwise, 3 a half turn and 4 a quarter turn anticlockwise. For code 2
// the lower left pixel of the source, (0, 44), comes to the top left.
TEST(ImageTest, TurnsFollowThePagesRotationCodes) {
  for (const i32 bpp : {1, 8, 24}) {
    const CImage source = random_image(77, 45, bpp);
    CImage out;
    ASSERT_TRUE(source.RotateImageArea(out, nullptr, 2));
    // The resolutions change places along with the sides.
    EXPECT_EQ(out.x_res, 300);
    expect_pixels(out, 45, 77, [&](i32 x, i32 y) { return source.GetPixel(y, 44 - x); });
    ASSERT_TRUE(source.RotateImageArea(out, nullptr, 3));
    expect_pixels(out, 77, 45, [&](i32 x, i32 y) { return source.GetPixel(76 - x, 44 - y); });
    const tagRECT area{5, 3, 70, 40};
    ASSERT_TRUE(source.RotateImageArea(out, &area, 4));
    expect_pixels(out, 37, 65, [&](i32 x, i32 y) { return source.GetPixel(69 - y, 3 + x); });
  }
}

TEST(ImageTest, PastingInkIntoGreyWritesBothValues) {
  const CImage ink = random_image(30, 20, 1);
  CImage copy = ink;
  PIXELS grey;
  ASSERT_TRUE(grey.allocate(25, 10, 8, 300, 300));
  // Three columns fall off at the left, so column 0 shows column 3 of the ink. Row 1 lies above
  // the piece and stays 0. Ink becomes 255 here, whereas stretching to grey makes it 0.
  grey.paste_in(PIXELS(copy), -3, 2);
  for (i32 x = 0; x < 25; ++x) {
    EXPECT_EQ(*grey.image_data(x, 1), 0);
    EXPECT_EQ(*grey.image_data(x, 2), ink.GetPixel(x + 3, 0) ? 255 : 0);
  }
  // Here 3 is a quarter turn anticlockwise, unlike the 3 of RotateImageArea: row 2 becomes column
  // 2 and is read from the bottom up.
  grey.rotate(3);
  EXPECT_EQ(grey.y_size(), 25);
  for (i32 x = 0; x < 25; ++x) EXPECT_EQ(*grey.image_data(2, 24 - x), ink.GetPixel(x + 3, 0) ? 255 : 0);
}

TEST(ImageTest, SavedPagesComeBackFromTheirFile) {
  const TEMPORARY_FOLDER folder;
  const std::string path = folder.file("pages.tif");
  const CImage ink = random_image(101, 30, 1), colour = random_image(50, 40, 24);
  CImage indexed = random_image(40, 20, 8);
  u8 palette[768];
  for (int i = 0; i < 768; ++i) palette[i] = static_cast<u8>(i * 7);
  indexed.SetPalette(palette);
  // The first call begins the file, and the next two add their pages behind it.
  ASSERT_EQ(ink.Save(path.c_str()), 0);
  ASSERT_EQ(colour.Save(path.c_str(), 0, true), 0);
  ASSERT_EQ(indexed.Save(path.c_str(), 0, true), 0);
  for (const int page : {0, 1, 2}) {
    PIX* pix = pixReadTiff(path.c_str(), page);
    ASSERT_TRUE(pix);
    EXPECT_EQ(pixGetXRes(pix), 200);
    l_uint32 value = 0;
    int wrong = 0;
    // An extent of 40 x 20 is what the three pages have in common.
    for (i32 y = 0; y < 20; ++y)
      for (i32 x = 0; x < 40; ++x) {
        pixGetPixel(pix, x, y, &value);
        if (page == 0) wrong += value != ink.GetPixel(x, y);
        // Leptonica keeps red in the highest byte of a pixel and GetPixel in the lowest, so the
        // bytes are reversed before comparing.
        if (page == 1) wrong += __builtin_bswap32(value) != colour.GetPixel(x, y);
        if (page == 2) {
          l_int32 r = 0, g = 0, b = 0;
          // Colours are compared rather than indices, by way of the colour map that came back with
          // the page.
          pixcmapGetColor(pixGetColormap(pix), static_cast<l_int32>(value), &r, &g, &b);
          const u8* wanted = palette + 3 * indexed.GetPixel(x, y);
          wrong += r != wanted[0] || g != wanted[1] || b != wanted[2];
        }
      }
    EXPECT_EQ(wrong, 0) << "page " << page;
    pixDestroy(&pix);
  }
  std::remove(path.c_str());
  EXPECT_NE(ink.Save("/no such folder/x.tif"), 0);
}

}  // namespace
}  // namespace zenk
