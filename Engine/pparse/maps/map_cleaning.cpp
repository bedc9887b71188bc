#include "Engine/pparse/maps/map_cleaning.h"

#include <algorithm>
#include <array>
#include <cstdlib>
#include <utility>
#include <vector>

#include "Core/ocrclass/records/chain_outline.h"
#include "Core/ocrclass/records/clump.h"
#include "Core/ocrclass/records/zone_part.h"
#include "Engine/pparse/clumps/clump_classify.h"
#include "Engine/pparse/maps/clump_kinds.h"
#include "Engine/pparse/records/axis.h"
#include "Engine/pparse/records/parse_views.h"
#include "thresholds/page_parse_thresholds.h"

namespace zenk {

// --- Separators ---

void extrapolate_separators(CellMap& map) {
  constexpr i32 WINDOW = 8, LEAST_SEPARATORS = 4;  // cells
  constexpr u8 PIECES = CELL_MAYBE | CELL_NOISE | CELL_SEPARATOR;
  if (map.height() < WINDOW) return;

  // What a window holds of column c and its neighbours, c-1 to c+2. It counts the cells as they were when the column's
  // turn came: else what is filled would be taken off without having been added.
  struct Counts {
    i32 before = 0, after = 0, after_next = 0;  // pieces at c-1, c+1, c+2
    i32 separators = 0, next_separators = 0;    // at c, c+1
    i32 text3 = 0, text4 = 0;                   // rows with text from c-1 on in three, in four columns

    void add(const u8* cell, i32 sign) {
      before += (cell[-1] & PIECES) ? sign : 0;
      after += (cell[1] & PIECES) ? sign : 0;
      after_next += (cell[2] & PIECES) ? sign : 0;
      separators += (cell[0] & CELL_SEPARATOR) ? sign : 0;
      next_separators += (cell[1] & CELL_SEPARATOR) ? sign : 0;
      const u8 text = cell[-1] & cell[0] & cell[1] & CELL_TEXT;
      text3 += text ? sign : 0;
      text4 += (text & cell[2]) ? sign : 0;
    }
  };

  std::vector<std::array<u8, 4>> column(static_cast<std::size_t>(map.height()));
  for (i32 x = 1; x < map.width() - 2; ++x) {
    for (i32 y = 0; y < map.height(); ++y) std::copy_n(map.row(y) + x - 1, 4, column[y].begin());
    Counts counts;
    const auto count = [&](i32 y, i32 sign) { counts.add(&column[y][1], sign); };
    for (i32 y = 0; y < WINDOW - 1; ++y) count(y, 1);
    for (i32 top = 0, bottom = WINDOW - 1; bottom < map.height(); ++top, ++bottom) {
      count(bottom, 1);
      const u8 *first = map.row(top) + x, *last = map.row(bottom) + x;
      const bool single = counts.before == 0 && counts.after == 0 && counts.text3 == 0 &&
                          counts.separators >= LEAST_SEPARATORS && first[0] & PIECES && last[0] & PIECES;
      const bool pair = counts.before == 0 && counts.after_next == 0 && counts.text4 == 0 &&
                        counts.separators >= LEAST_SEPARATORS && counts.next_separators >= LEAST_SEPARATORS &&
                        (first[0] | first[1]) & PIECES && (last[0] | last[1]) & PIECES;
      for (i32 y = top; (single || pair) && y <= bottom; ++y) {
        map.row(y)[x] |= CELL_SEPARATOR;
        if (!single) map.row(y)[x + 1] |= CELL_SEPARATOR;
      }
      count(top, -1);
    }
  }
}

// --- Clumps among others ---

namespace {

// Sizes below these are no measure of what lies around a clump, pixels.
constexpr i32 LEAST_SIZE = 20;
constexpr i32 LEAST_HEIGHT = 16;
// How far a clump is judged by its surroundings: across its line in heights, along it in sizes.
constexpr i32 ABOVE = 3, ASIDE = 2;
constexpr i32 SURELY_IN_LINE = 8, LOWEST_LETTER = 12;  // line score; pixels, larger than the dots of a picture

// Along which the clump's line of text runs.
Axis line_axis(const CLUMP& clump) { return clump_test_flags(clump, CLUMP::VERTICAL) ? Axis::Y : Axis::X; }

struct ClumpMeasures {
  i32 height, size;
};
ClumpMeasures measures_of(const I2BOX& box, Axis line) {
  const i32 height = std::max(box_extent(box, across(line)), LEAST_HEIGHT);
  return {height, std::max({box_extent(box, line), height, LEAST_SIZE})};
}

// All that recheck_clump_kind looks at.
I2BOX surroundings(const CLUMP& clump) {
  const Axis line = line_axis(clump);
  const auto [height, size] = measures_of(clump.box, line);
  I2BOX box = clump.box;
  box.outset(line == Axis::X ? ASIDE * size : ABOVE * height, line == Axis::X ? ABOVE * height : ASIDE * size);
  return box;
}

// The pixels around a box, up to a distance along its line and across it.
I2BOX pixels_around(const I2BOX& box, Axis line, f64 aside, f64 above) {
  const Axis side = across(line);
  return axis_box(line, static_cast<i32>(box_lo(box, line) - aside), static_cast<i32>(box_hi(box, line) + aside - 1),
                  static_cast<i32>(box_lo(box, side) - above), static_cast<i32>(box_hi(box, side) + above - 1));
}

// What stands beside a clump, along its line. A picture right above or below a line of letters is no neighbour of
// theirs as long as text prevails along the other half of the line.
CELL_COUNTS count_beside(const CLUMP& clump, const CellMap& map, f64 aside, f64 above) {
  const Axis line = line_axis(clump), side = across(line);
  const I2BOX around = pixels_around(clump.box, line, aside, above);
  const CELL_COUNTS whole = count_cells_in_box(map, around, &clump.box);
  const bool is_letter = clump.line_score >= SURELY_IN_LINE && box_extent(clump.box, side) >= LOWEST_LETTER;
  if (!is_letter || whole.non_text <= whole.text) return whole;
  const i32 first = box_lo(around, line), last = box_hi(around, line);
  const i32 top = box_lo(around, side), bottom = box_hi(around, side), middle = (top + bottom) / 2;
  for (const I2BOX& half : {axis_box(line, first, last, top, middle), axis_box(line, first, last, middle, bottom)})
    if (const CELL_COUNTS counts = count_cells_in_box(map, half, &clump.box); counts.text > counts.non_text)
      return counts;
  return whole;
}

void repaint(CLUMP& clump, u8 kind, bool whole, TTBK_INFO& maps) {
  clump_set_aux(clump, kind);
  paint_clump_into_map(clump, kind, kind == CELL_TEXT ? clump_text_level(clump) : 0, whole, maps);
}

// More non-text than text beside it, and no text at all: only a digit of a drawing's scale may be text.
int kind_among_graphics(const CLUMP& clump, bool lenient) {
  const POLY_STEP* outline = clump.outlines.empty() ? nullptr : clump.outlines.front();
  if (!outline) return CELL_NOISE;
  const POLY_REGN* parent = as_region(outline->parent);
  const bool in_cell = parent && parent->type == CELL_REGN;
  if (!lenient && !in_cell) {
    const i32 width = clump.box.width(), height = clump.box.height();
    const u16 code = clump_first_code(clump);
    if (width < 15 || width > 30 || height < 25 || height > 50 || code < '0' || code > '9') return CELL_NOISE;
  }
  return poly_shape_class(*outline) == 1 && outline->area > 16 ? CELL_TEXT : CELL_NOISE;
}

}  // namespace

int recheck_clump_kind(const CLUMP& clump, const CellMap& map, bool lenient, bool relaxed) {
  const I2BOX& box = clump.box;
  const Axis line = line_axis(clump), side = across(line);
  const auto [height, size] = measures_of(box, line);
  const CELL_COUNTS beside = count_beside(clump, map, 1.5 * size, 0.5 * height);
  const CELL_COUNTS above_below = count_cells_in_box(map, pixels_around(box, line, 0, ABOVE * height), &box);

  const i32 own_cells = (box.x1 / CELL_SIZE - box.x0 / CELL_SIZE) * (box.y1 / CELL_SIZE - box.y0 / CELL_SIZE);
  if (above_below.text > 4 * above_below.non_text && own_cells >= 8 && above_below.text > own_cells / 2)
    return CELL_TEXT;
  if (beside.non_text > beside.text) {
    if (beside.text) return CELL_NOISE;
    // A few specks beside a letter that stands alone are no drawing.
    return beside.non_text < own_cells ? CELL_MAYBE : kind_among_graphics(clump, lenient);
  }

  const bool more_text = beside.text > beside.non_text;
  if (above_below.text > above_below.non_text || (relaxed && more_text)) return CELL_TEXT;
  const int kind = more_text ? CELL_TEXT : CELL_MAYBE;
  if (above_below.text > 0 || (beside.non_text == 0 && (box.width() > 3 || box.height() > 3))) return kind;
  // With text well to the left and to the right, and none above and below, it lies between two columns. The dots of a
  // colon have their letters close beside them.
  const i32 lo = box_lo(box, line), hi = box_hi(box, line);
  const i32 top = box_lo(box, side) - ABOVE * height, bottom = box_hi(box, side) + ABOVE * height;
  const I2BOX stripe = axis_box(line, lo, hi, top, bottom);
  const auto has_text = [&](i32 from, i32 to) {
    return count_cells_in_box(map, axis_box(line, from, to, top, bottom - 1), &stripe).text > 0;
  };
  const bool between_columns =
      has_text(lo - ASIDE * size, hi - 1) && has_text(lo, hi + ASIDE * size - 1) &&
      !(above_below.maybe > 0 && has_text(lo - CELL_SIZE, hi - 1) && has_text(lo, hi + CELL_SIZE - 1));
  return between_columns ? CELL_NOISE : kind;
}

void recheck_small_noise_clumps(StageContext& stage) {
  constexpr i32 LARGEST = 4 * CELL_SIZE;
  for (CLUMP* clump : stage.region.clumps) {
    if (stage.job.cancelled()) return;
    if (clump_aux(*clump) != CELL_NOISE || clump->box.height() > LARGEST || clump->box.width() > LARGEST) continue;
    // A letter's dot is text among letters; in a field of dots each would make its neighbours text.
    if (in_dot_screen(*clump, stage.job)) continue;
    if (recheck_clump_kind(*clump, stage.maps.cells, stage.job.lenient(), false) != CELL_TEXT) continue;
    if (!clump->outlines.empty())
      paint_outline_cells(*clump->outlines.front(), stage.maps.cells, CELL_NOISE, true, false);
    repaint(*clump, CELL_TEXT, true, stage.maps);
  }
}

void demote_isolated_text(StageContext& stage) {
  const f64 margin = 0.05 * stage.x_res();
  for (CLUMP* clump : stage.region.clumps) {
    if (stage.job.cancelled()) return;
    if (clump_aux(*clump) != CELL_TEXT) continue;
    const I2BOX& box = clump->box;
    const f64 reach = 1.5 * std::max({box.width(), box.height(), LEAST_SIZE});
    const CELL_COUNTS around = count_beside(*clump, stage.maps.cells, reach, margin);
    // Its text cells stay until the map is cleaned up, which makes them doubtful.
    if (around.text < around.non_text && around.text + around.maybe <= around.non_text)
      repaint(*clump, CELL_NOISE, true, stage.maps);
  }
}

namespace {

// Long thin clumps along the map's edge: the shadow of the sheet, or of its neighbour in a book.
bool clump_touches_border(const I2BOX& box, const CellMap& map) {
  constexpr i32 ELONGATED = 16, NEAR = 20;  // times as long as thick; pixels
  const i32 width = box.width(), height = box.height();
  if (width <= 0 || height <= 0) return false;
  const I2COORD origin = map.origin();
  if (width >= ELONGATED * height)
    return box.y0 < origin.y + NEAR || box.y1 > origin.y + map.height() * CELL_SIZE - NEAR;
  if (height >= ELONGATED * width)
    return box.x0 < origin.x + NEAR || box.x1 > origin.x + map.width() * CELL_SIZE - NEAR;
  return false;
}

// When each part of a map was painted last, in clumps painted.
class PaintTimes {
 public:
  explicit PaintTimes(const CellMap& map)
      : map_(map),
        width_(map.width() / PART + 1),
        times_(static_cast<std::size_t>(width_ * (map.height() / PART + 1))) {}

