// Fonts that were found apart and are one, and which of them are bold.
#pragma once

#include <span>

#include "Core/ocrclass/characters/font_statistics.h"
#include "Core/ocrclass/records/region.h"

namespace zenk {

struct LangPack;

// The second pass lets the local darkness of the print explain part of a difference.
enum class MERGE_PASS { FIRST, SECOND };

// Merges the font at `place` into the one before it that is most like it. Whether there is one.
bool fontmgr_merge_font(std::size_t place, MERGE_PASS pass, const LangPack& pack, FONT_LIST& fonts);
// All of them, from the last one on; then undecided fonts become bold or light where that is clear.
void fontmgr_merge_pass(MERGE_PASS pass, const LangPack& pack, FONT_LIST& fonts);

bool fontmgr_heights_compatible(const FONTSTAT& a, const FONTSTAT& b);
// Above 0: their letters have the same thickness, class by class; below 0: they have not; 0: nobody knows.
int fontmgr_class_boldness_compare(const FONTSTAT& a, const FONTSTAT& b, MERGE_PASS pass, const LangPack& pack);
int fontmgr_stroke_width_compare(const FONTSTAT& a, const FONTSTAT& b);  // the same by all strokes: 1, 0, -1

// Sets the votes so that every bold font is clearly heavier than every light one.
void fontmgr_unify_boldness(FONT_LIST& fonts);
// In a book the body font is light, whatever it measures, and so are those that stand in its lines without being much
// smaller than it.
void fonts4books(FONT_LIST& fonts, std::span<POLY_REGN* const> regions);

// Drops merged fonts, numbers the others anew from 1 on, and gives the words these numbers.
void fontmgr_remap_fonts(std::span<POLY_REGN* const> regions, FONT_LIST& fonts);

}  // namespace zenk
