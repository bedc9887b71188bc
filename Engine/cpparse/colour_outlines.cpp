/*
 * Turns an indexed image into a tree of one-colour polygons that matter for layout. Contours are
 * traced into flat arrays, sifted by size and coloured there, and what survives is hung below one
 * root polygon. The later steps change that tree in place and talk through flags2:
 * POLY2_COLOURLESS marks stripes to dissolve, POLY2_TURNED_HOLE lets a rectangle take a new colour
 * from its children, and POLY2_RECTANGULAR must be set before the rectangle steps read it. Stripes
 * are told from holes by the sign of the area, so shades are handled before holes are turned.
 */
#include "Engine/cpparse/colour_outlines.h"

#include <algorithm>
#include <cstdlib>
#include <utility>
#include <vector>

#include "Core/ocrclass/outlines/polygon_from_outline.h"
#include "Core/ocrclass/records/chain_outline.h"
#include "Core/ocrclass/records/vector_polygon.h"
#include "Engine/analysis/region_text_file.h"
#include "Engine/cpparse/colour_rectangles.h"
#include "Engine/cpparse/colour_views.h"
#include "Engine/cpparse/palettes/palette_images.h"
#include "host/image/image_ops.h"
#include "thresholds/colour_thresholds.h"

namespace zenk {

namespace {

// --- Which areas are large enough ---

// Sizes that matter for a layout, in pixels of the indexed image.
struct LeastSizes {
  f32 area;
  i32 side;  // of a long thin one

  explicit LeastSizes(const CImage& image)
      : area(static_cast<f32>(static_cast<i32>(0.2 * image.x_res * image.y_res))), side(image.x_res / 2) {}

  static constexpr i32 THIN = 4;
  bool is_large(const Contour& c) const {
    // For a square of 10 by 10 with 40 steps this is 4 * 100 / 40 = 10, its side; a long band gets
    // about twice its width. Thin lines that wind through a large box fail here.
    const f32 thickness = 4 * static_cast<f32>(c.area) / static_cast<f32>(c.steps);
    return static_cast<f32>(c.area) > area && c.box.width() > THIN && c.box.height() > THIN && thickness > 4;
  }
  bool is_long(const Contour& c) const {
    const i32 w = c.box.width(), h = c.box.height();
    return (w >= side && h > THIN) || (h >= side && w > THIN);
  }
};

// The traced areas. What goes takes all that it holds along.
class TracedAreas {
 public:
  explicit TracedAreas(const CImage& indexed) {
    PIXELS pixels;
    pixels.assign(indexed.width, indexed.height, indexed.stride, indexed.bpp, indexed.data, false, indexed.x_res,
                  indexed.y_res);
    traced_ = ImageSegmentColor(pixels, nullptr);
    for (const Contour& c : traced_.contours)
      colours_.push_back(c.hole ? POLY_NO_COLOR : static_cast<i32>(colour_within(pixels, c)));
    gone_.resize(traced_.contours.size());
  }

  template <class KEEP>
  void keep_only(KEEP&& keep) {
    for (std::size_t i = 0; i < gone_.size(); ++i) {
      const Contour& c = traced_.contours[i];
      // gone_ adds up over the calls. The entry of the parent must be settled before those of its
      // children, so this relies on contours that list a parent before what it holds.
      gone_[i] = gone_[i] || (c.parent >= 0 && gone_[c.parent]) || !keep(c);
    }
  }

  // A hole takes the colour that covers most of it; `page` is that of all that lies in no hole.
  void color_holes(i32& page) {
    struct Part {
      i32 hole, colour;
      i64 area;
    };
    std::vector<Part> parts;
    for (std::size_t i = 0; i < gone_.size(); ++i) {
      const Contour& c = traced_.contours[i];
      if (!gone_[i] && !c.hole) parts.push_back({c.parent, colours_[i], c.area});
    }
    // Sorting brings parts of one hole and one colour together, with the page (parent below 0)
    // first. If a hole has parts of 40 and 30 in colour 5 and one of 60 in colour 7, the runs are
    // 70 and 60 and it takes colour 5.
    std::ranges::sort(parts, {}, [](const Part& p) { return std::pair(p.hole, p.colour); });
    i64 most = 0;
    for (std::size_t i = 0; i < parts.size();) {
      const auto [hole, colour, first] = parts[i];
      if (i == 0 || parts[i - 1].hole != hole) most = 0;
      i64 area = 0;
      for (; i < parts.size() && parts[i].hole == hole && parts[i].colour == colour; ++i) area += parts[i].area;
      // On a tie the lower colour index, which came first, stays.
      if (area <= most) continue;
      most = area;
      (hole < 0 ? page : colours_[hole]) = colour;
    }
  }

