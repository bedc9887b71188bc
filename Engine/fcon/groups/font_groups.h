// From letters to fonts.
//
// Letters that look alike to the pixel are printed from one font, and so are the words that they stand in: such words
// make a group. A group is measured as a whole; then groups become fonts, line by line at first, since neighbours are
// mostly set alike, and at last across the page. Boldness is no matter here: a font has regular and bold words.
//
// The functions are called in this order.
#pragma once

#include <span>

#include "Engine/fcon/records/font_record.h"

namespace zenk {

// Needs the galley's words. Gives letters a group, their slant and their style.
void font_groups_build(FCON_PAGE_CTX& page, GALLEY& galley);
// Tells fixed pitch from proportional type in each group.
void group_pitch_stats(FCON_PAGE_CTX& page, const GALLEY& galley);
// From here on letters have the numbers of fonts.
void fonts_build(FCON_PAGE_CTX& page, GALLEY& galley);
// Serif or sans serif, by the letters of each font.
void font_styles_vote(FCON_PAGE_CTX& page, const GALLEY& galley);
// Typewriters have thin letters on wide feet: the pitch of fonts that were too rare to measure it.
void font_marks_thin(FCON_PAGE_CTX& page, const GALLEY& galley);
// Letters without a font get the one of their neighbours that suits them, or a new one.
void fonts_fill_gaps(FCON_PAGE_CTX& page, GALLEY& galley);
// The pitch of whole fonts, which is surer than that of their groups.
void font_pitch_stats(FCON_PAGE_CTX& page, const GALLEY& galley);

// --- Shared by these steps ---

// What the letters say together; their heights, slant and style must be known.
FCON_FONT measure_letters(const GALLEY& galley, std::span<const i32> letters);
// 0 nothing, 1 upright, from 3 on slanted: what most letters of a word say.
i32 word_slant_class(std::span<const GALLEY_LETTER> word);
// A word in small capitals: 1 yes, -1 no, 0 it may be.
i32 word_small_caps_test(std::span<const GALLEY_LETTER> word);

enum class FONT_MATCH {
  neighbours,  // may two words of a line share a font?
  page,        // are two fonts of a page the same?
  gap,         // does a font suit letters that have none?
};
struct FONT_LIKENESS {
  i32 score = 0;             // 0: they may not share a font
  i32 height_distance = -1;  // pixels; -1: not known
};
FONT_LIKENESS font_compare(const FCON_FONT& a, const FCON_FONT& b, FONT_MATCH match);
// Makes `a` the record of both.
void font_merge(FCON_FONT& a, const FCON_FONT& b);

}  // namespace zenk
