/*
 * Shows trees of outlines and regions in debug windows, and sets or clears the flags that sort
 * outlines into clumps and parts of lines. The tree functions share walk, which hands a node to a
 * visitor along with the answer its parent gave, and differ in what the visitor does. The marking
 * functions write POLY_CLUMP and POLY_PART_OF_LINE into the nodes themselves, and the display
 * functions turn those flags into colours. region_background_uniform stands apart and counts the
 * pixels of an image under a region.
 */
#include "Orvel/display/views/tree_views.h"

#include <algorithm>
#include <array>
#include <optional>
#include <vector>

#include "Core/debug/outline_views.h"
#include "Core/ocrclass/records/chain_outline.h"
#include "Core/ocrclass/records/clump.h"
#include "Engine/pcon/rectangles/polygon_rectangles.h"
#include "host/image/image_ops.h"
#include "thresholds/layer_thresholds.h"

namespace zenk {

namespace {

// Calls visit(node, is_in_clump) for all nodes, parents first. It answers what holds for those below, or nothing to
// pass over them. Trees are as deep as the page makes them, so nothing here recurses.
template <class NODE, class LIST, class VISIT>
void walk(LIST& tree, bool in_clump, VISIT&& visit) {
  // A list of A, which holds B and C, and then D is visited as A, B, C, D: enter reverses what it
  // has pushed, as the stack gives back its last entry first. Siblings wait here as plain
  // pointers, so a visitor may change flags but must not delete nodes still to come.
  std::vector<std::pair<NODE*, bool>> open;
  const auto enter = [&open](LIST& nodes, bool inherited) {
    const std::size_t from = open.size();
    for (NODE* node : nodes) open.emplace_back(node, inherited);
    std::reverse(open.begin() + static_cast<std::ptrdiff_t>(from), open.end());
  };
  enter(tree, in_clump);
  while (!open.empty()) {
    const auto [node, inherited] = open.back();
    open.pop_back();
    if (const std::optional<bool> below = visit(*node, inherited)) enter(node->children, *below);
  }
}

i32 colour_of_others(const POLY_BASE& node) {
  const POLY_REGN* region = as_region(&node);
  return region && region->type != TEXT_REGN ? 5 : 7;
}

std::unique_ptr<MANWIN> window_over(const PIXELS& image, const char* title) {
  std::unique_ptr<MANWIN> window = MANWIN::create_window(title, {0, 0, image.x_size() + 1, image.y_size() + 1});
  if (window) window->image(0, 0, image);
  return window;
}

}  // namespace

std::unique_ptr<MANWIN> display_outline_window(const PIXELS& image, const DLIST<POLY_BASE>& outlines, i32 colour,
                                               const char* title) {
  std::unique_ptr<MANWIN> window = window_over(image, title);
  if (!window) return nullptr;
  window->text_size(3);
  for (const POLY_BASE* outline : outlines) display_outline(*outline, *window, colour);
  return window;
}

std::unique_ptr<MANWIN> display_clumps(const PIXELS& image, const DLIST<CLUMP>& clumps, const char* title) {
  std::unique_ptr<MANWIN> window = window_over(image, title);
  if (!window) return nullptr;
  constexpr i32 FIRST = 3, COLOURS = 5;
  i32 number = 0;
  // Pens run from 3 to 7 and begin again, so the sixth clump, number 5, gets 3 once more.
  for (const CLUMP* clump : clumps) display_outlines(*clump, *window, FIRST + number++ % COLOURS);
  return window;
}

std::unique_ptr<MANWIN> display_line_objects(const PIXELS& image, std::span<POLY_REGN* const> regions) {
  std::unique_ptr<MANWIN> window = window_over(image, "lines");
  if (!window) return nullptr;
  for (const POLY_REGN* region : regions)
    for (const CLUMP* clump : region->clumps)
      for (const POLY_STEP* outline : clump->outlines)
        display_outline(*outline, *window, poly_test_flag(*outline, POLY_PART_OF_LINE) ? 3 : 7);
  return window;
}

void display_tree_flags(MANWIN& window, const DLIST<POLY_BASE>& tree, bool in_clump) {
  walk<const POLY_BASE>(tree, in_clump, [&](const POLY_BASE& node, bool inherited) -> std::optional<bool> {
    const bool of_line = poly_test_flag(node, POLY_PART_OF_LINE);
    if (node.kind == POLYT_STEP) {
      const bool is_clump = inherited || poly_test_flag(node, POLY_CLUMP);
      // Being a clump passes down from outline to outline, being part of a line does not. A clump
      // gets 6, or 7 if it is also of a line; otherwise a part of a line gets 5 and the rest 3.
      display_outline(node, window, is_clump ? 6 + of_line : of_line ? 5 : 3);
      return is_clump;
    }
    const POLY_REGN* region = as_region(&node);
    // Answering nothing makes walk pass over what lies below these regions, nested text regions
    // included.
    if (!region || (region->type >= 2 && region->type <= 4) || region->type == 12) return std::nullopt;
    if (region->type == TEXT_REGN) display_outline(node, window, 17);
    return inherited;
  });
}

void display_tree_text(MANWIN& window, const DLIST<POLY_BASE>& tree, bool in_clump) {
  walk<const POLY_BASE>(tree, in_clump, [&](const POLY_BASE& node, bool inherited) -> std::optional<bool> {
    const bool is_clump = inherited || poly_test_flag(node, POLY_CLUMP);
    if (node.kind != POLYT_STEP)
      display_outline(node, window, colour_of_others(node));
    else if (is_clump)
      display_outline(node, window, 6);
    return is_clump;
  });
}

void display_tree_parts(MANWIN& window, const DLIST<POLY_BASE>& tree) {
  walk<const POLY_BASE>(tree, false, [&](const POLY_BASE& node, bool) -> std::optional<bool> {
    if (node.kind != POLYT_STEP)
      display_outline(node, window, colour_of_others(node));
    else if (poly_test_flag(node, POLY_PART_OF_LINE))
      display_outline(node, window, 3);
    return false;
  });
}

void tree_mark_part_of_line(DLIST<POLY_BASE>& tree) {
  walk<POLY_BASE>(tree, false, [](POLY_BASE& node, bool) -> std::optional<bool> {
    poly_set_flag(node, POLY_PART_OF_LINE);
    return false;
  });
}

void tree_clear_marks(DLIST<POLY_BASE>& tree) {
  walk<POLY_BASE>(tree, false, [](POLY_BASE& node, bool) -> std::optional<bool> {
    node.flags = static_cast<u16>(node.flags & ~(poly_mask(POLY_PART_OF_LINE) | poly_mask(POLY_CLUMP)));
    return false;
  });
}

void tree_mark_text(DLIST<POLY_BASE>& tree, bool is_text) {
  walk<POLY_BASE>(tree, is_text, [](POLY_BASE& node, bool inherited) -> std::optional<bool> {
    if (node.kind != POLYT_STEP) {
      const POLY_REGN* region = as_region(&node);
      // A region decides for what lies below it, whatever it has inherited itself, until a deeper
      // region decides anew. Nodes that are neither outline nor region count as text. Each outline
      // then gets exactly one of the two flags; is_text serves for outlines with no such node
      // above them.
      return !region || region->type == TEXT_REGN;
    }
    poly_set_flag(node, POLY_CLUMP, inherited);
    poly_set_flag(node, POLY_PART_OF_LINE, !inherited);
    return inherited;
  });
}

void tree_mark_unlined_clumps(DLIST<POLY_BASE>& tree) {
  walk<POLY_BASE>(tree, false, [](POLY_BASE& node, bool) -> std::optional<bool> {
    const bool is_free = node.kind == POLYT_STEP && !poly_test_flag(node, POLY_PART_OF_LINE) &&
                         !poly_test_flag2(node, POLY2_SPLIT_TABLE);
    if (!is_free) return false;
    poly_set_flag(node, POLY_CLUMP);
    // Stops at the outermost free outline, so those inside it are not marked; display_tree_flags
    // still shows them as clump, by inheritance.
    return std::nullopt;
  });
}

void tree_unmark_clumps(DLIST<POLY_BASE>& tree) {
  walk<POLY_BASE>(tree, false, [](POLY_BASE& node, bool) -> std::optional<bool> {
    // Works on the children of the visited node, so nodes at the top of the tree keep their flags.
    // A child is left as it is when it has POLY_CLUMP and not POLY2_SPLIT_TABLE.
    for (POLY_BASE* child : node.children) {
      if (poly_test_flag(*child, POLY_CLUMP) && !poly_test_flag2(*child, POLY2_SPLIT_TABLE)) continue;
      poly_set_flag(*child, POLY_PART_OF_LINE);
      poly_set_flag(*child, POLY_CLUMP, false);
    }
    return false;
  });
}

bool region_background_uniform(const POLY_REGN& region, const PIXELS& image) {
  const CImage* pixels = image.get_cimage();
  if (!pixels || pixels->bpp != 1) return false;
  const std::vector<tagRECT> rectangles = polygon_rectangles(region);
  u64 counts[2] = {};
  for (const tagRECT& rectangle : rectangles) {
    const tagRECT part = intersection(rectangle, pixels->bounds());
    if (part.right <= part.left || part.bottom <= part.top) continue;
    std::array<u32, 256> found{};
    if (ImageHistogram(*pixels, &part, found.data()) != ERR_OK) continue;
    counts[0] += found[0], counts[1] += found[1];
  }
  const u64 all = counts[0] + counts[1];
  // At least nine tenths of the pixels must share one value, reckoned in whole numbers: 950
  // against 50 passes with 9500 >= 9000, 890 against 110 fails with 8900. When no pixels were
  // counted, as for a region off the image, the answer is false.
  const bool is_uniform = all > 0 && 10 * std::max(counts[0], counts[1]) >= 9 * all;
  if (mrc_showsteps)
    if (const auto window = window_over(image, "Binarized Background Image")) {
      window->pen_color(is_uniform ? 3 : 7);
      for (const tagRECT& r : rectangles) window->rectangle({r.left, r.top, r.right, r.bottom});
    }
  return is_uniform;
}

}  // namespace zenk
