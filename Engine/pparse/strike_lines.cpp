/*
 * Answers false to both tests without setting a flag, and splits nothing.
 */
#include "Engine/pparse/strike_lines.h"

namespace zenk {

bool outline_underline_test(POLY_STEP&) { return false; }
bool outline_strike_line_test(POLY_STEP&, i32) { return false; }

POLY_LIST split_at_strike_line(const POLY_STEP&, const PIXELS&) { return {}; }

}  // namespace zenk
