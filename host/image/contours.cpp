// Tracing the contours of ink and of the holes in it, with their nesting.
//
// A contour alternates between vertical sides (the straight left and right edges of ink, any number of rows long) and
// horizontal steps from one side to another. Going down the image, a comparison of neighbouring rows gives the places
// where they differ: those are the horizontal steps, and each links the sides at its two ends. What results is a set
// of closed rings of sides, each of which is walked to measure it and to write its codes.
//
// Nesting needs no search: what stands directly left of a contour's first pixel is either the contour around it or a
// neighbour that lies in the same one.
#include <algorithm>
#include <bit>
#include <cstdlib>
#include <cstring>
#include <new>
#include <type_traits>

#include "host/base/bit_rows.h"
#include "host/image/image_ops.h"

namespace zenk {
namespace {

constexpr u32 NONE = ~u32{0};
constexpr u32 VISITED = 1u << 31;
constexpr i32 ROWS_AT_ONCE = 64;  // between two questions whether to stop
constexpr u32 RINGS_AT_ONCE = 4096;
constexpr u32 SIDES_AT_ONCE = 1 << 20;           // of a ring as large as the page
constexpr std::size_t MOST_SIDES_KEPT = 50'000;  // a page has more, and what is made of it next takes their memory

// A vertical piece of a contour. Contours keep the ink on their left hand: they run down its left edges and up its
// right ones. Sides are numbered in raster order of their upper ends.
struct Side {
  u32 next;  // the side that follows on the contour; once walked, VISITED and the number of the contour
  u16 x, top, bottom;
  u16 upwards;
};

// The left side of a place where ink or a hole has nothing of its kind above it. The first side of a contour is one.
struct Beginning {
  u32 side;
  u32 neighbour;  // the next side to the left in the same row, or NONE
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

// Pixel columns of a row, in ascending order.
class Columns {
 public:
  void clear() { count_ = 0; }
  u32 size() const { return count_; }
  i32 operator[](u32 i) const { return columns_[i]; }
  void append(u64 bits, i32 first) {
    for (; bits; ++count_) {
      const int bit = std::countl_zero(bits);
      bits ^= u64{1} << 63 >> bit;
      columns_[count_] = static_cast<u16>(first + bit);
    }
  }

 private:
  u32 count_ = 0;
  u16 columns_[MAX_ROW_WORDS * 64];
};

class SideLinker {
 public:
  SideLinker(const PIXELS& image, const tagRECT& area, Rings& rings)
      : image_(image),
        area_(area),
        words_(words_for(area.width() + 1)),
        crossing_(words_ * std::size_t{64}),
        rings_(rings) {}

  // False when it was stopped.
  bool run(bool (*stopped)()) {
    // A word of paper before each row spares the tests for its left end.
    u64 buffers[2][MAX_ROW_WORDS + 1] = {};
    u64 *upper = buffers[0] + 1, *lower = buffers[1] + 1;
    rings_.side_count = rings_.beginning_count = 0;
    for (i32 y = area_.top; y <= area_.bottom; ++y, std::swap(upper, lower)) {
      if (y < area_.bottom)
        read_bits(image_.image_data(0, y), area_.left, area_.width(), lower);
      else
        std::fill_n(lower, words_, 0);
      find_steps(upper, lower);
      link_sides(upper, lower, y);
      if (stopped && y % ROWS_AT_ONCE == 0 && stopped()) return false;
    }
    return true;
  }

 private:
  // The horizontal steps between two rows are the pixels where these differ. Where ink touches ink with a corner only,
  // one step ends and the next begins.
  void find_steps(const u64* upper, const u64* lower) {
    starts_.clear();
    ends_.clear();
    for (i32 i = 0; i < words_; ++i) {
      const u64 differs = upper[i] ^ lower[i];
      const u64 differs_before = differs >> 1 | (upper[i - 1] ^ lower[i - 1]) << 63;  // one pixel further left
      if (!(differs | differs_before)) continue;
      const u64 lower_edges = lower[i] ^ (lower[i] >> 1 | lower[i - 1] << 63);
      starts_.append(differs & (~differs_before | lower_edges), i * 64);
      ends_.append(differs_before & (~differs | lower_edges), i * 64);
    }
  }

