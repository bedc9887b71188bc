/*
 * Finds the colour of a drawn page's border, takes out the outlines of that colour that reach the
 * page's edge, and flags outlines that must not pass for rules. The border's histogram gives a
 * colour index, and the removal compares outlines with it, working through a stack of lists and
 * putting the content of removed paper at the end of the same list. The marking functions delete
 * nothing: they set POLY_NOTRULE, on clouds of tiny outlines by their summed area and on rows of
 * parallel bars by their spacing.
 */
#include "Engine/pparse/pdf/page_background.h"

#include <algorithm>
#include <array>
#include <cstdlib>
#include <vector>

#include "Core/ocrclass/outlines/outline_profiles.h"
#include "Core/ocrclass/records/chain_outline.h"
#include "Core/ocrclass/records/region.h"
#include "host/image/image_ops.h"
#include "host/page/page.h"

namespace zenk {
namespace {

constexpr I2COORD RECTANGLE_MARGINS{3, 3};

bool is_rectangle(const POLY_BASE& node) {
  const POLY_STEP* outline = as_outline(&node);
  return outline && outline_is_rectangular(*outline, RECTANGLE_MARGINS);
}

// --- The paper around the content ---

class PAPER_REMOVAL {
 public:
  PAPER_REMOVAL(const PIXELS& image, i32 background)
      : width_(image.x_size()),
        height_(image.y_size()),
        x_res_(image.x_resolution()),
        y_res_(image.y_resolution()),
        background_(background) {}

  // Works from a stack of lists instead of by recursion. The stored pointers stay good because
  // clean() takes only outlines out of a list as paper, while the lists pushed there belong to
  // nodes of other kinds.
  void run(POLY_LIST& tree) {
    open_.push_back({&tree, nullptr});
    while (!open_.empty()) {
      const auto [list, parent] = open_.back();
      open_.pop_back();
      clean(*list, parent);
    }
  }

 private:
  struct LEVEL {
    POLY_LIST* list;
    POLY_BASE* parent;
  };

  void clean(POLY_LIST& list, POLY_BASE* parent) {
    // Lifted nodes are gathered apart and added after the loop, so what comes out of one sheet is
    // not itself tested as paper.
    POLY_LIST lifted;
    for (DLIST_ITERATOR<POLY_BASE> it(list); !it.at_end();) {
      POLY_BASE& node = **it;
      if (node.kind != POLYT_STEP) {
        if (!node.children.empty()) open_.push_back({&node.children, &node});
        ++it;
        continue;
      }
      if (!is_paper(node)) {
        ++it;
        continue;
      }
      if (frames_the_page(node)) break;
      lift_content(node, lifted);
      delete it.remove();
    }
    if (lifted.empty()) return;
    if (parent) {
      poly_add_children(*parent, lifted);
    } else {
      // Their parent was the paper or a hole in it, both deleted by now, so the pointer must be
      // cleared for nodes that come to the top.
      for (POLY_BASE* node : lifted) node->parent = nullptr;
      list.append_list(lifted);
    }
  }

  bool is_paper(const POLY_BASE& node) const {
    const I2BOX& box = node.box;
    const bool touches = box.x0 <= 0 || box.y0 <= 0 || box.x1 == width_ || box.y1 == height_;
    return !poly_test_flag(node, POLY_HOLE) && !poly_test_flag(node, POLY_PART_OF_LINE) &&
           poly_color(node) == background_ && touches;
  }
  // All of the page, with a single frame close to its border: that frame is the page.
  bool frames_the_page(const POLY_BASE& node) const {
    if (i64{node.area} != i64{width_} * height_ || node.children.size() != 1) return false;
    const POLY_BASE& hole = *node.children.front();
    // A twenty-fifth of an inch, 12 pixels at 300 dpi. The horizontal resolution serves for both
    // directions.
    const i32 near = x_res_ / 25;
    const I2BOX& box = hole.box;
    return poly_test_flag(hole, POLY_HOLE) && box.x0 <= near && box.y0 <= near && box.x1 >= width_ - near &&
           box.y1 >= height_ - near && is_rectangle(hole);
  }
  // Empties the node's children into `lifted`, so that the caller can delete the node. A hole is
  // normally dropped and its content lifted, but a rectangular one with at least two children and
  // more than two inches each way, 600 pixels at 300 dpi, becomes an outline of its own and keeps
  // its content together.
  void lift_content(POLY_BASE& node, POLY_LIST& lifted) const {
    while (POLY_BASE* child = node.children.pop_front()) {
      const bool is_hole = poly_test_flag(*child, POLY_HOLE);
      const bool is_panel = is_hole && child->children.size() > 1 && child->box.width() > 2 * x_res_ &&
                            child->box.height() > 2 * y_res_ && is_rectangle(*child);
      if (is_panel) poly_set_flag(*child, POLY_HOLE, false);
      if (!is_hole || is_panel) {
        lifted.append_at_end(child);
        continue;
      }
      lifted.append_list(child->children);
      delete child;
    }
  }

