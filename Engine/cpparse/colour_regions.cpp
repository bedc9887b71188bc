/*
 * Joins the colour tree with the tree of page regions, once before the page parse and once after
 * it. add_color_regions fits rectangles to the colour areas and puts them among the regions;
 * combine_parser_outlines later takes each colour area, inner ones first, to the region that
 * matches it, gives colours, and wraps regions in rectangles that have no match. POLY_PPARSED
 * links the two: an area whose rectangle went in before the parse is marked, and does not become a
 * region a second time. The second step empties the colour tree, so the first must come before it.
 */
#include "Engine/cpparse/colour_regions.h"

#include <algorithm>
#include <cstdlib>
#include <memory>

#include "Core/ocrclass/records/region.h"
#include "Core/ocrclass/regions/polygon_areas.h"
#include "Engine/analysis/region_text_file.h"
#include "Engine/cpparse/colour_outlines.h"
#include "Engine/cpparse/colour_views.h"
#include "Engine/cpparse/rectangle_fit.h"
#include "thresholds/colour_thresholds.h"

namespace zenk {

namespace {

void dump_trees(const POLY_LIST& page, const char* page_file, const POLY_LIST& colours, const char* colour_file) {
  if (!cpparse_writeoutlinetree) return;
  dump_outline_tree(page_file, page);
  dump_outline_tree(colour_file, colours);
}

std::unique_ptr<POLY_REGN> region_from_color_node(const POLY_VECT& colour) {
  auto region = std::make_unique<POLY_REGN>();
  vect_copy(*region, colour);
  region->parent = nullptr;
  region->flags = 0;
  region->flags2 = colour.flags2;
  poly_set_color(*region, poly_color(colour));
  return region;
}

// --- Before the parse: fitted rectangles into the page's regions ---

void insert_color_region(POLY_REGN* parent, POLY_LIST& list, const POLY_REGN& fitted);

void insert_color_regions(POLY_REGN* parent, POLY_LIST& list, const POLY_REGN& fitted) {
  for (const POLY_BASE* child : fitted.children) insert_color_region(parent, list, *as_region(child));
}

// Areas end where the cells of the colour parse do. Their last cells may reach into the border of what lies beside
// them.
I2BOX clear_of_neighbours(I2BOX area, const POLY_LIST& nodes) {
  constexpr i32 CELL = 4, BORDER = 4;  // pixels
  // Each cut works on the area as the nodes before have left it. An area from y 0 to 100 and a
  // node from y 95 to 200 overlap by 5, within the 8 allowed, so the area ends at 95. Where the
  // overlap is larger in both directions, nothing is cut.
  for (const POLY_BASE* node : nodes) {
    const I2BOX& other = node->box;
    if (!area.overlaps(other) || area.contains(other) || other.contains(area)) continue;
    if (area.v_overlap(other) <= CELL + BORDER)
      (other.y0 > area.y0 ? area.y1 : area.y0) = other.y0 > area.y0 ? other.y0 : other.y1;
    else if (area.h_overlap(other) <= CELL + BORDER)
      (other.x0 > area.x0 ? area.x1 : area.x0) = other.x0 > area.x0 ? other.x0 : other.x1;
  }
  return area;
}

// Puts a fitted rectangle into the innermost region that holds it, around those that it holds. One that cuts a region
// stays out; what lies in it still gets a place.
void insert_color_region(POLY_REGN* parent, POLY_LIST& list, const POLY_REGN& fitted) {
  // Regions already settled as text, table or block take nothing in, not even what lies inside the
  // fitted rectangle.
  if (parent &&
      (parent->text_state == STATE_YES || parent->table_state == STATE_YES || parent->block_state == STATE_YES))
    return;
  const I2BOX box = clear_of_neighbours(fitted.box, list);
  POLY_REGN* container = nullptr;
  // Nothing is moved until the loop has seen the whole list, so that the early return for a cut
  // region leaves the list as it was.
  std::vector<POLY_BASE*> held;
  for (POLY_BASE* node : list) {
    // The common area is that of the polygon, not of its box: a container must cover all of `box`,
    // so an L-shaped region does not hold what lies in its notch.
    const i32 common = std::abs(poly_area_in_box(*node, box));
    if (common == box.width() * box.height() && as_region(node))
      container = as_region(node);
    else if (box.contains(node->box))
      held.push_back(node);
    else if (common > 0)
      return insert_color_regions(parent, list, fitted);
  }
  if (container && held.empty()) return insert_color_region(container, container->children, fitted);

  std::unique_ptr<POLY_REGN> made = region_from_color_node(fitted);
  POLY_REGN& region = *made;
  if (box != fitted.box) vect_set_box(region, box);
  region_set_flags(region, POLY_REGN::FRAME);
  if (parent)
    region.text_state = parent->text_state, region.table_state = parent->table_state,
    region.block_state = parent->block_state;
  // Tells is_free_rectangle after the parse that this area already has its region.
  if (fitted.colour_region) poly_set_flag(*fitted.colour_region, POLY_PPARSED);
  if (parent)
    poly_add_child(*parent, made.release());
  else
    list.append_at_end(made.release());
  for (POLY_BASE* node : held) {
    list.unlink(node);
    poly_add_child(region, node);
  }
  insert_color_regions(&region, region.children, fitted);
}

// --- After it: areas and regions that are the same ---

enum class MATCH : u8 { none, same, inside };

// How a region of the page lies to an area of one colour.
struct Likeness {
  f32 sizes = 0, of_smaller = 0, of_both = 0;

