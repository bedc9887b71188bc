/*
 * Draws outlines in two steps: edges are first marked in a 1-bit bitmap, then pixels_parity_fill
 * turns the marks into ink. The render functions mark many outlines and fill once at the end, so
 * ink that is already there would upset the parity. To add to existing ink, ObjectAdder fills each
 * object apart and merges the result. For a page, the text blocks are first brought into the order
 * of the zones, which may also take the region from a zone; then the blocks or the outline tree
 * are drawn into a fresh image and copied over the old one.
 */
#include "Orvel/services/outline_rendering.h"

#include <algorithm>
#include <functional>
#include <unordered_map>

#include "Core/ocrclass/outlines/outline_drawing.h"
#include "Core/ocrclass/records/chain_outline.h"
#include "Core/ocrclass/records/clump.h"
#include "Core/ocrclass/records/region.h"
#include "Orvel/records/page_context.h"
#include "host/base/log.h"
#include "host/base/settings.h"
#include "thresholds/job_thresholds.h"
#include "thresholds/layer_thresholds.h"

namespace zenk {

namespace {

bool is_clump(const POLY_BASE& node) { return node.kind == POLYT_STEP && poly_test_flag(node, POLY_CLUMP); }
bool is_line_piece(const POLY_BASE& node) { return node.kind == POLYT_STEP && poly_test_flag(node, POLY_PART_OF_LINE); }

// Marks this outline alone, not its children; nodes that are no outlines are passed over.
// Subtracting `origin` lets a bitmap stand for a part of the page.
void mark_edges(const POLY_BASE& node, PIXELS& bitmap, I2COORD origin = {0, 0}) {
  if (const POLY_STEP* outline = as_outline(&node))
    outline_draw_into_pixels(*outline, outline->box.x0 - origin.x, outline->box.y0 - origin.y, bitmap);
}
void mark_edges_of_all(const POLY_BASE& node, PIXELS& bitmap) { outline_xor_into_pixels(node, {0, 0}, bitmap); }

void save_layer(const CImage& image, const char* path) {
  if (imf_MRC_savelayers) image.Save(path);
}

// Adds objects to a bitmap that may hold other ink. Each is drawn on paper of its own, as large as its box.
class ObjectAdder {
 public:
  explicit ObjectAdder(PIXELS& bitmap) : bitmap_(bitmap) {}

  void add(const POLY_BASE& object) {
    const I2BOX& box = object.box;
    // The left edge is rounded down to a whole byte, so that the rows of the paper line up with
    // those of the bitmap and can be merged without shifting. A box from x = 13 to 30 gives left
    // 8, width 22 and a stride of 3 bytes.
    const i32 left = std::max<i32>(box.x0, 0) / 8 * 8, top = std::max<i32>(box.y0, 0);
    const i32 width = std::min<i32>(box.x1, bitmap_.x_size()) - left;
    const i32 height = std::min<i32>(box.y1, bitmap_.y_size()) - top;
    // The box lies wholly outside the bitmap, or is empty.
    if (width <= 0 || height <= 0) return;
    const i32 stride = (width + 7) / 8;
    // The buffer is used again for each object, so it must be cleared: marks left from the last
    // one would count in the parity.
    paper_.assign(static_cast<std::size_t>(stride) * static_cast<std::size_t>(height), 0);
    PIXELS paper;
    paper.assign(width, height, stride, 1, paper_.data(), false, 300, 300);
    const I2COORD origin{clamp_i16(left), clamp_i16(top)};
    mark_edges(object, paper, origin);
    // With the edges of the holes on the same paper, the parity changes again at each hole and
    // leaves it blank. Whatever lies inside a hole is not drawn.
    for (const POLY_BASE* hole : object.children) mark_edges(*hole, paper, origin);
    pixels_parity_fill(paper);
    for (i32 y = 0; y < height; ++y) {
      u8* const to = bitmap_.image_data(left, top + y);
      // Or-ing keeps the ink that is there, even where objects overlap; a parity fill on the
      // bitmap itself could not.
      std::transform(to, to + stride, paper.image_data(0, y), to, std::bit_or<u8>());
    }
  }

  // The pieces of lines in these trees.
  void add_lines(std::vector<const POLY_LIST*> trees) {
    // A stack of lists still to be searched takes the place of recursion. Their order does not
    // matter, as the objects are merged with or.
    while (!trees.empty()) {
      const POLY_LIST& nodes = *trees.back();
      trees.pop_back();
      for (const POLY_BASE* node : nodes) {
        if (!is_line_piece(*node)) {
          trees.push_back(&node->children);
          continue;
        }
        add(*node);
        // add() has drawn the holes already, so the search goes on one level deeper, with the
        // outlines that lie inside them.
        for (const POLY_BASE* hole : node->children) trees.push_back(&hole->children);
      }
    }
  }

