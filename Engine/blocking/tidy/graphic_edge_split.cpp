/*
 * Compares the boxes of texts with those of the pictures and boxes around them, and joins or parts
 * texts accordingly. For small boxes, the child texts are sorted by height on the page and merged
 * into the topmost if they follow closely. For large pictures, each undecided text that crosses
 * just one horizontal edge is searched for the pair of lines at that edge, split there, and all
 * texts go through Boxup once at the end.
 */
#include "Engine/blocking/tidy/graphic_edge_split.h"

#include <algorithm>
#include <optional>
#include <vector>

#include "Core/ocrclass/letters/clump_measures.h"
#include "Engine/blocking/records/region_blocking.h"
#include "Engine/blocking/tidy/regions/region_merge.h"

namespace zenk {

bool compare_line_position(const LINE_REC& a, const LINE_REC& b) {
  return a.box.y0 != b.box.y0 ? a.box.y0 < b.box.y0 : a.box.x0 < b.box.x0;
}

// --- Small boxes ---

namespace {

// Needs a blocking record and at least one line; stacked_texts lets only such regions through.
f64 size_of(const POLY_REGN& region) {
  return text_size_of(blocking_of(*region.lines.front()), *blocking_of(region)).x;
}

// From top to bottom; none when they do not follow each other closely.
REGION_LIST stacked_texts(const POLY_REGN& box) {
  REGION_LIST texts;
  for (POLY_BASE* child : box.children)
    if (POLY_REGN* region = as_region(child); region && region->type == TEXT_REGN && region->text_state != STATE_YES &&
                                              blocking_of(*region) && !region->lines.empty())
      texts.push_back(region);
  std::ranges::stable_sort(texts, {}, [](const POLY_REGN* region) { return region->box.y0; });
  const auto breaks_off = [](const POLY_REGN* upper, const POLY_REGN* lower) {
    const i32 gap = lower->box.y0 - upper->box.y1;
    return gap < 0 || gap > size_of(*upper) + size_of(*lower);
  };
  // One bad gap, or two texts that overlap in height, rejects the whole stack, not just that pair.
  if (std::ranges::adjacent_find(texts, breaks_off) != texts.end()) texts.clear();
  return texts;
}

}  // namespace

void join_stacked_box_texts(REGION_LIST& texts, const REGION_LIST& others, bool one_line_regions, i32 dpi) {
  for (const POLY_REGN* box : others) {
    // As dpi is pixels to the inch, a box must be under two inches both ways.
    if (box->type != BOX_REGN || box->box.width() >= 2 * dpi || box->box.height() >= 2 * dpi) continue;
    const REGION_LIST stack = stacked_texts(*box);
    for (std::size_t i = 1; i < stack.size(); ++i) merge_regions(*stack[0], *stack[i], texts, one_line_regions);
  }
}

// --- Large pictures ---

bool line_of_elongated_clumps(const BK_LINE& line) {
  constexpr f32 ELONGATED = 2;
  constexpr i32 LEAST = 30, DENSEST = 4;
  const i32 height = line.owner->box.height(), count = static_cast<i32>(line.clumps.size());
  // Bounds the clumps by the shape of the line: one 400 wide and 40 high may hold up to 40.
  if (height <= 0 || count * height > DENSEST * line.owner->box.width()) return false;
  const auto elongated = static_cast<i32>(
      std::ranges::count_if(line.clumps, [](const CLUMP* clump) { return clump_shape_factor(*clump) >= ELONGATED; }));
  return elongated >= LEAST && 2 * elongated >= count;
}

namespace {

// Runs into its top or its bottom.
bool crosses_edge(const I2BOX& text, const I2BOX& picture) {
  const bool over_top = text.y0<picture.y0, over_bottom = text.y1> picture.y1;
  // Exactly one edge: a text that spans the picture from above to below, or lies wholly between
  // its edges, does not count.
  return text.overlaps(picture) && over_top != over_bottom;
}

// Half the height is enough, but the width must lie wholly inside. A line of strokes is refused,
// which ends the count in find_edge.
bool lies_in(const LINE_REC& line, const I2BOX& picture) {
  return 2 * line.box.v_overlap(picture) >= line.box.height() && line.box.x0 >= picture.x0 &&
         line.box.x1 <= picture.x1 && !line_of_elongated_clumps(blocking_of(line));
}

struct LINE_PAIR {
  LINE_REC *upper, *lower;
};
// The lines between which the text leaves the picture.
std::optional<LINE_PAIR> find_edge(const POLY_REGN& text, const I2BOX& picture) {
  constexpr std::size_t MOST = 2;
  const std::vector<LINE_REC*> lines(text.lines.begin(), text.lines.end());
  const I2BOX& first = lines.front()->box;
  // A first line inside means that the text leaves through the bottom, so lines are counted from
  // the top; otherwise they are counted from the last one upwards.
  const bool from_top = picture.contains(first);
  if (!from_top && first.overlaps(picture)) return {};
  std::size_t inside = 0;
  while (inside < lines.size() && lies_in(*lines[from_top ? inside : lines.size() - 1 - inside], picture)) ++inside;
  if (inside == 0 || inside > MOST || inside + 1 >= lines.size()) return {};
  const std::size_t lower = from_top ? inside : lines.size() - inside;
  return LINE_PAIR{lines[lower - 1], lines[lower]};
}

}  // namespace

void split_at_graphic_edges(REGION_LIST& texts, const REGION_LIST& others, const DLIST<POLY_BASE>& columns,
                            const SPLIT_PASS& pass, i32 dpi) {
  bool any = false;
  for (const POLY_REGN* picture : others) {
    const I2BOX& box = picture->box;
    if (box.width() < dpi || box.height() < dpi) continue;
    for (std::size_t i = 0; i < texts.size(); ++i) {
      POLY_REGN& text = *texts[i];
      const auto holds = [&text](const POLY_BASE* column) { return column->box.contains(text.box); };
      if (text.text_state != STATE_UNDECIDED || !text.parent || text.lines.empty() || !crosses_edge(text.box, box) ||
          std::ranges::any_of(columns, holds))
        continue;
      const std::optional<LINE_PAIR> edge = find_edge(text, box);
      POLY_REGN* upper = edge ? split_region_at_widest_gap(text, *edge->upper, pass.skew, edge->lower) : nullptr;
      if (!upper) continue;
      // The new region goes before the rest of its text, and the index steps past both, so neither
      // is tried again with this picture; later pictures see both.
      texts.insert(texts.begin() + static_cast<std::ptrdiff_t>(i++), upper);
      any = true;
    }
  }
  if (any) Boxup(texts, nullptr, pass.one_line_regions, pass.flags);
}

}  // namespace zenk
