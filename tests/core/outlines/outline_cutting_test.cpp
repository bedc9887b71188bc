/*
 * Cuts traced outlines apart and checks the pieces against the pixels they came from. The random
 * tests cut noise with straight lines or with chains of chop points: the two sides together must
 * give the old ink without overlap, and a piece of ink must equal what tracing its own pixels
 * gives. The closing tests use REMOVED_RULE to split outlines at the edges of a rule line. From
 * the parts along the edges close_segment_pairs makes the line, and from the parts beyond them
 * segments_to_outlines makes the characters. Seeds are fixed, so a failing round can be run again.
 */
#include "Core/ocrclass/outlines/outline_cutting.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <array>
#include <cmath>

#include "Core/ocrclass/outlines/outline_drawing.h"
#include "Core/ocrclass/rule_edges/rule_line_closing.h"
#include "tests/core/traced_bitmap.h"

namespace zenk {
namespace {

constexpr i32 WIDTH = 90, HEIGHT = 70;

// Draws the nodes into one bitmap by parity, so ink covered twice would vanish here;
// expect_same_ink therefore draws the two sides separately.
std::vector<bool> pixels_of(const DLIST<POLY_BASE>& nodes) {
  PIXELS bitmap = empty_bitmap(WIDTH, HEIGHT);
  for (const POLY_BASE* node : nodes) outline_xor_into_pixels(*node, {}, bitmap);
  pixels_parity_fill(bitmap);
  std::vector<bool> ink;
  for (i32 y = 0; y < HEIGHT; ++y)
    for (i32 x = 0; x < WIDTH; ++x) ink.push_back(is_ink(bitmap, x, y));
  return ink;
}

// Box, area and place in the tree of everything from a node down, whatever the order.
using SHAPE = std::array<i32, 6>;
std::vector<SHAPE> shapes_of(const POLY_BASE& root) {
  std::vector<SHAPE> shapes;
  poly_tree_visit(root, [&](const POLY_BASE& node) {
    const I2BOX& b = node.box;
    EXPECT_FALSE(poly_test_flag(node, POLY_INVALID));
    EXPECT_TRUE(&node == &root || node.parent->height > node.height);
    // The root's parent counts as 0, because a cut piece and a freshly traced one hang in
    // different places. Sorting then removes the order of siblings.
    shapes.push_back({b.x0, b.y0, b.x1, b.y1, node.area, &node == &root ? 0 : node.parent->area});
  });
  std::sort(shapes.begin(), shapes.end());
  return shapes;
}

// Every piece of ink must be what it would give when traced: one outline with the same holes.
void expect_traced(const POLY_BASE& piece) {
  // Comes before the return below, since the checks inside shapes_of are meant for light outlines
  // too. Tracing finds ink on paper and can't give an inverse piece back, so the comparison is
  // left to pieces of ink.
  const std::vector<SHAPE> shapes = shapes_of(piece);
  if (poly_test_flag(piece, POLY_INVERSE)) return;
  PIXELS bitmap = empty_bitmap(WIDTH, HEIGHT);
  outline_xor_into_pixels(piece, {}, bitmap);
  pixels_parity_fill(bitmap);
  const TRACED traced(bitmap);
  ASSERT_EQ(traced.root.children.size(), 1);
  EXPECT_EQ(shapes_of(*traced.root.children.front()), shapes);
}

// Every chop point lies where its outline says, and its partner in the same piece.
void expect_whole_chops(const POLY_BASE& piece) {
  poly_tree_visit(piece, [&](const POLY_BASE& node) {
    const POLY_STEP& outline = *as_outline(&node);
    for (const CHOP_PT* chop : outline.chops) {
      EXPECT_EQ(chop->outline, &outline);
      EXPECT_EQ(chop->partner->partner, chop);
      // Walks the chain from its start to the stored index; the position reached must be the one
      // the chop point holds. A cut that renumbers the steps has to move both together.
      OUTLINE_WALKER at(outline);
      while (at.index < chop->index) at.next();
      EXPECT_EQ((I2COORD{static_cast<i16>(at.x), static_cast<i16>(at.y)}), chop->position);
      // Climbs from the partner's outline to the piece. Ending at null means that the cut left the
      // two partners in different pieces.
      const POLY_BASE* top = chop->partner->outline;
      while (top != &piece && top) top = top->parent;
      EXPECT_EQ(top, &piece);
    }
  });
}

class RANDOM {
 public:
  explicit RANDOM(u32 seed) : random_(seed) {}
  // Gives 0 to n - 1, so n must be above 0.
  i32 upto(i32 n) { return static_cast<i32>(random_() % static_cast<u32>(n)); }
  // Points are corners of pixels, so the right and lower borders, WIDTH and HEIGHT, are among
  // them.
  I2COORD point() { return {static_cast<i16>(upto(WIDTH + 1)), static_cast<i16>(upto(HEIGHT + 1))}; }
  // A chop point on the outline; it belongs to the list.
  CHOP_PT& chop(POLY_STEP& outline, int direction, DLIST<CHOP_PT>& list) {
    OUTLINE_WALKER at(outline);
    // Takes fewer steps than the outline has, which keeps the index within the chain.
    for (i32 n = upto(outline.count); n > 0; --n) at.next();
    return chop_pt_create({static_cast<i16>(at.x), static_cast<i16>(at.y)}, direction, false, outline, at.index, list);
  }

