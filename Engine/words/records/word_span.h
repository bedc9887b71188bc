// The clumps of one word, by their places, for searches over the letters that lie on them.
//
// Letters may reach over the word's edges where words stand without a space between them. Such letters belong to no
// reading of the word; `end_of` and `start_of` tell them.
#pragma once

#include <array>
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
    for (; clump && clump != &end; clump = clumps.get_next(clump)) add(clump);
    if (clump)
      add(clump);
    else
      count_ = 0;
  }
  WORD_SPAN(const WORD_SPAN&) = delete;
  WORD_SPAN& operator=(const WORD_SPAN&) = delete;

  int length() const { return count_ - 1; }  // without the end clump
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
  static constexpr int FEW = 32;  // which most words have; they need no memory of their own

  void add(CLUMP* clump) {
    if (count_ < FEW) {
      few_[count_++] = clump;
      return;
    }
    if (count_ == FEW) many_.assign(few_.begin(), few_.end());
    many_.push_back(clump);
    clumps_ = many_.data();
    ++count_;
  }

  std::array<CLUMP*, FEW> few_;
  std::vector<CLUMP*> many_;
  CLUMP** clumps_ = few_.data();
  int count_ = 0;
};

}  // namespace zenk
