// Which classifiers see a letter, in which order, and what follows from their answers.
//
// A pass leaves on the letter its candidates, the chosen one (csel's best, or a shared reject), amm's best
// (`second_choice`) and the flags JOIN_WANTED, MISPLACED, ZLV_DONE, CLASSIFIED, AMM_CONFIRMED, UNCONFIRMED. `font` is
// the font index of the letter's word, 0 none. The letter's clumps stand in the region's list, or in a trial list that
// stands for a part of it.
#pragma once

#include <span>

#include "Core/ocrclass/records/candidate.h"
#include "host/base/lists.h"
#include "host/base/types.h"

namespace zenk {

struct CLASSIFIER_SET;
struct CLUMP;
struct LETTER_REC;
struct POLY_REGN;
struct WORD_ALT;

// --- One letter ---

enum class LINE_PASS {
  ALL,   // csel, pcc, and zlv where it is needed
  CSEL,  // these: one step of it alone
  PCC,
  ZLV,
};
// While lines are built. A letter that csel rejects is left at that, unless `force`.
void classset_classify_line_letter(CLASSIFIER_SET& set, LETTER_REC& letter, i32 font, POLY_REGN& region,
                                   bool force = false, LINE_PASS pass = LINE_PASS::ALL);
// The first part of the primary pass: csel and pcc, unless they have read the letter.
void classset_read_shape(CLASSIFIER_SET& set, LETTER_REC& letter, i32 font, POLY_REGN& region);
// The code of a single clump by its shape alone, 0 when nobody knows it. The clump stays unread.
u16 classset_glimpse(CLASSIFIER_SET& set, CLUMP& clump, const DLIST<CLUMP>& clumps, POLY_REGN& region);
// The primary pass: every classifier reads the letter; csel and pcc only when they have not yet.
void classset_classify_letter(CLASSIFIER_SET& set, LETTER_REC& letter, i32 font, POLY_REGN& region);
// The same from scratch with no debug output, up to tidied combined candidates.
void classset_classify_quietly(CLASSIFIER_SET& set, LETTER_REC& letter, POLY_REGN& region);
// Asks amm's best candidate whether it confirms the letter. With `reclassify` csel scores first what others read.
void classset_final_pass(CLASSIFIER_SET& set, LETTER_REC& letter, i32 font, POLY_REGN& region, bool reclassify);
void classset_reclassify_all(CLASSIFIER_SET& set, LETTER_REC& letter, i32 font, POLY_REGN& region);

// The letter carries exactly these codes from now on: word passes leave it alone.
void classset_force_codes(CLASSIFIER_SET& set, LETTER_REC& letter, std::span<const u16> codes, POLY_REGN& region);
inline void classset_force_code(CLASSIFIER_SET& set, LETTER_REC& letter, u16 code, POLY_REGN& region) {
  classset_force_codes(set, letter, {&code, 1}, region);
}

// pcc, then sisits; for letters that are to be joined.
void classset_run_pcc_sisits(CLASSIFIER_SET& set, LETTER_REC& letter, const DLIST<CLUMP>& clumps, POLY_REGN& region);
// Has stpm and amm read the letter anew. The first one also removes its combined candidates, which must be made anew.
void classset_reclassify_letter(CLASSIFIER_SET& set, LETTER_REC& letter, i32 font, POLY_REGN& region);
void classset_reclassify_letter_adaptive(CLASSIFIER_SET& set, LETTER_REC& letter, i32 font, POLY_REGN& region);

// --- Learning the page's shapes ---

void classset_train_letter(CLASSIFIER_SET& set, LETTER_REC& letter, i32 font, const DLIST<CLUMP>& clumps,
                           const CHOICE& taught);
void classset_word_template_pass(CLASSIFIER_SET& set, WORD_ALT& word, POLY_REGN& region);  // from the word's reading
void classset_flush_adaptive(CLASSIFIER_SET& set);                                         // ends a round over the page

// --- All letters of a word, with their scores made anew ---

void classset_reclassify_word(CLASSIFIER_SET& set, WORD_ALT& word, POLY_REGN& region);
void classset_reclassify_word_adaptive(CLASSIFIER_SET& set, WORD_ALT& word, POLY_REGN& region);
void classset_rescore_word(CLASSIFIER_SET& set, WORD_ALT& word, POLY_REGN& region);

}  // namespace zenk
