/*
 * Reduces the rectangles of a picture to a plainer set that covers nearly the same area, and
 * returns them as chains, each a stack read from top to bottom. RECT_SIMPLIFIER works on one list
 * in place: three passes of cutting, joining and bridging, with x and y exchanged before the
 * second and the third, so that code written for one direction serves both. The chains then have
 * their edges snapped, thin rows joined and small steps evened out. That order matters, as
 * snapping makes edges equal and joining looks for equal edges.
 */
#include "Engine/pcon/rectangles/graphic_rects.h"

#include <algorithm>
#include <cstdlib>

namespace zenk {

namespace {

// Compared with a whole-number quotient: 130 by 10 gives 13 and is a sliver, 129 by 10 gives 12
// and is not.
constexpr i32 SLENDER = 12;             // times longer than thick: a sliver
constexpr i32 MARGIN = 4;               // between what is added and obstacles
constexpr std::size_t TOO_MANY = 2000;  // a halftone in pieces; they stay as they are

// Right and bottom edges lie outside a rectangle, so two that merely touch share nothing.
bool share_columns(const tagRECT& a, const tagRECT& b) { return a.left < b.right && b.left < a.right; }
bool share_rows(const tagRECT& a, const tagRECT& b) { return a.top < b.bottom && b.top < a.bottom; }
// Its own inverse: the same call turns a rectangle back.
tagRECT turned(const tagRECT& r) { return {r.top, r.left, r.bottom, r.right}; }
tagSIZE turned(const tagSIZE& s) { return {s.cy, s.cx}; }

class RECT_SIMPLIFIER {
 public:
  RECT_SIMPLIFIER(std::vector<tagRECT> rects, std::span<const tagRECT> obstacles, const GRAPHIC_PAGE& page)
      : rects_(std::move(rects)), obstacles_(obstacles.begin(), obstacles.end()), page_(page) {
    // The columns are taken once, from the rectangles as they came in, and are not built again
    // after merging.
    build_column_boxes();
  }

  std::vector<tagRECT> simplified() {
    simplify_rect_list_pass();
    // The number of turns must be even, or the rectangles would come out with x and y exchanged.
    for (int turns = 0; turns < 2; ++turns) {
      transpose_and_merge();
      simplify_rect_list_pass();
    }
    drop_thin();
    return std::move(rects_);
  }

 private:
  void simplify_rect_list_pass() {
    simplify_rects();
    bridge_vertical_gaps();
  }

  void transpose_and_merge() {
    // All three lists, the resolution and the page size must turn together, since later steps
    // compare them with each other.
    for (std::vector<tagRECT>* list : {&rects_, &obstacles_, &columns_})
      for (tagRECT& rect : *list) rect = turned(rect);
    page_.dpi = turned(page_.dpi);
    page_.size = turned(page_.size);
    merge_side_by_side_nodes();
  }

  void remove(std::size_t i) {
    // The last rectangle takes the free place, so the order is lost and index i now names another
    // one. Callers must write to a rectangle they keep before they remove its partner.
    rects_[i] = rects_.back();
    rects_.pop_back();
  }

  // --- One against the other, until nothing changes ---

  void simplify_rects() {
    // Cuts, fillings and bridges can give each other new work, so the number of sweeps is bounded.
    // A sweep that changes nothing ends the loop earlier.
    constexpr int MOST_SWEEPS = 21;
    trim_slivers();
    for (int sweep = 0; sweep < MOST_SWEEPS && sweep_once(); ++sweep) {
    }
  }

