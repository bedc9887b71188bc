#include "Engine/blocking/baselines/small_capitals.h"

#include <algorithm>
#include <cmath>
#include <vector>

#include "Engine/blocking/baselines/letter_levels.h"
#include "Engine/blocking/baselines/subline_groups.h"
#include "Engine/blocking/baselines/xheight_fill.h"

namespace zenk {
namespace {

constexpr i32 LEAST_LOW = 8;           // so many small letters without a tall one among them are rare
constexpr f64 WORD_GAP = 1.6;          // in usual gaps of the line
constexpr f64 SAME_HEIGHT = 0.13;      // "t" reaches higher
constexpr f64 HIGHEST_INITIAL = 1.38;  // in low letters: what is taller is an ascender

f64 usual_gap(const std::vector<LineGapRecord*>& letters) {
  std::vector<i32> gaps;
  for (std::size_t i = 1; i < letters.size(); ++i) gaps.push_back(letters[i]->box.x0 - letters[i - 1]->box.x1);
  const auto middle = gaps.begin() + std::ssize(gaps) / 2;
  std::ranges::nth_element(gaps, middle);
  return std::max(1, *middle);
}

bool is_in_small_capitals(const BK_LINE& line, const XheightRecord& size) {
  const std::vector<LineGapRecord*> letters = letters_of(line);
  if (std::ssize(letters) <= LEAST_LOW) return false;
  const f64 word_gap = WORD_GAP * usual_gap(letters);
  i32 low = 0, initials = 0;
  // Of a word only the first letter is tall, or all are, as in a number.
  struct {
    i32 letters = 0, tall = 0;
    bool begins_tall = false;

    bool suits() const { return tall == 0 || tall == letters || (tall == 1 && begins_tall); }
  } word;
  for (std::size_t i = 0; i < letters.size(); ++i) {
    const LineGapRecord& letter = *letters[i];
    if (i > 0 && letter.box.x0 - letters[i - 1]->box.x1 > word_gap) {
      if (!word.suits()) return false;
      word = {};
    }
    if (letter.top_class != 0) return false;
    if (letter.box.height() < (1 - SAME_HEIGHT) * size.x_mean) continue;  // a mark
    if (letter.piece_state == BELOW_BASELINE) return false;
    const f64 height = height_above_baseline(letter);
    const bool is_low = height <= (1 + SAME_HEIGHT) * size.x_mean;
    if (!is_low && height > HIGHEST_INITIAL * size.x_mean) return false;
    word.begins_tall |= word.letters == 0 && !is_low;
    ++word.letters;
    word.tall += !is_low;
    initials += !is_low;
    low += is_low;
  }
  return word.suits() && initials > 0 && low >= LEAST_LOW;
}

}  // namespace

void settle_small_capitals(const BK_LINE& line, XheightRecord& size) {
  if (!is_in_small_capitals(line, size)) return;
  size.cap_mean = size.x_mean;
  size.cap_squares = size.x_squares;
  size.x_mean = size.cap_mean / CAP_OF_X;
  size.x_squares = size.x_mean * size.x_mean * size.x_count + 1;
  size.desc_mean = DESCENDER_OF_X * size.x_mean;
  text_size_set_flag(size, XheightRecord::SC);
}

}  // namespace zenk
