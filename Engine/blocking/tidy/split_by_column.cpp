/*
 * Cuts texts that run across several columns or hold pieces that don't belong together. With
 * columns known, a cutter first lengthens and widens them, then cuts column after column out of
 * each text that straddles them, letter by letter; the parts get new lines and go to the end of
 * the list. Without columns, three further passes look for a sideways jump, for rows of a table
 * below a text, or for a line far wider than its block, and cut between two lines. They share one
 * loop that puts each upper part before what is left of its text.
 */
#include "Engine/blocking/tidy/split_by_column.h"

#include <algorithm>
#include <array>
#include <cstdlib>
#include <iterator>
#include <memory>
#include <optional>
#include <string_view>
#include <unordered_map>
#include <utility>
#include <vector>

#include "Core/ocrclass/records/letter.h"
#include "Engine/blocking/grid/make_lines.h"
#include "Engine/blocking/tidy/columns/column_estimate.h"
#include "Engine/blocking/tidy/regions/cut_around.h"
#include "Engine/blocking/tidy/regions/region_places.h"
#include "host/base/statistics.h"

namespace zenk {

namespace {

I2BOX outset(const I2BOX& box, i32 n) { return outset(box, n, n); }

// --- Numbers between two columns ---

struct CHARACTER_COUNTS {
  i32 digits = 0, look_like_l = 0, marks = 0, others = 0;

