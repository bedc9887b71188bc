// Where a character may stand in its text line, and whether a letter stands there.
//
// A line has four reference lines; y grows downwards, so the cap line has the smallest value. A character's class says
// on which of them its upper and lower edge may lie. That gives two ranges of rows; a reading of several characters
// allows what any of them allows.
#pragma once

#include <algorithm>
#include <optional>

#include "host/base/types.h"

namespace zenk {

struct CHOICE;
struct CLUMP;
struct LETTER_REC;

struct REFERENCE_LINES {
  int cap = 0, x = 0, base = 0, descender = 0;
};

// Allowed rows of a letter's upper and lower edge, both ends included. Starts as ranges that allow nothing.
struct EDGE_RANGES {
  int top_lo, top_hi, bottom_lo, bottom_hi;

  explicit EDGE_RANGES(const REFERENCE_LINES& lines)
      : top_lo(lines.descender), top_hi(lines.cap), bottom_lo(lines.descender), bottom_hi(lines.cap) {}
  void widen(int top_from, int top_to, int bottom_from, int bottom_to) {
    top_lo = std::min(top_lo, top_from);
    top_hi = std::max(top_hi, top_to);
    bottom_lo = std::min(bottom_lo, bottom_from);
    bottom_hi = std::max(bottom_hi, bottom_to);
  }
  bool allow(int top, int bottom) const {
    return top >= top_lo && top <= top_hi && bottom >= bottom_lo && bottom <= bottom_hi;
  }
};

// Widens `ranges` by what one character allows. `internal` is the character's code with its accent (U2I); a class code
// that the engine cannot place leaves the answer to the host, which goes by `unicode`.
void code_vertical_ranges(u16 unicode, int class_code, u16 internal, const REFERENCE_LINES& lines, int tol,
                          EDGE_RANGES& ranges);

// The lines of the text line that the clump stands in.
REFERENCE_LINES clump_reference_lines(const CLUMP& clump);

// Where the reading's edges can only lie, and how the letter's miss their ranges.
enum POSITION_BIT : u32 {
  BOTTOM_ON_DESCENDER_LINE = 1,
  TOP_ON_X_LINE = 2,
  TOP_ON_CAP_LINE = 4,  // alone, without the two before; also for every digit and capital
  TOP_TOO_HIGH = 8,
  TOP_TOO_LOW = 16,
  BOTTOM_TOO_LOW = 32,
  BOTTOM_TOO_HIGH = 64,
};
// True when the letter's edges lie outside the candidate's ranges; always for join and reject. With `alternatives`,
// look-alikes of its codes count as well.
bool choice_position_misfit(const CHOICE& choice, const LETTER_REC& letter, bool alternatives,
                            const REFERENCE_LINES& lines, u32* bits = nullptr);
// Sets or clears CHOICE::BadSL by the lines of the letter's first clump.
void choice_mark_position_misfit(CHOICE& choice, const LETTER_REC& letter);
// Changes the case of a candidate of one letter when only that fits; true when it did.
bool choice_try_case_swap(CHOICE& choice, const LETTER_REC& letter, const REFERENCE_LINES& lines);
bool choice_code_misplaced(int class_code, const LETTER_REC& letter);

// The lines that follow from a letter of known reading; a line that it does not show equals the baseline. That is the
// given one, or the letter's bottom when the letter stands elsewhere. Nothing when the reading does not fit the letter.
std::optional<REFERENCE_LINES> choice_expected_extent(const CHOICE& choice, int baseline, const LETTER_REC& letter);

}  // namespace zenk
