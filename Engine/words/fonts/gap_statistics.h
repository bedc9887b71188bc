// How far apart letters and words stand, for each font, and for lines that are set tighter or wider than the page.
#pragma once

#include <span>

#include "Engine/words/fonts/font_record.h"

namespace zenk {

// Fills the gaps of all fonts, and hangs a record on each line whose gaps clearly differ from its font's.
void fontmgr_gap_statistics(std::span<POLY_REGN* const> regions, const LangPack& pack, FONT_LIST& fonts);

}  // namespace zenk
