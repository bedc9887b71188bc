// Fixed pitch or proportional type: how far the middles of neighbouring letters lie apart.
#include <algorithm>
#include <cstdlib>
#include <string_view>
#include <utility>
#include <vector>

#include "Engine/fcon/groups/font_groups.h"
#include "Engine/fcon/records/code_classes.h"

namespace zenk {
namespace {

bool is_one_of(i32 code, std::string_view list) {
  return code > 0 && code < 128 && list.find(static_cast<char>(code)) != list.npos;
}

i32 median(std::vector<i32>& values) {
  const auto middle = values.begin() + std::ssize(values) / 2;
  std::ranges::nth_element(values, middle);
  return *middle;
}

// Twice the distance of letters, so that half pixels count. A pair of characters counts a few times at most: the same
// word again and again has the same distances in any type.
class PAIR_DISTANCES {
 public:
  void add(const GALLEY_LETTER& a, const GALLEY_LETTER& b) {
    constexpr i32 FARTHEST = 256;
    const i32 distance = b.left + b.right() - a.left - a.right();
    if (distance > 0 && distance < FARTHEST) pairs_.push_back({a.code, b.code, distance});
  }

  // As FCON_FONT::pitch.
  i32 pitch(bool dot_matrix) {
    constexpr std::size_t FEWEST_OF_A_WIDTH = 3;
    constexpr i32 FEWEST_CODES = 4;
    const std::size_t fewest = dot_matrix ? 5 : 15;
    if (pairs_.size() < fewest) return 0;
    const auto [codes, most_of_a_code] = gather();
    if (all_.size() < fewest || codes < FEWEST_CODES || most_of_a_code * 3 >= std::ssize(all_) * 2) return 0;

    const i32 peak = median(all_);
    const auto against_peak = [&](std::vector<i32>& some) {
      return some.size() < FEWEST_OF_A_WIDTH ? 100 : median(some) * 100 / peak;
    };
    constexpr i32 CLEARLY_WIDER = 26;  // percent
    if (against_peak(wide_) - against_peak(narrow_) >= CLEARLY_WIDER) return FCON_FONT::PROPORTIONAL;
    // Letters stand in the middle of their cells but for some pixels. A few pairs may do so by chance.
    const i64 near_peak =
        std::ranges::count_if(all_, [&](i32 distance) { return std::abs(distance - peak) <= peak / 10 + 1; });
    constexpr std::size_t FEW = 60;
    return near_peak * 100 >= std::ssize(all_) * (all_.size() < FEW ? 85 : 70) ? peak : FCON_FONT::PROPORTIONAL;
  }

 private:
  struct PAIR {
    i32 first, second, distance;
  };
  struct CODES {
    i32 count, most_of_one;
  };

  // Sorts the distances out, and tells how many characters begin the pairs that count.
  CODES gather() {
    constexpr i32 OFTEN = 4;
    CODES codes{0, 0};
    std::ranges::stable_sort(pairs_, {}, [](const PAIR& pair) { return std::pair(pair.first, pair.second); });
    i32 same_first = 0, same_pair = 0;
    for (std::size_t i = 0; i < pairs_.size(); ++i) {
      const PAIR& pair = pairs_[i];
      const bool is_new_first = i == 0 || pair.first != pairs_[i - 1].first;
      if (is_new_first) ++codes.count, same_first = 0;
      if (is_new_first || pair.second != pairs_[i - 1].second) same_pair = 0;
      if (++same_pair > OFTEN) continue;
      codes.most_of_one = std::max(codes.most_of_one, ++same_first);
      all_.push_back(pair.distance);
      if (is_one_of(pair.first, "Iil1") || is_one_of(pair.second, "Iil1")) narrow_.push_back(pair.distance);
      if (is_one_of(pair.first, "MWmw") || is_one_of(pair.second, "MWmw")) wide_.push_back(pair.distance);
    }
    return codes;
  }

  std::vector<PAIR> pairs_;
  std::vector<i32> all_, narrow_, wide_;
};

// Letters have the numbers of the records. Where there are too few, a record keeps what it has.
void measure_pitches(std::vector<FCON_FONT>& records, const GALLEY& galley, u16 left_out) {
  std::vector<PAIR_DISTANCES> digits(records.size()), letters(records.size());
  const u16 no_pair = left_out | GALLEY_LETTER::SMALL_CAPS_START;
  for (std::size_t i = 0; i + 1 < galley.letters.size(); ++i) {
    const GALLEY_LETTER &a = galley.letters[i], &b = galley.letters[i + 1];
    if (a.font <= 0 || b.is_break() || b.has(no_pair) ||
        a.has(GALLEY_LETTER::WORD_END | GALLEY_LETTER::LINE_END | no_pair))
      continue;
    const CODE_KIND a_kind = code_kind(a.code), b_kind = code_kind(b.code);
    const bool has_sign = a_kind == CODE_KIND::sign || b_kind == CODE_KIND::sign;
    if (a_kind == CODE_KIND::unsure || b_kind == CODE_KIND::unsure || (has_sign && !galley.dot_matrix)) continue;
    if (a_kind != CODE_KIND::digit)
      letters[a.font].add(a, b);
    else if (b_kind == CODE_KIND::digit)
      digits[a.font].add(a, b);
  }
  for (std::size_t i = 1; i < records.size(); ++i) {
    FCON_FONT& record = records[i];
    if (const i32 pitch = digits[i].pitch(galley.dot_matrix)) record.digit_pitch = pitch;
    if (const i32 pitch = letters[i].pitch(galley.dot_matrix)) record.pitch = pitch;
    // Digits are as wide as each other in most proportional fonts, too.
    if (record.pitch == FCON_FONT::PROPORTIONAL) record.digit_pitch = 0;
  }
}

}  // namespace

void group_pitch_stats(FCON_PAGE_CTX& page, const GALLEY& galley) {
  measure_pitches(page.groups, galley, GALLEY_LETTER::LEFT_OUT);
}
// What did not belong to its group has a font of its own now.
void font_pitch_stats(FCON_PAGE_CTX& page, const GALLEY& galley) { measure_pitches(page.fonts, galley, 0); }

}  // namespace zenk
