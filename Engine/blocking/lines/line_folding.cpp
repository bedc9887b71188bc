/*
 * Brings a region's lines into reading order by rows and folds pieces of one line together. For
 * ordering, the lines are sorted by their left edges and handed one by one to a sorter, which puts
 * each into a row it shares enough height with, or opens a new row. Folding runs over the list in
 * passes: a line swallows its next neighbour if it may, otherwise it is widened, and wider lines
 * can meet in the next pass. Neighbours are sought only some way along the list, so folding relies
 * on lines that are near on the page being near in the list.
 */
#include "Engine/blocking/lines/line_folding.h"

#include <algorithm>
#include <cstdio>
#include <utility>
#include <vector>

#include "Engine/blocking/lines/line_band_search.h"
#include "Engine/blocking/lines/line_split_merge.h"
#include "Engine/blocking/records/region_blocking.h"
#include "host/base/wanted_files.h"
#include "thresholds/blocking_thresholds.h"

namespace zenk {

// --- Order ---

namespace {

constexpr f64 COMMON_HEIGHT = 0.4;  // share of their heights that lines of one row have in common
constexpr f64 SIDE_BY_SIDE = 0.7;   // the same of lines that are one, or of one of two that stand side by side

// Equal left edges go by the higher top. RowSorter needs the rising left edges, as it drops lines
// from a row's `open` for good once they end left of a newcomer.
i32 line_left_order(const LINE_REC& a, const LINE_REC& b) {
  const BK_LINE &first = blocking_of(a), &second = blocking_of(b);
  if (first.left != second.left) return first.left - second.left;
  return first.top > second.top ? 1 : first.top < second.top ? -1 : 0;
}

// Negative when the lines stand apart: offsets 10 to 30 and 40 to 60 give 30 - 40 = -10, the free
// space between them.
f64 common_height(const BK_LINE& a, const BK_LINE& b) {
  return std::min(a.bottom_offset, b.bottom_offset) - std::max(a.top_offset, b.top_offset);
}

// How high a line stands. Where its own slope leads at the edge of the page says nothing for a short line: it is turned
// about its middle to the slope of all.
struct ROW_LEVEL {
  f64 top = 0, bottom = 0;

  // With a slope of 0.03 against 0.01 for all and the middle at x = 500, both offsets move by 500
  // * 0.02 = 10. A line without a fitted slope keeps its offsets, since there is nothing to turn.
  ROW_LEVEL(const BK_LINE& line, f64 slope) : top(line.top_offset), bottom(line.bottom_offset) {
    if (line.slope == NOT_FITTED) return;
    const f64 turn = 0.5 * (line.left + line.right) * (line.slope - slope);
    top += turn, bottom += turn;
  }
  f64 height() const { return bottom - top; }
  f64 common(const ROW_LEVEL& other) const { return std::min(bottom, other.bottom) - std::max(top, other.top); }
};

// Wide lines count for more, as a short one has an unsure slope: 900 pixels at 0.01 and 100 at
// 0.03 give 12 / 1000 = 0.012. Without any fitted line the result is 0.
f64 mean_slope(const DLIST<LINE_REC>& lines) {
  f64 sum = 0, width = 0;
  for (LINE_REC* record : lines) {
    const BK_LINE& line = blocking_of(*record);
    if (line.slope == NOT_FITTED) continue;
    sum += line.slope * line.width();
    width += line.width();
  }
  return width > 0 ? sum / width : 0;
}

// Lines that stand side by side, next to each other in the region's list.
struct LineRow {
  // The ends of the row's stretch in the linked list: a new row above goes in before `first`, a
  // line at the right end goes behind `last`.
  LINE_REC *first, *last;
  ROW_LEVEL level, last_level;  // of all, and of the last one
  std::vector<LINE_REC*> open;  // in their order, without those that end left of the line that was added last
};

// Takes lines by rising left edge.
class RowSorter {
 public:
  // The list must be empty when the first line is added, because only lines that came through add
  // are known to rows_.
  explicit RowSorter(DLIST<LINE_REC>& lines, f64 slope) : lines_(lines), slope_(slope) {}

