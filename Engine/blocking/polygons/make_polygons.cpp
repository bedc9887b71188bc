/*
 * Trims the block boxes of a page's regions against each other in rounds, has outlines made from
 * them, then joins and widens the results. MakePolygons puts the page's lists into a POLYGON_JOB,
 * which the steps share. draw_outlines leads the rounds and calls trim_all in them; the helpers
 * after it run once the outlines stand. Their order counts: box sizes are taken before the rounds
 * and compared after them, pictures are joined before they get margins, and the block boxes are
 * deleted last.
 */
#include "Engine/blocking/polygons/make_polygons.h"

#include <algorithm>
#include <cstdlib>
#include <limits>
#include <unordered_map>

#include "Core/debug/debug_hooks.h"
#include "Core/ocrclass/outlines/outline_profiles.h"
#include "Core/ocrclass/records/chain_outline.h"
#include "Core/ocrclass/records/engine_state.h"
#include "Core/ocrclass/regions/polygon_areas.h"
#include "Engine/blocking/polygons/framed_regions.h"
#include "Engine/blocking/polygons/graphic_outline.h"
#include "Engine/blocking/polygons/merge_graphics.h"
#include "Engine/blocking/polygons/page_edges.h"
#include "Engine/blocking/polygons/trim_regions.h"
#include "Engine/blocking/polygons/trim_text.h"
#include "Engine/blocking/records/region_blocking.h"
#include "Engine/blocking/tidy/small_graphics.h"
#include "Engine/pparse/records/decomp_flags.h"

namespace zenk {

namespace {

constexpr i32 MOST_ROUNDS = 5, MOST_TRIMS = 20;

void show(const char* done, const char* next) { show_page(3, done, next, STAGE_KIND::SAME); }

// Texts whose lines are not made, which stand in the way of others with their box.
class StandingTexts {
 public:
  // A text that has lines keeps them; one without gets a single block box over its whole box, and
  // boxed_ remembers it for clearing.
  StandingTexts(const BlockingJob& job, const REGION_LIST& texts) {
    for (POLY_REGN* region : job.text_regions) {
      if (std::ranges::find(texts, region) != texts.end()) continue;
      regions.push_back(region);
      if (!region->lines.empty()) continue;
      region->lines.append_at_end(make_block_box(*region, region->box).release());
      boxed_.push_back(region);
    }
  }
  // Runs on the early return after a cancel as well, so these boxes do not outlive MakePolygons.
  ~StandingTexts() {
    for (POLY_REGN* region : boxed_) region->lines.delete_all();
  }
  StandingTexts(const StandingTexts&) = delete;
  StandingTexts& operator=(const StandingTexts&) = delete;

  REGION_LIST regions;

