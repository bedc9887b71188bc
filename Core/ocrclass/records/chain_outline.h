// Chain-coded outlines: the edge of a connected piece of ink, or of a hole in one, as unit steps along pixel corners.
//
// Step codes: 0 +x, 1 -y, 2 -x, 3 +y; four a byte, the first in the low bits. The points of an outline of n steps are
// p0 = start to p(n-1), each taken before its step; the last step leads back to p0. A single pixel at (x, y) has four
// steps, the box (x, y, x+1, y+1) and area 1.
#pragma once

#include <cassert>
#include <memory>
#include <span>

#include "Core/ocrclass/base/owned_list.h"
#include "Core/ocrclass/records/chop_point.h"
#include "Core/ocrclass/records/outline_node.h"

namespace zenk {

struct Contour;
struct ContourTree;

inline constexpr I2COORD STEP_VECTORS[4] = {{1, 0}, {0, -1}, {-1, 0}, {0, 1}};
constexpr I2COORD step_vector(int code) { return STEP_VECTORS[code & 3]; }

// The packed codes. Short chains, which are most of a speckled page, lie in the record itself.
class STEP_CODES {
 public:
  STEP_CODES() = default;
  ~STEP_CODES() { clear(); }
  STEP_CODES(const STEP_CODES&) = delete;
  STEP_CODES& operator=(const STEP_CODES&) = delete;

  static constexpr i32 bytes_for(i32 steps) { return (steps + 3) / 4; }
  i32 size() const { return size_; }  // bytes
  const u8* data() const { return size_ <= NEAR ? near_ : far_; }
  u8* data() { return size_ <= NEAR ? near_ : far_; }
  // Room for that many steps; the contents are undefined, but for the spare codes of the last byte, which are 0.
  u8* resize(i32 steps);
  void clear() {
    if (size_ > NEAR) delete[] far_;
    size_ = 0;
  }

 private:
  static constexpr i32 NEAR = 20;
  i32 size_ = 0;
  union {
    u8 near_[NEAR];
    u8* far_;
  };
};

struct POLY_STEP final : POLY_BASE {
  STEP_CODES steps;
  OWNED_DLIST<CHOP_PT> chops;
  bool chops_postponed = false;  // they are found when somebody asks for them

  POLY_STEP() : POLY_BASE(POLYT_STEP) {}
  ~POLY_STEP() override;
};

// The node as an outline, or null when it is none.
inline POLY_STEP* as_outline(POLY_BASE* node) {
  return node && node->kind == POLYT_STEP ? static_cast<POLY_STEP*>(node) : nullptr;
}
inline const POLY_STEP* as_outline(const POLY_BASE* node) {
  return node && node->kind == POLYT_STEP ? static_cast<const POLY_STEP*>(node) : nullptr;
}

// --- Reading steps ---

inline int step_code_at(const POLY_STEP& outline, i32 i) { return outline.steps.data()[i >> 2] >> (i & 3) * 2 & 3; }
inline I2COORD step_vector_at(const POLY_STEP& outline, i32 i) { return STEP_VECTORS[step_code_at(outline, i)]; }
// Unpacks the codes from step `first` on, one a byte.
void outline_get_steps(const POLY_STEP& outline, i32 first, std::span<u8> out);

// Calls visit(x, y, code) for every point, before its step. This is the way to walk a whole outline.
template <class VISIT>
inline void for_each_step(const POLY_STEP& outline, VISIT&& visit) {
  i32 x = outline.start.x, y = outline.start.y;
  const u8* bytes = outline.steps.data();
  u32 codes = 0;
  for (i32 i = 0; i < outline.count; ++i) {
    if ((i & 3) == 0) codes = *bytes++;
    const int code = codes & 3;
    codes >>= 2;
    visit(x, y, code);
    x += STEP_VECTORS[code].x;
    y += STEP_VECTORS[code].y;
  }
}

// How many steps from one on have that code, but for more than `most`, and not around the chain's end.
inline i32 count_equal_steps(const POLY_STEP& outline, i32 from, int code, i32 most = 2147483647) {
  const u8* bytes = outline.steps.data();
  const u8 four = static_cast<u8>(code * 0x55);
  const i32 end = most < outline.count - from ? from + most : outline.count;
  i32 i = from;
  while (i < end && step_code_at(outline, i) == code)
    if (++i % 4 == 0)
      while (i + 4 <= end && bytes[i / 4] == four) i += 4;
  return i - from;
}

// A place on an outline that can go either way, around the start as well. The outline must have steps.
class OUTLINE_WALKER {
 public:
  explicit OUTLINE_WALKER(const POLY_STEP& outline) : x(outline.start.x), y(outline.start.y), outline_(&outline) {
    assert(outline.count > 0);
  }

  i32 index = 0;
  i32 x, y;
  int code() const { return step_code_at(*outline_, index); }  // of the step that leaves the point
  void next() {
    const I2COORD v = STEP_VECTORS[code()];
    x += v.x, y += v.y;
    if (++index == outline_->count) index = 0;
  }
  void previous() {
    if (--index < 0) index = outline_->count - 1;
    const I2COORD v = STEP_VECTORS[code()];
    x -= v.x, y -= v.y;
  }

 private:
  const POLY_STEP* outline_;
};

// --- Making and copying outlines ---

// Each gives the outline a new chain: its children go, parent is null, flags and height are 0.

// Sets the outline from a chain of codes, one a byte, with box, area, measure, flags and shape class. Steps that run
// back at once are taken out, which may move the start. Uses `codes` as its working space; the final number of steps.
i32 outline_set_chain(POLY_STEP& outline, I2COORD start, std::span<u8> codes);
// A contour as the host traced it, with its box and area.
void outline_from_contour(POLY_STEP& outline, const ContourTree& tree, const Contour& contour);
// Takes everything as given, for readers of files; the packed codes of n steps are to be written to the bytes returned.
std::span<u8> outline_setup_steps(POLY_STEP& outline, I2COORD start, const I2BOX& box, i32 area, i32 measure, i32 n);
// Sets measure, shape class and POLY_INVALID of a page's outline from its chain, for those who wrote that themselves.
void outline_measure_shape(POLY_STEP& outline);
inline void outline_set_step_code(POLY_STEP& outline, i32 i, int code) {
  u8& byte = outline.steps.data()[i >> 2];
  const int shift = (i & 3) * 2;
  byte = static_cast<u8>((byte & ~(3 << shift)) | (code & 3) << shift);
}

// Steps and fields of the source, its parent too; not its children, chop points, shape class and flags2.
void outline_assign(POLY_STEP& outline, const POLY_STEP& source);
// A deep copy with chop points, linked among each other, and children (outlines and regions). It stands in no list but
// has the source's parent. The source's chop points keep links to their copies until outline_chops_unlink.
std::unique_ptr<POLY_STEP> outline_copy(POLY_STEP& source);

}  // namespace zenk
