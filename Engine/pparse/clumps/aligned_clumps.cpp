#include "Engine/pparse/clumps/aligned_clumps.h"

#include <algorithm>
#include <cstdlib>
#include <map>
#include <tuple>
#include <vector>

#include "Core/ocrclass/records/engine_state.h"
#include "Core/ocrclass/records/region.h"
#include "Engine/pparse/clumps/shape_measures.h"
#include "Engine/pparse/records/decomp_flags.h"
#include "host/base/statistics.h"

namespace zenk {

namespace {

constexpr std::size_t LEAST_NEIGHBOURS = 3;

// Large clumps by the row of their middle, so that a character looks only at those beside it.
using NEIGHBOURS = std::multimap<i32, I2BOX>;

// Columns are looked at as rows, with the axes exchanged.
constexpr I2BOX as_row(const I2BOX& box) { return {box.y0, box.x0, box.y1, box.x1}; }

// Tops and bottoms of a chain of neighbours. What stands above one another, such as the parts of one character, counts
// as one.
void add_ends(const std::vector<I2BOX>& chain, CMean& tops, CMean& bottoms) {
  for (std::size_t i = 0; i < chain.size();) {
    I2BOX group = chain[i];
    for (++i; i < chain.size() && group.h_overlap(chain[i]) > 0; ++i) group |= chain[i];
    tops.Add(group.y0);
    bottoms.Add(group.y1);
  }
}

bool clump_row_aligned(const I2BOX& box, const NEIGHBOURS& neighbours) {
  const i32 height = box.height();
  std::vector<I2BOX> left, right;
  for (auto at = neighbours.lower_bound(box.y0 - 1); at != neighbours.end() && at->first <= box.y1 + 1; ++at) {
    const I2BOX& other = at->second;
    const i32 common = box.v_overlap(other);
    if (common >= other.height() / 2 && common >= height / 3) (other.x0 >= box.x0 ? right : left).push_back(other);
  }
  // By left edge. The rest makes the order the same in whatever order the clumps came.
  const auto is_before = [](const I2BOX& a, const I2BOX& b) {
    return std::tie(a.x0, a.y0, a.x1, a.y1) < std::tie(b.x0, b.y0, b.x1, b.y1);
  };
  std::sort(right.begin(), right.end(), is_before);
  std::sort(left.rbegin(), left.rend(), is_before);

  // Both chains end at the first wide gap.
  std::size_t count = 0;
  for (i32 edge = box.x1; count < right.size() && right[count].x0 <= edge + 2 * height; ++count) edge = right[count].x1;
  right.resize(count);
  count = 0;
  for (i32 edge = box.x0; count < left.size() && left[count].x1 >= edge - 2 * height; ++count) edge = left[count].x0;
  left.resize(count);
  if (left.size() + right.size() < LEAST_NEIGHBOURS) return false;

  CMean tops, bottoms;
  add_ends(left, tops, bottoms);
  add_ends(right, tops, bottoms);
  const auto is_near = [&](const CMean& mean, i32 own) { return std::abs(mean.Get(10, 2) - own) <= height / 6; };
  return is_near(tops, box.y0) && is_near(bottoms, box.y1);
}

bool clump_column_aligned(const I2BOX& box, const NEIGHBOURS& neighbours) {
  return clump_row_aligned(as_row(box), neighbours);
}

// The outline that a small region of one colour frames, or null.
POLY_BASE* framed_outline(const POLY_REGN& region, i32 x_res) {
  constexpr i32 FRAME = 6;  // pixels on both sides together
  const I2BOX& box = region.box;
  if (region.type != CONT_REGN || !poly_test_flag(region, POLY_COLOR) || box.width() >= x_res || box.height() >= x_res)
    return nullptr;
  const auto area = [](const POLY_BASE* node) { return node->box.width() * node->box.height(); };
  POLY_BASE* largest = nullptr;
  for (POLY_BASE* child : region.children) {
    if (child->kind != POLYT_STEP) return nullptr;
    if (!largest || area(child) > area(largest)) largest = child;
  }
  const bool fills_region =
      region.children.size() == 1 || (largest && area(largest) >= (box.width() - FRAME) * (box.height() - FRAME));
  return fills_region ? largest : nullptr;
}

bool is_large(const POLY_BASE& node, i32 size) { return node.box.width() > size || node.box.height() > size; }

// The strokes and the number of parts that a character may have.
bool may_be_character(const POLY_BASE& outline, bool any_parts) {
  constexpr i32 MANY_PARTS = 12;
  constexpr i32 SMALL = 5;  // pixels
  i32 parts = 0;
  for (const POLY_BASE* child : outline.children)
    if (!any_parts && is_large(*child, SMALL) && ++parts == MANY_PARTS) return false;
  const i32 width = outline.box.width(), stroke = static_cast<i32>(clump_stroke_width(outline));
  return width / 40 <= stroke && stroke <= width / 2;
}

}  // namespace

void find_aligned_clumps(DLIST<POLY_BASE>& nodes, i32 x_res, std::span<POLY_BASE* const> containers, u32 flags) {
  if (containers.empty()) return;
  NEIGHBOURS rows, columns;
  const auto add_neighbour = [&](const I2BOX& box) {
    rows.emplace((box.y0 + box.y1) / 2, box);
    columns.emplace((box.x0 + box.x1) / 2, as_row(box));
  };
  for (const POLY_BASE* node : nodes)
    if (node->kind == POLYT_STEP && poly_test_flag(*node, POLY_CLUMP) && is_large(*node, x_res / 4))
      add_neighbour(node->box);
  if (rows.size() < LEAST_NEIGHBOURS) return;

  for (POLY_BASE* node : containers) {
    if (engine_state().cancelled()) return;
    const i32 width = node->box.width(), height = node->box.height();
    if (width > 2 * height || width > 4 * x_res || height > 4 * x_res) continue;
    const POLY_REGN* region = as_region(node);
    POLY_BASE* outline = region ? framed_outline(*region, x_res) : node;
    if (!outline || !may_be_character(*outline, flags & DECOMP_EAST_ASIAN)) continue;
    if (!clump_row_aligned(outline->box, rows) && !clump_column_aligned(outline->box, columns)) continue;
    poly_set_flag(*outline, POLY_CLUMP);
    poly_set_flag(*node, POLY_CLUMP);
    add_neighbour(node->box);
  }
}

}  // namespace zenk
