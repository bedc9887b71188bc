#include "Engine/blocking/lines/skew_estimate.h"

#include <algorithm>
#include <cmath>
#include <vector>

#include "Engine/blocking/lines/column_steps.h"
#include "Engine/blocking/lines/line_fit.h"

namespace zenk {

namespace {

constexpr f64 STEEPEST = 0.5;
constexpr f64 LEAST_WEIGHT = 1000;

bool is_usable(const BK_LINE& line) { return std::abs(line.slope) < STEEPEST; }

// Of a line: how far it reaches beyond a short one, and how many clumps it has.
f64 weight_of(i32 run, i32 clumps, i32 least_run = LEAST_RUN) { return static_cast<f64>(run - least_run) * clumps; }

struct SLOPE_VOTES {
  f64 weight = 0, sum = 0;
  i64 clumps = 0;

  void add(f64 slope, f64 w) { weight += w, sum += slope * w; }
  void add(const SLOPE_VOTES& votes) { weight += votes.weight, sum += votes.sum, clumps += votes.clumps; }
};

// Whether it runs across columns that do not stand at one height.
bool has_column_step(const BK_LINE& line, f64 letter_height) {
  std::vector<I2BOX> letters;
  for (const CLUMP* clump : line.clumps) letters.push_back(clump->box);
  return find_column_step(letters, letter_height) > 0;
}

SLOPE_VOTES votes_of_lines(const POLY_REGN& region, f64 least_weight, i32 least_run = LEAST_RUN) {
  SLOPE_VOTES votes;
  for (const LINE_REC* record : region.lines) {
    const BK_LINE& line = blocking_of(*record);
    const f64 weight = weight_of(line.width(), line.clump_count, least_run);
    if (!is_usable(line) || line.width() <= least_run || weight < least_weight ||
        has_column_step(line, blocking_of(region)->med_size))
      continue;
    votes.add(line.slope, weight);
    votes.clumps += line.clump_count;
  }
  return votes;
}

// Pieces of one row that are all too short: the chord from the first to the last tells the slope.
SLOPE_VOTES votes_of_pairs(const POLY_REGN& region) {
  constexpr f64 COMMON_HEIGHT = 0.7;
  SLOPE_VOTES votes;
  for (const LINE_REC* record : region.lines) {
    const BK_LINE& line = blocking_of(*record);
    for (const LINE_REC* next = region.lines.get_next(record); next; next = region.lines.get_next(next)) {
      const BK_LINE& right = blocking_of(*next);
      const f64 common = bk_line_overlap(line, right);
      if (common <= COMMON_HEIGHT * line.height() || common <= COMMON_HEIGHT * right.height()) break;
      const i32 run = right.right - line.left;
      const f64 weight = weight_of(run, std::min(line.alnum_count, right.alnum_count));
      if (weight < LEAST_WEIGHT || !is_usable(line) || !is_usable(right)) continue;
      votes.add((right.bottom_at(right.right) - line.bottom_at(line.left)) / run, weight);
      break;
    }
  }
  return votes;
}

// Letters that hang below a few short lines make up a slope, too: those tell little beside what is known otherwise.
f64 mean_beside(const SLOPE_VOTES& votes, f64 known) {
  constexpr f64 DOUBT = 20'000;  // half the weight of a single long line
  constexpr f64 STEEPEST_CHANCE = 0.02;
  if (votes.weight <= 0) return known;
  const f64 slope = votes.sum / votes.weight;
  return std::abs(slope - known) > STEEPEST_CHANCE ? slope : (votes.sum + known * DOUBT) / (votes.weight + DOUBT);
}

// In narrow columns of a coarse scan hardly any line is long: then the shorter ones have a vote, too, but not the cells
// of a table.
f64 skew_of_page(std::span<POLY_REGN* const> regions, f64 first_estimate) {
  SLOPE_VOTES all, with_short;
  i64 clumps = 0;
  for (const POLY_REGN* region : regions) {
    all.add(votes_of_lines(*region, 0));
    with_short.add(votes_of_lines(*region, 0, LEAST_RUN / 2));
    for (const LINE_REC* line : region->lines) clumps += blocking_of(*line).clump_count;
  }
  const bool has_short_columns = 2 * all.clumps < with_short.clumps && clumps < 2 * with_short.clumps;
  const SLOPE_VOTES& votes = has_short_columns ? with_short : all;
  return votes.weight > 0 ? mean_beside(votes, 0) : first_estimate;  // pages come straightened
}

}  // namespace

f64 estimate_skew(std::span<POLY_REGN* const> regions, const f64* hint, f64 first_estimate) {
  const f64 page_skew = hint ? *hint : skew_of_page(regions, first_estimate);
  for (POLY_REGN* region : regions) {
    BK_REGN& text = *blocking_of(*region);
    if (bk_regn_test_flag(text, BK_REGN::SUBLINES_DONE)) continue;  // its lines keep their baselines
    SLOPE_VOTES votes = votes_of_lines(*region, LEAST_WEIGHT);
    if (votes.weight == 0) votes = votes_of_pairs(*region);
    text.skew = mean_beside(votes, page_skew);
    for (LINE_REC* record : region->lines) {
      BK_LINE& line = blocking_of(*record);
      line.slope = text.skew;
      bk_line_fit(line, text.min_size);
    }
  }
  return page_skew;
}

}  // namespace zenk
