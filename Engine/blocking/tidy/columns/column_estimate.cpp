/*
 * Finds the columns of text on a page and adds them as regions to two lists, one for running text
 * and one for columns in tables. Text lines are cut into pieces and sorted by how regular their
 * text is; regular texts are split one by one, the rest in two pools, and the results are merged
 * with the wide rules as a further input. Merging works on boxes with the skew taken into account,
 * so the columns are moved back before they are compared with rules of the page. Two further
 * functions join pictures that a rule connects and mark the captions below pictures.
 */
#include "Engine/blocking/tidy/columns/column_estimate.h"

#include <algorithm>
#include <cmath>
#include <memory>
#include <tuple>
#include <utility>

#include "Core/ocrclass/outlines/polygon_points.h"
#include "Core/ocrclass/records/zone_part.h"
#include "Core/ocrclass/regions/region_tree.h"
#include "Engine/blocking/records/region_blocking.h"
#include "Engine/blocking/tidy/columns/column_split.h"
#include "Engine/blocking/tidy/columns/column_views.h"
#include "Engine/pparse/records/decomp_flags.h"
#include "host/base/statistics.h"

namespace zenk {

// --- Rules in the tree ---

namespace {

bool is_rule_across(u32 kind) { return kind == PART_HORIZONTAL || kind == PART_GRID_HORIZONTAL; }

std::vector<I2BOX> rules_across(const DLIST<POLY_BASE>& tree) {
  std::vector<I2BOX> rules;
  for (const POLY_BASE* top : tree)
    poly_tree_visit(*top, [&rules](const POLY_BASE& node) {
      const POLY_REGN* region = as_region(&node);
      if (!region) return false;  // outlines hold no regions
      for (const ZONE_PART* part : region->rule_parts)
        if (is_rule_across(part->kind)) rules.push_back(part->box);
      return true;
    });
  return rules;
}
// Rules may have no thickness.
bool touches(const I2BOX& rule, const I2BOX& box) { return I2BOX_touches(rule, box); }
// Sideways the rule must stick out at both ends, while in height it may lie on the edge. For a box
// with x 100 to 300 and y 50 to 90, a rule from 95 to 310 at y 50 counts, but one from 100 to 310
// does not.
bool runs_through(const I2BOX& rule, const I2BOX& box) {
  return rule.x0 < box.x0 && rule.x1 > box.x1 && rule.y0 >= box.y0 && rule.y1 <= box.y1;
}
i32 count_rules(const std::vector<I2BOX>& rules, const I2BOX& a, const I2BOX& b) {
  return static_cast<i32>(
      std::ranges::count_if(rules, [&](const I2BOX& rule) { return touches(rule, a) && touches(rule, b); }));
}

}  // namespace

// Adds to what the list already holds. A shape exactly as wide as the limit is left out.
void collect_shape_boxes(const DLIST<POLY_BASE>& tree, COLUMN_LIST& boxes, i32 least_width) {
  for (const POLY_BASE* top : tree)
    poly_tree_visit(*top, [&](const POLY_BASE& node) {
      const auto shape = static_cast<u32>(poly_shape_class(node));
      if ((is_rule_across(shape) || shape == PART_PIECE_HORIZONTAL) && node.box.width() > least_width)
        boxes.emplace_back().box = node.box;
    });
}

// Walks the whole tree on each call. For many pairs of boxes, collect the rules once and use
// count_rules, as drop_columns_in_rows does.
i32 count_spanning_rules(const DLIST<POLY_BASE>& tree, const I2BOX& a, const I2BOX& b) {
  return count_rules(rules_across(tree), a, b);
}
bool rule_crosses_box(const DLIST<POLY_BASE>& tree, const I2BOX& box) {
  return std::ranges::any_of(rules_across(tree), [&box](const I2BOX& rule) { return runs_through(rule, box); });
}

// --- Texts with straight margins ---

namespace {

// How far the lines of a text lie off its margins.
class Margins {
 public:
  // Goes over the lines three times: the mean of all edges tells which lines are indented or
  // short, the other lines then give the true margins, and the last pass adds up the distances
  // from these. With left edges at 100 five times and once at 160, the mean is 110; at a tolerance
  // of 20 the last line is indented and the margin becomes 100. The region must have lines, as
  // their number is a divisor.
  Margins(const POLY_REGN& region, i32 tolerance) : lines_(static_cast<i32>(region.lines.size())) {
    f64 left = 0, right = 0;
    for (const LINE_REC* line : region.lines) left += line->box.x0, right += line->box.x1, width_ += line->box.width();
    left /= lines_, right /= lines_, width_ /= lines_;
    f64 full_left = 0, full_right = 0;
    for (LINE_REC* line : region.lines) {
      const bool is_indented = line->box.x0 > left + tolerance, is_short = line->box.x1 < right - tolerance;
      // Both flags are written for each line, set or cleared, and stay on the lines after this
      // object is gone. The last pass reads them again.
      line_set_flags(*line, LINE_REC::INDENTED, is_indented);
      line_set_flags(*line, LINE_REC::SHORT, is_short);
      indented_ += is_indented, short_ += is_short;
      if (!is_indented) full_left += line->box.x0;
      if (!is_short) full_right += line->box.x1;
    }
    full_left /= std::max(1, lines_ - indented_), full_right /= std::max(1, lines_ - short_);
    for (const LINE_REC* line : region.lines) {
      if (!line_test_flags(*line, LINE_REC::INDENTED)) off_left_ += std::abs(line->box.x0 - full_left);
      if (!line_test_flags(*line, LINE_REC::SHORT)) off_right_ += std::abs(line->box.x1 - full_right);
      // Indented and short lines count here too. With margins at 100 and 600, a line from 120 to
      // 580 adds nothing, since it is centred.
      off_centre_ += std::abs((line->box.x0 + line->box.x1 - full_left - full_right) / 2);
    }
  }

