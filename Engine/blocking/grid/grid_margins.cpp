/*
 * Finds the straight edges of text columns in two stages. First each cell with a letter looks left
 * and right, and leaves a mark where a wide gap ends or begins, where a narrow one lies, or where
 * text runs through without a gap. Then the marks of one kind are chained down the rows into
 * lines, which share a slope that is estimated again as they grow. Marks of running text shorten a
 * growing line's patience and later cut off its ends. Marking must therefore be complete before
 * any chaining starts.
 */
#include "Engine/blocking/grid/grid_margins.h"

#include <algorithm>
#include <cmath>
#include <span>

#include "Core/ocrclass/letters/letter_operations.h"

namespace zenk {

// --- Marks ---

namespace {

class MarginMarker {
 public:
  explicit MarginMarker(LINE_GRID& grid)
      : grid_(grid),
        narrowest_(grid.loose_text ? grid.speck_height : 0),
        widest_in_text_(grid.loose_text ? grid.tall_height : (grid.small_height + grid.median_height) / 2),
        reach_(3 * grid.median_height / GRID_CELL_SIZE + 1) {}

  void mark(i32 column, i32 row) {
    const CLUMP* const first = first_letter(*line_grid_cell_at(grid_, column, row).clumps);
    if (!first) return;
    column_ = column, row_ = row;
    GAPPED_SPAN span{first->box.x0, first->box.x1};
    feed(span, column);
    mark_narrow_gap(span);
    bool any_left = false, any_right = false;
    // Each side is searched only as far as the nearest column with anything in it. What lies
    // beyond would say nothing about the gap next to this letter.
    for (i32 i = 1; i <= reach_ && i <= column && !any_left; ++i) any_left = feed(span, column - i);
    if (any_left) mark_narrow_gap(span);
    for (i32 i = 1; i <= reach_ && column + i < grid_.columns && !any_right; ++i) any_right = feed(span, column + i);
    // Both sides are judged by the same gap of the finished span. A wide gap from 100 to 130 gives
    // a left margin at 130, where text begins again, and a right margin at 100, where it ends.
    mark_side(span, LEFT_MARGINS, any_left, span.start, span.gap_end);
    mark_side(span, RIGHT_MARGINS, any_right, span.end, span.gap_start);
    if (any_left || any_right) mark_narrow_gap(span);
  }

 private:
  const CLUMP* first_letter(const CELL_CLUMPS& clumps) const {
    for (const CLUMP* clump : clumps[clumps[NORMAL_CLUMPS].empty() ? TALL_CLUMPS : NORMAL_CLUMPS])
      if (grid_.loose_text || clump->box.height() >= grid_.small_height) return clump;
    return nullptr;
  }

  // Adds what stands in the column, in this row or beside it. Whether there was anything.
  bool feed(GAPPED_SPAN& span, i32 column) const {
    bool any = false;
    for_cell_and_beside(grid_, column, row_, [&](const GRID_CELL& cell, i32, i32) {
      for (int list = TALL_CLUMPS; list < CELL_LISTS; ++list) {
        // The lists are ordered from tall to small, so everything after this point is small too.
        // In normal text dots and accents are left out, as they would seem to fill a gap; in loose
        // text they may be all there is.
        if (list >= SMALL_CLUMPS && !grid_.loose_text) break;
        for (const CLUMP* clump : (*cell.clumps)[list]) {
          const I2BOX& box = clump->box;
          const bool is_dot = box.height() < grid_.small_height && box.width() < grid_.small_height;
          if (list == NORMAL_CLUMPS && is_dot && !grid_.loose_text) continue;
          extend_span(span, box.x0, box.x1);
          any = true;
        }
      }
    });
    return any;
  }

  static i32 gap_of(const GAPPED_SPAN& span) { return span.gap_end - span.gap_start; }

