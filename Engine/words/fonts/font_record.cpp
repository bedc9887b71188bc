/*
 * Gathers what the letters of a word show about its font and condenses it into running measures,
 * from which fonts can be compared, merged and judged bold or light. Letters from word_letters go
 * through fontstat_add_word into the samples of a FONT_RECORD. fontstat_add_widths needs the
 * max_width found there, and fontstat_class_widths then settles the widths from the histograms.
 * The sign of a measure's count carries its state: above 0 for real samples, below 0 for tentative
 * ones, so tests on `count > 0` ask for real evidence. Merged fonts form chains of representatives
 * that fontstat_root follows. The boldness vote comes before the default, which only acts on a
 * vote of 0.
 */
#include "Engine/words/fonts/font_record.h"

#include <algorithm>
#include <array>
#include <cmath>

#include "Core/ocrclass/letters/clump_measures.h"
#include "Core/ocrclass/letters/clump_slant.h"
#include "Core/ocrclass/letters/letter_operations.h"
#include "Core/ocrclass/letters/vertical_position.h"
#include "Core/ocrclass/records/candidate.h"
#include "Core/ocrclass/records/clump.h"
#include "Core/ocrclass/records/letter.h"
#include "Engine/classifiers/pack/language_pack.h"
#include "Engine/words/fonts/word_marks.h"
#include "host/text/characters.h"

