#include "Engine/pparse/rules/rule_map.h"

#include <algorithm>
#include <cstdlib>
#include <functional>
#include <memory>

#include "Core/ocrclass/records/engine_state.h"
#include "Engine/pparse/rules/rule_lines.h"
#include "host/decomposition/whole_rules.h"
#include "host/page/page.h"

namespace zenk {

namespace {

constexpr i32 BAND = 64;                // rows, or columns
constexpr std::size_t MOST_NEAR = 200;  // rules; a table with more is cut as it is
constexpr f32 BEYOND = 3;               // pixels by which a rule is longer than its piece

bool is_row(const ZONE_PART& rule) { return line_family(rule) == LINE_FAMILY::HORIZONTAL; }
f32 along(const ZONE_PART& rule, F4COORD p) { return is_row(rule) ? p.x : p.y; }
f32 across(const ZONE_PART& rule, F4COORD p) { return is_row(rule) ? p.y : p.x; }

// How far the ink of a rule reaches from its middle where it is rough.
f32 reach_of(const ZONE_PART& rule) {
  constexpr f32 ROUGH = 2;  // pixels
  return rule.thickness / 2 + std::max(ROUGH, rule.thickness / 3);
}

// Where a rule stands at a place along it.
f32 place_at(const ZONE_PART& rule, f32 place) {
  const f32 way = along(rule, rule.p2) - along(rule, rule.p1);
  const f32 slope = way > 0 ? (across(rule, rule.p2) - across(rule, rule.p1)) / way : 0;
  return across(rule, rule.p1) + slope * (place - along(rule, rule.p1));
}

// A rule that many points are compared with.
class RULE_BAND {
 public:
  explicit RULE_BAND(const ZONE_PART& rule)
      : row_(is_row(rule)),
        first_(along(rule, rule.p1) - BEYOND),
        last_(along(rule, rule.p2) + BEYOND),
        start_(place_at(rule, 0)),
        slope_(place_at(rule, 1) - start_),
        reach_(reach_of(rule)) {}
  bool runs_through(F4COORD p, f32 aside = 0) const {
    const f32 place = row_ ? p.x : p.y, off = (row_ ? p.y : p.x) - start_ - slope_ * place;
    return std::abs(off) <= reach_ + aside && place > first_ - aside && place < last_ + aside;
  }

