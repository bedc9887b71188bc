// Cutting clumps that hold touching characters, in place or as pieces that are tried first.
//
// Every operation keeps three things whole: the line's clump list, the outline tree, and the letters, which span the
// clumps from their first one up to their end clump. New outlines and clumps take the places of the old ones, so that
// both lists stay in reading order.
#pragma once

#include <functional>
#include <memory>
#include <optional>

#include "Core/ocrclass/records/clump.h"
#include "host/base/geometry.h"
#include "host/base/lists.h"

namespace zenk {

struct CHOP_PT;
struct POLY_REGN;
struct WORD_REC;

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
// with letters for both; null when one side is empty. Outlines stay children of their parent, which they must have.
CLUMP* clump_split(CLUMP& clump, I2COORD point, I2COORD vector, DLIST<CLUMP>& clumps);
CLUMP* clump_split_at_chops(CLUMP& clump, DLIST<CHOP_PT>& chain, I2COORD direction, DLIST<CLUMP>& clumps);
// `cut` takes over each outline, which stands in no list, and hands it out again, whole or in pieces.
using OUTLINE_CUTTER = std::function<void(std::unique_ptr<POLY_STEP> outline, POLY_LIST& left, POLY_LIST& right)>;
CLUMP* clump_split_by(CLUMP& clump, const OUTLINE_CUTTER& cut, DLIST<CLUMP>& clumps);

// Cuts copies of the clump's outlines along the chain, a copy of one on them, and appends the pieces and the follower's
// copy to `pieces`. The clump, which must have a follower in `clumps`, stays as it is. The left piece borrows its
// ending letters, so that neighbours are found, until the pieces are installed or dropped. Nothing when one side is
// empty.
std::optional<PIECE_PAIR> clump_cut_at_chops(const CLUMP& clump, DLIST<CHOP_PT>& chain, I2COORD direction,
                                             const DLIST<CLUMP>& clumps, TRIAL_PIECES& pieces);
// The same from outlines that are cut already; takes them over.
PIECE_PAIR clump_rebuild_from_pieces(const CLUMP& clump, POLY_LIST& left, POLY_LIST& right, const DLIST<CLUMP>& clumps,
                                     TRIAL_PIECES& pieces);

// Enters `piece` behind the clump that it was cut from, and gives both their letters.
void clump_register_split(CLUMP& clump, std::unique_ptr<CLUMP> piece, DLIST<CLUMP>& clumps);

// Replaces `cut` in `clumps` by the pieces, and deletes it. Its outlines leave `nodes` and end; the pieces' outlines go
// there, as children of `parent` (or null). The letters around them are linked anew; when `parent` is a region, so are
// its words and lines. `pieces` may be those of another trial: then `cut` is one of its clumps.
void line_install_pieces(TRIAL_PIECES& pieces, CLUMP& cut, DLIST<CLUMP>& clumps, DLIST<POLY_BASE>& nodes,
                         POLY_BASE* parent);

// --- For those who change a line's clumps ---

// Deletes the clump's outlines, which stand in `nodes`. Where the first of them stood.
DLIST_ITERATOR<POLY_BASE> clump_drop_outlines(CLUMP& clump, DLIST<POLY_BASE>& nodes);
// Adds to the clump count of all letters that begin before the clump and run over it.
void letters_span_more(const CLUMP& clump, const DLIST<CLUMP>& clumps, i32 more);
// The region that owns the list, at the node or above it; null for a list of trial pieces.
POLY_REGN* region_of_clumps(const DLIST<CLUMP>& clumps, POLY_BASE* node);
// Takes a clump that goes out of the region's words and lines (region may be null): what begins with it, and words that
// end before it, get `first`; lines that end with it get `last`. The word that is left without clumps, if there is one.
WORD_REC* region_replace_clump(POLY_REGN* region, const CLUMP& clump, CLUMP* first, CLUMP* last);

}  // namespace zenk
