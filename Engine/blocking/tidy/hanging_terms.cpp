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

// The row above would have had room for the first word of this one.
bool begins_paragraph(const std::vector<TEXT_ROW>& rows, std::size_t row) {
  i32 edge = 0;
  for (const TEXT_ROW& other : rows) edge = std::max<i32>(edge, other.box.x1);
  const TEXT_ROW& above = rows[row - 1];
  return above.box.x1 + above.capitals / 2 + first_word_width(rows[row]) < edge;
}

// Whether paragraphs begin where terms stand, and most other lines go on with one.
bool are_terms(const TextBlocks& blocks, const TERM_LIST& list) {
  constexpr i32 LEAST_TERMS = 2, LONG_LINE = 40;  // letters
  i32 begun = 0, within = 0, without_term = 0, continuations = 0, longest = 0;
  for (const auto& [text, level] : list.level_rows) {
    const std::vector<TEXT_ROW>& rows = blocks.rows(text);
    longest = std::max(longest, rows.front().letters);
    for (std::size_t row = 1; row < rows.size(); ++row) {
      longest = std::max(longest, rows[row].letters);
      const bool begins = begins_paragraph(rows, row);
      if (level.contains(row))
        ++(begins ? begun : within);
      else
        ++(begins ? without_term : continuations);
    }
  }
  return longest >= LONG_LINE && begun >= LEAST_TERMS && begun >= 2 * within && continuations > without_term;
}

}  // namespace

void join_hanging_terms(TextBlocks& blocks) {
  MERGING_SETS sets(blocks.size());
  std::map<i32, TERM_LIST> beside;  // by the text on the left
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
    for (const auto& [right, level] : list.level_rows) sets.merge(left, right);
    if (!list.level_rows.empty()) beside.emplace(left, std::move(list));
  }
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
    if (list.texts.size() > 1 && list.has_short_terms && are_terms(blocks, list)) blocks.join_beside(list.texts);
  }
}

}  // namespace zenk