  // Hangs what is left below `root`, as polygons.
  void hang_below(POLY_VECT& root) const {
    // Indexed by contour and filled in the same order, so a kept child finds the polygon of its
    // parent: keep_only leaves no child whose parent is gone.
    std::vector<POLY_BASE*> nodes(gone_.size());
    for (std::size_t i = 0; i < gone_.size(); ++i) {
      if (gone_[i]) continue;
      const Contour& c = traced_.contours[i];
      POLY_STEP chain;
      outline_from_contour(chain, traced_, c);
      auto* polygon = new POLY_VECT;
      POLY_BASE& around = c.parent < 0 ? root : *nodes[c.parent];
      around.children.append_at_end(polygon);
      polygon->parent = &around;
      region_outline_build(*polygon, chain, 1);
      polygon->flags &= poly_mask(POLY_INVERSE);
      poly_set_color(*polygon, colours_[i]);
      poly_set_flag2(*polygon, POLY2_COLOURLESS, c.hole && colours_[i] == POLY_NO_COLOR);
      nodes[i] = polygon;
    }
  }

 private:
  ContourTree traced_;
  std::vector<i32> colours_;
  std::vector<u8> gone_;
};

// --- The tree ---

// Calls `visit(polygon)` for all nodes, what they hold first. It may take the polygon out of the tree.
template <class VISIT>
void visit_inner_first(POLY_LIST& tree, VISIT&& visit) {
  // The nodes are listed before the first visit, so that `visit` may delete the one it is given.
  // Going backwards puts children before parents, as long as poly_tree_visit comes to the parent
  // first; a visitor must not delete a node that is still to come.
  std::vector<POLY_VECT*> nodes;
  for (POLY_BASE* top : tree)
    poly_tree_visit(*top, [&nodes](POLY_BASE& node) {
      if (POLY_VECT* polygon = as_polygon(&node)) nodes.push_back(polygon);
    });
  for (std::size_t i = nodes.size(); i-- > 0;) visit(*nodes[i]);
}

// Deletes a node and puts its children into its place.
void dissolve(POLY_BASE& node, POLY_LIST& tree) {
  // The children go in front of the node one by one, which keeps their order among the siblings.
  // The node must come from new and is gone afterwards; one without a parent is taken from the top
  // list.
  POLY_LIST& list = node.parent ? node.parent->children : tree;
  while (POLY_BASE* child = node.children.pop_front()) {
    list.insert_before(&node, child);
    child->parent = node.parent;
  }
  list.unlink(&node);
  delete &node;
}

// --- Shades: on drawn pages a gradient is a row of stripes, each a little darker ---

bool is_shade_container(const POLY_VECT& node, const PALETTE& palette) {
  constexpr i32 LEAST_SIDE = 10, LEAST_STRIPES = 10, ALIKE = 500;
  const i32 w = node.box.width(), h = node.box.height();
  if (w <= LEAST_SIDE || h <= LEAST_SIDE) return false;
  const POLY_BASE* previous = nullptr;
  i32 count = 0, alike = 0, even_widths = 0, even_heights = 0;
  for (const POLY_BASE* child : node.children) {
    // Holes are passed over, so a stripe is compared with the last one before it that is no hole.
    if (child->area < 0) continue;
    ++count;
    if (previous) {
      const i32 colour = poly_color(*child), before = poly_color(*previous);
      alike +=
          colour < POLY_NO_COLOR && before < POLY_NO_COLOR && color_distance(palette[colour], palette[before]) < ALIKE;
      even_widths += std::abs(child->box.width() - previous->box.width()) <= w / 10;
      even_heights += std::abs(child->box.height() - previous->box.height()) <= h / 10;
    }
    previous = child;
  }
  // For a node 300 wide with 12 stripes: 12 is above both 10 and 300 / 10 / 3 = 10, at least 5
  // neighbours must be alike in colour, and at least 7 must agree in width or in height.
  const bool is_row = count > LEAST_STRIPES && count > w / 10 / 3 && alike > count / 3 &&
                      std::max(even_widths, even_heights) > count / 2;
  // Without likeness in colour there must be more children, above 30 at this width, and over three
  // quarters must agree in both width and height.
  return is_row || (count > w / 10 && std::min(even_widths, even_heights) > 3 * count / 4);
}

void mark_shade_outlines(POLY_LIST& tree, const PALETTE& palette) {
  visit_inner_first(tree, [&palette](const POLY_VECT& node) {
    if (!is_shade_container(node, palette)) return;
    for (POLY_BASE* child : node.children)
      if (child->area >= 0) poly_set_flag2(*child, POLY2_COLOURLESS);
  });
}

void dissolve_shade_outlines(POLY_LIST& tree) {
  visit_inner_first(tree, [&tree](POLY_VECT& node) {
    if (node.area <= 0 || !poly_test_flag2(node, POLY2_COLOURLESS) || !node.parent) return;
    // Each stripe overwrites the colour of the parent, so the one visited last decides, which is
    // the first sibling when the tree is walked front to back.
    poly_set_color(*node.parent, poly_color(node));
    dissolve(node, tree);
  });
}

// --- Rectangles within rectangles ---

// One that was a hole shows what is in it, but for the rectangles there, which have colours of their own.
void color_rectangles(POLY_LIST& tree) {
  for (POLY_BASE* top : tree)
    poly_tree_visit(*top, [](POLY_BASE& node) {
      // Colours are read from children that are no rectangles and written to rectangles, so the
      // order of the visit makes no difference.
      if (!is_rectangle(node) || !poly_test_flag2(node, POLY2_TURNED_HOLE)) return;
      std::array<i64, POLY_NO_COLOR> areas{};
      for (const POLY_BASE* child : node.children)
        if (const i32 colour = poly_color(*child); colour < POLY_NO_COLOR && !is_rectangle(*child))
          areas[colour] += std::abs(i64{child->area});
      const auto most = std::ranges::max_element(areas);
      if (*most > 0) poly_set_color(node, static_cast<i32>(most - areas.begin()));
    });
}

void absorb_equal_rectangles(POLY_LIST& tree) {
  visit_inner_first(tree, [&tree](POLY_VECT& node) {
    if (node.parent && is_rectangle(node) && is_rectangle(*node.parent) && poly_color(node) == poly_color(*node.parent))
      dissolve(node, tree);
  });
}

// A drawn table's grid: black, and nothing but cells.
void dissolve_black_frames(POLY_LIST& tree) {
  constexpr f32 MOSTLY_CELLS = 0.7f;
  visit_inner_first(tree, [&tree](POLY_VECT& node) {
    // all_of holds for a node without children too, but its cells then add up to 0 and fail the
    // test below.
    if (!is_rectangle(node) || poly_color(node) != 0 ||
        !std::ranges::all_of(node.children, [](const POLY_BASE* child) { return is_rectangle(*child); }))
      return;
    i64 cells = 0;
    for (const POLY_BASE* child : node.children) cells += std::abs(i64{child->area});
    if (static_cast<f32>(cells) > MOSTLY_CELLS * static_cast<f32>(std::abs(node.area))) dissolve(node, tree);
  });
}

// A hole and the area that fills it are one.
void collapse_nested_rectangles(POLY_LIST& tree) {
  constexpr i32 NEAR = 4;  // pixels
  visit_inner_first(tree, [&tree](POLY_VECT& node) {
    if (!is_rectangle(node) || node.children.empty()) return;
    POLY_VECT* largest = nullptr;
    for (POLY_BASE* child : node.children)
      if (!largest || std::abs(child->area) > std::abs(largest->area)) largest = as_polygon(child);
    if (!largest || !is_rectangle(*largest) || i64{std::abs(largest->area)} * 10 < i64{std::abs(node.area)} * 9) return;
    I2BOX near = largest->box;
    near.outset(NEAR);
    const bool fills_it = near.contains(node.box);
    // A child that falls short of a side by more than NEAR still merges if the colours are equal,
    // except into a top node.
    if (!fills_it && !(node.parent && poly_color(*largest) == poly_color(node))) return;
    // The result has the outline and flags2 of the outer node and the colour of the inner one,
    // which is why that is kept aside before the copy. The dissolve then lifts it, with its
    // siblings, into the place of the node.
    const i32 colour = poly_color(*largest);
    vect_copy(*largest, node);
    largest->parent = &node;
    largest->flags2 = node.flags2;
    poly_set_color(*largest, colour);
    dissolve(node, tree);
  });
}

void remove_letter_outlines(TracedAreas& areas, const LeastSizes& least) {
  areas.keep_only([&least](const Contour& c) { return least.is_large(c); });
}

}  // namespace

void reverse_vect_polygon(POLY_VECT& polygon) {
  // `points` holds steps, not positions: the way back takes them in reverse order, each negated.
  // (2,0) (0,2) (-2,0) (0,-2) becomes (0,2) (2,0) (0,-2) (-2,0) from the same start, and the area
  // changes its sign.
  std::vector<I2COORD> vectors(polygon.points.rbegin(), polygon.points.rend());
  for (I2COORD& v : vectors) v = -v;
  vect_set_points(polygon, polygon.start, std::move(vectors));
}

void relink_outline_tree(const POLY_LIST& tree) {
  for (POLY_BASE* top : tree)
    poly_tree_visit(*top, [](POLY_BASE& node) {
      for (POLY_BASE* child : node.children) child->parent = &node;
    });
}

void scale_outline_tree(const POLY_LIST& tree, f32 x_factor, f32 y_factor) {
  const auto scaled = [&](i32 x, i32 y) {
    return I2COORD{clamp_i16(static_cast<i32>(static_cast<f32>(x) * x_factor)),
                   clamp_i16(static_cast<i32>(static_cast<f32>(y) * y_factor))};
  };
  for (POLY_BASE* top : tree)
    poly_tree_visit(*top, [&](POLY_BASE& node) {
      POLY_VECT* polygon = as_polygon(&node);
      if (!polygon) return;
      std::vector<I2COORD> vectors;
      // Positions are scaled and the steps taken from their differences, so rounding does not add
      // up and a closed outline stays closed. Three steps of 1 from x = 0 at factor 1.5 have their
      // points at 0, 1, 3, 4, which gives steps of 1, 2, 1; scaling each step alone would give 1,
      // 1, 1.
      for_each_vector(*polygon,
                      [&](i32 x, i32 y, I2COORD v) { vectors.push_back(scaled(x + v.x, y + v.y) - scaled(x, y)); });
      vect_set_points(*polygon, scaled(polygon->start.x, polygon->start.y), std::move(vectors));
    });
}

void segment_color_outlines(const ColourPage& page, POLY_LIST& tree, CImage* edges) {
  const LeastSizes least(page.indexed);
  TracedAreas areas(page.indexed);
  if (!page.is_palette || page.textual_pdf)
    areas.keep_only([&least](const Contour& c) { return least.is_large(c) || least.is_long(c); });
  i32 page_colour = POLY_NO_COLOR;
  areas.color_holes(page_colour);
  // This waits until the holes have their colours: the long thin areas that the first pass let
  // through still counted there.
  if (!page.textual_pdf) remove_letter_outlines(areas, least);

  auto* root = new POLY_VECT;
  tree.append_at_end(root);
  vect_set_size(*root, page.indexed.width, page.indexed.height);
  poly_set_color(*root, page_colour);
  // Marked like a turned hole, so that color_rectangles may give the whole page a new colour if it
  // is a rectangle.
  poly_set_flag2(*root, POLY2_TURNED_HOLE);
  areas.hang_below(*root);
  const auto show = [&](i32 wanted, const char* title) {
    if (wanted || cpparse_displaysteps) show_color_outlines(title, page, tree);
  };
  show(cpparse_drawrectoutline, "NEW outlines");
  if (page.textual_pdf) {
    mark_shade_outlines(tree, page.palette);
    dissolve_shade_outlines(tree);
  }
  visit_inner_first(tree, [](POLY_VECT& node) {
    if (node.area >= 0) return;
    reverse_vect_polygon(node);
    poly_set_flag2(node, POLY2_TURNED_HOLE);
  });
  find_color_rectangles(tree, edges);
  show(cpparse_drawtrimmedregions, "Colour rectangles");
  color_rectangles(tree);
  // Absorbing compares the colours that color_rectangles has just given, so it cannot come
  // earlier.
  absorb_equal_rectangles(tree);
  if (page.textual_pdf) dissolve_black_frames(tree);
  collapse_nested_rectangles(tree);
  show(cpparse_drawlastoutline, "background_outline_tree_last");
  for (POLY_BASE* top : tree) set_outline_heights(*top);
  if (cpparse_writeoutlinetree) dump_outline_tree("c:\\temp\\coutline.txt", tree);
}

}  // namespace zenk
