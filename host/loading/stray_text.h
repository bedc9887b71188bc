// What was read as text and is none: dirt, and what a pen has written between typed lines or beside them.
#pragma once

#include <cstddef>
#include <vector>

#include "host/page/page.h"
#include "host/page/printed_text.h"

namespace zenk {

struct LETTER_SPAN {
  std::size_t first = 0, end = 0;
};

// Takes a word or a whole line out, a word with one of the spaces beside it. What ended with it ends with the letter
// before. Cells of tables keep theirs. `votes` learn where their letters are now; may be null.
void take_out(LETTER_SPAN text, std::vector<LETTER>& letters, std::vector<WORD_VOTE>* votes);

// Takes out short lines that hardly make sense where other text stands level with them, and on typed pages also those
// in another size than the machine's. So are single strokes that begin or end a line.
void take_out_strays(CPage& page, std::vector<WORD_VOTE>* votes);

}  // namespace zenk
