#include "Engine/blocking/tidy/column_joins.h"

#include <algorithm>
#include <cstdlib>
#include <map>
#include <utility>
#include <vector>

#include "Core/ocrclass/records/clump.h"
#include "Core/ocrclass/records/engine_state.h"
#include "Engine/blocking/tidy/text_blocks.h"
#include "host/base/merging_sets.h"

namespace zenk {

namespace {

constexpr i32 ANYWHERE = 32767;  // pixels, as far as a page goes: the columns between may be empty

// How the rows of a text meet those of another on its right.
struct MEETING {
  i32 agreeing = 0, others = 0;
  i32 running = 0;  // of running text, with or without numbers of lines beside it
  bool is_wide_apart = false;
};

// Joins the texts of each set that passes a test.
template <class TEST>
void join_sets(TextBlocks& blocks, MERGING_SETS& sets, TEST&& test) {
  std::map<i32, std::vector<i32>> members;
  for (const i32 i : blocks.from_top()) members[sets.find(i)].push_back(i);
  for (const auto& [set, texts] : members) {
    if (engine_state().cancelled()) return;
    if (texts.size() > 1 && test(texts)) blocks.join_beside(texts);
  }
}

i32 widest_space(const TEXT_ROW& row) {
  i32 widest = 0, right = row.clumps.front()->box.x1;
  for (const CLUMP* clump : row.clumps) {
    widest = std::max(widest, clump->box.x0 - right);
    right = std::max<i32>(right, clump->box.x1);
  }
  return widest;
}

// Not the entries of a table, which stand apart.
bool is_running_text(const TEXT_ROW& row) {
  constexpr i32 LEAST_WORDS = 4;
  return count_entries(row) == 1 && count_words(row) >= LEAST_WORDS;
}

// --- Labels ---

bool may_be_labels(const TextBlocks& blocks, i32 i) {
  constexpr i32 MOST_LETTERS = 6;
  return 3 * blocks.region(i)->box.width() <= blocks.dpi() &&
         std::ssize(blocks.rows(i)) == blocks.region(i)->lines.size() &&
         std::ranges::all_of(blocks.rows(i), [](const TEXT_ROW& row) { return row.letters <= MOST_LETTERS; });
}

// The first line on the right, when the label lies in its height and belongs to its text by their widths.
TextBlocks::Place find_labelled_line(const TextBlocks& blocks, i32 label, const TEXT_ROW& row) {
  constexpr i32 REACH = 8;  // widths of the label
  const TextBlocks::Place place = blocks.right_of(label, row, std::min(REACH * row.box.width(), blocks.dpi()));
  if (!place.found() || !blocks.have_one_parent(label, place.text)) return {};
  const TEXT_ROW& line = blocks.row(place);
  const i32 slack = row.box.height() / 3;
  const bool is_level = line.box.y0 - slack <= row.box.y0 && row.box.y1 <= line.box.y1 + slack;
  if (!is_level || 2 * blocks.region(place.text)->box.width() < 3 * row.box.width()) return {};
  if (blocks.follows_text(label, row, 5 * (line.box.x0 - row.box.x1) / 6)) return {};  // the last word of a row
  return blocks.rules().any_upright({row.box.x1, row.box.y0, line.box.x0, row.box.y1}) ? TextBlocks::Place() : place;
}

// --- Letters wide apart ---

bool is_single_letter(const TEXT_ROW& row) { return row.letters == 1 && 2 * row.box.width() <= 3 * row.capitals; }

// --- Tables ---

// As many entries as words.
bool has_single_words(const TEXT_ROW& row) {
  constexpr i32 LONGEST = 14;  // letters
  const i32 entries = count_entries(row);
  return count_words(row) == entries && row.letters <= LONGEST * entries;
}

class TableColumns {
 public:
  explicit TableColumns(const TextBlocks& blocks) : blocks_(blocks) {
    constexpr std::ptrdiff_t LEAST_LINES = 5;
    for (const i32 i : blocks.from_top()) {
      rows_to_compare_[i] = rows_to_compare(i);
      if (std::ranges::count_if(blocks.rows(i), is_running_text) >= LEAST_LINES) prose_.push_back(i);
    }
  }

