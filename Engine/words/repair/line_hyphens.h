// Words that a line breaks: a hyphen that is worn, or touches the letter before it, passes for a letter or a full stop.
#pragma once

#include <span>

#include "host/text/word_machines.h"

namespace zenk {

struct CHOSEN_WORD;
struct POLY_REGN;

// Reads the hyphen where the word goes on in the next line.
void settle_line_hyphens(std::span<POLY_REGN* const> regions, PFSM_FACTORY& dictionary);

// Whether the word ends with a hyphen, and makes a known one with what follows.
bool is_part_of_known_word(const CHOSEN_WORD& word, PFSM_FACTORY& dictionary);

}  // namespace zenk
