/*
 * Draws trees of outlines from the colour parse into debug windows, each node in a pen that tells
 * what it is. Functions that open a window return at once when they get none. show_color_rects
 * puts the image down first and leaves the drawing over it to draw_color_rects, which works in any
 * window that the caller has.
 */
#include "Engine/cpparse/colour_views.h"

#include <algorithm>

#include "Core/debug/debug_image.h"
#include "Core/debug/outline_views.h"
#include "Core/ocrclass/records/vector_polygon.h"
#include "Engine/cpparse/colour_outlines.h"
#include "Engine/cpparse/palettes/palette_images.h"

namespace zenk {

namespace {

constexpr i32 YELLOW = 5, GREEN = 6, BLUE = 7;

void show_color_node(MANWIN& window, const POLY_BASE& top, const u8* palette, bool is_colour) {
  poly_tree_visit(top, [&](const POLY_BASE& node) {
    if (!as_polygon(&node)) return;
    const bool is_rectangle = poly_test_flag2(node, POLY2_RECTANGULAR);
    const i32 pen = !is_colour ? GREEN : is_rectangle ? YELLOW : BLUE;
    display_outline(node, window, pen);
    window.text_color(pen);
    window.text_size(16);
    window.move(node.box.x0, node.box.y0);
    // A node at the top of its tree has nothing around it and shows (0,0).
    const I2COORD around = node.parent ? node.parent->box.top_left() : I2COORD{};
    const i32 colour = poly_color(node);
    // Three bytes make a colour, so colour 2 is read from palette[6] to palette[8]. From
    // POLY_NO_COLOR up there is no entry to read, and only the places are written.
    if (is_colour && palette && colour < POLY_NO_COLOR)
      window.textf("%d,%d(%d,%d),(%d,%d,%d)", node.box.x0, node.box.y0, around.x, around.y, palette[3 * colour],
                   palette[3 * colour + 1], palette[3 * colour + 2]);
    else
      window.textf("%d,%d(%d,%d)", node.box.x0, node.box.y0, around.x, around.y);
  });
}

}  // namespace

void show_color_parse(const char* title, const POLY_LIST* page, const POLY_LIST* colours, const u8* palette) {
  const std::unique_ptr<MANWIN> window = create_image_window(title);
  if (!window) return;
  if (page)
    for (const POLY_BASE* top : *page) show_color_node(*window, *top, palette, false);
  // Drawn after the page's regions, so the areas' outlines stay visible where both run along the
  // same pixels.
  if (colours)
    for (const POLY_BASE* top : *colours) show_color_node(*window, *top, palette, true);
  window->update();
}

void show_color_outlines(const char* title, const ColourPage& page, const POLY_LIST& tree) {
  const auto window = MANWIN::create_window(title, {0, 0, page.indexed.width, page.indexed.height});
  if (!window) return;
  CImage image;
  attach_indexed_image(page.indexed, page.palette, image);
  window->image(0, 0, image);
  for (const POLY_BASE* top : tree)
    poly_tree_visit(*top, [&window](const POLY_BASE& node) {
      display_outline(node, *window, poly_test_flag2(node, POLY2_RECTANGULAR) ? YELLOW : BLUE);
    });
}

void draw_color_rects(MANWIN& window, const POLY_LIST& rects, const u8* palette) {
  constexpr i32 SWATCH = 100;  // pixels
  for (const POLY_BASE* top : rects)
    poly_tree_visit(*top, [&](const POLY_BASE& node) {
      display_outline(node, window, GREEN);
      const i32 colour = poly_color(node);
      if (!palette || colour >= POLY_NO_COLOR) return;
      window.brush_color(MANWIN::mixed(palette[3 * colour], palette[3 * colour + 1], palette[3 * colour + 2]));
      // The piece is cut to the box: one that is 30 wide and 200 high gets 30 by 100.
      window.rectangle({node.box.x0, node.box.y0, node.box.x0 + std::min(node.box.width(), SWATCH),
                        node.box.y0 + std::min(node.box.height(), SWATCH)});
      // The brush outlasts this node, and without this the next shape could be filled with its
      // colour.
      window.brush_color(MANWIN::HOLLOW);
    });
}

void show_color_rects(const CImage* image, const POLY_LIST& rects, const u8* palette) {
  if (!image) return;
  const auto window = MANWIN::create_window("Rectangular color regions", {0, 0, image->width, image->height});
  if (!window) return;
  window->image(0, 0, *image);
  draw_color_rects(*window, rects, palette);
  window->update();
}

}  // namespace zenk
