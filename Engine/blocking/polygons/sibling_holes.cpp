/*
 * Cuts the room that sibling regions need out of a region's outline. For each sibling, holes are
 * collected around its blocks, the outline is split into boxes without them, and the union of
 * these boxes gives one or more new outlines. One outline is put on the region itself; several
 * become new regions that replace it in the tree and the job. Pieces go on to be tested against
 * the remaining siblings, and at last all are shrunk to their content.
 */
#include "Engine/blocking/polygons/sibling_holes.h"

#include <algorithm>

#include "Core/ocrclass/outlines/polygon_points.h"
#include "Core/ocrclass/regions/polygon_boxes.h"
#include "Core/ocrclass/regions/polygon_spans.h"
#include "Core/ocrclass/regions/rectangle_union.h"
#include "Engine/blocking/polygons/graphic_outline.h"
#include "Engine/blocking/polygons/outline_shrink.h"

namespace zenk {

namespace {

// As far as holes may be widened: to where the outline runs past the sibling.
X_RANGE room_around(const POLY_REGN& region, const I2BOX& sibling) {
  // Starts inside out, so that lo > hi still holds if sides were found over neither edge of the
  // sibling or, usually, over just one; then the full width of the region is allowed.
  X_RANGE room{region.box.x1, region.box.x0};
  for_each_vector(region, [&](i32 x, i32 y, I2COORD v) {
    if (v.x == 0 || y <= sibling.y0 || y >= sibling.y1) return;
    const i32 end = x + v.x;
    const auto runs_over = [&](i32 column) { return std::min(x, end) <= column && column <= std::max(x, end); };
    if (runs_over(sibling.x0)) room.lo = std::min(room.lo, x);
    if (runs_over(sibling.x1)) room.hi = std::max(room.hi, end);
  });
  if (room.lo > room.hi) room = {region.box.x0, region.box.x1};
  return room;
}

struct HOLE {
  I2BOX box;
  LINE_REC* block;  // of the sibling, which stands in it
};

// A hole reaches from the sibling's block to the content on either side, but not past the room.
// With room from 40, content ending at 60 and a block from 80, it begins at 60.
std::vector<HOLE> find_holes(const POLY_REGN& region, const POLY_REGN& sibling) {
  const X_RANGE room = room_around(region, sibling.box);
  std::vector<HOLE> holes;
  const LINE_REC* from = region.lines.front();
  for (LINE_REC* block : sibling.lines) {
    const I2BOX& box = block->box;
    const LINE_REC* next = sibling.lines.get_next(block);
    // Down to the next block if that begins lower, so that holes follow each other without gap or
    // overlap: blocks at 100 to 120 and 130 to 150 give a first hole from 100 to 130.
    const i32 end = next && next->box.y0 > box.y0 ? next->box.y0 : box.y1;
    // The search goes on from the last block that matched, which counts on both lists running from
    // top to bottom. After a miss it begins again at the front.
    const LINE_REC* around = from;
    while (around &&
           !(around->box.y0 < end && around->box.y1 > box.y0 && around->box.x0 < box.x0 && around->box.x1 > box.x1))
      around = region.lines.get_next(around);
    from = around ? around : region.lines.front();
    if (!around) continue;
    I2BOX left, right;
    block_content_extent(region, box.y0, end, left, {region.box.x0, box.x0});
    block_content_extent(region, box.y0, end, right, {box.x1, region.box.x1});
    // Content on one side only means that the block stands beside the region and not in a gap of
    // it.
    if (left.x0 >= left.x1 || right.x0 >= right.x1) continue;
    // Content may hang over the sibling, whose own box stays free all the same.
    const i32 x0 = std::min<i32>(std::max<i32>(room.lo, left.x1), box.x0);
    const i32 x1 = std::max<i32>(std::min<i32>(room.hi, right.x0), box.x1);
    holes.push_back({I2BOX(x0, box.y0, x1, end), block});
  }
  return holes;
}

}  // namespace

std::vector<I2BOX> collect_sibling_holes(const POLY_REGN& region, POLY_REGN& sibling) {
  std::vector<HOLE> holes = find_holes(region, sibling);
  // Holes beginning at 60, 70 and 65 give a common left edge of 70, which lets the cut run
  // straight instead of stepping at every block.
  i32 left = region.box.x0, right = region.box.x1;  // that all holes reach
  for (const HOLE& hole : holes) left = std::max<i32>(left, hole.box.x0), right = std::min<i32>(right, hole.box.x1);
  std::vector<I2BOX> boxes;
  for (HOLE& hole : holes) {
    LINE_EXTENT& extent = hole.block->extent;
    const I2BOX& box = hole.block->box;
    // A block that begins left of the common edge cannot use it. It takes its own window if that
    // begins inside the sibling's box, else the edge of its own hole.
    const i32 x0 = box.x0 >= left ? left : extent.left_window > sibling.box.x0 ? extent.left_window : hole.box.x0;
    const i32 x1 = box.x1 <= right ? right : extent.right_window < sibling.box.x1 ? extent.right_window : hole.box.x1;
    // The sibling's lines keep these limits even if the cut is not made afterwards.
    extent.left_limit = clamp_i16(x0);
    extent.right_limit = clamp_i16(x1);
    // A limit may lie inside the block, but the box to cut out must cover the block in full.
    boxes.emplace_back(std::min<i32>(x0, box.x0), hole.box.y0, std::max<i32>(x1, box.x1), hole.box.y1);
  }
  return boxes;
}

// Whatever is moved out is itself searched, against the same polygon. Children that stay are not
// searched further.
void promote_outside_children(POLY_BASE& node, POLY_LIST& outlines, const POLY_VECT& polygon) {
  std::vector<POLY_BASE*> waiting{&node};
  while (!waiting.empty()) {
    POLY_BASE& parent = *waiting.back();
    waiting.pop_back();
    for (DLIST_ITERATOR child(parent.children); *child;) {
      if (vect_point_inside(polygon, centre_of(child->box)) != 0) {
        ++child;
        continue;
      }
      // Removing steps the iterator on, so only the branch that keeps the child advances it.
      POLY_BASE* outside = child.remove();
      outside->parent = nullptr;
      outlines.append_at_end(outside);
      waiting.push_back(outside);
    }
  }
}

namespace {

// What is left of an outline without the holes, as boxes.
std::vector<I2BOX> boxes_without(const POLY_VECT& polygon, const std::vector<I2BOX>& holes) {
  // Cuts at every height where the outline or a hole begins or ends. Between two such rows the
  // cross-section does not change, so the runs of the upper row hold for the whole slab.
  std::vector<i32> rows;
  for_each_vector(polygon, [&rows](i32, i32 y, I2COORD) { rows.push_back(y); });
  for (const I2BOX& hole : holes) rows.push_back(hole.y0), rows.push_back(hole.y1);
  std::ranges::sort(rows);
  rows.erase(std::unique(rows.begin(), rows.end()), rows.end());
  POLY_SPAN_MAP map(polygon, false);
  std::vector<I2BOX> boxes;
  for (std::size_t i = 0; i + 1 < rows.size(); ++i) {
    const std::span<const i16> runs = map.row(rows[i]);
    for (std::size_t k = 0; k + 1 < runs.size(); k += 2) {
      std::vector<I2BOX> left{I2BOX(runs[k], rows[i], runs[k + 1], rows[i + 1])};
      for (const I2BOX& hole : holes) {
        if (hole.y0 > rows[i] || hole.y1 <= rows[i]) continue;
        std::vector<I2BOX> cut;
        for (const I2BOX& box : left) {
          if (!box.overlaps(hole)) {
            cut.push_back(box);
            continue;
          }
          // What remains left and right of the hole: a slab from 0 to 100 with a hole from 40 to
          // 60 leaves 0 to 40 and 60 to 100.
          if (box.x0 < hole.x0) cut.emplace_back(box.x0, box.y0, hole.x0, box.y1);
          if (box.x1 > hole.x1) cut.emplace_back(hole.x1, box.y0, box.x1, box.y1);
        }
        left = std::move(cut);
      }
      boxes.insert(boxes.end(), left.begin(), left.end());
    }
  }
  return boxes;
}

// Takes the children whose centres lie in the outline, and stands before the old region in
// job.others, so parts keep their order there.
POLY_REGN& take_part(POLYGON_JOB& job, POLY_REGN& region, const POLY_VECT& outline) {
  POLY_REGN& part = add_region_beside(region);
  set_region_outline(part, outline);
  for (const I2BOX& box : vect_to_slab_boxes(outline)) part.lines.append_at_end(make_block_box(part, box).release());
  for (DLIST_ITERATOR child(region.children); *child;) {
    if (vect_point_inside(outline, centre_of(child->box)) != 0)
      poly_add_child(part, child.remove());
    else
      ++child;
  }
  job.others.insert(std::ranges::find(job.others, &region), &part);
  return part;
}

}  // namespace

// An empty result means that the region still lives, changed or not. Otherwise it has left
// job.others and the tree, and the caller must go on with the parts. It needs a parent to be
// split.
REGION_LIST cut_sibling_holes(POLYGON_JOB& job, POLY_REGN& region, const std::vector<I2BOX>& holes) {
  REGION_LIST parts;
  if (holes.empty()) return parts;
  POLY_LIST outlines = rect_union_outlines(boxes_without(region, holes));
  // Walks a copy of the list, which grows as children are promoted.
  for (POLY_BASE* outline : std::vector<POLY_BASE*>(outlines.begin(), outlines.end()))
    promote_outside_children(*outline, outlines, *as_polygon(outline));
  const bool is_closed =
      std::ranges::any_of(outlines, [](const POLY_BASE* outline) { return !outline->children.empty(); });
  // A ring that still has something below it encloses a hole, which one outline cannot show; the
  // region then stays as it was.
  if (outlines.empty() || is_closed) return parts;
  if (outlines.size() == 1) {
    set_region_outline(region, *as_polygon(outlines.front()));
    return parts;
  }
  for (const POLY_BASE* outline : outlines) parts.push_back(&take_part(job, region, *as_polygon(outline)));
  // Children whose centres fell into no part would otherwise go with the region.
  poly_add_children(*region.parent, region.children);
  end_region(job, region);
  return parts;
}

void consolidate_region_polygon(POLYGON_JOB& job, POLY_REGN& region) {
  nontext_staircase_polygon(region);
  if (!region.parent || region.type == BOX_REGN) return;
  REGION_LIST parts{&region};
  // The siblings are gathered once, before any cut, so the pieces never count as siblings of each
  // other.
  for (POLY_REGN* sibling : siblings_of(job, region))
    for (std::size_t i = 0; i < parts.size();) {
      const REGION_LIST pieces = cut_sibling_holes(job, *parts[i], collect_sibling_holes(*parts[i], *sibling));
      if (pieces.empty()) {
        ++i;
        continue;
      }
      parts.erase(parts.begin() + static_cast<std::ptrdiff_t>(i));
      parts.insert(parts.begin() + static_cast<std::ptrdiff_t>(i), pieces.begin(), pieces.end());
      // Skips the new pieces for this sibling, which has just been cut out of them.
      i += pieces.size();
    }
  for (POLY_REGN* part : parts) shrink_outline_to_content(*part);
}

}  // namespace zenk
