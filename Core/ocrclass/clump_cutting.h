// Cutting clumps that hold touching characters, in place or as pieces that are tried first.
//
// Every operation keeps three things whole: the line's clump list, the outline tree, and the letters, which span the
// clumps from their first one up to their end clump.
#pragma once

#include <optional>

#include "Core/ocrclass/clump.h"
#include "host/geometry.h"
#include "host/lists.h"

namespace zenk {

struct CHOP_PT;

// Pieces that do not stand in the line yet, with the outlines made for them.
struct TRIAL_PIECES {
  POLY_LIST outlines;         // declared first: clumps end before their outlines
  OWNED_DLIST<CLUMP> clumps;  // the pieces in order, then a copy of the clump that follows them
};
struct PIECE_PAIR {
  CLUMP* left;
  CLUMP* right;
};

// Cut every outline of the clump, which keeps the left side. The new clump with the right side follows it in `clumps`,
// with letters for both; null when one side is empty. Outlines stay children of their parent.
CLUMP* clump_split(CLUMP& clump, I2COORD point, I2COORD vector, DLIST<CLUMP>& clumps);
CLUMP* clump_split_at_chops(CLUMP& clump, DLIST<CHOP_PT>& chain, I2COORD direction, DLIST<CLUMP>& clumps);

// Cuts copies of the clump's outlines along the chain and appends the pieces and the follower's copy to `pieces`. The
// clump, which must have a follower in `clumps`, stays as it is. The left piece borrows its ending letters, so that
// neighbours are found, until the pieces are installed or dropped. Nothing when one side is empty.
std::optional<PIECE_PAIR> clump_cut_at_chops(const CLUMP& clump, DLIST<CHOP_PT>& chain, I2COORD direction,
                                             const DLIST<CLUMP>& clumps, TRIAL_PIECES& pieces);
// The same from outlines that are cut already; takes them over.
PIECE_PAIR clump_rebuild_from_pieces(const CLUMP& clump, POLY_LIST& left, POLY_LIST& right, const DLIST<CLUMP>& clumps,
                                     TRIAL_PIECES& pieces);

// Enters `piece` behind the clump that it was cut from, and gives both their letters.
void clump_register_split(CLUMP& clump, std::unique_ptr<CLUMP> piece, DLIST<CLUMP>& clumps);

// Replaces `cut` in `clumps` by the pieces, and deletes it. Its outlines leave `nodes` and end; the pieces' outlines go
// there, as children of `parent` (or null). The letters around them are linked anew.
void line_install_pieces(TRIAL_PIECES& pieces, CLUMP& cut, DLIST<CLUMP>& clumps, DLIST<POLY_BASE>& nodes,
                         POLY_BASE* parent);

}  // namespace zenk