 private:
  PIXELS& bitmap_;
  std::vector<u8> paper_;
};

}  // namespace

// --- Trees and objects ---

void render_outline_list(const POLY_LIST& tree, PIXELS& bitmap, LINE_PIECES pieces, I2COORD origin) {
  for (const POLY_BASE* top : tree)
    poly_tree_visit(*top, [&](const POLY_BASE& node) {
      // Nodes that are no outlines may pass this test too, but mark_edges ignores them.
      if (poly_test_flag(node, POLY_PART_OF_LINE) == (pieces == LINE_PIECES::ONLY)) mark_edges(node, bitmap, origin);
    });
}

void render_clump_subtrees(const POLY_LIST& tree, PIXELS& bitmap) {
  for (const POLY_BASE* top : tree)
    poly_tree_visit(*top, [&bitmap](const POLY_BASE& node) {
      if (!is_clump(node)) return true;
      mark_edges_of_all(node, bitmap);
      // The subtree is marked in full, so the visit must not go down into it: edges marked twice
      // would upset the parity.
      return false;
    });
}

void render_tree_without_lines(const POLY_LIST& tree, PIXELS& bitmap, I2COORD origin) {
  render_outline_list(tree, bitmap, LINE_PIECES::LEAVE_OUT, origin);
  pixels_parity_fill(bitmap);
}

void render_clump_objects(const POLY_LIST& tree, PIXELS& bitmap) {
  render_clump_subtrees(tree, bitmap);
  pixels_parity_fill(bitmap);
}

void render_selector_objects(OBJECT_LIST objects, PIXELS& bitmap) {
  for (const POLY_BASE* object : objects) {
    // A clump that is also a piece of a line is not drawn itself; like any other object it is only
    // searched for clumps inside it.
    if (is_clump(*object) && !is_line_piece(*object))
      mark_edges_of_all(*object, bitmap);
    else
      render_clump_subtrees(object->children, bitmap);
  }
  pixels_parity_fill(bitmap);
}

void render_objects_with_holes(OBJECT_LIST objects, PIXELS& bitmap) {
  for (const POLY_BASE* object : objects) {
    mark_edges(*object, bitmap);
    for (const POLY_BASE* hole : object->children) mark_edges(*hole, bitmap);
  }
  pixels_parity_fill(bitmap);
}

void add_line_objects(const POLY_LIST& tree, PIXELS& bitmap) { ObjectAdder(bitmap).add_lines({&tree}); }

void add_line_objects_to_image(CImage& image, const POLY_LIST& tree) {
  PIXELS bitmap(image);
  add_line_objects(tree, bitmap);
}

// Objects that are no pieces of lines are skipped with all that is in them. Inside the holes of
// the others, add_lines picks out further pieces of lines only.
void add_selector_line_objects(OBJECT_LIST objects, PIXELS& bitmap) {
  ObjectAdder adder(bitmap);
  for (const POLY_BASE* object : objects) {
    if (!is_line_piece(*object)) continue;
    adder.add(*object);
    for (const POLY_BASE* hole : object->children) adder.add_lines({&hole->children});
  }
}

void selector_without_lines(OBJECT_LIST objects, CImage& image) {
  PIXELS bitmap(image);
  render_selector_objects(objects, bitmap);
  save_layer(image, "c:\\temp\\selector_nolines.tif");
  if (sts_bMRCEnableMultiSelectorLayer != 1) return;
  // This has to follow the rendering, whose parity fill runs over the whole bitmap and would take
  // lines drawn earlier for edges.
  add_selector_line_objects(objects, bitmap);
  save_layer(image, "c:\\temp\\selector_outline2.tif");
}

// --- Pages ---

namespace {

// Looks zones up for outlines in the order of a tree: mostly the next one lies where the last one did.
class ZoneFinder {
 public:
  explicit ZoneFinder(const CPage& page) : page_(page) {}

  // Whether the first zone of text that the box reaches into is one of the engine's.
  bool outline_box_in_zone(const I2BOX& box) {
    const int count = page_.OCRZoneCount();
    for (int i = 0; i < count; ++i) {
      // The search begins at the last hit and wraps round: with 5 zones and last_ = 3 the order is
      // 3, 4, 0, 1, 2. Where zones overlap, the answer may thus depend on the box before.
      const int index = (last_ + i) % count;
      if (!reaches_into(box, page_.OCRZone(index))) continue;
      last_ = index;
      // The first zone that is reached decides, even when it has no region and a later zone would
      // have one.
      return page_.OCRZone(index).region != nullptr;
    }
    return false;
  }

