/*
 * Finds where a seam can pass up through touching letters at the least cost. DOUBLE_STROKES first
 * marks the middles of runs about two strokes wide; find_seam then adds up costs from the bottom
 * row to the top, where crossing ink at such a mark is free, and follows the cheapest way back
 * down.
 */
#include "Engine/chop/ink_seams.h"

#include <algorithm>

namespace zenk {

namespace {

template <class VISIT>
void visit_runs(const UPRIGHT_INK& ink, VISIT&& visit) {
  for (i32 y = 0; y < ink.height; ++y)
    for (i32 from = 0; from < ink.width; ++from) {
      if (!ink.is_ink(from, y)) continue;
      i32 to = from;
      while (ink.is_ink(to, y)) ++to;
      visit(y, from, to);
      from = to;
    }
}

}  // namespace

DOUBLE_STROKES::DOUBLE_STROKES(const UPRIGHT_INK& ink, i32 unit) : columns_(ink.width + 1) {
  std::vector<i32> lengths;
  visit_runs(ink, [&](i32, i32 from, i32 to) {
    if (2 * (to - from) <= unit) lengths.push_back(to - from);
  });
  // Filled before the early return, so that meet_at can be asked even without strokes.
  middles_.assign(static_cast<std::size_t>(columns_ * ink.height), 0);
  if (lengths.empty()) return;
  const auto place = lengths.begin() + static_cast<std::ptrdiff_t>(lengths.size() / 2);
  std::nth_element(lengths.begin(), place, lengths.end());
  // The median, so a few odd runs do not shift it.
  const i32 stroke = *place;
  visit_runs(ink, [&](i32 y, i32 from, i32 to) {
    const i32 length = to - from;
    // With stroke 4, lengths 6 to 11 pass.
    if (2 * length < 3 * stroke || 5 * length > 14 * stroke) return;
    // An odd run has two middle edges: from 10, length 7 marks 13 and 14.
    middles_[at(from + length / 2, y)] = middles_[at(from + (length + 1) / 2, y)] = 1;
  });
}

std::vector<i32> find_seam(const UPRIGHT_INK& ink, const DOUBLE_STROKES& doubles, i32 place, const SEAM_WAY& way) {
  constexpr i32 INK = 16, EASY = 0;
  const i32 lo = std::max(0, place - way.reach), columns = std::min(ink.width, place + way.reach) - lo + 1;
  std::vector<i32> costs(static_cast<std::size_t>(columns * (ink.height + 1)), 0);
  const auto cost = [&](i32 i, i32 y) -> i32& { return costs[static_cast<std::size_t>(y * columns + i)]; };
  const auto is_paper = [&](i32 i, i32 y) {
    return y < 0 || y == ink.height || !(ink.is_ink(lo + i - 1, y) || ink.is_ink(lo + i, y));
  };
  const auto up = [&](i32 i, i32 y) {
    // Running along the border of ink costs nothing; only ink on both sides is cut.
    if (!ink.is_ink(lo + i - 1, y) || !ink.is_ink(lo + i, y)) return 0;
    const i32 flat = way.flat == 0 ? 0 : way.flat * (is_paper(i, y - 1) + is_paper(i, y + 1));
    return flat + (doubles.meet_at(lo + i, y) ? EASY : INK);
  };
  const auto aside = [&](i32 i, i32 y) {
    // A side step runs between rows y - 1 and y, and cuts ink only if both have it there.
    return way.aside + (y > 0 && ink.is_ink(lo + i, y - 1) && ink.is_ink(lo + i, y) ? INK : 0);
  };
  for (i32 y = ink.height - 1; y >= 0; --y) {
    for (i32 i = 0; i < columns; ++i) cost(i, y) = cost(i, y + 1) + up(i, y);
    // One sweep each way is enough to spread side steps over any distance.
    for (i32 i = 1; i < columns; ++i) cost(i, y) = std::min(cost(i, y), cost(i - 1, y) + aside(i - 1, y));
    for (i32 i = columns - 2; i >= 0; --i) cost(i, y) = std::min(cost(i, y), cost(i + 1, y) + aside(i, y));
  }
  std::vector<i32> seam;
  i32 i = place - lo;
  // On a tie with the wanted place, that place stays.
  for (i32 k = 0; k < columns; ++k)
    if (cost(k, 0) < cost(i, 0)) i = k;
  for (i32 y = 0; y < ink.height;) {
    const i32 here = cost(i, y);
    // Redoes the sums to see which step gave the cost; straight down goes first. With aside above
    // 0, each side step lowers the cost, so the walk cannot swing back.
    if (here == cost(i, y + 1) + up(i, y))
      seam.push_back(lo + i), ++y;
    else if (i > 0 && here == cost(i - 1, y) + aside(i - 1, y))
      --i;
    else
      ++i;
  }
  return seam;
}

}  // namespace zenk
