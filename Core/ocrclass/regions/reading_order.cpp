// A level is divided again and again until single blocks are left:
//
// 1. Into above and below, where a heading, a rule line or a page number reaches over blocks that stand side by side.
// 2. Into columns, from left to right. Notes in the left margin come after the text beside them.
// 3. A column into its blocks, from top to bottom.
// 4. What hangs together in both directions, like the arms of a pinwheel, gives away its first block.
//
// Text flows past pictures, tables and boxes that are set into several columns: they do not divide these, and come when
// the story in the columns has been read. So does a quotation in the middle of a page that two columns give way to. A
// frame of rule lines is a box, too, and what stands in it is read on its own.
//
// Text whose lines run down or up the page is read in the same way on a page turned by a quarter.
#include "Core/ocrclass/regions/reading_order.h"

#include <algorithm>
#include <compare>
#include <map>
#include <tuple>
#include <utility>

#include "Core/ocrclass/records/clump.h"
#include "Core/ocrclass/records/engine_state.h"
#include "Core/ocrclass/records/region.h"
#include "Core/ocrclass/records/text_line.h"
#include "Core/ocrclass/records/zone_part.h"
#include "Core/ocrclass/regions/ruled_frames.h"
#include "Core/ocrclass/regions/turned_text.h"
#include "host/base/merging_sets.h"

namespace zenk {

namespace {

constexpr std::size_t MANY_BLOCKS = 500;  // more of them are only parted into columns and rows,
constexpr std::size_t TOO_MANY = 3000;    // and still more only go from top to bottom
constexpr int MOST_DIVISIONS = 64;        // one inside the other

struct BLOCK {
  I2BOX box;
  POLY_REGN* region = nullptr;  // null: a rule line, which divides like a heading; or a frame
  bool is_picture = false;      // or belongs to one
  bool runs_down = false;       // its lines do, one on the left of the other
  bool runs_up = false;         // one on the right of the other
  i32 letter_height = 0;        // the typical one; 0 not known
  std::size_t letters = 0;
  bool is_prose = true;                 // lines that fill their column; also when nothing is known of them
  std::vector<POLY_REGN*> framed = {};  // what stands in a frame, in its own order
};
using BLOCKS = std::vector<BLOCK>;

// Two blocks side by side, with nothing in between.
struct NEIGHBOURS {
  const BLOCK* left;
  const BLOCK* right;
};

// A block and two neighbours that it reaches over, by their places in the text.
struct REACH {
  std::size_t block, left, right;
};

I2BOX bounds_of(const BLOCKS& blocks) {
  I2BOX bounds;
  for (const BLOCK& block : blocks) bounds |= block.box;
  return bounds;
}
I2BOX turned_left(const I2BOX& box) { return {box.y0, -box.x1, box.y1, -box.x0}; }
I2BOX turned_right(const I2BOX& box) { return {-box.y1, box.x0, -box.y0, box.x1}; }
bool has_larger_letters(const BLOCK& a, const BLOCK& b) {
  return b.letter_height > 0 && 4 * a.letter_height > 5 * b.letter_height;
}
// Captions in another face may look a little larger, too.
bool has_much_larger_letters(const BLOCK& a, const BLOCK& b) {
  return b.letter_height > 0 && 2 * a.letter_height > 3 * b.letter_height;
}
i32 middle_row(const I2BOX& box) { return (box.y0 + box.y1) / 2; }

i32 compare_position(const I2BOX& a, const I2BOX& b) {
  const i32 columns = 2 * a.h_overlap(b);
  const bool side_by_side = columns <= a.width() && columns <= b.width();
  return side_by_side || columns <= 2 * a.v_overlap(b) ? a.x0 - b.x0 : a.y0 - b.y0;
}

// --- How two blocks stand to each other ---

// Boxes of slanted or ragged text reach a little into each other; their blocks still stand apart.
class PLACES {
 public:
  explicit PLACES(const I2BOX& level)
      : slack_(std::max(level.width(), level.height()) / 128), line_height_(level.height() / 40) {}

  i32 slack() const { return slack_; }
  bool share_columns(const I2BOX& a, const I2BOX& b) const {
    return a.h_overlap(b) > std::min(slack_, std::min(a.width(), b.width()) / 4);
  }
  bool share_rows(const I2BOX& a, const I2BOX& b) const {
    return a.v_overlap(b) > std::min(slack_, std::min(a.height(), b.height()) / 4);
  }
  bool is_one_line(const I2BOX& box) const { return box.height() <= line_height_; }

  // Reaches into the columns of both, or stands between them like a page number or a short heading.
  bool reaches_over(const I2BOX& box, const NEIGHBOURS& pair) const {
    const I2BOX &left = pair.left->box, &right = pair.right->box;
    if (box.x1 <= left.x1 || box.x0 >= right.x0) return false;
    if (share_columns(box, left) && share_columns(box, right)) return true;
    const i32 narrow = std::min(left.width(), right.width()) / 2;
    const i32 in_left = left.x1 - box.x0, in_right = box.x1 - right.x0;
    return box.width() <= narrow && right.x0 - left.x1 <= narrow && 4 * std::max(in_left, in_right) <= 3 * box.width();
  }
  // Stands right above or below an insert and is no wider: its caption, or the rule line of a table.
  bool belongs_to(const I2BOX& box, const I2BOX& insert) const {
    return box.x0 >= insert.x0 - slack_ && box.x1 <= insert.x1 + slack_ && -box.v_overlap(insert) <= 2 * slack_;
  }

 private:
  i32 slack_, line_height_;
};

// --- Parts of a level ---

// A number for each block, rising from left to right or from top to bottom.
struct PARTS {
  std::vector<i32> numbers;
  i32 count = 0;

