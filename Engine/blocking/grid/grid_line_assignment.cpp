/*
 * Moves clumps from the cells of the grid into text lines, one at a time. Placement does this for
 * one clump: it scores the current lines of the rows nearby, then joins the best, opens a new line
 * or gives the clump back. All passes share grid.row_lines, where each row holds its lines and the
 * one now being filled. The first pass goes column by column to the right while SkewTracker
 * corrects the slope that later clumps are placed with. The second pass sweeps left and then right
 * with a fixed slope to place what remains.
 */
#include "Engine/blocking/grid/grid_line_assignment.h"

#include <algorithm>
#include <cmath>

#include "Engine/blocking/lines/line_fit.h"

namespace zenk {

// --- One clump ---

namespace {

using ROWS = std::vector<std::unique_ptr<ROW_LINES>>;

class Placement {
 public:
  Placement(LINE_GRID& grid, std::unique_ptr<CLUMP> clump, i32 row, f64 slope, GRID_PASS pass)
      : grid_(grid),
        rows_(grid.row_lines),
        clump_(*clump),
        owned_(std::move(clump)),
        is_letter_(reads_as_alnum(clump_)),
        row_(row),
        found_at_(row),
        slope_(slope),
        pass_(pass),
        reach_(grid_reach(grid)) {}

  // Null: the clump is given back.
  ROW_LINES* place(std::unique_ptr<CLUMP>& back) {
    // The order matters: the search sets best_ and the neighbours, wants_new_line() may clear
    // best_ again after parting the last letter, and only then is a row for a new line looked for.
    // The rows move last, when the clump is in its line.
    search();
    bool has_line = best_ && !wants_new_line();
    if (best_ && !has_line) {
      row_lines_new_line(*best_, clump_, slope_);
      has_line = true;
    } else if (!best_) {
      best_ = row_for_new_line();
      if (!best_) {
        back = std::move(owned_);
        return nullptr;
      }
      row_lines_new_line(*best_, clump_, slope_);
    } else if (pass_ != GRID_PASS::FIRST) {
      row_lines_score(*best_, clump_, reach_, pass_, true);
    }
    add(*best_, std::move(owned_));
    share_with_neighbours();
    move_to_row();
    return best_;
  }

 private:
  void add(ROW_LINES& row, std::unique_ptr<CLUMP> clump) const {
    // Read before the move, which leaves the pointer empty.
    row.last = clump.get();
    bk_line_add_clump_fitted(*row.current, std::move(clump), is_letter_, grid_.small_height, grid_.tall_height);
  }

  // Looks up and down for the row that the clump fits best, and ends where it fits less.
  void search() {
    constexpr i32 FARTHEST = 8;
    const i32 height = band_height(clump_);
    const i32 span = std::max(grid_.median_height, height) * FARTHEST / GRID_CELL_SIZE + 1;
    // The clump's own row sets the score that the rows above and below have to beat.
    if (ROW_LINES* own = rows_[row_].get(); own && own->current) {
      best_ = own;
      score_ = row_lines_score(*own, clump_, reach_, pass_, false);
    }
    for (const i32 step : {-1, 1})
      for (i32 at = row_ + step; at >= 0 && at < grid_.rows && std::abs(at - row_) <= span; at += step) {
        ROW_LINES* const row = rows_[at].get();
        if (!row || !row->current) continue;
        const f64 score = row_lines_score(*row, clump_, reach_, pass_, false);
        // The first row that is no better ends this direction and is remembered as the neighbour
        // there; new lines must fit between the neighbours.
        if (score <= score_) {
          (step < 0 ? above_ : below_) = row;
          break;
        }
        best_ = row, score_ = score;
        found_at_ = found_at_ == row_ ? at : -1;
      }
    // The score must reach an eighth of the band height: 5 for a height of 40, and 1 at the least
    // for small clumps.
    if (score_ < std::max(1, height / 8)) best_ = nullptr;
  }

