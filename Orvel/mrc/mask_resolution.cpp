/*
 * Draws the masks of the foreground again at another resolution than the scan's: finer by
 * comparing greys between the scan's pixels with ink and paper, or coarser by scaling.
 * mask_magnification picks the factor and mrc_big_selector applies it, while the place of a layer
 * goes on counting pixels of the scan. reduce_masks can follow on the enlarged masks, and must
 * then be told their new resolution.
 */
#include "Orvel/mrc/mask_resolution.h"

#include <algorithm>
#include <cstdlib>
#include <utility>
#include <vector>

#include "Engine/cpparse/palettes/colour_distance.h"
#include "Orvel/mrc/layer_plan.h"
#include "host/base/layer_settings.h"
#include "host/image/image_ops.h"

namespace zenk {

namespace {

i32 grey_at(const CImage& image, i32 x, i32 y) {
  const u8* const at = image.row(y) + x * image.bpp / 8;
  return image.bpp == 8 ? at[0] : luminance({at[0], at[1], at[2]});
}

// The greys of a scan between its pixels.
class FINE_GREYS {
 public:
  // Two parts for each finer pixel, so that the middles of these pixels fall on whole numbers.
  FINE_GREYS(const CImage& scan, i32 magnification) : scan_(scan), parts_(2 * magnification) {}

  // `x` and `y` count the pixels of the finer image.
  i32 at(i32 x, i32 y) const {
    const auto [left, right_part] = place(x, scan_.width);
    const auto [top, lower_part] = place(y, scan_.height);
    // Beyond the last middle the border pixel is mixed with itself.
    const i32 right = std::min(left + 1, scan_.width - 1), bottom = std::min(top + 1, scan_.height - 1);
    const i32 upper = mixed(grey_at(scan_, left, top), grey_at(scan_, right, top), right_part);
    const i32 lower = mixed(grey_at(scan_, left, bottom), grey_at(scan_, right, bottom), right_part);
    // Each of the two mixings has multiplied by `parts_`, hence the square.
    return mixed(upper, lower, lower_part) / (parts_ * parts_);
  }

 private:
  i32 mixed(i32 a, i32 b, i32 part) const { return a * (parts_ - part) + b * part; }
  // The pixel before it, and how far behind its middle it lies.
  std::pair<i32, i32> place(i32 fine, i32 size) const {
    // With a magnification of 3 a pixel has 6 parts. Fine pixel 1 gives 3 - 3 = 0, the middle of
    // pixel 0; fine pixel 2 gives 2, a third of the way to pixel 1; fine pixel 0 would lie before
    // the first middle and is held at 0.
    const i32 from_first_middle = std::max(2 * fine + 1 - parts_ / 2, 0);
    return {std::min(from_first_middle / parts_, size - 1), from_first_middle % parts_};
  }

  const CImage& scan_;
  const i32 parts_;  // of a pixel
};

// What lies nearer to the ink than to the paper around it, next to a stroke of the old mask.
RECERR refine(const CImage& scan, const CImage& paper, i32 magnification, OwnedLayer& layer) {
  // A copy grown by one pixel limits the work: an edge can move outwards a little, but dark spots
  // far from any stroke stay out.
  CImage near = *layer.mask;
  if (const RECERR code = ImgDilatation8(near)) return code;
  auto fine = std::make_unique<CImage>();
  if (!fine->Create(near.width * magnification, near.height * magnification, near.x_res * magnification,
                    near.y_res * magnification, 1))
    return GetImgErrorCode();
  const FINE_GREYS greys(scan, magnification);
  for (i32 y = 0; y < near.height; ++y)
    for (i32 x = 0; x < near.width; ++x) {
      if (!near.GetPixel(x, y)) continue;
      const i32 page_x = layer.place.left + x, page_y = layer.place.top + y;
      // Images of other sizes are read at the same relative spot of the page, so the layer's image
      // has to span the whole page and not just the layer's place.
      const auto grey_of = [&](const CImage& image) {
        return grey_at(image, static_cast<i32>(i64{page_x} * image.width / scan.width),
                       static_cast<i32>(i64{page_y} * image.height / scan.height));
      };
      const i32 ink = layer.image ? grey_of(*layer.image) : luminance(unpacked_colour(layer.colour));
      const i32 ground = grey_of(paper);
      for (i32 i = 0; i < magnification * magnification; ++i) {
        const i32 column = i % magnification, row = i / magnification;
        const i32 grey = greys.at(page_x * magnification + column, page_y * magnification + row);
        // With ink 40 and paper 240, a grey of 139 is ink; 140 is as near to both and goes to the
        // paper.
        if (std::abs(grey - ink) >= std::abs(grey - ground)) continue;
        const i32 to = x * magnification + column;
        // The highest bit is the leftmost pixel: column 10 is bit 0x20 of byte 1.
        fine->row(y * magnification + row)[to / 8] |= static_cast<u8>(0x80 >> to % 8);
      }
    }
  layer.mask = std::move(fine);
  return ERR_OK;
}

}  // namespace

i32 mask_magnification(i32 pageDpi) {
  constexpr i32 TWICE_FROM = 391, ONCE_ABOVE = 450;  // dots per inch
  constexpr i32 VERSION_WITH_BIG_SELECTOR = 22;
  const bool bigSelector = sts_bMRCEnableUseBigSelector && sts_nMRCVersion == VERSION_WITH_BIG_SELECTOR;
  // Up to 390 dots per inch gives 3, from 391 to 450 gives 2, and above that the mask stays as
  // fine as the scan.
  return !bigSelector || pageDpi > ONCE_ABOVE ? 1 : pageDpi < TWICE_FROM ? 3 : 2;
}

RECERR mrc_big_selector(LAYER_STATE& state, const CImage& paper, i32 magnification) {
  // A page whose longer side would pass the limit once enlarged keeps its masks as they are, and
  // that is no error.
  if (std::max(state.colours.width, state.colours.height) > MAX_IMAGE_SIDE / magnification) return ERR_OK;
  for (OwnedLayer& layer : state.layers)
    if (layer.kind == LAYER_KIND_FOREGROUND)
      if (const RECERR code = refine(state.colours, paper, magnification, layer)) return code;
  return ERR_OK;
}

RECERR reduce_masks(LAYER_STATE& state, i32 pageDpi, i32 selectorDpi) {
  for (OwnedLayer& layer : state.layers) {
    if (layer.kind != LAYER_KIND_FOREGROUND) continue;
    // The size comes from the mask as it is now, so `pageDpi` must be the mask's resolution: 600
    // pixels at 600 become 300 at 300.
    const tagSIZE size = size_at({layer.mask->width, layer.mask->height}, pageDpi, selectorDpi);
    CImage reduced;
    if (const RECERR code = ImgTransform(*layer.mask, nullptr, &size, 1, reduced)) return code;
    reduced.x_res = reduced.y_res = selectorDpi;
    *layer.mask = std::move(reduced);
  }
  return ERR_OK;
}

}  // namespace zenk
