// Words whose font differs from that of their neighbours, and words without one: each gets the font that suits it best.
#pragma once

#include <span>

#include "Core/ocrclass/characters/font_statistics.h"
#include "Core/ocrclass/records/region.h"
#include "Engine/words/fonts/stroke_grid.h"

namespace zenk {

struct LangPack;

void fontmgr_odd_words(std::span<POLY_REGN* const> regions, const LangPack& pack, STROKE_GRID& grid,
                       FONTSTAT_TABLE& table);
void fontmgr_fill_fontless_words(std::span<POLY_REGN* const> regions, const LangPack& pack, STROKE_GRID& grid,
                                 FONTSTAT_TABLE& table);

}  // namespace zenk
