/*
 * Cuts a clump in two, either at once in its line or as trial pieces that may replace it later. In
 * place, split hands each outline to a cutter and puts the results where it stood in the tree;
 * clump_register_split then enters the right part and mends the letters. For a trial,
 * clump_cut_at_chops cuts copies, clump_rebuild_from_pieces makes clumps and letters of them, and
 * line_install_pieces swaps them in. Letters hold both a clump count and an end clump, so a change
 * of the clump list has to keep the two in step.
 */
#include "Core/ocrclass/letters/clump_cutting.h"

#include <algorithm>
#include <cassert>
#include <utility>

#include "Core/ocrclass/letters/letter_operations.h"
#include "Core/ocrclass/outlines/chop_lists.h"
#include "Core/ocrclass/outlines/outline_cutting.h"
#include "Core/ocrclass/records/letter.h"
#include "Core/ocrclass/records/region.h"
#include "Core/ocrclass/records/text_line.h"
#include "Core/ocrclass/records/word_lattice.h"

namespace zenk {

namespace {

// The first chop speaks for the whole chain; a value of 300 is kept as 255, one below 0 as 0.
u8 chain_strength(const DLIST<CHOP_PT>& chain) {
  return chain.empty() ? 0 : static_cast<u8>(std::clamp<i32>(chain.front()->value, 0, 255));
}

// The piece needs its outlines before this call, because the chop statistics are read from them.
LETTER_REC* letter_for_piece(CLUMP& piece, CLUMP* end) {
  LETTER_REC* letter = letter_for_clump(piece, end);
  letter_chop_stats(*letter);
  letter_set_flags(*letter, LETTER_REC::OF_PIECE);
  return letter;
}

// Both came from one clump, which may have been a piece itself.
void mark_sides(CLUMP& left, CLUMP& right) {
  constexpr int SIDES = PIECE_LEFT | PIECE_RIGHT;
  // The right piece goes first, as it takes over the PIECE_RIGHT that the clump had before this
  // cut; the next line sets that bit on the left one. An unmarked clump gives PIECE_RIGHT on the
  // left and PIECE_LEFT on the right; one with both marks passes both to each piece.
  right.class_byte = static_cast<u8>((right.class_byte & ~SIDES) | PIECE_LEFT | (left.class_byte & PIECE_RIGHT));
  left.class_byte = static_cast<u8>(left.class_byte | PIECE_RIGHT);
}

// Cuts the outlines with `cut(outline, left, right)`, and puts what comes out in their places in the tree.
template <class CUT>
CLUMP* split(CLUMP& clump, DLIST<CLUMP>& clumps, CUT&& cut) {
  std::vector<POLY_STEP*> sides[2];
  // The cutter takes over the outlines, so the clump's list is emptied first and filled again from
  // the results.
  for (POLY_STEP* outline : std::exchange(clump.outlines, {})) {
    DLIST<POLY_BASE>& nodes = outline->parent->children;
    // The iterator keeps the place of the removed outline, so that its pieces go in there.
    DLIST_ITERATOR<POLY_BASE> place(nodes);
    place.set_at(nodes, outline);
    place.remove();
    POLY_LIST pieces[2];
    cut(std::unique_ptr<POLY_STEP>(outline), pieces[0], pieces[1]);
    for (const int side : {0, 1}) {
      // The clump gets the outlines among the nodes; the tree gets all of them.
      for (POLY_BASE* node : pieces[side])
        if (POLY_STEP* piece = as_outline(node)) sides[side].push_back(piece);
      place.insert_list(pieces[side]);
    }
  }
  // With one side empty the clump takes whatever came out, on either side, and stays one clump.
  // Its outlines may be new objects even then, so pointers to the old ones no longer hold.
  const bool parted = !sides[0].empty() && !sides[1].empty();
  clump_add_outlines(clump, sides[0].empty() ? sides[1] : sides[0]);
  if (!parted) return nullptr;
  std::unique_ptr<CLUMP> piece = clump_copy(clump);
  clump_add_outlines(*piece, sides[1]);
  CLUMP* right = piece.get();
  clump_register_split(clump, std::move(piece), clumps);
  return right;
}

}  // namespace

CLUMP* clump_split(CLUMP& clump, I2COORD point, I2COORD vector, DLIST<CLUMP>& clumps) {
  return split(clump, clumps, [&](std::unique_ptr<POLY_STEP> outline, POLY_LIST& left, POLY_LIST& right) {
    cut_outline_segments(std::move(outline), point, vector, left, right);
  });
}

CLUMP* clump_split_by(CLUMP& clump, const OUTLINE_CUTTER& cut, DLIST<CLUMP>& clumps) {
  return split(clump, clumps, cut);
}

CLUMP* clump_split_at_chops(CLUMP& clump, DLIST<CHOP_PT>& chain, I2COORD direction, DLIST<CLUMP>& clumps) {
  CLUMP* piece = split(clump, clumps, [&](std::unique_ptr<POLY_STEP> outline, POLY_LIST& left, POLY_LIST& right) {
    rebuild_outlines_from_segments(std::move(outline), chain, direction, left, right);
  });
  clump_check_chops(clump);
  if (piece) {
    // The right piece carries the strength of the cut, here as in clump_cut_at_chops.
    piece->chop_strength = chain_strength(chain);
    clump_check_chops(*piece);
  }
  return piece;
}

void clump_register_split(CLUMP& clump, std::unique_ptr<CLUMP> piece, DLIST<CLUMP>& clumps) {
  CLUMP& right = *piece.release();
  clumps.insert_after(&clump, &right);
  // What began here, or ran over the clump, runs over both now.
  letters_span_more(clump, clumps, 1);
  // A letter over this clump and the next one had a count of 2 and gets 3. The letters for the
  // single pieces are made after these loops, so that they are not counted up.
  for (LETTER_REC* letter : clump.letters) ++letter->clump_count;
  for (LETTER_REC* letter : right.letters) ++letter->clump_count;
  letter_for_piece(clump, &right);
  letter_for_piece(right, clumps.get_next(&right));
  mark_sides(clump, right);
  clump_reset_caches(clump);
  // The cached gap of a clump depends on the one after it, so the clump before forgets its value
  // too.
  if (CLUMP* previous = clumps.get_prev(&clump)) previous->gap_cache = NOT_SET;
}

std::optional<PIECE_PAIR> clump_cut_at_chops(const CLUMP& clump, DLIST<CHOP_PT>& chain, I2COORD direction,
                                             const DLIST<CLUMP>& clumps, TRIAL_PIECES& pieces) {
  assert(clumps.get_next(&clump));
  clump_check_chops(clump);
  POLY_LIST left, right;
  for (POLY_STEP* outline : clump.outlines) {
    std::unique_ptr<POLY_STEP> copy = outline_copy(*outline);
    copy->parent = nullptr;
    // A chain point names its original through `copy`, and outline_copy has just tied that
    // original to its twin on the new outline. Two steps therefore lead to the twin, and the point
    // is moved to the new outline for the cut.
    for (CHOP_PT* point : chain)
      if (CHOP_PT* own = point->copy ? point->copy->copy : nullptr) {
        point->outline = own->outline;
        chop_pt_set_flag(*own, CHOP_PT::DROPPED);  // the cut uses it up
      }
    // This has to wait until the loop above has followed the links.
    outline_chops_unlink(*outline);
    check_outline_chops(*copy);
    rebuild_outlines_from_segments(std::move(copy), chain, direction, left, right);
  }
  // The cut has used up the copies, so the points go back to the outlines of their originals. This
  // comes before both returns, so that the chain does not keep naming outlines of the trial.
  for (CHOP_PT* point : chain) point->outline = point->copy ? point->copy->outline : nullptr;
  // `pieces` has not been touched yet when this returns.
  if (left.empty() || right.empty()) return {};
  const PIECE_PAIR pair = clump_rebuild_from_pieces(clump, left, right, clumps, pieces);
  pair.right->chop_strength = chain_strength(chain);
  return pair;
}

PIECE_PAIR clump_rebuild_from_pieces(const CLUMP& clump, POLY_LIST& left, POLY_LIST& right, const DLIST<CLUMP>& clumps,
                                     TRIAL_PIECES& pieces) {
  CLUMP* made[2];
  for (const int side : {0, 1}) {
    POLY_LIST& outlines = side == 0 ? left : right;
    std::unique_ptr<CLUMP> piece = clump_copy(clump);
    // The clump notes its outlines before the next line moves them on to `pieces`.
    clump_add_outline_list(*piece, outlines);
    pieces.outlines.append_list(outlines);
    made[side] = piece.release();
    pieces.clumps.append_at_end(made[side]);
  }
  mark_sides(*made[0], *made[1]);
  const CLUMP* next = clumps.get_next(&clump);
  // At the end of the list an empty clump stands in, so that the right piece's letter still has an
  // end clump.
  CLUMP* follower = (next ? clump_copy(*next) : std::make_unique<CLUMP>()).release();
  pieces.clumps.append_at_end(follower);

  letter_for_piece(*made[0], made[1]);
  letter_for_piece(*made[1], follower);
  LETTER_REC* letter = letter_for_clump(*follower, nullptr);
  letter_chop_stats(*letter);
  // The follower's letter takes over the first candidate of the real one, if there is any.
  const LETTER_REC* known = next ? next->letters.front() : nullptr;
  if (known && !known->candidates.empty()) choice_list_add(letter->candidates, *known->candidates.front());

  // These letters still name the original clump as their end; the flag tells line_install_pieces
  // that the list is a loan.
  made[0]->ending_letters = clump.ending_letters;
  made[0]->ending_borrowed = true;
  for (const CLUMP* piece : made) clump_check_chops(*piece);
  return {made[0], made[1]};
}

void line_install_pieces(TRIAL_PIECES& pieces, CLUMP& cut, DLIST<CLUMP>& clumps, DLIST<POLY_BASE>& nodes,
                         POLY_BASE* parent) {
  CLUMP* follower = pieces.clumps.back();
  CLUMP* next = clumps.get_next(&cut);
  // Letters that end at the follower's copy now end at the real next clump, or at null. The loop
  // runs over a copy of the list, since setting an end clump changes the list itself.
  for (LETTER_REC* letter : std::vector(follower->ending_letters)) letter_set_end_clump(*letter, next);
  pieces.clumps.unlink(follower);
  delete follower;

  CLUMP &first = *pieces.clumps.front(), &last = *pieces.clumps.back();
  // The follower is out by now, so two pieces in place of one clump add 1, three add 2.
  letters_span_more(cut, clumps, pieces.clumps.size() - 1);
  if (!cut.ending_borrowed) {
    const std::vector<LETTER_REC*> ending = cut.ending_letters;
    // The loaned entries go first, because letter_set_end_clump enters the same letters again.
    // When `cut` is itself a piece with a loaned list, this block is skipped and the first piece
    // keeps the loan.
    std::erase_if(first.ending_letters, [&](const LETTER_REC* letter) { return std::ranges::count(ending, letter); });
    first.ending_borrowed = false;
    for (LETTER_REC* letter : ending) letter_set_end_clump(*letter, &first);
  }
  region_replace_clump(region_of_clumps(clumps, parent), cut, &first, &last);
  if (CLUMP* previous = clumps.get_prev(&cut)) previous->gap_cache = NOT_SET;

  DLIST_ITERATOR<POLY_BASE> place = clump_drop_outlines(cut, nodes);
  for (POLY_BASE* node : pieces.outlines) node->parent = parent;
  place.insert_list(pieces.outlines);

  DLIST_ITERATOR<CLUMP> at(clumps);
  at.set_at(clumps, &cut);
  // By now letters, words, lines and outlines have been moved off the clump, so it can be deleted
  // and the pieces take its place.
  delete at.remove();
  at.insert_list(pieces.clumps);
}

DLIST_ITERATOR<POLY_BASE> clump_drop_outlines(CLUMP& clump, DLIST<POLY_BASE>& nodes) {
  DLIST_ITERATOR<POLY_BASE> place(nodes);
  place.set_at(nodes, nullptr);
  // Goes from the last outline to the first, so that the iterator ends where the first one stood.
  while (!clump.outlines.empty()) {
    place.set_at(nodes, clump.outlines.back());
    delete place.remove();
    clump.outlines.pop_back();
  }
  return place;
}

// Walks back from the clump up to a space. A letter that begins `distance` clumps before it runs
// over it when its count is greater: at distance 2 a count of 3 does, a count of 2 ends just
// before. With a negative `more` the count does not fall below `distance`. Letters that begin in
// the clump itself are left to the caller.
void letters_span_more(const CLUMP& clump, const DLIST<CLUMP>& clumps, i32 more) {
  constexpr i32 LONGEST = 256;  // letters do not span more clumps, nor spaces
  const CLUMP* at = clumps.get_prev(&clump);
  for (i32 distance = 1; at && !clump_space_kind(*at) && distance < LONGEST; ++distance, at = clumps.get_prev(at))
    for (LETTER_REC* letter : at->letters)
      if (letter->clump_count > distance)
        letter->clump_count = static_cast<u16>(std::max(letter->clump_count + more, distance));
}

POLY_REGN* region_of_clumps(const DLIST<CLUMP>& clumps, POLY_BASE* node) {
  for (; node; node = node->parent)
    if (POLY_REGN* region = as_region(node); region && &region->clumps == &clumps) return region;
  return nullptr;
}

WORD_REC* region_replace_clump(POLY_REGN* region, const CLUMP& clump, CLUMP* first, CLUMP* last) {
  if (!region) return nullptr;
  const auto replace = [&clump](CLUMP*& reference, CLUMP* other) {
    if (reference == &clump) reference = other;
  };
  WORD_REC* emptied = nullptr;
  bool found = false;  // words that name the same clump stand side by side
  for (WORD_REC* word : region->words) {
    if (word->first_clump != &clump && word->end_clump != &clump) {
      if (found) break;
      continue;
    }
    found = true;
    replace(word->first_clump, first);
    replace(word->end_clump, first);
    // When the clump goes without pieces and `first` is its successor, a word of this clump alone
    // now begins and ends there: it is empty, and the first such word is returned.
    if (first && !emptied && word->first_clump == word->end_clump) emptied = word;
  }
  for (LINE_REC* line : region->lines) {
    replace(line->first_clump, first);
    // A line's last clump belongs to the line, while a word's end clump lies behind the word;
    // hence `last` here and `first` there.
    replace(line->last_clump, last);
    replace(line->reference_clump, first);
  }
  return emptied;
}

}  // namespace zenk
