#include "Engine/pparse/region_stages.h"

#include "Core/ocrclass/regions/tree_check.h"
#include "Engine/pparse/clumps/clump_classify.h"
#include "Engine/pparse/maps/blots.h"
#include "Engine/pparse/maps/clump_kinds.h"
#include "Engine/pparse/maps/doubtful_areas.h"
#include "Engine/pparse/maps/line_part_clumps.h"
#include "Engine/pparse/maps/map_cleaning.h"
#include "Engine/pparse/maps/signature_regions.h"
#include "Engine/pparse/maps/text_spreading.h"
#include "Engine/pparse/neighbours/dot_screens.h"
#include "Engine/pparse/neighbours/neighbour_search.h"
#include "Engine/pparse/records/parse_views.h"
#include "Engine/pparse/regions/line_judging.h"
#include "Engine/pparse/regions/nontext_regions.h"
#include "Engine/pparse/regions/text_regions.h"
#include "Engine/pparse/text_lines/block_map.h"
#include "thresholds/page_parse_thresholds.h"

namespace zenk {

namespace {

// Tables, their cells and drawings know by themselves what they hold.
bool takes_enclosing_map(const StageContext& stage) {
  const u32 type = stage.region.type;
  return stage.job.enclosing_map && type != CONT_TABLE_REGN && type != CONT_GR_REGN && type != CELL_REGN;
}

void merge_enclosing_map(StageContext& stage) {
  CellMap page = copy_page_map_into_region(stage.region, *stage.job.enclosing_map);
  merge_page_map(stage.maps.cells, page);
}

void classify(StageContext& stage) { classify_clumps(stage.region.clumps, stage.job.reader); }

void search(StageContext& stage) {
  search_neighbourhood(stage.region, stage.y_res(), {.flags = stage.job.flags, .force_vertical = stage.job.tree_ready});
  // Levels from 1 to 8 are for pages, above that also for callers who want nothing but clumps.
  const i32 level = pparse_display_clumps;
  if (level > 8 || (level > 0 && !stage.job.clump_callback)) show_clumps_window("clumps", stage.region.clumps);
}

void make_maps(StageContext& stage) {
  compute_maps(stage);
  if (stage.job.flags & DECOMP_ZONE_MARKS && takes_enclosing_map(stage))
    project_enclosing_map(stage.maps.cells, copy_page_map_into_region(stage.region, *stage.job.enclosing_map));
}

void extrapolate(StageContext& stage) {
  if (!stage.job.textual_pdf) extrapolate_separators(stage.maps.cells);
}

void clean_maps(StageContext& stage) {
  const ParseJob& job = stage.job;
  if (!job.textual_pdf) {
    recheck_small_noise_clumps(stage);
    demote_isolated_text(stage);
    if (job.find_signatures) signature_regions(stage);
    resolve_maybes(stage);
    if (job.cancelled()) return;
  }
  if (job.flags & DECOMP_EAST_ASIAN && !job.tree_ready) {
    stage.blocks = CellMap(stage.region.box);
    compute_block_map(stage.region.clumps, {.dpi = stage.x_res(), .map = &stage.blocks});
  }
  if (job.flags & DECOMP_LAYERS && takes_enclosing_map(stage)) merge_enclosing_map(stage);
  apply_map_cleanup(stage.maps.cells);
  if (!job.textual_pdf && !job.vertical_text()) take_blots_into_lines(stage);
  if (!job.textual_pdf) settle_doubtful_areas(stage);
}

void settle_columns(StageContext& stage) {
  if (!stage.blocks.empty()) apply_block_map(stage.maps.cells, stage.blocks);
  if (stage.job.textual_pdf) pdf_settle_clumps(stage);
}

void find_text(StageContext& stage) {
  mark_line_part_clumps(stage.region, stage.job.image.get_cpage());
  Decolumn_text_regions(stage);
}

void find_nontext(StageContext& stage) {
  const ParseJob& job = stage.job;
  if (job.textual_pdf) {
    judge_region_lines_pdf(stage);
    retype_pdf_tables(stage);
  } else {
    judge_region_lines(stage);
  }
  if (!(job.flags & DECOMP_LAYERS) && takes_enclosing_map(stage)) merge_enclosing_map(stage);
  bridge_nontext_gaps(stage.maps.cells);
  if (job.noise_map && job.noise_scale > 0) noise_map_to_cells(stage.maps.cells, *job.noise_map, job.noise_scale);
  noise_map_to_cells(stage.maps.cells, job.screens, CELL_SIZE, DOTS_HERE);
  find_nontext_regions(stage);
}

// What each stage reads and writes: the region's clumps, its cell map, and what stands below it. A stage relies on the
// bits that the ones before it wrote.
constexpr struct {
  const char* name;
  void (*run)(StageContext&);
} STAGES[] = {
    {"Classify Clumps", classify},  // clumps -> their letters' candidates
    {"Search N'Hood", search},      // clumps -> their bands, directions, line scores; broken ones are merged
    {"Compute Maps", make_maps},    // clumps, rule lines -> clump kinds; cells TEXT, MAYBE, NOISE, GRAPHIC, SEPARATOR
    {"Extrapolate Seps", extrapolate},  // cells SEPARATOR -> longer ones
    {"Clean Maps", clean_maps},         // cells, clumps -> one kind for each cell; signature regions
    {"Spread Text", spread_text},       // cells TEXT, levels -> SPREAD between words and lines
    {"Columns...", settle_columns},     // block map -> cells SPREAD without the gaps between blocks
    {"Find Text", find_text},           // cells SPREAD -> text regions, which take their clumps; column cuts
    {"Find NonText", find_nontext},     // what is left -> picture and drawing regions; kinds of rule lines
};
constexpr auto LAST_FOR_CLUMPS = search;

// The next region is parsed even when the caller has had enough of this one.
void report_clump_boxes(const DLIST<CLUMP>& clumps, CLUMP_CALLBACK callback, void* context) {
  for (const CLUMP* clump : clumps) {
    const I2BOX& box = clump->box;
    const i32 vertical = clump_test_flags(*clump, CLUMP::VERTICAL);
    if (callback(box.x0, box.y0, box.x1, box.y1, 0, 0, vertical, context) == 0) return;
  }
}

// One picture of the page for each stage: its clumps at first, then the cells.
void show_stage(const StageContext& stage, const char* name, void (*run)(StageContext&)) {
  if (run == classify) return;
  if (run == search) return show_line_scores(name, stage.region.clumps);
  show_map_cells(name, stage.maps.cells);
  if (run == clean_maps) show_clump_kinds(name, stage.region.clumps);
}

}  // namespace

void parse_region_stages(ParseJob& job, POLY_REGN& region) {
  if (region.clumps.empty()) return;
  StageContext stage(job, region);
  for (const auto& [name, run] : STAGES) {
    run(stage);
    check_region(region, name);
    if (job.cancelled()) return;
    if (zenk_show_page) show_stage(stage, name, run);
    if (job.clump_callback && run == LAST_FOR_CLUMPS)
      return report_clump_boxes(region.clumps, job.clump_callback, job.callback_context);
  }
}

void apply_block_map(CellMap& map, const CellMap& blocks) {
  for (i32 y = 0; y < map.height(); ++y)
    for (i32 x = 0; x < map.width(); ++x) {
      u8& cell = map.row(y)[x];
      const u8 directions = blocks.at(x, y);
      if (directions && !(cell & (CELL_TEXT | directions)))
        cell = static_cast<u8>(cell & ~(CELL_SPREAD | CELL_HTEXT | CELL_VTEXT));
    }
}

void project_enclosing_map(CellMap& map, const CellMap& page) {
  const i32 left = map.origin().x / CELL_SIZE, top = map.origin().y / CELL_SIZE;
  for (i32 y = 0; y < map.height(); ++y)
    for (i32 x = 0; x < map.width(); ++x) {
      if (!(page.at(left + x, top + y) & CELL_NOISE)) continue;
      u8& cell = map.row(y)[x];
      cell = static_cast<u8>((cell & ~(CELL_TEXT | CELL_SPREAD | CELL_HTEXT)) | CELL_GRAPHIC);
    }
}

void noise_map_to_cells(CellMap& map, const CImage& noise_map, i32 noise_scale, u8 least) {
  if (noise_map.empty() || noise_map.bpp != 8) return;
  for (i32 y = 0; y < map.height(); ++y) {
    const i32 noise_y = (map.origin().y + y * CELL_SIZE) / noise_scale;
    if (noise_y < 0 || noise_y >= noise_map.height) continue;
    for (i32 x = 0; x < map.width(); ++x) {
      const i32 noise_x = (map.origin().x + x * CELL_SIZE) / noise_scale;
      if (noise_x < 0 || noise_x >= noise_map.width) continue;
      if (map.row(y)[x] & CELL_VTEXT && noise_map.row(noise_y)[noise_x] >= least) map.row(y)[x] |= CELL_NOISE;
    }
  }
}

}  // namespace zenk