 private:
  static bool reaches_into(const I2BOX& box, const CZone& zone) {
    const auto overlaps = [&box](const tagRECT& rect) { return !intersection(to_rect(box), rect).is_empty(); };
    // Text that was turned is no ink of the lines that are drawn here.
    const bool holds_text =
        zone.type == WT_FLOW || zone.type == WT_TABLE || zone.type == WT_FORM || zone.type == WT_VERTTEXT;
    // A zone of several rectangles need not fill its bounding box, so one of the rectangles must
    // be reached as well.
    return holds_text && overlaps(zone.rect) && (zone.rects.size() <= 1 || std::ranges::any_of(zone.rects, overlaps));
  }

  const CPage& page_;
  int last_ = 0;
};

void render_outlines_in_zones(const POLY_LIST& tree, const CPage& page, PIXELS& bitmap) {
  ZoneFinder zones(page);
  const auto is_rule = [](const POLY_BASE* node) { return node && is_line_piece(*node) && !is_clump(*node); };
  for (const POLY_BASE* top : tree)
    poly_tree_visit(*top, [&](const POLY_BASE& node) {
      // Clumps may still lie between the rules of a grid.
      const bool is_object = is_clump(node) || !(is_rule(&node) || is_rule(node.parent));
      if (node.kind != POLYT_STEP || !is_object) return true;
      if (zones.outline_box_in_zone(node.box)) mark_edges_of_all(node, bitmap);
      // An object outside the zones is left out with all that it contains; its children are not
      // tried on their own.
      return false;
    });
}

void render_region_clumps(const POLY_REGN& region, PIXELS& bitmap) {
  for (const CLUMP* clump : region.clumps)
    for (const POLY_STEP* outline : clump->outlines) mark_edges_of_all(*outline, bitmap);
}

}  // namespace

// Method 0 draws the clumps of the blocks and uses neither tree nor page; any other value draws
// from the tree and does not look at the blocks.
void zconv_render_blocks(const std::vector<POLY_REGN*>& text_blocks, const POLY_LIST& tree, const CPage& page,
                         PIXELS& bitmap) {
  if (zconv_rendering_method == 0)
    for (const POLY_REGN* region : text_blocks) render_region_clumps(*region, bitmap);
  else
    render_outlines_in_zones(tree, page, bitmap);
  pixels_parity_fill(bitmap);
}

void order_blocks_by_zones(CPage& page, std::vector<POLY_REGN*>& text_blocks) {
  std::unordered_map<const POLY_BASE*, int> zones;
  // When zones share a region, emplace keeps the first of them.
  for (int i = 0; i < page.OCRZoneCount(); ++i)
    if (const POLY_BASE* region = page.OCRZone(i).region) zones.emplace(region, i);
  // The region of a table is none of the blocks, but holds them.
  const auto zone_of = [&](const POLY_REGN* block) {
    // The block itself may belong to a zone of any type, but a region above it counts only if its
    // zone is a table.
    for (const POLY_BASE* node = block; node; node = node->parent)
      if (const auto found = zones.find(node);
          found != zones.end() && (node == block || page.OCRZone(found->second).type == WT_TABLE))
        return found->second;
    return -1;
  };
  std::vector<std::vector<POLY_REGN*>> blocks(static_cast<std::size_t>(page.OCRZoneCount()));
  // Blocks keep their order within a zone: A, B, C in zones 1, 0, 1 become B, A, C. Those without
  // a zone are dropped.
  for (POLY_REGN* block : text_blocks)
    if (const int zone = zone_of(block); zone >= 0) blocks[zone].push_back(block);
  text_blocks.clear();
  for (int i = 0; i < page.OCRZoneCount(); ++i) {
    const std::vector<POLY_REGN*>& own = blocks[i];
    // A zone left without blocks loses its region, and ZoneFinder then no longer takes it for one
    // of the engine's.
    if (own.empty()) page.SetOCRZoneRegion(i, nullptr);
    text_blocks.insert(text_blocks.end(), own.begin(), own.end());
  }
}

RECERR render_ocr_image(CPage& page, bool reorder_only) {
  LocateOrvelCtx* const context = page.engine_ctx;
  if (context) order_blocks_by_zones(page, context->text_blocks);
  // A mere reordering succeeds without a context too; there is just nothing to order.
  if (reorder_only) return ERR_OK;
  if (!context) return ERR_NO_CONTEXT;
  CImage* image = nullptr;
  if (const RECERR code = ImgGetImg(&page, IMAGE_OCR, image)) return code;
  if (!image) return zTorSetError(ERR_NO_IMAGE, __FILE__, __LINE__);
  // The parity fill needs an empty bitmap, so the drawing is made apart. The old image stays as it
  // was until the copy.
  CImage drawn;
  if (!drawn.Create(image->width, image->height, image->x_res, image->y_res, 1)) return GetImgErrorCode();
  PIXELS bitmap(drawn);
  zconv_render_blocks(context->text_blocks, context->outline_tree, page, bitmap);
  return image->CopyRect(drawn, nullptr, {0, 0}) ? ERR_OK : GetImgErrorCode();
}

}  // namespace zenk
