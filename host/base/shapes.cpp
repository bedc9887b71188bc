/*
 * Does set algebra on areas kept as bands of rectangles. combine goes down two areas at once and
 * cuts at each row where one of them changes; combine_spans does the same from left to right and
 * asks a predicate which stretches to keep, and BAND_WRITER joins what touches. Union,
 * intersection and difference differ in the predicate, and some of the tests look whether such a
 * result is empty. combine needs sorted rectangles that are not empty, so united and Insert drop
 * the empty ones.
 */
#include "host/base/shapes.h"

#include <algorithm>
#include <limits>

namespace zenk {
namespace {

using RECTS = std::vector<tagRECT>;

// Goes over the bands of a shape from top to bottom.
class BANDS {
 public:
  explicit BANDS(const RECTS& rects) : rects_(rects) { find_end(); }

  bool at_end() const { return first_ == rects_.size(); }
  // Past the last band, top and bottom answer the greatest number, so the minimum in combine picks
  // the other area without a special case.
  i32 top() const { return at_end() ? std::numeric_limits<i32>::max() : rects_[first_].top; }
  i32 bottom() const { return at_end() ? std::numeric_limits<i32>::max() : rects_[first_].bottom; }
  std::span<const tagRECT> spans() const { return {rects_.data() + first_, end_ - first_}; }
  void next() {
    first_ = end_;
    find_end();
  }

 private:
  void find_end() {
    for (end_ = first_; end_ < rects_.size() && rects_[end_].top == rects_[first_].top;) ++end_;
  }
  const RECTS& rects_;
  std::size_t first_ = 0, end_ = 0;
};

// Collects bands. One that goes on as the band above it did makes that one longer.
class BAND_WRITER {
 public:
  void begin(i32 top, i32 bottom) { top_ = top, bottom_ = bottom, first_ = rects_.size(); }
  void add(i32 left, i32 right) {
    // Joins 0..5 and 5..9 to 0..9; the test of first_ keeps the band above out of it.
    if (rects_.size() > first_ && rects_.back().right == left)
      rects_.back().right = right;
    else
      rects_.push_back({left, top_, right, bottom_});
  }
  void end() {
    const std::size_t count = rects_.size() - first_;
    // A band 10..15 with the same spans as a band 0..10 above it is dropped, and that one grows to
    // 0..15. Without this, equal areas could have different rectangles and compare as unequal.
    const bool goes_on =
        count > 0 && count == first_ - last_ && rects_[last_].bottom == top_ &&
        std::equal(rects_.begin() + static_cast<std::ptrdiff_t>(first_), rects_.end(),
                   rects_.begin() + static_cast<std::ptrdiff_t>(last_),
                   [](const tagRECT& a, const tagRECT& b) { return a.left == b.left && a.right == b.right; });
    if (goes_on) {
      rects_.resize(first_);
      for (std::size_t i = last_; i < first_; ++i) rects_[i].bottom = bottom_;
    } else if (count > 0) {
      // An empty band leaves last_ alone; the next band then begins below that bottom and is not
      // joined across the gap.
      last_ = first_;
    }
  }
  RECTS take() { return std::move(rects_); }

