/*
 * Boils a line's clumps down to one character code apiece and answers questions on numbers and
 * punctuation from those codes. The builder reads the last character of a clump's first candidate
 * and corrects it by height. The questions read through code_at, which gives 0 outside the line,
 * so the scans need no bounds of their own.
 */
#include "Engine/words/breaks/line_codes.h"

#include <string_view>

#include "Core/ocrclass/records/candidate.h"
#include "Core/ocrclass/records/clump.h"
#include "Core/ocrclass/records/letter.h"

namespace zenk {

namespace {

bool is_one_of(u32 code, std::u32string_view codes) {
  return code != 0 && codes.find(static_cast<char32_t>(code)) != std::u32string_view::npos;
}

// What stands between the figures of a number, or is read for one.
bool is_filler(u32 code) { return is_one_of(code, U".Ol"); }

u32 last_code(const CLUMP& clump) {
  const LETTER_REC* letter = clump.letters.front();
  const CHOICE* choice = letter ? letter->candidates.front() : nullptr;
  return choice ? choice_code(*choice, choice->count - 1) : 0;
}

// Heights count upwards from the baseline; without one the code stays as read. With an x-height of
// 20, an "o" that rises 23 pixels passes the limit of 22 and becomes "O".
u32 code_by_height(const CLUMP& clump, f64 x_height) {
  constexpr f64 ABOVE_SMALL = 1.1, ABOVE_SMALL_J = 1.1;  // x-heights
  const u32 code = last_code(clump);
  if (clump.baseline == NOT_SET) return code;
  const f64 top = clump.baseline - clump.box.y0, bottom = clump.baseline - clump.box.y1;
  if (code == 'o' && top > ABOVE_SMALL * x_height) return 'O';
  if (code == 'j' && top > ABOVE_SMALL_J * x_height) return 'l';
  if (code == ',' && bottom > x_height) return '\'';
  return code;
}

}  // namespace

bool LINE_CODES::is_number_symbol(i32 i) const { return is_one_of(code_at(i), U"$%,.Ol"); }

bool LINE_CODES::is_ascii_alnum(i32 i) const {
  const u32 c = code_at(i);
  return (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z') || is_digit_code(i);
}

bool LINE_CODES::is_closing_punct(i32 i) const { return is_one_of(code_at(i), U"!\"'),-./:?]}"); }
bool LINE_CODES::is_opening_punct(i32 i) const { return is_one_of(code_at(i), U"(-/[{"); }

// Skips fillers on both sides: in "1O," the comma passes the "O" and finds the 1. The fillers of
// both sides add up, so two of them suffice without a digit.
bool LINE_CODES::in_number_run(i32 i) const {
  constexpr i32 ENOUGH_FILLERS = 2;
  i32 fillers = 0;
  i32 left = i - 1;
  for (; is_filler(code_at(left)); --left) ++fillers;
  if (code_at(left) == '$' || is_digit_code(left)) return true;
  i32 right = i + 1;
  for (; is_filler(code_at(right)); ++right) ++fillers;
  return code_at(right) == '%' || is_digit_code(right) || fillers >= ENOUGH_FILLERS;
}

LINE_CODES line_code_array_build(const DLIST<CLUMP>& clumps, f64 x_height) {
  std::vector<u32> codes;
  codes.reserve(static_cast<std::size_t>(clumps.size()));
  for (const CLUMP* clump : clumps) codes.push_back(code_by_height(*clump, x_height));
  return LINE_CODES(std::move(codes));
}

}  // namespace zenk
