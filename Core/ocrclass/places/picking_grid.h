// A list by squares of the page, so that each of many regions can take what lies in it without going through all.
#pragma once

#include <algorithm>
#include <vector>

#include "host/base/geometry.h"
#include "host/base/lists.h"

namespace zenk {

// While it lives, only the grid takes elements out of the list.
template <class T>  // has a box
class PICKING_GRID {
 public:
  explicit PICKING_GRID(DLIST<T>& list) : list_(list) {
    for (const T* element : list) area_ |= centre(*element);
    if (list.empty()) area_ = {0, 0, 0, 0};
    columns_ = area_.width() / SQUARE + 1;
    squares_.resize(static_cast<std::size_t>(columns_) * static_cast<std::size_t>(area_.height() / SQUARE + 1));
    for (T* element : list) file(element);
  }

  // Moves the elements whose centres lie in or near the box to the end of `out`, in the order of the list.
  void take(const I2BOX& box, DLIST<T>& out) {
    if (!I2BOX_touches(box, area_)) return;
    taken_.clear();
    const I2COORD first = square_of(box.top_left()), last = square_of(box.bottom_right());
    for (i32 y = first.y; y <= last.y; ++y)
      for (i32 x = first.x; x <= last.x; ++x) {
        std::vector<ENTRY>& square = square_at(x, y);
        taken_.insert(taken_.end(), square.begin(), square.end());
        square.clear();
      }
    std::ranges::sort(taken_, {}, &ENTRY::number);
    for (const ENTRY& entry : taken_) {
      list_.unlink(entry.element);
      out.append_at_end(entry.element);
    }
  }

  // Appends elements to the list; they can be taken again.
  void give_back(DLIST<T>& elements) {
    for (T* element : elements) file(element);
    list_.append_list(elements);
  }

 private:
  static constexpr i32 SQUARE = 64;  // pixels
  struct ENTRY {
    i32 number;  // place in the list
    T* element;
  };

  static I2COORD centre(const T& element) {
    const I2BOX& box = element.box;
    return {static_cast<i16>((box.x0 + box.x1) / 2), static_cast<i16>((box.y0 + box.y1) / 2)};
  }
  I2COORD square_of(I2COORD p) const {
    return {static_cast<i16>((std::clamp(p.x, area_.x0, area_.x1) - area_.x0) / SQUARE),
            static_cast<i16>((std::clamp(p.y, area_.y0, area_.y1) - area_.y0) / SQUARE)};
  }
  std::vector<ENTRY>& square_at(i32 x, i32 y) { return squares_[y * columns_ + x]; }
  void file(T* element) {
    const I2COORD square = square_of(centre(*element));
    square_at(square.x, square.y).push_back({next_number_++, element});
  }

  DLIST<T>& list_;
  I2BOX area_;  // of all centres
  i32 columns_;
  i32 next_number_ = 0;
  std::vector<std::vector<ENTRY>> squares_;
  std::vector<ENTRY> taken_;
};

}  // namespace zenk