  bool sweep_once() {
    bool changed = false;
    for (std::size_t i = 0; i < rects_.size(); ++i) {
      while (i < rects_.size() && rects_[i].is_empty()) remove(i), changed = true;
      // The size is read anew each time, as the steps below add and remove rectangles. Both orders
      // of a pair come up, (i, j) and later (j, i).
      for (std::size_t j = 0; i < rects_.size() && j < rects_.size(); ++j) {
        if (i == j || !may_meet(rects_[i], rects_[j])) continue;
        // After a removal an index may lie past the end or name another rectangle. This checks the
        // first; the edge comparison behind it is made afresh for whatever stands there now.
        const auto both_stand = [&] { return i < rects_.size() && j < rects_.size(); };
        changed |= separate_overlapping_rects(i, j);
        if (both_stand() && rects_[i].right == rects_[j].left) changed |= retile_side_by_side(i, j);
        if (both_stand() && rects_[i].left == rects_[j].right) changed |= retile_side_by_side(j, i);
        if (both_stand() && rects_[i].bottom == rects_[j].top) changed |= fill_corners_stacked(i, j);
        if (both_stand() && rects_[i].top == rects_[j].bottom) changed |= fill_corners_stacked(j, i);
        if (both_stand() && rects_[i].right == rects_[j].left) changed |= fill_corners_side_by_side(i, j);
        if (both_stand() && rects_[i].left == rects_[j].right) changed |= fill_corners_side_by_side(j, i);
        if (both_stand()) changed |= bridge_rect_gap(i, j);
      }
    }
    return changed;
  }

  // Most pairs lie far apart: this leaves them out at once.
  bool may_meet(const tagRECT& a, const tagRECT& b) const {
    // An eighth of an inch, 37 pixels at 300 dpi, is also the widest gap that bridge_rect_gap
    // closes, so no pair it could join is left out.
    const i32 x = page_.dpi.cx / 8, y = page_.dpi.cy / 8;
    return a.left <= b.right + x && b.left <= a.right + x && a.top <= b.bottom + y && b.top <= a.bottom + y;
  }

  // Cuts what both cover out of one of them.
  bool separate_overlapping_rects(std::size_t a, std::size_t b) {
    tagRECT &one = rects_[a], &other = rects_[b];
    if (intersection(one, other).is_empty()) return false;
    const auto nested = [](i32 a0, i32 a1, i32 b0, i32 b1) { return (a0 >= b0 && a1 <= b1) || (b0 >= a0 && b1 <= a1); };
    std::size_t cut = a;
    // One lies within the columns of the other. The narrower one is cut, so that the wide one
    // stays whole.
    if (nested(one.left, one.right, other.left, other.right)) {
      const bool is_first = one.width() <= other.width();
      tagRECT &narrow = is_first ? one : other, &wide = is_first ? other : one;
      cut = is_first ? a : b;
      // Keeps the longer end that sticks out, the lower one if they are equal. With the narrow one
      // in rows 0 to 100 and the wide one in 30 to 60, 40 rows remain below against 30 above, so
      // the narrow one starts at 60.
      if (narrow.bottom - wide.bottom >= wide.top - narrow.top)
        narrow.top = wide.bottom;
      else
        narrow.bottom = wide.top;
    } else if (one.top > other.top && one.bottom > other.bottom) {
      // The two are staggered: the one that reaches further down gives up its top rows, over its
      // whole width.
      one.top = other.bottom;
    } else if (one.top < other.top && one.bottom < other.bottom) {
      one.bottom = other.top;
    } else {
      // Here one lies within the rows of the other, and the lower in height is cut at its left or
      // right in the same way.
      const bool is_first = one.height() <= other.height();
      tagRECT &low = is_first ? one : other, &high = is_first ? other : one;
      cut = is_first ? a : b;
      if (low.right - high.right >= high.left - low.left)
        low.left = high.right;
      else
        low.right = high.left;
    }
    // One that lay wholly inside the other has turned inside out: rows 10 to 20 within 0 to 40
    // become 10 to 0.
    if (rects_[cut].is_empty()) remove(cut);
    return true;
  }

