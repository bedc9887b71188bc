/*
 * Columns that stand next to each other are chained into groups, and the texts inside a group are
 * joined into the topmost one where their lines run on. ColumnGroups turns the column boxes into
 * group boxes, texts_of_group picks the texts of one group or rejects it, and merge_in_column then
 * merges pair by pair. The same baseline test, lines_continue, serves twice: over all pairs before
 * a group is accepted, and again before each merge, because the first text grows. Texts need
 * blocking records before they get here, since the tests read baselines and text sizes from them.
 */
#include "Engine/blocking/tidy/merge_in_column.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <optional>

#include "Core/ocrclass/records/zone_part.h"
#include "Engine/blocking/records/region_blocking.h"
#include "Engine/blocking/tidy/regions/region_merge.h"
#include "Engine/blocking/tidy/regions/region_places.h"
#include "Engine/pparse/records/decomp_flags.h"

namespace zenk {

bool subtree_cuts_box(const DLIST<POLY_BASE>& nodes, const I2BOX& box) {
  bool cuts = false;
  for (const POLY_BASE* top : nodes) {
    poly_tree_visit(*top, [&](const POLY_BASE& node) {
      const POLY_REGN* region = as_region(&node);
      // A frame that holds the whole box does not cut it, so columns inside one large frame can
      // still be grouped.
      cuts |= region && region_test_flags(*region, POLY_REGN::FRAME) && region->box.overlaps(box) &&
              !region->box.contains(box);
      return !cuts;
    });
    if (cuts) break;
  }
  return cuts;
}

void collect_flagged_ignore_regions(const DLIST<POLY_BASE>& nodes, std::vector<const POLY_REGN*>& found) {
  for (const POLY_BASE* top : nodes)
    poly_tree_visit(*top, [&found](const POLY_BASE& node) {
      const POLY_REGN* region = as_region(&node);
      if (region && region->type == IGNORE_REGN && region_test_flags(*region, POLY_REGN::FROM_ZONE))
        found.push_back(region);
    });
}

// --- Lines that go on ---

namespace {

// Compares the baselines where the two lines face each other: the right end of the left line and
// the left end of the right one, with the gap between them corrected for skew.
bool continues(const BK_LINE& a, f64 size_a, const BK_LINE& b, f64 size_b, f64 skew) {
  constexpr f64 LEVEL = 0.6, FAR = 20;  // text sizes
  const I2BOX &box_a = a.owner->box, &box_b = b.owner->box;
  const bool a_is_left = box_a.x0 <= box_b.x0;
  const BK_LINE &left = a_is_left ? a : b, &right = a_is_left ? b : a;
  const f64 size = std::max(size_a, size_b), gap = right.left - left.right;
  f64 step = std::abs(gap * skew + base_curve_y_at(left.owner->base_curve, left.right) -
                      base_curve_y_at(right.owner->base_curve, right.left));
  // Beyond 20 text sizes the allowed step grows with the gap. With size 10 and gap 400 the step is
  // halved, so a step of 10 counts as 5 and passes the limit of 6.
  if (gap > FAR * size) step /= gap / (FAR * size);  // the skew is known only so well
  return step < LEVEL * size;
}

}  // namespace

// Only the lines of the first region are counted, so swapping the arguments can change the answer.
// Both regions must have blocking records once they overlap in height.
bool lines_continue(const POLY_REGN& a, const POLY_REGN& b, f64 skew) {
  if (a.box.v_overlap(b.box) <= 0 || a.lines.empty()) return true;
  const BK_REGN &text_a = *blocking_of(a), &text_b = *blocking_of(b);
  i32 matched = 0, unmatched = 0;
  for (const LINE_REC* line : a.lines) {
    if (line->box.v_overlap(b.box) <= 0) continue;
    const BK_LINE& from = blocking_of(*line);
    const f64 size = text_size_of(from, text_a).x;
    const bool any = std::ranges::any_of(b.lines, [&](const LINE_REC* other) {
      const BK_LINE& to = blocking_of(*other);
      return continues(from, size, to, text_size_of(to, text_b).x, skew);
    });
    ++(any ? matched : unmatched);
  }
  // Two lines must go on for each one that does not: 4 against 2 passes, 3 against 2 fails. When
  // no line lies beside the other region, 0 against 0 passes too.
  return matched >= 2 * unmatched;
}

// --- Groups of columns ---

namespace {

constexpr std::size_t NONE = static_cast<std::size_t>(-1);

class ColumnGroups {
 public:
  ColumnGroups(const DLIST<POLY_BASE>& tree, const DLIST<POLY_BASE>& columns, i32 dpi) : tree_(tree) {
    for (const POLY_BASE* column : columns) boxes_.push_back(column->box);
    std::ranges::stable_sort(boxes_, {}, [](const I2BOX& box) { return box.x0; });
    // The links are indices into the sorted boxes, so the sort has to come first. Each link points
    // further right, which is why a chain cannot run in a circle.
    for (std::size_t i = 0; i < boxes_.size(); ++i) next_.push_back(find_next(i, dpi));
  }

  // Around each chain of neighbours that no frame cuts.
  std::vector<I2BOX> boxes() const {
    std::vector<I2BOX> groups;
    std::vector<bool> visited(boxes_.size());
    for (std::size_t first = 0; first < boxes_.size(); ++first) {
      if (visited[first]) continue;
      visited[first] = true;
      I2BOX group = boxes_[first];
      if (subtree_cuts_box(tree_, group)) continue;
      for (std::size_t i = next_[first]; i != NONE && !visited[i]; i = next_[i]) {
        // Marked before the frame test: a column at which a frame ends the chain starts no group
        // of its own, while those after it still can.
        visited[i] = true;
        I2BOX grown = group;
        grown |= boxes_[i];
        if (subtree_cuts_box(tree_, grown)) break;
        group = grown;
      }
      groups.push_back(group);
    }
    return groups;
  }

