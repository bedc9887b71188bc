// The main colours of a background become single ones: paper and flat grounds then take next to no room.
#include <algorithm>
#include <array>
#include <memory>
#include <span>
#include <vector>

#include "Engine/cpparse/palettes/colour_passes.h"
#include "Orvel/mrc/mrc.h"
#include "host/base/settings.h"
#include "host/image/image_ops.h"
#include "thresholds/layer_thresholds.h"

namespace zenk {

namespace {

// No place in the palette; real places start at 0.
constexpr int NONE = -1;
constexpr i32 WHITE = 235;  // from here on in all channels

tagRECT grown(const tagRECT& rect, i32 by, const CImage& image) {
  return intersection({rect.left - by, rect.top - by, rect.right + by, rect.bottom + by}, image.bounds());
}

// Gives the boxes of dark content on white paper one index, so that the whites in them stay as they are. False where
// there are none, or too many to be boxes.
bool mrc_bg_colour_regions(CImage& indexed, const CImage& colours, u8 value) {
  constexpr std::size_t MOST = 500;
  constexpr i32 REACH = 2;  // pixels between parts of one box
  CImage dark;
  // A failed conversion counts as no boxes. The erosion takes a pixel off all round, so that thin
  // specks don't become boxes.
  if (ImgConvert2BW_1(colours, 1, 50, WHITE, 0, dark) || ImgErosion8(dark)) return false;
  std::vector<tagRECT> rects = ImageSegmentation(dark, nullptr);
  if (rects.empty() || rects.size() > MOST) return false;
  for (tagRECT& rect : rects) rect = grown(rect, REACH, dark);
  // A united box may reach one that neither of its parts touched, so passes go on until one
  // changes nothing. Each union takes a box away, which ends the loop. `j` runs downwards, so
  // erasing moves only boxes already compared with this one.
  for (bool changed = true; changed;) {
    changed = false;
    for (std::size_t i = 0; i < rects.size(); ++i)
      for (std::size_t j = rects.size(); --j > i;) {
        if (intersection(rects[i], rects[j]).is_empty()) continue;
        rects[i] = united(rects[i], rects[j]);
        rects.erase(rects.begin() + static_cast<std::ptrdiff_t>(j));
        changed = true;
      }
  }
  for (const tagRECT& rect : rects) {
    // Takes back the growth that served only to join neighbours: with 2 pixels on each side, boxes
    // up to 3 pixels apart overlap.
    const tagRECT inside = grown(rect, -REACH, dark);
    for (i32 y = inside.top; y < inside.bottom && inside.left < inside.right; ++y)
      std::fill_n(indexed.row(y) + inside.left, inside.width(), value);
  }
  return true;
}

// Whether nearly all colours of an image are greys. Their shades lie closer together than those of colours.
bool mrc_palette_is_grey(const CImage& image) {
  // Counts colours in use, not their pixels: of 200 used entries 162 must be greys, however much
  // of the image the others fill. A failed conversion gives false, and the image is then treated
  // as coloured.
  constexpr i32 COLOURS = 256, PERCENT = 81, NEAR = 15;
  CImage few;
  u32 pixels[COLOURS];
  if (ImgTransformPalette(image, nullptr, nullptr, few) || ImageHistogram(few, nullptr, pixels)) return false;
  i32 greys = 0, all = 0;
  for (i32 i = 0; i < COLOURS; ++i) {
    const u8* const c = few.GetPaletteAddress() + 3 * i;
    const auto [least, most] = std::minmax({c[0], c[1], c[2]});
    all += pixels[i] > 0, greys += pixels[i] > 0 && most - least < NEAR;
  }
  return 100 * greys >= PERCENT * all;
}

// Places in the merged palette, or NONE where no colour fits. White may be the same place as the
// first or second; dark is neither of them.
struct MAIN_COLOURS {
  int first = NONE, second = NONE, white = NONE, dark = NONE;  // the most frequent ones
};

// A colour may be neither white nor dark: 255, 250, 180 has a channel below 235 and another above
// it. On equal counts the lower place wins.
MAIN_COLOURS main_colours(std::span<const u32> counts, const PALETTE& palette) {
  const auto is_white = [&](int i) {
    const RGB8 c = palette[i];
    return std::min({c.r, c.g, c.b}) >= WHITE;
  };
  const auto is_dark = [&](int i) {
    const RGB8 c = palette[i];
    return std::max({c.r, c.g, c.b}) < WHITE;
  };
  const auto most = [&](auto&& counts_in) {
    int best = NONE;
    for (int i = 0; i < static_cast<int>(counts.size()); ++i)
      if (counts_in(i) && (best == NONE || counts[i] > counts[best])) best = i;
    return best;
  };
  MAIN_COLOURS found;
  found.first = most([](int) { return true; });
  found.second = most([&](int i) { return i != found.first; });
  found.white = most(is_white);
  found.dark = most([&](int i) { return is_dark(i) && i != found.first && i != found.second; });
  return found;
}

// Which of them are frequent enough to become single colours.
std::array<int, 3> kept_colours(const MAIN_COLOURS& main, std::span<const u32> counts, f64 all, i32 mode,
                                f64 white_percent) {
  constexpr f64 LESS = 0.4;  // of the rates, where the page may have several grounds
  constexpr i32 SEVERAL = 2;
  const f64 percent = mrc_consolidate_rate;
  const auto share = [&](int i) { return i == NONE ? 0 : 100 * counts[i] / all; };
  // With a limit of 0, whatever white there is stays.
  const int white = main.white != NONE && share(main.white) >= white_percent ? main.white : NONE;
  const bool rules = share(main.first) >= percent;
  // Outside mode 2 a white that comes first must pass its own limit, not the general one.
  if (mode != SEVERAL) return {rules && main.first != main.white ? main.first : NONE, NONE, white};
  if (rules) return {main.first, NONE, main.white};
  f64 rate = share(main.first);
  if (main.white != NONE && main.white != main.first) {
    // The share of the first colour in what is not white: with 45 percent of the page and white at
    // 40, it has 45 of 60, or 75 percent.
    rate = 100 * counts[main.first] / (all - counts[main.white]);
    if (rate >= percent) return {main.first, NONE, main.white};
  }
  const int some_white = share(main.white) >= white_percent * LESS ? main.white : NONE;
  const bool has_two = main.second != NONE && 4.0 * counts[main.second] > counts[main.first] && share(main.second) > 25;
  if (has_two && rate > percent * LESS) return {main.first, main.second, some_white};
  return {rate >= percent * LESS ? main.first : NONE, NONE, some_white};
}

}  // namespace

// Works on a 24-bit copy and sets `result` only at the very end; the caller then owns it. Colours
// are merged to find the main ones, but only pixels of the kept ones are rewritten, so all others
// keep their own shades.
RECERR consolidate_background(i32 mode, const CImage& image, i32 max_step, CImage*& result) {
  constexpr i32 SEVERAL = 2, ALWAYS_WHITE = 3;
  if (image.empty() || image.bpp == 1) return ERR_PIXEL_DEPTH;
  CImage colours;
  if (const RECERR code = ImgTransform(image, nullptr, nullptr, 24, colours)) return code;
  IndexedColours few;
  if (const RECERR code = make_color_indexed_image(colours, few)) return code;
  PaletteBuilder builder = builder_setup(few.image, few.palette, DISTANCE::PERCEPTUAL);
  const bool is_grey = image.bpp == 8 || mrc_palette_is_grey(colours);
  // Greys merge over half the distance at most, or differing shades of grey would fall together.
  const DistanceRange shades{0, is_grey || !sts_bMRCEnableMultiSelectorLayer ? MOST_DISTANCE / 2 : MOST_DISTANCE};
  INDEX_MAP map = identity_color_map();
  const i32 left = merge_colours(builder, shades, std::clamp(max_step, 1, MOST_COLOURS), map);
  // Has to come before any lookup by pixel: counts and palette now go by the merged places, of
  // which only the first `left` are in use.
  remap_indexed_image(few.image, map);

  const std::span counts(builder.counts.data(), static_cast<std::size_t>(left));
  const MAIN_COLOURS main = main_colours(counts, builder.palette);
  f64 white_percent = mrc_consolidate_rate_white;
  // The order of the tests matters: the boxes are painted in each mode but 2, and only then does
  // mode 3 drop the limit for white. Here the first colour is white, so the dark place is never
  // kept, and pixels in the boxes hold on to their colours. The counts are from before the
  // painting.
  if (main.white != NONE && main.white == main.first && mode != SEVERAL && main.dark != NONE &&
      mrc_bg_colour_regions(few.image, colours, static_cast<u8>(main.dark)) && mode == ALWAYS_WHITE)
    white_percent = 0;
  // The leading f64 keeps the product out of i32, which 50000 by 50000 pixels would overflow.
  const f64 all = f64{1} * colours.width * colours.height;
  std::array<bool, MOST_COLOURS> is_flat{};
  for (const int i : kept_colours(main, counts, all, mode, white_percent))
    if (i != NONE) is_flat[i] = true;
  for (i32 y = 0; y < colours.height; ++y)
    for (i32 x = 0; x < colours.width; ++x) {
      const u8 index = few.image.row(y)[x];
      if (!is_flat[index]) continue;
      const RGB8 c = builder.palette[index];
      u8* const to = colours.row(y) + 3 * x;
      to[0] = c.r, to[1] = c.g, to[2] = c.b;
    }
  auto made = std::make_unique<CImage>();
  // Back to the depth of the input, so that a grey background stays grey.
  if (const RECERR code = ImgTransform(colours, nullptr, nullptr, image.bpp, *made)) return code;
  result = made.release();
  return ERR_OK;
}

}  // namespace zenk