  // What the first column of a table may be, and any other: lines of running text are wider.
  bool may_be_column(i32 i) const {
    constexpr i32 WIDEST = 36;  // heights of capitals
    return std::ranges::all_of(blocks_.rows(i), [](const TEXT_ROW& row) {
      return row.box.width() <= WIDEST * row.capitals || has_single_words(row);
    });
  }

  // Numbers, prices and the like, one or more in a row.
  bool has_entries(i32 i, i32 longest = LONGEST_ENTRY) const {
    return std::ranges::all_of(blocks_.rows(i),
                               [longest](const TEXT_ROW& row) { return row.letters <= longest * count_entries(row); });
  }
  // Times, dates and the like: all rows look alike.
  bool is_uniform(i32 i) const {
    constexpr std::size_t LEAST_ROWS = 4, MANY_ROWS = 8;
    constexpr i32 LONGEST = 14, LONGEST_OF_MANY = 30, SLACK = 2;  // letters
    const std::vector<TEXT_ROW>& rows = blocks_.rows(i);
    if (rows.size() < LEAST_ROWS) return false;
    const auto [shortest, longest] = std::ranges::minmax(rows, {}, &TEXT_ROW::letters);
    const auto [narrowest, widest] = std::ranges::minmax(rows, {}, [](const TEXT_ROW& row) { return row.box.width(); });
    return longest.letters <= (rows.size() < MANY_ROWS ? LONGEST : LONGEST_OF_MANY) &&
           longest.letters - shortest.letters <= SLACK &&
           widest.box.width() - narrowest.box.width() <= SLACK * widest.capitals;
  }
  bool is_one_letter(i32 i) const { return count_letters(blocks_.rows(i)) == 1; }

  // The columns on the right whose rows stand level.
  void find_columns_beside(i32 left, MERGING_SETS& sets) const {
    constexpr i32 REACH_OF_NUMBERS = 8, REACH_OF_TEXT = 40;  // heights of capitals
    std::map<i32, MEETING> beside;
    std::ptrdiff_t rows_that_go_on = 0;
    for (const TEXT_ROW& row : rows_to_compare_.at(left)) {
      const TextBlocks::Place place = blocks_.right_of(left, row, ANYWHERE);
      if (!place.found() || !blocks_.have_one_parent(left, place.text)) continue;
      const TEXT_ROW& right = blocks_.row(place);
      if (is_over_prose(right) && !is_over_prose(row)) continue;
      const bool begins_with_numbers = has_entries(left) && !has_entries(place.text);
      if (begins_with_numbers && has_leader(row)) continue;  // the number of a name in the column before
      const i32 distance = right.box.x0 - row.box.x1;
      const bool is_far = distance > REACH_OF_NUMBERS * row.capitals;
      if (is_far && (begins_with_numbers || is_one_letter(place.text))) continue;  // that may be dirt in the margin
      const bool is_wide_apart = distance > REACH_OF_TEXT * row.capitals;
      if (is_wide_apart && !has_entries(place.text)) continue;  // an address beside another
      const bool are_single_rows = blocks_.rows(left).size() == 1 && blocks_.rows(place.text).size() == 1;
      if (is_wide_apart && are_single_rows && has_entries(left)) continue;  // the page numbers of an open book
      const bool may_be_table = may_be_column(left) && may_be_column(place.text);
      if (!may_be_table && !begins_with_numbers && !has_entries(place.text)) continue;
      if (blocks_.rules().any_upright({row.box.x1, row.box.y0, right.box.x0, row.box.y1})) continue;
      MEETING& meeting = beside[place.text];
      ++(are_level(row, right) ? meeting.agreeing : meeting.others);
      meeting.is_wide_apart |= is_wide_apart;
      ++rows_that_go_on;
    }
    // A single figure far off may belong to a chart.
    const bool is_table = 2 * rows_that_go_on >= std::ssize(rows_to_compare_.at(left));
    for (const auto& [right, rows] : beside)
      if (rows.agreeing > 4 * rows.others && (is_table || !rows.is_wide_apart)) sets.merge(left, right);
  }

