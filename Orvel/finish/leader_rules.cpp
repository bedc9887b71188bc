/*
 * Gathers the horizontal rules of the outline tree into a list and answers questions of geometry
 * about them and the letters beside them. collect_leader_rules builds the records, pairs the
 * double ones and hands the list to LEADER_RULES, which finds rules by place through an index.
 * mark_table_splitters works on that list: it gives the rulings of tables a role, so that steps
 * which want a rule without one pass over them, and shortens other rules at the borders of
 * columns. Partners are positions in the list, so nothing may reorder it once the pairs are made.
 */
#include "Orvel/finish/leader_rules.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>

#include "Core/ocrclass/records/chain_outline.h"
#include "Core/ocrclass/records/region.h"
#include "Core/ocrclass/records/zone_part.h"
#include "Engine/blocking/noise/underlined_letters.h"

namespace zenk {

namespace {

LEADER_RULE rule_of(const ZONE_PART& part) {
  LEADER_RULE rule{.x1 = static_cast<i32>(part.p1.x),
                   .y1 = static_cast<i32>(part.p1.y),
                   .x2 = static_cast<i32>(part.p2.x),
                   .y2 = static_cast<i32>(part.p2.y)};
  constexpr u32 STYLES[] = {RULE_SOLID, RULE_DASHED, RULE_DOTTED};  // as the part counts them
  rule.style = STYLES[std::clamp(part.style, 0, 2)];
  rule.stroke_size = static_cast<u8>(std::clamp(part.piece_size, 0, 255));
  rule.stroke_count = part.piece_count;
  // The length that no piece covers is shared among the spaces between them: 11 pieces of 2 pixels
  // over a length of 100 leave 78 for 10 spaces, stored as 7. A single piece has no such space,
  // and the division would be by zero.
  if (part.piece_count >= 2) {
    const f32 gap =
        (part.length - static_cast<f32>(part.piece_count * part.piece_size)) / static_cast<f32>(part.piece_count - 1);
    rule.stroke_gap = static_cast<u8>(std::clamp(gap, 0.0f, 255.0f));
  }
  return rule;
}

// The line behind "State" on a form may be too short for a rule.
void add_loose_strokes(const POLY_REGN& region, std::vector<LEADER_RULE>& rules) {
  for (const POLY_STEP* stroke : loose_strokes(region)) {
    // Strokes of the class PART_UNDERLINE or above are passed over. Others become a level solid
    // rule through the middle of their box, so one from y 100 to 105 gives a rule at 102.
    const bool is_piece_of_rule = poly_shape_class(*stroke) >= static_cast<int>(PART_UNDERLINE);
    const i32 y = (stroke->box.y0 + stroke->box.y1) / 2;
    if (!is_piece_of_rule) rules.push_back({.x1 = stroke->box.x0, .y1 = y, .x2 = stroke->box.x1, .y2 = y});
  }
}

// Half open, and so high that a level rule has a box.
I2BOX box_of(const LEADER_RULE& rule) {
  return {rule.x1, std::min(rule.y1, rule.y2), rule.x2 + 1, std::max(rule.y1, rule.y2) + 1};
}

SEGMENT segment_of(const LEADER_RULE& rule) { return {rule.x1, rule.y1, rule.x2, rule.y2}; }

}  // namespace

// A rule from (100, 200) to (300, 210) gives 202 for x 150, as 10 * 50 / 200 is cut to 2. Beyond
// the ends the same slope goes on, and a rule without width gives y1.
i32 LEADER_RULE::y_at(i32 x) const {
  const i32 width = x2 - x1;
  return width < 1 ? y1 : y1 + (y2 - y1) * (x - x1) / width;
}

LEADER_RULES::LEADER_RULES(std::vector<LEADER_RULE> rules) : all(std::move(rules)) {
  // Filled once, from the ends the rules have now. Later changes in `all` do not reach the index,
  // so a rule that end_rules_at has shortened is still found by its old box, and users of near()
  // must test the segment itself.
  places_.assign(static_cast<i32>(all.size()), [this](i32 i) { return box_of(all[i]); });
}

std::vector<i32> LEADER_RULES::near(const tagRECT& area) const {
  std::vector<i32> found;
  places_.for_each(I2BOX(area.left, area.top, area.right + 1, area.bottom + 1),
                   [&found](i32 i) { found.push_back(i); });
  std::ranges::sort(found);
  return found;
}

void LEADER_RULES::add_role(LEADER_RULE& rule, u32 role) {
  rule.role |= role;
  if (rule.partner >= 0) all[rule.partner].role |= role;
}

void LEADER_RULES::remove_role(LEADER_RULE& rule, u32 role) {
  rule.role &= ~role;
  if (rule.partner >= 0) all[rule.partner].role &= ~role;
}

LEADER_RULES collect_leader_rules(const POLY_LIST* outline_tree) {
  std::vector<LEADER_RULE> rules;
  if (!outline_tree) return {};
  for (const POLY_BASE* root : *outline_tree)
    poly_tree_visit(*root, [&rules](const POLY_BASE& node) {
      const POLY_REGN* region = as_region(&node);
      if (!region) return !as_outline(&node);  // outlines hold outlines only, and halftones very many
      for (const ZONE_PART* part : region->rule_parts)
        if (std::abs(part->p1.x - part->p2.x) > std::abs(part->p1.y - part->p2.y)) rules.push_back(rule_of(*part));
      if (region->type == TEXT_REGN) add_loose_strokes(*region, rules);
      return true;
    });
  pair_double_rules(rules);
  return LEADER_RULES(std::move(rules));
}

void pair_double_rules(std::span<LEADER_RULE> rules) {
  constexpr i32 ENDS_APART = 10, LINES_APART = 15;  // pixels
  const auto are_double = [](const LEADER_RULE& a, const LEADER_RULE& b) {
    return a.style == b.style && std::abs(a.x1 - b.x1) < ENDS_APART && std::abs(a.x2 - b.x2) < ENDS_APART &&
           std::abs(a.y1 - b.y1) < LINES_APART && std::abs(a.y2 - b.y2) < LINES_APART;
  };
  BoxIndex starts;
  starts.assign(static_cast<i32>(rules.size()),
                [&](i32 i) { return I2BOX(rules[i].x1, rules[i].y1, rules[i].x1 + 1, rules[i].y1 + 1); });
  for (i32 i = 0; i < static_cast<i32>(rules.size()); ++i) {
    I2BOX around = starts[i];
    around.outset(ENDS_APART, LINES_APART);
    std::vector<i32> later;
    starts.for_each(around, [&](i32 j) {
      if (j > i) later.push_back(j);
    });
    // Lowest number first, because the first match decides: the double bit set below makes the
    // style differ from that of an unpaired rule. Of three solid rules with the same ends at y
    // 100, 106 and 112, the first two become a pair and the third stays single.
    std::ranges::sort(later);
    for (const i32 j : later) {
      if (!are_double(rules[i], rules[j])) continue;
      rules[i].style |= RULE_DOUBLE, rules[j].style |= RULE_DOUBLE;
      rules[i].partner = j, rules[j].partner = i;
    }
  }
}

// --- Tables ---

namespace {

void mark_row_splitter(LEADER_RULES& rules, const tagRECT& zone, i32 left, i32 right, i32 y) {
  constexpr i32 REACH = 8, LOOSE_ENDS = 31;  // pixels
  const tagRECT band{left, y - REACH, right, y + REACH};
  for (const i32 i : rules.near(band)) {
    LEADER_RULE& rule = rules.all[i];
    // A solid rule counts wherever it meets the band. A dotted or dashed one must also end within
    // 30 pixels of both sides of the zone, as a shorter one may be a leader inside a cell.
    const bool is_solid = rule.style & RULE_SOLID;
    const bool is_whole = std::abs(rule.x1 - zone.left) < LOOSE_ENDS && std::abs(rule.x2 - zone.right) < LOOSE_ENDS;
    if (rule.role & RULE_IS_SPLITTER || (!is_solid && !is_whole) || !segment_meets_rect(segment_of(rule), band))
      continue;
    // Assigned, not added, so a ruling of the table loses the role of underline or leader.
    rule.role = RULE_IS_SPLITTER;
    if (rule.partner >= 0) rules.all[rule.partner].role = RULE_IS_SPLITTER;
  }
}

void end_rules_at(LEADER_RULES& rules, i32 x, i32 top, i32 bottom) {
  constexpr i32 REACH = 3;  // pixels
  const tagRECT band{x - REACH, top, x + REACH, bottom};
  for (const i32 i : rules.near(band)) {
    LEADER_RULE& rule = rules.all[i];
    I2COORD crossing;
    if (rule.role & RULE_IS_SPLITTER || !segment_intersection(segment_of(rule), {x, top, x, bottom}, &crossing))
      continue;
    // The part left of the column border is kept. A rule from x 100 to 500 that meets borders at
    // 300 and 400 ends at 300, in whichever order they come.
    rule.x2 = crossing.x, rule.y2 = crossing.y;
  }
}

}  // namespace

void mark_table_splitters(const CPage& page, LEADER_RULES& rules) {
  for (int i = 0; i < page.OCRZoneCount(); ++i) {
    const CZone& zone = page.OCRZone(i);
    if (zone.type != WT_TABLE || !zone.table) continue;
    const tagRECT& r = zone.rect;
    // Rows go before columns: end_rules_at spares rules marked as splitters, and without the marks
    // it would cut the table's own rulings. Places of splitters are relative to the zone's corner.
    for (const TABLE_SPLITTER& splitter : zone.table->row_splitters())
      mark_row_splitter(rules, r, r.left + splitter.from, r.left + splitter.to, r.top + splitter.at);
    for (const i32 edge : {r.top, r.bottom}) mark_row_splitter(rules, r, r.left, r.right, edge);
    for (const TABLE_SPLITTER& splitter : zone.table->column_splitters())
      end_rules_at(rules, r.left + splitter.at, r.top + splitter.from, r.top + splitter.to);
  }
}

// --- Geometry ---

namespace {

bool is_between(f64 value, i32 a, i32 b) { return std::min(a, b) <= value && value <= std::max(a, b); }

}  // namespace

bool segment_intersection(const SEGMENT& a, const SEGMENT& b, I2COORD* point) {
  const auto slope = [](const SEGMENT& s) { return static_cast<f64>(s.y2 - s.y1) / (s.x2 - s.x1); };
  const auto y_at = [&slope](const SEGMENT& s, f64 x) { return s.y1 + slope(s) * (x - s.x1); };
  const bool a_is_upright = a.x1 == a.x2, b_is_upright = b.x1 == b.x2;
  f64 x, y;
  if (a_is_upright || b_is_upright) {
    if (a_is_upright && b_is_upright) return false;
    x = a_is_upright ? a.x1 : b.x1;
    y = y_at(a_is_upright ? b : a, x);
  } else {
    // Slopes this close count as parallel: over 1000 pixels such lines part by less than a tenth
    // of a pixel.
    constexpr f64 LEAST_DIFFERENCE = 0.0001;
    const f64 difference = slope(a) - slope(b);
    if (std::abs(difference) < LEAST_DIFFERENCE) return false;
    x = (b.y1 - slope(b) * b.x1 - a.y1 + slope(a) * a.x1) / difference;
    y = y_at(a, x);
  }
  for (const SEGMENT& s : {a, b})
    if (!is_between(x, s.x1, s.x2) || !is_between(y, s.y1, s.y2)) return false;
  if (point) *point = {static_cast<i16>(std::floor(x + 0.5)), static_cast<i16>(std::floor(y + 0.5))};
  return true;
}

// A segment with both ends outside can still pass through, which the edges show. One that runs
// along the top edge and beyond it is parallel to that edge, yet meets the upright ones at the
// corners.
bool segment_meets_rect(const SEGMENT& s, const tagRECT& r) {
  const auto is_inside = [&r](i32 x, i32 y) { return r.left <= x && x <= r.right && r.top <= y && y <= r.bottom; };
  if (is_inside(s.x1, s.y1) || is_inside(s.x2, s.y2)) return true;
  const SEGMENT edges[] = {{r.left, r.top, r.right, r.top},
                           {r.left, r.top, r.left, r.bottom},
                           {r.left, r.bottom, r.right, r.bottom},
                           {r.right, r.top, r.right, r.bottom}};
  return std::ranges::any_of(edges, [&s](const SEGMENT& edge) { return segment_intersection(s, edge, nullptr); });
}

// --- Letters ---

LETTER_METRICS local_letter_metrics(std::span<const LETTER> letters, i32 index) {
  constexpr i32 MOST = 5;  // on either side
  i32 sizes = letters[index].size, widths = letters[index].width, count = 1;
  const auto add = [&](i32 step) {
    i32 added = 0;
    for (i32 i = index + step; i >= 0 && i < static_cast<i32>(letters.size()) && added < MOST; i += step) {
      if (letters[i].zone != letters[index].zone) return;
      if (letters[i].code == SPACE_CODE) continue;
      sizes += letters[i].size, widths += letters[i].width;
      ++added;
    }
    count += added;
  };
  add(-1);
  add(1);
  return {std::max(sizes / count, 1), std::max(widths / count, 1)};
}

tagRECT letter_zone_rect(const CPage& page, const LETTER& letter) {
  if (letter.zone >= page.OCRZoneCount()) return {};
  const CZone& zone = page.OCRZone(letter.zone);
  const i32 x = letter.left + letter.width / 2, y = letter.top + letter.height / 2;
  for (const tagRECT& r : zone.rects)
    if (r.left <= x && x < r.right && r.top <= y && y < r.bottom) return r;
  return zone.rect;
}

void letter_cell(const CPage& page, std::span<LETTER> letters, i32 index) {
  LETTER& letter = letters[index];
  if (letter.zone >= page.OCRZoneCount()) return;
  const CZone& zone = page.OCRZone(letter.zone);
  if (zone.type != WT_TABLE || !zone.table) return;
  const i32 x = letter.left + letter.width / 2 - zone.rect.left, y = letter.top + letter.height / 2 - zone.rect.top;
  tagRECT r;
  for (int cell = 0; zone.table->GetCellRect(cell, r); ++cell) {
    if (x < r.left || x >= r.right || y < r.top || y >= r.bottom) continue;
    letter.cell = static_cast<u32>(cell);
    if (index == 0) return;
    // When the letter before is in the same cell and closes it, the closing mark moves on to this
    // one, which now stands last. The letter must therefore be at its place in the text already.
    // Otherwise `moved` is 0 and both keep their marks.
    LETTER& before = letters[index - 1];
    const u32 moved = before.zone == letter.zone && before.cell == letter.cell ? before.marks & MARK_CELL_END : 0;
    before.marks = static_cast<u16>(before.marks & ~moved), letter.marks = static_cast<u16>(letter.marks | moved);
    return;
  }
}

}  // namespace zenk
