/*
 * Turns nearly rectangular areas into upright boxes and hangs them in a tree where a box holds
 * those that lie in it. fit_rect walks the areas and takes a candidate's sides from the long steps
 * of its outline. On a drawn page the letters then correct the sides; otherwise the page's rules
 * and the ink around the box decide whether it counts. insert_fitted_rect looks for the deepest
 * node that takes the box and on the way trims boxes that overlap, those in the tree as well as
 * the new one, so the result depends on the order in which areas arrive.
 */
#include "Engine/cpparse/rectangle_fit.h"

#include <algorithm>
#include <array>
#include <cstdlib>
#include <memory>
#include <vector>

#include "Core/debug/outline_views.h"
#include "Core/ocrclass/records/region.h"
#include "Engine/cpparse/edge_fit.h"
#include "host/image/debug_window.h"
#include "host/image/image_ops.h"
#include "host/page/page.h"
#include "thresholds/colour_thresholds.h"

namespace zenk {

namespace {

// --- What is no area ---

// A frame whose four sides are rules of the page.
bool rect_is_line_frame(const CPage& page, const I2BOX& box) {
  // A little over 31 pixels: 30 across and 9 down give 981 and are near, 30 and 10 give 1000 and
  // are not.
  constexpr i32 NEAR = 1000;  // squared
  const auto are_near = [](i32 x, i32 y, I2COORD corner) {
    const i64 dx = x - corner.x, dy = y - corner.y;
    return dx * dx + dy * dy < NEAR;
  };
  // Neighbours in this order, and the last with the first, are the two ends of one side. A rule
  // may be stored from either end, hence the two ways of matching below.
  const I2COORD corners[] = {box.top_left(), box.bottom_left(), box.bottom_right(), box.top_right()};
  for (int side = 0; side < 4; ++side) {
    const I2COORD from = corners[side], to = corners[(side + 1) % 4];
    bool is_rule = false;
    for (int i = 0; i < page.LineCount() && !is_rule; ++i) {
      const RLINE& line = page.Line(i);
      is_rule = (are_near(line.x1, line.y1, from) && are_near(line.x2, line.y2, to)) ||
                (are_near(line.x1, line.y1, to) && are_near(line.x2, line.y2, from));
    }
    if (!is_rule) return false;
  }
  return true;
}

// False for paper in the middle of ink.
bool rect_ring_test(const CPage& page, const I2BOX& box) {
  constexpr i32 RING = 12;  // pixels
  constexpr u32 DARK = 10;  // ink to paper
  const CImage* image = page.GetImage(IMAGE_PAGE_PARSE);
  const tagRECT outer{box.x0 - RING, box.y0 - RING, box.x1 + RING, box.y1 + RING};
  // Without an image, or with a ring that is not valid on it, the surroundings cannot be judged
  // and the box passes. A histogram that fails counts the same way.
  if (!image || !image->RectValidate(outer)) return true;
  const tagRECT strips[] = {{outer.left, outer.top, outer.right, box.y0},
                            {outer.left, box.y1, outer.right, outer.bottom},
                            {outer.left, outer.top, box.x0, outer.bottom},
                            {box.x1, outer.top, outer.right, outer.bottom}};
  // counts[0] is paper, counts[1] ink. With 100 pixels of paper a strip is dark from 1000 of ink
  // on; at 999 it is not, and one such strip ends the test with true. The inside matters only when
  // the four strips are dark, and then ink must outweigh paper there.
  u32 counts[2];
  for (const tagRECT& strip : strips)
    if (ImageHistogram(*image, &strip, counts) != ERR_OK || counts[1] < DARK * counts[0]) return true;
  const tagRECT inside = to_rect(box);
  return ImageHistogram(*image, &inside, counts) != ERR_OK || counts[0] < counts[1];
}

// --- Rectangles that overlap ---

i64 area_of(const I2BOX& box) { return i64{box.width()} * box.height(); }

// For boxes that lie apart the edges come out crossed, so ask is_empty() before using the result.
I2BOX common_part(const I2BOX& a, const I2BOX& b) {
  return {std::max(a.x0, b.x0), std::max(a.y0, b.y0), std::min(a.x1, b.x1), std::min(a.y1, b.y1)};
}

struct Overlap {
  I2BOX common;
  f64 of_smaller = 0;  // share of the smaller one that is common
  f64 likeness = 0;    // 1 for equal boxes
  bool lies_inside = false;

