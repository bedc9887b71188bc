// Splitting and joining words: spaces come and go between the clumps of a region, and its words follow.
//
// Letters that no longer fit a word are set aside, not ended: readings may still name them. Whoever repairs a region
// drops those readings and then the letters (REMOVED_LETTERS::forget).
#pragma once

#include <memory>
#include <vector>

#include "Core/ocrclass/records/candidate.h"
#include "Core/ocrclass/records/clump.h"
#include "Core/ocrclass/records/letter.h"
#include "Core/ocrclass/records/region.h"
#include "Core/ocrclass/records/word_lattice.h"

namespace zenk {

// What repairs have taken out of the words of one region.
class REMOVED_LETTERS {
 public:
  void take(std::unique_ptr<LETTER_REC> letter) { letters_.push_back(std::move(letter)); }
  void take(std::unique_ptr<CLUMP> space) { spaces_.push_back(std::move(space)); }
  void take(std::unique_ptr<CHOICE> candidate) { candidates_.push_back(std::move(candidate)); }
  bool empty() const { return letters_.empty() && spaces_.empty() && candidates_.empty(); }
  // Drops the readings that name what was removed or whose words have changed, and then what was removed.
  void forget(POLY_REGN& region);

 private:
  std::vector<std::unique_ptr<CHOICE>> candidates_;
  std::vector<std::unique_ptr<CLUMP>> spaces_;
  std::vector<std::unique_ptr<LETTER_REC>> letters_;  // end before the clumps that they stood on
};

// A sure space that becomes less than that may also be none.
void space_set_grade(int grade, CLUMP& space);

// The space between two neighbouring letters. Where there is none, one of that grade (1 to 3) is put in and the word
// split; `from` is that word or one before it. Null when the letters are not neighbours.
CLUMP* word_split_alternative(int grade, WORD_REC& from, LETTER_REC& left, LETTER_REC& right, POLY_REGN& region,
                              REMOVED_LETTERS& removed);
// The same with a sure space, which can be nothing else.
void word_split(WORD_REC& from, LETTER_REC& left, LETTER_REC& right, POLY_REGN& region, REMOVED_LETTERS& removed);

// Takes the space between a word and the next one away; the first one covers both then.
void word_join(WORD_REC& word, POLY_REGN& region, REMOVED_LETTERS& removed);

}  // namespace zenk
