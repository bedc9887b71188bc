// Words in small capitals: capitals that stand clearly lower than those of their line.
//
// A line's capitals fall into two heights, or its own and that of the line before. Words whose letters all have one of
// the two, and some the lower one, are small capitals: what was read as small letters like "o" or "s" are capitals,
// too. Runs of such words get a font of their own with the size of their capitals.
//
// Off by default: `runSetSmallcaps` asks for it.
#pragma once

#include <span>

namespace zenk {

struct POLY_REGN;

// Marks the letters of such words (CLUMP::CAPITALS_WORD, FULL_CAPITAL) and the words (WORD_ALT::SMALL_CAPITALS).
void setup_char_sizes(std::span<POLY_REGN* const> text_blocks);

}  // namespace zenk
