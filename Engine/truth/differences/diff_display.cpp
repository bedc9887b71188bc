/*
 * Draws stretches of a page's text into a debug window at the boxes of compared items.
 * draw_item_texts sets brush, colour and size, hands its items one by one to draw_item_text and
 * updates the window once at the end. draw_item_text does none of this setting up or updating, so
 * whoever calls it directly has to.
 */
#include "Engine/truth/differences/diff_display.h"

#include <algorithm>

#include "Engine/truth/texts/gt_page.h"
#include "host/base/strings.h"
#include "host/image/debug_window.h"
#include "host/page/letters.h"

namespace zenk {

namespace {

// The font that comes nearest to how the letters are set.
void set_font(MANWIN& window, u16 style) {
  const bool fixed = style & LETTER_FIXED_PITCH, sans = style & LETTER_SANS_SERIF;
  window.text_font(fixed  ? (sans ? "Lucida Console" : "Courier New")
                   : sans ? "Arial"
                          : "Times New Roman",
                   (style & LETTER_BOLD ? MANWIN::BOLD : 0) | (style & LETTER_ITALIC ? MANWIN::ITALIC : 0) |
                       (style & LETTER_UNDERLINED ? MANWIN::UNDERLINED : 0));
}

}  // namespace

void draw_item_text(const DIFF_PAGE& page, MANWIN& window, const DIFF_ITEM& item, i32 row, bool at_partner) {
  constexpr i32 ROW_HEIGHT = 20, LETTER_WIDTH = 12;  // as in texts without boxes
  const I2BOX& box = at_partner ? item.partner_box : item.box;
  const i32 first = item.range.first, end = std::min(item.range.end, page.count());
  // Letters of one style go out in one run. With plain, plain, bold the first run covers two
  // letters and the bold one starts at x0 + 24, on a raster of 12 whatever the width of the font.
  for (i32 at = first, next; at < end; at = next) {
    const u16 style = page.letters[at].style;
    for (next = at + 1; next < end && page.letters[next].style == style;) ++next;
    set_font(window, style);
    window.move(static_cast<f32>(box.x0 + LETTER_WIDTH * (at - first)), static_cast<f32>(box.y1 - ROW_HEIGHT * row));
    window.text(utf8(letter_range_text(page, at, next)));
  }
}

void draw_item_texts(const DIFF_PAGE& page, MANWIN& window, const DIFF_ITEMS& items) {
  window.brush_color(MANWIN::HOLLOW);
  window.text_color(1);
  window.text_size(20);
  for (const auto& item : items) draw_item_text(page, window, *item, 1, false);
  window.update();
}

}  // namespace zenk
