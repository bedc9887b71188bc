/*
 * Joins narrow columns of list marks or numbers to the wide text on their right. Both joins sort
 * the regions from the right, flag the candidates with LABEL_COLUMN, may split the texts by
 * spacing, and then let join_marked try each flagged region. The flag is shared state:
 * wide_region_right_of passes over flagged regions, and the tests for what stands between let
 * other label columns through. Marks are first put into the lines they belong to, while numbers
 * are only checked against the lines and merged as a region.
 */
#include "Engine/blocking/tidy/margin_column_join.h"

#include <algorithm>
#include <string_view>

#include "Core/ocrclass/records/letter.h"
#include "Core/ocrclass/records/zone_part.h"
#include "Engine/blocking/lines/line_fit.h"
#include "Engine/blocking/lines/line_split_merge.h"
#include "Engine/blocking/tidy/join_tests.h"
#include "host/base/statistics.h"

namespace zenk {

namespace {

void sort_from_right(REGION_LIST& texts) {
  std::ranges::stable_sort(texts,
                           [](const POLY_REGN* a, const POLY_REGN* b) { return compare_region_left_desc(*a, *b) < 0; });
}

// Marks the regions that pass; how many did.
template <class TEST>
i32 mark_columns(const REGION_LIST& texts, TEST test) {
  i32 marked = 0;
  for (POLY_REGN* region : texts) {
    // Both joins use the same flag, so what an earlier one left is cleared before the test.
    region_set_flags(*region, LABEL_COLUMN, false);
    const bool is_one = test(*region);
    region_set_flags(*region, LABEL_COLUMN, is_one);
    marked += is_one;
  }
  return marked;
}

// The text whose margin the region may stand in.
POLY_REGN* text_beside(const POLY_REGN& region, const REGION_LIST& texts) {
  constexpr i32 REACH = 8;  // widths
  POLY_REGN* text = wide_region_right_of(region, texts);
  // A column 20 wide that ends at 100 reaches texts that begin before 260. Only the one text found
  // is tried: if it is too far or has another parent, there is no second choice.
  const bool is_near = text && text->parent && text->parent == region.parent && text->text_state != STATE_YES &&
                       text->box.x0 < region.box.x1 + REACH * region.box.width();
  return is_near ? text : nullptr;
}

// Overlaps the area of the two, but not the text: stands between them, or beside.
bool comes_between(const I2BOX& box, const I2BOX& both, const I2BOX& text) {
  return box.overlaps(both) && !box.overlaps(text);
}

bool has_rule_between(const POLY_BASE* node, const I2BOX& both, const I2BOX& text) {
  const POLY_REGN* around = as_region(node);
  // Looks at the rules of this one node, not at those further up. A node that is no region has
  // none.
  return around && std::ranges::any_of(around->rule_parts,
                                       [&](const ZONE_PART* part) { return comes_between(part->box, both, text); });
}

template <class NODES>
bool has_node_between(const NODES& nodes, const I2BOX& both, const I2BOX& text) {
  return std::ranges::any_of(nodes, [&](const POLY_BASE* node) { return comes_between(node->box, both, text); });
}

// As it would stand if both began at one height.
I2BOX shifted_along_skew(const POLY_REGN& other, const POLY_REGN& region, f64 skew) {
  I2BOX box = other.box;
  // For a region at 1000, another at 400 and a skew of 0.02, the box moves 12 pixels to the left.
  box.shift(-static_cast<i32>((region.box.y0 - other.box.y0) * skew), 0);
  return box;
}

// Calls `join` for each marked region, again as long as it joins one.
template <class JOIN>
i32 join_marked(const REGION_LIST& texts, JOIN join) {
  i32 joins = 0;
  for (std::size_t i = 0; i < texts.size();) {
    POLY_REGN& region = *texts[i];
    const bool has_joined = region.text_state != STATE_YES && region_test_flags(region, LABEL_COLUMN) &&
                            !region.lines.empty() && join(region);
    if (has_joined) {
      ++joins;
      // The list has changed, so the region's place is looked up again. This needs a join that
      // keeps the region and merges the text into it, not the other way round.
      i = static_cast<std::size_t>(std::ranges::find(texts, &region) - texts.begin());
    } else {
      ++i;
    }
  }
  return joins;
}

// --- Bullets ---

bool is_column_of_marks(const POLY_REGN& region, i32 dpi) {
  constexpr f64 MOST_HEIGHT = 2.2;  // widths
  // At 300 dpi the column must be narrower than 60 pixels. Each line holds a single clump, and one
  // 10 wide may be up to 22 high, which keeps out tall strokes.
  return region.box.width() < dpi / 5 && std::ranges::all_of(region.lines, [](LINE_REC* line) {
           const auto& clumps = blocking_of(*line).clumps;
           return clumps.size() == 1 && clumps.front()->box.height() <= MOST_HEIGHT * clumps.front()->box.width();
         });
}

// Whether all that stands beside is another column of marks, level with this one.
bool stands_among_labels(const JOIN_JOB& job, const POLY_REGN& region, const POLY_REGN& text, const I2BOX& both) {
  constexpr f64 LEAST_COMMON = 0.6;
  return std::ranges::all_of(job.texts, [&](const POLY_REGN* other) {
    // What does not reach into the area, or overlaps the text itself, is no hindrance.
    if (other == &region || other == &text || !comes_between(other->box, both, text.box)) return true;
    if (!region_test_flags(*other, LABEL_COLUMN)) return false;
    const I2BOX shifted = shifted_along_skew(*other, region, job.pass.skew);
    const f64 distance = std::abs(region.box.y0 - other->box.y0) / static_cast<f64>(job.dpi);
    // Widths of 20 and 30 at 600 pixels of distance and 300 dpi ask for 0.6 * 30 - 0.5 * 2 = 17
    // pixels in common. The allowance grows with the distance because the shift along the skew is
    // less exact over a longer way.
    const f64 least = LEAST_COMMON * std::max(region.box.width(), other->box.width()) - 0.5 * distance;
    return region.box.h_overlap(shifted) >= least && !has_node_between(job.columns, both, text.box);
  });
}

// The mark is a line of the narrow region, and line is the one in the text that takes it in.
// Neither is owned here.
struct LABELLED_LINE {
  LINE_REC *mark, *line;
};

// The lines of the text that the marks stand in, each in one of its own, from top to bottom; none when one does not.
std::vector<LABELLED_LINE> lines_with_marks(const POLY_REGN& region, const POLY_REGN& text) {
  constexpr i32 TOLERANCE = 4;  // pixels
  const BK_REGN& statistics = *blocking_of(text);
  std::vector<LABELLED_LINE> found;
  // Marks and lines are walked down together and the line pointer does not go back, so two marks
  // cannot share a line. Both lists must therefore run from top to bottom.
  LINE_REC* line = text.lines.front();
  for (LINE_REC* record : region.lines) {
    if (blocking_of(*record).clumps.empty()) continue;
    const I2BOX& mark = blocking_of(*record).clumps.front()->box;
    const auto holds_mark = [&](LINE_REC& candidate) {
      BK_LINE& band = blocking_of(candidate);
      // The band is fitted at the mark's left edge, because a skewed line stands at another height
      // there than in the text.
      bk_line_fit_band(band, mark.x0, statistics.spacing);
      // A band from 100 to 140 holds a mark from 97 to 139, but not one from 96, nor one that ends
      // at 140.
      return band.top < mark.y0 + TOLERANCE && band.bottom > mark.y1;
    };
    while (line && !holds_mark(*line)) line = text.lines.get_next(line);
    // One mark without a line rejects the whole column, also when others have found theirs.
    if (!line) return {};
    found.push_back({record, line});
    line = text.lines.get_next(line);
  }
  return found;
}

}  // namespace

i32 join_label_column(const JOIN_JOB& job) {
  sort_from_right(job.texts);
  if (mark_columns(job.texts, [&job](const POLY_REGN& region) { return is_column_of_marks(region, job.dpi); }) == 0)
    return 0;
  if (job.splits_first) split_by_spacing(job.texts, job.pass, SPLIT_WHAT::LABEL_COLUMNS);
  // Once a region of the other kinds stands between a column and its text, this stays set and ends
  // the joining for the columns after it too.
  bool is_over = false;
  return join_marked(job.texts, [&](POLY_REGN& region) {
    POLY_REGN* text = is_over ? nullptr : text_beside(region, job.texts);
    if (!text) return false;
    const I2BOX both = I2BOX(region.box) |= text->box;
    is_over = has_node_between(job.others, both, text->box);
    if (is_over || has_rule_between(text->parent, both, text->box) || !stands_among_labels(job, region, *text, both))
      return false;
    // Found before anything is changed, so a column that fails stays whole.
    const std::vector<LABELLED_LINE> labelled = lines_with_marks(region, *text);
    if (labelled.empty()) return false;
    // By themselves, marks that are much lower than letters would not find back into their lines.
    for (const auto& [mark, line] : labelled) {
      // The flag has to be set while the mark still has its own line, since the clump is reached
      // through it.
      clump_set_flags(*blocking_of(*mark).clumps.front(), CLUMP::LABEL);
      bk_line_merge(blocking_of(*line), blocking_of(*mark), blocking_of(*text)->spacing);
      // The merged line belongs to the region's list, so it is taken out before it is deleted.
      // Otherwise the merge of the regions would meet a dead line.
      region.lines.unlink(mark);
      delete mark;
    }
    // The narrow region takes in the text, which join_marked relies on to find it again.
    merge_regions(region, *text, job.texts, job.pass.one_line_regions);
    return true;
  });
}

// --- Numbers ---

namespace {

constexpr i32 NARROW = 150;  // pixels, of a column of numbers and of a gutter

bool is_column_of_numbers(const POLY_REGN& region) {
  constexpr std::u16string_view DIGITS = u"0123456789lio", PUNCTUATION = u".,/%-", STROKES = u"l1";
  if (region.box.width() >= NARROW) return false;
  i32 digits = 0, strokes = 0, punctuation = 0, others = 0;
  for (LINE_REC* line : region.lines)
    for (const CLUMP* clump : blocking_of(*line).clumps) {
      // Only the first character of the best reading of a clump's first letter is looked at.
      // Clumps without a letter or a reading count for nothing.
      const LETTER_REC* letter = clump->letters.front();
      const CHOICE* reading = letter ? letter->candidates.front() : nullptr;
      if (!reading) continue;
      const auto code = static_cast<char16_t>(choice_code(*reading, 0));
      const auto is_in = [code](std::u16string_view set) { return set.find(code) != std::u16string_view::npos; };
      // Letters that are easily read for digits count as such, but l and 1 are counted as strokes
      // as well.
      if (is_in(DIGITS))
        ++digits, strokes += is_in(STROKES);
      else
        ++(is_in(PUNCTUATION) ? punctuation : others);
    }
  // A column of nothing but strokes fails, as it may be a row of bars. Punctuation weighs half: 4
  // digits and 2 marks make 10 and outweigh up to 5 others.
  return digits > strokes && punctuation + 2 * digits >= 2 * others;
}

// Many columns of numbers in one gutter between two columns of text: each belongs to the text on its right.
bool stand_in_gutter(const REGION_LIST& texts, const DLIST<POLY_BASE>& columns) {
  constexpr i32 MANY = 4, SEVERAL = 3;
  CMean centres;
  i32 marked = 0;
  const auto is_marked = [](const POLY_REGN* region) { return region_test_flags(*region, LABEL_COLUMN); };
  for (const POLY_REGN* region : texts)
    if (is_marked(region)) ++marked, centres.Add((region->box.x0 + region->box.x1) / 2);
  if (marked <= MANY) return false;
  // The position is taken from the centres of the marked regions. More than three of them must
  // span it, which shows that they stand above each other.
  const i32 x = centres.Get(25, 1);
  const auto spans_x = [&](const POLY_REGN* region) {
    return is_marked(region) && region->box.x0 < x && x < region->box.x1;
  };
  if (std::ranges::count_if(texts, spans_x) <= SEVERAL) return false;
  // Searches the nearest column edge on either side; the limits stay as set here when a side has
  // none. Columns that end at 700 and begin at 820 leave a gutter of 120, which is narrow enough.
  i32 left = -32767, right = 32767;
  for (const POLY_BASE* column : columns) {
    if (column->box.x1 < x) left = std::max<i32>(left, column->box.x1);
    if (column->box.x0 > x) right = std::min<i32>(right, column->box.x0);
  }
  return left != -32767 && right != 32767 && right - left < NARROW;
}

// Whether each number stands beside a line of the text, and whether these are all lines that the text has.
struct LINE_MATCH {
  // uses_last tells that the last number took the text's last line, not that each line has a
  // number: numbers beside the first and third of three lines set it too.
  bool all_found = true, uses_last = false;
};
LINE_MATCH match_lines(const POLY_REGN& region, const POLY_REGN& text) {
  constexpr f64 SLACK = 0.3, SAME_SIZE = 1.7;
  const auto stand_level = [](const LINE_REC& number, const LINE_REC& line) {
    // A line from 100 to 140 allows 12 pixels either way, so the number must lie between 88 and
    // 152.
    const f64 slack = SLACK * line.box.height();
    return line.box.y0 - slack < number.box.y0 && number.box.y1 < line.box.y1 + slack &&
           approximately_equal_double(number.size, line.size, SAME_SIZE);
  };
  LINE_REC* line = text.lines.front();
  for (const LINE_REC* number : region.lines) {
    while (line && !stand_level(*number, *line)) line = text.lines.get_next(line);
    if (!line) return {false, false};
    // Moves on even after a match, so that each number needs a line of its own.
    line = text.lines.get_next(line);
  }
  return {true, line == nullptr};
}

// A single number beside the last line of a text needs something else around it.
bool has_company(const POLY_REGN& region, const REGION_LIST& texts) {
  const I2BOX& box = region.box;
  return std::ranges::any_of(texts, [&](const POLY_REGN* other) {
    // Company is a region that begins no further right than the number ends, or that reaches at
    // least one number's height further down.
    return other != &region && (other->box.x0 <= box.x1 || other->box.y1 >= box.y1 + box.height());
  });
}

bool has_anything_between(const JOIN_JOB& job, const POLY_REGN& region, const POLY_REGN& text) {
  const I2BOX both = I2BOX(region.box) |= text.box;
  const POLY_REGN* around = as_region(text.parent);
  const bool is_in_cell = around && around->type == CELL_REGN;
  if (has_node_between(job.others, both, text.box) || has_rule_between(text.parent, both, text.box) ||
      (is_in_cell && has_rule_between(around->parent, both, text.box)))
    return true;
  return std::ranges::any_of(job.texts, [&](const POLY_REGN* other) {
    if (other == &region || other == &text || !comes_between(other->box, both, text.box)) return false;
    return !region_test_flags(*other, LABEL_COLUMN) ||
           region.box.h_overlap(shifted_along_skew(*other, region, job.pass.skew)) < 0 ||
           has_node_between(job.columns, both, text.box);
  });
}

}  // namespace

i32 join_number_column(const JOIN_JOB& job) {
  sort_from_right(job.texts);
  if (mark_columns(job.texts, is_column_of_numbers) == 0) return 0;
  // Asked before the split, because it counts the marked regions as they stand. In a gutter the
  // columns are joined without the match of lines.
  const bool checks_lines = !stand_in_gutter(job.texts, job.columns);
  if (job.splits_first) split_by_spacing(job.texts, job.pass, SPLIT_WHAT::LABEL_COLUMNS);
  return join_marked(job.texts, [&](POLY_REGN& region) {
    POLY_REGN* text = text_beside(region, job.texts);
    if (!text || has_anything_between(job, region, *text)) return false;
    if (checks_lines) {
      const LINE_MATCH match = match_lines(region, *text);
      if (!match.all_found) return false;
      // A lone number level with the last line of a longer text could just as well be a page
      // number, so it needs company. Two numbers, or a text of one line, do not.
      const bool is_doubtful = match.uses_last && text->lines.size() > 1 && region.lines.size() < 2;
      if (is_doubtful && !has_company(region, job.texts)) return false;
    }
    merge_regions(region, *text, job.texts, job.pass.one_line_regions);
    return true;
  });
}

}  // namespace zenk