 private:
  std::mt19937 random_;
};

// Noise, or the gaps of noise as outlines of light on dark.
struct BODIES {
  explicit BODIES(int round, bool inverse)
      : noise([&] {
          PIXELS bitmap =
              draw_noise(WIDTH, HEIGHT, 1 + round % 7, 45 + static_cast<u32>(round) % 25, static_cast<u32>(round));
          // For light outlines the whole border is inked. The first outline under the root then
          // surrounds the picture, and its children are the gaps, none of which is open to the
          // edge.
          for (i32 i = 0; inverse && i < WIDTH * HEIGHT; ++i) {
            const i32 x = i % WIDTH, y = i / WIDTH;
            const bool edge = x == 0 || y == 0 || x == WIDTH - 1 || y == HEIGHT - 1;
            if (edge && !is_ink(bitmap, x, y)) toggle_pixel(bitmap, x, y);
          }
          return bitmap;
        }()),
        traced(noise),
        list(inverse ? traced.root.children.front()->children : traced.root.children) {}
  // Hands the outline over to the caller together with its children; the cutting functions take
  // ownership of it.
  std::unique_ptr<POLY_STEP> take() { return std::unique_ptr<POLY_STEP>(as_outline(list.pop_front())); }

  // The order of these members matters: traced is built from noise, and list refers into the tree
  // of traced.
  const PIXELS noise;
  TRACED traced;
  POLY_LIST& list;
};

std::vector<bool> expect_same_ink(const std::vector<bool>& ink, const POLY_LIST& left, const POLY_LIST& right) {
  const std::vector<bool> left_ink = pixels_of(left);
  std::vector<bool> both = pixels_of(right);
  // A pixel may be on one side at most, and the two sides together must give the ink from before
  // the cut. The left side goes back to the caller, who can check where it lies.
  for (std::size_t i = 0; i < both.size(); ++i) {
    EXPECT_FALSE(both[i] && left_ink[i]);
    both[i] = both[i] || left_ink[i];
  }
  EXPECT_EQ(both, ink);
  return left_ink;
}

TEST(OutlineCutting, StraightCutsPartTheInk) {
  RANDOM random(11);
  int cuts = 0;
  for (int round = 0; round < 600 && !HasFailure(); ++round) {
    SCOPED_TRACE(round);
    const bool inverse = round % 4 == 3, across_all = round % 2;
    BODIES bodies(round, inverse);
    I2COORD from = random.point(), vector = random.point() - from;
    // Makes the cut cross the whole page with the chosen point in its middle. Half the vector
    // measures at least about 200 in x and y together, more than the 90 + 70 of the page, so both
    // ends lie outside. A vector of (3, -4) doubles six times to (192, -256), and the start moves
    // back by (96, -128). A zero vector would never grow, hence the test for it.
    if (across_all && vector != I2COORD{}) {
      while (std::abs(vector.x) + std::abs(vector.y) < 400) vector *= 2;
      from -= I2COORD{static_cast<i16>(vector.x / 2), static_cast<i16>(vector.y / 2)};
    }
    const int before = bodies.list.size();
    const std::vector<bool> ink = pixels_of(bodies.list);
    POLY_LIST left, right;
    while (!bodies.list.empty()) cut_outline_segments(bodies.take(), from, vector, left, right);
    // Counts rounds that end with more pieces than there were bodies, so that the limit below
    // proves that real cuts took place.
    cuts += left.size() + right.size() > before;

    const std::vector<bool> left_ink = expect_same_ink(ink, left, right);
    for (std::size_t i = 0; across_all && i < ink.size(); ++i) {
      if (!ink[i]) continue;
      // Distance of the pixel's middle from the line, positive on the left. With a vector of (0,
      // 400) from x = 10, the pixel at x = 12 gets 12.5 - 10 = 2.5. The cut follows the edges of
      // pixels, so a middle may lie on the wrong side by less than 1.
      const f64 x = static_cast<i32>(i) % WIDTH + 0.5 - from.x, y = static_cast<i32>(i) / WIDTH + 0.5 - from.y;
      const f64 side = (x * vector.y - y * vector.x) / std::hypot(vector.x, vector.y);
      EXPECT_GT(left_ink[i] ? side : -side, -1);
    }
    for (const POLY_LIST* side : {&left, &right})
      for (const POLY_BASE* piece : *side) expect_traced(*piece);
  }
  EXPECT_GT(cuts, 250);
}

TEST(OutlineCutting, ChainsPartTheInkAndKeepOtherChopPoints) {
  RANDOM random(12);
  int cuts = 0, kept = 0;
  for (int round = 0; round < 600 && !HasFailure(); ++round) {
    SCOPED_TRACE(round);
    const bool inverse = round % 4 == 3;
    BODIES bodies(round, inverse);
    const std::vector<bool> ink = pixels_of(bodies.list);
    POLY_LIST left, right;
    while (!bodies.list.empty()) {
      std::unique_ptr<POLY_STEP> body = bodies.take();
      // The outer outline and its holes: chop points may sit on any of them, and a pair may join
      // two different ones.
      std::vector<POLY_STEP*> rims{body.get()};
      for (POLY_BASE* hole : body->children) rims.push_back(as_outline(hole));
      for (i32 n = random.upto(8); n > 0; --n) {
        POLY_STEP &a = *rims[random.upto(static_cast<i32>(rims.size()))],
                  &b = *rims[random.upto(static_cast<i32>(rims.size()))];
        // These pairs belong to the outlines and take no part in the cut. They have to survive it,
        // with both partners in one piece, which expect_whole_chops checks afterwards.
        chop_pt_set_partner(random.chop(a, -1, a.chops), &random.chop(b, 1, b.chops), 0);
      }
      // Over up to three strokes: on from a point of the outline that the last one ended on.
      OWNED_DLIST<CHOP_PT> chain;
      POLY_STEP* at = body.get();
      for (i32 strokes = 1 + random.upto(3); strokes > 0; --strokes) {
        CHOP_PT& start = random.chop(*at, -1, chain);
        // The last stroke ends on the outer outline, where the first one began; those between may
        // stop at a hole. The points go into a list of their own, apart from the chop points of
        // the outlines.
        at = strokes == 1 ? body.get() : rims[random.upto(static_cast<i32>(rims.size()))];
        chop_pt_set_partner(start, &random.chop(*at, 1, chain), 0);
      }
      cuts += rebuild_outlines_from_segments(std::move(body), chain, {0, -1}, left, right);
    }
    expect_same_ink(ink, left, right);
    for (const POLY_LIST* side : {&left, &right})
      for (const POLY_BASE* piece : *side) {
        expect_traced(*piece);
        expect_whole_chops(*piece);
        // Counts the points on the outer outlines of the pieces, so that the check for them can't
        // pass on empty lists.
        kept += as_outline(piece)->chops.size();
      }
  }
  EXPECT_GT(cuts, 300);
  EXPECT_GT(kept, 300);
}

// Cuts a rule line out of a picture.
struct REMOVED_RULE {
  std::vector<EDGE_SEGMENT> edges[2];  // what runs along the line; forward, backward
  SEGMENT_LIST rest;                   // the pieces above and below
  std::vector<LINE_STROKE> strokes;

