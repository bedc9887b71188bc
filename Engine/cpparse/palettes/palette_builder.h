// Fewer colours for an image of at most 256: those that lie close together become one.
//
// Two methods. Clustering moves each colour to the middle of its neighbourhood in L*u*v* space, where distances are
// what the eye sees, and joins those that arrive at one place. Merging joins all that lie within a distance. Both
// number the colours that are left from 0 on; each is the mean of its pixels.
#pragma once

#include <array>
#include <optional>

#include "Engine/cpparse/palettes/colour_distance.h"
#include "host/image/image.h"

namespace zenk {

using COLOUR_COUNTS = std::array<u32, 256>;  // pixels of each entry of a palette
using INDEX_MAP = std::array<u8, 256>;       // where each index has gone
INDEX_MAP identity_color_map();
void remap_indexed_image(CImage& indexed, const INDEX_MAP& map);

// A palette on its way. Entries that no pixel has are black.
struct PaletteBuilder {
  PALETTE palette;
  COLOUR_COUNTS counts;
  DISTANCE kind;
};
COLOUR_COUNTS builder_load_histogram(const CImage& indexed);
PaletteBuilder builder_setup_palette(const PALETTE& palette, const COLOUR_COUNTS& counts, DISTANCE kind);
inline PaletteBuilder builder_setup(const CImage& indexed, const PALETTE& palette, DISTANCE kind) {
  return builder_setup_palette(palette, builder_load_histogram(indexed), kind);
}

// Distances between which merging makes a difference; from the farthest on, any two colours are different ones.
inline constexpr i32 MOST_DISTANCE = 6000;
struct DistanceRange {
  i32 low = 200, high = MOST_DISTANCE;
};
// `of_image` is false for colours without a place on a page: then the share of the most frequent one tells nothing.
// Nothing when a perceptual merge would find nothing to do.
std::optional<DistanceRange> builder_distance_range(const PaletteBuilder& builder, bool of_image);

// Where colours gather. `radius_factor` is in parts of how far the page's colours are spread.
struct LUV {
  f32 l = 0, u = 0, v = 0;
};
struct ColourClusters {
  std::array<LUV, 256> centres;
  f32 radius = 0;
};
ColourClusters builder_cluster_analyse(const PaletteBuilder& builder, f32 radius_factor);

// Each makes one entry of those that are close, answers how many colours are left, and leads `map` on to where the old
// ones have gone. At most `most_merges` are made; a `careful` pass makes few unless the palette is one of greys.
i32 builder_apply_clusters(PaletteBuilder& builder, const ColourClusters& clusters, i32 most_merges, INDEX_MAP& map);
i32 builder_merge_pass(PaletteBuilder& builder, i32 distance, i32 most_merges, bool careful, INDEX_MAP& map);

// The two most frequent indices of an image's edge, a 100th of its width or height, without the last two columns or
// rows.
enum class Side { left, top, right, bottom };
struct BorderStrip {
  u8 first = 0, second = 0;
  u32 first_count = 0, second_count = 0, pixels = 0;
};
BorderStrip builder_border_strip(const CImage& indexed, Side side);
// Fills the two outermost columns or rows.
void builder_fill_strip(CImage& indexed, Side side, u8 index);

}  // namespace zenk