 private:
  REGION_LIST boxed_;
};

// --- Mixed-raster layers ---

// Which rows of a text have something beside it in the text's own columns.
std::vector<bool> rows_with_neighbours(const POLYGON_JOB& job, const POLY_REGN& text) {
  const auto height = static_cast<std::size_t>(text.box.height());
  // A row that no sibling reaches keeps the maximum on the left and the minimum on the right, so
  // left > right marks it as empty.
  std::vector<i32> left(height, std::numeric_limits<i32>::max()), right(height, std::numeric_limits<i32>::min());
  for (const POLY_REGN* sibling : siblings_of(job, text))
    for (const POLY_BASE* child : sibling->children) {
      if (const POLY_STEP* outline = as_outline(child)) {
        outline_row_min_x(*outline, text.box.y0, left);
        outline_row_max_x(*outline, text.box.y0, right);
      } else if (const POLY_VECT* polygon = as_polygon(child)) {
        vect_row_min_x(*polygon, text.box.y0, left);
        vect_row_max_x(*polygon, text.box.y0, right);
      }
    }
  std::vector<bool> rows(height);
  // An empty row takes over the answer of the row above it, so a gap between two neighbours makes
  // no split of its own; empty rows at the top count as free.
  bool is_beside = false;
  for (std::size_t i = 0; i < height; ++i) {
    if (left[i] <= right[i]) is_beside = left[i] < text.box.x1 && right[i] > text.box.x0;
    rows[i] = is_beside;
  }
  return rows;
}

void prepare_layers(POLYGON_JOB& job) {
  std::erase_if(job.texts, [&job](POLY_REGN* text) {
    const bool is_graphic = text->text_state != STATE_YES && text->textline < 0;
    if (is_graphic) {
      text->type = GRAPHIC_REGN;
      job.others.push_back(text);
    }
    return is_graphic;
  });
  for (POLY_REGN* text : job.texts) {
    if (text->type != TEXT_REGN || !region_test_flags(*text, POLY_REGN::FROM_ZONE)) continue;
    // The rows are worked out once, before the first split. With rows 0 to 39 free and those from
    // 40 on taken, the split falls at y0 + 40.
    const std::vector<bool> rows = rows_with_neighbours(job, *text);
    for (std::size_t i = 1; i < rows.size(); ++i)
      if (rows[i] != rows[i - 1]) split_block_at_row(*text, text->box.y0 + static_cast<i32>(i));
  }
}

// --- The rounds ---

void trim_all(POLYGON_JOB& job, bool keep_table_text) {
  trim_boxes(job);
  bool any_changed = true;
  // Another round follows only when the graphics step left a shorter list or framed regions were
  // converted; changed texts alone do not bring one.
  for (i32 round = 0; any_changed && round < MOST_TRIMS; ++round) {
    show("Trim Boxes", "Trim Text");
    for (i32 i = 0; !keep_table_text && i < MOST_TRIMS && trim_text(job); ++i) rebox_changed_regions(job);
    show("Trim Text", "Trim Graphics");
    // On maps each merged region falls apart into others, which would be merged again for ever.
    const std::size_t before = job.others.size();
    if (trim_graphics(job)) rebox_changed_regions(job);
    any_changed = job.others.size() < before;
    if (convert_framed_regions(job)) {
      trim_boxes(job);
      any_changed = true;
    }
  }
}

void draw_outlines(POLYGON_JOB& job, const BlockingJob& page) {
  // Without DECOMP_VERTICAL both loops end after one pass, and neither trim_regions nor the
  // clean-up is called. With it, the inner loop repeats until trim_regions returns 0, and the
  // outer one until the clean-up leaves the number of regions as it was.
  const bool trims_texts = page.flags & DECOMP_VERTICAL;
  const auto is_found_noise = [](const POLY_REGN* region) {
    return region->type == NOISE_REGN && !region_test_flags(*region, POLY_REGN::FROM_ZONE);
  };
  for (i32 round = 0; round < MOST_ROUNDS; ++round) {
    std::erase_if(job.others, is_found_noise);
    show("Cleanup Small", "Boxup");
    for (auto& region : Boxup(job.texts, &job.others, job.one_line_regions, job.flags))
      job.gone.push_back(std::move(region));
    show("Boxup", "Trim Boxes");
    for (i32 i = 0; i < MOST_TRIMS; ++i) {
      trim_all(job, page.keep_table_text);
      drop_page_edges(job, page.image);
      show("Trim Graphics", "Make Polygons");
      make_region_polygons(job);
      show("Make Polygons", "Trim Regions");
      if (!trims_texts || trim_regions(job, page.columns) == 0) break;
    }
    if (!trims_texts) break;
    const std::size_t before = job.others.size();
    cleanup_small_regions(job.others, job.dpi, job.dpi);
    if (job.others.size() == before) break;
  }
}

using REGION_SIZES = std::unordered_map<const POLY_REGN*, i32>;  // areas of their boxes
REGION_SIZES sizes_of(const REGION_LIST& regions) {
  REGION_SIZES sizes;
  for (const POLY_REGN* region : regions) sizes[region] = region->box.width() * region->box.height();
  return sizes;
}

// What was cut off a picture may be too small to be one. The others have been judged before.
void drop_scraps(POLYGON_JOB& job, const REGION_SIZES& whole) {
  std::erase_if(job.others, [&](POLY_REGN* region) {
    const auto before = whole.find(region);
    const I2BOX& box = region->box;
    // At 300 dpi small means narrower than 100 or lower than 90 pixels. A picture of 400 by 300
    // cut down to 80 by 300 keeps 24000 of 120000, which is under half, and 3 * 80 < 300, so it
    // becomes noise. A region missing from `whole` came up during the rounds and counts as a part.
    const bool is_part = before == whole.end() || 2 * box.width() * box.height() < before->second;
    const bool is_small = 3 * box.width() < job.dpi || 10 * box.height() < 3 * job.dpi;
    if (!is_part || !is_small || !is_picture(*region) || region->block_state == STATE_YES) return false;
    region->type = NOISE_REGN;
    return true;
  });
}

// The outline moves out by a pixel: zones are turned back with the page, and letters have pale edges.
void add_margin(POLY_REGN& text, const I2BOX& around) {
  std::vector<I2COORD> corners;
  for_each_vector(text, [&corners](i32 x, i32 y, I2COORD) {
    corners.push_back({static_cast<i16>(x), static_cast<i16>(y)});
  });
  const std::size_t n = corners.size();
  if (n < 4) return;
  std::vector<I2COORD> moved = corners;
  for (std::size_t i = 0; i < n; ++i) {
    const std::size_t next = (i + 1) % n;
    const I2COORD side = corners[next] - corners[i];
    // The sides must be level or upright and run round the text in this one direction; the reverse
    // would shrink it. For corners (10,10), (10,20), (20,20), (20,10) the first side runs towards
    // larger y and gets x 9, the second gets y 21, the third x 21 and the fourth y 9.
    const auto out = static_cast<i16>(side.x > 0 || side.y < 0 ? 1 : -1);
    i16 I2COORD::*across = side.x != 0 ? &I2COORD::y : &I2COORD::x;
    // Each end is set from the old corner, not from `moved`, so two sides in line with each other
    // move their shared corner by one pixel and not by two.
    for (const std::size_t end : {i, next}) moved[end].*across = static_cast<i16>(corners[end].*across + out);
  }
  for (I2COORD& corner : moved)
    corner = {std::clamp(corner.x, around.x0, around.x1), std::clamp(corner.y, around.y0, around.y1)};
  std::vector<I2COORD> vectors(n);
  for (std::size_t i = 0; i < n; ++i) vectors[i] = moved[(i + 1) % n] - moved[i];
  set_region_points(text, moved.front(), std::move(vectors));
}

// Pictures fade at their edges.
void add_picture_margins(const POLYGON_JOB& job) {
  constexpr i32 MARGIN = 4;  // pixels
  for (POLY_REGN* region : job.others) {
    // A picture with a stepped outline is left alone, as set_region_box would replace the steps by
    // a plain box.
    if (!is_picture(*region) || region->block_state == STATE_YES || !vect_as_box(*region) || !region->parent) continue;
    I2BOX box = region->box;
    box.outset(MARGIN);
    set_region_box(*region, common_box(box, region->parent->box));
  }
}

void mark_texts_on_graphics(const POLYGON_JOB& job) {
  // A text with an area of 5000 needs an overlap above 500 with one single picture; the shares of
  // several are not added up.
  constexpr i32 SHARE = 10;
  for (POLY_REGN* text : job.texts) {
    const auto lies_below_text = [text](const POLY_REGN* region) {
      return is_picture(*region) && region->box.overlaps(text->box) &&
             std::abs(vect_overlap(*region, *text)) > std::abs(text->area) / SHARE;
    };
    if (std::ranges::any_of(job.others, lies_below_text)) poly_set_color(*text, POLY_MIXED_COLOR);
  }
}

}  // namespace

void MakePolygons(BlockingJob& page, REGION_LIST& texts) {
  const StandingTexts standing(page, texts);
  POLYGON_JOB job{.texts = texts,
                  .others = page.nontext_regions,
                  .standing = standing.regions,
                  .dpi = page.image.y_resolution(),
                  .skew = page.gradient,
                  .flags = page.flags,
                  .textual_pdf = page.textual_pdf,
                  .one_line_regions = page.one_line_regions};
  const bool has_layers = page.flags & DECOMP_LAYERS;
  if (has_layers && !job.one_line_regions) prepare_layers(job);
  if (!has_layers && !job.one_line_regions) cleanup_small_regions(job.others, job.dpi, job.dpi);
  for (const POLY_REGN* text : texts) job.text_lines += text->lines.size();
  for (POLY_REGN* region : job.others)
    if (has_huge_tree(job, *region)) region_set_flags(*region, POLY_REGN::HUGE_TREE);
  const REGION_SIZES whole = sizes_of(job.others);

  draw_outlines(job, page);
  // After a cancel the page keeps its old text_regions, and none of the joining below takes place.
  if (engine_state().cancelled()) return;

  resolve_box_overlaps(job);
  // Rules widen the pictures first, so that pictures which meet through a rule are merged in the
  // next step.
  if (job.one_line_regions)
    for (POLY_REGN* region : REGION_LIST(job.others))
      if (is_picture(*region) && region->block_state != STATE_YES) absorb_edge_rules(job, *region, *region);
  merge_overlapping_graphics(job);
  if (job.one_line_regions) consolidate_page_graphics(job, page.image, page.tree);
  join_stacked_graphics(job);
  if (!has_layers && !job.one_line_regions) drop_scraps(job, whole);
  add_picture_margins(job);
  // The overlap is measured with the widened pictures, but before the texts get their own margin.
  mark_texts_on_graphics(job);
  for (POLY_REGN* text : texts)
    if (text->text_state != STATE_YES && text->parent) add_margin(*text, text->parent->box);

  for (POLY_REGN* region : job.others) region->lines.delete_all();  // the boxes have served
  page.text_regions = standing.regions;
  page.text_regions.insert(page.text_regions.end(), texts.begin(), texts.end());
}

}  // namespace zenk