  // Compares the line with the rows around its height and lets it join the best one if they share
  // enough height. Otherwise it opens a row before the nearest one whose last line stands lower.
  void add(LINE_REC& record) {
    const ROW_LEVEL line(blocking_of(record), slope_);
    const auto [from, to] = rows_near(line);
    // If no row looked at is lower, the new one goes right behind the stretch that was searched.
    std::size_t next_below = to;
    f64 least_distance = 0;
    BEST by_last_line, by_row;
    for (std::size_t i = from; i < to; ++i) {
      const ROW_LEVEL& last = rows_[i].last_level;
      by_last_line.consider(i, score_by_last_line(line, i));
      by_row.consider(i, rows_[i].level.common(line));
      // Twice the distance between the middles, which does for comparing.
      const f64 distance = last.bottom + last.top - (line.bottom + line.top);
      if (distance >= 0 && (next_below == to || distance < least_distance)) next_below = i, least_distance = distance;
    }
    // A score of 0 means that no row was chosen; the row number 0 then has no meaning.
    if (by_row.score > 0) {
      BEST best = by_row;
      if (by_last_line.score > 0 && by_last_line.row != by_row.row &&
          by_last_line.score > score_by_last_line(line, by_row.row))
        best = by_last_line;
      // The lower of the two lines sets the measure: with heights of 30 and 20 a score of 8 is
      // enough.
      const f64 height = std::min(rows_[best.row].last_level.height(), line.height());
      if (best.score >= COMMON_HEIGHT * height) return add_line_to_row(rows_[best.row], record);
    }
    // The list is changed before rows_, since the insertion below shifts the row that next_below
    // points at.
    if (next_below == rows_.size())
      lines_.append_at_end(&record);
    else
      lines_.insert_before(rows_[next_below].first, &record);
    rows_.insert(rows_.begin() + static_cast<std::ptrdiff_t>(next_below),
                 LineRow{&record, &record, line, line, {&record}});
  }

 private:
  struct BEST {
    std::size_t row = 0;
    f64 score = 0;

    // Only a strictly larger value wins, so that the upper row keeps a tie and values of 0 or less
    // never count.
    void consider(std::size_t i, f64 value) {
      if (value > score) row = i, score = value;
    }
  };
  // Rows stand nearly in the order of their middles.
  std::pair<std::size_t, std::size_t> rows_near(const ROW_LEVEL& line) const {
    // A row's last line changes while the row grows, so the order by middles holds only roughly.
    // The rows on both sides of the place found make up for that.
    const auto place = std::ranges::partition_point(rows_, [&line](const LineRow& row) {
      return row.last_level.bottom + row.last_level.top < line.bottom + line.top;
    });
    const auto at = static_cast<std::size_t>(place - rows_.begin());
    // The smaller number is subtracted, or the unsigned index would wrap below 0. A place of 50
    // among 320 rows gives rows 0 to 250.
    return {at - std::min<std::size_t>(at, FARTHEST_NEIGHBOUR), std::min(at + FARTHEST_NEIGHBOUR, rows_.size())};
  }
  f64 score_by_last_line(const ROW_LEVEL& line, std::size_t row) const {
    const ROW_LEVEL& last = rows_[row].last_level;
    const f64 common = last.common(line);
    return common - 0.5 * (last.height() - common);
  }

  // A line goes behind those that begin left of it, but before a lower one that it overlaps.
  bool goes_before(const BK_LINE& line, const BK_LINE& other) const {
    // Twice the shared width, so that it compares with half of each width. Lines come by rising
    // left edges, hence line.left begins the shared part. For 100 to 200 against 50 to 140 it is
    // 80, less than both 100 and 90: that is little, and the line goes behind.
    const i32 common = 2 * (std::min(other.right, line.right) - line.left);
    const bool overlaps_little = common < other.width() && common < line.width();
    return !overlaps_little && ROW_LEVEL(other, slope_).bottom > ROW_LEVEL(line, slope_).bottom;
  }

