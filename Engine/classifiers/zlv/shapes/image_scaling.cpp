#include "Engine/classifiers/zlv/shapes/image_scaling.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <vector>

namespace zenk {

namespace {

// The source cells that one destination cell covers. Along an axis of n source and m destination cells, a source cell
// is m units long and a destination cell n, so that all overlaps are whole numbers.
struct COVERED_CELLS {
  i32 first = 0, last = 0;
  i32 first_part = 0, last_part = 0;  // units of them that are covered; all between are covered whole
};

std::vector<COVERED_CELLS> zlv_scale_axis_map(i32 n, i32 m) {
  std::vector<COVERED_CELLS> cells(static_cast<std::size_t>(m));
  i64 begin = 0;
  for (COVERED_CELLS& cell : cells) {
    const i64 end = begin + n;
    cell.first = static_cast<i32>(begin / m);
    cell.last = static_cast<i32>((end - 1) / m);
    cell.first_part = static_cast<i32>(std::min(i64{cell.first + 1} * m, end) - begin);
    cell.last_part = static_cast<i32>(end - i64{cell.last} * m);
    begin = end;
  }
  return cells;
}

// Calls add(source cell, units) for all that a destination cell covers.
template <class ADD>
void for_covered(const COVERED_CELLS& cell, i32 whole, ADD add) {
  add(cell.first, cell.first_part);
  if (cell.last == cell.first) return;
  for (i32 i = cell.first + 1; i < cell.last; ++i) add(i, whole);
  add(cell.last, cell.last_part);
}

void zlv_scale_resample(const ZLV_IMAGE& source, ZLV_IMAGE& destination, i32 threshold) {
  const auto columns = zlv_scale_axis_map(source.width, destination.width);
  const auto rows = zlv_scale_axis_map(source.height, destination.height);
  std::vector<i32> ink(static_cast<std::size_t>(source.width));  // of each source column, in the rows of one new row
  for (i32 y = 0; y < destination.height; ++y) {
    std::ranges::fill(ink, 0);
    for_covered(rows[static_cast<std::size_t>(y)], destination.height, [&](i32 from, i32 units) {
      const u8* pixels = source.row(from);
      for (i32 x = 0; x < source.width; ++x) ink[static_cast<std::size_t>(x)] += pixels[x] != 0 ? units : 0;
    });
    u8* pixels = destination.row(y);
    for (i32 x = 0; x < destination.width; ++x) {
      i32 covered = 0;
      for_covered(columns[static_cast<std::size_t>(x)], destination.width,
                  [&](i32 from, i32 units) { covered += ink[static_cast<std::size_t>(from)] * units; });
      pixels[x] = covered >= threshold;
    }
  }
}

// Thousandths of its area that a new pixel needs, by the share of ink in the whole letter, in hundredths.
i32 needed_ink(i32 density, bool is_small) {
  const i32 i = density;
  if (is_small) {
    if (i < 40) return (9 * i + 50) / 2;
    if (i < 60) return 9 * i;
    return i < 71 ? 9 * i + 50 : 4 * i + 550;
  }
  if (i < 26) return i + 5;
  if (i < 51) return 19 * i - 450;
  if (i < 71) return 5 * i + 250;
  return i < 91 ? 10 * i - 100 : 19 * i - 910;
}

}  // namespace

bool zlv_scale_image(const ZLV_IMAGE& source, ZLV_IMAGE& destination) {
  constexpr i32 SMALL_BELOW = 50;  // rows
  const i64 area = i64{source.width} * source.height;
  const i64 ink = std::ranges::count_if(source.pixels, [](u8 pixel) { return pixel != 0; });
  if (area < 1 || ink == 0) return false;
  const i32 density = static_cast<i32>(std::min<i64>((area / 2 + 100 * ink) / area, 99));
  const i64 threshold = (area * needed_ink(density, source.height < SMALL_BELOW) + 500) / 1000;
  zlv_scale_resample(source, destination, static_cast<i32>(threshold));
  return true;
}

void zlv_rework_narrow_glyph(ZLV_IMAGE& image) {
  const i32 w = image.width, h = image.height;
  std::vector<i32> first_ink(static_cast<std::size_t>(h)), longest_run(static_cast<std::size_t>(h));
  for (i32 y = 0; y < h; ++y) {
    const u8* row = image.row(y);
    const u8* ink = std::find_if(row, row + w, [](u8 pixel) { return pixel != 0; });
    first_ink[y] = ink == row + w ? -1 : static_cast<i32>(ink - row);
    for (i32 x = 0, run = 0; x < w; ++x) {
      run = row[x] != 0 ? run + 1 : 0;
      longest_run[y] = std::max(longest_run[y], run);
    }
  }

  // The slant is what the left edge moves in ten rows, where it moves at all smoothly.
  i32 count = 0, moved = 0;
  for (i32 y = 0; y + 10 < h; ++y) {
    const i32 difference = first_ink[y] - first_ink[y + 10];
    if (std::abs(difference) > 1) continue;
    ++count;
    moved += difference;
  }
  const bool moves_right = moved < 0;  // the edge, on its way down
  i32 period = moved != 0 ? count * 11 / std::abs(moved) : h;
  i32 shift = moved != 0 ? h / period : 0;
  if (16 * shift > w) {
    shift = 0;
    period = h;
  }

  const i32 wide = (w >> 1) - (w >> 4);
  i32 wide_rows = static_cast<i32>(std::ranges::count_if(longest_run, [&](i32 run) { return run > wide; }));
  if (3 * wide_rows > h) wide_rows = 0;
  const i32 keep = (h - wide_rows) * 100 / 60;

  // Rows move up and to the front of the same buffer: none is written before it has been read.
  const i32 new_width = w - shift;
  i32 offset = moves_right ? 0 : shift, countdown = period, share = h, kept = 0;
  u8* out = image.pixels.data();
  for (i32 y = 0; y < h; ++y, --countdown) {
    if (countdown < 0) {
      countdown = period;
      offset += moves_right ? 1 : -1;
    }
    bool is_kept = longest_run[y] > wide;
    if (!is_kept) {
      is_kept = share < keep;
      if (!is_kept) share -= keep;
      share += h;
    }
    if (!is_kept) continue;
    const u8* from = image.row(y) + std::clamp(offset, 0, shift);
    std::memmove(out, from, static_cast<std::size_t>(new_width));
    out += new_width;
    ++kept;
  }
  image.width = new_width;
  image.height = kept;
  image.pixels.resize(static_cast<std::size_t>(new_width) * static_cast<std::size_t>(kept));
}

}  // namespace zenk