  // Two side by side that are level above or below: the lower one gets the whole width. The area stays the same.
  bool retile_side_by_side(std::size_t a, std::size_t b) {
    tagRECT &left = rects_[a], &right = rects_[b];
    const bool tops = left.top == right.top, bottoms = left.bottom == right.bottom;
    if (!tops && !bottoms) return false;
    if (tops && bottoms) {
      // Must come before remove, which may move this very rectangle to index a.
      right.left = left.left;
      remove(a);
      return true;
    }
    // Low means of less height here, not further down the page.
    const bool left_is_low = left.height() < right.height();
    tagRECT &low = left_is_low ? left : right, &high = left_is_low ? right : left;
    // Example with level tops: 10 wide and 5 high beside 10 wide and 20 high. The low one becomes
    // 20 by 5, the high one 10 by 15, and the area is 250 before and after.
    low.left = std::min(left.left, right.left), low.right = std::max(left.right, right.right);
    if (tops)
      high.top = low.bottom;
    else
      high.bottom = low.top;
    return true;
  }

  // --- Notches beside two that touch ---

  // A free corner: it lies beside one rectangle and along the edge of the other one.
  struct NOTCH {
    tagRECT area;
    bool is_left, is_above;  // of the corner in which the two meet
    // Index of the rectangle in whose rows the notch lies, the one that can be widened into it.
    std::size_t beside;
  };

  // What comes near pushes back one of the two outer sides, so that more is left.
  static void keep_clear(NOTCH& notch, const tagRECT& obstacle, i32 margin) {
    tagRECT& area = notch.area;
    const tagRECT grown{obstacle.left - margin, obstacle.top - margin, obstacle.right + margin,
                        obstacle.bottom + margin};
    if (intersection(area, grown).is_empty()) return;
    // Two ways to give way: less height or less width. Just the outer sides move, so what is left
    // still lies against both rectangles. For an area of 100 by 20, losing 5 rows leaves 1500 and
    // losing 30 columns leaves 1400, so the rows go.
    tagRECT flat = area, narrow = area;
    (notch.is_above ? flat.top : flat.bottom) = notch.is_above ? grown.bottom : grown.top;
    (notch.is_left ? narrow.left : narrow.right) = notch.is_left ? grown.right : grown.left;
    // An area that is negative both ways would have a positive product, hence the 0 for empty
    // ones.
    const auto size = [](const tagRECT& r) { return r.is_empty() ? 0 : i64{r.width()} * r.height(); };
    area = size(flat) >= size(narrow) ? flat : narrow;
  }

  bool fill_corners_stacked(std::size_t a, std::size_t b) { return fill_corners<false>(a, b); }
  bool fill_corners_side_by_side(std::size_t a, std::size_t b) { return fill_corners<true>(a, b); }

  // `a` stands right above `b`; ACROSS: right on its left.
  template <bool ACROSS>
  bool fill_corners(std::size_t a, std::size_t b) {
    // Lets the code below think of one above the other in both cases. As turning is its own
    // inverse, view also brings results back to the page.
    const auto view = [](const tagRECT& r) { return ACROSS ? turned(r) : r; };
    // Copies, because rects_ may grow and move in the loop below.
    const tagRECT above = view(rects_[a]), below = view(rects_[b]);
    if (above.left == below.left && above.right == below.right) {
      (ACROSS ? rects_[a].right : rects_[a].bottom) = below.bottom;
      remove(b);
      return true;
    }
    // The callers have compared one pair of edges only, so the two may lie in quite different
    // columns.
    if (!share_columns(above, below)) return false;
    // On each side the wider rectangle leaves room beside the narrower one, so at most two of the
    // four are not empty. With 20 to 80 above 0 to 100 these are 0 to 20 and 80 to 100, both
    // beside the upper one.
    const NOTCH notches[] = {{{below.left, above.top, above.left, above.bottom}, true, true, a},
                             {{above.right, above.top, below.right, above.bottom}, false, true, a},
                             {{above.left, below.top, below.left, below.bottom}, true, false, b},
                             {{below.right, below.top, above.right, below.bottom}, false, false, b}};
    bool widened = false;
    for (NOTCH notch : notches) {
      if (notch.area.is_empty()) continue;
      // Remembered to see later whether the notch still has its full height.
      const i32 far_edge = notch.is_above ? notch.area.top : notch.area.bottom;
      for (const tagRECT& obstacle : obstacles_) keep_clear(notch, view(obstacle), MARGIN);
      // Other rectangles of the picture may be touched, so they need no margin.
      for (const tagRECT& other : rects_) keep_clear(notch, view(other), 0);
      if (notch.area.is_empty()) continue;
      // Read again, not taken from above or below: the notch on the other side may have widened it
      // already.
      tagRECT beside = view(rects_[notch.beside]);
      // At full height the notch can be added to its neighbour by moving one side. A shorter one
      // would leave a step, so it becomes a rectangle of its own.
      if ((notch.is_above ? notch.area.top : notch.area.bottom) == far_edge) {
        (notch.is_left ? beside.left : beside.right) = notch.is_left ? notch.area.left : notch.area.right;
        rects_[notch.beside] = view(beside);
        widened = true;
      } else {
        rects_.push_back(view(notch.area));
      }
    }
    // A new piece alone does not ask for another sweep, but the running sweep still reaches it at
    // the end of the list.
    return widened;
  }

