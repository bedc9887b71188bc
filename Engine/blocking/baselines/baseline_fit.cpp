/*
 * Gives each line its baseline, a straight one first and a curve where that lies nearer to the
 * letters. A line is cut between columns and at steps, its letters are grouped into sublines, and
 * the fit goes through those that stand on the main one. Candidates compete by curve_value, the
 * mean distance in pixels. The record needs a baseline before fit_line_sublines is called, since
 * that measures it first and replaces it only with a nearer one.
 */
#include "Engine/blocking/baselines/baseline_fit.h"

#include <algorithm>
#include <cmath>
#include <memory>

#include "Engine/blocking/baselines/baseline_curve_fit.h"
#include "Engine/blocking/baselines/bent_lines.h"
#include "Engine/blocking/baselines/subline_groups.h"
#include "Engine/blocking/lines/column_steps.h"
#include "Engine/blocking/lines/line_fit.h"
#include "Engine/blocking/lines/line_split_merge.h"
#include "host/base/statistics.h"

namespace zenk {
namespace {

constexpr i32 ENOUGH_FOR_SLOPE = 20;                     // letters of a line,
constexpr i32 ENOUGH_SURE_FOR_SLOPE = 4;                 // and of the subline that is its baseline
constexpr f64 STRAIGHT_ENOUGH = 0.5;                     // pixels
constexpr i32 ENOUGH_FOR_CURVE = 5;                      // letters
constexpr f64 LEVEL_TOLERANCE = 0.15, LEAST_STEP = 0.3;  // in letter heights

// Drops what went with the part that was cut off.
void keep_sublines_of(BASEBOXES letters, SUBLINES& sublines) {
  const i32 count = static_cast<i32>(letters.size());
  std::erase_if(sublines, [count](const SublineGroup& run) { return run.first >= count; });
  // Relies on the groups standing in letter order, so that only the last can reach past the cut.
  // With 10 letters left, a group of 5 from letter 8 shrinks to 2, and one from letter 12 is gone.
  if (!sublines.empty()) sublines.back().count = std::min(sublines.back().count, count - sublines.back().first);
}

void cut_between_columns(LINE_REC& record, const BK_REGN& text, std::vector<LineGapRecord*>& letters) {
  std::vector<I2BOX> boxes;
  for (const LineGapRecord* letter : letters) boxes.push_back(letter->box);
  const i32 cut = find_column_step(boxes, text.med_size);
  if (cut == 0) return;
  cut_text_line(record, *letters[static_cast<std::size_t>(cut)]->clump, text);
  // The list still names letters that went to the new line, so it is read again.
  letters = letters_of(blocking_of(record));
}

// The same where the letters tell that the line has two baselines. What is left of its letters and sublines.
void split_line_at_step(LINE_REC& record, const BK_REGN& text, f64 tolerance, std::vector<LineGapRecord*>& letters,
                        SUBLINES& sublines) {
  const BK_LINE& line = blocking_of(record);
  const STEP_LIMITS limits{dblmuldbl(LEAST_STEP, text.med_size), tolerance, text.skew, line.mean_height};
  CLUMP* cut = find_baseline_step(letters, sublines, limits);
  if (!cut) return;
  cut_text_line(record, *cut, text);
  letters = letters_of(line);
  keep_sublines_of(letters, sublines);
}

}  // namespace

void fit_straight(BK_LINE& line, i32 min_size, i32 letters, i32 subline) {
  const i32 enough = subline == NOT_OF_ONE_SUBLINE ? ENOUGH_FOR_SLOPE : ENOUGH_SURE_FOR_SLOPE;
  letters >= enough ? bk_line_fit_free(line, min_size, subline) : bk_line_fit(line, min_size, subline);
}

void set_straight_baseline(LINE_REC& record) {
  const BK_LINE& line = blocking_of(record);
  base_curve_set_single(record.base_curve, line.right, line.right * line.slope, line.bottom_offset);
}

void baseline_residual_mean(LINE_REC& record) {
  f64 sum = 0;
  const BK_LINE& line = blocking_of(record);
  for (LineGapRecord* letter : line.baseboxes) {
    letter->residual = letter->box.y1 - base_curve_y_at(record.base_curve, letter->box.x0);
    // The letters keep signed distances, but the mean takes their sizes: 2 and -2 give 2, not 0.
    sum += std::abs(letter->residual);
  }
  record.base_curve.curve_value = line.baseboxes.empty() ? 0 : sum / line.baseboxes.size();
}

void cut_text_line(LINE_REC& record, CLUMP& before, const BK_REGN& text) {
  BK_LINE& line = blocking_of(record);
  std::unique_ptr<LINE_REC> right = bk_line_split_at(line, before, text.skew);
  if (!right) return;
  for (LINE_REC* part : {&record, right.get()}) {
    BK_LINE& part_line = blocking_of(*part);
    fit_straight(part_line, text.min_size, part_line.baseboxes.size());
    set_straight_baseline(*part);
    baseline_residual_mean(*part);
  }
  // Right behind its line, where the loop in fit_baselines meets it next. The list takes over the
  // record.
  record.region->lines.insert_after(&record, right.release());
}

void fit_line_sublines(LINE_REC& record, const BK_REGN& text) {
  BK_LINE& line = blocking_of(record);
  baseline_residual_mean(record);
  std::vector<LineGapRecord*> letters = letters_of(line);
  if (letters.empty()) return;
  cut_between_columns(record, text, letters);
  const bool bends = follow_bend(letters);

  const f64 tolerance = subline_tolerance(letters, dblmuldbl(LEVEL_TOLERANCE, text.med_size));
  SUBLINES sublines = group_baseboxes(letters, tolerance);
  classify_sublines(letters, sublines, text.med_size);
  split_line_at_step(record, text, tolerance, letters, sublines);

  // Chosen only after the last cut, as `main.run` refers to the sublines that are left.
  const MAIN_SUBLINE main = choose_main_subline(letters, sublines, tolerance, text.min_size);
  const std::vector<LineGapRecord*> standing = assign_baseline_roles(letters, sublines, main.run, tolerance);

  fit_straight(line, text.min_size, static_cast<i32>(standing.size()), main.run);
  BASE_CURVE curve;
  base_curve_set_single(curve, line.right, line.right * line.slope, line.bottom_offset);
  const auto take_if_better = [&record](BASE_CURVE& candidate, f64 error) {
    candidate.curve_value = error;
    // An equal error keeps the baseline that the record has.
    if (error < record.base_curve.curve_value) record.base_curve = candidate;
  };
  take_if_better(curve, segment_residual_mean(standing, curve.segments[0]));
  if (record.base_curve.curve_value >= STRAIGHT_ENOUGH && std::ssize(standing) >= ENOUGH_FOR_CURVE) {
    // Both directions point into the line, so the one at the right end is reversed: a skew of 0.02
    // gives (1, 0.02) and (-1, -0.02).
    const F4COORD to_right{1, static_cast<f32>(text.skew)}, to_left = to_right * -1.0;
    // The fit changes `curve` in place before the call is made, and the candidate is a reference
    // to it, so the bent curve is what gets compared.
    take_if_better(curve, bends ? fit_bent_baseline(standing, curve)
                                : fit_piecewise_baseline(standing, to_right, to_left, STRAIGHT_ENOUGH, curve));
  }
  if (!main.is_trusted) line_set_flags(record, LINE_REC::REFIT);
  // A candidate's error covers only the standing letters. This sets the residuals and the mean for
  // all base boxes against the baseline that won.
  baseline_residual_mean(record);
}

LINE_REC* fit_changed_line(LINE_REC& line) {
  const POLY_REGN& region = *line.region;
  const LINE_REC* const next = region.lines.get_next(&line);
  set_straight_baseline(line);
  fit_line_sublines(line, *blocking_of(region));
  // A cut puts the new part between the line and its old neighbour, so a changed neighbour is that
  // part. After two cuts the later part stands nearest and is returned. It has only a straight fit
  // so far.
  LINE_REC* const following = region.lines.get_next(&line);
  return following != next ? following : nullptr;
}

void fit_baselines(std::span<POLY_REGN* const> regions) {
  for (POLY_REGN* region : regions) {
    const BK_REGN& text = *blocking_of(*region);
    if (bk_regn_test_flag(text, BK_REGN::SUBLINES_DONE)) continue;
    // A line that is cut off on the way comes next.
    for (LINE_REC* record = region->lines.front(); record; record = region->lines.get_next(record)) {
      BK_LINE& line = blocking_of(*record);
      // Shorter lines keep the slope and offset they came with.
      if (line.baseboxes.size() >= ENOUGH_FOR_SLOPE) bk_line_fit_free(line, text.min_size);
      set_straight_baseline(*record);
      fit_line_sublines(*record, text);
    }
  }
}

}  // namespace zenk
