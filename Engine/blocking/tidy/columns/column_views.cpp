/*
 * Draws the boxes of lines and columns into image windows, with a colour for each kind. Each
 * drawing function first asks open_view() for a window and returns at once if it gets none. All
 * boxes are drawn before a single update() at the end.
 */
#include "Engine/blocking/tidy/columns/column_views.h"

#include <memory>

#include "Core/debug/debug_image.h"
#include "Engine/blocking/records/line_blocking.h"
#include "host/image/debug_window.h"
#include "thresholds/blocking_thresholds.h"

namespace zenk {

namespace {

constexpr i32 RED = 3, GREEN = 6, BLUE = 7, CYAN = 17;

// Null when the layers are not to be shown, but also when no window was made, so callers must test
// it. With the hollow brush a box does not hide those inside it.
std::unique_ptr<MANWIN> open_view(const char* name) {
  std::unique_ptr<MANWIN> window = regntidy_display_layers ? create_image_window(name) : nullptr;
  if (window) window->brush_color(MANWIN::HOLLOW);
  return window;
}

void draw_columns(MANWIN& window, const COLUMN_LIST& columns, i32 colour) {
  window.pen_color(colour);
  for (const COLUMN& column : columns) window.rectangle(column.box);
}

}  // namespace

void show_column_lines(std::span<LINE_REC* const> lines) {
  const std::unique_ptr<MANWIN> window = open_view("textlines");
  if (!window) return;
  for (const LINE_REC* record : lines) {
    const BK_LINE& line = blocking_of(*record);
    // The fits may slope, so the band's top and bottom are taken at the middle of the line: at
    // 200.5 for one from 100 to 301.
    const f64 middle = (line.left + line.right) / 2.0;
    window->pen_color(GREEN);
    window->rectangle(record->box);
    window->pen_color(RED);
    window->rectangle(
        I2BOX(line.left, static_cast<i32>(line.top_at(middle)), line.right, static_cast<i32>(line.bottom_at(middle))));
  }
  window->update();
}

void show_column_layers(const COLUMN_LIST& regular, const COLUMN_LIST& stray, const COLUMN_LIST& others,
                        const COLUMN_LIST& obstacles) {
  const std::unique_ptr<MANWIN> window = open_view("layers");
  if (!window) return;
  // Where edges coincide, the list drawn last stays visible: here the obstacles.
  draw_columns(*window, regular, RED);
  draw_columns(*window, stray, BLUE);
  draw_columns(*window, others, CYAN);
  draw_columns(*window, obstacles, GREEN);
  window->update();
}

void show_column_lists(const COLUMN_LIST& first, const COLUMN_LIST& second, const COLUMN_LIST& third) {
  const std::unique_ptr<MANWIN> window = open_view("layers");
  if (!window) return;
  draw_columns(*window, first, RED);
  draw_columns(*window, second, BLUE);
  draw_columns(*window, third, GREEN);
  window->update();
}

}  // namespace zenk
