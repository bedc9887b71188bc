// Types of a typewriter that have worn to another letter.
//
// A machine prints the same damage on the whole page: where the right side of its "o" has gone, every "to" is a "tc".
// One such word says little, but many that one exchange turns into words of the dictionary tell which type it is. What
// else the exchange makes a word of is read so, too.
#pragma once

#include <span>

#include "host/text/word_machines.h"

namespace zenk {

struct POLY_REGN;

void mend_worn_types(std::span<POLY_REGN* const> regions, PFSM_FACTORY& dictionary);

}  // namespace zenk
