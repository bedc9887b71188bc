// Pass by pass, each a little wider than the one before, the colours of an image become few: near ones meet first, so
// that a chain of shades does not pull together what its ends keep apart.
#pragma once

#include "Engine/cpparse/palettes/palette_builder.h"

namespace zenk {

inline constexpr i32 MOST_COLOURS = 256;

// An image with its palette, without the palette that a CImage may have of its own.
struct IndexedColours {
  CImage image;  // 8 bit
  PALETTE palette{};
};

// The colours of a 24-bit image as 256 of them.
RECERR make_color_indexed_image(const CImage& colours, IndexedColours& out);

// Merges colours at growing distances above `range.low` and below `range.high`. Each answers how many are left, 0 when
// no pass ran; the builder and `map` follow.
i32 merge_colours(PaletteBuilder& builder, DistanceRange range, i32 most_merges, INDEX_MAP& map);
// Clusters them with growing radii, in parts of the colours' spread.
i32 cluster_colours(PaletteBuilder& builder, f32 from, f32 below, i32 most_merges, INDEX_MAP& map);
i32 cluster_palette_pass(PaletteBuilder& builder, f32 radius_factor, i32 most_merges, INDEX_MAP& map);

// Paints a frame, two pixels wide, of the colour that most of the image's border has.
void frame_with_border_color(CImage& indexed);

}  // namespace zenk
