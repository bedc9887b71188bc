/*
 * Judges the vertical lines that were fitted to letter edges and gaps, all in one shared
 * GRID_RESULT_LISTS. The pitch comes first: finding it sorts the lists by offset, which the walks
 * over margins rely on, and sets the pitch that pruning measures by. Bars then takes pairs of
 * margins that enclose a thin stroke out of the margin lists and deletes the stroke's clumps from
 * the grid. Gutters empties both margin lists and puts back only the lines beside a strip with
 * little or no text. Offsets are compared directly, and the page's slope is added only where cells
 * are searched.
 */
#include "Engine/blocking/grid/grid_gutters.h"

#include <algorithm>
#include <cmath>

#include "host/base/statistics.h"

namespace zenk {

namespace {

i32 by_offset(const LSQ_ROW& a, const LSQ_ROW& b) { return a.offset < b.offset ? -1 : a.offset > b.offset; }
// Zero or negative when the lines share no height: 10 to 50 and 40 to 90 give 10, but 10 to 30 and
// 40 to 90 give -10.
i32 common_rows(const LSQ_ROW& a, const LSQ_ROW& b) { return std::min(a.end, b.end) - std::max(a.start, b.start); }

std::vector<f64> offsets_of(const DLIST<LSQ_ROW>& lines) {
  std::vector<f64> offsets;
  for (const LSQ_ROW* line : lines) offsets.push_back(line->offset);
  return offsets;
}

}  // namespace

// --- Pitch ---

namespace {

// From each gap line to the next one beside it, unless a margin lies between.
std::vector<f64> gap_distances(const LINE_GRID& grid, const GRID_RESULT_LISTS& found) {
  constexpr int MOST_TRIES = 5;
  // The integer division rounds three median heights down to whole cells before the 1 is added.
  const i32 farthest = 3 * grid.median_height / GRID_CELL_SIZE * GRID_CELL_SIZE + 1;
  const std::vector<f64> lefts = offsets_of(found[LEFT_MARGINS]), rights = offsets_of(found[RIGHT_MARGINS]);
  const auto any_between = [](const std::vector<f64>& margins, f64 from, f64 to) {
    // The binary search needs margins sorted by offset, which line_grid_find_pitch() sees to
    // before it calls. A margin exactly at either end counts as lying between.
    const auto next = std::ranges::lower_bound(margins, from);
    return next != margins.end() && *next <= to;
  };
  std::vector<f64> distances;
  const DLIST<LSQ_ROW>& gaps = found[GAP_LINES];
  for (const LSQ_ROW* gap : gaps) {
    const LSQ_ROW* next = gaps.get_next(gap);
    for (int tries = 0; next && tries < MOST_TRIES; next = gaps.get_next(next), ++tries) {
      const f64 distance = next->offset - gap->offset;
      if (distance > farthest) break;
      // A neighbour that is too near or shares no height uses up a try. The first one that passes
      // ends the search, even if a margin then keeps its distance from being counted.
      if (distance <= grid.small_height || common_rows(*gap, *next) <= 0) continue;
      if (!any_between(lefts, gap->offset, next->offset) && !any_between(rights, gap->offset, next->offset))
        distances.push_back(distance);
      break;
    }
  }
  return distances;
}

}  // namespace

bool line_grid_find_pitch(const LINE_GRID& grid, GRID_RESULT_LISTS& found) {
  constexpr std::size_t LEAST_PAIRS = 10;
  constexpr f64 MOST_SPREAD = 0.125;  // of the pitch
  for (auto& lines : found.lists) lines.sort(by_offset);
  // Set before the first return, so that each failure leaves a pitch of 0.
  found.pitch = 0;
  const std::vector<f64> distances = gap_distances(grid, found);
  if (distances.size() < LEAST_PAIRS) return false;
  const auto histogram_of = [&](auto value) {
    HISTOGRAM histogram;
    histogram.set_min_max(0, 3 * grid.median_height + 1);
    for (const f64 distance : distances) histogram.add(static_cast<i32>(value(distance) + 0.5));
    return histogram;
  };
  const f64 pitch = histogram_of([](f64 distance) { return distance; }).median();
  if (pitch < grid.small_height || pitch <= 0) return false;
  // Where a gap line is missing, the next one stands a whole number of letters away.
  const HISTOGRAM single =
      histogram_of([pitch](f64 distance) { return distance - std::trunc(distance / pitch - 0.5) * pitch; });
  // The fold takes whole pitches off: at a pitch of 20, a distance of 41 gives trunc(1.55) = 1 and
  // becomes 21, while 29 gives trunc(0.95) = 0 and stays. A spread above an eighth of the pitch,
  // here 2.5, means that the gaps do not repeat.
  if (single.sd() > MOST_SPREAD * pitch) return false;
  found.pitch = single.median();
  return true;
}

void line_grid_prune_margins(GRID_RESULT_LISTS& found) {
  constexpr f64 NARROW = 1.25, NARROW_IN_SHORT = 1.5;  // pitches
  constexpr std::size_t SHORT = 10;                    // points
  constexpr f64 MOST_NARROW = 0.125;
  for (const ALIGNMENT_KIND kind : {LEFT_MARGINS, RIGHT_MARGINS})
    for (DLIST_ITERATOR line(found[kind]); *line;) {
      const std::vector<LSQ_POINT>& points = line->points;
      const f64 least = (points.size() < SHORT ? NARROW_IN_SHORT : NARROW) * found.pitch;
      const auto narrow = std::ranges::count_if(points, [least](const LSQ_POINT& point) { return point.size < least; });
      const auto wide = static_cast<std::ptrdiff_t>(points.size()) - narrow;
      // A line goes when its narrow points exceed an eighth of the wide ones: beside 16 wide
      // points, 2 narrow ones are borne and a third is too many. A line without points stays.
      if (static_cast<f32>(narrow) > dblmuldbl(MOST_NARROW, static_cast<f64>(wide)))
        delete line.remove();
      else
        ++line;
    }
}

// --- Bars ---

namespace {

// Walks left and right margins side by side and turns close pairs into bars. Lines of a bar are
// only marked at first, by their row_index, and change lists when the walk is over, because the
// walk still steps on from them.
class Bars {
 public:
  Bars(LINE_GRID& grid, GRID_RESULT_LISTS& found) : grid_(grid), found_(found) {}

