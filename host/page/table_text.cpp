/*
 * Cuts a table row into its lines, then sorts them by baseline to find which stand side by side,
 * and by cell to put those from left to right. The spans in the result point into the caller's
 * letters, which must outlive them.
 */
#include "host/page/table_text.h"

#include <algorithm>

#include "host/text/characters.h"

namespace zenk {

namespace {

struct ENTRY {
  std::span<const LETTER> letters;
  std::size_t cell;
  i32 baseline, height;
};

std::vector<ENTRY> entries_of(std::span<const LETTER> row) {
  std::vector<ENTRY> entries;
  std::size_t cell = 0;
  for (std::size_t begin = 0, i = 0; i < row.size(); ++i) {
    if (row[i].marks & (MARK_LINE_END | MARK_CELL_END) || i + 1 == row.size()) {
      entries.push_back({row.subspan(begin, i + 1 - begin), cell, row[begin].baseline, row[begin].size});
      begin = i + 1;
    }
    // Counted after the entry is stored, so that the line with the cell's end still belongs to
    // that cell.
    cell += (row[i].marks & MARK_CELL_END) != 0;
  }
  return entries;
}

bool is_figure(const ENTRY& entry) {
  return std::ranges::any_of(entry.letters, [](const LETTER& letter) { return ChrUIsDigit(letter.code); });
}

}  // namespace

std::vector<std::vector<std::span<const LETTER>>> rows_of_entries(std::span<const LETTER> row) {
  std::vector<ENTRY> entries = entries_of(row);
  if (entries.empty()) return {};
  std::vector<std::size_t> lines(entries.back().cell + 1), figures = lines;
  for (const ENTRY& entry : entries) ++lines[entry.cell], figures[entry.cell] += is_figure(entry);
  // Sentences that fill several lines are read to their end.
  constexpr std::size_t LEAST_LINES = 3;
  bool has_figures = false;
  // A column of figures has at least three lines, with a digit in each.
  for (std::size_t i = 0; i < lines.size(); ++i) has_figures |= figures[i] >= LEAST_LINES && figures[i] == lines[i];
  const std::size_t most_lines = *std::ranges::max_element(lines);
  // Cells of one line each need no figures.
  if (lines.size() < 2 || (most_lines > 1 && !has_figures)) return {};

  std::ranges::stable_sort(entries, {}, &ENTRY::baseline);
  std::vector<std::vector<ENTRY>> rows;
  for (const ENTRY& entry : entries) {
    // Measured from the row's first entry, so that small steps can't add up: at height 20,
    // baselines 100 and 110 share a row, and 111 starts another.
    const bool is_beside =
        !rows.empty() && (most_lines == 1 || entry.baseline - rows.back().front().baseline <= entry.height / 2);
    if (!is_beside) rows.emplace_back();
    rows.back().push_back(entry);
  }
  // Entries stand side by side, so that the longest column has about as many lines as there are rows.
  if (most_lines > 1 && 4 * rows.size() > 5 * most_lines) return {};
  std::vector<std::vector<std::span<const LETTER>>> result;
  for (std::vector<ENTRY>& beside : rows) {
    std::ranges::stable_sort(beside, {}, &ENTRY::cell);
    result.emplace_back();
    for (const ENTRY& entry : beside) result.back().push_back(entry.letters);
  }
  return result;
}

}  // namespace zenk
