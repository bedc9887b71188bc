/*
 * Splits a text region by where its clumps lie around an area. take_lines_apart first empties the
 * lines into the region's own clump list, the only list that cut_around walks. cut_around then
 * leaves each clump or moves it to one of up to four new regions, which enter the tree beside the
 * old one, and boxes every part by the clumps it holds.
 */
#include "Engine/blocking/tidy/regions/cut_around.h"

#include <array>
#include <memory>
#include <utility>

#include "Engine/blocking/records/region_blocking.h"

namespace zenk {

void take_lines_apart(POLY_REGN& region) {
  while (LINE_REC* record = region.lines.pop_front()) {
    // Deletes the line at the end of the round, so its clumps must have been handed over by then.
    const std::unique_ptr<LINE_REC> end(record);
    BK_LINE& line = blocking_of(*record);
    line.baseboxes.delete_all();
    for (auto* clumps : {&line.clumps, &line.underlines, &line.set_apart}) {
      for (CLUMP* clump : *clumps) clump->line_link = nullptr;
      region.clumps.append_list(*clumps);
    }
  }
  BK_REGN& text = *blocking_of(region);
  text.first_line = text.last_line = nullptr;
  bk_regn_set_flag(text, BK_REGN::SUBLINES_DONE, false);
}

REGION_LIST cut_around(POLY_REGN& region, const I2BOX& area, const std::function<I2COORD(const CLUMP&)>& place_of,
                       DISSOLVED& emptied) {
  enum PLACE { ABOVE, BELOW, RIGHT, LEFT, PLACES };
  std::array<std::unique_ptr<POLY_REGN>, PLACES> around;
  const auto region_at = [&](PLACE place) -> POLY_REGN& {
    std::unique_ptr<POLY_REGN>& part = around[place];
    if (!part) {
      part = std::make_unique<POLY_REGN>();
      region_copy(*part, region);
      const BK_REGN& text = *blocking_of(region);
      auto statistics = std::make_unique<BK_REGN>(static_cast<const REGION_STATISTICS&>(text));
      if (const XheightRecord* size = text.text_sizes.front())
        statistics->text_sizes.append_at_end(xheight_copy(*size).release());
      part->bk_regn = std::move(statistics);
    }
    return *part;
  };
  for (CLUMP *clump = region.clumps.front(), *next = nullptr; clump; clump = next) {
    next = region.clumps.get_next(clump);
    const I2COORD at = place_of(*clump);
    // Rows are tested before columns: for an area from (100, 100) to (300, 200), a clump at (50,
    // 80) goes ABOVE, and only one at (50, 150) goes LEFT.
    const PLACE place = at.y < area.y0   ? ABOVE
                        : at.y > area.y1 ? BELOW
                        : at.x > area.x1 ? RIGHT
                        : at.x < area.x0 ? LEFT
                                         : PLACES;
    if (place == PLACES) continue;
    POLY_REGN& part = region_at(place);
    clump_move_outlines(*clump, region, part);
    region.clumps.unlink(clump);
    part.clumps.append_at_end(clump);
  }
  REGION_LIST parts;
  if (!region.clumps.empty()) parts.push_back(&region);
  for (std::unique_ptr<POLY_REGN>& part : around)
    if (part) {
      // The region must still be among its parent's children here, so it is taken out only further
      // down.
      region.parent->children.insert_before(&region, part.get());
      part->parent = region.parent;
      parts.push_back(part.release());
    }
  for (POLY_REGN* part : parts) {
    I2BOX box;
    for (const CLUMP* clump : part->clumps) box |= clump->box;
    // Kept over vect_set_box, so that the new outline does not change the place in the tree.
    const u8 height = part->height;
    vect_set_box(*part, box);
    part->height = height;
    region_set_flags(*part, POLY_REGN::CHANGED);
  }
  // The children move up to the parent first, so that they do not leave with the region.
  if (region.clumps.empty()) {
    poly_add_children(*region.parent, region.children);
    emptied.push_back(take_out_of_tree(region));
  }
  return parts;
}

}  // namespace zenk
