#include "Engine/blocking/noise/lone_marks.h"

#include <algorithm>
#include <cstdlib>
#include <span>
#include <unordered_set>
#include <utility>
#include <vector>

#include "Core/ocrclass/letters/clump_measures.h"
#include "Engine/blocking/lines/dashed_number.h"
#include "Engine/blocking/lines/joined_letters.h"
#include "Engine/blocking/records/region_blocking.h"

namespace zenk {

namespace {

template <class VISIT>
void for_each_clump(const POLY_REGN& region, VISIT visit) {
  for (const LINE_REC* line : region.lines)
    for (const CLUMP* clump : blocking_of(*line).clumps) visit(*clump);
}

// The middle height of the page's letters; 0 without any.
i32 height_of_letters(const std::vector<POLY_REGN*>& texts) {
  std::vector<i32> heights;
  for (const POLY_REGN* region : texts)
    for_each_clump(*region, [&heights](const CLUMP& clump) {
      if (reads_as_alnum(clump)) heights.push_back(clump.box.height());
    });
  if (heights.empty()) return 0;
  const auto middle = heights.begin() + std::ssize(heights) / 2;
  std::ranges::nth_element(heights, middle);
  return *middle;
}

constexpr f64 USUAL = 0.95, SMALL = 0.75, HIGHEST_NUMBER = 2.4;  // heights, of the page's letters

// A region's clumps, from line to line, without the dirt around them, which says nothing about a word.
std::vector<const CLUMP*> clumps_without_specks(const POLY_REGN& region, i32 usual_height) {
  std::vector<const CLUMP*> clumps;
  for_each_clump(region, [&](const CLUMP& clump) {
    if (5 * std::max(clump.box.width(), clump.box.height()) >= 2 * usual_height) clumps.push_back(&clump);
  });
  return clumps;
}

bool may_be_letter(const CLUMP& clump, f64 least_height) {
  constexpr f64 THINNEST = 0.05, THICKEST = 0.3;  // the strokes: of the letter's height
  const i32 height = clump.box.height();
  if (height < least_height || !reads_as_alnum(clump)) return false;
  const f64 stroke = clump_thickness(clump);
  return stroke >= THINNEST * height && stroke <= THICKEST * height;
}

// Digits of a label, letters set wide and those in the fields of a form have no line to speak for them. They are level
// and of one size. Where a rule has joined some, the wide clump stands for several.
bool is_row_of_letters(std::span<const CLUMP* const> clumps, i32 usual_height) {
  constexpr f64 ALIKE = 1.2, ALIKE_IN_WORD = 1.6;
  constexpr i32 LABEL = 4, WIDEST_GAP = 4, JOINED_WORD = 3;  // letters; heights
  i32 width = 0;
  for (const CLUMP* clump : clumps) width += clump->box.width();
  const bool is_word = std::ssize(clumps) > LABEL || width >= JOINED_WORD * usual_height;
  i32 pairs = 0, like_letters = 0;
  for (std::size_t i = 1; i < clumps.size(); ++i) {
    const I2BOX &box = clumps[i - 1]->box, &next = clumps[i]->box;
    const i32 widest = is_word ? WIDEST_GAP * box.height() : box.height();
    ++pairs;
    like_letters += std::min(box.height(), next.height()) >= (is_word ? SMALL : USUAL) * usual_height &&
                    approximately_equal_int(box.height(), next.height(), is_word ? ALIKE_IN_WORD : ALIKE) &&
                    (is_word ? 4 : 6) * std::abs(box.y1 - next.y1) <= box.height() && next.x0 - box.x1 <= widest;
  }
  return is_word ? 4 * like_letters >= 3 * pairs : like_letters == pairs;
}

// Old-style figures stand no higher than an "x", but for those that hang below the line or rise above.
bool may_be_number(std::span<const CLUMP* const> clumps, i32 usual_height) {
  constexpr f64 LEAST_HEIGHT = 0.75, MOST_HEIGHT = 1.6;
  for (std::size_t i = 0; i < clumps.size(); ++i) {
    const I2BOX& box = clumps[i]->box;
    if (!may_be_letter(*clumps[i], LEAST_HEIGHT * usual_height) || box.height() > MOST_HEIGHT * usual_height)
      return false;
    if (i == 0) continue;
    const I2BOX& before = clumps[i - 1]->box;
    const i32 lower = std::min(box.height(), before.height());
    const bool is_level = 6 * std::min(std::abs(box.y0 - before.y0), std::abs(box.y1 - before.y1)) <= lower;
    if (!is_level || 2 * (box.x0 - before.x1) > lower) return false;
  }
  return true;
}

// Two short strokes side by side say that what stands above is meant again.
bool is_ditto_mark(std::span<const CLUMP* const> clumps, i32 usual_height) {
  constexpr f64 LEAST_HEIGHT = 0.4, ALIKE = 1.3;
  if (clumps.size() != 2) return false;
  const I2BOX &left = clumps.front()->box, &right = clumps.back()->box;
  const i32 height = left.height();
  const auto is_stroke = [](const I2BOX& box) { return 2 * box.height() >= 3 * box.width(); };
  return height >= LEAST_HEIGHT * usual_height && is_stroke(left) && is_stroke(right) &&
         approximately_equal_int(height, right.height(), ALIKE) &&
         approximately_equal_int(left.width(), right.width(), ALIKE) && 4 * std::abs(left.y0 - right.y0) <= height &&
         right.x0 - left.x1 <= height;
}

bool is_joined_word(std::span<const CLUMP* const> clumps, i32 usual_height) {
  constexpr f64 HIGHEST = 3;
  if (clumps.size() != 1) return false;
  const i32 height = clumps.front()->box.height();
  return height >= SMALL * usual_height && height <= HIGHEST * usual_height && may_be_joined_letters(*clumps.front());
}

bool holds_text(const POLY_REGN& region, i32 usual_height) {
  constexpr i32 IN_LINE = 2, SURELY_IN_LINE = 4;  // line score of each clump
  constexpr i32 LARGE = 3;                        // letters of a title do not see each other
  const std::vector<const CLUMP*> clumps = clumps_without_specks(region, usual_height);
  const i32 count = static_cast<i32>(clumps.size());
  const POLY_REGN* const around = as_region(region.parent);
  const f64 letter_height = (around && around->type == CELL_REGN ? SMALL : USUAL) * usual_height;
  const auto any_letter = [&clumps](f64 least_height) {
    return std::ranges::any_of(clumps, [=](const CLUMP* clump) { return may_be_letter(*clump, least_height); });
  };
  if (count < 2) return any_letter(SMALL * usual_height) || is_joined_word(clumps, usual_height);
  const bool is_one_line = region.lines.size() == 1;
  if (is_one_line && (is_ditto_mark(clumps, usual_height) ||
                      is_dashed_number(clumps, SMALL * usual_height, HIGHEST_NUMBER * usual_height)))
    return true;
  const bool is_title = count > 2 && blocking_of(region)->med_size >= LARGE * usual_height;
  if (region.textline < IN_LINE * count && !is_title)
    return is_one_line && ((any_letter(letter_height) && is_row_of_letters(clumps, usual_height)) ||
                           may_be_number(clumps, usual_height));
  const auto height_of = [](const CLUMP* clump) { return clump->box.height(); };
  return any_letter(letter_height) || (region.textline >= SURELY_IN_LINE * count &&
                                       2 * std::ranges::max(clumps, {}, height_of)->box.height() >= usual_height);
}

// Worn rules leave dashes, and dirt between two lines makes a line of its own. Those of a table's empty cells stand far
// apart, beside a figure.
bool is_line_of_marks(const LINE_REC& record, i32 usual_height) {
  constexpr f64 LOW = 0.5;
  const BK_LINE& line = blocking_of(record);
  const auto is_letter = [usual_height](const CLUMP* clump) { return may_be_letter(*clump, SMALL * usual_height); };
  if (line_test_flags(record, LINE_REC::KEEP) || line.clumps.empty()) return false;
  if (line.clumps.size() == 1) return !is_letter(line.clumps.front());
  const bool has_letter = std::ranges::any_of(line.clumps, is_letter);
  const auto is_near = [usual_height](const CLUMP* left, const CLUMP* right) {
    return left && right && right->box.x0 - left->box.x1 < usual_height;
  };
  i32 low = 0, dashes = 0;
  for (const CLUMP* clump : line.clumps) {
    const bool is_low = clump->box.height() < LOW * usual_height;
    const bool is_of_cell =
        has_letter && !is_near(line.clumps.get_prev(clump), clump) && !is_near(clump, line.clumps.get_next(clump));
    low += is_low;
    dashes += is_low && !is_of_cell && clump->box.width() >= 2 * clump->box.height();
  }
  return low == line.clumps.size() || 4 * dashes >= 3 * line.clumps.size();
}

// Tells the marks of a table from dirt: its dashes, ticks and lone small letters stand in a row of words, the letters
// on its baseline, the others where other rows have them, too.
class MarksInRows {
 public:
  MarksInRows(std::vector<const BK_LINE*> rows, const std::vector<const BK_LINE*>& marks, i32 usual_height)
      : usual_height_(usual_height) {
    std::ranges::sort(rows, {}, baseline_of);
    for (const BK_LINE* mark : marks) add(*mark, rows);
    std::ranges::sort(marks_, {}, [](const MARK& mark) { return mark.box.x0; });
  }

