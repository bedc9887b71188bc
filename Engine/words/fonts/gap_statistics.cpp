/*
 * Measures the gaps between letters, digits and words for the fonts of a page, and notes in
 * stat_entries the lines whose gaps differ from the page's. GAP_GATHERING walks the same words in
 * two passes, letters before words in both. The first gathers over the whole page; the second
 * gathers anew line by line, tests the line against the page and empties the samples when it ends.
 * The histograms and gap_samples in FONTSTAT are thus shared working space, and the order of steps
 * in run matters.
 */
#include "Engine/words/fonts/gap_statistics.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <optional>
#include <vector>

#include "Core/ocrclass/letters/clump_measures.h"
#include "Core/ocrclass/letters/letter_operations.h"
#include "Core/ocrclass/records/candidate.h"
#include "Core/ocrclass/records/clump.h"
#include "Core/ocrclass/records/engine_state.h"
#include "Core/ocrclass/records/letter.h"
#include "Core/ocrclass/records/text_line.h"
#include "Engine/analysis/split_statistics.h"
#include "Engine/classifiers/pack/gap_scores.h"
#include "Engine/classifiers/pack/language_pack.h"
#include "Engine/words/fonts/font_gaps.h"
#include "Engine/words/fonts/font_word.h"
#include "Engine/words/fonts/student_tests.h"
#include "host/text/characters.h"