  void add(char32_t code) {
    // Small l, i and o are counted as digits, since figures are easily read as these.
    constexpr std::u32string_view DIGITS = U"0123456789lio", MARKS = U".,/%-";
    if (DIGITS.find(code) != DIGITS.npos)
      ++digits, look_like_l += code == U'l' || code == U'1';
    else
      ++(MARKS.find(code) != MARKS.npos ? marks : others);
  }
  // At least one digit must be something other than "l" or "1", so strokes alone prove nothing. A
  // mark weighs half a digit: three digits and two marks make 8 and outweigh up to four other
  // characters.
  bool are_numbers() const { return digits > look_like_l && marks + 2 * digits >= 2 * others; }
};

// Takes the first reading of the first letter in each clump. Clumps without one are passed over,
// and a text with no readings at all has no numbers.
bool has_numbers(const POLY_REGN& region) {
  CHARACTER_COUNTS counts;
  for (const LINE_REC* line : region.lines)
    for (const CLUMP* clump : blocking_of(*line).clumps)
      if (const LETTER_REC* letter = clump->letters.front())
        if (const CHOICE* reading = letter->candidates.front()) counts.add(choice_code(*reading, 0));
  return counts.are_numbers();
}

}  // namespace

// Figures count only when they stand wholly between the two columns and share rows with the left
// one. The gap then shrinks to a thirtieth of an inch, 10 pixels at 300 dpi, so that
// widened_columns adds about 5 to each side and leaves the figures outside both columns.
i32 gap_to_numeric_column(const I2BOX& left, i32 right_x0, const REGION_LIST& texts, i32 gap, i32 dpi) {
  const bool any = std::ranges::any_of(texts, [&](const POLY_REGN* region) {
    const I2BOX& box = region->box;
    return box.x0 > left.x1 && box.x1 < right_x0 && box.v_overlap(left) > 0 && has_numbers(*region);
  });
  return any ? dpi / 30 : gap;
}

// --- What stands beside a region ---

namespace {

constexpr i32 COLUMN_SLACK = 5;  // pixels that a text may reach out of its column

// Calls `visit` for the lines of the texts in the column.
template <class VISIT>
void for_each_line_in(const REGION_LIST& texts, const I2BOX& column, VISIT&& visit) {
  // A text must fit as a whole: one that reaches out further than the slack adds none of its
  // lines, not even those inside the column.
  const I2BOX area = outset(column, COLUMN_SLACK);
  for (const POLY_REGN* region : texts)
    if (area.contains(region->box))
      for (const LINE_REC* line : region->lines) visit(*region, *line);
}

}  // namespace

// Finds the free room around `area`. Lines level with it set the sides: the furthest right end in
// the left column, the furthest left start in the right one. Lines above or below set top and
// bottom, but only if they reach in past the area's near side. A side that no line sets keeps the
// area's own edge, which crosses_gutter takes as not free.
I2BOX column_gutter_box(const REGION_LIST& texts, const I2BOX& left, const I2BOX& right, const I2BOX& area) {
  std::optional<i32> x0, x1, y0, y1;
  const auto raise = [](std::optional<i32>& value, i32 to) { value = value ? std::max(*value, to) : to; };
  const auto lower = [](std::optional<i32>& value, i32 to) { value = value ? std::min(*value, to) : to; };
  const auto close_off = [&](const I2BOX& line, bool reaches_in) {
    if (!reaches_in) return;
    if (line.y1 <= area.y0) raise(y0, line.y1);
    if (line.y0 >= area.y1) lower(y1, line.y0);
  };
  for_each_line_in(texts, left, [&](const POLY_REGN&, const LINE_REC& line) {
    if (line.box.v_overlap(area) > 0) raise(x0, line.box.x1);
    close_off(line.box, line.box.x1 > area.x0);
  });
  for_each_line_in(texts, right, [&](const POLY_REGN&, const LINE_REC& line) {
    if (line.box.v_overlap(area) > 0) lower(x1, line.box.x0);
    close_off(line.box, line.box.x0 < area.x1);
  });
  return {x0.value_or(area.x0), y0.value_or(area.y0), x1.value_or(area.x1), y1.value_or(area.y1)};
}

// Compares each line of the region with the lines level with it in the column. Where nothing
// stands level, or the region has no lines, the answer is true.
bool same_text_size_beside(const REGION_LIST& texts, const POLY_REGN& region, const I2BOX& column) {
  constexpr f64 SAME = 1.8;
  const auto size_of = [](const POLY_REGN& owner, const LINE_REC& line) {
    return text_size_of(blocking_of(line), *blocking_of(owner)).x;
  };
  bool same = true;
  for_each_line_in(texts, column, [&](const POLY_REGN& other, const LINE_REC& beside) {
    if (!same || &other == &region || beside.box.v_overlap(region.box) <= 0) return;
    const f64 size = size_of(other, beside);
    for (const LINE_REC* line : region.lines)
      if (line->box.v_overlap(beside.box) > 0) same &= approximately_equal_double(size, size_of(region, *line), SAME);
  });
  return same;
}

// --- By columns ---

namespace {

// The columns, widened to the middle of the gap to their nearest neighbour; the highest one first.
std::vector<I2BOX> widened_columns(const DLIST<POLY_BASE>& columns, const REGION_LIST& texts, i32 dpi) {
  constexpr i32 WIDEST_GAP = 99;
  std::vector<I2BOX> widened;
  for (const POLY_BASE* column : columns) {
    const I2BOX& box = column->box;
    const POLY_BASE* nearest = nullptr;
    // h_overlap is negative for boxes that stand apart, so the largest value belongs to the
    // nearest neighbour, and its negative is the gap.
    for (const POLY_BASE* other : columns)
      if (other != column && other->box.v_overlap(box) > 0 &&
          (!nearest || other->box.h_overlap(box) > nearest->box.h_overlap(box)))
        nearest = other;
    I2BOX& wide = widened.emplace_back(box);
    const i32 gap = nearest ? -nearest->box.h_overlap(box) : 0;
    if (gap < 1 || gap > WIDEST_GAP) continue;
    const bool is_left = box.x0 < nearest->box.x0;
    const I2BOX &left = is_left ? box : nearest->box, &right = is_left ? nearest->box : box;
    // The left one grows by one pixel less, so that the two don't meet: with a gap of 20 between
    // 100 and 120, the left ends at 109 and the right starts at 110. Both outer sides move out by
    // the same amount.
    wide.outset(gap_to_numeric_column(left, right.x0, texts, gap, dpi) / 2 - is_left, 0);
  }
  // The tallest comes first. find_cut sorts by the left edge without disturbing this order, so of
  // two columns that start at the same x the taller one leads.
  std::ranges::stable_sort(widened, {}, [](const I2BOX& box) { return -box.height(); });
  return widened;
}

// Whether the lines run on over the column's sides. The gap between two columns of text is the widest of a line; in
// rows of figures, and where a sentence happens to have a space there, it is one of many.
bool lines_run_over(const POLY_REGN& region, const I2BOX& column) {
  constexpr f64 STANDS_OUT = 0.8;
  int over = 0, parted = 0;
  std::vector<I2BOX> letters;
  for (const LINE_REC* line : region.lines) {
    letters.clear();
    for (const CLUMP* clump : blocking_of(*line).clumps) letters.push_back(clump->box);
    std::ranges::sort(letters, {}, &I2BOX::x0);
    i32 at_side = 0, elsewhere = 0, end = letters.empty() ? 0 : letters.front().x1;
    for (const I2BOX& letter : letters) {
      // The gap is measured from the furthest right end so far, as letters may overlap. For the
      // first letter it is negative and changes nothing.
      const i32 gap = letter.x0 - end;
      const auto lies_in_gap = [&](i32 x) { return end <= x && x <= letter.x0; };
      i32& widest = lies_in_gap(column.x0) || lies_in_gap(column.x1) ? at_side : elsewhere;
      widest = std::max(widest, gap);
      end = std::max<i32>(end, letter.x1);
    }
    const bool reaches_over = letters.size() > 1 && ((letters.front().x0 < column.x0 && column.x0 < end) ||
                                                     (letters.front().x0 < column.x1 && column.x1 < end));
    // With a gap of 30 at the side, a gap of 24 or more elsewhere makes the line run over. Where
    // the side goes through a letter, at_side stays 0 and the line always counts as running over.
    if (reaches_over) ++(elsewhere >= STANDS_OUT * at_side ? over : parted);
  }
  return over > parted;
}

// Whether nearly all lines have a gap between the two columns. However narrow it is: in a text that is read across, no
// place is free in line after line.
bool has_gutter(const POLY_REGN& region, const I2BOX& left, const I2BOX& right) {
  constexpr i32 LEAST_LINES = 4, MOST_CROSSED = 4;  // one in so many
  constexpr f64 LEAST_GAP = 0.25;                   // text sizes
  i32 crossed = 0;
  for (const LINE_REC* line : region.lines) {
    const f64 least = LEAST_GAP * text_size_of(blocking_of(*line), *blocking_of(region)).x;
    // The gap starts as wide as the line and shrinks from both ends, as each letter pushes the end
    // on its own side of the middle. A line that stands in one column alone is left with no gap
    // and counts as crossed.
    i32 x0 = line->box.x0, x1 = line->box.x1;  // of the gap around the gutter
    const i32 middle = (left.x1 + right.x0) / 2;
    for (const CLUMP* clump : blocking_of(*line).clumps) {
      const I2BOX& box = clump->box;
      if (box.x0 + box.x1 < 2 * middle)
        x0 = std::max<i32>(x0, box.x1);
      else
        x1 = std::min<i32>(x1, box.x0);
    }
    crossed += x1 - x0 < least || x0 > right.x0 || x1 < left.x1;
  }
  return region.lines.size() >= LEAST_LINES && MOST_CROSSED * crossed <= region.lines.size();
}

// The same for a line or two that page parse has taken for a text over both columns, where everything must fit: the
// letters, and a gap as wide as that between the columns, which may hold a piece of the rule between them.
bool continues_columns(const POLY_REGN& region, const I2BOX& left, const I2BOX& right, const REGION_LIST& texts) {
  constexpr f64 SLACK = 0.5;  // text sizes
  // The text and the column must share more than three quarters of the wider one's width, and the
  // text must come within one line height of the region.
  const auto stands_in = [&](const POLY_REGN* text, const I2BOX& column) {
    return text != &region && !text->lines.empty() && blocking_of(*text) &&
           4 * text->box.h_overlap(column) > 3 * std::max(text->box.width(), column.width()) &&
           outset(text->box, 0, text->lines.front()->box.height()).v_overlap(region.box) > 0;
  };
  for (const I2BOX* column : {&left, &right}) {
    const auto text = std::ranges::find_if(texts, [&](const POLY_REGN* other) { return stands_in(other, *column); });
    if (text == texts.end()) return false;
    // The line next to the region is compared: the first of a text below it, the last of one above
    // it.
    const bool is_below = (*text)->box.y0 > region.box.y0;
    const LINE_REC& next = is_below ? *(*text)->lines.front() : *(*text)->lines.back();
    for (const LINE_REC* line : region.lines)
      if (!have_letters_of_one_height(blocking_of(*line), blocking_of(next))) return false;
  }
  for (const LINE_REC* line : region.lines) {
    const i32 slack = static_cast<i32>(SLACK * text_size_of(blocking_of(*line), *blocking_of(region)).x);
    // With the columns ending at 500 and starting at 540, and a slack of 10, no letter may reach
    // into 510 to 530. A clump that lies wholly within 490 to 550 is let through as a piece of the
    // rule. The gutter stays at least one pixel wide, even when the slack would use it up.
    const I2BOX gutter(left.x1 + slack, line->box.y0, std::max(right.x0 - slack, left.x1 + slack + 1), line->box.y1);
    for (const CLUMP* clump : blocking_of(*line).clumps) {
      const bool is_piece_of_rule = clump->box.x0 >= left.x1 - slack && clump->box.x1 <= right.x0 + slack;
      if (!is_piece_of_rule && clump->box.h_overlap(gutter) > 0) return false;
    }
  }
  return !region.lines.empty();
}

// Two columns go on in a text that runs across both, right above or below them. Returns these texts.
std::vector<const POLY_REGN*> lengthen_columns(POLY_LIST& columns, const REGION_LIST& texts, i32 dpi) {
  std::vector<const POLY_REGN*> both;
  // The two must not overlap sideways and must share over four fifths of the lower one's height.
  const auto are_a_pair = [](const I2BOX& left, const I2BOX& right) {
    return left.x1 <= right.x0 && 5 * left.v_overlap(right) > 4 * std::min(left.height(), right.height());
  };
  for (const POLY_REGN* region : texts) {
    if (!blocking_of(*region) || region->lines.empty()) continue;
    const I2BOX& box = region->box;
    const I2BOX near = outset(box, dpi / 10);
    // The text, grown by a tenth of an inch, must cover four fifths of the column's width and
    // touch it, yet lie beside less than half of the lower one's height. So it stands at an end of
    // the column and not in the middle of it.
    const auto stands_at = [&](const POLY_BASE* column) {
      return 5 * near.h_overlap(column->box) >= 4 * column->box.width() && near.v_overlap(column->box) > 0 &&
             2 * box.v_overlap(column->box) < std::min(box.height(), column->box.height());
    };
    std::vector<POLY_BASE*> ending;
    std::ranges::copy_if(columns, std::back_inserter(ending), stands_at);
    for (POLY_BASE* left : ending) {
      const auto goes_on = [&](const POLY_BASE* right) {
        return are_a_pair(left->box, right->box) &&
               (has_gutter(*region, left->box, right->box) || continues_columns(*region, left->box, right->box, texts));
      };
      const auto right = std::ranges::find_if(ending, goes_on);
      if (right == ending.end()) continue;
      for (POLY_BASE* column : {left, *right})
        column->box.y0 = std::min(column->box.y0, box.y0), column->box.y1 = std::max(column->box.y1, box.y1);
      for (DLIST_ITERATOR column(columns); *column;) {  // the text passed for one itself
        if (near.contains(column->box))
          delete column.remove();
        else
          ++column;
      }
      both.push_back(region);
      // Has to stop here: `ending` may still point to columns that the loop above has ended.
      break;
    }
  }
  return both;
}

// Cuts one text at a time into the parts that belong to the columns, which stay the same for the
// whole pass. It has to live until the last text is cut, because it holds the regions that were
// emptied on the way.
class ColumnCutter {
 public:
  ColumnCutter(const REGION_LIST& texts, POLY_LIST& columns, bool one_line_regions, i32 dpi)
      : texts_(texts),
        over_both_(lengthen_columns(columns, texts, dpi)),
        columns_(widened_columns(columns, texts, dpi)),
        one_line_regions_(one_line_regions) {}

