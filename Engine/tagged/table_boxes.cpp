/*
 * Enlarges the tables one after the other until they meet something. fit_tables first gathers
 * figures, paragraph shapes and other regions as obstacles. For each table, free_room takes these
 * and the other tables out of its group, container or page, and reach lets the box grow in what is
 * left. The new box is stored at once, so tables later in the list see it. Paragraph boxes,
 * group_shape and container_shape must be settled before.
 */
#include "Engine/tagged/table_boxes.h"

#include <algorithm>
#include <ranges>
#include <utility>

namespace zenk {
namespace {

// One axis of a rectangle.
struct AXIS {
  i32 tagRECT::*near;
  i32 tagRECT::*far;
  // Rectangles that merely touch do not overlap.
  bool overlap(const tagRECT& a, const tagRECT& b) const { return a.*far > b.*near && a.*near < b.*far; }
};
constexpr AXIS ACROSS{&tagRECT::left, &tagRECT::right}, DOWN{&tagRECT::top, &tagRECT::bottom};

// Cuts the free room between two tables that stand beside each other along the axis, in the middle or at what stands
// between them.
void cut_between(const tagRECT& a, const tagRECT& b, AXIS along, AXIS other, SSFT_Shape& free) {
  constexpr i32 LEAST_GAP = 5;
  const tagRECT &first = a.*along.near < b.*along.near ? a : b, &second = a.*along.near < b.*along.near ? b : a;
  const i32 from = first.*along.far, to = second.*along.near;
  if (to - from < LEAST_GAP) return;
  const auto blocked_beside = [&](const tagRECT& table) {
    tagRECT gap = table;
    gap.*along.near = from, gap.*along.far = to;
    SSFT_Shape blocked(gap);
    // What remains is the occupied part of the gap, seen over the table's own extent on the other
    // axis.
    blocked.Remove(free);
    return blocked;
  };
  i32 begin = to, end = from;  // of what blocks the gap, beside the first and the second table
  if (const SSFT_Shape blocked = blocked_beside(first); !blocked.IsEmpty())
    begin = blocked.GetBoundRectangle().*along.near;
  if (const SSFT_Shape blocked = blocked_beside(second); !blocked.IsEmpty())
    end = blocked.GetBoundRectangle().*along.far;
  // No cut where an obstacle touches one of the tables on this side, or where those beside the
  // first begin no farther on than those beside the second end.
  if (begin == from || end == to || begin <= end) return;
  const i32 middle = (from + to) / 2;
  tagRECT cut;
  // With a free gap from 100 to 200 the cut is at 150. An obstacle beside the first table from 120
  // on moves it to 120, and one beside the second that ends at 180 moves it to 180.
  cut.*along.near = end < middle ? std::min(begin, middle) : end;
  cut.*along.far = cut.*along.near + 1;
  cut.*other.near = std::min(a.*other.near, b.*other.near);
  cut.*other.far = std::max(a.*other.far, b.*other.far);
  free.Remove(cut);
}

void part_tables(const tagRECT& a, const tagRECT& b, SSFT_Shape& free) {
  // Tables that overlap, or stand diagonally to each other, are not parted.
  const bool across = ACROSS.overlap(a, b), down = DOWN.overlap(a, b);
  if (down && !across) cut_between(a, b, ACROSS, DOWN, free);
  if (across && !down) cut_between(a, b, DOWN, ACROSS, free);
}

// Where a table may go: its group or region, but for what else lies there.
SSFT_Shape free_room(const TaggedPdfParse& parse, const TAG_TABLE& table, const SSFT_Shape& blocks) {
  SSFT_Shape free;
  // In a group, its box is the limit. Outside, the table must keep out of all groups that stay,
  // and on the page also out of the containers.
  if (table.own_group()) {
    free.Insert(table.own_group()->box);
  } else {
    const bool is_on_page = !table.container || table.container->is_page;
    free = is_on_page ? SSFT_Shape(tagRECT{0, 0, parse.width - 1, parse.height - 1}) : table.container->shape;
    free.Remove(parse.group_shape);
    if (is_on_page) free.Remove(parse.container_shape);
  }
  free.Remove(blocks);
  // Tables earlier in the list have their final boxes, so taking those out is enough. Later ones
  // still have their old boxes, and the gap to them must be shared.
  bool is_later = false;
  for (const TAG_TABLE& other : parse.tables) {
    if (&other == &table) is_later = true;
    if (&other == &table || other.dropped || other.container != table.container) continue;
    free.Remove(other.box);
    if (is_later && other.own_group() == table.own_group()) part_tables(table.box, other.box, free);
  }
  return free;
}

// Goes on over free rectangles that touch the box at its far edge, as long as they are as wide as the table, or reach
// farther than they are narrower.
void extend(tagRECT& box, const tagRECT& table, const tagRECT& rect, i32 distance, i32 tagRECT::*edge) {
  const bool left_inside = rect.left <= box.left && box.left < rect.right;
  const bool right_inside = rect.left < box.right && box.right <= rect.right;
  // How far the rectangle still reaches beyond the table on this side. If the table begins at 100
  // and the box ends 20 below it, a rectangle from 60 on has 40 and is taken, while one from 90 on
  // has 10 and is not.
  const i32 left_need = left_inside ? 0 : table.left - rect.left;
  const i32 right_need = right_inside ? 0 : rect.right - table.right;
  if ((!left_inside && distance >= left_need) || (!right_inside && distance >= right_need)) return;
  if (!left_inside) box.left = rect.left;
  if (!right_inside) box.right = rect.right;
  box.*edge = rect.*edge;
}

tagRECT reach(const tagRECT& table, const SSFT_Shape& free) {
  constexpr i32 FAR_OUT = 50, STEP_BACK = 5;
  tagRECT box{std::numeric_limits<i32>::min(), std::numeric_limits<i32>::max(), std::numeric_limits<i32>::max(),
              std::numeric_limits<i32>::min()};
  bool any = false;
  for (const tagRECT& rect : free.GetRectArray()) {
    if (!meet(rect, table)) continue;
    // Rows add up, but columns shrink to those that all these rectangles share. Two that lie side
    // by side share none, and the table keeps its box.
    box = {std::max(box.left, rect.left), std::min(box.top, rect.top), std::min(box.right, rect.right),
           std::max(box.bottom, rect.bottom)};
    any = true;
  }
  if (!any || box.is_empty()) return table;
  // The edge moves with each rectangle taken, so the next one must touch the new edge. This needs
  // the array from top to bottom, and reversed for the way up.
  for (const tagRECT& rect : free.GetRectArray())
    if (rect.top == box.bottom) extend(box, table, rect, box.bottom - table.bottom, &tagRECT::bottom);
  for (const tagRECT& rect : free.GetRectArray() | std::views::reverse)
    if (rect.bottom == box.top) extend(box, table, rect, table.top - box.top, &tagRECT::top);
  // A side that went 80 out comes back to 75, while one that went 50 out stays.
  if (table.left - box.left > FAR_OUT) box.left += STEP_BACK;
  if (table.top - box.top > FAR_OUT) box.top += STEP_BACK;
  if (box.right - table.right > FAR_OUT) box.right -= STEP_BACK;
  if (box.bottom - table.bottom > FAR_OUT) box.bottom -= STEP_BACK;
  return box;
}

}  // namespace

void fit_tables(TaggedPdfParse& parse) {
  std::vector<tagRECT> rects;
  for (const TAG_FIGURE& figure : parse.figures)
    if (!figure.dropped) rects.push_back(figure.box);
  for (const PARAGBOX& box : parse.paragraph_boxes)
    if (!box.dropped) rects.insert(rects.end(), box.shape.GetRectArray().begin(), box.shape.GetRectArray().end());
  SSFT_Shape blocks(rects);
  blocks.Union(parse.other_shape);
  for (TAG_TABLE& table : parse.tables) {
    if (table.dropped) continue;
    table.box = reach(table.box, free_room(parse, table, blocks));
    table.shape = SSFT_Shape(table.box);
  }
}

}  // namespace zenk
