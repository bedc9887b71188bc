/*
 * Drops rule lines of a page that turn out to be parts of letters or pictures or to lie in zones
 * not to be read, and lists the horizontal rules found in the engine's outline tree. Deletion
 * works on sorted copies of the lines: boxes of large clumps, graphic and picture regions and
 * unread zones first mark the copies, and a single pass at the end deletes the marked lines from
 * the page by index. The page's lines must therefore stay unchanged between the copying and that
 * pass.
 */
#include "Orvel/finish/page_rules.h"

#include <algorithm>
#include <cstdlib>
#include <functional>

#include "Core/ocrclass/records/clump.h"
#include "Core/ocrclass/records/region.h"
#include "Core/ocrclass/records/zone_part.h"
#include "Core/ocrclass/regions/polygon_areas.h"
#include "Orvel/records/page_context.h"
#include "host/base/memory.h"
#include "host/image/debug_window.h"
#include "thresholds/zone_thresholds.h"

namespace zenk {

// The lists are split by the line's own flags, but the direction flag comes from its extents, so
// the two can differ. Equal extents count as vertical. The index kept in the copy is the line's
// place in the page, which later deletion relies on.
void collect_page_rules(const CPage& page, std::vector<PAGE_RULE>& horizontal, std::vector<PAGE_RULE>& vertical) {
  horizontal.clear();
  vertical.clear();
  for (int i = 0; i < page.LineCount(); ++i) {
    const RLINE& line = page.Line(i);
    if (line.flags > RLINE_DIRECTION) continue;
    const u32 direction = line.x2 - line.x1 > line.y2 - line.y1 ? PAGE_RULE::HORIZONTAL : PAGE_RULE::VERTICAL;
    (line.flags == RLINE_HORIZONTAL ? horizontal : vertical)
        .push_back({line.x1, line.y1, line.x2, line.y2, line.width, line.style, i, direction});
  }
  // These orders are what the binary search in `first_from` needs; rules at the same place keep
  // their page order.
  std::ranges::stable_sort(horizontal, {}, &PAGE_RULE::y1);
  std::ranges::stable_sort(vertical, {}, &PAGE_RULE::x1);
}

namespace {

// The page's rules, to be marked by where they lie.
class FAKE_RULES {
 public:
  explicit FAKE_RULES(const CPage& page) { collect_page_rules(page, horizontal_, vertical_); }
  bool empty() const { return horizontal_.empty() && vertical_.empty(); }

  // Marks those that lie in the box and pass; their ends may stick out by `slack`. The test gets what a rule covers.
  template <class TEST>
  void mark_in(const I2BOX& box, i32 slack, TEST&& is_fake) {
    // Starts at the first rule with y1 in the box and stops at the first one past it; across its
    // direction a rule is judged by y1 alone. Slack works lengthwise: with 4, a rule from 96 to
    // 204 fits a box from 100 to 200, and the test gets it cut to 100 to 200. Half the width,
    // rounded down, is added on both sides.
    for (auto rule = first_from(horizontal_, &PAGE_RULE::y1, box.y0); rule != horizontal_.end() && rule->y1 <= box.y1;
         ++rule)
      if (rule->x1 + slack >= box.x0 && rule->x2 - slack <= box.x1 &&
          is_fake({rule->x1 + slack, std::min(rule->y1, rule->y2) - rule->width / 2, rule->x2 - slack,
                   std::max(rule->y1, rule->y2) + rule->width / 2}))
        rule->flags |= PAGE_RULE::FAKE;
    for (auto rule = first_from(vertical_, &PAGE_RULE::x1, box.x0); rule != vertical_.end() && rule->x1 <= box.x1;
         ++rule)
      if (rule->y1 + slack >= box.y0 && rule->y2 - slack <= box.y1 &&
          is_fake({std::min(rule->x1, rule->x2) - rule->width / 2, rule->y1 + slack,
                   std::max(rule->x1, rule->x2) + rule->width / 2, rule->y2 - slack}))
        rule->flags |= PAGE_RULE::FAKE;
  }

