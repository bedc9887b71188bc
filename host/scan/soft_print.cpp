#include "host/scan/soft_print.h"

#include <algorithm>
#include <utility>
#include <vector>

#include "host/base/wide_code.h"
#include "host/image/image_depth.h"
#include "host/scan/cell_maps.h"

namespace zenk {
namespace {

constexpr f32 PRINTED_CONTRAST = 0.3f;  // between paper and ink where something is printed, as a share of the paper

// Pixels with some ink, and those of them that are neither paper nor full ink.
struct INK_TONES {
  i64 inked = 0, between = 0;
};

ZENK_WIDE INK_TONES count_tones(const u8* grey, const u8* paper, const u8* ink, i32 width) {
  constexpr f32 SOME = 0.3f, FULL = 0.7f;  // of the contrast
  i32 inked = 0, between = 0;
  for (i32 x = 0; x < width; ++x) {
    const f32 white = paper[x], contrast = white - ink[x], depth = white - grey[x];
    const bool has_ink = (contrast > PRINTED_CONTRAST * white) & (depth >= SOME * contrast);
    inked += has_ink;
    between += has_ink & (depth < FULL * contrast);
  }
  return {inked, between};
}

// How wide edges are: the share of the pixels with ink that are neither paper nor full ink. Of thin strokes nothing but
// edges can be left.
f64 softness(const CImage& grey, const GREY_CELLS& cells) {
  const i32 columns = cells.paper.width;
  std::vector<u8> paper(room_for_cells(columns, cells.size)), ink(paper.size());
  INK_TONES tones;
  for (i32 row = 0; row < cells.paper.height; ++row) {  // one row of pixels from each tells enough
    spread_cells(cells.paper.row(row), columns, cells.size, paper.data());
    spread_cells(cells.ink.row(row), columns, cells.size, ink.data());
    const i32 y = std::min(row * cells.size + cells.size / 2, grey.height - 1);
    const INK_TONES more = count_tones(grey.row(y), paper.data(), ink.data(), grey.width);
    tones.inked += more.inked, tones.between += more.between;
  }
  return tones.inked > 0 ? static_cast<f64>(tones.between) / static_cast<f64>(tones.inked) : 0;
}

ZENK_WIDE void add_to_columns(const u8* __restrict row, i32 width, i32 sign, i16* __restrict sums) {
  for (i32 x = 0; x < width; ++x) sums[x] = static_cast<i16>(sums[x] + sign * row[x]);
}

// How much darker a pixel may become: what has hardly any ink is none of a letter's.
ZENK_WIDE void find_most(const u8* paper, const u8* ink, i32 width, u8* __restrict most) {
  constexpr f32 MOST = 0.2f;  // of the contrast
  for (i32 x = 0; x < width; ++x) most[x] = static_cast<u8>(MOST * static_cast<f32>(std::max(paper[x] - ink[x], 0)));
}

// Moves each pixel away from the mean of the square around it, by five thirds of what it is off. `sums` are of columns,
// and begin half a square before the row.
template <i32 SQUARE>
ZENK_WIDE void sharpen_row(const u8* row, const i16* sums, const u8* most, i32 width, u8* __restrict out) {
  constexpr i32 STRENGTH = SQUARE * SQUARE * 3 / 5;  // parts of a square: this many are the difference once
  static_assert(SQUARE * SQUARE * 255 < 0x7fff);
  for (i32 x = 0; x < width; ++x) {
    i16 sum = 0;
    for (i32 i = 0; i < SQUARE; ++i) sum = static_cast<i16>(sum + sums[x + i]);
    const i16 off = static_cast<i16>(static_cast<i16>(SQUARE * SQUARE * row[x] - sum) / STRENGTH);
    const i16 darkest = static_cast<i16>(row[x] - most[x]), sharp = static_cast<i16>(row[x] + off);
    const i16 held = sharp < darkest ? darkest : sharp;
    out[x] = static_cast<u8>(held < 0 ? i16{0} : held > 255 ? i16{255} : held);
  }
}

// SQUARE pixels are wider than an edge.
template <i32 SQUARE>
bool cut_sharpened(const CImage& grey, const GREY_CELLS& cells, const CImage& limits, CImage& out) {
  if (!out.Create(grey.width, grey.height, grey.x_res, grey.y_res, 1)) return false;
  constexpr i32 RADIUS = SQUARE / 2;
  const i32 columns = cells.paper.width, width = grey.width;
  std::vector<i16> sums(static_cast<std::size_t>(width) + 2 * RADIUS);
  std::vector<u8> sharp(static_cast<std::size_t>(width)), most(static_cast<std::size_t>(columns));
  std::vector<u8> row_limits(room_for_cells(columns, cells.size)), row_most(row_limits.size());
  const auto add = [&](i32 y, i32 sign) {  // beyond its edges the image repeats
    add_to_columns(grey.row(std::clamp(y, 0, grey.height - 1)), width, sign, sums.data() + RADIUS);
  };
  for (i32 y = -RADIUS; y < RADIUS; ++y) add(y, 1);
  for (i32 y = 0; y < grey.height; ++y) {
    if (y % cells.size == 0) {
      const i32 row = y / cells.size;
      find_most(cells.paper.row(row), cells.ink.row(row), columns, most.data());
      spread_cells(most.data(), columns, cells.size, row_most.data());
      spread_cells(limits.row(row), columns, cells.size, row_limits.data());
    }
    add(y + RADIUS, 1);
    std::fill_n(sums.begin(), RADIUS, sums[RADIUS]);
    std::fill_n(sums.end() - RADIUS, RADIUS, sums[sums.size() - RADIUS - 1]);
    sharpen_row<SQUARE>(grey.row(y), sums.data(), row_most.data(), width, sharp.data());
    write_ink(sharp.data(), row_limits.data(), width, out.row(y));
    add(y - RADIUS, -1);
  }
  return true;
}

struct INK_CENSUS {
  i32 specks = 0;
  std::vector<i32> letters;  // their heights

