/*
 * Reads a page twice, first with its boxes turned by a quarter and then as it stands, and lets the
 * regions vote on which reading looks more like text. auto_orient first has setup_blocking_regions
 * find the share of telling letters; read_page then makes trial lines and leaves their measures in
 * the BK_REGN, and orient_decide weighs them. The turned measures must be moved to `rotated`
 * before the upright reading overwrites them. A sum of votes below 0 means a page on its side.
 * Mending ragged clumps at the end is a separate service.
 */
#include "Engine/blocking/grid/page_orientation.h"

#include <algorithm>
#include <cmath>
#include <string_view>
#include <vector>

#include "Core/ocrclass/letters/clump_measures.h"
#include "Core/ocrclass/outlines/chain_cleaning.h"
#include "Core/ocrclass/records/chain_outline.h"
#include "Core/ocrclass/records/letter.h"
#include "Engine/blocking/grid/make_lines.h"
#include "host/base/statistics.h"
#include "host/text/letter_shapes.h"

namespace zenk {

// --- Letters that tell ---

namespace {

// A letter that would read as another one, or as dirt, when it lay on its side does not count. While nobody has read it
// its shape decides: no plain stroke, and no rule.
bool is_distinctive(const CLUMP& clump) {
  constexpr u16 REJECT = 15;
  constexpr f32 LEAST_SHAPE_FACTOR = 2;
  constexpr i32 MOST_RATIO = 3;
  const LETTER_REC* const letter = clump.letters.front();
  if (const CHOICE* const reading = letter ? letter->candidates.front() : nullptr) {
    const u16 code = choice_code(*reading, 0);
    return code != REJECT && !is_easily_mistaken(code);
  }
  const i32 width = clump.box.width(), height = clump.box.height();
  return !clump.outlines.empty() && width < MOST_RATIO * height && height < MOST_RATIO * width &&
         clump_shape_factor(clump) > LEAST_SHAPE_FACTOR;
}

}  // namespace

void setup_blocking_regions(std::span<POLY_REGN* const> regions, bool textual_pdf) {
  for (POLY_REGN* region : regions) {
    BK_REGN& text = make_blocking_record(*region);
    text.non_junk = 1;
    text.nj_frac = textual_pdf;
    // An empty region keeps 0, which also avoids dividing by 0. Elsewhere 30 telling letters of
    // 120 give 0.25, a weight of 5 in orient_decide.
    if (textual_pdf || region->clumps.empty()) continue;
    const auto distinctive =
        std::ranges::count_if(region->clumps, [](const CLUMP* clump) { return is_distinctive(*clump); });
    text.nj_frac = static_cast<f32>(distinctive) / static_cast<f32>(region->clumps.size());
  }
}

// --- Two ways to read a page ---

namespace {

constexpr i32 FEW_CLUMPS = 12;

// How many rows between two lines are nearly free of ink; -1 when there are too few lines to tell.
void orient_gap_measure(const POLY_REGN& region, i32 image_height) {
  constexpr int LEAST_PAIRS = 5;
  constexpr f64 NEARLY_FREE = 0.2;  // of the ink within lines
  BK_REGN& text = *blocking_of(region);
  text.clear_gap = -1;
  f64 top = image_height, bottom = 0;
  for (const LINE_REC* line : region.lines) {
    top = std::min(top, blocking_of(*line).top_offset);
    bottom = std::max(bottom, blocking_of(*line).bottom_offset);
  }
  const i32 low = static_cast<i32>(std::floor(top)), high = static_cast<i32>(std::ceil(bottom));
  if (high <= low) return;

  // Each row collects the widths of the boxes across it, with the line's slope taken out at the
  // middle of each box. The extra element keeps the index valid when row_of clamps to `high`.
  std::vector<i32> ink(static_cast<std::size_t>(high - low + 1));
  const auto row_of = [&](f64 offset) { return std::clamp(static_cast<i32>(offset), low, high) - low; };
  for (const LINE_REC* line : region.lines)
    for (const CLUMP* clump : blocking_of(*line).clumps) {
      const I2BOX& box = clump->box;
      const f64 drift = (box.x0 + box.x1) / 2 * blocking_of(*line).slope;
      const i32 first = std::max(low, static_cast<i32>(box.y0 - drift));
      const i32 last = std::min(high, static_cast<i32>(box.y1 - drift));
      for (i32 y = first; y < last; ++y) ink[static_cast<std::size_t>(y - low)] += box.width();
    }

  const auto beside = [&region](const LINE_REC& line, bool below) {
    const auto step = [&](const LINE_REC* from) {
      return below ? region.lines.get_next(from) : region.lines.get_prev(from);
    };
    const BK_LINE& own = blocking_of(line);
    const LINE_REC* other = step(&line);
    // A line of another column has no gap to this one, so the search goes on until two lines
    // overlap in x.
    while (other && (blocking_of(*other).left >= own.right || blocking_of(*other).right <= own.left))
      other = step(other);
    return other;
  };
  const auto peak = [&ink](i32 from, i32 to) {
    return from < to ? *std::max_element(ink.begin() + from, ink.begin() + to) : 0;
  };
  HISTOGRAM gaps;
  gaps.set_min_max(0, static_cast<i32>(std::ceil(text.spacing)));
  for (const LINE_REC* line : region.lines) {
    const LINE_REC *upper = line, *lower = beside(*line, true);
    if (!lower) upper = beside(*line, false), lower = line;
    if (!upper) continue;
    const BK_LINE &a = blocking_of(*upper), &b = blocking_of(*lower);
    // Each span takes in one of the two lines and the gap, so the smaller peak is that of the
    // fainter line. With peaks of 900 and 600, a row counts as free below 0.2 * 600 = 120.
    const i32 least = std::min(peak(row_of(a.top_offset), row_of(b.top_offset)),
                               peak(row_of(a.bottom_offset), row_of(b.bottom_offset)));
    i32 free = 0;
    const i32 end = row_of((b.top_offset + b.bottom_offset) / 2);
    for (i32 row = row_of((a.top_offset + a.bottom_offset) / 2); row < end; ++row)
      free += ink[static_cast<std::size_t>(row)] < NEARLY_FREE * least;
    gaps.add(free);
  }
  const i32 count = gaps.total_count();
  if (count >= LEAST_PAIRS || (count > 0 && text.clump_count > FEW_CLUMPS)) text.clear_gap = gaps.median();
}

// How wide letters are, measured by their height.
void orient_shape_measure(const POLY_REGN& region) {
  constexpr f32 MOST_SHAPE_FACTOR = 7;
  constexpr i32 MOST_RATIO = 8;
  BK_REGN& text = *blocking_of(region);
  text.spread = text.spacing_spread;
  i64 widths = 0, heights = 0;
  for (const LINE_REC* line : region.lines)
    for (const CLUMP* clump : blocking_of(*line).clumps) {
      const i32 width = clump->box.width(), height = clump->box.height();
      // Runs, slivers and ragged shapes would distort the sums; 3 by 24 is out, since 3 * 8
      // reaches 24.
      if (clump_test_flags(*clump, CLUMP::ROW_RUN | CLUMP::COLUMN_RUN) || width * MOST_RATIO <= height ||
          height * MOST_RATIO <= width || clump_shape_factor(*clump) >= MOST_SHAPE_FACTOR)
        continue;
      widths += width, heights += height;
    }
  text.shape = heights > 0 ? static_cast<f32>(widths) / static_cast<f32>(heights) : 1;
}

// Makes lines of copies of the letters, measures them, and throws them away. The skew.
f64 read_page(std::span<POLY_REGN* const> regions, i32 image_height, i32 x_resolution, bool turned) {
  // The region's own clumps wait here while MakeLines works on copies, so that both readings start
  // from the same clumps.
  std::vector<OWNED_DLIST<CLUMP>> letters(regions.size()), aside(regions.size());
  for (std::size_t i = 0; i < regions.size(); ++i) {
    POLY_REGN& region = *regions[i];
    letters[i].append_list(region.clumps);
    aside[i].append_list(region.reference_clumps);
    for (const CLUMP* clump : letters[i]) {
      std::unique_ptr<CLUMP> copy = clump_copy(*clump);
      copy->outlines = clump->outlines;
      // x becomes image_height - y, and y becomes x: at a height of 1000, x 100 to 120 and y 200
      // to 230 turn into x 770 to 800 and y 100 to 120. The outlines are not turned.
      if (turned)
        copy->box = {image_height - clump->box.y1, clump->box.x0, image_height - clump->box.y0, clump->box.x1};
      copy->band_top = copy->box.y0, copy->band_bottom = copy->box.y1;
      region.clumps.append_at_end(copy.release());
    }
  }
  const f64 skew = MakeLines(regions, x_resolution);
  for (std::size_t i = 0; i < regions.size(); ++i) {
    POLY_REGN& region = *regions[i];
    orient_gap_measure(region, image_height);
    orient_shape_measure(region);
    BK_REGN& text = *blocking_of(region);
    // The measures above need the lines; from here on they go, and no pointer to them may stay
    // behind.
    text.first_line = text.last_line = nullptr;
    for (OWNED_DLIST<CLUMP>* list : {&text.small_clumps, &text.large_clumps, &region.clumps, &region.reference_clumps})
      list->delete_all();
    text.text_sizes.delete_all();
    region.lines.delete_all();
    region.clumps.append_list(letters[i]);
    region.reference_clumps.append_list(aside[i]);
  }
  return skew;
}

// --- The vote ---

// Above 0: the text stands upright.
f64 vote_of_gaps(const BK_REGN& text) {
  constexpr f64 CLEAR = 0.24;  // of the distance of lines
  const f64 upright = text.clear_gap, turned = text.rotated.clear_gap;
  if (upright < 0 || turned < 0) return upright >= 0 ? -1 : turned >= 0 ? 1 : 0;
  const bool is_clear = upright >= CLEAR * text.spacing, turned_is_clear = turned >= CLEAR * text.rotated.spacing;
  if (upright >= turned) {
    const f64 vote = is_clear && !turned_is_clear ? 3 : 1;
    return turned > 1 ? std::max(upright / turned - 1, vote) : vote;
  }
  const f64 vote = !is_clear && turned_is_clear ? -3 : -1;
  return upright > 1 ? std::min(1 - turned / upright, vote) : vote;
}

f64 vote_of_shapes(const BK_REGN& text) {
  constexpr f64 WIDER = 1.25, MOST_SPREAD = 6, MORE = 4;
  // Upright letters should come out narrower: 0.9 as the page stands against 0.6 turned passes 0.6
  // * 1.25 = 0.75 and gives -1.
  f64 vote = text.shape > text.rotated.shape * WIDER ? -1 : text.rotated.shape > text.shape * WIDER ? 1 : 0;
  if ((text.clear_gap < 0) != (text.rotated.clear_gap < 0)) vote *= 2;
  const f64 upright = text.spread, turned = text.rotated.spread;
  if (upright > MOST_SPREAD && upright > MORE * turned) return vote - 2;
  if (turned > MOST_SPREAD && turned > MORE * upright) return vote + 2;
  return vote;
}

bool orient_decide(std::span<POLY_REGN* const> regions) {
  constexpr f64 WEIGHT = 20, MOST_SPREAD = 6;
  constexpr i32 SURE_VOTE = 3, WEIGHT_OF_SURE = 5;
  i64 strong = 0, all = 0;
  for (POLY_REGN* region : regions) {
    const BK_REGN& text = *blocking_of(*region);
    // The fraction is dropped towards 0: 3.8 and -1 make 2.
    const i32 vote = static_cast<i32>(vote_of_gaps(text) + vote_of_shapes(text));
    i32 weight = static_cast<i32>(text.nj_frac * WEIGHT);
    const bool is_regular = text.clear_gap >= 0 && text.rotated.clear_gap >= 0 && text.spread <= MOST_SPREAD &&
                            text.rotated.spread <= MOST_SPREAD;
    // A share of telling letters below 0.05 gives weight 0 and would silence the region. If it has
    // over 48 clumps and both readings are regular, a vote of 4 or more still counts with weight
    // 5; a negative one does not.
    if (weight == 0 && is_regular && vote > SURE_VOTE && text.clump_count > 4 * FEW_CLUMPS) weight = WEIGHT_OF_SURE;
    region->portness = vote * weight;
    if (text.clump_count > FEW_CLUMPS) strong += region->portness;
    all += static_cast<i64>(region->portness) * text.clump_count;
  }
  // Regions of more than 12 clumps decide by their portness alone. Only when that sums to 0 does
  // the sum over all regions count, where each is multiplied by its clumps. A tie leaves the page
  // upright.
  return strong != 0 ? strong < 0 : all < 0;
}

}  // namespace

bool auto_orient(std::span<POLY_REGN* const> regions, i32 image_height, i32 x_resolution, f32& skew) {
  setup_blocking_regions(regions, false);
  const f64 turned_skew = read_page(regions, image_height, x_resolution, true);
  for (POLY_REGN* region : regions) {
    BK_REGN& text = *blocking_of(*region);
    text.rotated = {text.spacing, text.clear_gap, text.spread, text.shape};
  }
  const f64 upright_skew = read_page(regions, image_height, x_resolution, false);
  const bool lies_on_side = orient_decide(regions);
  skew = static_cast<f32>(lies_on_side ? turned_skew : upright_skew);
  return lies_on_side;
}

// --- Burrs ---

void repair_complex_clump_boxes(std::span<POLY_REGN* const> regions) {
  constexpr i32 LEAST_HEIGHT = 16, MOST_HOLES = 2, LEAST_AREA = 16;  // pixels
  constexpr f64 MOST_COMPLEX = 0.125;
  for (POLY_REGN* region : regions) {
    const auto complex = std::ranges::count_if(region->clumps, [](const CLUMP* clump) {
      const I2BOX& box = clump->box;
      if (box.height() < LEAST_HEIGHT) return false;
      return clump_class(*clump) == 0 || (box.width() < box.height() && clump_hole_count(*clump) > MOST_HOLES);
    });
    // Of 80 clumps 11 must be ragged, 10 are not enough. Then the whole region is mended, not just
    // the clumps counted; an empty one stops here, as 0 <= 0.
    if (static_cast<f64>(complex) <= MOST_COMPLEX * region->clumps.size()) continue;
    for (CLUMP* clump : region->clumps) {
      if (std::abs(clump_area(*clump)) <= LEAST_AREA) continue;
      I2BOX box;
      for (POLY_STEP* outline : clump->outlines) {
        outline_remove_spurs(*outline);
        box |= outline->box;
      }
      // Trimmed outlines may reach less far, so the box is built from them again, and the letter's
      // own box has to follow.
      clump->box = box;
      if (LETTER_REC* const letter = clump->letters.front()) letter->box = box;
    }
  }
}

}  // namespace zenk
