// Which lines of a recognised page may be a line of the true text: those that share the most words with it, or, when it
// shares none, the most runs of three letters.
#pragma once

#include "Engine/truth/alignment/line_pairs.h"

namespace zenk {

// Links the true lines of a pass with their candidates, measured and trimmed. `dense` becomes true when there are so
// many that most lines must look alike.
void align_line_candidates(PAIRING_PASS& pass, bool is_first_pass, bool& dense);
// Drops links to parts of a line that another one claims with much more right.
void filter_line_links(PAIRING_PASS& pass);

}  // namespace zenk
