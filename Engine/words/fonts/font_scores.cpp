/*
 * Judges how well the strokes of a word match a font, and picks the best font from a list or a
 * table. The letters first vote by their ink against what the font knows of their classes; judge
 * sums this up as a misfit and lets stroke widths join where the ink says little. The pickers pass
 * over fonts that conflict in italics, marks or heights, then negate the misfit so that the
 * highest score wins.
 */
#include "Engine/words/fonts/font_scores.h"

#include <algorithm>
#include <cmath>

#include "Core/ocrclass/letters/vertical_position.h"
#include "Core/ocrclass/records/candidate.h"
#include "Core/ocrclass/records/clump.h"
#include "Core/ocrclass/records/letter.h"
#include "Engine/analysis/confidence.h"
#include "Engine/classifiers/pack/language_pack.h"
#include "Engine/words/fonts/font_samples.h"
#include "Engine/words/fonts/student_tests.h"
#include "Engine/words/fonts/word_heights.h"
#include "Engine/words/fonts/word_marks.h"
#include "host/text/characters.h"

namespace zenk {

namespace {

constexpr f64 STRICT = 1.0625, MEDIUM = 1.1875, WIDE = 1.21875;  // ratios within which measures are alike

// The weight of a letter by how often the font has seen its class, and how surely it was read.
i32 vote_weight(i32 samples, i32 confidence) {
  constexpr i32 FAIR = right_in(0.9), GOOD = right_in(0.95);
  // Ten more samples add one, up to 3: 10 samples give 1, 11 give 2, 21 give 3. The confidence
  // then caps the weight, at 2 below GOOD and at 1 below FAIR.
  i32 weight = samples - 1 < 26 ? (samples - 1) / 10 + 1 : 3;
  if (confidence < FAIR) weight = std::min(weight, 1);
  if (confidence < GOOD) weight = std::min(weight, 2);
  return weight;
}

// Whether a letter is read too badly to speak for its class.
bool is_doubtful(const FONT_LETTER& one, const TEXT_HEIGHTS& font, i32& confidence) {
  constexpr i32 DOUBTFUL = right_in(0.75), FOR_PLACE = 24660;
  confidence = one.confidence + one.letter->own_confidence;
  if (confidence >= DOUBTFUL) return false;
  const i32 base = one.clump->baseline;
  // The font's heights are hung on the baseline of this letter's own clump; y grows downwards.
  const REFERENCE_LINES lines{base - font.size, base - font.x, base, base + font.descender};
  // One that was marked down for its place in the line may stand well in this font.
  const bool fits_here = one.choice->test(CHOICE::BadSL) && ChrUIsAlNum(one.code) &&
                         !choice_position_misfit(*one.choice, *one.letter, true, lines);
  if (fits_here) confidence += FOR_PLACE;
  return confidence < DOUBTFUL;
}

// Disagreement of all letters, and whether it is one-sided.
struct VERDICT {
  i32 misfit = 0;
  bool one_sided = false;
  i32 score() const { return one_sided ? 2 * misfit : misfit; }
};
// With disagree 3, agree 1, neutral 2 and no_data 1 the misfit is 2, less than the 3 votes that
// said nothing, so stroke widths are added. one_sided looks at the ink votes alone: it holds when
// exactly one of the two sides is empty, and score then doubles the misfit.
VERDICT judge(const FONT_WORD& word, const FONTSTAT& font) {
  const BOLDNESS_VOTES votes = fontmgr_class_boldness_votes(word, font, word.drift);
  i32 misfit = votes.disagree - votes.agree;
  const bool know_little =
      votes.disagree + votes.agree + votes.neutral < votes.no_data || std::abs(misfit) < votes.neutral + votes.no_data;
  if (know_little) misfit += fontmgr_stroke_width_votes(word, font);
  return {misfit, (votes.disagree == 0) != (votes.agree == 0)};
}

}  // namespace

BOLDNESS_VOTES fontmgr_class_boldness_votes(const FONT_WORD& word, const FONTSTAT& font, f32 drift) {
  constexpr f64 CLOSE_ENOUGH = 6;  // pixels of ink
  BOLDNESS_VOTES votes{.drift = drift};
  const TEXT_HEIGHTS heights = fontstat_rounded_heights(font);
  f64 differences = 0;
  for (const FONT_LETTER& one : word.letters) {
    i32 confidence = 0;
    if (is_doubtful(one, heights, confidence) || !ChrUIsAlNum(one.code)) {
      ++votes.neutral;
      continue;
    }
    const FONT_MEASURE known = fontstat_class_boldness(font, LangPackClassOf(word.pack, *one.choice));
    if (known.count == 0) {
      ++votes.no_data;
      continue;
    }
    // The spread is held at 1 or more, so that a class with nearly equal samples does not reject
    // small differences. For 4 samples with sd 2, `inside` is sqrt(3 / 4) * 2 = 1.73.
    const f64 sd = std::max(known.sd, 1.0f);
    const f64 inside = known.count > 1 ? std::sqrt((known.count - 1.0) / known.count) * sd : 1.0;
    const f64 boldness = static_cast<f64>(one.ink) + static_cast<f64>(one.length) * drift;
    const f64 distance = std::abs(known.mean - boldness);
    const i32 weight = vote_weight(known.count, confidence);
    const auto alike = [&](f64 ratio) { return approximately_equal_double(boldness, known.mean, ratio); };
    // A vote against needs all three: pixels, deviations and ratio. With a mean of 100, a boldness
    // of 110 and `inside` 1.73, the distance 10 passes the first two, but the ratio 1.1 lies
    // within MEDIUM, so the letter is neutral.
    if (distance > CLOSE_ENOUGH && distance > 2 * inside && !alike(MEDIUM)) {
      votes.disagree += weight;
    } else if (!alike(STRICT) && distance >= 2 * inside) {
      votes.neutral += weight;
    } else {
      votes.agree += weight;
      // Measured from the bare ink, not from the corrected boldness, so the result replaces the
      // old drift instead of adding to it. The least length of 32 damps short outlines: 4 pixels
      // over 16 steps give 0.125, not 0.25.
      differences += weight * (known.mean - one.ink) / std::max(one.length, 32.0f);
    }
  }
  if (votes.agree >= 1) votes.drift = static_cast<f32>(differences / votes.agree);
  return votes;
}

i32 fontmgr_stroke_width_votes(const FONT_WORD& word, const FONTSTAT& font) {
  constexpr f64 LEAST_SD = 0.05;
  const FONT_MEASURE& known = font.stroke_width;
  if (known.count < 1) return 0;
  const f64 sd = std::max<f64>(known.sd, LEAST_SD), error = std::sqrt(1.0 / known.count + 1) * sd;
  // One letter moves the sum by at most 1 up to 10 samples, 2 from 11 and 3 from 21.
  const i32 freedom = std::min(known.count - 1, 25), cap = freedom / 10 + 1;
  i32 disagreement = 0;
  for (const FONT_LETTER& one : word.letters) {
    const CHOICE* first = one.letter->candidates.front();
    if (!ChrUIsAlNum(one.code) || !first || !ChrUIsAlNum(choice_code(*first, 0))) continue;
    const f64 width = one.stroke_width(word.drift), distance = std::abs(known.mean - width);
    const auto alike = [&](f64 ratio) { return approximately_equal_double(width, known.mean, ratio); };
    // These values stand when the font has one sample and no spread to test. The ratios then
    // decide: within STRICT gives -1, beyond MEDIUM +1, and nothing in between.
    f64 q99 = 0, q95 = 2, fixed = 2, q90 = 2;
    if (freedom >= 1) {
      q99 = distance / error / t_quantile(QUANTILE::Q995, freedom);
      q95 = distance / error / t_quantile(QUANTILE::Q975, freedom);
      fixed = distance / sd / FIXED_QUANTILE;
      q90 = distance / sd / t_quantile(QUANTILE::Q90, freedom);
    }
    if ((q99 > 1 && !alike(STRICT)) || (q95 > 1 && !alike(MEDIUM)) || (fixed >= 1 && !alike(WIDE))) {
      disagreement += std::min((q99 > 1 ? 2 : q95 > 1 ? 1 : 0) + (alike(WIDE) ? 0 : 2), cap);
    } else if (alike(STRICT) || (fixed < 1 && alike(WIDE))) {
      disagreement -= std::min((alike(STRICT) ? 2 : 0) + (q90 < 1 ? 2 : fixed < 1 ? 1 : 0), cap);
    }
  }
  return disagreement;
}

bool fontmgr_stroke_ratio_test(const FONT_WORD& word, const FONTSTAT& font) {
  const f64 least_height = 0.8 * fontstat_rounded_heights(font).x;
  f64 sum = 0;
  i32 letters = 0;
  for (const FONT_LETTER& one : word.letters) {
    if (one.clump->box.height() < least_height) continue;
    sum += one.stroke_width();
    ++letters;
  }
  const FONT_MEASURE& known = font.stroke_width;
  const f64 width = letters > 0 ? sum / letters : 0;
  if (known.count >= 3 && letters >= 2 && std::abs(known.mean - width) > 3 * static_cast<f64>(known.sd)) return false;
  const f64 ratio = width > 0 && known.mean > 0 ? std::max(known.mean / width, width / known.mean) : 0;
  const f64 blur = word.region.joininess + word.region.noisiness;
  // Joined or noisy print raises both limits. At blur 0, mean widths of 2.5 and 2 give 1.25: too
  // far for a font with 51 samples, still allowed with 30.
  return !(letters >= 3 && ((known.count >= 21 && ratio > blur + 1.3) || (known.count >= 51 && ratio > blur + 1.2)));
}

i32 fontmgr_word_font_score(const FONT_WORD& word, const FONTSTAT& font) {
  constexpr i32 MISFIT = 2;
  const VERDICT verdict = judge(word, font);
  return verdict.misfit <= 0 && !fontmgr_stroke_ratio_test(word, font) ? MISFIT : verdict.score();
}

bool fontmgr_italic_conflict(const FONT_WORD& word, const FONTSTAT& font) {
  return opposite(word.italic_vote, font.italic_vote);
}
bool fontmgr_italic_agrees(const FONT_WORD& word, const FONTSTAT& font) {
  return word.italic_vote == 0 || (font.italic_vote != 0 && !fontmgr_italic_conflict(word, font));
}
bool fontmgr_italic_compatible(const FONTSTAT& a, const FONTSTAT& b) { return !opposite(a.italic_vote, b.italic_vote); }

bool fontmgr_mark_conflict(const FONT_WORD& word, const FONTSTAT& font) {
  return word.is_letter_like ? font.mark_vote < 0 : font.mark_vote > 0;
}

// One unmarked letter is enough to refuse, and so is a serif_vote of 0.
bool fontmgr_serif_uniform(const FONT_WORD& word, const FONTSTAT& font) {
  const SERIF_COUNTS counts = word_serif_counts(word.alternative, word.region);
  if (counts.unmarked > 0) return false;
  return (counts.serif > 0 && counts.sans == 0 && font.serif_vote > 0) ||
         (counts.sans > 0 && counts.serif == 0 && font.serif_vote < 0);
}

// Starting from 0, a font is taken only if its misfit is below 0. Entries of the list must not be
// null, while those of the table may be.
FONTSTAT* fontmgr_best_font_in_list(FONT_WORD& word, const FONT_LIST& fonts) {
  FONTSTAT* best = nullptr;
  i32 best_score = 0;
  for (const std::unique_ptr<FONTSTAT>& font : fonts) {
    if (!fontmgr_italic_agrees(word, *font) || fontmgr_mark_conflict(word, *font) ||
        !fontmgr_word_fits_font_stats(word, *font) || !fontmgr_stroke_ratio_test(word, *font))
      continue;
    const i32 score = -judge(word, *font).score();
    if (score > best_score) best = font.get(), best_score = score;
  }
  return best;
}

// At a threshold of -2 a misfit of 1 still passes, at 0 the word must agree. Unlike in the list, a
// font without an italic vote may take an italic word, and a failed stroke ratio test turns a
// fitting score into -2 instead of ruling the font out.
FONTSTAT* fontmgr_best_font_in_table(FONT_WORD& word, i32 threshold, i32 italic_hint, const FONTSTAT_TABLE& table) {
  FONTSTAT* best = nullptr;
  i32 best_score = threshold;
  for (const std::unique_ptr<FONTSTAT>& font : table.fonts) {
    if (!font || opposite(italic_hint, font->italic_vote) || fontmgr_italic_conflict(word, *font) ||
        fontmgr_mark_conflict(word, *font) || !fontmgr_serif_uniform(word, *font) ||
        !fontmgr_word_fits_font_stats(word, *font))
      continue;
    const i32 score = -fontmgr_word_font_score(word, *font);
    if (score > best_score) best = font.get(), best_score = score;
  }
  return best;
}

}  // namespace zenk
