/*
 * Finds horizontal rules, drawn or made of dots, and lets them claim the specks and small clumps
 * that lie on them. Cells are marked first from the drawn rules of the regions, then from rows of
 * dots within a cell. Going column by column, the marks are joined into rule rows, which are
 * fitted, tested against the letters around them and given one slope. Claiming then walks along
 * the rules that remain and a little beyond their ends. Each stage reads the cell marks or rule
 * rows left by the one before, so they must run in this order.
 */
#include "Engine/blocking/grid/grid_rules.h"

#include <algorithm>
#include <cmath>
#include <unordered_set>

#include "Core/ocrclass/records/zone_part.h"

namespace zenk {

namespace {

// Halves go up for negative values too: -2.5 becomes -2, where std::lround would give -3.
i32 rounded(f64 value) { return static_cast<i32>(std::floor(value + 0.5)); }

// --- Marks ---

bool is_marked_across(u32 kind) {
  return kind == PART_UNDERLINE || kind == PART_HORIZONTAL || kind == PART_GRID_HORIZONTAL ||
         kind == PART_PIECE_HORIZONTAL;
}
bool is_marked_down(u32 kind) {
  return kind == PART_CROSSING_RULE || kind == PART_VERTICAL || kind == PART_GRID_VERTICAL;
}

// Calls visit(along, across) every 16 pixels. `from` and `to` lie along the line.
template <class VISIT>
void walk_line(f64 from, f64 to, f64 across_from, f64 across_to, VISIT visit) {
  // From 0 to 100 with a rise from 50 to 60, the visits are (0, 50), (16, 52), (32, 53) and so on.
  // A line of no length gets one visit, and one whose end comes before its start gets none.
  const f64 slope = to > from ? (across_to - across_from) / (to - from) : 0;
  const i32 first = rounded(from), last = rounded(to);
  for (i32 at = first; at <= last; at += GRID_CELL_SIZE) visit(at, rounded((at - first) * slope + across_from));
}

void mark_rule(LINE_GRID& grid, const ZONE_PART& part) {
  if (is_marked_across(part.kind))
    walk_line(part.p1.x, part.p2.x, part.p1.y, part.p2.y, [&](i32 x, i32 y) {
      // Rules of enclosing regions may run past the grid, so points outside its box are passed
      // over.
      if (!grid.box.contains(I2COORD{clamp_i16(x), clamp_i16(y)})) return;
      GRID_CELL& cell = line_grid_cell_of_point(grid, x, y);
      cell.rule_y = clamp_i16(y);
      cell.rule_thickness = clamp_i16(rounded(part.thickness));
    });
  if (is_marked_down(part.kind))
    walk_line(part.p1.y, part.p2.y, part.p1.x, part.p2.x, [&](i32 y, i32 x) {
      if (!grid.box.contains(I2COORD{clamp_i16(x), clamp_i16(y)})) return;
      // A vertical rule ends text on both sides, so it counts as a left and a right margin at
      // once, as if a gap of three median heights lay there.
      const CELL_MARK mark{clamp_i16(x), static_cast<u16>(3 * grid.median_height)};
      GRID_CELL& cell = line_grid_cell_of_point(grid, x, y);
      cell.marks[LEFT_MARGINS - 1] = cell.marks[RIGHT_MARGINS - 1] = mark;
    });
}

}  // namespace

void line_grid_mark_rules(LINE_GRID& grid, std::span<POLY_REGN* const> regions) {
  std::unordered_set<const POLY_BASE*> done;
  for (POLY_REGN* region : regions)
    for (POLY_BASE* node = region; node && done.insert(node).second; node = node->parent)
      if (const POLY_REGN* holder = as_region(node))
        for (const ZONE_PART* part : holder->rule_parts) mark_rule(grid, *part);
}

// --- Dotted cells ---

namespace {

bool is_text_near(const LINE_GRID& grid, i32 column, i32 row, const I2BOX& dots) {
  bool found = false;
  for_cell_and_beside(grid, column, row, [&](const GRID_CELL& cell, i32, i32) {
    for (const CLUMP* clump : (*cell.clumps)[NORMAL_CLUMPS])
      found |= clump->box.h_overlap(dots) > 0 && -clump->box.v_overlap(dots) <= dots.height();
  });
  return found;
}

void mark_dotted_cell(LINE_GRID& grid, i32 column, i32 row) {
  constexpr int MOST_SPECKS = 5;
  constexpr f32 FLAT = 2.5, ONE_ROW = 2;
  GRID_CELL& cell = line_grid_cell_at(grid, column, row);
  const DLIST<CLUMP>&specks = (*cell.clumps)[SPECK_CLUMPS], &small = (*cell.clumps)[SMALL_CLUMPS];
  // A drawn rule takes precedence, and more than five specks in one cell are no tidy row of dots.
  // Small clumps are looked at only where there are no specks.
  if (cell.rule_y >= 0 || specks.size() > MOST_SPECKS || (specks.empty() && small.empty())) return;
  const DLIST<CLUMP>& dots = specks.empty() ? small : specks;

  const CLUMP* const first = dots.front();
  const bool is_of_row = clump_test_flags(*first, CLUMP::ROW_RUN_SURE);
  I2BOX box;
  i32 heights = 0, further = 0, least_distance = 0;
  for (const CLUMP* dot : dots) {
    box |= dot->box;
    heights += dot->box.height();
    if (dot == first) continue;
    further += dot->box.width() < 2 * dot->box.height();
    const i32 distance = std::abs(dot->box.x0 - first->box.x0);
    if (is_of_row && clump_test_flags(*dot, CLUMP::ROW_RUN_SURE) && distance > 0 &&
        (least_distance == 0 || distance < least_distance))
      least_distance = distance;
  }
  // The distance is kept even if the cell fails the test below, since it may get its rule
  // otherwise. It stays 0 unless the first dot and another both belong to a sure run.
  cell.dot_distance = clamp_i16(least_distance);
  const f32 height = static_cast<f32>(box.height());
  // The dots must lie flat and nearly on one height. Three dots 4 pixels high in a box of 40 by 6
  // pass, as 15 <= 40 and 18 <= 24; in a box 10 high they fail, as 30 > 24. Small clumps must also
  // include, after the first, one less than twice as wide as high.
  const bool is_row_of_dots = FLAT * height <= static_cast<f32>(box.width()) &&
                              height * static_cast<f32>(dots.size()) <= ONE_ROW * static_cast<f32>(heights) &&
                              (!specks.empty() || further > 0);
  if (!is_row_of_dots || is_text_near(grid, column, row, box)) return;

  // A rule on the border of two cells is marked in one of them.
  const i16 y = clamp_i16((box.y0 + box.y1) / 2);
  // Rows are visited from the bottom up, so the cell below may already hold dots, while the one
  // above can hold only a drawn rule. The one below is asked only if the one above has no rule.
  const GRID_CELL* beside = row > 0 ? &line_grid_cell_at(grid, column, row - 1) : nullptr;
  if ((!beside || beside->rule_y < 0) && row + 1 < grid.rows) beside = &line_grid_cell_at(grid, column, row + 1);
  if (beside && beside->rule_y >= 0 && std::abs(beside->rule_y - y) <= 2 * grid.speck_height) return;
  cell.rule_y = y;
  cell.rule_thickness = clamp_i16(box.height());
}

}  // namespace

void line_grid_mark_dotted_cells(LINE_GRID& grid) {
  for (i32 row = grid.rows - 1; row >= 0; --row)
    for (i32 column = grid.columns - 1; column >= 0; --column) mark_dotted_cell(grid, column, row);
}

// --- What lies on a row ---

namespace {

struct ON_RULE {
  i32 plain = 0, repeated = 0;  // clumps; the second ones stand in rows of like ones
  bool text = false;            // a letter reaches across

