#include "host/scan/light_print.h"

#include <algorithm>
#include <array>
#include <new>
#include <numeric>
#include <optional>
#include <utility>
#include <vector>

#include "host/image/grey_smoothing.h"
#include "host/image/image_depth.h"
#include "host/image/image_ops.h"
#include "host/image/ink_bricks.h"
#include "host/image/ink_labels.h"
#include "host/image/leptonica_bridge.h"

namespace zenk {
namespace {

constexpr f32 LIGHTEST_GROUND = 0.8f, DARKEST_GROUND = 0.1f;  // of the page's paper; what is darker has no dots

// Boxes of cells that may have a ground of their own: dark, and wider than strokes, but for lines of letters.
std::optional<std::vector<tagRECT>> find_dark_boxes(const CImage& means, f32 white, i32 cells_to_inch) {
  constexpr i32 STROKE = 3;  // cells
  const i32 line = cells_to_inch / 4 | 1, least_height = cells_to_inch / 8, least_width = cells_to_inch / 2;
  CImage dark;
  if (!cut_grey(means, static_cast<int>(LIGHTEST_GROUND * white), dark)) return std::nullopt;
  const PixPtr bits = to_pix(dark), ground(bits ? wear_ink(bits.get(), STROKE, STROKE) : nullptr);
  if (!ground) return std::nullopt;
  std::vector<tagRECT> found;
  l_int32 is_empty = 0;
  if (pixZero(ground.get(), &is_empty) == 0 && is_empty) return found;
  const PixPtr joined = close_ink(ground.get(), line, line);
  BOXA* boxes = joined ? pixConnCompBB(joined.get(), 4) : nullptr;
  if (!boxes) return std::nullopt;
  for (i32 i = 0; i < boxaGetCount(boxes); ++i) {
    i32 x = 0, y = 0, w = 0, h = 0;
    boxaGetBoxGeometry(boxes, i, &x, &y, &w, &h);
    // The erosion took a cell from each side.
    if (w >= least_width && h >= least_height)
      found.push_back({std::max(x - 1, 0), std::max(y - 1, 0), std::min(x + w + 1, means.width),
                       std::min(y + h + 1, means.height)});
  }
  boxaDestroy(&boxes);
  return found;
}

// The boxes of what is dark in one of these, parted by rows of paper: text may stand close to a tinted heading.
std::vector<tagRECT> part_at_paper(const CImage& means, f32 white, const tagRECT& area, i32 least_height) {
  const i32 paper = static_cast<i32>(LIGHTEST_GROUND * white);
  std::vector<tagRECT> parts;
  bool is_open = false;
  for (i32 y = area.top; y < area.bottom; ++y) {
    const u8* const row = means.row(y);
    i32 left = area.left, right = area.right;
    while (left < right && row[left] >= paper) ++left;
    while (left < right && row[right - 1] >= paper) --right;
    const bool goes_on = std::exchange(is_open, left < right);
    if (!is_open) continue;
    const tagRECT dark{left, y, right, y + 1};
    if (goes_on)
      parts.back() = united(parts.back(), dark);
    else
      parts.push_back(dark);
  }
  std::erase_if(parts, [=](const tagRECT& part) { return part.height() < least_height; });
  return parts;
}

// The grey of a box's ground, and those that part it from the lighter and from the darker print on it.
struct GROUND {
  u8 level, light, dark;
  bool has_lighter;  // enough for letters
};

// Nothing where no middle grey covers much of the image.
std::optional<GROUND> find_ground(const CImage& grey, f32 white) {
  constexpr i32 SAMPLING = 3, EVEN = 12;
  constexpr f32 LEAST_GROUND = 0.45f, LEAST_LETTERS = 0.006f, DARK_PRINT = 0.75f;  // the last is of the ground
  std::array<u32, 256> counts{};
  u32 all = 0;
  for (i32 y = 0; y < grey.height; y += SAMPLING)
    for (i32 x = 0; x < grey.width; x += SAMPLING, ++all) ++counts[grey.row(y)[x]];
  const auto between = [&counts](i32 from, i32 to) {
    const auto begin = counts.begin();
    return static_cast<f32>(std::accumulate(begin + std::max(from, 0), begin + std::min(to, 256), 0u));
  };
  i32 ground = 0;
  f32 most = 0;
  for (i32 level = 0; level < 256; ++level)
    if (const f32 count = between(level - EVEN, level + EVEN + 1); count > most) most = count, ground = level;
  const f32 level = static_cast<f32>(ground), pixels = static_cast<f32>(all);
  if (most < LEAST_GROUND * pixels || level > LIGHTEST_GROUND * white || level < DARKEST_GROUND * white) return {};
  const i32 limit = static_cast<i32>((level + white) / 2);
  return GROUND{static_cast<u8>(ground), static_cast<u8>(limit), static_cast<u8>(level * DARK_PRINT),
                between(limit, 256) >= LEAST_LETTERS * pixels};
}

// The pieces of an image that are lighter, or darker, than a grey.
struct Pieces {
  i32 letters = 0, others = 0;  // what reaches the edge is neither

