// Joins letters that may be pieces of one character, and cuts those that may hold several.
//
// The letter over both is made and read. It stays beside its parts, for the searches to choose, unless it is far less
// sure than they are. `stamp` becomes the segmentation pass of new letters.
#pragma once

#include "Core/ocrclass/records/letter.h"
#include "Core/ocrclass/records/word_lattice.h"
#include "Engine/chop/search/letter_chopping.h"
#include "host/base/types.h"

namespace zenk {

// The letter over two that follow each other; null when it is not worth keeping, or a space lies between.
LETTER_REC* join_letters(LETTER_REC& left, LETTER_REC& right, i32 stamp, const PIECE_READERS& readers);

// Join a letter with its neighbour, and with that clump of the neighbour alone that stands next to it. `neighbour` may
// be null.
struct PAIR_JOIN {
  int made = 0;                  // new letters; one that was there before is none
  LETTER_REC* joined = nullptr;  // the letter with that one clump, new or not
};
PAIR_JOIN join_pair_left(LETTER_REC& letter, LETTER_REC* neighbour, i32 stamp, const PIECE_READERS& readers);
int join_pair_right(LETTER_REC& letter, LETTER_REC* neighbour, i32 stamp, const PIECE_READERS& readers);

// --- All letters of a word, by their confidences. Both return how many letters were cut or made ---

int chop_weak_letters(const WORD_ALT& word, i32 stamp, const PIECE_READERS& readers);
int join_weak_letters(const WORD_ALT& word, i32 stamp, const PIECE_READERS& readers);
inline bool starts_in_space(const LETTER_REC& letter) { return clump_space_kind(*letter.first_clump) != 0; }
// The letter of the clumps from `first` to before `end`; null when there is none.
inline LETTER_REC* letter_between(const CLUMP& first, const CLUMP* end) {
  for (LETTER_REC* letter : first.letters)
    if (letter->end_clump == end) return letter;
  return nullptr;
}

}  // namespace zenk
