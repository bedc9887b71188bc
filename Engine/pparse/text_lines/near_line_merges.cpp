#include "Engine/pparse/text_lines/near_line_merges.h"

#include <algorithm>
#include <cstdlib>
#include <optional>
#include <utility>

#include "Engine/pparse/text_lines/line_joins.h"
#include "thresholds/page_parse_thresholds.h"

namespace zenk {

namespace {

// --- Pieces in the gap of a line ---

constexpr i32 HIGHEST_BESIDE = 5;  // times the small line's height

// A small line, and the two on both sides of it that may be pieces of the same one.
struct GAP {
  CL_LINE* left;
  CL_LINE* right;

  // What lies between them, as high as both together.
  I2BOX box() const {
    return {left->box.x1, std::min(left->box.y0, right->box.y0), right->box.x0, std::max(left->box.y1, right->box.y1)};
  }
};

// Lines further away than `reach`, or that end further down than `lowest`, are none of its neighbours.
std::optional<GAP> find_gap(const CL_SET& set, const CL_LINE& line, i32 reach, i32 lowest) {
  const I2BOX& box = line.box;
  const i32 height = box.height();
  if (box.width() > 3 * height) return {};
  // Lines that only touch its rows count.
  const i32 top = box.y0 - 1, bottom = box.y1 + 1;
  const auto near = [lowest](const CL_LINE& other) { return other.box.y1 <= lowest; };
  const GAP gap{nearest_left(set, {box.x0 - reach - 1, top, box.x0, bottom}, near),
                nearest_right(set, {box.x1, top, box.x1 + reach + 1, bottom}, near)};
  if (!gap.left || !gap.right) return {};
  const auto [lower, higher] = std::minmax({gap.left->box.height(), gap.right->box.height()});
  const bool fit = lower >= height && higher <= HIGHEST_BESIDE * height && higher - lower <= lower / 4;
  return fit ? std::optional(gap) : std::nullopt;
}

// The pieces that stand above or below a small line, in the same gap.
std::vector<CL_LINE*> find_stack(const CL_SET& set, const CL_LINE& line) {
  constexpr i32 MAX_BELOW = 6;  // pixels that a piece may end below the line
  const I2BOX& box = line.box;
  const i32 lowest = box.y1 + MAX_BELOW;
  const std::optional<GAP> gap = find_gap(set, line, HIGHEST_BESIDE * box.height(), lowest);
  if (!gap || box.x0 - gap->left->box.x1 > gap->left->box.height() ||
      gap->right->box.x0 - box.x1 > gap->right->box.height())
    return {};
  const I2BOX between = gap->box();
  const I2BOX columns(box.x0, std::max<i32>(between.y0, box.y0 - 3 * box.height()), box.x1, between.y1);
  std::vector<CL_LINE*> stack = set.line_map.all(
      columns, [&line, lowest](const CL_LINE& other) { return &other != &line && other.box.y1 <= lowest; });
  const bool closed =
      std::ranges::all_of(stack, [&between](const CL_LINE* piece) { return between.contains(piece->box); });
  return closed ? stack : std::vector<CL_LINE*>();
}

// --- Rows of an evenly spaced column ---

// Whether lines like a row, over the whole of a gap in it, lie above and below it at one distance.
bool is_evenly_spaced(const CL_SET& set, const I2BOX& gap) {
  constexpr i32 SAME = 6;  // pixels between the heights, and between the distances
  const i32 height = gap.height(), beside = 3 * height / 4;
  const auto like_row = [&](const CL_LINE& other) {
    return other.box.x0 <= gap.x0 - beside && other.box.x1 >= gap.x1 + beside &&
           std::abs(other.box.height() - height) <= SAME;
  };
  i32 above = FAR_OFF, below = FAR_OFF;
  set.line_map.for_each({gap.x0, gap.y0 - 2 * height, gap.x1, gap.y1 + 2 * height}, [&](const CL_LINE& other) {
    if (!like_row(other)) return;
    if (other.box.y1 < gap.y0) above = std::min(above, gap.y0 - other.box.y1);
    if (other.box.y0 > gap.y1 && other.box.y1 <= gap.y1 + 2 * height) below = std::min(below, other.box.y0 - gap.y1);
  });
  return above < FAR_OFF && below < FAR_OFF && std::abs(above - below) < SAME;
}

// --- Neighbours ---

using FIND_LINE = CL_LINE*(const CL_SET&, const CL_LINE&, i32 reach);

i32 merge_near_lines(CL_SET& set, FIND_LINE* find_neighbour, const char* pass) {
  constexpr i32 SAME_HEIGHT = 4;  // pixels
  return merge_lines(set, pass, clumpline_display_merge_lines_leftright, [&set, find_neighbour](CL_LINE& line) {
    const I2BOX& box = line.box;
    const i32 half = box.height() / 2;
    CL_LINE* other = find_neighbour(set, line, half);
    const bool same_rows = other && std::abs(other->box.y0 - box.y0) < half && std::abs(other->box.y1 - box.y1) < half;
    if (!same_rows || !lines_share_heights(set, line, *other, SAME_HEIGHT)) return false;
    absorb_line(set, line, *other);
    return true;
  });
}

// A character made of several clumps may begin at any of them: an accent does not count.
bool any_clump_begins_at(const CL_SET& set, const CL_CHAR& character, i32 y, i32 tolerance) {
  return character.clumps.size() > 1 && std::ranges::any_of(character.clumps, [&](const CLUMP* clump) {
           return std::abs((set.turned ? clump->box.x0 : clump->box.y0) - y) < tolerance;
         });
}

bool tops_agree(const CL_SET& set, const CL_CHAR& a, const CL_CHAR& b, i32 tolerance) {
  const auto [higher, lower] = a.box.y0 < b.box.y0 ? std::pair(&a, &b) : std::pair(&b, &a);
  return lower->box.y0 - higher->box.y0 < tolerance || any_clump_begins_at(set, *higher, lower->box.y0, tolerance);
}

}  // namespace

i32 merge_enclosed_lines(CL_SET& set) {
  constexpr i32 MIN_MARGIN = 3, MAX_MARGIN = 15;  // pixels above and below
  return merge_lines(set, "merge_enclosed_lines", clumpline_display_lines, [&](CL_LINE& line) {
    I2BOX around = line.box, all = line.box;
    around.outset(0, std::clamp(line.box.height() / 5, MIN_MARGIN, MAX_MARGIN));
    bool any = false;
    set.line_map.for_each(around, [&](const CL_LINE& other) {
      if (&other == &line || !around.contains(other.box)) return;
      all |= other.box;
      any = true;
    });
    if (!any) return false;
    // What reaches further down than any line is high lies across several of them, and does not count.
    const i32 lowest = all.y1 + set.max_line_height;
    if (set.line_map.any_across(all, [lowest](const CL_LINE& other) { return other.box.y1 <= lowest; })) return false;
    join_lines(set, line, set.line_map.all(all, [&all](const CL_LINE& other) { return all.contains(other.box); }));
    return true;
  });
}

i32 merge_band_overlaps(CL_SET& set) {
  constexpr i32 MIN_TOLERANCE = 4;  // pixels
  std::vector<CL_LINE*> inside;
  return merge_lines(set, "merge_band_overlaps", clumpline_display_lines, [&](CL_LINE& line) {
    const I2BOX box = line.box;
    const i32 tolerance = std::max(box.height() / 10, MIN_TOLERANCE);
    const I2BOX tops(box.x0, box.y0 - tolerance, box.x1, box.y0 + tolerance);
    const CL_LINE* overlapping = set.line_map.first(tops, [&](const CL_LINE& other) {
      return &other != &line && std::abs(other.box.y0 - box.y0) < tolerance &&
             std::abs(other.box.y1 - box.y1) < tolerance;
    });
    if (!overlapping) return false;
    // All that the two touch must belong to the same row, too.
    I2BOX all = box;
    all |= overlapping->box;
    if (!close_over_lines(set, all, FAR_OFF, box.height() + 3 * tolerance - 1)) return false;
    collect_lines_inside(set, all, inside);
    absorb_lines(set, line, inside);
    return true;
  });
}

i32 merge_near_lines_left(CL_SET& set) { return merge_near_lines(set, find_left_line, "merge_near_lines_left"); }
i32 merge_near_lines_right(CL_SET& set) { return merge_near_lines(set, find_right_line, "merge_near_lines_right"); }

i32 merge_stacked_lines(CL_SET& set) {
  return merge_lines(set, "merge_stacked_lines", clumpline_display_lines, [&](CL_LINE& line) {
    const std::vector<CL_LINE*> stack = find_stack(set, line);
    if (stack.empty()) return false;
    join_lines(set, line, stack);
    return true;
  });
}

i32 merge_gap_rows(CL_SET& set) {
  constexpr std::size_t MIN_PIECES = 2;
  std::vector<CL_LINE*> inside;
  return merge_lines(set, "merge_gap_rows", clumpline_display_lines, [&](CL_LINE& line) {
    const i32 height = line.box.height();
    const std::optional<GAP> gap = find_gap(set, line, 2 * HIGHEST_BESIDE * height, line.box.y1 + 3 * (height + 2));
    if (!gap) return false;
    const I2BOX between = gap->box();
    if (between.width() > 2 * between.height() || !is_evenly_spaced(set, between) ||
        !collect_lines_inside(set, between, inside) || inside.size() < MIN_PIECES)
      return false;
    inside.push_back(gap->right);
    absorb_lines(set, *gap->left, inside);
    return true;
  });
}

bool lines_share_heights(const CL_SET& set, const CL_LINE& line, const CL_LINE& other, i32 tolerance) {
  const auto most_of = [](const CL_LINE& l) { return static_cast<i64>(l.chars.size() - l.chars.size() / 5); };
  const i64 needed = most_of(line) * most_of(other);
  // Each character can add 2. So only short lines can share enough, and the pairs below are few.
  if (needed >= 2 * static_cast<i64>(line.chars.size())) return false;
  i64 shared = 0;
  for (const CL_CHAR* a : line.chars) {
    shared += std::ranges::any_of(other.chars, [&](const CL_CHAR* b) { return tops_agree(set, *a, *b, tolerance); });
    shared +=
        std::ranges::any_of(other.chars, [&](const CL_CHAR* b) { return std::abs(a->box.y1 - b->box.y1) < tolerance; });
  }
  return shared > needed;
}

}  // namespace zenk
