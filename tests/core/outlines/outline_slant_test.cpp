/*
 * Draws shapes of known lean, traces them and checks that the slant measures find that lean again,
 * pass over one that is too steep and report nothing for empty input. `leaning` shears an upright
 * shape into a bitmap; `bar` and `ring` build on it, and other tests hand it shapes of their own.
 * A positive lean goes to the right on the way up while y grows downwards, so it equals -dx / dy.
 */
#include "Core/ocrclass/outlines/outline_slant.h"

#include <gtest/gtest.h>

#include <cmath>

#include "tests/core/traced_bitmap.h"

namespace zenk {
namespace {

// BASE leaves room on both sides: a lean of -0.25 moves the top row 0.25 * 47 = 11.75 to the left
// of 30, and at 0.7 the ring still ends short of 90.
constexpr i32 HEIGHT = 48, WIDTH = 90, BASE = 30;

// Draws what `is_inside` says of an upright shape, whose left edge is 0, leaning by `lean` for each row above the last.
template <class SHAPE>
PIXELS leaning(f64 lean, SHAPE&& is_inside) {
  PIXELS bitmap = empty_bitmap(WIDTH, HEIGHT);
  // The shape stays put and the sampled point is moved back by the shift of its row. The bottom
  // row, y 47, has no shift; at a lean of 0.25 the top row has 11.75, so a bar begins there at
  // pixel 42.
  for (i32 y = 0; y < HEIGHT; ++y)
    for (i32 x = 0; x < WIDTH; ++x)
      if (is_inside(x - BASE - lean * (HEIGHT - 1 - y), y)) toggle_pixel(bitmap, x, y);
  return bitmap;
}
PIXELS bar(f64 lean) {
  return leaning(lean, [](f64 x, i32) { return 0 <= x && x < 6; });
}
PIXELS ring(f64 lean) {
  return leaning(lean, [](f64 x, i32 y) {
    // Scales an ellipse 36 wide and 48 high to a unit circle. Keeping what lies between 0.5 and 1
    // gives one outer outline and one hole.
    const f64 distance = std::hypot((x - 18) / 18, (y - HEIGHT / 2.0) / (HEIGHT / 2.0));
    return 0.5 < distance && distance < 1;
  });
}

BAND_SLANT band(int mode) { return {.top = 0, .bottom = HEIGHT, .mode = mode}; }

TEST(OutlineSlant, EveryMeasureFindsTheLean) {
  const struct {
    f64 lean;
    bool counts;  // more than 1 in 2.25 is no lean
  } cases[] = {{0, true}, {0.15, true}, {0.25, true}, {0.35, true}, {-0.25, true}, {0.7, false}};
  for (const auto& c : cases) {
    const TRACED bars(bar(c.lean)), rings(ring(c.lean));
    SLANT_SUM strokes, sides;
    outline_stroke_slant(*bars.outlines.at(0), 0, HEIGHT, 4, strokes);
    outline_curved_side_slant(*rings.outlines.at(0), 0, HEIGHT, true, sides);
    outline_curved_side_slant(*rings.outlines.at(0), 0, HEIGHT, false, sides);
    const SLANT_VECTOR halves = outline_halves_slant(*rings.outlines.at(1));
    // 0.7 is steeper than 1 / 2.25, about 0.44, so the sums stay at zero. The loop has to move on
    // here, as `lean_of` would divide by that zero.
    if (!c.counts) {
      EXPECT_EQ(strokes.dy, 0);
      EXPECT_EQ(halves, SLANT_VECTOR{});
      continue;
    }
    // A bar leaning 0.25 goes 12 to the left over 48 rows down, and 12 / 48 = 0.25. Walked
    // upwards, both signs flip and the quotient is the same.
    const auto lean_of = [](f64 dx, f64 dy) { return -dx / dy; };
    EXPECT_NEAR(lean_of(strokes.dx, strokes.dy), c.lean, 0.05) << c.lean;
    EXPECT_NEAR(lean_of(halves.dx, halves.dy), c.lean, 0.05) << c.lean;
    if (c.lean < 0) continue;
    EXPECT_NEAR(lean_of(sides.dx, sides.dy), c.lean, 0.12) << c.lean;
    for (const int mode : {1, 2, 3, 4}) {
      const auto v = outline_band_slant(*bars.outlines[0], band(mode));
      ASSERT_TRUE(v);
      EXPECT_NEAR(lean_of(v->dx, v->dy), c.lean, 0.05) << c.lean << " mode " << mode;
    }
  }
}

// Its left side is upright and its right one leans, so that whoever mixes them up is found out.
TEST(OutlineSlant, LightLettersLeanLikeDarkOnes) {
  const auto is_inside = [](f64 x, i32 y) { return 4 <= y && y < HEIGHT - 4 && 0 <= x && x < 6 + 0.3 * (HEIGHT - y); };
  const TRACED dark(leaning(0, is_inside));
  const TRACED light(leaning(0, [&](f64 x, i32 y) { return !is_inside(x, y); }));
  // The free rows at top and bottom keep the light letter enclosed by ink, so the block around it
  // is one outline and the letter is a hole, found at index 1 below.
  ASSERT_EQ(light.outlines.size(), 2u);
  for (const int mode : {1, 2, 3, 4})
    EXPECT_EQ(outline_band_slant(*light.outlines[1], band(mode)), outline_band_slant(*dark.outlines[0], band(mode)))
        << mode;
}

// Cut letters begin anywhere.
TEST(OutlineSlant, TheStartOfTheChainDoesNotMatter) {
  // An "h" with serifs, which end the strokes in flat runs.
  const TRACED traced(leaning(0.2, [](f64 x, i32 y) {
    const bool serif = y >= HEIGHT - 3 && ((-3 <= x && x < 9) || (17 <= x && x < 29));
    const bool arch = 18 <= y && y < 24 && 0 <= x && x < 26;
    return serif || arch || (0 <= x && x < 6) || (y >= 18 && 20 <= x && x < 26);
  }));
  const POLY_STEP& letter = *traced.outlines.at(0);
  std::vector<u8> codes(static_cast<std::size_t>(letter.count));
  outline_get_steps(letter, 0, codes);
  SLANT_SUM first;
  outline_stroke_slant(letter, 0, HEIGHT, 4, first);
  // Sums of zero would agree for any start, so there has to be a slant to compare.
  EXPECT_GT(first.dx, 0);
  const auto first_band = outline_band_slant(letter, band(2));
  OUTLINE_WALKER at(letter);
  for (i32 i = 0; i < letter.count; ++i, at.next()) {
    std::vector<u8> turned = codes;
    // The walker stands where step `i` leaves, and turning the codes by `i` puts that step first.
    // Start point and codes must move together, or the chain would describe a displaced outline.
    std::rotate(turned.begin(), turned.begin() + i, turned.end());
    POLY_STEP other;
    outline_set_chain(other, {static_cast<i16>(at.x), static_cast<i16>(at.y)}, turned);
    SLANT_SUM sum;
    outline_stroke_slant(other, 0, HEIGHT, 4, sum);
    EXPECT_EQ(sum.dx, first.dx) << i;
    EXPECT_EQ(sum.dy, first.dy) << i;
    EXPECT_EQ(outline_band_slant(other, band(2)), first_band) << i;
    EXPECT_EQ(outline_halves_slant(other), outline_halves_slant(letter)) << i;
  }
}

TEST(OutlineSlant, WhatGivesNoLean) {
  const TRACED traced(bar(0.25));
  const POLY_STEP& stroke = *traced.outlines.at(0);
  EXPECT_FALSE(outline_band_slant(stroke, band(0)));
  EXPECT_FALSE(outline_band_slant(stroke, {.top = 40, .bottom = 10, .mode = 2}));
  SLANT_SUM sum;
  // Neither a band without rows nor one that starts at 100, below the 48 rows of the bitmap, may
  // add to the sum.
  outline_stroke_slant(stroke, 20, 20, 4, sum);
  outline_curved_side_slant(stroke, 100, 200, true, sum);
  EXPECT_EQ(sum.dy, 0);
  EXPECT_EQ(outline_band_slant(POLY_STEP(), band(2)), std::nullopt);
  EXPECT_EQ(outline_halves_slant(POLY_STEP()), SLANT_VECTOR{});
  // A long run straight down says upright, whatever the ends do.
  BAND_SLANT watched = band(2);
  watched.long_runs = true;
  // The upper 14 rows sit 3 to the right of a straight run of 34. Taken together they lean to the
  // right; with `long_runs` the straight part decides and dx is 0.
  const TRACED bent(leaning(0, [](f64 x, i32 y) {
    const f64 from = y < 14 ? 3 : 0;
    return from <= x && x < from + 6;
  }));
  EXPECT_GT(outline_band_slant(*bent.outlines.at(0), band(2))->dx, 0);
  EXPECT_EQ(outline_band_slant(*bent.outlines.at(0), watched)->dx, 0);
}

}  // namespace
}  // namespace zenk
