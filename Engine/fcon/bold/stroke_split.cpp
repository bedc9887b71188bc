/*
 * Marks the letters of a font as bold when their strokes are thick for their character. The
 * measure of a letter is divided by the mean of its character within the font, so that thick-set
 * characters do not pass for bold, and a histogram of the results gives the threshold. BOLD is set
 * here but not cleared, and fonts with under 500 letters or digits are left alone.
 */
#include "Engine/fcon/bold/stroke_split.h"

#include <array>
#include <vector>

#include "Engine/fcon/records/code_classes.h"
#include "Engine/fcon/records/float_histogram.h"
#include "Engine/fcon/records/letter_measures.h"

namespace zenk {
namespace {

constexpr i32 CODES = 128;

// Ink by edge: half the thickness of a stroke, whatever its length.
f32 letter_pixel_measure(const GALLEY_LETTER& letter, const PIXELS& image) {
  const auto [area, edge] = box_pixel_counts(letter, image);
  return edge ? static_cast<f32>(area) / static_cast<f32>(edge) : 0;
}

}  // namespace

void font_float_split_bold(FCON_BOLD_CTX& context) {
  constexpr std::size_t ENOUGH = 500, CELLS = 50;
  constexpr f32 FEW = 0.04f, CLEAR = 2.6f;
  std::vector<GALLEY_LETTER>& letters = context.galley.letters;
  std::vector<std::vector<i32>> of_font(context.page.fonts.size());
  // Font 0 is left out, and codes stay below CODES because they index the sums below.
  for (std::size_t i = 0; i < letters.size(); ++i)
    if (letters[i].font && letters[i].code < CODES && is_letter_or_digit(letters[i].code))
      of_font[letters[i].font].push_back(static_cast<i32>(i));
  for (const std::vector<i32>& members : of_font) {
    if (members.size() < ENOUGH) continue;
    // Each character has its own usual thickness.
    std::vector<f32> measures;
    std::array<f32, CODES> sum{}, count{};
    for (const i32 i : members) {
      measures.push_back(letter_pixel_measure(letters[i], *context.galley.image));
      sum[letters[i].code] += measures.back(), ++count[letters[i].code];
    }
    for (std::size_t k = 0; k < members.size(); ++k) {
      const i32 code = letters[members[k]].code;
      // A letter of 2.4 whose character averages 2.0 becomes 1.2. The test keeps a character
      // without ink measures from dividing by zero.
      if (sum[code] > 0) measures[k] *= count[code] / sum[code];
    }
    FLOAT_HISTOGRAM histogram(CELLS);
    if (!histogram.fhist_add(measures)) continue;
    const auto [value, contrast, has_two_classes] = histogram.fhist_threshold();
    const f32 highest = histogram.fhist_quantile(1 - FEW);
    // Emphasis is rare: where most letters pass for bold, the two classes are characters, not weights.
    const bool is_clear =
        has_two_classes && contrast >= CLEAR && value <= highest && value >= histogram.fhist_quantile(0.5f);
    // A clear split lies between the median and the 0.96 quantile; otherwise about the thickest 4
    // percent are marked.
    const f32 threshold = is_clear ? value : highest;
    for (std::size_t k = 0; k < members.size(); ++k)
      if (measures[k] > threshold) letters[members[k]].set(GALLEY_LETTER::BOLD, true);
  }
}

}  // namespace zenk
