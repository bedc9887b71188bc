#include "Orvel/finish/frames_and_rules.h"

#include <algorithm>
#include <array>
#include <cstdlib>
#include <vector>

#include "Core/ocrclass/records/region.h"
#include "Orvel/finish/frame_candidates.h"
#include "Orvel/finish/ruled_frames.h"
#include "host/base/log.h"
#include "thresholds/zone_thresholds.h"

namespace zenk {

namespace {

constexpr u32 BLACK = 0, WHITE = 0xffffff;
constexpr u32 FRAME_OF_ZONE = 0x80, FRAME_WITH_ROUND_CORNERS = 0x81;  // of CELL_INFO::flags
enum SIDE { LEFT, TOP, RIGHT, BOTTOM };
constexpr u16 SIDE_MARKS[] = {RLINE_VERTICAL | RLINE_FRAME_SIDE, RLINE_FRAME_SIDE,
                              RLINE_VERTICAL | RLINE_FAR_SIDE | RLINE_FRAME_SIDE, RLINE_FAR_SIDE | RLINE_FRAME_SIDE};

bool is_box_or_container(const POLY_REGN& region) { return region.type == BOX_REGN || region.type == CONT_REGN; }

// Takes the colours of a frame's sides from the rules that they are, and marks these as such.
void frame_sides_from_lines(CPage& page, CELL_INFO& cell) {
  tagSIZE dpi;
  if (GetImgDPI(page, IMAGE_PAGE_PARSE, dpi) != ERR_OK) return;
  const i32 share = cell.flags & FRAME_WITH_ROUND_CORNERS ? 8 : 10;  // corners may be missing
  struct FOUND {
    int line = -1;
    i32 distance;
  };
  std::array<FOUND, 4> sides{FOUND{-1, dpi.cx / 30}, FOUND{-1, dpi.cy / 30}, FOUND{-1, dpi.cx / 30},
                             FOUND{-1, dpi.cy / 30}};
  const tagRECT& r = cell.rect;
  for (int i = 0; i < page.LineCount(); ++i) {
    const RLINE& line = page.Line(i);
    constexpr u32 SIDE_OF_BOX = 5;
    if (line.style == SIDE_OF_BOX) continue;
    const bool is_flat = (line.flags & RLINE_DIRECTION) == RLINE_HORIZONTAL;
    const i32 reach = (is_flat ? dpi.cx : dpi.cy) / share;
    const bool runs_along = is_flat ? std::abs(line.x1 - r.left) <= reach && std::abs(line.x2 - r.right) <= reach
                                    : std::abs(line.y1 - r.top) <= reach && std::abs(line.y2 - r.bottom) <= reach;
    if (!runs_along) continue;
    const i32 place = is_flat ? line.y1 : line.x1, half = line.width / 2;
    const auto consider = [&](SIDE side, i32 distance) {
      if (std::abs(distance) < sides[side].distance) sides[side] = {i, std::abs(distance)};
    };
    const i32 near = is_flat ? r.top : r.left, far = is_flat ? r.bottom : r.right;
    for (const i32 depth : {0, half}) {
      consider(is_flat ? TOP : LEFT, place - depth - near);
      consider(is_flat ? BOTTOM : RIGHT, place + depth - far);
    }
  }
  for (const SIDE side : {LEFT, TOP, RIGHT, BOTTOM}) {
    if (sides[side].line < 0) continue;
    RLINE line = page.Line(sides[side].line);
    cell.side_colour[side] = line.colour;
    line.flags |= SIDE_MARKS[side];
    page.SetLine(sides[side].line, line);
  }
}

class FRAME_WRITER {
 public:
  FRAME_WRITER(CPage& page, const CImage& image, const u8* palette, bool retain)
      : page_(page), image_(image), palette_(palette), retain_(retain) {}

  // A frame around the whole page is the page's colour instead.
  void insert_frame(const POLY_REGN& region, const FrameCandidate& candidate, u32& page_colour) {
    if (!candidate.is_kept() || !is_box_or_container(region) || repeats_parent(region)) return;
    const bool knows_colours = retain_ && (palette_ || page_.GetImage(IMAGE_PDF_INPUT));
    const u32 colour = knows_colours ? static_cast<u32>(poly_color(region)) : POLY_NO_COLOR;
    const bool has_colour = colour != POLY_NO_COLOR, is_box = region.type == BOX_REGN;
    if (!is_box && !has_colour) return;
    const u16 thickness = is_box ? region.zone_value_a : u16{0};
    const bool is_inverse = is_box && retain_ && region_test_flags(region, POLY_REGN::INVERSE);
    const u32 fill = has_colour ? palette_colour(palette_, colour) : is_inverse ? BLACK : WHITE;

    const tagRECT& box = candidate.box;
    const i32 x = image_.x_res / 10, y = image_.y_res / 10;
    const bool is_page = box.left < x && box.top < y && box.right > image_.width - x && box.bottom > image_.height - y;
    if (is_page && thickness == 0 && !page_.GetImage(IMAGE_PDF_INPUT)) {
      if (has_colour && (fill != WHITE || cpparse_debuglikezq)) page_colour = fill;
      if (is_inverse && page_colour == NO_COLOUR) page_colour = BLACK;
      return;
    }
    if (box.is_empty()) return;
    CELL_INFO frame{.rect = box, .fill = fill};
    if (region_test_flags(region, POLY_REGN::FROM_TAGS)) frame.flags = FRAME_OF_ZONE;
    if (poly_test_flag(region, POLY_MAY_BE_ROUNDING)) frame.flags = FRAME_WITH_ROUND_CORNERS;
    const bool knows_line = has_colour && region.zone_value_b != POLY_NO_COLOR;
    const u32 line_colour = knows_line                  ? palette_colour(palette_, region.zone_value_b)
                            : is_inverse && !has_colour ? WHITE
                                                        : BLACK;
    std::ranges::fill(frame.side_colour, thickness > 0 ? line_colour : NO_COLOUR);
    if (thickness > 0) {
      std::ranges::fill(frame.side_style, 1);
      std::ranges::fill(frame.side_width, static_cast<u8>(std::min<u16>(thickness, 255)));
      frame_sides_from_lines(page_, frame);
    }
    page_.InsertFrame(page_.FrameCount(), frame);
  }

