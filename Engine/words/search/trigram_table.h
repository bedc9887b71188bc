// How likely a character is after the two before it, by classes of characters.
//
// "vtdata.bin" in the data folder holds the scores, as logarithms of probabilities; it is read once. The reader and the
// writer of the file stand in one source, so that they cannot drift apart.
#pragma once

#include <array>
#include <span>
#include <string>
#include <vector>

#include "host/base/types.h"

namespace zenk {

// 0 when the table is there; -1 with a log entry when the file is missing or damaged. Nothing half-read stays behind,
// and the next call tries again.
int trigram_table_load();

// The score of c3 after c1 and c2, in the unit of all confidences. A space as c3 is scored by the tables of `language`,
// LANG_ALL for none. Mode 1 knows kinds of characters alone, mode 2 the letters themselves.
i32 trigram_score(u16 c1, u16 c2, u16 c3, i32 language, int mode);

}  // namespace zenk
