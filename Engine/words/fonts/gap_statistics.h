// How far apart letters and words stand, for each font, and for lines that are set tighter or wider than the page.
#pragma once

#include <span>

#include "Core/ocrclass/characters/font_statistics.h"
#include "Core/ocrclass/records/region.h"

namespace zenk {

struct LangPack;

// Fills the gaps of all fonts, and hangs a record on each line whose gaps clearly differ from its font's.
void fontmgr_gap_statistics(std::span<POLY_REGN* const> regions, const LangPack& pack, FONTSTAT_TABLE& table);

}  // namespace zenk
