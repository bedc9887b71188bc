/*
 * Runs the choppers on a letter until one yields two pieces, reads both, enters the letters that
 * join a piece with its uncut neighbours, and recurses into pieces that are still too wide and
 * unread. The recursion works on one shared clump list.
 */
#include "Engine/chop/search/letter_chopping.h"

#include <algorithm>

#include "Core/ocrclass/letters/letter_operations.h"
#include "Engine/chop/chopper_set.h"
#include "Engine/classifiers/letter_reading.h"

namespace zenk {

namespace {

void read(LETTER_REC& letter, const PIECE_READERS& readers) {
  lp_classify_letter(readers.pack, letter, nullptr, readers.font, readers.classifiers, readers.region);
}

// The letter over those clumps is one more way to read them.
void enter_letter(CLUMP& first, CLUMP* end, const DLIST<CLUMP>& clumps, const PIECE_READERS& readers) {
  for (const LETTER_REC* letter : first.letters)
    if (letter->end_clump == end) return;
  if (LETTER_REC* letter = letter_from_clump_range(first, end, clumps)) read(*letter, readers);
}

// A piece without candidates counts as unrecognised. One that is as wide as the letter before the
// cut is turned away, however wide it is.
bool holds_several(const LETTER_REC& piece, i32 width_limit, i32 whole_width) {
  const CHOICE* top = piece.candidates.front();
  return piece.box.width() > width_limit && piece.box.width() < whole_width &&
         (!top || choice_code(*top, 0) == CODE_REJECT);
}

}  // namespace

i32 chop_letter(LETTER_REC& letter, i32 seg_pass, DLIST<CLUMP>& clumps, i32 width_limit, const PIECE_READERS& readers) {
  LETTER_PAIR pieces;
  for (; chop_stage_open(letter); letter_next_chopper(letter)) {
    pieces = chopper_run(chopper_set()[letter_chopper_stage(letter)], letter, clumps, readers.region);
    // Leaving here skips the advance, so the letter stays at the stage of the chopper that cut it.
    if (pieces.left) break;
  }
  if (!pieces.left || !pieces.right) return 0;
  for (LETTER_REC* piece : {pieces.left, pieces.right}) {
    letter_set_seg_pass(*piece, seg_pass);
    read(*piece, readers);
  }
  // If the letter has clumps A B C and the pieces are the halves B1 and B2 of B, then A B1 and B2
  // C are entered as well.
  if (pieces.left->first_clump != letter.first_clump)
    enter_letter(*letter.first_clump, pieces.left->end_clump, clumps, readers);
  if (pieces.right->end_clump != letter.end_clump)
    enter_letter(*pieces.right->first_clump, letter.end_clump, clumps, readers);

  // A piece is narrower than what it came from, so this ends.
  i32 cuts = 1;
  const i32 whole_width = letter.box.width();
  for (LETTER_REC* piece : {pieces.left, pieces.right})
    if (holds_several(*piece, width_limit, whole_width))
      cuts += chop_letter(*piece, seg_pass, clumps, width_limit, readers);
  return cuts;
}

}  // namespace zenk
