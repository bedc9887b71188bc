// Two readings of one scan: words that the second one is surer of go to the first.
#pragma once

#include "host/page/page.h"

namespace zenk {

// Both pages show the same scan, at any scale; the second one may do so from its row `first_row` on. The letters that
// come take the places, zones and end marks of those that they replace. One word may come in the place of two, or two
// in the place of one. How many times letters came.
i32 take_better_words(CPage& page, CPage& other, i32 first_row = 0);

}  // namespace zenk
