#include "host/image/contour_rings.h"

#include <algorithm>
#include <cstring>

namespace zenk {
namespace {

constexpr u32 VISITED = 1u << 31;
constexpr u32 RINGS_AT_ONCE = 4096;              // between two questions whether to stop
constexpr u32 SIDES_AT_ONCE = 1 << 20;           // of a ring as large as the page
constexpr std::size_t MOST_SIDES_KEPT = 50'000;  // a page has more, and what is made of it next takes their memory

// Asks whether to stop, once in many sides.
class RingWalk {
 public:
  explicit RingWalk(bool (*stopped)()) : stopped_(stopped) {}
  bool goes_on() {
    if (++sides_ % SIDES_AT_ONCE == 0 && stopped_) is_stopped_ = stopped_();
    return !is_stopped_;
  }
  bool is_stopped() const { return is_stopped_; }

 private:
  bool (*stopped_)();
  bool is_stopped_ = false;
  u32 sides_ = 0;
};

// Measures the ring that `first` belongs to; `start` becomes the side at which its codes start, the lowest and there
// the leftmost one.
Contour measure_ring(const List<Side>& sides, u32 first, u32& start, RingWalk& walk) {
  Contour c;
  c.hole = sides[first].upwards;
  i32 x = sides[first].x, left = x, right = x;
  u32 area = 0, lowest = 0, at = first;
  do {
    const Side& side = sides[at];
    const i32 height = side.bottom - side.top;
    c.steps += static_cast<u32>(height + std::abs(side.x - x));
    x = side.x;
    area += static_cast<u32>((side.upwards ? x : -x) * height);
    left = std::min(left, x), right = std::max(right, x);
    const u32 place = u32{side.bottom} << 16 | (0xffff - side.x);
    start = place > lowest ? at : start;
    lowest = std::max(lowest, place);
    at = side.next;
  } while (at != first && walk.goes_on());
  c.steps += static_cast<u32>(std::abs(sides[first].x - x));
  c.area = std::abs(static_cast<i32>(area));
  c.start_x = static_cast<i16>(sides[start].x);
  c.box = {left, sides[first].top, right, sides[start].bottom};
  return c;
}

// Packs direction codes, four a byte.
class CodeWriter {
 public:
  explicit CodeWriter(u8* to) : to_(to) {}

  // `count` times one code, then `count2` times another.
  void put(u64 code, u32 count, u64 code2, u32 count2) {
    if (count + count2 <= MOST) {
      append(repeat(code, count) | repeat(code2, count2) << 2 * count, count + count2);
    } else {
      put(code, count);
      put(code2, count2);
    }
  }
  void put(u64 code, u32 count) {
    for (; count > MOST; count -= MOST) append(repeat(code, MOST), MOST);
    append(repeat(code, count), count);
  }

 private:
  static constexpr u32 MOST = 28;  // codes that fit into a word behind a byte that has begun

  static u64 repeat(u64 code, u32 count) { return code * 0x5555555555555555 & ((u64{1} << 2 * count) - 1); }
  void append(u64 codes, u32 count) {
    begun_ |= codes << filled_;
    std::memcpy(to_, &begun_, 8);
    filled_ += 2 * count;
    to_ += filled_ / 8;
    begun_ >>= filled_ & ~7u;
    filled_ &= 7;
  }

  u8* to_;
  u64 begun_ = 0;   // the codes of the byte that has begun
  u32 filled_ = 0;  // bits of it
};
constexpr std::size_t CODES_AHEAD = 4096;  // bytes
constexpr std::size_t WRITER_SLACK = 8;    // the writer stores whole words

// Writes the codes of a ring, and the number of its contour into its sides.
void write_codes(List<Side>& sides, u32 start, u32 number, u8* to, RingWalk& walk) {
  CodeWriter codes(to);
  const bool hole = sides[start].upwards;
  i32 x = sides[start].x;
  // A hole begins with the side at its start, an outer contour ends with it.
  if (hole) codes.put(1, sides[start].bottom - sides[start].top);
  u32 at = start;
  do {
    const u32 next = sides[at].next;
    sides[at].next = VISITED | number;
    const Side& side = sides[next];
    const i32 dx = side.x - x;
    x = side.x;
    codes.put(dx < 0 ? 2 : 0, static_cast<u32>(std::abs(dx)), side.upwards ? 1 : 3,
              hole && next == start ? 0 : side.bottom - side.top);
    at = next;
  } while (at != start && walk.goes_on());
}

}  // namespace

ContourTree trace_rings(Rings& rings, bool (*stopped)()) {
  ContourTree tree;
  List<Side>& sides = rings.sides;
  // More than most pages need; what is never written takes no memory.
  tree.contours.reserve(rings.beginning_count);
  tree.codes.reserve(std::size_t{2} * rings.side_count);
  std::size_t bytes = 0;
  RingWalk walk(stopped);
  for (u32 i = 0; i < rings.beginning_count; ++i) {
    if (stopped && i % RINGS_AT_ONCE == 0 && stopped()) break;
    const Beginning b = rings.beginnings[i];
    if (sides[b.side].next & VISITED) continue;
    u32 start = b.side;
    Contour c = measure_ring(sides, b.side, start, walk);
    if (walk.is_stopped()) break;
    if (b.neighbour != NO_SIDE) {
      const u32 number = sides[b.neighbour].next & ~VISITED;
      const Contour& neighbour = tree.contours[number];
      c.parent = neighbour.hole != c.hole ? static_cast<i32>(number) : neighbour.parent;
    }
    c.first_byte = static_cast<u32>(bytes);
    const std::size_t end = bytes + (c.steps + 3) / 4;
    if (tree.codes.size() < end + WRITER_SLACK) tree.codes.resize(end + WRITER_SLACK + CODES_AHEAD);
    write_codes(sides, start, static_cast<u32>(tree.contours.size()), tree.codes.data() + bytes, walk);
    if (walk.is_stopped()) break;
    tree.contours.push_back(c);
    bytes = end;
  }
  tree.codes.resize(bytes);
  if (sides.room() > MOST_SIDES_KEPT) rings.sides.clear(), rings.beginnings.clear();
  return tree;
}

}  // namespace zenk