  Overlap(const I2BOX& a, const I2BOX& b) : common(common_part(a, b)) {
    // The shares stay 0 and lies_inside false, and nothing is divided by an empty area.
    if (common.is_empty()) return;
    const f64 smaller = static_cast<f64>(std::min(area_of(a), area_of(b))), shared = static_cast<f64>(area_of(common));
    const f64 larger = static_cast<f64>(std::max(area_of(a), area_of(b)));
    of_smaller = shared / smaller;
    likeness = 2 * shared / (smaller + larger);
    // A box of at most 15% of the other's area needs only half of itself inside, a larger one nine
    // tenths. Areas of 1000 and 10000 with 500 in common give of_smaller 0.5 and likeness 0.09,
    // and the small one lies inside.
    lies_inside = (smaller / larger <= 0.15 && of_smaller >= 0.5) || of_smaller >= 0.9;
  }
};
constexpr f64 SAME = 0.9;

// Moves the edges of both to the middle of a narrow overlap.
void share_out(POLY_REGN& a, POLY_REGN& b, const I2BOX& common) {
  I2BOX box_a = a.box, box_b = b.box;
  // An overlap wider than high belongs to boxes one above the other. If it runs from y 100 to 110,
  // the upper box now ends at 105 and the lower one begins at 106.
  if (common.height() < common.width()) {
    I2BOX &upper = box_a.y0 < box_b.y0 ? box_a : box_b, &lower = &upper == &box_a ? box_b : box_a;
    upper.y1 = static_cast<i16>((common.y0 + common.y1) / 2);
    lower.y0 = static_cast<i16>(upper.y1 + 1);
  } else {
    I2BOX &left = box_a.x0 < box_b.x0 ? box_a : box_b, &right = &left == &box_a ? box_b : box_a;
    left.x1 = static_cast<i16>((common.x0 + common.x1) / 2);
    right.x0 = static_cast<i16>(left.x1 + 1);
  }
  vect_set_box(a, box_a);
  vect_set_box(b, box_b);
}

// True when the rectangle lies in the node now, since it nearly did.
bool clip_or_split_rect(POLY_REGN& node, POLY_REGN& rect) {
  // Both limits must hold. Areas of 10000 and 30000 with 1000 in common reach 0.1 and 0.05 and are
  // parted; two equal areas may share only a 20th, since the two measures are then the same.
  constexpr f64 NARROW = 0.11, NARROW_OF_BOTH = 0.05;
  const Overlap overlap(node.box, rect.box);
  if (overlap.common.is_empty()) return false;
  if (overlap.lies_inside && area_of(node.box) > area_of(rect.box) && overlap.likeness < SAME) {
    vect_set_box(rect, overlap.common);
    return true;
  }
  if (overlap.of_smaller <= NARROW && overlap.likeness <= NARROW_OF_BOTH) share_out(node, rect, overlap.common);
  return false;
}

// The same beside what the node holds already. False when the two are one.
bool resolve_rect_overlap(POLY_REGN& node, POLY_REGN& rect, bool may_split) {
  const Overlap overlap(node.box, rect.box);
  if (overlap.common.is_empty()) return false;
  if (overlap.of_smaller >= 0.999) return true;
  if (overlap.lies_inside) {
    if (overlap.likeness >= SAME) return false;
    // The smaller one is cut down to the common part, and that may be the node already in the
    // tree.
    vect_set_box(area_of(node.box) > area_of(rect.box) ? rect : node, overlap.common);
  } else if (may_split) {
    share_out(node, rect, overlap.common);
  }
  return true;
}

// --- The tree of rectangles ---

enum class Placing { elsewhere, done, refused };

bool cuts(const I2BOX& node, const I2BOX& rect) { return node.overlaps(rect) && !node.contains(rect); }

// `elsewhere` leaves the rectangle to the next node; `done` and `refused` end the search at every
// level. The box may have been trimmed even when the answer is `elsewhere`, and nodes tried later
// see the trimmed one.
Placing insert_fitted_rect(POLY_REGN& node, std::unique_ptr<POLY_REGN>& rect, const CLetterCont* letters) {
  if (!node.box.contains(rect->box)) {
    if (rect->box.contains(node.box) || !node.box.overlaps(rect->box)) return Placing::elsewhere;
    if (!clip_or_split_rect(node, *rect)) return Placing::elsewhere;
  }
  // Children are asked before the node itself takes the rectangle, so that it ends up as deep as
  // possible.
  for (POLY_BASE* child : node.children)
    if (const Placing placing = insert_fitted_rect(*as_region(child), rect, letters); placing != Placing::elsewhere)
      return placing;

  if (node.children.empty() && node.box.overlaps(rect->box) &&
      (!resolve_rect_overlap(node, *rect, false) || cuts(node.box, rect->box)))
    return Placing::refused;
  for (POLY_BASE* child : node.children) {
    if (rect->box.contains(child->box)) break;
    // Trimming may not be enough: a box that still crosses the child's edge would be neither
    // inside nor beside it, and is refused.
    if (cuts(child->box, rect->box) &&
        (!resolve_rect_overlap(*as_region(child), *rect, true) || cuts(child->box, rect->box)))
      return Placing::refused;
  }
  if (letters) {
    // Comes after the trimming, which moves edges without regard to letters.
    std::optional<I2BOX> clear = rect_clear_pdf_letters(rect->box, *letters);
    if (!clear) return Placing::refused;
    vect_set_box(*rect, *clear);
  }
  // Children that the new box holds move below it, so that the tree still shows what lies in what.
  // The iterator is stepped on only where nothing was taken out.
  for (DLIST_ITERATOR<POLY_BASE> it(node.children); !it.at_end();) {
    if (rect->box.contains((*it)->box))
      poly_add_child(*rect, it.remove());
    else
      ++it;
  }
  // From here on `rect` is null and the region belongs to the tree; the caller goes on with the
  // plain pointer it took before.
  poly_add_child(node, rect.release());
  return Placing::done;
}

// --- Sides ---

enum RectSide { LEFT, TOP, RIGHT, BOTTOM };

// The corners of a polygon as the vertices that lie farthest out on the diagonals; then a vertex's side is known by the
// last corner before it.
class SideWalk {
 public:
  explicit SideWalk(const POLY_VECT& polygon) : polygon_(polygon) {
    struct Best {
      i32 reach = -1 << 20, index = 0;
    };
    std::array<Best, 4> best;
    i32 index = 0;
    for_each_vector(polygon, [&](i32 x, i32 y, I2COORD) {
      // In the order in which the sides begin there: left at the top left corner, bottom at the bottom left one.
      const i32 reaches[] = {-x - y, x - y, x + y, y - x};
      for (int side = 0; side < 4; ++side)
        if (reaches[side] > best[side].reach) best[side] = {reaches[side], index};
      ++index;
    });
    for (int side = 0; side < 4; ++side) begins_[side] = best[side].index;
  }

