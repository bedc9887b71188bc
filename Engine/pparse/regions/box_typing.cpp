/*
 * Settles what a region is once its content has been found, and whether its text is light on dark.
 * type_boxes is the entry: a framed box is retyped as a whole, while other regions with new
 * sub-regions have their graphic containers typed and split, on textual PDF pages after large
 * outlines have been wrapped as pictures. The choices weigh the areas of text, lines, graphics and
 * pictures in CONTENT_SUMS against each other. The inverse flag comes last because it depends on
 * the type the region has by then.
 */
#include "Engine/pparse/regions/box_typing.h"

#include <algorithm>
#include <memory>
#include <vector>

#include "Core/ocrclass/outlines/outline_nesting.h"
#include "Core/ocrclass/places/picking_grid.h"
#include "Core/ocrclass/records/chain_outline.h"
#include "Core/ocrclass/records/clump.h"
#include "Core/ocrclass/records/zone_part.h"
#include "Core/ocrclass/regions/region_tree.h"
#include "Engine/pparse/regions/region_statistics.h"
#include "thresholds/page_parse_thresholds.h"

namespace zenk {

namespace {

bool is_region_of(const POLY_BASE* node, REGION_TYPE type) {
  const POLY_REGN* region = as_region(node);
  return region && region->type == type;
}

// Text and pictures side by side, or text in a narrow strip: labels of a picture, unless there is a lot of it.
bool text_is_beside_picture(const CONTENT_SUMS& sums) {
  constexpr i32 NARROW = 150;  // pixels
  const I2BOX &text = sums.text_box, &rest = sums.nontext_box;
  if (text.is_empty() || rest.is_empty()) return false;
  // Text 100 pixels high needs more than 75 shared rows to count as beside the picture; below a
  // width of 150 pixels the overlap does not matter.
  return text.v_overlap(rest) > 3 * text.height() / 4 || text.width() < NARROW;
}

// A box may turn out to be a table's cell, a drawing or a picture.
void retype_box_region(POLY_REGN& box, bool textual_pdf) {
  constexpr i64 PDF_TEXT = 300;
  constexpr i64 MUCH_TEXT = 5000;
  constexpr i32 MANY_CLUMPS = 80;
  CONTENT_SUMS sums;
  i64 text_limit = 0;
  i32 clump_limit = pparse_minclumps_threshold;
  if (box.text_state != STATE_NO) {
    region_statistics(box, sums);
    text_limit = textual_pdf ? PDF_TEXT : static_cast<i64>(pparse_boxtext_threshold);
    if (!textual_pdf && !pparse_retypeboxregn_old && text_is_beside_picture(sums)) {
      text_limit = MUCH_TEXT;
      clump_limit = MANY_CLUMPS;
    }
  }
  // The parent decides before the sums do: inside a table the box is a cell, whatever it holds.
  if (is_region_of(box.parent, CELL_REGN) || is_region_of(box.parent, CONT_TABLE_REGN)) {
    box.type = CELL_REGN;
    return;
  }
  const i64 drawn = sums.graphic_area + sums.line_area;
  const bool is_picture = sums.text_area < sums.line_area / 6 + sums.picture_area + sums.graphic_area;
  if (!is_picture || sums.textline >= text_limit) return;
  box.type = drawn <= sums.picture_area ? PICTURE_REGN : GRAPHIC_REGN;
  demote_small_text_regions(box.children, text_limit, clump_limit);
  region_set_flags(box, POLY_REGN::OUTLINE_ONLY);
}

// Gives a container of graphics its type; what it holds moves into a container below it.
void split_graphic_region(POLY_REGN& region, i32 y_res, bool lenient) {
  CONTENT_SUMS sums;
  region_statistics(region, sums);
  type_nontext_region(region, sums, y_res, lenient);
  auto content = std::make_unique<POLY_REGN>();
  region_copy(*content, region);
  content->type = CONT_GR_REGN;
  content->textline = 0;  // comes with the lists
  region_merge_lists(*content, region);
  // Joined last: as a child during the merge, the container would be among the lists that move
  // into it.
  poly_add_child(region, content.release());
}

// Textual PDF pages: a large outline that is no letter and would part texts is a picture, with all that it surrounds.
void frame_pictures(POLY_REGN& region, i32 y_res) {
  // 25 pixels at 300 dpi; both sides of an outline have to exceed it.
  const i32 large = y_res / 12;
  const auto may_part_text = [](const POLY_BASE& outline) {
    constexpr int STRAIGHT = 2;
    const int shape = outline.shape_class;
    return shape == STRAIGHT || shape == PART_HORIZONTAL || shape == PART_VERTICAL;
  };
  // Collected beforehand, because the loop further down takes nodes out of region.children.
  std::vector<POLY_BASE*> outlines;
  for (POLY_BASE* node : region.children)
    if (as_outline(node) && !poly_test_flag(*node, POLY_CLUMP) && may_part_text(*node) &&
        std::min(node->box.width(), node->box.height()) > large)
      outlines.push_back(node);
  if (outlines.empty()) return;

  PICKING_GRID<POLY_BASE> nodes(region.children);
  for (POLY_BASE* outline : outlines) {
    if (outline->parent != &region) continue;  // in another picture by now
    auto picture = std::make_unique<POLY_REGN>();
    picture->type = PICTURE_REGN;
    vect_set_box(*picture, outline->box);
    POLY_LIST near, inside;
    nodes.take(outline->box, near);
    outline_tree_nest(*picture, near, inside, outline);
    // The outline becomes the picture's own child, so it has to be out of `near` before the rest
    // goes back.
    near.unlink(outline);
    nodes.give_back(near);
    poly_add_child(*picture, outline);
    poly_add_children(*picture, inside);
    poly_add_child(region, picture.release());
  }
}

// Looks at direct children. Splitting adds nodes below a child, not to the list being walked here.
void type_children(POLY_REGN& region, i32 y_res, bool lenient) {
  for (POLY_BASE* node : region.children) {
    if (!is_region_of(node, CONT_GR_REGN)) continue;
    POLY_REGN& graphic = *as_region(node);
    if (graphic.block_state == STATE_NO)
      graphic.type = NOISE_REGN;
    else
      split_graphic_region(graphic, y_res, lenient);
  }
}

// Set when more of its texts are light on dark than not.
void take_inverse_from_texts(POLY_REGN& box) {
  // One vote per text region, whatever its size; two against two gives 0 and clears the flag.
  i32 balance = 0;
  for (const POLY_BASE* node : box.children)
    if (is_region_of(node, TEXT_REGN)) balance += region_test_flags(*as_region(node), POLY_REGN::INVERSE) ? 1 : -1;
  region_set_flags(box, POLY_REGN::INVERSE, balance > 0);
}

// A box counts its texts, a table weighs the ink of its texts by area, and a table container
// passes the question on to its boxes without a flag of its own.
void set_inverse(POLY_REGN& region) {
  if (region.type == BOX_REGN) {
    take_inverse_from_texts(region);
  } else if (region.type == CONT_TABLE_REGN) {
    for (POLY_BASE* node : region.children)
      if (is_region_of(node, BOX_REGN)) take_inverse_from_texts(*as_region(node));
  } else if (region.type == TABLE_REGN) {
    i64 balance = 0;
    for (const POLY_BASE* node : region.children)
      if (const POLY_REGN* child = as_region(node)) balance += region_inverse_balance(*child);
    region_set_flags(region, POLY_REGN::INVERSE, balance > 0);
  }
}

}  // namespace

void type_boxes(ParseJob& job, POLY_REGN& region, i32 sub_regions) {
  const i32 y_res = job.image.y_resolution();
  if (region.type == BOX_REGN && region.block_state != STATE_NO && !job.lenient()) {
    retype_box_region(region, job.textual_pdf);
  } else if (sub_regions != 0) {
    // Before type_children: a graphic container that moves into a picture here is no longer a
    // direct child, so it is not split afterwards.
    if (job.textual_pdf) frame_pictures(region, y_res);
    type_children(region, y_res, job.lenient());
  }
  set_inverse(region);
}

// Adds up the area of each clump's first outline with the sign turned, so light ink is ink of
// negative area: -500 and 300 give 200, which means light.
i64 region_inverse_balance(const POLY_REGN& region) {
  i64 balance = 0;
  poly_tree_visit(static_cast<const POLY_BASE&>(region), [&balance](const POLY_BASE& node) {
    const POLY_REGN* child = as_region(&node);
    if (!child) return false;
    if (child->type == TEXT_REGN)
      for (const CLUMP* clump : child->clumps)
        if (!clump->outlines.empty()) balance -= clump->outlines.front()->area;
    return true;
  });
  return balance;
}

}  // namespace zenk
