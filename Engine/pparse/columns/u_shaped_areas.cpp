#include "Engine/pparse/columns/u_shaped_areas.h"

#include <algorithm>
#include <deque>

#include "Core/ocrclass/records/engine_state.h"
#include "host/base/statistics.h"

namespace zenk {

namespace {

// Lengths of legs in text sizes: up to the first they are mere bumps, up to the second a pocket may be filled.
constexpr f64 SHORT = 3, LONG = 8;
constexpr i32 SHORT_UNKNOWN = 15;    // rows, where no text size is known
constexpr f64 FOREIGN_SHARE = 0.25;  // of a pocket's rows that may hold something else
// Rows in which the best place for a cut is sought: those of a line of text, but not fewer than this.
constexpr i32 LEAST_REACH = 5;
constexpr f64 LINE = 1.25;  // its pitch, in text sizes

// A run of cells of an area, and the runs below that touch it.
struct RUN_NODE {
  i32 row = 0, start = 0, end = 0;  // half open
  i64 sizes = 0, sized = 0;         // sum of the text sizes from the root to here, and how many cells have one
  RUN_NODE* parent = nullptr;
  RUN_NODE *first_child = nullptr, *next = nullptr;  // from left to right

  i32 width() const { return end - start; }
  bool has_only(const RUN_NODE* child) const { return first_child == child && !child->next; }
  RUN_NODE* last_child() const {
    RUN_NODE* child = first_child;
    while (child && child->next) child = child->next;
    return child;
  }
};

// The trees grow downwards. What ends is taken out at once, so that every branch reaches the row that was read last.
class RunTrees {
 public:
  RUN_NODE* make(i32 row, i32 start, i32 end) {
    if (free_.empty()) return &nodes_.emplace_back(RUN_NODE{row, start, end});
    RUN_NODE* node = free_.back();
    free_.pop_back();
    *node = {row, start, end};
    return node;
  }
  void attach(RUN_NODE* parent, RUN_NODE* child) {
    insert(parent, child);
    child->sizes += parent->sizes;
    child->sized += parent->sized;
  }
  void detach(RUN_NODE* node) {
    if (!node->parent) return;
    RUN_NODE** link = &node->parent->first_child;
    while (*link != node) link = &(*link)->next;
    *link = std::exchange(node->next, nullptr);
    node->parent = nullptr;
  }
  // Takes out a run without children, and all above it that led nowhere else.
  void remove_branch(RUN_NODE* node) {
    while (node && !node->first_child) {
      RUN_NODE* parent = node->parent;
      detach(node);
      free_.push_back(node);
      node = parent;
    }
  }
  // The children of `other` go to `node`, and it ends.
  void merge(RUN_NODE* node, RUN_NODE* other) {
    node->start = std::min(node->start, other->start);
    node->end = std::max(node->end, other->end);
    detach(other);
    while (RUN_NODE* child = other->first_child) {
      detach(child);
      insert(node, child);
    }
    free_.push_back(other);
  }

 private:
  static void insert(RUN_NODE* parent, RUN_NODE* child) {
    RUN_NODE** link = &parent->first_child;
    while (*link && (*link)->start < child->start) link = &(*link)->next;
    child->next = *link;
    *link = child;
    child->parent = parent;
  }

  std::deque<RUN_NODE> nodes_;
  std::vector<RUN_NODE*> free_;
};

// Beside text of some size, in rows: up to here a leg is short, or long, and so far off it may be cut.
struct LegLimits {
  f32 short_leg, long_leg;
  i32 reach;

