/*
 * Builds the text, table and drawing regions of a drawn page in the tree of its parse job.
 * Outlines of the parse image become a list of letters; very wide ones leave it for the tree as
 * rules, and the rest wait there until the zones take them. Drawn lines are tidied before tables
 * are sought, and tables that turn out false are deleted before the zones are copied. Drawings get
 * their regions first, then the zones, and the clumps of the zones are linked last. The order
 * matters, since each pass reads regions, rules or zones that an earlier one has left.
 */
#include "Engine/pparse/pdf/text_and_graphics.h"

#include <algorithm>
#include <cmath>

#include "Core/ocrclass/outlines/image_outlines.h"
#include "Core/ocrclass/records/chain_outline.h"
#include "Core/ocrclass/records/clump.h"
#include "Core/ocrclass/records/zone_part.h"
#include "Core/ocrclass/regions/polygon_areas.h"
#include "Engine/pparse/clumps/clump_classify.h"
#include "Engine/pparse/neighbours/neighbour_search.h"
#include "Engine/pparse/pdf/drawing_map.h"
#include "Engine/pparse/pdf/zone_regions.h"
#include "Engine/pparse/rules/page_line_merging.h"
#include "host/decomposition/decomposition.h"
#include "host/page/pdf_info.h"

namespace zenk {
namespace {

template <class VISIT>
void for_each_region(POLY_LIST& tree, VISIT&& visit) {
  for (POLY_BASE* top : tree)
    poly_tree_visit(*top, [&visit](POLY_BASE& node) {
      if (POLY_REGN* region = as_region(&node)) visit(*region);
    });
}

// --- The letters of the page ---

POLY_LIST load_letters(CImage& text) {
  // The page region serves only as the root under which the outlines are loaded. Its children move
  // to a list of their own, and their parent is cleared because it would still name that root.
  POLY_LIST tree;
  POLY_REGN& page = region_from_box(text.width, text.height, tree);
  const PIXELS pixels(text);
  load_outlines_into_tree(pixels, tree, false);
  POLY_LIST letters;
  letters.append_list(page.children);
  for (POLY_BASE* letter : letters) letter->parent = nullptr;
  return letters;
}

// The innermost region in which the box lies free.
POLY_REGN* region_around(POLY_LIST& tree, const I2BOX& box) {
  POLY_REGN* found = nullptr;
  for (POLY_BASE* top : tree)
    poly_tree_visit(*top, [&](POLY_BASE& node) {
      // Equal areas are asked for besides the boxes: a box in the notch of an L-shaped region lies
      // within the region's box but shares no area with it. Later finds replace earlier ones, so
      // the innermost region wins.
      const bool holds = node.box.contains(box) && std::abs(i64{poly_area_in_box(node, box)}) == area_of(box);
      if (holds)
        if (POLY_REGN* region = as_region(&node)) found = region;
      return holds;
    });
  return found;
}

// What is far too wide for a letter is a rule that was set as text.
void take_wide_outlines(POLY_LIST& letters, POLY_LIST& tree) {
  // An outline 200 wide and 8 high is a rule, as 200 exceeds 150 and 20 * 8 = 160. At a height of
  // 10 it stays a letter.
  constexpr i32 WIDE = 150, FLAT = 20;
  for (DLIST_ITERATOR<POLY_BASE> it(letters); !it.at_end();) {
    const I2BOX box = it->box;
    if (box.width() <= WIDE || box.width() <= FLAT * box.height()) {
      ++it;
      continue;
    }
    // Removal already moves the iterator on, so this path has no step of its own. From here the
    // outline belongs to no list and must be deleted or given to a region.
    POLY_BASE* outline = it.remove();
    POLY_REGN* region = region_around(tree, box);
    if (!region) {
      delete outline;
      continue;
    }
    // The flag counts as settled when zone regions are flattened, so the outline is not dissolved
    // there.
    poly_set_flag(*outline, POLY_PART_OF_LINE);
    auto rule = std::make_unique<ZONE_PART>();
    const f32 middle = static_cast<f32>(box.y0 + box.y1) / 2;
    rule->box = box;
    rule->p1 = {static_cast<f32>(box.x0), middle}, rule->p2 = {static_cast<f32>(box.x1), middle};
    rule->thickness = static_cast<f32>(box.height()), rule->length = static_cast<f32>(box.width());
    rule->kind = PART_HORIZONTAL;
    rule->outlines = {as_outline(outline)};
    region->rule_parts.append_at_end(rule.release());
    poly_add_child(*region, outline);
  }
}

// --- Lines and tables ---

void clean_page_lines(CPage& page, const PIXELS& image, const POLY_LIST& tree) {
  // Pieces are merged a second time at the end because the sides of boxes are added after the
  // first merge.
  const i32 resolution = image.x_resolution();
  drawn_lines::write_line_records(page, image, tree);
  drawn_lines::merge_line_pieces(page, resolution);
  drawn_lines::make_double_lines(page);
  drawn_lines::snap_line_ends(image, page, tree);
  drawn_lines::add_box_sides(page, tree);
  drawn_lines::merge_line_pieces(page, resolution);
}

// Takes the drawn rules out of lines of text, so that letters do not hang together.
void free_ruled_text(const ParseJob& job, std::span<const tagRECT> ruled, POLY_LIST& tree, CImage& text) {
  constexpr i32 INSIDE = 30, SLACK = 4;
  if (!job.remove_lines) return;
  std::vector<const ZONE_PART*> rules;
  // Only rules at least as wide as they are high are gathered, so upright ones stay in the text
  // image.
  for_each_region(tree, [&rules](const POLY_REGN& region) {
    for (const ZONE_PART* rule : region.rule_parts)
      if (rule->box.height() <= rule->box.width()) rules.push_back(rule);
  });
  for (const tagRECT& area : ruled) {
    CImage copy;
    // Each area is worked on in a copy, which replaces the original only when the removal
    // succeeds. Areas that reach the top or bottom of the image are passed over.
    if (area.top <= 0 || area.bottom >= text.height || !text.GetImageArea(copy, &area, nullptr, 0)) continue;
    bool is_painted = false;
    for (const ZONE_PART* rule : rules) {
      const I2BOX& box = rule->box;
      // The rule must reach 30 pixels into the area from either side. In an area from 100 to 500,
      // one that ends at 120 is passed over, and one that ends at 140 counts.
      const bool lies_inside = box.y0 < area.bottom && box.y1 > area.top && rule->p1.x <= area.right - INSIDE &&
                               rule->p2.x >= area.left + INSIDE;
      // A box much higher than the rule is thick belongs to a slanted rule. The rule may also take
      // up no more than a quarter of the area: 10 of 40 pixels pass, 11 do not.
      if (!lies_inside || box.height() > rule->thickness + SLACK || 4 * rule->thickness > area.height()) continue;
      const tagRECT place{box.x0 - area.left, box.y0 - area.top, box.x1 - area.left, box.y1 - area.top};
      copy.SetRect(&place);
      is_painted = true;
    }
    if (is_painted && job.remove_lines(copy) == ERR_OK)
      text.CopyRect(copy, nullptr, {clamp_i16(area.left), clamp_i16(area.top)});
  }
}

// Whether an edge of the table's cells runs between the two places, which lie in one line.
bool is_between(i32 from, i32 to, i32 y, const CTable& table) {
  // The edges must ascend and, like both places, count from the table's corner. With edges at 0,
  // 100 and 200, the places 80 and 120 have edge 100 between them, unless one merged cell spans
  // both at this height.
  const auto edge = std::ranges::upper_bound(table.column_edges(), from);
  if (edge == table.column_edges().end() || *edge >= to) return false;
  for (int i = 0; i < table.GetCellNumber(); ++i) {
    tagRECT cell;
    if (table.GetCellRect(i, cell) && cell.top <= y && y < cell.bottom && cell.left <= from && to <= cell.right)
      return false;
  }
  return true;
}

// A shade in steps has edges all over, also within words.
bool is_shade(const CTable& table, const tagRECT& area, const std::vector<PDF_LETTER>& letters) {
  constexpr f32 NEAR = 0.1f;  // of the size: letters of one word
  constexpr i32 PERCENT = 5;
  i32 pairs = 0, cut = 0;
  for (std::size_t i = 1; i < letters.size(); ++i) {
    const PDF_LETTER &last = letters[i - 1], &letter = letters[i];
    // Two letters belong to one word when the second starts less than a tenth of its size from
    // where the first said the next would be: under 3 for size 30.
    const bool is_one_word = !letter.behind_space && !letter.in_ligature &&
                             std::hypot(letter.x - last.next_x, letter.y - last.next_y) < NEAR * letter.size;
    if (!is_one_word || intersection(letter.box, area) != letter.box || letter.quarter() != PDF_LETTER::TO_THE_RIGHT)
      continue;
    ++pairs;
    cut += is_between((last.box.left + last.box.right) / 2 - area.left,
                      (letter.box.left + letter.box.right) / 2 - area.left,
                      (letter.box.top + letter.box.bottom) / 2 - area.top, table);
  }
  // Of 40 pairs, 3 cut ones make a shade (300 > 200) and 2 do not. Without pairs the answer is no.
  return 100 * cut > PERCENT * pairs;
}

// Boxes of colour are no table where there is no text in them, as in a legend, where they only stand one on another, or
// where they are steps of one shade.
void drop_false_tables(CPage& page, const POLY_LIST& letters) {
  // The indices run from last to first, so deleting a zone does not shift those still to come.
  // Tables set by the user are not candidates.
  std::vector<int> tables;
  for (int i = page.OCRZoneCount(); i-- > 0;)
    if (page.OCRZone(i).type == WT_TABLE && !(page.OCRZone(i).zflags & ZONE_FROM_USER)) tables.push_back(i);
  const PDF_INFO* info = page.GetPdfInfo();
  for (const int i : tables) {
    const I2BOX area = to_box(page.OCRZone(i).rect);
    const std::shared_ptr<CTable>& table = page.OCRZone(i).table;
    // Two column edges bound a single column, so the cells only stand one on another.
    const bool is_stack = table && table->column_edges().size() <= 2;
    if (is_stack || (table && info && is_shade(*table, page.OCRZone(i).rect, info->letters)) ||
        std::none_of(letters.begin(), letters.end(), [&](const POLY_BASE* l) { return area.contains(l->box); }))
      page.DeleteOCRZone(i);
  }
}

// A rule is an underline when its middle height lies in a rectangle of a flow zone that has nearly
// the same ends. For a rule from 100 to 300 with length 200, a rectangle from 110 to 290 fits: it
// shares 180, more than 160, and each end is 10 off, where 20 is allowed.
void mark_underlines(const CPage& page, POLY_LIST& tree) {
  constexpr f32 LEAST_SHARED = 0.8f, ENDS = 0.1f;  // of the line's length
  for_each_region(tree, [&](POLY_REGN& region) {
    for (ZONE_PART* rule : region.rule_parts) {
      if (rule->kind != PART_HORIZONTAL) continue;
      const I2BOX& box = rule->box;
      const i32 middle = (box.y0 + box.y1) / 2;
      for (int i = 0; i < page.OCRZoneCount(); ++i) {
        if (page.OCRZone(i).type != WT_FLOW) continue;
        for (const tagRECT& r : page.OCRZone(i).rects) {
          const f32 shared = static_cast<f32>(std::min<i32>(r.right, box.x1) - std::max<i32>(r.left, box.x0));
          const f32 length = rule->length;
          if (r.top <= middle && middle < r.bottom && shared > LEAST_SHARED * length &&
              std::abs(r.left - box.x0) <= ENDS * length && std::abs(r.right - box.x1) <= ENDS * length)
            rule->kind = PART_UNDERLINE;
        }
      }
    }
  });
}

// A table first clears away the zones that lie within it, give or take 5 pixels, so that its own
// earlier entry does not remain beside it. This also takes zones put back before it; those that
// follow in the list stay.
void put_zones_back(CPage& page, std::span<const CZone> zones) {
  constexpr i32 SLACK = 5;
  for (const CZone& zone : zones) {
    if (zone.type == WT_TABLE)
      for (int i = page.OCRZoneCount(); i-- > 0;) {
        const tagRECT &inner = page.OCRZone(i).rect, &outer = zone.rect;
        if (inner.left >= outer.left - SLACK && inner.top >= outer.top - SLACK && inner.right <= outer.right + SLACK &&
            inner.bottom <= outer.bottom + SLACK)
          page.DeleteOCRZone(i);
      }
    page.InsertOCRZone(page.OCRZoneCount(), zone);
  }
}

// --- Clumps ---

void link_clumps(const ParseJob& job, POLY_LIST& tree) {
  // The regions are gathered first so that the work can stop between two of them when the job is
  // cancelled. The remaining ones are then left unlinked.
  std::vector<POLY_REGN*> texts;
  for_each_region(tree, [&texts](POLY_REGN& region) {
    if (!region.clumps.empty()) texts.push_back(&region);
  });
  for (POLY_REGN* text : texts) {
    if (job.cancelled()) return;
    classify_clumps(text->clumps, job.reader);
    search_neighbourhood(*text, job.image.y_resolution(), {.weak_peaks = true});
  }
}

// A rule is judged by its first outline: it goes when the region above that outline is a graphic
// and no text directly below the graphic covers more than nine tenths of the outline's box. Only
// the record is deleted; the outline stays in the tree. Rules without outlines stay.
void drop_rules_in_graphics(POLY_LIST& tree) {
  for_each_region(tree, [](POLY_REGN& region) {
    for (DLIST_ITERATOR<ZONE_PART> it(region.rule_parts); !it.at_end();) {
      const POLY_STEP* member = it->outlines.empty() ? nullptr : it->outlines.front();
      const POLY_REGN* around = member ? region_above(*member) : nullptr;
      const bool is_of_drawing =
          around && is_graphic(*around) &&
          std::none_of(around->children.begin(), around->children.end(), [member](const POLY_BASE* child) {
            const POLY_REGN* text = as_region(child);
            return text && text->type == TEXT_REGN &&
                   std::abs(vect_area_in_box(*text, member->box)) > 0.9 * static_cast<f64>(area_of(member->box));
          });
      if (is_of_drawing)
        delete it.remove();
      else
        ++it;
    }
  });
}

}  // namespace

void make_text_and_graphics(ParseJob& job, CPage& page) {
  POLY_LIST& tree = job.tree;
  CImage* const text = page.GetImage(IMAGE_PAGE_PARSE);
  POLY_LIST letters;
  if (text) letters = load_letters(*text), take_wide_outlines(letters, tree);
  clean_page_lines(page, job.image, tree);
  FindGriddedTables(page, page.GetPageDescriptor(), true);
  drop_false_tables(page, letters);
  // The later passes may change the page's zones, so copies are kept. The table regions are noted
  // in these copies and reach the page when they are put back.
  std::vector<CZone> known;
  for (int i = 0; i < page.OCRZoneCount(); ++i) known.push_back(page.OCRZone(i));
  for (CZone& zone : known)
    if (zone.type == WT_TABLE) {
      zone.region = table_region(zone, tree);
      drawn_lines::add_sides(page, zone.rect);
    }
  if (job.DecompPdf) {
    const std::vector<tagRECT> ruled = job.DecompPdf(page);
    if (text && !ruled.empty()) {
      free_ruled_text(job, ruled, tree, *text);
      // The old outlines no longer match the image once rules have been taken out, so the list is
      // emptied and loaded anew. Wide outlines that already went into the tree stay there.
      poly_delete_children(letters);
      letters = load_letters(*text);
    }
  }
  mark_underlines(page, tree);
  make_drawing_regions(page, tree, map_drawing(tree, page, job.image), job.image);
  put_zones_back(page, known);
  // The drawings have their regions by now, so a zone that lies in one can be hung below it.
  make_zone_regions(page, tree, letters, job.image.bits_per_pixel() == 1);
  link_clumps(job, tree);
  // This comes after the zones, because a rule in a drawing is spared only if a text region
  // already lies around it.
  drop_rules_in_graphics(tree);
}

}  // namespace zenk
