/*
 * Finds lines whose letters were measured against the wrong one of two heights, and corrects them.
 * The clumps are gathered line by line, the first readings vote on the case, and only a line that
 * is outvoted gets new levels and is classified again. So the letters must have been read once
 * before.
 */
#include "Engine/words/letters/capital_lines.h"

#include <algorithm>
#include <cstdlib>
#include <vector>

#include "Core/ocrclass/records/candidate.h"
#include "Core/ocrclass/records/clump.h"
#include "Core/ocrclass/records/letter.h"
#include "Core/ocrclass/records/region.h"
#include "Engine/classifiers/classification_passes.h"
#include "Engine/classifiers/classifier_set.h"
#include "host/text/characters.h"
#include "host/text/letter_shapes.h"

namespace zenk {

namespace {

using CLUMPS = std::vector<CLUMP*>;

// CAPITALS: what was taken for the x-line is the cap line. SMALL: the reverse.
enum class CASE { AS_MEASURED, CAPITALS, SMALL };

// Letters that end at the x-line, but have the shapes of capitals; or at the cap line, with the shapes of small ones.
CASE case_of(const CLUMPS& line) {
  constexpr i32 FEWEST = 2;
  i32 at_x_line[2] = {}, at_cap_line[2] = {};  // small letters and capitals
  for (const CLUMP* clump : line) {
    const LETTER_REC* letter = clump->letters.front();
    const CHOICE* choice = letter ? letter_top_choice(*letter) : nullptr;
    if (!choice || choice->count != 1) continue;
    const u16 code = choice_code(*choice, 0);
    const bool is_capital = ChrUIsUpper(code) && is_tall_of_own_shape(code);
    // What hangs below the line is small, too: "р", "у".
    const bool is_small = (is_small_on_line(code) && !is_alike_in_both_cases(code)) ||
                          ((letter_shape(code) & EDGES) == (TOP_AT_SMALL | FOOT_BELOW) &&
                           5 * (clump->box.y1 - clump->baseline) > clump->baseline - clump->x_line);
    if (!is_capital && !is_small) continue;
    // With an x-height of 20 this allows 3 pixels. Where the two lines lie close together, a
    // letter may count at both.
    const i32 near = 1 + (clump->baseline - clump->x_line) / 10;
    at_x_line[is_capital] += std::abs(clump->box.y0 - clump->x_line) <= near;
    at_cap_line[is_capital] += std::abs(clump->box.y0 - clump->cap_line) <= near;
  }
  // Five capitals at the x-line outvote two small letters there, four do not.
  if (at_x_line[1] >= FEWEST && at_x_line[1] > 2 * at_x_line[0]) return CASE::CAPITALS;
  // Small letters at the x-line speak against this as well: they show that the measured levels
  // fit.
  return at_cap_line[0] >= FEWEST && at_cap_line[0] > 2 * (at_cap_line[1] + at_x_line[0]) ? CASE::SMALL
                                                                                          : CASE::AS_MEASURED;
}

void read_as(CASE size, const CLUMPS& line, POLY_REGN& region) {
  constexpr f64 X_OF_CAP = 0.7;
  for (CLUMP* clump : line) {
    const bool is_small = size == CASE::SMALL;
    const i32 baseline = clump->baseline, measured = baseline - (is_small ? clump->cap_line : clump->x_line);
    const i32 other = static_cast<i32>((is_small ? measured / X_OF_CAP : measured * X_OF_CAP) + 0.5);
    const i32 x_line = baseline - (is_small ? measured : other), cap_line = baseline - (is_small ? other : measured);
    clump_set_ranges(*clump, baseline, x_line, cap_line, clump->descender_line);
    LETTER_REC* letter = clump->letters.front();
    if (!letter || clump_test_flags(*clump, CLUMP::ROW_RUN)) continue;
    // These may point into the candidates, so they are cleared before the list is deleted.
    letter->chosen = letter->second_choice = nullptr;
    letter->candidates.delete_all();
    letter_set_flags(*letter, LETTER_REC::CLASSIFIED | LETTER_REC::ZLV_DONE, false);
    classset_classify_line_letter(classifier_set(), *letter, 0, region);
  }
}

}  // namespace

void settle_lines_of_one_case(POLY_REGN& region) {
  CLUMPS line;
  const auto settle = [&] {
    if (const CASE size = case_of(line); size != CASE::AS_MEASURED) read_as(size, line, region);
    line.clear();
  };
  const BK_LINE* last = nullptr;
  for (CLUMP* clump : region.clumps) {
    if (clump_space_kind(*clump)) continue;
    // A clump without a line stays with the line before it. The first call finds an empty line,
    // which has no votes and changes nothing.
    if (clump->line_link && clump->line_link != last) settle(), last = clump->line_link;
    line.push_back(clump);
  }
  // No clump follows the last line to settle it.
  settle();
}

}  // namespace zenk
