/*
 * Reduces the colours of an indexed image by running the palette builder's passes at growing
 * distances or radii, and evens out the image's frame. The builder and the index map are handed
 * from pass to pass, so each works on what the one before has left. The pixels stay untouched by
 * merging; the map says where their indices have gone.
 */
#include "Engine/cpparse/palettes/colour_passes.h"

#include <algorithm>
#include <cstring>
#include <vector>

#include "host/image/image_ops.h"

namespace zenk {

RECERR make_color_indexed_image(const CImage& colours, IndexedColours& out) {
  if (const RECERR code = ImgTransformPalette(colours, nullptr, nullptr, out.image)) return code;
  // The entries must be copied before the image lets go of its palette in the next step.
  std::memcpy(out.palette.data(), out.image.GetPaletteAddress(), sizeof out.palette);
  out.image.SetPalette(nullptr);
  return ERR_OK;
}

i32 merge_colours(PaletteBuilder& builder, DistanceRange range, i32 most_merges, INDEX_MAP& map) {
  constexpr i32 STEP = 100;
  i32 left = 0;
  // For a range of 200 to 2000 the passes run at 300, 400 and so on to 1900. Only until a pass has
  // left colours is it a careful one.
  for (i32 distance = range.low + STEP; distance < range.high; distance += STEP)
    left = builder_merge_pass(builder, distance, most_merges, left == 0, map);
  return left;
}

i32 cluster_palette_pass(PaletteBuilder& builder, f32 radius_factor, i32 most_merges, INDEX_MAP& map) {
  return builder_apply_clusters(builder, builder_cluster_analyse(builder, radius_factor), most_merges, map);
}

i32 cluster_colours(PaletteBuilder& builder, f32 from, f32 below, i32 most_merges, INDEX_MAP& map) {
  constexpr f32 GROWTH = 1.25992f;  // three passes double the radius
  i32 left = 0;
  // `from` must be above 0, or the factor would never grow.
  for (f32 factor = from; factor < below; factor *= GROWTH)
    left = cluster_palette_pass(builder, factor, most_merges, map);
  return left;
}

void frame_with_border_color(CImage& indexed) {
  constexpr Side SIDES[] = {Side::left, Side::top, Side::right, Side::bottom};
  struct Total {
    u8 index;
    u32 count;
  };
  std::vector<Total> totals;
  u32 pixels = 0;
  // One index may lead on several sides, so its counts are added up under a single entry.
  const auto add = [&totals](u8 index, u32 count) {
    const auto known = std::ranges::find(totals, index, &Total::index);
    if (known == totals.end())
      totals.push_back({index, count});
    else
      known->count += count;
  };
  for (const Side side : SIDES) {
    const BorderStrip strip = builder_border_strip(indexed, side);
    add(strip.first, strip.first_count);
    add(strip.second, strip.second_count);
    pixels += strip.pixels;
  }
  const Total most = *std::ranges::max_element(totals, {}, &Total::count);
  // Strips without pixels end here too, as 0 <= 0.
  if (most.count <= pixels / 2) return;
  for (const Side side : SIDES) builder_fill_strip(indexed, side, most.index);
}

}  // namespace zenk
