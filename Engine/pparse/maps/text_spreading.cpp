#include "Engine/pparse/maps/text_spreading.h"

#include <vector>

#include "Core/ocrclass/records/clump.h"
#include "Engine/pparse/maps/clump_kinds.h"
#include "Engine/pparse/neighbours/neighbour_grid.h"

namespace zenk {

namespace {

struct CellRange {
  i32 first, last;  // both belong to it
  bool empty() const { return first > last; }
};

// What a clump may claim, as long as nothing stands in its way. The lines of an axis are those that one meets on the
// way along it: columns for X, rows for Y.
struct TextWindow {
  CellRange x, y;
  i32 centre_x, centre_y;  // the clump's own column and row

  CellRange& lines(Axis axis) { return axis == Axis::X ? x : y; }
  const CellRange& lines(Axis axis) const { return axis == Axis::X ? x : y; }
  i32 centre(Axis axis) const { return axis == Axis::X ? centre_x : centre_y; }
  bool empty() const { return x.empty() || y.empty(); }
};

class TextSpreader {
 public:
  explicit TextSpreader(StageContext& stage)
      : map_(stage.maps.cells),
        reach_(search_reach(stage.job.flags)),
        margin_(0.05 * stage.x_res()),
        least_size_(stage.job.flags & DECOMP_EAST_ASIAN ? std::max(LEAST_SIZE, stage.x_res() / 10) : LEAST_SIZE) {}

  void spread_text_horizontal(const CLUMP& clump) { spread(clump, Axis::X); }
  void spread_text_vertical(const CLUMP& clump) { spread(clump, Axis::Y); }

 private:
  static constexpr i32 LEAST_SIZE = 20;  // pixels

  // `text` is the axis along which its line runs.
  void spread(const CLUMP& clump, Axis text) {
    const u8 own_text = text == Axis::X ? CELL_HTEXT : CELL_VTEXT, other_text = own_text ^ (CELL_HTEXT | CELL_VTEXT);
    const u8 obstacles = CELL_GRAPHIC | CELL_SEPARATOR | other_text;
    TextWindow window = window_of(clump, text);
    if (bits_in(window) & (obstacles | CELL_NOISE)) {
      leave_out_blocked_lines(window, text, obstacles | CELL_NOISE);
      if (!window.empty()) stop_at_obstacles(window, text, obstacles);
    }
    if (window.empty()) return;
    trim(window);
    fill(window, own_text | CELL_SPREAD);
  }

  // The cells of a line, `step` apart, from the place `first` on.
  const u8* line_cells(Axis axis, i32 line, i32 first) const {
    return axis == Axis::X ? map_.row(first) + line : map_.row(line) + first;
  }

  TextWindow window_of(const CLUMP& clump, Axis text) const {
    const Axis down = across(text);
    const I2BOX& box = clump.box;
    const f64 size = std::max(box_extent(box, down), least_size_);
    // Far only where lines of like clumps stand above or below.
    const auto reach = [&](u32 far, u32 near) {
      return clump_test_flags(clump, far)    ? size * reach_.across
             : clump_test_flags(clump, near) ? size * reach_.narrow
                                             : margin_;
    };
    const auto cells = [&](Axis axis, f64 before, f64 after) {
      const i32 origin = axis == Axis::X ? map_.origin().x : map_.origin().y;
      const f64 first = (box_lo(box, axis) - before - origin) / CELL_SIZE;
      const f64 last = (box_hi(box, axis) + after - origin) / CELL_SIZE;
      return CellRange{std::max(static_cast<i32>(first), 0), std::min(static_cast<i32>(last), map_.length(axis) - 1)};
    };
    TextWindow window{};
    window.lines(text) = cells(text, size * reach_.along, size * reach_.along);
    window.lines(down) = cells(down, reach(CLUMP::LIKE_LINE_FAR_ABOVE, CLUMP::LIKE_LINE_ABOVE),
                               reach(CLUMP::LIKE_LINE_FAR_BELOW, CLUMP::LIKE_LINE_BELOW));
    window.centre_x = std::clamp(map_.column_of((box.x0 + box.x1) / 2), 0, map_.width() - 1);
    window.centre_y = std::clamp(map_.row_of((box.y0 + box.y1) / 2), 0, map_.height() - 1);
    return window;
  }

