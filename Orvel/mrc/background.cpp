/*
 * Puts together the background layer: the page's colours at the given small size, with paper in
 * place of text and pictures. Pictures go first, since they add their own layers and leave a mask
 * of what they cover. That mask and the selector then say what counts as paper, `bgMethod` chooses
 * how the gaps are filled, and the optional smoothing and merging of colours work on the finished
 * small image before it joins `state.layers`.
 */
#include "Orvel/mrc/background.h"

#include <algorithm>
#include <memory>

#include "Orvel/mrc/foreground.h"
#include "Orvel/mrc/mrc.h"
#include "host/image/image_ops.h"
#include "host/image/masked_layer.h"
#include "thresholds/layer_thresholds.h"

namespace zenk {

namespace {

constexpr i32 MOST_DILATIONS = 20;

i32 halo_of_host() { return std::clamp<i32>(sts_bMRCEnableUseBGDilatation, 0, MOST_DILATIONS); }

// The engine's own way: pixels without text show the paper, the others take the colours beside them.
RECERR background_by_neighbours(const LAYER_STATE& state, const CImage& covered, tagSIZE size, CImage& paper) {
  enum STRETCH { NEAREST = 0, MEAN = 3 };
  constexpr i32 COARSE = 220, MASKED_MEANS = 2, MUCH_REDUCED = 3;
  CImage text = covered, known;
  const bool is_fine_mask = selector_resolution.sub_sample == 1 && background_resolution.sub_sample < MUCH_REDUCED;
  const i32 halo = halo_of_host();
  // One pass even without a halo when a full-size mask lies below 220 dpi: at 200 dpi a setting of
  // 0 gives 1, at 300 dpi it stays 0.
  if (const RECERR code = grow(text, halo == 0 && is_fine_mask && resolution_of(text) < COARSE ? 1 : halo)) return code;
  if (!text.GetImageArea(known, nullptr, &size, NEAREST)) return GetImgErrorCode();
  if (const RECERR code = ImageInvert(known)) return code;
  // The plain mean mixes ink into the pixels beside letters; the grown mask marks those as
  // unknown, so they are filled anew below.
  if (state.bgMethod < MASKED_MEANS) {
    if (!state.colours.GetImageArea(paper, nullptr, &size, MEAN)) return GetImgErrorCode();
  } else if (const RECERR code = CreateLayer(covered, state.colours, size, MASK_SIDE::PAPER, paper)) {
    return code;
  }
  return fill_from_neighbours(paper, known);
}

}  // namespace

RECERR paper_of(const LAYER_STATE& state, tagSIZE size, CImage& paper, const CImage* covered) {
  constexpr i32 HALOS_IN_INCH = 100;  // the ink of a scanned letter fades out over a hundredth of an inch
  CImage text = state.selector;
  // At 300 dpi this is 3 passes plus the host's. The pictures join only afterwards, so they are
  // not widened.
  if (const RECERR code = grow(text, resolution_of(text) / HALOS_IN_INCH + halo_of_host())) return code;
  if (covered)
    if (const RECERR code = OrImgs(text, *covered)) return code;
  return CreateLayer(text, state.colours, size, MASK_SIDE::PAPER, paper);
}

RECERR mrc_make_background(LAYER_STATE& state, const IMAGETTES& imagettes, tagSIZE size) {
  constexpr i32 BY_HOST = 3;
  auto image = std::make_unique<CImage>();
  CImage covered;
  if (!imagettes.empty()) {
    const CImage& page = state.colours;
    if (!covered.Create(page.width, page.height, page.x_res, page.y_res, 1)) return GetImgErrorCode();
    if (const RECERR code = mrc_imagette_layers(state, imagettes, covered)) return code;
  }
  if (state.bgMethod < BY_HOST) {
    CImage text = state.selector;
    if (!imagettes.empty())
      if (const RECERR code = OrImgs(text, covered)) return code;
    if (const RECERR code = background_by_neighbours(state, text, size, *image)) return code;
  } else if (const RECERR code = paper_of(state, size, *image, imagettes.empty() ? nullptr : &covered)) {
    return code;
  }
  constexpr i32 COARSE = 230, VERSION_WITH_BLOCKS = 22;  // there single pixels of the paper matter
  const bool is_coarse = resolution_of(state.colours) < COARSE && sts_nMRCVersion == VERSION_WITH_BLOCKS;
  if (sts_bMRCEnableBgConsolidationGauss && !is_coarse) {
    constexpr f32 GRAIN = 10, ALL = 255;
    if (const RECERR code = Bilateral(*image, mrc_bilateral ? GRAIN : ALL)) return code;
  }
  if (sts_nMRCEnableBgConsolidation != 0 && !is_coarse) {
    // Set only on success, so an early return leaves nothing to free. The old image is the input
    // and must live until the call is over.
    CImage* flat = nullptr;
    if (const RECERR code =
            consolidate_background(sts_nMRCEnableBgConsolidation, *image, cpparse_colorconsmax1step, flat))
      return code;
    image.reset(flat);
  }
  state.layers.push_back(
      {.image = std::move(image), .mask = nullptr, .place = state.colours.bounds(), .kind = LAYER_KIND_BACKGROUND});
  return ERR_OK;
}

}  // namespace zenk