  std::unordered_set<const BK_LINE*> find() const {
    std::unordered_set<const BK_LINE*> found;
    for (std::size_t i = 0; i < marks_.size(); ++i)
      if (is_small_letter(marks_[i]) || repeats(i)) found.insert(marks_[i].line);
    return found;
  }

 private:
  struct MARK {
    const BK_LINE *line, *row;
    I2BOX box;
    i32 rise;  // of its foot above the row's baseline
  };
  static i32 baseline_of(const BK_LINE* row) { return row->clumps.front()->baseline; }

  void add(const BK_LINE& line, const std::vector<const BK_LINE*>& rows) {
    I2BOX box;
    for (const CLUMP* clump : line.clumps) box |= clump->box;
    const i32 middle = (box.y0 + box.y1) / 2;
    const auto row = std::ranges::lower_bound(rows, middle - usual_height_ / 3, {}, baseline_of);
    if (row == rows.end() || baseline_of(*row) - usual_height_ > middle + usual_height_ / 3) return;
    const CLUMP& nearest = box.x0 < (*row)->left ? *(*row)->clumps.front() : *(*row)->clumps.back();
    marks_.push_back({&line, *row, box, nearest.baseline - box.y1});
  }
  bool is_small_letter(const MARK& mark) const {
    constexpr f64 LOWEST = 0.55;
    return mark.line->clumps.size() == 1 && 6 * std::abs(mark.rise) <= usual_height_ &&
           may_be_letter(*mark.line->clumps.front(), LOWEST * usual_height_);
  }
  bool are_alike(const MARK& a, const MARK& b) const {
    const auto differ = [this](i32 x, i32 y) { return 8 * std::abs(x - y) > usual_height_; };
    return a.row != b.row && !differ(a.rise, b.rise) && !differ(a.box.x0, b.box.x0) && !differ(a.box.x1, b.box.x1) &&
           !differ(a.box.height(), b.box.height());
  }
  // Whether two other rows have the same. Looks at the next ones by column alone: dirt may be plenty.
  bool repeats(std::size_t i) const {
    constexpr std::size_t REACH = 8;
    const std::size_t first = i - std::min(i, REACH), last = std::min(i + REACH + 1, marks_.size());
    return std::count_if(marks_.begin() + first, marks_.begin() + last,
                         [&](const MARK& other) { return are_alike(marks_[i], other); }) >= 2;
  }

