#include "Engine/blocking/tidy/hanging_terms.h"

#include <algorithm>
#include <map>
#include <set>
#include <vector>

#include "Core/ocrclass/records/engine_state.h"
#include "Engine/blocking/tidy/text_blocks.h"
#include "host/base/merging_sets.h"

namespace zenk {

namespace {

constexpr i32 LONGEST_TERM = 20;  // letters
constexpr i32 REACH = 30;         // from a term to its paragraph, in heights of capitals

// Texts with all that stands level beside them.
struct TERM_LIST {
  std::vector<i32> texts = {};
  std::map<i32, std::set<std::size_t>> level_rows = {};  // of the texts on the right: those with a term
  bool has_short_terms = true;
};

// A line of the paragraphs. Page parse may have found it as several rows.
struct PARAGRAPH_LINE {
  I2BOX box;
  i32 letters = 0, first_word = 0, space = 0;
  bool has_term = false;
};

std::vector<PARAGRAPH_LINE> lines_of(const TextBlocks& blocks, const TERM_LIST& list) {
  std::vector<PARAGRAPH_LINE> rows, lines;
  for (const auto& [text, level] : list.level_rows)
    for (std::size_t i = 0; i < blocks.rows(text).size(); ++i) {
      const TEXT_ROW& row = blocks.rows(text)[i];
      rows.push_back({row.box, row.letters, first_word_width(row), row.capitals / 2, level.contains(i)});
    }
  std::ranges::stable_sort(rows, {}, [](const PARAGRAPH_LINE& row) { return row.box.y0 + row.box.y1; });
  for (const PARAGRAPH_LINE& row : rows) {
    if (lines.empty() || 2 * lines.back().box.v_overlap(row.box) < row.box.height()) {
      lines.push_back(row);
      continue;
    }
    PARAGRAPH_LINE& line = lines.back();
    if (row.box.x0 < line.box.x0) line.first_word = row.first_word;
    line.box |= row.box, line.letters += row.letters, line.has_term |= row.has_term;
  }
  return lines;
}

// Whether paragraphs begin where terms stand, and most other lines go on with one: the line above a paragraph has room
// for its first word. Where it happens to be full, a term that stands alone tells nothing, but a note of several lines
// does.
bool are_terms(const std::vector<PARAGRAPH_LINE>& lines) {
  constexpr i32 LEAST_TERMS = 3, LONG_LINE = 25;  // letters
  i32 terms = 0, begun = 0, doubtful = 0, within = 0, without_term = 0, continuations = 0, longest = 0, edge = 0;
  for (const PARAGRAPH_LINE& line : lines) {
    terms += line.has_term;
    edge = std::max<i32>(edge, line.box.x1), longest = std::max(longest, line.letters);
  }
  for (std::size_t i = 1; i < lines.size(); ++i) {
    const PARAGRAPH_LINE &above = lines[i - 1], &line = lines[i];
    const bool begins = above.box.x1 + line.space + line.first_word < edge;
    const bool stands_alone = !above.has_term && (i + 1 == lines.size() || !lines[i + 1].has_term);
    if (!line.has_term)
      ++(begins ? without_term : continuations);
    else
      ++(begins ? begun : stands_alone ? doubtful : within);
  }
  return longest >= LONG_LINE && terms >= LEAST_TERMS && begun > 0 && begun >= doubtful + 2 * within &&
         continuations > without_term;
}

// Paragraphs that follow each other belong to one list.
void join_column(const TextBlocks& blocks, const std::set<i32>& paragraphs, MERGING_SETS& sets) {
  std::map<i32, i32> last;  // text of each left edge
  for (const i32 text : blocks.from_top()) {
    if (!paragraphs.contains(text)) continue;
    const I2BOX& box = blocks.region(text)->box;
    const i32 capitals = blocks.rows(text).front().capitals;
    const auto above = last.lower_bound(box.x0 - capitals);
    if (above != last.end() && above->first <= box.x0 + capitals) {
      const I2BOX& upper = blocks.region(above->second)->box;
      if (box.y0 - upper.y1 < 2 * capitals && blocks.have_one_parent(text, above->second))
        sets.merge(text, above->second);
      last.erase(above);
    }
    last[box.x0] = text;
  }
}

}  // namespace

void join_hanging_terms(TextBlocks& blocks) {
  MERGING_SETS sets(blocks.size());
  std::map<i32, TERM_LIST> beside;  // by the text on the left
  std::set<i32> paragraphs;
  for (const i32 left : blocks.from_top()) {
    if (engine_state().cancelled()) return;
    const std::vector<TEXT_ROW>& rows = blocks.rows(left);
    TERM_LIST list;
    for (const TEXT_ROW& row : rows) {
      list.has_short_terms &= row.letters <= LONGEST_TERM;
      const TextBlocks::Place place = blocks.right_of(left, row, REACH * row.capitals);
      if (!place.found() || !blocks.have_one_parent(left, place.text)) continue;
      const TEXT_ROW& right = blocks.row(place);
      list.has_short_terms &=
          are_level(row, right) && !blocks.rules().any_upright({row.box.x1, row.box.y0, right.box.x0, row.box.y1});
      list.level_rows[place.text].insert(place.row);
    }
    for (const auto& [right, level] : list.level_rows) sets.merge(left, right), paragraphs.insert(right);
    if (!list.level_rows.empty()) beside.emplace(left, std::move(list));
  }
  join_column(blocks, paragraphs, sets);
  std::map<i32, TERM_LIST> lists;  // by set
  for (const i32 text : blocks.from_top()) {
    TERM_LIST& list = lists[sets.find(text)];
    list.texts.push_back(text);
    const auto found = beside.find(text);
    if (found == beside.end()) continue;
    list.has_short_terms &= found->second.has_short_terms;
    for (auto& [right, level] : found->second.level_rows) {
      list.level_rows[right].insert(level.begin(), level.end());
      list.has_short_terms &= !beside.contains(right);  // a table has more columns
    }
  }
  for (const auto& [set, list] : lists) {
    if (engine_state().cancelled()) return;
    if (list.texts.size() > 1 && list.has_short_terms && are_terms(lines_of(blocks, list)))
      blocks.join_beside(list.texts);
  }
}

}  // namespace zenk
