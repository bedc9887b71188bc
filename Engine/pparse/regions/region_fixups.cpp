/*
 * Corrects a finished region tree in place, in separate steps that callers run one by one. Two
 * steps work on outlines: one deletes slivers at the edges of framed regions, the other takes
 * large outlines around text out of the tree and then out of the clumps that name them. Clipping
 * replaces polygons that reach too far. The last steps change only region types, and keep the
 * caller's text list, which does not own its regions, in step with them.
 */
#include "Engine/pparse/regions/region_fixups.h"

#include <algorithm>
#include <functional>

#include "Core/ocrclass/records/chain_outline.h"
#include "Core/ocrclass/records/clump.h"
#include "thresholds/page_parse_thresholds.h"

namespace zenk {

namespace {

// --- Slivers ---

bool is_flat(const POLY_BASE& node) { return node.box.height() < 2; }
bool is_thin(const POLY_BASE& node) { return node.box.width() < 2; }
// Only an outline counts, by its box: 1 by 29 pixels is a sliver and 1 by 30 is not; lying flat,
// the limit is a width of 7.
bool is_sliver(const POLY_BASE& node) {
  return node.kind == POLYT_STEP &&
         ((is_thin(node) && node.box.height() < 30) || (is_flat(node) && node.box.width() < 8));
}
bool is_framed(const POLY_BASE& node) {
  const POLY_REGN* region = as_region(&node);
  return region && region_test_flags(*region, POLY_REGN::FRAME);
}

bool lies_at_inner_edge(const POLY_BASE& sliver, const I2BOX& around) {
  const I2BOX& box = sliver.box;
  return (is_flat(sliver) && (box.y0 == around.y0 || box.y1 == around.y1)) ||
         (is_thin(sliver) && (box.x0 == around.x0 || box.x1 == around.x1));
}
// The sliver must touch the region from outside and not stick out along that side. Beside a region
// from x 100 to 300 with y1 at 500, a flat one at y0 500 from 120 to 126 counts, one from 96 to
// 102 does not.
bool lies_at_outer_edge(const POLY_BASE& sliver, const I2BOX& beside) {
  const I2BOX& box = sliver.box;
  return (is_flat(sliver) && (box.y0 == beside.y1 || box.y1 == beside.y0) && box.x0 >= beside.x0 &&
          box.x1 <= beside.x1) ||
         (is_thin(sliver) && (box.x0 == beside.x1 || box.x1 == beside.x0) && box.y0 >= beside.y0 &&
          box.y1 <= beside.y1);
}

// `parent` is null for the top list. The pointers in `framed` stay valid during the deletions, as
// slivers are outlines and framed nodes are regions.
void remove_slivers_of_list(const POLY_BASE* parent, DLIST<POLY_BASE>& nodes) {
  std::vector<const POLY_BASE*> framed;
  for (const POLY_BASE* node : nodes)
    if (is_framed(*node)) framed.push_back(node);
  const bool in_frame = parent && is_framed(*parent);
  if (!in_frame && framed.empty()) return;
  for (DLIST_ITERATOR<POLY_BASE> it(nodes); !it.at_end();) {
    const POLY_BASE& node = **it;
    const bool at_edge = is_sliver(node) && ((in_frame && lies_at_inner_edge(node, parent->box)) ||
                                             std::ranges::any_of(framed, [&node](const POLY_BASE* region) {
                                               return lies_at_outer_edge(node, region->box);
                                             }));
    if (at_edge)
      delete it.remove();
    else
      ++it;
  }
}

// --- Frames ---

struct LEAST_SIZE {
  i32 width, height;
};

// Takes nodes out of the clumps of all regions; a clump that had nothing else ends.
void forget_outlines(DLIST<POLY_BASE>& tree, std::vector<const POLY_BASE*> nodes) {
  // Sorted by address for the binary search below. Both need the same std::less, which orders
  // unrelated pointers where a plain < need not.
  std::ranges::sort(nodes, std::less<>());
  const auto is_one = [&nodes](const POLY_STEP* outline) {
    return std::ranges::binary_search(nodes, static_cast<const POLY_BASE*>(outline), std::less<>());
  };
  const auto visit = [&is_one](POLY_BASE& node) {
    POLY_REGN* region = as_region(&node);
    if (!region) return;
    for (DLIST_ITERATOR<CLUMP> it(region->clumps); !it.at_end();) {
      CLUMP& clump = **it;
      if (std::erase_if(clump.outlines, is_one) == 0) {
        ++it;
      } else if (clump.outlines.empty()) {
        delete it.remove();
      } else {
        // The lost outline may have stretched the box, so it is built anew from those that remain,
        // before the caches are reset.
        clump.box = {};
        for (const POLY_STEP* outline : clump.outlines) clump.box |= outline->box;
        clump_reset_caches(clump);
        ++it;
      }
    }
  };
  for (POLY_BASE* top : tree) poly_tree_visit(*top, visit);
}

// Takes frames of at least that size out of the tree. Their content goes to the end of the list that they leave, and is
// looked at there: a frame is the outline of its ink and the hole inside. The region keeps the frame itself, as rule
// lines may refer to it.
std::vector<const POLY_BASE*> dissolve_frames_in(DLIST<POLY_BASE>& tree, const std::vector<POLY_REGN*>& text,
                                                 LEAST_SIZE least) {
  std::vector<const POLY_BASE*> frames;
  // The parent is left out of the test, since an outline that fills a text region would otherwise
  // count as a frame around its own region.
  const auto is_frame = [&](const POLY_BASE& node) {
    return node.kind == POLYT_STEP && node.parent && node.parent->kind == POLYT_REGN &&
           node.box.width() >= least.width && node.box.height() >= least.height &&
           std::ranges::any_of(text,
                               [&node](const POLY_REGN* t) { return t != node.parent && node.box.contains(t->box); });
  };
  // Lists still to be looked at. If a region holds outline O, O holds hole H and H holds text T, O
  // leaves first, H moves up and is tested as a child of the region, and T ends directly below the
  // region.
  std::vector<DLIST<POLY_BASE>*> open{&tree};
  while (!open.empty()) {
    DLIST<POLY_BASE>& nodes = *open.back();
    open.pop_back();
    for (DLIST_ITERATOR<POLY_BASE> it(nodes); !it.at_end();) {
      POLY_BASE& node = **it;
      if (!is_frame(node)) {
        if (!node.children.empty()) open.push_back(&node.children);
        ++it;
        continue;
      }
      auto& region = static_cast<POLY_REGN&>(*node.parent);
      poly_add_children(region, node.children);  // before `it` moves on: the last node has them behind it
      region.owned_nodes.append_at_end(it.remove());
      frames.push_back(&node);
    }
  }
  return frames;
}

// --- Pictures full of text ---

bool stays_as_it_is(const POLY_REGN& region) {
  return (region.type == TEXT_REGN && region.text_state == STATE_YES) ||
         (region.type == NOISE_REGN && region_test_flags(region, POLY_REGN::FROM_ZONE)) ||
         (region.type == TABLE_REGN && region.table_state == STATE_YES);
}

// Nodes keep their place in the tree. A region that stays does not shield those below it: each is
// judged by itself.
void retype_as_cont_graphic(DLIST<POLY_BASE>& nodes) {
  for (POLY_BASE* top : nodes)
    poly_tree_visit(*top, [](POLY_BASE& node) {
      if (POLY_REGN* region = as_region(&node); region && !stays_as_it_is(*region)) region->type = CONT_GR_REGN;
    });
}

// Texts below the node; one inside another does not count.
i32 count_text_regions(const POLY_BASE& node) {
  i32 count = 0;
  for (const POLY_BASE* child : node.children)
    poly_tree_visit(*child, [&count](const POLY_BASE& n) {
      const POLY_REGN* region = as_region(&n);
      const bool is_text = region && region->type == TEXT_REGN;
      count += is_text;
      // False keeps the walk from going below a text.
      return !is_text;
    });
  return count;
}

}  // namespace

void remove_region_edge_slivers(DLIST<POLY_BASE>& tree) {
  remove_slivers_of_list(nullptr, tree);
  // A node's list is cleaned before the walk goes down into it, so no deleted sliver is visited.
  for (POLY_BASE* top : tree)
    poly_tree_visit(*top, [](POLY_BASE& node) { remove_slivers_of_list(&node, node.children); });
}

void clip_region_polygon(POLY_BASE& node, const I2BOX& box) {
  POLY_VECT* polygon = as_polygon(&node);
  // Reaching beyond the left or top edge alone does not start the clipping, though once started it
  // clamps to all four sides.
  if (!polygon || polygon->points.empty() || (node.box.x1 <= box.x1 && node.box.y1 <= box.y1)) return;
  std::vector<I2COORD> corners;
  for_each_vector(*polygon, [&](i32 x, i32 y, I2COORD) {
    corners.push_back({clamp_i16(std::clamp<i32>(x, box.x0, box.x1)), clamp_i16(std::clamp<i32>(y, box.y0, box.y1))});
  });
  std::vector<I2COORD> vectors;
  // Each vector leads to the next corner and the last one back to the first, so the outline stays
  // closed. Corners clamped to the same point give a zero vector.
  for (std::size_t i = 0; i < corners.size(); ++i) vectors.push_back(corners[(i + 1) % corners.size()] - corners[i]);
  // The box also covers what lies below the node.
  const I2BOX clipped(std::max(node.box.x0, box.x0), std::max(node.box.y0, box.y0), std::min(node.box.x1, box.x1),
                      std::min(node.box.y1, box.y1));
  // Height and box are worked out before the points are replaced and set afterwards, so what
  // vect_set_points makes of them does not last.
  const u8 height = node.height;
  vect_set_points(*polygon, corners.front(), std::move(vectors));
  node.box = clipped;
  node.height = height;
}

void clip_tree_polygons(DLIST<POLY_BASE>& tree, const I2BOX& page) {
  for (POLY_BASE* top : tree) poly_tree_visit(*top, [&page](POLY_BASE& node) { clip_region_polygon(node, page); });
}

void dissolve_frames(DLIST<POLY_BASE>& tree, const std::vector<POLY_REGN*>& text) {
  constexpr i32 LEAST_HEIGHT = 90;
  if (tree.empty() || text.empty()) return;
  // Shrinks to the least width and the least height among the texts, but not below 180 by 90. From
  // 2000 by 3000, texts of 600 by 80 and 400 by 120 give 400 by 90. The two may come from
  // different texts; a smaller outline is then passed over without comparing it with every text.
  LEAST_SIZE least{tree.front()->box.width(), tree.front()->box.height()};
  for (const POLY_REGN* region : text) {
    least.width = std::max(std::min(least.width, region->box.width()), 2 * LEAST_HEIGHT);
    least.height = std::max(std::min(least.height, region->box.height()), LEAST_HEIGHT);
  }
  std::vector<const POLY_BASE*> frames = dissolve_frames_in(tree, text, least);
  // Clumps may still name the frames, which are no longer in the tree.
  if (!frames.empty()) forget_outlines(tree, std::move(frames));
}

void retype_thin_regions(std::vector<POLY_REGN*>& text, std::vector<POLY_REGN*>& others, i32 x_res) {
  const i32 thin = x_res / 20, short_side = x_res / 3;
  // erase_if calls this once for each region, so none gets into `others` twice.
  std::erase_if(text, [&](POLY_REGN* region) {
    const i32 width = region->box.width(), height = region->box.height();
    // At 300 dpi the limits are 15 and 100 pixels: a box of 14 by 99 becomes a graphic, one of 14
    // by 100 stays text.
    if (!(width < thin && height < short_side) && !(width < short_side && height < thin)) return false;
    region->type = GRAPHIC_REGN;
    others.push_back(region);
    return true;
  });
}

void consolidate_big_graphics(std::vector<POLY_REGN*>& text, const std::vector<POLY_REGN*>& others) {
  constexpr i32 BIG = 1500;  // pixels
  if (static_cast<i32>(text.size()) <= pparse_consolidateregionsthr) return;
  bool any = false;
  for (POLY_REGN* region : others) {
    const bool is_big_picture = (region->type == GRAPHIC_REGN || region->type == PICTURE_REGN) &&
                                region->block_state != STATE_YES && region->box.width() > BIG &&
                                region->box.height() > BIG;
    if (!is_big_picture || count_text_regions(*region) <= pparse_consolidateregionsthr) continue;
    retype_as_cont_graphic(region->children);
    any = true;
  }
  // The retyping went through the tree and not through this list, so the texts taken in are found
  // by their new type.
  if (any) std::erase_if(text, [](const POLY_REGN* region) { return region->type == CONT_GR_REGN; });
}

void clear_region_clump_marks(const std::vector<POLY_REGN*>& regions) {
  for (POLY_REGN* region : regions)
    for (CLUMP* clump : region->clumps) clump_clear_marks(*clump);
}

}  // namespace zenk