 private:
  CPage& page_;
  const CImage& image_;
  const u8* const palette_;
  const bool retain_;
};

// Frames of rules that page parse has not seen as a box.
void add_ruled_frames(CPage& page, const CImage& image) {
  for (const RULED_FRAME& found : find_ruled_frames(page, {image.x_res, image.y_res})) {
    CELL_INFO frame{.rect = found.rect, .fill = WHITE};
    std::ranges::fill(frame.side_colour, BLACK);
    for (const SIDE side : {LEFT, TOP, RIGHT, BOTTOM})
      for (const int i : found.rules[side]) {
        RLINE line = page.Line(i);
        frame.side_style[side] = 1;
        frame.side_width[side] = static_cast<u8>(std::clamp<int>(line.width, frame.side_width[side], 255));
        frame.side_colour[side] = line.colour;
        line.flags |= SIDE_MARKS[side];
        page.SetLine(i, line);
      }
    page.InsertFrame(page.FrameCount(), frame);
  }
}

// A zone that the host has drawn around all of the page.
const CZone* whole_page_zone(const CPage& page) {
  IMG_INFO image;
  if (page.OCRZoneCount() != 1 || ImgGetInfo(page, IMAGE_OCR, image) != ERR_OK) return nullptr;
  const CZone& zone = page.OCRZone(0);
  const bool covers_all =
      zone.type == WT_FORM && zone.rects.size() == 1 && zone.rect == tagRECT{0, 0, image.width, image.height};
  return covers_all ? &zone : nullptr;
}

}  // namespace

void add_frames(std::span<POLY_REGN* const> nontext_blocks, const u8* palette, CPage& page, i32 retain) {
  constexpr i32 COLOURED = 1, BLACK_AND_WHITE = 2;
  if (nontext_blocks.empty()) {
    const bool stays = retain == COLOURED ||
                       (retain == BLACK_AND_WHITE && (page.GetPageColor() == WHITE || page.GetPageColor() == BLACK));
    if (!stays) page.SetPageColor(WHITE);
    return;
  }
  u32 page_colour = NO_COLOUR;
  const std::vector<FrameCandidate> candidates = find_frames(nontext_blocks, palette, page, retain != 0, page_colour);
  CImage* image = nullptr;
  if (ImgGetImg(&page, IMAGE_OCR, image) == ERR_OK && image) {
    FRAME_WRITER writer(page, *image, palette, retain != 0);
    for (std::size_t i = 0; i < candidates.size(); ++i)
      writer.insert_frame(*nontext_blocks[i], candidates[i], page_colour);
    add_ruled_frames(page, *image);
  } else {
    zTorSetError(ERR_NO_IMAGE, __FILE__, __LINE__);
  }
  if (const CZone* const zone = whole_page_zone(page)) page_colour = zone->colour == WHITE ? NO_COLOUR : zone->colour;
  if (!page.GetImage(IMAGE_PDF_INPUT)) page.SetPageColor(page_colour == NO_COLOUR ? WHITE : page_colour);
}

namespace {

// Whether all zones that reach into a rectangle lie inside, and it is not the border of a table.
bool frame_zone_fit(const tagRECT& rect, const CPage& page, const CImage& image) {
  const tagSIZE near{image.x_res / 3, image.y_res / 3};
  int inside = 0;
  const CZone* table = nullptr;
  for (int i = 0; i < page.OCRZoneCount(); ++i) {
    const CZone& zone = page.OCRZone(i);
    const auto reaches_in = [&rect](const tagRECT& r) { return !intersection(r, rect).is_empty(); };
    if (std::ranges::none_of(zone.rects, reaches_in)) continue;
    if (intersection(zone.rect, rect) != zone.rect) return false;
    ++inside;
    if (zone.type == WT_TABLE) table = &zone;
  }
  return inside != 1 || !table || table->rect.left >= rect.left + near.cx || table->rect.top >= rect.top + near.cy ||
         table->rect.right <= rect.right - near.cx || table->rect.bottom <= rect.bottom - near.cy;
}

}  // namespace

void MergeOriginalFrames(CPage& page) {
  if (page.original_frames.empty() || page.UserZoneCount() == 0) return;
  CImage* image = nullptr;
  tagSIZE dpi;
  if (ImgGetImg(&page, IMAGE_OCR, image) != ERR_OK || GetImgDPI(page, IMAGE_PAGE_PARSE, dpi) != ERR_OK) return;
  if (!image) {
    zTorSetError(ERR_NO_IMAGE, __FILE__, __LINE__);
    return;
  }
  for (const CELL_INFO& frame : page.original_frames) {
    const tagRECT& r = frame.rect;
    const auto is_there = [&](int i) {
      const tagRECT& other = page.Frame(i).rect;
      return std::max({std::abs(other.left - r.left), std::abs(other.top - r.top), std::abs(other.right - r.right),
                       std::abs(other.bottom - r.bottom)}) <= dpi.cx / 30;
    };
    bool is_known = false;
    for (int i = 0; i < page.FrameCount() && !is_known; ++i) is_known = is_there(i);
    if (!is_known && frame_zone_fit(r, page, *image)) page.InsertFrame(-1, frame);
  }
}

}  // namespace zenk