  // A sum with its label, below a table that ends at the same edge and whose rows go on at that distance: by itself a
  // single row tells too little. Returns the texts, the table first.
  std::vector<i32> find_sum(i32 label) const {
    if (blocks_.rows(label).size() != 1) return {};
    const TEXT_ROW& row = blocks_.rows(label).front();
    const TextBlocks::Place sum = blocks_.right_of(label, row, ANYWHERE);
    if (!sum.found() || blocks_.rows(sum.text).size() != 1 || !has_entries(sum.text)) return {};
    const TEXT_ROW& figure = blocks_.row(sum);
    if (!blocks_.have_one_parent(label, sum.text) || !are_level(row, figure)) return {};
    if (blocks_.rules().any_upright({row.box.x1, row.box.y0, figure.box.x0, row.box.y1})) return {};
    for (const i32 table : blocks_.from_top())
      if (blocks_.have_one_parent(table, label) && goes_on_with(blocks_.rows(table), row, figure))
        return {table, label, sum.text};
    return {};
  }

  // Labels and their values, titles and their pages: each has its partner, and the outer edges are straight. Values are
  // short and begin anywhere, other than the lines of two columns or two addresses.
  bool are_pairs(const std::vector<i32>& texts) const {
    constexpr std::size_t LEAST_ROWS = 3;
    constexpr i32 LONGEST_VALUE = 14;  // letters
    if (texts.size() != 2) return false;
    const std::vector<TEXT_ROW>*left = &blocks_.rows(texts[0]), *right = &blocks_.rows(texts[1]);
    if (left->front().box.x0 > right->front().box.x0) std::swap(left, right);
    if (left->size() != right->size() || left->size() < LEAST_ROWS) return false;
    i32 first_begin = right->front().box.x0, last_begin = first_begin, most_letters = 0;
    for (std::size_t i = 0; i < left->size(); ++i) {
      const TEXT_ROW &label = (*left)[i], &value = (*right)[i];
      const bool is_flush = std::abs(label.box.x0 - left->front().box.x0) < label.body &&
                            2 * std::abs(value.box.x1 - right->front().box.x1) < value.body;
      if (!is_flush || !are_level(label, value)) return false;
      first_begin = std::min<i32>(first_begin, value.box.x0);
      last_begin = std::max<i32>(last_begin, value.box.x0);
      most_letters = std::max(most_letters, value.letters);
    }
    const bool begin_anywhere = last_begin - first_begin > right->front().capitals;
    return most_letters <= (begin_anywhere ? LONGEST_VALUE : LONGEST_ENTRY);
  }

  // Numbers on the left of a list, and prices on its right: each stands level with what it belongs to. Notes in a
  // margin have lines of their own, and what stands beside a list is no part of it, but where most rows have an entry
  // and no more than two blanks part them. The list itself may have short lines, too.
  bool are_entries(const std::vector<i32>& texts) const {
    std::size_t rows_of_lists = 0, rows_of_entries = 0;
    const auto two_blanks = [](const TEXT_ROW& row) {
      return std::max(6 * row.capitals / 5, 3 * typed_pitch(row.clumps));
    };
    const auto stand_beside = [&](i32 upper, i32 lower) {
      const I2BOX &a = blocks_.region(upper)->box, &b = blocks_.region(lower)->box;
      const i32 gap = std::max(a.x0, b.x0) - std::min(a.x1, b.x1);
      const TEXT_ROW& longest = std::ranges::max(blocks_.rows(upper), {}, &TEXT_ROW::letters);
      const bool are_parts = rows_of_lists <= 2 * rows_of_entries && gap <= two_blanks(longest);
      return !are_parts && blocks_.rows(upper).back().box.y1 > middle_of(blocks_.rows(lower).front().box).y;
    };
    for (const i32 longest : {LONGEST_ENTRY, LONGEST_ENTRY / 2}) {
      std::vector<i32> lists;
      rows_of_lists = rows_of_entries = 0;
      for (const i32 i : texts) {
        const bool is_list = (!has_entries(i, longest) && !is_uniform(i)) || !belongs_to_rows(i, texts);
        if (is_list) lists.push_back(i);
        (is_list ? rows_of_lists : rows_of_entries) += blocks_.rows(i).size();
      }
      std::ranges::stable_sort(lists, {}, [this](i32 i) { return blocks_.region(i)->box.y0; });
      if (!lists.empty()) return std::ranges::adjacent_find(lists, stand_beside) == lists.end();
    }
    return true;
  }

