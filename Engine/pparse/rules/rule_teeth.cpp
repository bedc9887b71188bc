#include "Engine/pparse/rules/rule_teeth.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <memory>
#include <utility>
#include <vector>

#include "Core/ocrclass/records/chain_outline.h"
#include "Engine/pparse/rules/rule_lines.h"

namespace zenk {

namespace {

f32 row_at(const ZONE_PART& rule, f32 x) {
  const F4COORD way = rule.p2 - rule.p1;
  return rule.p1.y + way.y * (x - rule.p1.x) / way.x;
}

// An upright stroke that ends on a rule.
struct COMB_STROKE {
  f32 x, height, thickness;  // the height from the middle of the rule
};

// Upright strokes by the rows of their ends, also those that are known as lines.
class STROKES {
 public:
  STROKES(const PIXELS& image, const DLIST<POLY_BASE>& outlines) : resolution_(image.x_resolution()) {
    for (auto& rows : rows_) rows.resize(static_cast<std::size_t>(image.y_size() / BAND + 1));
    constexpr i32 LEAST_HEIGHT = 20, MOST_HEIGHT = 2, SLENDER = 2;  // parts of an inch; times the thickness
    for (const POLY_BASE* top : outlines)
      poly_tree_visit(*top, [&](const POLY_BASE& node) {
        const POLY_STEP* stroke = as_outline(&node);
        const i32 h = node.box.height();
        if (!stroke || !node.children.empty() || h < resolution_ / LEAST_HEIGHT || h > resolution_ / MOST_HEIGHT ||
            h < SLENDER * (std::abs(node.area) / h + 1))
          return;
        for (const bool below : {false, true}) {
          const i32 row = std::max<i32>(0, below ? node.box.y1 : node.box.y0) / BAND;
          if (row < std::ssize(rows_[below])) rows_[below][row].push_back(stroke);
        }
      });
  }
  // Those that stand on a line, or hang from it, from left to right.
  std::vector<COMB_STROKE> on(const ZONE_PART& line, bool hanging) const {
    constexpr f32 NEAR = 2.5f;  // pixels; letters keep a greater distance, or are in the way of their neighbours
    const f32 half = line.thickness / 2 + NEAR;
    const i32 top = static_cast<i32>(std::min(line.p1.y, line.p2.y) - half),
              bottom = static_cast<i32>(std::max(line.p1.y, line.p2.y) + half);
    std::vector<COMB_STROKE> strokes;
    const auto& rows = rows_[!hanging];
    for (i32 band = std::max(0, top / BAND); band <= bottom / BAND && band < std::ssize(rows); ++band)
      for (const POLY_STEP* outline : rows[band]) {
        const f32 x = static_cast<f32>(outline->box.x0 + outline->box.x1) / 2;
        if (x < line.p1.x - half || x > line.p2.x + half) continue;
        const f32 row = row_at(line, x), end = hanging ? outline->box.y0 : outline->box.y1;
        COMB_STROKE stroke{};
        if (std::abs(row - end) > half || !measure(*outline, hanging, stroke)) continue;
        stroke.height = hanging ? outline->box.y1 - row : row - outline->box.y0;
        strokes.push_back(stroke);
      }
    std::ranges::stable_sort(strokes, {}, &COMB_STROKE::x);
    return strokes;
  }

 private:
  // Where the stroke stands and how thick it is, without what sticks to it from the edge of the rule. False for
  // letters.
  bool measure(const POLY_STEP& outline, bool hanging, COMB_STROKE& stroke) const {
    constexpr i32 MOST_WIDTH = 30, SLANT = 20, FOOT = 60;  // parts of an inch; a 20th of the height
    const I2BOX& box = outline.box;
    const i32 foot = 2 + resolution_ / FOOT, h = box.height(), thickness = std::abs(outline.area) / h + 1;
    const i32 from = hanging ? box.y0 + foot : box.y0, to = hanging ? box.y1 : box.y1 - foot;
    i32 left = box.x1, right = box.x0;
    for_each_step(outline, [&](i32 x, i32 y, int) {
      if (y >= from && y <= to) left = std::min(left, x), right = std::max(right, x);
    });
    stroke.x = static_cast<f32>(left + right) / 2;
    stroke.thickness = static_cast<f32>(std::min(thickness, right - left));
    return right > left && right - left <= std::min(thickness + 2 + h / SLANT, resolution_ / MOST_WIDTH);
  }

