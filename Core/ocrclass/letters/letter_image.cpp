/*
 * Draws a letter into a bitmap of its box plus margins, from its joined clump, its image or its
 * single clumps. Both public functions share one routine and differ only in whether places and
 * shapes are turned by half a turn.
 */
#include "Core/ocrclass/letters/letter_image.h"

#include "Core/ocrclass/letters/letter_operations.h"
#include "Core/ocrclass/outlines/outline_drawing.h"
#include "Core/ocrclass/records/chain_outline.h"
#include "Core/ocrclass/records/clump.h"

namespace zenk {

namespace {

constexpr i32 RESOLUTION = 300;

PIXELS render(const LETTER_REC& letter, const DLIST<CLUMP>& clumps, const MARGINS& margins, bool turned) {
  const I2BOX& box = letter.box;
  PIXELS bitmap;
  // When this fails, the caller gets the bitmap as the failed allocation left it.
  if (!bitmap.allocate(margins.left + box.width() + margins.right, margins.top + box.height() + margins.bottom, 1,
                       RESOLUTION, RESOLUTION))
    return bitmap;

  if (!letter.joined_clump && letter.image) {
    PIXELS image = *letter.image;
    if (turned) image.rotate(2);
    bitmap.paste_in(image, margins.left, margins.top);
    return bitmap;
  }

  const auto draw = [&](const CLUMP& clump) {
    for (const POLY_STEP* outline : clump.outlines) {
      const I2BOX& part = outline->box;
      // Turned, the distance to the box's right edge becomes the distance from the left. With the
      // box at 10 to 30 and a part at 12 to 18, x is the margin plus 2, or plus 12 when turned.
      const i32 x = margins.left + (turned ? box.x1 - part.x1 : part.x0 - box.x0);
      const i32 y = margins.top + (turned ? box.y1 - part.y1 : part.y0 - box.y0);
      // An outline that reaches out is left out whole; on the right the rows' padding still counts.
      const bool fits =
          x >= 0 && y >= 0 && x + part.width() <= bitmap.bytes_per_line() * 8 && y + part.height() <= bitmap.y_size();
      if (fits) (turned ? outline_fill_into_pixels_turned : outline_fill_into_pixels)(*outline, x, y, bitmap);
    }
  };
  if (letter.joined_clump)
    draw(*letter.joined_clump);
  else
    for (const CLUMP* clump : LETTER_CLUMPS(letter, clumps)) draw(*clump);
  return bitmap;
}

}  // namespace

PIXELS letter_render_pixels(const LETTER_REC& letter, const DLIST<CLUMP>& clumps, const MARGINS& margins) {
  return render(letter, clumps, margins, false);
}

PIXELS letter_render_bitmap(const LETTER_REC& letter, const DLIST<CLUMP>& clumps, const MARGINS& margins) {
  return render(letter, clumps, margins, true);
}

}  // namespace zenk