  i32 operator[](std::size_t i) const { return numbers[i]; }
  std::vector<BLOCKS> split(const BLOCKS& blocks) const {
    std::vector<BLOCKS> parts(static_cast<std::size_t>(count));
    for (std::size_t i = 0; i < blocks.size(); ++i) parts[numbers[i]].push_back(blocks[i]);
    return parts;
  }
};

// Numbers the sets by their least `start`, which reads an edge from a box.
PARTS number_parts(const BLOCKS& blocks, MERGING_SETS& sets, i16 I2BOX::*start) {
  std::vector<std::size_t> order(blocks.size());
  for (std::size_t i = 0; i < order.size(); ++i) order[i] = i;
  std::ranges::stable_sort(order, {}, [&](std::size_t i) { return blocks[i].box.*start; });
  PARTS parts{std::vector<i32>(blocks.size(), -1)};
  for (const std::size_t i : order) {
    i32& number = parts.numbers[sets.find(static_cast<i32>(i))];
    if (number < 0) number = parts.count++;
  }
  const std::vector<i32> of_set = parts.numbers;
  for (std::size_t i = 0; i < blocks.size(); ++i) parts.numbers[i] = of_set[sets.find(static_cast<i32>(i))];
  return parts;
}

// Merges blocks that `share` some of an axis; `start` and `end` are its edges.
template <class SHARE>
void merge_sharing(const BLOCKS& blocks, MERGING_SETS& sets, i16 I2BOX::*start, i16 I2BOX::*end, SHARE&& share) {
  std::vector<std::size_t> order(blocks.size()), open;
  for (std::size_t i = 0; i < order.size(); ++i) order[i] = i;
  std::ranges::sort(order, {}, [&](std::size_t i) { return std::pair(blocks[i].box.*start, i); });
  for (const std::size_t i : order) {
    std::erase_if(open, [&](std::size_t other) { return blocks[other].box.*end <= blocks[i].box.*start; });
    for (const std::size_t other : open)
      if (share(blocks[other].box, blocks[i].box)) sets.merge(static_cast<i32>(other), static_cast<i32>(i));
    open.push_back(i);
  }
}

// --- Reading ---

// How the boxes lie that are read: text that runs down the page is turned to the left, text that runs up to the right.
enum class TURN : u8 { NONE, LEFT, RIGHT };

class READER {
 public:
  READER(const I2BOX& level, std::vector<POLY_REGN*>& regions, TURN turn = TURN::NONE)
      : level_(level), places_(level), regions_(regions), turn_(turn) {}

  // Puts the blocks into order; the inserts are those that text flows past.
  void read(BLOCKS text, BLOCKS inserts, int divisions_left = MOST_DIVISIONS);

  // Cells of a ruled table or form, row by row.
  void read_cells(BLOCKS cells, int divisions_left = MOST_DIVISIONS);

  // Takes the first or last row away when it is a running line: one line high, and off a taller row.
  BLOCKS take_running_line(BLOCKS& text, bool last) const;
  bool is_of_two_pages(const BLOCKS& line, const BLOCKS& pages) const;
  // Inserts without text beside them become blocks like others; captions and quotations become inserts.
  void sort_out_inserts(BLOCKS& text, BLOCKS& inserts) const;

 private:
  void drop_idle_rules(BLOCKS& text) const;
  TURN best_turn(const BLOCKS& text) const;
  bool needs_turn(const BLOCKS& text) const { return best_turn(text) != turn_; }
  void turn_and_read(BLOCKS text, BLOCKS inserts, int divisions_left);
  std::vector<BLOCKS> join_turned_text(std::vector<BLOCKS> parts) const;
  std::vector<NEIGHBOURS> neighbours(const BLOCKS& text) const;
  PARTS rows_of(const BLOCKS& text, const BLOCKS& frames = {}) const;
  std::vector<REACH> reaches(const BLOCKS& text, const std::vector<NEIGHBOURS>& pairs) const;
  PARTS columns_of(const BLOCKS& text, const std::vector<REACH>& over) const;
  PARTS above_and_below(const BLOCKS& text, const BLOCKS& inserts, const std::vector<REACH>& over) const;
  PARTS stories_of(const BLOCKS& text) const;
  PARTS apart_from_columns(const BLOCKS& text) const;
  bool break_off(const BLOCKS& side, i32 at) const;
  bool begin_story(const BLOCKS& row, const BLOCKS& above) const;
  bool stand_over_columns(const BLOCKS& row, const BLOCKS& below) const;
  bool are_notes(const BLOCKS& column, const BLOCKS& next) const;
  bool begins_story(const BLOCKS& column, const BLOCKS& before) const;
  bool is_quotation(const BLOCK& block, const std::vector<NEIGHBOURS>& pairs) const;
  BLOCKS take_quotations(BLOCKS& text, const std::vector<NEIGHBOURS>& pairs) const;
  std::size_t first_of(const BLOCKS& blocks) const;
  bool stands_above(const BLOCK& insert, const BLOCKS& column) const;
  bool belongs_below(const BLOCK& insert, const BLOCK& other) const;
  void read_columns(std::vector<BLOCKS> columns, BLOCKS inserts, int divisions_left);
  void put(BLOCKS blocks);

