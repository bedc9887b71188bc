/*
 * Joins candidate boxes of text into columns in passes over one list: first words of one line,
 * then near, short or bridged pairs until nothing changes, then each column with its nearest
 * neighbour above or below. Stray candidates that lie on wide text stay out of these passes and
 * come in before the last step. That step drops what is short or thinly filled and marks narrow
 * columns as parts of a table. Boxes, row counts and covered heights grow with each join, and
 * later tests read them, so the order of the passes decides the result.
 */
#include "Engine/blocking/tidy/columns/column_merge.h"

#include <algorithm>
#include <iterator>
#include <optional>
#include <utility>

#include "Core/ocrclass/records/text_line.h"
#include "Engine/blocking/records/region_blocking.h"
#include "host/base/statistics.h"

namespace zenk {

// An obstacle counts if it touches the box around both but neither of the two. If they stand apart
// vertically by more than the lower line height, such an obstacle is enough; otherwise it must
// also be more than twice as wide as the narrower one.
bool columns_blocked(const COLUMN& a, const COLUMN& b, std::span<const COLUMN> obstacles) {
  I2BOX both = a.box;
  both |= b.box;
  // A negative overlap is a distance, here and in the tests below: boxes 50 apart give -50.
  const bool are_apart = -a.box.v_overlap(b.box) > std::min(a.line_height, b.line_height);
  const i32 narrower = std::min(a.box.width(), b.box.width());
  return std::ranges::any_of(obstacles, [&](const COLUMN& obstacle) {
    return obstacle.box.overlaps(both) && !obstacle.box.overlaps(a.box) && !obstacle.box.overlaps(b.box) &&
           (are_apart || obstacle.box.width() > 2 * narrower);
  });
}

bool columns_side_by_side(const COLUMN& a, const COLUMN& b) {
  constexpr i32 LEAST_LINES = 5;
  constexpr f64 SAME_WIDTH = 1.01;
  // For a column 800 wide the gutter may be 1 to 100 wide. Sharing half the height of one of the
  // two is enough, so a short column beside a long one passes.
  const i32 common = a.box.v_overlap(b.box), gutter = -a.box.h_overlap(b.box);
  return a.line_num >= LEAST_LINES && b.line_num >= LEAST_LINES && gutter >= 1 && gutter <= a.box.width() / 8 &&
         (2 * common >= a.box.height() || 2 * common >= b.box.height()) &&
         approximately_equal_double(a.box.width(), b.box.width(), SAME_WIDTH);
}

namespace {

I2BOX union_of(const COLUMN& a, const COLUMN& b) {
  I2BOX both = a.box;
  return both |= b.box;
}
i32 narrower_width(const COLUMN& a, const COLUMN& b) { return std::min(a.box.width(), b.box.width()); }
i32 lower_line(const COLUMN& a, const COLUMN& b) { return std::min(a.line_height, b.line_height); }
bool overlap_by(f64 share, const COLUMN& a, const COLUMN& b) {  // of the heights of both
  const i32 common = a.box.v_overlap(b.box);
  return common >= share * a.box.height() && common >= share * b.box.height();
}

// Rows at one height count once.
i32 rows_of_both(const COLUMN& a, const COLUMN& b) {
  const i32 common = std::max(0, a.box.v_overlap(b.box)),
            height = std::max(1, std::min(a.box.height(), b.box.height()));
  const i32 fewer = std::min(a.line_num, b.line_num), more = std::max(a.line_num, b.line_num);
  // The smaller count is weighed by the part of the lesser height that is not shared. With 10 and
  // 4 rows, a lesser height of 100 and 50 of it shared, this gives 10 + 4 * 50 / 100 = 12; one
  // above the other they give 14, level with each other 10.
  return more + fewer * std::max(0, height - common) / height;
}

// The line height and the row count are set before the box, since they depend on the old counts
// and boxes. The line gap stays that of `column`. Covered heights are added even for texts side by
// side, which later betrays a column made of several.
void absorb(COLUMN& column, const COLUMN& other) {
  if (other.line_num > column.line_num) column.line_height = other.line_height;
  column.line_num = rows_of_both(column, other);
  column.box |= other.box;
  column.area += other.area;
  column.covered_height += other.covered_height;
}
void absorb_with_gap(COLUMN& column, const COLUMN& other) {
  const i32 between = std::max(0, -column.box.v_overlap(other.box));
  // The mean of all gaps, with the distance between the two as one more: 3 rows with gaps of 10
  // and 2 rows with a gap of 20, standing 30 apart, give (20 + 20 + 30) / 4 = 17. This has to come
  // before absorb(), which changes the row count and the box.
  const i32 gaps = column.line_gap * (column.line_num - 1) + other.line_gap * (other.line_num - 1) + between;
  column.line_gap = gaps / std::max(1, column.line_num + other.line_num - 1);
  absorb(column, other);
}

class ColumnMerger {
 public:
  ColumnMerger(COLUMN_LIST columns, std::span<const COLUMN> obstacles, i32 dpi)
      : columns_(std::move(columns)), obstacles_(obstacles), dpi_(dpi) {}

