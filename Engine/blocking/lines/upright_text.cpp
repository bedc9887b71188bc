/*
 * Turns vertical regions by a quarter for the lifetime of an UprightText and turns them back when
 * it ends. The flag RUNS_UP picks the direction both times, so it must not change in between,
 * whereas VERTICAL_TEXT is cleared while a region lies upright.
 */
#include "Engine/blocking/lines/upright_text.h"

#include "Core/ocrclass/regions/region_tree.h"
#include "Engine/blocking/lines/line_fit.h"
#include "Engine/blocking/records/region_blocking.h"

namespace zenk {

void turn_blocking_clumps(POLY_REGN& region, I2COORD page, bool to_right) {
  for (LINE_REC* line : region.lines)
    if (line->bk_line) (to_right ? bk_line_turn_clumps : bk_line_turn_clumps_left)(blocking_of(*line), page);
  // Clumps that have been put in no line hang on the region's blocking record and have to turn as
  // well.
  if (BK_REGN* const text = blocking_of(region))
    for (OWNED_DLIST<CLUMP>* clumps : {&text->small_clumps, &text->large_clumps})
      for (CLUMP* clump : *clumps) (to_right ? box_rotate_right_b : clump_rotate_left)(*clump, page);
}

namespace {

void turn(POLY_REGN& region, I2COORD page, bool to_right) {
  (to_right ? region_rotate_right : region_rotate_left)(region, page, true);
  turn_blocking_clumps(region, page, to_right);
}

}  // namespace

UprightText::UprightText(std::span<POLY_REGN* const> regions, I2COORD page) : page_(page) {
  for (POLY_REGN* region : regions) {
    if (region->type != TEXT_REGN || !region_test_flags(*region, POLY_REGN::VERTICAL_TEXT)) continue;
    turn(*region, page_, region_test_flags(*region, POLY_REGN::RUNS_UP));
    region_set_flags(*region, POLY_REGN::VERTICAL_TEXT, false);
    regions_.push_back(region);
  }
}

UprightText::~UprightText() {
  for (POLY_REGN* region : regions_) {
    region_set_flags(*region, POLY_REGN::VERTICAL_TEXT);
    // The turned page has width and height exchanged, so the way back takes them swapped and the
    // opposite direction.
    turn(*region, {page_.y, page_.x}, !region_test_flags(*region, POLY_REGN::RUNS_UP));
  }
}

}  // namespace zenk