  Pieces(const CImage& grey, u8 limit, bool lighter, i32 resolution) {
    CImage bits;
    if (!bits.Create(grey.width, grey.height, 1)) return;
    for (i32 y = 0; y < bits.height; ++y)
      for (i32 x = 0; x < bits.width; ++x) {
        const u8 pixel = grey.row(y)[x];
        bits.row(y)[x / 8] |= static_cast<u8>((lighter ? pixel > limit : pixel < limit) << (7 - x % 8));
      }
    for (const tagRECT& box : INK_LABELS::boxes_of(bits)) {
      const bool reaches_edge = box.left == 0 || box.top == 0 || box.right == bits.width || box.bottom == bits.height;
      const bool is_letter = box.height() > resolution / 50 && std::max(box.width(), box.height()) < resolution;
      if (!reaches_edge) ++(is_letter ? letters : others);
    }
  }
};

// Light letters, and no dark ones: these would be lost. Nor the brighter paper of an uneven sheet. Or the other way
// round.
bool holds_letters(const CImage& grey, const GROUND& ground, bool lighter, i32 resolution) {
  constexpr i32 FEW = 4;
  const auto pieces = [&](bool are_lighter) {
    return Pieces(grey, are_lighter ? ground.light : ground.dark, are_lighter, resolution);
  };
  const Pieces letters = pieces(lighter);
  return letters.letters >= FEW && letters.letters > letters.others && FEW * pieces(!lighter).letters < letters.letters;
}

// Whether the ground would come out as ink in most of the box.
bool is_ink(const CImage& limits, const tagRECT& box, u8 ground) {
  i32 ink = 0;
  for (i32 y = box.top; y < box.bottom; ++y)
    for (i32 x = box.left; x < box.right; ++x) ink += limits.row(y)[x] > ground;
  return 2 * ink > box.width() * box.height();
}

// Cuts an area anew: letters are what is lighter, or darker, than the limit, both as it is and in the `even` greys.
// Dots and grain are so in one of them alone.
void cut_letters(const CImage& grey, const CImage& even, const tagRECT& area, u8 limit, bool are_light, CImage& ink) {
  CImage letters, seeds;
  if (!grey.GetImageArea(letters, &area, nullptr, 0) || !cut_grey(letters, limit, letters) ||
      !cut_grey(even, limit, seeds))
    throw std::bad_alloc();
  if (are_light) letters.InvertRect(nullptr), seeds.InvertRect(nullptr);
  AndImgs(seeds, letters);
  if (!INK_LABELS(letters, &seeds).draw(letters)) throw std::bad_alloc();
  if (are_light) letters.InvertRect(nullptr);
  ink.CopyRect(letters, nullptr, {clamp_i16(area.left), clamp_i16(area.top)});
}

}  // namespace

bool cut_print_on_grey(const CImage& grey, const GREY_CELLS& cells, const CImage& means, f32 white, i32 resolution,
                       CImage& limits, CImage& ink) {
  const i32 cells_to_inch = resolution / cells.size;
  const auto boxes = find_dark_boxes(means, white, cells_to_inch);
  if (!boxes) return false;
  // The greys of an area. Grain, and the dots that a ground is printed with, become as even as the eye sees them.
  const auto even_greys = [&grey](const tagRECT& area) {
    constexpr i32 BLURS = 2;
    CImage even;
    bool is_even = grey.GetImageArea(even, &area, nullptr, 0);
    for (i32 i = 0; i < BLURS && is_even; ++i) is_even = blur_grey(even, even);
    if (!is_even) throw std::bad_alloc();
    return even;
  };
  // Whether the box has one ground.
  const auto settle = [&](const tagRECT& box) {
    const tagRECT area = intersection(
        {box.left * cells.size, box.top * cells.size, box.right * cells.size, box.bottom * cells.size}, grey.bounds());
    const CImage even = even_greys(area);
    const std::optional<GROUND> ground = find_ground(even, white);
    if (!ground) return false;
    const bool is_light = ground->has_lighter && holds_letters(even, *ground, true, resolution);
    if (is_light || (is_ink(limits, box, ground->level) && holds_letters(even, *ground, false, resolution))) {
      const u8 limit = is_light ? ground->light : ground->dark;
      for (i32 y = box.top; y < box.bottom; ++y) std::fill(limits.row(y) + box.left, limits.row(y) + box.right, limit);
      cut_letters(grey, even, area, limit, is_light, ink);
    }
    return true;
  };
  for (const tagRECT& box : *boxes)
    if (!settle(box))
      for (const tagRECT& part : part_at_paper(means, white, box, cells_to_inch / 8)) settle(part);
  return true;
}

}  // namespace zenk
