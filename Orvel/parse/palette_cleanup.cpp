/*
 * Reduces the colours of 8-bit palette images and blots out texture. Colour merging builds a table
 * from old to new indices, renumbers the pixels with it and then writes the shorter palette.
 * Texture goes another way: threads mark blocks of 8 x 8 pixels in a 1-bit map, the map is
 * smoothed, and pixels under its set cells get the last index. Both ways share that last entry, so
 * room at the palette's end matters to the second.
 */
#include "Orvel/parse/palette_cleanup.h"

#include <algorithm>
#include <array>
#include <atomic>
#include <cstdlib>
#include <cstring>
#include <numeric>
#include <span>
#include <vector>

#include "host/base/threads.h"
#include "host/image/debug_window.h"
#include "host/image/image_ops.h"
#include "thresholds/job_thresholds.h"

namespace zenk {

namespace {

constexpr i32 ENTRIES = 256;
constexpr u8 LAST_ENTRY = 255;  // what the texture becomes
constexpr i32 BLOCK = 8;        // pixels

// --- Palettes ---

using PALETTE = std::array<RGB8, ENTRIES>;
using PLACES = std::array<u8, ENTRIES>;  // where each colour has gone

bool has_palette(const CImage& image) { return !image.empty() && image.bpp == 8 && image.GetPaletteAddress(); }

// The image's palette is read as 768 bytes; the assertion makes sure that RGB8 has no padding,
// without which the copy would go wrong.
PALETTE palette_of(const CImage& image) {
  PALETTE palette;
  static_assert(sizeof palette == 3 * ENTRIES);
  std::memcpy(palette.data(), image.GetPaletteAddress(), sizeof palette);
  return palette;
}

// The last colour fills the rest of the palette.
void set_colours(CImage& image, std::span<const RGB8> colours) {
  PALETTE palette;
  palette.fill(colours.back());
  std::ranges::copy(colours, palette.begin());
  std::array<u8, sizeof palette> bytes;
  std::memcpy(bytes.data(), palette.data(), sizeof palette);
  image.SetPalette(bytes.data());
}

void renumber_pixels(CImage& image, const PLACES& places) {
  for (i32 y = 0; y < image.height; ++y)
    std::transform(image.row(y), image.row(y) + image.width, image.row(y), [&places](u8 c) { return places[c]; });
}

// How many entries at the end repeat the last one.
i32 trailing_duplicates(const PALETTE& palette) {
  const auto other = std::find_if(palette.rbegin() + 1, palette.rend(), [&](RGB8 c) { return c != palette.back(); });
  return static_cast<i32>(other - palette.rbegin()) - 1;
}

i32 colour_distance(RGB8 a, RGB8 b) { return std::abs(a.r - b.r) + std::abs(a.g - b.g) + std::abs(a.b - b.b); }

// Only greys are snapped, so that dark or pale tints keep their hue. For 8, 12, 10 the spread is 4
// and the least is below 15: black. For 238, 241, 243 the most is above 240: white. 120, 125, 122
// stays.
RGB8 snapped(RGB8 c) {
  constexpr i32 DARK = 15, LIGHT = 240, GREY = 10;  // the first two of any component, the last of their spread
  const auto [least, most] = std::minmax({c.r, c.g, c.b});
  if (most - least >= GREY) return c;
  return least < DARK ? RGB8{0, 0, 0} : most > LIGHT ? RGB8{255, 255, 255} : c;
}

}  // namespace

std::unique_ptr<CImage> merge_near_palette_colours(const CImage& image) {
  constexpr i32 SAME = 3;  // distance
  if (!has_palette(image)) return nullptr;
  const PALETTE palette = palette_of(image);
  const i32 duplicates = trailing_duplicates(palette);
  // A full palette is left alone here, even if some of its colours are close.
  if (duplicates == 0) return nullptr;
  const i32 used = ENTRIES - duplicates;

  PLACES places;
  std::vector<RGB8> merged;
  std::vector<RGB8> representatives;
  for (i32 i = 0; i < used; ++i) {
    const RGB8 colour = palette[i];
    // Compares with the first colour of each group as it was before snapping, so groups cannot
    // drift: after 100, 100, 100 comes 101, 101, 100 at distance 2 and joins it, but 102, 101, 100
    // is at distance 3 and starts a new group, though only 1 from the second.
    const auto same =
        std::ranges::find_if(representatives, [colour](RGB8 c) { return colour_distance(c, colour) < SAME; });
    // Without a match this is the size of the list, which is just the index that the colour gets
    // when it is appended below.
    places[i] = static_cast<u8>(same - representatives.begin());
    if (same != representatives.end()) continue;
    representatives.push_back(colour);
    merged.push_back(snapped(colour));
  }
  if (std::ssize(merged) == used) return nullptr;
  // Pixels may still carry indices of the unused tail; these show the last used colour and must
  // follow it.
  std::fill(places.begin() + used, places.end(), places[static_cast<std::size_t>(used) - 1]);

  auto result = std::make_unique<CImage>(image);
  renumber_pixels(*result, places);
  set_colours(*result, merged);
  return result;
}

void free_two_palette_entries(CImage& image) {
  constexpr std::size_t LEFT = ENTRIES - 2;
  if (!has_palette(image)) return;
  const PALETTE palette = palette_of(image);
  // Drops at most two repeats, so 256, 255 or 254 colours remain, and in the last case there is
  // room already.
  std::vector<RGB8> colours(palette.begin(), palette.end() - std::min(trailing_duplicates(palette), 2));
  if (colours.size() <= LEFT) return;
  PLACES places;
  std::iota(places.begin(), places.end(), u8{0});
  // When entry 255 only repeats 254, it is no longer in the list and its pixels must go to 254;
  // otherwise this changes nothing.
  places[LAST_ENTRY] = static_cast<u8>(colours.size() - 1);
  while (colours.size() > LEFT) {
    // Each round merges the closest pair, the first one found on a tie; two rounds at most are
    // needed.
    std::size_t kept = 0, dropped = 1;
    for (std::size_t i = 0; i < colours.size(); ++i)
      for (std::size_t j = i + 1; j < colours.size(); ++j)
        if (colour_distance(colours[i], colours[j]) < colour_distance(colours[kept], colours[dropped]))
          kept = i, dropped = j;
    // As kept is always below dropped, its own index does not shift. With kept 10 and dropped 20,
    // 20 becomes 10, 21 becomes 20 and 5 stays. After the last round no place is above 253.
    for (u8& place : places) place = static_cast<u8>(place == dropped ? kept : place - (place > dropped));
    colours.erase(colours.begin() + static_cast<std::ptrdiff_t>(dropped));
  }
  renumber_pixels(image, places);
  set_colours(image, colours);
}

// --- Texture ---

namespace {

// Runs work(0) to work(count - 1) on all processors.
template <class WORK>
RECERR for_each_band(i32 count, WORK&& work) {
  // Threads draw band numbers from one counter, so each band is done once and slow bands hold
  // nobody up. Bands run at the same time: work may write only what belongs to its own band.
  std::atomic<i32> next{0};
  const auto worker = [&]() -> RECERR {
    for (i32 band; (band = next++) < count;) work(band);
    return ERR_OK;
  };
  std::vector<HFORK> helpers;
  for (int i = 1; i < ImgEnterMultiThread(); ++i) helpers.push_back(ImgFork(worker));
  RECERR code = worker();
  // Every helper is joined, even after an error, because they use the counter and the work by
  // reference.
  for (HFORK& helper : helpers)
    if (const RECERR answer = ImgJoin(helper)) code = answer;
  return code;
}

// A copy of row y in which pixels that equal all their neighbours have the last entry.
void copy_without_flat_areas(const CImage& image, i32 y, u8* out) {
  const u8* row = image.row(y);
  std::copy_n(row, image.width, out);
  // Pixels on the image's edge lack neighbours and are copied as they are.
  if (y == 0 || y == image.height - 1) return;
  const u8 *above = image.row(y - 1), *below = image.row(y + 1);
  for (i32 x = 1; x < image.width - 1; ++x) {
    const u32 c = row[x];
    // The exclusive or of equal indices is 0, so the sum of bits is 0 only if all eight neighbours
    // match. The original is compared, not the copy, or pixels already replaced would spoil the
    // test for the next.
    const u32 differences = (row[x - 1] ^ c) | (row[x + 1] ^ c) | (above[x - 1] ^ c) | (above[x] ^ c) |
                            (above[x + 1] ^ c) | (below[x - 1] ^ c) | (below[x] ^ c) | (below[x + 1] ^ c);
    if (differences == 0) out[x] = LAST_ENTRY;
  }
}

// Whether two more colours touch the pixel, the last entry aside.
bool is_texture(const u8* above, const u8* row, const u8* below, i32 x) {
  // A plain edge between two colours is no texture: own 5 with neighbours 7 and 7 gives false,
  // with 7 and 9 true.
  const u8 own = row[x];
  i32 other = -1;
  for (const u8 c :
       {row[x - 1], row[x + 1], above[x - 1], above[x], above[x + 1], below[x - 1], below[x], below[x + 1]}) {
    if (c == LAST_ENTRY || c == own || c == other) continue;
    if (other >= 0) return true;
    other = c;
  }
  return false;
}

// The blocks of one row of the map.
void find_texture_in_band(const CImage& image, i32 band, u8* map_row) {
  constexpr i32 LEAST_PIXELS = 3;
  // The first and last rows of the image are only neighbours, never tested. Band 1 tests rows 8 to
  // 15 and needs copies of 7 to 16, hence the two spare rows in the buffer.
  const i32 top = std::max(band * BLOCK, 1), bottom = std::min(band * BLOCK + BLOCK, image.height - 1);
  const std::size_t width = static_cast<std::size_t>(image.width);
  std::vector<u8> rows(width * (BLOCK + 2));
  for (i32 y = top - 1; y <= bottom; ++y)
    copy_without_flat_areas(image, y, rows.data() + width * static_cast<std::size_t>(y - top + 1));
  std::vector<i32> counts(width / BLOCK + 1);
  for (i32 y = top; y < bottom; ++y) {
    const u8* row = rows.data() + width * static_cast<std::size_t>(y - top + 1);
    for (i32 x = 1; x < image.width - 1; ++x)
      if (row[x] != LAST_ENTRY)
        counts[static_cast<std::size_t>(x - 1) / BLOCK] += is_texture(row - width, row, row + width, x);
  }
  for (std::size_t i = 0; i < counts.size(); ++i)
    if (counts[i] >= LEAST_PIXELS) map_row[i / 8] = static_cast<u8>(map_row[i / 8] | 0x80 >> i % 8);
}

// Closes gaps and rounds off the texture's areas. The map comes back wider and higher by `margin` on every side.
RECERR smooth_texture(CImage& map, i32 margin) {
  CImage smooth;
  // The margin gives the dilations room beyond the old edge; cell c of the old map is cell c +
  // margin of the new one. On failure the caller's map is unchanged.
  if (!smooth.Create(map.width + 2 * margin, map.height + 2 * margin, 1) ||
      !smooth.CopyRect(map, nullptr, {clamp_i16(margin), clamp_i16(margin)}))
    return GetImgErrorCode();
  for (RECERR (*step)(CImage&) : {Median, ImgDilatation8, ImgDilatation8, ImgErosion8, ImgErosion8, Median})
    if (const RECERR code = step(smooth)) return code;
  map = std::move(smooth);
  return ERR_OK;
}

void show_bitmap(const CImage& image) {
  if (!pparse_PDF_displaybitmaps) return;
  CImage grey = image;
  grey.SetPalette(nullptr);
  if (const auto window = MANWIN::create_window("bitmaps", {0, 0, image.width, image.height}))
    window->image(0, 0, grey);
}

}  // namespace

bool find_colour_texture_blocks(const CImage& image, CImage& map) {
  if (image.empty() || image.bpp != 8) return false;
  if (!map.Create((image.width + BLOCK - 1) / BLOCK, (image.height + BLOCK - 1) / BLOCK, 1)) return false;
  // Each band writes one row of the map, so the threads need no lock.
  const RECERR code = for_each_band(map.height, [&](i32 band) { find_texture_in_band(image, band, map.row(band)); });
  return code == ERR_OK && !IsImgEmpty(map);
}

bool uniform_border_rect(const CImage& image, tagRECT& inside) {
  constexpr i32 LEAST_SIDE = 100, MOST_LINES = 8;
  // With sides of 100 or more, the frame lines counted from opposite sides, 8 at most each, cannot
  // meet.
  if (!has_palette(image) || std::min(image.width, image.height) < LEAST_SIDE) return false;
  const u8 colour = *image.row(0);
  const auto is_row = [&](i32 y) {
    return std::all_of(image.row(y), image.row(y) + image.width, [colour](u8 c) { return c == colour; });
  };
  const auto is_column = [&](i32 x) {
    for (i32 y = 0; y < image.height; ++y)
      if (image.row(y)[x] != colour) return false;
    return true;
  };
  // Counting stops at 8, so what a wider frame has beyond that stays inside.
  const auto lines = [](auto&& is_line, i32 from, i32 step) {
    i32 count = 0;
    while (count < MOST_LINES && is_line(from + count * step)) ++count;
    return count;
  };
  const i32 top = lines(is_row, 0, 1), bottom = lines(is_row, image.height - 1, -1);
  const i32 left = lines(is_column, 0, 1), right = lines(is_column, image.width - 1, -1);
  if (top == 0 || bottom == 0 || left == 0 || right == 0) return false;
  inside = {left, top, image.width - right, image.height - bottom};
  return true;
}

bool whiten_colour_texture(CImage& image) {
  constexpr i32 MARGIN = 2;  // cells
  CImage map;
  if (!has_palette(image) || !find_colour_texture_blocks(image, map) || smooth_texture(map, MARGIN) != ERR_OK)
    return false;
  tagRECT area = image.bounds();
  // The answer can be ignored, since `area` is written only when a frame is found. A frame keeps
  // its colour, even under set cells.
  uniform_border_rect(image, area);
  for (i32 y = area.top; y < area.bottom; ++y) {
    const u8* cells = map.row(y / BLOCK + MARGIN);
    for (i32 x = area.left; x < area.right; ++x) {
      const i32 cell = x / BLOCK + MARGIN;
      // Takes the whole cell, not just its textured pixels. For x = 37 the cell is 4 + 2 = 6,
      // tested by bit 0x02 of byte 0.
      if (cells[cell / 8] << cell % 8 & 0x80) image.row(y)[x] = LAST_ENTRY;
    }
  }
  show_bitmap(image);
  return true;
}

}  // namespace zenk