  // The columns are widened and may touch, so a text inside one of them can graze its neighbour;
  // two columns must each hold only a piece of it.
  bool may_straddle(const POLY_REGN& region) const {
    return std::ranges::count_if(columns_, [&region](const I2BOX& column) {
             return column.overlaps(region.box) && !column.contains(region.box);
           }) > 1;
  }

  // All parts, also the region itself when some of it is left; nothing when it stays whole.
  REGION_LIST split_region_by_columns(POLY_REGN& region) {
    // A text of several lines is not cut where each region is to have one line.
    if (one_line_regions_ && region.lines.size() > 1) return {};
    const std::optional<I2BOX> column = find_cut(region);
    const bool is_over_both = std::ranges::find(over_both_, &region) != over_both_.end();
    if (!column || (!is_over_both && lines_run_over(region, *column))) return {};
    // The words are noted while the lines still stand, because take_lines_apart comes next and the
    // parts are cut from loose letters.
    for (const LINE_REC* line : region.lines)
      note_words(blocking_of(*line), text_size_of(blocking_of(*line), *blocking_of(region)).x);
    take_lines_apart(region);
    // Each round takes a part from the end, looks for a further column in it and puts the pieces
    // back until none can be cut. A text across three columns thus loses the leftmost first, and
    // the rest is cut again.
    REGION_LIST open = cut(region, *column), parts;
    while (!open.empty()) {
      POLY_REGN& part = *open.back();
      open.pop_back();
      // Counted before the cut, which may move the letters out of the part.
      const i32 letters = part.clumps.size();
      const std::optional<I2BOX> next = find_cut(part);
      REGION_LIST pieces;
      if (next) pieces = cut(part, *next);
      // A part that keeps all of its letters would be cut for ever.
      const bool stays_whole = !next || (pieces.size() == 1 && pieces[0]->clumps.size() == letters);
      if (stays_whole)
        parts.push_back(pieces.empty() ? &part : pieces[0]);
      else
        open.insert(open.end(), pieces.begin(), pieces.end());
    }
    return parts;
  }

