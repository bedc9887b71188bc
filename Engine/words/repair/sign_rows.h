// Rows of one repeated sign, "********" or "# # # #", as receipts and listings part their text with.
//
// Where such signs are worn or touch, each comes out as another letter. The row shows in its ink all the same: it looks
// the same a step further on, from end to end. Rows of dashes and dots are rules by now, and stand in no word.
#pragma once

#include <span>

namespace zenk {

struct POLY_REGN;

// Lets the words of such a row be one, of as many signs as there are steps, and settled (WORD_ALT::EXCLUDED). Where no
// letter shows which sign it is, the row is left out as a rule would be (WORD_ALT::JUNK). Rows of one letter or figure,
// as hidden card numbers are, stay as they were read.
void settle_sign_rows(std::span<POLY_REGN* const> text_blocks);

}  // namespace zenk
