/*
 * Cuts lines of text into pieces at their spaces and sorts the pieces into columns. Groups of
 * pieces wait on a stack; each is parted from left to right at empty strips or a gutter, then from
 * top to bottom at gaps and changes of size, and the parts go back on the stack. A group that a
 * fine look leaves whole becomes a column with its box, rows, gaps and area. Rows are counted on
 * pieces sorted by their tops, gutters are sought on pieces sorted by their left edges, so each
 * step sorts first.
 */
#include "Engine/blocking/tidy/columns/column_split.h"

#include <algorithm>
#include <cmath>
#include <initializer_list>
#include <iterator>
#include <utility>

#include "Core/ocrclass/records/region.h"
#include "Engine/blocking/records/line_blocking.h"
#include "host/base/statistics.h"
#include "thresholds/blocking_thresholds.h"

namespace zenk {

// --- Pieces of lines ---

void region_line_pieces(const POLY_REGN& region, i32 dpi, f64 skew, COLUMN_LIST& pieces) {
  const POLY_REGN* around = region.parent ? as_region(region.parent) : nullptr;
  if (around && around->type == TABLE_REGN) return;
  for (const LINE_REC* record : region.lines) {
    const BK_LINE& line = blocking_of(*record);
    const f64 height = line.bottom - line.top;
    // The height comes from the line, cut to the region, and not from the clumps. So all pieces of
    // a line have one height, and words without tall letters do not look like a change of size.
    const i32 line_height = std::min(record->box.y1, region.box.y1) - std::max(record->box.y0, region.box.y0);
    I2BOX run;
    const auto end_run = [&] {
      // At 300 dpi a run has to be wider than 5 and higher than 10 pixels; a smaller one is
      // forgotten.
      if (60 * run.width() > dpi && 30 * run.height() > dpi) {
        COLUMN& piece = pieces.emplace_back();
        piece.area = i64{run.width()} * run.height();
        // Takes the slant out of the margins, so that pieces of one column start at about the same
        // x at all heights. With a skew of 0.01, a run at y = 2000 moves by 20.
        run.shift(static_cast<i32>(std::lround(run.y0 * skew)), 0);
        piece.box = run;
        piece.line_num = 1;
        piece.line_height = piece.covered_height = line_height;
      }
      run = {};
    };
    for (const CLUMP* clump : line.clumps) {
      const I2BOX& box = clump->box;
      if (5 * box.width() < height && 5 * box.height() < height) continue;
      if (!run.is_empty() && 5 * (box.x0 - run.x1) >= height) end_run();
      run |= box;
    }
    end_run();
  }
}

namespace {

// Rows of pieces, counted from top to bottom: a piece below the middle of a row begins the next one.
struct ROWS {
  i32 count = 0, heights = 0, gaps = 0, widest_gap = 0;

  // Needs the pieces sorted by their tops. In a row from 100 to 140, a piece that starts at 118
  // still belongs to it, and one at 125 begins the next. The row grows with each piece, and its
  // middle moves along.
  explicit ROWS(const COLUMN_LIST& pieces) {
    I2BOX row;
    for (const COLUMN& piece : pieces) {
      const I2BOX& box = piece.box;
      if (count > 0 && 2 * box.y0 <= row.y0 + row.y1) {
        row |= box;
        continue;
      }
      if (count > 0) {
        heights += row.height();
        const i32 gap = std::max(0, box.y0 - row.y1);
        gaps += gap;
        widest_gap = std::max(widest_gap, gap);
      }
      ++count;
      row = box;
    }
    // The loop adds a row when the next one begins, so the last is still to be added.
    if (count > 0) heights += row.height();
  }
  i32 mean_height() const { return heights / std::max(1, count); }
  // The usual gap between two rows.
  i32 line_gap() const {
    constexpr i32 LEAST = 5;
    if (count < 2) return LEAST;
    // The widest gap is left out, so that one break between paragraphs does not count: gaps of 10,
    // 12 and 60 between 4 rows give (82 - 60) / 2 = 11.
    const i32 mean = count > 2 ? (gaps - widest_gap) / (count - 2) : 0;
    return std::min(std::max(LEAST, mean), std::max(1, mean_height()));
  }
};

void sort_from_top(COLUMN_LIST& pieces) {
  std::ranges::stable_sort(pieces, {}, [](const COLUMN& piece) { return piece.box.y0; });
}
void sort_from_left(COLUMN_LIST& pieces) {
  std::ranges::stable_sort(pieces, {}, [](const COLUMN& piece) { return piece.box.x0; });
}
I2BOX bounds_of(const COLUMN_LIST& pieces) {
  I2BOX bounds;
  for (const COLUMN& piece : pieces) bounds |= piece.box;
  return bounds;
}

struct GROUP {
  COLUMN_LIST pieces;
  bool is_coarse;  // not yet looked at with the finer tests
};

class ColumnSplitter {
 public:
  ColumnSplitter(const COLUMN_SPLIT& how, COLUMN_LIST& columns) : how_(how), columns_(columns) {}

