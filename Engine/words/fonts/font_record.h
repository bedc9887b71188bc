// A font while the font manager is at work: its measures, and all samples that later ones are drawn from.
//
// Tentative samples stand for what was expected and not measured; the first real one drops them. Fonts that turn out to
// be one are merged: the later one then points to its representative and keeps its place until all are numbered anew.
#pragma once

#include <memory>
#include <vector>

#include "Core/ocrclass/characters/font_statistics.h"
#include "Core/ocrclass/records/region.h"
#include "Core/ocrclass/records/word_lattice.h"
#include "host/base/statistics.h"
#include "host/base/types.h"

namespace zenk {

struct LangPack;

void fontstat_entry_add(FONT_MEASURE& measure, f64 value, bool tentative = false);
void fontstat_entry_merge(FONT_MEASURE& target, const FONT_MEASURE& source);

// Student's tests, at fixed quantiles, of values that spread by at least `least_sd`.
// Whether two samples share a mean: 1 yes, 0 undecided, -1 no.
int fontmgr_t_test_two(const FONT_MEASURE& a, const FONT_MEASURE& b, f32 least_sd);
// How a new value fits a sample: from 2, well inside, to -2, clearly outside.
int fontmgr_t_test_value(const FONT_MEASURE& sample, f32 value, f32 least_sd);
// A value's distance in units of the test's limit; beyond 1 it lies outside. `freedom`: samples less one or two.
enum class QUANTILE { Q90, Q975, Q995 };
f32 t_quantile(QUANTILE quantile, i32 freedom);

// Heights of a word or font in whole pixels, and which of them the letters really show.
struct TEXT_HEIGHTS {
  i32 x = 0, size = 0, descender = 0;
  bool no_x = false, no_size = false, no_descender = false;
};

struct GAP_SAMPLES {
  HISTOGRAM letter, word, word_same;  // word_same: between words of the same font
  HISTOGRAM digit_pitch, digit_gap, digit_step;
  f32 word_low = 0, word_high = 0;  // what counts as a gap between words
  i32 spread_count = 0;             // spreads of single lines, and their squares
  f64 spread_squares = 0;
};

struct FONT_RECORD {
  FONTSTAT font;  // what the page's table gets
  i32 index = 0;
  FONT_RECORD* representative = this;
  i32 serif = 0, no_serif = 0, other = 0;  // letters by their marks
  i32 max_width = 0, max_inner_gap = 0;
  std::vector<FONT_MEASURE> class_boldness, class_drift;  // by dense class of the language pack
  std::vector<HISTOGRAM> class_widths;
  GAP_SAMPLES gaps;

  FONT_RECORD(i32 place, i32 class_count);
  FONT_RECORD(const FONT_RECORD&) = delete;
  FONT_RECORD& operator=(const FONT_RECORD&) = delete;

  bool is_root() const { return representative == this; }
  i32 letters() const { return serif + no_serif + other; }
};
using FONT_LIST = std::vector<std::unique_ptr<FONT_RECORD>>;  // in the order in which they were found

FONT_RECORD& fontstat_root(FONT_RECORD& font);
void fontstat_merge(FONT_RECORD& target, FONT_RECORD& source);
// Adds the letters of a word that measures `line`. `drift`: by how much the strokes are thicker here than elsewhere.
void fontstat_add_word(FONT_RECORD& font, const WORD_ALT& word, const TEXT_HEIGHTS& line, const LangPack& pack,
                       f32 drift, const POLY_REGN& region);
void fontstat_add_widths(FONT_RECORD& font, const WORD_REC& word, const LangPack& pack, const POLY_REGN& region);
void fontstat_class_widths(FONT_RECORD& font);  // settles class_width from the samples

TEXT_HEIGHTS fontstat_rounded_heights(const FONTSTAT& font);
bool fontstat_heights_overlap(const FONTSTAT& a, const FONTSTAT& b);
void fontstat_reconcile_heights(FONTSTAT& font);

// Bold, light or undecided, by the thickness of the strokes against the height of the letters.
f32 fontstat_stroke_ratio_sq(const FONTSTAT& font);
void fontstat_boldness_vote(FONT_RECORD& font);
void fontstat_boldness_default(FONT_RECORD& font);
inline constexpr f32 BOLD_FROM = 19, LIGHT_UP_TO = 13;  // of fontstat_stroke_ratio_sq

// --- The letters of a word as the font manager sees them ---

struct WORD_LETTER {
  CLUMP* clump;
  LETTER_REC* letter;  // of that clump alone
  CHOICE* choice;      // what it reads
  u16 code;
};
// Without spaces, and without clumps that have no such letter.
std::vector<WORD_LETTER> word_letters(const WORD_REC& word, const POLY_REGN& region);

}  // namespace zenk
