// Names that the dictionary lacks, and that the page has more than once.
#pragma once

#include <span>

namespace zenk {

class PFSM_FACTORY;
struct POLY_REGN;

// An unknown word that differs in a letter or two from one that was read the same several times is that word, where its
// letters do not speak against it.
void settle_repeated_words(std::span<POLY_REGN* const> regions, PFSM_FACTORY& dictionary);

}  // namespace zenk