  // Calls visit(side, x, y, vector) for each vertex.
  template <class VISIT>
  void for_each(VISIT&& visit) const {
    // Vertices before the first corner belong to the side begun last, since the outline is closed.
    // If LEFT, BOTTOM, RIGHT and TOP begin at 2, 4, 7 and 9, vertices 0 and 1 are on TOP.
    int side = static_cast<int>(std::ranges::max_element(begins_) - begins_.begin());
    i32 index = 0;
    for_each_vector(polygon_, [&](i32 x, i32 y, I2COORD v) {
      // When one vertex is the corner of two sides, the later one in this list wins.
      for (const int begun : {BOTTOM, LEFT, TOP, RIGHT})
        if (begins_[begun] == index) side = begun;
      ++index;
      visit(static_cast<RectSide>(side), x, y, v);
    });
  }

 private:
  const POLY_VECT& polygon_;
  std::array<i32, 4> begins_{};
};

}  // namespace

I2BOX fit_rect_sides(const POLY_VECT& polygon) {
  static constexpr i32 LONG = 16, LEAST_WEIGHT = 8;  // pixels
  constexpr f32 TOLERANCE = 0.035f;
  I2BOX box = polygon.box;
  if (polygon.area < 0 || polygon.count == 0) return box;
  const SideWalk walk(polygon);
  // Each side is the mean of the long steps along it, and then of those that lie close to that.
  for (const bool is_second : {false, true}) {
    const auto tolerance = [](i32 size) {
      // 3.5% of the size, but at least 16 pixels: 35 for a width of 1000, 16 for one of 300.
      return std::max(LONG, static_cast<i32>(static_cast<f32>(size) * TOLERANCE));
    };
    const i32 near_x = tolerance(box.width()), near_y = tolerance(box.height());
    struct Side {
      i64 sum = 0, weight = 0;
    };
    std::array<Side, 4> sides;
    // In the second round these are the means of the first. Upright steps of 100 at x 50 and of 20
    // at x 80 give 55; then the one at 80 is 25 away and drops out, and the side settles at 50.
    const std::array<i32, 4> places{box.x0, box.y0, box.x1, box.y1};
    walk.for_each([&](RectSide side, i32 x, i32 y, I2COORD v) {
      const bool is_upright = side == LEFT || side == RIGHT, is_forward = side == LEFT || side == BOTTOM;
      // Positive for a step in the direction in which its side is walked: down on the left, to the
      // right at the bottom, up on the right, to the left at the top. Steps backwards come out
      // negative and are dropped as too short.
      const i32 run = (is_upright ? v.y : v.x) * (is_forward ? 1 : -1);
      const i32 place = is_upright ? x + v.x / 2 : y + v.y / 2;
      if (run <= LONG || (is_second && std::abs(place - places[side]) >= (is_upright ? near_x : near_y))) return;
      sides[side].sum += i64{place} * run, sides[side].weight += run;
    });
    // A side without one long step cannot be fitted, and the polygon's own box is returned. In the
    // second round such a side just keeps its first mean.
    if (!is_second && std::ranges::any_of(sides, [](const Side& s) { return s.weight <= 1; })) return box;
    i16* const edges[] = {&box.x0, &box.y0, &box.x1, &box.y1};
    for (int side = 0; side < 4; ++side)
      if (const auto [sum, weight] = sides[side]; weight > LEAST_WEIGHT)
        *edges[side] = clamp_i16(static_cast<i32>((weight / 2 + sum) / weight));
  }
  return box;
}

namespace {

enum { RED = 3, GREEN = 6, BLUE = 7 };

// Null when the threshold is off, so callers test the window before they draw.
std::unique_ptr<MANWIN> open_window(const RectangleFit& fit, const CImage& page_image) {
  if (!cpparse_display_fitrect2) return nullptr;
  auto window =
      MANWIN::create_window(fit.letters ? "fit_rect2" : "fit_rect", {0, 0, page_image.width, page_image.height});
  const CImage* colours = fit.letters ? fit.page.GetImage(IMAGE_PREPROCESSED) : nullptr;
  if (window) window->image(0, 0, colours ? *colours : page_image);
  return window;
}

void show_moved_sides(MANWIN& window, const I2BOX& before, const I2BOX& after) {
  window.pen_color(RED);
  window.rectangle(before);
  window.pen_color(GREEN);
  window.rectangle(after);
}

}  // namespace

void fit_rect(const RectangleFit& fit, const POLY_LIST& areas) {
  const CImage* page_image = fit.page.GetImage(IMAGE_PAGE_PARSE);
  if (!page_image) return;
  const std::unique_ptr<MANWIN> window = open_window(fit, *page_image);
  const auto fit_area = [&](POLY_BASE& node) {
    POLY_VECT* area = as_polygon(&node);
    // More than an eighth of the resolution each way: at 300 a box must be wider and higher than
    // 37 pixels.
    const bool is_candidate = area && poly_test_flag2(node, POLY2_RECTANGULAR) &&
                              node.box.width() > page_image->x_res / 8 && node.box.height() > page_image->y_res / 8;
    if (!is_candidate) return;
    const I2BOX sides = fit_rect_sides(*area);
    I2BOX box = sides;
    if (fit.letters) {
      const i32 colour = poly_color(node);
      if (fit.palette && colour < POLY_NO_COLOR)
        box = fit_rect2(fit.page, box,
                        {fit.palette[3 * colour], fit.palette[3 * colour + 1], fit.palette[3 * colour + 2]});
      if (window) show_moved_sides(*window, sides, box);
      // On a drawn page the area itself takes the fitted box too, even if no region comes of it
      // afterwards.
      vect_set_box(*area, box);
    } else {
      if (window) display_outline(node, *window, BLUE);
      if (rect_is_line_frame(fit.page, box) || !rect_ring_test(fit.page, box)) return;
    }
    if (Overlap(fit.root.box, box).likeness >= SAME) return;  // the paper
    auto rect = std::make_unique<POLY_REGN>();
    vect_set_box(*rect, box);
    poly_set_color(*rect, poly_color(node));
    rect->flags2 = node.flags2;
    // insert_fitted_rect empties `rect` when it succeeds; this pointer is valid only after `done`,
    // since otherwise the region goes with `rect`.
    POLY_REGN* const placed = rect.get();
    const Placing placing = insert_fitted_rect(fit.root, rect, fit.letters);
    if (placing == Placing::done) placed->colour_region = area;
    // After `elsewhere` the mark stays, though no region was made.
    if (placing == Placing::refused) poly_set_flag2(node, POLY2_RECTANGULAR, false);
  };
  for (POLY_BASE* area : areas) poly_tree_visit(*area, fit_area);
}

}  // namespace zenk
