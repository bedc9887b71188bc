// The clumps of a word, for range-for, from those of its first word on up to the end of its last.
//
// `clumps` is the list of the region that the word stands in. Neither the current clump nor the one after the word may
// be taken out on the way.
#pragma once

#include "Core/ocrclass/records/clump.h"
#include "Core/ocrclass/records/word_lattice.h"

namespace zenk {

class WORD_CLUMPS {
 public:
  WORD_CLUMPS(const WORD_ALT& word, const DLIST<CLUMP>& clumps)
      : list_(clumps),
        first_(word.first_word ? word.first_word->first_clump : nullptr),
        end_(word.last_word ? word.last_word->end_clump : nullptr) {}

  struct iterator {
    const DLIST<CLUMP>& list;
    CLUMP* at;
    CLUMP* operator*() const { return at; }
    iterator& operator++() {
      at = list.get_next(at);
      return *this;
    }
    bool operator!=(const iterator& end) const { return at && at != end.at; }
  };
  iterator begin() const { return {list_, first_}; }
  iterator end() const { return {list_, end_}; }

 private:
  const DLIST<CLUMP>& list_;
  CLUMP *first_, *end_;
};

}  // namespace zenk