  // Several rows with three entries, or a single one with five; and most entries are single words.
  bool are_table(const std::vector<i32>& texts) const {
    constexpr i32 ENTRIES = 3, ROWS = 3, ENTRIES_OF_ONE = 5;
    std::vector<const TEXT_ROW*> rows;
    for (const i32 i : texts)
      for (const TEXT_ROW& row : blocks_.rows(i)) rows.push_back(&row);
    const auto height = [](const TEXT_ROW* row) { return row->from.y + row->to.y; };
    std::ranges::stable_sort(rows, {}, height);
    i32 full_rows = 0, most = 0, entries = 0, words = 0;
    const TEXT_ROW* above = nullptr;
    for (const TEXT_ROW* row : rows) {
      if (!above || height(row) - height(above) > static_cast<f32>(row->capitals)) entries = 0;
      const i32 before = entries;
      entries += count_entries(*row);
      full_rows += before < ENTRIES && entries >= ENTRIES;
      most = std::max(most, entries);
      words += has_single_words(*row);
      above = row;
    }
    return (full_rows >= ROWS || most >= ENTRIES_OF_ONE) && 3 * words >= 2 * static_cast<i32>(rows.size());
  }

 private:
  static constexpr i32 LONGEST_ENTRY = 9;  // letters

  static bool goes_on_with(const std::vector<TEXT_ROW>& table, const TEXT_ROW& label, const TEXT_ROW& sum) {
    constexpr std::size_t LEAST_ROWS = 3;
    std::vector<i32> bottoms;  // of the rows that end at the edge
    for (const TEXT_ROW& row : table)
      if (std::abs(row.box.x1 - sum.box.x1) < sum.body && count_entries(row) > 1) bottoms.push_back(row.box.y1);
    if (bottoms.size() < LEAST_ROWS) return false;
    const i32 last = bottoms.back(), distance = last - bottoms[bottoms.size() - 2], next = label.box.y1 - last;
    const auto begins_further_left = [&](const TEXT_ROW& row) { return row.box.x0 < label.box.x0 + label.body; };
    return next > 0 && 2 * next < 3 * distance && std::ranges::any_of(table, begins_further_left);
  }

  // The rows of a text. Of a cell with two lines, whose neighbours stand halfway down, there is a third one at that
  // height. Only short entries are such neighbours: notes in a margin stand beside running text, whose last line may be
  // a single word.
  std::vector<TEXT_ROW> rows_to_compare(i32 text) const {
    std::vector<TEXT_ROW> rows = blocks_.rows(text);
    const auto neighbour = [&](const TEXT_ROW& row) { return blocks_.right_of(text, row, ANYWHERE).text; };
    const auto stands_alone = [&](const TEXT_ROW& row) { return neighbour(row) < 0; };
    const auto may_be_in_table = [&](const TEXT_ROW& row) { return stands_alone(row) || has_entries(neighbour(row)); };
    if (!std::ranges::all_of(rows, may_be_in_table)) return rows;
    for (std::size_t i = 0, count = rows.size(); i + 1 < count; ++i) {
      if (!stands_alone(rows[i]) || !stands_alone(rows[i + 1])) continue;
      TEXT_ROW between = rows[i];
      const TEXT_ROW& lower = rows[i + 1];
      between.box |= lower.box;
      between.from.y = (rows[i].from.y + lower.from.y) / 2;
      between.to.y = (rows[i].to.y + lower.to.y) / 2;
      if (stands_alone(between) || !may_be_in_table(between)) continue;
      rows.push_back(between);
      ++i;
    }
    return rows;
  }

  // The number of a heading, at the edge of the text below it: that is a column of the page, and none of a table.
  bool is_over_prose(const TEXT_ROW& row) const {
    constexpr i32 LONGEST_NUMBER = 6;  // longer rows are lines of a list
    if (row.letters > LONGEST_NUMBER) return false;
    return std::ranges::any_of(prose_, [&](i32 text) {
      const TEXT_ROW& first = blocks_.rows(text).front();
      const i32 distance = first.box.y0 - row.box.y1;
      return 2 * std::abs(first.box.x0 - row.box.x0) < row.body && distance >= 0 && distance < 3 * row.body;
    });
  }