  void find() {
    DLIST<LSQ_ROW>&lefts = found_[LEFT_MARGINS], &rights = found_[RIGHT_MARGINS];
    LSQ_ROW* first = rights.front();
    for (LSQ_ROW* left = lefts.front(); left; left = lefts.get_next(left)) {
      while (first && first->offset < left->offset) first = rights.get_next(first);
      LSQ_ROW* right = first;
      // Passes over right margins that already belong to a bar or share no height with this left
      // one, but looks no farther than small_height.
      while (right && right->offset - left->offset <= grid_.small_height &&
             (right->row_index == VERTICAL_BARS || common_rows(*left, *right) <= 0))
        right = rights.get_next(right);
      // With a median height of 40, the two margins must stand less than 10 apart.
      if (right && right->offset - left->offset < dblmuldbl(grid_.median_height, 0.25)) left = make_bar(left, right);
    }
    for (const ALIGNMENT_KIND kind : {LEFT_MARGINS, RIGHT_MARGINS})
      for (DLIST_ITERATOR line(found_[kind]); *line;) {
        if (line->row_index == VERTICAL_BARS)
          found_[VERTICAL_BARS].append_at_end(line.remove());
        else
          ++line;
      }
  }

 private:
  // Returns the left margin to go on behind.
  LSQ_ROW* make_bar(LSQ_ROW* left, LSQ_ROW* right) {
    const i32 top = std::max(left->start, right->start), bottom = std::min(left->end, right->end);
    const f64 from = left->offset, to = right->offset;
    // Asked before anything is cut, so that a pair that is no bar keeps both its margins whole.
    if (!are_strokes(from, to, top, bottom)) return left;
    left = cut_to(left, LEFT_MARGINS, top, bottom);
    right = cut_to(right, RIGHT_MARGINS, top, bottom);
    left->row_index = right->row_index = VERTICAL_BARS;
    for_each_piece(from, to, top, bottom, [](DLIST<CLUMP>& list, CLUMP* clump) {
      list.unlink(clump);
      delete clump;
    });
    // This may be a new piece, cut off at the top. What was cut off below the bar follows it in
    // the list, so find() tries that piece next against the right margins.
    return left;
  }

