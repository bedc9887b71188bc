// Reads words anew whose letters were cut or joined in the wrong places.
//
// Where letters touch or fall apart, the pieces of one are often letters, too: "mm" reads as "nnn", "hm" as "lnn".
// Here a word is read along all borders that its letters may have, and the dictionary is followed along what lies
// between them.
#pragma once

#include <span>

#include "host/text/word_machines.h"

namespace zenk {

struct POLY_REGN;

void mend_touching_words(std::span<POLY_REGN* const> regions, PFSM_FACTORY& dictionary);

}  // namespace zenk
