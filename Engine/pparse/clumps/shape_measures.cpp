#include "Engine/pparse/clumps/shape_measures.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <utility>

#include "Core/ocrclass/outlines/outline_crossings.h"
#include "Core/ocrclass/outlines/outline_profiles.h"
#include "Core/ocrclass/records/chain_outline.h"
#include "host/base/statistics.h"

namespace zenk {

namespace {

f64 compactness(f32 perimeter, i32 area) {
  return static_cast<f64>(perimeter) * perimeter / std::abs(16 * static_cast<f32>(area)) - COMPACTNESS_OF_A_LINE;
}

// Long for its ink and for the number of its holes: lines, not a picture and not a page of the letters in its holes.
bool is_made_of_lines(const POLY_STEP& outline) {
  constexpr i32 LEAST_COMPACTNESS = 8;
  constexpr f64 LENGTH_PER_HOLE = 8;
  constexpr i32 SHORT = 5000;  // steps
  constexpr f64 THIN = 20;     // pixels
  if (poly_test_flag(outline, POLY_PART_OF_LINE)) return true;
  return static_cast<f32>(outline.count) > dblmuldbl(outline.children.size(), LENGTH_PER_HOLE) &&
         clump_compactness(outline) > LEAST_COMPACTNESS &&
         (outline.count < SHORT || clump_stroke_width(outline) < THIN);
}

// A bar or a dark panel; few drawings are that wide and that full.
bool is_filled_rectangle(const POLY_STEP& outline, i32 x_res) {
  constexpr f32 LEAST_INK = 0.9f;
  constexpr f64 NEARLY_EQUAL = 1.2;
  const i32 width = outline.box.width(), height = outline.box.height(), area = std::abs(outline.area);
  const i32 ink = std::abs(poly_area_with_children(outline));
  return width > 2 * x_res && height > x_res / 12 && area > x_res / 10 * x_res / 3 &&
         static_cast<f32>(ink) / static_cast<f32>(area) > LEAST_INK &&
         approximately_equal_double(static_cast<f64>(height) * width, area, NEARLY_EQUAL) &&
         outline_is_rectangular(outline, {static_cast<i16>(height >= 300 ? height / 50 : 5),
                                          static_cast<i16>(width >= 1200 ? width / 200 : 5)});
}

constexpr i32 NO_DRAWING = -1;

// A node on its way through mark_line_graphics.
struct BALANCE {
  POLY_BASE* node;
  i32 drawing;  // place of the one that it may count against, or NO_DRAWING
  bool is_drawing;
  i64 inside = 0;  // balances of the shapes in its holes

  BALANCE(POLY_BASE& n, i32 d) : node(&n), drawing(d) {
    const POLY_STEP* outline = as_outline(&n);
    is_drawing = outline && is_made_of_lines(*outline);
  }

  // Marks the node once everything inside it has its balance.
  i64 settle(i32 x_res) const {
    constexpr i64 WEIGHT_WITH_HOLES = 3;
    i64 balance;
    if (is_drawing) {
      balance = std::abs(poly_area_with_children(*node)) + inside;
      if (balance > 0 && is_filled_rectangle(*as_outline(node), x_res)) balance = 0;
    } else {
      balance = -std::abs((node->height == 1 ? WEIGHT_WITH_HOLES : 1) * node->area);
    }
    poly_set_flag(*node, POLY_LINE_GRAPHIC, balance > 0);
    return balance;
  }
};

}  // namespace

f64 clump_compactness(const POLY_BASE& node) {
  return compactness(outline_perimeter_with_holes(node), poly_area_with_children(node));
}

f64 clump_compactness_at(const POLY_BASE& node, i32 limit) {
  return compactness(outline_perimeter_measure(node, limit), poly_area_with_children_b(node, limit));
}

f64 clump_stroke_width(const POLY_BASE& node) {
  const f32 twice_the_ink = 2 * static_cast<f32>(poly_area_with_children(node));
  return std::abs(static_cast<f64>(twice_the_ink) / static_cast<i32>(outline_perimeter_with_holes(node)));
}

// A pixel n away from the edge is the centre of a square of ink with sides of 2n - 1. The largest square that ends in a
// pixel follows from its neighbours above and to the left, so two rows of them are all that is kept.
i32 outline_max_inner_distance(const POLY_STEP& outline, std::vector<u16>& buffer) {
  constexpr i32 MOST = 255;
  ROW_CROSSINGS runs;
  runs.build(outline);
  const std::size_t row_size = static_cast<std::size_t>(outline.box.width()) + 1;  // with a column of paper on the left
  if (buffer.size() < 2 * row_size) buffer.resize(2 * row_size);
  u16 *above = buffer.data() + 1, *here = above + row_size;
  const auto for_each_run = [&](i32 y, auto&& visit) {
    const std::span<const i16> crossings = runs.line(y);
    for (std::size_t i = 0; i + 1 < crossings.size(); i += 2)
      visit(crossings[i] - outline.box.x0, crossings[i + 1] - outline.box.x0);
  };
  i32 side = 0;
  for (i32 y = runs.first(); y <= runs.end(); ++y) {
    for_each_run(y, [&](i32 from, i32 to) {
      for (i32 x = from; x < to; ++x) {
        here[x] = static_cast<u16>(std::min({here[x - 1], above[x - 1], above[x]}) + 1);
        side = std::max<i32>(side, here[x]);
      }
    });
    for_each_run(y - 1, [&](i32 from, i32 to) { std::fill(above + from, above + to, u16{0}); });
    std::swap(above, here);
  }
  return std::min((side + 1) / 2, MOST);
}

i32 outline_row_changes(const POLY_STEP& outline, std::vector<i32>& rows) {
  ROW_CROSSINGS crossings;
  crossings.build(outline);
  rows.clear();
  for (i32 y = crossings.first(); y < crossings.end(); ++y) rows.push_back(static_cast<i32>(crossings.line(y).size()));
  if (rows.empty()) return 0;
  i32 changes = 0, current = rows[0], previous = rows[0];
  for (const i32 row : rows) {
    if (row == current || row == previous) continue;
    ++changes;
    previous = std::exchange(current, row);
  }
  return changes;
}

i32 mark_line_graphics(POLY_BASE& root, i32 x_res) {
  // Outer nodes stand before inner ones: on the way back, a node finds all that it needs to know.
  std::vector<BALANCE> open{{root, NO_DRAWING}};
  const auto count = [&](const BALANCE& inner) {
    const i64 balance = inner.settle(x_res);
    if (inner.drawing != NO_DRAWING) open[inner.drawing].inside += balance;
    return balance;
  };
  const auto enter = [&](const DLIST<POLY_BASE>& nodes, i32 drawing) {
    for (POLY_BASE* node : nodes) {
      const BALANCE inner(*node, drawing);
      if (node->children.empty())
        count(inner);  // most of a page are specks and plain letters
      else
        open.push_back(inner);
    }
  };
  for (std::size_t i = 0; i < open.size(); ++i) {
    const POLY_BASE& node = *open[i].node;
    if (open[i].is_drawing) {
      for (const POLY_BASE* hole : node.children) enter(hole->children, static_cast<i32>(i));
    } else if (node.height != 1 || node.kind == POLYT_REGN) {
      enter(node.children, NO_DRAWING);
    }
  }
  for (std::size_t i = open.size(); --i > 0;) count(open[i]);
  return static_cast<i32>(std::clamp<i64>(open[0].settle(x_res), -2147483647, 2147483647));
}

}  // namespace zenk
