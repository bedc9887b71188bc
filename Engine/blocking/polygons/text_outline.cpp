/*
 * Turns the lines of a text into an outline: it evens out their left and right sides, enters these
 * into bands of rows, and sets the bands as a staircase. Neighbouring lines whose free room
 * overlaps form a run with one straight side. The evening writes the window edges that the later
 * steps read, so it comes first, and left sides are entered before right ones, which are checked
 * against them. When that check fails, the text is split and both halves start again; if no split
 * comes about, strips join its lines.
 */
#include "Engine/blocking/polygons/text_outline.h"

#include <algorithm>

#include "Engine/blocking/polygons/block_boxes.h"
#include "Engine/blocking/records/region_blocking.h"
#include "Engine/blocking/tidy/regions/region_split.h"

namespace zenk {

// --- Sides ---

namespace {

// One side of a block box, as if it were the left one: from the limit to where the content begins.
struct ROOM {
  i32 lo, hi;
  bool meets(const ROOM& other) const { return lo <= other.hi && other.lo <= hi; }
  void narrow(const ROOM& other) { lo = std::max(lo, other.lo), hi = std::min(hi, other.hi); }
};

struct RUN {
  std::size_t first, last;  // both belong to it
  ROOM room;
};

// Grows a run while the next room meets what its rooms have in common, then lets it take boxes
// back from the run before. Rooms 0..10, 5..20 and 15..30 first give the runs {0, 1} and {2}; as
// 15 lies further in than 5, box 1 changes over, and the shared rooms become 0..10 and 15..20.
std::vector<RUN> find_runs(const std::vector<ROOM>& rooms) {
  std::vector<RUN> runs;
  for (std::size_t i = 0; i < rooms.size();) {
    RUN run{i, i, rooms[i]};
    while (++i < rooms.size() && run.room.meets(rooms[i])) run.last = i, run.room.narrow(rooms[i]);
    // What stands further in takes boxes that could join either side.
    if (!runs.empty() && run.room.lo > runs.back().room.lo) {
      RUN& before = runs.back();
      // The bound of 1 keeps box 0 in the first run, which may shrink but is not swallowed.
      while (run.first > std::max<std::size_t>(before.first, 1) && run.room.meets(rooms[run.first - 1]))
        run.room.narrow(rooms[--run.first]);
      if (run.first == before.first) {
        runs.pop_back();
      } else if (run.first <= before.last) {
        // The room is worked out anew from the boxes that stay, since without the lost ones it may
        // be wider.
        before.last = run.first - 1;
        before.room = rooms[before.first];
        for (std::size_t k = before.first; k <= before.last; ++k) before.room.narrow(rooms[k]);
      }
    }
    runs.push_back(run);
  }
  return runs;
}

}  // namespace

// A run's room.hi is the smallest x0 of its boxes, so the shared side cuts into no content.
EDGE_RUNS even_left_edges(std::span<LINE_REC* const> blocks) {
  std::vector<ROOM> rooms;
  for (const LINE_REC* block : blocks)
    rooms.push_back({std::min(block->extent.left_limit, block->box.x0), block->box.x0});
  EDGE_RUNS found{0, std::vector<std::size_t>(blocks.size())};
  for (const RUN& run : find_runs(rooms)) {
    ++found.count;
    for (std::size_t i = run.first; i <= run.last; ++i) {
      blocks[i]->extent.left_window = clamp_i16(run.room.hi);
      found.ends[i] = run.last;
    }
  }
  return found;
}

// Turns order and signs around, so that find_runs can treat right sides as left ones: the sides
// 300 and 320 become -300 and -320, the run takes -320, and the window is 320. The last box of a
// reversed run is its topmost one, hence `last - run.last`.
EDGE_RUNS even_right_edges(std::span<LINE_REC* const> from_top) {
  const std::vector<LINE_REC*> blocks(from_top.rbegin(), from_top.rend());
  std::vector<ROOM> rooms;
  for (const LINE_REC* block : blocks)
    rooms.push_back({-std::max(block->extent.right_limit, block->box.x1), -block->box.x1});
  EDGE_RUNS found{0, std::vector<std::size_t>(blocks.size())};
  const std::size_t last = blocks.size() - 1;
  for (const RUN& run : find_runs(rooms)) {
    ++found.count;
    for (std::size_t i = run.first; i <= run.last; ++i) {
      blocks[i]->extent.right_window = clamp_i16(-run.room.hi);
      found.ends[last - i] = last - run.last;
    }
  }
  return found;
}

// --- Texts ---

namespace {

class TextOutline {
 public:
  explicit TextOutline(POLY_REGN& text)
      : text_(text),
        lines_(text.lines.begin(), text.lines.end()),
        left_(even_left_edges(lines_)),
        right_(even_right_edges(lines_)) {
    for (const LINE_REC* line : lines_) rows_ |= line->box;
  }

  bool is_ragged() const {
    constexpr std::size_t FEW = 7;
    const auto half = static_cast<i32>(lines_.size() / 2);
    return lines_.size() >= FEW && (left_.count > half || right_.count > half);
  }

