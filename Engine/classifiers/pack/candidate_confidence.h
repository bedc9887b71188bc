// How sure a candidate of a letter is, in the unit of confidence.h.
//
// Each classifier scores in its own way. A raw score becomes a confidence by source and class; a code that several
// classifiers have voted on gets its confidence from the pattern of their votes.
#pragma once

#include "Core/ocrclass/records/letter.h"
#include "Engine/classifiers/pack/language_pack.h"
#include "host/base/types.h"

namespace zenk {

struct CLUMP;
struct POLY_REGN;

// Which of the pack's tables answer for a letter. Odd numbers are of variable pitch.
enum LETTER_CONTEXT : int {
  PRE_FP,
  PRE_VP,
  FIXED_FP,  // its candidates are fixed
  FIXED_VP,
  AMM_FP,  // it belongs to the pass of the page's own shapes
  AMM_VP,
  FULL_FP,  // both
  FULL_VP,
};
int lp_letter_context(LETTER_REC& letter, const DLIST<CLUMP>& clumps);

// The confidence of one classifier's answer from its raw score alone; a combined candidate's own one.
i32 lp_source_confidence(const CHOICE& choice);

// The votes of the letter's classifiers on a code: ranks 0 (silent) up, with a digit of its own for each classifier.
struct AGREEMENT {
  int csel = 0;                        // 1 first answer, 2 later answer, 3 another code
  int zlv = 0;                         // the same; 3 is also a third answer
  int pcc = 0;                         // 1 first answer, 2 later answer, 3 it rejects, 4 another code
  int sisits = 0;                      // 1 agrees, 2 another code
  int amm = 0;                         // 1 first answer, 2 later answer, 3 another code, 4 it rejects
  const CHOICE* amm_choice = nullptr;  // amm's candidate with that code

  int cz() const { return csel * 4 + zlv; }
  int code() const { return ((cz() * 5 + pcc) * 3 + sisits) * 5 + amm; }  // 0 to 1199
};
AGREEMENT lp_agreement(const CHOICE& code, const LETTER_REC& letter);
// The same of csel and zlv alone.
AGREEMENT lp_shape_agreement(const CHOICE& code, const LETTER_REC& letter);
inline int lp_agreement_code(const CHOICE& code, const LETTER_REC& letter) { return lp_agreement(code, letter).code(); }

struct CONFIDENCE {
  i32 value = 0;
  const CHOICE* amm_choice = nullptr;  // amm's candidate with that code, in contexts from FIXED_FP on
};
// How sure the codes of `code` are for the letter, by the votes of its classifiers. A space is certain.
CONFIDENCE lp_candidate_confidence(const LangPack& pack, const LETTER_REC& letter, const CHOICE& code, int context,
                                   const POLY_REGN& region);
// The same from the votes of csel, pcc and zlv alone, for scores of words and fonts.
i32 lp_letter_confidence(const LangPack& pack, const LETTER_REC& letter, const CHOICE& code, const POLY_REGN& region);

// How sure a reading as 'I' or '1' is; 0 for any other candidate.
i32 lp_i1_score(const LangPack& pack, LETTER_REC& letter, const CHOICE& choice, const DLIST<CLUMP>& clumps);

}  // namespace zenk
