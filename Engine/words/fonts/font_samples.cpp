/*
 * Collects letter samples directly in FONTSTAT and turns them into means, deviations and a
 * boldness score. The letters of a FONT_WORD arrive with ink and length already measured, and
 * fontstat_add_word spreads them over the slots of the font. Widths follow in a second round,
 * since their histograms take their range from the max_width of the first, and
 * fontstat_table_class_widths settles them for the whole table. A count below 0 marks a measure as
 * tentative, which merging and height comparison treat as no evidence. Merging links the source to
 * its target, and the boldness functions then pass over fonts that are no longer roots.
 */
#include "Engine/words/fonts/font_samples.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>

#include "Core/ocrclass/letters/clump_slant.h"
#include "Core/ocrclass/letters/letter_operations.h"
#include "Core/ocrclass/letters/vertical_position.h"
#include "Core/ocrclass/records/candidate.h"
#include "Core/ocrclass/records/clump.h"
#include "Core/ocrclass/records/letter.h"
#include "Engine/classifiers/pack/language_pack.h"
#include "Engine/words/fonts/font_dump.h"
#include "host/text/characters.h"

namespace zenk {

namespace {

// Works from the sum of squares alone, dividing by n - 1: 2, 4 and 6 give (56 - 3 * 16) / 2 = 4,
// hence 2. A single value has no deviation, and a variance pushed below 0 by rounding counts as 0.
f32 spread(f64 squares, f64 n, f64 mean) {
  if (n < 2) return 0;
  const f64 variance = (squares - n * mean * mean) / (n - 1);
  return variance > 0 ? static_cast<f32>(std::sqrt(variance)) : 0.0f;
}

// Returns a copy; a class that is negative or beyond the list gives an empty measure, so callers
// need no range check.
FONT_MEASURE of_class(const std::vector<FONT_MEASURE>& classes, i32 dense_class) {
  const std::size_t place = static_cast<std::size_t>(dense_class);
  return dense_class >= 0 && place < classes.size() ? classes[place] : FONT_MEASURE{};
}

// Which kind of tall letter a code is; HEIGHTS for none.
FONTSTAT::HEIGHT tall_kind(u16 code) {
  // Ambiguous shapes return HEIGHTS, which add_heights takes as "no slot".
  if (ChrUIsDigit(code)) return code == '0' || code == '1' ? FONTSTAT::HEIGHTS : FONTSTAT::DIGIT_HEIGHT;
  if (ChrUIsUpper(code)) return code == 'I' || code == 'O' ? FONTSTAT::HEIGHTS : FONTSTAT::CAP_HEIGHT;
  if (ChrUIsLower(code)) return code == 'l' ? FONTSTAT::HEIGHTS : FONTSTAT::ASCENDER_HEIGHT;
  return FONTSTAT::HEIGHTS;
}

// `line` supplies the expected heights that stand in wherever the letter itself shows none. Each
// call adds one x-height and one descender sample, though a tentative one is dropped if real ones
// are there.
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
  // Such a letter is compared with the means of the font, tentative or not. At x-height 14 and
  // size 20, height 18 is tall (2 < 4), while 16 is small (4 > 2) and may still serve as an
  // x-height.
  if (is_tall && body == tall && font.x_height.count != 0 && heights[FONTSTAT::SIZE].count != 0) {
    is_tall = heights[FONTSTAT::SIZE].mean - static_cast<f32>(tall) < static_cast<f32>(tall) - font.x_height.mean;
    if (is_tall) body = 0;
  }
  // The second check uses the line's own heights. A letter that was tall for the font but fails
  // here gives a real sample neither for the size nor, with its body cleared, for the x-height.
  if (is_tall) is_tall = line.size - tall < tall - line.x;
  if (!is_tall) {
    add_tall(FONTSTAT::SIZE, line.size, true);
    add_tall(kind, line.size, true);
  } else if (tall > line.size + (line.size - line.x) / 2) {
    // Kept out of SIZE so that outliers do not raise it. At x-height 14 and size 20 the limit is
    // 23, so 24 lands here.
    add_tall(FONTSTAT::TALL_HEIGHT, tall, false);
  } else {
    add_tall(FONTSTAT::SIZE, tall, false);
    add_tall(kind, tall, false);
  }

