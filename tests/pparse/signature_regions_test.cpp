/*
 * Draws pen strokes into a blank page, traces them and lets signature_regions look for signatures
 * that stand on ruled lines. A test draws first, then builds a TRACED from the page, then calls
 * search, which puts the lines and a clump for each traced outline into the root before the stage
 * runs. Results show in job.signatures, which lasts through the searches of one test, and in the
 * clumps' aux, which goes from CELL_MAYBE to CELL_GRAPHIC for a signature.
 */
#include "Engine/pparse/maps/signature_regions.h"

#include <gtest/gtest.h>

#include <cmath>

#include "Core/ocrclass/records/clump.h"
#include "Core/ocrclass/records/zone_part.h"
#include "tests/core/traced_bitmap.h"

namespace zenk {
namespace {

// Dots overlap along a stroke and where loops cross, so a pixel that is already ink must not be
// toggled again, or it would turn white.
void draw_dot(PIXELS& page, i32 x, i32 y) {
  for (i32 i = 0; i < 9; ++i)
    if (!is_ink(page, x + i % 3, y + i / 3)) toggle_pixel(page, x + i % 3, y + i / 3);
}
// Loops that lean to the right, as a pen writes them.
void sign(PIXELS& page, i32 left, i32 bottom, i32 loops, i32 height) {
  // One loop takes 400 dots: up runs from 0 to 1 and back, while t * 8 moves the pen about 50
  // pixels on. At height 90 the top of a loop lies 30 pixels further right than its foot.
  for (i32 i = 0; i < loops * 400; ++i) {
    const f64 t = i * 2 * M_PI / 400, up = (1 - std::cos(t)) / 2;
    draw_dot(page, left + static_cast<i32>(t * 8 + up * height / 3 + 8 * std::sin(t)),
             bottom - static_cast<i32>(up * height));
  }
}

struct SignatureRegions : testing::Test {
  PIXELS page = empty_bitmap(800, 600);
  POLY_LIST tree;
  // Initialised from page and tree, so it has to stay declared after them.
  ParseJob job{.image = page, .tree = tree, .find_signatures = true};

  // Every outline is a clump that may be text.
  POLY_REGN& search(TRACED& traced, std::initializer_list<I2BOX> lines) {
    engine_state().allow();
    for (const I2BOX& line : lines) {
      auto* part = new ZONE_PART;
      part->kind = PART_HORIZONTAL;
      part->p1 = {static_cast<f32>(line.x0), static_cast<f32>(line.y0)};
      part->p2 = {static_cast<f32>(line.x1), static_cast<f32>(line.y1)};
      part->length = static_cast<f32>(line.width());
      traced.root.rule_parts.append_at_end(part);
    }
    for (POLY_BASE* node : traced.root.children) {
      CLUMP* clump = clump_from_outline(*as_outline(node)).release();
      clump->aux = CELL_MAYBE;
      traced.root.clumps.append_at_end(clump);
    }
    StageContext stage(job, traced.root);
    signature_regions(stage);
    return traced.root;
  }
};

TEST_F(SignatureRegions, StandsOnALongLine) {
  sign(page, 100, 297, 5, 90);
  TRACED traced(page);
  search(traced, {{80, 300, 380, 300}});
  EXPECT_TRUE(job.signatures.empty());  // too short a line
  EXPECT_EQ(traced.root.clumps.front()->aux, CELL_MAYBE);

  TRACED again(page);
  search(again, {{80, 300, 381, 300}});
  ASSERT_EQ(job.signatures.size(), 1);
  const POLY_REGN& signature = *as_region(job.signatures.front());
  EXPECT_EQ(signature.type, SIGN_REGN);
  EXPECT_EQ(signature.box, again.outlines.front()->box);
  ASSERT_EQ(signature.children.size(), 1);
  EXPECT_EQ(signature.children.front()->children.size(), again.outlines.front()->children.size());
  EXPECT_EQ(again.root.clumps.front()->aux, CELL_GRAPHIC);
}

TEST_F(SignatureRegions, TextIsNone) {
  // 21 separate figures, 32 pixels apart and 29 wide: a slanted stroke from 280 up to 228 that
  // meets a bar at 230.
  for (i32 i = 0; i < 21; ++i)
    for (i32 k = 0; k < 27; ++k) draw_dot(page, 50 + i * 32 + k, 280 - 2 * k), draw_dot(page, 50 + i * 32 + k, 230);
  TRACED traced(page);
  search(traced, {{50, 285, 750, 285}});
  EXPECT_TRUE(job.signatures.empty());
  for (const CLUMP* clump : traced.root.clumps) EXPECT_EQ(clump->aux, CELL_MAYBE);
}

TEST_F(SignatureRegions, ThePageKeepsOneForEachPlace) {
  sign(page, 100, 297, 5, 90);
  sign(page, 120, 420, 7, 110);
  TRACED traced(page);
  search(traced, {{80, 300, 480, 300}, {80, 423, 480, 423}});
  EXPECT_EQ(job.signatures.size(), 2);
  // The first place is searched a second time, and the count must stay at 2.
  search(traced, {{80, 300, 480, 300}});
  EXPECT_EQ(job.signatures.size(), 2);
}

}  // namespace
}  // namespace zenk
