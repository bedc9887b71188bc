// The one unit of all scores that say how sure something is: 81920 times the decimal logarithm of the share of cases in
// which it was right. 0 is certain, -1824 right in 95 of 100 cases, -3748 in 90, -24660 in half of them.
#pragma once

#include <cmath>

#include "Core/ocrclass/records/letter.h"
#include "host/base/types.h"

namespace zenk {

// Truncated toward 0, and NO_CONFIDENCE for shares that cannot be told from none.
inline i32 confidence_of_share(f64 share) {
  if (!(share > 0)) return NO_CONFIDENCE;
  const f64 value = 81920 * std::log10(share);
  return value > NO_CONFIDENCE ? static_cast<i32>(value) : NO_CONFIDENCE;
}
// For limits in the code: right_in(0.95) is the confidence of what is right in 95 of 100 cases. Only some compilers
// know the logarithm of a constant, so its series stands here.
constexpr i32 right_in(f64 share) {
  constexpr f64 LOG_10 = 2.302585092994045684, LOG_2 = 0.693147180559945309, ROUNDING = 1e-6;
  f64 log = 0;
  for (; share < 0.7; share *= 2) log -= LOG_2;
  const f64 t = (share - 1) / (share + 1);
  f64 power = t;
  for (i32 n = 1; n < 40; n += 2, power *= t * t) log += 2 * power / n;
  return static_cast<i32>(81920 * log / LOG_10 - ROUNDING);  // whole numbers stay whole
}
inline f64 share_of_confidence(i32 confidence) { return std::pow(10.0, confidence / 81920.0); }

}  // namespace zenk