  // Where the text is to be cut: between two lines, when those above reach no further to the right than the ones below
  // begin. Else its outline is set.
  struct CUT {
    LINE_REC *from = nullptr, *to = nullptr;
  };
  CUT draw() {
    COVERAGE bands;
    enter_left_sides(bands);
    const CUT cut = enter_right_sides(bands);
    if (!cut.from) set_staircase(text_, bands, LOW_BANDS::FILLED);
    return cut;
  }
  // In one piece, whatever its lines look like: a strip leads from each to the next.
  void draw_joined() {
    COVERAGE bands;
    enter_left_sides(bands);
    for (std::size_t i = 0; i < lines_.size(); ++i) {
      const I2BOX& box = lines_[i]->box;
      const i32 end = i + 1 < lines_.size() ? std::max(box.y1, lines_[i + 1]->box.y0) : rows_.y1;
      x_coverage_add(bands, box.y0, end, lines_[i]->extent.right_window, false);
      x_coverage_add(bands, box.y0, end, lines_[i]->extent.left_window, false);
    }
    // Neighbouring bands must share at least one column. After 100..200 a band 300..400 becomes
    // 199..400, and a band 10..50 becomes 10..101.
    for (std::size_t i = 1; i < bands.size(); ++i) {
      bands[i].lo = std::min(bands[i].lo, bands[i - 1].hi - 1);
      bands[i].hi = std::max(bands[i].hi, bands[i - 1].lo + 1);
    }
    set_staircase(text_, bands, LOW_BANDS::FILLED);
  }

 private:
  i32 left(std::size_t i) const { return lines_[i]->extent.left_window; }
  i32 right(std::size_t i) const { return lines_[i]->extent.right_window; }
  i32 top(std::size_t i) const { return lines_[i]->box.y0; }
  i32 bottom(std::size_t i) const { return lines_[i]->box.y1; }

  // From top to bottom. A run that ends above the end of the one before it lies within that one's rows.
  void enter_left_sides(COVERAGE& bands) const {
    const std::size_t n = lines_.size();
    i32 y = rows_.y0;
    for (std::size_t run = 0; run < n;) {
      const i32 end = std::max(bottom(left_.ends[run]), bottom(left_.ends[0]));
      std::size_t next = left_.ends[run] + 1;
      while (next < n && left(next) >= left(run) && bottom(left_.ends[next]) <= end) next = left_.ends[next] + 1;
      // The rows between two runs go to the one further in. If this run ends at row 200 and the
      // next begins at 210, this side goes on to 210 when the next lies further left, else it
      // stops at 200.
      const i32 y1 = next >= n ? rows_.y1 : left(next) < left(run) ? top(next) : end;
      x_coverage_add(bands, y, std::max(y, y1), left(run), false);
      y = std::max(y, y1);
      run = next;
    }
  }

  // From bottom to top. `run` is the last line of a run, right_.ends[run] its first one.
  CUT enter_right_sides(COVERAGE& bands) const {
    constexpr std::size_t NONE = static_cast<std::size_t>(-1);
    i32 y = rows_.y1;
    for (std::size_t run = lines_.size() - 1; run != NONE;) {
      const std::size_t first = right_.ends[run];
      const i32 end = std::min(top(first), top(right_.ends.back()));
      std::size_t next = first - 1;
      while (next != NONE && right(next) <= right(run) && top(right_.ends[next]) >= end) next = right_.ends[next] - 1;
      const i32 y0 = next == NONE ? rows_.y0 : right(next) > right(run) ? bottom(next) : end;
      if (!x_coverage_add(bands, std::min(y, y0), y, right(run), true) && lines_.size() > 1) {
        if (next != NONE) return {lines_[next], lines_[first]};
        if (first > 0) return {lines_[0], lines_[first]};
        return {lines_[first], lines_[std::min(run + 1, lines_.size() - 1)]};
      }
      y = std::min(y, y0);
      run = next;
    }
    return {};
  }

  POLY_REGN& text_;
  // Must stay declared before left_ and right_, which are made from it in the constructor.
  const std::vector<LINE_REC*> lines_;
  const EDGE_RUNS left_, right_;
  I2BOX rows_;
};

}  // namespace

REGION_LIST text_region_polygons(POLY_REGN& text, f64 skew, bool one_line_regions) {
  REGION_LIST parts, waiting{&text};
  while (!waiting.empty()) {
    POLY_REGN& region = *waiting.back();
    waiting.pop_back();
    if (region.lines.empty()) continue;
    TextOutline outline(region);
    if (one_line_regions && outline.is_ragged()) continue;
    const TextOutline::CUT cut = outline.draw();
    if (!cut.from) continue;
    POLY_REGN* upper = cut.from == cut.to ? nullptr : split_region_at_widest_gap(region, *cut.from, skew, cut.to);
    // Both halves go back on the stack, as either may need another cut. `text` itself is not among
    // the parts.
    if (upper) {
      parts.push_back(upper);
      waiting.push_back(&region);
      waiting.push_back(upper);
    } else {
      outline.draw_joined();
    }
  }
  std::ranges::stable_sort(parts, {}, [](const POLY_REGN* region) { return region->box.y0; });
  return parts;
}

std::vector<I2BOX> block_row_bands(const POLY_REGN& region) {
  COVERAGE bands;
  for (const LINE_REC* block : region.lines) {
    x_coverage_add(bands, block->box.y0, block->box.y1, block->box.x0, false);
    x_coverage_add(bands, block->box.y0, block->box.y1, block->box.x1, false);
  }
  for (std::size_t i = 1; i + 1 < bands.size(); ++i)
    if (bands[i].lo == bands[i].hi) {  // between two boxes
      // The gap takes the columns common to its neighbours: between 100..300 and 200..400 it
      // becomes 200..300.
      bands[i].lo = std::max(bands[i - 1].lo, bands[i + 1].lo);
      bands[i].hi = std::min(bands[i - 1].hi, bands[i + 1].hi);
    }
  std::vector<I2BOX> boxes;
  for (const CoverageBand& band : bands) boxes.emplace_back(band.lo, band.y0, band.hi, band.y1);
  return boxes;
}

}  // namespace zenk
