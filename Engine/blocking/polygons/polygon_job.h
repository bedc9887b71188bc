// What the steps work with that give the regions of a page their outlines.
#pragma once

#include <initializer_list>

#include "Engine/blocking/polygons/block_boxes.h"
#include "Engine/blocking/tidy/regions/boxup.h"
#include "host/base/types.h"

namespace zenk {

struct POLYGON_JOB {
  REGION_LIST& texts;           // with lines
  REGION_LIST& others;          // anything else
  const REGION_LIST& standing;  // texts that stay as they are, and take their room
  i32 dpi = 300;
  f64 skew = 0;   // dy / dx
  u32 flags = 0;  // DECOMP_FLAG
  bool textual_pdf = false;
  bool one_line_regions = false;  // made from zones
  i32 text_lines = 0;             // of all texts: each of them may ask a region what lies beside it
  DISSOLVED gone{};               // regions that have ended; the lists of others may still name them
};

// Such a region is measured by its outline alone. On maps even smaller ones are asked too often.
inline bool has_huge_tree(const POLYGON_JOB& job, const POLY_REGN& region) {
  constexpr i32 HUGE_COUNT = 50'000, MOST_LOOKS = 5'000'000;
  const i64 count = count_descendants(region);
  return count > HUGE_COUNT || count * job.text_lines > MOST_LOOKS;
}

// The regions beside this one, below the same node, whose boxes overlap its own.
inline REGION_LIST siblings_of(const POLYGON_JOB& job, const POLY_REGN& region) {
  REGION_LIST siblings;
  for (const REGION_LIST* list : std::initializer_list<const REGION_LIST*>{&job.texts, &job.others, &job.standing})
    for (POLY_REGN* other : *list)
      if (other != &region && region.parent && other->parent == region.parent && other->type != NOISE_REGN &&
          other->box.overlaps(region.box))
        siblings.push_back(other);
  return siblings;
}

// Ends a region that has given away its content: it leaves the tree and the other regions.
inline void end_region(POLYGON_JOB& job, POLY_REGN& region) {
  std::erase(job.others, &region);
  job.gone.push_back(take_out_of_tree(region));
}

}  // namespace zenk