  const i32 usual_height_;
  std::vector<MARK> marks_;
};

void remove_lines_of_marks(POLY_REGN& region, i32 usual_height) {
  std::vector<const BK_LINE*> rows, marks;
  for (const LINE_REC* line : region.lines)
    if (const BK_LINE& content = blocking_of(*line); !content.clumps.empty())
      (is_line_of_marks(*line, usual_height) ? marks : rows).push_back(&content);
  if (marks.empty()) return;
  const std::unordered_set<const BK_LINE*> of_rows = MarksInRows(std::move(rows), marks, usual_height).find();
  if (of_rows.size() == marks.size()) return;
  for (const BK_LINE* mark : marks)
    if (!of_rows.contains(mark)) region_delete_line(region, *mark->owner);
  bk_regn_height_stats(*blocking_of(region), region);
}

}  // namespace

void remove_lone_marks(std::vector<POLY_REGN*>& texts) {
  const i32 usual_height = height_of_letters(texts);
  std::erase_if(texts, [usual_height](POLY_REGN* region) {
    const bool is_free = region->text_state == STATE_UNDECIDED && !region->lines.empty() &&
                         !region_test_flags(*region, POLY_REGN::FROM_ZONE);
    if (!is_free) return false;
    if (holds_text(*region, usual_height)) {
      if (region->lines.size() > 1) remove_lines_of_marks(*region, usual_height);
      return false;
    }
    region->type = NOISE_REGN;
    return true;
  });
}

}  // namespace zenk