  // Whether a line of dots ends at the row, close enough together to pass for a rule.
  bool has_leader(const TEXT_ROW& row) const {
    const I2BOX before(row.box.x0 - 4 * row.capitals, row.box.y0, row.box.x0, row.box.y1 + row.capitals / 2);
    return blocks_.rules().any_across(before, 2 * row.capitals);
  }

  // Whether all rows of a text stand beside others, and half of them in one row with these: small figures may be raised
  // or lowered.
  bool belongs_to_rows(i32 self, const std::vector<i32>& texts) const {
    std::ptrdiff_t in_row = 0;
    const std::vector<TEXT_ROW>& rows = blocks_.rows(self);
    for (const TEXT_ROW& row : rows) {
      const i32 middle = middle_of(row.box).y;
      const auto holds = [middle](const I2BOX& box) { return box.y0 <= middle && middle < box.y1; };
      const auto beside = [&](i32 i) { return i != self && holds(blocks_.region(i)->box); };
      if (std::ranges::none_of(texts, beside)) return false;
      in_row += std::ranges::any_of(texts, [&](i32 i) {
        return beside(i) && std::ranges::any_of(rows_to_compare_.at(i), holds, &TEXT_ROW::box);
      });
    }
    return 2 * in_row >= std::ssize(rows);
  }

