// Tells a developer how the language pack came to its scores for one candidate of a letter.
#pragma once

#include <string>

#include "Core/ocrclass/records/word_lattice.h"
#include "Engine/classifiers/pack/language_pack.h"

namespace zenk {

class MANWIN;
struct LETTER_REC;
struct POLY_REGN;

// Writes into the text window, with the process's own pack. `word` may be null.
void lp_debug_report(MANWIN& window, const CHOICE& choice, LETTER_REC& letter, const WORD_ALT* word,
                     const POLY_REGN& region);
// "AMM=None, PCC=OK R1, ZLV=None, CSEL=OK R2+": how the classifiers voted for the candidate's codes.
std::string lp_agreement_report(const CHOICE& choice, const LETTER_REC& letter);

}  // namespace zenk
