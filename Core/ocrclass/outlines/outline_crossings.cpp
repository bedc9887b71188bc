#include "Core/ocrclass/outlines/outline_crossings.h"

#include <algorithm>

#include "Core/ocrclass/records/chain_outline.h"
#include "Core/ocrclass/records/region.h"

namespace zenk {

namespace {

struct CROSSING {
  u32 line;  // counted from the first one of the range
  i16 at;
};

const POLY_STEP* chain_of(const POLY_BASE& node) {
  const POLY_REGN* region = as_region(&node);
  return region ? region->step_copy.get() : as_outline(&node);
}

// Appends where the node's outline, and those of all that lies below it, cross the rows (or columns) of the range.
template <CROSSING_AXIS AXIS>
void row_crossings_add(const POLY_BASE& node, i32 first, u32 lines, std::vector<CROSSING>& crossings) {
  constexpr bool ROWS = AXIS == CROSSING_AXIS::ROWS;
  std::size_t count = crossings.size();
  poly_tree_visit(node, [&](const POLY_BASE& n) {
    const POLY_STEP* outline = chain_of(n);
    if (!outline) return;
    // Half of all steps cross a line, in an order that no processor foresees: all are written, most of them over.
    crossings.resize(count + static_cast<std::size_t>(outline->count) + 1);
    CROSSING* out = crossings.data() + count;
    for_each_step(*outline, [&](i32 x, i32 y, int code) {
      const u32 line = static_cast<u32>((ROWS ? y - (code == 1) : x - (code == 2)) - first);
      *out = {line, static_cast<i16>(ROWS ? x : y)};
      out += ((code & 1) == ROWS) & (line < lines);
    });
    count = static_cast<std::size_t>(out - crossings.data());
  });
  crossings.resize(count);
}

}  // namespace

template <CROSSING_AXIS AXIS>
void CROSSINGS<AXIS>::build(const POLY_BASE& node) {
  const POLY_STEP* outline = chain_of(node);
  if (!outline) return clear();
  const POLY_BASE* const nodes[] = {&node};
  const I2BOX& box = outline->box;
  if constexpr (AXIS == CROSSING_AXIS::ROWS)
    fill<const POLY_BASE>(nodes, box.y0, box.y1);
  else
    fill<const POLY_BASE>(nodes, box.x0, box.x1);
}

template <CROSSING_AXIS AXIS>
void CROSSINGS<AXIS>::build(std::span<POLY_STEP* const> outlines, i32 first, i32 end) {
  fill(outlines, first, end);
}

template <CROSSING_AXIS AXIS>
template <class NODE>
void CROSSINGS<AXIS>::fill(std::span<NODE* const> nodes, i32 first, i32 end) {
  first_ = first;
  const u32 lines = static_cast<u32>(std::max(end - first, 0));
  std::vector<CROSSING> crossings;
  for (const NODE* node : nodes) row_crossings_add<AXIS>(*node, first, lines, crossings);

  // Element i + 1 says where line i goes on, and so, in the end, where line i + 1 begins.
  starts_.assign(lines + 2, 0);
  for (const CROSSING& c : crossings) ++starts_[c.line + 2];
  for (std::size_t i = 2; i < starts_.size(); ++i) starts_[i] += starts_[i - 1];
  values_.resize(crossings.size());
  for (const CROSSING& c : crossings) values_[starts_[c.line + 1]++] = c.at;
  starts_.pop_back();
  for (u32 i = 0; i < lines; ++i) std::sort(values_.begin() + starts_[i], values_.begin() + starts_[i + 1]);
}

template class CROSSINGS<CROSSING_AXIS::ROWS>;
template class CROSSINGS<CROSSING_AXIS::COLUMNS>;

}  // namespace zenk
