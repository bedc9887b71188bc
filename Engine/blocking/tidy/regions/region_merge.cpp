/*
 * Joins text regions and brings the lines, statistics and boxes of the result up to date. Two
 * searches choose the partners: one takes regions whose boxes and lines overlap, the other the
 * pieces of a single line under one parent. Both hand each pair to merge_regions, which destroys
 * the absorbed region, so they must not touch it afterwards and have to look up their place in the
 * shortened list. Regions whose text_state is STATE_YES, or that have no parent, are left alone by
 * both.
 */
#include "Engine/blocking/tidy/regions/region_merge.h"

#include <algorithm>
#include <vector>

#include "Core/ocrclass/records/engine_state.h"
#include "Core/ocrclass/regions/region_tree.h"
#include "Engine/blocking/baselines/baseline_fit.h"
#include "Engine/blocking/lines/line_fit.h"
#include "Engine/blocking/lines/line_folding.h"
#include "thresholds/blocking_thresholds.h"

namespace zenk {

namespace {

void fit_lines(const POLY_REGN& region, const BK_REGN& text) {
  for (LINE_REC* record : region.lines) {
    BK_LINE& line = blocking_of(*record);
    // After a merge the lines come from two regions, so all get the one skew of the joined
    // statistics before they are fitted.
    line.slope = text.skew;
    bk_line_fit(line, text.min_size);
  }
}

void merge_level_lines(POLY_REGN& region, const BK_REGN& text) {
  for (LINE_REC* line : region.lines) bk_line_fit_band(blocking_of(*line), text.left_x, text.spacing);
  merge_lines_in_region(region, text.med_size * makeline_gap_multiple, text.spacing, fit_changed_line);
  // Lines may have been joined just now, so all are fitted once more with the region's skew.
  fit_lines(region, text);
}

// A picture with text in it holds all of the text.
void grow_picture_around(const POLY_REGN& region) {
  POLY_REGN* around = as_region(region.parent);
  const bool is_picture = around && (around->type == GRAPHIC_REGN || around->type == PICTURE_REGN);
  // Only the direct parent grows, and not when its block_state is STATE_YES.
  if (!is_picture || around->block_state == STATE_YES || around->box.contains(region.box)) return;
  set_region_box(*around, I2BOX(around->box) |= region.box);
}

}  // namespace

void merge_regions(POLY_REGN& region, POLY_REGN& absorbed, REGION_LIST& texts, bool one_line_regions) {
  // Must come before the region ends, as box_up_region and renumber_regions walk this list.
  std::erase(texts, &absorbed);
  BK_REGN& text = *blocking_of(region);
  // Comes before fit_lines, which reads the skew and the least size from the joined statistics.
  bk_regn_merge_stats(text, *blocking_of(absorbed));
  region_merge_lists(region, absorbed);
  region.reference_clumps.append_list(absorbed.reference_clumps);
  fit_lines(region, text);
  order_lines_by_row(region.lines);
  // The returned owner is dropped, so `absorbed` is destroyed here; its lines and clumps have been
  // moved out above.
  take_out_of_tree(absorbed);

  box_up_region(texts, region);
  bk_regn_height_stats(text, region);
  merge_level_lines(region, text);
  // Taken a second time, since merge_level_lines may have left fewer lines than were measured
  // before.
  bk_regn_height_stats(text, region);
  bk_regn_spacing_stats(text, region);
  region_set_flags(region, POLY_REGN::CHANGED);
  grow_picture_around(region);
  if (one_line_regions) renumber_regions(texts);
}

// --- How far regions stand apart ---

namespace {

// The lines of a region, each down to the next one.
std::vector<I2BOX> closed_lines(const POLY_REGN& region) {
  std::vector<I2BOX> boxes;
  for (const LINE_REC* line : region.lines) {
    I2BOX box = line->box;
    // Lines at 10 to 20 and 30 to 40 give 10 to 30 and 30 to 40. The maximum keeps a line from
    // shrinking when the next one starts higher.
    if (const LINE_REC* next = region.lines.get_next(line)) box.y1 = std::max(box.y1, next->box.y0);
    boxes.push_back(box);
  }
  return boxes;
}

}  // namespace

i32 region_horizontal_gap(const POLY_REGN& a, const POLY_REGN& b) {
  constexpr i32 NONE = 32767;
  std::vector<I2BOX> lines;
  for (const LINE_REC* line : a.lines)
    if (line->box.v_overlap(b.box) > 0) lines.push_back(line->box);
  // The other region lies in a gap between lines of `a`, or beside none of them. Closing the gaps
  // finds the line above it in the first case; in the second the list stays empty and NONE is
  // returned.
  if (lines.empty()) {
    lines = closed_lines(a);
    std::erase_if(lines, [&b](const I2BOX& box) { return box.v_overlap(b.box) <= 0; });
  }
  i32 least = NONE, most_common = -NONE, gap_there = NONE;
  bool stand_level = false;
  for (const I2BOX& line : lines)
    for (const LINE_REC* other : b.lines) {
      const i32 common = line.v_overlap(other->box), gap = -line.h_overlap(other->box);
      // Level means that more than half of the lower line is shared: 8 common rows suffice for
      // heights of 20 and 10, as 16 > 10. If no pair is level, the pair with the most common rows
      // decides, and its gap is not let below 0.
      if (common > 0 && 2 * common > std::min(line.height(), other->box.height()))
        stand_level = true, least = std::min(least, gap);
      if (common > most_common) most_common = common, gap_there = std::max(gap, 0);
    }
  return stand_level ? least : gap_there;
}

// --- Small joins ---

void move_lone_small_line(POLY_REGN& a, POLY_REGN& b, const REGION_LIST& texts) {
  constexpr i32 SMALL = 12;  // pixels
  POLY_REGN &upper = a.box.y1 < b.box.y0 ? a : b, &lower = &upper == &a ? b : a;
  // The upper region must keep a line after it has given one away.
  if (upper.lines.size() < 2 || lower.lines.empty()) return;
  LINE_REC& from = *upper.lines.back();
  BK_LINE &line = blocking_of(from), &to = blocking_of(*lower.lines.front());
  if (!lower.lines.front()->box.contains(from.box) || line.clumps.size() != 1) return;
  CLUMP& speck = *line.clumps.front();
  if (speck.box.width() >= SMALL || speck.box.height() >= SMALL) return;
  clump_move_outlines(speck, upper, lower);
  line.baseboxes.delete_all();
  bk_line_add_clump(to, bk_line_remove_clump(line, speck));
  // The line is empty by now; `from` and `line` must not be used after the delete.
  upper.lines.unlink(&from);
  delete &from;
  for (POLY_REGN* region : {&upper, &lower}) {
    BK_REGN& text = *blocking_of(*region);
    // One of these may point to the deleted line.
    text.first_line = text.last_line = nullptr;
    box_up_region(texts, *region);
    bk_regn_set_flag(text, BK_REGN::SUBLINES_DONE, false);
    bk_regn_height_stats(text, *region);
  }
}

namespace {

bool may_join(const POLY_REGN& region) { return region.text_state != STATE_YES && region.parent; }

// More than one column there: the texts stand in different ones.
bool reaches_into_columns(const I2BOX& area, const DLIST<POLY_BASE>& columns) {
  constexpr i32 MARGIN = 10;
  // Drawn in by 10 pixels, so that a column which merely touches the edge does not count: an area
  // from 100 to 500 is tested from 110 to 490.
  I2BOX core = area;
  core.outset(-MARGIN);
  return std::ranges::count_if(columns, [&core](const POLY_BASE* column) { return column->box.overlaps(core); }) > 1;
}

bool lie_on_each_other(const POLY_REGN& a, const POLY_REGN& b) {
  constexpr i32 LEAST_COMMON = 3;
  return a.box.overlaps(b.box) && a.box.v_overlap(b.box) >= LEAST_COMMON && region_horizontal_gap(a, b) < 1;
}

// Moves the region up to the lowest node that holds both.
void move_to_common_node(POLY_REGN& region, const POLY_REGN& other) {
  const auto holds_other = [&other](const POLY_BASE* node) {
    // The search starts above `other`, so a node never counts as holding itself. If `other` is the
    // region's own parent, the region thus moves out of it before it is absorbed.
    const POLY_BASE* above = other.parent;
    while (above && above != node) above = above->parent;
    return above != nullptr;
  };
  POLY_BASE* node = region.parent;
  while (node && !holds_other(node)) node = node->parent;
  if (!node || node == region.parent) return;
  region.parent->children.unlink(&region);
  poly_add_child(*node, &region);
}

}  // namespace

i32 join_overlapping_regions(REGION_LIST& texts, const DLIST<POLY_BASE>& columns, bool one_line_regions) {
  i32 joins = 0;
  for (std::size_t i = 0; i < texts.size() && !engine_state().cancelled();) {
    POLY_REGN& region = *texts[i];
    POLY_REGN* partner = nullptr;
    for (std::size_t k = 0; may_join(region) && !partner && k < texts.size(); ++k) {
      POLY_REGN& other = *texts[k];
      if (&other == &region || !may_join(other) || !region.box.overlaps(other.box)) continue;
      if (reaches_into_columns(I2BOX(region.box) |= other.box, columns)) continue;
      // May change both boxes even if no join follows, so the overlap is tested again afterwards.
      move_lone_small_line(region, other, texts);
      if (lie_on_each_other(region, other)) partner = &other;
    }
    if (!partner) {
      ++i;
      continue;
    }
    if (partner->parent != region.parent) move_to_common_node(region, *partner);
    merge_regions(region, *partner, texts, one_line_regions);
    // The partner may have stood before the region: with the region at 5 and the partner at 2, it
    // is now at 4. The index does not advance, so the grown region is tried again; this ends
    // because each join shortens the list.
    i = static_cast<std::size_t>(std::ranges::find(texts, &region) - texts.begin());
    ++joins;
  }
  return joins;
}

namespace {

// What stands in one line with the region when nothing else stands around it, from left to right; else nothing.
REGION_LIST pieces_of_line(const POLY_REGN& region) {
  constexpr int MOST_PIECES = 4;
  constexpr i32 WIDEST_GAP = 2;  // in heights of the first one
  const DLIST<POLY_BASE>& around = region.parent->children;
  if (around.size() < 2 || around.size() > MOST_PIECES) return {};
  REGION_LIST pieces;
  for (POLY_BASE* node : around) {
    POLY_REGN* piece = as_region(node);
    if (!piece) return {};
    const bool follows = piece->box.x0 > region.box.x0 && piece->type == TEXT_REGN && may_join(*piece) &&
                         piece->lines.size() == 1 && I2BOX_v_overlap(piece->box, region.box) >= 0;
    // One child that does not fit rules out the whole line, so only the leftmost piece can gather
    // the others.
    if (piece != &region && !follows) return {};
    pieces.push_back(piece);
  }
  std::ranges::stable_sort(pieces, {}, [](const POLY_REGN* piece) { return piece->box.x0; });
  // Each gap is measured from the piece before: with a region 30 high, a piece that ends at 200
  // allows the next to start at 260 at most.
  for (std::size_t i = 1; i < pieces.size(); ++i)
    if (pieces[i]->box.x0 > pieces[i - 1]->box.x1 + WIDEST_GAP * region.box.height()) return {};
  return pieces;
}

}  // namespace

i32 join_one_line_regions(REGION_LIST& texts, bool one_line_regions) {
  i32 joins = 0;
  for (std::size_t i = 0; i < texts.size(); ++i) {
    POLY_REGN& region = *texts[i];
    if (!may_join(region) || region.lines.size() != 1) continue;
    const REGION_LIST pieces = pieces_of_line(region);
    for (POLY_REGN* piece : pieces) {
      if (piece == &region || std::ranges::find(texts, piece) == texts.end()) continue;
      merge_regions(region, *piece, texts, one_line_regions);
      ++joins;
    }
    // Joined pieces may have stood before the region, so its index is looked up again and the loop
    // goes on behind it.
    if (!pieces.empty()) i = static_cast<std::size_t>(std::ranges::find(texts, &region) - texts.begin());
  }
  return joins;
}

}  // namespace zenk
