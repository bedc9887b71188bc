#include "Engine/blocking/polygons/page_edges.h"

#include <algorithm>
#include <bit>

#include "Engine/blocking/polygons/graphic_outline.h"

namespace zenk {

namespace {

// A sample is enough: every eighth row, by whole bytes.
struct INK {
  i64 dark = 0, all = 0;

  void add(const PIXELS& image, const I2BOX& box) {
    constexpr i32 STEP = 8;
    const i32 first = (box.x0 + 7) / 8, last = box.x1 / 8;
    for (i32 y = box.y0; y < box.y1; y += STEP)
      for (i32 byte = first; byte < last; ++byte) {
        dark += std::popcount(*image.image_data(8 * byte, y));
        all += 8;
      }
  }
};

// Long, thin, solid, and along one side of the image.
bool is_page_edge(const BLOCK_CHAIN& blocks, const PIXELS& image) {
  constexpr i32 SLENDER = 4, LEAST_SHARE = 3, SOLID = 80;  // percent
  const i32 width = image.x_size(), height = image.y_size(), near = image.x_resolution() / 10;
  I2BOX box;
  for (const LINE_REC* block : blocks) box |= block->box;
  const bool runs_down = (box.x0 <= near || box.x1 >= width - near) && box.height() >= SLENDER * box.width() &&
                         LEAST_SHARE * box.height() >= height;
  const bool runs_across = (box.y0 <= near || box.y1 >= height - near) && box.width() >= SLENDER * box.height() &&
                           LEAST_SHARE * box.width() >= width;
  if (!runs_down && !runs_across) return false;
  INK ink;
  for (const LINE_REC* block : blocks) ink.add(image, block->box);
  return 100 * ink.dark >= SOLID * ink.all;
}

}  // namespace

namespace {

// The strip is never quite level: what stands on it has a little of it in its last rows.
void measure_beside(POLY_REGN& region, const I2BOX& strip, i32 dpi) {
  const i32 slant = dpi / 15;
  for (LINE_REC* block : region.lines) {
    const I2BOX& box = block->box;
    const bool is_above = box.y1 == strip.y0, is_below = box.y0 == strip.y1;
    if (is_above == is_below || box.height() <= 2 * slant) continue;
    I2BOX content;
    block_content_extent(region, box.y0 + (is_below ? slant : 0), box.y1 - (is_above ? slant : 0), content,
                         window_of(*block));
    if (content.x0 < content.x1) block->box.x0 = content.x0, block->box.x1 = content.x1;
  }
}

}  // namespace

void drop_page_edges(POLYGON_JOB& job, const PIXELS& image) {
  if (image.bits_per_pixel() != 1) return;
  for (POLY_REGN* region : job.others) {
    if (!is_picture(*region) || region->block_state == STATE_YES) continue;
    const auto drop_edges = [&](const std::vector<BLOCK_CHAIN>& candidates) {
      for (const BLOCK_CHAIN& blocks : candidates) {
        if (!is_page_edge(blocks, image)) continue;
        I2BOX strip;
        for (LINE_REC* block : blocks) {
          strip |= block->box;
          region->lines.unlink(block);
          delete block;
        }
        measure_beside(*region, strip, job.dpi);
        region_set_flags(*region, POLY_REGN::PLAIN_BOX, false);
      }
    };
    // First what runs across: all that stands on it hangs together by that.
    std::vector<BLOCK_CHAIN> single;
    for (LINE_REC* block : region->lines) single.push_back({block});
    drop_edges(single);
    drop_edges(chains_of({region->lines.begin(), region->lines.end()}));
  }
}

}  // namespace zenk