  u8 bits_in(const TextWindow& window) const {
    u8 bits = 0;
    for (i32 y = window.y.first; y <= window.y.last; ++y) {
      const u8* row = map_.row(y);
      for (i32 x = window.x.first; x <= window.x.last; ++x) bits |= row[x];
    }
    return bits;
  }

  // --- Lines without a free cell end the window ---

  // `cells`: the part of each line that counts.
  bool cut_blocked_lines(TextWindow& window, Axis axis, CellRange cells, u8 blocking) const {
    const std::ptrdiff_t step = map_.step(across(axis));
    const auto blocked = [&](i32 line) {
      const u8* cell = line_cells(axis, line, cells.first);
      for (i32 i = cells.first; i <= cells.last; ++i, cell += step)
        if (!(*cell & blocking)) return false;
      return true;
    };
    CellRange& lines = window.lines(axis);
    const CellRange before = lines;
    for (i32 line = window.centre(axis); line <= lines.last; ++line)
      if (blocked(line)) lines.last = line - 1;
    for (i32 line = window.centre(axis); line >= lines.first; --line)
      if (blocked(line)) lines.first = line + 1;
    return lines.first != before.first || lines.last != before.last;
  }

  void leave_out_blocked_lines(TextWindow& window, Axis text, u8 blocking) const {
    for (bool cut = true; cut && !window.empty();) {
      const CellRange along = window.lines(text);
      cut = cut_blocked_lines(window, text, window.lines(across(text)), blocking);
      cut |= cut_blocked_lines(window, across(text), along, blocking);
    }
  }

  // --- Single obstacles ---

  // How many lines a side loses: from the first one on, seen from the centre, that holds an obstacle or a run of noise.
  // A run counts for more the further it lies from the text.
  i32 lines_to_cut(const TextWindow& window, Axis axis, i32 direction, u8 obstacles) {
    constexpr i32 NOISE_RUN = 4;  // cells
    const CellRange lines = window.lines(axis), cells = window.lines(across(axis));
    const i32 centre = window.centre(axis), end = direction > 0 ? lines.last + 1 : lines.first - 1;
    const std::ptrdiff_t step = map_.step(across(axis));
    free_cells_.assign(static_cast<std::size_t>(cells.last - cells.first + 1), 0);
    for (i32 line = centre; (end - line) * direction > 0; line += direction) {
      const u8* cell = line_cells(axis, line, cells.first);
      i32 run = 0, nearest = NOISE_RUN;
      for (i32& free : free_cells_) {
        if (*cell & obstacles) return (end - line) * direction;
        if (*cell & CELL_NOISE) {
          nearest = std::min(nearest, free);
          ++run;
        } else if (run) {
          if (run >= NOISE_RUN - nearest) break;
          run = 0, nearest = NOISE_RUN;
        }
        free = *cell & CELL_TEXT || line == centre ? 0 : free + 1;
        cell += step;
      }
      if (run && run >= NOISE_RUN - nearest) return (end - line) * direction;
    }
    return 0;
  }

  // The obstacle that costs least goes first: it may take others with it.
  void stop_at_obstacles(TextWindow& window, Axis text, u8 obstacles) {
    struct Side {
      Axis axis;
      i32 direction, cut;
    };
    Side sides[] = {{text, -1, 0}, {text, 1, 0}, {across(text), -1, 0}, {across(text), 1, 0}};
    const auto measure = [&](Side& side) { side.cut = lines_to_cut(window, side.axis, side.direction, obstacles); };
    for (Side& side : sides) measure(side);
    for (;;) {
      Side* least = nullptr;
      for (Side& side : sides)
        if (side.cut > 0 && (!least || side.cut < least->cut)) least = &side;
      if (!least) return;
      CellRange& lines = window.lines(least->axis);
      (least->direction < 0 ? lines.first : lines.last) -= least->direction * least->cut;
      if (window.empty()) return;
      // What stands in the way of the opposite side has not changed.
      least->cut = 0;
      for (Side& side : sides)
        if (side.axis != least->axis) measure(side);
    }
  }

