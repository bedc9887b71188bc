#include "Engine/blocking/blocking.h"

#include <memory>
#include <vector>

#include "Core/ocrclass/records/region.h"
#include "Core/ocrclass/regions/region_tree.h"
#include "Engine/blocking/grid/page_orientation.h"
#include "Engine/blocking/records/text_rows.h"
#include "Engine/blocking/tidy/drawings.h"
#include "Engine/blocking/tidy/heading_splits.h"
#include "Engine/blocking/tidy/region_joins.h"
#include "Engine/blocking/tidy/small_graphics.h"
#include "Engine/blocking/tidy/stray_marks.h"
#include "host/base/log.h"

namespace zenk {

namespace {

// Whether the regions are those that page parse has found, and lie as they stand on the page.
bool joins_regions(const BlockingJob& job) { return !job.textual_pdf && !job.one_line_regions && !job.vertical_pass; }

// Regions that page parse has found, of text that runs across the page. Others keep the outline that they came with.
bool may_change(const POLY_REGN& region) {
  return region.type == TEXT_REGN && region.text_state != STATE_YES && region.text_state != STATE_NO && region.parent &&
         !region_test_flags(region, POLY_REGN::VERTICAL_TEXT | POLY_REGN::FROM_ZONE);
}

bool lies_on_side(BlockingJob& job) {
  std::vector<POLY_REGN*> texts;
  for (POLY_REGN* region : job.text_regions)
    if (region->type == TEXT_REGN && region->lines.empty() && !region->bk_regn) texts.push_back(region);
  const bool answer = auto_orient(texts, job.image.y_size(), job.image.x_resolution(), job.gradient);
  for (POLY_REGN* region : texts) region->bk_regn.reset();
  ZENK_LOG(LOG_BLOCKING, 6, "page_orientation=%s", answer ? "LANDSCAPE" : "PORTRAIT");
  return answer;
}

// Brings the tree and the texts into reading order. The other regions are the same as before.
void sort_texts(BlockingJob& job) {
  std::vector<POLY_REGN*> others;
  job.text_regions.clear();
  region_tree_regroup(job.tree, job.text_regions, others, job.keep_table_text);
}

}  // namespace

void add_blocking_record(LINE_REC&) {}
void add_blocking_record(POLY_REGN&) {}
void bk_line_mark_clumps(LINE_REC&, i32) {}

i32 BlockingPipeline(BlockingJob& job) {
  if (!job.orientation_known && lies_on_side(job)) return 1;
  if (!joins_regions(job)) return 0;
  for (POLY_REGN* region : job.text_regions)
    if (may_change(*region)) region->bk_regn = std::make_unique<RegionRows>(text_rows(*region));
  find_solid_blocks(job);
  bool any_changed = false;
  if (!job.keep_table_text) {
    any_changed = split_headings(job);
    any_changed |= join_text_regions(job);
  }
  any_changed |= remove_stray_marks(job);  // a speck between two columns would pass for what reaches over both
  if (any_changed) sort_texts(job);
  return 0;
}

void PolygonPipeline(BlockingJob& job) {
  if (joins_regions(job)) {
    join_drawings(job);
    cleanup_small_regions(job.nontext_regions, job.image.x_resolution(), job.image.y_resolution());
  }
  for (POLY_REGN* region : job.text_regions) region->bk_regn.reset();
}

}  // namespace zenk
