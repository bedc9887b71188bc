// How sure it is that a letter is one whole character: that it need not be cut, and ends where it should.
//
// Each letter keeps three confidences: its own, that against the following letter, and both combined. The keys that
// are looked up are made of the classifiers' votes, the gaps beside the letter, and how the text touches and breaks.
#pragma once

#include "Core/ocrclass/records/clump.h"
#include "Core/ocrclass/records/letter.h"
#include "Engine/classifiers/pack/candidate_confidence.h"
#include "Engine/classifiers/pack/language_pack.h"
#include "host/base/types.h"

namespace zenk {

struct POLY_REGN;
struct WORD_ALT;

inline constexpr int OWN_SEG_KIND = 14;  // the letter's own kind

// Which pair of segmentation tables answers for a letter: an even number.
int lp_seg_kind(const LETTER_REC& letter);

// Set the letter's three confidences.
void lp_letter_seg_scores_at(const LangPack& pack, LETTER_REC& letter, const POLY_REGN& region,
                             int kind = OWN_SEG_KIND);
void lp_letter_seg_scores(const LangPack& pack, LETTER_REC& letter, const POLY_REGN& region);  // as before all cuts
void lp_letter_seg_scores_pair(const LangPack& pack, LETTER_REC& letter, const POLY_REGN& region);

i32 lp_letter_seg_score(const LangPack& pack, LETTER_REC& letter, const POLY_REGN& region);  // changes nothing
// How sure it is that two letters are different characters. `next` may be null.
i32 lp_neighbour_score(const LangPack& pack, LETTER_REC& letter, LETTER_REC* next, const POLY_REGN& region);

// How a letter stands among its neighbours, in a font or without one (0): the same for all its candidates.
struct LETTER_PLACE {
  const LETTER_REC& letter;
  const i32 font, gap, split;

  LETTER_PLACE(const LETTER_REC& of, i32 in_font, const POLY_REGN& region);
};
// How well width and place suit a candidate.
i32 lp_second_score(const LangPack& pack, const LETTER_PLACE& place, const CHOICE& choice);

// A candidate's score inside a word: its confidence and that of its letter's cuts.
inline i32 lp_alternative_letter_score(const CHOICE& choice, const LETTER_REC& letter) {
  if (!letter.first_clump || clump_space_kind(*letter.first_clump) != 0) return 0;
  if (choice.is_combined()) return letter.confidence + choice.confidence * 10;
  return lp_source_confidence(choice) + letter.own_confidence + letter.next_confidence;
}

// lp_letter_seg_scores_at for all letters of a clump, and for all of a word's clumps.
void lp_group_letter_scores(const LangPack& pack, CLUMP& clump, const POLY_REGN& region);
void lp_word_letter_scores(const LangPack& pack, const WORD_ALT& word, const POLY_REGN& region);

}  // namespace zenk
