#include "Orvel/mrc/layer_driver.h"

#include <algorithm>

#include "Orvel/mrc/layer_plan.h"
#include "Orvel/mrc/selector.h"
#include "host/image/image_ops.h"
#include "host/image/masked_layer.h"

namespace zenk {

namespace {

constexpr i32 ASSUMED_DPI = 300;
constexpr i32 MOST_DILATIONS = 20;

i32 resolution_of(const CImage& image) { return image.x_res > 0 ? image.x_res : ASSUMED_DPI; }

RECERR grow(CImage& mask, i32 pixels) {
  for (i32 i = 0; i < pixels; ++i)
    if (const RECERR code = ImgDilatation8(mask)) return code;
  return ERR_OK;
}

// Where strokes show their own colour: their edges are mixed with the paper. What has no core counts as a whole.
RECERR stroke_cores(const CImage& selector, CImage& cores) {
  constexpr i32 REACH = 4;  // pixels from a core to the farthest edge of its stroke
  cores = selector;
  if (const RECERR code = ImgErosion4(cores)) return code;
  CImage strokes = cores, thin = selector;
  if (const RECERR code = grow(strokes, REACH)) return code;
  if (const RECERR code = AndImgs(strokes, selector)) return code;
  if (const RECERR code = XorImgs(thin, strokes)) return code;
  return OrImgs(cores, thin);
}

RECERR mrc_make_foreground(MrcClass& state, tagSIZE size) {
  if (IsImgEmpty(state.selector)) return ERR_OK;
  CImage cores;
  if (const RECERR code = stroke_cores(state.selector, cores)) return code;
  auto image = std::make_unique<CImage>();
  if (const RECERR code = CreateLayer(cores, state.colours, size, MASK_SIDE::INK, *image)) return code;
  state.layers.push_back({.image = std::move(image),
                          .mask = std::make_unique<CImage>(state.selector),
                          .place = state.colours.bounds(),
                          .kind = LAYER_KIND_FOREGROUND});
  return ERR_OK;
}

RECERR mrc_make_background(MrcClass& state, tagSIZE size) {
  constexpr i32 HALOS_IN_INCH = 100;  // the ink of a scanned letter fades out over a hundredth of an inch
  CImage text = state.selector;
  const i32 halo =
      resolution_of(text) / HALOS_IN_INCH + std::clamp<i32>(sts_bMRCEnableUseBGDilatation, 0, MOST_DILATIONS);
  if (const RECERR code = grow(text, halo)) return code;
  auto image = std::make_unique<CImage>();
  if (const RECERR code = CreateLayer(text, state.colours, size, MASK_SIDE::PAPER, *image)) return code;
  state.layers.push_back(
      {.image = std::move(image), .mask = nullptr, .place = state.colours.bounds(), .kind = LAYER_KIND_BACKGROUND});
  return ERR_OK;
}

}  // namespace

RECERR mrc_make_layers(MrcClass& state, u16 request) {
  if (const RECERR code = mrc_make_selector(state)) return code;
  const tagSIZE page{state.colours.width, state.colours.height};
  const i32 page_dpi = resolution_of(state.colours), selector_dpi = resolution_of(state.selector);
  if (request & REQUEST_FOREGROUND) {
    const i32 dpi = layer_dpi(foreground_resolution, page_dpi, selector_dpi, foreground_reduction(request));
    if (const RECERR code = mrc_make_foreground(state, size_at(page, page_dpi, dpi))) return code;
  }
  if (request & REQUEST_BACKGROUND) {
    const i32 dpi = layer_dpi(background_resolution, page_dpi, selector_dpi, background_reduction(request));
    if (const RECERR code = mrc_make_background(state, size_at(page, page_dpi, dpi))) return code;
  }
  return ERR_OK;
}

}  // namespace zenk
