// A word of the page told to a person: a line for each letter, before all that the engine knows of it.
#pragma once

#include <string>

#include "Core/ocrclass/records/word_lattice.h"

namespace zenk {

// What its letters say, how sure that is, which classifiers read them so, and which step had the last word.
std::string word_summary(const WORD_ALT& word);
// The abbreviations of all that follows.
extern const char WORD_LEGEND[];

}  // namespace zenk
