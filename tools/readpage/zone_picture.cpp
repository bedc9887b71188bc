/*
 * Paints what the engine found on a page over a pale copy of it and returns the picture as PNG
 * bytes. One 32-bit image passes through the drawing helpers in turn, and later strokes cover
 * earlier ones: zone areas, then frames and rules, then arrows from zone to zone, and the numbers
 * on top. Stroke widths grow with the resolution of the page. Frames and single rules share one
 * routine for dashes, dots and double lines.
 */
#include "tools/readpage/zone_picture.h"

#include <leptonica/allheaders.h>

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <memory>
#include <numbers>

namespace readpage {
namespace {

using namespace zenk;

struct PixDeleter {
  void operator()(PIX* pix) const { pixDestroy(&pix); }
};
using PixPtr = std::unique_ptr<PIX, PixDeleter>;

constexpr l_uint32 PALE_INK = 0x90909000, PAPER = 0xffffff00;  // RRGGBB00
constexpr float TINT = 0.12f;                                  // of a zone's colour over its area
constexpr int NUMBER_SIZE = 12;                                // points, at 300 dpi
constexpr int PNG_EFFORT = 3;                                  // of 9; more takes twice the time for a third less
constexpr int MARGIN = 8;                                      // pixels round a number

RGB8 zone_colour(i32 type) {
  switch (type) {
    case WT_FLOW:
      return {20, 80, 220};
    case WT_TABLE:
      return {0, 140, 60};
    case WT_GRAPHIC:
      return {210, 30, 30};
    case WT_VERTTEXT:
    case WT_LEFTTEXT:
    case WT_RIGHTTEXT:
      return {150, 40, 190};
    default:
      return {110, 110, 110};
  }
}

// The 1-bit image that the engine reads, in pale ink. What a PDF file draws beside its text stands below it.
PixPtr pale_page(const CImage& image, const CImage* drawing) {
  // Pixels are taken from the same x and y without scaling, so a drawing of another size or depth
  // is left out and the ground stays white.
  const bool has_drawing =
      drawing && drawing->bpp == 24 && drawing->width == image.width && drawing->height == image.height;
  // The new image holds undefined pixels; the loops below have to write all of them.
  PixPtr pix(pixCreateNoInit(image.width, image.height, 32));
  if (!pix) return nullptr;
  for (i32 y = 0; y < image.height; ++y) {
    l_uint32* row = pixGetData(pix.get()) + static_cast<std::ptrdiff_t>(y) * pixGetWpl(pix.get());
    const u8* drawn = has_drawing ? drawing->row(y) : nullptr;
    // Halfway to white: 0 becomes 127, 100 becomes 177 and 255 stays 255.
    const auto pale = [drawn](i32 at) { return static_cast<l_uint32>(255 + drawn[at]) / 2; };
    for (i32 x = 0; x < image.width; ++x)
      row[x] = image.GetPixel(x, y) ? PALE_INK
               : drawn              ? pale(3 * x) << 24 | pale(3 * x + 1) << 16 | pale(3 * x + 2) << 8
                                    : PAPER;
  }
  return pix;
}

void draw_line(PIX* pix, double x0, double y0, double x1, double y1, int width, RGB8 c) {
  const auto whole = [](double v) { return static_cast<int>(std::lround(v)); };
  pixRenderLineArb(pix, whole(x0), whole(y0), whole(x1), whole(y1), width, c.r, c.g, c.b);
}

void draw_arrow(PIX* pix, const tagRECT& from, const tagRECT& to, int width) {
  constexpr RGB8 COLOUR{240, 130, 0};
  constexpr double HEAD_ANGLE = std::numbers::pi / 7;
  const double x0 = (from.left + from.right) / 2.0, y0 = (from.top + from.bottom) / 2.0;
  const double x1 = (to.left + to.right) / 2.0, y1 = (to.top + to.bottom) / 2.0;
  // The direction from the tip back to the start. The two strokes of the head leave the tip at a
  // seventh of pi to either side of it; with a width of 4 they are 40 pixels long.
  const double back = std::atan2(y0 - y1, x0 - x1), head = 10.0 * width;
  draw_line(pix, x0, y0, x1, y1, width, COLOUR);
  for (const double side : {-HEAD_ANGLE, HEAD_ANGLE})
    draw_line(pix, x1, y1, x1 + head * std::cos(back + side), y1 + head * std::sin(back + side), width, COLOUR);
}

// White on the zone's colour, beside the zone's upper left corner, where it hides no letters.
void draw_number(PIX* pix, L_BMF* font, const tagRECT& zone, int number, RGB8 c) {
  const std::string digits = std::to_string(number);
  l_int32 width = 0;
  // Without a font, or when the width can't be measured, the zone goes unnumbered and the rest of
  // the picture is still made.
  if (!font || bmfGetStringWidth(font, digits.c_str(), &width)) return;
  width += 2 * MARGIN;
  // A zone nearer to the page's edge than its label is wide gets the label at x 0.
  const l_int32 height = font->lineheight, left = std::max(0, zone.left - width);
  BOX* label = boxCreate(left, zone.top, width, height + MARGIN);
  l_uint32 colour = 0;
  composeRGBPixel(c.r, c.g, c.b, &colour);
  pixSetInRectArbitrary(pix, label, colour);
  boxDestroy(&label);
  // The y given here is the baseline of the digits, not their top, hence the line height added to
  // it.
  pixSetTextline(pix, font, digits.c_str(), PAPER, left + MARGIN, zone.top + height, nullptr, nullptr);
}

void draw_zone_area(PIX* pix, const CZone& zone, int width) {
  const RGB8 c = zone_colour(zone.type);
  l_uint32 colour = 0;
  composeRGBPixel(c.r, c.g, c.b, &colour);
  for (const tagRECT& r : zone.rects) {
    BOX* box = boxCreate(r.left, r.top, r.width(), r.height());
    // boxCreate refuses a rectangle of negative size; the zone's other rectangles are still drawn.
    if (!box) continue;
    pixBlendInRect(pix, box, colour, TINT);
    pixRenderBoxArb(pix, box, width, c.r, c.g, c.b);
    boxDestroy(&box);
  }
}

// A rule as it is printed: whole, in dashes or dots, or as two lines that are `thickness` wide together.
void draw_rule(PIX* pix, double x0, double y0, double x1, double y1, u32 style, int thickness, int width) {
  constexpr RGB8 COLOUR{170, 0, 140};
  enum STYLE : u32 { DOUBLE = 2, DASHED = 3, DOTTED = 4 };
  const double length = std::hypot(x1 - x0, y1 - y0);
  // Two equal ends have no direction, and the division below would be by zero.
  if (length <= 0) return;
  const double dx = (x1 - x0) / length, dy = (y1 - y0) / length;
  if (style == DOUBLE) {
    // (-dy, dx) is at right angles to the rule, and each line is moved by half the distance along
    // it. With a thickness of 10 and a width of 4 the distance is 12, so that a gap remains
    // between the two strokes even in a thin rule.
    const double aside = std::max(thickness, 3 * width) / 2.0;
    for (const double side : {-aside, aside})
      draw_line(pix, x0 - dy * side, y0 + dx * side, x1 - dy * side, y1 + dx * side, width, COLOUR);
    return;
  }
  // With a width of 4, dashes are 24 long and begin every 36 pixels, dots are 4 long and begin
  // every 12. A whole rule is a single piece, and its step ends the loop after one round. The last
  // piece is cut off at the rule's end.
  const double piece = style == DOTTED ? width : style == DASHED ? 6 * width : length;
  const double step = style == DOTTED ? 3 * width : style == DASHED ? 9 * width : length;
  for (double at = 0; at < length; at += step) {
    const double end = std::min(at + piece, length);
    draw_line(pix, x0 + dx * at, y0 + dy * at, x0 + dx * end, y0 + dy * end, width, COLOUR);
  }
}

void draw_frame(PIX* pix, const CELL_INFO& frame, int width) {
  constexpr i32 DOUBLE = 2;
  // A double rule spreads to both sides of its line, so its line moves inward by half the side's
  // width: 5 pixels for a side of 10. Sides are numbered left, top, right, bottom, and the table
  // of sides below has to keep that order.
  const auto inset = [&frame](int side) {
    return frame.side_style[side] == DOUBLE ? frame.side_width[side] / 2.0 : 0.0;
  };
  const double left = frame.rect.left + inset(0), top = frame.rect.top + inset(1);
  const double right = frame.rect.right - inset(2), bottom = frame.rect.bottom - inset(3);
  const double sides[][4] = {
      {left, top, left, bottom}, {left, top, right, top}, {right, top, right, bottom}, {left, bottom, right, bottom}};
  const bool has_rules = std::ranges::any_of(frame.side_width, [](u8 side) { return side > 0; });
  for (int i = 0; i < 4; ++i)
    if (frame.side_width[i] > 0 || !has_rules)  // a title may stand in one side; panels have no rules at all
      draw_rule(pix, sides[i][0], sides[i][1], sides[i][2], sides[i][3], static_cast<u32>(frame.side_style[i]),
                frame.side_width[i], 2 * width);
}

}  // namespace

std::string zone_picture(const CPage& page) {
  const CImage* image = page.GetImage(IMAGE_OCR);
  const PixPtr pix = image && image->bpp == 1 ? pale_page(*image, page.GetImage(IMAGE_PDF_INPUT)) : nullptr;
  if (!pix) return {};
  // 4 pixels at 300 dpi; low resolutions are held at 2.
  const int width = std::max(2, image->x_res / 75);

  for (int i = 0; i < page.OCRZoneCount(); ++i) draw_zone_area(pix.get(), page.OCRZone(i), width);
  for (int i = 0; i < page.FrameCount(); ++i) draw_frame(pix.get(), page.Frame(i), width);
  for (int i = 0; i < page.LineCount(); ++i) {
    const RLINE& line = page.Line(i);
    draw_rule(pix.get(), line.x1, line.y1, line.x2, line.y2, line.style, line.width, width);
  }
  // One arrow fewer than there are zones, and none for a single zone or an empty page.
  for (int i = 0; i + 1 < page.OCRZoneCount(); ++i)
    draw_arrow(pix.get(), page.OCRZone(i).rect, page.OCRZone(i + 1).rect, width);
  L_BMF* font = bmfCreate(nullptr, NUMBER_SIZE);
  for (int i = 0; i < page.OCRZoneCount(); ++i)
    draw_number(pix.get(), font, page.OCRZone(i).rect, i + 1, zone_colour(page.OCRZone(i).type));
  bmfDestroy(&font);

  // Leptonica takes a special value from 10 to 19 as 10 plus the zlib level, so 13 stands for
  // level 3.
  pixSetSpecial(pix.get(), 10 + PNG_EFFORT);
  l_uint8* bytes = nullptr;
  size_t size = 0;
  // A result other than 0 means failure. On success the buffer belongs to the caller, who copies
  // it before freeing it.
  if (pixWriteMemPng(&bytes, &size, pix.get(), 0)) return {};
  const std::string png(reinterpret_cast<const char*>(bytes), size);
  std::free(bytes);
  return png;
}

}  // namespace readpage