  // --- What is left ---

  // Draws each side in to the first line with text.
  void trim(TextWindow& window) const {
    const TextWindow whole = window;
    for (const Axis axis : {Axis::X, Axis::Y}) {
      const CellRange cells = whole.lines(across(axis));
      const std::ptrdiff_t step = map_.step(across(axis));
      const auto has_text = [&](i32 line) {
        const u8* cell = line_cells(axis, line, cells.first);
        for (i32 i = cells.first; i <= cells.last; ++i, cell += step)
          if (*cell & (CELL_TEXT | CELL_MAYBE)) return true;
        return false;
      };
      const i32 centre = window.centre(axis);
      CellRange& lines = window.lines(axis);
      i32 first = lines.first, last = lines.last;
      while (first <= centre && !has_text(first)) ++first;
      while (last >= centre && !has_text(last)) --last;
      if (first <= centre) lines.first = first;
      if (last >= centre) lines.last = last;
    }
  }

  void fill(const TextWindow& window, u8 bits) {
    for (i32 y = window.y.first; y <= window.y.last; ++y) {
      u8* row = map_.row(y);
      for (i32 x = window.x.first; x <= window.x.last; ++x)
        row[x] = static_cast<u8>(row[x] | (row[x] & CELL_TEXT ? 0 : bits));
    }
  }

  CellMap& map_;
  const SEARCH_REACH reach_;
  f64 margin_;
  i32 least_size_;
  std::vector<i32> free_cells_;  // of each place of a line: cells without text since the last one with text
};

}  // namespace

void spread_text(StageContext& stage) {
  TextSpreader spreader(stage);
  for (const CLUMP* clump : stage.region.clumps) {
    if (stage.job.cancelled()) return;
    if (clump_aux(*clump) != CELL_TEXT) continue;
    if (clump_test_flags(*clump, CLUMP::VERTICAL)) {
      spreader.spread_text_vertical(*clump);
    } else {
      spreader.spread_text_horizontal(*clump);
    }
  }
  for (u8& cell : stage.maps.cells.cells())
    if (cell & CELL_TEXT) cell |= CELL_SPREAD;
}

void pdf_settle_clumps(StageContext& stage) {
  CellMap& map = stage.maps.cells;
  for (CLUMP* clump : stage.region.clumps) {
    if (stage.job.cancelled()) return;
    if (clump_aux(*clump) == CELL_TEXT) continue;
    const I2BOX cells = clump_clip(map, clump_cells(map, clump->box));
    u8 any = 0, all = 0xff;
    for (i32 y = cells.y0; y < cells.y1; ++y)
      for (i32 x = cells.x0; x < cells.x1; ++x) any |= map.row(y)[x], all &= map.row(y)[x];
    if (all & CELL_SPREAD && !(any & CELL_GRAPHIC)) {
      clump_set_aux(*clump, CELL_TEXT);
      paint_clump_into_map(*clump, CELL_TEXT, clump_text_level(*clump), false, stage.maps);
      continue;
    }
    clump_set_aux(*clump, CELL_GRAPHIC);
    const bool crosses_text = any & CELL_TEXT;
    for (i32 y = cells.y0; y < cells.y1; ++y)
      for (i32 x = cells.x0; x < cells.x1; ++x) {
        u8& cell = map.row(y)[x];
        if (!(cell & CELL_TEXT)) cell = crosses_text ? 0 : CELL_GRAPHIC;
      }
    if (crosses_text) paint_clump_into_map(*clump, CELL_GRAPHIC, 0, false, stage.maps);
  }
}

}  // namespace zenk
