#include "Engine/blocking/text_lines.h"

#include <algorithm>
#include <memory>
#include <optional>
#include <unordered_set>
#include <vector>

#include "Core/ocrclass/records/engine_state.h"
#include "Core/ocrclass/records/region.h"
#include "Core/ocrclass/records/zone_part.h"
#include "Core/ocrclass/regions/region_tree.h"
#include "Core/ocrclass/regions/turned_text.h"
#include "Engine/blocking/baselines/baseline_fit.h"
#include "Engine/blocking/baselines/sublines.h"
#include "Engine/blocking/baselines/xheights.h"
#include "Engine/blocking/grid/grid_line_finder.h"
#include "Engine/blocking/grid/make_lines.h"
#include "Engine/blocking/grid/page_orientation.h"
#include "Engine/blocking/lines/line_clump_links.h"
#include "Engine/blocking/lines/line_fit.h"
#include "Engine/blocking/lines/line_repair.h"
#include "Engine/blocking/lines/upright_text.h"
#include "Engine/blocking/noise/edge_noise.h"
#include "Engine/blocking/noise/frame_corners.h"
#include "Engine/blocking/noise/line_noise.h"
#include "Engine/blocking/noise/lone_marks.h"
#include "Engine/blocking/noise/margin_notes.h"
#include "Engine/blocking/noise/row_marks.h"
#include "Engine/blocking/noise/underline_restore.h"
#include "Engine/blocking/noise/underlines.h"
#include "Engine/blocking/pitch/cell_slicing.h"
#include "Engine/blocking/pitch/pitch_decision.h"
#include "Engine/blocking/polygons/make_polygons.h"
#include "Engine/blocking/records/blocking_check.h"
#include "Engine/blocking/region_tidying.h"
#include "Engine/blocking/tidy/size_split.h"
#include "Engine/blocking/tidy/small_graphics.h"
#include "Engine/pparse/records/decomp_flags.h"
#include "Engine/pparse/records/parse_views.h"
#include "host/base/threshold.h"
#include "thresholds/blocking_thresholds.h"