  Likeness(const POLY_VECT& region, const POLY_VECT& area) {
    const f32 a = static_cast<f32>(std::abs(region.area)), b = static_cast<f32>(std::abs(area.area));
    // With an empty side all three stay 0, so the pair counts as no overlap, and nothing is
    // divided by zero.
    if (std::min(a, b) <= 0) return;
    const f32 common = static_cast<f32>(std::abs(vect_overlap(region, area)));
    sizes = std::min(a, b) / std::max(a, b), of_smaller = common / std::min(a, b), of_both = 2 * common / (a + b);
  }
  bool is_strong() const { return (sizes <= 0.15f && of_smaller >= 0.5f) || of_smaller >= 0.9f; }
};

f32 least_likeness(const POLY_VECT& region, const POLY_VECT& area, bool textual_pdf) {
  constexpr f32 USUAL = 0.9f, MOST = 0.94f;
  const f32 smaller = static_cast<f32>(std::min(std::abs(region.area), std::abs(area.area)));
  // The limit rises with the size: 0.9 near 0, 0.93 at 300000 pixels, and 0.94 from 400000 on.
  return textual_pdf ? std::min(smaller * 0.0000001f + USUAL, MOST) : USUAL;
}

// Gives the colour to the node and to what has none below it; below a node with a colour, its own goes on.
void color_subtree(POLY_BASE& top, i32 colour) {
  // A child that has a colour is not pushed, so its whole subtree stays untouched. If `top` has
  // one, that goes down in place of `colour`.
  std::vector<std::pair<POLY_BASE*, i32>> open{{&top, colour}};
  while (!open.empty()) {
    const auto [node, given] = open.back();
    open.pop_back();
    if (node->kind == POLYT_STEP) continue;
    if (poly_color(*node) == POLY_NO_COLOR) poly_set_color(*node, given);
    for (POLY_BASE* child : node->children)
      if (child->kind != POLYT_STEP && poly_color(*child) == POLY_NO_COLOR) open.emplace_back(child, poly_color(*node));
  }
}

// Whether the area's colour is what a reader sees there: much of an area may be covered by others.
bool shows_its_colour(const POLY_REGN& region, const POLY_VECT& area) {
  constexpr f32 MOSTLY = 0.3f;
  constexpr i64 THICK = 20;
  // Children of another colour that are no rectangles cover the area, and their outlines add to
  // the length. From 1000000 with 800000 covered, 200000 is left, too little for MOSTLY; with 7600
  // of outline in all it can still show, as 20 * 7600 = 152000 is less.
  i64 left = std::abs(i64{area.area}), length = poly_length(area);
  for (const POLY_BASE* child : area.children)
    if (poly_color(*child) != poly_color(area) && !is_rectangle(*child))
      left -= std::abs(i64{child->area}), length += poly_length(*child);
  if (static_cast<f32>(left) > MOSTLY * static_cast<f32>(std::abs(area.area))) return true;
  const POLY_REGN* only = region.children.size() == 1 ? as_region(region.children.front()) : nullptr;
  const bool wraps_text = only && only->type == TEXT_REGN && only->box == region.box;
  return left >= THICK * length && region.type != TEXT_REGN && !wraps_text;
}

// Puts the areas of a colour tree into a region tree. It borrows the list of blocks and adds to
// it, so that list must outlive the object.
class ColourMerge {
 public:
  ColourMerge(std::vector<POLY_REGN*>& blocks, bool textual_pdf) : blocks_(blocks), textual_pdf_(textual_pdf) {}

