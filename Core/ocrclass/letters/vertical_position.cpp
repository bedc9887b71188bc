/*
 * Checks whether the top and bottom of a letter's box fit the place that its codes have between
 * cap line, x-line, baseline and descender line. The attributes of each class become ranges for
 * both edges, gathered over the codes of a candidate, and the box is held against them. On this
 * rest the BadSL mark, the swap between capital and small letter and the test of a single class.
 * The last function goes the other way and derives the lines from a letter that is taken as read.
 * Coordinates grow downwards, so a higher edge has the smaller number.
 */
#include "Core/ocrclass/letters/vertical_position.h"

#include <cstdlib>

#include "Core/ocrclass/characters/character_classes.h"
#include "Core/ocrclass/characters/character_codes.h"
#include "Core/ocrclass/records/candidate.h"
#include "Core/ocrclass/records/clump.h"
#include "Core/ocrclass/records/engine_state.h"
#include "Core/ocrclass/records/letter.h"
#include "host/text/characters.h"

namespace zenk {
namespace {

// By how much an edge may miss its line, as a part of the x-height.
constexpr f32 TOLERANCE = 0.09375f;

int tolerance_for(const REFERENCE_LINES& lines) {
  // An x-height of 32 gives 3 pixels, one of 20 gives 2; very small print still gets 1.
  return std::max(1, static_cast<int>(static_cast<f32>(lines.base - lines.x) * TOLERANCE + 0.5f));
}

// One cap line stands for capitals, digits and ascenders, which differ in height in many faces: the line may be that of
// the ascenders, which overtop the capitals, or that of the capitals. Below the line a top keeps clear of the x-line's
// side. Exact levels (a tolerance of 0) stay exact.
struct CAP_SLACK {
  // With the cap line at 10, the x-line at 20, a tolerance of 2 and a half tolerance of 1, this
  // gives 4 above and 2 below. A top may then lie as low as 10 + 1 + 2 + 2 = 15, just halfway to
  // the x-line.
  int above, below;