 private:
  // Takes the first column to the right that starts near this one's right side and shares more
  // than half of the taller height. At 300 dpi and 500 common rows the sides may differ by less
  // than 50 + 100 pixels.
  std::size_t find_next(std::size_t i, i32 dpi) const {
    const I2BOX& box = boxes_[i];
    for (std::size_t k = i + 1; k < boxes_.size(); ++k) {
      const I2BOX& other = boxes_[k];
      const i32 common = box.v_overlap(other);
      if (other.x0 > box.x0 && std::abs(other.x0 - box.x1) < common / 10 + dpi / 3 &&
          2 * common > std::max(box.height(), other.height()))
        return k;
    }
    return NONE;
  }

  const DLIST<POLY_BASE>& tree_;
  std::vector<I2BOX> boxes_;
  std::vector<std::size_t> next_;
};

// A rule between two texts, one above the other, that reaches into the group.
bool rule_between(const POLY_REGN& a, const POLY_REGN& b, const I2BOX& group) {
  // Only rules held by the direct parent of the first text are looked at; the caller has made sure
  // that both texts share it.
  const POLY_REGN* around = as_region(a.parent);
  if (!around || a.box.v_overlap(b.box) > 0) return false;
  const I2BOX &upper = a.box.y0 < b.box.y0 ? a.box : b.box, &lower = a.box.y0 < b.box.y0 ? b.box : a.box;
  const auto lies_between = [&](F4COORD p) {
    return p.y > static_cast<f32>(upper.y1) && p.y < static_cast<f32>(lower.y0);
  };
  return std::ranges::any_of(around->rule_parts, [&](const ZONE_PART* part) {
    return (part->kind == PART_HORIZONTAL || part->kind == PART_GRID_HORIZONTAL) && part->box.h_overlap(group) > 0 &&
           lies_between(part->p1) && lies_between(part->p2);
  });
}

// Texts made from zones are numbered in the order in which they are read.
bool follow_each_other(const POLY_REGN& a, const POLY_REGN& b) {
  const bool are_level = a.box.v_overlap(b.box) > 0;
  const bool a_is_first = are_level ? a.box.x0 <= b.box.x0 : a.box.y0 <= b.box.y0;
  // The numbers are made signed before subtracting, because the step is -1 when the second text is
  // read first.
  const i32 step = static_cast<i32>(b.tidy_seq) - static_cast<i32>(a.tidy_seq);
  return a.lines.size() == 1 && b.lines.size() == 1 && step == (a_is_first ? 1 : -1);
}

// The texts of a group that may become one, from top to bottom; none when something else reaches in.
REGION_LIST texts_of_group(const REGION_LIST& texts, const I2BOX& group, f64 skew) {
  // The middle half of the group in each direction. In a group from 0 to 400 a text that sticks
  // out is ignored while it stays clear of 100 to 300, and otherwise rejects the whole group.
  const I2BOX core = outset(group, -group.width() / 4, -group.height() / 4);
  REGION_LIST inside;
  for (POLY_REGN* region : texts) {
    if (group.contains(region->box))
      inside.push_back(region);
    else if (region->box.overlaps(core))
      return {};
  }
  std::ranges::stable_sort(inside, {}, [](const POLY_REGN* region) { return region->box.y0; });
  for (std::size_t i = 0; i < inside.size(); ++i)
    for (std::size_t k = i + 1; k < inside.size(); ++k)
      if (!lines_continue(*inside[i], *inside[k], skew)) return {};
  return inside;
}

}  // namespace

void merge_in_column(const DLIST<POLY_BASE>& tree, REGION_LIST& texts, const DLIST<POLY_BASE>& table_columns,
                     const SPLIT_PASS& pass, i32 dpi) {
  constexpr i32 SLACK = 10;
  const auto is_fixed = [](const POLY_REGN* region) {
    return region->text_state == STATE_YES || !blocking_of(*region);
  };
  // One fixed text, or one without a blocking record, stops the work for the entire list, not just
  // for its own group.
  if (table_columns.empty() || std::ranges::any_of(texts, is_fixed)) return;
  std::vector<const POLY_REGN*> ignored;
  if (pass.flags & DECOMP_VERTICAL) collect_flagged_ignore_regions(tree, ignored);

  // The boxes come back by value, so they outlive the temporary ColumnGroups that made them.
  for (const I2BOX& box : ColumnGroups(tree, table_columns, dpi).boxes()) {
    const I2BOX group = outset(box, SLACK, SLACK);
    if (std::ranges::any_of(ignored, [&group](const POLY_REGN* region) { return region->box.overlaps(group); }))
      continue;
    REGION_LIST inside = texts_of_group(texts, group, pass.skew);
    if (inside.size() < 2) continue;
    POLY_REGN& first = *inside.front();
    for (std::size_t i = 1; i < inside.size();) {
      POLY_REGN& other = *inside[i];
      const bool may_join = other.parent == first.parent && lines_continue(first, other, pass.skew) &&
                            !rule_between(first, other, group) &&
                            (!pass.one_line_regions || follow_each_other(first, other));
      if (!may_join) {
        ++i;
        continue;
      }
      merge_regions(first, other, texts, pass.one_line_regions);
      inside.erase(inside.begin() + static_cast<std::ptrdiff_t>(i));
      // A merge changes the lines and the box of the first text, so texts passed over earlier are
      // tested again. This ends because every restart has shortened the list by one.
      i = 1;  // what did not fit may go on now
    }
  }
}

}  // namespace zenk
