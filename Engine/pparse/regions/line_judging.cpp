/*
 * Decides which rule lines separate text and which belong to drawings, and keeps the cell map in
 * step with the verdicts. Both entry points hand their lines to judge_line, which counts the cells
 * with text beside a line and then changes its kind, its outlines' shape class and its cells
 * together. Scanned pages add evenly spaced lines as evidence, textual PDF pages add what the line
 * touches. On the latter, retype_pdf_tables then turns tables and boxes with hardly any text into
 * graphics. Bridging gaps is a separate step that works on the map alone.
 */
#include "Engine/pparse/regions/line_judging.h"

#include <algorithm>
#include <cmath>
#include <optional>
#include <vector>

#include "Core/ocrclass/records/chain_outline.h"
#include "Core/ocrclass/records/clump.h"
#include "Core/ocrclass/records/zone_part.h"
#include "Engine/pparse/regions/region_statistics.h"
#include "host/base/statistics.h"

namespace zenk {

namespace {

// Ruled paper and forms: lines that have their like at the same distance above and below, or twice on one side.
class EVEN_LINES {
 public:
  // At 300 dpi ends may differ by less than 30 pixels, and a neighbour is sought up to 300 pixels
  // away. Ends and heights are copied, so kinds that judge_line changes later do not alter which
  // lines count.
  EVEN_LINES(const DLIST<ZONE_PART>& parts, i32 x_res, i32 y_res)
      : x_tolerance_(static_cast<f32>(x_res / 10)),
        y_tolerance_(static_cast<f32>(y_res / 10)),
        reach_(static_cast<f32>(y_res)) {
    for (const ZONE_PART* part : parts)
      if (zone_part_is_odd_kind(part->kind)) lines_.push_back(line_of(*part));
    // next() searches by halves and relies on this order.
    std::ranges::stable_sort(lines_, {}, &LINE::y);
  }

  // The line may be the middle one of three or the outermost on either side. With neighbours at
  // 100 and 290, a line at 200 gives 400 - 390 = 10, which is below 30 and thus even.
  bool has(const ZONE_PART& part) const {
    constexpr std::size_t FEWEST = 3;
    if (lines_.size() < FEWEST) return false;
    const LINE line = line_of(part);
    const std::optional<f32> above = next(line, line.y, UP), below = next(line, line.y, DOWN);
    const auto is_middle = [this](f32 y, std::optional<f32> a, std::optional<f32> b) {
      return a && b && std::abs(2 * y - *a - *b) < y_tolerance_;
    };
    return is_middle(line.y, above, below) || (above && is_middle(*above, next(line, *above, UP), line.y)) ||
           (below && is_middle(*below, next(line, *below, DOWN), line.y));
  }

 private:
  enum WAY { UP, DOWN };
  struct LINE {
    f32 x0, x1, y;
  };
  static LINE line_of(const ZONE_PART& part) { return {part.p1.x, part.p2.x, part.p1.y}; }

  // Where the next line with the same ends runs.
  std::optional<f32> next(const LINE& like, f32 y, WAY way) const {
    // Both ends have to agree: a shorter line at the right height is skipped and the search goes
    // on behind it.
    const auto is_like = [&](const LINE& line) {
      return std::abs(line.x0 - like.x0) < x_tolerance_ && std::abs(line.x1 - like.x1) < x_tolerance_;
    };
    if (way == UP) {
      // Starts at the first line not above y and steps back before reading, so lines at the same
      // height, the given one among them, are no neighbours. The other way upper_bound does the
      // same.
      for (auto at = std::ranges::lower_bound(lines_, y, {}, &LINE::y);
           at != lines_.begin() && (--at)->y >= y - reach_;)
        if (is_like(*at)) return at->y;
    } else {
      for (auto at = std::ranges::upper_bound(lines_, y, {}, &LINE::y); at != lines_.end() && at->y <= y + reach_; ++at)
        if (is_like(*at)) return at->y;
    }
    return {};
  }