  void merge_color_tree(POLY_LIST& page, const POLY_LIST& colours) {
    std::vector<POLY_VECT*> areas;
    for (POLY_BASE* top : colours)
      poly_tree_visit(*top, [&areas](POLY_BASE& node) {
        if (POLY_VECT* area = as_polygon(&node)) areas.push_back(area);
      });
    // Backwards through the list, inner areas come before those around them, so an outer rectangle
    // can wrap a region that an inner one has just made.
    for (std::size_t i = areas.size(); i-- > 0;) merge_color_node(page, *areas[i]);
  }

 private:
  struct Found {
    POLY_VECT* node;
    MATCH match;
  };

  // True when the area has found its place among these nodes or below them.
  bool merge_color_node(POLY_LIST& list, POLY_VECT& area) {
    // The caller learns that there is no place here; wrap also needs a first node to get the owner
    // from.
    if (list.empty()) return false;
    std::vector<Found> found;
    bool overlaps_any = false;
    for (POLY_BASE* child : list) {
      POLY_VECT* node = as_polygon(child);
      if (!node || !node->box.overlaps(area.box)) continue;
      const Likeness likeness(*node, area);
      if (likeness.of_smaller <= 0) continue;
      overlaps_any = true;
      if (!likeness.is_strong()) {
        if (found.empty() && likeness.of_smaller > 0.1f) merge_color_node(node->children, area);
        continue;
      }
      if (is_same(*node, area, likeness)) {
        found.push_back({node, MATCH::same});
      } else if (std::abs(node->area) <= std::abs(area.area)) {
        found.push_back({node, MATCH::inside});
      } else if (merge_color_node(node->children, area)) {
        return true;
      }
    }
    if (found.size() == 1) {
      if (found[0].match == MATCH::same)
        take_colour(*found[0].node, area);
      else
        wrap(list, found, area);
      return true;
    }
    // Nodes are touched but none matches, so the caller goes on with its next node. With no
    // overlap at all the area lies free, and wrap may make a region of it here.
    if (found.empty() && overlaps_any) return false;
    return wrap(list, found, area);
  }

  bool is_same(const POLY_VECT& node, const POLY_VECT& area, const Likeness& likeness) const {
    if (likeness.of_both < least_likeness(node, area, textual_pdf_)) return false;
    const POLY_REGN* region = as_region(&node);
    if (region && (region->type == NONBOX_REGN || region->type == CONT_TABLE_REGN || region->type == CONT_GR_REGN ||
                   region->type == CONT_COL_REGN))
      return false;
    // If the area around fits the node better, this one is refused; being smaller than the node,
    // it is then sought among the children. The outer area gets its turn later, as inner ones come
    // first.
    const POLY_VECT* around = area.parent && area.parent->kind == POLYT_VECT ? as_polygon(area.parent) : nullptr;
    const bool fits_better_around =
        around && std::abs(area.area) < std::abs(node.area) && Likeness(node, *around).of_both > likeness.of_both;
    return !fits_better_around;
  }

