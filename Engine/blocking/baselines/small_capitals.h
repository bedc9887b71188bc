// Lines in small capitals: "GEORGE & HINSDALE", with larger initials.
//
// Their letters look like an "x" and its like beside tall ones, but for one thing: only words begin with a tall letter,
// and none descends.
#pragma once

#include "Engine/blocking/records/line_blocking.h"

namespace zenk {

// Takes the low letters of such a line for its capitals. Leaves lines alone whose letters have been read.
void settle_small_capitals(const BK_LINE& line, XheightRecord& size);

}  // namespace zenk
