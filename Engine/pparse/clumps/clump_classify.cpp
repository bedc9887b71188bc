/*
 * Gives clumps a first reading and answers questions from it. classify_clumps obtains a letter for
 * a clump that has none, lets the reader work on it, and passes the candidates to note_reading,
 * which turns the sure ones into a class and a flag on the clump. looks_like_dot asks
 * clump_first_code first and measures the shape only when that gives 0.
 */
#include "Engine/pparse/clumps/clump_classify.h"

#include <string_view>

#include "Core/ocrclass/characters/character_classes.h"
#include "Core/ocrclass/characters/character_codes.h"
#include "Core/ocrclass/records/chain_outline.h"
#include "Core/ocrclass/records/clump.h"
#include "Core/ocrclass/records/letter.h"
#include "Core/ocrclass/regions/region_tree.h"
#include "Engine/pparse/clumps/shape_measures.h"
#include "host/text/letter_shapes.h"

namespace zenk {

namespace {

bool hangs_below_line(const CHOICE& choice) {
  constexpr u32 BOTTOMS = BOTTOM_AT_DESCENDER | BOTTOM_AT_BASELINE | BOTTOM_AT_X_LINE | BOTTOM_AT_CAP_LINE |
                          BOTTOM_ABOVE_BASELINE | BOTTOM_BELOW_BASELINE;
  const u16 code = choice_text_in_codepage(choice, 0, false).code;
  // The range check must come before the table lookup. A class that may also end at another of
  // these levels fails the equality.
  return code < CLASSES_WITH_ATTRIBUTES && (class_attr_table[code] & BOTTOMS) == BOTTOM_AT_DESCENDER;
}

// Keeps what the later stages want to know of a clump's candidates.
void note_reading(CLUMP& clump, const LETTER_REC& letter) {
  constexpr i32 SURE = 2;
  // Only the first candidate can set the class, and a class already set stays. With scores 3 and
  // 2, the second can still set the flag, but no class is given.
  for (const CHOICE* choice : letter.candidates) {
    if (choice->score > SURE) continue;
    const bool is_first = choice == letter.candidates.front();
    if (is_first && clump_class(clump) == 0 && !is_easily_mistaken(choice_code(*choice, 0))) clump_set_class(clump, 1);
    if (hangs_below_line(*choice)) return clump_set_flags(clump, CLUMP::LETTER_LIKE);
  }
}

}  // namespace

void classify_clumps(DLIST<CLUMP>& clumps, const CLUMP_READER& reader) {
  for (CLUMP* clump : clumps) {
    if (engine_state().cancelled()) return;
    if (!clump->letters.empty()) continue;
    LETTER_REC& letter = *letter_for_clump(*clump, nullptr);
    if (!reader) continue;
    POLY_REGN* text = clump->outlines.empty() ? nullptr : region_find_child_of_type(*clump->outlines[0], TEXT_REGN);
    reader(letter, clumps, text);
    note_reading(*clump, letter);
  }
}

bool looks_like_dot(const CLUMP& clump) {
  constexpr i32 SURE_WIDTH = 20, DOT_SIZE = 12, DOT_HEIGHT = 50;  // pixels
  constexpr f64 COMPACT = -14;
  // A reading decides alone: a clump of 5 by 5 pixels read as a comma is no dot, though its size
  // would pass below.
  if (const u16 code = clump_first_code(clump)) return code == '.';
  const i32 width = clump.box.width(), height = clump.box.height();
  if (width >= SURE_WIDTH) return false;
  if (width < DOT_SIZE && height < DOT_SIZE) return true;
  return height < DOT_HEIGHT && clump.outlines.size() == 1 && clump_mean_compactness(clump) < COMPACT &&
         clump_outline_hole_count(clump) < 2;
}

u16 clump_first_code(const CLUMP& clump) {
  const LETTER_REC* letter = clump.letters.front();
  return letter && !letter->candidates.empty() ? choice_code(*letter->candidates.front(), 0) : 0;
}

}  // namespace zenk