 private:
  std::optional<I2BOX> find_cut(const POLY_REGN& region) const;
  bool crosses_gutter(const POLY_REGN& region, const I2BOX& left, const I2BOX& right, const I2BOX& centres) const;

  void note_words(const BK_LINE& line, f64 x_height);
  REGION_LIST cut(POLY_REGN& region, const I2BOX& column) {
    // A letter goes where the middle of its word lies, so a word on the edge of a column is not
    // torn. Letters that were not noted go by their own middle.
    const auto place_of = [this](const CLUMP& clump) {
      const auto word = words_.find(&clump);
      return word != words_.end() ? word->second : middle_of(clump.box);
    };
    return cut_around(region, column, place_of, emptied_);
  }

  // The caller's list, which loses each text once it is cut; later texts are compared only with
  // those still in it.
  const REGION_LIST& texts_;
  const std::vector<const POLY_REGN*> over_both_;  // texts of two columns
  const std::vector<I2BOX> columns_;
  const bool one_line_regions_;
  std::unordered_map<const CLUMP*, I2COORD> words_;  // the middle of the word that a letter is in
  DISSOLVED emptied_;                                // the list of texts refers to them until all is cut
};

// The column to cut out first.
std::optional<I2BOX> ColumnCutter::find_cut(const POLY_REGN& region) const {
  constexpr i32 LEAST_COMMON = 10;
  constexpr f64 SAME_WIDTH = 1.1;
  I2BOX centres;
  // Letters are looked for in both places, as this is called for a text with its lines and again
  // for parts whose letters are loose. Their middles are used, so a letter that only leans over an
  // edge does not count as outside.
  for (const CLUMP* clump : region.clumps) centres |= middle_of(clump->box);
  for (const LINE_REC* line : region.lines)
    for (const CLUMP* clump : blocking_of(*line).clumps) centres |= middle_of(clump->box);
  if (std::ranges::any_of(columns_, [&](const I2BOX& column) { return column.contains(centres); })) return {};

  std::vector<I2BOX> touched, kept;
  for (const I2BOX& column : columns_)
    if (column.overlaps(centres)) touched.push_back(column);
  for (const I2BOX& column : touched) {
    // Two touched columns that share over 10 pixels both ways are both left out, since either
    // could claim the letters. The test goes by address, so `column` has to be the element of
    // `touched` itself.
    const bool is_ambiguous = std::ranges::any_of(touched, [&](const I2BOX& other) {
      return &other != &column && column.h_overlap(other) > LEAST_COMMON && column.v_overlap(other) > LEAST_COMMON;
    });
    if (!is_ambiguous) kept.push_back(column);
  }
  if (touched.size() < 2 || kept.empty()) return {};
  std::ranges::stable_sort(kept, {}, [](const I2BOX& column) { return column.x0; });
  // These are the same column when only one is kept, as with three touched ones of which two
  // overlap.
  const I2BOX &left = kept.front(), &right = kept.back();
  if (!same_text_size_beside(texts_, region, left) || !same_text_size_beside(texts_, region, right)) return {};
  const bool are_a_pair = touched.size() == 2 && kept.size() == 2 &&
                          approximately_equal_double(left.width(), right.width(), SAME_WIDTH) &&
                          approximately_equal_double(centres.x0 + centres.x1, left.x0 + right.x1, SAME_WIDTH);
  if (are_a_pair && crosses_gutter(region, left, right, centres)) return {};
  return left;
}

// Whether the region is a text of its own, in the middle over both columns.
bool ColumnCutter::crosses_gutter(const POLY_REGN& region, const I2BOX& left, const I2BOX& right,
                                  const I2BOX& centres) const {
  constexpr f64 MOST_ROOM = 4;  // text sizes
  const I2BOX gutter = column_gutter_box(texts_, left, right, centres);
  // Needs lines of the columns on all four sides, since a side without any comes back as the edge
  // of `centres` and fails the strict test.
  const bool is_free_around =
      gutter.x0 < centres.x0 && gutter.y0 < centres.y0 && gutter.x1 > centres.x1 && gutter.y1 > centres.y1;
  if (!is_free_around || region.lines.empty()) return false;
  i32 room = 0;
  for (const LINE_REC* line : region.lines) room += line->box.x0 - gutter.x0 + gutter.x1 - line->box.x1;
  const f64 size = text_size_of(blocking_of(*region.lines.front()), *blocking_of(region)).x;
  // The room left and right is averaged over the lines: with a text size of 20 and two lines, more
  // than 160 pixels are needed in all.
  return room > MOST_ROOM * size * static_cast<f64>(region.lines.size());
}

// A number may fill the gutter: its figures stay together.
void ColumnCutter::note_words(const BK_LINE& line, f64 x_height) {
  constexpr f64 WORD_GAP = 0.35;  // heights of an "x"
  std::vector<const CLUMP*> letters(line.clumps.begin(), line.clumps.end());
  std::ranges::sort(letters, {}, [](const CLUMP* letter) { return letter->box.x0; });
  for (auto first = letters.begin(); first != letters.end();) {
    I2BOX word = (*first)->box;
    // The word grows as the search goes, so the letters must come from left to right. With an "x"
    // of 20, gaps of up to 7 pixels stay within a word.
    const auto goes_on = [&](const CLUMP* letter) {
      if (letter->box.x0 - word.x1 > WORD_GAP * x_height) return false;
      word |= letter->box;
      return true;
    };
    const auto end = std::find_if_not(first + 1, letters.end(), goes_on);
    // Set only when the word is complete, so that all its letters get the same place.
    for (; first != end; ++first) words_[*first] = middle_of(word);
  }
}

}  // namespace

// Returns whether a text was cut. `columns` may have been lengthened even when none was.
bool split_by_column(REGION_LIST& texts, POLY_LIST& columns, const SPLIT_PASS& pass, i32 dpi) {
  ColumnCutter cutter(texts, columns, pass.one_line_regions, dpi);
  REGION_LIST whole, parts;
  for (std::size_t i = 0; i < texts.size();) {
    POLY_REGN& region = *texts[i];
    const bool may_split = region.text_state != STATE_YES && region.parent && blocking_of(region) &&
                           !region_test_flags(region, PICTURE_CAPTION) && cutter.may_straddle(region);
    const REGION_LIST found = may_split ? cutter.split_region_by_columns(region) : REGION_LIST();
    if (found.empty()) {
      ++i;
      continue;
    }
    // `i` stays, as the next text moves up to this place. The parts are kept aside until the end,
    // so this loop doesn't visit them again.
    texts.erase(texts.begin() + static_cast<std::ptrdiff_t>(i));
    parts.insert(parts.end(), found.begin(), found.end());
  }
  if (parts.empty()) return false;
  // The parts hold loose letters up to here, so the lines must be made before they are boxed and
  // join the list.
  MakeLines(parts, dpi, &pass.skew);
  Boxup(parts, nullptr, pass.one_line_regions, pass.flags);
  texts.insert(texts.end(), parts.begin(), parts.end());
  return true;
}

// A text belongs to the first column that has its middle, give or take the slack, and nine tenths
// of its width: 180 of 200 pixels. Without a column for both texts the answer is false, as it is
// for columns that overlap sideways.
bool stand_in_two_columns(const POLY_REGN& a, const POLY_REGN& b, const DLIST<POLY_BASE>& columns) {
  const auto column_of = [&columns](const POLY_REGN& text) -> const POLY_BASE* {
    const I2BOX& box = text.box;
    for (const POLY_BASE* column : columns)
      if (outset(column->box, COLUMN_SLACK).contains(middle_of(box)) &&
          10 * column->box.h_overlap(box) >= 9 * box.width())
        return column;
    return nullptr;
  };
  const POLY_BASE *left = column_of(a), *right = left ? column_of(b) : nullptr;
  return right && left != right && left->box.h_overlap(right->box) <= 0;
}

// --- Between two lines ---

namespace {

bool may_split(const POLY_REGN& region) {
  return region.text_state == STATE_UNDECIDED && region.parent && region.bk_regn;
}

// Puts what `cut` has taken off each text before it in the list.
template <class CUT>
void cut_texts(REGION_LIST& texts, const SPLIT_PASS& pass, CUT&& cut) {
  REGION_LIST all;
  for (POLY_REGN* region : texts) {
    while (POLY_REGN* upper = cut(*region)) all.push_back(upper);
    all.push_back(region);
  }
  if (all.size() == texts.size()) return;
  texts = std::move(all);
  Boxup(texts, nullptr, pass.one_line_regions, pass.flags);
}

std::vector<LINE_REC*> lines_of(const POLY_REGN& region) { return {region.lines.begin(), region.lines.end()}; }

// Less than a fifth of the narrower one: for widths of 300 and 500, under 60 pixels.
bool shares_few_columns(const I2BOX& a, const I2BOX& b) { return 5 * a.h_overlap(b) < std::min(a.width(), b.width()); }

// The first line that goes on beside the ones above, with all that follow.
LINE_REC* find_column_jump(const std::vector<LINE_REC*>& lines) {
  constexpr std::size_t LEAST_LINES = 4;
  if (lines.size() < LEAST_LINES) return nullptr;
  std::vector<I2BOX> from(lines.size());  // all lines from there on
  I2BOX below;
  for (std::size_t i = lines.size(); i-- > 0;) from[i] = below |= lines[i]->box;
  I2BOX above, row = lines[0]->box;
  for (std::size_t i = 1; i < lines.size(); ++i) {
    const I2BOX &box = lines[i]->box, &before = lines[i - 1]->box;
    // Lines that share over four fifths of the lower one's height form a row. A jump is looked for
    // only where a new row begins, so pieces of one row are never taken for it.
    if (5 * box.v_overlap(before) > 4 * std::min(box.height(), before.height())) {
      row |= box;
      continue;
    }
    above |= row;
    row = box;
    // Both the row and all that follows must lie beside what is above. After three lines from 0 to
    // 300, a fourth from 400 to 700 is a jump, unless a later line comes back below the first
    // three.
    if (shares_few_columns(row, above) && row.v_overlap(above) < above.height() && shares_few_columns(from[i], above))
      return lines[i];
  }
  return nullptr;
}

}  // namespace

void split_at_column_jump(REGION_LIST& texts, const SPLIT_PASS& pass, i32 dpi) {
  cut_texts(texts, pass, [&](POLY_REGN& region) -> POLY_REGN* {
    if (!may_split(region) || 2 * region.box.width() < 3 * dpi || region.box.height() < dpi) return nullptr;
    LINE_REC* line = find_column_jump(lines_of(region));
    // The line found is never the first one, so there is always one before it.
    return line ? split_region_at_widest_gap(region, *region.lines.get_prev(line), pass.skew, line) : nullptr;
  });
}

namespace {

// Entries of a table or list: those that stand beside the lines are each at the height of one, and short on one side.
bool are_level_entries(const POLY_REGN& entries, const std::vector<LINE_REC*>& lines) {
  constexpr i32 LONGEST = 15, LEAST = 3;  // letters, and lines
  const auto is_short = [](const LINE_REC* line) { return blocking_of(*line).clumps.size() <= LONGEST; };
  std::vector<const LINE_REC*> beside;
  // Entries that begin below the last line have nothing to stand beside and are left out.
  for (const LINE_REC* entry : entries.lines)
    if (entry->box.y0 < lines.back()->box.y1) beside.push_back(entry);
  const auto has_line_beside = [&lines](const LINE_REC* entry) {
    return std::ranges::any_of(lines, [entry](const LINE_REC* line) {
      return 3 * line->box.v_overlap(entry->box) > 2 * std::min(line->box.height(), entry->box.height());
    });
  };
  // Both sides need three lines, and one side must be short throughout. Each entry must share over
  // two thirds of the lower height with some line.
  return std::min(std::ssize(beside), std::ssize(lines)) >= LEAST &&
         (std::ranges::all_of(beside, is_short) || std::ranges::all_of(lines, is_short)) &&
         std::ranges::all_of(beside, has_line_beside);
}

// The last line of a text that runs over what stands beside all that follow, or null.
LINE_REC* last_line_over(const std::vector<LINE_REC*>& lines, const POLY_REGN& beside) {
  const I2BOX& box = beside.box;
  const auto is_above = [&box](const LINE_REC* line) { return line->box.y0 + line->box.y1 < 2 * box.y0; };
  const auto first = std::ranges::find_if_not(lines, is_above);
  const auto runs_over = [&box](const LINE_REC* line) { return line->box.h_overlap(box) > 0; };
  if (first == lines.begin() || first == lines.end() || std::any_of(first, lines.end(), runs_over) ||
      std::none_of(lines.begin(), first, runs_over) || !are_level_entries(beside, {first, lines.end()}))
    return nullptr;
  return first[-1];
}

}  // namespace

void split_above_rows(REGION_LIST& texts, const SPLIT_PASS& pass) {
  // Holds the regions themselves, so a text cut earlier in this pass is compared with the outline
  // it has now; the upper parts cut off are not among them.
  const REGION_LIST others = texts;
  cut_texts(texts, pass, [&](POLY_REGN& region) -> POLY_REGN* {
    if (!may_split(region)) return nullptr;
    const std::vector<LINE_REC*> lines = lines_of(region);
    for (const POLY_REGN* other : others) {
      if (other == &region || other->parent != region.parent || !other->box.overlaps(region.box)) continue;
      if (LINE_REC* last = last_line_over(lines, *other))
        return split_region_at_widest_gap(region, *last, pass.skew, region.lines.get_next(last));
    }
    return nullptr;
  });
}

namespace {

// Looks for a line that sticks out far from a block of at least three lines and has a wide space
// near it. It is built anew for each cut, as the lines change.
class WideLineSearch {
 public:
  explicit WideLineSearch(const POLY_REGN& region) {
    constexpr i32 NARROWEST = 6;
    for (LINE_REC* line : region.lines)
      if (line->box.width() >= NARROWEST) lines_.push_back(line);
    constexpr std::size_t LEAST_STEPS = 6;
    // The mean distance between the lower edges: ten lines from 100 to 460 give 360 / 9 = 40. With
    // six lines or fewer it stays 0, and find() gives up.
    if (lines_.size() > LEAST_STEPS)
      pitch_ = static_cast<f64>(lines_.back()->box.y1 - lines_.front()->box.y1) / static_cast<f64>(lines_.size() - 1);
  }