  void add_line_to_row(LineRow& row, LINE_REC& record) {
    const BK_LINE& line = blocking_of(record);
    const ROW_LEVEL level(line, slope_);
    // Later lines begin no farther left, so what ends left of this one can never again overlap a
    // newcomer.
    std::erase_if(row.open, [&line](const LINE_REC* other) { return blocking_of(*other).right < line.left; });
    const auto next =
        std::ranges::find_if(row.open, [&](const LINE_REC* other) { return goes_before(line, blocking_of(*other)); });
    // A line put before another leaves the row's right end as it was, so `last` and last_level
    // stay.
    if (next != row.open.end()) {
      lines_.insert_before(*next, &record);
      if (*next == row.first) row.first = &record;
    } else {
      lines_.insert_after(row.last, &record);
      row.last = &record;
      row.last_level = level;
    }
    row.open.insert(next, &record);
    // The row's level only grows, while last_level follows the row along the page.
    row.level.top = std::min(row.level.top, level.top);
    row.level.bottom = std::max(row.level.bottom, level.bottom);
  }

  DLIST<LINE_REC>& lines_;
  const f64 slope_;
  std::vector<LineRow> rows_;  // from top to bottom
};

}  // namespace

void order_lines_by_row(DLIST<LINE_REC>& lines) {
  lines.sort(line_left_order);
  // The slope is taken while the lines are still in the list; afterwards they pass through
  // `unsorted`, so that the sorter builds the list from nothing.
  RowSorter sorter(lines, mean_slope(lines));
  DLIST<LINE_REC> unsorted;
  unsorted.append_list(lines);
  while (LINE_REC* line = unsorted.pop_front()) sorter.add(*line);
}

void order_lines_around(DLIST<LINE_REC>& lines, LINE_REC& changed) {
  // `line` becomes the first line to be taken out and `end` the first one behind that stays. `end`
  // is null if the list stops sooner.
  LINE_REC *line = &changed, *end = &changed;
  for (int left = FARTHEST_NEIGHBOUR; left > 0 && lines.get_prev(line); --left) line = lines.get_prev(line);
  for (int left = FARTHEST_NEIGHBOUR; left > 0 && end; --left) end = lines.get_next(end);
  DLIST<LINE_REC> near;
  while (line != end) {
    // Fetched before unlinking, because the line's links change when it joins the other list.
    LINE_REC* const next = lines.get_next(line);
    lines.unlink(line);
    near.append_at_end(std::exchange(line, next));
  }
  // The mean slope used here is that of the lines taken out, not of the whole region.
  order_lines_by_row(near);
  // `end` never left the list and so marks the place. Without it the stretch reached the end of
  // the list, where appending is right.
  if (!end) return lines.append_list(near);
  while (LINE_REC* ordered = near.pop_front()) lines.insert_before(end, ordered);
}

i32 line_order(const LINE_REC& a, const LINE_REC& b) {
  const BK_LINE &first = blocking_of(a), &second = blocking_of(b);
  // Heights of 40 and 20 that share 15 pass 0.7 * 20 = 14 and go by their left ends. With heights
  // of 40 and 30 the same 15 reaches neither 16 for both nor 21 or 28 for one, so the middles
  // decide.
  const f64 common = common_height(first, second);
  const bool both_overlap = common > COMMON_HEIGHT * first.height() && common > COMMON_HEIGHT * second.height();
  if (both_overlap || common > SIDE_BY_SIDE * first.height() || common > SIDE_BY_SIDE * second.height())
    return first.left - second.left;
  const f64 distance = first.top_offset + first.bottom_offset - (second.top_offset + second.bottom_offset);
  // Only the sign is returned, since a distance below 1 would become 0 as an integer.
  return distance > 0 ? 1 : distance < 0 ? -1 : 0;
}

// --- Merging ---

namespace {

// For those who tune the sizes of lines: how many each of two lines has.
void save_size_counts(const BK_LINE& a, const BK_LINE& b) {
  if (!_save_sizeofheights.is_set()) return;
  const std::unique_ptr<std::FILE, int (*)(std::FILE*)> file(std::fopen(_save_sizeofheights.value, "a"), std::fclose);
  if (file) std::fprintf(file.get(), "%d\n%d\n", a.text_sizes.size(), b.text_sizes.size());
  tell_unless(file != nullptr, _save_sizeofheights.value);
}

}  // namespace

bool lines_may_merge(const BK_LINE& a, const BK_LINE& b, i32 x1, i32 x2, i32 gap, f64 tolerance) {
  constexpr int MOST_SIZES = 1000;
  constexpr f64 MOST_UNION = 1.5, SMALL_EXCESS = 0.25, SMALL_EXCESS_OF_LOW = 0.5;
  if (meet_at_step(a, b)) return false;
  // Stands before the limit on sizes, so that pairs refused for their number are written too.
  save_size_counts(a, b);
  if (a.text_sizes.size() > MOST_SIZES || b.text_sizes.size() > MOST_SIZES) return false;

  const auto common_width = [x1, x2](const BK_LINE& line) {
    return std::min(line.right, x2) - std::max(line.left, x1);
  };
  // The near line is the one that shares more of x1 to x2; on a tie it is `a`.
  const bool a_is_near = common_width(a) >= common_width(b);
  const BK_LINE &near = a_is_near ? a : b, &far = a_is_near ? b : a;
  const f64 near_height = near.bottom - near.top, far_height = far.bottom - far.top;
  const f64 highest = std::max(near_height, far_height);
  const f64 both = std::max(a.bottom, b.bottom) - std::min(a.top, b.top);
  // Height that the union has beyond the higher line: 100 to 140 with 110 to 160 makes 60 - 50 =
  // 10.
  const f64 excess = both - highest;
  // Lines that were widened as far as the tolerance allows stand a little apart.
  if (both >= (1 + SMALL_EXCESS) * tolerance && both >= MOST_UNION * std::max(a.mean_height, b.mean_height))
    return false;
  // An excess below a quarter of the higher line passes, one of half or more does not. In between,
  // only lines lower than the tolerance pass: 15 on a height of 40 is accepted at a tolerance of
  // 50 but not at 40.
  if (excess >= SMALL_EXCESS * highest && (excess >= SMALL_EXCESS_OF_LOW * highest || highest >= tolerance))
    return false;

  const f64 common = std::min(a.bottom, b.bottom) - std::max(a.top, b.top);
  const bool covers_near = common > SIDE_BY_SIDE * near_height, covers_far = common > SIDE_BY_SIDE * far_height;
  // The near line counts as reaching over the whole of x1 to x2, and a gap is allowed on both
  // sides. If only one line is covered, the lines must truly share columns instead.
  const bool is_in_reach = std::max(near.right, x2) > far.left - gap && std::min(x1, near.left) < far.right + gap;
  if (is_in_reach && covers_near && covers_far) return true;
  const bool overlap_in_x = near.right > far.left && near.left < far.right;
  return overlap_in_x && (covers_near || covers_far);
}

namespace {

class RegionLineMerger {
 public:
  RegionLineMerger(POLY_REGN& region, i32 gap, f64 tolerance, const BASELINE_FITTER& fit_baseline)
      : lines_(region.lines),
        left_x_(blocking_of(region)->left_x),
        gap_(gap),
        tolerance_(tolerance),
        fit_baseline_(fit_baseline),
        share_below_(reads_english_alone() ? 0.6 : 0.4) {}

