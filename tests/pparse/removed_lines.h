// Takes the lines out of a drawn page, and counts what that did to its letters and its rules.
#pragma once

#include <bit>
#include <vector>

#include "Core/ocrclass/outlines/image_outlines.h"
#include "Core/ocrclass/outlines/outline_drawing.h"
#include "Core/ocrclass/records/chain_outline.h"
#include "Core/ocrclass/records/region.h"
#include "Engine/pparse/rules/line_removal.h"
#include "drawn/drawn_page.h"

namespace zenk {

// What the outline tree of a page holds once its lines were taken out.
struct RemovedLines {
  POLY_LIST tree;
  POLY_REGN* root = nullptr;
  LINE_LISTS edges;
  CImage rest, lines;  // the ink of all outlines that are no lines, and of those that are

  explicit RemovedLines(CImage& page, u32 flags = 0) {
    const PIXELS image(page);
    root = &region_from_box(page.width, page.height, tree);
    load_outlines_into_tree(image, tree, false);
    set_outline_heights(*root);
    analyse_lines(image, root->children, flags, &edges);
    rest.Create(page.width, page.height, 1);
    lines.Create(page.width, page.height, 1);
    PIXELS rest_bits(rest), line_bits(lines);
    poly_tree_visit(*root, [&](const POLY_BASE& node) {
      if (poly_test_flag(node, POLY_PART_OF_LINE)) {
        outline_xor_into_pixels(node, {0, 0}, line_bits);
        return false;
      }
      if (const POLY_STEP* outline = as_outline(&node))
        outline_draw_into_pixels(*outline, outline->box.x0, outline->box.y0, rest_bits);
      return true;
    });
    pixels_parity_fill(rest_bits);
    pixels_parity_fill(line_bits);
  }
};

struct LineDamage {
  struct Letter {
    i32 index;
    f64 lost;  // share of its ink outside the rules
  };
  i32 clear = 0, touched = 0;   // letters that touch no rule, and those that do
  std::vector<Letter> damaged;  // that lost more than a tenth, the worst first
  i32 clear_damaged = 0, touched_damaged = 0;
  i64 rule_pixels = 0, left_on_rules = 0;  // outside the letters
};

inline LineDamage count_damage(const drawn::Drawing& page, const CImage& rest) {
  constexpr f64 MOST_LOST = 0.1;
  LineDamage d;
  for (std::size_t i = 0; i < page.letters.size(); ++i) {
    const drawn::Letter& letter = page.letters[i];
    const i32 ink = page.ink_off_rules(letter, page.bw), left = page.ink_off_rules(letter, rest);
    ++(letter.touches_rule ? d.touched : d.clear);
    if (ink == 0 || ink - left <= MOST_LOST * ink) continue;
    ++(letter.touches_rule ? d.touched_damaged : d.clear_damaged);
    d.damaged.push_back({static_cast<i32>(i), 1 - static_cast<f64>(left) / ink});
  }
  std::ranges::stable_sort(d.damaged, std::greater{}, &LineDamage::Letter::lost);
  for (i32 y = 0; y < rest.height; ++y)
    for (i32 x = 0; x < rest.stride; ++x) {
      const u32 rule = page.rules.row(y)[x] & ~page.text.row(y)[x];
      d.rule_pixels += std::popcount(rule);
      d.left_on_rules += std::popcount(rule & rest.row(y)[x]);
    }
  return d;
}

}  // namespace zenk