  // The last line above the cut, or null.
  LINE_REC* find() const {
    if (pitch_ <= 0) return nullptr;
    LINE_REC* last = below_block();
    return last ? last : above_block();
  }
  // Takes only what find() returned; that is never the last line, so there is one to point to.
  LINE_REC* next(const LINE_REC* line) const { return *std::next(std::ranges::find(lines_, line)); }

 private:
  static constexpr std::size_t LEAST_BLOCK = 3;  // lines

  static bool sticks_out(const I2BOX& line, const I2BOX& block) {
    constexpr f64 FAR = 0.7;
    // Next to a block from 100 to 500, a line must end beyond 780 or begin before -180.
    return line.x1 > block.x1 + FAR * block.width() || line.x0 < block.x0 - FAR * block.width();
  }
  bool stand_apart(std::size_t upper) const {
    constexpr f64 FAR = 1.3;
    return lines_[upper + 1]->box.y1 - lines_[upper]->box.y1 > FAR * pitch_;
  }

  // Goes down from the top with all earlier lines as the block. A line that sticks out without a
  // wide space above it joins the block and widens it, so later lines must reach further still.
  LINE_REC* below_block() const {
    I2BOX block;
    for (std::size_t i = 0; i < lines_.size(); ++i) {
      const I2BOX& box = lines_[i]->box;
      if (i >= LEAST_BLOCK && sticks_out(box, block) && box.v_overlap(lines_[i - 1]->box) <= 0 && stand_apart(i - 1))
        return lines_[i - 1];
      block |= box;
    }
    return nullptr;
  }
  LINE_REC* above_block() const {
    I2BOX block;
    for (std::size_t i = lines_.size(); i-- > 0;) {
      const I2BOX& box = lines_[i]->box;
      if (lines_.size() - 1 - i >= LEAST_BLOCK && sticks_out(box, block) && box.v_overlap(lines_[i + 1]->box) <= 0) {
        // The wide line goes with the upper part. When the space is not right below it but one
        // line further down, that line goes along; at least three lines lie below here, so i + 2
        // exists.
        if (stand_apart(i)) return lines_[i];
        if (stand_apart(i + 1)) return lines_[i + 1];
      }
      block |= box;
    }
    return nullptr;
  }

  std::vector<LINE_REC*> lines_;
  f64 pitch_ = 0;
};

}  // namespace

void split_at_wide_line(REGION_LIST& texts, const SPLIT_PASS& pass, i32 dpi) {
  const REGION_LIST others = texts;
  cut_texts(texts, pass, [&](POLY_REGN& region) -> POLY_REGN* {
    const auto overlaps = [&region](const POLY_REGN* other) {
      return other != &region && other->box.overlaps(region.box);
    };
    // Only a text whose outline overlaps another one is cut here, and only from two inches of
    // width.
    if (!may_split(region) || region.box.width() < 2 * dpi || std::ranges::none_of(others, overlaps)) return nullptr;
    const WideLineSearch search(region);
    LINE_REC* last = search.find();
    return last ? split_region_at_widest_gap(region, *last, pass.skew, search.next(last)) : nullptr;
  });
}

}  // namespace zenk
