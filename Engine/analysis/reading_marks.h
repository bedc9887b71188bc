// Marks on letters and candidates that say which of them make up the text that was chosen.
#pragma once

#include <span>

#include "host/base/types.h"

namespace zenk {

struct POLY_REGN;

using TEXT_BLOCKS = std::span<POLY_REGN* const>;

i32 count_region_words(TEXT_BLOCKS blocks);

// Marks the letters of the first reading (LETTER_REC::FIRST).
void flag_reading_letters(TEXT_BLOCKS blocks);
// Letters (LETTER_REC::CHOSEN) and candidates (CHOICE::Opt) of the final reading, the spaces behind its words included.
void clear_reading_marks(TEXT_BLOCKS blocks);
void mark_reading(TEXT_BLOCKS blocks);

// Closing parentheses that stand one below the other, as behind the numbers of a list, are no junk.
void CheckLegalParentheses(TEXT_BLOCKS blocks);

// Which candidates of the text count as rejected (CHOICE::Rej) when it is compared with a ground truth.
enum class REJECTED { NONE, WORD_NOT_DONE, WITHOUT_SECOND_OPINION, WITHOUT_TEMPLATE };
void set_reading_reject_marks(TEXT_BLOCKS blocks, REJECTED which);

}  // namespace zenk
