/*
 * Sorts text zones for reading by turning them into items with a region each: tables first, then
 * the zones that no table took, then pictures. regions_sort_reading_order puts pointers to these
 * regions in order, and each region is then replaced by the zone numbers of its item. Pictures
 * have no numbers, so they can affect the order but add nothing to the result. Tables must come
 * before text, because `taken` is what keeps a zone from being listed twice. Zones are known by
 * their index in the input throughout.
 */
#include "Engine/pparse/text_lines/zone_order.h"

#include <algorithm>
#include <cstdlib>
#include <memory>
#include <unordered_map>
#include <utility>

#include "Core/ocrclass/places/box_tree.h"
#include "Core/ocrclass/records/clump.h"
#include "Core/ocrclass/records/region.h"
#include "Core/ocrclass/regions/reading_order.h"
#include "Engine/pparse/records/cell_areas.h"
#include "host/base/merging_sets.h"

namespace zenk {

namespace {

// What is read as one: a zone, a table or, without zones, a picture.
struct ITEM {
  // The sort sees only the region. `zones` must already be in reading order within the item, and
  // is empty for a picture.
  POLY_REGN region;
  std::vector<i32> zones;
};
using ITEMS = std::vector<std::unique_ptr<ITEM>>;

void add_item(ITEMS& items, REGION_TYPE type, const I2BOX& box, std::vector<i32> zones) {
  ITEM& item = *items.emplace_back(std::make_unique<ITEM>());
  item.region.type = type;
  item.region.box = box;
  item.zones = std::move(zones);
}

void add_text(ITEMS& items, const ZONE_PLACE& zone, i32 number) {
  add_item(items, TEXT_REGN, zone.box, {number});
  POLY_REGN& region = items.back()->region;
  region_set_flags(region, POLY_REGN::VERTICAL_TEXT, zone.runs_down);
  if (zone.line_height <= 0) return;
  // Only its size means anything, not its place: a line height of 30 gives the box {0, 0, 30, 30}.
  // Without a line height the region goes without a clump.
  auto letter = std::make_unique<CLUMP>();  // tells how large the text is
  letter->box = {0, 0, zone.line_height, zone.line_height};
  region.clumps.append_at_end(letter.release());
}

// --- Pictures ---

// Connected ink that is larger than letters, and on which no text stands.
void add_pictures(ITEMS& items, std::span<const ZONE_PLACE> zones, const PIXELS& image,
                  const Straightened& straightened) {
  constexpr i32 MIN_SIDE = 64;  // pixels
  CellMap map(image.x_size() / CELL_SIZE, image.y_size() / CELL_SIZE);
  // One byte with ink is enough to mark a cell. Pixels beyond the last whole cell at the right or
  // bottom are not looked at, and an empty image marks nothing.
  for (i32 y = 0; y < CELL_SIZE * map.height(); ++y)
    for (i32 x = 0; x < map.width(); ++x)  // a byte of pixels is as wide as a cell
      if (*image.image_data(CELL_SIZE * x, y)) map.row(y / CELL_SIZE)[x] = CELL_GRAPHIC;
  std::vector<I2BOX> lines;
  // The lines are used and not the zone's box, because they lie on the image as the ink does,
  // while the box lies on the straight page.
  for (const ZONE_PLACE& zone : zones) lines.insert(lines.end(), zone.lines.begin(), zone.lines.end());
  for (const I2BOX& line : lines) {
    // Ends are exclusive, hence the + 1, which keeps a cell that is only partly covered. With
    // cells of 8 pixels, a line from x = 10 to 30 clears cells 1 to 3.
    const I2BOX cells =
        map.clip({line.x0 / CELL_SIZE, line.y0 / CELL_SIZE, line.x1 / CELL_SIZE + 1, line.y1 / CELL_SIZE + 1});
    for (i32 y = cells.y0; y < cells.y1; ++y)
      for (i32 x = cells.x0; x < cells.x1; ++x) map.row(y)[x] = 0;
  }
  BoxTree text;
  text.assign(static_cast<i32>(lines.size()), [&lines](i32 i) { return lines[static_cast<u32>(i)]; });
  const POLY_LIST outlines = cell_outlines(map, CELL_GRAPHIC, 0);
  for (const POLY_BASE* outline : outlines) {
    const I2BOX& cells = outline->box;
    const I2BOX box(CELL_SIZE * cells.x0, CELL_SIZE * cells.y0, CELL_SIZE * cells.x1, CELL_SIZE * cells.y1);
    // next() answers size() when no line meets the box, so one line anywhere in it rules the
    // picture out. That test needs image coordinates; only then is the box straightened to match
    // those of the zones.
    if (std::min(box.width(), box.height()) >= MIN_SIDE && text.next(0, box) == text.size())
      add_item(items, GRAPHIC_REGN, straightened(box), {});
  }
}

// --- Tables ---

// Single lines side by side, with nothing in between, and such rows close below each other.
class TableFinder {
 public:
  explicit TableFinder(std::span<const ZONE_PLACE> zones)
      : zones_(zones), tables_(zones.size()), has_left_(zones.size()), has_right_(zones.size()) {
    order_.resize(zones.size());
    for (std::size_t i = 0; i < order_.size(); ++i) order_[i] = static_cast<i32>(i);
    std::ranges::stable_sort(order_, {}, [this](i32 zone) { return box(zone).y1; });
    // The tree counts by place in `order_`, while the sets and flags go by zone number. What the
    // tree finds must therefore pass through `order_`.
    boxes_.assign(static_cast<i32>(zones.size()), [this](i32 i) { return box(order_[static_cast<u32>(i)]); });
    // Linking searches the tree for neighbours, so it has to wait until all boxes are in.
    for (i32 i = 0; i < static_cast<i32>(zones.size()); ++i) link(i);
  }

