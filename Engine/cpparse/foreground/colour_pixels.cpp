/*
 * Turns the pixels of a colour image into palette indices. An image with 8 bits is read directly;
 * for one with 24 bits, evenly spaced samples from the given areas form a small image from which
 * the palette is made, and a table then maps every coarse colour to its nearest entry. If no
 * palette can be made the object reports itself empty, and its pixels must not be asked for.
 */
#include "Engine/cpparse/foreground/colour_pixels.h"

#include <algorithm>
#include <cstring>

#include "Engine/cpparse/palettes/colour_passes.h"

namespace zenk {

namespace {

// Some pixels of all areas, one after the other, as an image of their own.
CImage sampled_pixels(const CImage& image, std::span<const tagRECT> areas) {
  constexpr i64 ENOUGH = 150'000;
  constexpr i32 ROW = 512;
  i64 all = 0;
  for (const tagRECT& area : areas) all += i64{area.width()} * area.height();
  CImage sample;
  if (all == 0) return sample;
  // An odd distance between samples meets all columns of a stroke in turn.
  const i64 step = all / ENOUGH | 1;
  // One row more than the full ones, so all samples fit: 900,000 pixels give step 7 and 128,571
  // samples, hence 252 rows with 129,024 places.
  const i32 rows = static_cast<i32>((all / step + ROW) / ROW);
  if (!sample.Create(ROW, rows, 24)) return sample;
  i64 place = 0, taken = 0;
  for (const tagRECT& area : areas)
    for (i32 y = area.top; y < area.bottom; ++y) {
      const u8* row = image.row(y);
      // The count runs on across rows and areas. With step 7 and 10 pixels passed, the next sample
      // is pixel 14, at x = 4.
      i64 x = place % step == 0 ? 0 : step - place % step;
      for (; x < area.width() && taken < i64{ROW} * rows; x += step, ++taken)
        std::copy_n(row + 3 * (area.left + x), 3, sample.row(static_cast<i32>(taken / ROW)) + taken % ROW * 3);
      place += area.width();
    }
  // What is left of the last row repeats the first pixels.
  for (; taken < i64{ROW} * rows; ++taken)
    std::copy_n(sample.row(0) + taken % ROW * 3, 3, sample.row(static_cast<i32>(taken / ROW)) + taken % ROW * 3);
  return sample;
}

}  // namespace

ColourPixels::ColourPixels(const CImage& image, std::span<const tagRECT> areas) : image_(image) {
  if (image.bpp == 8) {
    if (const u8* own = image.GetPaletteAddress())
      std::memcpy(palette_.data(), own, sizeof palette_);
    else
      for (std::size_t i = 0; i < palette_.size(); ++i)
        palette_[i] = {static_cast<u8>(i), static_cast<u8>(i), static_cast<u8>(i)};
    return;
  }
  IndexedColours colours;
  const CImage sample = sampled_pixels(image, areas);
  // The order of the tests matters: without any area the sample is empty and no palette is asked
  // for.
  palette_is_missing_ = image.bpp != 24 || sample.empty() || make_color_indexed_image(sample, colours) != ERR_OK;
  if (palette_is_missing_) return;
  palette_ = colours.palette;
  nearest_.resize(PLACES);
  // The loops visit the middle of each step of eight values, 4, 12 and so on to 252, so each of
  // the 32 * 32 * 32 places is filled once. Later a pixel costs one lookup instead of 256
  // comparisons.
  for (int r = 4; r < 256; r += 8)
    for (int g = 4; g < 256; g += 8)
      for (int b = 4; b < 256; b += 8) {
        i32 least = INT32_MAX;
        u8 best = 0;
        for (std::size_t i = 0; i < palette_.size(); ++i) {
          const i32 dr = palette_[i].r - r, dg = palette_[i].g - g, db = palette_[i].b - b;
          const i32 distance = dr * dr + dg * dg + db * db;
          if (distance < least) least = distance, best = static_cast<u8>(i);
        }
        nearest_[place(r, g, b)] = best;
      }
}

}  // namespace zenk
