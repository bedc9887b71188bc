/*
 * Draws the zones, rules, frames and table cells of a page into debug windows, and writes a text
 * list of the zones. Each display function makes its window over an image, gives up if there is
 * none, draws from the page's lists and updates the window at the end. Pens come from one table by
 * zone type, so a type keeps its colour from view to view. Later shapes cover earlier ones where
 * they are filled, so the ground has to be painted before the zones.
 */
#include "Orvel/display/views/zone_views.h"

#include <algorithm>
#include <cstdio>
#include <memory>
#include <string>
#include <tuple>
#include <vector>

#include "Core/debug/outline_views.h"
#include "Core/ocrclass/records/region.h"
#include "Orvel/display/views/page_dump.h"
#include "host/base/strings.h"
#include "host/image/debug_window.h"

namespace zenk {

namespace {

constexpr f32 ZONE_LABEL = 40;

// Null without an image or when no window could be made, so callers need to test only the result.
// The extra pixel each way leaves room for outlines that run along x = width or y = height.
std::unique_ptr<MANWIN> window_over(const CImage* image, const char* title, bool with_image = true) {
  if (!image) return nullptr;
  std::unique_ptr<MANWIN> window = MANWIN::create_window(title, {0, 0, image->width + 1, image->height + 1});
  if (window && with_image) window->image(0, 0, *image);
  return window;
}

// The lowest byte is the first component: 0x0A141E is passed on as 30, 20, 10.
i32 mixed(u32 colour) { return MANWIN::mixed(colour & 255, colour >> 8 & 255, colour >> 16 & 255); }
// NO_COLOUR and all values above it stand for no colour of their own and become white.
u32 or_white(u32 colour) { return colour < NO_COLOUR ? colour : 0xFFFFFF; }

void write_at(MANWIN& window, i32 x, i32 y, i32 colour, const std::string& text) {
  window.text_color(colour);
  window.move(static_cast<f32>(x), static_cast<f32>(y));
  window.text(text);
}

std::string numbered(const char* kind, int number) { return std::string(kind).append(std::to_string(number)); }

void draw_rule(MANWIN& window, const RLINE& line, int index) {
  constexpr i32 BY_STYLE[] = {19, 7, 8, 3, 17}, OTHER_STYLE = 2, BELOW = 50;
  enum { UNDEFINED, RULE };
  // Lines of any other kind are not drawn and get no label.
  if (line.kind != UNDEFINED && line.kind != RULE) return;
  // The bound check keeps unlisted styles out of the table: style 1 takes pen 7, style 9 takes
  // OTHER_STYLE.
  const i32 pen = line.kind == UNDEFINED ? 13 : line.style < std::size(BY_STYLE) ? BY_STYLE[line.style] : OTHER_STYLE;
  window.pen_color(pen);
  window.move(static_cast<f32>(line.x1), static_cast<f32>(line.y1));
  window.draw(static_cast<f32>(line.x2), static_cast<f32>(line.y2));
  const bool is_level = line.flags & RLINE_HORIZONTAL;
  // For a rule from (100, 200) the label goes to (150, 250) if it is level, else to (100, 250). It
  // has the rule's own colour if there is one, while the stroke shows the style.
  write_at(window, line.x1 + (is_level ? BELOW : 0), line.y1 + BELOW,
           line.colour < NO_COLOUR ? mixed(line.colour) : pen, numbered("L", index));
}

// --- The page as it will look ---

std::string rect_text(const tagRECT& r) {
  char text[80];
  std::snprintf(text, sizeof text, "Rect: %d,%d,%d,%d\n", r.left, r.top, r.right, r.bottom);
  return text;
}

// The format must take exactly four ints: the whole colour, then its three bytes from the lowest
// up. 0x0A141E gives 660510 and 30, 20, 10.
std::string numbered_colour(const char* format, u32 colour) {
  char text[80];
  std::snprintf(text, sizeof text, format, static_cast<int>(colour), colour & 255, colour >> 8 & 255,
                colour >> 16 & 255);
  return text;
}

// These words go into the zone file, and fill_zone compares with the default one to find unknown
// types. Changing that word here alone would give such zones a filled brush.
const char* name_in_file(i32 type) {
  switch (type) {
    case WT_FLOW:
      return "WT_FLOW";
    case WT_TABLE:
      return "WT_TABLE";
    case WT_GRAPHIC:
      return "WT_GRAPHIC";
    case WT_VERTTEXT:
      return "WT_VERTTEXT";
    case WT_LEFTTEXT:
      return "WT_LEFTTEXT";
    case WT_RIGHTTEXT:
      return "WT_RIGHTTEXT";
    default:
      return "UNKNOW";
  }
}

// From top to bottom, then from left to right; frames with the same corner keep the page's order.
// Works on copies, so the page's own numbering of frames is untouched. The picture and the file
// both use this order.
std::vector<CELL_INFO> sorted_frames(const CPage& page) {
  std::vector<CELL_INFO> frames;
  for (int i = 0; i < page.FrameCount(); ++i) frames.push_back(page.Frame(i));
  std::ranges::stable_sort(frames, {}, [](const CELL_INFO& f) { return std::pair(f.rect.top, f.rect.left); });
  return frames;
}

// The page's colour, and its frames.
void draw_ground(MANWIN& window, const CPage& page, const CImage& image) {
  // The page's rectangle covers the whole window area and has to come before the frames. A frame
  // that starts lower is painted over one that starts higher, so an inner frame stays visible.
  window.pen_color(1);
  window.brush_color(mixed(or_white(page.GetPageColor())));
  window.rectangle({0, 0, image.width, image.height});
  window.pen_color(3);
  for (const CELL_INFO& frame : sorted_frames(page)) {
    window.brush_color(mixed(or_white(frame.fill)));
    window.rectangle(to_box(frame.rect));
  }
}

void fill_zone(MANWIN& window, const CZone& zone) {
  constexpr i32 PICTURES = 5;
  const bool is_known = std::string_view(name_in_file(zone.type)) != "UNKNOW";
  window.pen_color(zone_pen(zone.type));
  // Unknown types stay hollow so that they hide nothing; graphics share one brush, whatever colour
  // the zone has.
  window.brush_color(!is_known ? MANWIN::HOLLOW : zone.type == WT_GRAPHIC ? PICTURES : mixed(or_white(zone.colour)));
  for (const tagRECT& rect : zone.rects) window.rectangle(to_box(rect));
}

// First the page colour, then the sorted frames, then the zones in page order with all their
// rectangles. Only the page colour is replaced by white when it is missing; frames and zones are
// written with the value they hold.
std::string zone_file_text(const CPage& page) {
  std::string text = numbered_colour("Page Color: %d: %d,%d,%d\n", or_white(page.GetPageColor()));
  for (const CELL_INFO& frame : sorted_frames(page))
    text += "type:FRAME\n" + rect_text(frame.rect) + numbered_colour("Color: %d : %d,%d,%d\n", frame.fill);
  text += "nZones:" + std::to_string(page.OCRZoneCount()) + "\n";
  for (int i = 0; i < page.OCRZoneCount(); ++i) {
    const CZone& zone = page.OCRZone(i);
    text += "Zone:" + std::to_string(i) + "\n" + numbered_colour("Color: %d: %d,%d,%d\n", zone.colour) +
            "type:" + name_in_file(zone.type) + "\n";
    for (const tagRECT& rect : zone.rects) text += rect_text(rect);
  }
  return text;
}

// Never beside the page: its true text may have that name.
std::string zone_file_path(const CPage& page) {
  const std::string name = page.GetPathName() ? find_name(page.GetPathName()) : "";
  // Only the last extension goes: "a.b.tif" leads to "a.b.txt". Without a dot rfind gives npos,
  // and substr keeps the whole name. An empty stem, as from a page without a path, becomes "zone".
  const std::string stem = name.substr(0, name.rfind('.'));
  return debug_folder() + (stem.empty() ? "zone" : stem) + ".txt";
}

}  // namespace

// Types 0 to 8 index the table; any other value, negative ones included, gets pen 4.
i32 zone_pen(i32 type) {
  constexpr i32 PENS[] = {7, 6, 5, 4, 4, 4, 19, 3, 8};
  return type >= 0 && type < static_cast<i32>(std::size(PENS)) ? PENS[type] : 4;
}

// Rectangles below each other have one outline: down their right sides, and up the left ones.
void draw_zone_outline(const CZone& zone, MANWIN& window) {
  const std::vector<tagRECT>& rects = zone.rects;
  // Two rectangles belong together only if the lower one starts exactly where the upper one ends
  // and they overlap in width. Touching at a corner is not enough.
  const auto parted = [](const tagRECT& above, const tagRECT& below) {
    return above.bottom != below.top || above.right <= below.left || below.right <= above.left;
  };
  // One gap is enough to draw all rectangles singly. An empty list ends here too, so no polygon is
  // made without corners.
  if (rects.empty() || std::ranges::adjacent_find(rects, parted) != rects.end()) {
    for (const tagRECT& rect : rects) window.rectangle(to_box(rect));
    return;
  }
  std::vector<F4COORD> corners;
  const auto add = [&corners](i32 x, i32 y) { corners.push_back({static_cast<f32>(x), static_cast<f32>(y)}); };
  // The order of the corners makes the outline. For (0,0)-(100,20) above (0,20)-(60,40) the right
  // side runs 100,0; 100,20; 60,20; 60,40, and the way back starts at 0,40 and ends at 0,0.
  for (const tagRECT& rect : rects) add(rect.right, rect.top), add(rect.right, rect.bottom);
  for (auto rect = rects.rbegin(); rect != rects.rend(); ++rect)
    add(rect->left, rect->bottom), add(rect->left, rect->top);
  window.polygon(corners);
}

// Cell rectangles count from the zone's corner: in a zone with left 100, a cell from 20 to 60 is
// drawn from 120 to 160. A zone without a table has no cells, and cells that cannot be fetched are
// skipped.
void display_table_cells(const CZone& zone, MANWIN& window) {
  const int cells = zone.table ? zone.table->GetCellNumber() : 0;
  for (int i = 0; i < cells; ++i) {
    CELL_INFO cell;
    if (!zone.table->GetCellInfo(i, cell)) continue;
    const i32 left = zone.rect.left + cell.rect.left, right = zone.rect.left + cell.rect.right;
    const i32 top = zone.rect.top + cell.rect.top, bottom = zone.rect.top + cell.rect.bottom;
    const auto side = [&](int border, i32 x, i32 y) {
      const i32 style = cell.side_style[border];
      window.pen_color(style == 0 ? 6 : style == 1 ? 8 : 17);
      window.draw(static_cast<f32>(x), static_cast<f32>(y));
    };
    // The values are the indices into side_style, so their order must not change.
    enum { LEFT, TOP, RIGHT, BOTTOM };
    window.move(static_cast<f32>(left), static_cast<f32>(top));
    // Each side starts where the last one ended, so the four calls have to go round the cell from
    // its upper left corner.
    side(TOP, right, top), side(RIGHT, right, bottom), side(BOTTOM, left, bottom), side(LEFT, left, top);
  }
}

void display_user_zones(const CImage& image, const DLIST<POLY_BASE>& tree) {
  const std::unique_ptr<MANWIN> window = window_over(&image, "User zones");
  if (!window) return;
  const auto pen = [](const POLY_REGN& region) {
    constexpr i32 STRAIGHT = 2;  // of a shape class
    switch (region.type) {
      case TEXT_REGN:
        return 7;
      case TABLE_REGN:
        return 6;
      case GRAPHIC_REGN:
        return 5;
      case NOISE_REGN:
        return 2;
      default:
        return poly_shape_class(region) == STRAIGHT ? 3 : 4;
    }
  };
  // Nodes that are no regions are visited but not drawn.
  for (const POLY_BASE* top : tree)
    poly_tree_visit(*top, [&](const POLY_BASE& node) {
      if (const POLY_REGN* region = as_region(&node)) display_outline(*region, *window, pen(*region));
    });
  // The tables come from the page and not from the tree; an image without a parent page shows the
  // outlines alone.
  const CPage* const page = image.GetParentPage();
  for (int i = 0; page && i < page->UserZoneCount(); ++i)
    if (page->UserZone(i).type == WT_TABLE) display_table_cells(page->UserZone(i), *window);
  window->update();
}

void display_zones(CPage& page, const CImage* image, u32 flags, const char* title) {
  const std::unique_ptr<MANWIN> window = window_over(image, title);
  if (!window) return;
  window->text_size(ZONE_LABEL);
  for (int i = 0; i < page.OCRZoneCount(); ++i) {
    const CZone& zone = page.OCRZone(i);
    window->pen_color(zone_pen(zone.type));
    draw_zone_outline(zone, *window);
    write_at(*window, zone.rect.left, zone.rect.top, zone_pen(zone.type), numbered("Z", i));
    if (zone.type == WT_TABLE) display_table_cells(zone, *window);
  }
  if (flags & WITH_LINES) {
    for (int i = 0; i < page.LineCount(); ++i) draw_rule(*window, page.Line(i), i);
    for (int i = 0; i < page.FrameCount(); ++i) {
      const tagRECT& rect = page.Frame(i).rect;
      window->pen_color(3);
      window->rectangle(to_box(rect));
      write_at(*window, rect.left, rect.top, 3, numbered("F", i));
    }
  }
  window->update();
  // The dump comes last and is made only if there was a window.
  page_dump(page, title, nullptr);
}

void display_zones_on_image(CPage& page) {
  const std::unique_ptr<MANWIN> window = window_over(page.GetImage(IMAGE_PREPROCESSED), "hImgView with zones");
  if (!window) return;
  // Takes the rectangle by value because TransOcr2Pre converts it in place; the page's own must
  // stay in OCR coordinates. If a conversion fails, the whole view ends before its update.
  const auto draw = [&](tagRECT rect, i32 pen) {
    if (!page.TransOcr2Pre(rect)) return false;
    window->pen_color(pen);
    window->rectangle(to_box(rect));
    return true;
  };
  for (int i = 0; i < page.FrameCount(); ++i)
    if (!draw(page.Frame(i).rect, 3)) return;
  for (int i = 0; i < page.OCRZoneCount(); ++i)
    for (const tagRECT& rect : page.OCRZone(i).rects)
      if (!draw(rect, zone_pen(page.OCRZone(i).type))) return;
  window->update();
}

void display_zones_with_file(CPage& page) {
  const std::string text = zone_file_text(page);
  // Written before any window is made, so the file is there even without an image.
  replace_file(zone_file_path(page), text.data(), text.size());
  const CImage* const image = page.GetImage(IMAGE_OCR);
  // The first pass fills the zones of all types, the second only those of WT_FLOW.
  for (const bool with_all : {true, false}) {
    const std::unique_ptr<MANWIN> window =
        window_over(image, with_all ? "OCR view with zones" : "Ohne grafika", !with_all);
    // This also covers a missing image, which is dereferenced in the next step.
    if (!window) return;
    draw_ground(*window, page, *image);
    for (int i = 0; i < page.OCRZoneCount(); ++i)
      if (with_all || page.OCRZone(i).type == WT_FLOW) fill_zone(*window, page.OCRZone(i));
    window->update();
  }
}

}  // namespace zenk