  void mark_narrow_gap(const GAPPED_SPAN& span) {
    const i32 gap = gap_of(span);
    if (grid_.loose_text || gap <= narrowest_ || gap > widest_in_text_) return;
    const i32 x = (span.gap_start + span.gap_end) / 2;
    CELL_MARK& mark = mark_of(line_grid_col_of_x(grid_, x), GAP_LINES);
    // The first gap found in a cell stays, though several letters around it may report it.
    if (mark.x < 0) mark = {clamp_i16(x), static_cast<u16>(gap)};
  }

  void mark_side(const GAPPED_SPAN& span, ALIGNMENT_KIND side, bool any, i32 end, i32 gap_end) {
    const i32 gap = gap_of(span);
    if (!any) {
      // Nothing was met within the reach, so the true width is unknown and the whole reach is
      // entered: 80 pixels for 5 cells.
      mark_of(line_grid_col_of_x(grid_, end), side) = {clamp_i16(end), static_cast<u16>(GRID_CELL_SIZE * reach_)};
    } else if (gap > widest_in_text_) {
      mark_of(line_grid_col_of_x(grid_, gap_end), side) = {clamp_i16(gap_end), static_cast<u16>(gap)};
    } else {
      run_through(column_, side);
      if (column_ > 0 && line_grid_col_of_x(grid_, span.start) < column_) run_through(column_ - 1, side);
      if (column_ + 1 < grid_.columns && line_grid_col_of_x(grid_, span.end) > column_) run_through(column_ + 1, side);
    }
  }
  void run_through(i32 column, ALIGNMENT_KIND side) {
    // Fills only untouched cells, so a margin or a drawn vertical rule is never replaced by this
    // weaker sign. A margin found later may replace it.
    if (CELL_MARK& mark = mark_of(column, side); mark.x == CELL_MARK::UNSET) mark.x = CELL_MARK::TEXT_RUNS_THROUGH;
  }
  CELL_MARK& mark_of(i32 column, ALIGNMENT_KIND kind) { return line_grid_cell_at(grid_, column, row_).marks[kind - 1]; }

  LINE_GRID& grid_;
  const i32 narrowest_, widest_in_text_;  // gaps
  const i32 reach_;                       // cells
  i32 column_ = 0, row_ = 0;
};

}  // namespace

void line_grid_mark_margins(LINE_GRID& grid) {
  MarginMarker marker(grid);
  for (i32 row = 0; row < grid.rows; ++row)
    for (i32 column = 0; column < grid.columns; ++column) marker.mark(column, row);
}

// --- Slope ---

namespace {

using GROWING_LINES = std::vector<std::unique_ptr<LSQ_ROW>>;

// Averages the slopes of growing and finished lines and gives the result to all of them. Refitting
// comes first, since an earlier call has forced a common slope on them. Long, dense, straight
// lines weigh most: 800 pixels with 20 points and an rms of 0.5 weigh 32000, 100 pixels with 5
// points and an rms of 1 only 500. The least rms keeps a perfectly straight line from dividing by
// zero. Shorter lines have no vote but take the slope; without voters it is 0.
f64 common_slope(const LINE_GRID& grid, const GROWING_LINES& growing, GRID_RESULT_LISTS& found) {
  constexpr i32 LEAST_POINTS = 5;
  const f64 least_rms = 0.0025 * grid.median_height;
  f64 sum = 0, all = 0;
  const auto for_each_line = [&](auto visit) {
    for (const auto& line : growing)
      if (line) visit(*line);
    for (const auto& list : found.lists)
      for (LSQ_ROW* line : list) visit(*line);
  };
  for_each_line([&](LSQ_ROW& line) {
    if (line.count < LEAST_POINTS) return;
    lsq_row_refit(line);
    const f64 weight = static_cast<f64>(line.end - line.start) * line.count / std::max(line.rms, least_rms);
    sum += weight * line.slope, all += weight;
  });
  const f64 slope = all > 0 ? sum / all : 0;
  for_each_line([slope](LSQ_ROW& line) { lsq_row_set_slope(line, slope); });
  return slope;
}

}  // namespace

void line_grid_common_slope(const LINE_GRID& grid, GRID_RESULT_LISTS& found) {
  found.slope = common_slope(grid, {}, found);
}

// --- Lines ---

namespace {

constexpr i32 LEAST_POINTS = 5;

// Goes down the rows of cells. Each column holds at most one line that still grows.
class Alignments {
 public:
  Alignments(LINE_GRID& grid, ALIGNMENT_KIND kind, GRID_RESULT_LISTS& found)
      : grid_(grid), kind_(kind), found_(found), growing_(static_cast<std::size_t>(grid.columns)) {
    found.slope = 0;
  }

