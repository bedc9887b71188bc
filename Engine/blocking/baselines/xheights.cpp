/*
 * Finds the first text sizes of lines, regions and the page, and sets the letters' levels by them.
 * Gaps, heights and depths are counted into histograms on all three levels at once, and each line
 * and region starts its list with one measured size. These sizes are passed upwards, tidied and
 * completed from their surroundings, then passed upwards again. Applying the levels comes last and
 * marks a region as done, after which the passes over open regions skip it. A separate repair
 * replaces x-heights of 0.
 */
#include "Engine/blocking/baselines/xheights.h"

#include <algorithm>
#include <memory>

#include "Core/ocrclass/records/engine_state.h"
#include "Engine/blocking/baselines/letter_levels.h"
#include "Engine/blocking/baselines/short_line_sizes.h"
#include "Engine/blocking/baselines/small_capitals.h"
#include "Engine/blocking/baselines/subline_groups.h"
#include "Engine/blocking/baselines/xheight_fill.h"
#include "Engine/blocking/baselines/xheight_measure.h"
#include "host/base/statistics.h"

namespace zenk {
namespace {

constexpr f64 WIDEST_KERN = 0.5;  // a gap within a word, in letter heights
constexpr f64 SMALLEST_X = 0.5;   // in median heights of its line
constexpr i32 DESCENDER_WEIGHT = 4;

bool is_done(const POLY_REGN& region) { return bk_regn_test_flag(*blocking_of(region), BK_REGN::SUBLINES_DONE); }

// Evaluates the flag as each region comes up, so `use` may mark its own region as done.
template <class Use>
void for_each_open_region(std::span<POLY_REGN* const> regions, Use use) {
  for (POLY_REGN* region : regions)
    if (!is_done(*region)) use(*region, *blocking_of(*region));
}

// --- Measuring ---

// Histograms of the page, of the region and the line at work.
struct LEVELS {
  HEIGHT_HISTOGRAMS page, region, line;

