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
// For limits in the code: right_in(0.95) is the confidence of what is right in 95 of 100 cases.
constexpr i32 right_in(f64 share) { return static_cast<i32>(81920 * __builtin_log10(share)); }
inline f64 share_of_confidence(i32 confidence) { return std::pow(10.0, confidence / 81920.0); }

}  // namespace zenk
