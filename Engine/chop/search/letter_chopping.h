// Cutting letters that hold several characters, and reading the pieces at once.
//
// chop_letter goes by the choppers alone. chop_word knows what the text should say, and looks for the cuts that make a
// run of clumps say it.
#pragma once

#include <array>
#include <set>
#include <span>

#include "Core/ocrclass/records/clump.h"
#include "Core/ocrclass/records/letter.h"
#include "host/base/types.h"

namespace zenk {

struct LangPack;
struct CLASSIFIER_SET;
struct POLY_REGN;

// How letters looked that are no character when their parts are taken as one: box, length of the outlines, baseline and
// x line.
using REFUSED_JOINS = std::set<std::array<i16, 7>>;

// Who reads the pieces, and as what.
struct PIECE_READERS {
  CLASSIFIER_SET& classifiers;
  LangPack& pack;
  POLY_REGN& region;                       // whose letters these are
  i32 font = 0;                            // font index of the word; 0 none
  REFUSED_JOINS* refused_joins = nullptr;  // of those who ask again and again; may be null
};

inline bool chop_stage_open(const LETTER_REC& letter) { return letter.chopper_index < LAST_CHOPPER; }
// Lets the choppers cut the letter, in their order, and goes on with pieces that are wider than the limit, in pixels,
// and not recognised. All letters that the new clumps make possible are entered and read, with `seg_pass` in the
// pieces. The number of cuts; 0 when the letter cannot be cut, and no chopper is left for it then.
i32 chop_letter(LETTER_REC& letter, i32 seg_pass, DLIST<CLUMP>& clumps, i32 width_limit, const PIECE_READERS& readers);

// Looks for letters that spell the codes over the clumps from `first` up to `end` (null: to the end of the region's
// list), cutting clumps where that helps. True when they stand in the line now; else the line is as it was.
bool chop_word(std::span<const u16> codes, CLUMP& first, CLUMP* end, const PIECE_READERS& readers);
// Whether chop_word would find them. Changes nothing.
bool cuts_can_spell(std::span<const u16> codes, CLUMP& first, CLUMP* end, const PIECE_READERS& readers);

}  // namespace zenk