  bool any() const { return plain + repeated > 0 || text; }
};

i32 row_of_rule(const LINE_GRID& grid, const LSQ_ROW& rule, i32 column) {
  return line_grid_row_of_y(grid, rounded(rule.slope * line_grid_x_of_col(grid, column) + rule.offset));
}

bool reaches_across(const CLUMP& clump, const LSQ_ROW& rule) {
  // The height is taken at the clump's middle. The last condition keeps dots from passing for
  // letters: with a band of 3, a clump must be more than 6 pixels high.
  const f64 y = rule.slope * (clump.box.x0 + clump.box.x1) * 0.5 + rule.offset;
  return clump.box.y0 <= y + 1 && clump.box.y1 >= y - 1 && clump.box.height() > 2 * rule.band;
}
bool text_reaches_across(const GRID_CELL& cell, const LSQ_ROW& rule) {
  for (const CLUMP* clump : (*cell.clumps)[NORMAL_CLUMPS])
    if (reaches_across(*clump, rule)) return true;
  return false;
}

ON_RULE count_on_rule(const LINE_GRID& grid, const LSQ_ROW& rule, i32 column) {
  ON_RULE found;
  const auto add = [&](const DLIST<CLUMP>& clumps) {
    const ROW_CLUMPS count = lsq_row_count_clumps(rule, clumps);
    found.plain += count.plain, found.repeated += count.marked;
  };
  const i32 row = row_of_rule(grid, rule, column);
  // The rule's own row comes first, then the one below and the one above. The first cell with
  // anything on the rule ends the search, so nothing from a second cell is added.
  for (const i32 at : {row, row + 1, row - 1}) {
    if (found.any() || at < 0 || at >= grid.rows) continue;
    const GRID_CELL& cell = line_grid_cell_at(grid, column, at);
    add((*cell.clumps)[SPECK_CLUMPS]);
    add((*cell.clumps)[SMALL_CLUMPS]);
    found.text = text_reaches_across(cell, rule);
    // Letters standing on the rule are counted only if neither dots nor a letter across it were
    // found.
    if (!found.any()) add((*cell.clumps)[NORMAL_CLUMPS]);
  }
  return found;
}

// Whether a row of dots is one that letters stand on, or ends in the open, and is no part of a line of text.
class RuleCheck {
 public:
  RuleCheck(const LINE_GRID& grid, LSQ_ROW& rule) : grid_(grid), rule_(rule) {}

