/*
 * Shows the lines of a page as XML, as text and as a picture in a window, and formats short
 * labels. The page is only read: the XML is sorted on a copy, the other two keep the page's order
 * and numbers. The text file and the debug log share one description of a line, so they can be
 * compared directly. When a file can't be opened, that is reported and nothing is written.
 */
#include "Engine/linevote/line_dump.h"

#include <algorithm>
#include <cstdarg>
#include <cstdio>
#include <tuple>
#include <vector>

#include "Core/debug/debug_log.h"
#include "host/base/strings.h"
#include "host/base/wanted_files.h"
#include "host/image/debug_window.h"

namespace zenk {

namespace {

std::vector<RLINE> lines_of(const CPage& page) {
  std::vector<RLINE> lines;
  for (int i = 0; i < page.LineCount(); ++i) lines.push_back(page.Line(i));
  return lines;
}

std::string describe(const RLINE& line, int number) {
  char text[160];
  std::snprintf(text, sizeof text, "Line(%d): %d,%d - %d,%d, %s, %s, w: %d", number, line.x1, line.y1, line.x2, line.y2,
                border_style_name(line.style), line_type_name(line.kind), line.width);
  // The colour is added only if its top byte is zero. The line break comes after the buffer's
  // text, so even a description cut at 159 bytes ends its line.
  return text + (line.colour >> 24 == 0 ? colour_text(", color:", line.colour) : "") + '\n';
}

}  // namespace

void write_rulerline_xml(const char* path, const CPage& page) {
  std::FILE* file = fopenU8(path, "wb");
  tell_unless(file != nullptr, path);
  if (!file) return;
  std::vector<RLINE> lines = lines_of(page);
  // False sorts before true, so upright lines come first, from left to right, then level ones from
  // top to bottom. Equal keys keep the page's order.
  std::ranges::stable_sort(lines, {}, [](const RLINE& l) {
    const bool is_level = l.x2 - l.x1 > l.y2 - l.y1;
    return std::pair(is_level, is_level ? l.y1 : l.x1);
  });
  tagSIZE dpi;
  const CImage* scan = page.GetImage(IMAGE_PREPROCESSED);
  const bool keeps_pixels = scan && scan->bpp == 1;
  // The horizontal resolution scales both axes. At 200 dpi the factor is 1.5, and x = 101 becomes
  // 151, as fractions are cut off. Without a usable resolution the pixels stay.
  const f64 scale =
      !keeps_pixels && GetImgDPI(page, IMAGE_PAGE_PARSE, dpi) == ERR_OK && dpi.cx > 0 ? 300.0 / dpi.cx : 1;
  const auto scaled = [scale](i32 v) { return static_cast<i32>(v * scale); };
  std::fputs("<?xml version=\"1.0\"?>\n<page>\n", file);
  for (const RLINE& l : lines) {
    constexpr const char* STYLES[] = {"simple", "simple", "double", "dashed", "dotted"};
    // A line that has a width keeps at least 1: at 600 dpi a width of 1 would otherwise come out
    // as 0.
    const i32 width = l.width == 0 ? 0 : std::max(scaled(l.width), 1);
    std::fprintf(file, "  <rulerline l=\"%d\" t=\"%d\" r=\"%d\" b=\"%d\" style=\"%s\" width=\"%d\" color=\"%d\" />\n",
                 scaled(l.x1), scaled(l.y1), scaled(l.x2), scaled(l.y2),
                 l.style < std::size(STYLES) ? STYLES[l.style] : "simple", width, static_cast<i32>(l.colour));
  }
  std::fputs("</page>\n", file);
  std::fclose(file);
}

void display_lines(const CPage& page, const char* title) {
  const CImage* image = page.GetImage(IMAGE_PAGE_PARSE);
  const auto window = image ? MANWIN::create_window(title, {0, 0, image->width, image->height}) : nullptr;
  // Without an image or a window the debug log gets nothing either.
  if (!window) return;
  window->image(0, 0, *image);
  window->text_size(40);
  if (debug_log_is_on()) debug_log_text(std::string("Lines - ") + title + '\n');
  // Kept from line to line: one whose style has no pen is drawn with the pen of the line before
  // it.
  i32 pen = 1;
  for (int i = 0; i < page.LineCount(); ++i) {
    constexpr i32 PENS[] = {9, 3, 7, 6, 8, 2};  // by style
    constexpr u16 BOX_BOTTOM = 0x40;
    const RLINE& l = page.Line(i);
    // The first match wins, so the flags for words and boxes hide the style.
    pen = l.flags & RLINE_IN_WORDS    ? 5
          : l.flags & RLINE_BOX_TOP   ? 17
          : l.flags & BOX_BOTTOM      ? 19
          : l.style < std::size(PENS) ? PENS[l.style]
                                      : pen;
    window->pen_color(pen);
    window->text_color(pen);
    window->move(l.x1, l.y1);
    // The same number stands in the log, which ties the picture to the text.
    window->textf("%d", i);
    window->draw(l.x2, l.y2);
    if (debug_log_is_on()) debug_log_text(describe(l, i));
  }
}

void save_lines(const std::string& path, const CPage& page) {
  std::FILE* file = fopenU8(path.c_str(), "wb");
  tell_unless(file != nullptr, path.c_str());
  if (!file) return;
  for (int i = 0; i < page.LineCount(); ++i) std::fputs(describe(page.Line(i), i).c_str(), file);
  std::fclose(file);
}

std::string format_short(const char* format, ...) {
  char label[40];
  std::va_list values;
  va_start(values, format);
  std::vsnprintf(label, sizeof label, format, values);
  va_end(values);
  return label;
}

}  // namespace zenk
