// What the decision tables of the language pack are asked: the digits of each table's key, with the values they take.
//
// Keys are made, answered by the first pack, and counted for later ones, by these lists alone.
#pragma once

#include <cstddef>
#include <span>
#include <utility>

#include "Engine/classifiers/pack/language_pack.h"
#include "host/base/types.h"

namespace zenk {

namespace key {

// Votes count as in AGREEMENT.
inline constexpr u32 PRE_CONFIDENCE[] = {4, 8};  // csel; zlv 0 to 3 while pcc is silent, else 3 + pcc
inline constexpr u32 CONFIDENCE[] = {4, 4, 5, 3, 5};
// Each 0 silent, 1 first answer, 2 later answer: csel for any of 'I', 'l' and '1'; for each of these in turn zlv or,
// when it has answered, pcc; which of the two it is.
inline constexpr u32 PRE_I_OR_1[] = {3, 3, 3, 3, 2};
inline constexpr u32 I_OR_1[] = {3, 3, 3, 3, 3, 3, 3, 3, 3, 3};  // csel; zlv, pcc and amm for each

// Segmentation. GAP is a bucket of the gap beside the letter, 3 the widest; SPLIT says in which pass it was made.
inline constexpr u32 CONFIRMED[] = {6};  // amm's vote, 5: not of the amm pass
// csel, zlv, GAP, SPLIT, too wide (3 the most), join wanted, misplaced, separable
inline constexpr u32 FIRST_BEFORE_CUTS[] = {4, 4, 4, 4, 4, 2, 2, 2};
// csel and zlv of the letter, of its neighbour, GAP, pcc's mark of both, misplaced of both
inline constexpr u32 NEXT_BEFORE_CUTS[] = {4, 4, 4, 4, 4, 2, 2, 2, 2};
// zlv, SPLIT, join wanted, misplaced, first, text breaks, text touches, separable
inline constexpr u32 FIRST_LATER[] = {4, 4, 2, 2, 2, 2, 2, 2};
// zlv, GAP, pcc's mark, misplaced, first, text breaks, text touches
inline constexpr u32 NEXT_LATER[] = {4, 4, 2, 2, 2, 2, 2};
inline constexpr u32 FIRST_CONFIRMED[] = {4, 5, 4, 2, 2, 2, 2, 2, 2};  // zlv, amm, and the rest as above
inline constexpr u32 NEXT_CONFIRMED[] = {4, 5, 4, 2, 2, 2, 2, 2};
inline constexpr u32 WIDTH[] = {7, 4, 4, 2, 2, 2};      // width, GAP, SPLIT, join wanted, out of place, first
inline constexpr u32 FIRST_BY_PCC[] = {5, 4, 2, 2, 2};  // pcc, pass, join wanted, misplaced, separable
inline constexpr u32 NEXT_BY_PCC[] = {5, 4, 2, 2};      // pcc, GAP, pcc's mark, misplaced

// Dictionary; trigram, alphabetic, capital and top readings; length; deficit; doublings of the worst confidence, second
// score and segmentation; out of place
inline constexpr u32 READING[] = {17, 3, 3, 3, 3, 7, 3, 6, 6, 6, 2};
// Doublings of the worst confidence and segmentation, rare letters, length, doublings of the neighbour; the reading is
// of the dictionary, has no neighbour, has one of the dictionary, lacks a second top reading, so does the neighbour
inline constexpr u32 JUNK[] = {6, 6, 5, 7, 6, 2, 2, 2, 2, 2};

}  // namespace key

std::span<const u32> lp_key_space(LP_QUESTION::KIND kind, i32 table);

// The digits as one number, the last one counting fastest.
template <std::size_t N>
u32 key_of(const u32 (&space)[N], const i32 (&digits)[N]) {
  return [&]<std::size_t... I>(std::index_sequence<I...>) {
    u32 number = 0;
    ((number = number * space[I] + static_cast<u32>(digits[I])), ...);
    return number;
  }
  (std::make_index_sequence<N>());
}

}  // namespace zenk