  u32 now() const { return now_; }
  void paint(const I2BOX& box) {
    ++now_;
    for_each_part(box, [this](u32& time) { time = now_; });
  }
  bool painted_since(u32 then, const I2BOX& box) {
    bool painted = false;
    for_each_part(box, [&](u32 time) { painted |= time > then; });
    return painted;
  }

 private:
  static constexpr i32 PART = 8;  // cells each way

  template <class VISIT>
  void for_each_part(const I2BOX& box, VISIT visit) {
    const I2BOX cells =
        map_.clip({map_.column_of(box.x0), map_.row_of(box.y0), map_.column_of(box.x1) + 1, map_.row_of(box.y1) + 1});
    if (cells.is_empty()) return;
    for (i32 y = cells.y0 / PART; y <= (cells.y1 - 1) / PART; ++y)
      for (i32 x = cells.x0 / PART; x <= (cells.x1 - 1) / PART; ++x) visit(times_[y * width_ + x]);
  }

  const CellMap& map_;
  i32 width_;
  std::vector<u32> times_;
  u32 now_ = 0;
};

struct OPEN_CLUMP {
  CLUMP* clump;
  u32 judged;  // PaintTimes
};

// The letters of the lines across a region, ordered by their bottoms.
class LINE_LETTERS {
 public:
  explicit LINE_LETTERS(const DLIST<CLUMP>& clumps) {
    for (const CLUMP* clump : clumps)
      if (clump_aux(*clump) == CELL_TEXT && line_axis(*clump) == Axis::X) boxes_.push_back(clump->box);
    std::ranges::sort(boxes_, {}, &I2BOX::y1);
  }
  void add(const I2BOX& box) { boxes_.insert(std::ranges::upper_bound(boxes_, box.y1, {}, &I2BOX::y1), box); }
  // Whether two letters or more as high as the box lead to it from one side.
  bool lead_to(const I2BOX& box) const {
    const I2BOX* const left = beside(box, true);
    const I2BOX* const right = beside(box, false);
    return (left && beside(*left, true)) || (right && beside(*right, false));
  }

