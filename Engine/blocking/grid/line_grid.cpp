/*
 * Sorts clumps by height into the cells of a grid, deletes heaps, ties dots and accents to their
 * letters, and hands the rest back. line_grid_fill comes first: it takes the clumps out of the
 * caller's list and sets the height limits that line_grid_attach_small works with. A clump stands
 * in the cell of its centre and belongs to that cell; deletion looks it up by the same centre, so
 * its box must not move meanwhile. line_grid_return_clumps ends the path and drops the pieces that
 * filling added.
 */
#include "Engine/blocking/grid/line_grid.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>

#include "Core/ocrclass/records/chain_outline.h"
#include "Engine/blocking/grid/row_lines.h"
#include "host/base/statistics.h"

namespace zenk {

// The extra cell takes the remainder: a width of 40 gives 40 / 16 + 1 = 3 columns. An empty area
// still gets one cell. cells and rule_rows are sized from columns and rows, which the struct must
// therefore declare before them.
LINE_GRID::LINE_GRID(const I2BOX& area, i32 dpi)
    : box(area),
      resolution(dpi),
      columns(std::max(0, area.width()) / GRID_CELL_SIZE + 1),
      rows(std::max(0, area.height()) / GRID_CELL_SIZE + 1),
      cells(static_cast<std::size_t>(columns) * static_cast<std::size_t>(rows)),
      rule_rows(static_cast<std::size_t>(rows)) {
  for (GRID_CELL& cell : cells) cell.clumps = &nothing_;
}
LINE_GRID::~LINE_GRID() = default;

// --- Places ---

namespace {

// The end is exclusive. From 0 to 40, position 100 is cut to 39 and falls in cell 2, while -5
// falls in cell 0.
i32 cell_of(i32 position, i32 from, i32 to) { return std::max(0, std::min(position, to - 1) - from) / GRID_CELL_SIZE; }

// The cast cuts toward zero, so this rounds properly only what is not negative: 7.5 gives 8.
i32 to_pixels(f32 value) { return static_cast<i32>(value + 0.5F); }

}  // namespace

i32 line_grid_col_of_x(const LINE_GRID& grid, i32 x) { return cell_of(x, grid.box.x0, grid.box.x1); }
i32 line_grid_row_of_y(const LINE_GRID& grid, i32 y) { return cell_of(y, grid.box.y0, grid.box.y1); }

// Both ends of the window are inclusive and clipped to the grid, so it holds at least one cell,
// even for a box far outside.
GRID_WINDOW line_grid_window_around(const LINE_GRID& grid, const I2BOX& box, i32 margin) {
  return {line_grid_col_of_x(grid, box.x0 - margin), line_grid_col_of_x(grid, box.x1 + margin),
          line_grid_row_of_y(grid, box.y0 - margin), line_grid_row_of_y(grid, box.y1 + margin)};
}

// --- Filling ---

void line_grid_put(LINE_GRID& grid, CELL_LIST list, std::unique_ptr<CLUMP> clump) {
  const I2BOX& box = clump->box;
  GRID_CELL& cell = line_grid_cell_of_point(grid, (box.x0 + box.x1) / 2, (box.y0 + box.y1) / 2);
  // The shared empty set must stay empty, so the first clump of a cell brings a set of its own.
  // filled_ is a deque because growth at its end leaves the addresses of earlier sets valid, and
  // cells keep pointers to them.
  if (cell.clumps == &grid.nothing_) cell.clumps = &grid.filled_.emplace_back();
  (*cell.clumps)[list].append_at_end(clump.release());
}

namespace {

// Median height of what is neither a speck nor small: of clumps outside of repeated rows, if there are any.
i32 median_of_heights(const DLIST<CLUMP>& clumps) {
  constexpr i32 LEAST = 9, LEAST_OF_LARGE = 17;  // pixels
  i32 highest = 0;
  i64 sum = 0;
  for (const CLUMP* clump : clumps) highest = std::max(highest, clump->box.height()), sum += clump->box.height();
  // Also the way out for an empty list, before the division by its size.
  if (highest == 0) return 0;
  // Half the mean height, capped, tells large print from small. A mean of 40 gives 20, so clumps
  // under 17 are left out; a mean of 30 gives 15, and the limit is 9.
  const i32 least = sum / clumps.size() / 2 > LEAST_OF_LARGE ? LEAST_OF_LARGE : std::min(LEAST, highest / 2);
  HISTOGRAM plain, all;
  plain.set_min_max(0, highest);
  all.set_min_max(0, highest);
  for (const CLUMP* clump : clumps) {
    const i32 height = clump->box.height();
    if (height < least) continue;
    all.add(height);
    if (!clump_test_flags(*clump, CLUMP::ROW_RUN)) plain.add(height);
  }
  const i32 median = static_cast<i32>((plain.total_count() > 0 ? plain : all).median());
  // The median may be a height that no clump has. The nearest one that occurs is taken, the larger
  // first: 22 between clumps of 20 and 24 gives 24. If only repeated rows were counted, nothing
  // matches and the median stands.
  for (i32 distance = 0; distance < highest; ++distance)
    for (const i32 height : {median + distance, median - distance})
      if (plain.count(height) > 0) return height;
  return median;
}

// One piece for each letter that the clump may hold.
void put_pieces(LINE_GRID& grid, const CLUMP& clump, i32 letter_width) {
  // The caller passes clumps wider than two letters, so count is at least 2 and the division
  // holds. A width of 100 with letters of 30 gives 3 pieces of 33; the last pixel stays uncovered.
  const i32 count = clump.box.width() / letter_width, width = clump.box.width() / count;
  for (i32 i = 0; i < count; ++i) {
    std::unique_ptr<CLUMP> piece = clump_copy(clump);
    const i32 left = clump.box.x0 + i * width;
    piece->box = {left, clump.box.y0, left + width, clump.box.y1};
    // This link is what marks a piece. It does not own the clump, which goes into the grid as
    // well.
    piece->stands_for = const_cast<CLUMP*>(&clump);
    line_grid_put(grid, NORMAL_CLUMPS, std::move(piece));
    ++grid.piece_count;
  }
}

}  // namespace

i32 line_grid_fill(LINE_GRID& grid, DLIST<CLUMP>& clumps) {
  constexpr f64 TALL = 1.875, SMALL = 0.4;  // median heights
  // Rounded hundredth of an inch: at 300 dpi this is 3, so heights of 1 and 2 are specks.
  grid.speck_height = (grid.resolution + 50) / 100;
  const auto put = [&grid](CELL_LIST list, CLUMP* clump) { line_grid_put(grid, list, std::unique_ptr<CLUMP>(clump)); };
  // Specks and what is taller than two inches leave before the median is taken, so that they
  // cannot distort it. The iterator moves on by itself when it removes a clump.
  for (DLIST_ITERATOR clump(clumps); *clump;) {
    clump->line_link = nullptr;
    const i32 height = clump->box.height();
    if (height < grid.speck_height)
      put(SPECK_CLUMPS, clump.remove());
    else if (height > 2 * grid.resolution)
      put(TALL_CLUMPS, clump.remove());
    else
      ++clump;
  }
  const i32 median = median_of_heights(clumps);
  grid.median_height = std::max(1, median);
  // A median of 24 makes clumps above 45 tall and those below 9 small; both limits themselves
  // still count as normal.
  grid.tall_height = static_cast<i32>(std::ceil(dblmuldbl(median, TALL)));
  grid.small_height = static_cast<i32>(std::floor(dblmuldbl(median, SMALL)));

  const i32 letter_width = std::max(median, GRID_CELL_SIZE);
  while (CLUMP* clump = clumps.pop_front()) {
    const i32 height = clump->box.height();
    if (height > grid.tall_height) {
      put(TALL_CLUMPS, clump);
    } else if (height < grid.small_height) {
      put(SMALL_CLUMPS, clump);
    } else {
      // Long and flat clumps, such as dashes, fail the height test and get no pieces. A clump that
      // is split does not add to letter_count, but still goes to the normal list beside its
      // pieces.
      if (clump->box.width() > 2 * letter_width && height > median / 2)
        put_pieces(grid, *clump, letter_width);
      else
        grid.letter_count += reads_as_alnum(*clump);
      put(NORMAL_CLUMPS, clump);
    }
  }
  return grid.median_height;
}

void line_grid_return_clumps(LINE_GRID& grid, DLIST<CLUMP>& clumps) {
  for (auto cell = grid.cells.rbegin(); cell != grid.cells.rend(); ++cell) {
    for (const CELL_LIST list : {SPECK_CLUMPS, SMALL_CLUMPS, NORMAL_CLUMPS, TALL_CLUMPS})
      while (CLUMP* clump = (*cell->clumps)[list].pop_front()) {
        // Pieces are copies made for the grid, so they end here; the caller gets its own clumps.
        if (is_grid_piece(*clump))
          delete clump;
        else
          clumps.append_at_end(clump);
      }
  }
  // Clumps that lines on the grid have taken are no longer in the cells and are fetched from the
  // lines. A row of cells may have none.
  for (const auto& row : grid.row_lines)
    if (row)
      for (LINE_REC* line : row->lines) clumps.append_list(blocking_of(*line).clumps);
}

// --- Heaps ---

namespace {

// Halftone dots and blots are traced as clumps that lie half across each other. Letters with holes are no such thing.
class CrowdedClumps {
 public:
  explicit CrowdedClumps(LINE_GRID& grid) : grid_(grid) {}