  const f32 x_tolerance_, y_tolerance_, reach_;  // pixels
  std::vector<LINE> lines_;                      // by y
};

// Boxes of what a line may belong to.
class OTHER_NODES {
 public:
  // A line's own outlines are left out, or the line would touch itself.
  explicit OTHER_NODES(const DLIST<POLY_BASE>& nodes) {
    for (const POLY_BASE* node : nodes)
      if (!poly_test_flag(*node, POLY_PART_OF_LINE)) boxes_.push_back(node->box);
    std::ranges::sort(boxes_, {}, &I2BOX::y0);
  }
  bool touch(const I2BOX& box) const {
    // Boxes that begin below the line's box cannot touch it, so the sorted list is cut off there;
    // the ones before it are tested one by one.
    const auto end = std::ranges::upper_bound(boxes_, box.y1, {}, &I2BOX::y0);
    return std::any_of(boxes_.begin(), end, [&box](const I2BOX& other) { return I2BOX_touches(other, box); });
  }

 private:
  std::vector<I2BOX> boxes_;
};

// --- Text along a line ---

constexpr f64 EDGE = 0.1;        // share of a line's length
constexpr f64 LEAST_TEXT = 0.1;  // the same

struct LINE_SCAN {
  i32 cells = 0;
  i32 hits = 0;  // of them with text beside the line
};

// The cells of a line, ends included; the first one belongs to its start, not to the smaller number.
struct LINE_CELLS {
  i32 x0, y0, x1, y1;

