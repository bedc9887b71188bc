/*
 * Turns trees of outlines, polygons and regions by quarter turns, merges one region into another,
 * and sorts a tree into lists of text blocks and other blocks. Turning is written once for both
 * directions: a tree walk picks the step for each kind of node, and a region's step leads back
 * into the walk for the nodes it holds outside its children. The sorting walk goes down level by
 * level and changes the tree on its way: regions move ahead of their sibling nodes, and some text
 * regions change type.
 */
#include "Core/ocrclass/regions/region_tree.h"

#include <algorithm>
#include <array>
#include <utility>

#include "Core/ocrclass/records/chain_outline.h"
#include "Core/ocrclass/records/clump.h"
#include "Core/ocrclass/records/letter.h"
#include "Core/ocrclass/records/text_line.h"
#include "Core/ocrclass/records/word_lattice.h"
#include "Core/ocrclass/records/zone_part.h"

namespace zenk {

namespace {

// --- Quarter turns ---

enum TURN { RIGHT, LEFT };

template <TURN WAY, class SHAPE>
SHAPE turned(const SHAPE& shape, I2COORD extent) {
  return WAY == RIGHT ? shape.rotate_right(extent) : shape.rotate_left(extent);
}

// Four packed step codes, turned: to the right each is one less, to the left one more.
template <TURN WAY>
constexpr std::array<u8, 256> TURNED_STEPS = [] {
  // One lookup turns four steps at once. Byte 27 holds the codes 3, 2, 1, 0 from the low bits up;
  // to the right they become 2, 1, 0, 3, which is byte 198. Adding 3 stands for subtracting 1, as
  // only two bits are kept.
  std::array<u8, 256> table{};
  for (u32 codes = 0; codes < table.size(); ++codes)
    for (int shift = 0; shift < 8; shift += 2)
      table[codes] = static_cast<u8>(table[codes] | (((codes >> shift) + (WAY == RIGHT ? 3 : 1)) & 3) << shift);
  return table;
}();

template <TURN WAY>
void turn_outline(POLY_STEP& outline, I2COORD extent) {
  outline.start = turned<WAY>(outline.start, extent);
  outline.box = turned<WAY>(outline.box, extent);
  u8* bytes = outline.steps.data();
  for (i32 i = 0; i < outline.steps.size(); ++i) bytes[i] = TURNED_STEPS<WAY>[bytes[i]];
  // The table turns spare zero codes too, into 3 or 1, so they are cleared again. With 6 steps, 2
  // codes of the last byte are in use and the mask is 15. A count that divides by 4 leaves no
  // spare codes.
  if (const int used = outline.count % 4; used != 0)
    bytes[outline.steps.size() - 1] &= static_cast<u8>((1 << 2 * used) - 1);  // spare codes stay 0
  for (CHOP_PT* chop : outline.chops) {
    chop->position = turned<WAY>(chop->position, extent);
    chop->box = turned<WAY>(chop->box, extent);
    // Tangents are directions, not places, so they turn with a zero extent and are not shifted.
    for (I2COORD* tangent : {&chop->arriving, &chop->leaving}) *tangent = turned<WAY>(*tangent, {});
  }
}

template <TURN WAY>
void turn_polygon(POLY_VECT& polygon, I2COORD extent) {
  polygon.start = turned<WAY>(polygon.start, extent);
  polygon.box = turned<WAY>(polygon.box, extent);
  // These are the vectors from corner to corner; only the start carries the position.
  for (I2COORD& v : polygon.points) v = turned<WAY>(v, {});
}

template <TURN WAY>
void turn_tree(POLY_BASE& root, I2COORD extent, bool with_children);

template <TURN WAY>
void turn_line(LINE_REC& line, I2COORD extent) {
  line.box = turned<WAY>(line.box, extent);
  if (!line.second_box.is_empty()) line.second_box = turned<WAY>(line.second_box, extent);
  // Set anew from the turned box, not turned itself: values that differed from the box do not come
  // back with the opposite turn.
  line.extent = {line.box.x0, line.box.x0, line.box.x1, line.box.x1};
}

template <TURN WAY>
void turn_word(WORD_REC& word, I2COORD extent) {
  word.box = turned<WAY>(word.box, extent);
  for (WORD_ALT* alternative : word.alternatives) alternative->box = turned<WAY>(alternative->box, extent);
}

// All clumps turn, also those set aside: blocking may do that while a region lies turned, and turns it back afterwards.
template <TURN WAY>
void turn_region(POLY_REGN& region, I2COORD extent, bool with_children) {
  turn_polygon<WAY>(region, extent);
  for (OWNED_DLIST<CLUMP>* clumps : {&region.clumps, &region.aside_clumps, &region.reference_clumps})
    for (CLUMP* clump : *clumps) (WAY == RIGHT ? box_rotate_right_b : clump_rotate_left)(*clump, extent);
  for (OWNED_DLIST<ZONE_PART>* parts : {&region.rule_parts, &region.column_cuts})
    for (ZONE_PART* part : *parts) (WAY == RIGHT ? zone_part_rotate_right : zone_part_rotate_left)(*part, extent);
  for (LINE_REC* line : region.lines) turn_line<WAY>(*line, extent);
  for (WORD_REC* word : region.words) turn_word<WAY>(*word, extent);
  // The copy turns with its region even without children, and then always as a whole; the owned
  // nodes wait for `with_children`.
  if (region.step_copy) turn_tree<WAY>(*region.step_copy, extent, true);
  if (with_children)
    for (POLY_BASE* node : region.owned_nodes) turn_tree<WAY>(*node, extent, true);
}

template <TURN WAY>
void turn_tree(POLY_BASE& root, I2COORD extent, bool with_children) {
  // A region is a polygon as well, so it is tested for first; as a mere polygon it would leave its
  // clumps, lines and words unturned.
  poly_tree_visit(root, [&](POLY_BASE& node) {
    if (POLY_STEP* outline = as_outline(&node))
      turn_outline<WAY>(*outline, extent);
    else if (POLY_REGN* region = as_region(&node))
      turn_region<WAY>(*region, extent, with_children);
    else if (POLY_VECT* polygon = as_polygon(&node))
      turn_polygon<WAY>(*polygon, extent);
    return with_children;
  });
}

}  // namespace

void poly_rotate_right(POLY_BASE& node, I2COORD extent, bool with_children) {
  turn_tree<RIGHT>(node, extent, with_children);
}
void poly_rotate_left(POLY_BASE& node, I2COORD extent, bool with_children) {
  turn_tree<LEFT>(node, extent, with_children);
}
void outline_rotate_right(POLY_STEP& outline, I2COORD extent, bool with_children) {
  turn_tree<RIGHT>(outline, extent, with_children);
}
void outline_rotate_left(POLY_STEP& outline, I2COORD extent, bool with_children) {
  turn_tree<LEFT>(outline, extent, with_children);
}

// --- Merging ---

void region_merge_lists(POLY_REGN& a, POLY_REGN& b) {
  // Relies on `append_list` emptying its argument. With 1, 2 in `list` and 3, 4 in `other`,
  // `other` first becomes 3, 4, 1, 2 and then hands everything back to `list`.
  const auto put_ahead = [](auto& list, auto& other) {
    other.append_list(list);
    list.append_list(other);
  };
  // Has to run while the lines still hang on `b`. Lines that name another region keep it.
  for (LINE_REC* line : b.lines)
    if (line->region == &b) line->region = &a;
  put_ahead(a.clumps, b.clumps);
  put_ahead(a.aside_clumps, b.aside_clumps);
  put_ahead(a.rule_parts, b.rule_parts);
  put_ahead(a.lines, b.lines);
  put_ahead(a.words, b.words);
  put_ahead(a.owned_nodes, b.owned_nodes);  // the clumps may refer to them

  // Both comparisons need the sum of `a` alone, so they stand before `region_add_box`. With 3 in
  // `a` and 5 in `b` the flags of `b` win; after adding, 5 against 8 would keep those of `a`. A
  // tie keeps `a`.
  if (b.textline > a.textline) a.region_flags = b.region_flags;
  if (a.mean_dot_size == 0 || b.textline > a.textline) a.mean_dot_size = b.mean_dot_size;
  region_add_box(a, b);
  poly_add_children(a, b.children);
  // The flag may just have come over from `b`.
  if (a.type != TEXT_REGN) region_set_flags(a, POLY_REGN::VERTICAL_TEXT, false);
}

void region_add_box(POLY_REGN& a, const POLY_REGN& b) {
  a.textline += b.textline;
  a.box |= b.box;
}

// Searches upwards: the nearest region of the type above the node, which itself does not count, or
// null.
POLY_REGN* region_find_child_of_type(const POLY_BASE& node, REGION_TYPE type) {
  POLY_BASE* above = node.parent;
  while (above && !(as_region(above) && as_region(above)->type == type)) above = above->parent;
  return as_region(above);
}

// --- Blocks in reading order ---

namespace {

// The regions of a level in their order. They come to stand ahead of the other nodes.
std::vector<POLY_REGN*> take_level(DLIST<POLY_BASE>& nodes) {
  // Collected before anything is unlinked, so that the list does not change under the loop.
  std::vector<POLY_REGN*> regions;
  for (POLY_BASE* node : nodes)
    if (POLY_REGN* region = as_region(node)) regions.push_back(region);
  if (regions.empty()) return regions;
  for (POLY_REGN* region : regions) nodes.unlink(region);
  // One region without a user zone is enough to sort the whole level; if all have one, the order
  // of the list stands.
  if (std::ranges::any_of(regions, [](const POLY_REGN* r) { return r->user_zone == -1; }))
    regions_sort_reading_order(regions, as_region(regions.front()->parent));
  // Pushed from last to first, so the first region ends up at the head. Nodes A, x, B with the
  // sorted order B, A become B, A, x.
  for (std::size_t i = regions.size(); i-- > 0;) nodes.push_front(regions[i]);
  return regions;
}

// NO_BLOCK keeps only the region itself out of both lists; its children are still looked at.
enum BLOCK_KIND { NO_BLOCK, TEXT_BLOCK, OTHER_BLOCK };

// Text that may not be put out becomes a container.
BLOCK_KIND sort_block(POLY_REGN& region, bool in_table, bool check_tables) {
  switch (region.type) {
    case TEXT_REGN: {
      const bool is_cell_text =
          check_tables && in_table && !region_test_flags(region, POLY_REGN::INVERSE) && region.table_state != STATE_NO;
      if (region.text_state != STATE_NO && !is_cell_text) return TEXT_BLOCK;
      // The new type stays in the tree, so a later pass no longer finds text here, whatever its
      // `check_tables` says.
      region.type = CONT_GR_REGN;
      return NO_BLOCK;
    }
    case GRAPHIC_REGN:
    case PICTURE_REGN:
    case NONBOX_REGN:
    case IGNORE_REGN:
      return region.block_state != STATE_NO && !in_table ? OTHER_BLOCK : NO_BLOCK;
    case BOX_REGN:
      return in_table ? NO_BLOCK : OTHER_BLOCK;
    case CONT_TABLE_REGN:
      return OTHER_BLOCK;
    case TABLE_REGN:
      return region.table_state != STATE_NO ? OTHER_BLOCK : NO_BLOCK;
    default:
      return NO_BLOCK;
  }
}

}  // namespace

// Appends to both lists, each region ahead of those below it. A stack of levels takes the place of
// recursion.
void region_tree_regroup(DLIST<POLY_BASE>& nodes, std::vector<POLY_REGN*>& text, std::vector<POLY_REGN*>& others,
                         bool check_tables) {
  struct LEVEL {
    std::vector<POLY_REGN*> regions;
    bool in_table;
    std::size_t next = 0;
  };
  std::vector<LEVEL> levels;
  levels.push_back({take_level(nodes), false});
  // The walk may start below a table, so the regions above the first one decide for the whole
  // level.
  if (!levels[0].regions.empty())
    levels[0].in_table = region_find_child_of_type(*levels[0].regions[0], TABLE_REGN) != nullptr;
  while (!levels.empty()) {
    LEVEL& level = levels.back();
    if (level.next == level.regions.size()) {
      levels.pop_back();
      continue;
    }
    POLY_REGN& region = *level.regions[level.next++];
    const BLOCK_KIND kind = sort_block(region, level.in_table, check_tables);
    if (kind != NO_BLOCK) (kind == TEXT_BLOCK ? text : others).push_back(&region);
    // `level` may dangle after this push, so its counter has moved on already and nothing reads it
    // afterwards. A table passes `in_table` down even when it is no block itself.
    levels.push_back({take_level(region.children), level.in_table || region.type == TABLE_REGN});
  }
}

}  // namespace zenk