  // One good sign is enough: a text fails on its margins only if left, right and centre are all
  // off. Its mean line must also fill more than two thirds of the region. With 8 lines and a
  // factor of 4, two indented lines still pass (8 is not above 8), while three make the left side
  // ragged.
  bool are_straight(i32 region_width, f64 most_indented) const {
    constexpr i32 CLOSE = 6;  // pixels, on the mean
    constexpr f64 FULL = 1.5;
    const bool left_is_ragged = off_left_ >= CLOSE * (lines_ - indented_) || indented_ * most_indented > lines_;
    const bool right_is_ragged = off_right_ >= CLOSE * (lines_ - short_) || 3 * short_ > lines_;
    const bool is_off_centre = off_centre_ >= CLOSE * lines_;
    return FULL * width_ > region_width && !(left_is_ragged && right_is_ragged && is_off_centre);
  }

 private:
  i32 lines_, indented_ = 0, short_ = 0;
  f64 width_ = 0, off_left_ = 0, off_right_ = 0, off_centre_ = 0;
};

class LineCollector {
 public:
  // Texts without a blocking record or without lines are dropped here, and the methods below rely
  // on that when they take the first line or follow the record. The page is kept by reference and
  // must outlive the collector.
  LineCollector(const COLUMN_PAGE& page, bool even_spacing) : page_(page), dpi_(page.dpi), even_(even_spacing) {
    for (POLY_REGN* region : page.texts)
      if (blocking_of(*region) && !region->lines.empty()) texts_.push_back(region);
  }

  // The order matters: splitting needs the obstacles, and is_stray() needs the mean text size from
  // collect_lines(). The findings are moved out at the end, so this can be called just once.
  TEXTLINE_COLUMNS collect() {
    find_obstacles();
    collect_lines();
    for (const POLY_REGN* region : texts_) {
      COLUMN_LIST pieces;
      region_line_pieces(*region, dpi_, page_.skew, pieces);
      if (is_regular(*region)) {
        // A regular text is split on its own, at once. Pieces of other texts are pooled, as their
        // columns may run over several regions.
        split_into_columns(std::move(pieces), split_rules(), found_.regular);
      } else {
        COLUMN_LIST& list = is_stray(*region) ? found_.stray_pieces : found_.other_pieces;
        list.insert(list.end(), pieces.begin(), pieces.end());
      }
    }
    for (COLUMN_LIST* pieces : {&found_.stray_pieces, &found_.other_pieces}) sort_without_copies(*pieces);
    return std::move(found_);
  }

