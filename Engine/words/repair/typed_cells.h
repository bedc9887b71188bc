// Typed words with more letters than cells.
//
// A typewriter prints one letter in each cell. Where two were read in one, worn strokes of a single letter have been
// taken apart: what stands there is read again as a whole, if that makes a word. It has one dash, too.
#pragma once

#include <span>

#include "host/text/word_machines.h"

namespace zenk {

struct POLY_REGN;

void mend_typed_words(std::span<POLY_REGN* const> regions, PFSM_FACTORY& dictionary);

}  // namespace zenk
