// The clumps of one word, by their places, for searches over the letters that lie on them.
//
// Letters may reach over the word's edges where words stand without a space between them. Such letters belong to no
// reading of the word; `end_of` and `start_of` tell them.
#pragma once

#include <vector>

#include "Core/ocrclass/records/clump.h"
#include "Core/ocrclass/records/letter.h"
#include "host/base/types.h"

namespace zenk {

class WORD_SPAN {
 public:
  // Empty when `end` does not follow `start`.
  WORD_SPAN(CLUMP& start, const CLUMP& end, const DLIST<CLUMP>& clumps) {
    CLUMP* clump = &start;
    for (; clump && clump != &end; clump = clumps.get_next(clump)) clumps_.push_back(clump);
    if (clump)
      clumps_.push_back(clump);
    else
      clumps_.clear();
  }

  int length() const { return static_cast<int>(clumps_.size()) - 1; }  // without the end clump
  CLUMP& operator[](int place) const { return *clumps_[place]; }

  // The place behind a letter that starts at `start`, and the place of one that ends at `end`; -1 outside the word.
  int end_of(const LETTER_REC& letter, int start) const {
    const int end = start + letter.clump_count;
    if (end <= length() && clumps_[end] == letter.end_clump) return end;
    for (int i = start + 1; i <= length(); ++i)
      if (clumps_[i] == letter.end_clump) return i;
    return -1;
  }
  int start_of(const LETTER_REC& letter, int end) const {
    const int start = end - letter.clump_count;
    if (start >= 0 && clumps_[start] == letter.first_clump) return start;
    for (int i = end - 1; i >= 0; --i)
      if (clumps_[i] == letter.first_clump) return i;
    return -1;
  }

 private:
  std::vector<CLUMP*> clumps_;
};

}  // namespace zenk
