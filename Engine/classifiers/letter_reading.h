// Reads a new letter: shows it to the classifiers and combines what they answer.
#pragma once

#include "Core/ocrclass/records/letter.h"
#include "Core/ocrclass/records/word_lattice.h"
#include "Engine/classifiers/pack/language_pack.h"
#include "host/base/types.h"

namespace zenk {

struct CLASSIFIER_SET;
struct POLY_REGN;

// Leaves the letter with its candidates in their final order and its three confidences. `word` may be null, `font` 0.
void lp_classify_letter(const LangPack& pack, LETTER_REC& letter, const WORD_ALT* word, i32 font, CLASSIFIER_SET& set,
                        POLY_REGN& region);

}  // namespace zenk
