/*
 * Measures what a subtree holds and chooses a region's type from that. The walk counts a node on
 * entry and settles it on leaving, when the text below it is known; everything goes into the
 * caller's sums, which are not reset here. The typing reads those sums and then turns weak regions
 * below into CONT_GR_REGN. As the walk itself depends on region types, the sums must be taken
 * before the typing.
 */
#include "Engine/pparse/regions/region_statistics.h"

#include <algorithm>
#include <cstdlib>
#include <vector>

#include "Core/ocrclass/records/clump.h"
#include "Core/ocrclass/records/zone_part.h"
#include "host/base/statistics.h"

namespace zenk {

namespace {

// What a node itself adds to the sums.
struct OWN_AREA {
  i64 graphic = 0, picture = 0;
};

void add_text(const POLY_REGN& text, CONTENT_SUMS& sums) {
  i64 heights = 0;
  for (const POLY_BASE* letter : text.children) {
    sums.text_area += std::abs(letter->area);
    heights += letter->box.height();
  }
  sums.textline += text.textline;
  // The mean height counts as often as the text has evidence. Four outlines with heights of 80 in
  // all and a `textline` of 300 add 6000, and 6000 / 300 gives back the mean of 20 pixels.
  if (!text.children.empty() && text.textline > 0)
    sums.weighted_height += static_cast<f64>(heights) * text.textline / text.children.size();
  sums.text_box |= text.box;
}

// In a table's cell a picture is part of the table.
bool stands_in_table(const POLY_BASE& node) {
  const POLY_REGN* above = as_region(node.parent);
  return above && (above->type == CELL_REGN || above->type == CONT_TABLE_REGN);
}

bool is_frame_line(const POLY_BASE& node) {
  return node.kind == POLYT_STEP &&
         (node.shape_class == PART_FRAME_HORIZONTAL || node.shape_class == PART_FRAME_VERTICAL);
}

// Counts the node, but for what it holds; whether that counts, too.
bool count_node(const POLY_BASE& node, OWN_AREA& own, CONTENT_SUMS& sums) {
  const i64 area = std::abs(node.area);
  if (const POLY_REGN* region = as_region(&node)) {
    // Added before the type is looked at, so that regions which are not entered count their rules
    // as well.
    for (const ZONE_PART* part : region->rule_parts) sums.part_length += static_cast<i64>(part->length);
    switch (region->type) {
      case TEXT_REGN:
        add_text(*region, sums);
        return false;
      case GRAPHIC_REGN:
      case PICTURE_REGN:
        if (stands_in_table(node)) return false;
        (region->type == GRAPHIC_REGN ? own.graphic : own.picture) = area;
        sums.nontext_box |= node.box;
        return false;
      default:
        return true;
    }
  }
  if (node.kind == POLYT_VECT) return true;
  // Relies on the order of the shape classes: PART_UNDERLINE and all after it are lines. What lies
  // below an outline is not entered.
  if (node.shape_class >= PART_UNDERLINE)
    sums.line_area += area;
  else
    (poly_test_flag(node, POLY_LINE_GRAPHIC) ? own.graphic : own.picture) = area;
  return false;
}

// `text`: the area of the texts that the node holds.
void settle_node(const POLY_BASE& node, OWN_AREA own, i64 text, CONTENT_SUMS& sums) {
  // Such a node counts as graphic alone. A leaf comes with no text, so its ink replaces its area;
  // an entered node brings no area of its own, so it adds its ink only if it holds no text.
  if (poly_test_flag(node, POLY_LINE_GRAPHIC) && !poly_test_flag(node, POLY_PART_OF_LINE)) {
    own = {.graphic = own.graphic + own.picture};
    if (text <= own.graphic) own.graphic = std::abs(poly_area_of_text(node));  // its ink
    sums.nontext_box |= node.box;
  }
  sums.graphic_area += own.graphic;
  sums.picture_area += own.picture;
}

}  // namespace

void region_statistics(const POLY_BASE& root, CONTENT_SUMS& sums) {
  struct OPEN {
    const POLY_BASE* node;
    const POLY_BASE* child;  // the next one
    i64 text_before;
  };
  std::vector<OPEN> path;
  const auto enter = [&](const POLY_BASE& node) {
    OWN_AREA own;
    if (count_node(node, own, sums))
      path.push_back({&node, node.children.front(), sums.text_area});
    else
      settle_node(node, own, 0, sums);
  };
  // The root is judged by its type like any other node: for a graphic or picture only its own area
  // counts, not its content.
  enter(root);
  while (!path.empty()) {
    OPEN& open = path.back();
    if (const POLY_BASE* child = open.child) {
      // Must come before enter(), which may grow `path` and leave `open` dangling.
      open.child = open.node->children.get_next(child);
      const POLY_REGN* region = as_region(open.node);
      const bool framed = !region || region->type == BOX_REGN;
      if (!framed || !is_frame_line(*child)) enter(*child);
    } else {
      const OPEN done = open;
      path.pop_back();
      // An entered node has no area of its own. Its text is what was added since entry: 500 then
      // and 1700 now make 1200.
      settle_node(*done.node, {}, sums.text_area - done.text_before, sums);
    }
  }
}

void type_nontext_region(POLY_REGN& region, const CONTENT_SUMS& sums, i32 y_res, bool lenient) {
  constexpr f64 LEAST_DRAWN_SHARE = 0.2;  // of the region's area
  constexpr i64 MUCH_TEXT = 350;          // evidence; small letters need more of it
  constexpr i64 WEAK_TEXT = 800;
  constexpr f64 TEXT_WEIGHT = 3;
  constexpr i32 FEW_CLUMPS = 30;

  const bool has_height = sums.textline >= 1 && sums.weighted_height > 0;
  const f64 height =  // inches
      (has_height ? sums.weighted_height / static_cast<f64>(sums.textline) : 1) / std::max(y_res, 1);
  // At 300 dpi a mean height of 30 pixels is 0.1 inch and gives 0, while 15 pixels give 500 and
  // raise the limit for text from 350 to 850. Without a known height one pixel is assumed, which
  // gives 14500.
  const i64 allowance = std::max<i64>(0, static_cast<i64>(50 / height - 500));

  const i64 drawn = sums.graphic_area + sums.line_area;
  const i64 other = sums.picture_area + drawn;
  const bool is_drawing =
      drawn > 2 * sums.picture_area && static_cast<f32>(drawn) > dblmuldbl(region.area, LEAST_DRAWN_SHARE);
  const bool has_text = sums.textline > MUCH_TEXT + allowance;
  // Whatever is no drawing and gets past this test has more text than other content, and enough
  // evidence, so it becomes a NONBOX_REGN. Only drawings can end as GRAPHIC_REGN: with 3000 pixels
  // drawn, a text area of 900 is too little, as 3 * 900 < 3000, and 1100 would do.
  if (!is_drawing && (sums.text_area <= other || !has_text)) {
    region.type = PICTURE_REGN;
  } else if (dblmuldbl(static_cast<f64>(sums.text_area), TEXT_WEIGHT) > static_cast<f32>(other) && has_text) {
    region.type = NONBOX_REGN;
    // Its texts are left as they are.
    return;
  } else {
    region.type = GRAPHIC_REGN;
  }
  const bool text_is_weak = sums.textline < WEAK_TEXT + allowance && sums.text_area < other && !lenient;
  demote_small_text_regions(region.children, text_is_weak ? WEAK_TEXT + allowance : 0, FEW_CLUMPS);
}

namespace {

// Light letters on a dark ground that stand in a line: a heading or a label, however short it is. The paper between the
// dots of a halftone is no such thing.
bool is_light_line(const POLY_REGN& text) {
  constexpr i32 LEAST_HEIGHT = 12;  // pixels
  constexpr i32 FEWEST_LETTERS = 4, LEAST_SCORE = 4;
  if (!region_test_flags(text, POLY_REGN::INVERSE)) return false;
  i32 letters = 0, score = 0;
  for (const CLUMP* clump : text.clumps) {
    if (clump->box.height() < LEAST_HEIGHT) continue;
    ++letters;
    score += clump->line_score;
  }
  // Low clumps are no letters but count in the total: 5 letters among 9 clumps are enough, 4 among
  // 8 are not.
  return letters >= FEWEST_LETTERS && 2 * letters > text.clumps.size() && score >= LEAST_SCORE * letters;
}

}  // namespace

void demote_small_text_regions(DLIST<POLY_BASE>& nodes, i64 textline_limit, i32 clump_limit) {
  // Exceeding one limit is enough: with limits of 800 and 30, a text with 700 and 31 clumps stays.
  // Region types not named here always give way.
  const auto stays = [&](const POLY_REGN& region) {
    switch (region.type) {
      case TEXT_REGN:
        return region.textline > textline_limit || region.clumps.size() > clump_limit ||
               region.text_state == STATE_YES || is_light_line(region);
      case NOISE_REGN:
        return region_test_flags(region, POLY_REGN::FROM_ZONE);
      case TABLE_REGN:
        return region.table_state == STATE_YES;
      default:
        return false;
    }
  };
  for (POLY_BASE* top : nodes)
    poly_tree_visit(*top, [&](POLY_BASE& node) {
      POLY_REGN* region = as_region(&node);
      if (region && !stays(*region)) region->type = CONT_GR_REGN;
    });
}

}  // namespace zenk