  // Three passes, as each needs the one before completed: mark clumps that cross at least two
  // others, choose among the marked, then delete. Deleting during the choice would change the
  // lists being walked and the counts of clumps still to come.
  void remove() {
    for_each([this](CLUMP& clump) {
      if (count_crossing(clump, false) > 1) clump_set_flags(clump, CLUMP::BLOCKING_MARK);
    });
    std::vector<CLUMP*> crowded;
    for_each([&](CLUMP& clump) {
      if (clump_test_flags(clump, CLUMP::BLOCKING_MARK) &&
          (clump_test_flags(clump, CLUMP::ROW_RUN) || count_crossing(clump, true) > 0))
        crowded.push_back(&clump);
    });
    for (CLUMP* clump : crowded) {
      const I2BOX& box = clump->box;
      main_list(line_grid_cell_of_point(grid_, (box.x0 + box.x1) / 2, (box.y0 + box.y1) / 2)).unlink(clump);
      delete clump;
    }
    // The mark is borrowed for this search, so survivors must lose it again.
    for_each([](CLUMP& clump) { clump_set_flags(clump, CLUMP::BLOCKING_MARK, false); });
  }

 private:
  // Tall clumps, where a cell has them, hide its normal ones from the whole search.
  static DLIST<CLUMP>& main_list(const GRID_CELL& cell) {
    CELL_CLUMPS& clumps = *cell.clumps;
    return clumps[clumps[TALL_CLUMPS].empty() ? NORMAL_CLUMPS : TALL_CLUMPS];
  }
  static bool takes_part(const CLUMP& clump) {
    return !clump.outlines.empty() && clump.outlines.front()->children.empty();
  }

