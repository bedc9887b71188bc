// Lists of terms with their explanations, such as a glossary, are read one after the other, entry by entry. Any other
// level is divided again and again until single blocks are left:
//
// 1. Into columns, where a rule runs down between them.
// 2. Into above and below, where a heading, a rule line or a page number reaches over blocks that stand side by side.
// 3. Into columns, from left to right. Notes in the left margin come after the text beside them.
// 4. A column into its blocks, from top to bottom.
// 5. What hangs together in both directions, like the arms of a pinwheel, gives away its first block.
//
// Text flows past pictures, tables and boxes that are set into several columns: they do not divide these, and come when
// the story in the columns has been read. So does a quotation in the middle of a page that two columns give way to. A
// frame of rule lines is a box, too, and what stands in it is read on its own.
//
// Text whose lines run down or up the page is read in the same way on a page turned by a quarter.
#include "Core/ocrclass/regions/reading/block_reader.h"

#include <algorithm>
#include <functional>
#include <utility>

#include "Core/ocrclass/records/engine_state.h"
#include "Core/ocrclass/records/text_line.h"
#include "Core/ocrclass/regions/reading/inserts.h"
#include "Core/ocrclass/regions/reading/page_divisions.h"

namespace zenk {

namespace {

// A heading over two blocks of one column says nothing of the columns beside it, which are read on their own.
bool are_within_columns(const std::vector<REACH>& over, const PARTS& columns) {
  return columns.count > 1 && std::ranges::all_of(over, [&columns](const REACH& reach) {
           return columns[reach.block] == columns[reach.left] && columns[reach.block] == columns[reach.right];
         });
}

}  // namespace

void BLOCK_READER::read(BLOCKS text, BLOCKS inserts, int divisions_left) {
  if (divisions_left > 0 && needs_turn(text)) {
    turn_and_read(std::move(text), std::move(inserts), divisions_left - 1);
    return;
  }
  drop_idle_rules(places_, text);
  // Inserts that stand alone in their columns are columns themselves.
  const auto alone = std::ranges::stable_partition(inserts, [&](const BLOCK& insert) {
    return std::ranges::any_of(text, [&](const BLOCK& b) { return places_.share_columns(b.box, insert.box); });
  });
  text.insert(text.end(), alone.begin(), alone.end());
  inserts.erase(alone.begin(), alone.end());

  if (const std::size_t count = text.size() + inserts.size();
      count < 2 || count > TOO_MANY || divisions_left == 0 || engine_state().cancelled()) {
    text.insert(text.end(), inserts.begin(), inserts.end());
    put(std::move(text));
    return;
  }
  --divisions_left;
  if (turn_ == TURN::NONE) {
    BLOCKS all = text;
    all.insert(all.end(), inserts.begin(), inserts.end());
    if (const PARTS lists = lists_of(all); lists.count > 1) {
      read_lists(lists.split(all));
      return;
    }
  }
  if (const PARTS columns = parted_by_rules(places_, text, upright_rules_); columns.count > 1) {
    read_columns(all_columns(columns.split(text)), std::move(inserts), divisions_left);
    return;
  }
  const std::vector<NEIGHBOURS> pairs = places_.neighbours(text);
  // What hangs together in both directions is not divided by what reaches over it.
  const bool may_come_apart = places_.rows_of(text).count > 1 || places_.columns_of(text).count > 1;
  std::vector<REACH> over = may_come_apart ? places_.reaches(text, pairs) : std::vector<REACH>();
  if (are_within_columns(over, places_.columns_of(text))) over.clear();
  if (const PARTS parts = above_and_below(places_, text, inserts, over); parts.count > 1) {
    read_parts("a heading, rule or page number reaches over blocks side by side", parts.split(text), inserts,
               divisions_left);
    return;
  }
  if (const PARTS stories = stories_of(places_, text); stories.count > 1) {
    read_parts("stories one below the other, whose heading stands over the first column", stories.split(text), inserts,
               divisions_left);
    return;
  }
  if (turn_ == TURN::NONE) {
    if (const PARTS parts = apart_from_columns(places_, text); parts.count > 1) {
      read_parts("one column stands apart above or below all others", parts.split(text), inserts, divisions_left);
      return;
    }
  }
  if (const PARTS columns = places_.columns_of(text, over); columns.count > 1) {
    read_columns(columns.split(text), inserts, divisions_left);
    return;
  }
  if (const BLOCKS quotations = take_quotations(places_, text, pairs); !quotations.empty()) {
    inserts.insert(inserts.end(), quotations.begin(), quotations.end());
    read(std::move(text), std::move(inserts), divisions_left);
    return;
  }
  if (!inserts.empty()) {  // in a column of their own
    for (BLOCK& insert : inserts) insert.is_insert = true;
    text.insert(text.end(), inserts.begin(), inserts.end());
    read(std::move(text), {}, divisions_left);
    return;
  }
  if (const PARTS rows = places_.rows_of(text); rows.count > 1) {
    std::vector<BLOCKS> parts = join_turned_text(rows.split(text));
    SHOWN_DIVISION division(view_, "rows of one column", parts.size());
    for (BLOCKS& row : parts) {
      division.next();
      read(std::move(row), {}, divisions_left);
    }
    return;
  }
  if (text.size() > MANY_BLOCKS) {
    put(std::move(text));
    return;
  }
  const std::size_t first = first_of(places_, text);
  SHOWN_DIVISION division(view_, "all hang together: first what has the fewest above it and on its left", 2);
  division.next();
  put({text[first]});
  division.next();
  text.erase(text.begin() + static_cast<std::ptrdiff_t>(first));
  // The rest may have columns now, and text that flows past pictures.
  const auto set_in = std::ranges::stable_partition(text, std::not_fn(&BLOCK::is_insert));
  inserts.assign(set_in.begin(), set_in.end());
  text.erase(set_in.begin(), set_in.end());
  read(std::move(text), std::move(inserts), divisions_left);
}

// The rule between two of them may be worn, or end early.
std::vector<BLOCKS> BLOCK_READER::all_columns(const std::vector<BLOCKS>& parted) const {
  std::vector<BLOCKS> all;
  for (const BLOCKS& part : parted)
    for (BLOCKS& column : places_.columns_of(part, places_.reaches(part, places_.neighbours(part))).split(part))
      all.push_back(std::move(column));
  return all;
}

// One below the other; each with the inserts whose middle stands beside or below it.
void BLOCK_READER::read_parts(const char* rule, std::vector<BLOCKS> texts, const BLOCKS& inserts, int divisions_left) {
  std::vector<BLOCKS> inserts_of(texts.size());
  for (const BLOCK& insert : inserts) {
    std::size_t part = texts.size() - 1;
    while (part > 0 && middle_row(insert.box) < bounds_of(texts[part]).y0) --part;
    inserts_of[part].push_back(insert);
  }
  SHOWN_DIVISION division(view_, rule, texts.size());
  for (std::size_t i = 0; i < texts.size(); ++i) {
    division.next();
    read(std::move(texts[i]), std::move(inserts_of[i]), divisions_left);
  }
}

// By the first lines of the texts: a long explanation may reach down to the next term.
void BLOCK_READER::read_lists(std::vector<BLOCKS> lists) {
  const auto first_line = [](const BLOCK& block) {
    return block.region && !block.region->lines.empty() ? block.region->lines.front()->box : block.box;
  };
  SHOWN_DIVISION division(view_, "lists of terms with their explanations", lists.size());
  for (BLOCKS& list : lists) {
    division.next();
    std::ranges::stable_sort(list, {}, [&](const BLOCK& block) { return middle_row(first_line(block)); });
    for (std::size_t i = 1; i < list.size(); ++i) {
      const I2BOX above = first_line(list[i - 1]), below = first_line(list[i]);
      const bool are_beside = 2 * above.v_overlap(below) > std::min(above.height(), below.height());
      if (are_beside && below.x0 < above.x0) std::swap(list[i - 1], list[i]);
    }
    for (BLOCK& block : list) put({std::move(block)});
  }
}

void BLOCK_READER::read_columns(std::vector<BLOCKS> columns, BLOCKS inserts, int divisions_left) {
  columns = join_turned_text(std::move(columns));
  if (columns.size() == 1) return read(std::move(columns[0]), std::move(inserts), divisions_left);
  const bool has_notes = are_notes(places_, columns[0], columns[1]);
  if (has_notes) std::rotate(columns.begin(), columns.begin() + 1, columns.end());
  INSERT_PLACES beside = place_inserts(places_, columns, std::move(inserts));
  SHOWN_DIVISION division(
      view_, has_notes ? "columns, the notes in the left margin last" : "columns from left to right", columns.size());
  read(std::move(beside.before), {}, divisions_left);
  for (std::size_t i = 0; i < columns.size(); ++i) {
    division.next();
    read(std::move(columns[i]), std::move(beside.in_column[i]), divisions_left);
    read(std::move(beside.after[i]), {}, divisions_left);
  }
}

// By what most of the text does. Text that runs the other way counts double, as it would stand on its head. A turned
// reader turns back before it turns to the other side.
TURN BLOCK_READER::best_turn(const BLOCKS& text) const {
  i64 down = 0, up = 0, across = 0;
  for (const BLOCK& block : text) {
    if (!block.region || block.is_picture) continue;
    (block.runs_down ? down : block.runs_up ? up : across) += i64{block.box.width()} * block.box.height();
  }
  if (turn_ == TURN::LEFT) return across + 2 * up > down ? TURN::NONE : turn_;
  if (turn_ == TURN::RIGHT) return across + 2 * down > up ? TURN::NONE : turn_;
  if (down > across + 2 * up) return TURN::LEFT;
  return up > across + 2 * down ? TURN::RIGHT : TURN::NONE;
}

// Ordinary lines above and below all text that is turned keep their places.
void BLOCK_READER::turn_and_read(BLOCKS text, BLOCKS inserts, int divisions_left) {
  std::vector<BLOCKS> rows;
  const TURN turn = best_turn(text);
  if (turn_ == TURN::NONE) rows = places_.rows_of(text).split(text);
  const auto is_turned = [this](const BLOCKS& row) { return needs_turn(row); };
  const auto first = std::ranges::find_if(rows, is_turned);
  const auto end = std::find_if(rows.rbegin(), std::make_reverse_iterator(first), is_turned).base();
  if (!rows.empty()) text.clear();
  for (auto row = rows.begin(); row != first; ++row) read(std::move(*row), {}, divisions_left);
  for (auto row = first; row != end; ++row) text.insert(text.end(), row->begin(), row->end());

  const TURN by = turn == TURN::LEFT || turn_ == TURN::RIGHT ? TURN::LEFT : TURN::RIGHT;
  for (BLOCKS* blocks : {&text, &inserts})
    for (BLOCK& block : *blocks) block.box = turned(block.box, by);
  BLOCK_READER(turned(places_.level(), by), regions_, view_, turn)
      .read(std::move(text), std::move(inserts), divisions_left);
  for (auto row = end; row != rows.end(); ++row) read(std::move(*row), {}, divisions_left);
}

// Parts that follow each other and hold such text become one, which has an order of its own.
std::vector<BLOCKS> BLOCK_READER::join_turned_text(std::vector<BLOCKS> parts) const {
  std::vector<BLOCKS> joined;
  TURN last = turn_;
  for (BLOCKS& part : parts) {
    const TURN turn = best_turn(part);
    if (turn != turn_ && turn == last)
      joined.back().insert(joined.back().end(), part.begin(), part.end());
    else
      joined.push_back(std::move(part));
    last = turn;
  }
  return joined;
}

void BLOCK_READER::read_cells(BLOCKS cells, int divisions_left) {
  PARTS parts = places_.rows_of(cells);
  if (parts.count == 1) {  // a cell that is as high as several others: these have rows of their own
    parts = places_.columns_of(cells);
    for (i32& number : parts.numbers) number = std::min(number, 1);
    parts.count = std::min(parts.count, 2);
  }
  if (parts.count == 1 || divisions_left == 0) {
    put(std::move(cells));
    return;
  }
  for (BLOCKS& part : parts.split(cells)) read_cells(std::move(part), divisions_left - 1);
}

void BLOCK_READER::put(BLOCKS blocks) {
  std::ranges::stable_sort(blocks, {}, [](const BLOCK& b) { return std::pair(b.box.y0, b.box.x0); });
  for (const BLOCK& block : blocks) {
    const std::size_t known = regions_.size();
    if (block.region) regions_.push_back(block.region);
    regions_.insert(regions_.end(), block.framed.begin(), block.framed.end());
    if (!view_) continue;
    for (std::size_t i = known; i < regions_.size(); ++i) view_->put(*regions_[i]);
  }
}

}  // namespace zenk