  const i32 width_, height_, x_res_, y_res_, background_;
  std::vector<LEVEL> open_;
};

// --- Stripes ---

template <bool UPRIGHT>
struct ACROSS {
  static i32 begin(const I2BOX& b) { return UPRIGHT ? b.x0 : b.y0; }
  static i32 end(const I2BOX& b) { return UPRIGHT ? b.x1 : b.y1; }
  static i32 shared(const I2BOX& a, const I2BOX& b) { return UPRIGHT ? a.v_overlap(b) : a.h_overlap(b); }
  static bool is_bar(const POLY_BASE& node) {
    constexpr i32 LONG = 100, THIN = 25;
    const i32 length = UPRIGHT ? node.box.height() : node.box.width();
    const i32 thickness = UPRIGHT ? node.box.width() : node.box.height();
    const i64 box_area = i64{node.box.width()} * node.box.height();
    return length > LONG && thickness < THIN && box_area > i64{std::abs(node.area)} * 9 / 10;
  }
};

// Needs at least ten bars in the list, then looks for runs of close neighbours. Five bars 3 thick
// that begin at 0, 10, 20, 30 and 40 span 43, less than 46, and stay unmarked; a sixth at 50 makes
// the span 53, and the six are marked.
template <bool UPRIGHT>
void mark_bars(const POLY_LIST& list) {
  using AXIS = ACROSS<UPRIGHT>;
  constexpr std::size_t FEW = 10, LEAST_IN_RUN = 4, LOOK_BACK = 6;
  constexpr i32 GAP = 10, SHARED = 50, LEAST_EXTENT = 46;
  std::vector<POLY_BASE*> bars;
  for (POLY_BASE* node : list)
    if (AXIS::is_bar(*node)) bars.push_back(node);
  if (bars.size() < FEW) return;
  std::ranges::stable_sort(bars, {}, [](const POLY_BASE* bar) { return AXIS::begin(bar->box); });

  std::size_t marked = 0;
  const auto close_run = [&](std::size_t first, std::size_t end) {
    if (end - first < LEAST_IN_RUN || AXIS::end(bars[end - 1]->box) - AXIS::begin(bars[first]->box) < LEAST_EXTENT)
      return;
    for (std::size_t i = first; i < end; ++i) poly_set_flag(*bars[i], POLY_NOTRULE);
    marked += end - first;
  };
  constexpr std::size_t NONE = ~std::size_t{0};
  std::size_t run = NONE;
  for (std::size_t i = 1; i < bars.size(); ++i) {
    bool goes_on = false;
    // Up to six earlier bars are tried, not just the last. Where two hatched areas lie one above
    // the other, their bars interleave in the sorted order, and a bar's real neighbour may stand
    // some places back.
    for (std::size_t j = i; j-- > 0 && j + LOOK_BACK >= i;)
      goes_on |= AXIS::begin(bars[i]->box) < AXIS::end(bars[j]->box) + GAP &&
                 AXIS::shared(bars[i]->box, bars[j]->box) > SHARED;
    if (goes_on && run == NONE) run = i - 1;
    if (!goes_on && run != NONE) close_run(std::exchange(run, NONE), i);
  }
  // The loop closes a run only at a bar that breaks it, so one that lasts to the final bar is
  // closed here.
  if (run != NONE) close_run(run, bars.size());
  // When most are hatching, the rest count as such too: of 20 bars, 16 marked ones mark the other
  // four, but 15 do not.
  if (marked > 3 * bars.size() / 4)
    for (POLY_BASE* bar : bars) poly_set_flag(*bar, POLY_NOTRULE);
}

}  // namespace

i32 page_background_index(const PIXELS& image) {
  const CImage* pixels = image.get_cimage();
  const i32 width = image.x_size(), height = image.y_size();
  if (!pixels || image.empty()) return POLY_NO_COLOR;
  std::array<u32, 256> counts{};
  // Strips one pixel thick along the four sides. The corner pixels lie in two strips and count
  // twice.
  const tagRECT sides[] = {
      {0, 0, width, 1}, {0, 0, 1, height}, {0, height - 1, width, height}, {width - 1, 0, width, height}};
  for (const tagRECT& side : sides) {
    std::array<u32, 256> found{};
    if (ImageHistogram(*pixels, &side, found.data()) != ERR_OK) return POLY_NO_COLOR;
    for (std::size_t i = 0; i < counts.size(); ++i) counts[i] += found[i];
  }
  if (image.bits_per_pixel() == 1) return counts[1] > counts[0] ? 0 : POLY_NO_COLOR;
  if (image.bits_per_pixel() != 8) return POLY_NO_COLOR;
  constexpr std::ptrdiff_t PALETTE_END = 254;  // the last two entries are no colours of the page
  const auto end = pixels->GetPaletteAddress() ? counts.begin() + PALETTE_END : counts.end();
  // Of equally frequent colours the lowest index wins, as max_element returns the first.
  const auto most = std::max_element(counts.begin(), end);
  return *most > 0 ? static_cast<i32>(most - counts.begin()) : POLY_NO_COLOR;
}

void set_page_colour(POLY_LIST& tree, const PIXELS& image, i32 background) {
  if (background == POLY_NO_COLOR) return;
  const CImage* pixels = image.get_cimage();
  if (CPage* page = pixels ? pixels->GetParentPage() : nullptr) {
    const u32 i = static_cast<u32>(background);
    const u8* palette = pixels->GetPaletteAddress();
    // The first palette byte goes into the lowest eight bits. Without a palette the index is the
    // grey level itself: 200 gives 0xC8C8C8.
    page->SetPageColor(palette ? palette[3 * i] | palette[3 * i + 1] << 8 | palette[3 * i + 2] << 16
                               : i | i << 8 | i << 16);
  }
  for (POLY_BASE* top : tree)
    if (as_region(top) && poly_color(*top) == POLY_NO_COLOR) poly_set_color(*top, background);
  PAPER_REMOVAL(image, background).run(tree);
}

void mark_dense_outlines(POLY_LIST& tree, const PIXELS& image) {
  constexpr i32 SPECK = 25, MANY = 5000;
  const i64 square_inch = i64{image.x_resolution()} * image.y_resolution();
  for (POLY_BASE* top : tree)
    poly_tree_visit(*top, [&](POLY_BASE& node) {
      if (node.kind != POLYT_STEP) return true;
      if (node.children.size() <= MANY || std::abs(node.area) <= square_inch) return false;
      const auto for_each_speck = [&node](auto&& use) {
        poly_tree_visit(node, [&](POLY_BASE& below) {
          if (&below != &node && below.kind == POLYT_STEP && std::abs(below.area) < SPECK) use(below);
        });
      };
      i64 specks = 0;
      for_each_speck([&specks](const POLY_BASE& speck) { specks += std::abs(poly_area_with_children(speck)); });
      // The specks must cover more than a third of the outline. In one of area 120000, 5001 specks
      // of 8 pixels sum to 40008, and three times that is 120024, just enough.
      if (3 * specks <= std::abs(i64{node.area})) return false;
      poly_set_flag(node, POLY_NOTRULE);
      for_each_speck([](POLY_BASE& speck) { poly_set_flag(speck, POLY_NOTRULE); });
      return false;
    });
}

void mark_stripes(POLY_LIST& tree, const PIXELS&) {
  constexpr i32 LARGE = 100;
  std::vector<POLY_LIST*> open{&tree};
  while (!open.empty()) {
    const POLY_LIST& list = *open.back();
    open.pop_back();
    // Bars are compared only within one list. A node of at most 100 each way is not opened, since
    // a bar must be longer than 100 and would not fit in it.
    for (POLY_BASE* node : list)
      if ((node->box.width() > LARGE || node->box.height() > LARGE) && !node->children.empty())
        open.push_back(&node->children);
    mark_bars<false>(list);
    mark_bars<true>(list);
  }
}

}  // namespace zenk