  // Cuts off what reaches beyond the bar; it stays a margin.
  LSQ_ROW* cut_to(LSQ_ROW* line, ALIGNMENT_KIND kind, i32 top, i32 bottom) {
    constexpr i32 MOST_BEYOND = 2 * GRID_CELL_SIZE;
    const auto cut = [&](i32 y) {
      LSQ_ROW* const rest = lsq_row_split(*line, y).release();
      found_[kind].insert_after(line, rest);
      return rest;
    };
    // After this cut the line is the lower piece, and the second cut must work on that one. Ends
    // that reach out by two cells or less stay with the bar.
    if (line->start < top - MOST_BEYOND) line = cut(top);
    if (line->end > bottom + MOST_BEYOND) cut(bottom);
    return line;
  }

  // The strokes of a bar follow each other closely. A column of ones or of colons keeps the distance of text lines.
  bool are_strokes(f64 from, f64 to, i32 top, i32 bottom) {
    constexpr f64 LEAST_COVERED = 0.75;
    i32 covered = 0;
    for_each_piece(from, to, top, bottom, [&](const DLIST<CLUMP>&, const CLUMP* clump) {
      // Only the height inside the bar counts: one from 100 to 500 needs pieces that add up to at
      // least 300.
      covered += std::min<i32>(clump->box.y1, bottom) - std::max<i32>(clump->box.y0, top);
    });
    return covered >= LEAST_COVERED * (bottom - top);
  }

  // Calls visit(list, clump) for the clumps that lie between the two offsets.
  template <class VISIT>
  void for_each_piece(f64 from, f64 to, i32 top, i32 bottom, VISIT visit) {
    const i32 last_row = line_grid_row_of_y(grid_, bottom);
    for (i32 row = line_grid_row_of_y(grid_, top); row <= last_row; ++row) {
      // An offset holds for y = 0; each row of cells moves the strip sideways by its y times the
      // slope.
      const f64 shift = line_grid_y_of_row(grid_, row) * found_.slope;
      const f64 left = from + shift - 1, right = to + shift + 1;
      const i32 first = std::max(0, line_grid_col_of_x(grid_, static_cast<i32>(left)) - 1);
      const i32 last = std::min(grid_.columns - 1, line_grid_col_of_x(grid_, static_cast<i32>(right)) + 1);
      for (i32 column = first; column <= last; ++column)
        for (DLIST<CLUMP>& list : *line_grid_cell_at(grid_, column, row).clumps)
          for (CLUMP *clump = list.front(), *next = nullptr; clump; clump = next) {
            // Taken before the visit, since make_bar() unlinks and deletes the clump there.
            next = list.get_next(clump);
            const I2BOX& box = clump->box;
            // The clump must touch the strip and may reach out of it by less than small_height on
            // either side, which spares wide letters that merely touch the bar.
            if (box.x0 < right && box.x1 > left && box.y0 < bottom && box.y1 > top &&
                box.x0 > left - grid_.small_height && box.x1 < right + grid_.small_height)
              visit(list, clump);
          }
    }
  }

