/*
 * Guesses from a character's code and box the row it stands on and the row that small letters
 * reach up to, each with a weight. Whole lines take these rows from the bottom and top of their
 * box alone.
 */
#include "Engine/pparse/line_reference_rows.h"

#include <string_view>

namespace zenk {

namespace {

constexpr i32 ON_ROW = 4, PASSES_ROW = 1;  // weights

// Letters whose box ends on a row, and those that go beyond it by a known share of their height.
constexpr std::string_view ON_BASELINE = "!#%&.0123456789?ABCDEFGHIKLMNOPRSTUVWXYZabcdehiklmnorstuvwxz";
constexpr std::string_view BELOW_BASELINE = "gjpq";
constexpr std::string_view UP_TO_XLINE = "acegjmnopqrsuvwxyz";
constexpr std::string_view ABOVE_XLINE = "!#$%&()/0123456789ABCDEFGHIJKLMNOPQRSTUVWXYZ[]\\bdfhikl";

// The range is checked before the cast, which could turn a larger code into one of the letters.
bool is_one_of(u32 code, std::string_view letters) {
  return code > 32 && code < 128 && letters.find(static_cast<char>(code)) != std::string_view::npos;
}

ROW_GUESS guess(i32 y, i32 weight) { return y < 0 ? ROW_GUESS{} : ROW_GUESS{y, weight}; }

}  // namespace

ROW_GUESS char_xline(const CL_CHAR& character) {
  const u32 code = cl_char_code(character);
  const I2BOX& box = character.box;
  if (is_one_of(code, UP_TO_XLINE)) return guess(box.y0, ON_ROW);
  // Three sevenths of the height below the top: a box from 10 to 79 gives (240 + 40) / 7 = 40.
  if (is_one_of(code, ABOVE_XLINE)) return guess((3 * (box.y1 + 1) + 4 * box.y0) / 7, PASSES_ROW);
  return {};
}

ROW_GUESS char_baseline(const CL_CHAR& character) {
  const u32 code = cl_char_code(character);
  const I2BOX& box = character.box;
  if (is_one_of(code, ON_BASELINE)) return guess(box.y1, ON_ROW);
  // Three fifths of the way down: a box from 9 to 60 gives (180 + 20) / 5 = 40.
  if (is_one_of(code, BELOW_BASELINE)) return guess((3 * box.y1 + 2 * (box.y0 + 1)) / 5, PASSES_ROW);
  return {};
}

void line_baselines(const CL_SET&, CL_LINE& line) {
  line.xline = line.box.y0;
  line.baseline = line.box.y1;
}

void Baselines(CL_SET& set) {
  for (const auto& line : set.lines) line_baselines(set, *line);
}

i32 merge_by_baselines(CL_SET&) { return 0; }

}  // namespace zenk
