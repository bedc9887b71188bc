// Sorts the words of a page into fonts, and measures each: heights, strokes, slant, widths of letters, gaps.
//
// A font is a group of words that agree in all of that. Words find theirs one after the other; fonts that turn out to
// be one are merged, and words that stand alone among others are looked at again. The page's fonts then stand in
// page_fonts(), and each word knows its own by index.
#pragma once

#include <span>

#include "Core/ocrclass/records/region.h"

namespace zenk {

struct LangPack;

void fontmgr_run(std::span<POLY_REGN* const> regions, const LangPack& pack);

// Sets the levels of every clump from the heights of its word's font. Letters whose levels change are to be classified
// anew: they lose their candidates.
void fontmgr_set_ranges_from_fonts(std::span<POLY_REGN* const> regions);

// Sets each region's dominant font from its chosen words.
void regions_dominant_font(std::span<POLY_REGN* const> regions);

}  // namespace zenk