  LINE_GRID& grid_;
  GRID_RESULT_LISTS& found_;
};

}  // namespace

void line_grid_find_bars(LINE_GRID& grid, GRID_RESULT_LISTS& found) { Bars(grid, found).find(); }

// --- Gutters ---

namespace {

// Owns the margins while they are judged in order of offset, and gives the good ones back to the
// lists. A right margin looks ahead for a left partner and settles both at once; a left margin
// without one looks back at the right margins already kept.
class Gutters {
 public:
  Gutters(const LINE_GRID& grid, GRID_RESULT_LISTS& found) : grid_(grid), found_(found) {}

  void keep_empty_ones() {
    take(found_[LEFT_MARGINS], lefts_);
    take(found_[RIGHT_MARGINS], rights_);
    std::size_t right = 0;
    for (first_left_ = 0; first_left_ < lefts_.size() || right < rights_.size();) {
      // This one was settled earlier as the partner of a right margin.
      if (first_left_ < lefts_.size() && !lefts_[first_left_]) {
        ++first_left_;
        continue;
      }
      const f64 order = first_left_ == lefts_.size() ? 1
                        : right == rights_.size()    ? -1
                                                     : lefts_[first_left_]->offset - rights_[right]->offset;
      // Margins at the same offset confirm each other, and both are kept without a look at the
      // strip.
      if (order >= 0) judge_right(rights_[right++], order == 0);
      if (order <= 0) judge_left(lefts_[first_left_++], order == 0);
    }
    // A left partner is kept ahead of its turn, so the lists may have lost their order.
    for (const ALIGNMENT_KIND kind : {LEFT_MARGINS, RIGHT_MARGINS}) found_[kind].sort(by_offset);
  }

 private:
  using LINE = std::unique_ptr<LSQ_ROW>;

  static void take(DLIST<LSQ_ROW>& list, std::vector<LINE>& lines) {
    // Lines without points are deleted here, which also keeps least_width() from dividing by 0.
    while (LSQ_ROW* line = list.pop_front())
      if (LINE owned(line); !owned->points.empty()) lines.push_back(std::move(owned));
  }
  void keep(LINE& line, ALIGNMENT_KIND kind) { found_[kind].append_at_end(line.release()); }

  // How wide a gutter must be beside a line of so many points: few lines of text may leave a gap by chance.
  f64 least_width(std::size_t points) const {
    constexpr f64 DOUBT = 6.5, SHARE = 0.66;
    const f64 n = static_cast<f64>(points);
    // With a median height of 40, 10 points ask for 16.5 / 10 * 0.66 * 40, about 44, but 100
    // points only for about 28.
    return (n + DOUBT) / n * SHARE * grid_.median_height;
  }

  void judge_right(LINE& right, bool is_certain) {
    if (is_certain) return keep(right, RIGHT_MARGINS);
    const f64 width = least_width(right->points.size());
    LINE* partner = nullptr;
    for (std::size_t i = first_left_; i < lefts_.size() && !partner; ++i) {
      if (!lefts_[i]) continue;
      // The lines are sorted, so no later one can be within two widths either.
      if (lefts_[i]->offset > right->offset + 2 * width) break;
      if (common_rows(*lefts_[i], *right) > 0) partner = &lefts_[i];
    }
    const bool is_free =
        partner ? is_gutter(*right, **partner)
                : !is_filled(right->offset, right->offset + width, right->start, right->end, right->points.size());
    if (is_free) keep(right, RIGHT_MARGINS);
    if (is_free && partner) keep(*partner, LEFT_MARGINS);
    // If the gutter is not free, the partner falls together with the right margin. Lines that were
    // kept have been released already, so nothing is deleted then.
    right.reset();
    if (partner) partner->reset();
  }

  void judge_left(LINE& left, bool is_certain) {
    if (is_certain) return keep(left, LEFT_MARGINS);
    const f64 width = least_width(left->points.size());
    const DLIST<LSQ_ROW>& kept = found_[RIGHT_MARGINS];
    const LSQ_ROW* partner = kept.back();
    // Right margins are kept in order of offset, so the walk begins with the nearest and goes away
    // from the line.
    while (partner && partner->offset >= left->offset - 2 * width && common_rows(*partner, *left) <= 0)
      partner = kept.get_prev(partner);
    if (partner && partner->offset < left->offset - 2 * width) partner = nullptr;
    const f64 from = partner ? partner->offset : left->offset - width;
    if (!is_filled(from, left->offset, left->start, left->end, left->points.size())) keep(left, LEFT_MARGINS);
    left.reset();
  }

