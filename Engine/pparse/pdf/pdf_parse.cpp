/*
 * Drives the parse of a drawn page: it takes the outline tree of a job and reshapes it in place
 * into regions. Boxes and frames come first, then leftover nested outlines are dissolved, text and
 * graphics are formed, region types are corrected, the page's zones are settled, and at last
 * drawings are joined and specks dropped. The steps share the one tree and the page, and their
 * order matters, because later ones test node types that earlier ones have set.
 */
#include "Engine/pparse/pdf/pdf_parse.h"

#include "Core/debug/debug_hooks.h"
#include "Core/ocrclass/records/chain_outline.h"
#include "Engine/pparse/pdf/box_regions.h"
#include "Engine/pparse/pdf/join_graphics.h"
#include "Engine/pparse/pdf/retype_regions.h"
#include "Engine/pparse/pdf/text_and_graphics.h"
#include "host/page/page.h"

namespace zenk {
namespace {

constexpr i32 NOT_READ = 3, CHECK_MARKS = 4, NOT_READ_EITHER = 11;  // filling methods

// Ends the outlines inside others, but for pieces of lines: what lies below a region stays.
void remove_nested(POLY_LIST& tree, bool is_one_bit) {
  constexpr i32 BLACK = 0, WHITE = 255;
  struct OPEN {
    POLY_BASE* node;
  };
  std::vector<OPEN> open;
  for (POLY_BASE* top : tree) open.push_back({top});
  while (!open.empty()) {
    POLY_BASE& parent = *open.back().node;
    open.pop_back();
    if (is_one_bit && parent.kind == POLYT_STEP)
      poly_set_color(parent, poly_test_flag(parent, POLY_INVERSE) ? WHITE : BLACK);
    // A copy, since dissolving changes the parent's list. It grows during the loop: the children
    // of a node are added before that node is deleted, and are then judged as children of the same
    // parent. If outline A holds outline B around region C, B disappears and C stays below A.
    std::vector<POLY_BASE*> content(parent.children.begin(), parent.children.end());
    for (std::size_t i = 0; i < content.size(); ++i) {
      POLY_BASE* const node = content[i];
      if (as_region(&parent) || as_region(node) || poly_test_flag(*node, POLY_PART_OF_LINE)) {
        // One-bit pages open childless nodes as well, because an outline gets its colour only when
        // it is taken from the stack.
        if (!node->children.empty() || is_one_bit) open.push_back({node});
        continue;
      }
      content.insert(content.end(), node->children.begin(), node->children.end());
      dissolve_node(*node, tree);
    }
  }
}

// Leaves the zones that others read, and adds those of the user with marks to find.
void settle_zones(CPage& page) {
  // Backwards, so that a deletion does not shift the zones still to be looked at.
  for (int i = page.OCRZoneCount(); i-- > 0;) {
    const CZone& zone = page.OCRZone(i);
    const bool is_turned = zone.type >= WT_VERTTEXT && zone.type <= WT_RIGHTTEXT;
    const bool is_for_others =
        (zone.filling_method == NOT_READ || zone.filling_method == NOT_READ_EITHER) && !(zone.zflags & ZONE_FROM_USER);
    if (zone.type != WT_TABLE && !is_turned && !is_for_others) page.DeleteOCRZone(i);
  }
  for (int i = 0; i < page.UserZoneCount(); ++i) {
    const CZone& zone = page.UserZone(i);
    if (zone.type != WT_FORM && !(zone.type == WT_FLOW && zone.filling_method == CHECK_MARKS)) continue;
    // The zone goes in at the end, so `at` names it in the calls below. Its order is its place
    // among the user's zones.
    const int at = page.OCRZoneCount();
    if (!page.InsertOCRZone(at, zone)) continue;
    page.SetOCRZoneUserZoneIndex(at, i);
    page.SetOCRZoneOrder(at, i);
    page.SetOCRZoneZflags(at, ZONE_FROM_USER, true);
  }
}

// Regions below outlines go up to the node that holds these.
void lift_regions(POLY_LIST& tree) {
  // Moves change the lists being visited, so the regions are gathered first. One directly below a
  // top outline is left there.
  std::vector<POLY_BASE*> below;
  for (POLY_BASE* top : tree)
    poly_tree_visit(*top, [&below](POLY_BASE& node) {
      if (as_region(&node) && node.parent && node.parent->kind == POLYT_STEP && node.parent->parent)
        below.push_back(&node);
    });
  for (POLY_BASE* region : below) {
    // Climbs to the first node that is not an outline, or to the topmost outline if there is none.
    POLY_BASE* holder = region->parent;
    while (holder->kind == POLYT_STEP && holder->parent) holder = holder->parent;
    move_node(*region, tree, *holder);
  }
}

void remove_specks(POLY_LIST& tree) {
  constexpr i64 SMALL = 100;
  std::vector<POLY_LIST*> open{&tree};
  while (!open.empty()) {
    POLY_LIST& list = *open.back();
    open.pop_back();
    for (DLIST_ITERATOR<POLY_BASE> it(list); !it.at_end();) {
      const POLY_REGN* region = as_region(*it);
      // The limit is on the area of the box: 10 by 10 goes, 10 by 11 stays.
      if (region && is_graphic(*region) && region->block_state != STATE_YES && area_of(region->box) <= SMALL) {
        delete it.remove();
        continue;
      }
      if (!it->children.empty()) open.push_back(&it->children);
      ++it;
    }
  }
}

}  // namespace

void pdf_parse(ParseJob& job, i32 background) {
  CImage* const pixels = job.image.get_cimage();
  CPage* const page = pixels ? pixels->GetParentPage() : nullptr;
  if (!page) return;
  POLY_LIST& tree = job.tree;
  const u32 descriptor = page->GetPageDescriptor();
  const i32 paper = pixels->GetPaletteAddress() ? 255 : POLY_NO_COLOR;

  make_box_regions(tree, job.image, paper);
  lift_frames(tree, job.image, paper);
  lift_user_zone_outlines(tree, job.image, background);
  show_page(2, "", "remove_nested", STAGE_KIND::PARSE);
  remove_nested(tree, job.image.bits_per_pixel() == 1);
  for (POLY_BASE* top : tree) set_outline_heights(*top);
  show_page(2, "remove_nested", "make t & g", STAGE_KIND::PARSE);
  make_text_and_graphics(job, *page);
  show_page(2, "make t & g", "retype_cells", STAGE_KIND::PARSE);
  // Has to run before retype_boxes: it turns cells outside tables into boxes, which that pass then
  // judges by their content.
  retype_cells(tree, descriptor);
  show_page(2, "retype_cells", "retype_reg", STAGE_KIND::PARSE);
  if (!knows_its_regions(descriptor)) {
    retype_boxes(*page, tree);
    show_page(2, "retype_reg1", "retype_reg2", STAGE_KIND::PARSE);
    retype_box_stacks(*page, tree);
    join_plain_areas(tree);
  }
  show_page(2, "retype_reg1", "retype_reg3", STAGE_KIND::PARSE);
  settle_zones(*page);
  show_page(2, "retype...", "join_graphics", STAGE_KIND::PARSE);
  join_graphics(tree);
  show_page(2, "join_graphics", "overlapping_graphics", STAGE_KIND::PARSE);
  join_overlapping_graphics(tree);
  join_nested_graphics(tree);
  show_page(2, "overlapping_graphics", "text_in_poly", STAGE_KIND::PARSE);
  lift_regions(tree);
  make_rules_of_strips(tree);
  show_page(2, "text_in_poly", "graphics_in_text", STAGE_KIND::PARSE);
  remove_specks(tree);
  show_page(2, "join_graphics", "end pdf_parse", STAGE_KIND::PARSE);
}

}  // namespace zenk