  // At x-height 14 and size 20, bodies from 8 to 16 are taken as measured; 17 is as near to the
  // size and is replaced by the line's x-height, tentatively.
  const bool shows_x = body != 0 && line.size - body > body - line.x && body > line.x / 2;
  fontstat_entry_add(font.x_height, shows_x ? body : line.x, !shows_x);
  const bool shows_depth = depth != 0 && depth < line.x;
  fontstat_entry_add(heights[FONTSTAT::DESCENDER], shows_depth ? depth : line.descender, !shows_depth);
}

// The mean of the widths near the middle one.
void fontstat_class_widths(FONTSTAT& font) {
  // Reaches one whole pixel to each side of a whole median, and two pixels on each side of a
  // median that lies halfway between.
  constexpr f64 NEAR = 1.5;  // pixels
  for (std::size_t i = 0; i < font.class_width_hists.size(); ++i) {
    const HISTOGRAM& widths = font.class_width_hists[i];
    if (widths.total_count() == 0) continue;
    const f64 centre = widths.median();
    const i32 from = static_cast<i32>(std::ceil(centre - NEAR)), to = static_cast<i32>(std::floor(centre + NEAR));
    // class_width needs at least as many places as class_width_hists. Classes without samples keep
    // what they had.
    FONT_MEASURE& width = font.class_width[i];
    width.mean = static_cast<f32>(widths.mean(from, to));
    width.sd = static_cast<f32>(widths.sd(from, to));
    width.count = widths.count(from, to);
  }
}

}  // namespace

// --- Statistics ---

