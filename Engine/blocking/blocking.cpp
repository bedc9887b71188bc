/*
 * Sorts the regions of one job in two calls: BlockingPipeline() settles whether the page lies on
 * its side and parts solid blocks, PolygonPipeline() tidies small non-text regions, and neither
 * tidies one-line regions.
 */
#include "Engine/blocking/blocking.h"

#include <vector>

#include "Core/ocrclass/records/region.h"
#include "Engine/blocking/grid/page_orientation.h"
#include "Engine/blocking/tidy/drawings.h"
#include "Engine/blocking/tidy/small_graphics.h"
#include "host/base/log.h"

namespace zenk {

namespace {

// Whether the regions are those that page parse has found, and lie as they stand on the page.
bool has_found_regions(const BlockingJob& job) { return !job.one_line_regions; }

bool lies_on_side(BlockingJob& job) {
  std::vector<POLY_REGN*> texts;
  for (POLY_REGN* region : job.text_regions)
    if (region->type == TEXT_REGN && region->lines.empty() && !region->bk_regn) texts.push_back(region);
  const bool answer = auto_orient(texts, job.image.y_size(), job.image.x_resolution(), job.gradient);
  // Only regions without a bk_regn were picked, so this drops nothing that stood there before the
  // orientation was asked for.
  for (POLY_REGN* region : texts) region->bk_regn.reset();
  ZENK_LOG(LOG_BLOCKING, 6, "page_orientation=%s", answer ? "LANDSCAPE" : "PORTRAIT");
  return answer;
}

}  // namespace

i32 BlockingPipeline(BlockingJob& job) {
  // A page to be turned leaves here, before solid blocks are looked for.
  if (!job.orientation_known && lies_on_side(job)) return 1;
  if (has_found_regions(job)) find_solid_blocks(job.text_regions, job.nontext_regions, job.image.x_resolution());
  return 0;
}

void PolygonPipeline(BlockingJob& job) {
  if (has_found_regions(job))
    cleanup_small_regions(job.nontext_regions, job.image.x_resolution(), job.image.y_resolution());
}

}  // namespace zenk
