/*
 * Finds the fills of table cells. For each table, fill_zone measures the cells into a list of
 * PrintedItem, whose `text` holds the fill and `first` the cell's number. That list goes through
 * merging of near colours, consolidation and smoothing along rows, and only then are fills written
 * to the zone. find_black_cells needs none of this: it compares two pixel counts per cell and sets
 * black or nothing.
 */
#include "Engine/cpparse/foreground/cell_colours.h"

#include <algorithm>
#include <vector>

#include "Engine/cpparse/foreground/colour_groups.h"
#include "Engine/cpparse/foreground/word_colours.h"
#include "host/image/image_ops.h"

namespace zenk {

namespace {

constexpr u32 WHITE_CELL = 0xffffff;

// --- Cells that were printed in one colour ---

struct Cluster {
  RGB8 colour;
  i32 weight = 1;
  std::vector<std::size_t> cells;
  bool is_dominant = false;  // of its first cell
};

// The mean is weighted by cells and rounded down: red 200 with weight 3 and red 100 with weight 1
// give 175. `to` keeps its own is_dominant.
void merge_clusters(Cluster& to, Cluster& from) {
  const i32 a = to.weight, b = from.weight;
  const auto mean = [a, b](u8 x, u8 y) { return static_cast<u8>((x * a + y * b) / (a + b)); };
  to.colour = {mean(to.colour.r, from.colour.r), mean(to.colour.g, from.colour.g), mean(to.colour.b, from.colour.b)};
  to.weight += b;
  to.cells.insert(to.cells.end(), from.cells.begin(), from.cells.end());
}

// Joins near colours before those that are farther apart, so that no chain of shades holds together what its ends part.
void merge_cell_colours(std::vector<PrintedItem>& cells) {
  constexpr i32 LIMIT = 15;
  std::vector<Cluster> clusters;
  for (std::size_t i = 0; i < cells.size(); ++i) {
    // Equal colours are one from the start: tables have thousands of cells, and few colours.
    const auto same = std::ranges::find_if(clusters, [&cell = cells[i]](const Cluster& c) {
      return c.colour == cell.text && c.is_dominant == cell.text_dominant;
    });
    if (same != clusters.end())
      ++same->weight, same->cells.push_back(i);
    else
      clusters.push_back({cells[i].text, 1, {i}, cells[i].text_dominant});
  }
  // The bound on the squared distance grows from 75 at radius 5 to 2700 at radius 30, while LIMIT
  // stays the same throughout.
  for (const i32 radius : {5, 10, 15, 20, 25, 30}) {
    bool merges = true;
    // A merge shifts the mean and may bring another cluster within reach, so passes repeat until
    // one merges nothing.
    while (merges) {
      merges = false;
      for (std::size_t i = 0; i + 1 < clusters.size(); ++i) {
        const auto distance = [&own = clusters[i]](const Cluster& other) {
          return squared_distance(own.colour, other.colour);
        };
        // There is at least one cluster after i, as the loop's condition is tested anew after each
        // erase, so this is never the end.
        const auto nearest =
            std::min_element(clusters.begin() + static_cast<std::ptrdiff_t>(i) + 1, clusters.end(),
                             [&](const Cluster& a, const Cluster& b) { return distance(a) < distance(b); });
        const Cluster& own = clusters[i];
        // A dominant cluster takes in nothing but its exact colour.
        const bool joins = own.is_dominant ? distance(*nearest) == 0
                                           : distance(*nearest) < 3 * radius * radius &&
                                                 largest_difference(own.colour, nearest->colour) <= LIMIT &&
                                                 chromas_agree(chroma(own.colour), chroma(nearest->colour), LIMIT);
        if (!joins) continue;
        merge_clusters(clusters[i], *nearest);
        // Must follow the merge, which still reads the cluster. It lies after i, so clusters[i]
        // stays in place.
        clusters.erase(nearest);
        merges = true;
      }
    }
  }
  for (const Cluster& cluster : clusters)
    for (const std::size_t i : cluster.cells) cells[i].text = cluster.colour;
}

// --- Rows ---

bool share_rows(const tagRECT& a, const tagRECT& b) { return b.top < a.bottom && a.top < b.bottom; }

// Evens out small differences between neighbours along the rows.
void smooth_rows(std::vector<PrintedItem>& cells) {
  constexpr std::size_t MOST_FOLLOWED = 4;
  constexpr i32 LARGE = 2000, SMALL = 1000;
  std::vector<std::vector<std::size_t>> right_of(cells.size());
  std::vector<bool> has_left(cells.size());
  std::vector<std::size_t> by_left(cells.size());
  for (std::size_t i = 0; i < cells.size(); ++i) by_left[i] = i;
  const auto left_edge = [&cells](std::size_t i) { return cells[i].box.left; };
  std::ranges::stable_sort(by_left, {}, left_edge);
  // Neighbours are cells whose left edge equals this one's right edge exactly, found by binary
  // search in the sorted order.
  for (std::size_t i = 0; i < cells.size(); ++i)
    for (const std::size_t j : std::ranges::equal_range(by_left, cells[i].box.right, {}, left_edge))
      if (share_rows(cells[i].box, cells[j].box)) right_of[i].push_back(j), has_left[j] = true;

  for (std::size_t start = 0; start < cells.size(); ++start) {
    // A chain starts only where no cell adjoins on the left and one does on the right.
    if (has_left[start] || right_of[start].empty()) continue;
    std::vector<std::size_t> row, open{start};
    while (!open.empty()) {
      const std::size_t i = open.back();
      open.pop_back();
      if (std::ranges::find(row, i) != row.end()) continue;
      row.push_back(i);
      // A cell with more than four neighbours on its right joins the row, but the chain ends
      // there.
      if (right_of[i].size() > MOST_FOLLOWED) continue;
      // Pushed backwards, so that the first neighbour is taken up first. The test is against the
      // starting cell, which keeps the chain from drifting into other rows by way of tall cells.
      for (std::size_t k = right_of[i].size(); k-- > 0;)
        if (share_rows(cells[start].box, cells[right_of[i][k]].box)) open.push_back(right_of[i][k]);
    }
    // The references change the cells themselves, so a colour passed to b is what the next pair
    // starts from.
    for (std::size_t i = 0; i + 1 < row.size(); ++i) {
      RGB8 &a = cells[row[i]].text, &b = cells[row[i + 1]].text;
      const i32 distance = red_mean_distance(a, b);
      if (distance < 1 || distance > LARGE) continue;
      const RGB8* after = i + 2 < row.size() ? &cells[row[i + 2]].text : nullptr;
      const RGB8* before = i > 0 ? &cells[row[i - 1]].text : nullptr;
      // Below 1000 the right cell simply takes the left one's colour. From 1000 to 2000 it needs a
      // witness: in a row a, b, a the middle becomes a. In a, b, b at the row's start, the first
      // cell gives way instead.
      if (distance < SMALL || (after ? *after == a : before && *before == a))
        b = a;
      else if (after && !before && *after == b)
        a = b;
    }
  }
}

// --- Zones ---

tagRECT without_sides(const tagRECT& rect, const CELL_INFO& cell) {
  // Half the border, rounded up, and two pixels more: a side 3 wide gives 4.
  const auto inset = [&cell](int side) { return (cell.side_width[side] + 1) / 2 + 2; };
  return {rect.left + inset(0), rect.top + inset(1), rect.right - inset(2), rect.bottom - inset(3)};
}

void fill_zone(const CForeground& foreground, std::span<const tagRECT> objects, CZone& zone) {
  if (zone.colour != WHITE_CELL) zone.colour = NO_COLOUR;
  std::vector<PrintedItem> cells(static_cast<std::size_t>(zone.table->GetCellNumber()));
  for (int i = 0; i < zone.table->GetCellNumber(); ++i) {
    CELL_INFO info;
    zone.table->GetCellInfo(i, info);
    PrintedItem& cell = cells[i];
    // Cells are placed relative to their zone: a left of 10 in a zone at 200 is 210 on the page.
    const tagRECT rect{info.rect.left + zone.rect.left, info.rect.top + zone.rect.top, info.rect.right + zone.rect.left,
                       info.rect.bottom + zone.rect.top};
    cell.first = i;
    cell.text = {255, 255, 255};
    cell.box = without_sides(rect, info);
    find_cell_colour(foreground, objects, cell);
    // The colour is measured inside the borders, but smooth_rows needs the full rectangles, since
    // only those have edges that meet exactly.
    cell.box = rect;
  }
  merge_cell_colours(cells);
  consolidate_cells(cells, zone.colour);
  smooth_rows(cells);
  for (const PrintedItem& cell : cells) {
    // White in a white zone needs no fill of its own. In other zones white is written like any
    // colour.
    const u32 colour = packed_colour(snap_gray_color(cell.text, foreground.textual_pdf));
    zone.set_cell_fill(cell.first, colour == WHITE_CELL && zone.colour == WHITE_CELL ? NO_COLOUR : colour);
  }
}

}  // namespace

void find_cell_fills(const CForeground& foreground) {
  constexpr u16 PLACEHOLDER = 0xfffc;
  std::vector<tagRECT> objects;
  for (const LETTER& letter : foreground.page.GetLetters().letters())
    if (letter.code == PLACEHOLDER)
      objects.push_back({letter.left, letter.top, letter.left + letter.width, letter.top + letter.height});
  for (int i = 0; i < foreground.page.OCRZoneCount(); ++i)
    if (CZone& zone = foreground.page.OCRZone(i); zone.type == WT_TABLE && zone.table)
      fill_zone(foreground, objects, zone);
}

void find_black_cells(CPage& page, const CImage& ink) {
  for (int i = 0; i < page.OCRZoneCount(); ++i) {
    CZone& zone = page.OCRZone(i);
    if (zone.type != WT_TABLE || !zone.table) continue;
    for (int n = 0; n < zone.table->GetCellNumber(); ++n) {
      CELL_INFO info;
      zone.table->GetCellInfo(n, info);
      const tagRECT rect{info.rect.left + zone.rect.left, info.rect.top + zone.rect.top,
                         info.rect.right + zone.rect.left, info.rect.bottom + zone.rect.top};
      const tagRECT inside = without_sides(rect, info);
      u32 counts[2] = {};
      // The second count must be strictly larger: 40 and 60 give black, 50 and 50 no colour, and
      // so does a histogram that fails.
      const bool is_dark = ImageHistogram(ink, &inside, counts) == ERR_OK && counts[0] < counts[1];
      zone.set_cell_fill(n, is_dark ? 0 : NO_COLOUR);
    }
  }
}

}  // namespace zenk
