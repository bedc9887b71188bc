/*
 * Turns the cells of each tagged table into a single table zone. The zone is inserted behind its
 * cells, takes over their letters, and the cell zones are deleted; after that TableParse runs on
 * the page. If the zone then has no table, or one that does not give each text its own cell, a
 * grid is computed from the boxes of the texts. Zone indexes shift at each insertion and deletion,
 * so letters and the table's own index are kept in step along the way.
 */
#include "Orvel/zones/tagged_tables.h"

#include <algorithm>
#include <optional>
#include <set>
#include <vector>

#include "Core/ocrclass/records/region.h"
#include "Engine/tagged/records/tag_records.h"
#include "host/decomposition/decomposition.h"

namespace zenk {
namespace {

// --- Rows and columns ---

struct SPAN {
  i32 from, to;
  // The end is exclusive: 10 to 20 and 20 to 30 only touch and do not overlap.
  bool overlaps(const SPAN& other) const { return from < other.to && other.from < to; }
};

// The rows or columns that the cells stand in. What reaches over several tells nothing of them, so the shortest spans
// come first.
std::vector<SPAN> find_tracks(std::vector<SPAN> spans) {
  // With 0-10, 8-19, 20-32 and 0-32, the second widens the first track to 0-19, the third opens a
  // new one, and the last overlaps both and is ignored. Were 0-32 taken first, it would swallow
  // all the others into one track. Since a span is merged only if it meets exactly one track,
  // tracks never come to overlap each other.
  std::ranges::stable_sort(spans, {}, [](const SPAN& span) { return span.to - span.from; });
  std::vector<SPAN> tracks;
  for (const SPAN& span : spans) {
    const auto overlaps = [&span](const SPAN& track) { return track.overlaps(span); };
    const auto found = std::ranges::find_if(tracks, overlaps);
    if (found == tracks.end())
      tracks.push_back(span);
    else if (std::find_if(found + 1, tracks.end(), overlaps) == tracks.end())
      *found = {std::min(found->from, span.from), std::max(found->to, span.to)};
  }
  std::ranges::sort(tracks, {}, &SPAN::from);
  return tracks;
}

// In the middle between two tracks, from the beginning of the area.
std::vector<i32> edges_between(const std::vector<SPAN>& tracks, i32 from, i32 to) {
  // There is one edge more than there are tracks. For tracks 110-130 and 150-180 in an area from
  // 100 to 200, the edges are 0, 40 and 100.
  std::vector<i32> edges{0};
  for (std::size_t i = 1; i < tracks.size(); ++i) edges.push_back((tracks[i - 1].to + tracks[i].from) / 2 - from);
  edges.push_back(to - from);
  return edges;
}

// --- Zones ---

// A frame's side runs along the whole table. Other rules near it belong to its neighbours.
bool is_side_of(const tagRECT& rule, const tagRECT& table, i32 reach) {
  const bool runs_across = rule.width() > rule.height();
  return runs_across ? rule.left < table.left + reach && rule.right > table.right - reach
                     : rule.top < table.top + reach && rule.bottom > table.bottom - reach;
}

// The cells with the frame around them, as far as no other block has that room.
tagRECT drawn_area(const CPage& page, const TAG_TABLE& table) {
  constexpr i32 REACH_DIVISOR = 6;  // of an inch, between text and frame
  tagSIZE dpi;
  GetImgDPI(page, IMAGE_PAGE_PARSE, dpi);
  // At 300 dpi this is 50 pixels.
  const i32 reach = dpi.cx / REACH_DIVISOR;
  tagRECT cells = NO_BOX;
  for (const TAG_TABLE::CELL& cell : table.cells) cells = united(cells, cell.box);
  tagRECT area = cells;
  for (int i = 0; i < page.LineCount(); ++i) {
    const RLINE& line = page.Line(i);
    // The added 1 turns the inclusive ends of a line into exclusive ones, so that even a thin rule
    // has an area.
    const tagRECT rule{line.x1, line.y1, line.x2 + 1, line.y2 + 1};
    // Each rule is measured against the cells, not against the growing area; otherwise one
    // accepted rule could draw in the next one further out.
    if (meet(rule, grown(cells, reach)) && is_side_of(rule, cells, reach)) area = united(area, rule);
  }
  // The tagged box limits how far rules may widen the area, but the cells are always kept, even
  // where they stick out of that box.
  return united(intersection(area, table.box), cells);
}

// Whether each text has a cell of its own.
bool parts_texts(const CTable& grid, const tagRECT& area, const std::vector<tagRECT>& cells) {
  std::set<int> taken;
  for (const tagRECT& cell : cells) {
    // Cell rectangles of a grid count from the corner of the table, so the centre of the text is
    // moved there as well.
    const i32 x = (cell.left + cell.right) / 2 - area.left, y = (cell.top + cell.bottom) / 2 - area.top;
    for (int i = 0; i < grid.GetCellNumber(); ++i) {
      tagRECT rect;
      grid.GetCellRect(i, rect);
      if (rect.left <= x && x < rect.right && rect.top <= y && y < rect.bottom) taken.insert(i);
    }
  }
  // Two texts in one cell add only one index, and a text outside the grid adds none, so three
  // texts with two in the same cell give 2 and fail.
  return taken.size() == cells.size();
}

bool is_cell_of(const CZone& zone, const TAG_TABLE& table) {
  return zone.zflags & ZONE_TABLE_CELL && zone.order == table.order;
}

// Next to its cells. The index, or null when the page refuses it.
std::optional<int> insert_table(const TAG_TABLE& table, CPage& page) {
  // Ends right behind the last cell zone of this table, or at 0 if the page has none.
  int index = page.OCRZoneCount();
  while (index > 0 && !is_cell_of(page.OCRZone(index - 1), table)) --index;
  CZone zone;
  zone.type = WT_TABLE;
  zone.module = ENGINE_MODULE;
  zone.zflags = ZONE_FROM_TAGS;
  zone.section = static_cast<u8>(table.section);
  zone.order = table.order;
  if (table.container && table.container->region) zone.user_zone = table.container->region->user_zone;
  const tagRECT area = drawn_area(page, table);
  zone.AddRect(area.left, area.top, area.right, area.bottom);
  if (!page.InsertOCRZone(index, zone)) return std::nullopt;
  // The insertion has moved the zones from this index on by one, so their letters must follow.
  // This comes after the check for refusal, when the zones really have moved.
  for (LETTER& letter : page.GetLetters().letters())
    if (letter.zone != NO_ZONE && letter.zone >= index) ++letter.zone;
  return index;
}

// The zones of its cells end in the table. Its own index may change by that.
int take_cells(const TAG_TABLE& table, CPage& page, int index) {
  // Backwards, so that a deletion does not move zones that are still to be visited. With cells at
  // 3, 4 and 5 and the table at 6, the index falls to 5, 4 and 3.
  for (int i = page.OCRZoneCount(); i-- > 0;) {
    if (!is_cell_of(page.OCRZone(i), table)) continue;
    for (LETTER& letter : page.GetLetters().letters())
      if (letter.zone == i) letter.zone = static_cast<u16>(index);
    delete_zone(page, i, ZONE_LETTERS::KEEP);
    index -= i < index;
  }
  return index;
}

}  // namespace

std::shared_ptr<CTable> grid_of_cells(const tagRECT& area, std::span<const tagRECT> cells) {
  std::vector<SPAN> heights, widths;
  for (const tagRECT& cell : cells)
    heights.push_back({cell.top, cell.bottom}), widths.push_back({cell.left, cell.right});
  // Rows come from the vertical extent of the cells, columns from the horizontal one.
  const std::vector<SPAN> rows = find_tracks(heights), columns = find_tracks(widths);
  const std::vector<i32> row_edges = edges_between(rows, area.top, area.bottom);
  const std::vector<i32> column_edges = edges_between(columns, area.left, area.right);

  std::vector<bool> taken(rows.size() * columns.size());
  std::vector<CELL_INFO> infos;
  // Takes a block of places only if all of them are free, so cells never overlap. A refused text
  // leaves its free places to the loop that fills the gaps.
  const auto add = [&](std::size_t row, std::size_t column, std::size_t row_end, std::size_t column_end) {
    for (std::size_t y = row; y < row_end; ++y)
      for (std::size_t x = column; x < column_end; ++x)
        if (taken[y * columns.size() + x]) return;
    for (std::size_t y = row; y < row_end; ++y)
      for (std::size_t x = column; x < column_end; ++x) taken[y * columns.size() + x] = true;
    infos.emplace_back().rect = {column_edges[column], row_edges[row], column_edges[column_end], row_edges[row_end]};
  };
  // The tracks that a span touches, as a half-open range: 60-160 over columns 0-40, 60-100 and
  // 120-160 gives 1 to 3.
  const auto range = [](const std::vector<SPAN>& tracks, const SPAN& span) {
    const auto overlaps = [&span](const SPAN& track) { return track.overlaps(span); };
    const auto first = std::ranges::find_if(tracks, overlaps);
    const auto end = std::find_if_not(first, tracks.end(), overlaps);
    return std::pair(static_cast<std::size_t>(first - tracks.begin()), static_cast<std::size_t>(end - tracks.begin()));
  };
  for (std::size_t i = 0; i < cells.size(); ++i) {
    const auto [row, row_end] = range(rows, heights[i]);
    const auto [column, column_end] = range(columns, widths[i]);
    add(row, column, row_end, column_end);
  }
  // This must follow the texts; single cells placed first would block every text that spans
  // several tracks.
  for (std::size_t row = 0; row < rows.size(); ++row)
    for (std::size_t column = 0; column < columns.size(); ++column) add(row, column, row + 1, column + 1);
  std::ranges::sort(infos, {}, [](const CELL_INFO& cell) { return std::pair(cell.rect.top, cell.rect.left); });
  return std::make_shared<CTable>(std::move(infos), row_edges, column_edges);
}

void add_tagged_tables(const TaggedPdfParse& parse, CPage& page) {
  for (const TAG_TABLE& table : parse.tables) {
    if (table.dropped || table.cells.empty()) continue;
    std::optional<int> index = insert_table(table, page);
    if (!index) continue;
    // Only the returned index is valid from here on, since the deleted cells stood before the
    // table.
    index = take_cells(table, page, *index);
    TableParse(page, false);
    std::vector<tagRECT> cells;
    for (const TAG_TABLE::CELL& cell : table.cells) cells.push_back(cell.box);
    // The reference is taken after all insertions and deletions for this table, as these may move
    // the zones in memory.
    CZone& zone = page.OCRZone(*index);
    if (!zone.table || !parts_texts(*zone.table, zone.rect, cells)) zone.table = grid_of_cells(zone.rect, cells);
  }
}

}  // namespace zenk