  REMOVED_RULE(const TRACED& traced, i32 top, i32 bottom) {
    std::vector<OUTLINE_SEGMENT*> on_edge[2];
    for (POLY_STEP* outline : traced.outlines) {
      std::vector<SEGMENT_END> ends;  // where it comes to an edge of the line, and where it leaves it
      std::vector<bool> forward;
      // Gives 1 for a step to the right along the bottom edge, 2 for one to the left along the top
      // edge, and 0 for a step away from both.
      const auto edge = [&](i32 y, int code) { return code == 0 && y == bottom ? 1 : code == 2 && y == top ? 2 : 0; };
      // The walk first goes back until it is off the edges. The first change found is then an
      // arrival, and the ends alternate: even ones arrive at the line, odd ones leave it.
      OUTLINE_WALKER at(*outline);
      while (edge(at.y, at.code())) at.previous();
      // Goes one step further than the chain is long, to see the first step again and close a run
      // that lasts until there.
      for (i32 n = 0, on = 0; n <= outline->count; ++n, at.next()) {
        const int now = edge(at.y, at.code());
        if (now != on) {
          ends.push_back({at.index, {static_cast<i16>(at.x), static_cast<i16>(at.y)}, static_cast<f32>(at.x)});
          // Notes the edge the end lies on: the one just reached, or on leaving the one left
          // behind.
          forward.push_back((now ? now : on) == 1);
        }
        on = now;
      }
      for (std::size_t i = 0; i < ends.size(); ++i) {
        const std::size_t next = (i + 1) % ends.size();
        if (i % 2 == 0) {
          // From an arrival to the next leaving the outline follows the line, so this part goes to
          // the forward or the backward edge.
          EDGE_SEGMENT& segment = edges[!forward[i]].emplace_back();
          segment.outline = outline;
          segment.start = ends[i].point, segment.end = ends[next].point;
          segment.start_index = ends[i].index;
          // Keeps the end behind the start when the run passes the start of the chain: in an
          // outline of 40 steps, a run from 38 to 3 ends at 43.
          segment.end_index = ends[next].index + (ends[next].index < ends[i].index ? outline->count : 0);
        } else if (OUTLINE_SEGMENT* piece = make_segment_pair(*outline, ends[i], ends[next], rest, rest)) {
          // From leaving to the next arrival the outline is a piece above or below the line. The
          // piece stands on the edge it leaves, its partner on the one it comes to, and these may
          // differ.
          on_edge[!forward[i]].push_back(piece);
          on_edge[!forward[next]].push_back(piece->partner);
        }
      }
    }
    for (const bool backward : {false, true}) {
      std::ranges::sort(on_edge[backward], {}, &OUTLINE_SEGMENT::key);
      // Also makes sure that strokes.back() exists when the first end on this edge closes a stroke
      // instead of opening one.
      strokes.push_back({nullptr, nullptr, !backward});  // beyond the line's start
      for (OUTLINE_SEGMENT* end : on_edge[backward]) {
        // The outlines run in opposite directions on the two edges, so pieces open strokes on the
        // forward edge and partners do on the backward one.
        if (end->is_piece() != backward)
          strokes.push_back({end, nullptr, !backward});
        else
          strokes.back().end = end;
      }
    }
  }

