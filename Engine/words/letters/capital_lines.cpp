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

// Letters that end at the x-line, where small ones do, but have the shapes of capitals.
bool has_capitals_at_x_line(const CLUMPS& line) {
  constexpr i32 FEWEST = 2;
  i32 capitals = 0, small = 0;
  for (const CLUMP* clump : line) {
    const LETTER_REC* letter = clump->letters.front();
    const CHOICE* choice = letter ? letter_top_choice(*letter) : nullptr;
    const i32 x_height = clump->baseline - clump->x_line;
    if (!choice || choice->count != 1 || std::abs(clump->box.y0 - clump->x_line) > 1 + x_height / 10) continue;
    const u16 code = choice_code(*choice, 0);
    capitals += ChrUIsUpper(code) && is_tall_of_own_shape(code);
    small += is_small_on_line(code) && !is_alike_in_both_cases(code);
  }
  return capitals >= FEWEST && capitals > 2 * small;
}

void read_as_capitals(const CLUMPS& line, POLY_REGN& region) {
  constexpr f64 X_OF_CAP = 0.7;
  for (CLUMP* clump : line) {
    const i32 cap_line = clump->x_line, baseline = clump->baseline;
    const i32 x_line = baseline - static_cast<i32>(X_OF_CAP * (baseline - cap_line) + 0.5);
    clump_set_ranges(*clump, baseline, x_line, cap_line, clump->descender_line);
    LETTER_REC* letter = clump->letters.front();
    if (!letter || clump_test_flags(*clump, CLUMP::ROW_RUN)) continue;
    letter->chosen = letter->second_choice = nullptr;
    letter->candidates.delete_all();
    letter_set_flags(*letter, LETTER_REC::CLASSIFIED | LETTER_REC::ZLV_DONE, false);
    classset_classify_line_letter(classifier_set(), *letter, 0, region);
  }
}

}  // namespace

void settle_lines_of_capitals(POLY_REGN& region) {
  CLUMPS line;
  const auto settle = [&] {
    if (has_capitals_at_x_line(line)) read_as_capitals(line, region);
    line.clear();
  };
  const BK_LINE* last = nullptr;
  for (CLUMP* clump : region.clumps) {
    if (clump_space_kind(*clump)) continue;
    if (clump->line_link && clump->line_link != last) settle(), last = clump->line_link;
    line.push_back(clump);
  }
  settle();
}

}  // namespace zenk
