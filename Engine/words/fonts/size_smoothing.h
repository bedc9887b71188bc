// A last look at the fonts, now that the words are read: one that stands alone between words of another font may be of
// that font, and sizes that a word contradicts are those of its neighbours.
#pragma once

#include <span>

#include "Core/ocrclass/characters/font_statistics.h"
#include "Core/ocrclass/records/region.h"

namespace zenk {

struct LangPack;

void paws_size_smoothing(std::span<POLY_REGN* const> regions, const LangPack& pack, FONTSTAT_TABLE& table);

}  // namespace zenk
