/*
 * Answers from the boxes of reference_grid() instead of from the image. For reading, the first
 * overlapping box that matches the letter is turned into one candidate: its code, a split or a
 * reject. For cutting, the letter's one or two neighbours in the grid are compared with its edges,
 * and the first edge that sticks out gives the cut. Both sides allow 2 pixels of difference, and
 * both need the grid to be filled beforehand.
 */
#include "Engine/classifiers/modules/reference_boxes.h"

#include "Core/ocrclass/characters/character_codes.h"
#include "Core/ocrclass/records/letter.h"
#include "Engine/chop/column_chopper.h"

namespace zenk {

namespace {

constexpr i32 NO_SCORE = 127;  // these candidates take no part in any vote

bool is_between(i32 low, i32 value, i32 high) { return low <= value && value <= high; }

// The first match wins, even if a later box would fit exactly. With no match `around` stays null,
// which leads to a reject, so there is an answer in every case and the result is 1.
i32 pclass_classify(const LETTER_TO_READ& letter, CHOICE_LIST& found) {
  const XY_BOX* around = nullptr;
  for (const XY_BOX* reference : reference_grid().overlapping(letter.letter.box))
    if (!around && refbox_match(letter.letter, reference) != REFBOX_MATCH::NONE) around = reference;
  refbox_mark_match(letter.letter, around, found);
  return 1;
}

}  // namespace

REFBOX_MATCH refbox_compare(const I2BOX& own, const XY_BOX* reference) {
  constexpr i32 MARGIN = 2;
  if (!reference || reference->code == CODE_NULL) return REFBOX_MATCH::NONE;
  const I2BOX box = grid_box(*reference);
  // Each edge is compared by itself. Against a box from 10 to 30, a letter from 12 to 28 is exact
  // in that direction, one from 10 to 20 can only be inside, and one from 5 to 30 is neither.
  const bool is_exact = is_between(-MARGIN, own.x0 - box.x0, MARGIN) && is_between(-MARGIN, own.x1 - box.x1, MARGIN) &&
                        is_between(-MARGIN, own.y0 - box.y0, MARGIN) && is_between(-MARGIN, own.y1 - box.y1, MARGIN);
  if (is_exact) return REFBOX_MATCH::EXACT;
  I2BOX around = box;
  around.outset(MARGIN);
  return around.contains(own) ? REFBOX_MATCH::INSIDE : REFBOX_MATCH::NONE;
}

REFBOX_MATCH refbox_match(LETTER_REC& letter, const XY_BOX* reference) {
  const REFBOX_MATCH match = refbox_compare(letter.box, reference);
  if (match == REFBOX_MATCH::EXACT) letter_set_flags(letter, LETTER_REC::MATCHED);
  return match;
}

void refbox_mark_match(LETTER_REC& letter, const XY_BOX* reference, CHOICE_LIST& candidates) {
  const REFBOX_MATCH match = refbox_match(letter, reference);
  // The reference may be null, but its code is read only after EXACT, which refbox_compare does
  // not return for null.
  const u16 code = match == REFBOX_MATCH::EXACT    ? reference->code
                   : match == REFBOX_MATCH::INSIDE ? u16{CODE_SPLIT}
                                                   : u16{CODE_REJECT};
  choice_for_code(candidates, code, NO_SCORE, CHOICE::GTRUTH);
}

CLASSIFIER_ENTRIES pclass_module() {
  return {.control = [](const CLASSIFIER_SETTINGS&) { return u32{CHOICE::GTRUTH}; },
          .classify_image = [](const LETTER_TO_READ& letter, const PIXELS&,
                               CHOICE_LIST& found) { return pclass_classify(letter, found); }};
}

std::optional<CHOP_CUT> pchop_cut_position(const XY_BOX& left, const XY_BOX* right, const LETTER_REC& letter,
                                           const PIXELS& bitmap) {
  constexpr i32 MARGIN = 2;
  const I2BOX& box = letter.box;
  // Runs from the bottom edge upwards, hence the negative height: y0 10 and y1 40 give a start at
  // 40 and a vector of -30.
  const auto upright = [&](i32 x, i32 value) {
    CHOP_CUT cut;
    cut.value = value;
    cut.point = {static_cast<i16>(x), box.y1};
    cut.vector = {0, static_cast<i16>(box.y0 - box.y1)};
    return cut;
  };
  const auto level = [&](i32 y, i32 from, i32 to) {
    CHOP_CUT cut;
    cut.point = {static_cast<i16>(from), static_cast<i16>(y)};
    cut.vector = {static_cast<i16>(to - from), 0};
    return cut;
  };
  // The misfits are tried in a fixed order (left, overlap, right, top, bottom), and only the first
  // found is returned.
  if (left.left > box.x0 + MARGIN) return upright(left.left, 1);
  if (right && right->left <= left.right) {
    // One reaches over the other: a straight cut would take a part of each.
    if (std::optional<CHOP_CUT> slanted = vp_find_in_range(letter, bitmap, right->left - 1, left.right + 2))
      return slanted;
    // Halfway through the overlap: with left.right 50 and right->left 47 the cut stands at 49.
    return upright((left.right + 1 + right->left) / 2, 0);
  }
  // A reference box includes its last column, while x1 is the column after the letter's last;
  // hence the + 1.
  if (left.right + 1 < box.x1 - MARGIN) return upright(left.right + 1, 0);
  if (left.top > box.y0 + MARGIN) return level(left.top, box.x1, box.x0);
  if (left.bottom + 1 < box.y1 - MARGIN) return level(left.bottom + 1, box.x0, box.x1);
  return {};
}

std::optional<CHOP_CUT> pchop_chop(LETTER_REC& letter, const PIXELS& bitmap, const DLIST<CLUMP>&, const POLY_REGN&) {
  const GRID_MATCH<const XY_BOX> match = grid_neighbours(reference_grid(), letter.box);
  if (!match.first) return {};
  return pchop_cut_position(*match.first, match.second, letter, bitmap);
}

}  // namespace zenk