  bool accepts() {
    rule_.continuous = false;
    // Rules drawn as lines are taken without a test. The others must pass as a whole when they
    // have no gap, or else with the dotted stretch at one of their ends.
    if (rule_.weight_count == 0) return true;  // no dots
    const i32 first = rule_.points.front().key, last = rule_.points.back().key;
    rule_.continuous = has_no_gap();
    if (rule_.continuous) return accepts_span(first, last);
    const auto is_dotted = [this](i32 column) {
      const ON_RULE on_rule = count_on_rule(grid_, rule_, column);
      return on_rule.plain > 0 && !on_rule.text;
    };
    // Grows only over columns with dots and no letter across, so text in the middle of a broken
    // rule ends the stretch.
    i32 end = first;
    while (end < last && is_dotted(end + 1)) ++end;
    if (accepts_span(first, end)) return true;
    i32 start = last;
    while (start > first && is_dotted(start - 1)) --start;
    return accepts_span(start, last);
  }

 private:
  static constexpr i32 FARTHEST = 4;  // columns without anything

  bool has_no_gap() const {
    constexpr i32 MOST_EMPTY = 2;  // columns
    for (std::size_t i = 1; i < rule_.points.size(); ++i) {
      const i32 from = rule_.points[i - 1].key, to = rule_.points[i].key;
      i32 empty = 0;
      // Points at most two columns apart need no look. Between columns 10 and 14, three empty
      // columns make a gap; between 10 and 13 there can be only two, which do not.
      for (i32 column = from + 1; to - from > 2 && column < to; ++column) {
        empty = count_on_rule(grid_, rule_, column).any() ? 0 : empty + 1;
        if (empty > MOST_EMPTY) return false;
      }
    }
    return true;
  }

