/*
 * Corrects rectangles in two separate ways. fit_rect2 samples lines of pixels on both sides of
 * each edge, averages their distance from the given colour and lets choose_edge_offset pick the
 * new place; it measures from the box as it came, and returns that when it cannot do better.
 * rect_clear_pdf_letters takes the sides one after the other, each on the box that the earlier
 * ones left, and gives up the whole box when one side fails.
 */
#include "Engine/cpparse/edge_fit.h"

#include <algorithm>
#include <cstdlib>
#include <vector>

#include "host/page/page.h"
#include "thresholds/colour_thresholds.h"

namespace zenk {

namespace {

// --- To where the colour changes ---

// A line of pixels along an edge: how far its colours are from the area's, and how light it is.
struct LineColours {
  // The distance sums the differences of three channels, so it runs from 0 to 765; luminance runs
  // from 0 to 255.
  i32 distance = 0, luminance = 0;  // means
};

LineColours line_color_distance(const CImage& image, const tagRECT& line, RGB8 colour) {
  const u8* palette = image.GetPaletteAddress();
  i64 distance = 0, light = 0, count = 0;
  for (i32 y = line.top; y < line.bottom; ++y)
    for (i32 x = line.left; x < line.right; ++x, ++count) {
      const u8* pixel = image.row(y) + x * (image.bpp / 8);
      const u8 grey[3] = {*pixel, *pixel, *pixel};
      // An 8-bit pixel is an index when there is a palette, and a shade of grey when there is
      // none.
      const u8* rgb = image.bpp == 24 ? pixel : palette ? palette + 3 * *pixel : grey;
      distance += std::abs(rgb[0] - colour.r) + std::abs(rgb[1] - colour.g) + std::abs(rgb[2] - colour.b);
      // The weights add up to 256, which the division at the end takes out again.
      light += 77 * rgb[0] + 150 * rgb[1] + 29 * rgb[2];
    }
  if (count == 0) return {};
  return {static_cast<i32>(distance / count), static_cast<i32>(light / count / 256)};
}

// Beside the edge there is a line of foreign colours, and next to that the area's own plateau. The edge goes to the
// plateau's end, or to where the light passes its middle when there are several ends. `zero` is the place of the edge
// as it is; the answer is how far it moves.
i32 choose_edge_offset(const std::vector<LineColours>& lines, i32 zero, i32 bias) {
  constexpr i32 LEAST_STEP = 30, LEAST_LIGHT = 20;
  const i32 count = static_cast<i32>(lines.size());
  const auto d = [&lines](i32 i) { return lines[i].distance; };
  const auto l = [&lines](i32 i) { return lines[i].luminance; };
  i32 peak = 0;
  for (i32 i = 1; i < count; ++i)
    if (d(i) > d(peak)) peak = i;
  // Both searches start at the peak and need a strictly smaller distance, so of equal lines the
  // one nearest to the peak wins.
  i32 before = peak, after = peak;
  for (i32 i = peak; i >= 0; --i)
    if (d(i) < d(before)) before = i;
  for (i32 i = peak; i < count; ++i)
    if (d(i) < d(after)) after = i;
  // The side before the peak has the first claim: once it falls by 30, the other is not looked at,
  // even if it falls further.
  const i32 own = d(peak) - d(before) >= LEAST_STEP ? before : d(peak) - d(after) >= LEAST_STEP ? after : -1;
  if (own < 0) return 0;
  // Lines within a tenth of the drop belong to the plateau. With a peak of 200 and an own distance
  // of 20 that is 18, so 2 to 38 count.
  const i32 even = (d(peak) - d(own)) / 10;
  i32 first = own, last = own;
  while (first > 0 && std::abs(d(first - 1) - d(own)) <= even) --first;
  while (last + 1 < count && std::abs(d(last + 1) - d(own)) <= even) ++last;
  if (first == 0) return last - zero + bias;
  if (last == count - 1) return first - zero + bias;
  // Both ends are inside the samples. If the light goes from 60 to 120, the edge is put at the
  // first line above 90; with too little change it goes to the plateau's middle.
  if (last >= first + 2 && std::abs(l(last) - l(first)) > LEAST_LIGHT) {
    const i32 middle = (l(first) + l(last)) / 2;
    for (i32 i = first; i < last; ++i)
      if (l(first) < middle ? l(i) > middle : l(i) < middle) return i - zero + bias;
  }
  return (first + last) / 2 - zero + bias;
}

}  // namespace

I2BOX fit_rect2(const CPage& page, const I2BOX& box, RGB8 colour) {
  constexpr i32 REACH = 4, CORNER = 5;  // pixels
  const CImage *colours = page.GetImage(IMAGE_PREPROCESSED), *page_image = page.GetImage(IMAGE_PAGE_PARSE);
  // The box is used on the colour image without scaling, hence the equal sizes.
  const bool can_fit = cpparse_runfitrect2 && colours && page_image && colours->width == page_image->width &&
                       colours->height == page_image->height && (colours->bpp == 24 || colours->bpp == 8);
  if (!can_fit) return box;

  I2BOX fitted = box;
  const auto fit_side = [&](i16 I2BOX::*edge, bool is_upright, i32 bias) {
    const i32 place = box.*edge, size = is_upright ? colours->width : colours->height;
    // Five pixels at either end are left out, so that the neighbouring sides have no part in the
    // means. A box from 10 to 19 leaves nothing between them, and the sides across it then stay
    // where they are.
    tagRECT along{box.x0 + CORNER, box.y0 + CORNER, box.x1 - CORNER + 1, box.y1 - CORNER + 1};
    std::vector<LineColours> lines;
    const i32 back = std::min(REACH, place), on = std::min(REACH, size - place);
    for (i32 offset = -back; offset < on; ++offset) {
      tagRECT line = along;
      if (is_upright)
        line.left = place + offset, line.right = line.left + 1;
      else
        line.top = place + offset, line.bottom = line.top + 1;
      line = intersection(line, colours->bounds());
      if (line.is_empty()) return;
      lines.push_back(line_color_distance(*colours, line, colour));
    }
    if (!lines.empty()) fitted.*edge = clamp_i16(place + choose_edge_offset(lines, back, bias));
  };
  // The bias puts the bottom and right edges one past the chosen line. An edge without a clear
  // step moves by 0, without bias.
  fit_side(&I2BOX::y0, false, 0);
  fit_side(&I2BOX::y1, false, 1);
  fit_side(&I2BOX::x0, true, 0);
  fit_side(&I2BOX::x1, true, 1);
  return fitted.is_empty() ? box : fitted;
}

// --- Off the letters ---

namespace {

// One side of the box: its coordinate, and the letters' extents across and along it.
struct SideOfBox {
  i16 I2BOX::*edge;
  bool is_upright, is_far;  // far: right or bottom
  i32 most;                 // pixels that it may move

