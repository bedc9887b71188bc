/*
 * Turns the blocks of a tagged page that are not dropped into regions of its outline tree. The
 * blocks get their final numbers first, then groups become box regions, so that what belongs to a
 * group can hang below it. Tables follow, as cells or as one container, then figures and
 * paragraphs, whose shapes may give several regions each. The tree owns the regions; a group just
 * keeps a plain pointer to its own.
 */
#include "Engine/tagged/tagged_regions.h"

#include <map>
#include <memory>
#include <utility>

#include "Core/ocrclass/outlines/polygon_points.h"
#include "Core/ocrclass/records/region.h"
#include "Core/ocrclass/regions/rectangle_union.h"
#include "Engine/tagged/table_boxes.h"

namespace zenk {
namespace {

// Blocks appear as -1, -2, ...; each box that came of one gets a number of its own, and tables come first.
void number_blocks_by_tags(TaggedPdfParse& parse) {
  // The keys are copies, so the numbers can be written through the pointers during the walk. A
  // paragraph box with -1, a table with -2 and a box with -2 become 1, 2 and 3.
  std::multimap<i32, i32*, std::greater<>> orders;  // keeps the order of those that are equal
  for (TAG_TABLE& table : parse.tables)
    if (!table.dropped) orders.emplace(table.order, &table.order);
  for (PARAGBOX& box : parse.paragraph_boxes)
    if (!box.dropped) orders.emplace(box.order, &box.order);
  i32 number = 0;
  for (const auto& [before, order] : orders) *order = ++number;
}

// Relies on add_groups having set the group's region; without it the block lands in its container
// or on the page.
POLY_BASE& parent_of(const TaggedPdfParse& parse, const TAG_BLOCK& block) {
  if (block.own_group() && block.own_group()->region) return *block.own_group()->region;
  return *(block.container ? block.container->region : parse.page_region->region);
}

struct REGION_KIND {
  REGION_TYPE type;
  REGION_STATE text, table, other;
  u32 flags;
};
constexpr REGION_KIND TEXT{TEXT_REGN, STATE_YES, STATE_NO, STATE_NO, POLY_REGN::FROM_TAGS};
constexpr REGION_KIND CELL{TEXT_REGN, STATE_YES, STATE_NO, STATE_NO, POLY_REGN::TABLE_CELL};
constexpr REGION_KIND PICTURE{PICTURE_REGN, STATE_NO, STATE_NO, STATE_YES, POLY_REGN::FROM_TAGS};
constexpr REGION_KIND CONTAINER{CONT_REGN, STATE_UNDECIDED, STATE_UNDECIDED, STATE_UNDECIDED, POLY_REGN::FROM_TAGS};

void add_region(std::unique_ptr<POLY_REGN> region, const REGION_KIND& kind, u32 section, i32 order, POLY_BASE& parent) {
  region->type = kind.type;
  region->text_state = kind.text, region->table_state = kind.table, region->block_state = kind.other;
  region_set_flags(*region, kind.flags);
  region->zone_seq = static_cast<u16>(section);
  region->reading_order = order;
  poly_add_child(parent, region.release());
}

std::unique_ptr<POLY_REGN> region_of(const tagRECT& box) {
  auto region = std::make_unique<POLY_REGN>();
  vect_set_box(*region, to_box(box));
  return region;
}

// A shape that does not hold together gives several.
void add_regions(const SSFT_Shape& shape, const REGION_KIND& kind, u32 section, i32 order, POLY_BASE& parent) {
  std::vector<I2BOX> boxes;
  for (const tagRECT& rect : shape.GetRectArray()) boxes.push_back(to_box(rect));
  POLY_LIST outlines = rect_union_outlines(boxes);
  // Each outline leaves the list for a unique_ptr, and what hangs below it is deleted first, so
  // the region starts with no children.
  while (POLY_BASE* outline = outlines.pop_front()) {
    poly_delete_children(outline->children);
    add_region(std::unique_ptr<POLY_REGN>(as_region(outline)), kind, section, order, parent);
  }
}

void add_groups(TaggedPdfParse& parse) {
  for (TAG_GROUP& group : parse.groups) {
    if (group.dropped) continue;
    std::unique_ptr<POLY_REGN> region = region_of(group.box);
    region->type = BOX_REGN;
    region_set_flags(*region, POLY_REGN::FROM_TAGS);
    group.region = region.get();
    poly_add_child(*(group.container ? group.container : &*parse.page_region)->region, region.release());
  }
}

void add_tables(TaggedPdfParse& parse) {
  fit_tables(parse);
  for (TAG_TABLE& table : parse.tables) {
    if (table.dropped) continue;
    // place_tables passes over tables without letters, so they may still have no container.
    if (!table.container) table.container = &*parse.page_region;
    if (table.is_container) {
      // Such a table becomes one region without cells, directly below its container even if it has
      // a group. Marked as dropped, it is passed over by later steps that look for tables.
      add_region(region_of(table.box), CONTAINER, table.section, table.order, *table.container->region);
      parse.container_shape.Insert(table.box);
      table.dropped = true;
      continue;
    }
    for (const TAG_TABLE::CELL& cell : table.cells)
      add_region(region_of(cell.box), CELL, table.section, table.order, parent_of(parse, table));
  }
}

}  // namespace

void make_tagged_regions(TaggedPdfParse& parse) {
  number_blocks_by_tags(parse);
  add_groups(parse);
  add_tables(parse);
  // Figures take no part in the numbering and carry -1 as their order.
  for (const TAG_FIGURE& figure : parse.figures)
    if (!figure.dropped) add_regions(figure.shape, PICTURE, figure.section, -1, parent_of(parse, figure));
  for (const PARAGBOX& box : parse.paragraph_boxes) {
    if (box.dropped) continue;
    REGION_KIND kind = TEXT;
    if (box.intact) kind.flags |= POLY_REGN::WHOLE_PARAGRAPH;
    add_regions(box.shape, kind, box.section, box.order, parent_of(parse, box));
  }
}

}  // namespace zenk
