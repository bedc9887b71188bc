// Rectangles on drawn pages, whose pixels and letters are exact: edges move to where the colour changes, and off the
// letters.
#pragma once

#include <optional>

#include "host/base/geometry.h"

namespace zenk {

class CLetterCont;
class CPage;

// Moves each side by up to four pixels to where the page's colour image changes its colour. Nothing moves when that has
// another size than the page, or when `cpparse_runfitrect2` is off.
I2BOX fit_rect2(const CPage& page, const I2BOX& box, RGB8 colour);

// Moves the sides so that each letter that one cuts lies on the side where more of the cut letters' area is. Nothing
// when one would have to go too far.
std::optional<I2BOX> rect_clear_pdf_letters(const I2BOX& box, const CLetterCont& letters);

}  // namespace zenk
