// Chooses the text of a region: the best sequence of its word alternatives.
#pragma once

#include "Core/ocrclass/records/region.h"

namespace zenk {

struct LangPack;

// Sets the region's chosen words, from left to right, by the scores of their first readings. One of a dictionary that
// spans a space wins over two words apart.
void regroup_words(const LangPack& pack, POLY_REGN& region);

}  // namespace zenk
