/*
 * Corrects the text lines of a grid after clumps have first been assigned to rows. Lines whose two
 * sides stand at different heights are broken, low clumps are peeled off into lines of their own,
 * and pieces that belong together are merged, also across rows. Last, empty lines and rows go,
 * rows are put in order and their bounds are set. The steps share the grid's row list and must run
 * in this sequence, since merging may rejoin what the first two cut, and the bounds hold only for
 * the final rows.
 */
#include <algorithm>
#include <cmath>

#include "Engine/blocking/grid/grid_line_assignment.h"
#include "Engine/blocking/lines/line_fit.h"
#include "Engine/blocking/lines/line_split_merge.h"
#include "host/base/statistics.h"

namespace zenk {

namespace {
constexpr f64 SAME_HEIGHT = 0.375;  // of a line's height
}

// --- Breaks ---

namespace {

// Where the letters on one side of a gap stand, against their line.
HISTOGRAM bottoms_beside(const BK_LINE& line, const CLUMP* from, bool to_right, i32 min_size) {
  // Five letters next to the gap are enough to tell the local height; clumps lower than min_size,
  // such as dots, would blur it and are passed over without being counted. A positive value means
  // that the letter ends above the line's bottom.
  constexpr int ENOUGH = 5;
  HISTOGRAM bottoms;
  const i32 most = static_cast<i32>(line.mean_height);
  bottoms.set_min_max(-most, most);
  int count = 0;
  for (const CLUMP* clump = from; clump && count < ENOUGH;
       clump = to_right ? line.clumps.get_next(clump) : line.clumps.get_prev(clump)) {
    if (band_height(*clump) < min_size) continue;
    ++count;
    bottoms.add(static_cast<i32>(line.bottom_at(clump->box.x0) - clump->band_bottom + 0.5));
  }
  return bottoms;
}

// Needs two letters on each side. With a mean height of 24 the tolerance is 9: medians of 0 and 12
// disagree, 0 and 8 do not, unless one side scatters by more than 9.
bool disagree(const HISTOGRAM& left, const HISTOGRAM& right, f64 tolerance) {
  return left.total_count() >= 2 && right.total_count() >= 2 &&
         (std::abs(left.median() - right.median()) > tolerance || std::max(left.sd(), right.sd()) > tolerance);
}

}  // namespace

// Finds at most one break, cuts the line there and returns the right part, which the caller then
// owns; null when the line holds together. The caller visits the right part next, so further
// breaks are found in turn.
std::unique_ptr<LINE_REC> bk_line_find_break(BK_LINE& line, i32 gap, i32 min_size) {
  const f64 tolerance = SAME_HEIGHT * line.mean_height;
  const CLUMP *before = nullptr, *left = line.clumps.front();
  for (CLUMP* clump = left ? line.clumps.get_next(left) : nullptr; clump; clump = line.clumps.get_next(clump)) {
    const CLUMP* const next = line.clumps.get_next(clump);
    if (band_height(*clump) < min_size || !next) continue;
    const i32 width = clump->box.x0 - left->box.x1;
    const bool is_widest = next->box.x0 - clump->box.x1 < width;
    // A narrow gap is still suspect when the clump before it is no letter or digit and the gaps on
    // its two sides add up to too much. With a limit of 40, gaps of 20 and 25 around a dash make
    // 45. The left sample then begins at `before`, leaving the dash out.
    const bool is_word_gap =
        width <= gap && (!before || width + left->box.x0 - before->box.x1 <= gap || reads_as_alnum(*left));
    if (is_widest && !is_word_gap &&
        disagree(bottoms_beside(line, width <= gap && before ? before : left, false, min_size),
                 bottoms_beside(line, clump, true, min_size), tolerance)) {
      std::unique_ptr<LINE_REC> right = bk_line_split_at(line, *clump, line.slope);
      for (BK_LINE* half : {&line, &blocking_of(*right)}) {
        bk_line_fit(*half, min_size);
        half->mean_height = half->height();
      }
      return right;
    }
    before = left, left = clump;
  }
  return nullptr;
}

// --- Lines in their order ---

namespace {

class GridLines {
 public:
  explicit GridLines(LINE_GRID& grid) : grid_(grid), rows_(grid.row_lines), reach_(grid_reach(grid)) {}

  i32 tidy() {
    i32 added = break_lines();
    added += peel_low_clumps();
    merge();
    order();
    return added;
  }

 private:
  i32 break_lines() {
    i32 added = 0;
    for (const auto& row : rows_) {
      if (!row) continue;
      for (LINE_REC* line = row->lines.front(); line; line = row->lines.get_next(line))
        if (auto right = bk_line_find_break(blocking_of(*line), reach_ / 2, grid_.small_height)) {
          row->lines.insert_after(line, right.release());
          ++added;
        }
    }
    return added;
  }