  // From the last one to the first: the others keep their indices.
  void delete_from(CPage& page) {
    std::vector<PAGE_RULE> fakes;
    for (const std::vector<PAGE_RULE>* rules : {&horizontal_, &vertical_})
      std::ranges::copy_if(*rules, std::back_inserter(fakes),
                           [](const PAGE_RULE& rule) { return rule.flags & PAGE_RULE::FAKE; });
    // A rule is in one of the two lists and its flag is set once however many boxes hold it, so no
    // index comes up twice. With 3 and 7 marked, 7 goes first and 3 still names the same line.
    std::ranges::sort(fakes, std::greater(), &PAGE_RULE::index);
    for (const PAGE_RULE& rule : fakes) page.DeleteLine(rule.index);
    // The lines are gone from the page by now; the display draws from the copies.
    if (underline_display_fakerules) show(page, fakes);
  }

 private:
  static std::vector<PAGE_RULE>::iterator first_from(std::vector<PAGE_RULE>& rules, i32 PAGE_RULE::*place, i32 from) {
    return std::ranges::lower_bound(rules, from, {}, place);
  }

  static void show(const CPage& page, const std::vector<PAGE_RULE>& fakes) {
    constexpr i32 RED = 3;
    const CImage* const image = page.GetImage(IMAGE_PAGE_PARSE);
    const auto window = image ? MANWIN::create_window("fake lines", {0, 0, image->width, image->height}) : nullptr;
    if (!window) return;
    window->image(0, 0, *image);
    window->pen_color(RED);
    for (const PAGE_RULE& rule : fakes) {
      window->move(static_cast<f32>(rule.x1), static_cast<f32>(rule.y1));
      window->draw(static_cast<f32>(rule.x2), static_cast<f32>(rule.y2));
    }
    window->update();
  }

  std::vector<PAGE_RULE> horizontal_, vertical_;
};

}  // namespace

void remove_fake_rules(const PIXELS& image, const std::vector<POLY_REGN*>& text_blocks,
                       const std::vector<POLY_REGN*>& nontext_blocks) {
  constexpr i32 LARGE = 5;  // a letter of more than this part of an inch
  constexpr i32 ZONE_SLACK = 4;
  CPage* const page = image.get_cpage();
  if (!page || page->LineCount() == 0) return;
  FAKE_RULES rules(*page);
  // The page may have lines and still give none here, as collecting skips those with higher flags.
  if (rules.empty()) return;
  // At 300 dpi this is 60 pixels, and a clump must exceed it in width or height. The horizontal
  // resolution serves for both.
  const i32 large = image.x_resolution() / LARGE;
  for (const POLY_REGN* region : text_blocks)
    for (const CLUMP* clump : region->clumps)
      if (clump->box.width() > large || clump->box.height() > large)
        rules.mark_in(clump->box, 0, [](const tagRECT&) { return true; });
  for (const POLY_REGN* region : nontext_blocks)
    if (region->type == GRAPHIC_REGN || region->type == PICTURE_REGN)
      rules.mark_in(region->box, 0, [region](const tagRECT& r) { return vect_box_covered(*region, to_box(r)); });
  for (int i = 0; i < page->OCRZoneCount(); ++i) {
    constexpr i32 NOT_READ = 3, NOT_READ_EITHER = 11;  // filling methods
    const CZone& zone = page->OCRZone(i);
    if (zone.type == WT_FLOW && (zone.filling_method == NOT_READ || zone.filling_method == NOT_READ_EITHER))
      rules.mark_in(to_box(zone.rect), ZONE_SLACK, [&zone](const tagRECT& r) { return zone.RectInZone(r); });
  }
  rules.delete_from(*page);
}

// `rects` is null whenever 0 is returned, also when the allocation fails. A rule that is as high
// as it is wide does not count as horizontal.
i32 horizontal_rule_rects(CPage& page, tagRECT*& rects) {
  rects = nullptr;
  if (!page.engine_ctx) return 0;
  std::vector<tagRECT> found;
  for (POLY_BASE* top : page.engine_ctx->outline_tree)
    poly_tree_visit(*top, [&found](const POLY_BASE& node) {
      if (const POLY_REGN* const region = as_region(&node))
        for (const ZONE_PART* rule : region->rule_parts)
          if (std::abs(rule->p1.x - rule->p2.x) > std::abs(rule->p1.y - rule->p2.y))
            found.push_back(to_rect(rule->box));
      return true;
    });
  if (found.empty()) return 0;
  rects = static_cast<tagRECT*>(D_RmAlloc(found.size() * sizeof(tagRECT)));
  if (!rects) return 0;
  std::ranges::copy(found, rects);
  return static_cast<i32>(found.size());
}

}  // namespace zenk
