// Interior runs of outlines without a bitmap.
//
// A crossing table lists for every row (column) of a range where outlines cross it, sorted; pairs of crossings bound
// the interior runs. Holes are crossings like any other, so their pixels drop out.
#pragma once

#include <span>
#include <vector>

#include "host/base/geometry.h"
#include "host/base/types.h"

namespace zenk {

struct POLY_BASE;
struct POLY_STEP;

enum class CROSSING_AXIS { ROWS, COLUMNS };

template <CROSSING_AXIS AXIS>
class CROSSINGS {
 public:
  // The range is the node's own box. A region takes part with its chain-coded copy.
  void build(const POLY_BASE& node);
  // The outlines of a clump over a given range, with everything below them.
  void build(std::span<POLY_STEP* const> outlines, i32 first, i32 end);
  void clear() { *this = {}; }

  i32 first() const { return first_; }
  i32 end() const { return first_ + static_cast<i32>(starts_.size()) - 1; }
  // Run i of the row goes from element 2 i to element 2 i + 1, exclusive. Empty outside the range.
  std::span<const i16> line(i32 row) const {
    if (row < first() || row >= end()) return {};
    const i32 i = row - first_;
    return {values_.data() + starts_[i], static_cast<std::size_t>(starts_[i + 1] - starts_[i])};
  }
  i32 run_total() const { return static_cast<i32>(values_.size() / 2); }

 private:
  template <class NODE>
  void fill(std::span<NODE* const> nodes, i32 first, i32 end);

  i32 first_ = 0;
  std::vector<i32> starts_{0};  // where each line begins in `values_`, and the end
  std::vector<i16> values_;
};
extern template class CROSSINGS<CROSSING_AXIS::ROWS>;
extern template class CROSSINGS<CROSSING_AXIS::COLUMNS>;
using ROW_CROSSINGS = CROSSINGS<CROSSING_AXIS::ROWS>;
using COLUMN_CROSSINGS = CROSSINGS<CROSSING_AXIS::COLUMNS>;

inline void row_crossings_build(ROW_CROSSINGS& table, const POLY_BASE& node) { table.build(node); }
inline void row_crossings_build_list(ROW_CROSSINGS& table, std::span<POLY_STEP* const> outlines, i32 first, i32 end) {
  table.build(outlines, first, end);
}
inline std::span<const i16> row_crossings_row(const ROW_CROSSINGS& table, i32 y) { return table.line(y); }
inline i32 row_crossings_run_total(const ROW_CROSSINGS& table) { return table.run_total(); }

}  // namespace zenk