  std::vector<const EDGE_SEGMENT*> way_round() {
    // Bottom edge from left to right, then top edge from right to left: the way an outline around
    // the line would go. Sorting has to come before the pointers are taken, as it moves the
    // segments.
    std::ranges::sort(edges[0], {}, [](const EDGE_SEGMENT& e) { return e.start.x; });
    std::ranges::sort(edges[1], {}, [](const EDGE_SEGMENT& e) { return -e.start.x; });
    std::vector<const EDGE_SEGMENT*> way;
    for (const std::vector<EDGE_SEGMENT>& edge : edges)
      for (const EDGE_SEGMENT& segment : edge) way.push_back(&segment);
    return way;
  }
};

std::vector<std::string> rows_of(const POLY_LIST& outlines, i32 width, i32 height) {
  PIXELS bitmap = empty_bitmap(width, height);
  for (const POLY_BASE* outline : outlines) outline_xor_into_pixels(*outline, {}, bitmap);
  pixels_parity_fill(bitmap);
  return rows_of(bitmap);
}

TEST(SegmentClosing, ARuleLineLeavesTheCharactersThatItTouches) {
  const struct {
    const char* what;
    std::vector<std::string> page, characters;
  } cases[] = {
      {"on the line, through it and below it",
       {
           "...###......##......",
           "..#...#.....##......",
           "..#...#.....##......",
           "####################",
           "####################",
           "............##..###.",
           "............##..###.",
       },
       {
           "...###......##......",
           "..#...#.....##......",
           "..#...#.....##......",
           "............##......",
           "............##......",
           "............##..###.",
           "............##..###.",
       }},
      {"a slanted stroke moves on along the line",
       {
           "..........##........",
           ".........##.........",
           "####################",
           "####################",
           "####################",
           ".....##.............",
           "....##..............",
       },
       {
           "..........##........",
           ".........##.........",
           "........##..........",
           ".......##...........",
           "......##............",
           ".....##.............",
           "....##..............",
       }},
      {"two strokes above become one below",
       {
           "...##....##.........",
           "...##....##.........",
           "####################",
           "####################",
           "...########.........",
           "....######..........",
       },
       {
           "...##....##.........",
           "...##....##.........",
           "...########.........",
           "...########.........",
           "...########.........",
           "....######..........",
       }},
  };
  for (const auto& c : cases) {
    const auto width = static_cast<i32>(c.page[0].size()), height = static_cast<i32>(c.page.size());
    const PIXELS page = bitmap_of(c.page);
    const TRACED traced(page);
    // The line is the first block of rows without paper, from top up to but not including bottom.
    // A picture needs such a row, and one with paper below it, for the two searches to end.
    i32 top = 0;
    while (c.page[top].find('.') != std::string::npos) ++top;
    i32 bottom = top;
    while (c.page[bottom].find('.') == std::string::npos) ++bottom;
    REMOVED_RULE cut(traced, top, bottom);
    POLY_LIST line, characters;
    LINE_INK ink(*traced.outlines[0], page);
    EXPECT_TRUE(close_segment_pairs(cut.way_round(), ink, &traced.root, line)) << c.what;
    ASSERT_EQ(line.size(), 1) << c.what;
    // The line comes out as a full rectangle, also where characters met it: 20 * 2 = 40 in the
    // first picture.
    EXPECT_EQ(line.front()->area, width * (bottom - top)) << c.what;
    segments_to_outlines(cut.strokes, cut.rest, {.page = {100, 100}}, &traced.root, characters);
    // What the characters lost inside the line must be filled in again. The slanted stroke starts
    // at column 9 above the line and at 5 below it, so the three rows between start at 8, 7 and 6.
    EXPECT_EQ(rows_of(characters, width, height), c.characters) << c.what;
  }
}

TEST(SegmentClosing, ARuleLineMayBeWornButIsNoRowOfLetters) {
  const auto is_line = [](const char* row) {
    // Blank rows above and below put the line at rows 1 to 3, hence the 1 and 4 for its edges.
    const std::string paper(std::string_view(row).size(), '.');
    const PIXELS page = bitmap_of({paper, row, row, row, paper});
    const TRACED traced(page);
    REMOVED_RULE cut(traced, 1, 4);
    LINE_INK ink(*traced.outlines[0], page);
    POLY_LIST line;
    return close_segment_pairs(cut.way_round(), ink, &traced.root, line);
  };
  // One gap of a single pixel in 32 counts as wear; four gaps of two pixels make it a row of
  // letters.
  EXPECT_TRUE(is_line("#################.##############"));
  EXPECT_FALSE(is_line("####..####..#####..####..#######"));
}

}  // namespace
}  // namespace zenk
