/*
 * Finds the drawings of a page on a coarse map of cells, and puts them into the region tree.
 * map_drawing() paints ink and pictures, then lays rules and the sides of boxes over them, and
 * drops the line cells that still touch ink. make_drawing_regions() takes that map, bridges gaps
 * in the ink, opens those again that only text lies in, and turns the cells into regions. Each of
 * these goes into the innermost region that holds it and takes over the nodes it covers there. The
 * cell bits are the state that the steps share, so their order matters.
 */
#include "Engine/pparse/pdf/drawing_map.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <span>

#include "Core/ocrclass/outlines/image_outlines.h"
#include "Core/ocrclass/outlines/outline_drawing.h"
#include "Core/ocrclass/outlines/polygon_points.h"
#include "Core/ocrclass/places/box_index.h"
#include "Core/ocrclass/records/chain_outline.h"
#include "Core/ocrclass/records/zone_part.h"
#include "Core/ocrclass/regions/polygon_areas.h"
#include "Core/ocrclass/rule_edges/line_work_record.h"
#include "Engine/pparse/pdf/retype_regions.h"
#include "Engine/pparse/pdf/zone_regions.h"
#include "Engine/pparse/records/parse_views.h"
#include "Engine/pparse/regions/line_judging.h"
#include "Engine/pparse/regions/nontext_regions.h"
#include "Engine/pparse/regions/region_fixups.h"
#include "host/page/pdf_info.h"
#include "thresholds/layer_thresholds.h"