  void join_single_lines();
  void join_until_settled();
  void join_nearest();
  void add(const COLUMN_LIST& columns) { columns_.insert(columns_.end(), columns.begin(), columns.end()); }
  void drop_what_is_no_column();

  // Moves the list out, so it has to be the last call.
  COLUMN_LIST columns() { return std::move(columns_); }

 private:
  template <class TEST>
  bool any_other(const COLUMN& a, const COLUMN& b, TEST&& test) const {
    // The two are told from the rest by address, so `a` and `b` must be elements of the list, not
    // copies.
    return std::ranges::any_of(columns_,
                               [&](const COLUMN& other) { return &other != &a && &other != &b && test(other); });
  }
  // Joins pairs that pass the test, and each result with the next, until it has seen all. Whether there are any.
  template <class TEST, class JOIN>
  bool join_pairs(TEST&& test, JOIN&& join) {
    const std::size_t before = columns_.size();
    for (std::size_t i = 0; i < columns_.size(); ++i)
      for (std::size_t k = 0; k < columns_.size(); ++k) {
        // A pair that stays apart is tried in both orders, so a test may ask that its first column
        // stand to the left or above.
        if (k == i || !test(columns_[i], columns_[k])) continue;
        join(columns_[i], columns_[k]);
        columns_.erase(columns_.begin() + static_cast<std::ptrdiff_t>(k));
        // Erasing k moves what follows down by one, and i too if it stands behind k. The greatest
        // value of k then wraps to 0 at ++k, so the grown column meets all others again: it may
        // now pass tests that it failed before.
        if (k < i) --i;
        k = static_cast<std::size_t>(-1);
      }
    return columns_.size() < before;
  }

  bool are_near(const COLUMN& a, const COLUMN& b) const;
  bool are_short_neighbours(const COLUMN& a, const COLUMN& b) const;
  bool are_bridged(const COLUMN& a, const COLUMN& b) const;
  bool may_follow(const COLUMN& a, const COLUMN& b) const;
  std::optional<std::size_t> nearest_to(std::size_t i) const;
  void join_stacked();
  void mark_tables();

