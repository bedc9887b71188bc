// What a rule set says of a letter.
//
// A rule set is a chain of tests, each a reason to refuse the letter:
//
//   VERDICT verify_x(const GLYPH_VIEWS& glyph) {
//     if (glyph.upright.runs.share[4] > 0) return refuse();
//     ...
//     return accept('x');
//   }
#pragma once

#include <source_location>

#include "Engine/classifiers/sisits/records/look_alikes.h"
#include "Engine/classifiers/sisits/records/measure.h"

namespace zenk {

struct VERDICT : SHAPE_TEST_OUT {
  i32 answer = 0;  // 0 refuses; to 255 a character, from LOOK_ALIKES_FIRST on a group
  i32 detail = 0;  // what else was measured, by character
  std::source_location refused_at{};
};

constexpr VERDICT accept(i32 answer, SHAPE_TEST_OUT shape = {}, i32 detail = 0) { return {shape, answer, detail, {}}; }
// Tells where it was called, so that a judge can say which tests refuse most.
constexpr VERDICT refuse(std::source_location test = std::source_location::current()) { return {{}, 0, 0, test}; }

constexpr bool is_outside(MEASURE value, i32 lo, i32 hi) { return value < lo || value > hi; }
constexpr bool is_outside(i32 value, i32 lo, i32 hi) { return value < lo || value > hi; }

using VERIFIER = VERDICT (*)(const GLYPH_VIEWS& glyph);

}  // namespace zenk