  // In the first pass: whether the clump is too far from its row's line, or stands above or below the last letter.
  bool wants_new_line() {
    constexpr f64 APART = 0.125;  // of its height
    if (pass_ != GRID_PASS::FIRST || !best_->last) return false;
    const BK_LINE& line = *best_->current;
    const f64 half = band_height(clump_) / 2;
    const I2BOX &box = clump_.box, &last = best_->last->box;
    if (box.x0 - reach_ > line.right && (line.alnum_count == 0 || score_ < half)) return true;
    if (!is_letter_) return false;
    if (box.x0 - reach_ / 2 > line.right && (score_ < half || half > line.mean_height || line.mean_height > 4 * half))
      return true;
    // For a box 40 high, the gap to the last letter must be more than 5, and neither box may be
    // twice as high as the other or more.
    const bool are_apart = static_cast<f32>(-box.v_overlap(last)) > dblmuldbl(APART, box.height()) &&
                           box.height() < 2 * last.height() && last.height() < 2 * box.height();
    if (!are_apart) return false;
    if (box.y0 > last.y0) {  // the last letter goes to a line of its own, above
      part_from_last(*best_);
      best_ = nullptr;
      return false;
    }
    if (found_at_ < 0 || found_at_ == row_ || rows_[row_]) return false;
    // The clump stands above the last letter, so the row's lines move up to the clump's empty row
    // and the letter begins a line in a fresh row where they stood. best_ stays valid, since only
    // the owning pointer moves.
    rows_[row_] = std::move(rows_[found_at_]);
    rows_[found_at_] = std::make_unique<ROW_LINES>();
    part_from_last(*rows_[found_at_]);
    found_at_ = row_;
    return true;
  }
  void part_from_last(ROW_LINES& to) const {
    BK_LINE& line = *best_->current;
    CLUMP& last = const_cast<CLUMP&>(*best_->last);
    std::unique_ptr<CLUMP> letter = bk_line_remove_clump(line, last);
    // The new line must be current before the letter is added, because add() writes into the
    // current line.
    row_lines_new_line(to, *letter, slope_);
    add(to, std::move(letter));
  }

  ROW_LINES* row_for_new_line() {
    if (pass_ == GRID_PASS::LEFTWARDS) return nullptr;
    // Without a neighbour on one side there is room; between two, the space must be larger than
    // the clump's band height.
    const bool has_room =
        !above_ || !below_ || below_->current->top_offset - above_->current->bottom_offset > band_height(clump_);
    std::unique_ptr<ROW_LINES>& own = rows_[row_];
    if (!has_room || (own && own->current)) return nullptr;
    if (!own) own = std::make_unique<ROW_LINES>();
    found_at_ = row_;
    return own.get();
  }

  void share_with_neighbours() const {
    BK_LINE& line = *best_->current;
    share_room(above_ ? above_->current : nullptr, &line);
    share_room(&line, below_ ? below_->current : nullptr);
    for (ROW_LINES* beside : {above_, below_}) {
      if (!beside || beside == best_ || !beside->current) continue;
      const BK_LINE& other = *beside->current;
      const f64 gap = beside == above_ ? line.top_offset - other.bottom_offset : other.top_offset - line.bottom_offset;
      const bool has_ended = clump_.box.x0 - reach_ > other.right && !beside->lines.get_next(other.owner);
      // A line just begun that overlaps a neighbour closes it, if the clump is out of the
      // neighbour's reach and no later line follows there. Clumps after this one no longer find
      // the closed line.
      if (gap < 0 && line.clumps.size() == 1 && has_ended) beside->current = nullptr;
    }
  }

  // Lines follow their letters from row to row.
  void move_to_row() const {
    if (found_at_ < 0 || found_at_ == row_ || rows_[row_].get() == best_) return;
    const i32 step = row_ > found_at_ ? 1 : -1;
    i32 at = found_at_;
    // An empty own row is taken at once. Otherwise the lines go towards it as far as rows are
    // empty: from row 3 towards an occupied 7, with 4 and 5 empty and 6 taken, they end in row 5.
    if (!rows_[row_]) at = row_;
    while (at != row_ && !rows_[at + step]) at += step;
    if (at != found_at_) rows_[at] = std::move(rows_[found_at_]);
  }