void fontstat_entry_add(FONT_MEASURE& measure, f64 value, bool tentative) {
  // The sign of the count decides: a tentative value is turned away by real ones, and a real value
  // clears tentative ones before it is added. So expected heights never weigh on measured ones.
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

// A tentative source changes nothing, and a tentative or empty target is overwritten as a whole.
// Otherwise means are weighted: 2 samples around 12 and 4 around 15 give 14.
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

// --- Fonts ---

FONTSTAT& fontstat_root(FONTSTAT& font) {
  if (is_root(font)) return font;
  FONTSTAT* root = font.representative;
  while (!is_root(*root)) root = root->representative;
  // Later look-ups from this font take one step. The loop relies on chains without a cycle.
  font.representative = root;
  return *root;
}

// The source keeps its own samples, which are now contained in the target too, so later sums
// should go over roots only. Merging into a font that already leads to the source would close a
// cycle.
void fontstat_merge(FONTSTAT& target, FONTSTAT& source) {
  target.serif += source.serif;
  target.no_serif += source.no_serif;
  target.other += source.other;
  target.italic_vote += source.italic_vote;
  target.mark_vote += source.mark_vote;
  target.serif_vote += source.serif_vote;
  fontstat_entry_merge(target.x_height, source.x_height);
  for (int i = 0; i < FONTSTAT::HEIGHTS; ++i) fontstat_entry_merge(target.heights[i], source.heights[i]);
  fontstat_entry_merge(target.stroke_width, source.stroke_width);
  fontstat_entry_merge(target.filledness, source.filledness);
  fontstat_entry_merge(target.italic_slant, source.italic_slant);
  // Source and target need equally long class lists, because only the target's length is checked.
  for (std::size_t i = 0; i < target.class_boldness.size(); ++i) {
    fontstat_entry_merge(target.class_boldness[i], source.class_boldness[i]);
    fontstat_entry_merge(target.class_drift[i], source.class_drift[i]);
  }
  target.max_width = std::max(target.max_width, source.max_width);
  source.representative = &target;
}

// One pass over the letters feeds votes, heights, boldness and gaps. The italic vote is added once
// per word, the serif and mark votes once per letter.
void fontstat_add_word(FONTSTAT& font, const FONT_WORD& word, const TEXT_HEIGHTS& line) {
  font.italic_vote += word.italic_vote;
  LETTER_DUMP dump(word, font);
  const CLUMP* before = nullptr;
  for (const FONT_LETTER& one : word.letters) {
    CLUMP& clump = *one.clump;
    font.mark_vote += clump_test_flags(clump, CLUMP::LETTER_LIKE | CLUMP::IN_CELL) ? 1 : -1;
    if (letter_test_flags(*one.letter, LETTER_REC::WITH_SERIF)) {
      ++font.serif;
      ++font.serif_vote;
    } else if (letter_test_flags(*one.letter, LETTER_REC::WITHOUT_SERIF)) {
      ++font.no_serif;
      --font.serif_vote;
    } else {
      ++font.other;
    }
    add_heights(font, one, line);

    // Drift is scaled by the letter's length to become an amount of ink: length 80 and drift 0.25
    // add 20 to an ink of 200. Divided by the length again, 220 gives a stroke width of 2.75.
    const f64 drift = static_cast<f64>(one.length) * word.drift, boldness = one.ink + drift;
    const i32 dense = LangPackClassOf(word.pack, *one.choice);
    if (dense >= 0 && static_cast<std::size_t>(dense) < font.class_boldness.size()) {
      fontstat_entry_add(font.class_boldness[dense], boldness);
      fontstat_entry_add(font.class_drift[dense], drift);
    }
    dump.add(one, dense);
    font.max_width = std::max(font.max_width, clump.box.width());

    i32 shear = 0;
    // The shear is taken from the letter's own slant even if the word does not vote italic; only
    // the italic_slant sample depends on the vote. Height 24 and slant.y -8 give a shear of 3, so
    // a box 15 wide counts as 12.
    if (const I2COORD slant = clump_slant(clump); slant.x > 0 && slant.y != 0) {
      if (word.italic_vote > 0) fontstat_entry_add(font.italic_slant, -slant.y);
      shear = -(clump.box.height() / slant.y);
    }
    if (ChrUIsAlNum(one.code)) {
      // The length is a divisor here, so letters must come with one above 0.
      fontstat_entry_add(font.stroke_width, boldness / one.length);
      const i32 area = std::max(clump.box.height() * (clump.box.width() - shear), 1);
      // A lone stroke fills its box at any weight and would make light fonts look bold.
      const bool is_stroke = one.code == '1' || one.code == 'l' || one.code == 'i' || one.code == 'I';
      if (!is_stroke) fontstat_entry_add(font.filledness, boldness / area);
    }
    if (before) font.max_inner_gap = std::max(font.max_inner_gap, clump.box.x0 - before->box.x1);
    before = &clump;
  }
}

// The letter's box is measured here, whereas max_width comes from the clump boxes.
void fontstat_add_widths(FONTSTAT& font, const WORD_REC& word, const LangPack& pack, const POLY_REGN& region) {
  for (const WORD_LETTER& one : word_letters(word, region)) {
    const i32 dense = LangPackClassOf(pack, *one.choice);
    if (dense < 0 || static_cast<std::size_t>(dense) >= font.class_width_hists.size()) continue;
    HISTOGRAM& widths = font.class_width_hists[dense];
    // The range is set just once per class, so the words must have gone through fontstat_add_word,
    // and fonts been merged, before the first width is added.
    if (widths.total_count() == 0) widths.set_min_max(0, font.max_width + 1);
    widths.add(one.letter->box.width());
  }
}

// Places in the table may be empty and are skipped. Run it after the last width has been added, as
// it does not follow later samples.
void fontstat_table_class_widths(FONTSTAT_TABLE& table) {
  for (const std::unique_ptr<FONTSTAT>& font : table.fonts)
    if (font) fontstat_class_widths(*font);
}

FONT_MEASURE fontstat_class_boldness(const FONTSTAT& font, i32 dense_class) {
  return of_class(font.class_boldness, dense_class);
}
FONT_MEASURE fontstat_class_drift(const FONTSTAT& font, i32 dense_class) {
  return of_class(font.class_drift, dense_class);
}

// Rounds half up, so 20.5 becomes 21. The flags are also set for tentative means, whose values are
// still filled in.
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

// Compares the size of each font with the x-height of the other. A missing or tentative measure
// cannot part them, so true also means "not known to differ".
bool fontstat_heights_overlap(const FONTSTAT& a, const FONTSTAT& b) {
  const FONT_MEASURE &size_a = a.heights[FONTSTAT::SIZE], &size_b = b.heights[FONTSTAT::SIZE];
  const bool below = size_a.count > 0 && b.x_height.count > 0 && size_a.mean < b.x_height.mean;
  const bool above = a.x_height.count > 0 && size_b.count > 0 && a.x_height.mean > size_b.mean;
  return !below && !above;
}

// Repairs a font whose small and tall letters came out equally high. Size 21 from 9 samples
// against x-height 20.5 from 4 keeps the size and sets the x-height to 21 / 1.4 = 15. The estimate
// is tentative, so the next real sample replaces it.
void fontstat_reconcile_heights(FONTSTAT& font) {
  constexpr f32 USUAL_SIZE = 1.4f;  // x-heights
  FONT_MEASURE& size = font.heights[FONTSTAT::SIZE];
  if (size.mean > font.x_height.mean + 1.0f) return;
  if (font.x_height.count >= 1 && font.x_height.count >= size.count) {
    size = {};
    fontstat_entry_add(size, USUAL_SIZE * font.x_height.mean, true);
  } else {
    font.x_height = {};
    fontstat_entry_add(font.x_height, size.mean / USUAL_SIZE, true);
  }
}

// Not free of scale: stroke 1 at x-height 10 gives 10, stroke 2 at x-height 20 gives 20, though
// the proportion is the same. Without an x-height the result is 0.
f32 fontstat_stroke_ratio_sq(const FONTSTAT& font) {
  return font.x_height.mean > 0 ? font.stroke_width.mean * font.stroke_width.mean * 100 / font.x_height.mean : 0.0f;
}

// Changes roots with a known x-height only, and adds to the score that is there. Stroke 1.2,
// x-height 20 and filledness 0.4 give -3 - 1 - 1 = -5.
void fontstat_boldness_vote(FONTSTAT& font) {
  if (!is_root(font) || !(font.x_height.mean > 0)) return;
  const f32 ratio = font.stroke_width.mean * 100 / font.x_height.mean, square = fontstat_stroke_ratio_sq(font);
  const f32 filled = font.filledness.mean;
  // Each bracket is 1, 0 or -1; between the limits a measure abstains.
  font.rel_boldness += 3 * ((ratio > 11.0f) - (ratio < 7.0f));
  font.rel_boldness += (square > BOLD_FROM) - (square < LIGHT_UP_TO);
  font.rel_boldness += (filled > 0.65f) - (filled < 0.45f);
}

// Belongs after the vote, as it fills in only where the score is still 0. Stroke 1.8, x-height 20
// and filledness 0.6 give 16.2, just above 16, and so 1; with filledness 0.5 the signs disagree
// and the font stays undecided.
void fontstat_boldness_default(FONTSTAT& font) {
  if (!is_root(font) || !(font.x_height.mean > 0) || font.rel_boldness != 0) return;
  constexpr f32 HALF_FILLED = 0.55f, HALF_WAY = (BOLD_FROM + LIGHT_UP_TO) / 2;
  const f32 square = fontstat_stroke_ratio_sq(font), filled = font.filledness.mean;
  if (filled > HALF_FILLED && square > HALF_WAY) font.rel_boldness = 1;
  if (filled < HALF_FILLED && square < HALF_WAY) font.rel_boldness = -1;
}

}  // namespace zenk
