// Pages that no printer makes, and pieces of good ones pasted anywhere: zone location ends with a code, and the page
// can be let go. Under the sanitizers this finds what a wrong count or a lost outline does to memory.
#include <gtest/gtest.h>

#include <algorithm>
#include <functional>
#include <memory>
#include <vector>

#include "drawn/dice.h"
#include "drawn/sample_pages.h"
#include "host/page/page.h"
#include "tests/module/loaded_module.h"
#include "zenk/zenk.h"

namespace zenk {
namespace {

constexpr u32 PLAIN_PAGE = 0x40404;
using drawn::Dice;

// A sheet of one bit per pixel that the painters below draw on. Its constructor checks with
// EXPECT_TRUE because ASSERT_TRUE cannot be used in a constructor.
struct Sheet {
  CImage image;

  Sheet(i32 width, i32 height) { EXPECT_TRUE(image.Create(width, height, 1)); }
  // Painters pass boxes that reach past the sheet or have no length, so filling a rectangle has to
  // cope with both.
  void box(i32 x, i32 y, i32 width, i32 height, bool ink = true) {
    const tagRECT area{x, y, x + width, y + height};
    if (ink)
      image.SetRect(&area);
    else
      image.ClearRect(&area);
  }
  // Asks for each pixel once, row by row from the left, so a function that throws dice gives the
  // same picture each time. It adds ink and never removes any. Pixel 10 is bit 0x20 of byte 1.
  void dots(const std::function<bool(i32, i32)>& is_ink) {
    for (i32 y = 0; y < image.height; ++y)
      for (i32 x = 0; x < image.width; ++x)
        if (is_ink(x, y)) image.row(y)[x / 8] |= static_cast<u8>(0x80 >> x % 8);
  }
};

// Frames in frames, each a little slanted, so that none is a plain box.
void nested_frames(Sheet& sheet, i32 step) {
  // Measures how far a pixel is from the centre, along the axis where it is farther. The slant is
  // one pixel in 40, so 80 rows below the centre the sides have moved by 2.
  const i32 centre_x = sheet.image.width / 2, centre_y = sheet.image.height / 2;
  sheet.dots([&](i32 x, i32 y) {
    const i32 u = std::abs(x - centre_x + (y - centre_y) / 40), v = std::abs(y - centre_y - (x - centre_x) / 40);
    // Bands of ink and white take turns. With a step of 5 the distances 0 to 4 are ink and 5 to 9
    // are white.
    return std::max(u, v) % (2 * step) < step;
  });
}

// Each turn starts where the left side of the last one ended, so the whole spiral is one connected
// line with a very long outline. A turn moves in by two steps and takes four off the width and
// height. With a step of 5 a square of 100 gets turns of 100, 80, 60 and 40, and stops at 20.
void spiral(Sheet& sheet, i32 step) {
  i32 x = 0, y = 0, width = sheet.image.width, height = sheet.image.height;
  for (; width > 6 * step && height > 6 * step; x += 2 * step, y += 2 * step, width -= 4 * step, height -= 4 * step) {
    sheet.box(x, y, width, step);
    sheet.box(x + width - step, y, step, height);
    sheet.box(x + 2 * step, y + height - step, width - 2 * step, step);
    sheet.box(x + 2 * step, y + 2 * step, step, height - 2 * step);
  }
}

// Either a net of lines one pixel wide, or combs: a line at every fifth step with teeth two steps
// long hanging from it. With a step of 3 the lines lie at 0, 15 and 30, and the teeth below the
// first cover rows 0 to 5.
void grid(Sheet& sheet, i32 step, bool combs) {
  for (i32 y = 0; y < sheet.image.height; y += combs ? 5 * step : step) sheet.box(0, y, sheet.image.width, 1);
  for (i32 x = 0; x < sheet.image.width; x += step)
    if (!combs)
      sheet.box(x, 0, 1, sheet.image.height);
    else
      for (i32 y = 0; y < sheet.image.height; y += 5 * step) sheet.box(x, y, 1, 2 * step);
}

// Scatters 50 to 349 strokes, two thirds of them lying and the rest upright. Positions are drawn
// for the largest sheet whatever the real size, so on a small one many strokes miss it or stick
// out.
void strokes(Sheet& sheet, Dice& dice) {
  for (u32 n = 50 + dice.below(300); n > 0; --n) {
    const i32 x = static_cast<i32>(dice.below(600)), y = static_cast<i32>(dice.below(800));
    const i32 length = static_cast<i32>(dice.below(300)), width = static_cast<i32>(1 + dice.below(4));
    dice.below(3) ? sheet.box(x, y, length, width) : sheet.box(x, y, width, length);
  }
}

// Copies random cuttings of good pages to random places. White is copied as well and covers what
// was there, so letters and lines are cut off in the middle.
void pieces(Sheet& sheet, const std::vector<CImage>& pages, Dice& dice) {
  for (u32 n = 10 + dice.below(200); n > 0; --n) {
    const CImage& page = pages[dice.below(static_cast<u32>(pages.size()))];
    const auto place = [&dice](i32 size) { return static_cast<i32>(dice.below(static_cast<u32>(size))); };
    const i32 from_x = place(page.width), from_y = place(page.height), to_x = place(sheet.image.width),
              to_y = place(sheet.image.height);
    // Cut to what is left of both the page and the sheet, since the loop below writes to the rows
    // directly. A start always lies inside, so at least one pixel remains. On a page 850 wide a
    // piece from 840 is at most 10 wide.
    const i32 width = std::min({5 + place(200), page.width - from_x, sheet.image.width - to_x});
    const i32 height = std::min({5 + place(100), page.height - from_y, sheet.image.height - to_y});
    const bool inverted = dice.below(8) == 0;
    for (i32 y = 0; y < height; ++y)
      for (i32 x = 0; x < width; ++x) {
        // A cutting may begin anywhere within a byte, so single bits are changed and their
        // neighbours are kept.
        u8& byte = sheet.image.row(to_y + y)[(to_x + x) / 8];
        const u8 bit = static_cast<u8>(0x80 >> (to_x + x) % 8);
        // Comparing the two flips the pixel when the cutting is inverted, which happens to one in
        // eight.
        const bool ink = (page.GetPixel(from_x + x, from_y + y) != 0) != inverted;
        byte = static_cast<u8>(ink ? byte | bit : byte & ~bit);
      }
  }
}

TEST(HostilePages, EndWithACode) {
  const LoadedModule module;
  std::vector<CImage> pages;
  for (const drawn::Page& page : {drawn::news_page(), drawn::form_page(), drawn::table_page({}, 5)})
    pages.push_back(drawn::draw(page, {.dpi = 100}).bw);
  // A fixed start makes the 150 rounds the same in each run, so a failure can be repeated. Adding
  // or dropping a throw anywhere changes all the pages after it.
  Dice dice(1);
  // From 1 to 12 and never 0, because the painters divide by it and advance their loops with it.
  const auto step = [&dice] { return static_cast<i32>(1 + dice.below(12)); };
  const std::vector<std::function<void(Sheet&)>> kinds{
      [&](Sheet& s) { nested_frames(s, step()); },
      [&](Sheet& s) { spiral(s, step()); },
      [&](Sheet& s) { grid(s, 1 + 2 * step(), false); },
      [&](Sheet& s) { grid(s, 1 + 2 * step(), true); },
      [&](Sheet& s) { strokes(s, dice); },
      [&](Sheet& s) { pieces(s, pages, dice); },
      [&](Sheet& s) {
        // Thrown once for the sheet, so that noise ranges from almost white to almost black from
        // one sheet to another.
        const u32 share = dice.next();
        s.dots([&](i32, i32) { return dice.next() < share; });
      },
      [&](Sheet& s) {
        const i32 a = step(), b = step();
        // Slanting stripes of which one part in five is ink. Both numbers are at least 1, so the
        // divisor is at least 10.
        s.dots([&](i32 x, i32 y) { return (a * x + b * y) % (5 * (a + b)) < a + b; });
      },
  };
  constexpr i32 RESOLUTIONS[] = {50, 72, 100, 150, 300, 600, 1200};
  for (i32 round = 0; round < 150; ++round) {
    const std::size_t kind = dice.below(static_cast<u32>(kinds.size()));
    // Sheets go down to a single pixel, which is a case of its own for anything that divides by a
    // size.
    Sheet sheet(static_cast<i32>(1 + dice.below(600)), static_cast<i32>(1 + dice.below(800)));
    kinds[kind](sheet);
    if (dice.below(3) == 0) pieces(sheet, pages, dice);
    sheet.image.x_res = RESOLUTIONS[dice.below(std::size(RESOLUTIONS))];
    // In one round of four the vertical resolution is thrown separately and may differ from the
    // horizontal one.
    sheet.image.y_res = dice.below(4) ? sheet.image.x_res : RESOLUTIONS[dice.below(std::size(RESOLUTIONS))];
    SCOPED_TRACE(testing::Message() << "round " << round << ", kind " << kind << ", " << sheet.image.width << " x "
                                    << sheet.image.height << " at " << sheet.image.x_res << ", " << sheet.image.y_res);
    CPage page;
    // Each of the three places gets a copy of its own, so the sheet itself is not handed over.
    for (const int index : {IMAGE_PREPROCESSED, IMAGE_PAGE_PARSE, IMAGE_OCR}) page.Attach(index, sheet.image.Clone());
    // No flags in half of the rounds, otherwise exactly one of 2, 4 and 8.
    const u32 flags = dice.below(2) ? 0 : 2u << dice.below(3);
    EXPECT_EQ(EXPORT(module, LocateOrvelZones)(&page, PLAIN_PAGE, flags, nullptr, nullptr), ERR_OK);
    // Has to come while the page is still alive. The page ends with the round, and the module,
    // which was loaded before the loop, outlives them all.
    EXPECT_EQ(EXPORT(module, FreeOrvelData)(&page, false), ERR_OK);
  }
}

}  // namespace
}  // namespace zenk