  bool is_gutter(const LSQ_ROW& right, const LSQ_ROW& left) const {
    // The line with more points sets the width, which makes it the smaller of the two demands; the
    // strip covers the full height of both lines.
    const std::size_t points = std::max(right.points.size(), left.points.size());
    return left.offset - right.offset >= least_width(points) &&
           !is_filled(right.offset, left.offset, std::min(right.start, left.start), std::max(right.end, left.end),
                      points);
  }

  // Whether text stands in the strip. Dots count less, unless they follow each other at one distance.
  bool is_filled(f64 from, f64 to, i32 top, i32 bottom, std::size_t points) const {
    constexpr f32 BIG = 8, DOT = 2;
    i32 big = 0, dots = 0, last_y = top, last_step = 0;
    HISTOGRAM steps;
    steps.set_min_max(0, static_cast<i32>(2 * (to - from)));
    const auto count = [&](const CLUMP& clump, CELL_LIST list) {
      const I2BOX& box = clump.box;
      if (list == TALL_CLUMPS || (list == NORMAL_CLUMPS && std::max(box.width(), box.height()) > grid_.small_height)) {
        ++big;
        return;
      }
      const i32 y = (box.y0 + box.y1) / 2, step = y - last_y;
      // The larger of two successive steps is taken, so that two dots at one height do not disturb
      // an even row: steps of 30, 0 and 30 add 30 twice.
      if (dots++ > 0) steps.add(std::max(step, last_step));
      last_y = y, last_step = step;
    };
    const i32 last_row = line_grid_row_of_y(grid_, bottom);
    for (i32 row = line_grid_row_of_y(grid_, top); row <= last_row; ++row) {
      const f64 shift = line_grid_y_of_row(grid_, row) * found_.slope, left = from + shift, right = to + shift;
      const i32 last = line_grid_col_of_x(grid_, static_cast<i32>(right));
      for (i32 column = line_grid_col_of_x(grid_, static_cast<i32>(left)); column <= last; ++column)
        for (const CELL_LIST list : {TALL_CLUMPS, NORMAL_CLUMPS, SMALL_CLUMPS})
          for (const CLUMP* clump : (*line_grid_cell_at(grid_, column, row).clumps)[list]) {
            const i32 x = (clump->box.x0 + clump->box.x1) / 2, y = (clump->box.y0 + clump->box.y1) / 2;
            if (x > left && x < right && y > top && y < bottom) count(*clump, list);
          }
    }
    if (steps.total_count() > 3) {
      const f64 spread = steps.sd(), limit = 0.125 * steps.median();
      // Ten dots at even distances give nine steps, which count as big clumps: 8 * 9 + 2 * 10 =
      // 92. At uneven distances the nine steps are taken off the dots instead, which leaves 2 * 1.
      // In between, the dots count as they are.
      if (spread < limit) big += steps.total_count();
      if (spread > 2 * limit) dots -= steps.total_count();
    }
    // Beside 20 points, two big clumps and two dots make exactly 20 and are still borne; one more
    // dot fills the strip.
    return BIG * static_cast<f32>(big) + DOT * static_cast<f32>(dots) > static_cast<f32>(points);
  }

  const LINE_GRID& grid_;
  GRID_RESULT_LISTS& found_;
  std::vector<LINE> lefts_, rights_;  // by offset; null once judged
  std::size_t first_left_ = 0;
};

}  // namespace

void line_grid_pair_margins(const LINE_GRID& grid, GRID_RESULT_LISTS& found) { Gutters(grid, found).keep_empty_ones(); }

}  // namespace zenk
