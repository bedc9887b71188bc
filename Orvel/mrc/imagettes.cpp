#include "Orvel/mrc/imagettes.h"

#include <algorithm>
#include <array>

#include "host/image/image_ops.h"

namespace zenk {

namespace {

i32 least_side(const LAYER_STATE& state) { return state.colours.x_res / 3; }

}  // namespace

bool is_photograph(std::span<const tagRECT> rects, const CImage& page, const CImage& paper) {
  constexpr i32 GREYS_IN_STEP = 16;
  constexpr u32 MOST_PERCENT = 60;  // of the two most frequent steps of grey
  std::array<u32, 256 / GREYS_IN_STEP> greys{};
  u32 all = 0;
  for (const tagRECT& rect : rects) {
    const tagRECT part = scaled(rect, page, paper);
    for (i32 y = part.top; y < part.bottom; ++y)
      for (i32 x = part.left; x < part.right; ++x, ++all)
        ++greys[paper.row(y)[paper.bpp == 8 ? x : 3 * x + 1] / GREYS_IN_STEP];  // green is nearly grey
  }
  std::ranges::sort(greys, std::greater());
  return all > 0 && (greys[0] + greys[1]) * u64{100} < all * u64{MOST_PERCENT};
}

IMAGETTES mrc_find_imagettes(const LAYER_STATE& state, const CImage& paper) {
  IMAGETTES found;
  for (const std::vector<tagRECT>& rects : state.blocks.pictures) {
    tagRECT box;
    for (const tagRECT& rect : rects) box = box.is_empty() ? rect : united(box, rect);
    if (std::min(box.width(), box.height()) >= least_side(state) && is_photograph(rects, state.colours, paper))
      found.push_back(rects);
  }
  return found;
}

void mrc_xor_imagettes(const LAYER_STATE& state, const CImage& paper, IMAGETTES& imagettes) {
  constexpr u32 DENSE = 60;  // percent
  CImage rest = state.selectorXor;
  for (const std::vector<tagRECT>& rects : imagettes)
    for (const tagRECT& rect : rects) rest.ClearRect(&rect);
  for (const tagRECT& box : ImageSegmentation(rest, nullptr)) {
    u32 counts[2];
    if (std::min(box.width(), box.height()) < least_side(state) || ImageHistogram(rest, &box, counts)) continue;
    if (u64{100} * counts[1] > u64{DENSE} * (counts[0] + counts[1]) && is_photograph({&box, 1}, state.colours, paper))
      imagettes.push_back({box});
  }
}

RECERR mrc_imagette_layers(LAYER_STATE& state, const IMAGETTES& imagettes, CImage& mask) {
  for (const std::vector<tagRECT>& rects : imagettes) {
    tagRECT box = rects.front();
    for (const tagRECT& rect : rects) box = united(box, rect), mask.SetRect(&rect);
    OwnedLayer layer{.image = std::unique_ptr<CImage>(state.colours.MapImg(box)),
                     .mask = nullptr,
                     .place = box,
                     .kind = LAYER_KIND_IMAGETTE};
    if (layer.image && rects.size() > 1) layer.mask.reset(mask.MapImg(box));
    if (!layer.image || (rects.size() > 1 && !layer.mask)) return GetImgErrorCode();
    state.layers.push_back(std::move(layer));
  }
  return ERR_OK;
}

}  // namespace zenk