namespace zenk {

namespace {

using REGIONS = std::span<POLY_REGN* const>;

constexpr f64 FULL_PITCH = 1.125;
// Counts must be greater than this, so three gaps are the fewest that speak.
constexpr i32 ENOUGH_GAPS = 2;        // of one line, to speak for it
constexpr i32 STRONG_VOTE = 20;       // for or against digits in cells
constexpr i32 SAME_FONT_WEIGHT = 10;  // of a gap between words of one font

// The whole page first; then line by line, against what the page has shown. SAMPLES: of the line alone.
enum class PASS { PAGE, LINES, SAMPLES };

struct GAP_WORD {
  const WORD_REC* word;
  const POLY_REGN* region;
  FONTSTAT* font;  // may be null
  std::vector<WORD_LETTER> letters;
};

// The gap between neighbours, along their strokes in italic type.
f64 gap_between(const FONTSTAT& font, const WORD_LETTER& left, const WORD_LETTER& right) {
  return font.italic_vote > 0 ? clump_gap(*left.clump, *right.clump, fontstat_slant_pair(&font))
                              : right.clump->box.x0 - left.clump->box.x1;
}

CENTRE_DISTANCE distance_between(const WORD_LETTER& left, const WORD_LETTER& right, const POLY_REGN& region) {
  return letter_centre_distance(*left.letter, *left.choice, *right.letter, *right.choice, region.clumps);
}

bool in_a_row(const WORD_LETTER& letter) { return clump_test_flags(*letter.clump, CLUMP::ROW_RUN_SURE); }

// --- Digits ---

bool stand_apart(const FONTSTAT& font, const WORD_LETTER& a, const WORD_LETTER& b, const CENTRE_DISTANCE& distance) {
  // Too far apart for neighbouring cells: with a pitch of 20 both distances must exceed 22.5. A
  // letter wider than the pitch does not fit a cell, so its pair is not taken.
  const f64 pitch = font.digit_pitch;
  return distance.strokes > FULL_PITCH * pitch && distance.boxes > FULL_PITCH * pitch &&
         a.letter->box.width() <= pitch && b.letter->box.width() <= pitch;
}
void add_digit_gap(FONTSTAT& font, f64 gap, const CENTRE_DISTANCE& distance) {
  font.digit_gap_hist.add(static_cast<i32>(gap));
  font.digit_step_hist.add(static_cast<i32>(std::lround(distance.strokes)));
}

// Whether the font's figures stand in cells of one width.
void vote_on_cells(FONTSTAT& font, const WORD_LETTER& a, const WORD_LETTER& b, const CENTRE_DISTANCE& distance) {
  constexpr f64 NARROW = 0.5;
  const f64 pitch = font.digit_pitch, high = (1 + PITCH_TOLERANCE) * pitch, low = (1 - PITCH_TOLERANCE) * pitch;
  const i32 width = a.letter->box.width();
  // Three signs speak against cells: a first digit wider than a cell, one under half a cell that
  // is no 1, and a pair closer than the pitch by both measures.
  const bool against =
      width - 1 > high || (a.code != '1' && width < NARROW * pitch) || (distance.strokes < low && distance.boxes < low);
  // A 1 is narrow, so figures of varying width would set it close. A pair with a 1 that keeps the
  // pitch therefore earns 20, other pairs 1; a misfit that starts with a 1 costs 1, others 20.
  // Pairs beyond `high` by both measures get no vote.
  if (against)
    font.digit_pair_vote -= a.code == '1' ? 1 : STRONG_VOTE;
  else if (distance.strokes <= high || distance.boxes <= high)
    font.digit_pair_vote += a.code == '1' || b.code == '1' ? STRONG_VOTE : 1;
}

// A digit that may stand in a cell.
std::optional<WORD_LETTER> cell_digit(CLUMP* clump, f64 pitch) {
  const std::optional<WORD_LETTER> letter = clump ? clump_letter(*clump) : std::nullopt;
  const bool is_one = letter && ChrUIsDigit(letter->code) && letter->letter->box.width() <= pitch && !in_a_row(*letter);
  return is_one ? letter : std::nullopt;
}
// The comma, hyphen or point behind a digit, over spaces within the line.
std::optional<WORD_LETTER> separator_after(const CLUMP& digit, const POLY_REGN& region) {
  CLUMP* clump = region.clumps.get_next(&digit);
  while (clump && clump_space_kind(*clump) && !clump_test_flags(*clump, CLUMP::LINE_END | CLUMP::TAB))
    clump = region.clumps.get_next(clump);
  // A space marked LINE_END or TAB stops the walk, and clump_letter gives nothing for a space, so
  // no mark is found beyond it.
  const std::optional<WORD_LETTER> mark = clump ? clump_letter(*clump) : std::nullopt;
  return mark && (mark->code == ',' || mark->code == '-' || mark->code == '.') ? mark : std::nullopt;
}

// How far a mark stands from the cells of the digits around it.
struct MARK_PLACE {
  f64 difference, most;
};
MARK_PLACE place_between(const WORD_LETTER& a, const WORD_LETTER& mark, const WORD_LETTER& b, f64 pitch,
                         const POLY_REGN& region) {
  const auto centre = [&](const WORD_LETTER& one) {
    return one.code == '1' || one.code == 'l' ? letter_centre_x(*one.letter, region.clumps)
                                              : (one.letter->box.x0 + one.letter->box.x1) / 2.0;
  };
  // Room is counted from the edge of the digit's cell, or from its box where that reaches farther.
  // With pitch 20, a digit at 0 to 16 has its cell up to 18; a mark at 20 to 23 before a digit at
  // 27 to 43 then has 2 on both sides.
  const f64 before = mark.letter->box.x0 - std::max<f64>(centre(a) + pitch / 2, a.letter->box.x1);
  const f64 after = std::min<f64>(centre(b) - pitch / 2, b.letter->box.x0) - mark.letter->box.x1;
  return {std::abs(after - before), std::max(before, after)};
}

// The vote of one mark between two digits: above 0 when it leaves them in their cells.
i32 separator_vote(const FONTSTAT& font, const WORD_LETTER& a, const WORD_LETTER& mark, const WORD_LETTER& b,
                   const POLY_REGN& region) {
  const f64 pitch = font.digit_pitch;
  const CENTRE_DISTANCE distance = distance_between(a, b, region);
  const auto [nearer, farther] = std::minmax(distance.strokes, distance.boxes);
  // A mark in a cell of its own puts the digits two pitches apart, or three with an empty cell.
  // With pitch 20, both distances under 37.5, or both between 42.5 and 57.5, are off that grid.
  if (farther < 1.875 * pitch || (nearer > 2.125 * pitch && farther < 2.875 * pitch))
    return mark.code == '-' ? 0 : -STRONG_VOTE;
  const auto [difference, most] = place_between(a, mark, b, pitch, region);
  // Digits three pitches apart leave two cells between them, 40 pixels at pitch 20. A mark 4 wide
  // in the middle has 18 on both sides and votes against; with 8 before and 28 after it stands in
  // the first cell and is judged further.
  if (nearer > 2.5 * pitch && most < pitch) return -STRONG_VOTE;

  i32 vote = 0;
  // The room is first measured by the spaces of the font. For a `space` of 16, difference 9 with
  // most 11 gives -2, difference 3 with most 7 gives +2, and difference 5 gives +1.
  const f64 space = font.word_gap + font.letter_gap;
  if (difference > 0.5 * space && most > 0.625 * space)
    vote -= 2;
  else if (difference < 0.25 * space && most < 0.5 * space)
    vote += 2;
  else
    vote += difference <= 0.375 * space || most <= 0.5 * space ? 1 : -1;

  // Then the room is measured by the pitch, with wider limits for a point where the region is
  // SIDE_BY_SIDE. For a comma at pitch 20, difference 8 with most 11 gives -2, difference 4 with
  // most 9 gives +2. The two measures together stay between -4 and 4.
  const bool in_column = region.alignment == POLY_REGN::SIDE_BY_SIDE && mark.code == '.';
  const f64 even = (in_column ? 0.625 : 0.375) * pitch, wide = (in_column ? 0.625 : 0.5) * pitch;
  const f64 clearly_even = (mark.code == '.' ? 0.375 : 0.25) * pitch;
  if (difference > even && most > wide)
    vote -= 2;
  else if (difference < clearly_even)
    vote += most < 0.5 * pitch ? 2 : 1;
  else if (most < even)
    vote += 2;
  return vote;
}

void fontmgr_digit_pitch_votes(FONTSTAT& font, const GAP_WORD& word) {
  const f64 pitch = font.digit_pitch;
  if (font.digit_pitch_count <= 0) return;
  for (const WORD_LETTER& one : word.letters) {
    if (!cell_digit(one.clump, pitch)) continue;
    const std::optional<WORD_LETTER> mark = separator_after(*one.clump, *word.region);
    // A dash is as wide as a figure in many faces, and says nothing of the space behind a comma.
    if (!mark || mark->code == '-') continue;
    // The digit must follow the mark without a space. It may belong to the next word, since the
    // region's clumps are followed here and not the word's letters.
    if (const auto next = cell_digit(word.region->clumps.get_next(mark->clump), pitch))
      font.digit_punct_vote += separator_vote(font, one, *mark, *next, *word.region);
  }
}

// --- Between letters ---

void fontmgr_letter_gaps(FONTSTAT& font, const GAP_WORD& word, const LangPack& pack, PASS pass) {
  for (std::size_t i = 1; i < word.letters.size(); ++i) {
    const WORD_LETTER &a = word.letters[i - 1], &b = word.letters[i];
    if (in_a_row(a) || in_a_row(b) || (ChrUIsPunct(a.code) && ChrUIsPunct(b.code))) continue;
    const f64 gap = gap_between(font, a, b);
    if (!ChrUIsDigit(a.code) || !ChrUIsDigit(b.code)) {
      if (a.code == '1' || b.code == '1') continue;
      const f64 plain = font.mark_vote < 1 ? gap_class_pair(pack, static_cast<f32>(gap), font.gap_unit,
                                                            font.italic_vote > 0, *a.choice, *b.choice, false)
                                           : gap;
      if (pass == PASS::SAMPLES)
        font.gap_samples.push_back(static_cast<f32>(plain));
      else
        font.letter_gap_hist.add(static_cast<i32>(std::floor(plain + 0.5)));
      continue;
    }
    const CENTRE_DISTANCE distance = distance_between(a, b, *word.region);
    // The page pass only collects distances. Once there is a pitch, a pair either stands apart and
    // gives a digit gap, or votes on whether figures keep to cells.
    if (pass == PASS::PAGE)
      font.digit_pitch_hist.add(static_cast<i32>(std::lround(distance.strokes)));
    else if (font.digit_pitch_count > 0 && stand_apart(font, a, b, distance) && gap >= font.word_gap_low)
      add_digit_gap(font, gap, distance);
    else if (font.digit_pitch_count > 0)
      vote_on_cells(font, a, b, distance);
  }
}

// Notes the fonts whose letters stand clearly tighter or wider in this line than on the page.
void fontmgr_line_letter_gap_exceptions(LINE_REC& line, FONTSTAT_TABLE& table) {
  for (const std::unique_ptr<FONTSTAT>& font : table.fonts) {
    if (!font || font->letter_gap_hist.total_count() == 0) continue;
    const FONT_MEASURE own = fontstat_letter_gap_robust(*font);
    // Emptied before the test, so that the next line starts afresh even when this one is no
    // exception.
    drop_samples(font->letter_gap_hist);
    if (own.count <= ENOUGH_GAPS || fontmgr_t_test_two(fontstat_gap_stats_b(*font), own, 0.5f) >= 0) continue;
    // The word gap is taken to shift by as much as the letter gap: with page gaps of 2 between
    // letters and 14 between words, a line at 3 gets 15.
    line.stat_entries.push_back({.font = static_cast<u32>(font->font_index),
                                 .first_gap = font->word_gap + own.mean - font->letter_gap,
                                 .second_gap = font->word_gap_sd,
                                 .count = static_cast<u32>(std::max(font->word_gap_count, 0)),
                                 .mean = own.mean,
                                 .deviation = font->letter_gap_sd,
                                 .samples = static_cast<u32>(own.count)});
  }
}

// --- Between words ---

FONT_SAMPLE* sample_of(LINE_REC& line, const FONTSTAT& font) {
  const auto sample = std::ranges::find(line.stat_entries, static_cast<u32>(font.font_index), &FONT_SAMPLE::font);
  return sample != line.stat_entries.end() ? &*sample : nullptr;
}

// A word without letters counts as a symbol as well; fontmgr_word_gaps relies on this before it
// takes the last and first letter.
bool fontmgr_word_is_symbol(const GAP_WORD& word) {
  return word.letters.size() <= 3 &&
         std::ranges::none_of(word.letters, [](const WORD_LETTER& one) { return ChrUIsAlNum(one.code); });
}
bool is_excluded(const WORD_REC& word) {
  return word.alternatives.front() && word_alt_test_flag(*word.alternatives.front(), WORD_ALT::EXCLUDED);
}

void fontmgr_word_gaps(FONTSTAT& font, const GAP_WORD& left, const GAP_WORD& right, const LangPack& pack, PASS pass) {
  if (is_excluded(*left.word) || is_excluded(*right.word) || !left.word->end_clump ||
      clump_test_flags(*left.word->end_clump, CLUMP::TAB) || fontmgr_word_is_symbol(left) ||
      fontmgr_word_is_symbol(right))
    return;
  const WORD_LETTER &last = left.letters.back(), &first = right.letters.front();
  const f64 gap = gap_between(font, last, first);
  if (gap < 1 || (ChrUIsPunct(last.code) && ChrUIsPunct(first.code))) return;
  const f64 plain = font.mark_vote < 1
                        ? gap_class_mean(pack, static_cast<f32>(gap), font.italic_vote > 0, *last.choice, *first.choice)
                        : gap;
  // Taken before the window is applied, as narrow_word_gaps looks for gaps that the page's window
  // may shut out.
  if (pass == PASS::LINES) font.gap_samples.push_back(static_cast<f32>(plain));

  // A gap between two fonts is offered to both and may be typical of neither, so it weighs less.
  const bool same_font = left.font == right.font;
  const i32 whole = static_cast<i32>(std::lround(plain)), weight = same_font ? SAME_FONT_WEIGHT : 1;
  if (plain >= font.word_gap_low && plain <= font.word_gap_high) {
    font.word_gap_hist.add(whole, weight);
    if (same_font) font.word_gap_same_hist.add(whole);
  } else if (pass == PASS::LINES && right.region->alignment == POLY_REGN::JUSTIFIED) {
    // Justified lines may be driven wide.
    const FONT_SAMPLE* line = sample_of(*right.word->line, font);
    // The line's own letter gap is used if letter_walk has noted one. With mean 2 and deviation 1,
    // gaps above 4 count though they lie outside the window.
    if (plain > (line ? line->mean : font.letter_gap) + 2 * font.letter_gap_sd) font.word_gap_hist.add(whole, weight);
  }
  if (font.digit_pitch_count > 0 && ChrUIsDigit(last.code) && ChrUIsDigit(first.code) && gap >= font.word_gap_low &&
      gap <= font.word_gap_high) {
    const CENTRE_DISTANCE distance = distance_between(last, first, *right.region);
    if (stand_apart(font, last, first, distance)) add_digit_gap(font, gap, distance);
  }
}

// How far the word gaps of one line spread says more than how lines differ.
void fontmgr_word_gap_spread(FONTSTAT_TABLE& table) {
  for (const std::unique_ptr<FONTSTAT>& font : table.fonts) {
    if (!font || font->word_gap_same_hist.total_count() == 0) continue;
    const FONT_MEASURE own = fontstat_robust_gap(*font, font->word_gap_same_hist);
    if (font->word_gap_same_hist.total_count() > ENOUGH_GAPS && own.count > ENOUGH_GAPS) {
      // Variances are pooled by their degrees of freedom: 5 gaps with sd 1 and 5 with sd 2 give a
      // count of 8 and a sum of 4 + 16 = 20, from which narrow_word_gaps draws sqrt(20 / 8) =
      // 1.58.
      font->gap_spread_count += own.count - 1;
      font->gap_spread_sumsq += static_cast<f64>(own.sd) * own.sd * (own.count - 1);
    }
    drop_samples(font->word_gap_same_hist);
  }
}

// The word gaps of the line that has just ended, when they are clearly narrower than the font's. They are the upper
// group of all its gaps, whatever the page takes for word gaps.
std::optional<FONT_MEASURE> narrow_word_gaps(FONTSTAT& font) {
  const std::optional<STAT_PAIR> split = stat_pair_best_split(font.gap_samples);
  font.gap_samples.clear();
  // Two groups have two means, hence two degrees less. Without a split this is 0, and the check
  // below returns before it reads the score.
  const i32 freedom = split ? static_cast<i32>(stat_pair_count(*split)) - 2 : 0;
  if (freedom < 1 || split->score <= t_quantile(QUANTILE::Q995, freedom)) return std::nullopt;
  FONT_MEASURE own{.mean = static_cast<f32>(split->upper.mean()),
                   .count = static_cast<i32>(split->upper.count()),
                   .sd = static_cast<f32>(split->upper.sd())};
  // A split may also fall among the letter gaps, so the upper group must lie clearly above them.
  if (own.mean <= font.letter_gap + 2 * font.letter_gap_sd) return std::nullopt;
  FONT_MEASURE page = fontstat_gap_stats_a(font), line = own;
  page.count /= SAME_FONT_WEIGHT, line.count /= SAME_FONT_WEIGHT;
  if (own.count <= ENOUGH_GAPS || own.mean >= page.mean || fontmgr_t_test_two(page, line, 1.0f) >= 0)
    return std::nullopt;
  // The few gaps of one line give a poor spread, so another replaces it: the pooled one if it
  // rests on enough gaps, more than 11 for a word_gap_count of 200, otherwise the font's
  // word_gap_sd.
  const bool know_spread = font.gap_spread_count > font.word_gap_count / 20 + 1;
  own.sd = know_spread ? static_cast<f32>(std::sqrt(font.gap_spread_sumsq / font.gap_spread_count)) : font.word_gap_sd;
  return own;
}

void fontmgr_line_word_gap_exceptions(LINE_REC& line, FONTSTAT_TABLE& table) {
  for (const std::unique_ptr<FONTSTAT>& font : table.fonts) {
    if (!font || (font->word_gap_hist.total_count() == 0 && font->gap_samples.empty())) continue;
    const std::optional<FONT_MEASURE> own = narrow_word_gaps(*font);
    drop_samples(font->word_gap_hist);
    if (!own) continue;
    // letter_walk may have noted the line with a word gap that was only inferred. If the line is
    // set tighter than the page and its words stand clear of its letters, the measured gap takes
    // that place.
    if (FONT_SAMPLE* known = sample_of(line, *font)) {
      if (own->mean - own->sd > known->mean + known->deviation && font->letter_gap > known->mean) {
        known->first_gap = own->mean;
        known->count = static_cast<u32>(own->count);
      }
    } else if (font->letter_gap + font->letter_gap_sd < own->mean - own->sd && font->letter_gap <= font->gap_unit) {
      // No letter exception was noted, so the page's letter gap goes in beside the line's own word
      // gap.
      line.stat_entries.push_back({.font = static_cast<u32>(font->font_index),
                                   .first_gap = own->mean,
                                   .second_gap = own->sd,
                                   .count = static_cast<u32>(own->count),
                                   .mean = font->letter_gap,
                                   .deviation = font->letter_gap_sd,
                                   .samples = static_cast<u32>(std::max(font->letter_gap_count, 0))});
    }
  }
}

// --- The order ---

class GAP_GATHERING {
 public:
  // Words without clumps or a line are left out, as later steps read both unchecked. The walks
  // need the words of one line to follow each other.
  GAP_GATHERING(REGIONS regions, const LangPack& pack, FONTSTAT_TABLE& table) : pack_(pack), table_(table) {
    for (const POLY_REGN* region : regions)
      for (const WORD_REC* word : region->words)
        if (word->first_clump && word->line)
          words_.push_back({word, region, fontstat_get(table, word->word_value), word_letters(*word, *region)});
  }

