// Words that no dictionary has, but for one letter that wear makes of another.
//
// An "e" without its bar is a "c", and no classifier can know better. Where the other letter makes a word, and only one
// does, it was meant.
#pragma once

#include <span>

#include "host/text/word_machines.h"

namespace zenk {

struct POLY_REGN;

void mend_worn_letters(std::span<POLY_REGN* const> regions, PFSM_FACTORY& dictionary);

}  // namespace zenk