 private:
  const I2BOX* beside(const I2BOX& box, bool left) const {
    const i32 height = box.height(), tolerance = std::max(1, height / 8), reach = 3 * height / 2;
    for (auto at = std::ranges::lower_bound(boxes_, box.y1 - tolerance, {}, &I2BOX::y1);
         at != boxes_.end() && at->y1 <= box.y1 + tolerance; ++at) {
      const i32 gap = left ? box.x0 - at->x1 : at->x0 - box.x1;
      if (gap >= 0 && gap <= reach && std::abs(at->y0 - box.y0) <= tolerance) return &*at;
    }
    return nullptr;
  }
  std::vector<I2BOX> boxes_;
};

// A caption may run on right below the strokes of its drawing.
void take_back_line_ends(std::vector<CLUMP*> noise, StageContext& stage) {
  constexpr i32 LEAST = 12, MOST = 60;  // pixels
  std::erase_if(noise, [](const CLUMP* clump) {
    const I2BOX& box = clump->box;
    return box.height() < LEAST || box.height() > MOST || box.width() > 2 * box.height();
  });
  if (noise.empty()) return;
  LINE_LETTERS letters(stage.region.clumps);
  for (std::size_t before = noise.size() + 1; noise.size() < before;) {
    before = noise.size();
    std::erase_if(noise, [&](CLUMP* clump) {
      if (!letters.lead_to(clump->box)) return false;
      repaint(*clump, CELL_TEXT, true, stage.maps);
      letters.add(clump->box);
      return true;
    });
  }
}

// In a ruled table, a digit has its cell for itself, with no line to speak for it. It is as high as the other letters.
void take_lone_digits(StageContext& stage) {
  if (stage.region.type != TABLE_REGN || !region_test_flags(stage.region, POLY_REGN::HAS_ZONE)) return;
  std::vector<i32> heights;
  for (const CLUMP* clump : stage.region.clumps)
    if (clump_aux(*clump) == CELL_TEXT) heights.push_back(clump->box.height());
  if (heights.empty()) return;
  const auto middle = heights.begin() + std::ssize(heights) / 2;
  std::ranges::nth_element(heights, middle);
  for (CLUMP* clump : stage.region.clumps) {
    const i32 width = clump->box.width(), height = clump->box.height();
    const bool is_as_high = 5 * std::abs(height - *middle) <= *middle;
    if (clump_aux(*clump) == CELL_MAYBE && is_as_high && width <= height && 3 * width >= height)
      repaint(*clump, CELL_TEXT, true, stage.maps);
  }
}

}  // namespace

void resolve_maybes(StageContext& stage) {
  const CellMap& map = stage.maps.cells;
  take_lone_digits(stage);
  std::vector<OPEN_CLUMP> open;
  for (CLUMP* clump : stage.region.clumps)
    if (clump_aux(*clump) == CELL_MAYBE) open.push_back({clump, 0});
  const std::vector<OPEN_CLUMP> judged = pparse_display_maybes ? open : std::vector<OPEN_CLUMP>();

  // Each answer may change those of its neighbours, so all that stay open are asked again until none changes. An answer
  // stands as long as nothing has been painted around: text or noise may creep over a page clump by clump.
  PaintTimes times(map);
  std::vector<CLUMP*> noise;
  for (std::size_t before = open.size() + 1; open.size() < before;) {
    before = open.size();
    const bool first_pass = times.now() == 0;
    std::erase_if(open, [&](OPEN_CLUMP& entry) {
      CLUMP& clump = *entry.clump;
      if (stage.job.cancelled()) return false;
      if (!first_pass && !times.painted_since(entry.judged, surroundings(clump))) return false;
      entry.judged = times.now();
      const int kind = clump_touches_border(clump.box, map)
                           ? CELL_NOISE
                           : recheck_clump_kind(clump, map, stage.job.lenient(), stage.job.tree_ready);
      if (kind == CELL_MAYBE) return false;
      repaint(clump, static_cast<u8>(kind), kind == CELL_TEXT, stage.maps);
      times.paint(clump.box);
      if (kind == CELL_NOISE) noise.push_back(&clump);
      return true;
    });
  }
  take_back_line_ends(std::move(noise), stage);

  if (judged.empty()) return;
  if (ParseView* view = show_parse_image_window("maybes"))
    for (const OPEN_CLUMP& entry : judged) view->rectangle(entry.clump->box, kind_colour(clump_aux(*entry.clump)));
}

// --- The map as a whole ---

void apply_map_cleanup(CellMap& map) {
  // By the bits of CELL_KINDS. Noise casts doubt on text; a picture may lie behind text.
  static constexpr u8 CLEANED[32] = {
      0, 1, 2, 1, 4, 2, 4, 2, 8, 9, 8, 9, 8, 8, 8, 8, 16, 16, 16, 16, 16, 16, 16, 16, 16, 16, 16, 16, 16, 16, 16, 16,
  };
  for (u8& cell : map.cells()) cell = static_cast<u8>((cell & (CELL_HTEXT | CELL_VTEXT)) | CLEANED[cell & CELL_KINDS]);
}

// --- The enclosing map ---

namespace {

// At least one cell each way, and nothing in the spare row and column.
void fill_cell_rect(CellMap& map, const I2BOX& cells) {
  const I2BOX inside = clump_clip(
      map, {cells.x0, cells.y0, std::max<i32>(cells.x1, cells.x0 + 1), std::max<i32>(cells.y1, cells.y0 + 1)});
  for (i32 y = inside.y0; y < inside.y1; ++y)
    for (i32 x = inside.x0; x < inside.x1; ++x) map.row(y)[x] = CELL_SPREAD;
}

void clear_graphic_in_text_regions(const POLY_REGN& region, CellMap& map) {
  poly_tree_visit(static_cast<const POLY_BASE&>(region), [&](const POLY_BASE& node) {
    const POLY_REGN* inner = as_region(&node);
    if (!inner || inner == &region) return inner != nullptr;
    if (inner->type == TEXT_REGN || inner->type == CONT_REGN) {
      clear_node_from_map(*inner, map, CELL_GRAPHIC);
    } else if (inner->type == CONT_GR_REGN) {
      paint_node_into_map(*inner, map, CELL_GRAPHIC);
    } else {
      return true;
    }
    return false;
  });
}

void fill_rule_line(const ZONE_PART& line, CellMap& map) {
  const Axis axis = line.p2.x - line.p1.x > line.p2.y - line.p1.y ? Axis::X : Axis::Y;
  const auto cell = [](f32 pixel) { return static_cast<i32>(pixel / CELL_SIZE); };
  const f32 a = coordinate(line.p1, across(axis)), b = coordinate(line.p2, across(axis)), half = line.thickness / 2;
  fill_cell_rect(map, axis_box(axis, cell(coordinate(line.p1, axis)), cell(coordinate(line.p2, axis)),
                               cell(std::min(a, b) - half) - 1, cell(std::max(a, b) + half) + 1));
}

void fill_frame(const I2BOX& box, CellMap& map) {
  constexpr i32 SIDE = 2;  // cells
  const I2BOX cells(box.x0 / CELL_SIZE, box.y0 / CELL_SIZE, (box.x1 + 7) / CELL_SIZE, (box.y1 + 7) / CELL_SIZE);
  fill_cell_rect(map, {cells.x0, cells.y0, cells.x1, cells.y0 + SIDE});
  fill_cell_rect(map, {cells.x0, cells.y1 - SIDE, cells.x1, cells.y1});
  fill_cell_rect(map, {cells.x0, cells.y0, cells.x0 + SIDE, cells.y1});
  fill_cell_rect(map, {cells.x1 - SIDE, cells.y0, cells.x1, cells.y1});
}

}  // namespace

CellMap copy_page_map_into_region(const POLY_REGN& region, const CellMap& enclosing) {
  CellMap page(enclosing.width(), enclosing.height(), enclosing.origin());
  for (const CELL_RUN& run : polygon_cells_touched(page, region))
    std::copy(enclosing.row(run.y) + run.x0, enclosing.row(run.y) + run.x1, page.row(run.y) + run.x0);
  clear_graphic_in_text_regions(region, page);
  for (const ZONE_PART* line : region.rule_parts) fill_rule_line(*line, page);
  if (region.type == BOX_REGN) fill_frame(region.box, page);
  return page;
}

void merge_page_map(CellMap& map, CellMap& page) {
  const i32 left = map.origin().x / CELL_SIZE, top = map.origin().y / CELL_SIZE;
  for (i32 y = 0; y < map.height(); ++y)
    for (i32 x = 0; x < map.width(); ++x) {
      u8& cell = map.row(y)[x];
      if (cell & (CELL_TEXT | CELL_SEPARATOR | CELL_SPREAD)) {
        // A border of a cell for those still to come.
        const I2BOX near = page.clip({left + x - 1, top + y - 1, left + x + 2, top + y + 2});
        for (i32 r = near.y0; r < near.y1; ++r)
          for (i32 c = near.x0; c < near.x1; ++c) page.row(r)[c] = static_cast<u8>(page.row(r)[c] & ~CELL_GRAPHIC);
      } else if (!(cell & CELL_HTEXT)) {
        cell |= page.at(left + x, top + y) & CELL_GRAPHIC;
      }
    }
}

}  // namespace zenk
