/*
 * Draws what the tags have come to over the page's image, in a new window for each call. One view
 * shows the blocks of the parse, the other the regions of the outline tree, and both take their
 * data as constant. The helpers for shapes, diagonals and labels draw in the pen colour that was
 * set last, so the order of the calls decides the colours. Without an image or a window nothing is
 * drawn.
 */
#include "Engine/tagged/tagged_views.h"

#include <memory>
#include <string>

#include "Core/debug/outline_views.h"
#include "Core/ocrclass/records/region.h"
#include "host/image/debug_window.h"
#include "host/image/image.h"

namespace zenk {
namespace {

constexpr i32 GREEN = MANWIN::mixed(0, 255, 0), YELLOW = MANWIN::mixed(255, 255, 0),
              WHITE = MANWIN::mixed(255, 255, 255), BLACK = MANWIN::mixed(0, 0, 0);

// Null when there is no image or no window comes about; both views then return at once.
std::unique_ptr<MANWIN> window_over(const TaggedPdfParse& parse, const std::string& title) {
  if (!parse.image) return nullptr;
  std::unique_ptr<MANWIN> window = MANWIN::create_window(title.c_str(), {0, 0, parse.width, parse.height});
  if (window) window->image(0, 0, *parse.image);
  return window;
}

// Down along the right side of a stack of rectangles, and up along the left one.
void draw_shape(const SSFT_Shape& shape, MANWIN& window) {
  std::vector<F4COORD> points;
  const auto add = [&points](i32 x, i32 y) { points.push_back({static_cast<f32>(x), static_cast<f32>(y)}); };
  const std::vector<tagRECT>& rects = shape.GetRectArray();
  for (const tagRECT& rect : rects) add(rect.right, rect.top), add(rect.right, rect.bottom);
  // The way back runs from the last rectangle to the first, so the rectangles must stand from top
  // to bottom for a clean outline. (0,0)-(10,5) above (0,5)-(6,9) gives 10,0 10,5 6,5 6,9 and then
  // 0,9 0,5 0,5 0,0.
  for (std::size_t i = rects.size(); i-- > 0;) add(rects[i].left, rects[i].bottom), add(rects[i].left, rects[i].top);
  if (!points.empty()) window.polygon(points);
}

void draw_diagonals(const tagRECT& box, MANWIN& window) {
  const f32 left = static_cast<f32>(box.left), right = static_cast<f32>(box.right);
  const f32 top = static_cast<f32>(box.top), bottom = static_cast<f32>(box.bottom);
  window.move(left, top), window.draw(right, bottom);
  window.move(right, top), window.draw(left, bottom);
}

// "T" for a block of a group, "U" for one in a zone of the user.
void draw_label(const tagRECT& at, bool in_group, const TAG_REGION* container, MANWIN& window) {
  std::string label = in_group ? "T" : "";
  // A block of a group in a user's zone gets "TU"; one without a group directly on the page gets
  // no label.
  if (container && !container->is_page) label += "U";
  if (label.empty()) return;
  window.move(static_cast<f32>(at.left), static_cast<f32>(at.top));
  window.text(label);
}
void draw_label(const tagRECT& at, const TAG_BLOCK& block, MANWIN& window) {
  draw_label(at, block.own_group() != nullptr, block.container, window);
}

void draw_paragraphs(const TaggedPdfParse& parse, MANWIN& window) {
  constexpr i32 COLOURS[] = {3, 7, 8, 17, 6, 5};
  i32 number = 0;
  const auto draw = [&](const TAG_BLOCK& block, std::span<const tagRECT> lines, std::span<const tagRECT> letters) {
    // A dropped block uses up a colour too, so the others keep theirs from stage to stage while
    // the list keeps its order. The seventh block begins again with 3.
    window.pen_color(COLOURS[number++ % std::ssize(COLOURS)]);
    if (block.dropped) return;
    for (const std::span<const tagRECT> rects : {lines, letters})
      for (const tagRECT& rect : rects) window.rectangle(to_box(rect));
    draw_label(block.box, block, window);
  };
  for (const PARAGBOX& box : parse.paragraph_boxes) draw(box, box.lines, box.letters);
  // Until there are boxes, the paragraphs themselves are drawn, with their letters but no lines.
  if (!parse.paragraph_boxes.empty()) return;
  for (const TAG_PARA& paragraph : parse.paragraphs) draw(paragraph, {}, paragraph.letters);
}

void draw_figures(const TaggedPdfParse& parse, MANWIN& window) {
  window.pen_color(YELLOW);
  for (const TAG_FIGURE& figure : parse.figures) {
    if (figure.dropped) continue;
    if (figure.shape.IsPizzaBox()) {
      draw_shape(figure.shape, window);
      draw_label(figure.box, figure, window);
      continue;
    }
    for (const tagRECT& rect : figure.shape.GetRectArray()) {
      window.rectangle(to_box(rect));
      draw_label(rect, figure, window);
    }
  }
}

i32 colour_at(i32 depth, u32 type) {
  if (type == TABLE_REGN || type == GRAPHIC_REGN || type == PICTURE_REGN) return BLACK;
  constexpr i32 COLOURS = 6;
  const u8 value = type == CONT_REGN ? 255 : type == NOISE_REGN || type == IGNORE_REGN ? 64 : 156;
  // Places 0 to 5 give red, magenta, yellow, cyan, green and blue, then the row repeats. A text
  // region at depth 7 has place 1 and becomes (156, 0, 156), a container there (255, 0, 255).
  const i32 place = depth % COLOURS;
  const auto part = [value](bool is_on) { return is_on ? value : u8{0}; };
  return MANWIN::mixed(part(place <= 2), part(place >= 2 && place <= 4), part(place % 2 == 1));
}

}  // namespace

void show_tagged_blocks(const TaggedPdfParse& parse, const char* stage) {
  const std::unique_ptr<MANWIN> window = window_over(parse, std::string(stage) + " - pageparse, tagged pdf");
  if (!window) return;
  window->text_size(48);
  draw_paragraphs(parse, *window);
  window->pen_color(GREEN);
  for (const TAG_TABLE& table : parse.tables) {
    if (table.dropped) continue;
    for (const TAG_TABLE::CELL& cell : table.cells) window->rectangle(to_box(cell.box));
    draw_label(table.box, table, *window);
  }
  draw_figures(parse, *window);
  // Groups come after the figures and are drawn in the yellow that draw_figures has set.
  for (const TAG_GROUP& group : parse.groups) {
    if (group.dropped) continue;
    draw_diagonals(group.box, *window);
    draw_label(group.box, false, group.container, *window);
  }
  window->update();
}

void show_tagged_regions(const TaggedPdfParse& parse, const POLY_LIST& tree) {
  const std::unique_ptr<MANWIN> window = window_over(parse, "Zones in outline-tree - pageparse, tagged pdf");
  if (!window) return;
  window->pen_color(BLACK);
  for (const TAG_TABLE& table : parse.tables)
    if (!table.dropped) draw_shape(table.shape, *window);
  for (POLY_BASE* top : tree)
    poly_tree_visit(*top, [&](const POLY_BASE& node) {
      const POLY_REGN* region = as_region(&node);
      if (!region) return false;
      i32 depth = 0;
      // The depth counts the nodes above, so one without a parent has 0.
      for (const POLY_BASE* above = node.parent; above; above = above->parent) ++depth;
      if (region->type == BOX_REGN) {
        window->pen_color(WHITE);
        draw_diagonals(to_rect(region->box), *window);
      } else {
        display_outline(node, *window, colour_at(depth, region->type));
      }
      return true;
    });
  window->update();
}

}  // namespace zenk