  void split(COLUMN_LIST pieces) {
    open_.push_back({std::move(pieces), true});
    // This ends because a group comes back either as smaller parts or, once, as a fine group in
    // place of a coarse one.
    while (!open_.empty()) {
      GROUP group = std::move(open_.back());
      open_.pop_back();
      if (group.pieces.empty()) continue;
      std::vector<COLUMN_LIST> parts = split_across(std::move(group.pieces));
      // The last one is looked at first, so that columns come in order.
      for (std::size_t i = parts.size(); i-- > 0;) split_along(std::move(parts[i]), group.is_coarse);
    }
  }

 private:
  std::vector<COLUMN_LIST> split_across(COLUMN_LIST pieces) const;
  void split_along(COLUMN_LIST pieces, bool is_coarse);
  std::vector<COLUMN_LIST> split_at_breaks(const COLUMN_LIST& pieces, i32 line_gap) const;
  std::vector<COLUMN_LIST> split_at_small_breaks(const COLUMN_LIST& pieces, const ROWS& rows,
                                                 bool with_obstacles) const;
  void add_column(const COLUMN_LIST& pieces, const ROWS& rows);

  const COLUMN_SPLIT& how_;
  COLUMN_LIST& columns_;
  std::vector<GROUP> open_;
};

// Where nothing reaches over a gap that is wider than the spaces of a line. Long groups show it in many rows, so it may
// be narrower there.
std::vector<COLUMN_LIST> ColumnSplitter::split_across(COLUMN_LIST pieces) const {
  constexpr i32 LEAST_GAP = 5, WIDE_GAP = 30, LEAST_WIDTH = 100, LEAST_LEFT = 5;
  sort_from_top(pieces);
  // Counted before the sort from the left, since ROWS relies on the order from the top.
  const i32 rows = std::max(1, ROWS(pieces).count);
  sort_from_left(pieces);
  std::vector<COLUMN_LIST> groups;
  COLUMN_LIST group;
  const auto end_group = [&] {
    // The group is still sorted from the left, as the search needs it. The search may also remove
    // a piece that lies across the gutter, so the iterator is made afterwards.
    const std::size_t left = how_.textual_pdf || how_.even_spacing ? 0 : find_column_gutter(group, rows, how_.dpi);
    if (left > 0) {
      const auto gutter = group.begin() + static_cast<std::ptrdiff_t>(left);
      groups.emplace_back(group.begin(), gutter);
      group.erase(group.begin(), gutter);
    }
    groups.push_back(std::exchange(group, {}));
  };
  i32 right = 0;
  for (std::size_t i = 0; i < pieces.size(); ++i) {
    const COLUMN& piece = pieces[i];
    if (!group.empty()) {
      const i32 gap = piece.box.x0 - right, line = std::max(piece.line_height, group.back().line_height);
      // For pieces 40 high, a single row needs a gap of more than 80, but ten rows no more than 8,
      // as long as the least gutter allows it.
      const bool is_wide = gap > std::max(LEAST_GAP, 2 * piece.box.height() / rows) && gap > 2 * line / rows &&
                           gap > how_.least_gutter * line;
      const bool is_column = piece.box.x1 - group.front().box.x0 > LEAST_WIDTH / rows;
      // A gap of 30 pixels or less is trusted only with at least two pieces before it and six from
      // here on.
      const bool has_company = group.size() > 1 && pieces.size() - i > LEAST_LEFT;
      if (is_wide && is_column && (has_company || gap > WIDE_GAP)) end_group();
    }
    // The farthest edge so far, not that of the last piece: a long piece can reach over several
    // that start after it.
    right = group.empty() ? piece.box.x1 : std::max<i32>(right, piece.box.x1);
    group.push_back(piece);
  }
  end_group();
  return groups;
}

void ColumnSplitter::split_along(COLUMN_LIST pieces, bool is_coarse) {
  sort_from_top(pieces);
  const ROWS rows(pieces);
  std::vector<COLUMN_LIST> parts = split_at_breaks(pieces, rows.line_gap());
  bool parts_are_coarse = is_coarse;
  if (parts.size() == 1) {
    // The ends of neighbouring texts are used while the group is coarse. As the parts are fine
    // afterwards, the same end does not cut them again.
    parts = split_at_small_breaks(pieces, rows, is_coarse);
    parts_are_coarse = false;
  }
  // A coarse group that stays whole is not a column yet; it goes back as a fine one and is also
  // searched across once more.
  if (parts.size() == 1 && !is_coarse) {
    add_column(pieces, rows);
    return;
  }
  for (std::size_t i = parts.size(); i-- > 0;) open_.push_back({std::move(parts[i]), parts_are_coarse});
}

// Where the text stops for long, or its size changes.
std::vector<COLUMN_LIST> ColumnSplitter::split_at_breaks(const COLUMN_LIST& pieces, i32 line_gap) const {
  constexpr i32 FAR = 10;
  std::vector<COLUMN_LIST> parts(1);
  i32 bottom = 0, heights = 0;
  for (const COLUMN& piece : pieces) {
    if (const auto count = static_cast<i32>(parts.back().size()); count > 0) {
      const bool is_far = piece.box.y0 - bottom > FAR * line_gap;
      // The height is compared with the mean of the part so far, so one odd piece shifts the
      // measure little. A usual gap of 11 allows a distance of up to 110.
      if (is_far || std::abs(piece.line_height - heights / count) > regntidy_column_heightdiff)
        parts.emplace_back(), heights = 0, bottom = 0;
    }
    bottom = std::max<i32>(bottom, piece.box.y1);
    heights += piece.line_height;
    parts.back().push_back(piece);
  }
  return parts;
}

std::vector<COLUMN_LIST> ColumnSplitter::split_at_small_breaks(const COLUMN_LIST& pieces, const ROWS& rows,
                                                               bool with_obstacles) const {
  constexpr i32 FAR = 3;
  const i32 line_gap = rows.line_gap(), reach = 3 * how_.dpi;
  const I2BOX bounds = bounds_of(pieces);
  auto obstacle = how_.obstacles.begin();
  // Whether a text has ended since the last piece that stands beside the group.
  const auto passes_end = [&](const COLUMN& piece) {
    bool any = false;
    // Obstacles are sorted by their bottoms and pieces by their tops, so one pass through both is
    // enough, and each obstacle is used up by the first piece below it.
    for (; obstacle != how_.obstacles.end() && obstacle->box.y1 <= piece.box.y0; ++obstacle)
      any |= std::abs(obstacle->box.x0 - bounds.x0) < reach || std::abs(obstacle->box.x1 - bounds.x1) < reach;
    return any && with_obstacles && rows.count > 1;
  };
  std::vector<COLUMN_LIST> parts(1);
  i32 bottom = 0;
  for (const COLUMN& piece : pieces) {
    // Asked for the first piece too, which uses up the texts that end above the group. Otherwise
    // these would cut it at its second piece.
    const bool beside_end = passes_end(piece);
    if (!parts.back().empty()) {
      const bool same_size =
          approximately_equal_double(piece.line_height, parts.back().back().line_height, regntidy_column_heightratio);
      if (piece.box.y0 - bottom > FAR * line_gap || !same_size || beside_end) parts.emplace_back(), bottom = 0;
    }
    bottom = std::max<i32>(bottom, piece.box.y1);
    parts.back().push_back(piece);
  }
  return parts;
}

void ColumnSplitter::add_column(const COLUMN_LIST& pieces, const ROWS& rows) {
  COLUMN& column = columns_.emplace_back();
  column.box = bounds_of(pieces);
  column.line_num = rows.count;
  column.covered_height = rows.heights;
  for (const COLUMN& piece : pieces) column.area += piece.area;
  column.line_height = rows.mean_height();
  // The plain mean, widest gap included, unlike line_gap(). A single row has no gap and takes its
  // height instead.
  column.line_gap = rows.count > 1 ? rows.gaps / (rows.count - 1) : column.box.height();
}

}  // namespace

void split_into_columns(COLUMN_LIST pieces, const COLUMN_SPLIT& how, COLUMN_LIST& columns) {
  ColumnSplitter(how, columns).split(std::move(pieces));
}

// --- Gutters ---

std::size_t find_column_gutter(COLUMN_LIST& pieces, i32 rows, i32 dpi) {
  // Looks for a strip where many pieces begin and hardly any cross. `pieces` must be sorted by
  // their left edges, as lower_bound relies on it. Returns how many pieces stand left of the
  // gutter, or 0 if there is none.
  constexpr i32 LEAST_ROWS = 21, MOST_ACROSS = 1, FIRST_STEP = 5;
  constexpr std::ptrdiff_t LEAST_IN_WINDOW = 11, LEAST_EACH = 10;
  constexpr f64 SAME_PLACE = 1.1;
  if (rows < LEAST_ROWS || std::ssize(pieces) < 2 * LEAST_EACH) return 0;
  const auto crossing = [&pieces](i32 x) {
    return std::ranges::count_if(pieces, [x](const COLUMN& piece) { return piece.box.x0 < x && piece.box.x1 > x; });
  };
  const auto starts_before = [&pieces](i32 x) {
    return std::ranges::lower_bound(pieces, x, {}, [](const COLUMN& piece) { return i32{piece.box.x0}; });
  };
  const I2BOX bounds = bounds_of(pieces);
  const i32 step = std::max(1, dpi / 15), last = pieces.back().box.x0;
  const auto stands_where_columns_part = [&bounds](i32 x) {
    // The shares are taken of x0 + x1, as if the right margin were as wide as the left one. For a
    // group from 200 to 2200, the half lies at 1200 and 0.33 at 792.
    return std::ranges::any_of(std::initializer_list<f64>{0.5, 0.33, 0.66, 0.25, 0.75}, [&](f64 share) {
      return approximately_equal_double(x, std::round(share * (bounds.x0 + bounds.x1)), SAME_PLACE);
    });
  };
  for (i32 left = bounds.x0 + FIRST_STEP * step; left <= last; left += step) {
    const i32 right = left + 2 * step;
    // The window is 40 pixels wide at 300 dpi and moves by 20. Eleven pieces that begin in it
    // suggest the left margin of a column.
    if (starts_before(right) - starts_before(left) < LEAST_IN_WINDOW) continue;
    const auto over_window =
        std::ranges::count_if(pieces, [&](const COLUMN& piece) { return piece.box.x0 < left && piece.box.x1 > right; });
    if (over_window > MOST_ACROSS) continue;
    i32 gutter = left;
    std::ptrdiff_t least = std::ssize(pieces);
    // Within the window, the first place with the fewest crossing pieces is taken.
    for (i32 x = left; x < right; x += 2)
      if (const std::ptrdiff_t across = crossing(x); across < least) gutter = x, least = across;
    const std::ptrdiff_t on_left = starts_before(gutter) - pieces.begin();
    if (least > MOST_ACROSS || !stands_where_columns_part(gutter) || on_left < LEAST_EACH ||
        std::ssize(pieces) - on_left < LEAST_EACH)
      continue;
    const auto reaches_over = [gutter](const COLUMN& p) { return p.box.x0 < gutter && p.box.x1 > gutter; };
    // At most one piece crosses here, and it is counted on the left, so it is taken off the
    // result: 40 with one removed gives 39. As at least 10 were required, the result cannot become
    // 0, which means no gutter.
    return static_cast<std::size_t>(on_left) - std::erase_if(pieces, reaches_over);
  }
  return 0;
}

}  // namespace zenk
