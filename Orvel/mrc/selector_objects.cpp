/*
 * Sorts the outlines of a traced page by marks: large solid ones stop being clumps, thin winding
 * ones become lines, and clumps can be held against the letters that were read.
 * selector_morphology_analysis makes a worn and a spread image at a quarter of the size and hands
 * them to a callback, and examine_objects looks up large clumps in them. The results are flags on
 * the tree's nodes, so what a walk finds depends on the marks that earlier steps have set. Helpers
 * mark whole trees, find the zone of a box and draw trees for debugging.
 */
#include "Orvel/mrc/selector_objects.h"

#include <array>
#include <unordered_map>
#include <utility>
#include <vector>

#include "Core/debug/outline_views.h"
#include "Core/ocrclass/records/chain_outline.h"
#include "Core/ocrclass/records/region.h"
#include "Engine/pparse/clumps/shape_measures.h"
#include "host/base/threads.h"
#include "host/image/debug_window.h"
#include "host/image/image_ops.h"
#include "thresholds/job_thresholds.h"
#include "thresholds/layer_thresholds.h"

namespace zenk {

namespace {

constexpr i32 REDUCTION = 4;  // of the eroded and the dilated image

template <class VISIT>
void for_each_node(const POLY_LIST& tree, VISIT&& visit) {
  for (POLY_BASE* top : tree) poly_tree_visit(*top, visit);
}

bool is_line_piece(const POLY_BASE& node) { return node.kind == POLYT_STEP && poly_test_flag(node, POLY_PART_OF_LINE); }

// --- Images ---

enum STRETCH { KEEP_INK = 1, LOSE_INK = 2 };

RECERR reduce(const CImage& image, STRETCH how, CImage& reduced) {
  // A side below four pixels would divide to 0, so it is kept at 1: 1003 x 3 becomes 250 x 1.
  const tagSIZE size{std::max(image.width / REDUCTION, 1), std::max(image.height / REDUCTION, 1)};
  return image.GetImageArea(reduced, nullptr, &size, how) ? ERR_OK : GetImgErrorCode();
}

RECERR repeat_three_times(RECERR (*step)(CImage&), CImage& image) {
  for (int i = 0; i < 3; ++i)
    if (const RECERR code = step(image)) return code;
  return ERR_OK;
}

// One pixel of the reduced image stands for four of the page, so three steps reach about twelve
// pixels into the ink from each side, and only broad areas are left.
RECERR make_eroded(const CImage& image, CImage& eroded) {
  if (const RECERR code = reduce(image, LOSE_INK, eroded)) return code;
  if (imf_MRC_savelayers) eroded.Save("c:\\temp\\selector.tif");
  return repeat_three_times(ImgErosion8, eroded);
}

// Inverted at the end, so that the paper left over becomes the set pixels: has_solid_core can then
// count value 1 here just as in the eroded image.
RECERR make_dilated(const CImage& image, CImage& dilated) {
  if (const RECERR code = reduce(image, KEEP_INK, dilated)) return code;
  if (const RECERR code = repeat_three_times(ImgDilatation8, dilated)) return code;
  return ImageInvert(dilated);
}

}  // namespace

// The callback gets references to local images, so it must copy what it wants to keep. When a step
// fails it is not called, and the error code comes back.
RECERR selector_morphology_analysis(const CImage& image, const SELECTOR_ANALYSIS& analyse) {
  if (std::max(image.width, image.height) > MAX_IMAGE_SIDE) return ERR_IMAGE_SIZE;
  CImage closed = image;
  if (mrc_erozdilwithoutnoise) {
    // Spreading before wearing closes small gaps in the ink; the other way round would wipe out
    // thin strokes. Only the two derived images show this, as the callback gets the image as it
    // came.
    if (const RECERR code = ImgDilatation8(closed)) return code;
    if (const RECERR code = ImgErosion8(closed)) return code;
  }
  CImage eroded, dilated;
  // Both jobs only read `closed`, and each fills an image of its own.
  const RECERR code = ImgStartFunctionsParallel(
      {[&] { return make_eroded(closed, eroded); }, [&] { return make_dilated(closed, dilated); }});
  if (code == ERR_OK) analyse(image, eroded, dilated);
  return code;
}

// --- Objects ---

namespace {

constexpr i32 LARGE_HOLE = 25;  // smaller ones do not count, square pixels

// A picture or a dark ground: some of it is left when strokes are worn away.
bool has_solid_core(const POLY_BASE& clump, const CImage& eroded, const CImage& dilated) {
  constexpr i32 LEAST_SIDE = 25, LEAST_LENGTH = 61;
  constexpr u32 CORE = 2;  // pixels
  const i32 shorter = std::min(clump.box.width(), clump.box.height());
  const i32 longer = std::max(clump.box.width(), clump.box.height());
  if (shorter < LEAST_SIDE || longer < LEAST_LENGTH) return false;
  // The box in the scale of the reduced images, rounded down: 103 to 130 becomes 25 to 32.
  const tagRECT area{clump.box.x0 / REDUCTION, clump.box.y0 / REDUCTION, clump.box.x1 / REDUCTION,
                     clump.box.y1 / REDUCTION};
  u32 counts[2];
  // A positive area is looked up in the worn ink, any other in the paper left over. If the
  // histogram fails, `counts` is not read and the clump keeps its mark.
  return ImageHistogram(clump.area > 0 ? eroded : dilated, &area, counts) == ERR_OK && counts[1] >= CORE;
}

bool winds_like_line(const POLY_BASE& outline, i32 resolution) {
  constexpr i32 MOST_LEVELS = 4;
  constexpr f64 THICK = 8;
  if (poly_test_flag(outline, POLY_PART_OF_LINE) || poly_test_flag(outline, POLY_INVERSE) ||
      outline.height >= MOST_LEVELS || clump_stroke_width(outline) >= THICK)
    return false;
  const f64 compactness = clump_compactness_at(outline, LARGE_HOLE);
  // At 300 dots per inch a square inch is 90000 pixels, so a box of 600 x 600 has four of them:
  // under the limit of six but not that of three, it can pass by the first test alone.
  const i64 area = i64{outline.box.width()} * outline.box.height(), square_inch = i64{resolution} * resolution;
  return (compactness > mrc_signaturelininess / 2 && area < 6 * square_inch) ||
         (compactness > mrc_signaturelininess / 4 && area < 3 * square_inch);
}

bool is_thin_and_simple(const POLY_STEP& outline, std::vector<u16>& buffer) {
  constexpr i32 MOST = 25;  // pixels from the edge, and holes
  return outline.children.size() < MOST && outline_max_inner_distance(outline, buffer) < MOST;
}

// Lines and what lies in their holes are lines, the holes themselves nothing.
void mrc_mark_line_levels(POLY_BASE& line) {
  // Ink and holes take turns, so each round goes two levels down: of a ring with a dot inside,
  // ring and dot become lines, and the hole between them loses both marks.
  std::vector<POLY_BASE*> lines{&line};
  while (!lines.empty()) {
    POLY_BASE& node = *lines.back();
    lines.pop_back();
    poly_set_flag(node, POLY_PART_OF_LINE);
    poly_set_flag(node, POLY_CLUMP, false);
    for (POLY_BASE* hole : node.children) {
      poly_set_flag(*hole, POLY_PART_OF_LINE, false);
      poly_set_flag(*hole, POLY_CLUMP, false);
      lines.insert(lines.end(), hole->children.begin(), hole->children.end());
    }
  }
}

// Outlines by their parents: many may share one, which is measured once.
class DrawingsAround {
 public:
  bool is_drawing(const POLY_BASE* parent) {
    constexpr f64 LEAST_COMPACTNESS = -4;
    // The line mark is read anew each time and only the measure is kept, since marks can change
    // while the tree is walked.
    if (!parent || parent->kind != POLYT_STEP || is_line_piece(*parent)) return false;
    const auto [known, is_new] = known_.try_emplace(parent);
    if (is_new) known->second = clump_compactness_at(*parent, LARGE_HOLE) >= LEAST_COMPACTNESS;
    return known->second;
  }

