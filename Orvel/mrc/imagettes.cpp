#include "Orvel/mrc/imagettes.h"

#include <algorithm>
#include <array>

#include "Core/ocrclass/records/region.h"
#include "Engine/pcon/rectangles/polygon_rectangles.h"
#include "Orvel/records/page_context.h"

namespace zenk {

namespace {

constexpr i32 GREYS_IN_STEP = 16;

tagRECT scaled(const tagRECT& rect, const CImage& from, const CImage& to) {
  const auto x = [&](i32 v) { return static_cast<i32>(i64{v} * to.width / from.width); };
  const auto y = [&](i32 v) { return static_cast<i32>(i64{v} * to.height / from.height); };
  return intersection({x(rect.left), y(rect.top), x(rect.right), y(rect.bottom)}, to.bounds());
}

// Tones from dark to light, none of which has most of the pixels.
bool is_photograph(const std::vector<tagRECT>& rects, const CImage& page, const CImage& paper) {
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

}  // namespace

std::vector<std::vector<tagRECT>> mrc_find_imagettes(const MrcClass& state, const CImage& paper) {
  const i32 least_side = state.colours.x_res / 3;
  const CImage& parsed = *state.context.page.GetImage(IMAGE_PAGE_PARSE);
  std::vector<tagRECT> text;
  for (const POLY_REGN* block : state.context.text_blocks)
    for (const tagRECT& rect : polygon_rectangles(*block)) text.push_back(scaled(rect, parsed, state.colours));
  std::vector<std::vector<tagRECT>> found;
  for (const POLY_REGN* block : state.context.nontext_blocks) {
    if (block->type != PICTURE_REGN && block->type != GRAPHIC_REGN) continue;
    if (std::min(block->box.width(), block->box.height()) < least_side) continue;
    std::vector<tagRECT> rects;
    for (const tagRECT& rect : polygon_rectangles(*block)) {
      const std::vector<tagRECT> pieces = rect_without(scaled(rect, parsed, state.colours), text);
      rects.insert(rects.end(), pieces.begin(), pieces.end());
    }
    if (is_photograph(rects, state.colours, paper)) found.push_back(std::move(rects));
  }
  return found;
}

RECERR mrc_imagette_layers(MrcClass& state, const std::vector<std::vector<tagRECT>>& imagettes, CImage& mask) {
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
