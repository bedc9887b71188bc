/*
 * Guards and times one page parse. Images that are empty, too deep or too large are refused before
 * the job is touched; otherwise the results are reset, an empty tree gets one region covering the
 * image, and decomp_image runs under the job's time limit. The engine's error state then decides
 * the return code, and on an error both region lists are emptied.
 */
#include "Engine/pparse/parse_entry.h"

#include "Core/ocrclass/outlines/image_outlines.h"
#include "Engine/pparse/page_image_parse.h"
#include "Engine/pparse/records/parse_views.h"
#include "Engine/pparse/records/time_limit.h"
#include "host/base/log.h"
#include "host/base/threshold.h"
#include "host/page/page.h"

namespace zenk {

namespace {

// Page flag of pages whose noise map tells nothing.

}  // namespace

RECERR text_decomp_image(ParseJob& job) {
  if (job.image.empty() || job.image.bits_per_pixel() > 8) return ERR_NO_IMAGE;
  if (job.image.x_size() > MAX_IMAGE_SIDE || job.image.y_size() > MAX_IMAGE_SIDE) return ERR_IMAGE_SIZE;
  job.text_regions.clear();
  job.nontext_regions.clear();
  job.speckled = false;
  const CPage* page = job.image.get_cpage();
  if (page && page->GetPageFlag(PAGE_AS_PREPARED)) job.noise_map = nullptr;
  if (job.tree.empty()) region_from_box(job.image.x_size(), job.image.y_size(), job.tree);

  const ParseViews views(job.clump_callback ? nullptr : &job.image);
  if (zenk_show_page && job.enclosing_map) show_map_cells("Enclosing map", *job.enclosing_map);
  const u32 start = RecGetTime();
  {
    // The inner block ends the limit's life as soon as the parse returns, before the logging.
    const TimeLimit limit(job.time_out);
    decomp_image(job);
  }
  if (job.time_out.count() > 0) {
    const int elapsed = static_cast<int>(RecGetTime() - start), limit = static_cast<int>(job.time_out.count());
    global_log.set_mode(1);
    // With 1030 ms spent and a limit of 1000 this logs 1030-1000=30ms.
    global_log.logger("Returned after %d-%d=%dms", elapsed, limit, elapsed - limit);
    global_log.log_action(0, 0, nullptr, __LINE__);
  }
  const RECERR code = engine_state().error_code();
  if (code != ERR_OK) {
    job.text_regions.clear();
    job.nontext_regions.clear();
  }
  return code;
}

}  // namespace zenk