  // --- Gaps ---

  bool bridge_rect_gap(std::size_t a, std::size_t b) {
    const tagRECT one = rects_[a], other = rects_[b];
    tagRECT bridge;
    int mode;
    // Tests only for one above or left of the other. The opposite case comes up when the sweep
    // meets the pair in the other order.
    if (one.bottom < other.top && other.top - one.bottom <= page_.dpi.cy / 8 && share_columns(one, other)) {
      bridge =
          narrowed({std::max(one.left, other.left), one.bottom, std::min(one.right, other.right), other.top}, false);
      mode = 2;
    } else if (one.right < other.left && other.left - one.right <= page_.dpi.cx / 8 && share_rows(one, other)) {
      bridge =
          narrowed({one.right, std::max(one.top, other.top), other.left, std::min(one.bottom, other.bottom)}, true);
      mode = 0;
    } else {
      return false;
    }
    // The mode asks whether the bridge is too slender across the way it leads: mode 2 tests its
    // width between stacked rectangles, mode 0 its height between those side by side.
    if (bridge.is_empty() || rect_is_sliver(mode, bridge, page_)) return false;
    rects_.push_back(bridge);
    return true;
  }

  // The part of a bridge that nothing reaches into.
  tagRECT narrowed(const tagRECT& bridge, bool across) const {
    // Works as if the gap lay between an upper and a lower rectangle. Only the sides are moved, as
    // a bridge that lost rows would no longer reach both ends.
    tagRECT free = across ? turned(bridge) : bridge;
    const auto keep_clear = [&](const tagRECT& rect, i32 margin) {
      const tagRECT r = across ? turned(rect) : rect;
      if (free.is_empty() || r.bottom <= free.top || r.top >= free.bottom || r.right + margin <= free.left ||
          r.left - margin >= free.right)
        return;
      // Keeps what is right of the obstacle, if there is something, else what is left of it. In a
      // bridge from 0 to 100, an obstacle at 40 to 50 with margin 4 leaves 54 to 100; one at 60 to
      // 100 leaves 0 to 56.
      if (free.right > r.right)
        free.left = r.right + margin;
      else
        free.right = r.left - margin;
    };
    for (const tagRECT& obstacle : obstacles_) keep_clear(obstacle, MARGIN);
    for (const tagRECT& rect : rects_) keep_clear(rect, 0);
    return across ? turned(free) : free;
  }

