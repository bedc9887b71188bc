// Joining, moving, copying and releasing clumps of a line. Letters that no longer fit the clumps end, none is left
// behind.
#pragma once

#include <memory>

#include "Core/ocrclass/letters/clump_cutting.h"
#include "host/base/lists.h"
#include "host/base/types.h"

namespace zenk {

struct POLY_REGN;
struct WORD_REC;

// Brings the clumps of a trial list back into the line's clump `target`: `first` gives it its outlines and letters,
// those after it up to `end` move to `removed`, their outlines from `from` to the end of `nodes`, where target's old
// ones end.
void clumps_merge_range(CLUMP& target, CLUMP& first, CLUMP* end, DLIST<CLUMP>& trial, DLIST<CLUMP>& removed,
                        DLIST<POLY_BASE>& nodes, DLIST<POLY_BASE>& from);
// Merges all clumps of a free-standing letter into its first one, whose own letter it becomes.
CLUMP& letter_merge_clumps(std::unique_ptr<LETTER_REC> letter, DLIST<CLUMP>& clumps);
// Moves a clump to just before `target`; null: before the nearer of the two. `first` and `end` bound what may change.
void clump_move_before(CLUMP& clump, CLUMP& first, CLUMP* end, CLUMP* target, DLIST<CLUMP>& clumps);

// Removes a clump of the region with its outlines and hands its letters to the next one. A word that becomes empty
// takes a neighbouring clump with it: the next one, with a negative direction the one before. The clump that follows
// now.
CLUMP* clump_release(CLUMP& clump, POLY_REGN& region, int direction);
// Removes a word with all its clumps; an empty one by word_remove_empty.
void delete_word(WORD_REC& word, POLY_REGN& region);

// Appends deep copies of the clumps from `first` to `end`, both included, with letters linked among the copies.
void clump_range_clone(const CLUMP& first, const CLUMP& end, const DLIST<CLUMP>& clumps, TRIAL_PIECES& out);
// Copies that share the outlines, without small ones (the first `n` clumps) and without `excluded`; `end` must be
// given.
void letters_from_clump_range(const CLUMP& first, i32 n, const CLUMP& end, i32 area_limit, const POLY_STEP* excluded,
                              const DLIST<CLUMP>& clumps, DLIST<CLUMP>& out);

}  // namespace zenk
