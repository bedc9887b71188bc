/*
 * Turns a glyph image into the fixed 12 x 12 form that templates are compared with, and brings
 * built-in templates into the same form. A glyph first passes a check of its proportions, which
 * also notes its width ratio; then it is scaled to the grid, packed into bits and measured for
 * slant. That order matters, since the packed entry takes its aspect from the ratio. Narrow glyphs
 * may be shortened before this and bold ones worn down to their core, both on a copy, so that the
 * caller's image stays as it was.
 */
#include "Engine/classifiers/zlv/shapes/match_sample.h"

#include <algorithm>
#include <bitset>

#include "Engine/classifiers/zlv/records/zlv_state.h"
#include "Engine/classifiers/zlv/shapes/builtin_templates.h"
#include "Engine/classifiers/zlv/shapes/image_scaling.h"

namespace zenk {

namespace {

constexpr i32 SMALL_BELOW = 12;  // dots of height

// Glyphs within these bounds have ratios from 8 up: one 16 times as high as wide gives 128 / 16 =
// 8.
bool is_extreme(i32 width, i32 height) { return height > width * 16 || width > height * 18; }
u8 width_ratio(i32 width, i32 height) { return static_cast<u8>(std::min(255, width * 128 / height)); }

bool zlv_sample_scale_check(const ZLV_ENGINE& engine, const ZLV_IMAGE& image, ZLV_SAMPLE& sample) {
  if (image.width < 1 || image.height < 1) return false;
  // Rows become horizontal dots, rounded by the half divisor. At 200 by 100 dots per inch, 30 rows
  // are (30 * 200 + 50) / 100 = 60 dots, so proportions hold even when the two resolutions differ.
  const i32 height = (image.height * engine.x_resolution + engine.y_resolution / 2) / engine.y_resolution;
  if (height < 1 || is_extreme(image.width, height)) return false;
  sample.is_small = height < SMALL_BELOW;
  sample.width_ratio = width_ratio(image.width, height);
  return true;
}

// Compares the glyph's left and right edges at its top with those at its bottom.
i16 zlv_sample_slant(const ZLV_IMAGE& grid) {
  constexpr i32 BAND = ZLV_GRID * 17 / 100;
  const auto edges = [&](i32 first_row) {  // leftmost and rightmost ink, together
    i32 left = ZLV_GRID, right = 0;
    for (i32 y = first_row; y < first_row + BAND; ++y) {
      i32 first = 0, last = 0;
      // Going from right to left, the last ink met is the leftmost. A row without ink counts as
      // column 0 for both edges.
      for (i32 x = ZLV_GRID - 1; x >= 0; --x)
        if (grid.row(y)[x] != 0) first = x, last = std::max(last, x);
      left = std::min(left, first);
      right = std::max(right, last);
    }
    return left + right;
  };
  // Top ink in columns 4 to 11 and bottom ink in 0 to 7 give 15 - 2 - 7 + 24 = 30. Sums of edges
  // differ by 22 at most, so the result does not fall below 0.
  return static_cast<i16>(edges(0) - 2 - edges(ZLV_GRID - BAND) + 2 * ZLV_GRID);
}

// Needs the width ratio that zlv_sample_scale_check has put into the sample.
bool fill_sample(const ZLV_IMAGE& image, ZLV_SAMPLE& sample) {
  ZLV_IMAGE grid(ZLV_GRID, ZLV_GRID);
  if (!zlv_scale_image(image, grid)) return false;
  zlv_pack_bitmap(std::span<const u8, ZLV_GRID_PIXELS>(grid.pixels), sample.entry);
  sample.entry.aspect = sample.aspect();
  // The sample may have served another glyph, whose ink must not stay. Places run up to 143 and
  // fit a byte.
  sample.positions.clear();
  for (std::size_t i = 0; i < grid.pixels.size(); ++i)
    if (grid.pixels[i] != 0) sample.positions.push_back(static_cast<u8>(i));
  sample.slant = zlv_sample_slant(grid);
  return true;
}

// Glyphs of up to 100 columns, a bit each, so that a row is worn away in a few steps.
constexpr i32 SMALLEST_ERODED = 12, LARGEST_ERODED = 100;  // pixels of width and height
using BIT_ROW = std::bitset<128>;

// What stays of each row when everything goes that has paper within the element around it.
std::vector<BIT_ROW> erode(const std::vector<BIT_ROW>& rows, i32 element_width, i32 element_height) {
  // An even element reaches one pixel farther to the left and above than to the right and below: a
  // width of 4 covers offsets -2 to 1.
  const i32 left = element_width / 2, above = element_height / 2, radius = std::max(left, above);
  const i32 count = static_cast<i32>(rows.size());
  std::vector<BIT_ROW> eroded(rows.size());
  // Rows too near the top or bottom for the whole element stay empty, as if paper surrounded the
  // glyph.
  for (i32 y = above; y + element_height - above <= count; ++y) {
    BIT_ROW row = BIT_ROW().set();
    for (i32 dy = -above; dy < element_height - above && row.any(); ++dy)
      for (i32 dx = -left; dx < element_width - left; ++dx) {
        // Rounds the element off: in one of 3 x 3 the corners have 1 + 1 > 1 and drop out, which
        // leaves a cross.
        if (dx * dx + dy * dy > radius * radius) continue;
        const BIT_ROW& other = rows[y + dy];
        // Shifting brings the pixel at x + dx to place x, for the whole row at once. Zeros move in
        // at both ends, so the glyph's side edges wear away too.
        row &= dx < 0 ? other << static_cast<std::size_t>(-dx) : other >> static_cast<std::size_t>(dx);
      }
    eroded[y] = row;
  }
  return eroded;
}

// Takes the edge off a bold glyph and leaves its core. False, and no change, for one that is not bold.
bool zlv_erode_bold_glyph(ZLV_IMAGE& image) {
  constexpr i32 MANY = 2;  // a row or column with more pixels belongs to the core
  const i32 w = image.width, h = image.height, margin = h / 7;
  if (std::min(w, h) < SMALLEST_ERODED || std::max(w, h) > LARGEST_ERODED || h > 4 * w || w > 4 * h) return false;
  std::vector<BIT_ROW> rows(static_cast<std::size_t>(h));
  std::size_t ink = 0, inner_ink = 0;
  for (i32 y = 0; y < h; ++y) {
    for (i32 x = 0; x < w; ++x) rows[y][x] = image.row(y)[x] != 0;
    ink += rows[y].count();
    if (y >= margin && y < h - margin) inner_ink += rows[y].count();
  }
  // The outer sevenths at top and bottom are left out of the density. The height is at least 12
  // here, so the divisor is above 0.
  const f32 density = static_cast<f32>(inner_ink) / static_cast<f32>((h - 2 * margin) * w);
  if (!(density > 0.6f)) return false;
  // A glyph of 24 x 28 with density 0.75 gets one step more: an element of 24 / 12 + 1 + 1 = 4 by
  // 28 / 12 + 1 + 1 = 4 pixels.
  const i32 more = (density > 0.7f) + (density > 0.8f);
  const auto eroded = erode(rows, w / 12 + 1 + more, h / 12 + 1 + more);

  std::size_t left_over = 0;
  std::vector<i32> in_column(static_cast<std::size_t>(w));
  i32 top = h, bottom = -1;
  for (i32 y = 0; y < h; ++y) {
    const std::size_t count = eroded[y].count();
    left_over += count;
    if (count > MANY) top = std::min(top, y), bottom = y;
    for (i32 x = 0; count > 0 && x < w; ++x) in_column[x] += eroded[y][x];
  }
  // When less than a third of the ink survives, the core no longer stands for the glyph.
  if (static_cast<f32>(left_over) / static_cast<f32>(ink) < 0.333f) return false;
  const auto is_core = [](i32 count) { return count > MANY; };
  const auto left = std::ranges::find_if(in_column, is_core) - in_column.begin();
  // The base of the reverse iterator is one past the last core column, so the width below is right
  // - left. Without core columns, left is w and right is 0.
  const auto right = std::find_if(in_column.rbegin(), in_column.rend(), is_core).base() - in_column.begin();
  if (bottom < 0 || left >= right) return false;

  // The image is replaced after the last refusal, which keeps the promise of no change on false.
  image = ZLV_IMAGE(static_cast<i32>(right - left), bottom + 1 - top);
  for (i32 y = 0; y < image.height; ++y)
    for (i32 x = 0; x < image.width; ++x) image.row(y)[x] = eroded[top + y][left + x];
  return true;
}

// In files, four rows of twelve pixels are six bytes: their first fours, their middle ones, their last ones. Each two
// bytes are a block of 4 x 4.
struct BIT_PLACE {
  std::size_t byte;
  u8 bit;
};
BIT_PLACE place_of(std::size_t pixel) {
  const std::size_t y = pixel / ZLV_GRID, x = pixel % ZLV_GRID;
  // Pixel 66 is row 5, column 6: byte 6 + 2 + 0 = 8, bit 0x08 >> 2 = 0x02. Even rows take the
  // upper half of a byte, odd ones the lower.
  return {y / 4 * 6 + x / 4 * 2 + y % 4 / 2, static_cast<u8>((y % 2 == 0 ? 0x80 : 0x08) >> x % 4)};
}

}  // namespace

void zlv_pack_bitmap(std::span<const u8, ZLV_GRID_PIXELS> grid, ZLV_TEMPLATE_ENTRY& entry) {
  entry.bits.fill(0);
  for (std::size_t i = 0; i < grid.size(); ++i) {
    if (grid[i] == 0) continue;
    const BIT_PLACE place = place_of(i);
    entry.bits[place.byte] |= place.bit;
  }
}

void zlv_unpack_bitmap(const ZLV_TEMPLATE_ENTRY& entry, std::span<u8, ZLV_GRID_PIXELS> grid) {
  for (std::size_t i = 0; i < grid.size(); ++i) {
    const BIT_PLACE place = place_of(i);
    grid[i] = (entry.bits[place.byte] & place.bit) != 0;
  }
}

bool zlv_make_sample(const ZLV_ENGINE& engine, const ZLV_IMAGE& image, bool reworks, ZLV_SAMPLE& sample) {
  constexpr u8 NARROW_BELOW = 49;  // ratio of width to height
  if (!zlv_sample_scale_check(engine, image, sample)) return false;
  if (!reworks || sample.width_ratio >= NARROW_BELOW) return fill_sample(image, sample);
  ZLV_IMAGE shorter = image;
  zlv_rework_narrow_glyph(shorter);
  // The check runs again because the ratio and the smallness must describe the shortened glyph.
  return zlv_sample_scale_check(engine, shorter, sample) && fill_sample(shorter, sample);
}

bool zlv_make_eroded_sample(const ZLV_ENGINE& engine, const ZLV_IMAGE& image, ZLV_SAMPLE& sample) {
  ZLV_IMAGE core = image;
  // Ratio and smallness come from the whole glyph, the grid from its core.
  return zlv_sample_scale_check(engine, image, sample) && zlv_erode_bold_glyph(core) && fill_sample(core, sample);
}

void zlv_add_builtin_templates(ZLV_ENGINE& engine, std::span<const BUILTIN_TEMPLATE> rows) {
  for (const BUILTIN_TEMPLATE& row : rows) {
    if (is_extreme(row.width, row.height)) continue;
    std::array<u8, ZLV_GRID_PIXELS> grid{};
    // Bit 11 of a row is its leftmost pixel.
    for (std::size_t i = 0; i < grid.size(); ++i) grid[i] = row.rows[i / ZLV_GRID] >> (ZLV_GRID - 1 - i % ZLV_GRID) & 1;
    ZLV_TEMPLATE_ENTRY& entry = engine.extra_templates.emplace_back();
    zlv_pack_bitmap(grid, entry);
    entry.code = row.code;
    entry.limit = row.limit;
    // Leaves the upper four bits at 0, so the search applies its usual width tolerance to these
    // templates.
    entry.aspect = width_ratio(row.width, row.height) / 16;
  }
}

}  // namespace zenk
