// The fonts of a page, as the font manager has measured them.
//
// Words, alternatives and regions name a font by its index in the page's table, from 1 on; 0 is no font. The page file
// keeps some of the members: the others are then as in a new record.
#pragma once

#include <memory>
#include <utility>
#include <vector>

#include "Core/ocrclass/characters/class_index.h"
#include "host/base/geometry.h"
#include "host/base/statistics.h"
#include "host/base/types.h"

namespace zenk {

struct CLUMP;
struct WORD_ALT;

// A running statistic.
struct FONT_MEASURE {
  f32 mean = 0;
  i32 count = 0;  // below 0: so many values that were expected, not measured
  f32 spare = 0;
  f32 sd = 0;
  f64 sumsq = 0;
};

// What is known of a font, in numbers.
struct FONT_NUMBERS {
  enum HEIGHT { SIZE, DIGIT_HEIGHT, CAP_HEIGHT, ASCENDER_HEIGHT, TALL_HEIGHT, DESCENDER, HEIGHTS };

  i32 font_index = 0;                      // its place in the table
  i32 rel_boldness = 0;                    // above 0 bold, below 0 light, 0 undecided
  i32 italic_vote = 0;                     // above 0 italic
  i32 mark_vote = 0;                       // letters whose clump is CLUMP::LETTER_LIKE, minus the others
  i32 serif_vote = 0;                      // letters with serifs minus letters without
  i32 serif = 0, no_serif = 0, other = 0;  // letters by these marks
  i32 max_width = 0, max_inner_gap = 0;    // of a letter, and between the letters of a word: pixels
  FONT_MEASURE x_height;
  FONT_MEASURE heights[HEIGHTS];
  f32 line_size = 0;          // size of its words in capitals; 0 until it is assigned
  FONT_MEASURE stroke_width;  // ink by outline length
  FONT_MEASURE filledness;    // ink by area of the letters
  FONT_MEASURE italic_slant;

  f32 gap_unit = 0;  // three quarters of an "e"
  f32 letter_gap = 0, letter_gap_sd = 0;
  i32 letter_gap_count = 0;
  f32 word_gap = 0, word_gap_sd = 0;
  i32 word_gap_count = 0;
  f32 word_gap_low = 0, word_gap_high = 0;  // what counts as a gap between words
  i32 gap_spread_count = 0;                 // by how much word gaps spread within a line
  f64 gap_spread_sumsq = 0;
  i32 region_vote = 0;  // words of justified text minus those of other text
  f32 digit_pitch = 0;
  i32 digit_pitch_count = 0;
  f32 digit_gap = 0;  // between digits that stand apart
  i32 digit_gap_count = 0;
  f32 digit_step = 0;  // from centre to centre of such digits
  i32 digit_step_count = 0;
  i32 digit_pair_vote = 0;   // above 0: digits stand in cells of one width,
  i32 digit_punct_vote = 0;  // and keep them around a comma or point
};

struct FONTSTAT : FONT_NUMBERS {
  // By number of the table's class index; empty in a font that was copied or loaded without them.
  std::vector<FONT_MEASURE> class_width;
  std::vector<FONT_MEASURE> class_boldness;  // ink, with what the print is darker at that place:
  std::vector<FONT_MEASURE> class_drift;     // this much
  std::vector<HISTOGRAM> class_width_hists;

  HISTOGRAM letter_gap_hist, word_gap_hist, word_gap_same_hist;  // word_gap_same_hist: both words are of this font
  HISTOGRAM digit_pitch_hist, digit_gap_hist, digit_step_hist;
  std::vector<f32> gap_samples;  // gaps of all kinds in one line

  FONTSTAT* representative = nullptr;  // the font that it turned out to be; null: itself

  FONTSTAT() = default;
  FONTSTAT(i32 index, i32 class_count);
  FONTSTAT(const FONTSTAT&) = delete;
  FONTSTAT& operator=(const FONTSTAT&) = delete;
};
using FONT_LIST = std::vector<std::unique_ptr<FONTSTAT>>;

struct FONTSTAT_TABLE {
  CLASSIND classes;
  FONT_LIST fonts;  // the first one is always empty

  i32 count() const { return static_cast<i32>(fonts.size()); }
};

FONTSTAT_TABLE& page_fonts();  // those of the page that is being read
void fontstat_table_clear(FONTSTAT_TABLE& table);
// Takes fonts that are numbered from 1 on, and the classes that they are measured by.
void fontstat_table_take(FONTSTAT_TABLE& table, FONT_LIST fonts, const CLASSIND& classes);
// Adds a font behind the others and gives it its index; 0 without a table of fonts.
i32 fontstat_table_append(FONTSTAT_TABLE& table, std::unique_ptr<FONTSTAT> font);
// A font with the numbers of another one, and nothing of what they were drawn from.
void fontstat_copy_scalars(FONTSTAT& target, const FONTSTAT& source);

// What these answer for an index that names no font: null, false, 0.
const FONTSTAT* fontstat_get(const FONTSTAT_TABLE& table, i32 index);
inline FONTSTAT* fontstat_get(FONTSTAT_TABLE& table, i32 index) {
  return const_cast<FONTSTAT*>(fontstat_get(std::as_const(table), index));
}
i32 fontstat_serif_vote(const FONTSTAT_TABLE& table, i32 index);  // 0 unless it is clear
// The width of a space: measured, or that of the font most alike, in proportion to the x-height.
f32 fontstat_gap_estimate(const FONTSTAT_TABLE& table, i32 index);
f32 fontstat_gap_estimate_b(const FONTSTAT_TABLE& table, i32 index);  // the same of the gap between letters
bool fontstat_is_italic(const FONTSTAT_TABLE& table, i32 index);
f32 fontstat_width_of(const FONTSTAT_TABLE& table, i32 index);  // of a digit's cell

// The lean of a font as clump_gap and its like take it: 1 to the right for so much up, or (0, -1) for an upright one.
I2COORD fontstat_slant_pair(const FONTSTAT* font);
// The font whose x-height is nearest to that of the clump's line; the first of equal ones, 0 without any.
i32 fontstat_nearest_height(const FONTSTAT_TABLE& table, const CLUMP& clump);
// The font that lends its gaps to one without: of the same kind, well measured, and nearest in height. Without any the
// font itself.
const FONTSTAT& fontstat_nearest_with_samples(const FONTSTAT_TABLE& table, const FONTSTAT& font);

// How wide a class of letters is in a font: `count` 0, and a mean of 0, when none was measured.
FONT_MEASURE fontstat_class_width(const FONTSTAT_TABLE& table, i32 character, i32 index);
// The same in the font of a word. A word without one stands for the font of its kind that is nearest in height.
FONT_MEASURE fontstat_class_width_nearest(const FONTSTAT_TABLE& table, i32 character, const WORD_ALT& word);
// The same, but among the fonts that are near in height one that has measured the class goes first.
FONT_MEASURE fontstat_class_width_any(const FONTSTAT_TABLE& table, i32 character, const WORD_ALT& word);

}  // namespace zenk