  void merge() {
    // Cuts are taken off the count, so a pass whose merges were all cut apart again ends the loop,
    // which could otherwise go on for ever.
    for (i32 merges = 1; merges > 0;) {
      merges = 0;
      for (LINE_REC* line = lines_.front(); line;) {
        const NEIGHBOURS around = neighbours_of(*line);
        if (should_merge(*line, around)) {
          ++merges;
          // Without a cut this is the same line again, which may take another neighbour before it
          // is widened.
          line = fold(*line, *around.next, merges);
        } else {
          widen(blocking_of(*line), around);
          line = lines_.get_next(line);
        }
      }
    }
  }

 private:
  struct NEIGHBOURS {
    LINE_REC* next = nullptr;  // the highest of the following lines within reach
    // The extreme values stand for no neighbour: should_merge then refuses or passes, and widen
    // finds free room on that side.
    f64 next_top = 2147483647;
    f64 above = -2147483647;  // lowest bottom of the lines before
  };

  bool within_reach(const BK_LINE& a, const BK_LINE& b) const {
    return a.right + gap_ >= b.left && a.left - gap_ <= b.right;
  }

  NEIGHBOURS neighbours_of(const LINE_REC& record) const {
    const BK_LINE& line = blocking_of(record);
    NEIGHBOURS found;
    int left = FARTHEST_NEIGHBOUR;
    for (LINE_REC* other = lines_.get_next(&record); other && left > 0; other = lines_.get_next(other), --left)
      if (const BK_LINE& next = blocking_of(*other); next.top_offset < found.next_top && within_reach(line, next))
        found.next = other, found.next_top = next.top_offset;
    left = FARTHEST_NEIGHBOUR;
    for (LINE_REC* other = lines_.get_prev(&record); other && left > 0; other = lines_.get_prev(other), --left)
      if (const BK_LINE& before = blocking_of(*other); within_reach(line, before))
        found.above = std::max(found.above, before.bottom_offset);
    return found;
  }