  // Letters between dots: something is written on the line.
  bool dots_go_on_beside_text(i32 column) const {
    bool found = false;
    for_cell_and_beside(grid_, column, row_of_rule(grid_, rule_, column), [&](const GRID_CELL& cell, i32, i32 row) {
      for (const CLUMP* clump : (*cell.clumps)[NORMAL_CLUMPS]) {
        if (found || !reaches_across(*clump, rule_)) continue;
        for (i32 c = std::max(0, column - 1); c <= std::min(grid_.columns - 1, column + 1); ++c)
          for (const CELL_LIST list : {SPECK_CLUMPS, SMALL_CLUMPS})
            found |= lsq_row_count_in_span(rule_, (*line_grid_cell_at(grid_, c, row).clumps)[list], clump->box.x0,
                                           clump->box.x1) > 0;
      }
    });
    return found;
  }

  // Dots beside a letter that crosses the rule settle it at once. Otherwise the surroundings
  // decide, first to the left, then to the right. A letter across the rule means that the dots
  // belong to a line of text and rejects them; at least two more single clumps than repeated ones
  // accept them. The left side gives up after four empty columns without a verdict. On the right,
  // an empty column more than four past the end accepts, as does the edge of the grid.
  bool accepts_span(i32 first, i32 last) const {
    for (i32 column = first; column <= last; ++column)
      if (count_on_rule(grid_, rule_, column).text && dots_go_on_beside_text(column)) return true;
    for (i32 column = first - 1, filled = first; column >= 0 && filled - column <= FARTHEST; --column) {
      const ON_RULE on_rule = count_on_rule(grid_, rule_, column);
      if (on_rule.text) return false;
      if (on_rule.plain > on_rule.repeated + 1) return true;
      if (on_rule.any()) filled = column;
    }
    for (i32 column = last + 1; column < grid_.columns; ++column) {
      const ON_RULE on_rule = count_on_rule(grid_, rule_, column);
      if (on_rule.text) return false;
      if (on_rule.plain > on_rule.repeated + 1) return true;
      if (!on_rule.any() && column - last > FARTHEST) return true;
    }
    return true;
  }

  const LINE_GRID& grid_;
  LSQ_ROW& rule_;
};

// --- Rows ---

// Goes through the cells column by column. `drift` is how far the rules have risen since they began, so that each is
// found again at the height of its first point.
class RuleRows {
 public:
  explicit RuleRows(LINE_GRID& grid) : grid_(grid), rules_(grid.rule_rows), begins_(rules_.size()) {}

  void build() {
    i32 added = 0;
    for (i32 column = 0; column < grid_.columns; ++column) {
      // The more rules the previous column had, the less a single one moves the drift. With three
      // the weight is 0.25, so a rule begun at 400 and now at 396 takes a drift of 0 to 1. After a
      // column without rules the weight is 1.
      const f64 weight = 1.0 / (added + 1);
      added = 0;
      for (i32 row = 0; row < grid_.rows; ++row) {
        if (line_grid_cell_at(grid_, column, row).rule_y >= 0) add_point(column, row, weight), ++added;
        if (rules_[row]) follow_drift(row);
      }
    }
    keep_good_ones();
  }

 private:
  void add_point(i32 column, i32 row, f64 weight) {
    const GRID_CELL& cell = line_grid_cell_at(grid_, column, row);
    const i32 slot = slot_for(row, cell.rule_y + drift_);
    if (!rules_[slot]) {
      rules_[slot] = std::make_unique<LSQ_ROW>();
      // Adding the drift puts the beginning at the height the rule would have had in the first
      // column, so rules that begin in different columns can be compared.
      begins_[slot] = cell.rule_y + drift_;
    }
    lsq_row_insert_sample(*rules_[slot], {line_grid_x_of_col(grid_, column), cell.rule_y, column, cell.rule_thickness},
                          cell.dot_distance);
    drift_ = (begins_[slot] - cell.rule_y) * weight + (1 - weight) * drift_;
  }
  i32 slot_for(i32 row, f64 y) const {
    if (rules_[row]) return row;
    // The first neighbour that holds a rule decides. With specks 3 pixels high, a mark within 6
    // pixels of that rule joins it; any other begins a rule in its own row.
    for (const i32 beside : {row - 1, row + 1})
      if (beside >= 0 && beside < grid_.rows && rules_[beside])
        return std::abs(y - begins_[beside]) <= 2 * grid_.speck_height ? beside : row;
    return row;
  }

