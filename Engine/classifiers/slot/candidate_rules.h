// Corrects what classifiers read by where the letter stands in its line.
//
// A classifier sees a shape. Whether that is a 'c' or a 'C', a comma or an apostrophe, a hyphen or an underscore, only
// its place and size between the reference lines can tell.
#pragma once

#include <array>
#include <optional>

#include "Core/ocrclass/letters/vertical_position.h"
#include "Core/ocrclass/records/candidate.h"
#include "host/base/geometry.h"
#include "host/base/types.h"

namespace zenk {

class LETTER_TO_READ;

// For the candidates of one run on one letter, whose first clump must have its lines.
class CANDIDATE_RULES {
 public:
  // `source` is the classifier's number, `found` all that it read.
  CANDIDATE_RULES(const LETTER_TO_READ& letter, u32 source, const CHOICE_LIST& found);

  // Corrects a candidate of one code. True for the first 'O' or '0' of the run: remember it where it will stand.
  bool apply(CHOICE& choice);
  // Every later 'O' or '0' and this one take the better of their scores.
  void remember_round(CHOICE& choice) { round_ = &choice; }

 private:
  std::optional<int> body_top(u8 accent) const;  // without its accents; nothing when these do not fit the reading
  u16 correct_by_place(CHOICE& choice, u16 code) const;
  u16 set_case(CHOICE& choice, u16 code, bool upper) const;
  void correct_greek_accent(CHOICE& choice) const;
  void correct_signs(CHOICE& choice, u16 code) const;

  const LETTER_TO_READ& letter_;
  const u32 source_;
  const I2BOX box_;
  const REFERENCE_LINES lines_;
  const int middle_;  // of the small letters
  // The candidates that differ from their capital in size alone, without their accents.
  std::array<u16, 16> alike_{};
  std::size_t alike_count_ = 0;
  CHOICE* round_ = nullptr;
};

}  // namespace zenk