  I2BOX level_;
  PLACES places_;
  std::vector<POLY_REGN*>& regions_;
  TURN turn_;
};

// By what most of the text does. Text that runs the other way counts double, as it would stand on its head. A turned
// reader turns back before it turns to the other side.
TURN READER::best_turn(const BLOCKS& text) const {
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
void READER::turn_and_read(BLOCKS text, BLOCKS inserts, int divisions_left) {
  std::vector<BLOCKS> rows;
  const TURN turn = best_turn(text);
  if (turn_ == TURN::NONE) rows = rows_of(text).split(text);
  const auto is_turned = [this](const BLOCKS& row) { return needs_turn(row); };
  const auto first = std::ranges::find_if(rows, is_turned);
  const auto end = std::find_if(rows.rbegin(), std::make_reverse_iterator(first), is_turned).base();
  if (!rows.empty()) text.clear();
  for (auto row = rows.begin(); row != first; ++row) read(std::move(*row), {}, divisions_left);
  for (auto row = first; row != end; ++row) text.insert(text.end(), row->begin(), row->end());

  const bool to_left = turn == TURN::LEFT || turn_ == TURN::RIGHT;
  const auto turned = to_left ? turned_left : turned_right;
  for (BLOCKS* blocks : {&text, &inserts})
    for (BLOCK& block : *blocks) block.box = turned(block.box);
  READER(turned(level_), regions_, turn).read(std::move(text), std::move(inserts), divisions_left);
  for (auto row = end; row != rows.end(); ++row) read(std::move(*row), {}, divisions_left);
}

void READER::read(BLOCKS text, BLOCKS inserts, int divisions_left) {
  if (divisions_left > 0 && needs_turn(text)) {
    turn_and_read(std::move(text), std::move(inserts), divisions_left - 1);
    return;
  }
  drop_idle_rules(text);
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
  const std::vector<NEIGHBOURS> pairs = neighbours(text);
  // What hangs together in both directions is not divided by what reaches over it.
  const bool may_come_apart = rows_of(text).count > 1 || columns_of(text, {}).count > 1;
  const std::vector<REACH> over = may_come_apart ? reaches(text, pairs) : std::vector<REACH>();
  PARTS parts = above_and_below(text, inserts, over);
  if (parts.count == 1) parts = stories_of(text);
  if (parts.count == 1 && turn_ == TURN::NONE) parts = apart_from_columns(text);
  if (parts.count > 1) {
    std::vector<BLOCKS> texts = parts.split(text), inserts_of(texts.size());
    for (const BLOCK& insert : inserts) {
      std::size_t part = texts.size() - 1;
      while (part > 0 && middle_row(insert.box) < bounds_of(texts[part]).y0) --part;
      inserts_of[part].push_back(insert);
    }
    for (std::size_t i = 0; i < texts.size(); ++i)
      read(std::move(texts[i]), std::move(inserts_of[i]), divisions_left - 1);
    return;
  }
  if (const PARTS columns = columns_of(text, over); columns.count > 1) {
    read_columns(columns.split(text), inserts, divisions_left - 1);
    return;
  }
  if (const BLOCKS quotations = take_quotations(text, pairs); !quotations.empty()) {
    inserts.insert(inserts.end(), quotations.begin(), quotations.end());
    read(std::move(text), std::move(inserts), divisions_left - 1);
    return;
  }
  if (!inserts.empty()) {  // in a column of their own
    text.insert(text.end(), inserts.begin(), inserts.end());
    read(std::move(text), {}, divisions_left - 1);
    return;
  }
  if (const PARTS rows = rows_of(text); rows.count > 1) {
    for (BLOCKS& row : join_turned_text(rows.split(text))) read(std::move(row), {}, divisions_left - 1);
    return;
  }
  if (text.size() > MANY_BLOCKS) {
    put(std::move(text));
    return;
  }
  const std::size_t first = first_of(text);
  put({text[first]});
  text.erase(text.begin() + static_cast<std::ptrdiff_t>(first));
  read(std::move(text), {}, divisions_left - 1);
}

// A rule along the edge of the text parts nothing, and the columns beside it need not belong together.
void READER::drop_idle_rules(BLOCKS& text) const {
  if (text.size() > MANY_BLOCKS) return;
  const BLOCKS all = text;
  std::erase_if(text, [&](const BLOCK& rule) {
    if (rule.region || !rule.framed.empty()) return false;
    bool has_above = false, has_below = false;
    for (const BLOCK& b : all)
      if (b.region && places_.share_columns(b.box, rule.box))
        (middle_row(b.box) < middle_row(rule.box) ? has_above : has_below) = true;
    return !has_above || !has_below;
  });
}

void READER::read_cells(BLOCKS cells, int divisions_left) {
  PARTS parts = rows_of(cells);
  if (parts.count == 1) {  // a cell that is as high as several others: these have rows of their own
    parts = columns_of(cells, {});
    for (i32& number : parts.numbers) number = std::min(number, 1);
    parts.count = std::min(parts.count, 2);
  }
  if (parts.count == 1 || divisions_left == 0) {
    put(std::move(cells));
    return;
  }
  for (BLOCKS& part : parts.split(cells)) read_cells(std::move(part), divisions_left - 1);
}

void READER::put(BLOCKS blocks) {
  std::ranges::stable_sort(blocks, {}, [](const BLOCK& b) { return std::pair(b.box.y0, b.box.x0); });
  for (const BLOCK& block : blocks) {
    if (block.region) regions_.push_back(block.region);
    regions_.insert(regions_.end(), block.framed.begin(), block.framed.end());
  }
}

std::vector<NEIGHBOURS> READER::neighbours(const BLOCKS& text) const {
  std::vector<NEIGHBOURS> pairs;
  if (text.size() > MANY_BLOCKS) return pairs;
  std::vector<const BLOCK*> order;
  for (const BLOCK& block : text)
    if (block.region) order.push_back(&block);
  std::ranges::stable_sort(order, {}, [](const BLOCK* b) { return b->box.x0; });
  for (std::size_t i = 0; i < order.size(); ++i) {
    const std::size_t first = pairs.size();
    for (std::size_t k = i + 1; k < order.size(); ++k) {
      const I2BOX& right = order[k]->box;
      if (!places_.share_rows(order[i]->box, right) || places_.share_columns(order[i]->box, right)) continue;
      const bool is_hidden = std::any_of(pairs.begin() + static_cast<std::ptrdiff_t>(first), pairs.end(),
                                         [&](const NEIGHBOURS& p) { return places_.share_rows(p.right->box, right); });
      if (!is_hidden) pairs.push_back({order[i], order[k]});
    }
  }
  return pairs;
}

// Calls use(place of the block, pair) for each block that stands at the gap between two neighbours, or over it: those
// that reach to where the gap begins, and those that begin in it.
template <class F>
void for_blocks_at_gaps(const BLOCKS& text, const std::vector<NEIGHBOURS>& pairs, F&& use) {
  constexpr i32 STRIP = 32;  // pixels
  struct EXTENT {
    i32 x0, x1;
    std::size_t block;
  };
  if (pairs.empty()) return;
  const I2BOX bounds = bounds_of(text);
  const auto strip_of = [&bounds](i32 x) { return static_cast<std::size_t>((x - bounds.x0) / STRIP); };
  std::vector<EXTENT> by_start;
  for (std::size_t i = 0; i < text.size(); ++i) by_start.push_back({text[i].box.x0, text[i].box.x1, i});
  std::ranges::sort(by_start, {}, [](const EXTENT& e) { return std::pair(e.x0, e.block); });
  std::vector<std::vector<EXTENT>> blocks_in(strip_of(bounds.x1) + 1);
  for (const EXTENT& extent : by_start)
    for (std::size_t strip = strip_of(extent.x0); strip <= strip_of(extent.x1); ++strip)
      blocks_in[strip].push_back(extent);
  for (const NEIGHBOURS& pair : pairs) {
    const i32 from = std::min(pair.left->box.x1, pair.right->box.x0),
              to = std::max(pair.left->box.x1, pair.right->box.x0);
    for (const EXTENT& extent : blocks_in[strip_of(from)])
      if (extent.x0 <= from && extent.x1 >= from) use(extent.block, pair);
    for (auto at = std::ranges::upper_bound(by_start, from, {}, &EXTENT::x0); at != by_start.end() && at->x0 <= to;
         ++at)
      use(at->block, pair);
  }
}

std::vector<REACH> READER::reaches(const BLOCKS& text, const std::vector<NEIGHBOURS>& pairs) const {
  std::vector<REACH> found;
  const auto place = [&text](const BLOCK* block) { return static_cast<std::size_t>(block - text.data()); };
  // A short line may end in the gap between two headings and still stand in a column.
  const auto has_column = [&](const I2BOX& box, const NEIGHBOURS& pair) {
    return std::ranges::any_of(text, [&](const BLOCK& b) {
      const bool is_on_one_side = b.box.x0 >= pair.left->box.x1 || b.box.x1 <= pair.right->box.x0;
      return b.region && is_on_one_side && b.box.width() > box.width() && b.box.x0 <= box.x0 + places_.slack() / 4 &&
             box.x1 <= b.box.x1;
    });
  };
  for_blocks_at_gaps(text, pairs, [&](std::size_t i, const NEIGHBOURS& pair) {
    if (places_.reaches_over(text[i].box, pair) && !has_column(text[i].box, pair))
      found.push_back({i, place(pair.left), place(pair.right)});
  });
  return found;
}

// What stands beside one of the frames is one row.
PARTS READER::rows_of(const BLOCKS& text, const BLOCKS& frames) const {
  BLOCKS all = text;
  all.insert(all.end(), frames.begin(), frames.end());
  MERGING_SETS sets(all.size());
  merge_sharing(all, sets, &I2BOX::y0, &I2BOX::y1,
                [this](const I2BOX& a, const I2BOX& b) { return places_.share_rows(a, b); });
  PARTS rows = number_parts(all, sets, &I2BOX::y0);
  if (frames.empty()) return rows;
  rows.numbers.resize(text.size());
  std::vector<i32> known = rows.numbers;  // those with text
  std::ranges::sort(known);
  known.erase(std::ranges::unique(known).begin(), known.end());
  for (i32& number : rows.numbers) number = static_cast<i32>(std::ranges::lower_bound(known, number) - known.begin());
  rows.count = static_cast<i32>(known.size());
  return rows;
}

// What reaches over two blocks holds them together, also when it shares the columns of neither.
PARTS READER::columns_of(const BLOCKS& text, const std::vector<REACH>& over) const {
  MERGING_SETS sets(text.size());
  merge_sharing(text, sets, &I2BOX::x0, &I2BOX::x1,
                [this](const I2BOX& a, const I2BOX& b) { return places_.share_columns(a, b); });
  for (const REACH& reach : over) {
    sets.merge(static_cast<i32>(reach.block), static_cast<i32>(reach.left));
    sets.merge(static_cast<i32>(reach.block), static_cast<i32>(reach.right));
  }
  return number_parts(text, sets, &I2BOX::x0);
}

// Whether a gap between the blocks of a row goes on in a row below.
bool READER::stand_over_columns(const BLOCKS& row, const BLOCKS& below) const {
  BLOCKS both = row;
  both.insert(both.end(), below.begin(), below.end());
  MERGING_SETS sets(both.size());
  merge_sharing(both, sets, &I2BOX::x0, &I2BOX::x1,
                [this](const I2BOX& a, const I2BOX& b) { return places_.share_columns(a, b); });
  for (std::size_t i = 1; i < row.size(); ++i)
    if (sets.find(static_cast<i32>(i)) != sets.find(0)) return true;
  return false;
}

// A block and two neighbours that it reaches over must come into different parts when they stand in different rows. The
// line is drawn right beside the block; the closest ones first, since a line may part others as well.
PARTS READER::above_and_below(const BLOCKS& text, const BLOCKS& inserts, const std::vector<REACH>& over) const {
  BLOCKS frames;
  for (const BLOCK& insert : inserts)
    if (!insert.framed.empty()) frames.push_back(insert);
  PARTS rows = rows_of(text, frames);
  const std::vector<BLOCKS> by_row = rows.split(text);
  std::map<std::pair<i32, i32>, bool> over_columns;  // of a row and one below it
  const auto is_over_columns = [&](i32 row, i32 below) {
    const auto [known, is_new] = over_columns.try_emplace({row, below});
    if (is_new) known->second = stand_over_columns(by_row[row], by_row[below]);
    return known->second;
  };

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
    lines.push_back(own > other ? LINE{own - other, other, own, own} : LINE{other - own, own, other, own + 1});
  }
  std::ranges::sort(lines);
  std::vector<i32> part(static_cast<std::size_t>(rows.count));  // first 1 for each row below a line
  for (const LINE& line : lines)
    if (std::find(part.begin() + line.above + 1, part.begin() + line.below + 1, 1) == part.begin() + line.below + 1)
      part[line.at] = 1;
  for (std::size_t row = 1; row < part.size(); ++row) part[row] += part[row - 1];
  for (i32& number : rows.numbers) number = part[number];
  rows.count = part.back() + 1;
  return rows;
}

// Stories one below the other, whose headings reach over their first column only.
PARTS READER::stories_of(const BLOCKS& text) const {
  PARTS rows = rows_of(text);
  if (rows.count < 2 || text.size() > MANY_BLOCKS) return {rows.numbers, 1};
  const std::vector<BLOCKS> by_row = rows.split(text);
  std::vector<i32> story(static_cast<std::size_t>(rows.count));
  for (std::size_t row = 1; row < story.size(); ++row)
    story[row] = story[row - 1] + begin_story(by_row[row], by_row[row - 1]);
  for (i32& number : rows.numbers) number = story[number];
  rows.count = story.back() + 1;
  return rows;
}

// Whether the first of several columns starts with a heading, and the others go on in the letters of what is above
// them: only the end of a story breaks off so many columns at one height.
bool READER::begin_story(const BLOCKS& row, const BLOCKS& above) const {
  std::vector<const BLOCK*> first;  // of each column
  for (const BLOCK& b : row) {
    const auto is_below = [&](const BLOCK& other) {
      return other.region && other.box.y0 < b.box.y0 && places_.share_columns(other.box, b.box);
    };
    if (b.letter_height > 0 && std::ranges::none_of(row, is_below)) first.push_back(&b);
  }
  if (first.size() < 2) return false;
  std::ranges::stable_sort(first, {}, [](const BLOCK* b) { return b->box.x0; });
  for (const BLOCK* b : first) {
    const BLOCK* last = nullptr;  // of the same column above
    for (const BLOCK& other : above)
      if (other.letter_height > 0 && places_.share_columns(other.box, b->box) && (!last || other.box.y1 > last->box.y1))
        last = &other;
    if (!last || has_larger_letters(*b, *last) != (b == first.front())) return false;
  }
  constexpr i32 HIGHEST_HEADING = 5;  // in heights of letters; short texts differ in their capitals and figures
  return first.front()->box.height() <= HIGHEST_HEADING * first.front()->letter_height;
}

// What stands in one column above or below all the others, such as the sender of a letter above two addresses, or a
// note below an article. The first such part, and the rest.
PARTS READER::apart_from_columns(const BLOCKS& text) const {
  constexpr std::size_t MOST_BLOCKS = 100;  // it looks at all of them for each row
  PARTS rows = rows_of(text);
  const PARTS columns = columns_of(text, {});
  if (rows.count < 2 || columns.count < 2 || text.size() > MOST_BLOCKS) return {rows.numbers, 1};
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
    if (std::min(above, below) != 1 || std::max(above, below) < 2) continue;
    const bool is_below = above > below;
    const BLOCKS &many = sides[!is_below], &one = sides[is_below];
    const i32 edge = is_below ? bounds_of(one).y0 : bounds_of(one).y1;
    if (!break_off(many, edge)) continue;
    for (i32& number : rows.numbers) number = number >= first_below;
    rows.count = 2;
    return rows;
  }
  return {rows.numbers, 1};
}

// Whether columns end, or begin, at one height near `at`; or are a few short lines each, and no running text.
bool READER::break_off(const BLOCKS& side, i32 at) const {
  constexpr i32 FEW_LINES = 15;  // in heights of letters
  const I2BOX bounds = bounds_of(side);
  const bool is_above = bounds.y1 <= at;
  const i32 height = std::ranges::max(side, {}, &BLOCK::letters).letter_height;  // headings are larger
  if (std::ranges::none_of(side, &BLOCK::is_prose) && bounds.height() <= FEW_LINES * height) return true;
  const i32 gap = is_above ? at - bounds.y1 : bounds.y0 - at;
  if (height == 0 || gap < 2 * height) return false;
  std::vector<BLOCKS> columns = columns_of(side, {}).split(side);
  if (is_above && columns.size() > 2) columns.pop_back();  // where the story ends
  return std::ranges::all_of(columns, [&](const BLOCKS& column) {
    const I2BOX box = bounds_of(column);
    return 2 * (is_above ? bounds.y1 - box.y1 : box.y0 - bounds.y0) <= 5 * height;  // a line, and some slope
  });
}

// Parts that follow each other and hold such text become one, which has an order of its own.
std::vector<BLOCKS> READER::join_turned_text(std::vector<BLOCKS> parts) const {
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

void READER::read_columns(std::vector<BLOCKS> columns, BLOCKS inserts, int divisions_left) {
  columns = join_turned_text(std::move(columns));
  if (columns.size() == 1) return read(std::move(columns[0]), std::move(inserts), divisions_left);
  if (are_notes(columns[0], columns[1])) std::rotate(columns.begin(), columns.begin() + 1, columns.end());
  std::vector<BLOCKS> inserts_of(columns.size()), after(columns.size());
  BLOCKS before;
  std::ranges::stable_sort(inserts, {}, [](const BLOCK& b) { return b.box.y0; });
  for (const BLOCK& insert : inserts) {
    std::size_t first = columns.size(), touched = 0;
    bool is_above = !insert.is_picture;
    for (std::size_t i = 0; i < columns.size(); ++i) {
      if (!places_.share_columns(insert.box, bounds_of(columns[i]))) continue;
      first = std::min(first, i);
      ++touched;
      is_above = is_above && stands_above(insert, columns[i]);
    }
    is_above = is_above || (!before.empty() && belongs_below(insert, before.back()));
    const bool is_title = 4 * insert.box.height() <= insert.box.width();
    if (touched == 1) {
      inserts_of[first].push_back(insert);
    } else if (is_above && first == 0) {
      before.push_back(insert);
    } else if (is_above && is_title) {
      after[first - 1].push_back(insert);
    } else {
      std::size_t end = std::min(first, columns.size() - 1);  // of the story beside it
      while (end + 1 < columns.size() && !begins_story(columns[end + 1], columns[end])) ++end;
      after[end].push_back(insert);
    }
  }
  read(std::move(before), {}, divisions_left);
  for (std::size_t i = 0; i < columns.size(); ++i) {
    read(std::move(columns[i]), std::move(inserts_of[i]), divisions_left);
    read(std::move(after[i]), {}, divisions_left);
  }
}

// Text may give way to what is said about it, on both sides, but a frame beside the text has a story of its own.
bool READER::stands_above(const BLOCK& insert, const BLOCKS& column) const {
  if (insert.framed.empty()) return insert.box.y0 <= bounds_of(column).y0 + places_.slack();
  return std::ranges::none_of(
      column, [&](const BLOCK& b) { return b.box.y0 < insert.box.y0 || places_.share_rows(b.box, insert.box); });
}

// The author's name below what an article is about.
bool READER::belongs_below(const BLOCK& insert, const BLOCK& other) const {
  return !insert.is_picture && !other.is_picture && insert.framed.empty() &&
         insert.box.height() <= 2 * insert.letter_height && insert.box.x0 >= other.box.x0 &&
         insert.box.x1 <= other.box.x1 && insert.box.y0 - other.box.y1 <= 2 * insert.box.height();
}

// Whether a column starts with a heading, other than the one before it ends.
bool READER::begins_story(const BLOCKS& column, const BLOCKS& before) const {
  const auto has_letters = [](const BLOCK& b) { return b.letter_height > 0; };
  const BLOCK *first = nullptr, *last = nullptr;
  for (const BLOCK& b : column)
    if (has_letters(b) && (!first || b.box.y0 < first->box.y0)) first = &b;
  for (const BLOCK& b : before)
    if (has_letters(b) && (!last || b.box.y0 > last->box.y0)) last = &b;
  constexpr std::size_t LEAST_LETTERS = 8;  // fewer tell little about their size
  return first && last && first->letters >= LEAST_LETTERS && has_larger_letters(*first, *last);
}

// A few short texts in a narrow column. What they are said of is the longest text beside them: a heading may join that
// to further columns.
bool READER::are_notes(const BLOCKS& column, const BLOCKS& next) const {
  const BLOCK& longest = std::ranges::max(next, {}, &BLOCK::letters);
  const I2BOX text = bounds_of(next);
  const i32 width = longest.letters > 0 ? longest.box.width() : text.width();
  i32 height = 0, lines = 0;
  for (const BLOCK& block : column) {
    height += block.box.height();
    lines += places_.is_one_line(block.box);
  }
  return lines == 0 && 5 * bounds_of(column).width() <= 3 * width && 2 * height <= text.height();
}

// Blocks that stand among two columns and in both of them. None when the columns hang together without them.
BLOCKS READER::take_quotations(BLOCKS& text, const std::vector<NEIGHBOURS>& pairs) const {
  std::vector<bool> is_among(text.size());
  for_blocks_at_gaps(text, pairs, [&](std::size_t i, const NEIGHBOURS& pair) {
    const I2BOX &box = text[i].box, &left = pair.left->box, &right = pair.right->box;
    if (places_.share_columns(box, left) && places_.share_columns(box, right) && places_.share_rows(box, left) &&
        places_.share_rows(box, right))
      is_among[i] = true;
  });
  BLOCKS quotations, rest;
  for (std::size_t i = 0; i < text.size(); ++i) (is_among[i] ? quotations : rest).push_back(text[i]);
  if (quotations.empty() || columns_of(rest, reaches(rest, neighbours(rest))).count < 2) return {};
  text.swap(rest);
  return quotations;
}

// The block that has the fewest others above it and on its left.
std::size_t READER::first_of(const BLOCKS& blocks) const {
  std::tuple<i32, i32, i32> least{2147483647, 0, 0};
  std::size_t first = 0;
  for (std::size_t i = 0; i < blocks.size(); ++i) {
    const I2BOX& box = blocks[i].box;
    i32 count = 0;
    for (const BLOCK& other : blocks) {
      const bool rows = places_.share_rows(other.box, box), columns = places_.share_columns(other.box, box);
      count += rows && columns ? compare_position(other.box, box) < 0
               : columns       ? other.box.y0 < box.y0
                               : rows && other.box.x0 < box.x0;
      if (count > std::get<0>(least)) break;  // most blocks have one soon
    }
    if (const std::tuple rank{count, i32{box.x0}, i32{box.y0}}; rank < least) least = rank, first = i;
  }
  return first;
}

// In a book that lies open each page has a line of its own: it stands off the gap between them.
bool READER::is_of_two_pages(const BLOCKS& line, const BLOCKS& pages) const {
  const bool is_open_book = 5 * level_.width() > 6 * level_.height();
  if (!is_open_book || line.size() < 2) return false;
  BLOCKS all = line;
  all.insert(all.end(), pages.begin(), pages.end());
  const i32 middle = (level_.x0 + level_.x1) / 2, reach = level_.width() / 8;
  const auto is_left = [=](const BLOCK& b) { return b.box.x1 <= middle + reach && b.box.x0 < middle; };
  const auto is_right = [=](const BLOCK& b) { return b.box.x0 >= middle - reach && b.box.x1 > middle; };
  return std::ranges::any_of(line, is_left) && std::ranges::any_of(line, is_right) &&
         std::ranges::all_of(all, [&](const BLOCK& b) { return is_left(b) != is_right(b); }) &&
         columns_of(all, {}).count > 1;
}

BLOCKS READER::take_running_line(BLOCKS& text, bool last) const {
  const PARTS rows = rows_of(text);
  if (rows.count < 2) return {};
  std::vector<BLOCKS> parts = rows.split(text);
  const std::size_t at = last ? parts.size() - 1 : 0;
  const BLOCKS& next = parts[last ? at - 1 : 1];
  const auto is_line = [this](const BLOCK& b) { return places_.is_one_line(b.box); };
  const I2BOX line = bounds_of(parts[at]);
  const bool stands_off = -4 * line.v_overlap(bounds_of(next)) >= 3 * line.height();
  if (!stands_off || is_of_two_pages(parts[at], next) || !std::ranges::all_of(parts[at], is_line) ||
      std::ranges::all_of(next, is_line))
    return {};
  text.clear();
  for (std::size_t i = 0; i < parts.size(); ++i)
    if (i != at) text.insert(text.end(), parts[i].begin(), parts[i].end());
  return std::move(parts[at]);
}

void READER::sort_out_inserts(BLOCKS& text, BLOCKS& inserts) const {
  const auto has_text_beside = [&](const BLOCK& insert) {
    return std::ranges::any_of(text, [&](const BLOCK& b) { return b.region && places_.share_rows(insert.box, b.box); });
  };
  const auto lone = std::ranges::stable_partition(inserts, has_text_beside);
  BLOCKS alone(lone.begin(), lone.end()), rest;
  inserts.erase(lone.begin(), lone.end());

  const std::vector<NEIGHBOURS> pairs = neighbours(text);
  BLOCKS along;  // captions and quotations
  for (const BLOCK& block : text) {
    const auto over =
        std::ranges::find_if(pairs, [&](const NEIGHBOURS& pair) { return places_.reaches_over(block.box, pair); });
    const auto insert =
        std::ranges::find_if(inserts, [&](const BLOCK& i) { return places_.belongs_to(block.box, i.box); });
    if (over == pairs.end())
      rest.push_back(block);
    else if (insert != inserts.end() && !(has_much_larger_letters(block, *over->left) &&
                                          has_much_larger_letters(block, *over->right)))  // no heading
      along.push_back({block.box, block.region, insert->is_picture});
    else
      (is_quotation(block, pairs) ? along : rest).push_back(block);
  }
  inserts.insert(inserts.end(), along.begin(), along.end());
  text.swap(rest);

  // The caption of a wide table may be short: it still closes off the columns above.
  for (BLOCK& block : text) {
    const auto insert =
        std::ranges::find_if(alone, [&](const BLOCK& i) { return places_.belongs_to(block.box, i.box); });
    if (insert == alone.end() || !places_.is_one_line(block.box)) continue;
    const auto in_row =
        std::ranges::count_if(text, [&](const BLOCK& b) { return places_.share_rows(block.box, b.box); });
    if (in_row == 1) block.box |= I2BOX(insert->box.x0, block.box.y0, insert->box.x1, block.box.y1);
  }
  text.insert(text.end(), alone.begin(), alone.end());
}

// In larger letters than the text on both sides.
bool READER::is_quotation(const BLOCK& block, const std::vector<NEIGHBOURS>& pairs) const {
  return std::ranges::any_of(
             pairs, [&](const NEIGHBOURS& p) { return p.right == &block && has_larger_letters(block, *p.left); }) &&
         std::ranges::any_of(
             pairs, [&](const NEIGHBOURS& p) { return p.left == &block && has_larger_letters(block, *p.right); });
}

// The region's box without what sticks out on its sides: in large texts some dirt is taken for letters.
I2BOX column_of(const POLY_REGN& region) {
  constexpr std::ptrdiff_t FEW = 100;  // one in so many
  std::vector<i16> left, right;
  for (const CLUMP* clump : region.clumps)
    if (clump_space_kind(*clump) == 0) left.push_back(clump->box.x0), right.push_back(clump->box.x1);
  const std::ptrdiff_t few = std::ssize(left) / FEW;
  I2BOX box = region.box;
  if (few == 0) return box;
  std::ranges::nth_element(left, left.begin() + few);
  std::ranges::nth_element(right, right.end() - 1 - few);
  box.x0 = std::max(box.x0, left[few]);
  box.x1 = std::min(box.x1, right[right.size() - 1 - few]);
  return box.is_empty() ? region.box : box;
}

void measure_letters(const POLY_REGN& region, BLOCK& block) {
  const bool runs_down = region_test_flags(region, POLY_REGN::VERTICAL_TEXT);
  std::vector<i32> heights;
  for (const CLUMP* clump : region.clumps)
    if (clump_space_kind(*clump) == 0) heights.push_back(runs_down ? clump->box.width() : clump->box.height());
  if (heights.empty()) return;
  // That of capitals and tall letters: in a short text, half of the letters may be either.
  const auto tall = heights.begin() + static_cast<std::ptrdiff_t>(4 * heights.size() / 5);
  std::ranges::nth_element(heights, tall);
  block.letter_height = *tall;
  block.letters = heights.size();
}

// Whether most lines are long and end at one edge. Addresses and tables are no such text.
bool fills_its_column(const POLY_REGN& region, std::size_t letters) {
  constexpr std::size_t LEAST_LINES = 4, LEAST_LETTERS = 20;  // in a line
  const std::size_t lines = region.lines.size();
  if (lines == 0) return true;
  const auto is_full = [&](const LINE_REC* line) { return 8 * (region.box.x1 - line->box.x1) <= region.box.width(); };
  return lines >= LEAST_LINES && letters >= LEAST_LETTERS * lines &&
         2 * std::ranges::count_if(region.lines, is_full) > static_cast<std::ptrdiff_t>(lines);
}

// `text` is what its letters stand in: the region itself, or one inside it.
BLOCK text_block(POLY_REGN& region, const POLY_REGN& text) {
  BLOCK block{.box = column_of(text), .region = &region};
  measure_letters(text, block);
  block.is_prose = fills_its_column(text, block.letters);
  // A single line, such as the label of an axis, has no next one on either side.
  if (region_test_flags(text, POLY_REGN::VERTICAL_TEXT) && text.box.width() > 2 * block.letter_height) {
    block.runs_up = vertical_text_runs_up(text);
    block.runs_down = !block.runs_up;
  }
  return block;
}

// A dark band with light letters is noise that holds text. Its edges may look like some more, so the largest text
// counts.
const POLY_REGN* text_in_noise(const POLY_REGN& noise) {
  constexpr int MOST_LEVELS = 3;  // of regions one inside the other
  const POLY_REGN* largest = nullptr;
  const auto area = [](const POLY_REGN& region) { return i64{region.box.width()} * region.box.height(); };
  std::vector<const POLY_REGN*> level{&noise};
  for (int depth = 0; depth < MOST_LEVELS && !level.empty(); ++depth) {
    std::vector<const POLY_REGN*> inner;
    for (const POLY_REGN* around : level)
      for (const POLY_BASE* node : around->children)
        if (const POLY_REGN* region = as_region(node)) inner.push_back(region);
    for (const POLY_REGN* region : inner)
      if (region->type == TEXT_REGN && (!largest || area(*region) > area(*largest))) largest = region;
    level.swap(inner);
  }
  return largest;
}

// Where a picture is read. A dark band with a title may have grown together with a picture further on: what is read
// there is the title.
I2BOX place_of(const POLY_REGN& region) {
  constexpr i32 LOW = 8;  // times lower than both together
  I2BOX title;
  poly_tree_visit(region, [&title](const POLY_BASE& node) {
    const POLY_REGN* inner = as_region(&node);
    if (inner && inner->type == TEXT_REGN && region_test_flags(*inner, POLY_REGN::INVERSE)) title |= inner->box;
    return inner != nullptr;
  });
  const I2BOX& box = region.box;
  const bool is_band = !title.is_empty() && LOW * title.height() <= box.height() &&
                       std::min(title.y0 - box.y0, box.y1 - title.y1) <= title.height();
  return is_band ? title : box;
}

enum ROLE { TEXT, INSERT, NOISE };
ROLE role_of(const POLY_REGN& region) {
  switch (region.type) {
    case TABLE_REGN:
    case GRAPHIC_REGN:
    case PICTURE_REGN:
    case BOX_REGN:
    case NONBOX_REGN:
    case CONT_TABLE_REGN:
    case CONT_GR_REGN:
    case SIGN_REGN:
      return INSERT;
    case NOISE_REGN:
    case NOPARSE_REGN:
      return NOISE;
    default:
      return TEXT;
  }
}

struct RULE_LINE {
  I2BOX box;
  bool divides = false;  // what stands above it from what follows; all may be sides of a frame
};

// A level, or what stands in a frame on it.
class LEVEL {
 public:
  LEVEL(const std::vector<POLY_REGN*>& regions, std::vector<RULE_LINE> rules) : rules_(std::move(rules)) {
    for (POLY_REGN* region : regions) {
      const ROLE role = role_of(*region);
      const POLY_REGN* text = role == TEXT ? region : role == NOISE ? text_in_noise(*region) : nullptr;
      if (text)
        text_.push_back(text_block(*region, *text));
      else if (role == NOISE)
        noise_.push_back(region);
      else
        inserts_.push_back({place_of(*region), region, region->type != BOX_REGN});
    }
    if (text_.empty()) text_.swap(inserts_);
    box_ = bounds_of(text_);
    box_ |= bounds_of(inserts_);
  }

  std::vector<POLY_REGN*> in_order(int frames_left = MOST_DIVISIONS) {
    std::vector<POLY_REGN*> ordered;
    const bool is_small = text_.size() + inserts_.size() + noise_.size() <= TOO_MANY;
    if (is_small && frames_left > 0) close_frames(frames_left - 1);
    READER reader(box_, ordered);
    const auto is_cell = [](const BLOCK& b) { return b.region && b.region->type == CELL_REGN; };
    if (is_small && inserts_.empty() && std::ranges::all_of(text_, is_cell)) {
      reader.read_cells(std::move(text_));
      ordered.insert(ordered.end(), noise_.begin(), noise_.end());
      return ordered;
    }
    BLOCKS head, foot;
    if (is_small) {
      head = reader.take_running_line(text_, false);
      foot = reader.take_running_line(text_, true);
      for (const RULE_LINE& rule : rules_)
        if (rule.divides) text_.push_back({rule.box});
      reader.sort_out_inserts(text_, inserts_);
    }
    reader.read(std::move(head), {});
    reader.read(std::move(text_), std::move(inserts_));
    reader.read(std::move(foot), {});
    ordered.insert(ordered.end(), noise_.begin(), noise_.end());
    return ordered;
  }

 private:
  // Text flows past a frame as it does past a picture, whatever stands in it.
  void close_frames(int frames_left) {
    const i32 slack = PLACES(box_).slack();
    std::vector<I2BOX> lines;
    for (const RULE_LINE& rule : rules_) lines.push_back(rule.box);
    for (const I2BOX& frame : ruled_frames(lines, slack)) {
      I2BOX reach = frame;
      reach.outset(slack);
      const auto is_inside = [&reach](const I2BOX& box) { return reach.contains(box); };
      const auto crosses = [&](const BLOCK& b) { return b.box.overlaps(frame) && !is_inside(b.box); };
      if (std::ranges::any_of(text_, crosses)) continue;
      std::vector<POLY_REGN*> framed;
      for (BLOCKS* blocks : {&text_, &inserts_})
        std::erase_if(*blocks, [&](const BLOCK& b) {
          if (!is_inside(b.box)) return false;
          if (b.region) framed.push_back(b.region);
          framed.insert(framed.end(), b.framed.begin(), b.framed.end());
          return true;
        });
      std::vector<RULE_LINE> rules;  // those of the frame itself are none of its content
      I2BOX inner = frame;
      inner.outset(-slack);
      std::erase_if(rules_, [&](const RULE_LINE& rule) {
        if (inner.contains(rule.box)) rules.push_back(rule);
        return is_inside(rule.box);
      });
      if (framed.empty()) continue;
      framed = LEVEL(framed, std::move(rules)).in_order(frames_left);
      inserts_.push_back({.box = frame, .framed = std::move(framed)});
    }
    if (text_.empty()) text_.swap(inserts_);
  }

  std::vector<RULE_LINE> rules_;
  BLOCKS text_, inserts_;
  std::vector<POLY_REGN*> noise_;
  I2BOX box_;
};

// The rules below two items side by side may lie in one line, and be taken for one. The rule between the columns runs
// on through it.
void part_at_column_rules(std::vector<RULE_LINE>& rules) {
  constexpr i32 RUNS_ON = 40, MARGIN = 8;   // pixels
  constexpr std::size_t MOST_RULES = 2000;  // a drawing has more
  if (rules.size() > MOST_RULES) return;
  for (std::size_t i = 0; i < rules.size(); ++i) {
    const I2BOX line = rules[i].box;
    if (!rules[i].divides) continue;
    const auto parts = [&line](const RULE_LINE& rule) {
      const I2BOX& box = rule.box;
      return !rule.divides && box.x0 > line.x0 + MARGIN && box.x1 < line.x1 - MARGIN && box.y0 < line.y0 - RUNS_ON &&
             box.y1 > line.y1 + RUNS_ON;
    };
    const auto column_rule = std::ranges::find_if(rules, parts);
    if (column_rule == rules.end()) continue;
    const I2BOX between = column_rule->box;
    rules[i].box.x1 = static_cast<i16>(between.x0 - MARGIN);
    rules.push_back({I2BOX(between.x1 + MARGIN, line.y0, line.x1, line.y1), true});  // may cross another one
  }
}

}  // namespace

void regions_sort_reading_order(std::vector<POLY_REGN*>& regions, const POLY_REGN* around) {
  std::ranges::stable_sort(
      regions, {}, [](const POLY_REGN* r) { return std::tuple(r->box.y0, r->box.x0, r->box.y1, r->box.x1, r->type); });
  std::vector<RULE_LINE> rules;
  if (around && regions.size() <= TOO_MANY)
    for (const ZONE_PART* part : around->rule_parts)
      if (!part->box.is_empty())
        rules.push_back({part->box, part->kind == PART_HORIZONTAL || part->kind == PART_GRID_HORIZONTAL});
  part_at_column_rules(rules);
  regions = LEVEL(regions, std::move(rules)).in_order();
}

i32 region_compare_position(const POLY_BASE& a, const POLY_BASE& b) { return compare_position(a.box, b.box); }

}  // namespace zenk