  static constexpr i32 BAND = 16;
  i32 resolution_;
  std::vector<std::vector<const POLY_STEP*>> rows_[2];  // of upper and of lower ends
};

// Where the teeth of a comb stand.
struct RULE_COMB {
  f32 first, pitch;       // x
  f32 height, thickness;  // the former from the middle of the rule
};

f32 upper_quartile(std::vector<f32>& values) {
  const auto place = values.begin() + std::ssize(values) * 3 / 4;
  std::ranges::nth_element(values, place);
  return *place;
}

// The comb that most of the strokes belong to. False when there are too few, or when they stand as letters do.
bool find_comb(i32 resolution, const std::vector<COMB_STROKE>& strokes, RULE_COMB& comb) {
  constexpr std::ptrdiff_t LEAST_TEETH = 5;
  constexpr i32 LEAST_PITCH = 8;  // an 8th of an inch; typed letters stand closer
  constexpr i32 MOST_LOST = 3;    // pitches from tooth to tooth
  if (std::ssize(strokes) < LEAST_TEETH) return false;
  std::vector<f32> places, gaps, heights, widths;
  for (const COMB_STROKE& stroke : strokes) {
    places.push_back(stroke.x);
    heights.push_back(stroke.height);
    widths.push_back(stroke.thickness);
  }
  for (std::size_t i = 1; i < places.size(); ++i) gaps.push_back(places[i] - places[i - 1]);
  std::ranges::sort(gaps);
  comb.pitch = gaps[gaps.size() / 3];
  if (comb.pitch < static_cast<f32>(resolution / LEAST_PITCH)) return false;
  const f32 tolerance = std::max(2.0f, comb.pitch / 20);
  std::ptrdiff_t regular = 0;
  for (const f32 gap : gaps) {
    const f32 pitches = std::round(gap / comb.pitch);
    regular += pitches <= MOST_LOST && std::abs(gap - pitches * comb.pitch) <= tolerance;
  }
  if (regular < LEAST_TEETH - 1 || 3 * regular < 2 * std::ssize(gaps)) return false;

  // The line through the places by their numbers.
  f64 n = 0, k = 0, x = 0, kk = 0, kx = 0, number = 0;
  for (std::size_t i = 0; i < places.size(); ++i) {
    const f64 step = i ? (places[i] - places[i - 1]) / comb.pitch : 0;
    if (std::abs(step - std::round(step)) * comb.pitch > tolerance) break;  // another comb, or a letter
    number += std::round(step);
    n += 1, k += number, x += places[i], kk += number * number, kx += number * places[i];
  }
  const f64 spread = n * kk - k * k;
  if (n >= LEAST_TEETH && spread > 0) comb.pitch = static_cast<f32>((n * kx - k * x) / spread);
  comb.first = static_cast<f32>((x - comb.pitch * k) / n);
  comb.height = upper_quartile(heights);
  comb.thickness = upper_quartile(widths);
  return true;
}

// Whether most of the way from top to bottom has ink on it, or close beside it.
bool shows(const PIXELS& image, F4COORD top, F4COORD bottom) {
  constexpr i32 ASIDE = 2;  // pixels
  const i32 first = static_cast<i32>(top.y), last = static_cast<i32>(bottom.y);
  i32 inked = 0;
  for (i32 y = std::max(first, 0); y < std::min(last, image.y_size()); ++y) {
    const i32 x =
        static_cast<i32>(top.x + (bottom.x - top.x) * static_cast<f32>(y - first) / static_cast<f32>(last - first));
    bool has_ink = false;
    for (i32 at = std::max(x - ASIDE, 0); at <= std::min(x + ASIDE, image.x_size() - 1); ++at)
      has_ink = has_ink || *image.image_data(at, y) << at % 8 & 0x80;
    inked += has_ink;
  }
  return 2 * inked > last - first;
}

// Adds the teeth that show. A comb has one at most places of its pitch, letters do not.
void add_teeth(const PIXELS& image, const ZONE_PART& rule, const RULE_COMB& comb, bool hanging,
               OWNED_DLIST<ZONE_PART>& teeth) {
  const F4COORD way = rule.p2 - rule.p1;
  const f32 slope = way.y / way.x, aside = comb.thickness + 2, height = hanging ? -comb.height : comb.height;
  OWNED_DLIST<ZONE_PART> found;
  i32 places = 0;
  f32 x = comb.first - comb.pitch * std::floor((comb.first - rule.p1.x + aside) / comb.pitch);
  for (; x <= rule.p2.x + aside; x += comb.pitch, ++places) {
    // The middle of a slanted tooth stands on that place.
    F4COORD foot{x - slope * height / 2, row_at(rule, x)}, end{x + slope * height / 2, row_at(rule, x) - height};
    if (hanging) std::swap(foot, end);
    if (!shows(image, end, foot)) continue;
    auto tooth = std::make_unique<ZONE_PART>();
    tooth->p1 = end, tooth->p2 = foot;
    tooth->kind = PART_VERTICAL;
    tooth->thickness = comb.thickness;
    tooth->length = comb.height;
    found.append_at_end(tooth.release());
  }
  if (4 * found.size() >= 3 * places) teeth.append_list(found);
}

}  // namespace

void find_teeth_on_rules(const PIXELS& image, std::span<const ZONE_PART* const> rules, const DLIST<POLY_BASE>& outlines,
                         OWNED_DLIST<ZONE_PART>& teeth) {
  constexpr i32 LEAST_LENGTH = 2;  // half an inch
  const i32 r = image.x_resolution();
  const auto may_have_teeth = [r](const ZONE_PART* rule) {
    return line_family(*rule) == LINE_FAMILY::HORIZONTAL &&
           rule->p2.x - rule->p1.x >= static_cast<f32>(r / LEAST_LENGTH);
  };
  if (image.bits_per_pixel() != 1 || std::ranges::none_of(rules, may_have_teeth)) return;
  const STROKES strokes(image, outlines);
  for (const ZONE_PART* rule : rules)
    for (const bool hanging : {false, true}) {
      RULE_COMB comb;
      if (!may_have_teeth(rule) || !find_comb(r, strokes.on(*rule, hanging), comb)) continue;
      add_teeth(image, *rule, comb, hanging, teeth);
    }
}

}  // namespace zenk
