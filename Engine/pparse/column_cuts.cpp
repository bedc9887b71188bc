/*
 * Splits the text regions of a cell map along blank lanes and collects the cuts. Regions are taken
 * from the list one by one. Each is copied into a small map of its own, searched for horizontal
 * and, if wanted, vertical cuts, and the cells freed under them are written back before the pieces
 * are gathered. A region that falls apart is replaced by its pieces, which then pass through the
 * same steps. Vertical text is turned for the search and its cuts are turned back.
 */
#include "Engine/pparse/column_cuts.h"

#include <algorithm>

#include "Core/ocrclass/engine_state.h"
#include "Engine/pparse/cut_detection.h"
#include "Engine/pparse/cut_network.h"
#include "Engine/pparse/text_regions.h"

namespace zenk {

namespace {

constexpr i32 LEAST_EXTENT = 3;      // cells; smaller regions are not cut
constexpr i32 ROUNDS_OF_SEARCH = 5;  // in which loose ends may seek further cuts

// --- Order ---

i32 compare(f32 a, f32 b) { return a < b ? -1 : a > b; }

// By the near edge of the lane, or by its middle; then by where the cut begins.
template <Axis AXIS>
i32 compare_cut_bands(const ZONE_PART& a, const ZONE_PART& b) {
  // A lane of thickness 4 at place 10 begins at 8 and so comes before one of thickness 1 at place
  // 9, which begins at 8.5.
  const i32 bands = compare(cut_place(a, AXIS) - a.thickness / 2, cut_place(b, AXIS) - b.thickness / 2);
  return bands ? bands : compare(cut_start(a, AXIS), cut_start(b, AXIS));
}
constexpr auto compare_horizontal_cut_bands = compare_cut_bands<Axis::X>;
constexpr auto compare_vertical_cut_bands = compare_cut_bands<Axis::Y>;

// Brings pieces on the same line next to one another, ordered by their start.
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
    // Since near edges ascend, the first lane that begins beyond the far edge of a ends the
    // search: no later one can reach a. Lanes that only touch are still compared.
    for (ZONE_PART* b = cuts.get_next(a); keep && b && end_of_a >= cut_place(*b, AXIS) - b->thickness / 2;) {
      ZONE_PART* next = cuts.get_next(b);
      // Negative when one cut ends before the other begins, so neither half is exceeded.
      const f32 common =
          std::min(cut_end(*a, AXIS), cut_end(*b, AXIS)) - std::max(cut_start(*a, AXIS), cut_start(*b, AXIS));
      // With lengths 40 and 10 and 6 in common, 6 is not over 20 but is over 5: the cut of length
      // 10 goes. At equal lengths the earlier one stays.
      if (common > a->length / 2 || common > b->length / 2) {
        keep = a->length >= b->length;
        if (keep) {
          cuts.unlink(b);
          delete b;
        }
      }
      b = next;
    }
    // Fetched only now, as the inner loop may have deleted the former neighbour, and before a
    // itself is deleted.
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

CUT_NETWORK find_cuts(const CellMap& cells, const CellMap& levels, const CUT_OPTIONS& options) {
  CUT_NETWORK cuts;
  const CUT_AREA area(cells, levels, options);
  find_horizontal_cuts(area, area.box, area.box, 1, cuts.horizontal);
  cuts.horizontal.sort(compare_horizontal_cut_bands);
  remove_overlapping_horizontal_cuts(cuts.horizontal);
  cuts.horizontal.sort(compare_horizontal_cuts);
  if (options.vertical_cuts) {
    find_vertical_cuts(area, area.box, area.box, 1, cuts.vertical);
    cuts.vertical.sort(compare_vertical_cut_bands);
    remove_overlapping_vertical_cuts(cuts.vertical);
    cuts.vertical.sort(compare_vertical_cuts);
  }
  i32 round = 0;
  do {
    // Splitting makes new ends, so the network is settled again until no cut is split. Rounds 0 to
    // 4 may search; later ones only settle what is there. After a cancel the network is returned
    // as it stands.
    settle_cut_network(cuts, area, round < ROUNDS_OF_SEARCH);
    ++round;
  } while (split_crossing_cuts(cuts, area) && !engine_state().cancelled());
  return cuts;
}

// Clears CELL_SPREAD in the blank cells under the cuts.
void paint_cuts_into_map(const DLIST<ZONE_PART>& cuts, CellMap& map) {
  for (const ZONE_PART* cut : cuts) {
    const Axis axis = cut->kind == PART_VERTICAL ? Axis::Y : Axis::X;
    const f32 place = cut_place(*cut, axis), half = cut->thickness / 2;
    // Place 10 with half 1.5 gives 9 to 12, the end excluded: cells 9, 10 and 11. Clipping keeps
    // the loops inside the map.
    const I2BOX lane =
        map.clip(axis_box(axis, static_cast<i32>(cut_start(*cut, axis)), static_cast<i32>(cut_end(*cut, axis)),
                          static_cast<i32>(place - half + 0.5f), static_cast<i32>(place + half + 0.5f)));
    for (i32 y = lane.y0; y < lane.y1; ++y)
      for (i32 x = lane.x0; x < lane.x1; ++x) {
        u8& cell = map.row(y)[x];
        if (!(cell & (CELL_TEXT | CELL_MAYBE))) cell = static_cast<u8>(cell & ~CELL_SPREAD);
      }
  }
}

// The cuts of a region go to the front of the list. Returns the pieces that they leave.
POLY_LIST cut_region(const POLY_REGN& region, CellMap& map, const CellMap& levels, DLIST<ZONE_PART>& cuts,
                     const CUT_OPTIONS& options, bool vertical_text) {
  const I2COORD corner = region.box.top_left();
  const i32 left = map.column_of(corner.x), top = map.row_of(corner.y);
  CellMap cells(region.box.width() / CELL_SIZE, region.box.height() / CELL_SIZE, corner);
  if (cells.width() < LEAST_EXTENT || cells.height() < LEAST_EXTENT) return {};
  CellMap sizes = cells;
  const std::vector<CELL_RUN> runs = polygon_cells(map, region, true);
  // Only cells of the polygon are copied, so a neighbour that reaches into the box does not
  // disturb the search.
  for (const CELL_RUN& run : runs) {
    std::copy_n(map.row(run.y) + run.x0, run.x1 - run.x0, cells.row(run.y - top) + run.x0 - left);
    std::copy_n(levels.row(run.y) + run.x0, run.x1 - run.x0, sizes.row(run.y - top) + run.x0 - left);
  }

  CUT_NETWORK found = vertical_text ? find_cuts(rotate_map_left(cells), rotate_map_left(sizes), options)
                                    : find_cuts(cells, sizes, options);
  OWNED_DLIST<ZONE_PART> all;
  all.append_list(found.horizontal);
  all.append_list(found.vertical);
  if (vertical_text)
    for (ZONE_PART* cut : all)
      zone_part_rotate_right(*cut, {static_cast<i16>(cells.height()), static_cast<i16>(cells.width())});

  // The cuts must still be in the cells of the small map here; they are shifted to the large one
  // only after painting.
  paint_cuts_into_map(all, cells);
  // Again only the polygon's own cells, or neighbours in the box would be overwritten.
  for (const CELL_RUN& run : runs)
    std::copy_n(cells.row(run.y - top) + run.x0 - left, run.x1 - run.x0, map.row(run.y) + run.x0);
  POLY_LIST pieces;
  if (!all.empty()) regions_from_map(cells, true, pieces);
  for (ZONE_PART* cut : all) zone_part_shift(*cut, {static_cast<f32>(left), static_cast<f32>(top)});
  DLIST_ITERATOR<ZONE_PART>(cuts).insert_list(all);
  return pieces;
}

void cut_regions(CellMap& map, const CellMap& levels, POLY_LIST& regions, DLIST<ZONE_PART>& cuts,
                 const CUT_OPTIONS& options, bool vertical_text) {
  for (DLIST_ITERATOR<POLY_BASE> at(regions); !at.at_end() && !engine_state().cancelled();) {
    const POLY_REGN& region = *as_region(*at);
    if (region_test_flags(region, POLY_REGN::VERTICAL_TEXT) == vertical_text) {
      POLY_LIST pieces = cut_region(region, map, levels, cuts, options, vertical_text);
      // With no piece or just one the region stays in the list, though its cuts and cleared cells
      // are kept.
      if (pieces.size() > 1) {
        // Without the flag the test above would pass over the pieces when their turn comes.
        if (vertical_text)
          for (POLY_BASE* piece : pieces) region_set_flags(*as_region(piece), POLY_REGN::VERTICAL_TEXT);
        at.append_list(pieces);
        // This ends the life of what `region` refers to; nothing may use it afterwards.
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

// Regions without the flag stay untouched here, as flagged ones do in the function above.
void cut_vertical_text_columns(CellMap& map, const CellMap& levels, POLY_LIST& regions, DLIST<ZONE_PART>& cuts,
                               const CUT_OPTIONS& options) {
  cut_regions(map, levels, regions, cuts, options, true);
}

}  // namespace zenk