 private:
  bool row_;
  f32 first_, last_, start_, slope_, reach_;
};

}  // namespace

RULE_MAP::RULE_MAP(const PIXELS& image)
    : resolution_(image.x_resolution()),
      rows_(static_cast<std::size_t>(image.y_size() / BAND + 1)),
      columns_(static_cast<std::size_t>(image.x_size() / BAND + 1)) {}

void RULE_MAP::add(ZONE_PART& rule) {
  if (along(rule, rule.p2) <= along(rule, rule.p1)) return;
  auto& bands = is_row(rule) ? rows_ : columns_;
  const auto [low, high] = std::minmax({across(rule, rule.p1), across(rule, rule.p2)});
  const f32 aside = reach_of(rule) + 1;
  const i32 last = static_cast<i32>(bands.size()) - 1;
  const i32 from = std::clamp(static_cast<i32>(low - aside) / BAND, 0, last);
  const i32 to = std::clamp(static_cast<i32>(high + aside) / BAND, 0, last);
  for (i32 band = from; band <= to; ++band) bands[band].push_back(&rule);
}

RULE_MAP::PLACE RULE_MAP::place_of(const I2BOX& box) {
  // Parts of an inch. What is shorter at the end of a rule may be an l or a 1 beside it, or the foot of an L.
  constexpr i32 LEAST = 12, LEAST_END = 6;
  through_.clear();
  near_.clear();
  PLACE place = PLACE::NONE;
  const auto look = [&](const auto& bands, i32 from, i32 to, i32 low, i32 high) {
    for (i32 band = std::max(0, low / BAND); band <= high / BAND && band < static_cast<i32>(bands.size()); ++band)
      for (ZONE_PART* rule : bands[band]) {
        const f32 first = along(*rule, rule->p1), last = along(*rule, rule->p2);
        const f32 begin = std::max<f32>(first, from), end = std::min<f32>(last, to), middle = (begin + end) / 2;
        if (begin >= end || near_.size() == MOST_NEAR || std::ranges::find(near_, rule) != near_.end()) continue;
        const f32 at = place_at(*rule, middle), reach = reach_of(*rule);
        if (at + reach <= low || at - reach >= high) continue;
        near_.push_back(rule);
        const f32 core = std::max(0.5f, rule->thickness / 2 - 1);  // what was cut off ends where this begins
        if (at + core <= low || at - core >= high) continue;
        through_.push_back(rule);
        const int ends = (first > from - BEYOND) + (last < to + BEYOND);
        const bool is_beyond = (from + to) / 2 < first || (from + to) / 2 > last;
        if (!is_beyond && ends < 2 && to - from >= resolution_ / (ends == 0 ? LEAST : LEAST_END)) place = PLACE::ACROSS;
      }
  };
  look(rows_, box.x0, box.x1, box.y0, box.y1);
  look(columns_, box.y0, box.y1, box.x0, box.x1);
  return place;
}

RULE_MAP::PLACE RULE_MAP::place_of(const POLY_STEP& outline) {
  const PLACE place = place_of(outline.box);
  if (through_.empty() || near_.size() == MOST_NEAR || !is_long(outline.box)) return place;
  if (!is_covered(outline)) return place;
  for (const POLY_BASE* child : outline.children)
    if (const POLY_STEP* hole = as_outline(child); hole && !is_covered(*hole)) return place;
  return PLACE::PIECE;
}

// Whether it reaches along a rule that runs through it, as commas on a rule and the feet of letters do not.
bool RULE_MAP::is_long(const I2BOX& box) const {
  constexpr i32 SHORTEST = 20, HEAVY = 33, SHORTEST_HEAVY = 50;  // parts of an inch
  constexpr f32 WIDTHS = 2;
  return std::ranges::any_of(through_, [&](const ZONE_PART* rule) {
    const i32 length = is_row(*rule) ? box.width() : box.height(), width = is_row(*rule) ? box.height() : box.width();
    // No letter fits into a heavy rule.
    if (rule->thickness >= static_cast<f32>(resolution_) / HEAVY &&
        static_cast<f32>(width) <= 1.5f * rule->thickness + 2)
      return length >= resolution_ / SHORTEST_HEAVY;
    return length >= resolution_ / SHORTEST && static_cast<f32>(length) >= WIDTHS * rule->thickness &&
           (near_.size() > 1 || length >= 2 * width);
  });
}

// Whether the outline keeps to the rules that run through it. Halftone dots make it rougher than a rule is.
bool RULE_MAP::is_covered(const POLY_STEP& outline) const {
  constexpr i32 DOTS_AN_INCH = 75;
  constexpr i32 MOST_BESIDE = 5, MOST_BEYOND = 25;  // a 5th of the steps, and of them a 25th farther off
  const f32 aside = static_cast<f32>(std::max(resolution_ / DOTS_AN_INCH, 2));
  i32 beside = outline.count / MOST_BESIDE, beyond = outline.count / MOST_BEYOND;
  OUTLINE_WALKER at(outline);
  std::vector<RULE_BAND> courses;
  for (const ZONE_PART* rule : near_) courses.emplace_back(*rule);
  const RULE_BAND* last = &courses.front();
  for (i32 i = 0; i < outline.count; ++i, at.next()) {
    const F4COORD p{static_cast<f32>(at.x), static_cast<f32>(at.y)};
    if (last->runs_through(p)) continue;
    const auto rule = std::ranges::find_if(courses, [p](const RULE_BAND& c) { return c.runs_through(p); });
    if (rule != courses.end()) {
      last = &*rule;
      continue;
    }
    const bool is_near = std::ranges::any_of(courses, [=](const RULE_BAND& c) { return c.runs_through(p, aside); });
    if (--beside < 0 || (!is_near && --beyond < 0)) return false;
  }
  return true;
}

ZONE_PART* RULE_MAP::rule_under(const ZONE_PART& line) const {
  const bool row = is_row(line);
  const auto& bands = row ? rows_ : columns_;
  const F4COORD middle = (line.p1 + line.p2) * 0.5;
  const i32 band = static_cast<i32>(row ? middle.y : middle.x) / BAND;
  if (band < 0 || band >= static_cast<i32>(bands.size())) return nullptr;
  for (ZONE_PART* rule : bands[band])
    if (RULE_BAND(*rule).runs_through(middle)) return rule;
  return nullptr;
}

bool RULE_MAP::has_row_near(f32 x, f32 y, f32 thickness) const {
  constexpr f32 NEAR = 2.5f;  // pixels; letters keep a greater distance
  const i32 band = static_cast<i32>(y) / BAND;
  return band >= 0 && band < static_cast<i32>(rows_.size()) &&
         std::ranges::any_of(rows_[band], [&](const ZONE_PART* rule) {
           const f32 half = rule->thickness / 2 + NEAR;
           return x > rule->p1.x - half - thickness && x < rule->p2.x + half + thickness &&
                  std::abs(place_at(*rule, x) - y) <= half;
         });
}

namespace {

// Whether nearly all of an outline runs straight from its upper to its lower end. Bits of rules and of halftone may
// stick to it.
bool is_upright_stroke(const POLY_STEP& outline, i32 thickness) {
  constexpr i32 ROUGH = 2, MOST_BESIDE = 5;  // pixels; a 5th of the steps
  const I2BOX& box = outline.box;
  const i32 h = box.height();
  I2BOX parts[2];  // of the second and of the third quarter of its height
  for_each_step(outline, [&](i32 x, i32 y, int) {
    const i32 quarter = 4 * (y - box.y0) / std::max(h, 1);
    if (quarter == 1 || quarter == 2) parts[quarter - 1] |= I2COORD{static_cast<i16>(x), static_cast<i16>(y)};
  });
  if (parts[0].is_empty() || parts[1].is_empty()) return false;
  const auto middle = [](const I2BOX& part) { return static_cast<f32>(part.x0 + part.x1) / 2; };
  const f32 slope = 4 * (middle(parts[1]) - middle(parts[0])) / static_cast<f32>(h);
  const f32 centre = (middle(parts[0]) + middle(parts[1])) / 2, row = static_cast<f32>(box.y0 + box.y1) / 2;
  const f32 reach = static_cast<f32>(thickness) * 0.75f + ROUGH;
  i32 beside = 0;
  for_each_step(outline, [&](i32 x, i32 y, int) {
    beside += std::abs(static_cast<f32>(x) - centre - slope * (static_cast<f32>(y) - row)) > reach;
  });
  return beside <= outline.count / MOST_BESIDE;
}

}  // namespace

bool RULE_MAP::stands_between_rules(const POLY_STEP& stroke) const {
  constexpr i32 SLENDER = 3, ROUGH = 4;  // times as high as thick; a 4th of the steps
  const I2BOX& box = stroke.box;
  const i32 w = box.width(), h = box.height(), thickness = std::abs(stroke.area) / std::max(h, 1) + 1;
  const i32 around = 2 * (w + h);
  if (h < SLENDER * thickness || w > h / 2 || stroke.count > around + around / ROUGH) return false;
  const f32 x = static_cast<f32>(box.x0 + box.x1) / 2, t = static_cast<f32>(thickness);
  if (!has_row_near(x, box.y0, t) || !has_row_near(x, box.y1, t)) return false;
  const auto is_speck = [=](const POLY_BASE* hole) {
    return hole->children.empty() && std::abs(hole->area) <= thickness;
  };
  return std::ranges::all_of(stroke.children, is_speck) && is_upright_stroke(stroke, thickness);
}

// --- Whole rules ---

namespace {

std::unique_ptr<ZONE_PART> rule_from(F4COORD from, F4COORD to, f32 thickness, bool row) {
  auto rule = std::make_unique<ZONE_PART>();
  rule->p1 = from, rule->p2 = to, rule->thickness = thickness;
  rule->kind = row ? PART_HORIZONTAL : PART_VERTICAL;
  rule->length = along(*rule, to) - along(*rule, from);
  return rule;
}
std::unique_ptr<ZONE_PART> rule_from(const RLINE& line) {
  const bool row = (line.flags & RLINE_DIRECTION) == RLINE_HORIZONTAL;
  const F4COORD middle = row ? F4COORD{0, 0.5f} : F4COORD{0.5f, 0};  // of the pixels that the line names
  return rule_from(F4COORD{static_cast<f32>(line.x1), static_cast<f32>(line.y1)} + middle,
                   F4COORD{static_cast<f32>(line.x2), static_cast<f32>(line.y2)} + middle, line.width, row);
}

}  // namespace

void find_whole_rules(const PIXELS& image, OWNED_DLIST<ZONE_PART>& rules) {
  RULE_MAP map(image);
  const auto add = [&](std::unique_ptr<ZONE_PART> rule) {
    map.add(*rule);
    rules.append_at_end(rule.release());
  };
  if (const CImage* bitmap = image.get_cimage())
    for (const WholeRule& found : WholeRulesOf(*bitmap, [] { return engine_state().cancelled(); }))
      add(rule_from(found.from, found.to, found.thickness, found.is_row));
  const CPage* page = image.get_cpage();
  for (int i = 0; page && i < page->LineCount(); ++i)
    if (auto rule = rule_from(page->Line(i)); rule->length > 0 && !map.rule_under(*rule)) add(std::move(rule));
}

}  // namespace zenk