  const TextBlocks& blocks_;
  std::map<i32, std::vector<TEXT_ROW>> rows_to_compare_;  // by text
  std::vector<i32> prose_;                                // texts with several lines of running text
};

}  // namespace

void join_labels(TextBlocks& blocks) {
  for (const i32 label : blocks.from_top()) {
    if (engine_state().cancelled()) return;
    if (!blocks.region(label) || !may_be_labels(blocks, label)) continue;
    std::vector<TextBlocks::Place> lines;
    for (const TEXT_ROW& row : blocks.rows(label)) {
      const TextBlocks::Place line = find_labelled_line(blocks, label, row);
      if (!line.found()) break;
      lines.push_back(line);
    }
    if (lines.size() != blocks.rows(label).size()) continue;
    for (const TEXT_ROW& row : blocks.rows(label))
      for (CLUMP* clump : row.clumps) clump_set_flags(*clump, CLUMP::LABEL);
    blocks.deal_out(label, lines);
  }
}

// No gutter is as narrow as the spaces between the words beside it, unless it runs on through many lines of text.
void join_cut_lines(TextBlocks& blocks) {
  constexpr i32 MANY = 8;
  MERGING_SETS sets(blocks.size());
  for (const i32 left : blocks.from_top()) {
    if (engine_state().cancelled()) return;
    std::map<i32, MEETING> beside;
    const TEXT_ROW& longest = std::ranges::max(blocks.rows(left), {}, &TEXT_ROW::letters);
    const i32 typed_space = 5 * typed_pitch(longest.clumps) / 2;  // the widest in a justified line
    for (const TEXT_ROW& row : blocks.rows(left)) {
      const TextBlocks::Place place = blocks.right_of(left, row, std::max(2 * row.capitals, typed_space));
      if (!place.found() || !blocks.have_one_parent(left, place.text)) continue;
      const TEXT_ROW& right = blocks.row(place);
      const i32 space = std::clamp(std::max(widest_space(row), widest_space(right)), row.capitals / 2,
                                   std::max(row.capitals, typed_space));
      const bool goes_on = are_level(row, right) && 4 * (right.box.x0 - row.box.x1) <= 5 * space &&
                           !blocks.rules().any_upright({row.box.x1, row.box.y0, right.box.x0, row.box.y1});
      ++(goes_on ? beside[place.text].agreeing : beside[place.text].others);
      beside[place.text].running += is_running_text(row);
    }
    for (const auto& [right, rows] : beside) {
      const bool has_gutter = rows.running >= MANY && 2 * rows.running > rows.agreeing;
      if (rows.others == 0 && rows.agreeing == std::ssize(blocks.rows(right)) && !has_gutter) sets.merge(left, right);
    }
  }
  join_sets(blocks, sets, [](const std::vector<i32>&) { return true; });
}

void join_entries_at_tab(TextBlocks& blocks) {
  constexpr i32 REACH = 8, WIDEST_GAP = 2;  // heights of capitals
  constexpr i32 LONGEST = 14;               // letters
  struct MEETINGS {
    std::vector<i32> lefts = {};  // the texts on the left
    std::ptrdiff_t agreeing = 0;  // rows
    bool all_agree = true, is_close = false;
    i32 left_letters = 0, right_letters = 0;  // in the longest row
  };
  std::map<i32, MEETINGS> beside;  // by the text on the right
  for (const i32 left : blocks.from_top()) {
    if (engine_state().cancelled()) return;
    for (const TEXT_ROW& row : blocks.rows(left)) {
      const TextBlocks::Place place = blocks.right_of(left, row, ANYWHERE);
      if (!place.found() || !blocks.have_one_parent(left, place.text)) continue;
      const TEXT_ROW& right = blocks.row(place);
      const i32 gap = right.box.x0 - row.box.x1;
      MEETINGS& meetings = beside[place.text];
      if (meetings.lefts.empty() || meetings.lefts.back() != left) meetings.lefts.push_back(left);
      ++meetings.agreeing;
      meetings.all_agree &= gap <= REACH * row.capitals && are_level(row, right) &&
                            !blocks.rules().any_upright({row.box.x1, row.box.y0, right.box.x0, row.box.y1});
      meetings.is_close |= gap <= WIDEST_GAP * row.capitals;
      meetings.left_letters = std::max(meetings.left_letters, row.letters);
      meetings.right_letters = std::max(meetings.right_letters, right.letters);
    }
  }
  MERGING_SETS sets(blocks.size());
  for (const auto& [right, rows] : beside) {
    // Short entries with text before them are the last ones of its rows.
    const auto is_first = [&beside](i32 left) { return !beside.contains(left); };
    const bool has_entries =
        rows.right_letters <= LONGEST || (rows.left_letters <= LONGEST && std::ranges::all_of(rows.lefts, is_first));
    if (has_entries && rows.all_agree && rows.is_close && rows.agreeing > 1 &&
        rows.agreeing == std::ssize(blocks.rows(right)))
      for (const i32 left : rows.lefts) sets.merge(left, right);
  }
  join_sets(blocks, sets, [](const std::vector<i32>&) { return true; });
}

void join_spaced_lines(TextBlocks& blocks) {
  constexpr i32 REACH = 4;  // heights of capitals: room for a place that was left empty
  const auto is_spaced = [&blocks](i32 i) {
    const std::vector<TEXT_ROW>& rows = blocks.rows(i);
    return rows.size() == 1 && (rows[0].is_spaced || is_single_letter(rows[0]));
  };
  MERGING_SETS sets(blocks.size());
  for (const i32 left : blocks.from_top()) {
    if (!is_spaced(left)) continue;
    const TEXT_ROW& row = blocks.rows(left)[0];
    const TextBlocks::Place place = blocks.right_of(left, row, REACH * row.capitals);
    if (place.found() && is_spaced(place.text) && are_level(row, blocks.row(place))) sets.merge(left, place.text);
  }
  join_sets(blocks, sets, [](const std::vector<i32>&) { return true; });
}

void join_table_columns(TextBlocks& blocks) {
  const TableColumns columns(blocks);
  MERGING_SETS sets(blocks.size());
  for (const i32 left : blocks.from_top()) {
    if (engine_state().cancelled()) return;
    columns.find_columns_beside(left, sets);
  }
  join_sets(blocks, sets, [&columns](const std::vector<i32>& texts) {
    return columns.are_table(texts) || columns.are_pairs(texts) || columns.are_entries(texts);
  });
  for (const i32 label : blocks.from_top()) {
    if (engine_state().cancelled()) return;
    if (!blocks.region(label)) continue;
    if (const std::vector<i32> texts = columns.find_sum(label); !texts.empty()) blocks.join_beside(texts);
  }
}

}  // namespace zenk
