// Handwriting, drawings and dirt that were read as words.
//
// Their letters look like none that the classifiers know. So do those of worn print, but among words of their kind.
#pragma once

#include <span>

namespace zenk {

struct POLY_REGN;

// Marks such words (WORD_ALT::JUNK) where they stand alone or among their like, so that they are not handed over: whole
// blocks and lines of which no word can be right, and on pages that are well read also drawings and single words. Dirt
// is what no letter can be by its size, and marks that no language sets by themselves.
void mark_scrawl(std::span<POLY_REGN* const> text_blocks);

}  // namespace zenk