  // Wider gaps than the others, within a column.
  void bridge_vertical_gaps() {
    const std::size_t most = 2 * rects_.size() + 1;  // each bridge closes one
    for (bool added = true; added && rects_.size() < most;) {
      added = false;
      for (std::size_t i = 0; i < rects_.size(); ++i) {
        const tagRECT a = rects_[i];
        const tagRECT* b = next_below(a);
        // A gap that has been bridged ends here next time, since the bridge itself then begins at
        // a.bottom.
        if (!b || b->top == a.bottom) continue;
        // Copied before push_back, which may move the list and leave b dangling.
        const tagRECT below = *b;
        const i32 gap = below.top - a.bottom, common = std::min(a.right, below.right) - std::max(a.left, below.left);
        const i32 both = std::max(a.right, below.right) - std::min(a.left, below.left);
        // At 300 dpi, gaps up to 50 pixels need no more than a common column, those up to 75 also
        // a common width of a fifth of the whole span. With a gap of 60 and a span of 200, a
        // common width of 40 is enough and 30 is not.
        if (gap > page_.dpi.cy / 4 || (gap > page_.dpi.cy / 6 && 5 * common < both) || !in_one_column(a, below))
          continue;
        const tagRECT bridge{std::max(a.left, below.left), a.bottom, std::min(a.right, below.right), below.top};
        // Unlike narrowed, this does not look for a free part: one obstacle in the way and there
        // is no bridge.
        if (std::ranges::any_of(obstacles_, [&](const tagRECT& o) { return !intersection(o, bridge).is_empty(); }))
          continue;
        rects_.push_back(bridge);
        added = true;
      }
    }
  }

  const tagRECT* next_below(const tagRECT& a) const {
    const auto common = [&a](const tagRECT& r) { return std::min(a.right, r.right) - std::max(a.left, r.left); };
    const tagRECT* nearest = nullptr;
    for (const tagRECT& r : rects_)
      if (r.top >= a.bottom && share_columns(a, r) &&
          (!nearest || r.top < nearest->top || (r.top == nearest->top && common(r) > common(*nearest))))
        nearest = &r;
    return nearest;
  }

  bool in_one_column(const tagRECT& a, const tagRECT& b) const {
    const auto holds = [](const tagRECT& column, const tagRECT& r) { return intersection(column, r) == r; };
    for (const tagRECT& column : columns_) {
      // The first column that holds one of the two decides. If no column holds either, they count
      // as being in one.
      if (holds(column, a)) return holds(column, b);
      if (holds(column, b)) return false;
    }
    return true;
  }

  // What shares columns with each other, down the page.
  void build_column_boxes() {
    // Obstacles count too, so text can tie rectangles into one column or stand as a column of its
    // own.
    std::vector<tagRECT> all = obstacles_;
    all.insert(all.end(), rects_.begin(), rects_.end());
    if (all.empty()) {
      columns_ = {{0, 0, page_.size.cx, page_.size.cy}};
      return;
    }
    // Needed for the single walk below: whatever begins beyond the last column's right side cannot
    // belong to an earlier one.
    std::ranges::stable_sort(all, {}, &tagRECT::left);
    const i32 near = page_.dpi.cx / 10;
    for (const tagRECT& rect : all) {
      // A tenth of an inch is bridged, 30 pixels at 300 dpi: beside a column that ends at 500, a
      // rectangle at 529 joins it and one at 530 opens a new one.
      if (!columns_.empty() && rect.left < columns_.back().right + near)
        columns_.back() = united(columns_.back(), rect);
      else
        columns_.push_back(rect);
    }
  }

  // --- Slivers ---

  void trim_slivers() {
    for (std::size_t i = 0; i < rects_.size();) {
      // The upright test then sees what the flat one has left at this index.
      if (trim_sliver<false>(i) || trim_sliver<true>(i)) continue;  // another one stands there now
      ++i;
    }
  }