  // The cells may lie outside the map. Whoever uses them has to clip them first.
  LINE_CELLS(const ZONE_PART& line, const CellMap& map) {
    const auto cell = [](f32 at, i32 origin) { return static_cast<i32>(at - static_cast<f32>(origin)) / CELL_SIZE; };
    x0 = cell(line.p1.x, map.origin().x), y0 = cell(line.p1.y, map.origin().y);
    x1 = cell(line.p2.x, map.origin().x), y1 = cell(line.p2.y, map.origin().y);
  }
};

// How far up the text above an underline is sought, in cells.
i32 text_depth(const DLIST<CLUMP>& clumps, i32 x_res) {
  i64 heights = 0;
  i32 count = 0;
  for (const CLUMP* clump : clumps)
    if (clump->box.height() > x_res / 60) heights += clump->box.height(), ++count;
  const i32 usual = x_res / 30;
  return count > 0 ? std::max(static_cast<i32>(heights / count) / 4, usual / 4) : usual / 3;
}

// Text above a part of the line only: it separates, and underlines nothing.
bool has_partial_text(const LINE_CELLS& line, const CellMap& map, i32 depth) {
  const i32 begin = std::max(line.x0, 0), end = std::min(line.x1, map.width() - 1) + 1;
  // The row of the line's end is excluded, so on a level line its own cells do not count as text
  // above it.
  const i32 top = std::max(line.y0 - depth, 0), bottom = std::min(line.y1, map.height());
  i32 first = -1, last = -1;
  for (i32 x = begin; x < end; ++x)
    for (i32 y = top; y < bottom; ++y) {
      if (!(map.row(y)[x] & CELL_TEXT)) continue;
      if (first < 0) first = x;
      last = x;
      break;
    }
  if (first < 0) return false;
  const i32 length = end - 1 - begin;
  return static_cast<f32>(first - begin) > dblmuldbl(EDGE, length) ||
         static_cast<f32>(last - begin) < dblmuldbl(1 - EDGE, length);
}

// Looks at the cells on both sides of each cell of a line that runs along the axis.
LINE_SCAN scan_along(const LINE_CELLS& cells, Axis axis, const CellMap& map, i32 band, u8 text) {
  const I2BOX box(I2COORD{clamp_i16(cells.x0), clamp_i16(cells.y0)}, I2COORD{clamp_i16(cells.x1), clamp_i16(cells.y1)});
  const Axis side = across(axis);
  const i32 begin = std::max(box_lo(box, axis), 0), end = std::min(box_hi(box, axis) + 1, map.length(axis));
  const i32 lo = std::max(box_lo(box, side) - band, 0), hi = std::min(box_hi(box, side) + band + 1, map.length(side));
  LINE_SCAN scan;
  for (i32 at = begin; at < end; ++at) {
    // Steps come from the map, which lets one loop serve rows and columns.
    const u8* cell = map.cells().data() + at * map.step(axis) + lo * map.step(side);
    bool hit = false;
    for (i32 i = lo; i < hi && !hit; ++i, cell += map.step(side)) hit = *cell & text;
    ++scan.cells;
    scan.hits += hit;
  }
  return scan;
}

// --- Judging ---

void set_kind(ZONE_PART& line, u32 kind) {
  line.kind = kind;
  for (POLY_STEP* outline : line.outlines) poly_set_shape_class(*outline, static_cast<int>(kind));
}

// The caller names the bits to take off and the bits to put on; other bits of the cells are not
// mentioned in either pass.
void repaint(const ZONE_PART& line, CellMap& map, u8 old_bits, u8 new_bits) {
  for (const POLY_STEP* outline : line.outlines) paint_outline_cells(*outline, map, old_bits, false, false);
  for (const POLY_STEP* outline : line.outlines) paint_outline_cells(*outline, map, new_bits, false, true);
}

// Frame lines are left to repaint_part_lines, which handles them along with their box.
bool is_judged(const ZONE_PART& line) {
  const bool is_row_of_marks = line.style != 0;
  return !is_row_of_marks && line.kind != PART_FRAME_HORIZONTAL && line.kind != PART_FRAME_VERTICAL;
}

// Rules at the edge of the page belong to its frame or to the scanner.
bool is_at_page_edge(const ZONE_PART& line, const StageContext& stage) {
  // At 300 dpi the margin is 50 pixels. Lines that are grid kinds already are not exempt, and the
  // position is taken from p1 alone.
  const PIXELS& page = stage.job.image;
  const auto is_at_edge = [](f32 at, i32 size, i32 resolution) {
    const i32 margin = resolution / 6;
    return at < static_cast<f32>(margin) || at > static_cast<f32>(size - margin);
  };
  return (line.kind == PART_HORIZONTAL && is_at_edge(line.p1.y, page.y_size(), stage.y_res())) ||
         (line.kind == PART_VERTICAL && is_at_edge(line.p1.x, page.x_size(), stage.x_res()));
}

// `even_lines` and `others`: null where they do not count.
void judge_line(ZONE_PART& line, StageContext& stage, i32 depth, bool may_be_partial, const EVEN_LINES* even_lines,
                const OTHER_NODES* others) {
  CellMap& map = stage.maps.cells;
  const i32 band = stage.x_res() / 30;  // cells
  const LINE_CELLS cells(line, map);
  const bool is_partial = line.kind == PART_UNDERLINE && may_be_partial && has_partial_text(cells, map, depth);
  LINE_SCAN scan;
  if (line.kind == PART_HORIZONTAL || line.kind == PART_GRID_HORIZONTAL || is_partial)
    scan = scan_along(cells, Axis::X, map, band, even_lines && even_lines->has(line) ? CELL_TEXT : CELL_HTEXT);
  else if (line.kind != PART_CROSSING_RULE)
    scan = scan_along(cells, Axis::Y, map, band, CELL_HTEXT);

  // More than a tenth is needed: 11 hits on 100 cells, not 10. Without cells, 0 > 0 is false and
  // the line has no text.
  const bool has_text = static_cast<f32>(scan.hits) > dblmuldbl(LEAST_TEXT, scan.cells);
  // With `others` given, a line that has no text and touches nothing is still a separator.
  if (!has_text && (!others || others->touch(line.box))) {
    if (line.kind != PART_HORIZONTAL && line.kind != PART_VERTICAL && !is_partial) return;
    repaint(line, map, CELL_SEPARATOR, CELL_GRAPHIC);
    // A partial underline is neither kind of vertical, so it becomes a horizontal line in both
    // branches.
    set_kind(line, line.kind == PART_VERTICAL ? PART_GRID_VERTICAL : PART_GRID_HORIZONTAL);
  } else {
    if (line.kind != PART_GRID_HORIZONTAL && line.kind != PART_GRID_VERTICAL && !is_partial) return;
    repaint(line, map, CELL_GRAPHIC, CELL_SEPARATOR);
    set_kind(line, line.kind == PART_GRID_VERTICAL ? PART_VERTICAL : PART_HORIZONTAL);
  }
}

}  // namespace

// The even lines and the depth are taken once for the region, before the first verdict. When the
// job is cancelled, lines judged so far keep their new kind and cells.
void judge_region_lines(StageContext& stage) {
  DLIST<ZONE_PART>& lines = stage.region.rule_parts;
  if (lines.empty()) return;
  const EVEN_LINES even_lines(lines, stage.x_res(), stage.y_res());
  const i32 depth = text_depth(stage.region.clumps, stage.x_res());
  for (ZONE_PART* line : lines) {
    if (stage.job.cancelled()) return;
    if (is_judged(*line) && !is_at_page_edge(*line, stage))
      judge_line(*line, stage, depth, !stage.job.tree_ready, &even_lines, nullptr);
  }
}

// Differs from the above in three ways: lines at the page edge are judged too, even spacing does
// not count, and an underline may be partial whether or not the tree is ready.
void judge_region_lines_pdf(StageContext& stage) {
  DLIST<ZONE_PART>& lines = stage.region.rule_parts;
  if (lines.empty()) return;
  const OTHER_NODES others(stage.region.children);
  const i32 depth = text_depth(stage.region.clumps, stage.x_res());
  for (ZONE_PART* line : lines) {
    if (stage.job.cancelled()) return;
    if (is_judged(*line)) judge_line(*line, stage, depth, true, nullptr, &others);
  }
}

// --- Tables and boxes of textual PDF pages ---

namespace {

// The frame lines inside a box become graphic.
void repaint_part_lines(POLY_REGN& region, const POLY_REGN& box, CellMap& map, u8 bits) {
  for (ZONE_PART* line : region.rule_parts) {
    const bool is_frame = line->kind == PART_FRAME_HORIZONTAL || line->kind == PART_FRAME_VERTICAL;
    if (!is_frame || !box.box.contains(line->box)) continue;
    repaint(*line, map, CELL_SEPARATOR, bits);
    for (POLY_STEP* outline : line->outlines)
      poly_set_shape_class(*outline, line->kind == PART_FRAME_VERTICAL ? PART_GRID_VERTICAL : PART_GRID_HORIZONTAL);
  }
}

// The states are reset as well: with block_state left at STATE_NO, type_children would turn the
// container into noise.
void make_graphic(POLY_REGN& region) {
  region.type = CONT_GR_REGN;
  region.text_state = region.table_state = region.block_state = STATE_UNDECIDED;
}
void set_children_graphic(DLIST<POLY_BASE>& nodes) {
  for (POLY_BASE* top : nodes)
    poly_tree_visit(*top, [](POLY_BASE& node) {
      POLY_REGN* region = as_region(&node);
      if (region && region->type == TEXT_REGN) make_graphic(*region);
    });
}

}  // namespace

// A child of 1000 by 500 pixels with a text area of 20000 or more stays as it is. Below that, a
// box and a table are held to different tests, and the region itself is marked OUTLINE_ONLY as
// soon as one child has changed.
void retype_pdf_tables(StageContext& stage) {
  constexpr f64 LEAST_TEXT_SHARE = 0.04;  // of the area
  constexpr i32 FEW_CLUMPS = 30;
  constexpr i64 WEIGHT = 10;
  POLY_REGN& region = stage.region;
  CellMap& map = stage.maps.cells;
  if (region.text_state == STATE_NO) return;
  for (POLY_BASE* node : region.children) {
    POLY_REGN* child = as_region(node);
    if (!child || (child->type != TABLE_REGN && child->type != BOX_REGN)) continue;
    CONTENT_SUMS sums;
    region_statistics(*child, sums);
    const i64 width = child->box.width(), height = child->box.height(), area = width * height;
    const i64 drawn = sums.graphic_area + sums.picture_area;
    if (sums.text_area >= static_cast<i64>(static_cast<f64>(area) * LEAST_TEXT_SHARE)) continue;
    if (child->type == BOX_REGN) {
      // Text 10000 against 2000 drawn and lines of 15000: 2000 + 6000 is less, so the box stays.
      if (static_cast<f64>(drawn) + 0.4 * static_cast<f64>(sums.line_area) < static_cast<f64>(sums.text_area)) continue;
      child->type = CONT_GR_REGN;
      demote_small_text_regions(child->children, sums.textline + 1, FEW_CLUMPS);
      repaint_part_lines(region, *child, map, CELL_GRAPHIC);
    } else {
      // For 1000 by 500 pixels: less than 15000 pixels of lines, or more than 50000 drawn. A table
      // with a dense grid and little drawn in it stays a table.
      const bool has_few_lines = (width + height) * WEIGHT > sums.part_length || drawn * WEIGHT > area;
      if (drawn < sums.text_area / 2 || !has_few_lines) continue;
      make_graphic(*child);
      set_children_graphic(child->children);
      trace_polygon_cells(*child, map, CELL_GRAPHIC);
    }
    region_set_flags(region, POLY_REGN::OUTLINE_ONLY);
  }
}

// --- Gaps ---

namespace {

// Looks for a non-text cell followed by an empty one and for the next marked cell after it. With
// marks at 3 and 8, cells 4 to 7 are filled and the search goes on at 8. `step` is 1 for a row and
// the map's width for a column.
void bridge_line(u8* cells, std::ptrdiff_t step, i32 length) {
  constexpr u8 NONTEXT = CELL_MAYBE | CELL_NOISE | CELL_GRAPHIC | CELL_VTEXT;
  constexpr u8 BLOCKING = CELL_TEXT | CELL_SEPARATOR | CELL_SPREAD;
  constexpr i32 LONGEST = 20;
  const auto cell = [=](i32 i) -> u8& { return cells[i * step]; };
  for (i32 i = 0; i < length - 2;) {
    if (!(cell(i) & NONTEXT) || cell(i + 1) & (NONTEXT | BLOCKING)) {
      ++i;
      continue;
    }
    i32 end = i + 2;
    while (end < length && end - i < LONGEST && !(cell(end) & (NONTEXT | BLOCKING))) ++end;
    // Up to 18 empty cells are bridged. A run that is longer, reaches the end of the line or ends
    // at text, a separator or CELL_SPREAD stays open.
    const bool is_bridged = end < length && end - i < LONGEST && !(cell(end) & BLOCKING);
    for (i32 k = i + 1; is_bridged && k < end; ++k) cell(k) |= CELL_VTEXT;
    i = end;
  }
}

}  // namespace

// Rows come first, and their CELL_VTEXT marks count as non-text for the columns, so a column can
// be bridged from a cell that a row has just filled.
void bridge_nontext_gaps(CellMap& map, bool rows_only) {
  for (i32 y = 0; y < map.height(); ++y) bridge_line(map.row(y), 1, map.width());
  if (rows_only || map.empty()) return;
  for (i32 x = 0; x < map.width(); ++x) bridge_line(map.row(0) + x, map.width(), map.height());
}

}  // namespace zenk
