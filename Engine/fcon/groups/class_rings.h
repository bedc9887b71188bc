// The letters of a page by their character, and those of one character by their font.
#pragma once

#include <span>
#include <vector>

#include "Engine/fcon/records/galley.h"

namespace zenk {

using LETTER_RING = std::vector<i32>;  // letters of the galley, in reading order

enum class RING_LETTERS {
  all,
  in_groups,  // without signs and what is left out of its group
  plain,      // of these, without accents
};
// A ring for each character class; some are empty.
std::vector<LETTER_RING> class_rings_build(const GALLEY& galley, RING_LETTERS which);

// A ring for each font, in the order of their first letters. Letters without a font stand alone, each in its own.
std::vector<LETTER_RING> class_ring_split_fonts(const LETTER_RING& ring, const GALLEY& galley);

}  // namespace zenk