  // Cuts the part of a strip away that lies against no neighbour. True when nothing is left of it.
  template <bool UPRIGHT>
  bool trim_sliver(std::size_t i) {
    constexpr int MODE = UPRIGHT ? 2 : 0;
    const auto view = [](const tagRECT& r) { return UPRIGHT ? turned(r) : r; };
    if (!rect_is_sliver(MODE, rects_[i], page_)) return false;
    const tagRECT strip = view(rects_[i]);
    tagRECT cut = strip;
    // Turned back first, as rect_is_sliver measures width and height against the page's own
    // resolution.
    const auto is_sliver = [&](const tagRECT& r) { return rect_is_sliver(MODE, view(r), page_); };
    // cut starts as the whole strip and loses what lies against neighbours. Without a touching
    // neighbour it stays whole, and the strip is removed.
    for (std::size_t k = 0; k < rects_.size() && !cut.is_empty(); ++k) {
      const tagRECT other = view(rects_[k]);
      const bool touches =
          k != i && (other.bottom == strip.top || other.top == strip.bottom) && share_columns(other, cut);
      if (!touches) continue;
      const tagRECT left{cut.left, cut.top, std::max(other.left, cut.left), cut.bottom},
          right{std::min(other.right, cut.right), cut.top, cut.right, cut.bottom};
      if (other.left <= cut.left && other.right >= cut.right)
        cut.right = cut.left;
      else if (other.right < cut.right)
        cut = is_sliver(right) || left.is_empty() ? right : left;
      else
        cut = is_sliver(left) || right.is_empty() ? left : right;
    }
    // What hangs loose must be a sliver by itself, otherwise the strip stays as it is.
    if (cut.is_empty() || !is_sliver(cut)) return false;
    const tagRECT before{strip.left, strip.top, cut.left, strip.bottom},
        after{cut.right, strip.top, strip.right, strip.bottom};
    if (before.is_empty() && after.is_empty()) {
      remove(i);
      return true;
    }
    rects_[i] = view(before.is_empty() ? after : before);
    // The loose part lay in the middle: the piece behind it goes to the end of the list, where
    // trim_slivers comes to it later.
    if (!before.is_empty() && !after.is_empty()) rects_.push_back(view(after));
    return false;
  }

  // Low ones stay only between two others.
  void drop_thin() {
    constexpr i32 LOW = 16;
    // Compares with a copy, because erase_if moves elements while it runs. A neighbour counts even
    // if it is dropped itself.
    std::erase_if(rects_, [all = rects_](const tagRECT& rect) {
      if (rect.height() >= LOW) return false;
      const auto has = [&](auto&& touches) {
        return std::ranges::any_of(all, [&](const tagRECT& r) { return touches(r) && share_columns(r, rect); });
      };
      return !has([&](const tagRECT& r) { return r.bottom == rect.top; }) ||
             !has([&](const tagRECT& r) { return r.top == rect.bottom; });
    });
  }

  // Blocks side by side become bands over their whole width, where both have something.
  void merge_side_by_side_nodes() {
    for (bool changed = true; changed;) {
      changed = false;
      for (std::size_t i = 0; i < rects_.size(); ++i)
        for (std::size_t j = i + 1; j < rects_.size(); ++j) {
          // Copies, since both places are overwritten below.
          const tagRECT a = rects_[i], b = rects_[j];
          if ((a.right != b.left && b.right != a.left) || !share_rows(a, b)) continue;
          const i32 top = std::max(a.top, b.top), bottom = std::min(a.bottom, b.bottom);
          const tagRECT& higher = a.top < b.top ? a : b;
          const tagRECT& lower = a.bottom > b.bottom ? a : b;
          // Up to three pieces: the rest above, the common band, the rest below. Columns 0 to 10
          // in rows 0 to 30 beside columns 10 to 20 in rows 10 to 40 give a band of 20 by 20 and
          // two rests of 10 by 10, with the area still 600.
          std::vector<tagRECT> pieces;
          if (a.top != b.top) pieces.push_back({higher.left, higher.top, higher.right, top});
          pieces.push_back({std::min(a.left, b.left), top, std::max(a.right, b.right), bottom});
          if (a.bottom != b.bottom) pieces.push_back({lower.left, bottom, lower.right, lower.bottom});
          rects_[i] = pieces[0];
          if (pieces.size() > 1)
            rects_[j] = pieces[1];
          else
            remove(j--);
          if (pieces.size() > 2) rects_.push_back(pieces[2]);
          changed = true;
        }
    }
  }

