/*
 * Traces bitmaps, cuts the lines out of their outlines and compares the remaining ink with what
 * should be left. CutPage does the work in its constructor: each top outline goes through the line
 * search and then the removal check, and ends either untouched in one list or as parts in the
 * others. The tests read these lists afterwards, drawing them back into bitmaps. They cover
 * characters that touch a line, bent lines, and noisy pages on which only the conservation of ink
 * and the shape of the tree are checked.
 */
#include "Engine/pparse/rules/line_removal_check.h"

#include <gtest/gtest.h>

#include <cstdlib>

#include "Core/ocrclass/outlines/outline_drawing.h"
#include "tests/core/traced_bitmap.h"

namespace zenk {
namespace {

// All ink of the nodes, also where they overlap.
void add_ink(const DLIST<POLY_BASE>& nodes, PIXELS& bitmap) {
  for (const POLY_BASE* node : nodes) {
    const I2BOX& box = node->box;
    // Each node is filled on a bitmap of its own. Parity filling several at once would cancel the
    // ink where they overlap, and for the same reason only pixels that are still white are toggled
    // in the result.
    PIXELS one = empty_bitmap(box.width(), box.height());
    outline_xor_into_pixels(*node, box.top_left(), one);
    pixels_parity_fill(one);
    for (i32 y = 0; y < box.height(); ++y)
      for (i32 x = 0; x < box.width(); ++x)
        if (is_ink(one, x, y) && !is_ink(bitmap, box.x0 + x, box.y0 + y)) toggle_pixel(bitmap, box.x0 + x, box.y0 + y);
  }
}

// Takes the outlines out of the traced tree. The scan keeps a pointer to the parameters, so these
// must outlive its use.
struct CutPage {
  TRACED traced;
  LineScan scan;
  i32 lines = 0;  // that were found
  LINE_LISTS collection;
  OutlineParts parts;
  POLY_LIST pieces;
  POLY_LIST left;  // outlines that stay as they are

