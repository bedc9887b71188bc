#include "Orvel/mrc/foreground.h"

#include <algorithm>
#include <cstdlib>
#include <numeric>

#include "Engine/cpparse/palettes/colour_distance.h"
#include "host/image/image_ops.h"
#include "host/image/masked_layer.h"

namespace zenk {

PRINT::PRINT(const LAYER_STATE& state, const CImage& paper)
    : ink(state.selector, state.colours, paper), rows(mrc_row_colours(ink.pieces(), state.selector.x_res)) {}

bool PRINT::has_one_colour() const {
  constexpr std::size_t FEW_PIECES = 50;
  constexpr u64 MOST_PERCENT = 60;
  std::vector<u64> pixels(rows.palette.size());
  u64 all = 0;
  for (std::size_t i = 0; i < rows.colours.size(); ++i) {
    all += ink.pieces()[i].pixels;
    if (rows.colours[i] != NO_INK) pixels[rows.colours[i]] += ink.pieces()[i].pixels;
  }
  return rows.colours.size() >= FEW_PIECES && !pixels.empty() && std::ranges::max(pixels) * 100 >= all * MOST_PERCENT;
}

bool PRINT::is_faint() const {
  constexpr u64 GREYS = 80;  // between ink and ground, in the mean
  u64 contrast = 0, pixels = 0;
  for (const INK_PIECE& piece : ink.pieces()) {
    contrast += u64{piece.pixels} * static_cast<u64>(std::abs(luminance(piece.colour) - luminance(piece.ground)));
    pixels += piece.pixels;
  }
  return contrast < pixels * GREYS;
}

RECERR mrc_row_layers(LAYER_STATE& state, const PRINT& print) {
  const INK_COLOURS& ink = print.ink;
  std::vector<i32> layers = print.rows.colours;  // of each piece; so far its colour
  const std::vector<RGB8>& palette = print.rows.palette;
  std::vector<i32> layer_of(palette.size(), NO_INK);
  std::vector<tagRECT> boxes;
  std::vector<u32> colours;
  for (std::size_t i = 0; i < layers.size(); ++i) {
    i32& colour = layers[i];
    if (colour == NO_INK) continue;
    i32& layer = layer_of[colour];
    const tagRECT& box = ink.pieces()[i].box;
    if (layer == NO_INK) {
      layer = static_cast<i32>(boxes.size());
      boxes.push_back(box), colours.push_back(packed_colour(palette[colour]));
    }
    boxes[layer] = united(boxes[layer], box), colour = layer;
  }
  std::vector<CImage> masks(boxes.size());
  const CImage& selector = state.selector;
  for (CImage& mask : masks)
    if (!mask.Create(selector.width, selector.height, selector.x_res, selector.y_res, 1)) return GetImgErrorCode();
  ink.draw(layers, masks);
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

RECERR grow(CImage& mask, i32 pixels) {
  for (i32 i = 0; i < pixels; ++i)
    if (const RECERR code = ImgDilatation8(mask)) return code;
  return ERR_OK;
}

namespace {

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

}  // namespace

RECERR mrc_make_foreground(LAYER_STATE& state, tagSIZE size) {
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

}  // namespace zenk