  COLUMN_LIST columns_;
  const std::span<const COLUMN> obstacles_;
  const i32 dpi_;
};

// Words of one line, as long as nothing stands between them.
void ColumnMerger::join_single_lines() {
  constexpr f64 LEVEL = 0.6;
  constexpr i32 SLACK = 3;
  const auto test = [this](const COLUMN& a, const COLUMN& b) {
    if (a.line_num != 1 || b.line_num != 1 || a.box.x0 > b.box.x0) return false;
    if (-a.box.h_overlap(b.box) >= 2 * std::max(a.box.height(), b.box.height()) || !overlap_by(LEVEL, a, b))
      return false;
    // A text counts as between if it reaches over the space and is nearer than three line gaps
    // above or below. So a full line closely above two words keeps them apart too.
    return !any_other(a, b, [&](const COLUMN& other) {
      return other.box.v_overlap(a.box) > -3 * a.line_gap && other.box.x0 < a.box.x1 + SLACK &&
             other.box.x1 > b.box.x0 - SLACK;
    });
  };
  join_pairs(test, [](COLUMN& a, const COLUMN& b) {
    absorb(a, b);
    // Still one row. Without this the covered height would be the sum of both words, as if one
    // stood below the other.
    a.line_num = 1;
    a.line_gap = a.covered_height = a.box.height();
  });
}

// --- Passes that repeat ---

bool ColumnMerger::are_near(const COLUMN& a, const COLUMN& b) const {
  constexpr i32 SAME_HEIGHT = 20;
  constexpr f64 COMMON = 0.9, MOST_BEYOND = 0.2;
  const i32 columns = a.box.h_overlap(b.box), rows = a.box.v_overlap(b.box);
  // At 300 dpi: less than 150 pixels apart vertically, and left and right edges that each differ
  // by less than 30.
  const bool have_same_edges =
      2 * rows > -dpi_ && 10 * std::abs(a.box.x0 - b.box.x0) < dpi_ && 10 * std::abs(a.box.x1 - b.box.x1) < dpi_;
  const bool are_close = a.box.contains(b.box) || b.box.contains(a.box) ||
                         (rows > 0 && columns > COMMON * narrower_width(a, b)) || have_same_edges;
  if (!are_close || std::abs(a.line_height - b.line_height) >= SAME_HEIGHT || columns_blocked(a, b, obstacles_))
    return false;
  const I2BOX both = union_of(a, b);
  // Another column that reaches into the union from outside speaks against the join if it sticks
  // out by more than a fifth: for a union 1000 wide, by more than 200. What lies wholly inside
  // does no harm.
  return !any_other(a, b, [&](const COLUMN& other) {
    if (!other.box.overlaps(both) || both.contains(other.box)) return false;
    const i32 beyond = std::max(0, both.x0 - other.box.x0) + std::max(0, other.box.x1 - both.x1);
    return beyond > MOST_BEYOND * both.width() || columns_side_by_side(other, a) || columns_side_by_side(other, b);
  });
}

bool ColumnMerger::are_short_neighbours(const COLUMN& a, const COLUMN& b) const {
  constexpr i32 SHORT = 4;
  constexpr f64 LEVEL = 0.9;
  // Up to 3 rows each, and level with each other. The space between them has to be less than half
  // the lower line height, and here any third box in the union prevents the join.
  if (a.line_num >= SHORT || b.line_num >= SHORT || a.box.v_overlap(b.box) <= LEVEL * b.box.height()) return false;
  if (2 * a.box.h_overlap(b.box) <= -lower_line(a, b) || columns_blocked(a, b, obstacles_)) return false;
  const I2BOX both = union_of(a, b);
  return !any_other(a, b, [&both](const COLUMN& other) { return other.box.overlaps(both); });
}

// A third column reaches from one to the other.
bool ColumnMerger::are_bridged(const COLUMN& a, const COLUMN& b) const {
  constexpr f64 SAME_HEIGHT = 1.8, LEVEL = 0.6, SAME_WIDTH = 1.2, NARROW_GUTTER = 0.7;
  constexpr i32 MANY = 8, MANY_EACH = 6, SLACK = 3, REACH = 40;
  const i32 columns = a.box.h_overlap(b.box), line = lower_line(a, b);
  if (a.box.x0 > b.box.x0 || columns <= -line || !overlap_by(LEVEL, a, b) ||
      !approximately_equal_double(a.line_height, b.line_height, SAME_HEIGHT))
    return false;
  const bool are_columns = (a.line_num >= MANY_EACH && b.line_num >= MANY_EACH) || columns <= -NARROW_GUTTER * line ||
                           approximately_equal_double(a.box.width(), b.box.width(), SAME_WIDTH);
  // From 8 rows on, what looks like columns stays apart even under a common heading. With lines of
  // 30, texts of 5 and 3 rows with a space of 24 do, since 24 exceeds 0.7 * 30 = 21. With 4 and 3
  // rows the look does not matter, and the bridge decides.
  if (a.line_num + b.line_num >= MANY && are_columns) return false;
  return any_other(a, b, [&](const COLUMN& other) {
    return other.box.v_overlap(a.box) > -a.box.height() && other.box.x0 < a.box.x1 + SLACK &&
           other.box.x1 > b.box.x0 - REACH;
  });
}

void ColumnMerger::join_until_settled() {
  const auto are_narrow_and_tall = [this](const COLUMN& a, const COLUMN& b) {
    const auto is_narrow_and_tall = [this](const I2BOX& box) {
      return 2 * box.width() < dpi_ && box.height() > 2 * dpi_;
    };
    return is_narrow_and_tall(a.box) && is_narrow_and_tall(b.box) && a.box.h_overlap(b.box) > -lower_line(a, b);
  };
  // A join can make others possible, so the passes repeat until none succeeds. Each join removes a
  // column, hence the loop ends. With |= every pass runs, whatever the one before it found.
  for (bool any = true; any;) {
    any = join_pairs([this](const COLUMN& a, const COLUMN& b) { return are_near(a, b); }, absorb_with_gap);
    any |= join_pairs([this](const COLUMN& a, const COLUMN& b) { return are_short_neighbours(a, b); },
                      [](COLUMN& a, const COLUMN& b) {
                        // Both share the same rows, so the larger count holds for the result; it
                        // is read before absorb() overwrites it.
                        const i32 rows = std::max(a.line_num, b.line_num);
                        absorb(a, b);
                        a.line_num = rows;
                      });
    any |= join_pairs([this](const COLUMN& a, const COLUMN& b) { return are_bridged(a, b); }, absorb);
    // The last resort of a round, since this test looks neither at the vertical distance nor at
    // obstacles.
    if (!any) any = join_pairs(are_narrow_and_tall, absorb);
  }
}

// --- The nearest one above or below ---

bool ColumnMerger::may_follow(const COLUMN& a, const COLUMN& b) const {
  constexpr f64 COMMON = 0.95, NARROW = 0.66;
  constexpr i32 FEW = 4;
  const i32 line = lower_line(a, b), gap = std::min(a.line_gap, b.line_gap), rows = a.box.v_overlap(b.box);
  // With lines of 30 and gaps of 10 the reach is 60; left edges may then differ by less than 60,
  // right ones by less than 90.
  const i32 reach = std::max(2 * line, 4 * gap);
  const bool have_common_edge = std::abs(a.box.x0 - b.box.x0) < 2 * line || std::abs(a.box.x1 - b.box.x1) < 3 * line;
  const bool stand_above = rows > -line && a.box.h_overlap(b.box) > COMMON * narrower_width(a, b);
  if (!(rows > -reach && have_common_edge) && !stand_above) return false;
  // Obstacles do not matter where both columns are narrower than 0.66 inches.
  if (std::max(a.box.width(), b.box.width()) >= NARROW * dpi_ && columns_blocked(a, b, obstacles_)) return false;
  const I2BOX both = union_of(a, b);
  return !any_other(a, b, [&](const COLUMN& other) {
    if (5 * other.box.width() <= dpi_ || 10 * other.box.height() <= dpi_) return false;
    if (columns_side_by_side(other, a) || columns_side_by_side(other, b)) return true;
    const bool stands_between = other.box.overlaps(both) && !other.box.overlaps(a.box) && !other.box.overlaps(b.box);
    // A small text of up to 3 rows does not keep the two apart if it lies wholly within their
    // union.
    return stands_between && !(both.contains(other.box) && other.line_num < FEW);
  });
}

std::optional<std::size_t> ColumnMerger::nearest_to(std::size_t i) const {
  constexpr f64 SAME_HEIGHT = 1.6;
  std::optional<std::size_t> nearest;
  i32 most = 0;
  for (std::size_t k = 0; k < columns_.size(); ++k) {
    if (k == i || !approximately_equal_double(columns_[k].line_height, columns_[i].line_height, SAME_HEIGHT)) continue;
    const i32 rows = columns_[i].box.v_overlap(columns_[k].box);
    // The greatest overlap is the nearest: -40 wins over -90. The first match is taken whatever
    // its value, because `most` starts at 0 and would beat the negative ones.
    if ((!nearest || rows > most) && may_follow(columns_[i], columns_[k])) nearest = k, most = rows;
  }
  return nearest;
}

void ColumnMerger::join_nearest() {
  // Those with the fewest rows come first, so small pieces look for a neighbour before long
  // columns do.
  const auto sort = [this] { std::ranges::stable_sort(columns_, {}, &COLUMN::line_num); };
  sort();
  for (std::size_t i = 0; i < columns_.size();) {
    // A copy, since erase() moves the elements that the search refers to.
    const I2BOX box = columns_[i].box;
    const COLUMN* const self = &columns_[i];
    const auto inside =
        std::ranges::find_if(columns_, [&](const COLUMN& other) { return &other != self && box.contains(other.box); });
    if (inside != columns_.end()) {
      // What lies inside is dropped, not absorbed: its rows and its area are not added.
      columns_.erase(inside);
      i = 0;
    } else if (const std::optional<std::size_t> next = nearest_to(i)) {
      absorb_with_gap(columns_[i], columns_[*next]);
      columns_.erase(columns_.begin() + static_cast<std::ptrdiff_t>(*next));
      sort();
      // Erasing and sorting change the positions, and the grown column may suit others, so the
      // search starts anew. Each restart follows an erase, so it comes to an end.
      i = 0;
    } else {
      ++i;
    }
  }
}

// --- What is worth a column ---

constexpr f64 LEAST_WIDTH = 0.66;  // inches
constexpr i32 LEAST_LINES = 4;

// Two halves of one that was cut.
void ColumnMerger::join_stacked() {
  constexpr i32 LONG = 5, REACH = 30, SAME_HEIGHT = 5;
  constexpr f64 COMMON = 0.8;
  join_pairs(
      [this](const COLUMN& upper, const COLUMN& lower) {
        // The distance is positive only if `upper` really stands above. At 300 dpi the union has
        // to be less than 75 pixels wider than the narrower half, so the margins must nearly
        // agree.
        const i32 distance = lower.box.y0 - upper.box.y1, width = union_of(upper, lower).width();
        const i32 common = upper.box.h_overlap(lower.box);
        return upper.line_num >= LONG && lower.line_num >= LONG && distance > 0 && distance < REACH &&
               common > COMMON * upper.box.width() && common > COMMON * lower.box.width() &&
               4 * (width - narrower_width(upper, lower)) < dpi_ &&
               std::abs(upper.line_height - lower.line_height) < SAME_HEIGHT;
      },
      absorb);
}

// A narrow column stands alone in running text only where another one stands close beside it.
void ColumnMerger::mark_tables() {
  for (COLUMN& column : columns_) {
    // At 300 dpi this concerns columns up to 396 pixels wide; a neighbour counts if its facing
    // edge is at most 100 pixels away.
    if (column.box.width() > 2 * LEAST_WIDTH * dpi_) continue;
    const auto stands_beside = [&](const COLUMN& other) {
      return &other != &column && other.box.v_overlap(column.box) > 0 &&
             (3 * std::abs(column.box.x0 - other.box.x1) <= dpi_ || 3 * std::abs(column.box.x1 - other.box.x0) <= dpi_);
    };
    if (std::ranges::none_of(columns_, stands_beside)) column.part_of_table = true;
  }
}

void ColumnMerger::drop_what_is_no_column() {
  constexpr f64 LEAST_INK = 0.2, LEAST_INK_OF_FEW = 0.3, MOST_COVERED = 0.9;
  constexpr i32 FEW_LINES = 8;
  std::erase_if(columns_, [this](COLUMN& column) {
    const i32 width = column.box.width(), height = column.box.height();
    // Texts side by side in one column cover more than its height, and this lowers the width that
    // counts. A column 300 wide and 1000 high with 2000 covered gets 0.9 * 1000 / 2000 = 0.45, so
    // 135 pixels, less than the 198 needed at 300 dpi: part of a table.
    const f64 covered = MOST_COVERED * height / std::max({1, column.covered_height, height});
    const bool is_low = 2 * height <= dpi_;
    if (width * covered < LEAST_WIDTH * dpi_ && !is_low) column.part_of_table = true;
    // Too few rows are dropped even from tables. The limits of width and height hold for running
    // text alone.
    return column.line_num < LEAST_LINES || (!column.part_of_table && (width < LEAST_WIDTH * dpi_ || is_low));
  });
  // Comes before the test of filling, which is milder for long columns: two halves of 5 rows
  // become one of 10, which has to be filled to a fifth instead of three tenths.
  join_stacked();
  std::erase_if(columns_, [](const COLUMN& column) {
    const auto least = static_cast<f64>(column.box.width()) * column.box.height() *
                       (column.line_num < FEW_LINES ? LEAST_INK_OF_FEW : LEAST_INK);
    return !column.part_of_table && static_cast<f64>(column.area) < least;
  });
  // Columns marked here have already passed as running text, but no longer count as such in the
  // search for neighbours below.
  mark_tables();
  // A page of one column has none.
  const auto is_column = [](const COLUMN& column) { return !column.part_of_table; };
  const bool any_beside = std::ranges::any_of(columns_, [&](const COLUMN& a) {
    return is_column(a) && std::ranges::any_of(columns_, [&](const COLUMN& b) {
             return &a != &b && is_column(b) && a.box.v_overlap(b.box) > 0;
           });
  });
  // Parts of tables stay even then.
  if (!any_beside) std::erase_if(columns_, is_column);
}

}  // namespace

COLUMN_LIST merge_column_candidates(COLUMN_LIST regular, COLUMN_LIST stray, COLUMN_LIST others,
                                    std::span<const COLUMN> obstacles, i32 dpi) {
  others.insert(others.end(), regular.begin(), regular.end());
  const auto gives_way = [&](const COLUMN& column) {
    return std::ranges::any_of(
        others, [&](const COLUMN& wide) { return 2 * wide.box.width() > 3 * dpi && wide.box.overlaps(column.box); });
  };
  // At this point `others` holds the regular columns but no stray ones. Were they added earlier, a
  // stray one wider than 1.5 inches would overlap itself and give way to itself.
  const auto left_out = std::ranges::stable_partition(stray, [&](const COLUMN& column) { return !gives_way(column); });
  const COLUMN_LIST late(left_out.begin(), left_out.end());
  others.insert(others.end(), stray.begin(), left_out.begin());

  ColumnMerger merger(std::move(others), obstacles, dpi);
  merger.join_single_lines();
  merger.join_until_settled();
  merger.join_nearest();
  // Too late to be joined to a neighbour or to hinder a join above, but they are sifted like the
  // rest.
  merger.add(late);
  merger.drop_what_is_no_column();
  return merger.columns();
}

u32 column_alignment(const I2BOX& column, std::span<LINE_REC* const> lines, i32 least_height) {
  constexpr i32 SLACK = 4;
  std::vector<const BK_LINE*> inside;
  // For a column 600 wide a line has to share more than 400 of it, and may stick out above or
  // below by 4 pixels. The order from top to bottom is kept.
  for (const LINE_REC* line : lines)
    if (3 * line->box.h_overlap(column) > 2 * column.width() &&
        line->box.v_overlap(column) >= line->box.height() - SLACK && blocking_of(*line).mean_height >= least_height)
      inside.push_back(&blocking_of(*line));
  return alignment_of_lines(inside, column);
}

}  // namespace zenk
