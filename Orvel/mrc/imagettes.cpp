/*
 * Decides which areas of a page are photographs and turns them into layers of their own.
 * Candidates come from the picture blocks, and from dense areas of the left-out ink that remain
 * once the photographs already found are cleared from it; so mrc_find_imagettes runs before
 * mrc_xor_imagettes. Both put a candidate through the same tests of size and tones, and may move a
 * box to the edges seen in the colours. mrc_imagette_layers then cuts the pictures from the page
 * and paints their rectangles into the shared mask.
 */
#include "Orvel/mrc/imagettes.h"

#include <algorithm>
#include <array>
#include <cstdlib>

#include "host/image/image_ops.h"

namespace zenk {

namespace {

i32 least_side(const LAYER_STATE& state) { return state.colours.x_res / 3; }

// --- Sides ---

// Whether the colours change at a line across the page, between `from` and `to`, in at least half of its length.
bool is_step(const CImage& page, bool is_column, i32 at, i32 from, i32 to) {
  constexpr i32 STEP = 16, BLUR = 1, SAMPLED = 4;  // greys, and pixels
  // Both samples, at `at - 2` and `at + 1`, must lie on the page, so no step is found right at its
  // border.
  if (at - 1 - BLUR < 0 || at + BLUR >= (is_column ? page.width : page.height)) return false;
  i32 steps = 0, all = 0;
  for (i32 i = from; i < to; i += SAMPLED, ++all) {
    const auto grey = [&](i32 across) { return is_column ? grey_of(page, across, i) : grey_of(page, i, across); };
    steps += std::abs(grey(at - 1 - BLUR) - grey(at + BLUR)) >= STEP;
  }
  return 2 * steps >= all && all > 0;
}

// A photograph up to its true sides: page parse may leave out a strip that is as light as the paper, and goes by cells.
tagRECT up_to_sides(const tagRECT& rect, const LAYER_STATE& state) {
  constexpr i32 FARTHEST = 5, CELLS = 25;  // reaches in an inch: outwards, and inwards
  const CImage& page = state.colours;
  tagRECT whole = rect;
  const auto move = [&](i32& side, i32 outwards, bool is_column, i32 from, i32 to) {
    const auto is_side = [&](i32 away) { return is_step(page, is_column, side + outwards * away, from, to); };
    // Outwards comes first, and the nearest step wins. At 300 dots per inch the search goes some
    // 60 pixels outwards, and only if that fails some 12 inwards. A side without any step stays
    // where it is.
    i32 away = 0;
    while (away <= page.x_res / FARTHEST && !is_side(away)) ++away;
    if (!is_side(away))
      for (away = -1; away >= -page.x_res / CELLS && !is_side(away);) --away;
    if (!is_side(away)) return;
    while (is_side(away + 1)) ++away;  // a blurred one is some pixels wide
    side += outwards * away;
  };
  move(whole.left, -1, true, rect.top, rect.bottom), move(whole.right, 1, true, rect.top, rect.bottom);
  move(whole.top, -1, false, rect.left, rect.right), move(whole.bottom, 1, false, rect.left, rect.right);
  // One text block under the moved box undoes all four moves, as text must not end up in a
  // picture.
  const bool takes_text = std::ranges::any_of(
      state.blocks.text, [&](const tagRECT& text) { return !intersection(text, whole).is_empty(); });
  return takes_text ? rect : whole;
}

// Whether an area is its box but for notches.
bool fills(std::span<const tagRECT> rects, const tagRECT& box) {
  constexpr i64 PERCENT = 95;
  i64 area = 0;
  for (const tagRECT& rect : rects) area += i64{rect.width()} * rect.height();
  // A box of 100 x 100 pixels needs rectangles of 9500 pixels in all.
  return 100 * area >= PERCENT * box.width() * box.height();
}

}  // namespace

bool is_photograph(std::span<const tagRECT> rects, const CImage& page, const CImage& paper) {
  constexpr i32 GREYS_IN_STEP = 16;
  constexpr u32 MOST_PERCENT = 60;  // of the two most frequent steps of grey
  std::array<u32, 256 / GREYS_IN_STEP> greys{};
  u32 all = 0;
  for (const tagRECT& rect : rects) {
    // The rectangles count the pixels of `page`, the samples those of `paper`. One too small for a
    // pixel there adds nothing, and without any samples the answer is no.
    const tagRECT part = scaled(rect, page, paper);
    for (i32 y = part.top; y < part.bottom; ++y)
      for (i32 x = part.left; x < part.right; ++x, ++all)
        ++greys[paper.row(y)[paper.bpp == 8 ? x : 3 * x + 1] / GREYS_IN_STEP];  // green is nearly grey
  }
  std::ranges::sort(greys, std::greater());
  // Of 1000 samples, the two fullest steps may hold 599 together; with 600 it is a drawing or a
  // flat ground.
  return all > 0 && (greys[0] + greys[1]) * u64{100} < all * u64{MOST_PERCENT};
}

IMAGETTES mrc_find_imagettes(const LAYER_STATE& state, const CImage& paper) {
  IMAGETTES found;
  for (const std::vector<tagRECT>& rects : state.blocks.pictures) {
    tagRECT box;
    for (const tagRECT& rect : rects) box = box.is_empty() ? rect : united(box, rect);
    // Size is asked of the box around all rectangles, tones only of the rectangles themselves. A
    // picture without rectangles fails here, so each entry of the result has at least one.
    if (std::min(box.width(), box.height()) >= least_side(state) && is_photograph(rects, state.colours, paper))
      found.push_back(fills(rects, box) ? std::vector{up_to_sides(box, state)} : rects);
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
    // More than 60 of 100 pixels must be set, which keeps out loose marks and thin lines.
    if (u64{100} * counts[1] > u64{DENSE} * (counts[0] + counts[1]) && is_photograph({&box, 1}, state.colours, paper))
      imagettes.push_back({up_to_sides(box, state)});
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
    // Only a picture of several rectangles needs a mask, to leave out the rest of its box; a
    // single one fills it.
    if (layer.image && rects.size() > 1) layer.mask.reset(mask.MapImg(box));
    if (!layer.image || (rects.size() > 1 && !layer.mask)) return GetImgErrorCode();
    state.layers.push_back(std::move(layer));
  }
  return ERR_OK;
}

}  // namespace zenk
