// The answers of drawn pages must be exact: every other test and figure leans on them.
#include "drawn/drawn_page.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cstring>
#include <stdexcept>
#include <thread>
#include <vector>

#include "drawn/sample_pages.h"

namespace zenk::drawn {
namespace {

bool same_pixels(const CImage& a, const CImage& b) {
  if (a.width != b.width || a.height != b.height) return false;
  for (i32 y = 0; y < a.height; ++y)
    if (std::memcmp(a.row(y), b.row(y), static_cast<size_t>((a.width + 7) / 8))) return false;
  return true;
}

bool ends_at_ink(const PIXELS& letter) {
  bool left = false, right = false, top = false, bottom = false;
  const i32 w = letter.x_size(), h = letter.y_size();
  for (i32 y = 0; y < h; ++y) {
    for (i32 x = 0; x < w; ++x) {
      if (!(*letter.image_data(x, y) >> (7 - x % 8) & 1)) continue;
      left |= x == 0, right |= x == w - 1, top |= y == 0, bottom |= y == h - 1;
    }
  }
  return left && right && top && bottom;
}

// The letters, put back to their boxes, are the text; text, rules, pictures and specks are the page.
TEST(DrawnPageTest, LettersAndPlanesAddUpToThePage) {
  const Scan scans[] = {
      {.dpi = 150}, {.dpi = 300, .skew = 2, .specks = 0.01}, {.dpi = 600, .skew = -0.7, .darkness = 0.4}};
  size_t turn = 0;
  for (const SamplePage& sample : sample_pages()) {
    const Scan& scan = scans[turn++ % std::size(scans)];
    SCOPED_TRACE(sample.name);
    const Drawing d = draw(sample.make(), scan);
    ASSERT_GT(d.letters.size(), 100u);
    CImage text;
    ASSERT_TRUE(text.Create(d.bw.width, d.bw.height, 1));
    i32 loose = 0, outside = 0, not_cut_out = 0;
    for (const Letter& letter : d.letters) {
      const PIXELS own = d.letter_image(letter);
      loose += !ends_at_ink(own);
      for (i32 y = 0; y < own.y_size(); ++y) {
        for (i32 x = 0; x < own.x_size(); ++x) {
          if (!(*own.image_data(x, y) >> (7 - x % 8) & 1)) continue;
          const i32 px = letter.box.left + x, py = letter.box.top + y;
          if (letter.light)
            not_cut_out += d.pictures.GetPixel(px, py) != 0;
          else
            text.row(py)[px / 8] |= static_cast<u8>(0x80 >> px % 8);
        }
      }
      const tagRECT& line = d.lines[static_cast<size_t>(letter.line)].box;
      outside += intersection(letter.box, line) != letter.box;
    }
    EXPECT_EQ(loose, 0);
    EXPECT_EQ(outside, 0);
    EXPECT_EQ(not_cut_out, 0);
    EXPECT_TRUE(same_pixels(text, d.text));
    CImage all = d.text;
    for (const CImage* plane : {&d.rules, &d.pictures, &d.specks})
      for (i32 y = 0; y < all.height; ++y)
        for (i32 i = 0; i < all.stride; ++i) all.row(y)[i] |= plane->row(y)[i];
    EXPECT_TRUE(same_pixels(all, d.bw));
  }
}

// A zone that runs over another would make every comparison with it worthless.
TEST(DrawnPageTest, ZonesOfReadyMadePagesStandApart) {
  for (const SamplePage& sample : sample_pages()) {
    const Drawing d = draw(sample.make(), {.dpi = 150});
    for (size_t a = 0; a < d.zones.size(); ++a)
      for (size_t b = a + 1; b < d.zones.size(); ++b)
        for (const tagRECT& r : d.zones[a].rects)
          for (const tagRECT& other : d.zones[b].rects)
            EXPECT_TRUE(intersection(r, other).is_empty()) << sample.name << ": zones " << a + 1 << " and " << b + 1;
  }
}

TEST(DrawnPageTest, TextIsWhatWasSet) {
  Page page;
  page.add(Text{
      .paragraphs = {{.text =
                          "A <b>bold</b> &amp; <u>underlined</u> word was immea\u00adsurable, caf\u00e9 of\u00adfice.",
                      .indent = 20,
                      .label = "1."}},
      .columns = {{50, 50, 118, 100}}});
  page.add(Table{.area = {50, 200, 200, 60}, .rows = {{"one", "two"}, {"", "four five"}}});
  const Drawing d = draw(page);
  EXPECT_EQ(text_of(d),
            "1. A bold & underlined\nword was immea-\nsurable, caf\u00e9 office.\n\none\ttwo\n\tfour five\n");
}

// The thinnest rule shows in every column of pixels that it crosses, wherever it falls between the rows.
TEST(DrawnPageTest, ThinRulesAreWhole) {
  for (const f64 skew : {0.0, 1.3}) {
    Page page;
    for (i32 i = 0; i < 40; ++i) page.add(Rule{{100, 100 + i * 10.03}, {400, 100 + i * 10.03}, {.width = 0.05}});
    const Drawing d = draw(page, {.dpi = 150, .skew = skew});
    ASSERT_EQ(d.rule_lines.size(), 40u);
    for (const DrawnRule& rule : d.rule_lines) {
      i32 empty = 0;
      for (i32 x = rule.box.left; x < rule.box.right; ++x) {
        bool ink = false;
        for (i32 y = rule.box.top; y < rule.box.bottom; ++y) ink |= d.rules.GetPixel(x, y) != 0;
        empty += !ink;
      }
      EXPECT_EQ(empty, 0);
      EXPECT_NEAR(rule.box.width(), 625, 2);
    }
  }
}

// A page with a font that the machine chose would differ from machine to machine.
TEST(DrawnPageTest, RefusesOtherFonts) {
  const std::pair<Font, const char*> asked[] = {{{.family = "No Such Serif"}, "x"}, {{}, "\u4e2d"}};
  for (const auto& [font, text] : asked) {
    Page page;
    // The font that stands in for missing ones is already on the page.
    page.add(Text{.paragraphs = {{.text = "x", .font = {.family = "DejaVu Sans"}}, {.text = text, .font = font}},
                  .columns = {{50, 50, 200, 100}}});
    EXPECT_THROW(draw(page), std::runtime_error);
  }
}

TEST(DrawnPageTest, ThreadsDrawTheSamePage) {
  const Page page = columns_page(3);
  const Drawing expected = draw(page, {.dpi = 150});
  std::vector<char> same(4);
  std::vector<std::thread> threads;
  for (char& result : same)
    threads.emplace_back([&] { result = same_pixels(draw(page, {.dpi = 150}).bw, expected.bw); });
  for (std::thread& thread : threads) thread.join();
  EXPECT_EQ(std::count(same.begin(), same.end(), 1), 4);
}

// What is drawn in a colour has it in the colour image, and in the answers.
TEST(DrawnPageTest, ColoursAreWhereTheAnswersSay) {
  const Drawing d = draw(colours_page(), {.dpi = 150, .colour = true});
  const auto colour_at = [&d](i32 x, i32 y) {
    const u8* pixel = d.colour.row(y) + 3 * x;
    return RGB8{pixel[0], pixel[1], pixel[2]};
  };
  ASSERT_GT(d.fills.size(), 20u);
  for (const Fill& fill : d.fills) EXPECT_EQ(colour_at(fill.box.left + 3, fill.box.bottom - 3), fill.colour);
  EXPECT_TRUE(std::ranges::any_of(d.fills, [](const Fill& fill) { return fill.row > 0 && fill.column > 0; }));
  const auto coloured = std::ranges::count_if(d.letters, [](const Letter& l) { return l.colour != RGB8{}; });
  EXPECT_GT(coloured, 100);
  // The middle of a thick stroke: the title's first letter.
  const Letter& title = d.letters.front();
  i32 shown = 0;
  for (i32 x = title.box.left; x < title.box.right; ++x)
    shown += colour_at(x, (title.box.top + title.box.bottom) / 2) == title.colour;
  EXPECT_GT(shown, 0);
}

}  // namespace
}  // namespace zenk::drawn
