#include "Engine/pparse/columns/column_cuts.h"

#include <algorithm>

#include "Core/debug/debug_windows.h"
#include "Core/ocrclass/records/engine_state.h"
#include "Engine/pparse/columns/column_network.h"
#include "Engine/pparse/columns/cut_detection.h"
#include "Engine/pparse/columns/text_slant.h"
#include "Engine/pparse/records/cell_areas.h"

namespace zenk {

namespace {

constexpr i32 LEAST_EXTENT = 3;      // cells; smaller regions are not cut
constexpr i32 ROUNDS_OF_SEARCH = 5;  // in which loose ends may seek further cuts

// --- Order ---

i32 compare(f32 a, f32 b) { return a < b ? -1 : a > b; }

// By the near edge of the lane, or by its middle; then by where the cut begins.
template <Axis AXIS>
i32 compare_cut_bands(const ZONE_PART& a, const ZONE_PART& b) {
  const i32 bands = compare(cut_place(a, AXIS) - a.thickness / 2, cut_place(b, AXIS) - b.thickness / 2);
  return bands ? bands : compare(cut_start(a, AXIS), cut_start(b, AXIS));
}
constexpr auto compare_horizontal_cut_bands = compare_cut_bands<Axis::X>;
constexpr auto compare_vertical_cut_bands = compare_cut_bands<Axis::Y>;

template <Axis AXIS>
i32 compare_cuts(const ZONE_PART& a, const ZONE_PART& b) {
  const i32 places = compare(cut_place(a, AXIS), cut_place(b, AXIS));
  return places ? places : compare(cut_start(a, AXIS), cut_start(b, AXIS));
}
constexpr auto compare_horizontal_cuts = compare_cuts<Axis::X>;
constexpr auto compare_vertical_cuts = compare_cuts<Axis::Y>;

// --- Overlaps ---

// Of two cuts whose lanes overlap over half the length of either, the shorter one goes. The list is sorted by bands.
template <Axis AXIS>
void remove_overlapping_cuts(DLIST<ZONE_PART>& cuts) {
  for (ZONE_PART* a = cuts.front(); a;) {
    bool keep = true;
    const f32 end_of_a = cut_place(*a, AXIS) + a->thickness / 2;
    for (ZONE_PART* b = cuts.get_next(a); keep && b && end_of_a >= cut_place(*b, AXIS) - b->thickness / 2;) {
      ZONE_PART* next = cuts.get_next(b);
      const f32 common =
          std::min(cut_end(*a, AXIS), cut_end(*b, AXIS)) - std::max(cut_start(*a, AXIS), cut_start(*b, AXIS));
      if (common > a->length / 2 || common > b->length / 2) {
        keep = a->length >= b->length;
        if (keep) {
          cuts.unlink(b);
          delete b;
        }
      }
      b = next;
    }
    ZONE_PART* next = cuts.get_next(a);
    if (!keep) {
      cuts.unlink(a);
      delete a;
    }
    a = next;
  }
}
constexpr auto remove_overlapping_horizontal_cuts = remove_overlapping_cuts<Axis::X>;
constexpr auto remove_overlapping_vertical_cuts = remove_overlapping_cuts<Axis::Y>;

// --- One region ---

// The blank lines of cells between the rows of a text (axis X) or its columns (axis Y), where nearly all of them are
// equally far apart; else 0.
i32 usual_gap(const CellMap& text, Axis axis) {
  constexpr i32 FEWEST_GAPS = 3;
  constexpr i32 NEARLY_EMPTY = 16;  // of a line's cells one may hold a stop or a hanging letter
  const i32 length = text.length(axis), lines = text.length(across(axis));
  const std::ptrdiff_t step = text.step(axis), next = text.step(across(axis));
  std::vector<i32> gaps;
  i32 gap = -1;  // none before the first line with text
  for (i32 line = 0; line < lines; ++line) {
    i32 ink = 0;
    for (i32 i = 0; i < length; ++i) ink += text.row(0)[line * next + i * step] != 0;
    if (NEARLY_EMPTY * ink <= length) {
      gap += gap >= 0;
      continue;
    }
    if (gap > 0) gaps.push_back(gap);
    gap = 0;
  }
  if (std::ssize(gaps) < FEWEST_GAPS) return 0;
  std::ranges::sort(gaps);
  const i32 median = gaps[gaps.size() / 2];
  const auto alike = std::ranges::count_if(gaps, [median](i32 other) { return std::abs(other - median) <= 1; });
  return 4 * alike >= 3 * std::ssize(gaps) ? median : 0;
}

// Lines of vertical text often stand so far apart that each gap could be a cut, and so do its letters, which are in
// rows as well. Horizontal lines do so in forms and lists, where each is read with what stands beside it.
void remove_usual_gaps(const CellMap& text, Axis axis, DLIST<ZONE_PART>& cuts) {
  constexpr f32 WIDEST = 4, SIZE_TO_CELLS = 0.5f;  // in text sizes; further apart stand single lines
  if (cuts.empty()) return;
  const i32 gap = usual_gap(text, axis);
  for (ZONE_PART *cut = cuts.front(), *next = nullptr; cut && gap > 0; cut = next) {
    next = cuts.get_next(cut);
    if (cut->thickness > static_cast<f32>(gap + 1) || cut->thickness > WIDEST * SIZE_TO_CELLS * cut->min_size) continue;
    cuts.unlink(cut);
    delete cut;
  }
}

COLUMN_CUTS find_cuts(const CellMap& text, const CUT_OPTIONS& options, bool vertical_text) {
  COLUMN_CUTS cuts;
  const CUT_AREA area(text, options);
  const CUT_SEARCH everywhere{.box = area.box, .profile = area.box};
  find_horizontal_cuts(area, everywhere, cuts.horizontal);
  if (vertical_text) remove_usual_gaps(text, Axis::X, cuts.horizontal);
  cuts.horizontal.sort(compare_horizontal_cut_bands);
  remove_overlapping_horizontal_cuts(cuts.horizontal);
  cuts.horizontal.sort(compare_horizontal_cuts);
  if (options.vertical_cuts) {
    find_vertical_cuts(area, everywhere, cuts.vertical);
    if (vertical_text) remove_usual_gaps(text, Axis::Y, cuts.vertical);
    cuts.vertical.sort(compare_vertical_cut_bands);
    remove_overlapping_vertical_cuts(cuts.vertical);
    cuts.vertical.sort(compare_vertical_cuts);
  }
  i32 round = 0;
  do {
    settle_cut_network(cuts, area, round < ROUNDS_OF_SEARCH);
    ++round;
  } while (split_crossing_cuts(cuts, area) && !engine_state().cancelled());
  return cuts;
}

// What the cuts see of a map: the size of the text in each cell. Specks near text pass for text. On a page full of
// them, scattered cells of no known size are left out. Figures that stand alone in a list have no size either, but are
// as high as letters: they make no page dirty.
CellMap text_sizes(const CellMap& map, const CellMap& levels) {
  constexpr u8 TEXT = CELL_TEXT | CELL_MAYBE;
  constexpr i32 LEAST_NEIGHBOURS = 5;  // of 8; with fewer a cell is scattered
  constexpr f32 DIRTY = 0.12f;         // share of such cells; stops, hyphens and bullets alone do not come near it
  constexpr i32 LETTER = 3;            // cells that the smallest type fills from top to bottom
  const auto is_unknown = [&](i32 x, i32 y) { return map.at(x, y) & TEXT && levels.at(x, y) == 0; };
  const auto is_letter = [&](i32 x, i32 y) {
    i32 top = y, bottom = y + 1;
    while (bottom - top < LETTER && is_unknown(x, top - 1)) --top;
    while (bottom - top < LETTER && is_unknown(x, bottom)) ++bottom;
    return bottom - top >= LETTER;
  };
  CellMap sizes(map.width(), map.height(), map.origin());
  std::vector<u8*> scattered;
  i32 known = 0, specks = 0;
  for (i32 y = 0; y < map.height(); ++y) {
    const u8 *cells = map.row(y), *level = levels.row(y);
    u8* size = sizes.row(y);
    for (i32 x = 0; x < map.width(); ++x) {
      if (!(cells[x] & TEXT)) continue;
      size[x] = level[x] ? level[x] : CUT_UNKNOWN_SIZE;
      known += level[x] != 0;
      if (level[x]) continue;
      i32 neighbours = -1;
      for (i32 dy = -1; dy <= 1; ++dy)
        for (i32 dx = -1; dx <= 1; ++dx) neighbours += is_unknown(x + dx, y + dy);
      if (neighbours >= LEAST_NEIGHBOURS) continue;
      scattered.push_back(size + x);
      specks += !is_letter(x, y);
    }
  }
  if (static_cast<f32>(specks) > DIRTY * static_cast<f32>(known))
    for (u8* size : scattered) *size = 0;
  return sizes;
}

// Stops and hyphens look like specks, but stand close behind a letter.
bool is_near_text(const CellMap& sizes, i32 x, i32 y, Axis line) {
  constexpr i32 FARTHEST = 16;  // no text of columns is larger
  const auto size_at = [&](i32 along, i32 beside) {
    return (line == Axis::X ? sizes.at(x + along, y + beside) : sizes.at(x + beside, y + along)) % CUT_UNKNOWN_SIZE;
  };
  for (i32 beside = -1; beside <= 1; ++beside) {
    if (size_at(1, beside) > 0) return true;
    for (i32 distance = 1; distance <= FARTHEST; ++distance)
      if (const i32 size = size_at(-distance, beside); size > 0 && distance <= std::max(size / 2, 1)) return true;
  }
  return false;
}

// Frees the lanes under the cuts from all but text. The cuts are those of the straightened cells.
void paint_cuts_into_map(const DLIST<ZONE_PART>& cuts, const Straightening& straight, const CellMap& sizes, Axis line,
                         CellMap& map) {
  for (const ZONE_PART* cut : cuts) {
    const Axis axis = cut->kind == PART_VERTICAL ? Axis::Y : Axis::X;
    const f32 place = cut_place(*cut, axis), half = cut->thickness / 2;
    const I2BOX lane = axis_box(axis, static_cast<i32>(cut_start(*cut, axis)), static_cast<i32>(cut_end(*cut, axis)),
                                static_cast<i32>(place - half + 0.5f), static_cast<i32>(place + half + 0.5f));
    straight.for_each_cell(lane, [&](i32 x, i32 y) {
      if (!map.contains(x, y) || sizes.row(y)[x]) return;
      u8& cell = map.row(y)[x];
      if (cell & (CELL_TEXT | CELL_MAYBE) && is_near_text(sizes, x, y, line)) return;
      cell = static_cast<u8>(cell & ~(CELL_TEXT | CELL_MAYBE | CELL_SPREAD));
    });
  }
}

// The cuts of a region go to the front of the list. Returns the pieces that they leave.
POLY_LIST cut_region(const POLY_REGN& region, CellMap& map, const CellMap& sizes, const TEXT_SLANT& slant,
                     DLIST<ZONE_PART>& cuts, const CUT_OPTIONS& options, bool vertical_text) {
  const I2COORD corner = region.box.top_left();
  const i32 left = map.column_of(corner.x), top = map.row_of(corner.y);
  const std::vector<CELL_RUN> runs = polygon_cells(map, region, true);
  // The last cells of a page of 32767 pixels reach beyond it, and no box can say so.
  i32 width = region.box.width() / CELL_SIZE, height = region.box.height() / CELL_SIZE;
  for (const CELL_RUN& run : runs) width = std::max(width, run.x1 - left), height = std::max(height, run.y + 1 - top);
  CellMap cells(width, height, corner);
  if (cells.width() < LEAST_EXTENT || cells.height() < LEAST_EXTENT) return {};
  CellMap own_sizes = cells;
  for (const CELL_RUN& run : runs) {
    std::copy_n(map.row(run.y) + run.x0, run.x1 - run.x0, cells.row(run.y - top) + run.x0 - left);
    std::copy_n(sizes.row(run.y) + run.x0, run.x1 - run.x0, own_sizes.row(run.y - top) + run.x0 - left);
  }

  const Straightening straight(cells, slant);
  const CellMap text = straight.straighten(own_sizes);
  COLUMN_CUTS found = find_cuts(vertical_text ? rotate_map_left(text) : text, options, vertical_text);
  OWNED_DLIST<ZONE_PART> all;
  all.append_list(found.horizontal);
  all.append_list(found.vertical);
  if (vertical_text)
    for (ZONE_PART* cut : all)
      zone_part_rotate_right(*cut, {static_cast<i16>(text.height()), static_cast<i16>(text.width())});

  paint_cuts_into_map(all, straight, own_sizes, vertical_text ? Axis::Y : Axis::X, cells);
  for (const CELL_RUN& run : runs)
    std::copy_n(cells.row(run.y - top) + run.x0 - left, run.x1 - run.x0, map.row(run.y) + run.x0);
  POLY_LIST pieces;
  if (!all.empty()) regions_from_map(cells, true, pieces);
  for (ZONE_PART* cut : all) {
    cut->p1 = straight.restore(cut->p1);
    cut->p2 = straight.restore(cut->p2);
    zone_part_shift(*cut, {static_cast<f32>(left), static_cast<f32>(top)});
    debug_window_printf(colcuts_window, &region.box,
                        "%s cut, cells (%.0f,%.0f)->(%.0f,%.0f), lane %.1f wide, depth %d, text size %.1f\n",
                        zone_part_is_odd_kind(cut->kind) ? "level" : "upright", cut->p1.x, cut->p1.y, cut->p2.x,
                        cut->p2.y, cut->thickness, cut->level, cut->min_size);
  }
  DLIST_ITERATOR<ZONE_PART>(cuts).insert_list(all);
  return pieces;
}

void cut_regions(CellMap& map, const CellMap& levels, POLY_LIST& regions, DLIST<ZONE_PART>& cuts,
                 const CUT_OPTIONS& options, bool vertical_text) {
  const CellMap sizes = text_sizes(map, levels);
  const TEXT_SLANT slant = text_slant(map);
  for (DLIST_ITERATOR<POLY_BASE> at(regions); !at.at_end() && !engine_state().cancelled();) {
    const POLY_REGN& region = *as_region(*at);
    if (region_test_flags(region, POLY_REGN::VERTICAL_TEXT) == vertical_text) {
      POLY_LIST pieces = cut_region(region, map, sizes, slant, cuts, options, vertical_text);
      if (pieces.size() > 1) {
        if (vertical_text)
          for (POLY_BASE* piece : pieces) region_set_flags(*as_region(piece), POLY_REGN::VERTICAL_TEXT);
        at.append_list(pieces);
        delete at.remove();
        continue;  // with the first piece
      }
    }
    ++at;
  }
}

}  // namespace

void cut_region_columns(CellMap& map, const CellMap& levels, POLY_LIST& regions, DLIST<ZONE_PART>& cuts,
                        const CUT_OPTIONS& options) {
  cut_regions(map, levels, regions, cuts, options, false);
}

void cut_vertical_text_columns(CellMap& map, const CellMap& levels, POLY_LIST& regions, DLIST<ZONE_PART>& cuts,
                               const CUT_OPTIONS& options) {
  cut_regions(map, levels, regions, cuts, options, true);
}

}  // namespace zenk
