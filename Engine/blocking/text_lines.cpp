#include "Engine/blocking/text_lines.h"

#include <algorithm>
#include <vector>

#include "Core/ocrclass/records/engine_state.h"
#include "Engine/blocking/lines/line_clump_links.h"
#include "Engine/blocking/lines/line_fit.h"
#include "Engine/blocking/lines/make_lines.h"
#include "Engine/pparse/records/parse_views.h"
#include "host/base/threshold.h"

namespace zenk {

namespace {

using REGIONS = std::vector<POLY_REGN*>;

// Puts the levels of each letter on the straight lines along the letters' bottoms and tops.
void set_straight_levels(LINE_REC& record, const BK_REGN& text) {
  BK_LINE& line = blocking_of(record);
  if (line.text_sizes.empty()) {
    constexpr f64 CAP_TO_X = 1.35, DESCENDER_TO_X = 0.4;
    auto* size = new XheightRecord;
    size->x_mean = std::max(1.0, line.median_height);
    size->cap_mean = CAP_TO_X * size->x_mean;
    size->desc_mean = DESCENDER_TO_X * size->x_mean;
    size->x_count = size->cap_count = size->desc_count = std::max(1, line.clump_count);
    line.text_sizes.append_at_end(size);
  }
  const LETTER_HEIGHTS heights = text_size_of(line, text);
  record.size = static_cast<f32>(heights.x);
  record.box = {};
  for (CLUMP* clump : line.clumps) {
    record.box |= clump->box;
    const f64 baseline = line.bottom_at((clump->box.x0 + clump->box.x1) * 0.5) + 0.5;
    clump_set_ranges(*clump, static_cast<i32>(baseline), static_cast<i32>(baseline - heights.x),
                     static_cast<i32>(baseline - heights.cap), static_cast<i32>(baseline + heights.descender));
  }
  record.extent = {record.box.x0, record.box.x0, record.box.x1, record.box.x1};
  base_curve_set_single(record.base_curve, line.right, line.slope * line.right, line.bottom_offset);
}

void finish_lines(const REGIONS& regions) {
  for (POLY_REGN* region : regions) {
    for (LINE_REC* line : region->lines) set_straight_levels(*line, *blocking_of(*region));
    region_takes_clumps(*region);
  }
}

// --- View ---

// Letters in a frame whose colour changes from line to line, red where no line has taken them; baselines green, x-lines
// blue.
void show_lines(ParseView& view, const POLY_REGN& region) {
  constexpr ViewColour FRAMES[] = {ViewColour::orange, ViewColour::violet, ViewColour::cyan};
  const auto draw_level = [&view](const CLUMP& from, const CLUMP& to, i16 CLUMP::*level, ViewColour colour) {
    view.line({from.box.x0, from.*level}, {to.box.x1, to.*level}, colour);
  };
  for (const CLUMP* clump : region.clumps_c) view.rectangle(clump->box, ViewColour::red);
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

void make_text_lines(BlockingJob& job) {
  REGIONS across;
  for (POLY_REGN* region : job.text_regions)
    if (region->type == TEXT_REGN && !region_test_flags(*region, POLY_REGN::VERTICAL_TEXT)) across.push_back(region);
  if (engine_state().cancelled()) return;
  job.gradient = static_cast<f32>(MakeLines(across));
  finish_lines(across);

  const ParseViews views(zenk_show_page ? &job.image : nullptr);
  if (ParseView* view = zenk_show_page ? show_parse_image_window("Lines") : nullptr)
    for (const POLY_REGN* region : across) show_lines(*view, *region);
}

}  // namespace zenk
