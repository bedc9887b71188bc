/*
 * Judges letters with ASCII codes one at a time as regular or bold, by two measures held against
 * limits for the character: height against stroke width, and paper between strokes against ink. In
 * both tests the second measure is taken only when the first gives no margin. The regular test
 * must run first, because the bold test passes over letters with REGULAR_EVIDENCE and loosens its
 * limit by the count in regular_marks. Stroke widths that the regular test stores in the letters
 * serve the bold test too.
 */
#include "Engine/fcon/bold/letter_weight_tests.h"

#include <algorithm>
#include <optional>
#include <string_view>

#include "Engine/fcon/records/letter_measures.h"
#include "thresholds/recognition_thresholds.h"

namespace zenk {
namespace {

// How much paper lies between the strokes of a character, in percent of its ink.
struct STROKE_ROW {
  char code;
  i16 regular;                      // above it the letter is regular
  i16 bold;                         // below it the letter is bold,
  // With 4 and 2 a letter may be up to twice as high as wide; 20 and 1 hardly exclude one.
  i16 aspect_width, aspect_height;  // if aspect_height * height is at most aspect_width * width
};
// Must stay sorted by code, since char_stroke_row searches it by halves.
constexpr STROKE_ROW STROKE_ROWS[] = {
    {'0', 74, 43, 4, 2},  {'2', 111, 64, 4, 2}, {'3', 100, 68, 6, 3},  {'4', 30, 12, 4, 2},   {'5', 97, 65, 4, 2},
    {'6', 55, 30, 4, 2},  {'8', 64, 33, 6, 3},  {'9', 60, 30, 6, 3},   {'A', 124, 31, 4, 2},  {'B', 53, 38, 4, 2},
    {'C', 191, 11, 4, 2}, {'D', 96, 38, 4, 2},  {'E', 144, 65, 4, 2},  {'F', 124, 29, 5, 2},  {'G', 145, 68, 4, 2},
    {'H', 100, 60, 4, 2}, {'M', 139, 60, 4, 2}, {'N', 139, 68, 4, 2},  {'O', 123, 60, 4, 2},  {'P', 74, 20, 4, 2},
    {'Q', 103, 68, 4, 2}, {'R', 90, 22, 4, 2},  {'S', 121, 55, 20, 1}, {'U', 160, 90, 20, 1}, {'V', 139, 55, 20, 1},
    {'X', 139, 30, 4, 2}, {'Y', 139, 29, 4, 2}, {'Z', 139, 85, 4, 2},  {'a', 56, 18, 5, 2},   {'b', 48, 33, 20, 1},
    {'d', 69, 30, 20, 1}, {'e', 75, 24, 5, 2},  {'g', 65, 23, 20, 1},  {'h', 53, 34, 20, 1},  {'k', 39, 20, 20, 1},
    {'n', 70, 31, 5, 2},  {'o', 77, 44, 5, 2},  {'p', 88, 32, 20, 1},  {'q', 45, 38, 20, 1},  {'u', 63, 40, 5, 2},
    {'v', 70, 33, 5, 2},  {'y', 96, 25, 20, 1}, {'z', 90, 60, 5, 2}};

// Null for a character without a row. 'c' has a direction in char_run_direction but no row here,
// so callers check both.
const STROKE_ROW* char_stroke_row(i32 code) {
  const auto row = std::ranges::lower_bound(STROKE_ROWS, code, {}, [](const STROKE_ROW& one) { return i32{one.code}; });
  return row != std::end(STROKE_ROWS) && row->code == code ? row : nullptr;
}

// Along which way the paper of a character is measured; nothing for one that has no such paper.
std::optional<ALONG> char_run_direction(i32 code) {
  // The two strings are read at the same position: 'E' is at 12, where the digit is 1, so it is
  // measured along columns.
  constexpr std::string_view CHARACTERS = "02345689ABCDEFGHOPQRSUVXYZabcdeghknopquvy";
  constexpr std::string_view DIRECTIONS = "01101000001011100000100001001010000000000";  // 0: along rows
  static_assert(CHARACTERS.size() == DIRECTIONS.size());
  // The cast needs a code below 128, or a larger one would wrap onto some other character;
  // is_tested sees to that before the call.
  const std::size_t at = CHARACTERS.find(static_cast<char>(code));
  if (at == CHARACTERS.npos) return {};
  return DIRECTIONS[at] == '0' ? ALONG::rows : ALONG::columns;
}

// Limits for ten times the height by the width of a stroke: above the first regular, below the second bold.
struct RATIO_LIMITS {
  i32 regular, bold;
};
// Between the two limits a letter stays undecided. 'I' has 70 and 40: at height 35 a stroke of 4
// gives 87, regular by 17; a stroke of 10 gives 35, bold by 5; a stroke of 6 gives 58 and decides
// nothing.
std::optional<RATIO_LIMITS> ratio_limits(i32 code) {
  constexpr std::string_view CHARACTERS = "qoucbn20QUODCVZiIlLT1";
  constexpr RATIO_LIMITS LIMITS[] = {{60, 40}, {59, 38}, {52, 40}, {58, 36}, {76, 20}, {50, 32}, {88, 37},
                                     {66, 40}, {77, 68}, {65, 56}, {70, 48}, {64, 52}, {64, 53}, {64, 56},
                                     {57, 48}, {76, 38}, {70, 40}, {80, 50}, {65, 53}, {80, 43}, {66, 37}};
  static_assert(std::size(LIMITS) == CHARACTERS.size());
  const std::size_t at = CHARACTERS.find(static_cast<char>(code));
  if (at == CHARACTERS.npos) return {};
  return LIMITS[at];
}

// By how much the strokes are thinner than a limit; 0 when they are not, or were not measured.
i32 regular_ratio_margin(const GALLEY_LETTER& letter, i32 adjustment) {
  const auto limits = ratio_limits(letter.code);
  if (!limits || letter.stroke_width <= 0) return 0;
  // An adjustment of 10 lifts the limit of 'I' from 70 to 77, while bold_ratio_margin lowers its
  // 40 to 36, so on a darker page both need clearer evidence.
  return std::max(letter.height * 10 / letter.stroke_width - limits->regular * (100 + adjustment) / 100, 0);
}
i32 bold_ratio_margin(const GALLEY_LETTER& letter, i32 adjustment) {
  const auto limits = ratio_limits(letter.code);
  if (!limits || letter.stroke_width <= 0) return 0;
  return std::max(limits->bold * (100 - adjustment) / 100 - letter.height * 10 / letter.stroke_width, 0);
}

// Overwrites an earlier BOLD as well, and keeps the two kinds of evidence exclusive. The margin is
// positive either way; the evidence flags tell its direction.
void mark(GALLEY_LETTER& letter, bool bold, i32 margin) {
  letter.set(GALLEY_LETTER::BOLD | GALLEY_LETTER::BOLD_EVIDENCE, bold);
  letter.set(GALLEY_LETTER::REGULAR_EVIDENCE, !bold);
  letter.bold_margin = margin;
}

bool is_tested(const GALLEY_LETTER& letter) { return !letter.is_break() && letter.code > 0 && letter.code < 128; }

// Slanted letters have less paper between their strokes.
f32 slant_weight(u8 slant) { return slant < 2 ? 1.0f : slant == 2 ? 1.1f : slant == 3 ? 1.15f : 1.2f; }

}  // namespace

// Word means are weighted by letters other than '1' and 'I'. Three such letters at 40 and one at
// 60 give 45, or 50 if capitals are more than a quarter.
i32 page_mean_density(const GALLEY& galley) {
  constexpr i32 OF_CAPITALS = 5;  // by so much they are lighter
  i32 total = 0, capitals = 0;
  i64 sum = 0;
  for (const GALLEY_WORD& word : galley.words) {
    const auto bars =
        std::ranges::count_if(galley.of(word), [](const auto& l) { return l.code == '1' || l.code == 'I'; });
    const i32 letters = word.length - static_cast<i32>(bars);
    total += letters, capitals += word.capitals, sum += i64{letters} * word.mean_density;
  }
  if (total == 0) return -1;
  return static_cast<i32>(sum / total) + (capitals > total / 4 ? OF_CAPITALS : 0);
}

void letter_regular_test(FCON_BOLD_CTX& context, i32 adjustment) {
  const PIXELS& image = *context.galley.image;
  for (GALLEY_LETTER& letter : context.galley.letters) {
    if (!is_tested(letter) || letter.has(GALLEY_LETTER::BOLD_EVIDENCE)) continue;
    // A width that cannot be measured becomes 0, which switches off the ratio test here and in
    // letter_bold_test.
    if (fcon_bold_linewidth) letter.stroke_width = letter_stroke_width(letter, image).value_or(0);
    i32 margin = regular_ratio_margin(letter, adjustment);
    if (const auto along = char_run_direction(letter.code); !margin && along) {
      const std::optional<i32> gaps = letter_gap_ratio(letter, image, *along);
      const STROKE_ROW* row = char_stroke_row(letter.code);
      if (gaps && row) margin = std::max(*gaps - row->regular, 0);
    }
    if (margin) mark(letter, false, margin), ++context.regular_marks;
  }
}

void letter_bold_test(FCON_BOLD_CTX& context, i32 adjustment) {
  constexpr i32 LOWEST = 14;
  const i32 count = static_cast<i32>(context.galley.letters.size());
  // The factor scales the measured paper, so a smaller one lets more letters pass as bold. With
  // adjustment 10 and 130 regular marks among 1000 letters it is 1.1 * 0.8 = 0.88, and a ratio of
  // 50 counts as 44.
  f32 factor = static_cast<f32>(adjustment + 100) * 0.01f;
  if (context.regular_marks > count / 8)
    factor *= 0.8f;
  else if (context.regular_marks > count / 20)
    factor *= 0.9f;
  for (GALLEY_LETTER& letter : context.galley.letters) {
    // Earlier evidence is dropped even for letters skipped below, while their BOLD stays.
    letter.set(GALLEY_LETTER::BOLD_EVIDENCE, false);
    if (!is_tested(letter) || letter.height <= LOWEST || letter.has(GALLEY_LETTER::REGULAR_EVIDENCE)) continue;
    i32 margin = bold_ratio_margin(letter, adjustment);
    const auto along = char_run_direction(letter.code);
    const STROKE_ROW* row = char_stroke_row(letter.code);
    if (!margin && along && row && row->aspect_height * letter.height <= row->aspect_width * letter.width) {
      const std::optional<i32> gaps = letter_gap_ratio(letter, *context.galley.image, *along);
      const f32 limit = row->bold * slant_weight(letter.slant);
      // A difference below one would be cut to 0, which means no mark, hence the least margin of
      // 1.
      if (gaps && *gaps * factor < limit) margin = std::max(static_cast<i32>(limit - *gaps * factor), 1);
    }
    if (margin) mark(letter, true, margin), ++context.bold_marks;
  }
}

}  // namespace zenk