  // What lies wholly below a line goes to one of its own, in the nearest free row.
  i32 peel_low_clumps() {
    i32 added = 0;
    for (i32 i = 0; i < grid_.rows; ++i) {
      if (!rows_[i]) continue;
      for (LINE_REC* line = rows_[i]->lines.front(); line; line = rows_[i]->lines.get_next(line)) {
        auto low = bk_line_peel_low_clumps(blocking_of(*line), grid_.small_height, grid_.tall_height);
        if (!low) continue;
        const BK_LINE& piece = blocking_of(*low);
        const f64 middle = (piece.top_at(piece.left) + piece.bottom_at(piece.left)) / 2;
        // The search first climbs from the piece's own height towards row i, then goes down to the
        // first free row. For i = 4 and a piece at 6, with 5 and 6 taken, it ends at 7. If nothing
        // is free down to the last row, the piece stays in row i as a further line.
        i32 at = line_grid_row_of_y(grid_, static_cast<i32>(middle + 0.5));
        while (at > i && rows_[at]) --at;
        while (at < grid_.rows && rows_[at]) ++at;
        ROW_LINES* home = rows_[i].get();
        if (at < grid_.rows) home = (rows_[at] = std::make_unique<ROW_LINES>()).get();
        home->lines.append_at_end(low.release());
        ++added;
      }
    }
    return added;
  }

  void merge() {
    for (i32 i = 0; i < grid_.rows; ++i) {
      if (!rows_[i]) continue;
      for (LINE_REC* line = rows_[i]->lines.front(); line; line = rows_[i]->lines.get_next(line))
        for (i32 k = i; k < grid_.rows; ++k)
          if (rows_[k] && !merge_row_into(*line, *rows_[i], *rows_[k])) break;
    }
  }
  // Whether lines of the row are near enough to look further down.
  bool merge_row_into(LINE_REC& record, const ROW_LINES& own, ROW_LINES& row) const {
    bool any_near = false;
    for (LINE_REC *other = row.lines.front(), *next = nullptr; other; other = next) {
      // The successor is fetched first, because `other` may be deleted below. The record itself is
      // never merged away, so the loop in merge() can go on from it.
      next = row.lines.get_next(other);
      BK_LINE &line = blocking_of(record), &b = blocking_of(*other);
      const f64 tolerance = SAME_HEIGHT * std::min(line.mean_height, b.mean_height);
      const f64 top = b.top_offset - line.top_offset, bottom = b.bottom_offset - line.bottom_offset;
      const bool is_beside = (&own == &row && own.lines.get_next(&record) == other) ||
                             (b.left - line.right < reach_ && line.left - b.right < reach_);
      // Tops and bottoms must both agree within 0.375 of the lower line's height: for heights of
      // 32 and 24 that is 9 pixels. After a merge the line is fitted again, so the next candidate
      // is compared with the joined line.
      if (other != &record && std::abs(top) < tolerance && std::abs(bottom) < tolerance && is_beside) {
        bk_line_merge(line, b, line.mean_height);
        row.lines.unlink(other);
        delete other;
        bk_line_fit(line, grid_.small_height);
        any_near = true;
      } else {
        any_near |= std::min(top, bottom) < 2 * line.mean_height;
      }
    }
    return any_near;
  }

  void order() {
    std::unique_ptr<ROW_LINES>* previous = nullptr;
    for (auto& row : rows_) {
      if (!row) continue;
      row->top = 32767, row->bottom = -32767;
      row->current = nullptr, row->last = nullptr;
      for (DLIST_ITERATOR line(row->lines); *line;) {
        const BK_LINE& text = blocking_of(**line);
        if (text.clumps.empty()) {
          delete line.remove();
          continue;
        }
        row->top = std::min(row->top, text.top_offset);
        row->bottom = std::max(row->bottom, text.bottom_offset);
        ++line;
      }
      if (row->lines.empty()) {
        row.reset();
        continue;
      }
      // The sums stand for twice the middle of each row. A row that stands too low is carried down
      // past its followers: middles 30, 10, 20 become 10, 20, 30.
      if (previous && (*previous)->top + (*previous)->bottom > row->top + row->bottom) std::swap(*previous, row);
      previous = &row;
    }
    // A second pass, since each row's neighbours are known only after the swaps. The first row has
    // nothing above it and the last nothing below, which null stands for.
    ROW_LINES* above = nullptr;
    for (const auto& row : rows_)
      if (row) {
        row_lines_extend_bounds(above, row.get());
        above = row.get();
      }
    if (above) row_lines_extend_bounds(above, nullptr);
  }

  LINE_GRID& grid_;
  std::vector<std::unique_ptr<ROW_LINES>>& rows_;
  const i32 reach_;
};

}  // namespace

i32 grid_split_merge(LINE_GRID& grid) { return GridLines(grid).tidy(); }

}  // namespace zenk
