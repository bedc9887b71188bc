#include "Engine/words/fonts/gap_statistics.h"

#include <algorithm>
#include <cmath>

#include "Core/ocrclass/letters/clump_measures.h"
#include "Core/ocrclass/records/candidate.h"
#include "Core/ocrclass/records/clump.h"
#include "Core/ocrclass/records/engine_state.h"
#include "Core/ocrclass/records/letter.h"
#include "Core/ocrclass/records/text_line.h"
#include "Engine/classifiers/pack/gap_scores.h"
#include "Engine/classifiers/pack/language_pack.h"
#include "host/text/characters.h"

namespace zenk {

namespace {

using REGIONS = std::span<POLY_REGN* const>;

constexpr f64 PITCH_TOLERANCE = 0.109375, FULL_PITCH = 1.125;

struct GAP {
  f32 mean = 0, sd = 0;
  i32 count = 0;
  FONT_MEASURE as_measure() const { return {.mean = mean, .count = count, .sd = sd}; }
};

// The samples within `reach` of the middle one; where they lean to one side, of that side's quarter.
f64 robust_centre(const HISTOGRAM& gaps) {
  const f64 median = gaps.median(), mean = gaps.mean();
  return median < mean - 1 ? gaps.fractile(0.25) : median > mean + 1 ? gaps.fractile(0.75) : median;
}
GAP gaps_within(const HISTOGRAM& gaps, f64 centre, f64 reach) {
  const i32 from = static_cast<i32>(std::ceil(centre - reach)), to = static_cast<i32>(std::floor(centre + reach));
  return {static_cast<f32>(gaps.mean(from, to)), static_cast<f32>(gaps.sd(from, to)), gaps.count(from, to)};
}

GAP letter_gap_of(const HISTOGRAM& gaps, f32 unit) {
  constexpr f32 OF_UNIT = 2.5f, LEAST_SD = 0.5f;
  const i32 n = gaps.total_count();
  GAP gap{unit / OF_UNIT, LEAST_SD, 0};
  if (n >= 3)
    gap = gaps_within(gaps, robust_centre(gaps), unit / OF_UNIT);
  else if (n > 0)
    gap = {static_cast<f32>(gaps.mean()), static_cast<f32>(gaps.sd()), n};
  gap.sd = std::max(gap.sd, LEAST_SD);
  return gap;
}

GAP word_gap_of(const HISTOGRAM& gaps, const FONTSTAT& font) {
  constexpr f64 REACH = 0.25;
  const i32 n = gaps.total_count();
  GAP gap{font.letter_gap + font.gap_unit, 1.0f, 0};
  if (n >= 3) {
    const f64 centre = robust_centre(gaps);
    const GAP found = gaps_within(gaps, centre, centre * REACH);
    gap = {found.count > 0 ? found.mean : gap.mean, found.sd, found.count};
  } else if (n > 0) {
    gap = {static_cast<f32>(gaps.mean()), static_cast<f32>(gaps.sd()), n};
  }
  gap.sd = std::max(gap.sd, 1.0f);
  return gap;
}

void set_gap_ranges(FONT_RECORD& font) {
  font.gaps.letter.set_min_max(-font.max_width, font.max_inner_gap + font.max_width);
  font.gaps.digit_pitch.set_min_max(0, 2 * font.max_width);
}

// After the letters of the page: gap between letters, digits' pitch, and what counts as a gap between words.
void settle_letter_gaps(FONT_RECORD& record) {
  FONTSTAT& font = record.font;
  GAP_SAMPLES& gaps = record.gaps;
  const GAP letter = letter_gap_of(gaps.letter, font.gap_unit);
  font.letter_gap = letter.mean, font.letter_gap_sd = letter.sd, font.letter_gap_count = letter.count;
  const f64 pitch = gaps.digit_pitch.total_count() > 0 ? gaps.digit_pitch.median() : 0;
  const GAP digits = gaps_within(gaps.digit_pitch, pitch, pitch * PITCH_TOLERANCE);
  font.digit_pitch = digits.mean, font.digit_pitch_count = digits.count;
  gaps.word_low = font.letter_gap + font.letter_gap_sd + 0.25f * font.gap_unit;
  gaps.word_high = std::max(font.letter_gap + 2 * font.letter_gap_sd + 1.25f * font.gap_unit, 3 * font.letter_gap);
  const i32 low = static_cast<i32>(gaps.word_low), high = static_cast<i32>(gaps.word_high + 1);
  gaps.word.set_min_max(low, high);
  gaps.word_same.set_min_max(low, high);
  gaps.digit_gap.set_min_max(0, high);
  gaps.digit_step.set_min_max(static_cast<i32>(font.digit_pitch), static_cast<i32>(2 * font.digit_pitch));
}

void settle_digit_gaps(FONT_RECORD& record) {
  const auto settled = [](const HISTOGRAM& gaps) {
    const f64 centre = gaps.total_count() > 0 ? gaps.median() : 0;
    return gaps_within(gaps, centre, centre * PITCH_TOLERANCE);
  };
  const GAP gap = settled(record.gaps.digit_gap), step = settled(record.gaps.digit_step);
  record.font.digit_gap = gap.mean, record.font.digit_gap_count = gap.count;
  record.font.digit_step = step.mean, record.font.digit_step_count = step.count;
}

void settle_word_gaps(FONT_RECORD& record) {
  FONTSTAT& font = record.font;
  const GAP word = word_gap_of(record.gaps.word, font);
  font.word_gap = word.mean, font.word_gap_sd = word.sd, font.word_gap_count = word.count;
}

FONT_SAMPLE* sample_of(LINE_REC& line, i32 font) {
  for (FONT_SAMPLE& sample : line.stat_entries)
    if (sample.font == static_cast<u32>(font)) return &sample;
  return nullptr;
}

bool is_symbol_word(const std::vector<WORD_LETTER>& letters) {
  return letters.size() <= 3 &&
         std::none_of(letters.begin(), letters.end(), [](const WORD_LETTER& one) { return ChrUIsAlNum(one.code); });
}

class GAP_GATHERING {
 public:
  GAP_GATHERING(REGIONS regions, const LangPack& pack, FONT_LIST& fonts)
      : regions_(regions), pack_(pack), fonts_(fonts) {}

