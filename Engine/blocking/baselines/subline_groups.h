// Sublines: runs of letters in a text line whose feet stand at one height.
//
// The letters of a line seldom all stand on its baseline. Some descend, some are raised, and what was taken for one
// line may be two columns that are set a little apart. A line's letters are cut into runs, runs of one height are
// joined across what stands between them, and one set of runs is the line's baseline.
#pragma once

#include <vector>

#include "Engine/blocking/baselines/baseline_curve_fit.h"
#include "Engine/blocking/records/line_blocking.h"
#include "host/base/types.h"

namespace zenk {

struct SublineGroup {
  enum KIND { OPEN = 0, STANDING = 2, DESCENDING = 4 };

  i32 first = 0, count = 0;  // its letters, which follow each other
  i32 kind = OPEN;
  i32 score = 0;  // letters that stand on a baseline, tall ones more
  // Height at either end, as a distance from the line's straight baseline.
  f64 start_level = 0, end_level = 0;
  i32 root = 0;    // the run that stands for the set of this one
  i32 lowest = 0;  // of that set: its first run

  i32 last() const { return first + count - 1; }
};
using SUBLINES = std::vector<SublineGroup>;

std::vector<LineGapRecord*> letters_of(const BK_LINE& line);

// How far the feet of neighbours may lie apart within a subline: more where the whole line is uneven, at most `most`.
f64 subline_tolerance(BASEBOXES letters, f64 most);
// Cuts the letters into runs, by their residuals, and numbers them (LineGapRecord::index).
SUBLINES group_baseboxes(BASEBOXES letters, f64 tolerance);
// Says of each run whether its letters are known to stand on a baseline, or to descend below it.
void classify_sublines(BASEBOXES letters, SUBLINES& sublines, i32 med_size);

// The clump before which a line should be cut: two runs that stand on baselines, with enough letters to either side,
// lie further apart than any step within a line. Null when the line is one. Runs that prove to be no baselines lose
// their kind.
struct STEP_LIMITS {
  f64 least_step = 0, tolerance = 0;
  f64 skew = 0;
  f64 letter_height = 0;  // the usual one of the line
};
CLUMP* find_baseline_step(BASEBOXES letters, SUBLINES& sublines, const STEP_LIMITS& limits);

struct MAIN_SUBLINE {
  i32 run = 0;              // stands for all its runs
  bool is_trusted = false;  // enough letters say that it is the baseline
};
MAIN_SUBLINE choose_main_subline(BASEBOXES letters, SUBLINES& sublines, f64 tolerance, i32 min_size);

// Where a letter stands: LineGapRecord::piece_state.
enum BASELINE_ROLE : i32 { BELOW_BASELINE = 0, ABOVE_BASELINE = 2, ON_BASELINE = 3 };
// Gives each letter its role and the number of its subline. Returns the letters on the baseline, at least one.
std::vector<LineGapRecord*> assign_baseline_roles(BASEBOXES letters, const SUBLINES& sublines, i32 main, f64 tolerance);

}  // namespace zenk