  i32 from(const LETTER& letter) const { return is_upright ? letter.left : letter.top; }
  i32 size(const LETTER& letter) const { return is_upright ? letter.width : letter.height; }
  // Both comparisons are strict: a letter from 10 to 15 is cut at 11 to 14, but not by an edge
  // that only touches it.
  bool cuts(const I2BOX& box, const LETTER& letter) const {
    const i32 place = box.*edge;
    const i32 along = is_upright ? letter.top : letter.left, length = is_upright ? letter.height : letter.width;
    const bool is_beside = along < (is_upright ? box.y1 : box.x1) && along + length > (is_upright ? box.y0 : box.x0);
    return is_beside && from(letter) < place && place < from(letter) + size(letter);
  }
};
// The order matters: the upright sides are settled first, and the top and bottom are then tested
// against the new width.
constexpr SideOfBox SIDES[] = {{&I2BOX::x0, true, false, 10},
                               {&I2BOX::x1, true, true, 10},
                               {&I2BOX::y0, false, false, 15},
                               {&I2BOX::y1, false, true, 15}};

bool side_clear_of_letters(const SideOfBox& side, const I2BOX& box, const std::vector<LETTER>& letters) {
  return std::ranges::none_of(letters, [&](const LETTER& letter) { return side.cuts(box, letter); });
}

}  // namespace

std::optional<I2BOX> rect_clear_pdf_letters(const I2BOX& box, const CLetterCont& letters) {
  I2BOX clear = box;
  for (const SideOfBox& side : SIDES) {
    const i32 place = clear.*side.edge;
    i64 before = 0, after = 0;  // areas on either side of the edge
    i32 first = place, last = place;
    for (const LETTER& letter : letters.letters()) {
      if (!side.cuts(clear, letter)) continue;
      const i32 from = side.from(letter), to = from + side.size(letter);
      const i64 thickness = side.is_upright ? letter.height : letter.width;
      before += (place - from) * thickness, after += (to - place) * thickness;
      first = std::min(first, from), last = std::max(last, to);
    }
    if (first == place && last == place) continue;
    // A tie takes the letters in. A right edge at 96 through a letter from 90 to 110, 30 high, has
    // 180 before it and 420 after it, so the letter stays out and the edge goes to 89, one pixel
    // clear of it.
    const bool takes_letters_in = side.is_far ? after <= before : before <= after;
    const i32 target = takes_letters_in == side.is_far ? last + 1 : first - 1;
    if (std::abs(target - place) > side.most) return {};
    clear.*side.edge = clamp_i16(target);
    // The moved edge may cut letters that it missed before. There is no second try.
    if (clear.is_empty() || !side_clear_of_letters(side, clear, letters.letters())) return {};
  }
  return clear;
}

}  // namespace zenk