namespace zenk {
namespace {

// Two bits of the cell get another meaning here. They must not be mixed with maps where they have
// their usual one, and BESIDE_TEXT is masked out before regions are made.
constexpr u8 BRIDGED = CELL_VTEXT, BESIDE_TEXT = CELL_SPREAD;
constexpr i32 FILLED_BY_MARKS = 4;  // a filling method

i32 cells_of(i32 pixels) { return (pixels + CELL_SIZE - 1) / CELL_SIZE; }

// Cells that a rectangle touches.
I2BOX touched(const CellMap& map, const tagRECT& r) {
  return map.clip({r.left / CELL_SIZE, r.top / CELL_SIZE, cells_of(r.right), cells_of(r.bottom)});
}
template <class CHANGE>
void for_cells(CellMap& map, const I2BOX& cells, CHANGE&& change) {
  for (i32 y = cells.y0; y < cells.y1; ++y)
    for (i32 x = cells.x0; x < cells.x1; ++x) change(map.row(y)[x]);
}

// The contours are drawn by exclusive or and filled by parity, so the hole in a letter or ring
// stays blank. Without memory for the image the map simply gets no ink.
void paint_ink(const POLY_LIST& tree, CellMap& map, const PIXELS& image) {
  PIXELS ink;
  if (!ink.allocate(image.x_size(), image.y_size(), 1, 300, 300)) return;
  for (const POLY_BASE* top : tree) outline_xor_into_pixels(*top, {0, 0}, ink);
  pixels_parity_fill(ink);
  for (i32 y = 0; y < ink.y_size(); ++y) {
    const u8* bytes = ink.image_data(0, y);
    u8* cells = map.row(y / CELL_SIZE);
    // A byte of a one-bit row is eight pixels, and is read as the width of one cell. One black
    // pixel is enough to mark the cell.
    for (i32 x = 0; x < map.width(); ++x) cells[x] |= bytes[x] ? CELL_GRAPHIC : 0;
  }
}

// Pictures are no part of the drawing that was parsed: the file tells where they are.
void paint_pictures(const CPage& page, CellMap& map) {
  const PDF_BITMAP* bitmaps = nullptr;
  u32 count = 0;
  ImfGetBitmapsFromPdfInfo(page.GetPdfInfo(), bitmaps, count);
  for (const PDF_BITMAP& bitmap : std::span(bitmaps, count))
    if (!bitmap.is_ground && !bitmap.is_in_line)
      for_cells(map, touched(map, bitmap.box), [](u8& cell) { cell |= CELL_GRAPHIC; });
}

// --- Lines ---

bool is_turned_text(const CZone& zone) { return zone.type >= WT_VERTTEXT && zone.type <= WT_RIGHTTEXT; }

// Whether an upright line runs through text: it is then no rule between columns.
bool runs_through_text(const CPage& page, const tagRECT& band) {
  constexpr i32 REACH = 30;
  i32 text = 0, turned = 0;
  for (int i = 0; i < page.OCRZoneCount(); ++i)
    for (const tagRECT& rect : page.OCRZone(i).rects) {
      if (rect.left >= band.left - REACH || rect.right <= band.right + REACH) continue;
      const i32 shared = std::max(std::min(rect.bottom, band.bottom) - std::max(rect.top, band.top), 0);
      (is_turned_text(page.OCRZone(i)) ? turned : text) += shared;
    }
  return 3 * text > 2 * band.height() && 3 * turned <= 2 * band.height();
}

// The cells at the right and lower ends are included, so a band without width still marks one
// cell. The ink bit is cleared because paint_ink() has also painted the rule itself, and
// drop_touched_lines() would take that for a drawing. With `keeps_ink` the rule's own ink stays,
// and the separator is dropped where it lies.
void paint_band(CellMap& map, const tagRECT& band, bool keeps_ink) {
  const I2BOX cells =
      map.clip({band.left / CELL_SIZE, band.top / CELL_SIZE, band.right / CELL_SIZE + 1, band.bottom / CELL_SIZE + 1});
  for_cells(map, cells, [keeps_ink](u8& cell) {
    cell |= CELL_SEPARATOR;
    if (!keeps_ink) cell &= static_cast<u8>(~CELL_GRAPHIC);
  });
}

void paint_rule(const ZONE_PART& rule, const CPage& page, CellMap& map) {
  const i32 thickness = std::max<i32>(static_cast<i32>(std::lround(rule.thickness)), 1);
  const auto [low_x, high_x] = std::minmax({static_cast<i32>(rule.p1.x), static_cast<i32>(rule.p2.x)});
  const auto [low_y, high_y] = std::minmax({static_cast<i32>(rule.p1.y), static_cast<i32>(rule.p2.y)});
  // An odd thickness puts the extra pixel behind the middle: 5 becomes 2 before and 3 behind.
  const i32 before = thickness / 2, behind = (thickness + 1) / 2;
  if (high_x - low_x > high_y - low_y) return paint_band(map, {low_x, low_y - before, high_x, high_y + behind}, false);
  const tagRECT band{low_x - before, low_y, high_x + behind, high_y};
  paint_band(map, band, runs_through_text(page, band));
}

// The frame's thickness is in zone_value_a, where 0 counts as 1. It is laid half outside and half
// inside the box.
void paint_sides(const POLY_REGN& region, CellMap& map) {
  const i32 thickness = std::max<i32>(region.zone_value_a, 1), out = thickness / 2, in = (thickness + 1) / 2;
  const I2BOX& b = region.box;
  paint_band(map, {b.x0 - out, b.y0 - out, b.x1 + out, b.y0 + in}, false);
  paint_band(map, {b.x0 - out, b.y1 - in, b.x1 + out, b.y1 + out}, false);
  paint_band(map, {b.x0 - out, b.y0 - out, b.x0 + in, b.y1 + out}, false);
  paint_band(map, {b.x1 - in, b.y0 - out, b.x1 + out, b.y1 + out}, false);
}

// A line that touches ink belongs to a drawing.
void drop_touched_lines(CellMap& map) {
  // Looks at the cell and its eight neighbours. Ink ends only the line cells it touches, and the
  // rest of the line stays.
  const CellMap before = map;
  for (i32 y = 0; y < map.height(); ++y)
    for (i32 x = 0; x < map.width(); ++x) {
      if (!(before.row(y)[x] & CELL_SEPARATOR)) continue;
      u8 around = 0;
      for (i32 dy = -1; dy <= 1; ++dy)
        for (i32 dx = -1; dx <= 1; ++dx) around |= before.at(x + dx, y + dy);
      if (around & CELL_GRAPHIC) map.row(y)[x] &= static_cast<u8>(~CELL_SEPARATOR);
    }
}

// --- Regions ---

// Takes the drawings out of what the user's zones keep free of them.
void apply_user_zones(const CPage& page, CellMap& map) {
  // If the page knows its regions, drawings are kept only inside zones of type WT_AUTO; otherwise
  // they are kept everywhere but in zones of another type. Where zones overlap, the later one
  // decides. Separators are not touched.
  const bool only_inside = knows_its_regions(page.GetPageDescriptor());
  CellMap allowed(map.width(), map.height());
  std::ranges::fill(allowed.cells(), only_inside ? 0 : 1);
  for (int i = 0; i < page.UserZoneCount(); ++i) {
    const CZone& zone = page.UserZone(i);
    for (const tagRECT& rect : zone.rects)
      for_cells(allowed, touched(allowed, rect), [&zone](u8& cell) { cell = zone.type == WT_AUTO; });
  }
  for (std::size_t i = 0; i < map.cells().size(); ++i)
    if (!allowed.cells()[i]) map.cells()[i] &= static_cast<u8>(~CELL_GRAPHIC);
}

void mark_text(const CPage& page, CellMap& map) {
  for (int i = 0; i < page.OCRZoneCount(); ++i)
    for (const tagRECT& rect : page.OCRZone(i).rects)
      for_cells(map, touched(map, rect), [](u8& cell) { cell |= CELL_TEXT; });
}

// Gaps that were bridged beside text, and not between drawings, are gaps again.
void open_gaps_at_text(CellMap& map) {
  for (i32 y = 0; y < map.height(); ++y) {
    u8* row = map.row(y);
    for (i32 x = 0; x < map.width(); ++x) {
      if (!(row[x] & CELL_TEXT)) continue;
      if (x > 0 && !(row[x - 1] & (CELL_TEXT | BESIDE_TEXT))) row[x - 1] |= BESIDE_TEXT;
      if (x + 1 < map.width() && !(row[x + 1] & (CELL_TEXT | BESIDE_TEXT))) {
        row[x + 1] |= BESIDE_TEXT;
        x += 2;
      }
    }
    // The comparison is with the whole cell: ink or a separator in it ends the run. A run of such
    // cells loses its bridge only if the cells at both of its ends have neither ink nor a bridge;
    // one such neighbour is enough to keep it.
    const auto is_bridge = [](u8 cell) { return cell == (BRIDGED | CELL_TEXT) || cell == (BRIDGED | BESIDE_TEXT); };
    for (i32 x = 0; x < map.width();) {
      i32 end = x;
      while (end < map.width() && is_bridge(row[end])) ++end;
      const u8 ends = static_cast<u8>((x > 0 ? row[x - 1] : 0) | (end < map.width() ? row[end] : 0));
      if (end > x && !(ends & (BRIDGED | CELL_GRAPHIC)))
        std::for_each(row + x, row + end, [](u8& cell) { cell &= static_cast<u8>(~BRIDGED); });
      x = end + 1;
    }
  }
}

I2COORD inner_point(const POLY_BASE& node) {
  if (const POLY_STEP* outline = as_outline(&node); outline && outline->count > 0)
    return outline_centre_point(*outline);
  return {static_cast<i16>((node.box.x0 + node.box.x1) / 2), static_cast<i16>((node.box.y0 + node.box.y1) / 2)};
}

// Each drawing goes to the innermost region that holds it, and takes what lies in it there.
void place_drawings(POLY_LIST& drawings, POLY_LIST& tree) {
  constexpr i32 SLACK = 10;
  // The regions are collected first and then walked backwards, so that inner ones choose before
  // those around them. A drawing that no region takes stays in `drawings` and does not reach the
  // tree.
  std::vector<POLY_REGN*> regions;
  for (POLY_BASE* top : tree)
    poly_tree_visit(*top, [&regions](POLY_BASE& node) {
      if (POLY_REGN* region = as_region(&node)) regions.push_back(region);
    });
  std::vector<POLY_BASE*> waiting(drawings.begin(), drawings.end());
  BoxIndex places;
  places.assign(static_cast<i32>(waiting.size()),
                [&waiting](i32 i) { return waiting[static_cast<std::size_t>(i)]->box; });
  for (std::size_t r = regions.size(); r-- > 0;) {
    POLY_REGN& region = *regions[r];
    std::vector<i32> taken;
    places.for_each(region.box, [&](i32 i) {
      // The nodes of `drawings` must be regions, as the result of as_region() is not checked. The
      // region has to cover 99 percent of the drawing, which leaves room for the coarse edges of
      // the cells.
      const POLY_REGN& drawing = *as_region(waiting[static_cast<std::size_t>(i)]);
      if (std::abs(vect_overlap(region, drawing)) >= 0.99 * std::abs(drawing.area)) taken.push_back(i);
    });
    if (taken.empty()) continue;
    std::ranges::sort(taken);
    // Copied before drawings move in, so that one drawing cannot take another as its content.
    std::vector<POLY_BASE*> content(region.children.begin(), region.children.end());
    BoxIndex inside;
    inside.assign(static_cast<i32>(content.size()),
                  [&content](i32 i) { return content[static_cast<std::size_t>(i)]->box; });
    for (const i32 i : taken) {
      POLY_REGN& drawing = *as_region(waiting[static_cast<std::size_t>(i)]);
      // An empty place takes the drawing out of the search, so that an outer region does not take
      // it again.
      places.set(i, {});
      move_node(drawing, drawings, region);
      I2BOX around = drawing.box;
      around.outset(SLACK);
      std::vector<i32> held;
      inside.for_each(around, [&](i32 j) {
        const POLY_BASE& node = *content[static_cast<std::size_t>(j)];
        // The box may stick out by the slack, but the inner point must lie in the drawing's
        // polygon. Something in a notch of the polygon thus stays outside.
        if (around.contains(node.box) && vect_point_inside(drawing, inner_point(node)) != 0) held.push_back(j);
      });
      std::ranges::sort(held);
      for (const i32 j : held) {
        move_node(*content[static_cast<std::size_t>(j)], tree, drawing);
        inside.set(j, {});
      }
    }
  }
}

// The small outlines of a drawing become those of their union.
void unite_outlines(POLY_REGN& drawing) {
  std::vector<POLY_BASE*> pieces;
  for (POLY_BASE* child : drawing.children)
    if (child->kind == POLYT_STEP && child->children.empty() && !poly_test_flag(*child, POLY_PART_OF_LINE))
      pieces.push_back(child);
  if (pieces.empty()) return;
  I2BOX area;
  for (const POLY_BASE* piece : pieces) area |= piece->box;
  CImage work;
  // Nothing has been deleted yet, so a failure here leaves the drawing unchanged.
  if (area.is_empty() || !work.Create(area.width(), area.height(), 1)) return;
  PIXELS ink(work);
  for (POLY_BASE* piece : pieces) {
    outline_xor_into_pixels(*piece, area.top_left(), ink);
    drawing.children.unlink(piece);
    delete piece;
  }
  pixels_parity_fill(ink);
  POLY_LIST traced;
  POLY_REGN& united = region_from_box(work.width, work.height, traced);
  load_outlines_into_tree(ink, traced, false);
  poly_shift(united, area.top_left());
  united.type = drawing.type;
  traced.unlink(&united);
  poly_add_child(drawing, &united);
}

}  // namespace

// Ink and pictures must be painted before the lines, which clear the ink under them. Lines can be
// judged by the ink beside them only after that.
CellMap map_drawing(const POLY_LIST& tree, const CPage& page, const PIXELS& image) {
  CellMap map(cells_of(image.x_size()), cells_of(image.y_size()));
  paint_ink(tree, map, image);
  paint_pictures(page, map);
  std::vector<const POLY_REGN*> boxes;
  for (const POLY_BASE* top : tree)
    poly_tree_visit(*top, [&](const POLY_BASE& node) {
      const POLY_REGN* region = as_region(&node);
      if (!region) return;
      for (const ZONE_PART* rule : region->rule_parts) paint_rule(*rule, page, map);
      if (region->type == BOX_REGN) boxes.push_back(region);
    });
  for (const POLY_REGN* box : boxes) paint_sides(*box, map);
  drop_touched_lines(map);
  return map;
}

void make_drawing_regions(CPage& page, POLY_LIST& tree, CellMap map, const PIXELS& image) {
  if (page.UserZoneCount() > 0 || knows_its_regions(page.GetPageDescriptor())) apply_user_zones(page, map);
  // Gaps are bridged on a copy with nothing but ink, so that separators have no part in it. Only
  // the bridges come back to the map.
  CellMap ink = map;
  for (u8& cell : ink.cells()) cell &= CELL_GRAPHIC;
  bridge_nontext_gaps(ink);
  for (std::size_t i = 0; i < map.cells().size(); ++i) map.cells()[i] |= ink.cells()[i] & BRIDGED;
  mark_text(page, map);
  if (pparse_PDF_displaymaps) show_map_cells("Drawn page", map);
  open_gaps_at_text(map);
  if (pparse_PDF_displaymaps) show_map_cells("Drawn page, gaps", map);
  // The text marks have done their work and must not reach the making of regions.
  for (u8& cell : map.cells()) cell &= CELL_GRAPHIC | BRIDGED | CELL_SEPARATOR;

  POLY_LIST drawings;
  nontext_regions_from_map(map, drawings);
  // The number of cells is rounded up, so polygons can reach past the right and lower edge of the
  // image.
  clip_tree_polygons(drawings, {0, 0, image.x_size(), image.y_size()});
  place_drawings(drawings, tree);
  make_user_zone_regions(page, tree);
  // Collected before the change, because unite_outlines() deletes nodes of the tree. A drawing
  // within a drawing is not collected.
  std::vector<POLY_REGN*> found;
  for (POLY_BASE* top : tree)
    poly_tree_visit(*top, [&found](POLY_BASE& node) {
      POLY_REGN* region = as_region(&node);
      if (!region || !is_graphic(*region)) return true;
      found.push_back(region);
      return false;
    });
  for (POLY_REGN* drawing : found) unite_outlines(*drawing);
}

}  // namespace zenk