  template <class VISIT>
  void for_each(VISIT visit) {
    for (auto cell = grid_.cells.rbegin(); cell != grid_.cells.rend(); ++cell)
      for (CLUMP* clump : main_list(*cell))
        if (takes_part(*clump)) visit(*clump);
  }

  // The overlap must exceed a third of both boxes each way, yet fall short of both in width or in
  // height. Two boxes of 12 x 12 shifted sideways by 6 cross; identical ones, or one inside the
  // other, do not.
  static bool cross(const I2BOX& a, const I2BOX& b) {
    const i32 x = a.h_overlap(b), y = a.v_overlap(b);
    const bool share_much = 3 * x > a.width() && 3 * x > b.width() && 3 * y > a.height() && 3 * y > b.height();
    return share_much && ((x < a.width() && x < b.width()) || (y < a.height() && y < b.height()));
  }

  i32 count_crossing(const CLUMP& clump, bool marked_only) {
    const I2BOX& box = clump.box;
    // Shapes twice as long as wide, or more, count as crossing nothing and so are never marked.
    if (2 * box.width() <= box.height() || 2 * box.height() <= box.width()) return 0;
    const GRID_WINDOW window = line_grid_window_around(grid_, box, box.width() / 2);
    i32 count = 0;
    for (i32 row = window.first_row; row <= window.last_row; ++row)
      for (i32 column = window.first_column; column <= window.last_column; ++column)
        for (const CLUMP* other : main_list(line_grid_cell_at(grid_, column, row)))
          if (other != &clump && takes_part(*other) && cross(box, other->box))
            count += !marked_only || clump_test_flags(*other, CLUMP::BLOCKING_MARK);
    return count;
  }

