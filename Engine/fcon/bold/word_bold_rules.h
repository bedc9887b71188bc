// Bold is decided by words. Rules push a word towards bold or regular by votes; evidence of its letters for the other
// side uses votes up.
#pragma once

#include "Engine/fcon/bold/bold_context.h"

namespace zenk {

void word_vote_bold(GALLEY_WORD& word);
void word_vote_regular(GALLEY_WORD& word);
// For words of up to four letters, where more than half is too little.
bool word_mostly_bold(const GALLEY_WORD& word);
// At least half of the letters are as high as in a heading.
bool word_is_tall(const FCON_BOLD_CTX& context, const GALLEY_WORD& word);

// From bold letters to bold words: by the letters, the neighbours, the other words of the font, and the whole page.
// `page_handle` knows the zones: words of tables are judged more strictly.
void word_bold_rules(FCON_BOLD_CTX& context, const CPage& page_handle);

}  // namespace zenk