  void run() {
    set_units();
    for (const PASS pass : {PASS::PAGE, PASS::LINES}) {
      if (engine_state().cancelled()) return;
      letter_walk(pass);
      for_fonts(pass == PASS::PAGE ? fontstat_gap_windows : fontstat_digit_gap_stats);
      word_walk(pass);
      if (pass == PASS::LINES) return;
      // The estimate needs the page's samples; after it they must go, or they would mix with those
      // of the first line in the next pass.
      for_fonts([](FONTSTAT& font) {
        fontstat_word_gap_estimate(font);
        drop_samples(font.letter_gap_hist);
        drop_samples(font.word_gap_hist);
      });
    }
  }

 private:
  template <class F>
  void for_fonts(F visit) const {
    for (const std::unique_ptr<FONTSTAT>& font : table_.fonts)
      if (font) visit(*font);
  }

  void set_units() const {
    constexpr f32 OF_E = 0.75f, E_OF_X = 0.75f;
    const std::array<u16, 1> e{'e'};
    const std::size_t class_of_e = static_cast<std::size_t>(std::max(lp_class_of_codes(pack_, e), 0));
    for_fonts([&](FONTSTAT& font) {
      fontstat_set_gap_ranges(font);
      const f32 width = class_of_e < font.class_width.size() ? font.class_width[class_of_e].mean : 0.0f;
      // With an e 16 wide the unit is 12; where its width is unknown, an x-height of 20 gives 0.75
      // * 0.75 * 20 = 11.25.
      font.gap_unit = OF_E * (width > 0 ? width : E_OF_X * font.x_height.mean);
    });
  }

