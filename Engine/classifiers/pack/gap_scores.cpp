/*
 * Estimates where the gap between two neighbouring letters stops being letter spacing and becomes
 * a word space. gap_score takes the mean gaps and spreads of a font, prefers what the line itself
 * has measured, shifts them for a fixed gap or a digit pitch, evens out the spreads and then sets
 * the threshold between the two means. The pack's class models supply the correction for the pair,
 * as a line of slope times scale plus offset. The same models serve to guess the width of a
 * character from similar ones. A digit pitch is handed out by lp_digit_pitch once the run of
 * digits has been checked against it.
 */
#include "Engine/classifiers/pack/gap_scores.h"

#include <algorithm>
#include <array>
#include <cmath>

#include "Core/ocrclass/characters/font_statistics.h"
#include "Core/ocrclass/letters/clump_measures.h"
#include "Core/ocrclass/letters/letter_operations.h"
#include "Core/ocrclass/records/clump.h"
#include "Core/ocrclass/records/region.h"
#include "Core/ocrclass/records/text_line.h"
#include "Engine/classifiers/pack/combined_candidates.h"
#include "host/text/characters.h"

namespace zenk {

namespace {

// The values index pack.class_models, so their order must match the order of the sets in the pack.
enum MODEL_SET : std::size_t { WIDTHS, ITALIC_WIDTHS, GAPS, ITALIC_GAPS };

// Looks at the first code only, so a candidate of several codes that begins with a digit counts as
// one.
bool is_digit(const CHOICE& choice) { return ChrUIsDigit(choice_code(choice, 0)); }

// Classes without a model have that of the first one. Null for a pack without models.
const LP_CLASS_MODEL* model_of(const LangPack& pack, std::size_t set, const CHOICE& choice) {
  const std::vector<LP_CLASS_MODEL>& models = pack.class_models[set];
  if (models.empty()) return nullptr;
  // A negative class turns into a huge number by this cast, so that the bounds check below sends
  // it to the first model too.
  const std::size_t own = static_cast<std::size_t>(LangPackClassOf(pack, choice));
  return &models[own < models.size() ? own : 0];
}

const LP_PAIR_TERM* pair_term(const LP_CLASS_MODEL& left, i32 right_class) {
  const auto term = std::ranges::find(left.terms, right_class, &LP_PAIR_TERM::other);
  return term == left.terms.end() ? nullptr : &*term;
}

struct GAP_MODELS {
  const LP_CLASS_MODEL *left = nullptr, *right = nullptr;
  const LP_PAIR_TERM* pair = nullptr;
};
GAP_MODELS gap_models(const LangPack& pack, bool italic, const CHOICE& left, const CHOICE& right) {
  const std::size_t set = italic ? ITALIC_GAPS : GAPS;
  // Both sides use the same set, and model_of gives null only when that set is empty. Left and
  // right are therefore null together, and callers need to test the left one only.
  GAP_MODELS models{model_of(pack, set, left), model_of(pack, set, right)};
  if (models.left) models.pair = pair_term(*models.left, LangPackClassOf(pack, right));
  return models;
}

// --- Gaps of a font ---

struct FONT_GAPS {
  f32 space = 0, space_spread = 0, letter = 0, letter_spread = 0;
};
FONT_GAPS gaps_of(const FONTSTAT& font) {
  return {font.word_gap, font.word_gap_sd, font.letter_gap, font.letter_gap_sd};
}
// The line's own sample of the font, or null.
const FONT_SAMPLE* sample_of(const WORD_ALT& word, i32 font) {
  const LINE_REC* line = word.first_word ? word.first_word->line : nullptr;
  if (!line) return nullptr;
  const auto sample = std::ranges::find(line->stat_entries, static_cast<u32>(font), &FONT_SAMPLE::font);
  return sample == line->stat_entries.end() ? nullptr : &*sample;
}
FONT_GAPS gaps_of(const FONT_SAMPLE& sample) {
  // The order is that of FONT_GAPS: first_gap and second_gap become mean and spread of the space,
  // mean and deviation those of the gap between letters.
  return {sample.first_gap, sample.second_gap, sample.mean, sample.deviation};
}

struct PAIR_FONT {
  i32 font = 0;  // 0 none
  bool italic = false;
};
PAIR_FONT lp_pair_font(const WORD_ALT& left, const WORD_ALT& right) {
  // The left word's font wins, and the right one's is taken only when the left has none. Italic in
  // either word is enough for the pair to count as italic.
  return {left.font_index ? left.font_index : right.font_index,
          word_alt_test_flag(left, WORD_ALT::ITALIC) || word_alt_test_flag(right, WORD_ALT::ITALIC)};
}

// Where two fonts meet, the one with the narrower spaces counts; what the line has measured counts before the page.
FONT_GAPS gaps_between(const FONTSTAT_TABLE& fonts, i32 font, const WORD_ALT& right) {
  // The font must have statistics, as the result is dereferenced at once; gap_score has tested
  // this before it calls.
  FONT_GAPS gaps = gaps_of(*fontstat_get(fonts, font));
  const FONTSTAT* other = right.font_index != font ? fontstat_get(fonts, right.font_index) : nullptr;
  const bool has_second = other && other->word_gap < gaps.space;
  if (has_second) gaps = gaps_of(*other);
  const FONT_SAMPLE* first_sample = sample_of(right, font);
  // With one font in play the line's sample replaces the page's values even if it is wider; once a
  // second font has taken over, it must be narrower. With spaces of 12 and 9 on the page, a sample
  // of 10 for the first font changes nothing, and one of 8 for the second then wins.
  if (first_sample && (!has_second || first_sample->first_gap < gaps.space)) gaps = gaps_of(*first_sample);
  const FONT_SAMPLE* second_sample = has_second ? sample_of(right, right.font_index) : nullptr;
  if (second_sample && second_sample->first_gap < gaps.space) gaps = gaps_of(*second_sample);
  return gaps;
}

// --- Single pairs ---

// By how much the digit leaves its place free on the side of the gap. A '1' is centred on its stroke.
f32 free_place_of_digit(const GAP_SIDE& side, bool is_left, f32 pitch) {
  if (side.choice.count != 1 || !is_digit(side.choice)) return 0;
  const I2BOX& box = side.letter.box;
  f32 half_width = static_cast<f32>(box.width()) / 2;
  if (is_single(side.choice, '1') && side.letter.first_clump) {
    const f32 stroke = static_cast<f32>(clump_mean_x(*side.letter.first_clump));
    half_width = is_left ? static_cast<f32>(box.x1) - stroke : stroke - static_cast<f32>(box.x0);
  }
  // Half the pitch less the half of the digit that faces the gap: at a pitch of 20 a digit 14 wide
  // leaves 3. A digit wider than its place gives 0, never a negative amount.
  return std::max(pitch / 2 - half_width, 0.0f);
}

// The tail of a "j" reaches below the letter before it, in italic type also that of an "f": their stem counts.
bool has_tail(u16 code, const LETTER_REC& letter) {
  constexpr i32 PART = 8;  // of the letter's height
  if (!letter.first_clump) return false;
  return code == 'J' || code == 'j' ||
         (code == 'f' && PART * (letter.box.y1 - letter.first_clump->baseline) > letter.box.height());
}
// Tells how far the tail sticks out to the left of the part above the baseline. Needs a first
// clump, which has_tail guarantees by answering false without one.
f32 stem_offset(const LETTER_REC& letter, const POLY_REGN& region) {
  I2BOX stem;
  letter_box_in_yrange(letter, letter.box.y0, letter.first_clump->baseline, region.clumps, stem);
  return stem.x0 <= stem.x1 ? static_cast<f32>(stem.x0 - letter.box.x0) : 0;
}

f32 usual_pair_gap(const LangPack& pack, const GAP_SIDE& left, const GAP_SIDE& right, const POLY_REGN& region,
                   f32 space, bool italic, bool has_pitch) {
  constexpr u16 BULLET = 8226;
  if (choice_code(left.choice, 0) == BULLET) return 0;
  // Asked about a gap of 0, gap_class_pair returns the bare correction with its sign turned: a
  // scale of 16, slope 0.1 and offset 1 give -2.6.
  const f32 gap =
      !word_alt_test_flag(left.word, WORD_ALT::ITALIC) && has_tail(choice_code(right.choice, 0), right.letter)
          ? stem_offset(right.letter, region)
          : gap_class_pair(pack, 0, space, italic, left.choice, right.choice, has_pitch);
  // No correction may exceed a whole space. The absolute values keep the lower bound below the
  // upper one, which std::clamp requires, even if a shifted space mean is negative.
  return std::clamp(gap, -std::abs(space), std::abs(space));
}

// --- The limit between letters and words ---

void widen_spreads(GAP_SCORE& score, bool letters) {
  constexpr f64 MOST_SPREADS_APART = 6, MOST_BETWEEN_LETTERS = 4, MOST_UNEQUAL = 4;
  f64 letter = std::max<f64>(score.letter_spread, 0.5);
  f64 space = std::max({f64{score.space_spread}, 1.0, score.space_mean * 0.0625, letter});
  const f64 apart = letters ? MOST_BETWEEN_LETTERS : MOST_SPREADS_APART;
  const f64 distance = f64{score.space_mean} - score.letter_mean;
  // Means that lie very far apart for their spreads get a wider space spread, until the distance
  // is `apart` times the sum of both. Means of 2 and 20 with spreads 0.5 and 1.25 are more than 6
  // sums apart, so the space spread becomes 18 / 6 - 0.5 = 2.5.
  if (distance / (space + letter) > apart) space = distance / apart - letter;
  score.letter_spread = static_cast<f32>(letter);
  // The cap comes last and can also cut a spread that the font has measured: with a letter spread
  // of 0.5 no space spread stays above 2.
  score.space_spread = static_cast<f32>(std::min(space, MOST_UNEQUAL * letter));
}

// Where both gaps are equally many spreads away.
f64 gap_between_means(const GAP_SCORE& score) {
  const f64 ml = score.letter_mean, sl = score.letter_spread, ms = score.space_mean, ss = score.space_spread;
  const f64 squares = sl * sl - ss * ss;
  // Nearly equal spreads would make the division below blow up; the middle is then the right
  // answer anyway.
  if (std::abs(squares) <= 0.001) return (ms + ml) / 2;
  const f64 base = sl * sl * ms - ss * ss * ml, side = sl * ss * (ms - ml);
  // Of the two solutions the one between the means counts. Means 2 and 20 with spreads 0.5 and 2
  // give -4 and 5.6, and 5.6 is 7.2 spreads from either mean. If the space mean is below the
  // letter mean neither fits, and the middle is taken.
  for (const f64 place : {(base + side) / squares, (base - side) / squares})
    if (place >= ml && place <= ms) return place;
  return (ms + ml) / 2;
}

// --- Runs of digits ---

constexpr f32 PITCH_TOLERANCE = 0.109375f;

struct READ_LETTER {
  const LETTER_REC* letter = nullptr;
  const CHOICE* choice = nullptr;
  const WORD_ALT* word = nullptr;
};

// The letters of the chosen words, one after the other.
class READ_LETTERS {
 public:
  READ_LETTERS(const POLY_REGN& region, int word, int letter) : words_(region.chosen_words), word_(word), at_(letter) {}

