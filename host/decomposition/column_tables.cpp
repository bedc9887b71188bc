// Tables without rules, told by their columns: blocks of text whose lines leave the same gaps.
#include <algorithm>
#include <utility>
#include <vector>

#include "host/decomposition/decomposition.h"

namespace zenk {

namespace {

constexpr u16 WORD_GAP = 32;

struct RowPiece {
  i32 from, to;
};

// A line of text, in pieces between wide gaps.
struct TextRow {
  i32 top, bottom;
  std::vector<RowPiece> pieces;

  bool has_columns() const { return pieces.size() > 1; }
  bool has_text_in(RowPiece gap) const {
    return std::ranges::any_of(pieces, [gap](RowPiece piece) { return piece.from < gap.to && piece.to > gap.from; });
  }
};

// Reading goes down the page: what stands above the line before belongs to text that lies otherwise.
std::vector<TextRow> text_rows(std::span<const LETTER> letters, i32& letter_size) {
  constexpr f64 WIDE_GAP = 1.3;  // of the letters' size
  std::vector<TextRow> rows;
  std::vector<i32> sizes;
  bool begins = true;
  for (const LETTER& letter : letters) {
    // One such letter drops the whole zone: without lines there are no gaps, and
    // FindNonGriddedTables passes on.
    if (letter.marks & MARK_DIRECTION) return {};
    if (letter.code != WORD_GAP) {
      const i32 left = letter.left, right = left + letter.width, top = letter.top, bottom = top + letter.height;
      sizes.push_back(letter.size);
      if (begins) rows.push_back({top, bottom, {}});
      begins = false;
      TextRow& row = rows.back();
      row.top = std::min(row.top, top), row.bottom = std::max(row.bottom, bottom);
      // Letters of size 20 start a new piece after more than 26 pixels. The gap is measured from
      // the farthest right end so far, so a letter that lies over the one before only extends the
      // piece.
      if (row.pieces.empty() || left - row.pieces.back().to > WIDE_GAP * letter.size)
        row.pieces.push_back({left, right});
      else
        row.pieces.back().to = std::max(row.pieces.back().to, right);
    }
    // Outside the condition above, since the mark may sit on a word gap. The flag stays up until a
    // real letter opens the row, so no row is without a piece.
    begins |= (letter.marks & MARK_LINE_END) != 0;
  }
  if (sizes.empty()) return {};
  // The median, so that a few headline letters do not raise the least width of a gap.
  const auto middle = sizes.begin() + std::ssize(sizes) / 2;
  std::ranges::nth_element(sizes, middle);
  letter_size = *middle;
  return rows;
}

// Where hardly any line with columns has text, and many have some on both sides.
std::vector<RowPiece> gaps_between_columns(const std::vector<TextRow>& rows, i32 letter_size) {
  constexpr std::ptrdiff_t LEAST_ROWS = 3, FEW = 10, MANY = 2;  // one in so many
  std::vector<std::pair<i32, i32>> steps;                       // where a piece begins, +1, and ends, -1
  std::ptrdiff_t with_columns = 0;
  for (const TextRow& row : rows) {
    if (!row.has_columns()) continue;
    ++with_columns;
    for (const RowPiece& piece : row.pieces) steps.insert(steps.end(), {{piece.from, 1}, {piece.to, -1}});
  }
  // Ten lines need five with columns, and three is the least for a short text.
  if (with_columns < LEAST_ROWS || MANY * with_columns < std::ssize(rows)) return {};
  std::ranges::sort(steps);
  std::vector<RowPiece> gaps;
  std::ptrdiff_t covered = 0;
  // Sweeps across the page; `covered` is the number of lines with text between this step and the
  // next. With 25 lines that have columns two may reach into a gap, with fewer than ten none.
  // Steps at the same place are all added before the stretch after them is judged.
  for (std::size_t i = 0; i + 1 < steps.size(); ++i) {
    covered += steps[i].second;
    if (covered > with_columns / FEW || steps[i + 1].first == steps[i].first) continue;
    if (!gaps.empty() && gaps.back().to == steps[i].first)
      gaps.back().to = steps[i + 1].first;
    else
      gaps.push_back({steps[i].first, steps[i + 1].first});
  }
  std::erase_if(gaps, [&](RowPiece gap) {
    // Ragged right ends leave sparsely covered stretches, too; a gap counts only where lines have
    // text on both its sides.
    const auto parts_columns = [gap](const TextRow& row) {
      return row.has_columns() && row.pieces.front().to <= gap.to && row.pieces.back().from >= gap.from;
    };
    const std::ptrdiff_t parted = std::ranges::count_if(rows, parts_columns);
    return gap.to - gap.from < letter_size || parted < LEAST_ROWS || MANY * parted < with_columns;
  });
  return gaps;
}

// Numbers or labels beside text that fills its lines are a list.
bool is_list(const std::vector<TextRow>& rows, const std::vector<RowPiece>& gaps) {
  constexpr i32 MOST_OF_LINE = 70;  // percent
  if (gaps.size() != 1) return false;
  i32 left = rows.front().pieces.front().from, right = left;
  for (const TextRow& row : rows)
    left = std::min(left, row.pieces.front().from), right = std::max(right, row.pieces.back().to);
  const auto is_filled = [&](const TextRow& row) {
    const RowPiece& last = row.pieces.back();
    return last.from >= gaps.front().from && 100 * (last.to - last.from) >= MOST_OF_LINE * (right - left);
  };
  // Of nine lines three filled ones are enough; in a text 1000 pixels wide, a last piece of 700
  // fills its line.
  return 3 * std::ranges::count_if(rows, is_filled) >= std::ssize(rows);
}

// A cell for each line in each column. Text that reaches over a gap has one for both sides.
std::shared_ptr<CTable> table_of_columns(const std::vector<TextRow>& rows, const std::vector<RowPiece>& gaps,
                                         const tagRECT& zone) {
  std::vector<i32> row_edges{0}, column_edges{0};
  // An edge runs midway between two lines: bottom 120 and top 130 in a zone from 100 give 25.
  // Lines that overlap still get a row one pixel high, which keeps these edges rising.
  for (std::size_t i = 1; i < rows.size(); ++i)
    row_edges.push_back(std::max((rows[i - 1].bottom + rows[i].top) / 2 - zone.top, row_edges.back() + 1));
  for (const RowPiece& gap : gaps) column_edges.push_back((gap.from + gap.to) / 2 - zone.left);
  row_edges.push_back(zone.height()), column_edges.push_back(zone.width());
  // Text may reach beyond its zone, which can put an edge past the zone's own end; then there is
  // no table.
  if (!std::ranges::is_sorted(row_edges) || !std::ranges::is_sorted(column_edges)) return nullptr;
  std::vector<CELL_INFO> cells;
  for (std::size_t y = 0; y < rows.size(); ++y)
    for (std::size_t x = 0; x <= gaps.size(); ++x) {
      CELL_INFO& cell = cells.emplace_back();
      cell.rect = {column_edges[x], row_edges[y], column_edges[x + 1], row_edges[y + 1]};
      // Moves x itself, so the next cell begins after the merged ones: with text in the first of
      // two gaps, the first cell ends at edge 2 and the next runs from edge 2 to 3.
      for (; x < gaps.size() && rows[y].has_text_in(gaps[x]); ++x) cell.rect.right = column_edges[x + 2];
    }
  return std::make_shared<CTable>(std::move(cells), std::move(row_edges), std::move(column_edges));
}

bool stands_alone(const CPage& page, int index) {
  const CZone& zone = page.OCRZone(index);
  for (int i = 0; i < page.OCRZoneCount(); ++i) {
    const tagRECT& other = page.OCRZone(i).rect;
    if (i != index && other.left < zone.rect.right && other.right > zone.rect.left && other.top < zone.rect.bottom &&
        other.bottom > zone.rect.top)
      return false;
  }
  return true;
}

}  // namespace

// Takes each run of letters with the same zone index as one text, so a zone's letters must stand
// together. The lines give the gaps, the gaps the grid; the zone changes its type only once a
// table was made.
RECERR FindNonGriddedTables(CPage& page, u32 /*descriptor*/) {
  const std::vector<LETTER>& letters = page.GetLetters().letters();
  for (auto first = letters.begin(); first != letters.end();) {
    const u16 index = first->zone;
    const auto end = std::find_if(first, letters.end(), [index](const LETTER& letter) { return letter.zone != index; });
    const std::span<const LETTER> text(first, end);
    // Moved on before the checks, since each `continue` relies on it to reach the next run.
    first = end;
    if (index >= page.OCRZoneCount() || page.OCRZone(index).type != WT_FLOW || !stands_alone(page, index)) continue;
    i32 letter_size = 0;
    const std::vector<TextRow> rows = text_rows(text, letter_size);
    const std::vector<RowPiece> gaps = gaps_between_columns(rows, letter_size);
    if (gaps.empty() || is_list(rows, gaps)) continue;
    CZone& zone = page.OCRZone(index);
    if (std::shared_ptr<CTable> table = table_of_columns(rows, gaps, zone.rect))
      zone.type = WT_TABLE, zone.table = table;
  }
  return ERR_OK;
}

}  // namespace zenk
