// Takes dirt out of letters whose truth is known, and gives pieces back that were taken for dirt, wherever the
// classifiers are surer of the true character then.
//
// Letters whose truth is known are marked (LETTER_REC::MATCHED) and carry it as a candidate of CHOICE::GTRUTH.
#pragma once

#include "Core/ocrclass/records/letter.h"
#include "Core/ocrclass/records/region.h"

namespace zenk {

// The letter's true character; null when it is unknown, or no character at all.
CHOICE* reference_candidate(const LETTER_REC& letter);
// Marks the letter and gives it the codes as its truth, in place of another one.
void set_reference_candidate(LETTER_REC& letter, std::span<const u16> codes);

// Goes over all marked letters of the region. The readings of its words must have been dropped (forget_readings).
void refbox_resegment_lines(POLY_REGN& region);

// Readings name letters, so they go before letters change.
void forget_readings(POLY_REGN& region);

}  // namespace zenk
