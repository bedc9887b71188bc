/*
 * Finds small bitmaps that stand beside letters in zones of text, wipes them from the drawing and
 * hangs them below their text block as graphic regions. The middle of the neighbouring letter
 * links the steps: it is tested against the zones when a picture is found, and later picks the
 * block that the picture belongs to.
 */
#include "Orvel/parse/pictures_in_lines.h"

#include <algorithm>
#include <cstdlib>
#include <memory>

#include "Core/ocrclass/outlines/polygon_points.h"
#include "host/page/pdf_info.h"

namespace zenk {

namespace {

// The letter whose line the picture stands in; null: it stands in none.
const PDF_LETTER* letter_beside(const tagRECT& picture, std::span<const PDF_LETTER> letters) {
  constexpr f32 FARTHEST = 1.5f, HIGHEST = 2.4f, MIDDLE = 0.35f;  // sizes of the type; lines are 1.2 apart
  const PDF_LETTER* best = nullptr;
  f32 least = 0;
  for (const PDF_LETTER& letter : letters) {
    // Y grows downwards and letter.y is the baseline. With size 10 at 100 the middle is 96.5: the
    // picture must reach across it, be at most 24 high and be no more than 15 away sideways.
    const f32 middle = letter.y - MIDDLE * letter.size;
    if (middle < static_cast<f32>(picture.top) || middle > static_cast<f32>(picture.bottom) ||
        letter.quarter() != PDF_LETTER::TO_THE_RIGHT || static_cast<f32>(picture.height()) > HIGHEST * letter.size)
      continue;
    // One of the two differences is the free space between the boxes; both are negative when they
    // overlap sideways, and such a letter is passed over.
    const i32 gap = std::max(letter.box.left - picture.right, picture.left - letter.box.right);
    if (gap < 0 || static_cast<f32>(gap) > FARTHEST * letter.size) continue;
    const f32 away = std::abs(letter.y - static_cast<f32>(picture.bottom));  // most stand on the baseline
    if (!best || away < least) best = &letter, least = away;
  }
  return best;
}

}  // namespace

std::vector<PICTURE_IN_LINE> find_pictures_in_lines(CPage& page, std::span<const CZone> text_zones) {
  constexpr std::size_t MOST = 200;  // a drawing has more
  constexpr f32 CAPITAL = 0.7f;      // how high capitals are, of the type's size
  std::vector<PICTURE_IN_LINE> found;
  PDF_INFO* const info = page.GetPdfInfo();
  if (!info || info->bitmaps.size() > MOST) return found;
  for (PDF_BITMAP& bitmap : info->bitmaps) {
    // Marks of an earlier run are cleared first; with more than 200 bitmaps they are left as they
    // were.
    bitmap.is_in_line = false;
    const PDF_LETTER* const letter = letter_beside(bitmap.box, info->letters);
    if (!letter) continue;
    const tagRECT &box = bitmap.box, &beside = letter->box;
    const i32 x = (beside.left + beside.right) / 2, y = (beside.top + beside.bottom) / 2;
    if (std::ranges::none_of(text_zones, [x, y](const CZone& zone) { return zone.PntInZone(x, y); })) continue;
    bitmap.is_in_line = true;
    // Cuts the box to the height of capitals: with size 10 on baseline 100, a picture from 80 to
    // 105 counts as 93 to 100. The full box is kept for paint_out.
    const i32 base = static_cast<i32>(letter->y), top = static_cast<i32>(letter->y - CAPITAL * letter->size);
    found.push_back(
        {{box.left, std::max(box.top, top), box.right, std::min(box.bottom, base)}, {clamp_i16(x), clamp_i16(y)}, box});
  }
  return found;
}

void paint_out(std::span<const PICTURE_IN_LINE> pictures, CImage& drawing) {
  for (const PICTURE_IN_LINE& picture : pictures) {
    const tagRECT area = intersection(picture.whole, drawing.bounds());
    if (drawing.bpp == 1) drawing.ClearRect(&area);
    if (drawing.bpp != 8) continue;
    // Each row takes the pixel just left of the picture as its ground; at the image's left edge
    // that is the picture's own first pixel.
    for (i32 y = area.top; y < area.bottom; ++y)
      std::fill(drawing.row(y) + area.left, drawing.row(y) + area.right, drawing.row(y)[std::max(area.left - 1, 0)]);
  }
}

void add_to_text(std::span<const PICTURE_IN_LINE> pictures, CPage& page, std::span<POLY_REGN* const> text_blocks) {
  for (const PICTURE_IN_LINE& picture : pictures) {
    const auto holds_text = [&picture](const POLY_REGN* block) {
      return block->box.contains(picture.text) && vect_point_inside(*block, picture.text) != 0;
    };
    const auto text = std::ranges::find_if(text_blocks, holds_text);
    // A picture whose letter ended up in no block is left out.
    if (text == text_blocks.end()) continue;
    auto region = std::make_unique<POLY_REGN>();
    vect_set_box(*region, to_box(picture.box));
    region->type = GRAPHIC_REGN;
    // The block's tree takes over the region here.
    poly_add_child(**text, region.release());
    for (int i = 0; i < page.OCRZoneCount(); ++i) {
      CZone& zone = page.OCRZone(i);
      if (zone.region != *text) continue;
      std::vector<tagRECT> rects = zone.rects;
      // Only the parts outside the zone are added, so its rectangles do not cover the same ground
      // twice.
      for (const tagRECT& rest : rect_without(picture.box, zone.rects)) rects.push_back(rest);
      zone.SetRects(rects);
    }
  }
}

}  // namespace zenk
