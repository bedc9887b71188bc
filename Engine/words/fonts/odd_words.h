// Words whose font differs from that of their neighbours, and words without one: each gets the font that suits it best.
#pragma once

#include <span>

#include "Engine/words/fonts/font_record.h"
#include "Engine/words/fonts/stroke_grid.h"

namespace zenk {

void fontmgr_odd_words(std::span<POLY_REGN* const> regions, const LangPack& pack, STROKE_GRID& grid, FONT_LIST& fonts);
void fontmgr_fill_fontless_words(std::span<POLY_REGN* const> regions, const LangPack& pack, STROKE_GRID& grid,
                                 FONT_LIST& fonts);

}  // namespace zenk
