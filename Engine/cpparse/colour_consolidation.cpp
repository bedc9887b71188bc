/*
 * Merges close colours of an image or of a list of weighted items, in both cases with a
 * PaletteBuilder that joins entries and an INDEX_MAP that tells where each old index went. The
 * image is first brought to 24 bits and then to indexed form, while the items start from a given
 * palette. Indices and palette must come from the same merge, or pixels and items would point at
 * wrong colours.
 */
#include "Engine/cpparse/colour_consolidation.h"

#include <algorithm>
#include <span>

#include "Engine/cpparse/palettes/colour_passes.h"
#include "Engine/cpparse/palettes/palette_images.h"
#include "host/base/memory.h"
#include "host/image/image_ops.h"

namespace zenk {

u32 consolidate_image(PIXELS& image, u32 mode, PIXELS& indexed, u32* palette, i32 max_colours, u32*& counts) {
  CImage view, converted;
  view.Attach(image.image_data(), image.x_size(), image.y_size(), image.bytes_per_line(), image.bits_per_pixel(),
              image.x_resolution(), image.y_resolution());
  // Pixels of a palette image are mere indices, so the conversion to 24 bits needs the palette as
  // well.
  if (const CImage* source = image.get_cimage()) view.SetPalette(source->GetPaletteAddress());
  if (view.bpp != 24 && ImgTransform(view, nullptr, nullptr, 24, converted)) return 0;
  IndexedColours colours;
  if (make_color_indexed_image(view.bpp == 24 ? view : converted, colours)) return 0;

  PaletteBuilder builder = builder_setup(colours.image, colours.palette, DISTANCE::PERCEPTUAL);
  INDEX_MAP map = identity_color_map();
  i32 left = 0;
  // Without a range `left` stays 0 and `counts` is not touched, but `indexed` and `palette` are
  // still filled.
  if (std::optional<DistanceRange> range = builder_distance_range(builder, true)) {
    if (mode == 1 || mode == 2) range->high = MOST_DISTANCE / static_cast<i32>(mode);
    left = merge_colours(builder, *range, max_colours, map);
  }
  if (left > 0) {
    auto* array = static_cast<u32*>(D_RmAlloc(static_cast<std::size_t>(left) * sizeof(u32)));
    if (!array) return 0;
    // copy_n returns the end of what it wrote, so taking `left` off gives the start of the array.
    counts = std::copy_n(builder.counts.begin(), left, array) - left;
    colours.palette = builder.palette;
    remap_indexed_image(colours.image, map);
  }
  if (!indexed.allocate(colours.image.width, colours.image.height, 8, colours.image.x_res, colours.image.y_res))
    return 0;
  for (i32 y = 0; y < colours.image.height; ++y)
    std::copy_n(colours.image.row(y), colours.image.width, indexed.image_data(0, y));
  std::ranges::transform(colours.palette, palette, packed_colour);
  show_palette_image(colours.image, colours.palette, "LUT6000");
  return static_cast<u32>(left);
}

u32 consolidate_palette(COLOUR_ITEM* items, i32 count, u32* palette, i32 max_colours) {
  const std::span<COLOUR_ITEM> all(items, static_cast<std::size_t>(count));
  PALETTE colours;
  std::transform(palette, palette + colours.size(), colours.begin(), unpacked_colour);
  COLOUR_COUNTS counts{};
  // Items that share an index add up: weights 3 and 4 at index 5 give 7. An index beyond the
  // palette is skipped here and keeps its value below.
  for (const COLOUR_ITEM& item : all)
    if (item.index < counts.size()) counts[item.index] += item.weight;

  PaletteBuilder builder = builder_setup_palette(colours, counts, DISTANCE::PERCEPTUAL);
  DistanceRange range = builder_distance_range(builder, false).value_or(DistanceRange{});
  // The merge is tried even when no range was found, unlike in consolidate_image.
  range.high = std::max(range.high, MOST_DISTANCE);
  INDEX_MAP map = identity_color_map();
  const i32 left = merge_colours(builder, range, max_colours, map);
  for (COLOUR_ITEM& item : all)
    if (item.index < map.size()) item.index = map[item.index];
  std::ranges::transform(builder.palette, palette, [](RGB8 c) { return packed_colour(snap_gray_color(c)); });
  return static_cast<u32>(left);
}

}  // namespace zenk
