// Words in a typewriter face within other print: addresses, file names, commands.
//
// Their letters stand a cell apart, whatever their width, so that a full stop or a slash leaves as much room beside it
// as a space does elsewhere. The letters tell by themselves: their middles keep even distances, where print keeps even
// gaps. A page has few such faces, so that its long words tell which short ones to believe.
#pragma once

#include <vector>

#include "Engine/words/breaks/gap_strategies.h"
#include "host/base/lists.h"
#include "host/base/types.h"

namespace zenk {

struct CLUMP;

// The pitches of the typewriter faces on a page, in pixels.
class CELL_PITCHES {
 public:
  void learn(const DLIST<CLUMP>& line, f64 x_height);
  void settle();  // once all lines are learned
  const std::vector<f64>& pitches() const { return pitches_; }

 private:
  struct VOTE {
    f64 pitch = 0, weight = 0;
  };
  std::vector<VOTE> votes_;
  std::vector<f64> pitches_;
};

// Which clumps of a line stand in such cells.
class CELL_RUNS {
 public:
  CELL_RUNS() = default;
  CELL_RUNS(const DLIST<CLUMP>& line, const CELL_PITCHES& pitches);

  bool empty() const { return places_.empty(); }
  // Clumps are named by their places in the line.
  bool contains(i32 i) const { return !empty() && place(i).run > 0; }
  bool are_together(i32 left, i32 right) const { return contains(left) && place(left).run == place(right).run; }
  // What lies between two clumps. `by_gap`: what their gap alone says.
  GAP_CLASS gap_class(i32 left, i32 right, GAP_CLASS by_gap) const;

 private:
  struct PLACE {
    i32 run = 0;               // 0 none
    i32 first = 0, last = 0;   // cells that the clump fills
    f64 fit = 0, run_fit = 0;  // how much better than by chance it keeps them, and all of its run
    f64 width = 0;             // in cells
    f64 room = 0;              // the same, to the letter before
  };
  const PLACE& place(i32 i) const { return places_[static_cast<std::size_t>(i)]; }
  f64 fit_near(i32 i, i32 direction) const;

  std::vector<PLACE> places_;  // empty without runs
};

}  // namespace zenk