  void letter_walk(PASS pass) const {
    LINE_REC* line = nullptr;
    const auto close_line = [&] {
      if (line && pass == PASS::LINES) fontmgr_line_letter_gap_exceptions(*line, table_);
    };
    for (const GAP_WORD& word : words_) {
      if (!word.font) continue;
      // `line` still names the line that has ended, which must be closed before samples of the new
      // one come in.
      if (word.word->line != line) close_line();
      line = word.word->line;
      fontmgr_letter_gaps(*word.font, word, pack_, pass);
      if (pass == PASS::LINES) fontmgr_digit_pitch_votes(*word.font, word);
    }
    close_line();
  }

  void word_walk(PASS pass) const {
    LINE_REC* line = nullptr;
    const auto close_line = [&] {
      if (line && pass == PASS::PAGE) fontmgr_word_gap_spread(table_);
      if (line && pass == PASS::LINES) fontmgr_line_word_gap_exceptions(*line, table_);
    };
    const GAP_WORD* before = nullptr;  // in the same line
    for (const GAP_WORD& word : words_) {
      if (before && before->word->line != word.word->line) before = nullptr;
      if (word.font) {
        if (word.word->line != line) close_line();
        line = word.word->line;
        // Letter gaps are sampled again next to the word gaps, because narrow_word_gaps splits the
        // two groups out of one list.
        if (pass == PASS::LINES) fontmgr_letter_gaps(*word.font, word, pack_, PASS::SAMPLES);
        if (pass == PASS::PAGE) word.font->region_vote += word.region->alignment == POLY_REGN::JUSTIFIED ? 1 : -1;
        // A gap between two fonts counts for both.
        if (before && before->font && before->font != word.font)
          fontmgr_word_gaps(*before->font, *before, word, pack_, pass);
        // For two words of one font this is the only call, so their gap is not counted twice.
        if (before && before->font) fontmgr_word_gaps(*word.font, *before, word, pack_, pass);
      }
      // A word without a font is remembered as well, so no gap is measured across it.
      before = &word;
    }
    close_line();
  }

  const LangPack& pack_;
  FONTSTAT_TABLE& table_;
  std::vector<GAP_WORD> words_;
};

}  // namespace

// Results stay in `table` and in the lines, whose stat_entries are added to and not cleared first.
// x_height and class_width must be measured before, since set_units reads them.
void fontmgr_gap_statistics(REGIONS regions, const LangPack& pack, FONTSTAT_TABLE& table) {
  GAP_GATHERING(regions, pack, table).run();
}

}  // namespace zenk
