// Proposes what letters may be instead, as "m" for "rn" and "d" for "cl".
//
// A trie holds the strings that print makes alike. Where the candidates of a word's letters spell one, the letter over
// just these clumps gets the other as a candidate of source AMBI; the dictionary then decides.
#pragma once

#include <vector>

#include "Core/ocrclass/records/clump.h"
#include "Core/ocrclass/records/region.h"
#include "Core/ocrclass/records/word_reading.h"
#include "Engine/chop/search/letter_chopping.h"
#include "host/base/types.h"
#include "host/text/dictionary.h"

namespace zenk {

class AMBISRCH {
 public:
  AMBISRCH();  // with the strings that serve most languages

  void load(i32 language);  // a host language
  void clear();             // nothing is alike until the next load

  void search_reading(const PIECE_READERS& readers, const WORD_CHOICE& reading);
  void search_clumps(const PIECE_READERS& readers, CLUMP& first, const CLUMP* end);

 private:
  // A code of the string that is being spelled, with the letter that says it.
  struct STEP {
    const TRIE_NODE* node = nullptr;
    LETTER_REC* letter = nullptr;
  };
  static constexpr std::size_t MAX_STEPS = 98;

  void search_letter(LETTER_REC& letter, bool pass_breaks);
  bool push(LETTER_REC& letter, u16 code);
  void propose();

  TRIE trie_;
  i32 language_ = -1;
  std::vector<STEP> steps_;
  const PIECE_READERS* readers_ = nullptr;  // of the search that is under way,
  const CLUMP* end_ = nullptr;              // and where it ends
};

// --- The process's own ---

void ambig_trie_load(i32 language);
void ambig_trie_clear();

// Through the letters of a reading, and on from each of them.
void ambisrch_reading(const PIECE_READERS& readers, const WORD_CHOICE& reading);
// From every letter that starts in a run of clumps.
void ambisrch_clumps(const PIECE_READERS& readers, CLUMP& first, const CLUMP* end);

}  // namespace zenk
