#include "Engine/words/fonts/font_scores.h"

#include <algorithm>
#include <cmath>

#include "Core/ocrclass/letters/clump_measures.h"
#include "Core/ocrclass/letters/vertical_position.h"
#include "Core/ocrclass/records/candidate.h"
#include "Core/ocrclass/records/clump.h"
#include "Core/ocrclass/records/letter.h"
#include "Engine/classifiers/pack/candidate_confidence.h"
#include "Engine/words/fonts/word_marks.h"
#include "host/text/characters.h"

namespace zenk {

namespace {

constexpr f64 STRICT = 1.0625, MEDIUM = 1.1875, WIDE = 1.21875;  // ratios within which measures are alike

struct INK {
  f64 area, length;
  explicit INK(const CLUMP& clump) : area(std::abs(clump_area(clump))), length(std::max(clump_length(clump), 1)) {}
};

// The weight of a letter by how often the font has seen its class, and how surely it was read.
i32 vote_weight(i32 samples, i32 confidence) {
  constexpr i32 FAIR = -3748, GOOD = -1825;
  i32 weight = samples - 1 < 26 ? (samples - 1) / 10 + 1 : 3;
  if (confidence < FAIR) weight = std::min(weight, 1);
  if (confidence < GOOD) weight = std::min(weight, 2);
  return weight;
}

// Whether a letter is read too badly to speak for its class.
bool is_doubtful(const WORD_IN_PRINT& word, const WORD_LETTER& one, const TEXT_HEIGHTS& font, i32& confidence) {
  constexpr i32 DOUBTFUL = -10235, FOR_PLACE = 24660;
  confidence = lp_letter_confidence(word.pack, *one.letter, *one.choice, word.region) + one.letter->own_confidence;
  if (confidence >= DOUBTFUL) return false;
  const i32 base = one.clump->baseline;
  const REFERENCE_LINES lines{base - font.size, base - font.x, base, base + font.descender};
  // One that was marked down for its place in the line may stand well in this font.
  const bool fits_here = one.choice->test(CHOICE::BadSL) && ChrUIsAlNum(one.code) &&
                         !choice_position_misfit(*one.choice, *one.letter, true, lines);
  if (fits_here) confidence += FOR_PLACE;
  return confidence < DOUBTFUL;
}

i32 stroke_width_votes(const WORD_IN_PRINT& word, const FONTSTAT& font) {
  constexpr f64 LEAST_SD = 0.05, FIXED = 2.06;
  const FONT_MEASURE& known = font.stroke_width;
  if (known.count < 1) return 0;
  const f64 sd = std::max<f64>(known.sd, LEAST_SD), error = std::sqrt(1.0 / known.count + 1) * sd;
  const i32 freedom = std::min(known.count - 1, 25), cap = freedom / 10 + 1;
  i32 disagreement = 0;
  for (const WORD_LETTER& one : word.heights.letters()) {
    const CHOICE* first = one.letter->candidates.front();
    if (!ChrUIsAlNum(one.code) || !first || !ChrUIsAlNum(choice_code(*first, 0))) continue;
    const INK ink(*one.clump);
    const f64 width = (ink.length * word.drift + ink.area) / ink.length, distance = std::abs(known.mean - width);
    const auto alike = [&](f64 ratio) { return approximately_equal_double(width, known.mean, ratio); };
    f64 q99 = 0, q95 = 2, fixed = 2, q90 = 2;
    if (freedom >= 1) {
      q99 = distance / error / t_quantile(QUANTILE::Q995, freedom);
      q95 = distance / error / t_quantile(QUANTILE::Q975, freedom);
      fixed = distance / sd / FIXED;
      q90 = distance / sd / t_quantile(QUANTILE::Q90, freedom);
    }
    if (q99 > 1 && !alike(STRICT)) {
      disagreement += std::min(alike(WIDE) ? 2 : 4, cap);
    } else if ((q95 > 1 && !alike(MEDIUM)) || (fixed >= 1 && !alike(WIDE))) {
      disagreement += std::min((q99 > 1 ? 2 : q95 > 1 ? 1 : 0) + (alike(WIDE) ? 0 : 2), cap);
    } else if (alike(STRICT) || (fixed < 1 && alike(WIDE))) {
      const i32 agreement = (alike(STRICT) ? 2 : 0) + (q90 < 1 ? 2 : fixed < 1 ? 1 : 0);
      disagreement -= std::min(agreement, cap);
    }
  }
  return disagreement;
}

// Whether the strokes of the tall letters could be those of the font at all.
bool strokes_may_fit(const WORD_IN_PRINT& word, const FONTSTAT& font) {
  const f64 least_height = 0.8 * fontstat_rounded_heights(font).x;
  f64 sum = 0;
  i32 letters = 0;
  for (const WORD_LETTER& one : word.heights.letters()) {
    if (one.clump->box.height() < least_height) continue;
    const INK ink(*one.clump);
    sum += ink.area / ink.length;
    ++letters;
  }
  const FONT_MEASURE& known = font.stroke_width;
  const f64 width = letters > 0 ? sum / letters : 0;
  if (known.count >= 3 && letters >= 2 && std::abs(known.mean - width) > 3 * static_cast<f64>(known.sd)) return false;
  const f64 ratio = width > 0 && known.mean > 0 ? std::max(known.mean / width, width / known.mean) : 0;
  const f64 blur = word.region.joininess + word.region.noisiness;
  return !(letters >= 3 && ((known.count >= 21 && ratio > blur + 1.3) || (known.count >= 51 && ratio > blur + 1.2)));
}

// Disagreement of all letters, and whether it is one-sided.
struct VERDICT {
  i32 misfit = 0;
  bool one_sided = false;
};
VERDICT judge(const WORD_IN_PRINT& word, const FONT_RECORD& font) {
  const BOLDNESS_VOTES votes = fontmgr_class_boldness_votes(word, font);
  i32 misfit = votes.disagree - votes.agree;
  const bool know_little =
      votes.disagree + votes.agree + votes.neutral < votes.no_data || std::abs(misfit) < votes.neutral + votes.no_data;
  if (know_little) misfit += stroke_width_votes(word, font.font);
  return {misfit, (votes.disagree == 0) != (votes.agree == 0)};
}

}  // namespace

BOLDNESS_VOTES fontmgr_class_boldness_votes(const WORD_IN_PRINT& word, const FONT_RECORD& record) {
  constexpr f64 CLOSE_ENOUGH = 6;  // pixels of ink
  BOLDNESS_VOTES votes{.drift = word.drift};
  const TEXT_HEIGHTS heights = fontstat_rounded_heights(record.font);
  f64 drift = 0;
  for (const WORD_LETTER& one : word.heights.letters()) {
    i32 confidence = 0;
    if (is_doubtful(word, one, heights, confidence) || !ChrUIsAlNum(one.code)) {
      ++votes.neutral;
      continue;
    }
    const i32 dense = LangPackClassOf(word.pack, *one.choice);
    const FONT_MEASURE known = dense >= 0 && static_cast<std::size_t>(dense) < record.class_boldness.size()
                                   ? record.class_boldness[dense]
                                   : FONT_MEASURE{};
    if (known.count == 0) {
      ++votes.no_data;
      continue;
    }
    const f64 sd = std::max(known.sd, 1.0f);
    const f64 inside = known.count > 1 ? std::sqrt((known.count - 1.0) / known.count) * sd : 1.0;
    const INK ink(*one.clump);
    const f64 boldness = ink.area + ink.length * word.drift, distance = std::abs(known.mean - boldness);
    const i32 weight = vote_weight(known.count, confidence);
    const auto alike = [&](f64 ratio) { return approximately_equal_double(boldness, known.mean, ratio); };
    if (distance > CLOSE_ENOUGH && distance > 2 * inside && !alike(MEDIUM)) {
      votes.disagree += weight;
    } else if (!alike(STRICT) && distance >= 2 * inside) {
      votes.neutral += weight;
    } else {
      votes.agree += weight;
      drift += weight * (known.mean - ink.area) / std::max(ink.length, 32.0);
    }
  }
  if (votes.agree >= 1) votes.drift = static_cast<f32>(drift / votes.agree);
  return votes;
}

i32 fontmgr_word_font_score(const WORD_IN_PRINT& word, const FONT_RECORD& font) {
  const VERDICT verdict = judge(word, font);
  if (verdict.misfit <= 0 && !strokes_may_fit(word, font.font)) return 2;
  return verdict.one_sided ? 2 * verdict.misfit : verdict.misfit;
}

bool fontmgr_italic_conflict(const WORD_IN_PRINT& word, const FONTSTAT& font) {
  return (word.italic > 0 && font.italic_vote < 0) || (word.italic < 0 && font.italic_vote > 0);
}

bool fontmgr_mark_conflict(const WORD_IN_PRINT& word, const FONTSTAT& font) {
  return word.is_letter_like ? font.mark_vote < 0 : font.mark_vote > 0;
}

bool fontmgr_serif_uniform(const WORD_IN_PRINT& word, const FONTSTAT& font) {
  const SERIF_COUNTS counts = word_serif_counts(word.alternative, word.region);
  if (counts.unmarked > 0) return false;
  return (counts.serif > 0 && counts.sans == 0 && font.serif_vote > 0) ||
         (counts.sans > 0 && counts.serif == 0 && font.serif_vote < 0);
}

FONT_RECORD* fontmgr_best_font_in_list(const WORD_IN_PRINT& word, const FONT_LIST& fonts) {
  FONT_RECORD* best = nullptr;
  i32 best_score = 0;
  for (const std::unique_ptr<FONT_RECORD>& record : fonts) {
    const FONTSTAT& font = record->font;
    const bool leans_alike = word.italic == 0 || (word.italic > 0 ? font.italic_vote > 0 : font.italic_vote < 0);
    if (!leans_alike || fontmgr_mark_conflict(word, font) ||
        !fontmgr_word_fits_font_stats(word.heights, word.measured, font) || !strokes_may_fit(word, font))
      continue;
    const VERDICT verdict = judge(word, *record);
    const i32 score = -(verdict.one_sided ? 2 * verdict.misfit : verdict.misfit);
    if (score > best_score) best = record.get(), best_score = score;
  }
  return best;
}

FONT_RECORD* fontmgr_best_font_in_table(const WORD_IN_PRINT& word, i32 threshold, i32 italic_hint,
                                        const FONT_LIST& fonts) {
  FONT_RECORD* best = nullptr;
  i32 best_score = threshold;
  for (const std::unique_ptr<FONT_RECORD>& record : fonts) {
    const FONTSTAT& font = record->font;
    const bool leans_against_hint =
        (italic_hint > 0 && font.italic_vote < 0) || (italic_hint < 0 && font.italic_vote > 0);
    if (leans_against_hint || fontmgr_italic_conflict(word, font) || fontmgr_mark_conflict(word, font) ||
        !fontmgr_serif_uniform(word, font) || !fontmgr_word_fits_font_stats(word.heights, word.measured, font))
      continue;
    const i32 score = -fontmgr_word_font_score(word, *record);
    if (score > best_score) best = record.get(), best_score = score;
  }
  return best;
}

}  // namespace zenk