  CAP_SLACK(const REFERENCE_LINES& lines, int tol, int half_tol)
      : above(2 * tol), below(std::clamp((lines.x - lines.cap) / 2 - tol - half_tol, 0, 2 * tol)) {}
};

// No character at all, so that it stands nowhere.
bool wants_other_letter(int code) { return code == CODE_JOIN || code == CODE_REJECT; }

struct PLACED_CODE {
  u16 unicode = 0;
  int class_code = CODE_REJECT;
};

// A letter of a special script that the engine has no class for stands where its Latin look-alike does.
PLACED_CODE find_class(const CHOICE& choice, int i) {
  PLACED_CODE code{choice_code(choice, i), choice_text_in_codepage(choice, i, false).code};
  // Codes with a class keep it, and outside special scripts so do those without;
  // code_vertical_ranges then goes by the unicode.
  if (code.class_code != CODE_REJECT || !special_script_flag()) return code;
  const u16 look_alike = qI2U(ChrPageModify2Language(engine_state().page, LANG_ENGLISH, 2, U2I(code.unicode)));
  u16 class_code = CODE_REJECT;
  // If the look-alike has no class either, the letter's own unicode stays, with CODE_REJECT.
  if (ChrConvUnicode2CPBuffer(look_alike, ENGINE_CODE_PAGE, class_code)) code = {look_alike, class_code};
  return code;
}

struct CANDIDATE_RANGES {
  EDGE_RANGES edges;
  int last_class = 0;
  bool all_replaced = true;  // every code had a look-alike
};

// What the candidate's codes allow together. With `look_alikes` each stands for the first one that it is taken for.
CANDIDATE_RANGES candidate_ranges(const CHOICE& choice, const REFERENCE_LINES& lines, int tol, bool look_alikes) {
  CANDIDATE_RANGES ranges{EDGE_RANGES(lines)};
  for (int i = 0; i < choice.count; ++i) {
    PLACED_CODE code = find_class(choice, i);
    if (look_alikes) {
      const int own = code.class_code;
      // Classes beyond the table have no look-alike; they stay as they are and clear all_replaced.
      if (own < CLASSES_WITH_ATTRIBUTES) code.class_code = class_alt_table[own];
      if (code.class_code == own) ranges.all_replaced = false;
    }
    // Only the class is exchanged. Accent and case are still read from the letter's own unicode.
    code_vertical_ranges(code.unicode, code.class_code, U2I(code.unicode), lines, tol, ranges.edges);
    ranges.last_class = code.class_code;
  }
  return ranges;
}

u32 position_bits(const CANDIDATE_RANGES& ranges, const REFERENCE_LINES& lines, int tol, int top, int bottom) {
  const EDGE_RANGES& edges = ranges.edges;
  // True when a range is one line and its tolerance, so that the edge has no other line to stand
  // on.
  const auto only_at = [tol](int line, int lo, int hi) { return lo == line - tol && hi == line + tol; };
  const CAP_SLACK slack(lines, tol, 0);
  // Must match the range that code_vertical_ranges gives a plain ascender, whose half tolerance is
  // 0. Capitals and digits get a wider one there and are therefore told by their class.
  const bool tall = edges.top_lo == lines.cap - tol - slack.above && edges.top_hi == lines.cap + tol + slack.below;
  const bool capital = ranges.last_class < 128 && (ChrUIsUpper(ranges.last_class) || ChrUIsDigit(ranges.last_class));

  u32 bits = 0;
  if (only_at(lines.descender, edges.bottom_lo, edges.bottom_hi)) bits = BOTTOM_ON_DESCENDER_LINE;
  if (only_at(lines.x, edges.top_lo, edges.top_hi))
    bits |= TOP_ON_X_LINE;
  else if (capital || tall)
    bits = TOP_ON_CAP_LINE;
  // An edge above its range has the smaller number and is too high. Top and bottom are reported
  // independently.
  if (top < edges.top_lo) bits |= TOP_TOO_HIGH;
  if (top > edges.top_hi) bits |= TOP_TOO_LOW;
  if (bottom < edges.bottom_lo) bits |= BOTTOM_TOO_HIGH;
  if (bottom > edges.bottom_hi) bits |= BOTTOM_TOO_LOW;
  return bits;
}

}  // namespace

void code_vertical_ranges(u16 unicode, int class_code, u16 internal, const REFERENCE_LINES& lines, int tol,
                          EDGE_RANGES& ranges) {
  const auto [T, X, B, D] = lines;
  // Without attributes the unicode decides; this test also keeps the table index in range.
  if (wants_other_letter(class_code) || class_code < 0 || class_code >= CLASSES_WITH_ATTRIBUTES) {
    ChrUFindValidSublines(unicode, T, X, B, D, tol, ranges.top_lo, ranges.top_hi, ranges.bottom_lo, ranges.bottom_hi);
    return;
  }
  const u16 attr = class_attr_table[class_code];
  const u8 accent = internal & 0x80 ? ' ' : internal >> 8;  // U2I splits only accented ASCII letters
  const bool lower = ChrIsLower(internal), upper = ChrIsUpper(internal);
  // The accent ',' does not raise the top.
  const bool accent_above = accent != ' ' && accent != ',';
  // Capitals and digits get half a tolerance more at the cap line.
  const int half_tol = upper || ChrIsDigit(internal) ? tol / 2 : 0;
  const CAP_SLACK slack(lines, tol, half_tol);
  const int above_baseline = (X + B) / 2, below_baseline = (B + D) / 2, above_x = (T + X) / 2;

  // Of several lines the highest ends a range above and the lowest below. Accents reach above their letter's line.
  int top_from = D;
  if (attr & TOP_AT_CAP_LINE)
    top_from = T - half_tol - slack.above - (!accent_above ? 0 : lower ? X - T : upper ? B - X : 0);
  else if (attr & TOP_ABOVE_X_LINE)
    top_from = above_x;
  else if (attr & TOP_AT_X_LINE)
    top_from = accent == '"' || accent == '\'' || accent == ':' ? 2 * T - X : X;
  else if (attr & TOP_ABOVE_BASELINE)
    top_from = above_baseline;
  else if (attr & TOP_AT_BASELINE)
    top_from = B;
  // The tolerance is taken off again at the end, so the range starts exactly halfway between
  // x-line and baseline.
  if (class_code == ',' || class_code == '.') top_from = above_baseline + tol;
  const bool is_colon = class_code == ':' || class_code == ';';  // as high as an "x" in few faces only
  if (is_colon) top_from -= 2 * tol;

  // The cap line is the starting value and so has no branch of its own. The chain runs from the
  // lowest line upwards, as the one before runs from the highest down, and the first match wins.
  // With lines at 10, 20 and 40 and a tolerance of 2, a capital gets 5 to 13 here and 3 to 15 once
  // the tolerance is added.
  int top_to = T + half_tol + (lower && accent_above ? (X - T + 1) / 2 : slack.below);
  if (attr & TOP_AT_DESCENDER)
    top_to = D;
  else if (attr & TOP_AT_BASELINE)
    top_to = B;
  else if (attr & TOP_ABOVE_BASELINE)
    top_to = above_baseline;
  else if (attr & TOP_AT_X_LINE)
    top_to = accent == '"' || accent == '\'' ? T + (X - T + 1) / 2 : X;
  else if (attr & TOP_ABOVE_X_LINE)
    top_to = above_x;
  if (is_colon) top_to += 2 * tol;

  // Bottoms follow the same scheme: the highest line allowed starts the range, the lowest ends it.
  // A class with both baseline and descender bits may end anywhere between the two.
  int bottom_from = D;
  if (attr & BOTTOM_AT_CAP_LINE)
    bottom_from = T - half_tol;
  else if (attr & BOTTOM_AT_X_LINE)
    bottom_from = X;
  else if (attr & BOTTOM_ABOVE_BASELINE)
    bottom_from = above_baseline;
  else if (attr & BOTTOM_AT_BASELINE)
    bottom_from = B;
  else if (attr & BOTTOM_BELOW_BASELINE)
    bottom_from = below_baseline;

  int bottom_to = T + half_tol;
  if (attr & BOTTOM_AT_DESCENDER)
    bottom_to = D;
  else if (attr & BOTTOM_BELOW_BASELINE)
    bottom_to = below_baseline;
  else if (attr & BOTTOM_AT_BASELINE)
    bottom_to = B;
  else if (attr & BOTTOM_ABOVE_BASELINE)
    bottom_to = above_baseline;
  else if (attr & BOTTOM_AT_X_LINE)
    bottom_to = X;

  ranges.widen(top_from - tol, top_to + tol, bottom_from - tol, bottom_to + tol);
}

REFERENCE_LINES clump_reference_lines(const CLUMP& clump) {
  return {clump.cap_line, clump.x_line, clump.baseline, clump.descender_line};
}

bool choice_position_misfit(const CHOICE& choice, const LETTER_REC& letter, bool alternatives,
                            const REFERENCE_LINES& lines, u32* bits) {
  // Cleared first, so that the early return for a joined or rejected code leaves 0.
  if (bits) *bits = 0;
  if (wants_other_letter(choice_code(choice, 0))) return true;
  // Cap line and x-line must stay apart.
  const int ascent = lines.x - lines.cap;
  int tol = tolerance_for(lines);
  // With 6 pixels between cap line and x-line a tolerance of 3 would let the two bands meet; it is
  // cut to 2, which leaves a gap.
  if (2 * tol >= ascent) tol = std::max(1, (ascent - 1) / 2);

  const int top = letter.box.y0, bottom = letter.box.y1;
  CANDIDATE_RANGES ranges = candidate_ranges(choice, lines, tol, alternatives);
  // The look-alikes come first. Only when each code had one and the box still does not fit do the
  // codes' own classes get their turn, and the bits then describe that second try.
  if (alternatives && ranges.all_replaced && !ranges.edges.allow(top, bottom))
    ranges = candidate_ranges(choice, lines, tol, false);
  if (bits) *bits = position_bits(ranges, lines, tol, top, bottom);
  return !ranges.edges.allow(top, bottom);
}

void choice_mark_position_misfit(CHOICE& choice, const LETTER_REC& letter) {
  // The letter must have a first clump, whose lines are taken for the whole letter.
  const REFERENCE_LINES lines = clump_reference_lines(*letter.first_clump);
  choice.set(CHOICE::BadSL, choice_position_misfit(choice, letter, false, lines));
}

bool choice_try_case_swap(CHOICE& choice, const LETTER_REC& letter, const REFERENCE_LINES& lines) {
  const u16 code = choice_code(choice, 0);
  if (choice.count > 1 || !ChrUIsAlpha(code)) return false;
  // A 'C' only as high as an "x" is the typical case: wrong as itself, right as its look-alike.
  const bool fits_only_as_look_alike =
      choice_position_misfit(choice, letter, false, lines) && !choice_position_misfit(choice, letter, true, lines);
  if (!fits_only_as_look_alike) return false;

  // Tried on a copy, so a candidate whose other case does not fit either is left as it was.
  CHOICE swapped = choice;
  choice_set_code(swapped, ChrUIsUpper(code) ? ChrUConv2Lower(code) : ChrUConv2Upper(code));
  if (choice_position_misfit(swapped, letter, false, lines)) return false;
  choice_set_codes(choice, choice_codes(swapped));
  choice.set(CHOICE::BadSL, false);
  return true;
}

bool choice_code_misplaced(int class_code, const LETTER_REC& letter) {
  if (wants_other_letter(class_code)) return true;
  const REFERENCE_LINES lines = clump_reference_lines(*letter.first_clump);
  u16 unicode = CODE_SPACE;  // a ligature is none
  // Accent and case are read from the unicode, so the class is converted back. If that fails, the
  // space set above stays.
  ChrConvCP2UnicodeBuffer(ENGINE_CODE_PAGE, static_cast<u16>(class_code), unicode);
  EDGE_RANGES ranges(lines);
  code_vertical_ranges(unicode, class_code, U2I(unicode), lines, tolerance_for(lines), ranges);
  return !ranges.allow(letter.box.y0, letter.box.y1);
}

std::optional<REFERENCE_LINES> choice_expected_extent(const CHOICE& choice, int baseline, const LETTER_REC& letter) {
  if (wants_other_letter(choice_code(choice, 0))) return {};
  // Ranges over lines with these numbers name the lines themselves; the odd numbers are the positions halfway.
  constexpr REFERENCE_LINES LEVEL{0, 2, 4, 6};
  const REFERENCE_LINES clump_lines = clump_reference_lines(*letter.first_clump);
  // The tolerance comes from the clump's lines, while the baseline to compare with is the
  // caller's.
  const int tol = tolerance_for(clump_lines);
  const int top = letter.box.y0, bottom = letter.box.y1;
  const bool on_baseline = std::abs(bottom - baseline) <= tol;
  const bool on_descender_line = std::abs(bottom - clump_lines.descender) <= tol;
  const bool crosses_baseline = top < baseline - tol && bottom > baseline + tol;

  // A line that the letter tells nothing about stays equal to the baseline.
  REFERENCE_LINES lines{baseline, baseline, baseline, baseline};
  REFERENCE_LINES shifted{bottom, bottom, bottom, bottom};  // when the letter's own bottom is the baseline
  bool found = false, found_shifted = false;
  const auto read_lines = [&](const EDGE_RANGES& ranges) {
    // With a tolerance of 0 the ranges are exact. A top that may lie on several lines, or between
    // them, tells nothing.
    const bool tall = ranges.top_lo == LEVEL.cap && ranges.top_hi == LEVEL.cap;
    const bool low = ranges.top_lo == LEVEL.x && ranges.top_hi == LEVEL.x;
    if (!tall && !low) return;
    const auto top_line = tall ? &REFERENCE_LINES::cap : &REFERENCE_LINES::x;
    // An "x" must stand on the baseline (4 to 4); a letter that goes below it in some faces only
    // may stand there (4 to 6).
    const bool may_stand = ranges.bottom_lo == LEVEL.base && ranges.bottom_hi <= LEVEL.descender;
    const bool must_stand = may_stand && ranges.bottom_hi == LEVEL.base;
    const bool must_descend = ranges.bottom_lo == LEVEL.descender && ranges.bottom_hi == LEVEL.descender;
    if (may_stand && on_baseline) {
      lines.*top_line = top;
      found = true;
    } else if (must_stand) {
      // The letter surely stands, but not on the given baseline, so its own bottom serves as one.
      shifted.*top_line = top;
      found_shifted = true;
    } else if ((must_descend || (may_stand && on_descender_line)) && crosses_baseline) {
      // For a letter that descends, both edges are lines: the top as for the others, the bottom as
      // the descender line.
      lines.*top_line = top;
      lines.descender = bottom;
      found = true;
    }
  };

  const CANDIDATE_RANGES look_alikes = candidate_ranges(choice, LEVEL, 0, true);
  read_lines(look_alikes.edges);
  // The codes' own classes are read as well and add to the same lines, since the look-alike may
  // have its top on the other line.
  if (look_alikes.all_replaced) read_lines(candidate_ranges(choice, LEVEL, 0, false).edges);
  // Lines measured from the given baseline take precedence over those from the letter's own
  // bottom.
  if (found) return lines;
  if (!found_shifted) return {};
  if (shifted.cap != bottom) shifted.x = bottom;  // one line is all that one letter can tell
  return shifted;
}

}  // namespace zenk