  // Without even spacing no least gutter is asked for. The obstacles come from found_, so they are
  // there between find_obstacles() and the end of collect().
  COLUMN_SPLIT split_rules() const {
    const f64 least_gutter = !even_ ? 0 : page_.flags & DECOMP_EAST_ASIAN ? 0.85 : 1.0;
    return {found_.obstacles, dpi_, least_gutter, even_, page_.textual_pdf};
  }

 private:
  // Dropping copies compares neighbours alone, so sorting and comparing must use the same four
  // edges. Of pieces with equal boxes the first one added stays, whatever else they hold.
  static void sort_without_copies(COLUMN_LIST& pieces) {
    const auto edges = [](const COLUMN& c) { return std::tuple(c.box.y0, c.box.x0, c.box.y1, c.box.x1); };
    std::ranges::stable_sort(pieces, {}, edges);
    const auto copies = std::ranges::unique(pieces, {}, edges);
    pieces.erase(copies.begin(), copies.end());
  }
  // The region itself is skipped, since it would pass nearly all of these tests, such as
  // overlapping its own box.
  template <class TEST>
  bool any_other(const POLY_REGN& region, TEST&& test) const {
    return std::ranges::any_of(texts_, [&](const POLY_REGN* other) { return other != &region && test(other->box); });
  }

  // A text becomes an obstacle if it has five lines or is wider than an inch, and another text
  // overlaps it. Two such texts that overlap are both obstacles. Texts directly inside a table
  // region are left out.
  void find_obstacles() {
    constexpr i32 MANY_LINES = 5;
    for (const POLY_REGN* region : texts_) {
      const POLY_REGN* around = region->parent ? as_region(region->parent) : nullptr;
      const bool is_large = region->lines.size() >= MANY_LINES || region->box.width() > dpi_;
      if (!is_large || (around && around->type == TABLE_REGN)) continue;
      if (any_other(*region, [region](const I2BOX& box) { return box.overlaps(region->box); }))
        found_.obstacles.emplace_back().box = region->box;
    }
    std::ranges::stable_sort(found_.obstacles, {}, [](const COLUMN& c) { return c.box.y1; });
  }

  // Each line has the same weight in the mean, so long texts decide what size is usual. The lines
  // end up ordered from top to bottom, then from left to right.
  void collect_lines() {
    f64 sizes = 0;
    for (const POLY_REGN* region : texts_)
      for (LINE_REC* line : region->lines) {
        found_.lines.push_back(line);
        sizes += text_size_of(blocking_of(*line), *blocking_of(*region)).x;
      }
    if (!found_.lines.empty()) mean_size_ = sizes / static_cast<f64>(found_.lines.size());
    std::ranges::stable_sort(found_.lines, {}, [](const LINE_REC* l) { return std::pair(l->box.y0, l->box.x0); });
  }

  // At 300 dpi a text needs six lines, more than 198 pixels of height and more than 300 of width,
  // or 250 on pages with the vertical flag. These tests come first, so Margins never sees a region
  // without lines and leaves the line flags of smaller texts alone.
  bool is_regular(const POLY_REGN& region) const {
    constexpr i32 LEAST_LINES = 6;
    constexpr f64 LEAST_HEIGHT = 0.66;
    const bool may_be_narrow = page_.flags & DECOMP_VERTICAL;
    const I2BOX& box = region.box;
    if (region.lines.size() < LEAST_LINES || box.height() <= LEAST_HEIGHT * dpi_ ||
        box.width() <= (may_be_narrow ? 5 * dpi_ / 6 : dpi_))
      return false;
    return Margins(region, dpi_ / 15).are_straight(box.width(), may_be_narrow ? 3.5 : 4);
  }

