// Finds the line that a clump belongs to, by the rows that it takes.
//
// All rows are those of a page turned level about the left edge of the region.
#pragma once

#include <vector>

#include "Engine/blocking/records/line_blocking.h"
#include "host/base/types.h"

namespace zenk {

struct CLUMP_BAND {
  i32 left = 0, right = 0;
  f64 top = 0, bottom = 0;
  i32 box_top = 0, box_bottom = 0;  // as it lies on the page
};

// The lines of a region, from top to bottom, for those who search them again and again. A search skips whole blocks of
// them by the lowest row that any line of a block reaches. While it lives, lines come, go and grow through it.
class LINE_BLOCKS {
 public:
  explicit LINE_BLOCKS(DLIST<LINE_REC>& lines);

  DLIST<LINE_REC>& lines() const { return lines_; }
  LINE_REC* first_below(f64 y);  // the first of the list whose bottom lies below y; null: none
  void insert(LINE_REC& line, DLIST_ITERATOR<LINE_REC>& place);  // as the iterator does
  void erase(LINE_REC& line);                                    // takes it out of the list, and deletes it
  void note_bottom(const BK_LINE& line);                         // to be called when it has grown

 private:
  struct BLOCK {
    LINE_REC* first = nullptr;
    int count = 0;
    f64 lowest = 0;  // at least the greatest bottom
  };
  void build();

  DLIST<LINE_REC>& lines_;
  std::vector<BLOCK> blocks_;
};

enum class BAND_MATCH {
  NONE,      // a new line may start at the iterator
  TOUCHES,   // a line that holds little of the band
  ONE_LINE,  // a line that holds the band
  SEVERAL,   // the nearest of several lines
};
// Leaves the iterator at the line, or where a new one is to be inserted. Lines that turn out to lie on each other are
// folded together. `tolerance` is the height, and `gap` the space between clumps, that one line may have.
BAND_MATCH find_line_for_band(const CLUMP_BAND& band, f64 tolerance, i32 gap, LINE_BLOCKS& lines,
                              DLIST_ITERATOR<LINE_REC>& place);

// Whether another clump of the list, which runs from left to right, stands between the clump and the line, at their
// height.
bool clump_would_collide(const CLUMP& clump, const DLIST<CLUMP>& clumps, const BK_LINE& line);

// The line after `from` (null: of all) whose band holds the clump, with nothing of the line where the clump stands;
// null when there is none. The bands are those of bk_line_fit_band.
LINE_REC* clump_fits_line(const CLUMP& clump, const DLIST<LINE_REC>& lines, LINE_REC* from);

// English alone: its letters have nothing above and below that could bind lines together.
bool reads_english_alone();

}  // namespace zenk