namespace zenk {

namespace {

using REGIONS = std::vector<POLY_REGN*>;

void find_columns(const BlockingJob& job, const REGIONS& regions) {
  const ParseViews views(zenk_show_page ? &job.image : nullptr);
  GRID_RESULT_LISTS found;
  GridLineFinder(regions, found, job.image.x_resolution(), zenk_show_page ? show_parse_image_window("Grid") : nullptr);
}

// The dots of a matrix printer are put together to letters before anything is measured.
void find_dot_matrix_letters(const BlockingJob& job, const REGIONS& regions) {
  constexpr bool DOT_MATRIX_ONLY = true;
  detect_dot_matrix(regions, job.image.x_resolution());
  detect_fixed_pitch(regions, job.image.x_resolution(), DOT_MATRIX_ONLY);
  eggslice_regions(regions, job.reader);
}

// Whether regions may be parted and joined. Those that stand for zones stay as they came.
bool may_change_regions(const BlockingJob& job) { return regntidy_runs && !job.one_line_regions; }

// Parts the regions that are free to change; the others.
REGIONS take_fixed_regions(REGIONS& regions) {
  const auto fixed = std::ranges::stable_partition(regions, [](const POLY_REGN* region) {
    return region->text_state == STATE_UNDECIDED && region->parent && !region->lines.empty() &&
           !region_test_flags(*region, POLY_REGN::FROM_ZONE);
  });
  REGIONS others(fixed.begin(), fixed.end());
  regions.erase(fixed.begin(), fixed.end());
  return others;
}

void split_sizes(BlockingJob& job, REGIONS& regions) {
  if (!may_change_regions(job)) return;
  const REGIONS others = take_fixed_regions(regions);
  const REGION_LIST added = size_split_stage(regions, job.image.x_resolution(), job.textual_pdf);
  job.text_regions.insert(job.text_regions.end(), added.begin(), added.end());
  regions.insert(regions.end(), others.begin(), others.end());
}

void tidy_regions(BlockingJob& job, REGIONS& regions, TEXT_SIZES& page_sizes) {
  if (!may_change_regions(job)) return;
  REGIONS others = take_fixed_regions(regions);
  RegnTidy(job, regions, page_sizes);
  make_sublines(job, regions, page_sizes);
  regions.insert(regions.begin(), others.begin(), others.end());
}

// The outlines that the regions keep. Those that a host has drawn stay as they are.
void draw_outlines(BlockingJob& job, REGIONS& regions) {
  REGION_LIST texts;
  std::erase_if(regions, [&texts](POLY_REGN* region) {
    const bool has_lines = region->parent && !region->lines.empty();
    if (has_lines) texts.push_back(region);
    return has_lines;
  });
  MakePolygons(job, texts);
  regions.insert(regions.end(), texts.begin(), texts.end());
}

// The order of reading goes by the sizes of letters, which their regions have again.
void sort_regions(BlockingJob& job) {
  job.text_regions.clear();
  job.nontext_regions.clear();
  region_tree_regroup(job.tree, job.text_regions, job.nontext_regions, job.keep_table_text);
}

void measure_lines(const REGIONS& regions) {
  for (POLY_REGN* region : regions)
    for (LINE_REC* line : region->lines) {
      line->box = {};
      for (const CLUMP* clump : blocking_of(*line).clumps) line->box |= clump->box;
      line->extent = {line->box.x0, line->box.x0, line->box.x1, line->box.x1};
    }
}

// Regions that a step takes out of its list leave the job's, too. They may have ended.
template <class STEP>
void run_and_forget_removed(BlockingJob& job, REGIONS& regions, STEP step) {
  std::unordered_set<const POLY_REGN*> gone(regions.begin(), regions.end());
  step();
  for (const POLY_REGN* region : regions) gone.erase(region);
  std::erase_if(job.text_regions, [&gone](const POLY_REGN* region) { return gone.contains(region); });
}

// What no step could tell before the lines were there: strips, edges of the scan, specks in the corners of frames.
void clean_up_regions(BlockingJob& job, REGIONS& regions) {
  const RESOLUTION dpi{job.image.x_resolution(), job.image.y_resolution()};
  if (!(job.flags & DECOMP_LAYERS))
    region_clean_step(regions, job.nontext_regions, dpi.x, dpi.y,
                      {.legal_pleading = job.legal_pleading != 0, .is_lenient = (job.flags & DECOMP_LENIENT) != 0});
  if (job.one_line_regions) absorb_small_graphics(regions, job.nontext_regions, dpi.x, dpi.y);
  if (!(job.flags & DECOMP_LENIENT)) remove_lone_marks(regions);
  EdgeNoise(job.image, regions, job.nontext_regions);
  clean_box_corners(dpi, job.tree, regions, job.nontext_regions);
}

// --- Vertical text ---

// What runs down the page stands in another order than what runs up, so each is a pass of its own.
void make_lines_upright(const BlockingJob& job, const REGIONS& regions) {
  const UprightText upright(regions, {clamp_i16(job.image.x_size()), clamp_i16(job.image.y_size())});
  const REGIONS& texts = upright.regions();
  if (texts.empty()) return;
  if (!job.textual_pdf) repair_complex_clump_boxes(texts);
  setup_blocking_regions(texts, job.textual_pdf);
  GRID_RESULT_LISTS columns;
  GridLineFinder(texts, columns, job.image.x_resolution(), nullptr);
  MakeLines(texts, job.image.x_resolution());
  TEXT_SIZES sizes;
  make_sublines(job, texts, sizes);
  repair_zero_xheights(texts, sizes);
  restore_underlines(job, texts);  // dots and accents that have waited beside their lines
  if (line_repair(texts, fit_changed_line) > 0) apply_line_positions(texts);
  measure_lines(texts);
  for (POLY_REGN* region : texts) region_takes_clumps(*region);
}

void make_vertical_lines(const BlockingJob& job) {
  REGIONS upwards, downwards;
  for (POLY_REGN* region : job.text_regions) {
    if (region->type != TEXT_REGN || !region_test_flags(*region, POLY_REGN::VERTICAL_TEXT)) continue;
    const VERTICAL_DIRECTION direction = vertical_text_direction(*region);
    region_set_flags(*region, POLY_REGN::RUNS_UP, direction == VERTICAL_DIRECTION::UP);
    if (direction != VERTICAL_DIRECTION::STACKED)
      (direction == VERTICAL_DIRECTION::UP ? upwards : downwards).push_back(region);
  }
  make_lines_upright(job, upwards);
  make_lines_upright(job, downwards);
}

// --- View ---

void show_lines(ParseView& view, const POLY_REGN& region) {
  constexpr ViewColour FRAMES[] = {ViewColour::orange, ViewColour::violet, ViewColour::cyan};
  const auto draw_level = [&view](const CLUMP& from, const CLUMP& to, i16 CLUMP::*level, ViewColour colour) {
    if (from.*level == NOT_SET || to.*level == NOT_SET) return;
    if (clump_test_flags(to, CLUMP::VERTICAL))
      view.line({from.*level, from.box.y0}, {to.*level, to.box.y1}, colour);
    else
      view.line({from.box.x0, from.*level}, {to.box.x1, to.*level}, colour);
  };
  for (const CLUMP* clump : region.reference_clumps) view.rectangle(clump->box, ViewColour::red);
  std::size_t number = 0;
  const BK_LINE* line = nullptr;
  const CLUMP* before = nullptr;
  for (const CLUMP* clump : region.clumps) {
    const bool goes_on = clump->line_link == line;
    if (!goes_on) ++number;
    line = clump->line_link;
    view.rectangle(clump->box, line ? FRAMES[number % std::size(FRAMES)] : ViewColour::red);
    if (line) {
      draw_level(goes_on ? *before : *clump, *clump, &CLUMP::baseline, ViewColour::green);
      draw_level(goes_on ? *before : *clump, *clump, &CLUMP::x_line, ViewColour::blue);
    }
    before = clump;
  }
}

}  // namespace

namespace {

// What the steps of one page work on.
struct LINE_MAKING {
  BlockingJob& job;
  REGIONS across;  // text whose lines run across the page
  std::optional<RowMarks> marks = std::nullopt;
  TEXT_SIZES page_sizes = {};

