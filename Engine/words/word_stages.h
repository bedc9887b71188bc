// Word recognition: from the clumps of text lines to words, their readings and their fonts.
//
// All stages report their progress, and return at once when the job is to stop.
#pragma once

#include <span>
#include <vector>

#include "host/base/types.h"

namespace zenk {

struct KNOWN_LETTERS;
struct POLY_REGN;

// Breaks the lines into words and reads their letters. `known_letters` may be null. Blocks without a word leave the
// list. The code that the job ends with.
RECERR run_word_pipeline(std::vector<POLY_REGN*>& text_blocks, KNOWN_LETTERS* known_letters);

// The passes over the words after that; `word_count` is that of all blocks.
void paws_prerecognize(std::span<POLY_REGN* const> text_blocks, i32 word_count);      // with the dictionaries
void paws_precore_classify(std::span<POLY_REGN* const> text_blocks, i32 word_count);  // reads doubtful letters again
void paws_run(std::span<POLY_REGN* const> text_blocks, i32 word_count);               // until no word changes
// What the fonts of all words tell: their sizes, and where spaces are missing or too many. Then all repairs of the
// text. False: the job was stopped.
bool SetupFonts(std::span<POLY_REGN* const> text_blocks, i32 word_count);

}  // namespace zenk