  void run() {
    constexpr f32 OF_E = 0.75f, E_OF_X = 0.75f;
    const std::array<u16, 1> e{'e'};
    const i32 class_of_e = lp_class_of_codes(pack_, e);
    for (const std::unique_ptr<FONT_RECORD>& font : fonts_) {
      set_gap_ranges(*font);
      const std::vector<FONT_MEASURE>& widths = font->font.class_width;
      const f32 width =
          class_of_e >= 0 && static_cast<std::size_t>(class_of_e) < widths.size() ? widths[class_of_e].mean : 0.0f;
      font->font.gap_unit = OF_E * (width > 0 ? width : E_OF_X * font->font.x_height.mean);
    }
    // The page first, then line by line against it.
    letter_walk(false);
    for (const std::unique_ptr<FONT_RECORD>& font : fonts_) settle_letter_gaps(*font);
    word_walk(false);
    for (const std::unique_ptr<FONT_RECORD>& font : fonts_) {
      settle_word_gaps(*font);
      set_gap_ranges(*font);
      const i32 low = font->gaps.word.lo(), high = font->gaps.word.hi();
      font->gaps.word.set_min_max(low, high);
    }
    letter_walk(true);
    for (const std::unique_ptr<FONT_RECORD>& font : fonts_) settle_digit_gaps(*font);
    word_walk(true);
  }

 private:
  FONT_RECORD* font_of(const WORD_REC& word) const {
    return word.word_value > 0 ? fonts_[static_cast<std::size_t>(word.word_value) - 1].get() : nullptr;
  }

  void letter_walk(bool by_line) {
    for (POLY_REGN* region : regions_) {
      if (engine_state().cancelled()) return;
      LINE_REC* line = nullptr;
      for (WORD_REC* word : region->words) {
        FONT_RECORD* font = font_of(*word);
        if (!font) continue;
        if (by_line && line && word->line != line) close_letters(*line);
        line = word->line;
        const std::vector<WORD_LETTER> letters = word_letters(*word, *region);
        letter_gaps(*font, letters, *region, by_line);
        if (by_line) separator_votes(*font, letters, *region);
      }
      if (by_line && line) close_letters(*line);
    }
  }

  // --- Between letters ---

  f64 gap_between(const FONTSTAT& font, CLUMP& left, CLUMP& right) const {
    return font.italic_vote > 0 ? clump_gap(left, right, fontstat_slant_pair(&font)) : right.box.x0 - left.box.x1;
  }