  CutPage(const PIXELS& page, bool vertical, const SEGMENT_PARAMS& parameters) : traced(page), scan(page) {
    scan.parameters = &parameters;
    while (POLY_BASE* node = traced.root.children.pop_front()) {
      // The segments are collected afresh for each outline, while collection, parts and pieces
      // gather the results of the whole page.
      LINE_LISTS kept;
      POLY_STEP& outline = *as_outline(node);
      find_line_segments(scan.work, outline, parameters.line_width, kept, nullptr, &parameters);
      const i32 found = check_line_removal_failure(scan, {vertical}, outline, kept, collection, parts, pieces);
      lines += found;
      // With no line found the node itself moves on to left. Otherwise its ink now lives in the
      // parts and the original has to be deleted, since pop_front has taken it out of the tree.
      if (found == 0)
        left.append_at_end(node);
      else
        delete node;
    }
  }
};

// Each character of the pictures is drawn five pixels wide and high, and the page is also looked at from its sides.
TEST(LineRemovalCheck, LinesLeaveTheCharactersThatTheyTouch) {
  constexpr i32 SIZE = 5;
  const SEGMENT_PARAMS parameters{.partner_factor = 4, .line_width = 40};
  // The second list of rows is what the pieces alone should draw. A stroke that passes through the
  // line keeps its ink at the crossing, one that ends at the line stops there, and the mark inside
  // the closed shape, which touches nothing, is not among the pieces.
  const struct {
    const char* what;
    std::vector<std::string> page, characters;
  } cases[] = {
      {"on the line, through it and below it",
       {
           "....###......##.......",
           "...#...#.....##.......",
           "...#...#.....##.......",
           "######################",
           ".............##..###..",
           ".............##..###..",
       },
       {
           "....###......##.......",
           "...#...#.....##.......",
           "...#...#.....##.......",
           ".............##.......",
           ".............##..###..",
           ".............##..###..",
       }},
      {"closed by the line",
       {
           ".......####...........",
           "......#....#..........",
           "......#.##.#..........",
           "......#....#..........",
           "######################",
       },
       {
           ".......####...........",
           "......#....#..........",
           "......#....#..........",
           "......#....#..........",
           "......................",
       }},
      {"at its end",
       {
           "....................#.",
           "....................#.",
           "######################",
           "....................#.",
           "....................#.",
       },
       {
           "....................#.",
           "....................#.",
           "....................#.",
           "....................#.",
           "....................#.",
       }},
  };
  for (const auto& c : cases)
    for (int turn = 0; turn < 4; ++turn) {
      // A picture of 22 by 6 characters becomes a bitmap of 110 by 30 before it is turned. Page
      // and expectation go through the same steps, so they stay comparable.
      const auto scaled = [&](const std::vector<std::string>& rows) {
        std::vector<std::string> large;
        for (const std::string& row : rows) {
          std::string wide;
          for (const char pixel : row) wide.append(SIZE, pixel);
          large.insert(large.end(), SIZE, wide);
        }
        PIXELS bitmap = bitmap_of(large);
        bitmap.rotate(turn);
        return bitmap;
      };
      const PIXELS page = scaled(c.page);
      // Odd turns stand the line upright, so the search must then look for vertical lines.
      CutPage cut(page, turn % 2 == 1, parameters);
      EXPECT_EQ(cut.lines, 1) << c.what << turn;
      PIXELS characters = empty_bitmap(page.x_size(), page.y_size());
      add_ink(cut.pieces, characters);
      EXPECT_EQ(rows_of(characters), rows_of(scaled(c.characters))) << c.what << turn;
    }
}

// As in scans of bound books.
TEST(LineRemovalCheck, LinesMayBend) {
  constexpr i32 WIDTH = 1600, HEIGHT = 140, BEND = 12;
  const SEGMENT_PARAMS parameters{.line_width = 37};
  PIXELS page = empty_bitmap(WIDTH, HEIGHT), strokes = empty_bitmap(WIDTH, HEIGHT);
  for (i32 x = 0; x < WIDTH; ++x) {
    // A parabola that starts at 60, reaches 69 at x = 400 and 72 in the middle. The product is at
    // most 30,720,000 and fits an i32; dividing earlier would flatten the bend.
    const i32 top = 60 + 4 * BEND * x * (WIDTH - x) / (WIDTH * WIDTH);
    for (i32 y = 0; y < HEIGHT; ++y) {
      const bool is_stroke = x % 97 < 4 && std::abs(y - top) < 45;
      if (is_stroke) toggle_pixel(strokes, x, y);
      // One condition covers stroke and line, so that a pixel in both is toggled only once.
      if (is_stroke || (y >= top && y < top + 3)) toggle_pixel(page, x, y);
    }
  }
  CutPage cut(page, false, parameters);
  PIXELS characters = empty_bitmap(WIDTH, HEIGHT);
  add_ink(cut.pieces, characters);
  i32 wrong = 0;
  for (i32 y = 0; y < HEIGHT; ++y)
    for (i32 x = 0; x < WIDTH; ++x) wrong += is_ink(characters, x, y) != is_ink(strokes, x, y);
  EXPECT_LE(wrong, 100);
}

// Whatever the lines of a dirty page are taken for: either an outline stays as it was, or all of its ink comes out
// again, but for specks, and the parts are whole outlines in a whole tree.
TEST(LineRemovalCheck, NoInkIsLost) {
  constexpr i32 WIDTH = 400, HEIGHT = 300;
  const SEGMENT_PARAMS parameters{.partner_factor = 5, .line_width = 30};
  i32 lines = 0;
  for (u32 seed = 0; seed < 60; ++seed) {
    PIXELS page = draw_noise(WIDTH, HEIGHT, 3 + seed % 7, 5 + seed % 30, seed);
    // A fixed seed gives the same strokes on every run, and the messages below name it.
    std::mt19937 random(seed);
    for (int n = 0; n < 6; ++n) {
      // Strokes start at 5 to 284 and are 1 to 5 thick, so they end at 288 at the latest, within
      // the height of 300. Even n lie across the page, odd n stand upright.
      const i32 at = static_cast<i32>(random() % 280) + 5, thickness = static_cast<i32>(random() % 5) + 1;
      for (i32 i = 20; i < 280; ++i)
        for (i32 k = 0; k < thickness; ++k) {
          const i32 x = n % 2 ? at + k : i, y = n % 2 ? i : at + k;
          // Only white pixels are toggled; otherwise a stroke would erase the noise and the
          // strokes that it crosses.
          if (!is_ink(page, x, y)) toggle_pixel(page, x, y);
        }
    }
    CutPage cut(page, seed % 2 == 1, parameters);
    lines += cut.lines;
    PIXELS out = empty_bitmap(WIDTH, HEIGHT);
    // Together the four lists must account for the page: lines, characters, remaining pieces, and
    // outlines that were not cut.
    for (const DLIST<POLY_BASE>* list : {&cut.parts.line_outlines, &cut.parts.characters, &cut.pieces, &cut.left}) {
      add_ink(*list, out);
      for (const POLY_BASE* top : *list)
        poly_tree_visit(*top, [&](const POLY_BASE& node) {
          EXPECT_FALSE(poly_test_flag(node, POLY_INVALID)) << seed;
          for (const POLY_BASE* child : node.children) {
            EXPECT_EQ(child->parent, &node);
            // Outlines and holes alternate from level to level, so the signs of their areas must
            // differ between parent and child.
            EXPECT_NE(child->area < 0, node.area < 0) << seed;
          }
        });
    }
    i32 ink = 0, lost = 0;
    for (i32 y = 0; y < HEIGHT; ++y)
      for (i32 x = 0; x < WIDTH; ++x) ink += is_ink(page, x, y), lost += is_ink(page, x, y) && !is_ink(out, x, y);
    // One pixel in 300 may be lost; surplus ink is not counted here.
    EXPECT_LE(lost, ink / 300) << seed << " of " << ink;
  }
  // Leaving every outline as it was would pass all checks above, so the pages together must also
  // yield lines.
  EXPECT_GT(lines, 60);
}

}  // namespace
}  // namespace zenk
