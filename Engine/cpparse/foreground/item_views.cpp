/*
 * Draws the found colours over the recognition image in a debug window, as filled boxes with their
 * values written at the lower left corner. Words bring their boxes and colours along, while cells
 * are read from the tables of the page. Nothing is shown until the final update.
 */
#include "Engine/cpparse/foreground/item_views.h"

#include "host/image/debug_window.h"

namespace zenk {

namespace {

i32 brush(RGB8 c) { return MANWIN::mixed(c.r, c.g, c.b); }

// Null if the window cannot be created; both callers then return without drawing.
std::unique_ptr<MANWIN> window_over(const char* title, const CImage& image) {
  auto window = MANWIN::create_window(title, {0, 0, image.width, image.height});
  if (window) window->image(0, 0, image);
  return window;
}

}  // namespace

void show_word_colours(const char* title, const CImage& image, std::span<const PrintedItem> words) {
  const auto window = window_over(title, image);
  if (!window) return;
  for (const PrintedItem& word : words) {
    const tagRECT& r = word.box;
    window->pen_color(brush(word.text));
    window->brush_color(brush(word.ground));
    window->rectangle(to_box(r));
    window->text_color(brush(word.text));
    window->move(static_cast<f32>(r.left), static_cast<f32>(r.bottom));
    window->textf("%d,%d,%d", word.text.r, word.text.g, word.text.b);
  }
  window->update();
}

void show_cell_colours(const CPage& page) {
  const CImage* image = page.GetImage(IMAGE_OCR);
  const auto window = image ? window_over("Cell colors", *image) : nullptr;
  if (!window) return;
  // A loud pink marks cells without a colour of their own, which are labelled as undefined too.
  constexpr RGB8 NONE{255, 25, 255};
  for (int i = 0; i < page.OCRZoneCount(); ++i) {
    const CZone& zone = page.OCRZone(i);
    // The table is tested in the loop condition, so zones without one are passed over.
    for (int n = 0; zone.table && n < zone.table->GetCellNumber(); ++n) {
      tagRECT r;
      zone.table->GetCellRect(n, r);
      const u32 colour = zone.table->GetCellColor(n);
      const RGB8 fill = colour < NO_COLOUR ? unpacked_colour(colour) : NONE;
      window->brush_color(brush(fill));
      // Cell boxes are relative to their zone and need its corner added to lie on the page.
      window->rectangle(
          {r.left + zone.rect.left, r.top + zone.rect.top, r.right + zone.rect.left, r.bottom + zone.rect.top});
      window->move(static_cast<f32>(r.left + zone.rect.left), static_cast<f32>(r.bottom + zone.rect.top));
      if (colour < NO_COLOUR)
        window->textf("%d:%d,%d,%d", n, fill.r, fill.g, fill.b);
      else
        window->textf("%d: undef", n);
    }
  }
  window->update();
}

}  // namespace zenk