  LINE_GRID& grid_;
  ROWS& rows_;
  CLUMP& clump_;
  std::unique_ptr<CLUMP> owned_;
  const bool is_letter_;
  const i32 row_;
  i32 found_at_;  // the row that `best_` stands in; -1 after several better ones
  const f64 slope_;
  const GRID_PASS pass_;
  const i32 reach_;
  ROW_LINES *best_ = nullptr, *above_ = nullptr, *below_ = nullptr;
  f64 score_ = 0;
};

}  // namespace

ROW_LINES* grid_place_clump(LINE_GRID& grid, DLIST_ITERATOR<CLUMP>& place, i32 row, f64 slope, GRID_PASS pass) {
  if (pass != GRID_PASS::FIRST && is_grid_piece(**place)) {
    ++place;
    return nullptr;
  }
  std::unique_ptr<CLUMP> back;
  ROW_LINES* const found = Placement(grid, std::unique_ptr<CLUMP>(place.remove()), row, slope, pass).place(back);
  // The iterator has already gone on, so a clump put back before it is not met again in this
  // sweep.
  if (back) place.insert_before(back.release());
  return found;
}

// --- The first pass ---

namespace {

// Follows how far the text has sunk since the first line began.
class SkewTracker {
 public:
  explicit SkewTracker(LINE_GRID& grid) : grid_(grid), farthest_(grid.box.x0), updated_(grid.box.x0) {}

  f64 slope() const { return slope_; }

  void add(const I2BOX& box, i32 bottom, const ROW_LINES* row) {
    const i32 size = grid_.median_height, x = box.x0;
    // Across a wide gap the sinking is carried on in proportion: with a first line at 100, text up
    // to 200 and the next clump at 300, it doubles.
    if (first_ >= 0 && x - farthest_ > size && farthest_ - first_ > size)
      sunk_ *= static_cast<f64>(x - first_) / (farthest_ - first_);
    farthest_ = std::max(farthest_, x);
    ++clumps_;
    if (!row) return;
    if (row->current->clumps.size() == 1) {
      ++lines_;
      if (first_ < 0) first_ = farthest_;
    } else if (x + size >= farthest_) {
      // A running mean whose new values weigh less as lines grow in number: size 40, width 20 and
      // 8 lines give 1 / (2 + 8). Narrow clumps weigh less than wide ones.
      const f64 weight = 1.0 / std::max(1, size / std::max(1, box.width()) + lines_);
      sunk_ = weight * (bottom - row->current->bottom_offset - centre_) + (1 - weight) * sunk_;
    }
  }

  void end_column(bool is_last) {
    constexpr i32 LEAST_RUN = 128, LEAST_CLUMPS = 5;
    const i32 run = farthest_ - first_;
    const bool is_due = farthest_ - updated_ > LEAST_RUN && run > LEAST_RUN && clumps_ >= LEAST_CLUMPS;
    // The last column updates even when no update is due, but a run of 0 or less never gets as far
    // as the division.
    if (first_ < 0 || run <= 0 || !(is_due || is_last)) return;
    // From 100 to 500 with a sinking of 4, the slope is 8 / 400 = 0.02 and centre_ becomes 6, the
    // sinking at the middle, x = 300.
    slope_ = 2 * sunk_ / run;
    centre_ = (first_ + farthest_) * slope_ / 2;
    grid_set_skew(grid_, slope_);
    updated_ = farthest_;
  }

