// Layers that are image files in memory, and how they become a page again.
#include <algorithm>
#include <cstdlib>
#include <memory>
#include <span>
#include <utility>
#include <vector>

#include "Orvel/mrc/mrc.h"
#include "host/image/image_in_memory.h"
#include "host/image/image_ops.h"
#include "thresholds/layer_thresholds.h"

namespace zenk {

namespace {

constexpr u8 LIGHT_GREY = 0xeb;  // of a page without its first layer; it counts as paper

RECERR read_layer(const MrcMemLayer& layer, CImage& image) {
  // A size below zero would become a huge one in the cast that follows.
  if (!layer.data || layer.size <= 0) return ERR_FILE;
  return read_image_in_memory({layer.data, static_cast<std::size_t>(layer.size)}, image);
}

// Far places stay far: they are clipped later.
i32 scaled(i32 at, i32 numerator, i32 denominator) {
  // A denominator of 0 means that the set has no scale, and the place is taken as given.
  if (denominator == 0) return at;
  return static_cast<i32>(std::clamp<i64>(i64{at} * numerator / denominator, -MAX_IMAGE_SIDE, 2 * MAX_IMAGE_SIDE));
}

// Each edge is scaled by itself rather than a width, so layers that share an edge still share it
// after rounding.
tagRECT place_of(const MrcMemLayerSet& set, const MrcMemLayer& layer) {
  const auto x = [&set](i32 at) { return scaled(at, set.xScaleNum, set.xScaleDen); };
  const auto y = [&set](i32 at) { return scaled(at, set.yScaleNum, set.yScaleDen); };
  return {x(layer.left), y(layer.top), x(layer.right), y(layer.bottom)};
}

// The pixels of one axis of a picture that lie between `from` and `to` when it is stretched to `size`.
std::pair<i32, i32> pixels_between(i32 from, i32 to, i32 pixels, i32 size) {
  // For 100 pixels stretched to 400, the part from 100 to 300 comes from pixels 25 to 75. `size`
  // must not be 0.
  const auto nearest = [=](i32 at) { return static_cast<i32>((i64{at} * pixels + size / 2) / size); };
  const i32 first = std::min(nearest(from), pixels - 1);
  // Where a few pixels are stretched widely, both ends may round to the same one; at least one
  // pixel is taken all the same, and it lies within the picture.
  return {first, std::max(nearest(to), first + 1)};
}

// Lays a picture on the page. Only what can be seen of it is stretched: a small file may ask for any size.
RECERR lay_on(const CImage& picture, const tagRECT& place, const tagRECT& visible, CImage& page) {
  const tagSIZE whole{place.width(), place.height()}, size{visible.width(), visible.height()};
  // The place is clipped only to three times the limit in width and height, so a stretch beyond
  // the limit is still possible, and is refused here.
  if (whole.cx > MAX_IMAGE_SIDE || whole.cy > MAX_IMAGE_SIDE) return ERR_IMAGE_SIZE;
  const auto [left, right] =
      pixels_between(visible.left - place.left, visible.right - place.left, picture.width, whole.cx);
  const auto [top, bottom] =
      pixels_between(visible.top - place.top, visible.bottom - place.top, picture.height, whole.cy);
  // Cut and stretched in one step, to the exact size of the visible part and in the depth of the
  // page.
  const tagRECT seen{left, top, right, bottom};
  CImage fitted;
  if (const RECERR code = ImgTransform(picture, &seen, &size, page.bpp, fitted)) return code;
  return page.CopyRect(fitted, nullptr, {clamp_i16(visible.left), clamp_i16(visible.top)}) ? ERR_OK : GetImgErrorCode();
}

RECERR in_black_and_white(const CPage& page, const CImage& image, CImage& out) {
  return ImgConvert2BW_1(image, 0, page.GetBrightness(), 0, page.GetResEnh(), out);
}

}  // namespace

// The first layer is the ground on which the others are laid in their order. `out` is set only on
// success with at least one layer; an empty set also returns ERR_OK but leaves it as it was, so
// the caller has to set it beforehand.
RECERR load_memory_layers(const MrcMemLayerSet& set, CPage*& out) {
  if (set.count < 1) return ERR_OK;
  if (!set.entries) return ERR_FILE;
  const std::span layers(set.entries, static_cast<std::size_t>(set.count));
  auto page = std::make_unique<CPage>();
  auto base = std::make_unique<CImage>();
  if (const RECERR code = read_layer(layers[0], *base)) return code;
  // A lone layer without a scale is a whole page already: it is attached as read, with no black
  // and white image beside it.
  if (layers.size() == 1 && set.xScaleNum == 0 && set.yScaleNum == 0) {
    page->Attach(IMAGE_PREPROCESSED, base.release());
    out = page.release();
    return ERR_OK;
  }

  const i32 bits = set.bitsPerPixel == 8 ? 8 : 24;
  auto colours = std::make_unique<CImage>();
  CImage pictures;  // the other layers alone
  if (const RECERR code = ImgTransform(*base, nullptr, nullptr, bits, *colours)) return code;
  if (!pictures.Create(base->width, base->height, base->x_res, base->y_res, bits)) return GetImgErrorCode();
  // Three equal bytes are a grey too, so one fill serves both depths.
  std::fill_n(pictures.data, static_cast<std::size_t>(pictures.stride) * static_cast<std::size_t>(pictures.height),
              LIGHT_GREY);
  std::vector<tagRECT> places;
  for (const MrcMemLayer& layer : layers.subspan(1)) {
    const tagRECT place = place_of(set, layer), visible = intersection(place, colours->bounds());
    // Skipped before its data is read, so a layer off the page cannot fail the load.
    if (visible.is_empty()) continue;
    CImage picture;
    if (const RECERR code = read_layer(layer, picture)) return code;
    if (const RECERR code = lay_on(picture, place, visible, *colours)) return code;
    if (const RECERR code = lay_on(picture, place, visible, pictures)) return code;
    places.push_back(visible);
  }

  // This has to wait until `colours` is made from the first layer, as that layer is now
  // overwritten. One that has a single bit per pixel is kept as it is.
  if (base->bpp != 1) {
    CImage ink;
    if (const RECERR code = in_black_and_white(*page, *base, ink)) return code;
    *base = std::move(ink);
  }
  if (!places.empty()) {
    CImage ink;
    if (const RECERR code = in_black_and_white(*page, pictures, ink)) return code;
    // The ink of the pictures replaces that of the first layer only where they can be seen. They
    // were turned to black and white without it, so what they cover leaves no trace.
    for (const tagRECT& place : places) base->CopyRect(ink, &place, {clamp_i16(place.left), clamp_i16(place.top)});
  }
  if (mrc_memsavelayer) {
    colours->Save("c:\\temp\\m_dest.tif");
    pictures.Save("c:\\temp\\m_kisrect.tif");
    base->Save("c:\\temp\\mvevoendbw.tif");
  }
  // Both pointers are empty after their release, so the images must be saved before this.
  page->Attach(IMAGE_PREPROCESSED, colours.release());
  page->Attach(IMAGE_PAGE_PARSE, base.release());
  out = page.release();
  return ERR_OK;
}

RECERR delete_memory_layers(MrcMemLayerSet& set) {
  if (set.entries)
    for (i32 i = 0; i < set.count; ++i) std::free(set.entries[i].data);
  std::free(set.entries);
  // The set itself is freed too: it, its entries and their data must all come from malloc, and the
  // caller's reference is dead afterwards.
  std::free(&set);
  return ERR_OK;
}

}  // namespace zenk
