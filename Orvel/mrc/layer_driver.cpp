#include "Orvel/mrc/layer_driver.h"

#include <algorithm>

#include "Engine/cpparse/palettes/colour_distance.h"
#include "Orvel/mrc/colour_rows.h"
#include "Orvel/mrc/imagettes.h"
#include "Orvel/mrc/layer_plan.h"
#include "Orvel/mrc/selector.h"
#include "host/image/image_ops.h"
#include "host/image/ink_colours.h"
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

// The page without the text, as the ink's surroundings.
// `covered` is left out, too.
RECERR paper_of(const MrcClass& state, tagSIZE size, CImage& paper, const CImage* covered = nullptr) {
  constexpr i32 HALOS_IN_INCH = 100;  // the ink of a scanned letter fades out over a hundredth of an inch
  CImage text = state.selector;
  const i32 halo =
      resolution_of(text) / HALOS_IN_INCH + std::clamp<i32>(sts_bMRCEnableUseBGDilatation, 0, MOST_DILATIONS);
  if (const RECERR code = grow(text, halo)) return code;
  if (covered)
    if (const RECERR code = OrImgs(text, *covered)) return code;
  return CreateLayer(text, state.colours, size, MASK_SIDE::PAPER, paper);
}

// A mask in one colour for all text of that colour. Shades of the paper leave the selector.
RECERR mrc_row_layers(MrcClass& state, const CImage& paper) {
  const INK_COLOURS ink(state.selector, state.colours, paper);
  ROW_COLOURS rows = mrc_row_colours(ink.pieces(), resolution_of(state.selector));

  std::vector<i32> layer_of(rows.palette.size(), NO_INK);
  std::vector<tagRECT> boxes;
  std::vector<u32> colours;
  for (std::size_t i = 0; i < rows.colours.size(); ++i) {
    i32& colour = rows.colours[i];
    if (colour == NO_INK) continue;
    i32& layer = layer_of[colour];
    const tagRECT& box = ink.pieces()[i].box;
    if (layer == NO_INK) {
      layer = static_cast<i32>(boxes.size());
      boxes.push_back(box), colours.push_back(packed_colour(rows.palette[colour]));
    }
    boxes[layer] = united(boxes[layer], box), colour = layer;
  }
  std::vector<CImage> masks(boxes.size());
  const CImage& selector = state.selector;
  for (CImage& mask : masks)
    if (!mask.Create(selector.width, selector.height, selector.x_res, selector.y_res, 1)) return GetImgErrorCode();
  ink.draw(rows.colours, masks);
  state.selector.ClearRect(nullptr);
  for (std::size_t i = 0; i < masks.size(); ++i) {
    if (const RECERR code = OrImgs(state.selector, masks[i])) return code;
    std::unique_ptr<CImage> mask(masks[i].MapImg(boxes[i]));
    if (!mask) return GetImgErrorCode();
    state.layers.push_back({.image = nullptr,
                            .mask = std::move(mask),
                            .place = boxes[i],
                            .colour = colours[i],
                            .kind = LAYER_KIND_FOREGROUND});
  }
  return ERR_OK;
}

// One photograph, and next to nothing beside it. What passes for text there are its own edges.
bool is_all_photograph(const std::vector<std::vector<tagRECT>>& imagettes, const CImage& page) {
  constexpr i64 PERCENT = 85;  // the edges of a picture are ragged
  if (imagettes.size() != 1) return false;
  const auto area = [](const tagRECT& rect) { return i64{rect.width()} * rect.height(); };
  i64 covered = 0;
  for (const tagRECT& rect : imagettes[0]) covered += area(rect);
  return covered * 100 > area(page.bounds()) * PERCENT;
}

RECERR mrc_make_background(MrcClass& state, const std::vector<std::vector<tagRECT>>& imagettes, tagSIZE size) {
  auto image = std::make_unique<CImage>();
  CImage covered;
  if (!imagettes.empty()) {
    if (!covered.Create(state.colours.width, state.colours.height, 1)) return GetImgErrorCode();
    if (const RECERR code = mrc_imagette_layers(state, imagettes, covered)) return code;
  }
  if (const RECERR code = paper_of(state, size, *image, imagettes.empty() ? nullptr : &covered)) return code;
  state.layers.push_back(
      {.image = std::move(image), .mask = nullptr, .place = state.colours.bounds(), .kind = LAYER_KIND_BACKGROUND});
  return ERR_OK;
}

}  // namespace

RECERR mrc_make_layers(MrcClass& state, u16 request) {
  if (const RECERR code = mrc_make_selector(state)) return code;
  const tagSIZE page{state.colours.width, state.colours.height};
  const i32 page_dpi = resolution_of(state.colours), selector_dpi = resolution_of(state.selector);
  const tagSIZE background =
      size_at(page, page_dpi, layer_dpi(background_resolution, page_dpi, selector_dpi, background_reduction(request)));
  CImage paper;
  if (const RECERR code = paper_of(state, background, paper)) return code;
  const auto imagettes = mrc_find_imagettes(state, paper);
  if (is_all_photograph(imagettes, state.colours)) {
    state.layers.push_back({.image = std::make_unique<CImage>(state.colours),
                            .mask = nullptr,
                            .place = state.colours.bounds(),
                            .kind = LAYER_KIND_IMAGETTE});
    return ERR_OK;
  }
  if (request & REQUEST_FOREGROUND) {
    const i32 dpi = layer_dpi(foreground_resolution, page_dpi, selector_dpi, foreground_reduction(request));
    const RECERR code = sts_bMRCEnableMultiSelectorLayer ? mrc_row_layers(state, paper)
                                                         : mrc_make_foreground(state, size_at(page, page_dpi, dpi));
    if (code) return code;
  }
  return request & REQUEST_BACKGROUND ? mrc_make_background(state, imagettes, background) : ERR_OK;
}

}  // namespace zenk
