// Readings of a word from its letters alone, without a dictionary.
//
// A word is the clumps from `start` up to `end`; each reading is the best way through the letters over them. Letters
// count by the length of their outlines, so that an "m" says more than a full stop. Null: there is no such reading.
#pragma once

#include <memory>
#include <vector>

#include "Core/ocrclass/records/clump.h"
#include "Core/ocrclass/records/region.h"
#include "Core/ocrclass/records/word_lattice.h"
#include "host/base/types.h"

namespace zenk {

struct LangPack;

// The best path whatever it says. Origin TOPCHOICE. Leaves its scratch in the clumps.
std::unique_ptr<WORD_CHOICE> word_best_path_reading(const LangPack& pack, CLUMP& start, CLUMP& end, POLY_REGN& region);

// The best path of letters alone, with up to `marks` (0 to 2) punctuation marks on each side. Origin TOPALPHA.
std::unique_ptr<WORD_CHOICE> word_alpha_reading(int marks, const LangPack& pack, CLUMP& start, CLUMP& end,
                                                POLY_REGN& region);
// The same of capitals. Origin ALLCAPS.
std::unique_ptr<WORD_CHOICE> word_caps_reading(int marks, const LangPack& pack, CLUMP& start, CLUMP& end,
                                               POLY_REGN& region);
// Each with as few marks as will do.
std::unique_ptr<WORD_CHOICE> word_alternatives_try3(const LangPack& pack, CLUMP& start, CLUMP& end, POLY_REGN& region);
std::unique_ptr<WORD_CHOICE> word_alternatives_try3b(const LangPack& pack, CLUMP& start, CLUMP& end, POLY_REGN& region);

// --- For searches that hang their hypotheses on clumps ---

// Outline length of the one-clump letters from `start` up to `end`; at least 1.
i32 letters_sum_clump_measure(CLUMP& start, const CLUMP& end);
// The best `n` hypotheses, best first; of equal ones the first stays ahead.
std::vector<const WORD_HYPOTHESIS*> hypotheses_top_n(const SLIST<WORD_HYPOTHESIS>& hypotheses, int n);

}  // namespace zenk
