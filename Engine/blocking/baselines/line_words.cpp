/*
 * Carries word membership and measured text sizes over to single letters. One pass maps clumps to
 * words and stores a word in each base box. The other walks the size candidates of each line, sets
 * the levels of the base boxes a size covers, then those of the clumps around them. Clumps whose
 * levels change lose their readings, so candidates read before this pass may be gone after it.
 */
#include "Engine/blocking/baselines/line_words.h"

#include <optional>

#include "Core/ocrclass/records/letter.h"
#include "Engine/blocking/baselines/letter_levels.h"
#include "host/base/log.h"

namespace zenk {
namespace {

// What was read against other levels may be wrong. Settled letters and spaces stay.
void forget_readings(CLUMP& clump) {
  LETTER_REC* letter = clump.letters.front();
  if (!letter || letter_test_flags(*letter, LETTER_REC::FORCED) || clump_space_kind(clump)) return;
  letter->chosen = letter->second_choice = nullptr;
  letter->candidates.delete_all();
  letter_set_flags(*letter, LETTER_REC::CLASSIFIED, false);
}

// Also clumps between the letters that were measured: dots, commas, dashes.
void set_levels_of_clumps(const POLY_REGN& region, const LINE_REC& line, const XheightRecord& size, CLUMP* first,
                          CLUMP* end) {
  CLUMP* clump = first;
  std::optional<LETTER_LEVELS> levels;
  for (; clump && clump != end; clump = region.clumps.get_next(clump)) {
    // Built anew for each clump, as the baseline is a curve: its height is taken at the clump's
    // left edge.
    levels.emplace(base_curve_y_at(line.base_curve, clump->box.x0), size);
    if (set_levels(*clump, *levels)) forget_readings(*clump);
  }
  // The space behind the word is as high as its capitals.
  if (clump && levels && clump_space_kind(*clump) && levels->cap_line != levels->baseline) {
    // Here the clump is the one the loop stopped at, and the levels are those of the clump before
    // it.
    clump->box.y0 = clamp_i16(levels->cap_line);
    clump->box.y1 = clamp_i16(levels->baseline);
  }
}

}  // namespace

void find_words_of_letters(const POLY_REGN& region) {
  std::unordered_map<const CLUMP*, WORD_REC*> words;
  for (WORD_REC* word : region.words)
    for (CLUMP* clump = word->first_clump; clump && clump != word->end_clump; clump = region.clumps.get_next(clump))
      words[clump] = word;
  // Carried on from line to line, so a box without a word at the start of a line gets the last
  // word of the line before. Stays null when the region has no words.
  WORD_REC* word = region.words.front();
  for (const LINE_REC* line : region.lines)
    for (LineGapRecord* letter : blocking_of(*line).baseboxes) {
      if (const auto found = words.find(letter->clump); found != words.end()) {
        word = found->second;
      } else if (word) {
        const I2BOX& box = letter->box;
        global_log.logger("Could not find real word for basebox!! (%d,%d)->(%d,%d)\n", box.x0, box.y0, box.x1, box.y1);
      }
      letter->word = word;
    }
}

void apply_refined_positions(std::span<POLY_REGN* const> regions) {
  for (POLY_REGN* region : regions) {
    if (const XheightRecord* size = blocking_of(*region)->text_sizes.front()) {
      region->x_height = static_cast<f32>(size->x_mean);
      region->kern = static_cast<f32>(size->kern_mean);
    }
    for (LINE_REC* record : region->lines) {
      BK_LINE& line = blocking_of(*record);
      const WORD_REC* last_word = nullptr;
      for (const XheightRecord* size : line.size_candidates) {
        if (!size->first_piece) continue;
        for (LineGapRecord* letter = size->first_piece; letter; letter = line.baseboxes.get_next(letter)) {
          set_levels(*letter, *size);
          // The last piece is included.
          if (letter == size->last_piece) break;
        }
        const WORD_REC* word = size->word;
        // A word can have several sizes in a row. With clumps 1 to 6 and sizes starting at 1 and
        // 4, the first sets 1 to 6 and the second sets 4 to 6 again, so 1 to 3 keep the first
        // size.
        CLUMP* const first = word && word != last_word ? word->first_clump : size->first_piece->clump;
        CLUMP* const end = word ? word->end_clump : region->clumps.get_next(size->last_piece->clump);
        set_levels_of_clumps(*region, *record, *size, first, end);
        last_word = word;
      }
    }
  }
}

}  // namespace zenk
