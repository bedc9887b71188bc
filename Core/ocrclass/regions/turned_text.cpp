// Letters stand on one line and reach up to different heights; few hang below it. So when one letter of a line is
// compared with the next, the edges on the side of their feet differ much less often. Capitals are
// equally high and differ in width: that tells those that lie on their side from those that stand one below the other.
#include "Core/ocrclass/regions/turned_text.h"

#include <algorithm>
#include <cstdlib>
#include <vector>

#include "Core/ocrclass/records/chain_outline.h"
#include "Core/ocrclass/records/clump.h"
#include "Core/ocrclass/records/region.h"

namespace zenk {

namespace {

// Pairs of letters of which one follows the other down the page.
struct DIFFERENCES {
  i32 pairs = 0;
  i32 only_left = 0, only_right = 0;  // of their edges differ
  i32 across = 0, along = 0;          // their sizes differ
  i32 left = 0, right = 0;            // by how much their edges differ, in all pairs
  i32 widths = 0;                     // of the letters below

  bool run_up() const { return only_left >= 2 * only_right && 4 * only_left > pairs; }
  bool run_down() const { return only_right >= 2 * only_left && 4 * only_right > pairs; }

  // Of short labels, whose few pairs hardly tell.
  static constexpr f64 MUCH = 1.3, LEAST = 0.05;  // of what the other edges differ, and of the letters' sizes
  bool left_differs_more() const { return left > MUCH * right && left > LEAST * widths; }
  bool right_differs_more() const { return right > MUCH * left && right > LEAST * widths; }
};

DIFFERENCES compare_letters(const POLY_REGN& region) {
  constexpr i32 STRIP = 8;  // pixels
  std::vector<const CLUMP*> clumps(region.clumps.begin(), region.clumps.end());
  std::ranges::stable_sort(clumps, {}, [](const CLUMP* clump) { return clump->box.y0; });
  const auto strip_of = [&region](i32 x) {
    return static_cast<std::size_t>(std::clamp(x - region.box.x0, 0, region.box.width()) / STRIP);
  };
  std::vector<const CLUMP*> above(strip_of(region.box.x1) + 1);  // what was last seen in each strip
  DIFFERENCES found;
  for (const CLUMP* clump : clumps) {
    const I2BOX& box = clump->box;
    const i32 width = box.width(), slack = std::max(width / 8, 1);
    if (const CLUMP* last = above[strip_of((box.x0 + box.x1) / 2)]; last && box.y0 - last->box.y1 < width) {
      const bool left = std::abs(box.x0 - last->box.x0) > slack, right = std::abs(box.x1 - last->box.x1) > slack;
      ++found.pairs;
      found.only_left += left && !right;
      found.only_right += right && !left;
      found.widths += width;
      found.left += std::min(std::abs(box.x0 - last->box.x0), width / 2);
      found.right += std::min(std::abs(box.x1 - last->box.x1), width / 2);
      found.across += std::abs(width - last->box.width()) > slack;
      found.along += std::abs(box.height() - last->box.height()) > slack;
    }
    std::fill(above.begin() + static_cast<std::ptrdiff_t>(strip_of(box.x0)),
              above.begin() + static_cast<std::ptrdiff_t>(strip_of(box.x1)) + 1, clump);
  }
  return found;
}

// Most capitals begin with a stem, as E and R do, and hardly any ends with one alone. Where text runs down, that is the
// upper edge of a letter.
bool begins_above(const POLY_REGN& region) {
  constexpr f64 FULL = 0.8;  // of a stem's length that is ink
  i32 above = 0, below = 0;
  std::vector<i32> ink;  // of each row; holes lie beside the stems
  for (const CLUMP* clump : region.clumps) {
    if (clump->outlines.empty()) continue;
    const POLY_STEP& outline = *clump->outlines.front();
    ink.assign(static_cast<std::size_t>(outline.box.height()), 0);
    OUTLINE_WALKER at(outline);
    for (i32 i = 0; i < outline.count; ++i, at.next())
      if (const i32 down = STEP_VECTORS[at.code()].y)
        ink[static_cast<std::size_t>(std::min(at.y, at.y + down) - outline.box.y0)] += down * at.x;
    const auto has_stem = [&](auto from, auto to) {
      return std::any_of(from, to, [&](i32 width) { return std::abs(width) >= FULL * outline.box.width(); });
    };
    const std::ptrdiff_t part = std::ssize(ink) / 3;
    const bool first = has_stem(ink.begin(), ink.begin() + part), last = has_stem(ink.end() - part, ink.end());
    above += first && !last;
    below += last && !first;
  }
  return above > 2 * below;
}

}  // namespace

VERTICAL_DIRECTION vertical_text_direction(const POLY_REGN& region) {
  const DIFFERENCES letters = compare_letters(region);
  if (letters.run_up()) return VERTICAL_DIRECTION::UP;
  if (letters.run_down()) return VERTICAL_DIRECTION::DOWN;
  if (letters.left_differs_more()) return VERTICAL_DIRECTION::UP;
  if (letters.right_differs_more()) return VERTICAL_DIRECTION::DOWN;
  if (letters.across > letters.along) return VERTICAL_DIRECTION::STACKED;
  return begins_above(region) ? VERTICAL_DIRECTION::DOWN : VERTICAL_DIRECTION::UP;
}

bool vertical_text_runs_up(const POLY_REGN& region) {
  const DIFFERENCES letters = compare_letters(region);
  return letters.run_up() || (!letters.run_down() && letters.left_differs_more());
}

}  // namespace zenk
