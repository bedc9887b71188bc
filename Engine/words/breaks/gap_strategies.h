// How a text line decides where its words end: from the gaps between neighbouring clumps, each way of print by its own
// strategy.
//
// Every gap gets a class: 0 inside a word, 1 a weak, 2 a probable, 3 a sure break. It becomes the kind of the space
// that is put there.
#pragma once

#include <memory>
#include <vector>

#include "Engine/words/breaks/line_codes.h"
#include "host/base/types.h"

namespace zenk {

class CELL_RUNS;
struct BK_LINE;
struct CLUMP;
struct LINE_REC;
struct POLY_REGN;

enum GAP_CLASS : int { GAP_NONE, GAP_WEAK, GAP_PROBABLE, GAP_SURE };

// What all strategies know of their line.
struct LINE_GAP_STATS {
  const POLY_REGN& region;
  const LINE_REC& line;
  const BK_LINE& bk_line;
  std::vector<f64>& gap_buffer;  // scratch of all lines of a region
  f64 xh = 1;                    // x-height, at least a pixel: gaps are measured in it
  f64 kern = 0;                  // usual space between letters, pixels
  f64 kern_floor = 2;            // the same, at least 2
  f64 kern_rel = 0.08;           // and in x-heights, at least 0.08
  bool fixed_pitch = false;
  bool few_cells = false;  // cells were found for less than half of its clumps
  i32 pitch = 0;           // pixels
  f64 joininess = 0, splittiness = 0;
  const CELL_RUNS* typed = nullptr;  // words of the line that keep cells: they tell nothing of its gaps
};
LINE_GAP_STATS line_gap_stats_init(const POLY_REGN& region, const LINE_REC& line, std::vector<f64>& gap_buffer);
// Has the rest of the line tell what its gaps mean.
void leave_out_typed_words(LINE_GAP_STATS& stats, const CELL_RUNS& typed);

class LINE_STRATEGY {
 public:
  explicit LINE_STRATEGY(const LINE_GAP_STATS& stats) : stats_(stats) {}
  virtual ~LINE_STRATEGY() = default;
  LINE_STRATEGY(const LINE_STRATEGY&) = delete;
  LINE_STRATEGY& operator=(const LINE_STRATEGY&) = delete;
  // Gaps must be asked for from left to right. The indices are places in the line.
  virtual GAP_CLASS classify_gap(i32 left_index, const CLUMP& left, i32 right_index, const CLUMP& right) = 0;
  const LINE_GAP_STATS& stats() const { return stats_; }

 protected:
  const LINE_GAP_STATS& stats_;
};

// By the line: proportional print, fixed pitch, or fixed pitch whose cells are not known.
std::unique_ptr<LINE_STRATEGY> make_line_strategy(const LINE_GAP_STATS& stats);

// The class of one gap, with the rules for marked clumps and dashes, which hold for every strategy.
GAP_CLASS gap_class_between(LINE_STRATEGY& strategy, i32 left_index, const CLUMP& left, i32 right_index,
                            const CLUMP& right);

// The middle value, or the mean of the two in the middle; 0 of none. Reorders the values.
f64 median_of(std::vector<f64>& values);

}  // namespace zenk
