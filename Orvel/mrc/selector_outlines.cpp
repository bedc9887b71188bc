/*
 * Finds text by outlines in two ways. mrc_selector_outline_analysis traces the image into a tree,
 * marks lines and clumps, has the tree parsed into regions, sorts these into text and others, and
 * at the end marks the outlines that lie in text. collect_letter_objects instead holds a single
 * clump against the boxes of letters that were read, and clears the marks of its whole subtree
 * when none accounts for it.
 */
#include "Orvel/mrc/selector_outlines.h"

#include <algorithm>
#include <cstdlib>
#include <utility>

#include "Core/ocrclass/outlines/image_outlines.h"
#include "Engine/pparse/clumps/clump_finder.h"
#include "Engine/pparse/parse_entry.h"
#include "Engine/pparse/rules/line_removal.h"
#include "Orvel/display/views/tree_views.h"
#include "Orvel/mrc/selector_objects.h"
#include "host/image/debug_window.h"
#include "thresholds/layer_thresholds.h"

namespace zenk {

namespace {

void show(const char* title, const PIXELS& image, const POLY_LIST& tree) {
  if (!mrc_showsteps) return;
  if (const auto window = display_outline_window(image, tree, 0, title)) display_object_list(*window, tree);
}

// Small texts in a picture are part of it: signs, labels, what looks like letters. Larger ones stay, and so does what
// stands in lines.
bool may_join_picture(const POLY_REGN& block, const CImage& image) {
  constexpr f64 TEXT_LIKE = 0.02;  // of its area
  const i32 width = block.box.width(), height = block.box.height();
  // At 300 dots per inch, blocks under 150 pixels both ways may join, and those of 400 or more
  // either way may not. Between them `textline` decides: for an area of 60000 it has to be below
  // 1200.
  if (2 * height < image.y_res && 2 * width < image.x_res) return true;
  const bool is_large = 3 * height >= 4 * image.y_res || 3 * width >= 4 * image.x_res;
  return !is_large && block.textline < TEXT_LIKE * std::abs(static_cast<f64>(block.area));
}

void take_type_of_picture(POLY_REGN& block) {
  // The nearest picture, graphic or noise region around the block wins, and regions of other types
  // are passed over. Without one the block keeps its type.
  for (const POLY_BASE* node = block.parent; node; node = node->parent)
    if (const POLY_REGN* around = as_region(node))
      if (around->type == GRAPHIC_REGN || around->type == PICTURE_REGN || around->type == NOISE_REGN) {
        block.type = around->type;
        return;
      }
}

}  // namespace

RECERR mrc_selector_outline_analysis(const CImage& image, const CImage& eroded, const CImage& dilated,
                                     SELECTOR_BLOCKS& found) {
  constexpr u32 FLAGS = DECOMP_VERTICAL | DECOMP_TREE_READY;
  constexpr i32 COARSE = 220;  // dots per inch
  CImage traced = image;
  const PIXELS bitmap(traced);
  POLY_LIST& tree = found.outlineTree;
  POLY_REGN& root = region_from_box(image.width, image.height, tree);
  load_outlines_into_tree(bitmap, tree, false);
  // The order counts: examine_objects passes over outlines by their height and line mark, and
  // tests the clumps found before it, so all three have to be there first.
  set_outline_heights(root);
  analyse_lines(bitmap, root.children, 0);
  find_clumps_in_outline_tree(tree, bitmap, FLAGS);
  show("clumps after find_clumps_in_outline_tree", bitmap, tree);
  examine_objects(tree, eroded, dilated, image.x_res);
  show("clumps after examine_objects", bitmap, tree);
  clear_outline_marks(tree);

  ParseJob parse{.image = bitmap, .tree = tree, .flags = FLAGS};
  parse.tree_ready = true;
  // If the parse fails, the tree is already filled, but neither list of blocks has gained
  // anything.
  if (const RECERR code = text_decomp_image(parse)) return code;
  // Types have to be settled before the outlines are marked below, which goes by them: a label
  // that has become part of its picture no longer makes its outlines clumps.
  for (POLY_REGN* block : parse.text_regions) {
    if (may_join_picture(*block, image)) take_type_of_picture(*block);
    (block->type == TEXT_REGN ? found.textBlocks : found.nonTextBlocks).push_back(block);
  }
  found.nonTextBlocks.insert(found.nonTextBlocks.end(), parse.nontext_regions.begin(), parse.nontext_regions.end());
  mrc_mark_selector_outlines(tree, image.x_res < COARSE ? 1 : 2);
  show("Text", bitmap, tree);
  return ERR_OK;
}

void mrc_mark_selector_outlines(const POLY_LIST& tree, i32 least_area) {
  std::vector<std::pair<const POLY_LIST*, bool>> open{{&tree, false}};  // and whether they lie in text
  while (!open.empty()) {
    const auto [nodes, in_text] = open.back();
    open.pop_back();
    for (POLY_BASE* node : *nodes) {
      const POLY_REGN* const region = as_region(node);
      // Compared without the sign: with a least area of 2, outlines of -2 and 2 are specks, and
      // one of 3 is not.
      const bool is_outline = node->kind == POLYT_STEP, is_speck = is_outline && std::abs(node->area) <= least_area;
      if (is_outline) poly_set_flag(*node, POLY_CLUMP, in_text && !is_speck);
      // Once in text, all that is reached below counts as text, even under a region of another
      // type. Specks end the descent.
      if (!is_speck) open.emplace_back(&node->children, in_text || (region && region->type == TEXT_REGN));
    }
  }
}

// --- Letters ---

namespace {

constexpr i32 TOLERANCE = 2;  // pixels

tagRECT grown(const tagRECT& r) {
  return {r.left - TOLERANCE, r.top - TOLERANCE, r.right + TOLERANCE, r.bottom + TOLERANCE};
}
// Shared edges count as inside, so a box holds its equal.
bool holds(const tagRECT& outer, const tagRECT& inner) { return intersection(outer, inner) == inner; }
bool overlap(const tagRECT& a, const tagRECT& b) { return !intersection(a, b).is_empty(); }
f64 area_of(const tagRECT& r) { return static_cast<f64>(r.width()) * r.height(); }

// Whether letters fill so much of the box that it can hold nothing else: joined ones, or a word.
bool is_full_of_letters(const tagRECT& box, std::span<const tagRECT> letters) {
  f64 covered = 0;
  for (const tagRECT& letter : letters) {
    if (!overlap(letter, box)) break;
    covered += area_of(letter);
  }
  // The rate is a percentage: at 50, letters need more than 500 of a box's 1000 pixels. Where
  // letters overlap each other, the shared part counts twice.
  return 100 * covered > area_of(box) * outline_letter_area_rate;
}

// Letters that overlap in a row, as one box.
tagRECT joined(std::span<const tagRECT> letters) {
  // Needs at least one letter, which the caller's span has, as it begins with the current one.
  // Each next letter is held against this first one, not against the box so far.
  tagRECT all = letters.front();
  for (const tagRECT& next : letters.subspan(1)) {
    if (!overlap(next, letters.front())) break;
    all = united(all, next);
  }
  return all;
}

}  // namespace

bool collect_letter_objects(POLY_BASE& clump, const BOX_GRID<const KNOWN_LETTER_BOX>& grid, i32 resolution) {
  std::vector<tagRECT> letters;
  for (const KNOWN_LETTER_BOX* letter : grid.overlapping(clump.box)) letters.push_back(to_rect(grid_box(*letter)));
  const tagRECT own = to_rect(clump.box);
  tagRECT box = own;
  // The first letter that explains the clump ends the search and leaves its marks alone: it holds
  // the clump, or lies in it while the clump is low or full of letters, or its row holds the
  // clump. With no letter near, the loop is skipped and the marks go.
  for (std::size_t i = 0; i < letters.size(); ++i) {
    const std::span rest = std::span(letters).subspan(i);
    if (holds(grown(letters[i]), box)) return false;
    box = grown(box);
    // Low means under twice the letter's height or under half an inch, which is 150 pixels at 300
    // dots per inch.
    const bool is_low = box.height() < 2 * letters[i].height() || 2 * box.height() < resolution;
    if (holds(box, letters[i]) && (is_low || is_full_of_letters(box, rest))) return false;
    if (overlap(box, letters[i]) && holds(grown(joined(rest)), own)) return false;
  }
  poly_tree_visit(clump, [](POLY_BASE& node) {
    poly_set_flag(node, POLY_CLUMP, false);
    poly_set_flag(node, POLY_PART_OF_LINE, false);
  });
  return true;
}

}  // namespace zenk
