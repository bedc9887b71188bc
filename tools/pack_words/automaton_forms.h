// The words that a morphological automaton accepts. Translation systems have one where nobody has made a spelling
// dictionary.
#pragma once

#include <iosfwd>
#include <string>

#include "host/base/types.h"

namespace zenk {

// Adds the forms to `lines`, one a line, in UTF-8. `automaton` is what lt-print of lttoolbox prints: a transition a
// line, as "from, to, read, written, weight", and the states that end a word. Only words of the
// language's own letters are taken: some automata also know what looks like them.
void add_automaton_forms(std::istream& automaton, i32 language, std::string& lines);

}  // namespace zenk
