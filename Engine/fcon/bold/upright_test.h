// Upright words, by the long straight edges of their stems: what was taken for italic and is not.
#pragma once

#include "Engine/fcon/bold/bold_context.h"

namespace zenk {

// Looks at letters that were read as italic; with `fcon_bold_new` 1 at all.
void letter_upright_test(FCON_BOLD_CTX& context);
void word_upright_vote(GALLEY_WORD& word, GALLEY& galley);

enum class SLANT_STATE { unknown, italic, upright };
// Writes the slant of a word into its letters.
void word_set_slant(GALLEY_WORD& word, SLANT_STATE state, GALLEY& galley);

}  // namespace zenk
