// Puts the clumps of a word together anew, for those who know what it says.
//
// What keeps a letter from being read is often dirt beside it. The smallest outlines are left out, one size after the
// other, until the letters spell the text. Or reference boxes tell where letters begin and end.
#pragma once

#include <span>

#include "Engine/chop/search/letter_chopping.h"

namespace zenk {

struct POLY_STEP;
struct XY_BOX;

enum class RESEGMENTED : i32 { AS_BEFORE = 0, DIVIDED = 6, FAILED = 9 };
// Looks for combined candidates that spell the codes over the clumps from `first` up to `end`, leaving out dirt where
// that helps; with a null end (that of the region's list) nothing is left out. `first` becomes the first clump of the
// new division. When it fails the line is as it was.
RESEGMENTED resegment_to_boxes(std::span<const u16> codes, CLUMP*& first, CLUMP* end, const PIECE_READERS& readers);

// Takes these outlines out of the clumps from `first` up to `end` and puts them with the region's specks. Clumps that
// lose all end, and letters that look different now lose their candidates. The first clump that is left, or `end`.
CLUMP* letter_for_box(CLUMP& first, CLUMP* end, std::span<POLY_STEP* const> left_out, POLY_REGN& region);

// Cuts the letter at an edge of the one or two reference boxes that it covers; `right` may be null. The letter of the
// left part, or of the upper one; null when the letter fits.
LETTER_REC* pchop_at_reference(LETTER_REC& letter, const XY_BOX& left, const XY_BOX* right, POLY_REGN& region);

// The letter from `first` up to `end`, which is made when there is none; null when a space lies among the clumps.
LETTER_REC* letter_over_clumps(CLUMP& first, CLUMP* end, const DLIST<CLUMP>& clumps);

}  // namespace zenk