 private:
  LINE_GRID& grid_;
  f64 sunk_ = 0, slope_ = 0, centre_ = 0;
  i32 farthest_, updated_, first_ = -1, lines_ = 0, clumps_ = 0;
};

template <class VISIT>
void for_each_line(const LINE_GRID& grid, VISIT visit) {
  for (const auto& row : grid.row_lines)
    if (row)
      for (LINE_REC* line : row->lines) visit(blocking_of(*line));
}

}  // namespace

GRID_SKEW grid_assign_first(LINE_GRID& grid) {
  constexpr i32 SHORT = 300, LEAST_WEIGHT = 1000;
  grid.row_lines.resize(static_cast<std::size_t>(grid.rows));
  SkewTracker skew(grid);
  for (i32 column = 0; column < grid.columns; ++column) {
    for (i32 row = 0; row < grid.rows; ++row)
      for (const CELL_LIST list : {NORMAL_CLUMPS, TALL_CLUMPS})
        for (DLIST_ITERATOR place((*line_grid_cell_at(grid, column, row).clumps)[list]); *place;) {
          // Tall clumps that do not read as letters or digits wait in their cells for the second
          // pass.
          if (list == TALL_CLUMPS && !reads_as_alnum(**place)) {
            ++place;
            continue;
          }
          // Copied first, because placing moves the iterator on to another clump.
          const I2BOX box = place->box;
          const i32 bottom = place->band_bottom;
          const ROW_LINES* const found = grid_place_clump(grid, place, row, skew.slope(), GRID_PASS::FIRST);
          skew.add(box, bottom, found);
        }
    skew.end_column(column + 1 == grid.columns);
  }
  i64 weight = 0;
  for_each_line(grid, [&weight](const BK_LINE& line) {
    // Width beyond 300 times the number of clumps: 400 with 20 clumps gives 2000 and counts, while
    // 350 with 10 gives 500 and adds nothing.
    const i64 own = static_cast<i64>(line.width_sum - SHORT) * line.clump_count;
    if (own >= LEAST_WEIGHT) weight += own;
  });
  return {skew.slope(), static_cast<i32>(std::min<i64>(weight, 2147483647))};
}

void grid_set_skew(LINE_GRID& grid, f64 slope) {
  for_each_line(grid, [slope](BK_LINE& line) { bk_line_set_slope(line, slope); });
  BK_LINE* above = nullptr;
  for (const auto& row : grid.row_lines)
    if (row && row->current) {
      // Rows are taken from top to bottom, so each current line shares room with the nearest one
      // above it; the lowest gets no neighbour below.
      share_room(above, row->current);
      above = row->current;
    }
  share_room(above, nullptr);
}

// --- The second pass ---

void grid_assign_second(LINE_GRID& grid, f64 slope) {
  // Each sweep begins at the end of the row it starts from: the last line for the way left, the
  // first for the way right.
  const auto start_at = [&grid](bool last) {
    for (const auto& row : grid.row_lines) {
      if (!row) continue;
      LINE_REC* const line = last ? row->lines.back() : row->lines.front();
      row->current = line ? &blocking_of(*line) : nullptr;
      row->last = nullptr;
    }
  };
  const auto place_cell = [&](i32 column, i32 row, std::initializer_list<CELL_LIST> lists, GRID_PASS pass) {
    for (const CELL_LIST list : lists)
      for (DLIST_ITERATOR place((*line_grid_cell_at(grid, column, row).clumps)[list]); *place;)
        grid_place_clump(grid, place, row, slope, pass);
  };
  start_at(true);
  for (i32 column = grid.columns - 1; column >= 0; --column)
    for (i32 row = 0; row < grid.rows; ++row)
      place_cell(column, row, {NORMAL_CLUMPS, TALL_CLUMPS, SMALL_CLUMPS, SPECK_CLUMPS}, GRID_PASS::LEFTWARDS);
  start_at(false);
  for (i32 column = 0; column < grid.columns; ++column)
    for (i32 row = 0; row < grid.rows; ++row) {
      place_cell(column, row, {NORMAL_CLUMPS, TALL_CLUMPS, SMALL_CLUMPS}, GRID_PASS::RIGHTWARDS);
      // Specks go by the rules of the leftward pass even here, since that pass opens no new lines.
      place_cell(column, row, {SPECK_CLUMPS}, GRID_PASS::LEFTWARDS);
    }
}

}  // namespace zenk
