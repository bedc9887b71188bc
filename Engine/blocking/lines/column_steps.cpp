#include "Engine/blocking/lines/column_steps.h"

#include <algorithm>
#include <cmath>
#include <vector>

#include "host/base/statistics.h"

namespace zenk {

namespace {

using BOXES = std::span<const I2BOX>;

// Beside a line of text a narrower gap will do, if it is wider than those between its words: in typed text these are as
// wide, and all alike.
bool is_gutter(BOXES letters, std::size_t cut, f64 letter_height) {
  constexpr f64 WIDE = 1.5, NARROW = 1.25;  // in letter heights
  constexpr f64 WIDER = 1.2;                // than any other gap
  constexpr std::size_t FEWEST = 12;        // letters of a line that tells
  const auto gap_before = [&letters](std::size_t i) { return letters[i].x0 - letters[i - 1].x1; };
  const i32 gap = gap_before(cut);
  if (gap >= WIDE * letter_height) return true;
  if (gap < NARROW * letter_height || cut < FEWEST) return false;
  for (std::size_t i = 1; i < letters.size(); ++i)
    if (i != cut && WIDER * gap_before(i) > gap) return false;
  return true;
}

}  // namespace

f64 step_at(BOXES letters, std::size_t cut, f64 letter_height) {
  constexpr std::size_t NEIGHBOURS = 16, FEWEST = 2;
  constexpr f64 DESCENDS = 0.2;  // letter heights
  const BOXES sides[] = {letters.first(cut).last(std::min(cut, NEIGHBOURS)),
                         letters.subspan(cut, std::min(letters.size() - cut, NEIGHBOURS))};
  if (std::min(sides[0].size(), sides[1].size()) < FEWEST) return 0;
  f64 slope = 0, feet[2] = {};
  const auto level = [&slope](const I2BOX& letter) { return letter.y1 - slope * letter.x0; };
  for (const bool is_first : {true, false}) {
    f64 rise = 0, weight = 0;
    for (const int side : {0, 1}) {
      LINLSQ line;
      for (const I2BOX& letter : sides[side])
        if (is_first || std::abs(level(letter) - feet[side]) <= DESCENDS * letter_height)
          line.add(letter.x0, letter.y1);
      const f64 width = sides[side].back().x0 - sides[side].front().x0, tells = line.count() * width * width;
      rise += tells * line.m(), weight += tells;
    }
    slope = weight > 0 ? rise / weight : 0;
    for (const int side : {0, 1}) {
      std::vector<f64> levels;
      for (const I2BOX& letter : sides[side]) levels.push_back(level(letter));
      const auto middle = levels.begin() + std::ssize(levels) / 2;
      std::ranges::nth_element(levels, middle);
      feet[side] = *middle;
    }
  }
  return feet[1] - feet[0];
}

i32 find_column_step(BOXES letters, f64 letter_height) {
  constexpr f64 LEAST_STEP = 0.4, LOWEST = 0.6;  // in letter heights
  std::vector<I2BOX> tall;                       // dashes and dots stand anywhere
  std::vector<i32> numbers;
  for (std::size_t i = 0; i < letters.size(); ++i)
    if (letters[i].height() >= LOWEST * letter_height)
      tall.push_back(letters[i]), numbers.push_back(static_cast<i32>(i));
  for (std::size_t i = 1; i < tall.size(); ++i) {
    if (!is_gutter(tall, i, letter_height) || std::abs(step_at(tall, i, letter_height)) < LEAST_STEP * letter_height)
      continue;
    // What is low goes with the side that it is near to.
    i32 cut = numbers[i], widest = 0;
    for (i32 k = numbers[i - 1] + 1; k <= numbers[i]; ++k)
      if (const i32 gap = letters[k].x0 - letters[k - 1].x1; gap > widest) widest = gap, cut = k;
    return cut;
  }
  return 0;
}

}  // namespace zenk
