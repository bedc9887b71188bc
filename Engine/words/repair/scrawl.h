// Handwriting, drawings and dirt that were read as words.
//
// Their letters look like none that the classifiers know. So do those of worn print, but among words of their kind.
#pragma once

#include <span>

namespace zenk {

struct POLY_REGN;

// Marks such words (WORD_ALT::JUNK) where they stand alone or among their like, so that they are not handed over. A
// page that is hard to read as a whole keeps all it has.
void mark_scrawl(std::span<POLY_REGN* const> text_blocks);

}  // namespace zenk