  // Continues where the last call stopped, passing over words without a reading and entries
  // without letter or candidate. A null letter marks the end, also for a start index outside the
  // list.
  READ_LETTER next() {
    for (; word_ >= 0 && word_ < std::ssize(words_); ++word_, at_ = 0) {
      const auto& [word, reading] = words_[word_];
      if (!reading) continue;
      while (at_ >= 0 && at_ < word_choice_count(*reading)) {
        const WORD_ENTRY& entry = reading->entries[at_++];
        if (entry.letter && entry.choice) return {entry.letter, entry.choice, word};
      }
    }
    return {};
  }

 private:
  const std::vector<REGION_WORD>& words_;
  int word_, at_;
};

const LINE_REC* line_of(const WORD_ALT& word) { return word.first_word ? word.first_word->line : nullptr; }

// Whether the digits from there on, up to the next letter, fit a pitch.
bool lp_pitch_consistent(const POLY_REGN& region, int word_index, int letter_index, f32 pitch) {
  constexpr f32 NARROWEST = 0.5f, TOO_NEAR = 1.125f;
  if (!(pitch > 0)) return false;
  READ_LETTERS letters(region, word_index, letter_index);
  for (READ_LETTER at = letters.next(), next; at.letter; at = next) {
    next = letters.next();
    // The run ends before a letter, or where the next word is on another line or in another font.
    // Other characters, such as a point between digits, do not end it.
    const bool ends = !next.letter || ChrUIsAlpha(choice_code(*next.choice, 0)) ||
                      (next.word != at.word &&
                       (line_of(*next.word) != line_of(*at.word) || next.word->font_index != at.word->font_index));
    if (is_digit(*at.choice)) {
      const f32 width = static_cast<f32>(at.letter->box.width());
      // At a pitch of 20 a width of 23 still passes and 24 does not, as one pixel is forgiven
      // before the tolerance.
      if (width - 1 > (1 + PITCH_TOLERANCE) * pitch) return false;
      if (!is_single(*at.choice, '1') && width < pitch * NARROWEST) return false;
      if (next.letter && is_digit(*next.choice)) {
        const auto [strokes, boxes] =
            letter_centre_distance(*at.letter, *at.choice, *next.letter, *next.choice, region.clumps);
        const bool fits = std::max(strokes, boxes) >= (1 - PITCH_TOLERANCE) * pitch &&
                          std::min(strokes, boxes) <= (1 + PITCH_TOLERANCE) * pitch;
        // Only digits that stand too close refute the pitch. At a pitch of 20, distances of 15 and
        // 16 fail, while 30 and 31 pass, since there may be a space between. A distance that is
        // not positive, as at a change of line, proves nothing.
        if (!fits && strokes > 0 && strokes < TOO_NEAR * pitch && boxes < TOO_NEAR * pitch) return false;
      }
    }
    if (ends) return true;
  }
  return true;
}

}  // namespace

std::optional<GAP_SCORE> gap_score(const LangPack& pack, const GAP_SIDE& left, const GAP_SIDE& right,
                                   const POLY_REGN& region, f32 pitch, f32 fixed_gap) {
  const FONTSTAT_TABLE& fonts = page_fonts();
  auto [font, italic] = lp_pair_font(left.word, right.word);
  // Without a font in either word, the one nearest in height to the left letter's first clump
  // stands in.
  if (font == 0 && left.letter.first_clump) font = fontstat_nearest_height(fonts, *left.letter.first_clump);
  const FONTSTAT* statistics = fontstat_get(fonts, font);
  if (!statistics) return std::nullopt;

  const FONT_GAPS gaps = gaps_between(fonts, font, right.word);
  GAP_SCORE score{.space_mean = gaps.space,
                  .space_spread = gaps.space_spread,
                  .letter_mean = gaps.letter,
                  .letter_spread = gaps.letter_spread};
  if (fixed_gap > 0) {
    // The space moves by as much as the letter gap, so their distance stays: 2 and 12 with a fixed
    // gap of 5 become 5 and 15. This must come before letter_mean is overwritten.
    score.space_mean += fixed_gap - score.letter_mean;
    score.letter_mean = fixed_gap;
  }
  // Comes after the shift, because the space mean is the scale of the pair's correction and its
  // limit. What the pitch adds below is not held to that limit.
  score.pair_gap = usual_pair_gap(pack, left, right, region, score.space_mean, italic, pitch > 0);

  const bool both_digits = is_digit(left.choice) && is_digit(right.choice);
  if (pitch > 0) {
    for (const bool is_left : {true, false}) {
      const f32 free_place = free_place_of_digit(is_left ? left : right, is_left, pitch);
      if (free_place > 0) score.pair_gap += score.letter_mean / 2 + free_place;
    }
    if (both_digits)
      score.space_mean =
          std::max(std::min(score.space_mean, pitch * 0.5f + score.letter_mean), 2 * score.letter_mean + 1);
  } else if (both_digits && statistics->digit_gap_count > 0) {
    score.space_mean = statistics->digit_gap;
    score.pair_gap /= 2;
  }

  // The threshold is computed from these spreads, so they must be settled first; at least 0.5 for
  // letters also keeps them above zero.
  widen_spreads(score, ChrUIsAlpha(choice_code(left.choice, 0)) && ChrUIsAlpha(choice_code(right.choice, 0)));
  score.threshold = gap_between_means(score);
  return score;
}

i32 gap_with_slant(const LETTER_REC& left, i32 left_font, const LETTER_REC& right, i32 right_font,
                   const DLIST<CLUMP>& clumps) {
  const i32 box_gap = right.box.x0 - left.box.x1;
  if (left_font == 0 || !right.first_clump) return box_gap;
  const FONTSTAT_TABLE& fonts = page_fonts();
  if (!fontstat_is_italic(fonts, left_font) || !fontstat_is_italic(fonts, right_font)) return box_gap;
  CLUMP* last = nullptr;
  for (CLUMP* clump : LETTER_CLUMPS(left, clumps)) last = clump;
  // Where the last clump reaches beyond the letter's own box, the box gap is kept instead of
  // measuring from that clump.
  if (!last || last->box.x1 > left.box.x1) return box_gap;
  return clump_gap(*last, *right.first_clump, fontstat_slant_pair(fontstat_get(fonts, right_font)));
}

f32 gap_class_pair(const LangPack& pack, f32 gap, f32 scale, bool italic, const CHOICE& left, const CHOICE& right,
                   bool digits) {
  const GAP_MODELS models = gap_models(pack, italic, left, right);
  if (!models.left) return gap;
  const LP_SIDE_MODEL &before = models.left->right, &after = models.right->left;
  if (digits && (is_digit(left) || is_digit(right))) {
    // Digits on a pitch are placed by it and not by their shapes, so their side models are left
    // out: two digits keep the gap, and beside one digit only the other character's side counts.
    if (is_digit(left) && is_digit(right)) return gap;
    const LP_SIDE_MODEL& other = is_digit(left) ? after : before;
    return gap - (scale * other.slope + other.offset);
  }
  if (models.pair) return gap - (scale * models.pair->slope + models.pair->offset);
  const bool both_closer = before.offset < 0 && after.offset < 0;
  // Two sides that both pull closer do not add up, the stronger one counts: offsets of -2 and -3
  // give -3, where 2 and 3 would give 5.
  const f32 offset = both_closer ? std::min(before.offset, after.offset) : before.offset + after.offset;
  return gap - ((before.slope + after.slope) * scale + offset);
}

f32 gap_class_mean(const LangPack& pack, f32 gap, bool italic, const CHOICE& left, const CHOICE& right) {
  const GAP_MODELS models = gap_models(pack, italic, left, right);
  if (!models.left) return gap;
  // Solves gap = mean + mean * slope + offset for the mean: a gap of 11 with slope 0.25 and offset
  // 1 gives 8. A slope of -1 would divide by zero, so the side models are tried then.
  if (models.pair && models.pair->slope + 1 != 0) return (gap - models.pair->offset) / (models.pair->slope + 1);
  const LP_SIDE_MODEL &before = models.left->right, &after = models.right->left;
  const f32 slope = before.slope + after.slope + 1;
  return slope == 0 ? gap : (gap - (before.offset + after.offset)) / slope;
}

f32 lp_digit_pitch(const POLY_REGN& region, int word_index, int letter_index, i32 font) {
  const f32 pitch = fontstat_width_of(page_fonts(), font);
  return lp_pitch_consistent(region, word_index, letter_index, pitch) ? pitch : 0;
}

LETTER_WIDTH lp_letter_width(const LangPack& pack, const CHOICE& choice, const WORD_ALT* word) {
  if (!word) return {};
  const FONTSTAT_TABLE& fonts = page_fonts();
  const FONT_MEASURE own = fontstat_class_width_nearest(fonts, fonts.classes.find(choice_codes(choice)), *word);
  if (own.mean > 0) return {own.mean, own.sd};
  // Told by the first class of like width that the page has measured.
  const std::size_t set = fontstat_is_italic(fonts, word->font_index) ? ITALIC_WIDTHS : WIDTHS;
  const LP_CLASS_MODEL* model = model_of(pack, set, choice);
  if (!model) return {};
  for (const LP_PAIR_TERM& term : model->terms) {
    // Pack and page number their classes separately, so the class is looked up again by its codes.
    const i32 other = fonts.classes.find(choice_codes(*pack.classes.entry(term.other)));
    const FONT_MEASURE width = fontstat_class_width_any(fonts, other, *word);
    // The order of the terms decides, as the first with a measured width ends the search. A width
    // of 10 with slope 1.2 and offset 1 gives 13; the spread is passed on unscaled.
    if (width.mean > 0) return {width.mean * term.slope + term.offset, width.sd};
  }
  return {};
}

CENTRE_DISTANCE letter_centre_distance(const LETTER_REC& left, const CHOICE& left_choice, const LETTER_REC& right,
                                       const CHOICE& right_choice, const DLIST<CLUMP>& clumps) {
  const auto box_centre = [](const LETTER_REC& letter) { return (letter.box.x0 + letter.box.x1) / 2.0; };
  const auto centre = [&](const LETTER_REC& letter, const CHOICE& choice) {
    return is_single(choice, '1') ? letter_centre_x(letter, clumps) : box_centre(letter);
  };
  return {centre(right, right_choice) - centre(left, left_choice), box_centre(right) - box_centre(left)};
}

}  // namespace zenk