  bool is_drawn() const { return job.textual_pdf; }  // and clean
  bool may_have_dirt() const { return !job.textual_pdf && !(job.flags & DECOMP_LENIENT); }
};

void set_up(LINE_MAKING& page) {
  if (!page.is_drawn()) repair_complex_clump_boxes(page.across);
  setup_blocking_regions(page.across, page.is_drawn());
}
void frame_corners(LINE_MAKING& page) {
  if (!page.is_drawn()) remove_frame_corners(page.across);
}
void row_marks(LINE_MAKING& page) {
  if (may_change_regions(page.job))
    run_and_forget_removed(page.job, page.across, [&] { page.marks.emplace(page.job, page.across); });
}
// A rule may be ink of a line, too, which is cut from here on.
void rule_colours(LINE_MAKING& page) {
  for (POLY_BASE* top : page.job.tree)
    poly_tree_visit(*top, [](POLY_BASE& node) {
      if (POLY_REGN* region = as_region(&node))
        for (ZONE_PART* rule : region->rule_parts) zone_part_forget_outlines(*rule);
    });
}
void columns(LINE_MAKING& page) { find_columns(page.job, page.across); }
void lines(LINE_MAKING& page) {
  page.job.gradient = static_cast<f32>(MakeLines(page.across, page.job.image.x_resolution()));
}
void sizes(LINE_MAKING& page) { split_sizes(page.job, page.across); }
void underlines(LINE_MAKING& page) { remove_underlines(page.job, page.across); }
void dot_matrix(LINE_MAKING& page) { find_dot_matrix_letters(page.job, page.across); }
void sublines(LINE_MAKING& page) { make_sublines(page.job, page.across, page.page_sizes); }
void line_noise(LINE_MAKING& page) {
  if (page.may_have_dirt()) run_and_forget_removed(page.job, page.across, [&] { RemoveNoise(page.across); });
}
void tidying(LINE_MAKING& page) { tidy_regions(page.job, page.across, page.page_sizes); }
void missing_sizes(LINE_MAKING& page) { repair_zero_xheights(page.across, page.page_sizes); }
void underline_restore(LINE_MAKING& page) { restore_underlines(page.job, page.across); }
void repair(LINE_MAKING& page) {
  if (line_repair(page.across, fit_changed_line) > 0) apply_line_positions(page.across);
}
void margin_notes(LINE_MAKING& page) {
  if (page.may_have_dirt()) remove_margin_notes(page.across);
}
void marks_back(LINE_MAKING& page) {
  if (page.marks) page.marks->return_to_lines(page.across);
}
void outlines(LINE_MAKING& page) { draw_outlines(page.job, page.across); }
void clean_up(LINE_MAKING& page) {
  measure_lines(page.across);
  if (!page.is_drawn()) run_and_forget_removed(page.job, page.across, [&] { clean_up_regions(page.job, page.across); });
}
void clumps_back(LINE_MAKING& page) {
  for (POLY_REGN* region : page.across) region_takes_clumps(*region);
}
void reading_order(LINE_MAKING& page) { sort_regions(page.job); }
// A host that asks for such text gets more: a turned page for each direction, which goes through all of these steps.
void vertical_lines(LINE_MAKING& page) {
  if (!(page.job.flags & DECOMP_VERTICAL)) make_vertical_lines(page.job);
}

constexpr i32 NOT_TOLD = -1;

// What each step reads and writes, and how far blocking is with it. It may end behind each.
constexpr struct {
  const char* name;
  void (*run)(LINE_MAKING&);
  i32 percent = NOT_TOLD;  // done with it
} LINE_STEPS[] = {
    {"setup", set_up},                         // regions -> their records of blocking
    {"frame corners", frame_corners},          // regions' clumps -> those that are no corners of frames
    {"row marks", row_marks},                  // regions' clumps -> those without ditto marks and lone colons
    {"rule colours", rule_colours},            // rules with their outlines -> rules with a colour
    {"columns", columns},                      // regions' clumps -> those without heaps, leaders and bars
    {"Make Lines", lines, 25},                 // regions' clumps -> lines with their clumps; the page's skew
    {"size split", sizes},                     // regions, lines -> regions of lines of about one height
    {"underlines", underlines},                // lines, clumps -> lines without underlines, which wait beside them
    {"dot matrix", dot_matrix},                // clumps of dots -> whole letters
    {"sublines", sublines, 50},                // lines -> baselines, text sizes
    {"line noise", line_noise},                // baselines, sizes -> lines without dirt
    {"region tidying", tidying, 75},           // regions, lines -> regions as a reader sees them: region_tidying
    {"missing sizes", missing_sizes},          // text sizes -> those that are missing
    {"underline restore", underline_restore},  // what waited beside the lines -> clumps again
    {"line repair", repair},                   // lines -> those that lost or won clumps are fitted anew
    {"margin notes", margin_notes},            // lines -> lines without what a pen has put before them
    {"row marks back", marks_back, 85},        // the marks that waited -> clumps of the lines that they stand in
    {"outlines", outlines, 95},                // regions, lines -> the regions' outlines: make_polygons
    {"region clean-up", clean_up},             // lines' boxes, regions -> regions that are text
    {"clumps to regions", clumps_back},        // lines' clumps -> the regions' clumps, line by line
    {"reading order", reading_order},          // the tree -> lists of text and other regions, as they are read
    {"vertical lines", vertical_lines},        // text that runs up or down -> its lines, in the same way
};

}  // namespace

void make_text_lines(BlockingJob& job) {
  const auto is_stopped_at = [&job](i32 percent) {
    if (job.progress && percent != NOT_TOLD) job.progress(percent);
    return engine_state().cancelled();
  };
  LINE_MAKING page{job, {}};
  for (POLY_REGN* region : job.text_regions)
    if (region->type == TEXT_REGN && !region_test_flags(*region, POLY_REGN::VERTICAL_TEXT))
      page.across.push_back(region);
  if (is_stopped_at(0)) return;
  for (const auto& [name, run, percent] : LINE_STEPS) {
    run(page);
    check_blocking(job.tree, page.across, name);
    if (is_stopped_at(percent)) return;
  }
  show_text_lines("Lines", job.image, job.text_regions);
}

void show_text_lines(const char* title, const PIXELS& image, std::span<POLY_REGN* const> regions) {
  if (!zenk_show_page) return;
  const ParseViews views(&image);
  if (ParseView* view = show_parse_image_window(title))
    for (const POLY_REGN* region : regions) show_lines(*view, *region);
}

}  // namespace zenk