  void add_block(POLY_REGN& region) {
    if (std::ranges::find(blocks_, &region) == blocks_.end()) blocks_.push_back(&region);
  }

  static bool is_free_rectangle(const POLY_VECT& area) {
    return is_rectangle(area) && !poly_test_flag(area, POLY_PPARSED);
  }

  void take_colour(POLY_VECT& node, const POLY_VECT& area) {
    // The flags2 of the area replace those of the node, so the mark of a node that was a rectangle
    // before is put back.
    const bool was_rectangle = is_rectangle(node);
    node.flags2 = area.flags2;
    if (was_rectangle) poly_set_flag2(node, POLY2_RECTANGULAR);
    POLY_REGN* region = as_region(&node);
    if (!region) return;
    if (shows_its_colour(*region, area)) color_subtree(node, poly_color(area));
    const bool is_open =
        region->text_state != STATE_YES && region->table_state != STATE_YES && region->block_state != STATE_YES;
    if (is_free_rectangle(area) && region->type == NOISE_REGN && is_open) region->type = BOX_REGN;
    if (region->type != TEXT_REGN) add_block(*region);
  }

  // A free rectangle becomes a region around what it holds; any other area only gives its colour.
  bool wrap(POLY_LIST& list, const std::vector<Found>& found, const POLY_VECT& area) {
    const i32 colour = poly_color(area);
    if (!is_free_rectangle(area)) {
      for (const Found& f : found) color_subtree(*f.node, colour);
      return !found.empty();
    }
    // The owner may be null at the top level, so the new region goes into the list directly and
    // gets its parent by hand, not through poly_add_child.
    POLY_BASE* const owner = list.front()->parent;
    std::unique_ptr<POLY_REGN> made = region_from_color_node(area);
    POLY_REGN& region = *made;
    list.append_at_end(made.release());
    region.parent = owner;
    for (const Found& f : found) {
      list.unlink(f.node);
      color_subtree(*f.node, colour);
      poly_add_child(region, f.node);
    }
    const POLY_REGN* around = as_region(owner);
    const bool in_picture = around && (around->type == GRAPHIC_REGN || around->type == PICTURE_REGN);
    // Inside a picture, or with no region around it, the new region counts as a block only if it
    // holds exactly one node; inside any other region it always does.
    if (found.size() == 1 || (around && !in_picture)) add_block(region);
    return true;
  }