  // Moves the rule to the row of cells that it has reached, or as near to it as there is room.
  void follow_drift(i32 row) {
    i32 slot = line_grid_row_of_y(grid_, rounded(begins_[row] - drift_));
    while (slot != row && rules_[slot]) slot += slot < row ? 1 : -1;
    if (slot == row) return;
    rules_[slot] = std::move(rules_[row]);
    begins_[slot] = begins_[row];
  }

  void keep_good_ones() {
    constexpr std::size_t LEAST_POINTS = 5;
    f64 sum = 0, all = 0;
    for (auto& rule : rules_) {
      if (!rule) continue;
      const std::size_t points = rule->points.size();
      // The check needs slope, offset and band, so it comes after the fit, and the fit after the
      // ends are trimmed. Rules of fewer than five points are dropped untested.
      bool is_good = points >= LEAST_POINTS && lsq_row_trim_ends(*rule);
      if (is_good) {
        lsq_row_fit_cross(*rule);
        rule->rms = rule->band;  // whatever lies within the rule's thickness is of it
        is_good = RuleCheck(grid_, *rule).accepts();
      }
      if (!is_good) {
        rule.reset();
        continue;
      }
      all += static_cast<f64>(points);
      sum += static_cast<f64>(points) * rule->slope;
    }
    for (const auto& rule : rules_)
      if (rule) lsq_row_fit_cross_slope(*rule, sum / all);
  }

  LINE_GRID& grid_;
  std::vector<std::unique_ptr<LSQ_ROW>>& rules_;
  std::vector<f64> begins_;  // the height of each rule's first point
  f64 drift_ = 0;
};

}  // namespace

void line_grid_build_rule_rows(LINE_GRID& grid) { RuleRows(grid).build(); }

// --- Claiming ---

namespace {

// Letters that reach across a broken rule keep their dots and strokes.
bool is_taken_by_text(const LINE_GRID& grid, const LSQ_ROW& rule, i32 column, i32 row) {
  // A rule without gaps, or a cell with its own mark, is never yielded to text. The neighbouring
  // columns are searched too, but for those that are marked themselves.
  if (rule.continuous || line_grid_cell_at(grid, column, row).rule_y >= 0) return false;
  bool found = false;
  for (i32 at = std::max(0, column - 1); at <= std::min(grid.columns - 1, column + 1); ++at)
    if (at == column || line_grid_cell_at(grid, at, row).rule_y < 0)
      for_cell_and_beside(grid, at, row,
                          [&](const GRID_CELL& cell, i32, i32) { found |= text_reaches_across(cell, rule); });
  return found;
}

// Returns the number of clumps claimed, which tells the caller whether the rule goes on here. Rows
// above and below are included, as a rule may run along their border.
i32 line_grid_claim_at(LINE_GRID& grid, i32 column, const LSQ_ROW& rule) {
  const i32 row = row_of_rule(grid, rule, column);
  if (is_taken_by_text(grid, rule, column, row)) return 0;
  i32 claimed = 0;
  for_cell_and_beside(grid, column, row, [&](const GRID_CELL& cell, i32, i32) {
    for (const CELL_LIST list : {SPECK_CLUMPS, SMALL_CLUMPS})
      claimed += lsq_row_claim_clumps(rule, (*cell.clumps)[list]);
  });
  return claimed;
}

}  // namespace

void line_grid_claim_rule_rows(LINE_GRID& grid) {
  constexpr i32 FARTHEST = 4;  // columns without anything
  for (const auto& rule : grid.rule_rows) {
    if (!rule) continue;
    i32 first = rule->points.front().key, last = rule->points.back().key;
    for (i32 column = first; column <= last; ++column) line_grid_claim_at(grid, column, *rule);
    // Each find moves the end outwards and renews the reach of four columns. From column 20 the
    // search goes to 16, but dots found at 17 carry it on to 13.
    for (i32 column = first - 1; column >= 0 && first - column <= FARTHEST; --column)
      if (line_grid_claim_at(grid, column, *rule) > 0) first = column;
    for (i32 column = last + 1; column < grid.columns && column - last <= FARTHEST; ++column)
      if (line_grid_claim_at(grid, column, *rule) > 0) last = column;
  }
}

}  // namespace zenk
