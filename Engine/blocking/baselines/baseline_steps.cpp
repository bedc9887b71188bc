#include "Engine/blocking/baselines/baseline_steps.h"

#include <algorithm>
#include <cmath>
#include <vector>

#include "Engine/blocking/baselines/baseline_fit.h"
#include "Engine/blocking/lines/column_steps.h"
#include "Engine/blocking/lines/skew_estimate.h"
#include "host/text/letter_shapes.h"

namespace zenk {
namespace {

// Where letters stand: the middle, and how they lie about it.
struct FEET {
  f64 x = 0, y = 0, xx = 0, xy = 0, yy = 0;

  explicit FEET(std::span<const I2BOX> letters) {
    for (const I2BOX& letter : letters) x += letter.x0, y += letter.y1;
    x /= static_cast<f64>(letters.size()), y /= static_cast<f64>(letters.size());
    for (const I2BOX& letter : letters) {
      const f64 across = letter.x0 - x, down = letter.y1 - y;
      xx += across * across, xy += across * down, yy += down * down;
    }
  }
};

bool is_alike(f64 step, f64 usual) { return std::abs(step - usual) <= 0.25 * std::abs(usual) + 1; }

struct STEP {
  CLUMP* clump = nullptr;  // the first behind it; null for none
  f64 depth = 0;           // by how much that stands lower
};

class STEP_FINDER {
 public:
  STEP_FINDER(POLY_REGN& region, const LETTER_GLIMPSE& glimpse)
      : region_(region), size_(blocking_of(region)->med_size), glimpse_(glimpse) {}

  // The first step of a line.
  STEP find(const BK_LINE& line) const {
    const std::vector<LineGapRecord*> letters(line.baseboxes.begin(), line.baseboxes.end());
    std::vector<I2BOX> boxes;
    for (const LineGapRecord* letter : letters) boxes.push_back(letter->box);
    const auto gap_before = [&boxes](std::size_t i) { return boxes[i].x0 - boxes[i - 1].x1; };
    for (std::size_t i = FEWEST; i + FEWEST <= boxes.size(); ++i) {
      if (gap_before(i) < WORD_GAP * size_ || goes_on_level(boxes, i) || !is_step(step_at(boxes, i, size_))) continue;
      if (gap_before(i + 1) > gap_before(i)) continue;  // a colon goes with its label
      if (const f64 depth = depth_of_known(line, letters, i); is_step(depth)) return {letters[i]->clump, depth};
    }
    return {};
  }

 private:
  static constexpr std::size_t NEIGHBOURS = 8, FEWEST = 3;  // letters to either side
  static constexpr f64 WORD_GAP = 0.3, LEAST_STEP = 0.3;    // in letter heights
  static constexpr f64 CLEAR = 5;                           // how often a step has the usual deviation of its letters

  // Spares most places the closer look: two pairs of letters across the gap stand at one height.
  bool goes_on_level(std::span<const I2BOX> letters, std::size_t cut) const {
    i32 level = 0;
    for (const std::size_t before : {cut - 1, cut - 2})
      for (const std::size_t behind : {cut, cut + 1})
        level += 2 * std::abs(letters[before].y1 - letters[behind].y1) < LEAST_STEP * size_;
    return level >= 2;
  }
  bool is_step(f64 step) const { return std::abs(step) >= LEAST_STEP * size_; }

  // By how much those stand lower that are known to stand on the line; 0 unless they do so at one height to either
  // side.
  f64 depth_of_known(const BK_LINE& line, const std::vector<LineGapRecord*>& letters, std::size_t cut) const {
    std::vector<I2BOX> sides[2];
    for (std::size_t i = cut - std::min(cut, NEIGHBOURS); i < std::min(cut + NEIGHBOURS, letters.size()); ++i)
      if (letter_shape(glimpse_(*letters[i]->clump, line.clumps, region_)) & FOOT_ON_LINE)
        sides[i >= cut].push_back(letters[i]->box);
    if (std::min(sides[0].size(), sides[1].size()) < FEWEST) return 0;
    const FEET left(sides[0]), right(sides[1]);
    const f64 slope = (left.xy + right.xy) / (left.xx + right.xx);  // of both
    const f64 step = right.y - left.y - slope * (right.x - left.x);
    const f64 squares = left.yy + right.yy - slope * (left.xy + right.xy);
    return step * step * static_cast<f64>(sides[0].size() + sides[1].size()) > CLEAR * CLEAR * squares ? step : 0;
  }

  POLY_REGN& region_;
  const i32 size_;  // of its letters, in pixels
  const LETTER_GLIMPSE& glimpse_;
};

// The usual height of the page's steps; 0 when they have none in common. A sheet lies in the typewriter as it lies: all
// answers stand as far above their labels. Worn, bent and patched lines have steps of all kinds.
f64 usual_step(std::span<POLY_REGN* const> regions, const LETTER_GLIMPSE& glimpse) {
  constexpr std::ptrdiff_t FEWEST = 4;
  std::vector<f64> depths;
  for (POLY_REGN* region : regions)
    for (const LINE_REC* line : region->lines)
      if (const STEP step = STEP_FINDER(*region, glimpse).find(blocking_of(*line)); step.clump)
        depths.push_back(step.depth);
  if (std::ssize(depths) < FEWEST) return 0;
  const auto middle = depths.begin() + std::ssize(depths) / 2;
  std::ranges::nth_element(depths, middle);
  const f64 usual = *middle;
  const auto alike = std::ranges::count_if(depths, [usual](f64 depth) { return is_alike(depth, usual); });
  return alike >= FEWEST && 4 * alike >= 3 * std::ssize(depths) ? usual : 0;
}

}  // namespace

void split_lines_at_baseline_steps(std::span<POLY_REGN* const> regions, const LETTER_GLIMPSE& glimpse) {
  const f64 usual = glimpse ? usual_step(regions, glimpse) : 0;
  if (usual == 0) return;
  for (POLY_REGN* region : regions) {
    const BK_REGN& text = *blocking_of(*region);
    if (bk_regn_test_flag(text, BK_REGN::SUBLINES_DONE)) continue;
    const STEP_FINDER steps(*region, glimpse);
    // What is cut off comes next: another label may follow, a step lower.
    for (LINE_REC* line = region->lines.front(); line; line = region->lines.get_next(line)) {
      const STEP step = steps.find(blocking_of(*line));
      if (!step.clump || !is_alike(std::abs(step.depth), std::abs(usual))) continue;
      cut_text_line(*line, *step.clump, text);
      if (LINE_REC* right = region->lines.get_next(line)) blocking_of(*right).begins_at_step = true;
    }
  }
  estimate_skew(regions, nullptr, 0);  // lines with steps seemed to lean
}

}  // namespace zenk
