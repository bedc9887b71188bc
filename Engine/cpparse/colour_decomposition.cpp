/*
 * Turns a page image into a tree of colour outlines, a palette and, if asked for, an edge image.
 * The image is reduced, indexed to at most 256 colours, consolidated, framed and segmented, and
 * the outlines are then scaled back up. A textual PDF skips consolidation and the edge step before
 * the frame. Each stage works on the same IndexedColours, so their order matters.
 */
#include "Engine/cpparse/colour_decomposition.h"

#include <algorithm>
#include <cstring>

#include "Engine/cpparse/colour_outlines.h"
#include "Engine/cpparse/edge_map.h"
#include "Engine/cpparse/palettes/colour_passes.h"
#include "Engine/cpparse/palettes/palette_images.h"
#include "host/base/log.h"
#include "thresholds/colour_thresholds.h"

namespace zenk {

namespace {

// Writes into a threshold how long each step took, 0 for one that was left out.
class StepClock {
 public:
  // Unsigned subtraction stays right when the clock wraps: from 0xfffffff0 to 0x10 are 32 ticks.
  void end(INT_THRESHOLD& threshold) {
    const u32 now = RecGetTime();
    threshold.value = static_cast<i32>(now - last_);
    last_ = now;
  }

 private:
  u32 last_ = RecGetTime();
};

// Keeps the working resolution low: 300 becomes 75, 150 becomes 75, and 72 stays as it is.
i32 reduction_of(i32 resolution) { return resolution >= 200 ? 4 : resolution >= 100 ? 2 : 1; }

// The image in at most 256 colours.
RECERR index_colours(const COLOUR_SOURCE& source, const CImage& work, IndexedColours& out) {
  if (work.bpp == 24) return make_color_indexed_image(work, out);
  out.image = work;
  out.image.SetPalette(nullptr);
  // The palette comes from the source and not from the reduced image. Without one the indices are
  // taken as gray levels, so 200 means (200, 200, 200).
  if (const u8* palette = source.image.GetPaletteAddress())
    std::memcpy(out.palette.data(), palette, sizeof out.palette);
  else
    for (std::size_t i = 0; i < out.palette.size(); ++i)
      out.palette[i] = {static_cast<u8>(i), static_cast<u8>(i), static_cast<u8>(i)};
  return ERR_OK;
}

// Joins colours that are alike. Answers the distance up to which they were merged.
i32 consolidate(const COLOUR_SOURCE& source, IndexedColours& colours, PaletteBuilder& builder) {
  INDEX_MAP map = identity_color_map();
  i32 end = MOST_DISTANCE;
  if (source.image.bpp == 24) {
    const DistanceRange range = builder_distance_range(builder, true).value_or(DistanceRange{});
    merge_colours(builder, range, MOST_COLOURS, map);
    // Only 24-bit images can stop short of MOST_DISTANCE; for the others find_edges uses the
    // consolidated image as it is.
    end = range.high;
  } else if (source.is_palette) {
    cluster_colours(builder, 0.2f, 0.6f, MOST_COLOURS, map);
  } else {
    cluster_colours(builder, 0.1f, 0.2f, MOST_COLOURS, map);
  }
  remap_indexed_image(colours.image, map);
  colours.palette = builder.palette;
  return end;
}

// Edges are taken where colours differ for certain: from an image of fewer colours, when the page's own are many.
RECERR find_edges(IndexedColours& colours, PaletteBuilder builder, i32 merged_up_to, CImage* edges) {
  if (merged_up_to >= MOST_DISTANCE) return make_edge_image(colours.image, edges);
  if (!edges) return ERR_OK;
  CImage fewer = colours.image;
  // Starts from identity again, because the image already carries the indices of the first merge.
  INDEX_MAP map = identity_color_map();
  merge_colours(builder, {merged_up_to, MOST_DISTANCE}, MOST_COLOURS, map);
  remap_indexed_image(fewer, map);
  return make_edge_image(fewer, edges);
}

}  // namespace

bool color_decomp_image(const COLOUR_SOURCE& source, POLY_LIST& tree, std::vector<u8>& palette, CImage* edges) {
  if (source.image.empty() || (source.image.bpp != 24 && source.image.bpp != 8)) return false;
  StepClock clock;
  const i32 factor = reduction_of(source.image.x_res);
  CImage reduced;
  // Averaging would mix palette indices: 2 and 8 would give 5, an unrelated colour. So palette
  // images, and textual PDFs too, take the nearest pixel instead.
  if (factor > 1 &&
      reduce_color_image(source.image, factor, !source.textual_pdf && !source.is_palette, reduced) != ERR_OK)
    return false;
  clock.end(cpparse_time_downsampleimage);

  IndexedColours colours;
  if (index_colours(source, factor > 1 ? reduced : source.image, colours) != ERR_OK) return false;
  clock.end(cpparse_time_colorindexedimage);
  show_palette_image(colours.image, colours.palette, "elso");

  if (!source.textual_pdf) {
    PaletteBuilder builder = builder_setup(colours.image, colours.palette, DISTANCE::PLAIN);
    const i32 merged_up_to = consolidate(source, colours, builder);
    clock.end(cpparse_time_colorconsolidateimage);
    show_palette_image(colours.image, colours.palette, "masodik");
    if (find_edges(colours, builder, merged_up_to, edges) != ERR_OK) return false;
  } else {
    // Writes the threshold in this branch too, so that it does not keep the time of an earlier
    // image.
    clock.end(cpparse_time_colorconsolidateimage);
  }
  // Comes after the edges were taken, so that the frame does not show up in them as an edge.
  frame_with_border_color(colours.image);
  clock.end(cpparse_time_makeedgeimage);
  show_palette_image(colours.image, colours.palette, "keretes");

  segment_color_outlines({colours.image, colours.palette, source.textual_pdf, source.is_palette}, tree, edges);
  // Undoes the reduction and applies the caller's scale in one go: with factor 4 and scale 1 a
  // point at (10, 20) moves to (40, 80), while factor 2 and scale 0.5 cancel out.
  const f32 scale = static_cast<f32>(factor) * source.scale;
  if (scale != 1) scale_outline_tree(tree, scale, scale);
  clock.end(cpparse_time_colorfilterbackground);

  // Grays are snapped only now, so the segmentation has seen the colours unsnapped.
  for (RGB8& colour : colours.palette) colour = snap_gray_color(colour);
  palette.resize(sizeof colours.palette);
  std::memcpy(palette.data(), colours.palette.data(), palette.size());
  return true;
}

RECERR reduce_color_image(const CImage& image, i32 factor, bool smooth, CImage& reduced) {
  constexpr int NEAREST = 0, AREA_MEAN = 3;
  // Division rounds down, so an image 3 pixels wide would shrink to 0 at factor 4; one pixel is
  // the least. The factor must not be 0.
  const tagSIZE size{std::max(image.width / factor, 1), std::max(image.height / factor, 1)};
  if (!image.GetImageArea(reduced, nullptr, &size, smooth ? AREA_MEAN : NEAREST)) return GetImgErrorCode();
  reduced.x_res = reduced.y_res = image.x_res / factor;
  return ERR_OK;
}

}  // namespace zenk
