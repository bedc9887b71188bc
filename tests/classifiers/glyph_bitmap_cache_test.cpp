/*
 * Checks a cache that packs the rows of glyph bitmaps as run lengths, and the histograms taken
 * from those runs. Bitmaps are packed in place where that makes them smaller, and rows() gives the
 * pixels back, or nothing if the packed bytes are damaged. cache_make_room does the packing in
 * small portions across several contexts and tells whether it achieved anything.
 */
#include "Engine/classifiers/csel/glyph_bitmap_cache.h"

#include <gtest/gtest.h>

namespace zenk {
namespace {

constexpr std::size_t ROWS = CACHED_BITMAP::ROWS;

CACHED_BITMAP blank(std::size_t row_bytes) {
  return {.row_bytes = row_bytes, .bytes = std::vector<u8>(ROWS * row_bytes)};
}

TEST(GlyphBitmapCache, PacksAndGivesBack) {
  BITMAP_CACHE_CONTEXT context;
  CACHED_BITMAP letter = blank(8), noise = blank(8);
  for (const std::size_t row : {3, 4, 9}) letter.bytes[row * 8 + 2] = 0x3c;
  for (u8& byte : noise.bytes) byte = 0x55;
  // A blank bitmap of 8 bytes a row shrinks from 256 bytes to 65. One of 2 bytes a row has just 64
  // to begin with, so packing would enlarge it.
  context.bitmaps = {blank(8), letter, noise, blank(2)};
  EXPECT_EQ(cache_pack(context), 2) << "noise and narrow bitmaps would not become smaller";
  const CACHED_BITMAP& empty = context.bitmaps[0];
  EXPECT_EQ(empty.bytes.size(), 65);
  for (std::size_t row = 0; row < ROWS; ++row) EXPECT_EQ(empty.bytes[2 * row], 64);
  EXPECT_EQ(empty.rows(), blank(8).bytes);
  EXPECT_LT(context.bitmaps[1].bytes.size(), 75);
  EXPECT_EQ(context.bitmaps[1].rows(), letter.bytes);
  EXPECT_FALSE(context.bitmaps[2].is_packed);

  RUN_HISTOGRAMS runs(40);
  runs.add(context.bitmaps[1]);
  // 0x3c in the third byte gives 18 pixels of paper, 4 of ink and 42 of paper. With 40 bins, the
  // last one also takes longer runs, such as those 42 and the empty rows of 64.
  EXPECT_EQ(runs.ink[4], 3);
  EXPECT_EQ(runs.paper[18], 3);
  EXPECT_EQ(runs.paper[39], 32) << "29 empty rows and the ends of three";

  CACHED_BITMAP damaged = context.bitmaps[1];
  damaged.bytes[1] = 0xff;
  EXPECT_EQ(damaged.rows(), std::nullopt);
}

TEST(GlyphBitmapCache, PacksEightAtATime) {
  BITMAP_CACHE cache;
  cache[0].bitmaps.assign(10, blank(8));
  cache[0].bitmaps[1].is_in_use = true;
  cache[1].bitmaps.assign(1, blank(8));
  EXPECT_TRUE(cache_make_room(cache, false));
  // Bitmap 1 is in use and is passed over, so the eight packed are 0 and 2 to 8, and the search
  // goes on at 9.
  EXPECT_EQ(cache[0].next, 9);
  EXPECT_FALSE(cache[0].bitmaps[1].is_packed);
  EXPECT_TRUE(cache_make_room(cache, false));
  EXPECT_FALSE(cache_make_room(cache, false));
  EXPECT_TRUE(cache_make_room(cache, true));
}

TEST(GlyphBitmapCache, SummarisesRuns) {
  const std::vector<i32> runs{0, 0, 0, 1, 0, 20, 10};
  EXPECT_TRUE(hist_few_short_runs(runs));
  EXPECT_FALSE(hist_few_short_runs(std::vector<i32>{0, 1, 0, 0, 19}));
  EXPECT_FALSE(hist_few_short_runs({}));
  const RUN_SUMMARY summary = hist_summary(runs);
  EXPECT_EQ(summary.total, 31);
  EXPECT_EQ(summary.most_common, 5);
  // The mean is in tenths and cut off, not rounded: (3 * 1 + 5 * 20 + 6 * 10) / 31 is 5.258, which
  // gives 52.
  EXPECT_EQ(summary.mean, 52);
  EXPECT_EQ(hist_summary(std::vector<i32>(3)).mean, 0);
}

}  // namespace
}  // namespace zenk
