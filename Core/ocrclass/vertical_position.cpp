/*
 * Works out between which heights the top and the bottom of a character may lie. Flags of its
 * class choose a reference line for each limit, accents and letter case shift some of them, and
 * the tolerance comes last. Codes that the table does not serve go to a lookup by Unicode value.
 * Smaller numbers lie higher.
 */
#include "Core/ocrclass/vertical_position.h"

#include "Core/ocrclass/character_classes.h"
#include "host/characters.h"

namespace zenk {
namespace {

constexpr int JOIN = 13, REJECT = 15;

}  // namespace

void code_vertical_ranges(u16 unicode, int class_code, u16 internal, const REFERENCE_LINES& lines, int tol,
                          EDGE_RANGES& ranges) {
  // The names bind by position, so the members of REFERENCE_LINES have to stand in this order.
  const auto [T, X, B, D] = lines;
  if (class_code == JOIN || class_code == REJECT || class_code < 0 || class_code >= CLASSES_WITH_ATTRIBUTES) {
    ChrUFindValidSublines(unicode, T, X, B, D, tol, ranges.top_lo, ranges.top_hi, ranges.bottom_lo, ranges.bottom_hi);
    return;
  }
  const u16 attr = class_attr_table[class_code];
  const u8 accent = internal >> 8;
  const bool lower = ChrIsLower(internal), upper = ChrIsUpper(internal);
  // A high byte other than a space or a comma counts as an accent above, even 0.
  const bool accent_above = accent != ' ' && accent != ',';
  const int half_tol = upper || ChrIsDigit(internal) ? tol / 2 : 0;
  const int above_baseline = (X + B) / 2, below_baseline = (B + D) / 2, above_x = (T + X) / 2;

  // Of several lines the highest ends a range above and the lowest below. Accents reach above their letter's line.
  int top_from = D;
  // With T = 10, X = 20 and B = 40, an accent lifts this limit by 10 on a small letter and by 20
  // on a capital.
  if (attr & TOP_AT_CAP_LINE)
    top_from = T - half_tol - (!accent_above ? 0 : lower ? X - T : upper ? B - X : 0);
  else if (attr & TOP_ABOVE_X_LINE)
    top_from = above_x;
  else if (attr & TOP_AT_X_LINE)
    top_from = accent == '"' || accent == '\'' || accent == ':' ? 2 * T - X : X;
  else if (attr & TOP_ABOVE_BASELINE)
    top_from = above_baseline;
  else if (attr & TOP_AT_BASELINE)
    top_from = B;
  // The tol added here cancels the one taken off at the end, so the range starts exactly at
  // above_baseline, whatever the flags say.
  if (class_code == ',' || class_code == '.') top_from = above_baseline + tol;

  int top_to = T + half_tol + (lower && accent_above ? (X - T + 1) / 2 : 0);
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

  // Without a bottom flag the limits stay crossed, from D to T, before the tolerance.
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

}  // namespace zenk
