// Words that no dictionary has, but for one letter that wear has made another of.
//
// An "e" without its bar is a "c", and no classifier can know better; others are doubtful by their shape. Where another
// letter makes a word, and only one does, it was meant.
#pragma once

#include <span>

#include "host/text/word_machines.h"

namespace zenk {

struct POLY_REGN;

void mend_worn_letters(std::span<POLY_REGN* const> regions, PFSM_FACTORY& dictionary);

}  // namespace zenk