namespace zenk {

namespace {

// The tables are indexed by degrees of freedom, 1 to 25; place 0 is only a filler.
constexpr i32 TABLE_SIZE = 26;

// Sample standard deviation from the sum of squares, so that no single values need to be kept. The
// values 3 and 5 give (34 - 2 * 16) / 1 = 2, hence 1.41. Rounding can push the variance of equal
// values slightly below 0, which must not reach the square root.
f32 spread(f64 squares, f64 n, f64 mean) {
  if (n < 2) return 0;
  const f64 variance = (squares - n * mean * mean) / (n - 1);
  return variance > 0 ? static_cast<f32>(std::sqrt(variance)) : 0.0f;
}

// Which kind of tall letter a code is; HEIGHTS for none.
FONTSTAT::HEIGHT tall_kind(u16 code) {
  if (ChrUIsDigit(code)) return code == '0' || code == '1' ? FONTSTAT::HEIGHTS : FONTSTAT::DIGIT_HEIGHT;
  if (ChrUIsUpper(code)) return code == 'I' || code == 'O' ? FONTSTAT::HEIGHTS : FONTSTAT::CAP_HEIGHT;
  if (ChrUIsLower(code)) return code == 'l' ? FONTSTAT::HEIGHTS : FONTSTAT::ASCENDER_HEIGHT;
  return FONTSTAT::HEIGHTS;
}

// Sorts one letter's heights into the slots of the font. Where the letter shows a height, it
// becomes a real sample; otherwise the height of the line goes in as a tentative one. y grows
// downwards, hence baseline minus cap.
void add_heights(FONTSTAT& font, const WORD_LETTER& one, const TEXT_HEIGHTS& line) {
  i32 tall = 0, body = 0, depth = 0;  // of this letter, above and below the baseline
  if (const auto lines = choice_expected_extent(*one.choice, one.clump->baseline, *one.letter)) {
    tall = one.clump->baseline - lines->cap;
    body = one.clump->baseline - lines->x;
    depth = lines->descender - one.clump->baseline;
  }
  FONT_MEASURE* heights = font.heights;
  const FONTSTAT::HEIGHT kind = tall_kind(one.code);
  const auto add_tall = [&](FONTSTAT::HEIGHT slot, i32 value, bool tentative) {
    if (slot != FONTSTAT::HEIGHTS) fontstat_entry_add(heights[slot], value, tentative);
  };

  // A letter of one height may be a small or a tall one; the font decides which it is nearer to.
  bool is_tall = tall != 0;
  // With a mean x-height of 20 and a mean size of 30, a letter of height 27 is tall (3 < 7) and
  // its body is cleared, so that it does not count as an x-height. At 22 it is small (8 > 2) and
  // keeps its body.
  if (is_tall && body == tall && font.x_height.count != 0 && heights[FONTSTAT::SIZE].count != 0) {
    is_tall = heights[FONTSTAT::SIZE].mean - static_cast<f32>(tall) < static_cast<f32>(tall) - font.x_height.mean;
    if (is_tall) body = 0;
  }
  // The height must also be nearer to the size of this line than to its x-height; a tie counts as
  // not tall.
  if (is_tall) is_tall = line.size - tall < tall - line.x;
  if (!is_tall) {
    add_tall(FONTSTAT::SIZE, line.size, true);
    // Small lower-case letters come here too, as tall_kind gives them ASCENDER_HEIGHT; being
    // tentative, the value cannot disturb a measured ascender.
    add_tall(kind, line.size, true);
  } else if (tall > line.size + (line.size - line.x) / 2) {
    // More than half the distance from x-height to size above the size is too tall to be averaged
    // into SIZE. With x 20 and size 30, that begins at 36.
    add_tall(FONTSTAT::TALL_HEIGHT, tall, false);
  } else {
    add_tall(FONTSTAT::SIZE, tall, false);
    add_tall(kind, tall, false);
  }

  // The body must be nearer to the x-height than to the size, and above half the x-height. With x
  // 20 and size 30, bodies from 11 to 24 count.
  const bool shows_x = body != 0 && line.size - body > body - line.x && body > line.x / 2;
  fontstat_entry_add(font.x_height, shows_x ? body : line.x, !shows_x);
  const bool shows_depth = depth != 0 && depth < line.x;
  fontstat_entry_add(heights[FONTSTAT::DESCENDER], shows_depth ? depth : line.descender, !shows_depth);
}

}  // namespace

// --- Statistics ---

void fontstat_entry_add(FONT_MEASURE& measure, f64 value, bool tentative) {
  // A measure never mixes both kinds. Tentative values are ignored once a real one is in, and the
  // first real one starts from nothing: after tentative 20 and 22 the count is -2 and the mean 21;
  // a real 24 makes them 1 and 24.
  if (tentative ? measure.count > 0 : measure.count < 0) {
    if (tentative) return;
    measure = {};
  }
  const f64 n = std::abs(measure.count) + 1;
  measure.mean = static_cast<f32>(((n - 1) * measure.mean + value) / n);
  measure.count = static_cast<i32>(tentative ? -n : n);
  measure.sumsq += value * value;
  measure.sd = spread(measure.sumsq, n, measure.mean);
}

// Only real samples are passed on, and they replace tentative ones in the target. Means are
// weighted by count: 3 samples around 10 and 1 of 14 give 11. The deviation is worked out anew
// from the joint squares, so sumsq has to be right on both sides.
void fontstat_entry_merge(FONT_MEASURE& target, const FONT_MEASURE& source) {
  if (source.count <= 0) return;
  if (target.count <= 0) {
    target = source;
    return;
  }
  const f64 a = target.count, b = source.count, n = a + b;
  target.mean = static_cast<f32>((b * source.mean + a * target.mean) / n);
  target.sumsq += source.sumsq;
  target.count += source.count;
  target.sd = spread(target.sumsq, n, target.mean);
}

f32 t_quantile(QUANTILE quantile, i32 freedom) {
  static constexpr std::array<f32, TABLE_SIZE> Q995{
      0,      63.657f, 9.925f, 5.841f, 4.604f, 4.032f, 3.707f, 3.499f, 3.355f, 3.25f,  3.169f, 3.106f, 3.055f,
      3.012f, 2.977f,  2.947f, 2.921f, 2.898f, 2.878f, 2.861f, 2.845f, 2.831f, 2.819f, 2.807f, 2.797f, 2.787f};
  static constexpr std::array<f32, TABLE_SIZE> Q975{
      0,     12.706f, 4.303f, 3.182f, 2.776f, 2.571f, 2.447f, 2.365f, 2.306f, 2.262f, 2.228f, 2.201f, 2.179f,
      2.16f, 2.145f,  2.131f, 2.12f,  2.11f,  2.101f, 2.093f, 2.086f, 2.08f,  2.074f, 2.069f, 2.064f, 2.06f};
  static constexpr std::array<f32, TABLE_SIZE> Q90{
      0,     3.078f, 1.886f, 1.638f, 1.533f, 1.476f, 1.44f,  1.415f, 1.397f, 1.383f, 1.372f, 1.363f, 1.356f,
      1.35f, 1.345f, 1.341f, 1.337f, 1.333f, 1.33f,  1.328f, 1.325f, 1.323f, 1.321f, 1.319f, 1.318f, 1.316f};
  // Freedoms above 25 use the last entry, where the quantiles hardly change any more.
  const std::size_t i = static_cast<std::size_t>(std::clamp(freedom, 1, TABLE_SIZE - 1));
  return quantile == QUANTILE::Q90 ? Q90[i] : quantile == QUANTILE::Q975 ? Q975[i] : Q995[i];
}

// Pools both deviations and compares the difference of the means with its standard error. Means 10
// and 12 with deviation 1 and 5 samples each give 2 / 0.63 = 3.16 at 8 degrees of freedom: between
// 1.397 and 3.355, so undecided. Tentative or too few samples are undecided as well.
int fontmgr_t_test_two(const FONT_MEASURE& a, const FONT_MEASURE& b, f32 least_sd) {
  const i32 freedom = a.count + b.count - 2;
  if (freedom < 1 || a.count < 1 || b.count < 1) return 0;
  const f32 sa = std::max(a.sd, least_sd), sb = std::max(b.sd, least_sd);
  const f32 pooled =
      (sa * sa * static_cast<f32>(a.count - 1) + sb * sb * static_cast<f32>(b.count - 1)) / static_cast<f32>(freedom);
  // The floor holds for the standard error too; otherwise large samples would make tiny
  // differences of the means count.
  const f32 error =
      std::max(std::sqrt(pooled * (1 / static_cast<f32>(a.count) + 1 / static_cast<f32>(b.count))), least_sd);
  // The error can be 0 only if least_sd is not above 0; then a quarter of the plain difference
  // stands in for t.
  const f32 t = std::abs(error > 0 ? (a.mean - b.mean) / error : (a.mean - b.mean) * 0.25f);
  if (t < t_quantile(QUANTILE::Q90, freedom)) return 1;
  return t <= t_quantile(QUANTILE::Q995, freedom) ? 0 : -1;
}

// For 9 samples with mean 20 and deviation 1, a value of 21 gives 2, 21.9 gives 1, 22 gives 0, 23
// gives -1 and 24 gives -2. With fewer than two real samples the answer is 0.
int fontmgr_t_test_value(const FONT_MEASURE& sample, f32 value, f32 least_sd) {
  constexpr f32 FIXED = 2.06f;
  const i32 freedom = sample.count - 1;
  if (freedom < 1) return 0;
  const f32 n = static_cast<f32>(sample.count), sd = std::max(sample.sd, least_sd);
  const f32 distance = std::abs(sample.mean - value);
  const auto measured = [&](f32 error) {
    error = std::max(error * sd, least_sd);
    return error > 0 ? distance / error : distance;
  };
  // The value is measured as if it were outside the sample and as if it were part of it. The
  // second error is smaller, so the distance comes out at least as large; acceptance uses it,
  // rejection the first.
  const f32 as_new = measured(std::sqrt(1 + 1 / n)), as_old = measured(std::sqrt(1 - 1 / n));
  if (as_old < t_quantile(QUANTILE::Q90, freedom)) return 2;
  if (as_new > t_quantile(QUANTILE::Q995, freedom)) return -2;
  if (as_old < FIXED) return 1;
  return as_new <= t_quantile(QUANTILE::Q975, freedom) ? 0 : -1;
}

// --- Fonts ---

FONT_RECORD::FONT_RECORD(i32 place, i32 class_count)
    : index(place),
      class_boldness(static_cast<std::size_t>(class_count)),
      class_drift(static_cast<std::size_t>(class_count)),
      class_widths(static_cast<std::size_t>(class_count)) {}

// Follows the chain to the font that represents itself and shortens the way for this font: with a
// to b to c, a then points to c directly. Fonts in between keep their links.
FONT_RECORD& fontstat_root(FONT_RECORD& font) {
  FONT_RECORD* root = &font;
  while (!root->is_root()) root = root->representative;
  font.representative = root;
  return *root;
}

// Target must not already lead to source, or the chain would close and fontstat_root would not
// end. What is not named here, such as class_widths and max_inner_gap, stays with the source.
void fontstat_merge(FONT_RECORD& target, FONT_RECORD& source) {
  target.serif += source.serif;
  target.no_serif += source.no_serif;
  target.other += source.other;
  FONTSTAT &a = target.font, &b = source.font;
  a.italic_vote += b.italic_vote;
  a.mark_vote += b.mark_vote;
  a.serif_vote += b.serif_vote;
  fontstat_entry_merge(a.x_height, b.x_height);
  for (int i = 0; i < FONTSTAT::HEIGHTS; ++i) fontstat_entry_merge(a.heights[i], b.heights[i]);
  fontstat_entry_merge(a.stroke_width, b.stroke_width);
  fontstat_entry_merge(a.filledness, b.filledness);
  fontstat_entry_merge(a.italic_slant, b.italic_slant);
  // Both records must have been made with the same class count, as the target's size also bounds
  // the access to the source.
  for (std::size_t i = 0; i < target.class_boldness.size(); ++i) {
    fontstat_entry_merge(target.class_boldness[i], source.class_boldness[i]);
    fontstat_entry_merge(target.class_drift[i], source.class_drift[i]);
  }
  target.max_width = std::max(target.max_width, source.max_width);
  source.representative = &target;
}

// The end clump is exclusive, and a null one means up to the end of the list. The result holds
// plain pointers into the region and is valid only as long as its clumps and letters are.
std::vector<WORD_LETTER> word_letters(const WORD_REC& word, const POLY_REGN& region) {
  std::vector<WORD_LETTER> letters;
  for (CLUMP* clump = word.first_clump; clump && clump != word.end_clump; clump = region.clumps.get_next(clump)) {
    if (clump_space_kind(*clump)) continue;
    LETTER_REC* letter = letter_first_main(clump->letters);
    CHOICE* choice = letter ? letter_top_choice(*letter) : nullptr;
    if (choice) letters.push_back({clump, letter, choice, choice_code(*choice, 0)});
  }
  return letters;
}

// Adds to the record without resetting it, so each word should be passed once. `drift` is a
// thickness per unit of length: ink 300, length 100 and drift 0.5 give a boldness of 350 and a
// stroke width of 3.5.
void fontstat_add_word(FONT_RECORD& record, const WORD_ALT& word, const TEXT_HEIGHTS& line, const LangPack& pack,
                       f32 drift, const POLY_REGN& region) {
  FONTSTAT& font = record.font;
  const i32 italic = word_italic_vote(word, region);
  font.italic_vote += italic;
  const CLUMP* before = nullptr;
  for (const WORD_LETTER& one : word_letters(*word.first_word, region)) {
    CLUMP& clump = *one.clump;
    font.mark_vote += clump_test_flags(clump, CLUMP::LETTER_LIKE) ? 1 : -1;
    if (letter_test_flags(*one.letter, LETTER_REC::WITH_SERIF)) {
      ++record.serif;
      ++font.serif_vote;
    } else if (letter_test_flags(*one.letter, LETTER_REC::WITHOUT_SERIF)) {
      ++record.no_serif;
      --font.serif_vote;
    } else {
      ++record.other;
    }
    add_heights(font, one, line);

    // The sign of the area is dropped, and the length is at least 1 because it is a divisor below.
    const f64 ink = std::abs(clump_area(clump)), length = std::max(clump_length(clump), 1);
    const f64 boldness = ink + length * drift;
    const i32 dense = LangPackClassOf(pack, *one.choice);
    if (dense >= 0 && static_cast<std::size_t>(dense) < record.class_boldness.size()) {
      fontstat_entry_add(record.class_boldness[dense], boldness);
      fontstat_entry_add(record.class_drift[dense], length * drift);
    }
    record.max_width = std::max(record.max_width, clump.box.width());

    const I2COORD slant = clump_slant(clump);
    i32 shear = 0;
    if (slant.x != 0 && italic > 0) {
      fontstat_entry_add(font.italic_slant, -slant.y);
      // A slanted letter has a wider box than its upright form. Height 30 and slant.y -6 give a
      // shear of 5, which is taken off the width before the filled share is computed.
      if (slant.y != 0) shear = -(clump.box.height() / slant.y);
    }
    if (ChrUIsAlNum(one.code)) {
      fontstat_entry_add(font.stroke_width, boldness / length);
      // The shear may use up the whole width; the area stays at 1 or more as a divisor.
      const i32 area = std::max(clump.box.height() * (clump.box.width() - shear), 1);
      // Letters that are a single stroke fill their narrow box in light print too, so their
      // filledness says little about boldness.
      const bool is_stroke = one.code == '1' || one.code == 'l' || one.code == 'i' || one.code == 'I';
      if (!is_stroke) fontstat_entry_add(font.filledness, boldness / area);
    }
    // Overlapping boxes give a negative gap, which leaves the maximum alone.
    if (before) record.max_inner_gap = std::max(record.max_inner_gap, clump.box.x0 - before->box.x1);
    before = &clump;
  }
}

// Call it after fontstat_add_word has seen the words: the first width of a class fixes the
// histogram's range from max_width, and later changes of max_width do not widen it.
void fontstat_add_widths(FONT_RECORD& font, const WORD_REC& word, const LangPack& pack, const POLY_REGN& region) {
  for (const WORD_LETTER& one : word_letters(word, region)) {
    const i32 dense = LangPackClassOf(pack, *one.choice);
    if (dense < 0 || static_cast<std::size_t>(dense) >= font.class_widths.size()) continue;
    HISTOGRAM& widths = font.class_widths[dense];
    if (widths.total_count() == 0) widths.set_min_max(0, font.max_width + 1);
    widths.add(one.letter->box.width());
  }
}

// Averages only the widths near the median, so that joined or broken letters do not pull the mean.
// Median 12 takes in 11 to 13, median 12.5 takes in 11 to 14. sumsq is not filled, so these
// measures are not fit for fontstat_entry_add or fontstat_entry_merge.
void fontstat_class_widths(FONT_RECORD& font) {
  constexpr f64 NEAR = 1.5;  // pixels from the median
  font.font.class_width.assign(font.class_widths.size(), {});
  for (std::size_t i = 0; i < font.class_widths.size(); ++i) {
    const HISTOGRAM& widths = font.class_widths[i];
    if (widths.total_count() == 0) continue;
    const f64 centre = widths.median();
    const i32 from = static_cast<i32>(std::ceil(centre - NEAR)), to = static_cast<i32>(std::floor(centre + NEAR));
    FONT_MEASURE& width = font.font.class_width[i];
    width.mean = static_cast<f32>(widths.mean(from, to));
    width.sd = static_cast<f32>(widths.sd(from, to));
    width.count = widths.count(from, to);
  }
}

TEXT_HEIGHTS fontstat_rounded_heights(const FONTSTAT& font) {
  const FONT_MEASURE &size = font.heights[FONTSTAT::SIZE], &descender = font.heights[FONTSTAT::DESCENDER];
  const auto rounded = [](const FONT_MEASURE& m) { return static_cast<i32>(m.mean + 0.5f); };
  return {.x = rounded(font.x_height),
          .size = rounded(size),
          .descender = rounded(descender),
          .no_x = font.x_height.count <= 0,
          .no_size = size.count <= 0,
          .no_descender = descender.count <= 0};
}

// Two fonts are apart if the tall letters of one are lower than the small letters of the other,
// such as size 18 against x-height 20. Without real samples on both sides nothing speaks against
// an overlap.
bool fontstat_heights_overlap(const FONTSTAT& a, const FONTSTAT& b) {
  const FONT_MEASURE &size_a = a.heights[FONTSTAT::SIZE], &size_b = b.heights[FONTSTAT::SIZE];
  const bool below = size_a.count > 0 && b.x_height.count > 0 && size_a.mean < b.x_height.mean;
  const bool above = a.x_height.count > 0 && size_b.count > 0 && a.x_height.mean > size_b.mean;
  return !below && !above;
}

// Size must exceed the x-height by more than a pixel. If not, the one with more samples is kept,
// the x-height on a tie, and the other is estimated: x-height 20 gives size 28.
void fontstat_reconcile_heights(FONTSTAT& font) {
  constexpr f32 USUAL_SIZE = 1.4f;  // x-heights
  FONT_MEASURE& size = font.heights[FONTSTAT::SIZE];
  if (size.mean > font.x_height.mean + 1.0f) return;
  if (font.x_height.count >= 1 && font.x_height.count >= size.count) {
    // Emptied first, because a measure with real samples would refuse the tentative estimate.
    size = {};
    fontstat_entry_add(size, USUAL_SIZE * font.x_height.mean, true);
  } else {
    font.x_height = {};
    fontstat_entry_add(font.x_height, size.mean / USUAL_SIZE, true);
  }
}

// The squared width makes large print score higher at equal proportions: stroke 2 at x-height 25
// gives 16, stroke 4 at 50 gives 32.
f32 fontstat_stroke_ratio_sq(const FONTSTAT& font) {
  return font.x_height.mean > 0 ? font.stroke_width.mean * font.stroke_width.mean * 100 / font.x_height.mean : 0.0f;
}

// Adds up to 5 points either way to rel_boldness, so a second call counts twice. The plain ratio
// weighs 3 and outvotes the other two together. Stroke 3, x-height 25 and filledness 0.6 give 3 +
// 1 + 0 = 4.
void fontstat_boldness_vote(FONT_RECORD& record) {
  FONTSTAT& font = record.font;
  if (!record.is_root() || !(font.x_height.mean > 0)) return;
  const f32 ratio = font.stroke_width.mean * 100 / font.x_height.mean, square = fontstat_stroke_ratio_sq(font);
  const f32 filled = font.filledness.mean;
  font.rel_boldness += 3 * ((ratio > 11.0f) - (ratio < 7.0f));
  font.rel_boldness += (square > BOLD_FROM) - (square < LIGHT_UP_TO);
  font.rel_boldness += (filled > 0.65f) - (filled < 0.45f);
}

// Breaks a tied vote with thresholds in the middle of the undecided bands, 0.55 and 16. Both signs
// must agree: filledness 0.5 with 14 gives -1, but 0.6 with 14 stays 0.
void fontstat_boldness_default(FONT_RECORD& record) {
  FONTSTAT& font = record.font;
  if (!record.is_root() || !(font.x_height.mean > 0) || font.rel_boldness != 0) return;
  constexpr f32 HALF_FILLED = 0.55f, HALF_WAY = (BOLD_FROM + LIGHT_UP_TO) / 2;
  const f32 square = fontstat_stroke_ratio_sq(font), filled = font.filledness.mean;
  if (filled > HALF_FILLED && square > HALF_WAY) font.rel_boldness = 1;
  if (filled < HALF_FILLED && square < HALF_WAY) font.rel_boldness = -1;
}

}  // namespace zenk