  // Headings, captions, and what stands in a larger text.
  bool is_stray(const POLY_REGN& region) const {
    constexpr i32 ENOUGH = 2;
    const I2BOX& box = region.box;
    if (2 * box.height() < dpi_ && box.width() < dpi_) return true;
    // Two signs are needed. Standing out or sitting in the middle of a large text gives both at
    // once, while a large text that is merely overlapped gives one, so it takes two of those.
    // Large means over one and a half inches both ways.
    i32 signs = stands_out(region) ? 2 : 0;
    if (box.height() < 2 * dpi_) {
      const auto is_large = [this](const I2BOX& b) { return 2 * b.width() > 3 * dpi_ && 2 * b.height() > 3 * dpi_; };
      if (any_other(region, [&](const I2BOX& b) { return is_large(b) && is_in_middle(box, b); })) signs += 2;
      for (const POLY_REGN* other : texts_)
        signs += other != &region && is_large(other->box) && other->box.overlaps(box);
    }
    return signs >= ENOUGH;
  }
  // The outer text must be at least two and a half times as wide: a box of 200 pixels needs 500
  // around it. The margins to its left and right must also be about the same.
  static bool is_in_middle(const I2BOX& box, const I2BOX& around) {
    constexpr f64 SAME_MARGIN = 1.5;
    return 2 * around.width() >= 5 * box.width() && around.contains(box) &&
           approximately_equal_double(box.x0 - around.x0, around.x1 - box.x1, SAME_MARGIN);
  }
  bool stands_out(const POLY_REGN& region) const {
    constexpr i32 FEW = 3, SOME = 5;
    constexpr f64 HUGE = 4, LEAST_COMMON = 0.03, MOST_COMMON = 0.8;
    const I2BOX& box = region.box;
    if (region.lines.size() == 1) {
      // Depends on mean_size_ being set. While it is still 0, any line with a size above 0 would
      // count as huge.
      if (text_size_of(blocking_of(*region.lines.front()), *blocking_of(region)).x > HUGE * mean_size_) return true;
      I2BOX around = box;
      around.outset(-box.height() / 5, box.height() / 5);
      if (!any_other(region, [&around](const I2BOX& other) { return other.overlaps(around); })) return true;
    }
    if (region.lines.size() < FEW && box.height() > box.width()) return true;
    // Catches short texts that reach partly into a large one. At 300 dpi, a box 400 pixels wide
    // must share more than 9 and fewer than 320 of them; one that lies almost wholly within the
    // width of the other is not caught here.
    return region.lines.size() < SOME && any_other(region, [&](const I2BOX& other) {
             const i32 common = other.h_overlap(box);
             return other.height() > 2 * dpi_ && 2 * other.width() > 3 * dpi_ && other.overlaps(box) &&
                    common > LEAST_COMMON * dpi_ && common < MOST_COMMON * box.width();
           });
  }

