// Limits behind the first tests of characters whose strokes are easier to measure than to describe.
//
// The trainer finds them: each throws out other letters that the tests before have left, for few of the character's
// own.
#pragma once

#include <span>

#include "Engine/classifiers/sisits/letters/letter_measures.h"
#include "Engine/classifiers/sisits/records/verdict.h"

namespace zenk {

inline constexpr i16 LOWEST = -9999, HIGHEST = 9999;  // of all measures: no limit

struct LIMIT {
  VIEW view;
  u8 measure;  // in LETTER_MEASURES
  i16 least, most;
  consteval LIMIT(VIEW from, std::string_view name, i16 least_value, i16 most_value)
      : view(from), measure(letter_measure_of(name)), least(least_value), most(most_value) {}
};

std::span<const LIMIT> fitted_limits(char character);  // written by `train sisits-limits`

// The verdict of the first tests, if the letter keeps to the character's limits, too.
VERDICT within_limits(const GLYPH_VIEWS& glyph, char character, const VERDICT& verdict);
bool was_refused_by_limits(const VERDICT& verdict);

}  // namespace zenk