 private:
  RECTS rects_;
  i32 top_ = 0, bottom_ = 0;
  std::size_t first_ = 0, last_ = 0;  // where this band begins, and the one above it
};

// Pixels of one row for which `keeps(in a, in b)` holds.
template <class KEEPS>
void combine_spans(std::span<const tagRECT> a, std::span<const tagRECT> b, KEEPS keeps, BAND_WRITER& out) {
  static constexpr i32 END = std::numeric_limits<i32>::max();
  std::size_t i = 0, j = 0;
  const auto edge = [](std::span<const tagRECT> spans, std::size_t at, i32 x) {
    return at == spans.size() ? END : x < spans[at].left ? spans[at].left : spans[at].right;
  };
  // x jumps from edge to edge: for 2..8 and 5..12 it asks about 2..5, 5..8 and 8..12. The stretch
  // before the first edge is asked about too, so keeps(false, false) must be false.
  for (i32 x = std::numeric_limits<i32>::min();;) {
    while (i < a.size() && a[i].right <= x) ++i;
    while (j < b.size() && b[j].right <= x) ++j;
    const i32 next = std::min(edge(a, i, x), edge(b, j, x));
    if (next == END) return;
    if (keeps(i < a.size() && a[i].left <= x, j < b.size() && b[j].left <= x)) out.add(x, next);
    x = next;
  }
}

template <class KEEPS>
RECTS combine(const RECTS& a, const RECTS& b, KEEPS keeps) {
  BANDS upper(a), other(b);
  BAND_WRITER out;
  i32 y = std::min(upper.top(), other.top());
  while (!upper.at_end() || !other.at_end()) {
    const bool in_a = upper.top() <= y, in_b = other.top() <= y;
    // An area that has this row lasts until its bottom, one that has not stays away until its top;
    // before the nearer of these nothing changes. Rows 0..10 and 4..6 give 0..4, 4..6 and 6..10.
    const i32 end = std::min(in_a ? upper.bottom() : upper.top(), in_b ? other.bottom() : other.top());
    if (in_a || in_b) {
      out.begin(y, end);
      combine_spans(in_a ? upper.spans() : std::span<const tagRECT>(),
                    in_b ? other.spans() : std::span<const tagRECT>(), keeps, out);
      out.end();
    }
    y = end;
    if (upper.bottom() <= y) upper.next();
    if (other.bottom() <= y) other.next();
  }
  return out.take();
}

constexpr auto EITHER = [](bool a, bool b) { return a || b; };
constexpr auto BOTH = [](bool a, bool b) { return a && b; };
constexpr auto FIRST_ALONE = [](bool a, bool b) { return a && !b; };

RECTS united(std::span<const tagRECT> rects) {
  if (rects.empty()) return {};
  if (rects.size() == 1) return rects[0].is_empty() ? RECTS() : RECTS{rects[0]};
  const std::size_t half = rects.size() / 2;
  return combine(united(rects.first(half)), united(rects.subspan(half)), EITHER);
}

}  // namespace

SSFT_Shape::SSFT_Shape(std::span<const tagRECT> rects) : rects_(united(rects)) {}

void SSFT_Shape::Insert(const tagRECT& rect) {
  if (!rect.is_empty()) rects_ = rects_.empty() ? RECTS{rect} : combine(rects_, {rect}, EITHER);
}
void SSFT_Shape::Union(const SSFT_Shape& other) {
  if (!other.IsEmpty()) rects_ = combine(rects_, other.rects_, EITHER);
}
// No shortcut for an empty `other`, since it has to leave this shape empty.
void SSFT_Shape::InterSection(const SSFT_Shape& other) { rects_ = combine(rects_, other.rects_, BOTH); }
void SSFT_Shape::Remove(const SSFT_Shape& other) {
  if (!other.IsEmpty()) rects_ = combine(rects_, other.rects_, FIRST_ALONE);
}

bool SSFT_Shape::IsIntersect(const tagRECT& rect) const {
  return std::ranges::any_of(rects_, [&rect](const tagRECT& own) { return !intersection(own, rect).is_empty(); });
}
bool SSFT_Shape::IsIntersect(const SSFT_Shape& other) const { return !combine(rects_, other.rects_, BOTH).empty(); }
bool SSFT_Shape::IsContain(const tagRECT& rect) const {
  // Counts down the area still uncovered, which works because the shape's own rectangles share no
  // pixel: 10 by 4 less 6 by 4 and 4 by 4 leaves 0. A rectangle of no width or height counts as
  // contained, even in an empty shape.
  i64 left_over = i64{rect.width()} * rect.height();
  for (const tagRECT& own : rects_)
    if (const tagRECT common = intersection(own, rect); !common.is_empty())
      left_over -= i64{common.width()} * common.height();
  return left_over <= 0;
}
bool SSFT_Shape::IsContain(const SSFT_Shape& other) const { return combine(other.rects_, rects_, FIRST_ALONE).empty(); }

tagRECT SSFT_Shape::GetBoundRectangle() const {
  if (rects_.empty()) return {};
  tagRECT box = rects_.front();
  for (const tagRECT& rect : rects_) box = zenk::united(box, rect);
  return box;
}

bool SSFT_Shape::IsPizzaBox() const {
  for (std::size_t i = 1; i < rects_.size(); ++i) {
    const tagRECT &above = rects_[i - 1], &rect = rects_[i];
    // Two rectangles of one band have the same top and fail the first test. Columns 0..5 above
    // 5..9 meet in a corner only and fail as well.
    if (rect.top != above.bottom || rect.left >= above.right || above.left >= rect.right) return false;
  }
  return !rects_.empty();
}

}  // namespace zenk