  INK_CENSUS(MENDED_INK& ink, i32 resolution) {
    constexpr i32 SPECK = 75, LOWEST = 40, TALLEST = 4;  // parts of an inch
    for (const tagRECT& box : ink.pieces()) {
      const i32 height = box.height();
      specks += SPECK * std::max(box.width(), height) < resolution;
      if (LOWEST * height >= resolution && TALLEST * height <= resolution) letters.push_back(height);
    }
  }
};

// Whether there are enough letters to tell what sharpening does to them, and most are so small that it matters.
bool is_small_print(std::vector<i32>& letters) {
  constexpr std::size_t ENOUGH = 800;
  constexpr i32 LARGE = 36;  // pixels
  if (letters.size() < ENOUGH) return false;
  const auto middle = letters.begin() + std::ssize(letters) / 2;
  std::ranges::nth_element(letters, middle);
  return *middle < LARGE;
}

}  // namespace

bool sharpen_soft_print(const CImage& grey, const GREY_CELLS& cells, const CImage& limits, i32 resolution,
                        MENDED_INK& ink) {
  constexpr std::ptrdiff_t FEW = 100;  // one more speck to so many letters
  constexpr f32 ROUGH = 0.04f;         // paper whose grain would be sharpened, too
  constexpr f64 SOFT = 0.32, VERY_SOFT = 0.45;
  const f64 soft = cells.roughness > ROUGH ? 0 : softness(grey, cells);
  if (soft <= SOFT) return true;
  INK_CENSUS before(ink, resolution);
  if (!is_small_print(before.letters)) return true;
  CImage sharp;
  if (!(soft > VERY_SOFT ? cut_sharpened<7> : cut_sharpened<5>)(grey, cells, limits, sharp)) return false;
  // The grain of paper and of worn ribbons grows with the edges, and falls to specks. Clean print loses some.
  MENDED_INK sharpened(std::move(sharp));
  const INK_CENSUS after(sharpened, resolution);
  if (FEW * (after.specks - before.specks) <= std::ssize(after.letters)) ink = std::move(sharpened);
  return true;
}

}  // namespace zenk