  void letter_gaps(FONT_RECORD& record, const std::vector<WORD_LETTER>& letters, const POLY_REGN& region, bool votes) {
    FONTSTAT& font = record.font;
    for (std::size_t i = 1; i < letters.size(); ++i) {
      const WORD_LETTER &a = letters[i - 1], &b = letters[i];
      if (clump_test_flags(*a.clump, CLUMP::ROW_RUN_SURE) || clump_test_flags(*b.clump, CLUMP::ROW_RUN_SURE) ||
          (ChrUIsPunct(a.code) && ChrUIsPunct(b.code)))
        continue;
      const f64 gap = gap_between(font, *a.clump, *b.clump);
      const bool digits = ChrUIsDigit(a.code) && ChrUIsDigit(b.code);
      if (!digits) {
        if (a.code == '1' || b.code == '1') continue;
        const f64 plain = font.mark_vote < 1 ? gap_class_pair(pack_, static_cast<f32>(gap), font.gap_unit,
                                                              font.italic_vote > 0, *a.choice, *b.choice, false)
                                             : gap;
        record.gaps.letter.add(static_cast<i32>(std::floor(plain + 0.5)));
      } else {
        const CENTRE_DISTANCE distance =
            letter_centre_distance(*a.letter, *a.choice, *b.letter, *b.choice, region.clumps);
        if (votes)
          pitch_vote(record, a, b, distance, gap);
        else
          record.gaps.digit_pitch.add(static_cast<i32>(std::lround(distance.strokes)));
      }
    }
  }

  static bool stand_apart(const FONTSTAT& font, const WORD_LETTER& a, const WORD_LETTER& b,
                          const CENTRE_DISTANCE& distance) {
    const f64 pitch = font.digit_pitch;
    return distance.strokes > FULL_PITCH * pitch && distance.boxes > FULL_PITCH * pitch &&
           a.letter->box.width() <= pitch && b.letter->box.width() <= pitch;
  }
  static void add_digit_gap(FONT_RECORD& record, f64 gap, const CENTRE_DISTANCE& distance) {
    record.gaps.digit_gap.add(static_cast<i32>(gap));
    record.gaps.digit_step.add(static_cast<i32>(std::lround(distance.strokes)));
  }

  // Whether the font's figures stand in cells of one width.
  void pitch_vote(FONT_RECORD& record, const WORD_LETTER& a, const WORD_LETTER& b, const CENTRE_DISTANCE& distance,
                  f64 gap) {
    constexpr i32 STRONG = 20;
    constexpr f64 NARROW = 0.5;
    FONTSTAT& font = record.font;
    if (font.digit_pitch_count <= 0) return;
    if (stand_apart(font, a, b, distance) && gap >= record.gaps.word_low) return add_digit_gap(record, gap, distance);
    const f64 pitch = font.digit_pitch, high = (1 + PITCH_TOLERANCE) * pitch, low = (1 - PITCH_TOLERANCE) * pitch;
    const i32 width = a.letter->box.width();
    const bool against = width - 1 > high || (a.code != '1' && width < NARROW * pitch) ||
                         (distance.strokes < low && distance.boxes < low);
    if (against)
      font.digit_pair_vote -= a.code == '1' ? 1 : STRONG;
    else if (distance.strokes <= high || distance.boxes <= high)
      font.digit_pair_vote += a.code == '1' || b.code == '1' ? STRONG : 1;
  }