  std::vector<POLY_REGN*>& blocks_;
  const bool textual_pdf_;
};

// --- Charts ---

bool is_empty_box(const POLY_BASE& node) {
  const POLY_REGN* region = as_region(&node);
  return region && region->type != TEXT_REGN && is_rectangle(node) &&
         std::ranges::none_of(node.children, [](const POLY_BASE* child) { return as_region(child) != nullptr; });
}

// Bars on a coloured ground are rectangles like boxes, but hold nothing, and stand on one line with their ends at
// different heights, as fields of a form do not. They are a picture, with all that is coloured around them.
void gather_bars(POLY_REGN& ground, std::vector<POLY_REGN*>& blocks) {
  constexpr i32 UNEVEN = 30;  // of the ground's height
  std::vector<POLY_REGN*> parts;
  I2BOX picture_box;
  // The values start at the far ends, so that the first bar sets them all. lowest_line is the
  // greatest bottom y and highest_line the smallest, while `lowest` is the least height.
  i32 lowest_line = -32768, highest_line = 32767, tallest = 0, lowest = 32767, bars = 0;
  for (POLY_BASE* child : ground.children) {
    POLY_REGN* region = as_region(child);
    if (!region || poly_color(*child) >= POLY_NO_COLOR || poly_color(*child) == poly_color(ground)) continue;
    picture_box |= child->box;
    const i32 before = bars;
    poly_tree_visit(*child, [&](const POLY_BASE& node) {
      if (!is_empty_box(node)) return;
      ++bars;
      lowest_line = std::max<i32>(lowest_line, node.box.y1), highest_line = std::min<i32>(highest_line, node.box.y1);
      tallest = std::max(tallest, node.box.height()), lowest = std::min(lowest, node.box.height());
    });
    if (bars > before) parts.push_back(region);
  }
  // On a ground 600 high the bottoms may differ by up to 20; with a shortest bar of 100 the
  // tallest must exceed 110. Fields of equal height fail the last test.
  const bool is_chart =
      bars >= 2 && (lowest_line - highest_line) * UNEVEN <= ground.box.height() && 10 * (tallest - lowest) > lowest;
  if (!is_chart) return;
  auto* picture = new POLY_REGN;
  vect_set_box(*picture, picture_box);
  picture->type = GRAPHIC_REGN;
  poly_add_child(ground, picture);
  for (POLY_REGN* part : parts) {
    // What goes into the picture is no block of its own any more; the picture is added below in
    // place of its parts.
    poly_tree_visit(*part, [&blocks](POLY_BASE& node) { std::erase(blocks, as_region(&node)); });
    ground.children.unlink(part);
    poly_add_child(*picture, part);
  }
  blocks.push_back(picture);
}

}  // namespace

void add_color_regions(CPage& page, POLY_LIST& outline_tree, POLY_LIST& colour_tree, const u8* palette) {
  if (colour_tree.empty() || colour_tree.front()->children.empty() || !as_region(outline_tree.front())) return;
  relink_outline_tree(outline_tree);
  relink_outline_tree(colour_tree);
  dump_trees(outline_tree, "c:\\temp\\po0.out", colour_tree, "c:\\temp\\co1.out");

  // A working copy on the stack for fit_rect to fill; insert_color_regions makes new regions from
  // its children, so those that enter the page are not its own.
  POLY_REGN root;
  region_copy(root, *as_region(outline_tree.front()));
  root.parent = nullptr;
  const CLetterCont* letters = page.isTextualPdf() ? page.GetPdfLetters() : nullptr;
  fit_rect({page, root, palette, letters}, colour_tree.front()->children);
  if (cpparse_drawcolorregions) show_color_rects(page.GetImage(IMAGE_PREPROCESSED), root.children, palette);
  if (cpparse_drawoutlines) show_color_rects(page.GetImage(IMAGE_PAGE_PARSE), root.children, palette);
  insert_color_regions(nullptr, outline_tree, root);
  relink_outline_tree(outline_tree);
  dump_trees(outline_tree, "c:\\temp\\po1.out", colour_tree, "c:\\temp\\co2.out");
}

void combine_parser_outlines(POLY_LIST& outline_tree, std::vector<POLY_REGN*>& nontext_blocks, bool textual_pdf,
                             POLY_LIST& colour_tree) {
  dump_trees(outline_tree, "c:\\temp\\pout.out", colour_tree, "c:\\temp\\cout.out");
  ColourMerge(nontext_blocks, textual_pdf).merge_color_tree(outline_tree, colour_tree);
  poly_delete_children(colour_tree);
  // A copy, because gather_bars removes and adds blocks while the loop runs.
  const std::vector<POLY_REGN*> found = nontext_blocks;
  for (POLY_REGN* region : found)
    if ((region->type == CONT_REGN || region->type == BOX_REGN) && is_rectangle(*region) &&
        poly_color(*region) < POLY_NO_COLOR)
      gather_bars(*region, nontext_blocks);
  dump_trees(outline_tree, "c:\\temp\\pout5.out", colour_tree, "c:\\temp\\cout5.out");
}

}  // namespace zenk
