/*
 * Paints ink into a bitmap, traces it and asks `may_be_joined_letters` about the widest outline.
 * Words whose feet have been linked by painted strips must be accepted at both resolutions. A bar,
 * an arrow and a bracket, built from plain rectangles, must be refused.
 */
#include "Engine/blocking/lines/joined_letters.h"

#include <gtest/gtest.h>

#include <memory>

#include "Core/ocrclass/records/chain_outline.h"
#include "drawn/drawn_page.h"
#include "tests/core/traced_bitmap.h"

namespace zenk {
namespace {

void paint(CImage& image, const tagRECT& box) { image.SetRect(&box); }

// The widest outline stands for the whole shape: once the letters are linked, the word is wider
// than any piece left beside it. If nothing was traced, the answer is false.
bool are_joined_letters(CImage& image) {
  TRACED traced{PIXELS(image)};
  POLY_STEP* largest = nullptr;
  for (POLY_STEP* outline : traced.outlines)
    if (!largest || outline->box.width() > largest->box.width()) largest = outline;
  return largest && may_be_joined_letters(*clump_from_outline(*largest));
}

TEST(JoinedLetters, AreToldFromOtherInk) {
  for (const char* word : {"APT", "Index", "TITLE", "more"}) {
    drawn::Page page{.width = 200, .height = 60};
    const drawn::Font bold{.family = "DejaVu Serif", .size = 11, .bold = true};
    page.add(drawn::Text{.paragraphs = {{.text = word, .font = bold}}, .columns = {{20, 20, 160, 20}}});
    for (const i32 dpi : {150, 300}) {
      drawn::Drawing drawing = drawn::draw(page, {.dpi = dpi});
      for (std::size_t i = 1; i < drawing.letters.size(); ++i) {  // the serifs touch
        const tagRECT &left = drawing.letters[i - 1].box, &right = drawing.letters[i].box;
        // The strip is 2 pixels high and reaches 6 pixels into the boxes on both sides, so it
        // meets the serifs and bridges whatever gap lies between them.
        paint(drawing.bw, {left.right - 6, left.bottom - 2, right.left + 6, left.bottom});
      }
      EXPECT_TRUE(are_joined_letters(drawing.bw)) << word << ' ' << dpi;
    }
  }
  const struct {
    const char* name;
    std::vector<tagRECT> ink;
  } others[] = {{"a bar", {{20, 20, 120, 50}}},
                {"an arrow", {{20, 34, 120, 38}, {100, 20, 104, 52}}},
                {"a bracket", {{20, 20, 120, 24}, {20, 20, 24, 50}, {116, 20, 120, 50}}}};
  for (const auto& [name, ink] : others) {
    CImage image;
    ASSERT_TRUE(image.Create(200, 100, 1));
    for (const tagRECT& box : ink) paint(image, box);
    EXPECT_FALSE(are_joined_letters(image)) << name;
  }
}

}  // namespace
}  // namespace zenk