  LegLimits(i64 sizes, i64 sized) {
    const f64 size =
        sized > 0 ? std::clamp(static_cast<f64>(sizes) / static_cast<f64>(sized), 1.0, 127.0) : SHORT_UNKNOWN / SHORT;
    short_leg = dblmuldbl(SHORT, size), long_leg = dblmuldbl(LONG, size);
    reach = std::max(static_cast<i32>(LINE * size), LEAST_REACH);
  }
};

class UShapePass {
 public:
  UShapePass(CellMap& map, const CellMap& levels, u8 mask, const DLIST<ZONE_PART>& column_cuts,
             std::vector<CUT_RUN>& cuts)
      : map_(map), levels_(levels), mask_(mask), column_cuts_(column_cuts), cuts_(cuts) {}

  void run() {
    std::vector<RUN_NODE*> open;
    for (i32 y = 0; y <= map_.height() && !engine_state().cancelled(); ++y) {
      std::vector<RUN_NODE*> found = runs_of_row(y);
      match(open, found);
      open = std::move(found);
    }
  }

 private:
  std::vector<RUN_NODE*> runs_of_row(i32 y) {
    std::vector<RUN_NODE*> runs;
    if (y >= map_.height()) return runs;
    const u8 *cells = map_.row(y), *levels = levels_.row(y);
    for (i32 x = 0; x < map_.width(); ++x) {
      if (!(cells[x] & mask_)) continue;
      RUN_NODE* run = trees_.make(y, x, x);
      for (; x < map_.width() && cells[x] & mask_; ++x) run->sizes += levels[x], run->sized += levels[x] != 0;
      run->end = x;
      runs.push_back(run);
    }
    return runs;
  }

  // Hangs the runs of a row below those of the row above that they touch, be it at a corner.
  void match(const std::vector<RUN_NODE*>& above, const std::vector<RUN_NODE*>& row) {
    auto next = row.begin();
    for (RUN_NODE* run : above) {
      const i32 start = run->start, end = run->end;
      RUN_NODE* const last = next == row.begin() ? nullptr : next[-1];
      if (last && last->parent && last->end >= start) {
        run = close_join(last->parent, run, last);
        if (!run) {  // the last one stands alone again
          --next;
          continue;
        }
      } else {
        while (next != row.end() && (*next)->end < start) ++next;
        if (next == row.end() || (*next)->start > end) {
          close_branch_end(run);
          continue;
        }
      }
      while (next != row.end() && (*next)->start <= end) trees_.attach(run, *next++);
    }
  }

  // --- A branch ends ---

  // Below a fork it is one leg of an upside-down U.
  void close_branch_end(RUN_NODE* end) {
    RUN_NODE* top = end;
    while (top->parent && top->parent->has_only(top)) top = top->parent;
    RUN_NODE* const fork = top->parent;
    if (!fork) return trees_.remove_branch(end);

    const i64 sized = end->sized - fork->sized;
    const LegLimits limits(end->sizes - fork->sizes, sized);
    const f32 length = static_cast<f32>(end->row - fork->row);
    if (length < limits.long_leg && pocket_is_clean(fork, end->row)) {
      fill_pocket(fork, end->row);
    } else if (length > limits.short_leg) {
      if (sized == 0) {
        cut_below(fork, top, limits.reach);
      } else {
        while (fork->first_child) cut_below(fork, fork->first_child, limits.reach);
        trees_.remove_branch(fork);
      }
    }
    trees_.remove_branch(end);
  }

  // Calls `visit(row, from, to)` for the gap between the outermost branches below a fork, down to above `last`.
  template <class VISIT>
  static void for_each_pocket_row(const RUN_NODE* fork, i32 last, VISIT visit) {
    const RUN_NODE *left = fork->first_child, *right = fork->last_child();
    for (; left && right && left->row < last; left = left->first_child, right = right->last_child())
      visit(left->row, left->end, right->start);
  }

  bool pocket_is_clean(const RUN_NODE* fork, i32 last) const {
    i32 rows = 0, foreign = 0;
    for_each_pocket_row(fork, last, [&](i32 y, i32 from, i32 to) {
      ++rows;
      foreign += has_foreign(y, from, to) || crosses_column_cut(y, from, to);
    });
    return static_cast<f32>(foreign) <= dblmuldbl(FOREIGN_SHARE, rows);
  }

