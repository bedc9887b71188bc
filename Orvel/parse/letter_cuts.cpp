/*
 * Runs the engine's letter-cutting steps over the text blocks in a fixed order: lines_take_clumps
 * comes before any cutting and attach_clumps_to_lines after it, whether or not anything was cut.
 */
#include "Orvel/parse/letter_cuts.h"

#include "Engine/blocking/letter_preparation.h"
#include "Engine/blocking/lines/line_clump_links.h"
#include "Engine/blocking/pitch/cell_slicing.h"
#include "Engine/blocking/pitch/pitch_decision.h"
#include "Engine/blocking/text_lines.h"
#include "host/base/log.h"
#include "host/page/page.h"
#include "thresholds/blocking_thresholds.h"
#include "thresholds/job_thresholds.h"

namespace zenk {

I2COORD size_of_page(const CPage& page) {
  const CImage* const image = page.GetImage(IMAGE_OCR);
  return image ? I2COORD{clamp_i16(image->width), clamp_i16(image->height)} : I2COORD{};
}

void prepare_letters(std::span<POLY_REGN* const> text_blocks, const CPage& page) {
  CImage* const image = page.GetImage(IMAGE_PAGE_PARSE);
  for (POLY_REGN* region : text_blocks) lines_take_clumps(*region);
  if (blocking_run_vectchop && image) {
    vectchop_regions(text_blocks);
    PITCH_SUBSETS subsets;
    // The pitch steps below get only subsets.regions, so the split must come before them, and
    // merge_regions_by_pitch needs the same subsets back before clumps are attached to the lines.
    split_regions_by_pitch(text_blocks, subsets, orvelcore_fpmultifix != 0);
    detect_fixed_pitch(subsets.regions, image->x_res);
    ZENK_LOG(LOG_JOB, 6, "Done detect_fixed_pitch");
    eggslice_dot_matrix_regions(subsets.regions);
    count_pitch_stats(subsets.regions);
    merge_regions_by_pitch(subsets);
  }
  attach_clumps_to_lines(text_blocks);
  if (image) show_text_lines("Letters", PIXELS(*image), text_blocks);
}

}  // namespace zenk