  // Tables become items; `taken` gets their zones.
  void add_tables(ITEMS& items, std::vector<bool>& taken) {
    constexpr i32 MIN_ROWS = 3;  // with at least two cells
    std::vector<std::vector<i32>> cells(zones_.size());
    std::vector<i32> full_rows(zones_.size());
    // Walking by bottoms leaves each table's cells in the order that sort_rows relies on.
    for (const i32 zone : order_) {
      const auto table = static_cast<u32>(tables_.find(zone));
      cells[table].push_back(zone);
      // Counts a row once, at its leftmost cell: of three linked cells A, B and C, only A has a
      // right neighbour and no left one. A plain column of lines counts no rows and so never
      // becomes a table.
      full_rows[table] += has_right_[static_cast<u32>(zone)] && !has_left_[static_cast<u32>(zone)];
    }
    for (std::size_t table = 0; table < cells.size(); ++table) {
      if (full_rows[table] < MIN_ROWS) continue;
      I2BOX all;
      for (const i32 zone : cells[table]) {
        all |= box(zone);
        taken[static_cast<u32>(zone)] = true;
      }
      sort_rows(cells[table]);
      add_item(items, TABLE_REGN, all, std::move(cells[table]));
    }
  }

 private:
  const I2BOX& box(i32 zone) const { return zones_[static_cast<u32>(zone)].box; }
  bool is_cell(i32 zone) const { return zones_[static_cast<u32>(zone)].lines.size() == 1; }

  void link(i32 place) {
    constexpr i32 ROW_GAP = 2;  // line heights
    const i32 zone = order_[static_cast<u32>(place)];
    if (!is_cell(zone)) return;
    const I2BOX& cell = box(zone);
    const i32 height = cell.height();
    // The nearest zone is taken whatever it is, and tested afterwards. A paragraph in between thus
    // keeps a cell from linking to one behind it.
    const i32 right = nearest(zone, {cell.x1, cell.y0, 32767, cell.y1}, &I2BOX::x0);
    const i32 below = nearest(zone, {cell.x0, cell.y1, cell.x1, cell.y1 + ROW_GAP * height}, &I2BOX::y0);
    // The shared height must be more than half of the taller cell: with heights 20 and 30, 16
    // pixels are enough and 15 are not.
    if (right >= 0 && is_cell(right) && 2 * cell.v_overlap(box(right)) > std::max(height, box(right).height())) {
      tables_.merge(zone, right);
      has_right_[static_cast<u32>(zone)] = has_left_[static_cast<u32>(right)] = true;
    }
    // Heights may differ by half of this cell's, so below a cell of 20 anything from 10 to 30
    // fits. No flag is set, as only neighbours in a row count towards full rows.
    if (below >= 0 && is_cell(below) && std::abs(box(below).height() - height) <= height / 2)
      tables_.merge(zone, below);
  }

  // The zone in an area that comes first by one of its edges; -1 when there is none.
  i32 nearest(i32 zone, const I2BOX& area, i16 I2BOX::*edge) const {
    i32 best = -1;
    for (i32 i = boxes_.next(0, area); i < boxes_.size(); i = boxes_.next(i + 1, area)) {
      const i32 other = order_[static_cast<u32>(i)];
      // With equal edges the one found earlier stays.
      if (other != zone && (best < 0 || box(other).*edge < box(best).*edge)) best = other;
    }
    return best;
  }

  // They come by their bottoms.
  void sort_rows(std::vector<i32>& cells) const {
    for (auto row = cells.begin(); row != cells.end();) {
      const I2BOX& first = box(*row);
      // The first cell has the highest bottom of those left, and whatever begins above that bottom
      // shares its row. With first bottom 20, a cell with top 4 belongs to it, and one with top 25
      // opens the next row.
      const auto end = std::find_if(row, cells.end(), [&](i32 zone) { return box(zone).y0 >= first.y1; });
      std::sort(row, end, [this](i32 a, i32 b) { return std::pair(box(a).x0, a) < std::pair(box(b).x0, b); });
      row = end;
    }
  }

  std::span<const ZONE_PLACE> zones_;
  std::vector<i32> order_;  // zones by their bottoms
  BoxTree boxes_;           // in that order
  MERGING_SETS tables_;
  std::vector<bool> has_left_, has_right_;  // another cell beside it
};

}  // namespace

std::vector<i32> zones_reading_order(std::span<const ZONE_PLACE> zones, const PIXELS& image, bool from_right,
                                     const Straightened& straightened) {
  ITEMS items;
  std::vector<bool> taken(zones.size());
  TableFinder(zones).add_tables(items, taken);
  for (std::size_t i = 0; i < zones.size(); ++i)
    if (!taken[i]) add_text(items, zones[i], static_cast<i32>(i));
  add_pictures(items, zones, image, straightened);

  std::vector<POLY_REGN*> regions;
  std::unordered_map<const POLY_REGN*, const ITEM*> item_of;
  for (const auto& item : items) {
    I2BOX& box = item->region.box;
    // Mirrors the page, so that the same sort serves both directions: {100, 0, 300, 50} becomes
    // {-300, 0, -100, 50}, and what stood rightmost is now leftmost. The boxes are the items' own
    // and need no turning back, as only numbers are returned.
    if (from_right) box = {-box.x1, box.y0, -box.x0, box.y1};
    regions.push_back(&item->region);
    item_of.emplace(&item->region, item.get());
  }
  regions_sort_reading_order(regions);
  std::vector<i32> order;
  for (const POLY_REGN* region : regions) {
    const std::vector<i32>& part = item_of.at(region)->zones;
    order.insert(order.end(), part.begin(), part.end());
  }
  return order;
}

}  // namespace zenk
