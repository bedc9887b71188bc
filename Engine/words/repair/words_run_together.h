// Words without a space between them: their line was set so tight that its widest gaps look like those between letters.
#pragma once

#include <cstddef>
#include <string>
#include <vector>

#include "Core/ocrclass/records/candidate.h"
#include "host/base/types.h"
#include "host/text/word_machines.h"

namespace zenk {

class LETTER_RUN {
 public:
  // The next letter, with the gap before it in pixels. False, and nothing added, when it is no letter.
  bool add(const CHOICE& letter, i32 gap);
  // Which of the letters begin another word, so that all of them are known: 4 for "KEEPTHIS", nothing for what is a
  // word, or no words.
  std::vector<std::size_t> word_starts(PFSM_FACTORY& dictionary) const;

 private:
  std::size_t start_of_name(PFSM_FACTORY& dictionary) const;
  std::vector<std::size_t> best_starts(PFSM_FACTORY& dictionary) const;
  bool stands_out(std::size_t at) const;
  bool letters_touch() const;
  i32 usual_gap() const;  // in pixels

  // For each character. Some letters say several, which nothing parts.
  std::u16string text_;
  std::vector<i32> gaps_;
  std::vector<std::size_t> letters_;
};

}  // namespace zenk