  void build() {
    for (i32 row = 0; row < grid_.rows; ++row) {
      for (i32 column = 0; column < grid_.columns; ++column)
        if (const CELL_MARK& mark = mark_at(column, row); mark.x >= 0) add_mark(mark, column, row);
      for (i32 column = 0; column < grid_.columns; ++column)
        if (growing_[column] && has_ended(column, row)) finish(growing_[column]);
    }
    for (auto& line : growing_)
      if (line) finish(line);
    // Trimming waits until all lines are finished, when their slope no longer changes.
    for (DLIST_ITERATOR line(found_[kind_]); *line;) {
      if (trim(**line))
        ++line;
      else
        delete line.remove();
    }
  }

 private:
  const CELL_MARK& mark_at(i32 column, i32 row) const { return line_grid_cell_at(grid_, column, row).marks[kind_ - 1]; }

  void add_mark(const CELL_MARK& mark, i32 column, i32 row) {
    constexpr f64 NEAR = 0.5, SLOPE = 0.25;
    const i32 y = line_grid_y_of_row(grid_, row);
    const i32 nearest = nearest_line(mark.x, y, column);
    if (nearest >= 0) {
      const LSQ_ROW& line = *growing_[nearest];
      const f64 distance = lsq_row_distance(line, mark.x, y);
      // Before a slope is known, a line may lean by a quarter of the distance since its last
      // point: 12 pixels after 48. Afterwards half a median height is allowed, however long the
      // pause was.
      const f64 most = knows_slope_ ? NEAR * grid_.median_height : SLOPE * (y - line.end);
      if (distance > most) {
        // A mark too far from its nearest line starts another only if it is a full cell away and
        // its column is free. Otherwise it is dropped, so that one edge does not yield two lines.
        if (nearest != column && distance >= GRID_CELL_SIZE && !growing_[column]) start_line(mark, column, row);
        return;
      }
    }
    if (nearest < 0) return start_line(mark, column, row);
    add_point(*growing_[nearest], mark, row);
    estimate_slope();
    // The line follows its marks into their column. If another line grows there, it stays where it
    // was, as a column holds only one.
    if (!growing_[column]) growing_[column] = std::move(growing_[nearest]);
  }

  i32 nearest_line(i32 x, i32 y, i32 column) const {
    i32 nearest = -1;
    f64 least = 0;
    // The mark's own column is tried first and wins a tie.
    for (const i32 at : {column, column - 1, column + 1}) {
      if (at < 0 || at >= grid_.columns || !growing_[at]) continue;
      const f64 distance = lsq_row_distance(*growing_[at], x, y);
      if (nearest < 0 || distance < least) nearest = at, least = distance;
    }
    return nearest;
  }

  void start_line(const CELL_MARK& mark, i32 column, i32 row) {
    growing_[column] = std::make_unique<LSQ_ROW>();
    growing_[column]->row_index = kind_;
    add_point(*growing_[column], mark, row);
    lsq_row_set_slope(*growing_[column], found_.slope);
  }

  void add_point(LSQ_ROW& line, const CELL_MARK& mark, i32 row) {
    const i32 y = line_grid_y_of_row(grid_, row);
    // Lines count only from their fifth point on. With marks at 100, 116, 132, 148 and 164 the
    // fifth adds the full 64 pixels, and one at 180 adds 16 more.
    if (line.count >= LEAST_POINTS) aligned_ += std::max(0, y - line.end);
    if (lsq_row_add_point(line, {mark.x, y, row, mark.width}) && line.count == LEAST_POINTS)
      aligned_ += line.end - line.start;
  }

