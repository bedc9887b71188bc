#include "Engine/truth/differences/diff_display.h"

#include "Engine/truth/texts/gt_page.h"
#include "host/base/strings.h"
#include "host/image/debug_window.h"

namespace zenk {

void draw_item_text(const DIFF_PAGE& page, MANWIN& window, const DIFF_ITEM& item, i32 row, bool at_partner) {
  constexpr i32 ROW_HEIGHT = 20;
  const I2BOX& box = at_partner ? item.partner_box : item.box;
  window.move(box.x0, static_cast<f32>(box.y1 - ROW_HEIGHT * row));
  window.text(utf8(letter_range_text(page, item.range.first, item.range.end)));
}

void draw_item_texts(const DIFF_PAGE& page, MANWIN& window, const DIFF_ITEMS& items) {
  window.brush_color(MANWIN::HOLLOW);
  window.text_color(1);
  window.text_size(20);
  for (const auto& item : items) draw_item_text(page, window, *item, 1, false);
  window.update();
}

}  // namespace zenk
