#include "Engine/blocking/tidy/index_columns.h"

#include <algorithm>
#include <set>
#include <span>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "Core/ocrclass/records/clump.h"
#include "Core/ocrclass/records/text_line.h"
#include "host/text/characters.h"

namespace zenk {

namespace {

constexpr std::ptrdiff_t LEAST_ENTRIES = 8;  // in a column

struct COLUMN {
  i32 from = 0, to = 0;  // x
  REGION_LIST texts = {};
  std::vector<const LINE_REC*> entries = {};  // from top to bottom
};

// Where lines stand. A few may reach over a gap: headings and the number of the page. Narrower gaps are spaces.
std::vector<COLUMN> find_columns(const std::vector<const LINE_REC*>& lines, i32 least_gap) {
  constexpr std::ptrdiff_t FEW = 25;  // one in so many
  I2BOX bounds;
  for (const LINE_REC* line : lines) bounds |= line->box;
  std::vector<i32> change(static_cast<std::size_t>(bounds.width()) + 1);  // of how many stand there
  for (const LINE_REC* line : lines) ++change[line->box.x0 - bounds.x0], --change[line->box.x1 - bounds.x0];
  std::vector<COLUMN> columns;
  std::ptrdiff_t count = 0;
  for (i32 x = bounds.x0; x <= bounds.x1; ++x) {
    const bool was_in_column = count * FEW > std::ssize(lines);
    count += change[x - bounds.x0];
    const bool is_in_column = count * FEW > std::ssize(lines);
    if (is_in_column && !was_in_column && (columns.empty() || x - columns.back().to >= least_gap))
      columns.push_back({x, x});
    if (!is_in_column && was_in_column) columns.back().to = x;
  }
  return columns;
}

i32 typical_height(const std::vector<const LINE_REC*>& lines) {
  std::vector<i32> heights;
  for (const LINE_REC* line : lines) heights.push_back(line->box.height());
  const auto middle = heights.begin() + std::ssize(heights) / 2;
  std::ranges::nth_element(heights, middle);
  return *middle;
}

// Those at the left edge: what is indented belongs to the entry above.
void keep_entries(COLUMN& column) {
  std::vector<i32> lefts;
  for (const LINE_REC* line : column.entries) lefts.push_back(line->box.x0);
  const auto quarter = lefts.begin() + std::ssize(lefts) / 4;
  std::ranges::nth_element(lefts, quarter);
  std::erase_if(column.entries,
                [edge = *quarter](const LINE_REC* line) { return line->box.x0 - edge > line->box.height() / 2; });
  std::ranges::stable_sort(column.entries, {}, [](const LINE_REC* line) { return line->box.y0; });
}

// The first letters of an entry, small ones.
std::u16string begin_of(const LINE_REC& line, const LETTER_GLIMPSE& glimpse) {
  constexpr std::size_t LETTERS = 5;
  std::u16string begin;
  const DLIST<CLUMP>& clumps = blocking_of(line).clumps;
  for (CLUMP* clump : clumps) {
    if (begin.size() == LETTERS) break;
    const u16 code = glimpse(*clump, clumps, *line.region);
    if (!ChrUIsAlpha(code)) break;
    begin += static_cast<char16_t>(ChrUConv2Lower(code));
  }
  return begin;
}

// Telephone numbers and the like, which belong to the names before them.
void join_numbers(std::vector<COLUMN>& columns, const LETTER_GLIMPSE& glimpse) {
  constexpr std::size_t ENOUGH = 16;  // entries
  for (std::size_t i = columns.size(); i-- > 1;) {
    const std::span<const LINE_REC* const> entries(columns[i].entries);
    const auto some = entries.first(std::min(ENOUGH, entries.size()));
    const auto has_word = [&glimpse](const LINE_REC* line) { return begin_of(*line, glimpse).size() > 2; };
    if (some.empty() || 4 * std::ranges::count_if(some, has_word) > std::ssize(some)) continue;
    REGION_LIST& texts = columns[i - 1].texts;
    texts.insert(texts.end(), columns[i].texts.begin(), columns[i].texts.end());
    columns.erase(columns.begin() + static_cast<std::ptrdiff_t>(i));
  }
}

using BEGINS = std::vector<std::u16string>;

// As one follows the other in a dictionary. Letters that touch are misread, so some may stand out of the row: the
// longest one that can be made of the others tells. By chance that has hardly half of them, of few entries some more.
bool are_in_order(const BEGINS& begins) {
  constexpr std::size_t MANY = 14;
  BEGINS row;  // the least last one of each length
  for (const std::u16string& begin : begins) {
    const auto next = std::ranges::upper_bound(row, begin);
    if (next == row.end())
      row.push_back(begin);
    else
      *next = begin;
  }
  const std::set<std::u16string_view> different(begins.begin(), begins.end());  // from a column of units
  const std::size_t least = begins.size() < MANY ? 3 * begins.size() / 4 : 3 * begins.size() / 5;
  // Many people have one name.
  const bool are_sorted = 8 * row.size() >= 7 * begins.size();
  const bool are_different = are_sorted ? 4 * different.size() >= begins.size() : 2 * different.size() > begins.size();
  return row.size() >= least && are_different;
}

// Whether the entries of both columns are in one order. Abbreviations and what they mean are in order, too, but begin
// with the same letters.
bool goes_on(const COLUMN& left, const COLUMN& right, const LETTER_GLIMPSE& glimpse) {
  constexpr std::ptrdiff_t ENOUGH = 16, AT_EDGE = 3;  // entries
  const auto begins_of = [&glimpse](std::span<const LINE_REC* const> entries) {
    BEGINS begins;
    for (const LINE_REC* entry : entries)
      if (std::u16string begin = begin_of(*entry, glimpse); !begin.empty()) begins.push_back(std::move(begin));
    return begins;
  };
  const std::span<const LINE_REC*const> upper(left.entries), lower(right.entries);
  const BEGINS last = begins_of(upper.last(std::min<std::size_t>(ENOUGH, upper.size())));
  if (std::ssize(last) < LEAST_ENTRIES || !are_in_order(last)) return false;
  const BEGINS next = begins_of(lower.first(std::min<std::size_t>(ENOUGH, lower.size())));
  if (std::ssize(next) < LEAST_ENTRIES || !are_in_order(next)) return false;
  std::ptrdiff_t in_order = 0;
  for (auto before = last.end() - AT_EDGE; before != last.end(); ++before)
    in_order +=
        std::count_if(next.begin(), next.begin() + AT_EDGE, [&](const auto& begin) { return *before <= begin; });
  return 2 * in_order > AT_EDGE * AT_EDGE;
}

}  // namespace

std::vector<REGION_LIST> find_index_columns(const REGION_LIST& texts, const LETTER_GLIMPSE& glimpse) {
  if (!glimpse) return {};
  std::vector<const LINE_REC*> lines;
  for (const POLY_REGN* text : texts) lines.insert(lines.end(), text->lines.begin(), text->lines.end());
  if (std::ssize(lines) < 2 * LEAST_ENTRIES) return {};
  const i32 line_height = typical_height(lines);
  std::vector<COLUMN> columns = find_columns(lines, line_height);
  for (POLY_REGN* text : texts) {
    if (text->lines.empty()) continue;
    const auto holds_text = [&](const COLUMN& column) {
      return 2 * (std::min<i32>(column.to, text->box.x1) - std::max<i32>(column.from, text->box.x0)) > line_height;
    };
    auto column = std::ranges::find_if(columns, holds_text);
    if (column != columns.end() && std::any_of(column + 1, columns.end(), holds_text)) continue;
    if (column == columns.end()) {  // the last number of a long entry
      const auto next =
          std::ranges::find_if(columns, [text](const COLUMN& other) { return other.from > text->box.x0; });
      if (next == columns.begin()) continue;
      column = next - 1;
    }
    column->texts.push_back(text);
    column->entries.insert(column->entries.end(), text->lines.begin(), text->lines.end());
  }
  for (COLUMN& column : columns)
    if (!column.entries.empty()) keep_entries(column);
  join_numbers(columns, glimpse);
  std::erase_if(columns, [](const COLUMN& column) { return std::ssize(column.entries) < LEAST_ENTRIES; });
  std::vector<REGION_LIST> found;
  bool is_followed = false;
  for (std::size_t i = 0; i < columns.size(); ++i) {
    const bool follows = is_followed;
    is_followed = i + 1 < columns.size() && goes_on(columns[i], columns[i + 1], glimpse);
    if (follows || is_followed) found.push_back(std::move(columns[i].texts));
  }
  return found;
}

}  // namespace zenk
