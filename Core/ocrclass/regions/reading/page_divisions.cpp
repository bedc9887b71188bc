/*
 * Divides the text of a level into parts: at blocks that reach over gaps, at upright rules,
 * between entry lists, where stories begin, and where several columns meet a single one. Such a
 * division comes back as PARTS, with a number for each block in the order of `text`; a count of 1
 * means that nothing is divided, whatever the numbers say. Where heights decide, blocks are first
 * put into rows, and rows that stay together then get one number. take_running_line() and
 * drop_idle_rules() change `text` itself, so indices and pointers made from it before no longer
 * fit.
 */
#include "Core/ocrclass/regions/reading/page_divisions.h"

#include <compare>
#include <map>
#include <tuple>

#include "Core/ocrclass/regions/reading/entry_lists.h"

namespace zenk {

namespace {

// Whether a gap between the blocks of a row goes on in a row below.
bool stand_over_columns(const PLACES& places, const BLOCKS& row, const BLOCKS& below) {
  BLOCKS both = row;
  both.insert(both.end(), below.begin(), below.end());
  // The blocks of `row` come first in `both`, so the first numbers are theirs. If these differ,
  // the blocks below leave a gap open.
  const PARTS columns = places.columns_of(both);
  for (std::size_t i = 1; i < row.size(); ++i)
    if (columns[i] != columns[0]) return true;
  return false;
}

// Whether the first of several columns starts with a heading, and the others go on in the letters of what is above
// them: only the end of a story breaks off so many columns at one height.
bool begin_story(const PLACES& places, const BLOCKS& row, const BLOCKS& above) {
  std::vector<const BLOCK*> first;  // of each column
  for (const BLOCK& b : row) {
    const auto is_below = [&](const BLOCK& other) {
      return other.region && other.box.y0 < b.box.y0 && places.share_columns(other.box, b.box);
    };
    if (b.letter_height > 0 && std::ranges::none_of(row, is_below)) first.push_back(&b);
  }
  if (first.size() < 2) return false;
  std::ranges::stable_sort(first, {}, [](const BLOCK* b) { return b->box.x0; });
  for (const BLOCK* b : first) {
    const BLOCK* last = nullptr;  // of the same column above
    for (const BLOCK& other : above)
      if (other.letter_height > 0 && places.share_columns(other.box, b->box) && (!last || other.box.y1 > last->box.y1))
        last = &other;
    // The leftmost must have larger letters than the text above it, and no other may. A column
    // with nothing above it also settles that no story begins.
    if (!last || has_larger_letters(*b, *last) != (b == first.front())) return false;
  }
  constexpr i32 HIGHEST_HEADING = 5;  // in heights of letters; short texts differ in their capitals and figures
  return first.front()->box.height() <= HIGHEST_HEADING * first.front()->letter_height;
}

// Whether columns end, or begin, at one height near `at`; or are a few short lines each, and no running text.
bool break_off(const PLACES& places, const BLOCKS& side, i32 at) {
  constexpr i32 FEW_LINES = 15;  // in heights of letters
  const I2BOX bounds = bounds_of(side);
  const bool is_above = bounds.y1 <= at;
  const i32 height = std::ranges::max(side, {}, &BLOCK::letters).letter_height;  // headings are larger
  if (std::ranges::none_of(side, &BLOCK::is_prose) && bounds.height() <= FEW_LINES * height) return true;
  const i32 gap = is_above ? at - bounds.y1 : bounds.y0 - at;
  if (height == 0 || gap < 2 * height) return false;
  std::vector<BLOCKS> columns = places.columns_of(side, {}).split(side);
  if (is_above && columns.size() > 2) columns.pop_back();  // where the story ends
  return std::ranges::all_of(columns, [&](const BLOCKS& column) {
    const I2BOX box = bounds_of(column);
    // With letters 20 high, a column may miss the common edge by up to 50.
    return 2 * (is_above ? bounds.y1 - box.y1 : box.y0 - bounds.y0) <= 5 * height;  // a line, and some slope
  });
}

// In a book that lies open each page has a line of its own: it stands off the gap between them.
bool is_of_two_pages(const PLACES& places, const BLOCKS& line, const BLOCKS& pages) {
  const bool is_open_book = 5 * places.level().width() > 6 * places.level().height();
  if (!is_open_book || line.size() < 2) return false;
  BLOCKS all = line;
  all.insert(all.end(), pages.begin(), pages.end());
  const i32 middle = (places.level().x0 + places.level().x1) / 2, reach = places.level().width() / 8;
  const auto is_left = [=](const BLOCK& b) { return b.box.x1 <= middle + reach && b.box.x0 < middle; };
  const auto is_right = [=](const BLOCK& b) { return b.box.x0 >= middle - reach && b.box.x1 > middle; };
  // A block that passes for both sides, as a short one near the middle does, speaks against two
  // pages, and so does one that passes for neither.
  return std::ranges::any_of(line, is_left) && std::ranges::any_of(line, is_right) &&
         std::ranges::all_of(all, [&](const BLOCK& b) { return is_left(b) != is_right(b); }) &&
         places.columns_of(all, {}).count > 1;
}

}  // namespace

PARTS above_and_below(const PLACES& places, const BLOCKS& text, const BLOCKS& inserts, const std::vector<REACH>& over) {
  BLOCKS frames;
  for (const BLOCK& insert : inserts)
    if (!insert.framed.empty()) frames.push_back(insert);
  PARTS rows = places.rows_of(text, frames);
  const std::vector<BLOCKS> by_row = rows.split(text);
  // Several reaches may ask about the same two rows, and each answer takes a new search for
  // columns, so the answers are kept.
  std::map<std::pair<i32, i32>, bool> over_columns;  // of a row and one below it
  const auto is_over_columns = [&](i32 row, i32 below) {
    const auto [known, is_new] = over_columns.try_emplace({row, below});
    if (is_new) known->second = stand_over_columns(places, by_row[row], by_row[below]);
    return known->second;
  };

  // Compared member by member in this order, so that sorting puts the rows nearest to each other
  // first.
  struct LINE {
    i32 rows, above, below;  // how many rows away, and the rows that it must part
    i32 at;                  // the row below it
    auto operator<=>(const LINE&) const = default;
  };
  std::vector<LINE> lines;
  for (const REACH& reach : over) {
    const i32 own = rows[reach.block], other = rows[reach.left];
    if (own == other) continue;
    // Headings side by side belong each to its own columns.
    if (own < other && is_over_columns(own, other)) continue;
    // The line runs right beside the row of the block that reaches over: with that block in row 3
    // and its neighbour in row 1 it is drawn above row 3, the other way round above row 2.
    lines.push_back(own > other ? LINE{own - other, other, own, own} : LINE{other - own, own, other, own + 1});
  }
  std::ranges::sort(lines);
  std::vector<i32> part(static_cast<std::size_t>(rows.count));  // first 1 for each row below a line
  // A line is left out when one drawn before already parts its two rows. With a line above row 3,
  // rows 1 and 3 need no second one above row 2.
  for (const LINE& line : lines)
    if (std::find(part.begin() + line.above + 1, part.begin() + line.below + 1, 1) == part.begin() + line.below + 1)
      part[line.at] = 1;
  // The marks add up to the numbers of the parts: 0 0 1 0 1 becomes 0 0 1 1 2. The first row is
  // never marked, so the numbers begin at 0.
  for (std::size_t row = 1; row < part.size(); ++row) part[row] += part[row - 1];
  for (i32& number : rows.numbers) number = part[number];
  rows.count = part.back() + 1;
  return rows;
}

PARTS parted_by_rules(const PLACES& places, const BLOCKS& text, const std::vector<I2BOX>& upright_rules) {
  constexpr std::size_t LEAST_LETTERS = 40;
  constexpr i32 LEAST_WIDTH = 12;  // heights of letters
  PARTS parts{std::vector<i32>(text.size()), 1};
  I2BOX all;
  for (const BLOCK& block : text)
    if (block.region) all |= block.box;
  std::vector<i32> places_of_rules;
  for (const I2BOX& rule : upright_rules) {
    const i32 x = (rule.x0 + rule.x1) / 2;
    const auto is_left = [&](const BLOCK& b) { return b.box.x1 <= x + places.slack(); };
    const auto is_right = [&](const BLOCK& b) { return b.box.x0 >= x - places.slack(); };
    const auto is_text = [](const BLOCK& b) {
      return b.region && b.letters >= LEAST_LETTERS && b.box.width() >= LEAST_WIDTH * b.letter_height;
    };
    // A rule counts when it runs along nine tenths of the height of the text, cuts into no block
    // by more than the slack, and has a wide text with enough letters on either side.
    if (10 * rule.v_overlap(all) >= 9 * all.height() &&
        std::ranges::all_of(text, [&](const BLOCK& b) { return is_left(b) || is_right(b); }) &&
        std::ranges::any_of(text, [&](const BLOCK& b) { return is_text(b) && is_left(b); }) &&
        std::ranges::any_of(text, [&](const BLOCK& b) { return is_text(b) && !is_left(b); }))
      places_of_rules.push_back(x);
  }
  // From left to right, as each rule divides only the last part so far, which is the rightmost.
  std::ranges::sort(places_of_rules);
  for (const i32 x : places_of_rules) {
    // Tried on a copy: of two rules at 500 and 505 with nothing between them, the second finds no
    // block to its left in the last part, and must not leave an empty part behind.
    std::vector<i32> numbers = parts.numbers;
    bool any_left = false, any_right = false;
    for (std::size_t i = 0; i < text.size(); ++i) {
      const bool is_right = text[i].box.x0 + text[i].box.x1 > 2 * x;
      if (numbers[i] + 1 != parts.count) continue;
      numbers[i] += is_right;
      (is_right ? any_right : any_left) = true;
    }
    if (any_left && any_right) parts.numbers = std::move(numbers), ++parts.count;
  }
  return parts;
}

PARTS lists_of(const BLOCKS& text) {
  const PARTS none{std::vector<i32>(text.size()), 1};
  std::vector<POLY_REGN*> regions;
  for (const BLOCK& block : text)
    if (block.region) regions.push_back(block.region);
  const std::vector<ENTRY_LIST> lists = find_entry_lists(regions);
  if (lists.empty()) return none;
  I2BOX all;
  for (const ENTRY_LIST& list : lists) all |= list.box;
  PARTS parts{{}, static_cast<i32>(lists.size()) + 2};  // the first and the last may be empty
  for (const BLOCK& block : text) {
    const I2BOX& box = block.box;
    if (box.y1 <= all.y0 || box.y0 >= all.y1) {
      parts.numbers.push_back(box.y1 <= all.y0 ? 0 : parts.count - 1);
      continue;
    }
    // Dirt in a margin goes with what is beside it.
    const auto begins_right = [](i32 x) { return [x](const ENTRY_LIST& list) { return list.box.x0 > x; }; };
    // The search starts at the second list, so that a block left of the first still goes with it.
    // With lists that begin at 100 and 900, a block from 50 gets part 1 and one from 950 part 2.
    const auto next = std::find_if(lists.begin() + 1, lists.end(), begins_right(box.x0));
    if (next != lists.end() && box.x1 > next->box.x0) return none;
    parts.numbers.push_back(static_cast<i32>(next - lists.begin()));
  }
  return parts;
}

PARTS stories_of(const PLACES& places, const BLOCKS& text) {
  PARTS rows = places.rows_of(text);
  // The numbers are still those of the rows here; only the count of 1 says that there is a single
  // story.
  if (rows.count < 2 || text.size() > MANY_BLOCKS) return {rows.numbers, 1};
  const std::vector<BLOCKS> by_row = rows.split(text);
  std::vector<i32> story(static_cast<std::size_t>(rows.count));
  for (std::size_t row = 1; row < story.size(); ++row)
    story[row] = story[row - 1] + begin_story(places, by_row[row], by_row[row - 1]);
  for (i32& number : rows.numbers) number = story[number];
  rows.count = story.back() + 1;
  return rows;
}

PARTS apart_from_columns(const PLACES& places, const BLOCKS& text) {
  constexpr std::size_t MOST_BLOCKS = 100;  // it looks at all of them for each row
  PARTS rows = places.rows_of(text);
  const PARTS columns = places.columns_of(text, {});
  if (rows.count < 2 || columns.count < 2 || text.size() > MOST_BLOCKS) return {rows.numbers, 1};
  // Tries the heights between rows from the top and takes the first that fits. Starting at 1
  // leaves neither side without a row.
  for (i32 first_below = 1; first_below < rows.count; ++first_below) {
    BLOCKS sides[2];
    std::vector<bool> fills[2] = {std::vector<bool>(static_cast<std::size_t>(columns.count)),
                                  std::vector<bool>(static_cast<std::size_t>(columns.count))};
    for (std::size_t i = 0; i < text.size(); ++i) {
      const int side = rows[i] >= first_below;
      sides[side].push_back(text[i]);
      fills[side][columns[i]] = true;
    }
    const auto above = std::ranges::count(fills[0], true), below = std::ranges::count(fills[1], true);
    // One side must stand in a single column and the other in several, as with three columns above
    // and one below. Both are counted by the columns of the whole text.
    if (std::min(above, below) != 1 || std::max(above, below) < 2) continue;
    const bool is_below = above > below;
    const BLOCKS &many = sides[!is_below], &one = sides[is_below];
    const i32 edge = is_below ? bounds_of(one).y0 : bounds_of(one).y1;
    if (!break_off(places, many, edge)) continue;
    for (i32& number : rows.numbers) number = number >= first_below;
    rows.count = 2;
    return rows;
  }
  return {rows.numbers, 1};
}

BLOCKS take_running_line(const PLACES& places, BLOCKS& text, bool last) {
  const PARTS rows = places.rows_of(text);
  if (rows.count < 2) return {};
  std::vector<BLOCKS> parts = rows.split(text);
  const std::size_t at = last ? parts.size() - 1 : 0;
  const BLOCKS& next = parts[last ? at - 1 : 1];
  const auto is_line = [&places](const BLOCK& b) { return places.is_one_line(b.box); };
  const I2BOX line = bounds_of(parts[at]);
  const bool stands_off = -4 * line.v_overlap(bounds_of(next)) >= 3 * line.height();
  if (!stands_off || is_of_two_pages(places, parts[at], next) || !std::ranges::all_of(parts[at], is_line) ||
      std::ranges::all_of(next, is_line))
    return {};
  // The parts hold copies, so `text` can be emptied and filled again; its blocks then stand in the
  // order of their rows.
  text.clear();
  for (std::size_t i = 0; i < parts.size(); ++i)
    if (i != at) text.insert(text.end(), parts[i].begin(), parts[i].end());
  return std::move(parts[at]);
}

void drop_idle_rules(const PLACES& places, BLOCKS& text) {
  if (text.size() > MANY_BLOCKS) return;
  // A copy, as erasing moves blocks within `text` while others are still being judged.
  const BLOCKS all = text;
  const auto is_speck = [&places](const I2BOX& box) {
    return std::max(box.width(), box.height()) <= 2 * places.slack();
  };
  std::erase_if(text, [&](const BLOCK& rule) {
    if (rule.region || !rule.framed.empty()) return false;
    bool has_above = false, has_below = false;
    for (const BLOCK& b : all)
      if (b.region && !is_speck(b.box) && places.share_columns(b.box, rule.box))
        (middle_row(b.box) < middle_row(rule.box) ? has_above : has_below) = true;
    // A rule stays only with text both above and below it in its own columns; specks do not count
    // as text.
    return !has_above || !has_below;
  });
}

std::size_t first_of(const PLACES& places, const BLOCKS& blocks) {
  std::tuple<i32, i32, i32> least{2147483647, 0, 0};
  std::size_t first = 0;
  for (std::size_t i = 0; i < blocks.size(); ++i) {
    const I2BOX& box = blocks[i].box;
    i32 count = 0;
    for (const BLOCK& other : blocks) {
      const bool rows = places.share_rows(other.box, box), columns = places.share_columns(other.box, box);
      // Ahead of a block come those above it in its columns and those to its left in its rows.
      // Where both are shared compare_position() decides; where neither is, the other does not
      // count.
      count += rows && columns ? compare_position(other.box, box) < 0
               : columns       ? other.box.y0 < box.y0
                               : rows && other.box.x0 < box.x0;
      // A count above the least can no longer win, so it need not be finished.
      if (count > std::get<0>(least)) break;  // most blocks have one soon
    }
    if (const std::tuple rank{count, i32{box.x0}, i32{box.y0}}; rank < least) least = rank, first = i;
  }
  // This is 0 for an empty list too, so the caller must know that there are blocks before using it
  // as an index.
  return first;
}

}  // namespace zenk