  // Gives each step its two sides: at either end a side begins, or the one from above ends. None of the questions asked
  // here has a usual answer, so the loop computes instead of branching, and writes a side before it knows whether there
  // is one.
  void link_sides(const u64* upper, const u64* lower, i32 y) {
    const u32 steps = starts_.size();
    rings_.sides.make_room(rings_.side_count + 2 * std::size_t{steps} + 1);
    Side* const sides = rings_.sides.data();
    u32* const crossing = crossing_.data();
    u32 count = rings_.side_count, begun = 0;
    i32 last_end = -1;
    u32 above_last_end = 0;
    for (u32 i = 0; i < steps; ++i) {
      const i32 start = starts_[i], end = ends_[i];
      const u32 ink_above = pixel(upper, start);
      // Beyond the end of a step under ink, ink in the lower row begins a side; beyond one over ink, paper in both
      // rows.
      const auto begins = [&](i32 beyond) {
        const u32 above = pixel(upper, beyond), below = pixel(lower, beyond);
        return (ink_above & below) | ((ink_above | above | below) ^ 1);
      };
      const u32 left_begins = begins(start - 1), right_begins = begins(end);

      // Where the last step ended with a new side, the one from above has left its place already.
      const u32 left_above = choose(start == last_end, above_last_end, crossing[start]);
      const u32 left = choose(left_begins, count, left_above);
      crossing[start] = choose(left_begins, count, crossing[start]);
      begin_side(sides[count], start, y, ink_above);
      count += left_begins;

      last_end = end;
      above_last_end = crossing[end];
      const u32 right = choose(right_begins, count, above_last_end);
      crossing[end] = right;
      begin_side(sides[count], end, y, ink_above ^ 1);
      count += right_begins;

      sides[left].bottom = sides[right].bottom = static_cast<u16>(y);  // that of a new side changes when it ends
      sides[choose(ink_above, left, right)].next = choose(ink_above, right, left);
      begun_[begun] = static_cast<u16>(start);
      begun += left_begins & right_begins;
    }
    rings_.side_count = count;
    rings_.beginnings.make_room(rings_.beginning_count + std::size_t{begun});
    for (u32 i = 0; i < begun; ++i)
      rings_.beginnings[rings_.beginning_count++] = {crossing[begun_[i]], side_before(begun_[i], lower)};
  }

  void begin_side(Side& side, i32 column, i32 y, u32 upwards) const {
    side.x = static_cast<u16>(area_.left + column);
    side.top = static_cast<u16>(y);
    side.upwards = static_cast<u16>(upwards);
  }

  static u32 pixel(const u64* row, i32 x) { return row[x >> 6] << (x & 63) >> 63; }
  static u32 choose(u32 condition, u32 yes, u32 no) { return no ^ ((yes ^ no) & (0 - condition)); }

  // The side that crosses a row next to the left of a pixel edge.
  u32 side_before(i32 column, const u64* row) const {
    if (column == 0) return NONE;
    const i32 last = column - 1;
    const u64 flip = pixel(row, last) ? ~u64{0} : 0;  // looks for the last pixel of the other kind
    i32 i = last / 64;
    u64 word = (row[i] ^ flip) & leading_ones(last % 64);
    while (!word && i >= 0) word = row[--i] ^ flip;
    return word ? crossing_[i * 64 + 64 - std::countr_zero(word)] : NONE;
  }

  const PIXELS& image_;
  const tagRECT area_;
  const i32 words_;
  std::vector<u32> crossing_;  // the side that crosses the row at each pixel edge
  Columns starts_, ends_;      // of the steps between two rows
  u16 begun_[MAX_ROW_WORDS * 64];
  Rings& rings_;
};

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

ContourTree ImageSegmentContour(const PIXELS& image, const I2BOX* area, bool (*stopped)()) {
  ContourTree tree;
  const tagRECT whole{0, 0, image.x_size(), image.y_size()};
  const tagRECT cut = area ? intersection(to_rect(*area), whole) : whole;
  if (image.empty() || image.bits_per_pixel() != 1 || cut.is_empty()) return tree;

  // The thread keeps this memory for its next image: there are many small ones.
  static thread_local Rings rings;
  if (!SideLinker(image, cut, rings).run(stopped)) rings.beginning_count = 0;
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
    if (b.neighbour != NONE) {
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

int ImageContur(const PIXELS& image, I2COORD start, u8* codes, int capacity, const I2BOX* clip) {
  const tagRECT whole{0, 0, image.x_size(), image.y_size()};
  const tagRECT cut = clip ? intersection(to_rect(*clip), whole) : whole;
  if (image.empty() || image.bits_per_pixel() != 1) return 0;
  i32 x = start.x, y = start.y;
  // The pixels before the corner (x, y) on either hand of someone who looks into a direction.
  const auto is_ink = [&](int direction, bool right_hand) {
    const i32 px = x - (direction == 2 || direction == (right_hand ? 3 : 1));
    const i32 py = y - (direction == 1 || direction == (right_hand ? 2 : 0));
    const bool inside = px >= cut.left && px < cut.right && py >= cut.top && py < cut.bottom;
    return inside && *image.image_data(px, py) >> (7 - px % 8) & 1;
  };
  int first = 0;
  while (first < 4 && !(is_ink(first, false) && !is_ink(first, true))) ++first;
  if (first == 4) return 0;
  int direction = first, steps = 0;
  do {
    if (steps < capacity) codes[steps] = static_cast<u8>(direction);
    ++steps;
    x += (direction == 0) - (direction == 2);
    y += (direction == 3) - (direction == 1);
    if (is_ink(direction, true))
      direction = (direction + 3) % 4;  // ink holds together over corners
    else if (!is_ink(direction, false))
      direction = (direction + 1) % 4;
  } while (x != start.x || y != start.y || direction != first);
  return steps <= capacity ? steps : capacity - steps;
}

std::vector<tagRECT> ImageSegmentation(const CImage& image, const tagRECT* area, bool (*stopped)()) {
  PIXELS view;
  view.assign(image.width, image.height, image.stride, image.bpp, const_cast<u8*>(image.data), false, 0, 0);
  const tagRECT cut = area ? intersection(*area, image.bounds()) : image.bounds();
  const I2BOX box = to_box(cut);
  std::vector<tagRECT> boxes;
  for (const Contour& c : ImageSegmentContour(view, &box, stopped).contours)
    if (!c.hole) boxes.push_back(to_rect(c.box));
  return boxes;
}

}  // namespace zenk
