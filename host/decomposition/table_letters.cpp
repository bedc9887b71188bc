// Letters of table zones, sorted into the cells that they stand in.
#include <algorithm>
#include <cstdlib>

#include "host/decomposition/decomposition.h"
#include "host/page/recognition.h"

namespace zenk {

namespace {

constexpr u16 SPACE = 32;
constexpr u16 ENDS_IN_CELL = MARK_LINE_END | MARK_WORD_END;

// Cells by places, which are relative to the zone's corner.
class CellFinder {
 public:
  // A merged cell fills each field of the grid that its rectangle covers. Right and bottom are
  // taken as exclusive, hence the - 1: a cell ending on an edge would otherwise spill into the
  // next field. Where cells overlap, the later one wins.
  explicit CellFinder(const CTable& table) : table_(table) {
    // Counts as one row even with fewer than two edges, so the grid has at least one field and
    // find() has something to read.
    const std::size_t rows = std::max<std::size_t>(table.row_edges().size(), 2) - 1;
    cells_.assign(rows * columns(), -1);
    for (int i = 0; i < table.GetCellNumber(); ++i) {
      tagRECT rect;
      table.GetCellRect(i, rect);
      for (std::size_t y = place(table.row_edges(), rect.top); y <= place(table.row_edges(), rect.bottom - 1); ++y)
        for (std::size_t x = place(table.column_edges(), rect.left); x <= place(table.column_edges(), rect.right - 1);
             ++x)
          cells_[y * columns() + x] = i;
    }
  }

  int find(i32 x, i32 y) const {
    const int cell = cells_[place(table_.row_edges(), y) * columns() + place(table_.column_edges(), x)];
    return cell >= 0 ? cell : nearest(x, y);
  }

 private:
  std::size_t columns() const { return std::max<std::size_t>(table_.column_edges().size(), 2) - 1; }

  // Between which two edges a value lies, or the nearest two.
  static std::size_t place(const std::vector<i32>& edges, i32 value) {
    if (edges.size() < 3) return 0;
    // Only inner edges are searched, which clamps values from outside. With edges 0, 100, 200,
    // 300, a value of 100 gives 1, -5 gives 0 and 500 gives 2.
    return static_cast<std::size_t>(std::upper_bound(edges.begin() + 1, edges.end() - 1, value) - edges.begin()) - 1;
  }
  int nearest(i32 x, i32 y) const {
    const auto distance = [x, y](const tagRECT& r) {
      return std::max({r.left - x, x - r.right, 0}) + std::max({r.top - y, y - r.bottom, 0});
    };
    // Needs a table with at least one cell, which SortLettersByCells() checks. Of cells equally
    // near, the lowest index stays.
    int best = 0;
    tagRECT rect, best_rect;
    table_.GetCellRect(0, best_rect);
    for (int i = 1; i < table_.GetCellNumber(); ++i)
      if (table_.GetCellRect(i, rect) && distance(rect) < distance(best_rect)) best = i, best_rect = rect;
    return best;
  }

  const CTable& table_;
  std::vector<int> cells_;  // row by row; -1 where no cell is
};

// Commas hang below the rule that their line stands on: the line tells the row better than the letter does.
i32 place_in_column(const LETTER& letter) {
  const bool line_is_known = letter.size > 0 && !(letter.marks & MARK_DIRECTION);
  // For a comma with baseline 100, size 20, top 96 and height 10 this gives 90, while its own
  // middle, 101, would fall below a rule at 100.
  return line_is_known ? letter.baseline - letter.size / 2 : letter.top + letter.height / 2;
}

bool is_gap(const LETTER& letter) { return letter.code == SPACE && letter.leader_kind == 0; }

// One zone's letters. A line of text may run through several cells; it then ends in each, and the gaps between them go.
void sort_letters(std::vector<LETTER>& letters, const CZone& zone) {
  const CTable& table = *zone.table;
  const CellFinder cells(table);
  std::vector<LETTER> sorted;
  for (const LETTER& letter : letters) {
    // A gap stays with the letter before it, wherever it lies itself, so it never starts a new
    // cell. Only a gap at the very beginning is looked up by place.
    if (is_gap(letter) && !sorted.empty()) {
      sorted.push_back(letter);
      sorted.back().cell = sorted[sorted.size() - 2].cell;
      continue;
    }
    const u32 cell = static_cast<u32>(
        cells.find(letter.left + letter.width / 2 - zone.rect.left, place_in_column(letter) - zone.rect.top));
    if (!sorted.empty() && sorted.back().cell != cell) {
      u32 marks = 0;
      // The end marks of dropped gaps move to the last letter kept. The first element is never
      // popped, so back() stays valid.
      for (; sorted.size() > 1 && is_gap(sorted.back()); sorted.pop_back()) marks |= sorted.back().marks & MARK_ENDS;
      sorted.back().marks = static_cast<u16>(sorted.back().marks | marks | ENDS_IN_CELL);
    }
    sorted.push_back(letter);
    sorted.back().cell = cell;
  }
  // Has to be stable: letters of one cell keep their reading order, also when several lines return
  // to that cell.
  std::ranges::stable_sort(sorted, {}, &LETTER::cell);

  const auto row_of = [&table](const LETTER& letter) {
    tagRECT rect;
    table.GetCellRect(static_cast<int>(letter.cell), rect);
    return rect.top;
  };
  for (std::size_t i = 0; i < sorted.size(); ++i) {
    const bool is_last = i + 1 == sorted.size();
    // Old cell and row ends are cleared first, since sorting may have given a letter another
    // neighbour.
    u32 marks = sorted[i].marks & ~(MARK_CELL_END | MARK_ROW_END);
    if (is_last || sorted[i + 1].cell != sorted[i].cell) marks |= MARK_CELL_END | ENDS_IN_CELL;
    if (is_last || row_of(sorted[i + 1]) != row_of(sorted[i])) marks |= MARK_ROW_END;
    sorted[i].marks = static_cast<u16>(marks);
  }
  letters = std::move(sorted);
}

}  // namespace

RECERR SortLettersByCells(CPage& page) {
  const std::vector<LETTER>& before = page.GetLetters().letters();
  std::vector<LETTER> all;
  all.reserve(before.size());
  bool has_tables = false;
  // Takes one run of letters with the same zone at a time; those outside usable tables are copied
  // unchanged.
  for (auto first = before.begin(); first != before.end();) {
    const auto end =
        std::find_if(first, before.end(), [zone = first->zone](const LETTER& l) { return l.zone != zone; });
    std::vector<LETTER> letters(first, end);
    if (first->zone < page.OCRZoneCount()) {
      const CZone& zone = page.OCRZone(first->zone);
      if (zone.type == WT_TABLE && zone.table && zone.table->GetCellNumber() > 0) {
        sort_letters(letters, zone);
        has_tables = true;
      }
    }
    all.insert(all.end(), letters.begin(), letters.end());
    first = end;
  }
  if (!has_tables) return ERR_OK;
  // `before` refers to the page's own letters, so they are replaced only after the loop has
  // finished reading them.
  page.GetLetters().Attach(std::move(all));
  SetMakeUpEOFFlags(page);
  return ERR_OK;
}

}  // namespace zenk