  const COLUMN_PAGE& page_;
  const i32 dpi_;
  const bool even_;
  REGION_LIST texts_;
  f64 mean_size_ = 0;
  TEXTLINE_COLUMNS found_;
};

}  // namespace

TEXTLINE_COLUMNS collect_textline_columns(const COLUMN_PAGE& page, bool even_spacing) {
  return LineCollector(page, even_spacing).collect();
}

// --- Column regions ---

namespace {

void add_column_region(const I2BOX& box, u32 alignment, POLY_LIST& columns) {
  auto region = std::make_unique<POLY_REGN>();
  vect_set_box(*region, box);
  region->type = CONT_COL_REGN;
  region->alignment = alignment;
  // The list takes over the region, so the pointer must be released here.
  columns.append_at_end(region.release());
}

// Whether most of the text is typewritten or set like that.
bool has_even_spacing(const REGION_LIST& texts) {
  // Texts are weighed by area, in 64 bits so that large boxes do not overflow. One typewritten
  // text of 1000 by 500 outweighs five headings of 600 by 50. A tie or a page without texts gives
  // false.
  i64 even = 0, other = 0;
  for (const POLY_REGN* region : texts)
    (region_test_flags(*region, POLY_REGN::FIXED_PITCH | POLY_REGN::DOT_MATRIX) ? even : other) +=
        i64{region->box.width()} * region->box.height();
  return even > other;
}

// Negative amounts make the box smaller.
I2BOX widened(I2BOX box, i32 dx, i32 dy) {
  box.outset(dx, dy);
  return box;
}

// Parts of a table whose rules run on from one to the next.
void drop_columns_in_rows(COLUMN_LIST& columns, const std::vector<I2BOX>& rules, i32 dpi) {
  // Of columns in the same rows that share three or more rules, the first in the list stays and
  // the later ones go, so the order of the list decides. Boxes are widened by a twentieth of an
  // inch to reach rules that end just short of them. The loop goes by index because erasing would
  // invalidate iterators.
  constexpr i32 MOST_COMMON = 2;
  for (std::size_t i = 0; i < columns.size(); ++i) {
    const I2BOX box = widened(columns[i].box, dpi / 20, 0);
    const auto next = columns.begin() + static_cast<std::ptrdiff_t>(i + 1);
    columns.erase(std::remove_if(next, columns.end(),
                                 [&](const COLUMN& other) {
                                   const I2BOX beside = widened(other.box, dpi / 20, 0);
                                   return beside.v_overlap(box) >= 0 && count_rules(rules, box, beside) > MOST_COMMON;
                                 }),
                  columns.end());
  }
}

// The typical text of a column, each line with the same weight.
void measure_texts(POLY_REGN& column, const REGION_LIST& texts) {
  constexpr f64 INSIDE = 0.9;
  f64 sizes = 0, widths = 0, lines = 0;
  for (const POLY_REGN* region : texts) {
    const I2BOX& box = region->box;
    // Both overlaps are cut off at 0 first. Otherwise two negative ones, say -20 and -30, would
    // multiply to a common area of 600 for a text that lies elsewhere.
    const f64 common =
        static_cast<f64>(std::max(0, box.h_overlap(column.box))) * std::max(0, box.v_overlap(column.box));
    const BK_REGN* text = blocking_of(*region);
    if (!text || region->lines.empty() || common < INSIDE * box.width() * box.height()) continue;
    const auto count = static_cast<f64>(region->lines.size());
    const f64 size =
        text->first_line ? text->first_line->mean_height : text_size_of(blocking_of(*region->lines.front()), *text).x;
    // A text of ten lines at size 20 and a single line at size 40 give 240 / 11, about 21.8, and
    // not 30.
    lines += count, sizes += count * size, widths += count * box.width();
  }
  // Without a matching text the column keeps the values it had, and nothing is divided by 0.
  if (lines == 0) return;
  column.text_size = sizes / lines;
  column.text_width = static_cast<i32>(widths / lines);
}

}  // namespace

void make_column_regions(const COLUMN_PAGE& page, POLY_LIST& columns, POLY_LIST& table_columns) {
  constexpr std::size_t TOO_MANY = 1000;  // pieces, each of them compared with pairs of others: it is no page of text
  constexpr i32 LEAST_LINE_HEIGHT = 10;
  for (POLY_REGN* region : page.texts)
    if (const BK_REGN* text = blocking_of(*region)) bk_regn_spacing_stats(*text, *region);
  LineCollector collector(page, has_even_spacing(page.texts));
  TEXTLINE_COLUMNS found = collector.collect();
  show_column_lines(found.lines);
  show_column_layers(found.regular, found.stray_pieces, found.other_pieces, found.obstacles);
  // Nothing has been added to either list yet, so a page that is given up leaves both as they
  // were.
  if (found.regular.size() + found.stray_pieces.size() + found.other_pieces.size() > TOO_MANY) return;

  COLUMN_SPLIT how = collector.split_rules();
  // collect() has moved the obstacles out of the collector, so they must be set again from the
  // result.
  how.obstacles = found.obstacles;
  COLUMN_LIST stray, others, rules;
  // Each pool is split by itself, so headings and captions do not share a column with other text
  // before the merge weighs all three lists.
  split_into_columns(std::move(found.stray_pieces), how, stray);
  split_into_columns(std::move(found.other_pieces), how, others);
  collect_shape_boxes(page.tree, rules, page.dpi / 2);
  show_column_lists(found.regular, stray, others);
  COLUMN_LIST text_columns =
      merge_column_candidates(std::move(found.regular), std::move(stray), std::move(others), rules, page.dpi);

  // The left edge is moved by the skew at the top of the box and the right edge by that at the
  // bottom. With a skew of 0.01, x0 500 at y0 1000 becomes 490, and x1 1500 at y1 3000 becomes
  // 1470. Heights stay as they are.
  for (COLUMN& column : text_columns) {  // back to where it stands on the page
    I2BOX& box = column.box;
    box.x0 = clamp_i16(static_cast<i32>(std::lround(box.x0 - box.y0 * page.skew)));
    box.x1 = clamp_i16(static_cast<i32>(std::lround(box.x1 - box.y1 * page.skew)));
  }
  // The order within both groups is kept, which matters because drop_columns_in_rows keeps the
  // earlier column. The table columns are copied out before the tail is erased.
  const auto table = std::ranges::stable_partition(text_columns, [](const COLUMN& c) { return !c.part_of_table; });
  COLUMN_LIST in_tables(table.begin(), table.end());
  text_columns.erase(table.begin(), table.end());

  const std::vector<I2BOX> rules_of_page = rules_across(page.tree);
  drop_columns_in_rows(text_columns, rules_of_page, page.dpi);
  // Drops a table column if a rule passes through it and runs on for more than an inch on both
  // sides. The box is cut by a tenth of an inch at top and bottom, so rules along its edges do not
  // count. At 300 dpi, a column from y 1000 to 2000 is tested from 1030 to 1970.
  std::erase_if(in_tables, [&](const COLUMN& column) {
    const I2BOX box = widened(column.box, page.dpi, -page.dpi / 10);
    return std::ranges::any_of(rules_of_page, [&box](const I2BOX& rule) { return runs_through(rule, box); });
  });
  // The lines are still there to measure alignment, as only the lists of pieces were moved away.
  const auto add = [&](const COLUMN_LIST& from, POLY_LIST& to) {
    for (const COLUMN& column : from)
      add_column_region(column.box, column_alignment(column.box, found.lines, LEAST_LINE_HEIGHT), to);
  };
  add(text_columns, columns);
  add(in_tables, table_columns);
  // Covers the whole list, including what was in it before, so it must hold nothing but regions.
  // Table columns get no text measures.
  for (POLY_BASE* column : columns) measure_texts(*as_region(column), page.texts);
}

// --- Pictures ---

namespace {

// A parent is required because the rules that may join two pictures are looked up there.
bool is_open_picture(const POLY_REGN& region) {
  return (region.type == GRAPHIC_REGN || region.type == PICTURE_REGN) && region.block_state != STATE_YES &&
         region.parent;
}

// Between two pictures side by side, or one above the other.
I2BOX gap_between(const I2BOX& a, const I2BOX& b, bool side_by_side) {
  // The order of the two makes no difference. Pictures from x 100 to 300 and 400 to 600 leave a
  // gap from 300 to 400, over the height of both together.
  I2BOX both = a;
  both |= b;
  return side_by_side ? I2BOX(std::min(a.x1, b.x1), both.y0, std::max(a.x0, b.x0), both.y1)
                      : I2BOX(both.x0, std::min(a.y1, b.y1), both.x1, std::max(a.y0, b.y0));
}

bool holds(const POLY_REGN& region, F4COORD point) {
  return vect_point_inside(region, {clamp_i16(static_cast<i32>(point.x)), clamp_i16(static_cast<i32>(point.y))}) != 0;
}

// The rule must start in one picture and end in the other, in either direction. It is lengthened
// by 3 pixels at each end for the box tests, so it has to stop short of the outer edges. Any text
// in the gap between the pictures prevents the join.
bool leads_over(const ZONE_PART& rule, const POLY_REGN& a, const POLY_REGN& b, const REGION_LIST& texts) {
  constexpr i32 SLACK = 3;
  const bool is_across = is_rule_across(rule.kind);
  if (!is_across && rule.kind != PART_VERTICAL && rule.kind != PART_GRID_VERTICAL) return false;
  const I2BOX box = widened(rule.box, is_across ? SLACK : 0, is_across ? 0 : SLACK);
  I2BOX both = a.box;
  both |= b.box;
  if (!both.contains(box) || a.box.contains(box) || b.box.contains(box)) return false;
  if (!(holds(a, rule.p1) && holds(b, rule.p2)) && !(holds(a, rule.p2) && holds(b, rule.p1))) return false;
  const I2BOX gap = gap_between(a.box, b.box, is_across);
  return std::ranges::none_of(texts, [&gap](const POLY_REGN* text) { return text->box.overlaps(gap); });
}

// The boxes must not overlap but must share some rows or columns, and both must be over half an
// inch each way. If the parent is not a region there are no rules to look at, and the answer is
// no.
bool may_be_one_picture(const POLY_REGN& a, const POLY_REGN& b, const REGION_LIST& texts, i32 dpi) {
  const auto is_large = [dpi](const I2BOX& box) { return 2 * box.width() > dpi && 2 * box.height() > dpi; };
  const bool are_beside = a.box.h_overlap(b.box) >= 1 || a.box.v_overlap(b.box) >= 1;
  if (a.parent != b.parent || a.box.overlaps(b.box) || !are_beside || !is_large(a.box) || !is_large(b.box))
    return false;
  const POLY_REGN* around = as_region(a.parent);
  return around &&
         std::ranges::any_of(around->rule_parts, [&](const ZONE_PART* rule) { return leads_over(*rule, a, b, texts); });
}

}  // namespace

DISSOLVED join_pictures_along_rule(const REGION_LIST& texts, REGION_LIST& others, i32 dpi) {
  DISSOLVED parts;
  for (std::size_t i = 0; i < others.size(); ++i)
    for (std::size_t k = i + 1; k < others.size();) {
      POLY_REGN &a = *others[i], &b = *others[k];
      if (!is_open_picture(a) || !is_open_picture(b) || !may_be_one_picture(a, b, texts, dpi)) {
        ++k;
        continue;
      }
      region_merge_lists(a, b);
      // The merged picture becomes a plain box. A copy is passed because the call changes the
      // region that the box belongs to.
      vect_set_box(a, I2BOX(a.box));
      // The dissolved region is taken out of the tree and goes to the caller with the result; the
      // list of others loses it in the next step.
      parts.push_back(take_out_of_tree(b));
      others.erase(others.begin() + static_cast<std::ptrdiff_t>(k));
      // The picture has grown, so those turned down before may fit now, and the search starts
      // again behind it.
      k = i + 1;
    }
  return parts;
}

void mark_picture_captions(const REGION_LIST& texts, const REGION_LIST& others, i32 dpi, i32 page_width) {
  constexpr i32 MOST_LINES = 3;
  const i32 slack = dpi / 30;
  for (const POLY_REGN* picture : others) {
    const I2BOX& box = picture->box;
    const i32 width = box.width(), height = box.height();
    // On a page 2400 pixels wide, pictures from 400 to 1200 wide qualify, if neither side is more
    // than twice the other.
    if (2 * width > page_width || 6 * width < page_width || width > 2 * height || height > 2 * width) continue;
    // At 300 dpi, a picture that ends at y 1000 has its strip from 990 to 1160, and a caption must
    // lie wholly inside it.
    const I2BOX below = widened({box.x0, box.y1, box.x1, box.y1 + dpi / 2}, slack, slack);
    for (POLY_REGN* text : texts) {
      if (text->lines.size() > MOST_LINES || !below.contains(text->box)) continue;
      // A text within a larger one that reaches out of the strip belongs to that one and is no
      // caption. Texts that lie wholly in the strip do not rule each other out, so a caption in
      // several pieces is marked in full.
      const bool is_part = std::ranges::any_of(texts, [&](const POLY_REGN* other) {
        return other != text && !below.contains(other->box) && widened(other->box, slack, slack).contains(text->box);
      });
      if (!is_part) region_set_flags(*text, PICTURE_CAPTION);
    }
  }
}

}  // namespace zenk