  // The next line must reach into this one more than either reaches into its other neighbour.
  bool should_merge(const LINE_REC& record, const NEIGHBOURS& around) const {
    const BK_LINE& line = blocking_of(record);
    // A line with its bottom at 130 reaches 10 into a next one that begins at 120. If the line
    // above ends at 115 and this one begins at 100, those two share 15, and the merge is refused.
    const f64 common = line.bottom_offset - around.next_top;
    if (!around.next || common < 0 || common < around.above - line.top_offset) return false;
    const BK_LINE& next = blocking_of(*around.next);
    int left = FARTHEST_NEIGHBOUR;
    for (LINE_REC* other = lines_.get_next(around.next); other && left > 0; other = lines_.get_next(other), --left)
      if (const BK_LINE& beyond = blocking_of(*other);
          within_reach(next, beyond) && next.bottom_offset - beyond.top_offset > common)
        return false;
    return lines_may_merge(line, next, line.left, line.right, gap_, tolerance_);
  }

  // Returns the line to go on with.
  LINE_REC* fold(LINE_REC& record, LINE_REC& next, i32& merges) const {
    // The line behind is unlinked and deleted after its contents were merged. Each piece that the
    // fit cuts off is fitted in turn and takes one from `merges`.
    BK_LINE& line = blocking_of(record);
    bk_line_merge(line, blocking_of(next), tolerance_);
    lines_.unlink(&next);
    delete &next;
    LINE_REC* last = &record;
    if (!line.baseboxes.empty() && fit_baseline_)
      while (LINE_REC* cut_off = fit_baseline_(*last)) {
        last = cut_off;
        --merges;
      }
    return last;
  }

  // A low line grows until it is as high as text may be, more to the side where ascenders or descenders are missing.
  void widen(BK_LINE& line, const NEIGHBOURS& around) const {
    // From 100 to 130 at a tolerance of 50 there are 20 missing; a share of 0.6 gives 12 below and
    // 8 above. The share must lie strictly between 0 and 1, as both it and its rest are divisors.
    const f64 q = share_below_, missing = line.top_offset + tolerance_ - line.bottom_offset;
    if (missing <= 0) return;
    f64 down = missing * q, up = missing - down;
    // Only this share of the space is used, which leaves some for the next line to grow upwards.
    // With 10 free, 6 go below and 4 above, so the proportion holds.
    const f64 room = (std::max(line.bottom_offset, around.next_top) - line.bottom_offset) * q;
    if (down > room) down = room, up = (1 - q) * room / q;
    // The line above limits the growth, but never pushes the top down. If only 2 are free there,
    // the growth below shrinks to 3 at a share of 0.6.
    const f64 highest = std::min(line.top_offset, around.above);
    if (line.top_offset - up < highest) up = line.top_offset - highest, down = up * q / (1 - q);
    line.bottom_offset += down;
    line.top_offset -= up;
    // The edges must follow the offsets: neighbours are found by the offsets, while
    // lines_may_merge compares the edges.
    line.bottom = line.bottom_at(left_x_);
    line.top = line.top_at(left_x_);
  }

  DLIST<LINE_REC>& lines_;
  const i32 left_x_, gap_;
  const f64 tolerance_;
  const BASELINE_FITTER& fit_baseline_;
  const f64 share_below_;
};

}  // namespace

void merge_lines_in_region(POLY_REGN& region, i32 gap, f64 tolerance, const BASELINE_FITTER& fit_baseline) {
  RegionLineMerger(region, gap, tolerance, fit_baseline).merge();
}

}  // namespace zenk
