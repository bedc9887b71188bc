// Which objects of a set touch a box: the page is cut into cells of 64 x 64 pixels that list what reaches into them.
//
// Three kinds of objects are indexed: reference boxes of a box file, known letters, and clumps. A grid refers to its
// objects, which must outlive it.
#pragma once

#include <span>
#include <vector>

#include "host/base/geometry.h"
#include "host/base/lists.h"
#include "host/base/types.h"
#include "host/page/letters.h"

namespace zenk {

struct CLUMP;

// A record of a box file. Right and bottom are inclusive.
struct XY_BOX {
  u16 left = 0, right = 0, top = 0, bottom = 0;
  u16 cap_line = 0, x_line = 0, baseline = 0, descender_line = 0;  // minus top
  u8 marks_a = 0, marks_b = 0;                                     // the high half: 15 bold, or italic
  u16 code = 0;                                                    // class code, 15 reject; 0: no grid takes the box
  u16 properties = 0;  // bits 3 to 7 size, 0x400 fixed pitch, 0x2000 underlined
  u16 spacing = 0;     // bits 0 and 1, before the letter: 1 space, 2 tab, 3 new line
  u16 gap = 0;         // to the next letter, of fixed pitch
  u16 region = 0;      // index in the list that was written; not stored
};

// A letter whose code is known in advance, as the host program hands it in. With the top bit of its confidence set it
// ends a look-up without a result.
using KNOWN_LETTER_BOX = LETTER;

template <class T>
I2BOX grid_box(const T& object);  // half open; of XY_BOX, KNOWN_LETTER_BOX and CLUMP

template <class T>
class BOX_GRID {
 public:
  void build(std::span<T* const> objects);
  void clear() { *this = {}; }
  bool is_built() const { return columns_ > 0; }
  // The objects whose boxes overlap the query, each once, by left edge and then in the order in which they were given.
  std::vector<T*> overlapping(const I2BOX& query) const;

 private:
  template <class VISIT>
  void for_each_cell(const I2BOX& box, VISIT&& visit) const;
  // One more cell behind those of the page, for objects that cover many: a heap of large boxes would fill them all.
  i32 far_reaching() const { return columns_ * rows_; }

  i32 columns_ = 0, rows_ = 0;
  std::vector<T*> objects_;
  std::vector<i32> starts_;   // where each cell begins in `members_`, row by row, and the end
  std::vector<i32> members_;  // indices into `objects_`
};
extern template class BOX_GRID<const XY_BOX>;
extern template class BOX_GRID<const KNOWN_LETTER_BOX>;
extern template class BOX_GRID<CLUMP>;

template <class T>
bool grid_is_built(const BOX_GRID<T>& grid) {
  return grid.is_built();
}

// What a query box matches: one object, or the two that it straddles, the left one first.
template <class T>
struct GRID_MATCH {
  T* first = nullptr;
  T* second = nullptr;
  std::vector<T*> candidates;  // what overlaps it and was not ruled out
};
GRID_MATCH<const XY_BOX> grid_neighbours(const BOX_GRID<const XY_BOX>& grid, const I2BOX& query);
// The limits are the boxes of the letters before and after the query, or null. Spaces do not count.
GRID_MATCH<const KNOWN_LETTER_BOX> grid_neighbours_b(const BOX_GRID<const KNOWN_LETTER_BOX>& grid, const I2BOX& query,
                                                     const I2BOX* before, const I2BOX* after);
GRID_MATCH<CLUMP> grid_neighbours_var(const BOX_GRID<CLUMP>& grid, const I2BOX& query, const I2BOX* before,
                                      const I2BOX* after);

void grid_build_boxes(BOX_GRID<const KNOWN_LETTER_BOX>& grid, std::span<const KNOWN_LETTER_BOX> boxes);
void grid_join_ground_truth(BOX_GRID<CLUMP>& grid, const DLIST<CLUMP>& clumps);  // always builds: clumps change

// The reference boxes of the current page.
BOX_GRID<const XY_BOX>& reference_grid();
void grid_build_global(std::span<const XY_BOX* const> boxes);
void grid_free_global();

}  // namespace zenk