  // Whether figures keep their cells around a comma, hyphen or point between them.
  void separator_votes(FONT_RECORD& record, const std::vector<WORD_LETTER>& letters, const POLY_REGN& region) {
    constexpr i32 STRONG = 20;
    FONTSTAT& font = record.font;
    const f64 pitch = font.digit_pitch;
    if (font.digit_pitch_count <= 0 || !(pitch > 0)) return;
    for (std::size_t i = 2; i < letters.size(); ++i) {
      const WORD_LETTER &a = letters[i - 2], &mark = letters[i - 1], &b = letters[i];
      const bool is_separator = mark.code == ',' || mark.code == '-' || mark.code == '.';
      if (!is_separator || !ChrUIsDigit(a.code) || !ChrUIsDigit(b.code) || a.letter->box.width() > pitch ||
          b.letter->box.width() > pitch)
        continue;
      const CENTRE_DISTANCE distance =
          letter_centre_distance(*a.letter, *a.choice, *b.letter, *b.choice, region.clumps);
      const f64 nearer = std::min(distance.strokes, distance.boxes),
                farther = std::max(distance.strokes, distance.boxes);
      if (farther < 1.875 * pitch || (nearer > 2.125 * pitch && farther < 2.875 * pitch)) {
        if (mark.code != '-') font.digit_punct_vote -= STRONG;
        continue;
      }
      const f64 before =
          mark.clump->box.x0 - std::max<f64>((a.letter->box.x0 + a.letter->box.x1) / 2.0 + pitch / 2, a.letter->box.x1);
      const f64 after =
          std::min<f64>((b.letter->box.x0 + b.letter->box.x1) / 2.0 - pitch / 2, b.letter->box.x0) - mark.clump->box.x1;
      const f64 difference = std::abs(after - before), most = std::max(before, after);
      if (nearer > 2.5 * pitch && most < pitch) {
        font.digit_punct_vote -= STRONG;
        continue;
      }
      const f64 space = font.word_gap + font.letter_gap;
      if (difference > 0.5 * space && most > 0.625 * space)
        font.digit_punct_vote -= 2;
      else if (difference < 0.25 * space && most < 0.5 * space)
        font.digit_punct_vote += 2;
      else
        font.digit_punct_vote += difference <= 0.375 * space || most <= 0.5 * space ? 1 : -1;
      const bool in_column = region.alignment == POLY_REGN::SIDE_BY_SIDE && mark.code == '.';
      const f64 even = (in_column ? 0.625 : 0.375) * pitch, wide = (in_column ? 0.625 : 0.5) * pitch;
      const f64 clearly_even = (mark.code == '.' ? 0.375 : 0.25) * pitch;
      if (difference > even && most > wide)
        font.digit_punct_vote -= 2;
      else if (difference < clearly_even)
        font.digit_punct_vote += most < 0.5 * pitch ? 2 : 1;
      else if (most < even)
        font.digit_punct_vote += 2;
    }
  }

  void close_letters(LINE_REC& line) {
    constexpr i32 ENOUGH = 2;
    for (const std::unique_ptr<FONT_RECORD>& record : fonts_) {
      HISTOGRAM& gaps = record->gaps.letter;
      if (gaps.total_count() == 0) continue;
      const FONTSTAT& font = record->font;
      const GAP own = letter_gap_of(gaps, font.gap_unit);
      const GAP all{font.letter_gap, font.letter_gap_sd, font.letter_gap_count};
      if (own.count > ENOUGH && fontmgr_t_test_two(all.as_measure(), own.as_measure(), 0.5f) < 0)
        line.stat_entries.push_back({.font = static_cast<u32>(record->index),
                                     .first_gap = font.word_gap + own.mean - font.letter_gap,
                                     .second_gap = font.word_gap_sd,
                                     .count = static_cast<u32>(std::max(font.word_gap_count, 0)),
                                     .mean = own.mean,
                                     .deviation = font.letter_gap_sd,
                                     .samples = static_cast<u32>(own.count)});
      gaps.set_min_max(gaps.lo(), gaps.hi());
    }
  }

  // --- Between words ---

  void word_walk(bool by_line) {
    for (POLY_REGN* region : regions_) {
      if (engine_state().cancelled()) return;
      LINE_REC* line = nullptr;
      const WORD_REC* before = nullptr;
      std::vector<WORD_LETTER> letters_before;
      for (WORD_REC* word : region->words) {
        if (line && word->line != line) close_words(*line, by_line);
        if (!word->first_clump) break;
        std::vector<WORD_LETTER> letters = word_letters(*word, *region);
        if (before && before->line == word->line) {
          FONT_RECORD *a = font_of(*before), *b = font_of(*word);
          const bool same = a == b;
          if (a) word_gap(*a, *before, letters_before, *word, letters, same, *region);
          if (b && !same) word_gap(*b, *before, letters_before, *word, letters, false, *region);
        }
        line = word->line;
        before = word;
        letters_before = std::move(letters);
      }
    }
  }

