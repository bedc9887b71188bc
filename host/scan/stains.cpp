/*
 * Cleans smeared and dusty patches out of a one-bit image with the help of the grey one it was
 * made from. The search works on coarse cells: those clearly darker than their paper are joined
 * into areas, and areas thinner than a line of text or as large as a picture drop out. Each area
 * left is turned into pixels and treated only if it is full of specks. There, ink too pale against
 * the darkest pixel nearby goes first, then pieces too small for letters. A failed step ends the
 * work at once, and `bw` keeps what was cleared until then.
 */
#include "host/scan/stains.h"

#include <algorithm>
#include <optional>
#include <vector>

#include "host/base/wide_code.h"
#include "host/image/image_depth.h"
#include "host/image/ink_labels.h"
#include "host/image/leptonica_bridge.h"

namespace zenk {
namespace {

constexpr f32 HEIGHT_INCHES = 0.17f;  // more than a line of text has

// Gives an odd number of cells, at least 3. At 300 pixels an inch and cells of 4 pixels, 0.17 inch
// is 0.17 * 75 = 12.75, which is cut to 12 and made 13.
i32 in_cells(f32 inches, i32 resolution, const GREY_CELLS& cells) {
  return std::max(static_cast<i32>(inches * static_cast<f32>(resolution / cells.size)) | 1, 3);
}

// Dark cells are 0, clean ones 255.
ZENK_WIDE void mark_clean(const u8* darkest, const u8* paper, i32 width, u8* __restrict clean) {
  constexpr f32 DARKER = 0.15f;  // than the paper, as a share of it
  // On paper of 200 the limit is about 170, so 160 is dark and 180 is clean.
  for (i32 x = 0; x < width; ++x) clean[x] = darkest[x] < (1 - DARKER) * paper[x] ? 0 : 255;
}

// Areas without any clean cell, in cells: there are such between letters and between lines. Stains are some of them,
// like large letters and small drawings.
std::optional<std::vector<tagRECT>> find_dark_areas(i32 resolution, const GREY_CELLS& cells) {
  constexpr f32 LARGEST_INCHES = 1.5f;  // what is larger is a picture
  CImage clean;
  if (!clean.Create(cells.paper.width, cells.paper.height, 8)) return std::nullopt;
  for (i32 y = 0; y < clean.height; ++y)
    mark_clean(cells.darkest.row(y), cells.paper.row(y), clean.width, clean.row(y));
  const i32 size = in_cells(HEIGHT_INCHES, resolution, cells), largest = in_cells(LARGEST_INCHES, resolution, cells);
  if (!cut_grey(clean, 128, clean)) return std::nullopt;
  // Opening keeps only places where a whole square of `size` cells fits, so strokes and lines
  // thinner than that leave no core.
  const PixPtr dark = to_pix(clean), cores(dark ? pixOpenBrick(nullptr, dark.get(), size, size) : nullptr);
  l_int32 is_clean = 0;
  // No core is a normal result and gives an empty list; nullopt is kept for failure.
  if (cores && !pixZero(cores.get(), &is_clean) && is_clean) return std::vector<tagRECT>();
  const PixPtr soft(dark ? pixOpenBrick(nullptr, dark.get(), size / 2, size / 2) : nullptr);
  // The cores have lost their corners and narrow arms. Growing them within the milder opening
  // brings these back, but stops at links thinner than half of `size`.
  const PixPtr whole(cores && soft ? pixSeedfillBinary(nullptr, cores.get(), soft.get(), 8) : nullptr);
  BOXA* boxes = whole ? pixConnCompBB(whole.get(), 8) : nullptr;
  if (!boxes) return std::nullopt;
  std::vector<tagRECT> areas;
  for (i32 i = 0; i < boxaGetCount(boxes); ++i) {
    i32 x = 0, y = 0, width = 0, height = 0;
    boxaGetBoxGeometry(boxes, i, &x, &y, &width, &height);
    if (std::max(width, height) < largest) areas.push_back({x, y, x + width, y + height});
  }
  boxaDestroy(&boxes);
  return areas;
}

// The result is cut to the image, because callers index rows with it unchecked. With cells of 4
// pixels, left 10 and margin 13 give -12, which becomes 0.
tagRECT in_pixels(const tagRECT& area, i32 margin, i32 size, const CImage& image) {
  return {std::max((area.left - margin) * size, 0), std::max((area.top - margin) * size, 0),
          std::min((area.right + margin) * size, image.width), std::min((area.bottom + margin) * size, image.height)};
}

constexpr f32 SPECK_INCHES = 0.02f;

// Whether the area is full of specks, as neither letters nor drawings are.
std::optional<bool> is_speckled(const CImage& bw, const tagRECT& area, i32 resolution) {
  constexpr i32 TO_SQUARE_INCH = 150;
  CImage part;
  if (!bw.GetImageArea(part, &area, nullptr, 0)) return std::nullopt;
  const f32 largest = SPECK_INCHES * static_cast<f32>(resolution);
  const i64 specks = std::ranges::count_if(INK_LABELS::boxes_of(part), [largest](const tagRECT& box) {
    return static_cast<f32>(std::max(box.width(), box.height())) <= largest;
  });
  // Compares specks per square inch without dividing. At 300 pixels an inch, 300 by 150 pixels
  // need 75 specks: 75 * 90000 = 150 * 45000.
  return specks * resolution * resolution >= i64{TO_SQUARE_INCH} * area.width() * area.height();
}

// Leaves only ink that has this share of the contrast between the paper and `black`.
void clear_pale_ink(const CImage& grey, const GREY_CELLS& cells, const tagRECT& area, u8 black, f32 share, CImage& bw) {
  for (i32 y = area.top; y < area.bottom; ++y)
    for (i32 x = area.left; x < area.right; ++x) {
      // With paper at 200 and `black` at 40, a share of 0.75 clears what is lighter than 80, and
      // 0.4 what is lighter than 136.
      const f32 white = cells.paper.row(y / cells.size)[x / cells.size];
      if (grey.row(y)[x] > white - share * (white - black)) bw.row(y)[x / 8] &= static_cast<u8>(~(0x80 >> x % 8));
    }
}

// Some specks are as dark as letters. Dots of letters are larger.
bool clear_specks(const tagRECT& area, i32 resolution, CImage& bw) {
  const i32 least = std::max(static_cast<i32>(SPECK_INCHES * static_cast<f32>(resolution)) * 2 / 3, 2);
  const PixPtr part = to_pix(bw, &area);
  // A piece stays if either side reaches `least`, which is 4 at 300 pixels an inch: a thin stroke
  // survives, a 3 by 3 speck does not.
  const PixPtr letters(part ? pixSelectBySize(part.get(), least, least, 8, L_SELECT_IF_EITHER, L_SELECT_IF_GTE, nullptr)
                            : nullptr);
  CImage cleared;
  const I2COORD corner{static_cast<i16>(area.left), static_cast<i16>(area.top)};
  return from_pix(letters.get(), cleared) && bw.CopyRect(cleared, nullptr, corner);
}

// The area must be at least one pixel wide, since the smallest element of an empty row cannot be
// read.
u8 darkest_in(const CImage& grey, const tagRECT& area) {
  u8 darkest = 255;
  for (i32 y = area.top; y < area.bottom; ++y)
    darkest = std::min(darkest, *std::min_element(grey.row(y) + area.left, grey.row(y) + area.right));
  return darkest;
}

}  // namespace

bool remove_stains(const CImage& grey, const GREY_CELLS& cells, i32 resolution, CImage& bw) {
  constexpr f32 INSIDE = 0.75f, BESIDE = 0.4f;
  const auto areas = find_dark_areas(resolution, cells);
  if (!areas) return false;
  const i32 margin = in_cells(HEIGHT_INCHES, resolution, cells);
  for (const tagRECT& cell_area : *areas) {
    const tagRECT area = in_pixels(cell_area, 0, cells.size, bw);
    // Has to come before the clearing below, which takes away the specks it counts.
    const auto speckled = is_speckled(bw, area, resolution);
    if (!speckled) return false;
    if (!*speckled) continue;
    const tagRECT around = in_pixels(cell_area, margin, cells.size, bw);
    // Taken with the margin, so that letters next to the stain can set the black too.
    const u8 black = darkest_in(grey, around);
    clear_pale_ink(grey, cells, area, black, INSIDE, bw);
    clear_pale_ink(grey, cells, around, black, BESIDE, bw);
    if (!clear_specks(around, resolution, bw)) return false;
  }
  return true;
}

}  // namespace zenk
