// The steps that lead through a word: its letters by place, each with the candidates that a search may read.
//
// A word is searched several times over, and each search looks at the same candidates again and again. Here they stand
// side by side with their scores. They are good as long as nobody changes the word's letters.
#pragma once

#include <span>
#include <vector>

#include "Core/ocrclass/records/candidate.h"
#include "Core/ocrclass/records/letter.h"
#include "Engine/words/records/word_span.h"
#include "host/base/types.h"

namespace zenk {

struct WORD_STEP {
  CHOICE* choice;  // combined, and no duplicate
  i32 score;       // lp_alternative_letter_score
  f32 gain = 0;    // what it adds to its way, as best_from counts it
};

class WORD_STEPS {
 public:
  struct LETTER {
    LETTER_REC* letter;
    int end;  // the place behind it
    u32 first_step, step_count;
  };

  WORD_STEPS(CLUMP& start, const CLUMP& end, const DLIST<CLUMP>& clumps);

  int length() const { return span_.length(); }
  CLUMP& clump(int place) const { return span_[place]; }
  std::span<const LETTER> letters_from(int place) const {
    const std::size_t at = static_cast<std::size_t>(place);
    return std::span(letters_).subspan(first_[at], first_[at + 1] - first_[at]);
  }
  // In the order of its candidates: the surest stands first.
  std::span<const WORD_STEP> steps_of(const LETTER& letter) const {
    return std::span(steps_).subspan(letter.first_step, letter.step_count);
  }

  // The most that can be gained from a place on.
  //
  // A dictionary has some word for nearly any strokes. One that the letters speak against is none: what they say by
  // themselves is then a name, a part of a word, or a word that no list has. So each letter gains what it says above
  // the least that a word needs, or loses what it lacks, and a way whose best end lies below 0 leads to no word.
  f64 best_from(int place) const { return best_[static_cast<std::size_t>(place)]; }

 private:
  void add(LETTER_REC& letter, int end);
  f64 least_score() const;
  void weigh();

  WORD_SPAN span_;
  std::vector<LETTER> letters_;
  std::vector<WORD_STEP> steps_;
  std::vector<u32> first_;  // letter of each place
  std::vector<f64> best_;
};

}  // namespace zenk