  LINE_GRID& grid_;
};

}  // namespace

void line_grid_remove_crowded(LINE_GRID& grid) { CrowdedClumps(grid).remove(); }

// --- Dots and accents ---

namespace {

// The letter that a small clump belongs to: the nearest one that is clearly taller.
class HostSearch {
 public:
  // A median of 24 gives 18, 6 and 42 pixels. median_ must be declared before the others, which
  // are computed from it.
  explicit HostSearch(LINE_GRID& grid)
      : grid_(grid),
        median_(grid.median_height),
        most_height_(to_pixels(dblmuldbl(median_, 0.75))),
        near_(to_pixels(dblmuldbl(median_, 0.25))),
        most_span_(to_pixels(dblmuldbl(median_, 1.75))) {}

  // Both arguments may be the same list; clumps then stay where they are, since appending them to
  // the list being walked would bring them round again. Otherwise those with a host move to hosts
  // and the rest remain. Returns how many found one.
  i32 attach(DLIST<CLUMP>& list, DLIST<CLUMP>& hosts) {
    i32 count = 0;
    for (DLIST_ITERATOR clump(list); *clump;) {
      CLUMP& small = **clump;
      const CLUMP* const host = small.box.height() <= most_height_ ? find_host(small) : nullptr;
      // Most have their line's band already, which tells more. Dust gets none: it would pass for letters. Where lines
      // stand close, the accents of capitals have a band of their own between them.
      const bool is_accent =
          is_above_stem_ && host && host->box.height() > most_height_ && !stands_beside_letter(small);
      const bool has_band = small.band_bottom != small.band_top && !is_accent;
      if (host && !has_band && small.box.height() >= grid_.speck_height) {
        // The band spans both: a dot from 10 to 14 over a stem from 18 to 42 gets 10 to 42.
        small.band_top = std::min(small.box.y0, host->box.y0);
        small.band_bottom = std::max(small.box.y1, host->box.y1);
      }
      count += host != nullptr;
      if (host && &list != &hosts)
        hosts.append_at_end(clump.remove());
      else
        ++clump;
    }
    return count;
  }

 private:
  const CLUMP* find_host(const CLUMP& small) {
    small_ = &small;
    host_ = nullptr;
    // The starting score doubles as a limit: a host has to score at most most_height_.
    best_score_ = best_distance_ = most_height_ + 1;
    is_above_stem_ = false;
    const I2BOX& box = small.box;
    // Cells know clumps by their centres, so half the height of the tallest normal clump is added
    // to the reach. A median of 24 gives 41 pixels.
    const i32 margin = to_pixels(dblmuldbl(median_, 1.875) * 0.5F + static_cast<f32>(most_height_));
    const GRID_WINDOW window = line_grid_window_around(grid_, box, margin);
    const i32 column = line_grid_col_of_x(grid_, (box.x0 + box.x1) / 2);
    const i32 row = line_grid_row_of_y(grid_, (box.y0 + box.y1) / 2);
    i32 last = std::max(
        {column - window.first_column, window.last_column - column, row - window.first_row, window.last_row - row});
    for (i32 ring = 0; ring <= last; ++ring) {
      look_at_ring(column, row, ring);
      if (host_ && ring < last) last = ring + 1;  // a nearer one may stand just beyond
    }
    return host_;
  }

  // Walks the border of a square around the cell. The second loop leaves out the corners that the
  // first has visited, so ring 1 looks at 8 cells, each once. Cells off the grid are skipped, not
  // clipped, or border cells would come up again.
  void look_at_ring(i32 column, i32 row, i32 ring) {
    const auto look_at = [this](i32 c, i32 r) {
      if (c >= 0 && r >= 0 && c < grid_.columns && r < grid_.rows)
        for (const CLUMP* host : (*line_grid_cell_at(grid_, c, r).clumps)[NORMAL_CLUMPS]) consider(*host);
    };
    if (ring == 0) return look_at(column, row);
    for (i32 i = -ring; i <= ring; ++i) look_at(column - ring, row + i), look_at(column + ring, row + i);
    for (i32 i = 1 - ring; i < ring; ++i) look_at(column + i, row - ring), look_at(column + i, row + ring);
  }

