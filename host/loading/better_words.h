// Several readings of one scan: each word is taken as most of them have it.
#pragma once

#include <span>
#include <vector>

#include "host/loading/text_sense.h"
#include "host/page/page.h"
#include "host/page/printed_text.h"

namespace zenk {

// The words of a reading, and where they stand in the scan.
class SCAN_WORDS {
 public:
  struct WORD {
    std::size_t first = 0, end = 0;  // letters
    tagRECT box;                     // on its page
    // In the scan, along its line and across it.
    bool runs_down = false;  // or up
    f64 from = 0, to = 0, row = 0, height = 0;
    f32 chance = 0;  // to be right
  };

  // The page may show the scan at any scale, and from its row `first_row` on. `tells_case`: whether it has enough lines
  // to know how high capitals are, so that a letter alone is one or not.
  explicit SCAN_WORDS(CPage& page, i32 first_row = 0, bool tells_case = true);

  bool tells_case() const { return tells_case_; }
  const std::vector<WORD>& words() const { return words_; }
  // Each word with the next one of its line; an empty one where it is the last.
  const std::vector<WORD>& pairs() const { return pairs_; }
  std::span<const LETTER> letters_of(const WORD& word) const {
    return std::span(letters_).subspan(word.first, word.end - word.first);
  }
  // The likeliest word, or pair of words, in a place of the scan; null when there is none.
  const WORD* word_at(const WORD& place) const;
  const WORD* pair_at(const WORD& place) const;
  // Whether the reading has seen this place, and no text there.
  bool have_nothing_at(const WORD& place) const;

 private:
  template <class FITS>
  static const WORD* at(const std::vector<WORD>& words, const std::vector<u32>& by_row, const WORD& place, FITS fits);

  bool tells_case_;
  SCAN_ROWS rows_;  // that the page shows
  std::vector<LETTER> letters_;
  std::vector<WORD> words_, pairs_;
  std::vector<u32> words_by_row_, pairs_by_row_;
};

// Gives the page each word as the readings together hold it for likeliest. Letters that come take the places, zones and
// end marks of those that they replace, and know their reading: 1 for the first of the others. One word may come in the
// place of two, or two in the place of one. Short words that hardly make sense and that no other reading has are dirt,
// and go, but for those whose first letter is among `settled`, in rising order. How many times letters came. `votes`
// takes the words on which readings differ.
i32 take_likeliest_words(CPage& page, std::span<const SCAN_WORDS> others, std::vector<WORD_VOTE>* votes = nullptr,
                         std::span<const std::size_t> settled = {});

}  // namespace zenk
