// Contours as closed rings of sides: what tracing makes of them once the sides are linked. Private to host/.
//
// A contour alternates between vertical sides (the straight left and right edges of an area, any number of rows long)
// and horizontal steps from one side to another. Whoever scans the image links the sides; what results is a set of
// closed rings, each of which is walked to measure it and to write its codes.
//
// Nesting needs no search: what stands directly left of a contour's first pixel is either the contour around it or a
// neighbour that lies in the same one.
#pragma once

#include <cstdlib>
#include <new>
#include <type_traits>

#include "host/image/image_ops.h"

namespace zenk {

inline constexpr u32 NO_SIDE = ~u32{0};

// A vertical piece of a contour. Contours keep their area on the left hand: they run down its left edges and up
// its right ones. Sides are numbered in raster order of their upper ends.
struct Side {
  u32 next;  // the side that follows on the contour; once walked, VISITED and the number of the contour
  u16 x, top, bottom;
  u16 upwards;
};

// The left side of a place where ink or a hole has nothing of its kind above it. The first side of a contour is one.
struct Beginning {
  u32 side;
  u32 neighbour;  // the next side to the left in the same row, or NO_SIDE
};

// A list that grows in place where the system can do that: fresh memory costs more than all that is done with it here.
template <class T>
class List {
 public:
  List() = default;
  List(const List&) = delete;
  List& operator=(const List&) = delete;
  ~List() { std::free(items_); }

  T* data() { return items_; }
  T& operator[](std::size_t i) { return items_[i]; }
  const T& operator[](std::size_t i) const { return items_[i]; }
  std::size_t room() const { return room_; }
  void make_room(std::size_t count) {
    if (count <= room_) return;
    static_assert(std::is_trivially_copyable_v<T>);
    const std::size_t more = count + count / 2;
    void* items = std::realloc(static_cast<void*>(items_), more * sizeof(T));
    if (!items) throw std::bad_alloc();
    items_ = static_cast<T*>(items), room_ = more;
  }
  void clear() {
    std::free(items_);
    items_ = nullptr, room_ = 0;
  }

 private:
  T* items_ = nullptr;
  std::size_t room_ = 0;
};

struct Rings {
  List<Side> sides;
  List<Beginning> beginnings;  // in raster order
  u32 side_count = 0, beginning_count = 0;
};

// Measures and writes the contours of linked sides, which it uses up. Asks `stopped` on the way; after a yes, some are
// missing.
ContourTree trace_rings(Rings& rings, bool (*stopped)());

}  // namespace zenk