  void consider(const CLUMP& host) {
    constexpr f32 TALLER = 1.5, FARTHEST = 0.5;
    const I2BOX &small = small_->box, &box = host.box;
    // A clump of 7 needs a host of at least 11. This also keeps a normal clump from becoming its
    // own host.
    if (box.height() < to_pixels(TALLER * static_cast<f32>(small.height()))) return;
    // What hangs below a letter is as likely a part of the next line.
    const i32 below = box.y0 - small.y1, above = small.y0 - box.y1, rows = above > below ? 2 * above : below;
    // Negative where the two overlap sideways, else the gap between them.
    const i32 columns = -small.h_overlap(box);
    // Hosts that stand off diagonally are refused: there must be overlap in one direction at
    // least.
    if ((rows > 0 && columns >= 0) || (rows == 0 && columns > 0)) return;
    // A gap sideways costs half, one below the letter double: 8 pixels beside score 4, over the
    // letter 8, under it 16.
    const i32 distance = std::max(rows, 0), score = distance + std::max(columns, 0) / 2;
    if (static_cast<f32>(score) > FARTHEST * static_cast<f32>(box.height())) return;
    // A dot close above a stem is of that letter, even where a descender of the line above reaches down beside it.
    const bool is_above_stem = columns < 0 && below > 0 && below <= near_;
    // A stem right below beats any other kind of host, whatever the scores; is_better decides
    // between two of the same kind.
    if (is_above_stem == is_above_stem_ ? is_better(score, distance, span_with(box)) : is_above_stem)
      host_ = &host, best_score_ = score, best_distance_ = distance, is_above_stem_ = is_above_stem;
  }

  // As commas and apostrophes do, and accents do not.
  bool stands_beside_letter(const CLUMP& small) const {
    // The small clump cannot meet itself here, as a clump with a host is no taller than
    // most_height_.
    const GRID_WINDOW window = line_grid_window_around(grid_, small.box, median_);
    for (i32 row = window.first_row; row <= window.last_row; ++row)
      for (i32 column = window.first_column; column <= window.last_column; ++column)
        for (const CLUMP* letter : (*line_grid_cell_at(grid_, column, row).clumps)[NORMAL_CLUMPS])
          if (letter->box.height() > most_height_ && letter->box.v_overlap(small.box) > 0) return true;
    return false;
  }

  // Score decides until a near host is found. Among near ones, a host that shares rows with the
  // clump wins, then the one that makes the lower band, even if its score is worse.
  bool is_better(i32 score, i32 distance, i32 span) const {
    if (score < best_score_ && best_score_ > near_ && !(score > near_ && span >= most_span_)) return true;
    if (score > near_) return false;
    if ((distance == 0) != (best_distance_ == 0)) return distance == 0;
    return !host_ || span < span_with(host_->box);
  }
  i32 span_with(const I2BOX& box) const { return std::max(small_->box.y1, box.y1) - std::min(small_->box.y0, box.y0); }

  LINE_GRID& grid_;
  const i32 median_, most_height_, near_, most_span_;
  const CLUMP* small_ = nullptr;
  const CLUMP* host_ = nullptr;
  i32 best_score_ = 0, best_distance_ = 0;
  bool is_above_stem_ = false;
};

}  // namespace

void line_grid_attach_small(LINE_GRID& grid) {
  constexpr int MOST_SMALL = 3, MOST_SPECKS = 2;  // more are dirt, or a tone
  HostSearch search(grid);
  for (auto cell = grid.cells.rbegin(); cell != grid.cells.rend(); ++cell) {
    CELL_CLUMPS& clumps = *cell->clumps;
    i32 count = search.attach(clumps[NORMAL_CLUMPS], clumps[NORMAL_CLUMPS]);
    // Small clumps and specks get their turn only where no normal clump of the cell found a host.
    // A list that is too long is passed over whole, not cut to the limit.
    if (count == 0) {
      if (clumps[SMALL_CLUMPS].size() <= MOST_SMALL)
        count += search.attach(clumps[SMALL_CLUMPS], clumps[NORMAL_CLUMPS]);
      if (clumps[SPECK_CLUMPS].size() <= MOST_SPECKS)
        count += search.attach(clumps[SPECK_CLUMPS], clumps[NORMAL_CLUMPS]);
    }
    grid.attached_count += count;
  }
}

}  // namespace zenk
