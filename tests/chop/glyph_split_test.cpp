// Glyphs of two characters are split between them, and records that contradict themselves are refused.
#include "Engine/chop/glyph_split.h"

#include <gtest/gtest.h>

#include "Engine/chop/column_chopper.h"
#include "tests/chop/touching_clumps.h"

namespace zenk {
namespace {

// The two touching letters as a record, with a word of paper on both sides.
struct PAIR_GLYPH {
  // The record points into these words. A copied record shares them, so this object has to outlive
  // the copies that the tests make.
  std::vector<u32> words;
  GLYPH_RECORD record;

  explicit PAIR_GLYPH(const drawn::TouchingText& text) {
    tagRECT box = text.letters[0].box;
    const tagRECT& second = text.letters[1].box;
    box = {std::min(box.left, second.left), std::min(box.top, second.top), std::max(box.right, second.right),
           std::max(box.bottom, second.bottom)};
    // Enough words for the box, and one more on each side. A box 40 wide takes 2 + 2 words, 128
    // bits: 32 on the left, 40 of letters and 56 on the right. The right pad thus lies between 32
    // and 63.
    const i32 row_words = (box.width() + 31) / 32 + 2;
    record.width = clamp_i16(box.width()), record.height = clamp_i16(box.height());
    record.left_pad = 32, record.top_pad = record.bottom_pad = 1;
    record.right_pad = static_cast<u8>(row_words * 32 - 32 - box.width());
    words.resize(static_cast<std::size_t>(row_words * (box.height() + 2)));
    // Row 0 of the box goes to row 1 of the record, below the blank one. The highest bit of a word
    // is its leftmost pixel: x = 33 falls into the third word of the row, as 0x40000000.
    for (i32 y = 0; y < box.height(); ++y)
      for (i32 x = 0; x < box.width(); ++x)
        if (text.image.GetPixel(box.left + x, box.top + y))
          words[(y + 1) * row_words + (x + 32) / 32] |= 0x80000000u >> x % 32;
    // Taken after the resize, which may move the words.
    record.rows = words.data();
    record.size = static_cast<u32>(words.size() * 4);
    left = box.left;
  }
  i32 left = 0;
};

TEST(GlyphSplit, FindsThePlaceBetweenTwoCharacters) {
  for (const char* word : {"nn", "ou", "xo"}) {
    const drawn::TouchingText text = drawn::touching_word(word);
    const PAIR_GLYPH glyph(text);
    // Cuts are given in columns of the record's box, so the contact is moved from the page to the
    // same origin.
    const f64 truth = text.joints.front().contacts.front().x - glyph.left;
    i32 found = 0, near = 0;
    for (u8 strategy = 0; strategy < SPLIT_STRATEGIES; ++strategy) {
      i32 cut[4], again[4];
      // A strategy may find nothing for a word. It is passed over here, and the counts below
      // demand that at least two find a cut and one comes near.
      if (split_glyph(glyph.record, 2, strategy, cut) != 1) continue;
      ++found;
      // Compares the middle of the cut: cut[0] = 18 and cut[2] = 4 give 21, which is near for a
      // contact from 18 to 24.
      near += std::abs(cut[0] + cut[2] / 2.0 + 1 - truth) <= 3;
      EXPECT_EQ(split_glyph(glyph.record, 2, strategy, again), 1);
      EXPECT_TRUE(std::equal(cut, cut + 4, again));
    }
    EXPECT_GE(found, 2) << word;
    EXPECT_GE(near, 1) << word;
  }
}

TEST(GlyphSplit, RefusesRecordsThatContradictThemselves) {
  const PAIR_GLYPH glyph(drawn::touching_word("nn"));
  // True only if all strategies answer -1. The untouched record is tried first, to show that the
  // refusals come from what was spoilt.
  const auto refused = [&](auto&& spoil, i32 characters = 2) {
    GLYPH_RECORD record = glyph.record;
    spoil(record);
    i32 cut[4];
    for (u8 strategy = 0; strategy < SPLIT_STRATEGIES; ++strategy)
      if (split_glyph(record, characters, strategy, cut) != -1) return false;
    return true;
  };
  EXPECT_FALSE(refused([](GLYPH_RECORD&) {}));
  EXPECT_TRUE(refused([](GLYPH_RECORD&) {}, 0));
  EXPECT_TRUE(refused([](GLYPH_RECORD& r) { r.width = 0; }));
  EXPECT_TRUE(refused([](GLYPH_RECORD& r) { r.height = -4; }));
  EXPECT_TRUE(refused([](GLYPH_RECORD& r) { r.rows = nullptr; }));
  // The pads and the width no longer add up to whole words.
  EXPECT_TRUE(refused([](GLYPH_RECORD& r) { ++r.right_pad; }));
  // One word less than the rows take up.
  EXPECT_TRUE(refused([](GLYPH_RECORD& r) { r.size -= 4; }));
}

}  // namespace
}  // namespace zenk
