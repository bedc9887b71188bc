/*
 * Checks that strokes are found as pairs of opposite edges on outlines, in drawn tables, simple
 * shapes and noise. A bitmap goes through TRACED to outlines, find_line_segments sorts the edges
 * it finds into one list per direction, and edge_of and draw_strokes turn the pairs back into ink
 * that can be compared with the page. Some tests skip the tracing and build a chain or the edges
 * by hand, to reach one step of the work alone. An EAST edge lies under its ink and a WEST edge
 * above it, so the two sides of a level rule are partners.
 */
#include "Core/ocrclass/rule_edges/line_segments.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cstdlib>
#include <map>
#include <string>
#include <utility>
#include <vector>

#include "Core/ocrclass/outlines/outline_nesting.h"
#include "Core/ocrclass/rule_edges/edge_segments.h"
#include "Core/ocrclass/rule_edges/line_clusters.h"
#include "Core/ocrclass/rule_edges/line_partners.h"
#include "Core/ocrclass/rule_edges/line_work_record.h"
#include "drawn/sample_pages.h"
#include "tests/core/traced_bitmap.h"

namespace zenk {
namespace {

// The row (column) of the edge at each pixel along it.
std::map<i32, i32> edge_of(const LINE_SEGMENT& line) {
  const bool row = is_row(line.direction);
  std::map<i32, i32> edge;
  for (const EDGE_SEGMENT& segment : line.segments) {
    OUTLINE_WALKER at(*segment.outline);
    // The walker is put straight onto the segment's first point instead of walking there. Its
    // index has to stay within the outline, hence the remainder, while the loop below counts with
    // the segment's own indices, which may run on past the outline's start.
    at.index = segment.start_index % segment.outline->count, at.x = segment.start.x, at.y = segment.start.y;
    for (i32 i = segment.start_index; i < segment.end_index; ++i, at.next()) {
      const int code = at.code();
      // Steps across the line only change the row, so they leave no entry. A step west from x = 8
      // passes over pixel 7, and a step north likewise over the pixel before its start, so 1 is
      // taken off and both edges of a stroke use the same places.
      if (is_row(static_cast<DIRECTION>(code)) == row)
        edge[(row ? at.x : at.y) - (code == WEST || code == NORTH)] = row ? at.y : at.x;
    }
  }
  return edge;
}

// Inks everything between the two edges of each stroke.
void draw_strokes(const LINE_LISTS& lines, PIXELS& mask) {
  // Two of the four directions are enough: the opposite edge of each stroke is reached through its
  // partner, and every pair is drawn once.
  for (const DIRECTION d : {EAST, NORTH})
    for (const LINE_SEGMENT* line : lines[d]) {
      const std::map<i32, i32> a = edge_of(*line), b = edge_of(*line->partner);
      const auto at = [](const std::map<i32, i32>& edge, i32 place) {
        // A place without an entry takes the row of the next one, and a place past the end that of
        // the last. With entries at 3 and 7, place 5 and place 9 both give the row at 7. The edge
        // must not be empty.
        const auto next = edge.lower_bound(place);
        return next == edge.end() ? edge.rbegin()->second : next->second;
      };
      for (i32 i = std::min(a.begin()->first, b.begin()->first); i < std::max(a.rbegin()->first, b.rbegin()->first);
           ++i)
        for (i32 k = std::min(at(a, i), at(b, i)); k < std::max(at(a, i), at(b, i)); ++k) {
          const i32 x = is_row(d) ? i : k, y = is_row(d) ? k : i;
          // Strokes cross at the corners of a table, and toggling a pixel a second time would wipe
          // it out again.
          if (!is_ink(mask, x, y)) toggle_pixel(mask, x, y);
        }
    }
}

// Pixels of a page that are ink in both images.
i64 common_ink(const PIXELS& a, const PIXELS& b) {
  // Both images must have the same size, as only that of the first is looked at. Given the same
  // image twice, this counts its ink.
  i64 count = 0;
  for (i32 y = 0; y < a.y_size(); ++y)
    for (i32 x = 0; x < a.x_size(); ++x) count += is_ink(a, x, y) && is_ink(b, x, y);
  return count;
}

TEST(LineSegments, FindTheRulesOfTablesUnderTheirText) {
  struct {
    drawn::Stroke stroke;
    f64 text_shift;  // 5 sets the text on the rules, 8 across them
    drawn::Scan scan;
    f64 least;  // share of the rules' ink
  } const cases[] = {
      {{}, 0, {.dpi = 300}, 0.999},
      {{}, 5, {.dpi = 300, .skew = 1}, 0.995},
      {{}, 8, {.dpi = 300, .skew = -2}, 0.99},
      {{}, 5, {.dpi = 150, .skew = 0.5}, 0.99},
      {{.width = 3}, 5, {.dpi = 200, .skew = 0.7}, 0.99},
      {{.width = 1, .broken = 0.02, .rough = 0.3}, 5, {.dpi = 300, .skew = 0.7}, 0.98},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE("dpi " + std::to_string(c.scan.dpi) + " skew " + std::to_string(c.scan.skew) + " shift " +
                 std::to_string(c.text_shift));
    drawn::Drawing page = drawn::draw(drawn::table_page(c.stroke, c.text_shift), c.scan);
    const PIXELS bitmap(page.bw), rules(page.rules), text(page.text);
    const TRACED traced(bitmap);
    LINE_WORK_RECORD work(bitmap);
    PIXELS strokes = empty_bitmap(bitmap.x_size(), bitmap.y_size());
    for (POLY_STEP* outline : traced.outlines) {
      // Holes have a negative area and are passed over here, as are outlines whose longer side is
      // under a quarter of an inch, 75 pixels at 300 dpi.
      if (outline->area < 0 || std::max(outline->box.width(), outline->box.height()) < c.scan.dpi / 4) continue;
      LINE_LISTS lines;
      find_line_segments(work, *outline, c.scan.dpi / 8, lines, nullptr);
      draw_strokes(lines, strokes);
    }
    EXPECT_GE(static_cast<f64>(common_ink(rules, strokes)), c.least * static_cast<f64>(common_ink(rules, rules)));
    // Where text and rules overlap, the shared pixels rightly belong to a stroke. Taking them off
    // leaves the letters' ink that was wrongly drawn as part of a rule, which may be at most a
    // twentieth of the text.
    const i64 letters = common_ink(text, strokes) - common_ink(text, rules);
    EXPECT_LE(static_cast<f64>(letters), 0.05 * static_cast<f64>(common_ink(text, text)));
  }
}

TEST(LineSegments, TellStrokesFromOtherShapes) {
  struct {
    const char* shape;
    std::vector<I2BOX> ink;
    int rows, columns;
  } const cases[] = {
      {"a rule", {{10, 50, 300, 54}}, 1, 0},
      {"a black box", {{10, 50, 300, 90}}, 0, 0},
      {"a frame", {{10, 10, 300, 14}, {10, 90, 300, 94}, {10, 10, 14, 94}, {296, 10, 300, 94}}, 2, 2},
      {"a comb's rule with its teeth",
       {{10, 90, 300, 93}, {10, 70, 13, 90}, {80, 70, 83, 90}, {150, 70, 153, 90}, {297, 70, 300, 90}},
       1,
       0},
      {"two rules at one height, joined below",
       {{10, 50, 100, 54}, {120, 50, 300, 54}, {50, 50, 52, 104}, {200, 50, 202, 104}, {50, 100, 202, 104}},
       3,
       2},
      {"a row of letters on a bar of their own ink",
       {{10, 20, 300, 50},
        {10, 50, 30, 70},
        {50, 50, 70, 70},
        {90, 50, 110, 70},
        {130, 50, 150, 70},
        {170, 50, 190, 70}},
       0,
       0},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.shape);
    PIXELS bitmap = empty_bitmap(320, 110);
    // The boxes of a shape may overlap, as at the corners of the frame, so a pixel is toggled only
    // while it is still blank.
    for (const I2BOX& box : c.ink)
      for (i32 y = box.y0; y < box.y1; ++y)
        for (i32 x = box.x0; x < box.x1; ++x)
          if (!is_ink(bitmap, x, y)) toggle_pixel(bitmap, x, y);
    // As ink on paper, and as a hole in a black page.
    for (const bool inverse : {false, true}) {
      // Every shape keeps clear of the bitmap's border. Inverted, it is therefore a closed hole:
      // outline 0 is then the rim of the black page and outline 1 the shape, which must give the
      // same counts.
      if (inverse) bitmap.invert();
      const TRACED traced(bitmap);
      LINE_WORK_RECORD work(bitmap);
      LINE_LISTS lines;
      find_line_segments(work, *traced.outlines[inverse ? 1 : 0], 37, lines, nullptr);
      EXPECT_EQ(lines[EAST].size(), c.rows) << inverse;
      EXPECT_EQ(lines[NORTH].size(), c.columns) << inverse;
    }
  }
}

// The outline goes along a part of its lower edge, back without a clear direction, as around the dots of a halftone,
// and along another part that lies farther back.
TEST(LineSegments, EdgesRunForwards) {
  std::vector<u8> chain;
  const auto go = [&chain](i32 times, std::initializer_list<u8> codes) {
    while (times-- > 0) chain.insert(chain.end(), codes);
  };
  // The chain starts at (205, 170) and runs along row 170 to x = 305, climbs to the left and comes
  // down at x = 3, runs to x = 53 on row 170, and returns over a second peak to its start. The two
  // level parts, 100 and 50 pixels long, must stay separate edges, since joining them in this
  // order would lead backwards.
  go(100, {EAST});
  go(150, {NORTH, WEST});
  go(1, {NORTH, NORTH, WEST, WEST, SOUTH, SOUTH});
  go(150, {WEST, SOUTH});
  go(50, {EAST});
  go(75, {NORTH, EAST});
  go(1, {NORTH, NORTH, EAST, EAST, SOUTH, SOUTH});
  go(75, {EAST, SOUTH});
  // The bitmap stays blank and only gives the work record a page large enough for the outline,
  // which is not traced from it.
  const PIXELS bitmap = empty_bitmap(320, 180);
  LINE_WORK_RECORD work(bitmap);
  POLY_STEP outline;
  outline_set_chain(outline, {205, 170}, chain);
  POLY_STEP* const outlines[] = {&outline};
  EDGE_LISTS edges;
  extract_edge_segments(work, outlines, edges);
  EXPECT_EQ(edges[EAST].size(), 2);
  for (const EDGE_SEGMENT& edge : edges[EAST]) EXPECT_GT(way_along(edge, EAST), 40);
}

TEST(LineSegments, RowsOfEvenPitchAreTold) {
  // Upper edges of 10 pixels each, on a bar of 6.
  for (const i32 space : {10, 27, 60}) {
    LINE_LISTS lines;
    for (const DIRECTION d : {EAST, WEST}) {
      auto* line = new LINE_SEGMENT;
      line->direction = d;
      lines[d].append_at_end(line);
      const i32 length = d == EAST ? 400 : 10, step = d == EAST ? 400 : 10 + space;
      // The lower edge is one piece of 400. The upper one has pieces of 10 at a pitch of 20, 37 or
      // 70, which makes 20, 11 or 6 of them.
      for (i32 x = 0; x + length <= 400; x += step) {
        EDGE_SEGMENT edge;
        edge.start = {static_cast<i16>(x), static_cast<i16>(d == EAST ? 56 : 50)};
        edge.end = {static_cast<i16>(x + length), edge.start.y};
        // A WEST edge runs from right to left, so its start is the larger x.
        if (d == WEST) std::swap(edge.start, edge.end);
        edge.fitted_start = {static_cast<f32>(edge.start.x), static_cast<f32>(edge.start.y)};
        edge.fitted_end = {static_cast<f32>(edge.end.x), static_cast<f32>(edge.end.y)};
        edge.offset = edge.fitted_start.y;
        line_add_edge_segment(*line, edge);
      }
    }
    LINE_SEGMENT &lower = *lines[EAST].front(), &upper = *lines[WEST].front();
    EXPECT_EQ(upper.offset, 50);
    // The pieces were added from left to right, against the direction of the line, yet its end has
    // to be that of the leftmost piece.
    EXPECT_EQ(upper.end.x, 0);
    lower.partner = &upper, upper.partner = &lower;
    // Only the lower edges are handed over. The upper one is reached through its partner, and the
    // two must be kept or dropped together.
    regular_pitch_pairs(lines[EAST]);
    EXPECT_EQ(upper.keep, space != 27) << space;
    EXPECT_EQ(lower.keep, space != 27) << space;
  }
}

TEST(LineSegments, ArePairsOnTheirOutlinesWhateverTheInk) {
  for (u32 seed = 0; seed < 12; ++seed) {
    const PIXELS bitmap = draw_noise(400, 300, 1 + static_cast<i32>(seed % 6) * 4, 50 + seed * 3, seed);
    const TRACED traced(bitmap);
    LINE_WORK_RECORD work(bitmap);
    for (POLY_STEP* outline : traced.outlines) {
      LINE_LISTS lines, others;
      find_line_segments(work, *outline, 12, lines, &others);
      for (const DIRECTION d : {EAST, NORTH, WEST, SOUTH}) {
        ASSERT_EQ(lines[d].size(), lines[opposite(d)].size());
        for (const LINE_LISTS* lists : {&lines, &others})
          for (const LINE_SEGMENT* line : (*lists)[d]) {
            ASSERT_EQ(line->direction, d);
            // Kept lines and rejected ones go to separate lists, and the flag has to agree with
            // the list. Only a kept line must have a partner that points back to it.
            ASSERT_EQ(line->keep, lists == &lines);
            ASSERT_TRUE(!line->keep || line->partner->partner == line);
            for (const EDGE_SEGMENT& segment : line->segments) {
              ASSERT_EQ(segment.line, line);
              ASSERT_LE(segment.start_index, segment.end_index);
              OUTLINE_WALKER at(*segment.outline);
              // This walks from the outline's own start, so that the stored point is checked
              // against the index independently. The walker's index returns to 0 after a full
              // round, so the steps up to the end are counted instead, as a segment may cross the
              // outline's start.
              for (; at.index < segment.start_index; at.next()) {
              }
              ASSERT_EQ(segment.start, (I2COORD{clamp_i16(at.x), clamp_i16(at.y)}));
              for (i32 i = segment.start_index; i < segment.end_index; ++i) at.next();
              ASSERT_EQ(segment.end, (I2COORD{clamp_i16(at.x), clamp_i16(at.y)}));
            }
          }
      }
    }
  }
}

TEST(LineWorkRecord, TellsTablesAndUnderlinedWordsByTheirShape) {
  const auto largest = [](const TRACED& traced) {
    return *std::ranges::max_element(traced.outlines, {}, [](const POLY_STEP* o) { return o->box.width(); });
  };
  drawn::Drawing table = drawn::draw(drawn::table_page());
  const PIXELS table_bitmap(table.bw);
  const TRACED traced_table(table_bitmap);
  EXPECT_TRUE(hole_pattern_test(LINE_WORK_RECORD(table_bitmap), *largest(traced_table), 4));

  drawn::Page page;
  page.add(drawn::Text{.paragraphs = {{.text = "ground", .font = {.size = 12}}}, .columns = {{20, 20, 200, 40}}});
  page.add(drawn::Rule{{18, 31}, {50, 31}, {.width = 0.5}});  // the letters stand on it
  page.add(drawn::Rule{{20, 80}, {60, 80}, {.width = 4}});
  drawn::Drawing drawing = drawn::draw(page);
  const PIXELS bitmap(drawing.bw);
  const TRACED traced(bitmap);
  const LINE_WORK_RECORD work(bitmap);
  // The outlines are expected in their order down the page: first the word, joined to the thin
  // rule its letters stand on, and last the thick rule.
  const POLY_STEP &word = *traced.outlines.front(), &rule = *traced.outlines.back();
  EXPECT_TRUE(touchchar_size_test(work, word));
  EXPECT_FALSE(touchchar_size_test(work, rule));
  EXPECT_FALSE(hole_pattern_test(work, word, 1));
}

TEST(LineWorkRecord, CentrePointLiesInsideTheOutline) {
  const PIXELS bitmap = draw_noise(300, 200, 5, 55, 7);
  for (const POLY_STEP* outline : TRACED(bitmap).outlines) {
    // The plain centre of a bent shape can lie outside it, as with a C, so the point has to be
    // checked against the outline. A hole may wind the other way, hence the test for anything but
    // 0.
    const I2COORD p = outline_centre_point(*outline);
    EXPECT_NE(outline_winding_at(*outline, p), 0)
        << outline->box.x0 << ' ' << outline->box.y0 << ' ' << p.x << ' ' << p.y;
  }
}

}  // namespace
}  // namespace zenk
