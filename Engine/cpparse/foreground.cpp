/*
 * Decides whether colours are kept, and for which zones. Without a wish for colours they are only
 * cleared. Otherwise mark_backgrounds must run first, as the last loop takes the colour from zones
 * without its flag; that loop also runs when the step between them reports an error.
 */
#include "Engine/cpparse/foreground.h"

#include "Engine/cpparse/foreground/letter_colours.h"
#include "host/base/log.h"

namespace zenk {

namespace {

constexpr u32 WHITE = 0xffffff;

void clear_colours(CPage& page) {
  for (int i = 0; i < page.OCRZoneCount(); ++i) {
    CZone& zone = page.OCRZone(i);
    zone.colour |= NO_COLOUR;
    if (zone.type != WT_TABLE || !zone.table) continue;
    for (int cell = 0; cell < zone.table->GetCellNumber(); ++cell)
      if (zone.table->GetCellColor(cell) != NO_COLOUR) zone.set_cell_fill(cell, NO_COLOUR);
  }
}

// A zone has a background when it, its frame or the page has a colour other than white.
void mark_backgrounds(CPage& page) {
  constexpr u32 MIXED = 0x2000000;
  const u32 page_colour = page.GetPageColor();
  const bool is_page_coloured = page_colour < WHITE;
  for (int i = 0; i < page.OCRZoneCount(); ++i) {
    CZone& zone = page.OCRZone(i);
    if (page_colour < NO_COLOUR && zone.colour == NO_COLOUR) zone.colour = page_colour;
    // The mark for mixed colours becomes a flag. This comes after the page's colour was handed
    // down, so a mixed zone ends without a colour instead of with the page's.
    if (zone.colour == MIXED) {
      zone.colour = NO_COLOUR;
      page.SetOCRZoneZflags(i, ZONE_MIXED_COLOUR, true);
    }
    const int frame = page.GetOCRZoneParentFrameIndex(i);
    // A negative index means that no frame is around the zone, and must not reach Frame().
    const bool is_frame_coloured = frame >= 0 && page.Frame(frame).fill < WHITE;
    page.SetOCRZoneZflags(i, ZONE_BACKGROUND, is_page_coloured || zone.colour < WHITE || is_frame_coloured);
  }
}

}  // namespace

void foreground_step(CPage& page, const CImage* palette_image, i32 retain, bool letters_alone) {
  if (retain == RETAIN_NONE) return clear_colours(page);
  mark_backgrounds(page);
  if (const RECERR code = Foreground_text_color(page, palette_image, retain, letters_alone))
    zTorSetError(code, __FILE__, __LINE__, "colours of letters");
  for (int i = 0; i < page.OCRZoneCount(); ++i)
    if (!(page.OCRZone(i).zflags & ZONE_BACKGROUND)) page.SetOCRZoneColor(i, NO_COLOUR);
}

}  // namespace zenk