  template <class Add>
  void add(Add add_to) {
    for (HEIGHT_HISTOGRAMS* histograms : {&page, &region, &line}) add_to(*histograms);
  }
};

void add_gap(const LineGapRecord& letter, const LineGapRecord& next, const DLIST<CLUMP>& clumps, f32 widest,
             LEVELS& levels) {
  // If a clump without a base box lies between the two, the space is no gap between neighbours and
  // is not counted.
  const bool neighbours = next.clump == letter.clump || next.clump == clumps.get_next(letter.clump);
  const bool in_row = clump_test_flags(*letter.clump, CLUMP::ROW_RUN) || clump_test_flags(*next.clump, CLUMP::ROW_RUN);
  // Touching and overlapping letters count as a gap of 1.
  const i32 gap = std::max(1, next.box.x0 - letter.box.x1);
  // With a median size of 30 the limit is 15, so a gap of 14 counts and one of 15 does not.
  if (neighbours && !in_row && static_cast<f32>(gap) < widest)
    levels.add([gap](HEIGHT_HISTOGRAMS& histograms) { histograms.gaps.add(gap); });
}

void add_heights(const LineGapRecord& letter, i32 min_size, LEVELS& levels) {
  // Depths are counted before small letters are turned away. A sure descender weighs as much as
  // four others.
  if (letter.piece_state == BELOW_BASELINE) {
    const i32 depth = rounded(letter.residual), weight = letter.bottom_sure == BOTTOM_DESCENDER ? DESCENDER_WEIGHT : 1;
    levels.add([=](HEIGHT_HISTOGRAMS& histograms) { histograms.depths.add(depth, weight); });
  }
  const i32 height = rounded(height_above_baseline(letter));
  if (height < min_size || clump_test_flags(*letter.clump, CLUMP::ROW_RUN)) return;
  levels.add([&](HEIGHT_HISTOGRAMS& histograms) {
    if (letter.top_sure == TOP_X) histograms.x_heights.add(height);
    if (letter.top_sure == TOP_CAP) histograms.cap_heights.add(height);
    histograms.heights.add(height);
  });
}

// Starts the lists of all open lines and regions with what is measured there, and returns the page's size.
XheightRecord measure_text_sizes(std::span<POLY_REGN* const> regions) {
  // All histograms share one range, so the widest gap and the tallest letter must be known before
  // the first is set up. Regions already done are included in this scan.
  i32 widest_gap = 0, tallest = 0;
  for (const POLY_REGN* region : regions)
    for (const LINE_REC* line : region->lines) {
      const auto& letters = blocking_of(*line).baseboxes;
      for (const LineGapRecord* letter : letters) {
        if (const LineGapRecord* next = letters.get_next(letter))
          widest_gap = std::max(widest_gap, next->box.x0 - letter->box.x1);
        tallest = std::max({tallest, rounded(height_above_baseline(*letter)), rounded(letter->residual)});
      }
    }

  LEVELS levels;
  levels.page.set_range(widest_gap, tallest);
  // Replaces the old list by a single size. The list is therefore not empty afterwards, and
  // make_xheights relies on that when it takes the first size unchecked.
  const auto start_list = [](TEXT_SIZES& sizes, const HEIGHT_HISTOGRAMS& histograms, i32 expected_x) {
    auto size = std::make_unique<XheightRecord>();
    size->x_mean = expected_x;
    measure_text_size(histograms, *size);
    sizes.delete_all();
    sizes.append_at_end(size.release());
  };
  for_each_open_region(regions, [&](POLY_REGN& region, BK_REGN& text) {
    levels.region.set_range(widest_gap, tallest);
    const f32 widest_kern = dblmuldbl(WIDEST_KERN, text.med_size);
    for (LINE_REC* record : region.lines) {
      BK_LINE& line = blocking_of(*record);
      levels.line.set_range(widest_gap, tallest);
      // Small print beside larger text may have an "x" that is no letter there.
      const i32 least_height = std::min(text.min_size, static_cast<i32>(SMALLEST_X * line.median_height));
      for (const LineGapRecord* letter : line.baseboxes) {
        if (const LineGapRecord* next = line.baseboxes.get_next(letter))
          add_gap(*letter, *next, line.clumps, widest_kern, levels);
        add_heights(*letter, least_height, levels);
      }
      start_list(line.text_sizes, levels.line, text.med_size);
    }
    // The region's histograms are complete only after its last line, and the next region starts
    // them anew.
    start_list(text.text_sizes, levels.region, text.med_size);
  });

  XheightRecord page;
  measure_text_size(levels.page, page);
  // The page's counts lose their sign here, while those of lines and regions stay as measured.
  page.x_count = std::abs(page.x_count);
  page.cap_count = std::abs(page.cap_count);
  return page;
}

// --- Completing ---

// Nothing was measured but that there is a letter; its height is the region's usual one.
bool is_guess(const XheightRecord& size, const BK_REGN& text) {
  // Comparing exactly works because start_list puts med_size itself into x_mean.
  return size.x_count == 1 && size.cap_count == 0 && size.x_mean == text.med_size;
}

// The region's first size serves as the better guess unless it is missing or a guess itself; then
// the page's does. One too far from the line's own height, with 2 as the limit, is not taken.
void take_better_guess(XheightRecord& size, const BK_REGN& text, const TEXT_SIZES& page_sizes) {
  const XheightRecord* around = text.text_sizes.front();
  if (!around || is_guess(*around, text)) around = page_sizes.front();
  if (!around || !approximately_equal_double(size.x_mean, around->x_mean, 2)) return;
  size.x_mean = around->x_mean;
  const f64 square = around->x_mean * around->x_mean;
  // A guess has a count of 1, so its sum of squares must not fall below the square of its mean.
  // For a new mean of 20, a sum of 400 or less becomes 400.125.
  if (square >= size.x_squares) size.x_squares = square + 0.125;
}

void set_region_size(POLY_REGN& region, const BK_REGN& text) {
  const XheightRecord* size = text.text_sizes.front();
  if (!size) return;
  region.x_height = static_cast<f32>(size->x_mean);
  region.kern = static_cast<f32>(size->kern_mean);
}

// Gaps need enough samples here as well, beyond what has_few_samples asks.
bool lacks_samples(const XheightRecord& size) { return has_few_samples(size) || size.kern_count < ENOUGH_SAMPLES; }

}  // namespace

// A line without a size keeps its old levels. The baseline may be curved, so each clump gets its
// levels from the curve at its own left edge.
void apply_line_positions_to_line(LINE_REC& record) {
  BK_LINE& line = blocking_of(record);
  const XheightRecord* size = line.text_sizes.front();
  if (!size) return;
  record.size = static_cast<f32>(size->x_mean);
  // Small clumps have no base box, and stand in the line all the same.
  for (DLIST<CLUMP>* clumps : {&line.clumps, &line.set_apart})
    for (CLUMP* clump : *clumps)
      set_levels(*clump, LETTER_LEVELS(base_curve_y_at(record.base_curve, clump->box.x0), *size));
  for (LineGapRecord* letter : line.baseboxes) set_levels(*letter, *size);
}

void apply_line_positions(std::span<POLY_REGN* const> regions) {
  for_each_open_region(regions, [](POLY_REGN& region, BK_REGN& text) {
    for (LINE_REC* line : region.lines) apply_line_positions_to_line(*line);
    // Set after the last line, since a marked region is passed over from then on.
    bk_regn_set_flag(text, BK_REGN::SUBLINES_DONE);
  });
}

void make_xheights(std::span<POLY_REGN* const> regions, TEXT_SIZES& page_sizes) {
  if (regions.empty()) return;
  XheightRecord page = measure_text_sizes(regions);
  // A page where nothing was measured still gets an entry, with an x-height of 0;
  // repair_zero_xheights looks for that value in the lines.
  if (page.x_count == 0 && page.cap_count == 0) page.x_mean = 0, page.x_count = 1;
  xheight_list_add(page, page_sizes);

  // Sizes go upwards: a region's to the page, a line's to both its region and the page. Unlike the
  // other lists, the page's is not emptied first.
  for_each_open_region(regions, [&](POLY_REGN& region, BK_REGN& text) {
    xheight_list_add(*text.text_sizes.front(), page_sizes);
    for (LINE_REC* line : region.lines) {
      const XheightRecord& size = *blocking_of(*line).text_sizes.front();
      xheight_list_add(size, text.text_sizes);
      xheight_list_add(size, page_sizes);
    }
  });
  // Stopping here or at the later checks leaves the levels unset and the regions open.
  if (engine_state().cancelled()) return;
  size_short_lines(regions);
  for_each_open_region(regions, [](POLY_REGN& region, BK_REGN& text) {
    for (LINE_REC* line : region.lines) xheight_list_tidy(blocking_of(*line).text_sizes);
    xheight_list_tidy(text.text_sizes);
    set_region_size(region, text);
  });
  xheight_list_tidy(page_sizes);

  if (engine_state().cancelled()) return;
  // Lines are completed from their region and the page, so the page's list also fills the place
  // that refinement gives to the line's own.
  const auto sources = [&](const POLY_REGN& region) {
    return SIZE_SOURCES{blocking_of(region)->text_sizes, page_sizes, page_sizes, regions};
  };
  // The page's first size is completed before the lines, as it is among their sources. Any region
  // would do to name the sources; the last one exists because an empty input has returned above.
  if (XheightRecord* first = page_sizes.front(); first && (first->x_count == 0 || first->cap_count == 0))
    fill_from_neighbours(*first, sources(*regions.back()));
  for_each_open_region(regions, [&](POLY_REGN& region, BK_REGN& text) {
    for (LINE_REC* line : region.lines) {
      XheightRecord* size = blocking_of(*line).text_sizes.front();
      if (!size) continue;
      // The guess is improved first, so that filling and the settling of small capitals start from
      // the better x-height.
      if (is_guess(*size, text)) take_better_guess(*size, text, page_sizes);
      if (lacks_samples(*size)) fill_from_neighbours(*size, sources(region));
      settle_small_capitals(blocking_of(*line), *size);
    }
  });

  if (engine_state().cancelled()) return;
  for_each_open_region(regions, [&](POLY_REGN& region, BK_REGN& text) {
    for (LINE_REC* line : region.lines) xheight_list_tidy(blocking_of(*line).text_sizes, true);
    xheight_list_tidy(text.text_sizes, true);
    XheightRecord* size = text.text_sizes.front();
    if (size && lacks_samples(*size)) fill_from_neighbours(*size, sources(region));
  });
  xheight_list_tidy(page_sizes, true);
  // The completed sizes of the lines now go up once more, to lists that have already been tidied.
  for_each_open_region(regions, [&](POLY_REGN& region, BK_REGN& text) {
    for (LINE_REC* line : region.lines)
      if (const XheightRecord* size = blocking_of(*line).text_sizes.front()) {
        xheight_list_add(*size, text.text_sizes, true);
        xheight_list_add(*size, page_sizes, true);
      }
    // Replaces the values set before the sizes were completed.
    set_region_size(region, text);
  });
  apply_line_positions(regions);
}

// Goes through all regions, done or not, and changes sizes without setting levels.
void repair_zero_xheights(std::span<POLY_REGN* const> regions, TEXT_SIZES& page_sizes) {
  for (POLY_REGN* region : regions) {
    // All three places name the page's list, so the sizes of the line and its region are not
    // asked.
    const SIZE_SOURCES sources{page_sizes, page_sizes, page_sizes, regions};
    for (LINE_REC* line : region->lines) {
      XheightRecord* size = blocking_of(*line).text_sizes.front();
      if (!size || size->x_mean != 0) continue;
      line_set_flags(*line, LINE_REC::HEIGHT_REPAIRED);
      // The counts belonged to an x-height of 0 and are dropped before the best size of the page
      // fills the record.
      size->x_count = size->desc_count = 0;
      fill_text_size(*size, &best_text_size(sources));
      if (lacks_samples(*size)) fill_from_neighbours(*size, sources);
    }
  }
}

}  // namespace zenk
