/*
 * Checks which clumps mark_line_part_clumps takes out of a region as pieces of a ruled line, and
 * which it leaves there as text. Each test places clumps by their boxes, passes its lines to
 * mark(), which puts them on a page and runs the marking, and then counts the clumps that stayed.
 * Where it matters, line_score is set by hand beforehand, because no neighbourhood search runs
 * here.
 */
#include "Engine/pparse/maps/line_part_clumps.h"

#include <gtest/gtest.h>

#include "Core/ocrclass/records/engine_state.h"
#include "tests/core/boxed_clumps.h"

namespace zenk {
namespace {

struct LineCase {
  const char* what;
  RLINE line;
  std::vector<I2BOX> parts;  // go
  std::vector<I2BOX> text;   // stays
};

RLINE across_page(i32 width = 3, i32 y = 500) {
  return {.x1 = 100, .y1 = y, .x2 = 900, .y2 = y, .width = static_cast<u16>(width)};
}
RLINE down_page(i32 top = 100, i32 bottom = 900) {
  return {.x1 = 500, .y1 = top, .x2 = 500, .y2 = bottom, .width = 3, .flags = RLINE_VERTICAL};
}

// The lines reach the code under test through the page, not the region. The page's image has the
// 1000 x 1000 pixels that the boxes and lines are laid out for.
void mark(BOXED_CLUMPS& region, const std::vector<RLINE>& lines) {
  engine_state().allow();
  CPage page;
  auto* image = new CImage;
  image->Create(1000, 1000, 1);
  page.Attach(IMAGE_PAGE_PARSE, image);
  for (const RLINE& line : lines) page.InsertLine(-1, line);
  mark_line_part_clumps(region.region, &page);
}

TEST(LineParts, GoAndLeaveTheTextBesideThem) {
  // The line covers x 100 to 900 unless it is upright. A dash that ends 20 pixels before its start
  // goes, one that ends 91 before it stays. In the upright cases the same letter stands beside the
  // line: a stroke with gaps of 20 pixels above and below is kept as an l, while dashes only 4
  // apart go.
  const LineCase cases[] = {
      {"dashes",
       across_page(),
       {{110, 498, 190, 502}, {200, 499, 280, 502}},
       {{300, 470, 316, 494}, {300, 504, 316, 530}}},
      {"full stop above a line", across_page(), {}, {{300, 494, 304, 498}}},
      {"pieces of a thick line", across_page(6), {}, {{110, 497, 190, 503}}},
      {"letters that a line crosses", across_page(), {}, {{300, 480, 303, 520}, {320, 490, 336, 514}}},
      {"dashes beyond the end", across_page(), {{930, 498, 950, 502}, {990, 498, 995, 502}}, {}},
      {"a dash too far beyond it", across_page(3, 400), {{60, 398, 80, 402}}, {{2, 398, 9, 402}}},
      {"accents in the line, of every letter",
       across_page(),
       {{200, 499, 280, 502}, {600, 499, 680, 502}},
       {{300, 508, 324, 538}, {306, 496, 316, 502}, {400, 508, 424, 538}, {406, 496, 416, 502}}},
      {"an l in the gap of an upright line",
       down_page(),
       {{499, 110, 502, 370}, {499, 440, 502, 890}},
       {{499, 390, 502, 420}, {506, 396, 522, 420}}},
      {"upright dashes beside text",
       down_page(),
       {{499, 340, 502, 380}, {499, 384, 502, 424}, {499, 428, 502, 468}},
       {{506, 396, 522, 420}}},
  };
  for (const LineCase& c : cases) {
    std::vector<I2BOX> boxes = c.parts;
    boxes.insert(boxes.end(), c.text.begin(), c.text.end());
    BOXED_CLUMPS region(boxes);
    // Taken before marking, since the flags are also checked on outlines whose clumps have left
    // the region by then.
    std::vector<POLY_STEP*> outlines;
    for (const CLUMP* clump : region.clumps) outlines.push_back(clump->outlines[0]);
    mark(region, {c.line});
    EXPECT_EQ(region.region.clumps.size(), static_cast<int>(c.text.size())) << c.what;
    // The parts come first in boxes, so an index below their number means that the outline must be
    // flagged as part of a line and no longer as a clump.
    for (std::size_t i = 0; i < boxes.size(); ++i) {
      EXPECT_EQ(poly_test_flag(*outlines[i], POLY_PART_OF_LINE), i < c.parts.size()) << c.what << ' ' << i;
      EXPECT_NE(poly_test_flag(*outlines[i], POLY_CLUMP), i < c.parts.size()) << c.what << ' ' << i;
    }
  }
}

TEST(LineParts, LettersBelowTheEndOfARule) {
  // The further the line runs past the top of the letter, the higher the score that keeps it: 3 is
  // enough when the line ends 16 pixels above, not when it ends level with the letter's foot at
  // 900. There 9 is enough, but not for a line down to 990.
  const struct {
    i32 end;  // of the line; the letter begins at 876
    i16 line_score;
    bool stays;
  } cases[] = {{860, 0, false}, {860, 3, true}, {900, 3, false}, {900, 9, true}, {990, 9, false}};
  for (const auto& c : cases) {
    BOXED_CLUMPS region({{499, 876, 502, 900}});
    region.clumps[0]->line_score = c.line_score;
    mark(region, {down_page(100, c.end)});
    EXPECT_EQ(region.region.clumps.size(), c.stays) << c.end << ' ' << c.line_score;
  }
}

TEST(LineParts, ARowOfSmallLettersIsNoRule) {
  std::vector<I2BOX> boxes;
  for (i32 x = 100; x < 900; x += 10) boxes.push_back({x, 497, x + 7, 504});
  boxes.push_back({910, 499, 940, 502});  // but this is a piece of one
  BOXED_CLUMPS region(boxes);
  // The piece at 910 gets the same score as the 80 letters, so its score cannot be what tells it
  // from them.
  for (CLUMP* clump : region.clumps) clump->line_score = 12;
  mark(region, {across_page(2)});
  EXPECT_EQ(region.region.clumps.size(), static_cast<int>(boxes.size()) - 1);
}

TEST(LineParts, WhatCrossingLinesCoverGoesWithThem) {
  // Pieces of a broken grid: one with a stub, one with a letter.
  for (const i32 width : {2, 20}) {
    // The third box stands on the first one. If it is 2 wide the whole clump goes with the lines;
    // if it is 20 wide the whole clump stays.
    BOXED_CLUMPS region({{420, 498, 580, 502}, {499, 420, 502, 580}, {540, 470, 540 + width, 498}});
    for (const std::size_t i : {1, 2}) {
      // The region's list must let go of the clump first, because clump_absorb takes it over as a
      // unique_ptr.
      region.region.clumps.unlink(region.clumps[i]);
      clump_absorb(*region.clumps[0], std::unique_ptr<CLUMP>(region.clumps[i]));
    }
    mark(region, {across_page(), down_page()});
    EXPECT_EQ(region.region.clumps.size(), width == 2 ? 0 : 1);
  }
}

TEST(LineParts, LinesOfAnyKind) {
  // Nothing is expected but that marking comes to an end. The lines include single points, ends
  // far outside the page and the greatest width a u16 holds, and two of the clumps sit in the
  // corners of the page.
  BOXED_CLUMPS region({{300, 480, 320, 520}, {0, 0, 1, 1}, {999, 999, 1000, 1000}});
  std::vector<RLINE> lines;
  for (const i32 x : {-2000000000, -40, 0, 310, 999, 5000, 2000000000})
    for (const i32 y : {-2000000000, 500, 1000, 2000000000})
      for (const u16 flags : {0, 1, 2, 3}) {
        lines.push_back({.x1 = 300, .y1 = 500, .x2 = x, .y2 = y, .width = flags, .flags = flags});
        lines.push_back({.x1 = x, .y1 = y, .x2 = x, .y2 = y, .width = 65535, .flags = flags});
      }
  mark(region, lines);
}

}  // namespace
}  // namespace zenk
