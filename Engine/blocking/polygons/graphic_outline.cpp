/*
 * Turns block boxes into the outlines of regions. make_region_polygons first lets tables cut the
 * texts, and pictures and the like shed thin parts, split where they do not hang together and give
 * way to text. Only when all boxes have settled are the remaining regions outlined, and texts come
 * after them, within the windows that tables have left them. Regions made from zones take a
 * shorter way: the union of their boxes, with notches filled where nothing else stands. New pieces
 * join the job's lists along the way, which is why the loops that add them walk copies.
 */
#include "Engine/blocking/polygons/graphic_outline.h"

#include <algorithm>
#include <cstdlib>
#include <optional>

#include "Core/debug/debug_hooks.h"
#include "Core/ocrclass/outlines/outline_nesting.h"
#include "Core/ocrclass/outlines/polygon_points.h"
#include "Core/ocrclass/records/chain_outline.h"
#include "Core/ocrclass/records/engine_state.h"
#include "Core/ocrclass/regions/polygon_areas.h"
#include "Core/ocrclass/regions/polygon_boxes.h"
#include "Core/ocrclass/regions/rectangle_union.h"
#include "Engine/blocking/polygons/sibling_holes.h"
#include "Engine/blocking/polygons/text_outline.h"

namespace zenk {

namespace {

constexpr f64 THIN_GRAPHIC = 0.065;  // of the longer side of a region

// Compares neighbours only, which is enough for a list sorted from top to bottom.
bool have_rows_of_their_own(const DLIST<LINE_REC>& blocks) {
  for (const LINE_REC* block : blocks)
    if (const LINE_REC* next = blocks.get_next(block); next && next->box.y0 < block->box.y1) return false;
  return true;
}

bool stands_on(const LINE_REC& lower, const LINE_REC& upper) {
  return lower.box.y0 == upper.box.y1 && lower.box.h_overlap(upper.box) > 0;
}

bool keeps_outline(const POLY_REGN& region) {
  return region.block_state == STATE_YES || region_test_flags(region, POLY_REGN::PLAIN_BOX);
}

void insert_texts(REGION_LIST& texts, const POLY_REGN& before, const REGION_LIST& parts) {
  // The parts go in ahead of the text they were taken from.
  texts.insert(std::ranges::find(texts, &before), parts.begin(), parts.end());
}

}  // namespace

bool lies_below(const POLY_BASE& node, const POLY_BASE& ancestor) {
  const POLY_BASE* above = node.parent;
  while (above && above != &ancestor) above = above->parent;
  return above != nullptr;
}

// Needs blocks from top to bottom. A block joins the first chain whose last block it stands on,
// and each chain takes one block at a level: of two blocks side by side under a third, the first
// goes on with its chain and the second begins a new one.
std::vector<BLOCK_CHAIN> chains_of(const std::vector<LINE_REC*>& blocks) {
  std::vector<BLOCK_CHAIN> chains;
  std::vector<std::size_t> open;  // may go on
  for (LINE_REC* block : blocks) {
    // A chain whose last block ends above this one's top cannot go on, as later blocks begin no
    // higher.
    std::erase_if(open, [&](std::size_t i) { return chains[i].back()->box.y1 < block->box.y0; });
    const auto above = std::ranges::find_if(open, [&](std::size_t i) { return stands_on(*block, *chains[i].back()); });
    if (above == open.end()) {
      open.push_back(chains.size());
      chains.push_back({block});
    } else {
      chains[*above].push_back(block);
    }
  }
  return chains;
}

// --- Texts and tables ---

bool table_cuts_text(POLYGON_JOB& job, const POLY_REGN& table, POLY_REGN& text) {
  if (text.type != TEXT_REGN || text.text_state == STATE_YES) return true;
  const auto lies_in_table = [&table](const LINE_REC* line) { return table.box.contains(line->box); };
  // False tells the caller that the table holds every line, and the text is then given up as
  // noise.
  if (std::ranges::all_of(text.lines, lies_in_table)) return false;
  for (const POLY_REGN* other : job.others) {
    if (other->type != TABLE_REGN || !other->box.overlaps(text.box)) continue;
    const I2BOX& box = other->box;
    for (LINE_REC* line : text.lines) {
      const auto is_inside = [&box](i32 y) { return y >= box.y0 && y <= box.y1; };
      // Only lines with their top or bottom in the table's rows are narrowed, and only when they
      // stand wholly beside it. A line at 10..200 with a window of 0..500, left of a table at
      // 250..400, gets 250 as its right window and limit.
      if (!is_inside(line->box.y0) && !is_inside(line->box.y1)) continue;
      LINE_EXTENT& extent = line->extent;
      const auto is_in_window = [&extent](i32 x) { return x > extent.left_window && x < extent.right_window; };
      if (is_in_window(box.x0) && line->box.x1 <= box.x0)
        extent.right_limit = extent.right_window = box.x0;
      else if (is_in_window(box.x1) && line->box.x0 >= box.x1)
        extent.left_limit = extent.left_window = box.x1;
    }
  }
  return true;
}

namespace {

void part_texts_at_table(POLYGON_JOB& job, const POLY_REGN& table) {
  // A copy, since texts are split and taken out of the list on the way. A text whose box lies
  // wholly in the table is left as it is.
  for (POLY_REGN* text : REGION_LIST(job.texts)) {
    if (!text->box.overlaps(table.box) || table.box.contains(text->box)) continue;
    if (table_cuts_text(job, table, *text)) {
      insert_texts(job.texts, *text, text_region_polygons(*text, job.skew, job.one_line_regions));
    } else {
      text->type = NOISE_REGN;
      std::erase(job.texts, text);
      job.others.push_back(text);
    }
  }
}

}  // namespace

// --- Slabs ---

void nontext_staircase_polygon(POLY_REGN& region) {
  const std::vector<LINE_REC*> blocks(region.lines.begin(), region.lines.end());
  for (const BLOCK_CHAIN& chain : chains_of(blocks)) {
    even_left_edges(chain);
    even_right_edges(chain);
  }
  // A staircase needs one span for each row. Where blocks share rows, the union of their windows
  // serves as the outline if it is in one piece; otherwise slabs bring the blocks to one span per
  // row.
  if (!have_rows_of_their_own(region.lines)) {  // something stands between them
    std::vector<I2BOX> boxes;
    for (const LINE_REC* block : region.lines)
      boxes.emplace_back(block->extent.left_window, block->box.y0, block->extent.right_window, block->box.y1);
    const POLY_LIST outlines = rect_union_outlines(boxes);
    if (outlines.size() == 1) return set_region_outline(region, *as_polygon(outlines.front()));
    slab_block_boxes(region);
  }
  COVERAGE bands;
  for (const LINE_REC* block : region.lines)
    bands.push_back({block->box.y0, block->box.y1, block->extent.left_window, block->extent.right_window});
  set_staircase(region, bands, LOW_BANDS::AS_NEXT);
}

namespace {

// Block boxes, and the content of the region that lies in them, for a region beside it.
POLY_REGN& move_blocks(POLYGON_JOB& job, POLY_REGN& region, const BLOCK_CHAIN& blocks) {
  POLY_REGN& piece = add_region_beside(region);
  for (LINE_REC* block : blocks) {
    region.lines.unlink(block);
    piece.lines.append_at_end(block);
    block->region = &piece;
  }
  // The outline comes before the content, because the tests below ask what lies inside it. A thin
  // piece takes no content: for a region 1000 pixels long it must be wider than 65.
  nontext_staircase_polygon(piece);
  if (piece.box.width() > THIN_GRAPHIC * std::max(region.box.width(), region.box.height()))
    for (DLIST_ITERATOR child(region.children); *child;) {
      const POLY_STEP* outline = as_outline(*child);
      const POLY_VECT* polygon = as_polygon(*child);
      const bool is_inside = piece.box.contains(child->box) && (outline   ? outline_inside_polygon(*outline, piece)
                                                                : polygon ? vect_inside_vect(*polygon, piece)
                                                                          : false);
      if (is_inside)
        poly_add_child(piece, child.remove());
      else
        ++child;
    }
  job.others.push_back(&piece);
  return piece;
}

// A tall narrow part is a thing of its own: a rule beside a picture, the side of a frame. Specks of such a width go.
void part_thin_pieces(POLYGON_JOB& job, POLY_REGN& region) {
  if (region.lines.size() < 2) return;
  sort_block_boxes(region);
  // At 300 dpi the limit is at most 50 pixels; a region whose longer side is 400 gets 26.
  const f64 thin = std::min(THIN_GRAPHIC * std::max(region.box.width(), region.box.height()), job.dpi / 6.0);
  BLOCK_CHAIN narrow;
  for (LINE_REC* block : region.lines)
    if (block->box.width() < thin) narrow.push_back(block);
  for (const BLOCK_CHAIN& chain : chains_of(narrow)) {
    // This chain is all that the region has left, and moving it would leave the region without a
    // block. No other chain can follow.
    if (static_cast<i32>(chain.size()) == region.lines.size()) break;
    const auto touches = [&](const LINE_REC* other) {
      return stands_on(*other, *chain.back()) || stands_on(*chain.front(), *other);
    };
    // A chain at least as tall as the limit becomes a region. A shorter one is deleted only when
    // it is a single block with nothing right above or below it; otherwise it stays.
    if (chain.back()->box.y1 - chain.front()->box.y0 >= thin) {
      move_blocks(job, region, chain);
    } else if (chain.size() == 1 && std::ranges::none_of(region.lines, touches)) {
      region.lines.unlink(chain.front());
      delete chain.front();
    }
  }
}

void consolidate_blocks(POLYGON_JOB& job, POLY_REGN& region) {
  part_thin_pieces(job, region);
  if (region.lines.size() > 1) split_unconnected_blocks(region, job.others);
}

// What a block box keeps beside one of a text. False when that leaves nothing.
bool narrow_block(LINE_REC& block, const LINE_REC& text, bool& any_changed) {
  LINE_EXTENT& own = block.extent;
  const LINE_EXTENT& other = text.extent;
  // The text takes a side when it covers that end of the block. Block 100..400 and a text at
  // 50..150 with right limit 170 and right window 160 leave 160..400. A text that covers both ends
  // leaves nothing, and one strictly between them changes nothing here.
  const i32 lo = std::max(own.left_limit, own.left_window), hi = std::min(own.right_limit, own.right_window);
  const bool over_left = text.box.x0 < lo && text.box.x1 > lo, over_right = text.box.x0 < hi && text.box.x1 > hi;
  any_changed |= over_left || over_right;
  if (over_left && over_right) return false;
  if (over_left) {
    own.left_limit = own.left_window = std::min(other.right_limit, other.right_window);
    block.box.x0 = std::max(block.box.x0, own.left_window);
  } else if (over_right) {
    own.right_limit = own.right_window = std::max(other.left_limit, other.left_window);
    block.box.x1 = std::min(block.box.x1, own.right_window);
  }
  return block.box.x0 < block.box.x1;
}

}  // namespace

void yield_to_text_blocks(POLYGON_JOB& job, POLY_REGN& region) {
  if (region.type == BOX_REGN || !region.parent) return;
  bool any_changed = false;
  for (const POLY_REGN* sibling : siblings_of(job, region)) {
    if (sibling->type != TEXT_REGN && sibling->type != BOX_REGN) continue;
    for (DLIST_ITERATOR block(region.lines); *block;) {
      const auto reaches_block = [&](const LINE_REC* line) { return line->box.y1 > block->box.y0; };
      // The first line that ends below the block's top is the one compared with the block.
      const auto first = std::ranges::find_if(sibling->lines, reaches_block);
      const bool meets = first != sibling->lines.end() && (*first)->box.v_overlap(block->box) > 0;
      if (meets && !narrow_block(**block, **first, any_changed))
        delete block.remove();
      else
        ++block;
    }
  }
  // Narrowed blocks may no longer hang together. A region that has lost all of them is taken out
  // of the list later by make_region_polygons.
  if (any_changed && !region.lines.empty()) regroup_block_boxes(job, region);
}

void regroup_block_boxes(POLYGON_JOB& job, POLY_REGN& region) {
  for (DLIST_ITERATOR block(region.lines); *block;) {
    if (block->box.is_empty())
      delete block.remove();
    else
      ++block;
  }
  const std::vector<LINE_REC*> blocks(region.lines.begin(), region.lines.end());
  std::vector<std::vector<LINE_REC*>> groups;
  for (std::size_t i = 0; i < blocks.size(); ++i) {
    const I2BOX& box = blocks[i]->box;
    bool goes_on = false;
    if (i > 0) {
      const I2BOX& before = blocks[i - 1]->box;
      const bool next_is_below = i + 1 == blocks.size() || blocks[i + 1]->box.y0 > before.y1;
      // A gap between rows begins a new group. So does a block that merely touches the one before
      // without sharing columns, unless the next block begins no lower than that touching row and
      // may still join them.
      goes_on = box.y0 <= before.y1 && !(box.y0 == before.y1 && next_is_below && box.h_overlap(before) <= 0);
    }
    if (!goes_on) groups.emplace_back();
    groups.back().push_back(blocks[i]);
  }
  // The last group stays with the region, so it keeps at least one block if it had any.
  for (std::size_t i = 0; i + 1 < groups.size(); ++i) move_blocks(job, region, groups[i]);
}

// --- Graphics made from zones ---

POLY_LIST graphic_region_pieces(POLY_REGN& region) {
  // An empty result means that there is nothing left to do for the caller: the region has taken
  // the sole outline itself. Otherwise the outlines are the caller's to turn into regions. Holes
  // in them are dropped.
  std::vector<I2BOX> boxes;
  for (const LINE_REC* block : region.lines) boxes.push_back(block->box);
  region.lines.delete_all();
  POLY_LIST outlines = rect_union_outlines(boxes);
  for (POLY_BASE* outline : outlines) poly_delete_children(outline->children);
  if (outlines.size() == 1) {
    set_region_outline(region, *as_polygon(outlines.front()));
    poly_delete_children(outlines);
  }
  return outlines;
}

namespace {

void outline_zone_graphic(POLYGON_JOB& job, POLY_REGN& region) {
  constexpr i32 LEAST_AREA = 150;
  if (region.area < LEAST_AREA) {
    region.type = NOISE_REGN;
    std::erase(job.others, &region);
    return;
  }
  const POLY_LIST pieces = graphic_region_pieces(region);
  if (!pieces.empty()) {
    for (const POLY_BASE* outline : pieces) {
      auto* piece = new POLY_REGN;
      piece->type = region.type;
      set_region_outline(*piece, *as_polygon(outline));
      if (region.parent) poly_add_child(*region.parent, piece);
      // The pieces replace the region in the list. The caller walks a copy, so they are not
      // outlined a second time.
      job.others.push_back(piece);
    }
    std::erase(job.others, &region);
    region.type = CONT_REGN;
    return;
  }
  region_outline_rectify(region);
  fill_polygon_notches(job, region);
  region.lines.delete_all();
  // The boxes are cut from the finished outline, as filling notches may have changed it.
  for (const I2BOX& box : vect_to_slab_boxes(region)) region.lines.append_at_end(make_block_box(region, box).release());
}

}  // namespace

// --- Notches ---

namespace {

constexpr i32 NOTCH_AREA = 90000;  // pixels

// Whether the other region, which is no text, keeps the region away from its place.
bool stands_in_way(const POLY_REGN& region, const POLY_REGN& other) {
  // A text gives way to any other region outside itself, a picture only to tables and boxes, and
  // other kinds to none.
  const bool is_firm = other.type == TABLE_REGN || other.type == BOX_REGN;
  return &other != &region && !lies_below(other, region) &&
         (region.type == TEXT_REGN || (is_picture(region) && is_firm));
}

std::vector<I2COORD> corners_of(const POLY_VECT& polygon) {
  std::vector<I2COORD> corners;
  for_each_vector(polygon, [&](i32 x, i32 y, I2COORD) {
    corners.push_back({static_cast<i16>(x), static_cast<i16>(y)});
  });
  return corners;
}

i32 turn(I2COORD a, I2COORD b) { return a.x * b.y - a.y * b.x; }

void drop_straight_corners(std::vector<I2COORD>& ring) {
  for (std::size_t i = 0; i < ring.size() && ring.size() > 4;) {
    const std::size_t n = ring.size();
    const I2COORD before = ring[(i + n - 1) % n], after = ring[(i + 1) % n];
    // A cross product of 0 means that the corner lies on a straight line or repeats its neighbour.
    // Its removal may straighten an earlier corner, so the search begins again.
    if (turn(ring[i] - before, after - ring[i]) == 0) {
      point_ring_remove(ring, static_cast<i32>(i), 1);
      i = 0;
    } else {
      ++i;
    }
  }
}

// The room between two feet of the ring, the first one at `i`, down to the nearer of them.
std::optional<I2BOX> notch_at(const std::vector<I2COORD>& ring, std::size_t i) {
  const auto corner = [&](std::size_t k) { return ring[(i + k) % ring.size()]; };
  const I2COORD down = corner(1) - corner(0), floor = corner(2) - corner(1), up = corner(3) - corner(2);
  // Both ends of the floor must turn the positive way. Edges run along the axes, so |x + y| is a
  // length. The ring (0, 100), (0, 60), (30, 60), (30, 85) has sides of 40 and 25, and the room is
  // x 0..30, y 60..85.
  if (turn(down, floor) <= 0 || turn(floor, up) <= 0) return {};
  const bool is_deeper = std::abs(down.x + down.y) > std::abs(up.x + up.y);
  return I2BOX(is_deeper ? corner(3) : corner(0), is_deeper ? corner(1) : corner(2));
}

void fill_notch(std::vector<I2COORD>& ring, std::size_t i) {
  const auto corner = [&](std::size_t k) -> I2COORD& { return ring[(i + k) % ring.size()]; };
  const I2COORD down = corner(1) - corner(0), up = corner(3) - corner(2);
  // The floor moves up to the nearer foot. In that example the depth is 40 - 25 = 15, so the
  // second corner becomes (0, 85) and the third one goes. With equal sides both floor corners go.
  const i32 depth = std::abs(down.x + down.y) - std::abs(up.x + up.y);
  if (depth > 0)
    corner(1) = corner(0) + down + up;
  else if (depth < 0)
    corner(2) = corner(3) - up - down;
  const std::size_t first = i + (depth > 0 ? 2 : 1);
  point_ring_remove(ring, static_cast<i32>(first % ring.size()), depth == 0 ? 2 : 1);
  drop_straight_corners(ring);
}

}  // namespace

bool box_if_free(const POLYGON_JOB& job, POLY_REGN& region) {
  constexpr i32 MOST_AREA = 8 * NOTCH_AREA;
  if (std::abs(region.area) > MOST_AREA) return false;
  // Looks for things that the box would swallow: they meet the region's box but not its outline.
  // What overlaps the outline already is no hindrance.
  const auto stands_in_notch = [&region](const POLY_REGN* other) {
    return other != &region && other->box.overlaps(region.box) && vect_overlap(region, *other) == 0;
  };
  if (std::ranges::any_of(job.texts, stands_in_notch)) return false;
  for (const POLY_REGN* other : job.others)
    if (stands_in_way(region, *other) && stands_in_notch(other)) return false;
  set_region_box(region, I2BOX(region.box));
  return true;
}

bool notch_is_free(const POLYGON_JOB& job, const POLY_REGN& region, const I2BOX& notch) {
  const auto has_block_there = [&notch](const POLY_REGN* other) {
    return other->box.overlaps(notch) &&
           std::ranges::any_of(other->lines, [&notch](const LINE_REC* block) { return block->box.overlaps(notch); });
  };
  for (const POLY_REGN* text : job.texts)
    if (text != &region && !lies_below(*text, region) && has_block_there(text)) return false;
  for (const POLY_REGN* other : job.others)
    if (stands_in_way(region, *other) && has_block_there(other)) return false;
  return true;
}

void fill_polygon_notches(const POLYGON_JOB& job, POLY_REGN& region) {
  constexpr std::size_t RECTANGLE = 4;
  constexpr f64 SMALL_SHARE = 0.08;
  if (box_if_free(job, region) || region.points.size() <= RECTANGLE) return;
  // The limit grows with the region: an area of 2000000 allows notches below 160000 pixels,
  // smaller regions those below 90000.
  const i32 limit = std::max(NOTCH_AREA, static_cast<i32>(SMALL_SHARE * region.area));
  std::vector<I2COORD> ring = corners_of(region);
  drop_straight_corners(ring);
  bool any_filled = false;
  for (std::size_t i = 0; i < ring.size() && ring.size() > RECTANGLE;) {
    const std::optional<I2BOX> notch = notch_at(ring, i);
    if (notch && notch->width() * notch->height() < limit && notch_is_free(job, region, *notch)) {
      fill_notch(ring, i);
      any_filled = true;
      // Filling moves and removes corners, so all places are tried again. Each fill takes at least
      // one corner away, which ends the loop.
      i = 0;
    } else {
      ++i;
    }
  }
  if (!any_filled) return;
  std::vector<I2COORD> vectors(ring.size());
  for (std::size_t i = 0; i < ring.size(); ++i) vectors[i] = ring[(i + 1) % ring.size()] - ring[i];
  set_region_points(region, ring.front(), std::move(vectors));
}

// --- All regions ---

void make_region_polygons(POLYGON_JOB& job) {
  for (POLY_REGN* region : job.others)
    for (DLIST_ITERATOR block(region->lines); *block;) {
      // Boxes with crossed sides have found no content; they would upset the outlines built from
      // the boxes.
      if (block->box.x0 > block->box.x1)
        delete block.remove();
      else
        ++block;
    }

  std::erase_if(job.others, [](const POLY_REGN* region) { return region->type == CONT_TABLE_REGN; });
  // Walks a copy, because regions are added to the list and taken out of it on the way.
  for (POLY_REGN* region : REGION_LIST(job.others)) {
    if (engine_state().cancelled()) return;
    if (region->type == TABLE_REGN) {
      part_texts_at_table(job, *region);
    } else if (region->block_state == STATE_YES) {
      continue;
    } else if (job.one_line_regions) {
      if (is_picture(*region)) outline_zone_graphic(job, *region);
    } else if (!region_test_flags(*region, POLY_REGN::PLAIN_BOX) && !region->lines.empty()) {
      consolidate_blocks(job, *region);
      yield_to_text_blocks(job, *region);
    }
  }

  if (!job.one_line_regions)
    for (POLY_REGN* region : REGION_LIST(job.others)) {
      if (engine_state().cancelled()) return;
      if (keeps_outline(*region) || region->type == TABLE_REGN) continue;
      if (region->lines.empty())
        std::erase(job.others, region);
      else
        consolidate_region_polygon(job, *region);
    }

  for (POLY_REGN* text : REGION_LIST(job.texts))
    if (!region_test_flags(*text, POLY_REGN::PLAIN_BOX) && text->text_state != STATE_YES)
      insert_texts(job.texts, *text, text_region_polygons(*text, job.skew, job.one_line_regions));

  if (job.one_line_regions)
    for (POLY_REGN* text : job.texts)
      if (!region_test_flags(*text, POLY_REGN::PLAIN_BOX) && text->text_state != STATE_YES)
        fill_polygon_notches(job, *text);
}

}  // namespace zenk
