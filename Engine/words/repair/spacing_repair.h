// Decides every gap of the text once more, now that the words are read and their fonts are known.
//
// A gap inside a word that is as wide as the font's word gaps parts it; a space as narrow as its letter gaps goes. What
// lies between becomes a weak space, which the dictionary may take either way. Figures are judged by their pitch, marks
// between figures by the cells around them.
#pragma once

#include "Core/ocrclass/records/region.h"

namespace zenk {

class PFSM_FACTORY;

// Whether something changed. The alternatives concerned are WORD_ALT::STALE and have no readings then, and the region
// has no chosen words: read and regroup it anew.
bool fix_spacing(POLY_REGN& region, PFSM_FACTORY& dictionary);
// The same without what fonts have shown of figures and marks, and without a dictionary.
bool fix_spacing_basic(POLY_REGN& region);
// The same for compounds alone: parts that stand far apart are words. Off by default: `paws_fix_compounds` asks
// for it.
bool fix_compounds(POLY_REGN& region);

}  // namespace zenk
