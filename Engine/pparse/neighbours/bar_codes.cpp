#include "Engine/pparse/neighbours/bar_codes.h"

#include <algorithm>
#include <cstdlib>
#include <map>

#include "Core/ocrclass/records/chain_outline.h"
#include "Core/ocrclass/records/clump.h"

namespace zenk {

namespace {

// A full upright rectangle. Letters like l and I are no more than that, but nobody writes a dozen of them.
bool is_bar(const CLUMP& clump) {
  constexpr i32 SLIMNESS = 3;
  constexpr f64 FULL = 0.85;
  const i32 width = clump.box.width(), height = clump.box.height();
  if (height < SLIMNESS * width || clump.outlines.size() != 1) return false;
  const POLY_STEP& outline = *clump.outlines.front();
  return outline.children.empty() && std::abs(outline.area) >= FULL * width * height;
}

// Whether the bar goes on with the other one on its right. Some codes have longer bars at their ends.
bool stand_together(const I2BOX& bar, const I2BOX& next) {
  const i32 height = std::min(bar.height(), next.height()), slack = height / 6;
  return std::abs(bar.y0 - next.y0) <= slack && std::abs(bar.y1 - next.y1) <= slack && next.x0 - bar.x1 <= height / 2;
}

}  // namespace

std::vector<CLUMP*> find_bar_codes(const DLIST<CLUMP>& clumps) {
  constexpr std::size_t FEWEST_BARS = 12;
  std::vector<CLUMP*> bars, found;
  for (CLUMP* clump : clumps)
    if (is_bar(*clump)) bars.push_back(clump);
  if (bars.size() < FEWEST_BARS) return found;
  std::ranges::stable_sort(bars, {}, [](const CLUMP* bar) { return bar->box.x0; });

  // Rows of bars that may go on, by the top of their last one. They are dropped when a bar comes across them too late.
  std::vector<std::vector<CLUMP*>> rows;
  std::multimap<i32, std::size_t> open;
  for (CLUMP* bar : bars) {
    const i32 slack = bar->box.height() / 6;
    std::size_t row = rows.size();
    for (auto it = open.lower_bound(bar->box.y0 - slack); it != open.end() && it->first <= bar->box.y0 + slack;) {
      const I2BOX& last = rows[it->second].back()->box;
      const bool joins = row == rows.size() && stand_together(last, bar->box);
      if (joins) row = it->second;
      it = joins || last.x1 + last.height() / 2 < bar->box.x0 ? open.erase(it) : std::next(it);
    }
    if (row == rows.size()) rows.emplace_back();
    rows[row].push_back(bar);
    open.emplace(bar->box.y0, row);
  }
  for (const std::vector<CLUMP*>& row : rows)
    if (row.size() >= FEWEST_BARS) found.insert(found.end(), row.begin(), row.end());
  return found;
}

}  // namespace zenk
