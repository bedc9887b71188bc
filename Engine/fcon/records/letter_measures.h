// What the page's image says about one letter: its ink, the width of its strokes, the paper within it.
#pragma once

#include <optional>

#include "Engine/fcon/records/galley.h"
#include "host/base/geometry.h"

namespace zenk {

// Counts the letter's pixels, and writes down how wide its stems are, where its shape tells.
i32 letter_ink_and_stroke(GALLEY_LETTER& letter, const PIXELS& image);

// Mean width of the first stroke at a height that suits the character; nothing for one that has no such place.
std::optional<i32> letter_stroke_width(const GALLEY_LETTER& letter, const PIXELS& image);

enum class ALONG { rows, columns };
// Paper between strokes, in percent of the ink: thin type has much. Nothing without ink.
std::optional<i32> letter_gap_ratio(const GALLEY_LETTER& letter, const PIXELS& image, ALONG along);

// The corner where the ink of its top row begins, or else of its bottom row; nothing when both begin at the box's side.
std::optional<I2COORD> letter_corner_run(const GALLEY_LETTER& letter, const PIXELS& image);

// Pixels of the letter's box, and those of them that have paper beside them or lie at the box's sides.
struct PIXEL_COUNTS {
  i32 area = 0, edge = 0;
};
PIXEL_COUNTS box_pixel_counts(const GALLEY_LETTER& letter, const PIXELS& image);

// Ink of what spans the letter's middle column, in percent of its box: without pieces of letters that reach into it.
i32 letter_density(const GALLEY_LETTER& letter, const PIXELS& image);

}  // namespace zenk
