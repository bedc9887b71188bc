// Pictures and boxes whose outlines stand in each other's way: they are put together, or drawn in.
#pragma once

#include "Core/ocrclass/records/outline_node.h"
#include "Engine/blocking/polygons/polygon_job.h"
#include "host/image/image.h"

namespace zenk {

// Boxes hold what lies below them, and do not overlap each other.
void resolve_box_overlaps(POLYGON_JOB& job);
void merge_region_into(POLYGON_JOB& job, POLY_REGN& kept, POLY_REGN& merged);

void merge_overlapping_graphics(POLYGON_JOB& job);
// Slices of a picture that lie closely below each other.
void join_stacked_graphics(POLYGON_JOB& job);

// For regions made from zones: pictures that overlap much become one, and one for the whole page when they cover most
// of it.
void consolidate_page_graphics(POLYGON_JOB& job, const PIXELS& image, POLY_LIST& tree);
constexpr bool boxes_overlap_enough(const I2BOX& a, const I2BOX& b) {
  constexpr i32 SHARE = 45;
  const i32 across = a.h_overlap(b), along = a.v_overlap(b);
  return across > 0 && along > 0 && across * along > b.width() * b.height() / SHARE;
}

// Rules right beside a graphic are a part of it, and those in it are none any more. The rules are those of `region`.
void absorb_edge_rules(POLYGON_JOB& job, POLY_REGN& graphic, POLY_REGN& region);
bool area_is_free(const POLYGON_JOB& job, const POLY_REGN& graphic, const I2BOX& box);
void grow_polygon_by_box(POLY_REGN& graphic, const I2BOX& box);

}  // namespace zenk
