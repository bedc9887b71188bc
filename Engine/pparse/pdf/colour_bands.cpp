/*
 * Tells an evenly coloured area from a gradient that was cut into stripes. has_one_colour() first
 * compares the pixels of one index with a single colour. Only where they differ does it look for
 * stripes, once as the image lies and once turned, so that upright stripes are found too. The
 * stripe test marks long edges and even stretches in two maps, then adds up in narrow columns how
 * much lies between edges that follow closely on each other.
 */
#include "Engine/pparse/pdf/colour_bands.h"

#include <algorithm>
#include <cstring>
#include <vector>

#include "host/page/page.h"

namespace zenk {
namespace {

constexpr i32 LEAST_RUN = 30;  // pixels

// A byte for each pixel: what runs of equal pixels and of edges below them cover.
class RUN_MAP {
 public:
  RUN_MAP(i32 width, i32 height) : width_(width), bits_(static_cast<std::size_t>(width) * height) {}
  // Ends a run in front of `x`, and keeps it when it is long.
  void end(i32& begin, i32 x, i32 y) {
    // A run of exactly the limit is dropped: from 5 to 35 is too short, from 5 to 36 is kept. A
    // negative `begin` means that no run is open.
    if (begin >= 0 && x - begin > LEAST_RUN)
      std::memset(bits_.data() + static_cast<std::size_t>(y) * width_ + begin, 1, static_cast<std::size_t>(x - begin));
    begin = -1;
  }
  bool is_full(i32 x, i32 y, i32 count) const {
    const u8* from = bits_.data() + static_cast<std::size_t>(y) * width_ + x;
    return std::all_of(from, from + count, [](u8 bit) { return bit != 0; });
  }

 private:
  i32 width_;
  std::vector<u8> bits_;
};

}  // namespace

// Passes when the image is too small for a pixel to have both a right and a lower neighbour.
bool passes_colour_transition_test(const CImage& indices, const CImage& colours, i32 colour) {
  const i32 width = std::min(indices.width, colours.width), height = std::min(indices.height, colours.height);
  if (width < 2 || height < 2) return true;
  RUN_MAP edges(width, height), plain(width, height);
  i64 count = 0;
  for (i32 y = 0; y + 1 < height; ++y) {
    const u8* row = indices.row(y);
    const u8 *here = colours.row(y), *below = colours.row(y + 1);
    i32 edge = -1, even = -1;
    for (i32 x = 0; x + 1 < width; ++x) {
      if (row[x] != colour) {
        edges.end(edge, x, y), plain.end(even, x, y);
        continue;
      }
      ++count;
      const bool right = std::memcmp(here + 3 * x, here + 3 * x + 3, 3) == 0;
      const bool below_right = std::memcmp(below + 3 * x, below + 3 * x + 3, 3) == 0;
      const bool down = std::memcmp(here + 3 * x, below + 3 * x, 3) == 0;
      // An edge needs equal neighbours on both rows and a change between the rows, so a change of
      // colour sideways ends both kinds of run.
      if (right && below_right && !down) {
        if (edge < 0) edge = x;
      } else {
        edges.end(edge, x, y);
      }
      if (right && below_right && down) {
        if (even < 0) even = x;
      } else {
        plain.end(even, x, y);
      }
    }
    edges.end(edge, width - 1, y), plain.end(even, width - 1, y);
  }

  // A band lies between two edges less than 20 rows apart, with nothing but even rows between
  // them. The first three in succession are not counted: edges at rows 0, 10, 20, 30 and 40 make
  // four bands, and only the last adds 8 * 10 pixels.
  constexpr i32 COLUMN = 8, HIGHEST_BAND = 20, LEAST_BANDS = 4;
  i64 banded = 0;
  for (i32 x = 0; x + COLUMN <= width; x += COLUMN) {
    i32 last = -1, bands = 0;
    for (i32 y = 0; y < height; ++y) {
      if (!edges.is_full(x, y, COLUMN)) continue;
      bool is_band = last >= 0 && y - last < HIGHEST_BAND;
      for (i32 between = last + 1; is_band && between < y; ++between) is_band = plain.is_full(x, between, COLUMN);
      bands = is_band ? bands + 1 : 0;
      if (bands >= LEAST_BANDS) banded += i64{COLUMN} * (y - last);
      last = y;
    }
  }
  return 2 * banded <= count;
}

// Also true where it cannot be told, as without a page, a palette or a 24-bit image.
bool has_one_colour(const PIXELS& image, const I2BOX& box, i32 colour) {
  constexpr i32 SMALL = 100, QUARTER_TURN = 2;
  const CImage* indices = image.get_cimage();
  const CPage* page = indices ? indices->GetParentPage() : nullptr;
  if (!page || !indices->GetPaletteAddress()) return true;
  const CImage* drawn = page->GetImage(IMAGE_PDF_INPUT);
  if (!drawn || drawn->bpp != 24) return true;
  const tagRECT area = intersection(intersection(to_rect(box), indices->bounds()), drawn->bounds());
  if (area.is_empty()) return true;

  // The corner pixel gives the colour whatever its own index is. If it belongs to something else,
  // the comparison fails and the stripes decide.
  const u8* first = drawn->row(area.top) + 3 * area.left;
  bool is_even = true;
  for (i32 y = area.top; y < area.bottom && is_even; ++y)
    for (i32 x = area.left; x < area.right && is_even; ++x)
      is_even = indices->row(y)[x] != colour || std::memcmp(drawn->row(y) + 3 * x, first, 3) == 0;
  if (is_even) return true;

  const CImage* whole = page->GetImage(IMAGE_PREPROCESSED);
  if (!whole || whole->bpp != 24 || (area.width() < SMALL && area.height() < SMALL)) return true;
  CImage part, colours, turned_part, turned_colours;
  if (!indices->GetImageArea(part, &area, nullptr, 0) || !whole->GetImageArea(colours, &area, nullptr, 0)) return true;
  if (!passes_colour_transition_test(part, colours, colour)) return false;
  if (!part.RotateImageArea(turned_part, nullptr, QUARTER_TURN) ||
      !colours.RotateImageArea(turned_colours, nullptr, QUARTER_TURN))
    return true;
  return passes_colour_transition_test(turned_part, turned_colours, colour);
}

}  // namespace zenk
