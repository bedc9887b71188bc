// What a letter says after all classifiers have been heard: one combined candidate for each code, the surest first.
//
// The candidates of single classifiers stay behind the combined ones. Before combining, answers that trail their
// classifier's first one by too much are set aside; afterwards digits, the group of 1, I and l, and comma and full stop
// are settled among the combined ones.
#pragma once

#include "Core/ocrclass/records/letter.h"
#include "Core/ocrclass/records/word_lattice.h"
#include "Engine/classifiers/pack/language_pack.h"
#include "host/base/types.h"

namespace zenk {

struct POLY_REGN;

// Builds the combined candidates anew; the letter's confidence against its neighbours stays as it was. `context` as of
// lp_letter_context. `font` 0: none.
void lp_make_combined(const LangPack& pack, LETTER_REC& letter, i32 font, int context, const POLY_REGN& region);
// The same for a letter that the page's own shapes have confirmed; nothing when that was done before.
void lp_make_combined_amm(const LangPack& pack, LETTER_REC& letter, i32 font, int context, const POLY_REGN& region);
// Settles among the combined candidates what look-alikes leave open. `word` may be null.
void lp_tidy_combined(const LangPack& pack, LETTER_REC& letter, const WORD_ALT* word, i32 font,
                      const DLIST<CLUMP>& clumps);
// Adds a combined candidate with those codes, as sure as the votes make it.
CHOICE& lp_make_code_candidate(const LangPack& pack, const CHOICE& code, LETTER_REC& letter, const POLY_REGN& region);
// The best of a letter's candidates is right more often than its votes alone say, as they do not know the others. To be
// said once the text stands: while it is sought, cuts would make two such letters out of one.
void lp_settle_confidences(const POLY_REGN& region);
// Adds candidates that no classifier may have named: g beside q, y beside v, p beside a D out of place. Whether any.
bool letter_add_shape_variants(const LangPack& pack, LETTER_REC& letter, i32 font, const POLY_REGN& region);
bool letter_add_variant_code(const LangPack& pack, u16 code, LETTER_REC& letter, i32 font, const POLY_REGN& region);
// The readings '1' (1), 'I' (2) and 'l' (4) that votes and the shape of the stroke leave open. In Polish also 8: the
// stroke is crossed, and 0: it is a 't'.
enum STROKE_TRUST : int { BY_SHAPE, BY_VOTES, BY_SHAPE_OR_ONE };
u32 lp_i1l_mask(const LangPack& pack, const LETTER_REC& letter, STROKE_TRUST trust, i32 font,
                const DLIST<CLUMP>& clumps);

// How a letter's ink is nested.
struct LETTER_STATS {
  int clumps = 0, outlines = 0, holes = 0;
  int islands = 0;  // in the holes
};
LETTER_STATS lp_letter_stats(const LETTER_REC& letter, const DLIST<CLUMP>& clumps);
// Marks the answers of each classifier that trail its first one by too much as CHOICE::Rej.
void prune_cls_chs(const LangPack& pack, LETTER_REC& letter, const DLIST<CLUMP>& clumps);

// The same codes, or look-alikes that no classifier tells apart: O 0, 1 I l, i ¡, a reject and a wish to cut or join.
bool lp_same_reading(const CHOICE* a, const CHOICE* b);
// Whether the page's own shapes speak for the letter's chosen candidate.
bool lp_amm_confirms(const LETTER_REC& letter);

// --- Words ---

// Combine and score the letters of a word anew without asking a classifier. `pass` caps context and kind of
// segmentation. `tidy`: settle look-alikes too; `mark`: letters of the amm pass are built anew.
void lp_rescore_word(const LangPack& pack, const WORD_ALT& word, int pass, const POLY_REGN& region, bool tidy,
                     bool mark);
// The amm pass: combines them alone. Who reads the word next scores its letters (lp_word_letter_scores).
void lp_rescore_letter(const LangPack& pack, const WORD_ALT& word, const POLY_REGN& region);

inline bool is_single(const CHOICE& choice, u16 code) { return choice.count == 1 && choice.codes[0] == code; }
inline bool is_ours(const CHOICE& choice) {
  return choice.is_combined() && (choice.source == CHOICE::RCOMB || choice.source == CHOICE::RCOMBA);
}

// --- Looking through a list; null when there is none ---

inline constexpr int ANY_SOURCE = CHOICE::UNKNOWN;

CHOICE* lp_find_source_candidate(const CHOICE_LIST& list, int source);
CHOICE* lp_first_letter_candidate(const CHOICE_LIST& list, int source);             // no split, join or reject
const CHOICE& lp_find_same_reading(const CHOICE_LIST& list, const CHOICE& choice);  // a classifier's; else itself

}  // namespace zenk
