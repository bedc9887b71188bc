#include "Engine/blocking/lines/bent_line_ends.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <unordered_set>
#include <vector>

#include "Engine/blocking/lines/line_fit.h"

namespace zenk {

namespace {

enum class SIDE { LEFT = -1, RIGHT = 1 };

// In median letter heights of the region.
constexpr f64 STEP = 0.5;      // from one letter's foot to the next: more, and it is of another line
constexpr f64 LEVEL = 0.5;     // letters that follow each other in a line
constexpr f64 DEEPEST = 4;     // bend of all that comes back to a line
constexpr f64 TALLEST = 2.25;  // letter; taller ones are initials, which stand on the baseline of a later line
constexpr f64 OVERLAP = 0.25;  // of letters that lean over each other
constexpr f64 WIDEST_GAP = 3;  // between the end of a line and what goes on from it

class BentEnds {
 public:
  BentEnds(POLY_REGN& region, SIDE side)
      : region_(region), text_(*blocking_of(region)), outward_(static_cast<i32>(side)) {}

  void run() {
    for (LINE_REC* line : region_.lines) follow(blocking_of(*line));
    if (strays_.empty()) return;
    std::ranges::sort(ends_, {}, &END::from);
    // From the inside out, so that each letter finds its line as far as it has come.
    std::ranges::stable_sort(strays_, {}, [this](const STRAY& stray) { return outward_ * near_edge(*stray.clump); });
    for (const STRAY& stray : strays_) give_back(stray);
    for (BK_LINE* line : changed_) {
      if (line->clumps.empty())
        region_delete_line(region_, *line->owner);
      else
        bk_line_fit(*line, text_.min_size);
    }
  }

 private:
  struct END {
    BK_LINE* line = nullptr;
    f64 foot = 0;
    i32 x = 0;     // outer edge of its last letter
    f64 from = 0;  // the foot before letters came back
  };
  struct STRAY {
    CLUMP* clump = nullptr;
    BK_LINE* line = nullptr;  // that it stands in
  };

  i32 near_edge(const CLUMP& clump) const { return outward_ > 0 ? clump.box.x0 : clump.box.x1; }
  i32 far_edge(const CLUMP& clump) const { return outward_ > 0 ? clump.box.x1 : clump.box.x0; }

  // Where the line's body ends at the clump, with the region turned level.
  f64 foot_of(const CLUMP& clump) const {
    const i32 foot = clump.band_top != clump.band_bottom ? clump.band_bottom : clump.box.y1;
    return foot - text_.skew * clump.box.x0;
  }

  f64 middle_foot(std::span<CLUMP* const> letters) const {
    std::vector<f64> feet;
    for (const CLUMP* letter : letters) feet.push_back(foot_of(*letter));
    const auto middle = feet.begin() + std::ssize(feet) / 2;
    std::ranges::nth_element(feet, middle);
    return *middle;
  }

  // Goes from the middle of the line to its end, from letter to letter.
  void follow(BK_LINE& line) {
    constexpr int LEAST_LETTERS = 8;
    if (line.clumps.size() < LEAST_LETTERS) {
      for (CLUMP* letter : line.clumps) strays_.push_back({letter, &line});
      return;
    }
    std::vector<CLUMP*> letters(line.clumps.begin(), line.clumps.end());
    if (outward_ < 0) std::ranges::reverse(letters);
    const auto middle = letters.begin() + std::ssize(letters) / 2;
    END end{&line, middle_foot({middle - LEAST_LETTERS / 2, middle + LEAST_LETTERS / 2}), near_edge(**middle)};
    std::array<f64, 3> last;  // feet; a mark among the letters may have a wrong one
    last.fill(end.foot);
    for (CLUMP* letter : std::span(middle, letters.end())) {
      const f64 foot = foot_of(*letter);
      const bool follows =
          std::ranges::any_of(last, [&](f64 other) { return std::abs(foot - other) <= STEP * text_.med_size; });
      if (follows)
        last = {last[1], last[2], foot}, end.foot = foot, end.x = far_edge(*letter);
      else if (letter->box.height() <= TALLEST * text_.med_size)
        strays_.push_back({letter, &line});
    }
    end.from = end.foot;
    ends_.push_back(end);
  }

  void give_back(const STRAY& stray) {
    const f64 foot = foot_of(*stray.clump), size = text_.med_size;
    END* best = nullptr;
    for (auto end = std::ranges::lower_bound(ends_, foot - DEEPEST * size, {}, &END::from);
         end != ends_.end() && end->from <= foot + DEEPEST * size; ++end) {
      const f64 step = std::abs(end->foot - foot), gap = outward_ * (near_edge(*stray.clump) - end->x);
      const bool goes_on =
          end->line != stray.line && step <= LEVEL * size && gap >= -OVERLAP * size && gap <= WIDEST_GAP * size;
      if (goes_on && (!best || step < std::abs(best->foot - foot))) best = &*end;
    }
    if (!best) return;
    bk_line_add_clump(*best->line, bk_line_remove_clump(*stray.line, *stray.clump));
    best->foot = foot, best->x = far_edge(*stray.clump);
    changed_.insert({best->line, stray.line});
  }

  POLY_REGN& region_;
  const BK_REGN& text_;
  const i32 outward_;  // -1 to the left
  std::vector<END> ends_;
  std::vector<STRAY> strays_;
  std::unordered_set<BK_LINE*> changed_;
};

}  // namespace

void return_bent_line_ends(std::span<POLY_REGN* const> regions) {
  for (POLY_REGN* region : regions)
    for (const SIDE side : {SIDE::LEFT, SIDE::RIGHT}) BentEnds(*region, side).run();
}

}  // namespace zenk
