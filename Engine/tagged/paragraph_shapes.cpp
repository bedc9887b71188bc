/*
 * Builds the outline of a paragraph from its lines, then evens its sides. rebuild_from_lines walks
 * down the lines and asks join_lines for a bridge to the next one: first between the lines as they
 * are, then with lines widened to the left, then to the right. A lower line that was widened goes
 * on as the upper line of the next pair. At the first pair without a bridge the walk stops, and
 * split_at_line moves the remaining lines to a new box. FillHoles works on a finished shape and
 * does the right side by mirroring it.
 */
#include "Engine/tagged/paragraph_shapes.h"

#include <algorithm>
#include <optional>
#include <utility>

namespace zenk {
namespace {

constexpr i32 BRIDGE_MARGIN = 5;  // that a bridge keeps from what is in its way

using SIDE = i32 tagRECT::*;

// Two lines, and what joins them.
struct LINE_PAIR {
  // May be wider than the lines of text, since side_bridge moves their edges.
  tagRECT upper, lower;
  tagRECT bridge;  // empty when they touch
};

// Makes the bridge narrower along an axis, on the side where less of it is lost. False when something is still in its
// way.
bool avoid(tagRECT& bridge, const SSFT_Shape& obstacles, SIDE near, SIDE far) {
  // Obstacles count by their common bounds, so free room between two of them is given up. With a
  // bridge from 0 to 100 and something at 60 to 70, 60 is free before it and 30 behind, so the far
  // edge moves to 55.
  SSFT_Shape blocked = obstacles;
  blocked.InterSection(SSFT_Shape(bridge));
  if (blocked.IsEmpty()) return true;
  const tagRECT box = blocked.GetBoundRectangle();
  if (box.*near - bridge.*near >= bridge.*far - box.*far)
    bridge.*far = std::max(box.*near - BRIDGE_MARGIN, bridge.*near + 1);
  else
    bridge.*near = std::min(bridge.*far - 1, box.*far + BRIDGE_MARGIN);
  // A width of at least 1 is left by now, but it is still blocked where obstacles reach both ends.
  return !obstacles.IsIntersect(bridge);
}

// As the lines are.
std::optional<LINE_PAIR> direct_bridge(const tagRECT& upper, const tagRECT& lower, const SSFT_Shape& obstacles) {
  LINE_PAIR pair{upper, lower, {}};
  if (lower.top > upper.bottom) {
    // Over the columns that both lines have. Without such columns the rectangle is empty, and only
    // wider lines can help.
    pair.bridge = {std::max(upper.left, lower.left), upper.bottom, std::min(upper.right, lower.right), lower.top};
    if (pair.bridge.is_empty() || !avoid(pair.bridge, obstacles, &tagRECT::left, &tagRECT::right)) return std::nullopt;
    return pair;
  }
  if (share_columns(upper, lower)) return pair;
  const tagRECT &left = upper.left < lower.left ? upper : lower, &right = upper.left < lower.left ? lower : upper;
  if (lower.top == upper.bottom) {
    // The lines meet at a corner at most. The strip lies in the last row of the upper line and
    // goes one column into the range of each: from 49 to 81 when the left one ends at 50 and the
    // right one begins at 80.
    pair.bridge = {left.right - 1, lower.top - 1, right.left + 1, lower.top};
    return pair;
  }
  // The lines stand beside each other with some rows in common. The bridge must keep its full
  // length to touch both, so it gives up height instead.
  pair.bridge = {left.right, lower.top, right.left, upper.bottom};
  if (!avoid(pair.bridge, obstacles, &tagRECT::top, &tagRECT::bottom)) return std::nullopt;
  return pair;
}

// With lines that reach as far as the other on one side, or as far as the whole paragraph does.
std::optional<LINE_PAIR> side_bridge(SIDE side, i32 limit, const tagRECT& upper, const tagRECT& lower,
                                     const SSFT_Shape& obstacles) {
  const bool to_the_left = side == &tagRECT::left;
  const auto is_farther = [to_the_left](i32 a, i32 b) { return to_the_left ? a < b : a > b; };
  const auto is_free = [&](const tagRECT& line, i32 to) {
    const auto [from, end] = std::minmax(line.*side, to);
    return !obstacles.IsIntersect({from, line.top, end, line.bottom});
  };
  const auto widened = [side](tagRECT line, i32 to) {
    line.*side = to;
    return line;
  };
  // With left sides at 100 and 140, the lower line is widened to 100. If that strip is blocked,
  // the search ends, as the way to the limit leads through it too.
  if (upper.*side != lower.*side) {
    const bool widens_lower = is_farther(upper.*side, lower.*side);
    const i32 to = widens_lower ? upper.*side : lower.*side;
    if (!is_free(widens_lower ? lower : upper, to)) return std::nullopt;
    if (auto pair = direct_bridge(widened(upper, to), widened(lower, to), obstacles)) return pair;
  }
  const i32 farthest = is_farther(upper.*side, lower.*side) ? upper.*side : lower.*side;
  // Here both lines move, which brings something new only if the limit lies beyond both of them.
  if (!is_farther(limit, farthest) || !is_free(upper, limit) || !is_free(lower, limit)) return std::nullopt;
  return direct_bridge(widened(upper, limit), widened(lower, limit), obstacles);
}

// Null where no bridge leads to the next line, or one outline would not hold both.
std::optional<LINE_PAIR> join_lines(const tagRECT& box, const tagRECT& upper, const tagRECT& lower,
                                    const SSFT_Shape& obstacles) {
  auto pair = direct_bridge(upper, lower, obstacles);
  if (!pair) pair = side_bridge(&tagRECT::left, box.left, upper, lower, obstacles);
  if (!pair) pair = side_bridge(&tagRECT::right, box.right, upper, lower, obstacles);
  if (pair && !SSFT_Shape(std::vector{pair->upper, pair->bridge, pair->lower}).IsPizzaBox()) return std::nullopt;
  return pair;
}

// Moves the lines from `first` on into a new box, with their letters.
void split_at_line(TaggedPdfParse& parse, PARAGBOX& box, std::size_t first) {
  PARAGBOX& rest = parse.paragraph_boxes.emplace_back();
  rest.group = box.group, rest.container = box.container;
  rest.section = box.section, rest.order = box.order;
  rest.reshape = true;
  rest.lines.assign(box.lines.begin() + static_cast<std::ptrdiff_t>(first), box.lines.end());
  for (const tagRECT& line : rest.lines) rest.box = united(rest.box, line);
  rest.shape = SSFT_Shape(rest.box);
  // The box's shape must already be that of the lines that stay. The first letter outside it marks
  // the cut, and all letters after that one move too, whatever their place.
  const auto letter = std::ranges::find_if(box.letters, [&box](const tagRECT& l) { return !box.shape.IsContain(l); });
  rest.letters.assign(letter, box.letters.end());

  box.letters.erase(letter, box.letters.end());
  box.lines.resize(first);
  box.box = box.shape.GetBoundRectangle();
  box.intact = false;
}

// --- Notches ---

SSFT_Shape mirrored(const SSFT_Shape& shape) {
  std::vector<tagRECT> rects = shape.GetRectArray();
  for (tagRECT& rect : rects) rect = mirrored(rect);
  return SSFT_Shape(rects);
}

// Where rows begin farther to the right than those above or below them, up to their own beginning.
void fill_left_side(SSFT_Shape& shape, const SSFT_Shape& obstacles) {
  const std::vector<tagRECT> rects = shape.GetRectArray();
  if (rects.size() < 2) return;
  std::vector<tagRECT> filled;
  // The stretch evened so far. If it begins at 10 in rows 0 to 20 and the next run at 30 in rows
  // 20 to 40, the strip from 10 to 30 is filled beside that run. A third run at 0 then gets one
  // strip from 0 to 10 over rows 0 to 40.
  tagRECT last = rects.front();
  for (std::size_t i = 1; i < rects.size();) {
    tagRECT run = rects[i];
    for (++i; i < rects.size() && rects[i].left == run.left; ++i) run.bottom = rects[i].bottom;
    if (run.left == last.left) {
      last.bottom = run.bottom;
      continue;
    }
    const tagRECT step = run.left > last.left ? tagRECT{last.left, run.top, run.left, run.bottom}
                                              : tagRECT{run.left, last.top, last.left, last.bottom};
    if (obstacles.IsIntersect(step)) {
      // The notch stays open, and evening starts again from this run, so later strips do not reach
      // above it.
      last = run;
      continue;
    }
    filled.push_back(step);
    last.left = std::min(last.left, run.left);
    last.bottom = run.bottom;
  }
  shape.Union(SSFT_Shape(filled));
}

}  // namespace

void rebuild_from_lines(TaggedPdfParse& parse, PARAGBOX& box, const SSFT_Shape& obstacles) {
  std::vector<tagRECT> parts;
  // There must be at least one line.
  tagRECT last = box.lines.front();
  std::size_t next = 1;
  for (; next < box.lines.size(); ++next) {
    const auto pair = join_lines(box.box, last, box.lines[next], obstacles);
    if (!pair) break;
    parts.push_back(pair->upper);
    if (!pair->bridge.is_empty()) parts.push_back(pair->bridge);
    last = pair->lower;
  }
  parts.push_back(last);
  // Must be set before the split, which sorts the letters by it. The box keeps at least its first
  // line, so the rest is shorter each time and rebuilding comes to an end.
  box.shape = SSFT_Shape(parts);
  if (next < box.lines.size()) split_at_line(parse, box, next);
}

void FillHoles(PARAGBOX& box, const SSFT_Shape& obstacles) {
  fill_left_side(box.shape, obstacles);
  SSFT_Shape turned = mirrored(box.shape);
  fill_left_side(turned, mirrored(obstacles));
  box.shape = mirrored(turned);
}

}  // namespace zenk