  // All three are in the same orientation, that of the current pass.
  std::vector<tagRECT> rects_, obstacles_, columns_;
  // A copy, as its resolution and size are turned along with the lists.
  GRAPHIC_PAGE page_;
};

// The highest one left, and below it what hangs on it, the leftmost first.
std::vector<std::vector<tagRECT>> group_rect_chains(std::vector<tagRECT> rects) {
  // Since erase keeps this order, the front is the highest one left and find_if meets the leftmost
  // candidate first.
  std::ranges::sort(rects, {}, [](const tagRECT& r) { return std::pair(r.top, r.left); });
  std::vector<std::vector<tagRECT>> chains;
  while (!rects.empty()) {
    std::vector<tagRECT> chain{rects.front()};
    rects.erase(rects.begin());
    while (true) {
      const tagRECT last = chain.back();
      const auto is_next = [&](const tagRECT& r) {
        const auto touches = [&r](const tagRECT& c) {
          return r.left <= c.right && c.left <= r.right && r.top <= c.bottom && c.top <= r.bottom;
        };
        // A rectangle that touches an earlier member, even at a corner, is refused and begins or
        // joins another chain. So members of a chain touch only the ones directly before and after
        // them.
        return r.top == last.bottom && share_columns(r, last) && std::none_of(chain.begin(), chain.end() - 1, touches);
      };
      const auto next = std::ranges::find_if(rects, is_next);
      if (next == rects.end()) break;
      chain.push_back(*next);
      rects.erase(next);
    }
    chains.push_back(std::move(chain));
  }
  return chains;
}

// Edges of a chain that differ by a few pixels become one.
void snap_edges(std::vector<tagRECT>& chain) {
  constexpr i32 FEW = 8;
  // Differences of 1 to 7 pixels count.
  const auto differ = [](i32 a, i32 b) { return a != b && std::abs(a - b) < FEW; };
  for (std::size_t i = 1; i < chain.size(); ++i) {
    tagRECT &a = chain[i - 1], &b = chain[i];
    if (differ(a.left, b.left)) {
      tagRECT &wider = a.left < b.left ? a : b, &other = a.left < b.left ? b : a;
      // The wider one is drawn in to the other's edge: 100 and 105 both become 105. It stops 8
      // pixels short of its own right side, so with that side at 110 it gets only to 102.
      wider.left = std::min(other.left, wider.right - FEW);
    }
    if (differ(a.right, b.right)) {
      tagRECT &wider = a.right > b.right ? a : b, &other = a.right > b.right ? b : a;
      wider.right = std::max(other.right, wider.left + FEW);
    }
  }
}

// Rectangles of one width become one. Those of a few rows give them to a neighbour that is no wider.
void join_rows(std::vector<tagRECT>& chain) {
  constexpr i32 FEW_ROWS = 8;
  const auto is_no_wider = [](const tagRECT& r, const tagRECT& than) {
    return r.left >= than.left && r.right <= than.right;
  };
  for (std::size_t i = 1; i < chain.size();) {
    tagRECT &above = chain[i - 1], &below = chain[i];
    const bool alike = above.left == below.left && above.right == below.right;
    // The thin one that goes is at least as wide as its neighbour, so just its overhang is lost. A
    // thin one that is narrower stays.
    const bool below_goes = alike || (below.height() < FEW_ROWS && is_no_wider(above, below));
    if (!below_goes && !(above.height() < FEW_ROWS && is_no_wider(below, above))) {
      ++i;
      continue;
    }
    if (below_goes)
      above.bottom = below.bottom;
    else
      above = {below.left, above.top, below.right, below.bottom};
    chain.erase(chain.begin() + static_cast<std::ptrdiff_t>(i));
    // The joined rectangle may now match the one before it, so that pair is looked at again.
    if (i > 1) --i;
  }
}

// Text that is set around a picture leaves a step at each of its lines. Those that differ by little become one, the
// least loss first: a few hairs of the picture's edge are worth less to a host than a plain outline.
void join_steps(std::vector<tagRECT>& chain, const tagSIZE& dpi) {
  constexpr i32 LITTLE = 6;     // parts of an inch
  constexpr i64 MOST_LOST = 1;  // of 100 pixels
  struct STEP {
    tagRECT kept;
    // Kept over all joins, so that many small steps cannot add up to a large loss at one side.
    i32 left, right;  // of the widest that went into it
  };
  const auto area = [](const tagRECT& r) { return i64{r.width()} * r.height(); };
  std::vector<STEP> steps;
  i64 may_go = 0;
  for (const tagRECT& rect : chain) steps.push_back({rect, rect.left, rect.right}), may_go += MOST_LOST * area(rect);
  // One hundredth of the chain's whole area is the budget that all joins share.
  may_go /= 100;
  const auto joined = [](const STEP& a, const STEP& b) {
    return STEP{{std::max(a.kept.left, b.kept.left), a.kept.top, std::min(a.kept.right, b.kept.right), b.kept.bottom},
                std::min(a.left, b.left),
                std::max(a.right, b.right)};
  };
  while (true) {
    // One more than the budget, so that a loss of exactly the budget still passes the test for
    // less.
    i64 least = may_go + 1;
    std::size_t best = 0;
    for (std::size_t i = 1; i < steps.size(); ++i) {
      const STEP step = joined(steps[i - 1], steps[i]);
      const i32 lost_sides = std::max(step.kept.left - step.left, step.right - step.kept.right);
      const i64 lost = area(steps[i - 1].kept) + area(steps[i].kept) - area(step.kept);
      // At 300 dpi a side may lose up to 50 pixels. With widths 200 and 197, both 50 high, the
      // budget is 198 and the loss 150, so they join; with 196 the loss is 200 and they do not.
      if (!step.kept.is_empty() && lost_sides * LITTLE <= dpi.cx && lost < least) least = lost, best = i;
    }
    // 0 means that no pair was found, as pairs are numbered from 1. Every other round removes a
    // step, so the loop ends.
    if (best == 0) break;
    may_go -= least;
    steps[best - 1] = joined(steps[best - 1], steps[best]);
    steps.erase(steps.begin() + static_cast<std::ptrdiff_t>(best));
  }
  chain.clear();
  for (const STEP& step : steps) chain.push_back(step.kept);
}

}  // namespace

bool rect_is_sliver(int mode, const tagRECT& rect, const GRAPHIC_PAGE& page) {
  const i32 w = rect.width(), h = rect.height(), x = page.dpi.cx, y = page.dpi.cy;
  // The empty case must come first, as the quotients below divide by width and height. What
  // exceeds half an inch both ways is never a sliver.
  if (rect.is_empty() || (w > x / 2 && h > y / 2)) return false;
  // A crumb under a twelfth of an inch both ways counts in all modes, also on the pages exempted
  // next.
  if (w < x / 12 && h < y / 12) return true;
  if (page.textual_pdf) return false;
  // Mode 0 tests for flat ones, 2 for upright ones, 1 for both. At 300 dpi the limit is 15 pixels:
  // 200 by 14 is a sliver in mode 0 but not in mode 2.
  return (mode <= 1 && (w / h > SLENDER || h < y / 20)) || (mode >= 1 && (h / w > SLENDER || w < x / 20));
}

std::vector<std::vector<tagRECT>> simplify_graphic_rects(std::vector<tagRECT> rects, std::span<const tagRECT> obstacles,
                                                         const GRAPHIC_PAGE& page) {
  // Too many skip just the simplifier, which compares pairs over and over. They are still grouped
  // and smoothed below.
  if (rects.size() <= TOO_MANY) rects = RECT_SIMPLIFIER(std::move(rects), obstacles, page).simplified();
  std::vector<std::vector<tagRECT>> chains = group_rect_chains(std::move(rects));
  for (std::vector<tagRECT>& chain : chains) {
    snap_edges(chain);
    join_rows(chain);
    join_steps(chain, page.dpi);
  }
  return chains;
}

}  // namespace zenk
