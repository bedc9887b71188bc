// Letters whose truth is known are marked (LETTER_REC::MATCHED) and carry it as a candidate of CHOICE::GTRUTH.
#pragma once

#include <span>

#include "Core/ocrclass/records/letter.h"
#include "Core/ocrclass/records/region.h"
#include "Core/ocrclass/records/word_lattice.h"

namespace zenk {

// The letter's true character; null when it is unknown, or no character at all.
CHOICE* reference_candidate(const LETTER_REC& letter);
// Marks the letter and gives it the codes as its truth, in place of another one.
void set_reference_candidate(LETTER_REC& letter, std::span<const u16> codes);

bool has_known_truth(const WORD_ALT& word, const POLY_REGN& region);  // of one letter at least
// The word's one reading says what its marked letters say, and where there is none what the classifiers say.
void read_marked_letters(WORD_ALT& word, const POLY_REGN& region);

}  // namespace zenk
