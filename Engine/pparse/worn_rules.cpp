/*
 * Keeps the long rules of a page and tells how outlines and points lie on them. The constructor
 * takes the host page's lines, or searches the image when there are none, and add() files each
 * under the bands of 64 rows or columns that it may reach into. The lookups then go through a few
 * bands instead of all rules. The bands hold bare pointers to what rules_ owns, and both stay
 * unchanged after construction.
 */
#include "Engine/pparse/worn_rules.h"

#include <algorithm>
#include <cstdlib>

#include "host/decomposition.h"
#include "host/page.h"

namespace zenk {

namespace {

constexpr i32 BAND = 64;   // rows, or columns
constexpr f32 BEYOND = 3;  // pixels by which a rule is longer than its piece

bool is_row(const ZONE_PART& rule) { return rule.kind == PART_HORIZONTAL; }

// How far the ink of a rule reaches from its middle where it is rough.
f32 reach_of(const ZONE_PART& rule) {
  constexpr f32 ROUGH = 2;  // pixels
  // A rule 3 pixels thick reaches 1.5 + 2 = 3.5 from its middle, one of 12 pixels 6 + 4 = 10.
  return rule.thickness / 2 + std::max(ROUGH, rule.thickness / 3);
}

// Where a rule stands at a place along it.
f32 place_at(const ZONE_PART& rule, f32 along) {
  // Divides by the length along the rule, which is above 0 because add() turns away lines without
  // length.
  const F4COORD way = rule.p2 - rule.p1;
  return is_row(rule) ? rule.p1.y + way.y * (along - rule.p1.x) / way.x
                      : rule.p1.x + way.x * (along - rule.p1.y) / way.y;
}

}  // namespace

WORN_RULES::WORN_RULES(const PIXELS& image)
    : resolution_(image.x_resolution()),
      rows_(static_cast<std::size_t>(image.y_size() / BAND + 1)),
      columns_(static_cast<std::size_t>(image.x_size() / BAND + 1)) {
  const CPage* page = image.get_cpage();
  if (page && page->LineCount() > 0) {
    for (int i = 0; i < page->LineCount(); ++i) add(page->Line(i));
  } else if (const CImage* bitmap = image.get_cimage()) {
    std::vector<RLINE> lines;
    SearchImageLines(*bitmap, lines);
    for (const RLINE& line : lines) add(line);
  }
}

void WORN_RULES::add(const RLINE& line) {
  const bool row = (line.flags & RLINE_DIRECTION) == RLINE_HORIZONTAL;
  if (row ? line.x2 <= line.x1 : line.y2 <= line.y1) return;
  auto rule = std::make_unique<ZONE_PART>();
  // A horizontal line in pixel row 10 has its middle at 10.5.
  const F4COORD middle = row ? F4COORD{0, 0.5f} : F4COORD{0.5f, 0};  // of the pixels that the line names
  rule->p1 = F4COORD{static_cast<f32>(line.x1), static_cast<f32>(line.y1)} + middle;
  rule->p2 = F4COORD{static_cast<f32>(line.x2), static_cast<f32>(line.y2)} + middle;
  rule->thickness = line.width;
  rule->kind = row ? PART_HORIZONTAL : PART_VERTICAL;
  auto& bands = row ? rows_ : columns_;
  const auto [low, high] = row ? std::minmax(line.y1, line.y2) : std::minmax(line.x1, line.x2);
  // A rule is filed wherever its rough ink may reach. With a thickness of 2 at row 126, aside is
  // 4, and rows 122 to 130 put it into the bands 1 and 2.
  const i32 aside = static_cast<i32>(reach_of(*rule)) + 1, last = static_cast<i32>(bands.size()) - 1;
  for (i32 band = std::max(0, (low - aside) / BAND); band <= std::min(last, (high + aside) / BAND); ++band)
    bands[static_cast<std::size_t>(band)].push_back(rule.get());
  rules_.append_at_end(rule.release());
}

WORN_RULES::PLACE WORN_RULES::place_of(const POLY_STEP& outline) const {
  // Parts of an inch. What is shorter at the end of a rule may be an l or a 1 beside it, or the foot of an L.
  constexpr i32 LEAST_END_PIECE = 4, LEAST_END = 6;
  const I2BOX& box = outline.box;
  PLACE place = PLACE::NONE;
  const auto look = [&](const auto& bands, i32 from, i32 to, i32 low, i32 high) {
    for (i32 band = std::max(0, low / BAND); band <= high / BAND && band < static_cast<i32>(bands.size()); ++band)
      for (const ZONE_PART* rule : bands[static_cast<std::size_t>(band)]) {
        const f32 first = is_row(*rule) ? rule->p1.x : rule->p1.y, last = is_row(*rule) ? rule->p2.x : rule->p2.y;
        const f32 middle = static_cast<f32>(from + to) / 2;
        if (middle < first || middle > last) continue;
        // Counts the ends of the rule that lie inside the box or less than 3 pixels out of it.
        // With both, the rule does not go on beyond the outline and says nothing about it.
        const int ends = (first > from - BEYOND) + (last < to + BEYOND);
        if (ends == 2) continue;
        const f32 at = place_at(*rule, middle), half = reach_of(*rule);
        const f32 core = std::max(0.5f, rule->thickness / 2 - 1);  // what was cut off ends where this begins
        if (at + core <= low || at - core >= high) continue;
        const f32 slant = std::abs(place_at(*rule, static_cast<f32>(to)) - place_at(*rule, static_cast<f32>(from))) / 2;
        // A piece stays within the rough ink on both sides, with room for the slant along the box,
        // and is no higher than it is long. Other outlines that meet the core only lie across.
        const bool is_piece = low >= at - half - slant && high <= at + half + slant + 1 && to - from >= high - low;
        // At 300 pixels an inch a piece at the end of a rule needs 75 pixels, and an outline
        // across it 50.
        if (ends == 1 && to - from < resolution_ / (is_piece ? LEAST_END_PIECE : LEAST_END)) continue;
        // Relies on the order in which PLACE names its values: one piece outweighs any number of
        // crossings, and a rule met again in a second band changes nothing.
        place = std::max(place, is_piece ? PLACE::PIECE : PLACE::ACROSS);
      }
  };
  look(rows_, box.x0, box.x1, box.y0, box.y1);
  look(columns_, box.y0, box.y1, box.x0, box.x1);
  return place;
}

bool WORN_RULES::join(F4COORD a, F4COORD b) const {
  const bool row = std::abs(b.x - a.x) > std::abs(b.y - a.y);
  const auto& bands = row ? rows_ : columns_;
  const auto runs_through = [row](const ZONE_PART& rule, F4COORD p) {
    const f32 along = row ? p.x : p.y, first = row ? rule.p1.x : rule.p1.y, last = row ? rule.p2.x : rule.p2.y;
    return along > first - BEYOND && along < last + BEYOND &&
           std::abs(place_at(rule, along) - (row ? p.y : p.x)) <= reach_of(rule);
  };
  // The band of one point is enough: a rule within reach of a is filed there, and the same rule
  // must then pass b too.
  const i32 band = static_cast<i32>(row ? a.y : a.x) / BAND;
  return band >= 0 && band < static_cast<i32>(bands.size()) &&
         std::ranges::any_of(bands[static_cast<std::size_t>(band)],
                             [&](const ZONE_PART* rule) { return runs_through(*rule, a) && runs_through(*rule, b); });
}

}  // namespace zenk