  void word_gap(FONT_RECORD& record, const WORD_REC& left, const std::vector<WORD_LETTER>& a, const WORD_REC& right,
                const std::vector<WORD_LETTER>& b, bool same_font, const POLY_REGN& region) {
    constexpr i32 FOR_SAME = 10;
    const auto is_excluded = [](const WORD_REC& word) {
      return word.alternatives.front() && word_alt_test_flag(*word.alternatives.front(), WORD_ALT::EXCLUDED);
    };
    if (is_excluded(left) || is_excluded(right) || !left.end_clump || clump_test_flags(*left.end_clump, CLUMP::TAB) ||
        is_symbol_word(a) || is_symbol_word(b))
      return;
    const WORD_LETTER &last = a.back(), &first = b.front();
    if (ChrUIsPunct(last.code) && ChrUIsPunct(first.code)) return;
    FONTSTAT& font = record.font;
    const f64 gap = gap_between(font, *last.clump, *first.clump);
    if (gap < 1) return;
    const f64 plain = font.mark_vote < 1 ? gap_class_mean(pack_, static_cast<f32>(gap), font.italic_vote > 0,
                                                          *last.choice, *first.choice)
                                         : gap;
    GAP_SAMPLES& gaps = record.gaps;
    const i32 whole = static_cast<i32>(std::lround(plain));
    if (plain >= gaps.word_low && plain <= gaps.word_high) {
      gaps.word.add(whole, same_font ? FOR_SAME : 1);
      if (same_font) gaps.word_same.add(whole);
    }
    if (font.digit_pitch_count > 0 && ChrUIsDigit(last.code) && ChrUIsDigit(first.code) && gap >= gaps.word_low &&
        gap <= gaps.word_high) {
      const CENTRE_DISTANCE distance =
          letter_centre_distance(*last.letter, *last.choice, *first.letter, *first.choice, region.clumps);
      if (stand_apart(font, last, first, distance)) add_digit_gap(record, gap, distance);
    }
  }

  void close_words(LINE_REC& line, bool by_line) {
    constexpr i32 ENOUGH = 2, WEIGHT = 10;
    for (const std::unique_ptr<FONT_RECORD>& record : fonts_) {
      GAP_SAMPLES& gaps = record->gaps;
      const FONTSTAT& font = record->font;
      if (!by_line) {
        if (gaps.word_same.total_count() > ENOUGH) {
          const GAP own = word_gap_of(gaps.word_same, font);
          if (own.count > ENOUGH) {
            gaps.spread_count += own.count - 1;
            gaps.spread_squares += static_cast<f64>(own.sd) * own.sd * (own.count - 1);
          }
        }
        gaps.word_same.set_min_max(gaps.word_same.lo(), gaps.word_same.hi());
        continue;
      }
      if (gaps.word.total_count() == 0) continue;
      GAP own = word_gap_of(gaps.word, font);
      gaps.word.set_min_max(gaps.word.lo(), gaps.word.hi());
      const FONT_MEASURE all{.mean = font.word_gap, .count = font.word_gap_count / WEIGHT, .sd = font.word_gap_sd};
      const FONT_MEASURE here{.mean = own.mean, .count = own.count / WEIGHT, .sd = own.sd};
      if (own.count <= ENOUGH || fontmgr_t_test_two(all, here, 1.0f) >= 0 || own.mean >= font.word_gap) continue;
      // What words spread by within a line says more than how lines differ.
      own.sd = gaps.spread_count > font.word_gap_count / 20 + 1
                   ? static_cast<f32>(std::sqrt(gaps.spread_squares / gaps.spread_count))
                   : font.word_gap_sd;
      if (FONT_SAMPLE* known = sample_of(line, record->index)) {
        if (own.mean - own.sd > known->mean + known->deviation && font.letter_gap > known->mean) {
          known->first_gap = own.mean;
          known->count = static_cast<u32>(own.count);
        }
      } else if (font.letter_gap + font.letter_gap_sd < own.mean - own.sd && font.letter_gap <= font.gap_unit) {
        line.stat_entries.push_back({.font = static_cast<u32>(record->index),
                                     .first_gap = own.mean,
                                     .second_gap = own.sd,
                                     .count = static_cast<u32>(own.count),
                                     .mean = font.letter_gap,
                                     .deviation = font.letter_gap_sd,
                                     .samples = static_cast<u32>(std::max(font.letter_gap_count, 0))});
      }
    }
  }

  REGIONS regions_;
  const LangPack& pack_;
  FONT_LIST& fonts_;
};

}  // namespace

void fontmgr_gap_statistics(REGIONS regions, const LangPack& pack, FONT_LIST& fonts) {
  GAP_GATHERING(regions, pack, fonts).run();
}

}  // namespace zenk