  void fill_pocket(RUN_NODE* fork, i32 last) {
    for_each_pocket_row(fork, last, [&](i32 y, i32 from, i32 to) { fill(y, from, to); });
    for (RUN_NODE* solid = fork->first_child; solid && solid->row < last; solid = solid->first_child)
      while (solid->next) trees_.merge(solid, solid->next);
  }

  // --- Two branches join ---

  // `joined` hangs below `left` and touches `right`, too. Returns the one of them that it hangs below from now on,
  // which stands for both; null when both were cut off.
  RUN_NODE* close_join(RUN_NODE* left, RUN_NODE* right, RUN_NODE* joined) {
    // Up to the fork of a ring, or to the tops of a U.
    RUN_NODE *left_top = left, *right_top = right;
    while (left_top->parent != right_top->parent && left_top->parent && right_top->parent)
      left_top = left_top->parent, right_top = right_top->parent;
    RUN_NODE* const fork = left_top->parent == right_top->parent ? left_top->parent : nullptr;
    if (!fork) {
      while (left_top->parent) left_top = left_top->parent;
      while (right_top->parent) right_top = right_top->parent;
    }
    const i64 fork_sizes = fork ? 2 * fork->sizes : 0, fork_sized = fork ? 2 * fork->sized : 0;
    const LegLimits limits(left->sizes + right->sizes - fork_sizes, left->sized + right->sized - fork_sized);
    const i32 left_length = joined->row - left_top->row, right_length = joined->row - right_top->row;
    const f32 shorter = static_cast<f32>(std::min(left_length, right_length));

    const bool filled = shorter <= limits.long_leg && fill_gap(left, right, fork);
    if (filled && fork) {
      fuse(left, right, fork);
      return left;
    }
    if (filled || shorter <= limits.short_leg) {
      if (right_length < left_length || (right_length == left_length && right->width() <= left->width())) {
        trees_.remove_branch(right);
        return left;
      }
      move(joined, left, right);
      return right;
    }

    cut_above(left, joined, limits.reach);
    cut_above(right, joined, limits.reach);
    if (fork) {
      cut_below(fork, left_top, limits.reach);
      cut_below(fork, right_top, limits.reach);
      if (!fork->first_child) close_branch_end(fork);
    }
    trees_.detach(joined);
    trees_.remove_branch(left);
    trees_.remove_branch(right);
    return nullptr;
  }

  void move(RUN_NODE* joined, RUN_NODE* from, RUN_NODE* to) {
    trees_.detach(joined);
    joined->sizes -= from->sizes, joined->sized -= from->sized;
    trees_.remove_branch(from);
    trees_.attach(to, joined);
  }

  // Makes one branch of two, up to their fork.
  void fuse(RUN_NODE* left, RUN_NODE* right, const RUN_NODE* fork) {
    while (left != fork) {
      RUN_NODE *const left_parent = left->parent, *const right_parent = right->parent;
      trees_.merge(left, right);
      left = left_parent, right = right_parent;
    }
  }

  // Fills what lies between two branches, up to their fork or to the end of the shorter one, when that is next to
  // nothing.
  bool fill_gap(const RUN_NODE* left, const RUN_NODE* right, const RUN_NODE* fork) {
    const auto for_each_row = [&](auto visit) {
      for (const RUN_NODE *l = left, *r = right; l && r && l != fork; l = l->parent, r = r->parent)
        if (!visit(l->row, l->end, r->start)) return false;
      return true;
    };
    if (!for_each_row([&](i32 y, i32 from, i32 to) { return gap_is_clean(y, from, to); })) return false;
    return for_each_row([&](i32 y, i32 from, i32 to) {
      fill(y, from, to);
      return true;
    });
  }

  // --- Cells ---

