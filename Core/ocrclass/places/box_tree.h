// Finds boxes that overlap an area, in the order in which they stand in an array.
//
// The boxes of a text-line step are sorted by their bottoms, and its rules ask for the first one, or all, that meet an
// area. Above the boxes stand the unions of each eight of them, above these those of each eight unions, and so on, and
// a search passes over a union that does not overlap. Boxes that follow each other may stand far apart in the same
// rows: so each union also knows which strips of the page its boxes have something in, and one with nothing in those of
// the area is passed over, too.
#pragma once

#include <vector>

#include "host/base/geometry.h"
#include "host/base/types.h"

namespace zenk {

// The first of `count` places with bottom_at(place) > y; `count` when there is none. Where they are only roughly
// sorted, as while boxes grow, the answer hangs on the places that the search looks at: always the middle.
template <class BOTTOM_AT>
i32 first_below(i32 count, i32 y, BOTTOM_AT&& bottom_at) {
  i32 before = -1, found = count;
  while (found - before > 1) {
    const i32 middle = (before + found) / 2;
    (bottom_at(middle) > y ? found : before) = middle;
  }
  return found;
}

class BoxTree {
 public:
  // `box_at(i)` gives the box of each place from 0 on.
  template <class BOX_AT>
  void assign(i32 count, BOX_AT&& box_at) {
    levels_.resize(1);
    levels_[0].resize(static_cast<u32>(count));
    for (i32 i = 0; i < count; ++i) levels_[0][static_cast<u32>(i)].box = box_at(i);
    build();
  }

  i32 size() const { return levels_.empty() ? 0 : static_cast<i32>(levels_[0].size()); }
  const I2BOX& operator[](i32 i) const { return levels_[0][static_cast<u32>(i)].box; }

  // The first place at or after `from` whose box overlaps the area; size() when there is none.
  i32 next(i32 from, const I2BOX& area) const;
  // The same for a box that holds the whole area.
  i32 next_around(i32 from, const I2BOX& area) const;
  // The last place at or before `from`; -1 when there is none.
  i32 previous(i32 from, const I2BOX& area) const;

  // The first place whose box ends below y, in boxes sorted by their bottoms; size() when there is none.
  i32 first_below(i32 y) const {
    return zenk::first_below(size(), y, [this](i32 i) { return (*this)[i].y1; });
  }

  // Changes a box. An empty one is never found.
  void set(i32 i, const I2BOX& box);

 private:
  struct NODE {
    I2BOX box;
    u64 strips = 0;  // a bit for each that has a piece of a box

    bool overlaps(const NODE& area) const { return (strips & area.strips) != 0 && box.overlaps(area.box); }
    void unite(const NODE& other) { box |= other.box, strips |= other.strips; }
    bool operator==(const NODE&) const = default;
  };

  void build();
  template <class FITS>
  i32 next_that(i32 from, FITS&& fits) const;
  NODE node(const I2BOX& box) const;

  std::vector<std::vector<NODE>> levels_;  // the boxes, then the unions from below
  i32 left_ = 0, strip_ = 1;               // where the first strip begins, and how wide they are
};

}  // namespace zenk
