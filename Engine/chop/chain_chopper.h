// vecchop: cuts a letter along the chains of chop points that the vectoriser has left on its outlines.
//
// A chain starts at a point of direction -1 that no other cut leads to, goes to its partner, to the partner's next
// chop, and so on. Blocking cuts clumps at the chains that are sure enough before anything is read.
#pragma once

#include <optional>

#include "Core/ocrclass/letters/clump_cutting.h"
#include "Engine/chop/chopper_set.h"

namespace zenk {

struct CLASSIFIER_MODULE;
struct LINE_REC;

inline bool is_chain_start(const CHOP_PT& chop) { return chop.direction == -1 && !chop.next_chop && chop.partner; }

// Whether the whole chain lies between the two x.
bool chain_lies_between(const CHOP_PT& start, i32 lo, i32 hi);

// The letter's best chain, taken off its outlines: the next call finds the next best one. Those that hardly ever part
// two letters are left out.
std::optional<CHOP_CUT> vecchop_find(LETTER_REC& letter, const DLIST<CLUMP>& clumps);
// The same of one clump, one by one: how many chains it has, and the one that only `better` others are better than.
i32 vecchop_count(CLUMP& clump);
std::optional<CHOP_CUT> vecchop_take(CLUMP& clump, i32 better);
// Cuts the clump, which keeps the left side, along the chain. The new clump behind it, or null when it stays whole.
CLUMP* vecchop_apply(CLUMP& clump, CHOP_CUT cut, DLIST<CLUMP>& clumps);

// Appends copies of the chain's points to the list. They are linked among each other, and their copy links lead back to
// the originals: the form that clump_cut_at_chops needs.
void copy_chop_chain(CHOP_PT& start, DLIST<CHOP_PT>& list);

}  // namespace zenk