  bool has_foreign(i32 y, i32 from, i32 to) const {
    const u8* cells = map_.row(y);
    return std::any_of(cells + from, cells + std::max(from, to), [this](u8 cell) { return cell & ~mask_; });
  }
  // Not more than one other piece of text may stand in it.
  bool gap_is_clean(i32 y, i32 from, i32 to) const {
    if (has_foreign(y, from, to)) return false;
    i32 pieces = 0;
    for (i32 x = from; x < to; ++x) pieces += map_.row(y)[x] & mask_ && x > from && !(map_.row(y)[x - 1] & mask_);
    return pieces <= 1;
  }
  bool crosses_column_cut(i32 y, i32 from, i32 to) const {
    const f32 row = static_cast<f32>(y);
    for (const ZONE_PART* cut : column_cuts_) {
      if (cut->kind != PART_VERTICAL || row <= cut->p1.y || row >= cut->p2.y) continue;
      const f32 lean = (cut->p2.x - cut->p1.x) / (cut->p2.y - cut->p1.y), x = cut->p1.x + lean * (row - cut->p1.y);
      if (static_cast<f32>(from) < x && x < static_cast<f32>(to)) return true;
    }
    return false;
  }
  void fill(i32 y, i32 from, i32 to) {
    constexpr u8 AREA = CELL_SPREAD | CELL_VTEXT;
    for (i32 x = from; x < to; ++x) map_.row(y)[x] |= mask_ & AREA;
  }

  // --- Cuts ---

  // Two runs of a branch, one right below the other: where it may be cut.
  struct Place {
    const RUN_NODE *upper, *lower;
    i32 text;
  };
  Place place(const RUN_NODE* upper, const RUN_NODE* lower) const {
    const u8* cells = map_.row(upper->row);
    const auto text = std::count_if(cells + upper->start, cells + upper->end, [](u8 cell) { return cell & CELL_TEXT; });
    return {upper, lower, static_cast<i32>(text)};
  }
  static const Place& thinner(const Place& best, const Place& other) { return other.text < best.text ? other : best; }

  // Cuts a branch between the two runs, or at a place near by where there is less text.
  void cut_above(const RUN_NODE* upper, const RUN_NODE* lower, i32 reach) {
    Place best = place(upper, lower);
    for (i32 i = 0; i < reach && upper->parent; ++i) {
      lower = std::exchange(upper, upper->parent);
      best = thinner(best, place(upper, lower));
    }
    cut_thinnest_run(best);
  }
  // The same below a fork, with all of the leg.
  void cut_below(const RUN_NODE* fork, RUN_NODE* leg, i32 reach) {
    Place best = place(fork, leg);
    const RUN_NODE* run = leg;
    for (i32 i = 0; i < reach && run->first_child; ++i, run = run->first_child)
      best = thinner(best, place(run, run->first_child));
    cut_thinnest_run(best);
    trees_.detach(leg);
  }
  void cut_thinnest_run(const Place& at) {
    const CUT_RUN cut{at.upper->row, std::max(std::max(at.upper->start, at.lower->start) - 1, 0),
                      std::min(std::min(at.upper->end, at.lower->end) + 1, map_.width())};
    if (cut.x0 >= cut.x1) return;  // they touched through a branch that ended in this one
    for (i32 x = cut.x0; x < cut.x1; ++x) map_.row(cut.y)[x] = static_cast<u8>(map_.row(cut.y)[x] & ~mask_);
    cuts_.push_back(cut);
  }

  CellMap& map_;
  const CellMap& levels_;
  const u8 mask_;
  const DLIST<ZONE_PART>& column_cuts_;
  std::vector<CUT_RUN>& cuts_;
  RunTrees trees_;
};

}  // namespace

void u_shape_pass(CellMap& map, const CellMap& levels, u8 mask, const DLIST<ZONE_PART>& column_cuts,
                  std::vector<CUT_RUN>& cuts) {
  UShapePass(map, levels, mask, column_cuts, cuts).run();
}

}  // namespace zenk