  // Once for every two inches of margin; on large pages as often as it grows by an eighth, since each time costs a look
  // at all lines.
  void estimate_slope() {
    // At 300 dots per inch the first estimate comes after 600 pixels; with 8000 already behind it,
    // the next waits for 1000.
    const bool is_due = aligned_ > std::max<i64>(2 * grid_.resolution, aligned_before_ / 8);
    if (!is_due || (kind_ == GAP_LINES && knows_slope_)) return;
    found_.slope = common_slope(grid_, growing_, found_);
    knows_slope_ = true;
    aligned_before_ += aligned_;
    aligned_ = 0;
  }

  bool has_ended(i32 column, i32 row) const {
    constexpr f64 REACH = 6;  // median heights
    LSQ_ROW& line = *growing_[column];
    // Counts up as it is asked, so it may be called only once per row for each line. At a median
    // height of 24 a line waits 144 pixels for its next mark, and 24 less for each row in which
    // text ran through.
    if (mark_at(column, row).x == CELL_MARK::TEXT_RUNS_THROUGH) ++line.pending;
    return line_grid_y_of_row(grid_, row) > line.end + (REACH - line.pending) * grid_.median_height;
  }

  bool stands_out(const LSQ_ROW& line) const { return lsq_row_is_outlier(line, 0.25 * grid_.median_height); }
  void finish(std::unique_ptr<LSQ_ROW>& line) {
    if (stands_out(*line)) found_[kind_].append_at_end(line.release());
    // Frees a rejected line. After a release nothing is left to free, and in both cases the column
    // is open for a new one.
    line.reset();
  }

  // Cuts off ends that lie apart, or behind text. Whether a line is left.
  bool trim(LSQ_ROW& line) const {
    // Each round works on the front and then reverses the points, so the second one trims the
    // other end and restores the order. It stops after two good points in a row: bad, good, bad,
    // good, good loses the first three. The last point is not tested itself, so at least one
    // remains.
    std::vector<LSQ_POINT>& points = line.points;
    for (int end = 0; end < 2; ++end) {
      constexpr int GOOD_ENOUGH = 2;
      const f64 most = std::max(1.0, 3 * line.rms);
      std::size_t bad = 0;
      int good = 0;
      for (std::size_t i = 0; i + 1 < points.size() && good < GOOD_ENOUGH; ++i) {
        const bool is_bad =
            lsq_row_distance(line, points[i].a, points[i].b) > most || is_crossed(points[i], points[i + 1]);
        good = is_bad ? 0 : good + 1;
        if (is_bad) bad = i + 1;
      }
      points.erase(points.begin(), points.begin() + static_cast<std::ptrdiff_t>(bad));
      std::ranges::reverse(points);
    }
    lsq_row_recompute(line);
    return stands_out(line);
  }
  bool is_crossed(const LSQ_POINT& from, const LSQ_POINT& to) const {
    // The points run upwards in trim's second round, hence the step of either sign. For rows 10 to
    // 14 the first point's x serves rows 10 and 11, the second's the rest.
    const i32 step = from.key < to.key ? 1 : -1, rows = std::abs(to.key - from.key);
    for (i32 i = 0; i <= rows; ++i) {
      const i32 x = 2 * i < rows ? from.a : to.a;
      if (mark_at(line_grid_col_of_x(grid_, x), from.key + i * step).x == CELL_MARK::TEXT_RUNS_THROUGH) return true;
    }
    return false;
  }

  LINE_GRID& grid_;
  const ALIGNMENT_KIND kind_;
  GRID_RESULT_LISTS& found_;
  GROWING_LINES growing_;  // by column
  bool knows_slope_ = false;
  i64 aligned_ = 0;         // length of lines since the slope was estimated, in pixels
  i64 aligned_before_ = 0;  // and until then
};

}  // namespace

void line_grid_build_alignments(LINE_GRID& grid, ALIGNMENT_KIND kind, GRID_RESULT_LISTS& found) {
  Alignments(grid, kind, found).build();
}

}  // namespace zenk