 private:
  std::unordered_map<const POLY_BASE*, bool> known_;
};

}  // namespace

// True from the visitor leads on to a node's children, false skips them.
void examine_objects(const POLY_LIST& tree, const CImage& eroded, const CImage& dilated, i32 resolution) {
  DrawingsAround drawings;
  std::vector<u16> buffer;
  for_each_node(tree, [&](POLY_BASE& node) {
    const POLY_STEP* outline = as_outline(&node);
    if (!outline) return true;
    // A clump ends the descent whether it keeps its mark or not, so no lines are looked for inside
    // it.
    if (poly_test_flag(node, POLY_CLUMP)) {
      if (has_solid_core(node, eroded, dilated)) poly_set_flag(node, POLY_CLUMP, false);
      return false;
    }
    if (!winds_like_line(node, resolution) || drawings.is_drawing(node.parent) || !is_thin_and_simple(*outline, buffer))
      return true;
    mrc_mark_line_levels(node);
    return false;
  });
}

void letters_to_clumps(const CLetterCont& letters, const POLY_LIST& tree, const LETTER_TEST& explains) {
  constexpr u8 DOTTED = 2, LINE = 3;
  constexpr u16 SPACE = 32, ANY_LETTER = '1';
  // A copy, so that the codes changed below do not reach the page's own letters. The grid is built
  // over these boxes, which have to stay in place while it is used.
  std::vector<KNOWN_LETTER_BOX> boxes = letters.letters();
  for (KNOWN_LETTER_BOX& letter : boxes)  // leaders are ink
    if (letter.code == SPACE && letter.spaces > 0 && (letter.leader_kind == DOTTED || letter.leader_kind == LINE))
      letter.code = ANY_LETTER;
  BOX_GRID<const KNOWN_LETTER_BOX> grid;
  grid_build_boxes(grid, boxes);
  // Nodes that are no clumps are passed through without asking; true from `explains` ends the
  // descent at that clump.
  for_each_node(tree, [&](POLY_BASE& node) { return !poly_test_flag(node, POLY_CLUMP) || !explains(node, grid); });
}

// --- Marks of whole trees ---

void flag_step_outlines(const POLY_LIST& tree) {
  for_each_node(tree, [](POLY_BASE& node) {
    if (node.kind == POLYT_STEP && !is_line_piece(node)) poly_set_flag(node, POLY_CLUMP);
  });
}

void clear_outline_marks(const POLY_LIST& tree) {
  for_each_node(tree, [](POLY_BASE& node) { poly_set_flags2(node, 0); });
}

void flag_subtree_part_of_line(const POLY_LIST& tree) {
  // Holes and regions get the mark, too, unlike in mrc_mark_line_levels.
  for_each_node(tree, [](POLY_BASE& node) { poly_set_flag(node, POLY_PART_OF_LINE); });
}

bool zone_for_rect(const I2BOX& box, const CPage& page, int& zone) {
  // With five zones and a start of 3 the order is 3, 4, 0, 1, 2; a negative start counts as 0.
  // Without zones the loop does not run, so there is no division by zero.
  const int count = page.OCRZoneCount(), first = std::max(zone, 0);
  for (int i = 0; i < count; ++i) {
    const int index = (first + i) % count;
    const CZone& candidate = page.OCRZone(index);
    if (!candidate.HoldsText() || !candidate.RectInZone(box)) continue;
    // The first text zone that fits ends the search, even one without a region: the index is then
    // set although the answer is false.
    zone = index;
    return candidate.region != nullptr;
  }
  return false;
}

// --- Debug views ---

void display_object_list(MANWIN& window, const POLY_LIST& tree) {
  enum COLOUR : i32 { LINE_CHILD = 3, OTHER = 4, BLOCK = 5, CLUMP_ = 6, IN_CLUMP = 7, LINE = 8, TEXT = 17 };
  // The order of the tests decides: lying in a clump hides an outline's own marks.
  const auto colour_of = [](const POLY_BASE& node, bool is_in_clump) {
    if (const POLY_REGN* region = as_region(&node)) return region->type != TEXT_REGN ? BLOCK : TEXT;
    if (node.kind != POLYT_STEP) return TEXT;
    if (is_in_clump) return IN_CLUMP;
    if (poly_test_flag(node, POLY_CLUMP)) return CLUMP_;
    if (node.parent && is_line_piece(*node.parent)) return LINE_CHILD;
    return is_line_piece(node) ? LINE : OTHER;
  };
  std::vector<std::pair<const POLY_LIST*, bool>> open{{&tree, false}};  // and whether it lies in a clump
  while (!open.empty()) {
    const auto [nodes, is_in_clump] = open.back();
    open.pop_back();
    for (const POLY_BASE* node : *nodes) {
      display_outline(*node, window, colour_of(*node, is_in_clump));
      const bool is_clump = node->kind == POLYT_STEP && poly_test_flag(*node, POLY_CLUMP);
      open.emplace_back(&node->children, is_in_clump || is_clump);
    }
  }
}

void display_outlines_by_shape(MANWIN& window, const POLY_LIST& tree) {
  constexpr std::array<i32, 12> COLOURS{2, 6, 19, 8, 12, 3, 3, 17, 17, 5, 4, 19};  // by shape class
  for_each_node(tree, [&](const POLY_BASE& node) {
    // A negative class would become a huge unsigned number, so one comparison guards both ends of
    // the table.
    const std::size_t shape = node.shape_class;
    if (node.kind == POLYT_STEP && shape < COLOURS.size()) display_outline(node, window, COLOURS[shape]);
  });
}

}  // namespace zenk
