/*
 * Turns what the engine's region tree holds into lines of the page. Rule parts are gathered by a
 * walk over the tree and converted one by one, with style, kind and colour translated into the
 * page's terms. The results are appended either to the working page or, with stricter treatment of
 * unknown values, to one for comparison. Sides of boxes and frames come from a separate descent
 * that starts at the non-text blocks and goes on only through tables, cells and a few regions
 * inside them.
 */
#include "Engine/linevote/page_lines.h"

#include <cmath>

#include "Core/ocrclass/records/region.h"
#include "Core/ocrclass/records/zone_part.h"

namespace zenk {

namespace {

enum LINE_STYLE : u32 { NO_STYLE = 0, SOLID = 1, DASHED = 3, DOTTED = 4, SIDE_OF_BOX = 5 };
enum LINE_KIND : u32 { UNDEFINED = 0, UNDERLINE = 2, LEADER = 3, OF_FRAME = 5, JUNK = 6 };

// Part styles 0, 1 and 2 become 1, 3 and 4; others, negative ones too, give NO_STYLE, by which
// engine_lines_to_page leaves a part out.
u32 style_of(i32 part_style) {
  constexpr u32 STYLES[] = {SOLID, DASHED, DOTTED};
  return part_style >= 0 && part_style < std::ssize(STYLES) ? STYLES[part_style] : NO_STYLE;
}
u32 kind_of(u32 part_kind) {
  switch (part_kind) {
    case 0:
      return JUNK;
    case PART_UNDERLINE:
      return UNDERLINE;
    case PART_PIECE_HORIZONTAL:
      return LEADER;
    case PART_FRAME_HORIZONTAL:
    case PART_FRAME_VERTICAL:
      return OF_FRAME;
    default:
      return UNDEFINED;
  }
}

u32 colour_of(const ZONE_PART& part, const CPage& page, const u8* palette) {
  if (part.colour >= POLY_NO_COLOR) return 0;
  const CImage* image = page.GetImage(IMAGE_PREPROCESSED);
  if (!palette && image) palette = image->GetPaletteAddress();
  const u32 i = static_cast<u32>(part.colour);
  // The first byte of an entry lands in the lowest eight bits. Without a palette, index 128
  // becomes 0x808080.
  return palette ? palette[3 * i] | palette[3 * i + 1] << 8 | palette[3 * i + 2] << 16 : i | i << 8 | i << 16;
}

template <class USE>
void for_each_part(const POLY_BASE& node, USE&& use) {
  poly_tree_visit(node, [&use](const POLY_BASE& below) {
    if (const POLY_REGN* region = as_region(&below))
      for (const ZONE_PART* part : region->rule_parts) use(*part);
  });
}

void add_sides(CPage& page, const I2BOX& box) {
  const auto add = [&page](i32 x1, i32 y1, i32 x2, i32 y2, u16 flags) {
    page.InsertLine(-1, {.x1 = x1,
                         .y1 = y1,
                         .x2 = x2,
                         .y2 = y2,
                         .width = 0,
                         .style = SIDE_OF_BOX,
                         .colour = NO_COLOUR,
                         .flags = flags});
  };
  add(box.x0, box.y1, box.x1, box.y1, RLINE_HORIZONTAL | RLINE_BOX_BOTTOM);
  add(box.x0, box.y0, box.x1, box.y0, RLINE_HORIZONTAL | RLINE_BOX_TOP);
  add(box.x0, box.y0, box.x0, box.y1, RLINE_VERTICAL | RLINE_BOX_LEFT);
  add(box.x1, box.y0, box.x1, box.y1, RLINE_VERTICAL | RLINE_BOX_RIGHT);
}

// Adds the sides of the region when it is a frame without drawn lines. Whether to look into it.
bool add_own_sides(CPage& page, const POLY_REGN& region) {
  // The result only says whether the caller should descend. Tables and cells are opened but get no
  // sides of their own, while boxes and frames may get sides but are not opened.
  switch (region.type) {
    case TABLE_REGN:
    case CELL_REGN:
    case CONT_TABLE_REGN:
      return true;
    case CONT_REGN:
      if (poly_color(region) < POLY_NO_COLOR && poly_test_flag2(region, POLY2_RECTANGULAR) && region.zone_value_a == 0)
        add_sides(page, region.box);
      return false;
    case BOX_REGN:
      if (region.zone_value_a == 0) add_sides(page, region.box);
      return false;
    default:
      return false;
  }
}

}  // namespace

RLINE line_of_part(const ZONE_PART& part, const CPage& page, const u8* palette) {
  // A part with equal extents both ways, a single point included, counts as vertical.
  const bool is_level = std::abs(part.p2.x - part.p1.x) > std::abs(part.p2.y - part.p1.y);
  return {.x1 = static_cast<i32>(part.p1.x),
          .y1 = static_cast<i32>(part.p1.y),
          .x2 = static_cast<i32>(part.p2.x),
          .y2 = static_cast<i32>(part.p2.y),
          .width = static_cast<u16>(std::abs(part.thickness) + 0.5f),
          .style = style_of(part.style),
          .colour = colour_of(part, page, palette),
          .kind = kind_of(part.kind),
          .flags = is_level ? RLINE_HORIZONTAL : RLINE_VERTICAL};
}

std::vector<RLINE> engine_lines(const POLY_BASE& node, const CPage& page, const u8* palette) {
  std::vector<RLINE> lines;
  for_each_part(node, [&](const ZONE_PART& part) { lines.push_back(line_of_part(part, page, palette)); });
  return lines;
}

void insert_engine_lines(CPage& page, const POLY_BASE& node, const u8* palette) {
  for (RLINE& line : engine_lines(node, page, palette)) {
    if (line.kind == OF_FRAME && point_in_type1_zone(page, line.x1, line.y1)) line.kind = UNDEFINED;
    page.InsertLine(-1, line);
  }
}

void engine_lines_to_page(const DLIST<POLY_BASE>& tree, CPage& page, const u8* palette) {
  for (const POLY_BASE* node : tree)
    for_each_part(*node, [&](const ZONE_PART& part) {
      if (style_of(part.style) == NO_STYLE) return;
      RLINE line = line_of_part(part, page, palette);
      // Replaces the rounded width of line_of_part by a truncated one: 2.6 gives 2 here, and a
      // negative thickness gives 0.
      line.width = static_cast<u16>(std::max(part.thickness, 0.0f));
      line.kind = UNDEFINED;
      // line_of_part returns 0 for an unknown colour, which could not be told from black in a
      // comparison.
      if (part.colour >= POLY_NO_COLOR) line.colour = NO_COLOUR;
      page.InsertLine(-1, line);
    });
}

void add_box_sides(CPage& page, std::span<POLY_REGN* const> nontext_blocks) {
  const i32 height = page.GetImgSize(IMAGE_PAGE_PARSE).cy;
  std::vector<const POLY_REGN*> open;
  // A block that touches the top or bottom edge of the page is dropped with all that lies below
  // it. Regions found further down are not tested against the edges.
  for (const POLY_REGN* block : nontext_blocks)
    if (block->box.y0 != 0 && block->box.y1 != height && add_own_sides(page, *block)) open.push_back(block);
  while (!open.empty()) {
    const POLY_REGN* parent = open.back();
    open.pop_back();
    for (const POLY_BASE* child : parent->children) {
      const POLY_REGN* region = as_region(child);
      if (!region) continue;
      const bool may_hold_some = (region->type == TEXT_REGN && parent->type == TABLE_REGN) ||
                                 (region->type == GRAPHIC_REGN && parent->type == CELL_REGN);
      // The two special cases are opened without being asked for sides, so that boxes inside a
      // table's text or a cell's graphic are reached.
      if (may_hold_some || add_own_sides(page, *region)) open.push_back(region);
    }
  }
}

bool point_in_type1_zone(const CPage& page, i32 x, i32 y) {
  for (int i = 0; i < page.OCRZoneCount(); ++i) {
    const tagRECT& r = page.OCRZone(i).rect;
    // The right and bottom edges lie outside, so a point on the border of two adjoining zones
    // belongs to one of them only.
    if (page.OCRZone(i).type == WT_TABLE && r.left <= x && x < r.right && r.top <= y && y < r.bottom) return true;
  }
  return false;
}

}  // namespace zenk
