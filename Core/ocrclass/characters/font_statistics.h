// The fonts of a page, as the font manager has measured them.
//
// Words, alternatives and regions name a font by its index in the page's table, from 1 on; 0 is no font. The page file
// keeps some of the members: the others are then as in a new record.
#pragma once

#include <memory>
#include <vector>

#include "Core/ocrclass/characters/class_index.h"
#include "host/base/geometry.h"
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

struct FONTSTAT {
  enum HEIGHT { SIZE, DIGIT_HEIGHT, CAP_HEIGHT, ASCENDER_HEIGHT, TALL_HEIGHT, DESCENDER, HEIGHTS };

  i32 rel_boldness = 0;  // above 0 bold, below 0 light, 0 undecided
  i32 italic_vote = 0;   // above 0 italic
  i32 mark_vote = 0;     // letters whose clump is CLUMP::LETTER_LIKE, minus the others
  i32 serif_vote = 0;    // letters with serifs minus letters without
  f32 gap_unit = 0;
  f32 digit_pitch = 0;
  i32 digit_pitch_count = 0;
  f32 digit_gap = 0;  // between digits that stand apart
  i32 digit_gap_count = 0;
  f32 digit_step = 0;  // from centre to centre of such digits
  i32 digit_step_count = 0;
  i32 digit_pair_vote = 0;   // above 0: digits stand in cells of one width,
  i32 digit_punct_vote = 0;  // and keep them around a comma or point
  FONT_MEASURE x_height;
  FONT_MEASURE heights[HEIGHTS];
  f32 line_size = 0;          // size of its words in capitals; 0 until it is assigned
  FONT_MEASURE stroke_width;  // ink by outline length
  FONT_MEASURE filledness;    // ink by area of the letters
  FONT_MEASURE italic_slant;
  f32 word_gap = 0, word_gap_sd = 0;
  i32 word_gap_count = 0;
  f32 letter_gap = 0, letter_gap_sd = 0;
  i32 letter_gap_count = 0;
  std::vector<FONT_MEASURE> class_width;  // by number of the table's class index
};

struct FONTSTAT_TABLE {
  CLASSIND classes;
  std::vector<std::unique_ptr<FONTSTAT>> fonts;  // the first one is always empty

  i32 count() const { return static_cast<i32>(fonts.size()); }
};

FONTSTAT_TABLE& page_fonts();  // those of the page that is being read
void fontstat_table_clear(FONTSTAT_TABLE& table);

// What these answer for an index that names no font: null, false, 0.
const FONTSTAT* fontstat_get(const FONTSTAT_TABLE& table, i32 index);
i32 fontstat_serif_vote(const FONTSTAT_TABLE& table, i32 index);  // 0 unless it is clear
// The width of a space: measured, or that of the font most alike, in proportion to the x-height.
f32 fontstat_gap_estimate(const FONTSTAT_TABLE& table, i32 index);
f32 fontstat_gap_estimate_b(const FONTSTAT_TABLE& table, i32 index);  // the same of the gap between letters
bool fontstat_is_italic(const FONTSTAT_TABLE& table, i32 index);

// The lean of a font as clump_gap and its like take it: 1 to the right for so much up, or (0, -1) for an upright one.
I2COORD fontstat_slant_pair(const FONTSTAT* font);
// The font whose x-height is nearest to that of the clump's line; the first of equal ones, 0 without any.
i32 fontstat_nearest_height(const FONTSTAT_TABLE& table, const CLUMP& clump);

// How wide a class of letters is in a font: `count` 0, and a mean of 0, when none was measured.
FONT_MEASURE fontstat_class_width(const FONTSTAT_TABLE& table, i32 character, i32 index);
// The same in the font of a word. A word without one stands for the font of its kind that is nearest in height.
FONT_MEASURE fontstat_class_width_nearest(const FONTSTAT_TABLE& table, i32 character, const WORD_ALT& word);
// The same, but among the fonts that are near in height one that has measured the class goes first.
FONT_MEASURE fontstat_class_width_any(const FONTSTAT_TABLE& table, i32 character, const WORD_ALT& word);

}  // namespace zenk
