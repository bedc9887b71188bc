/*
 * Builds small regions out of hand-made lines and checks which alignment region_line_metrics gives
 * them. Each case lists the left and right ends of its lines, set_lines turns these into boxes,
 * clumps and words, and the result is then read back from the region itself. Indents, a short last
 * line and ends that are a pixel off are mixed in to show what a class tolerates.
 */
#include "Core/ocrclass/regions/line_alignment.h"

#include <gtest/gtest.h>

#include <vector>

#include "Core/ocrclass/records/clump.h"
#include "Core/ocrclass/records/region.h"
#include "Core/ocrclass/records/text_line.h"
#include "Core/ocrclass/records/word_lattice.h"
#include "Core/ocrclass/records/zone_part.h"

namespace zenk {
namespace {

constexpr i32 LEFT = 100, RIGHT = 500, PITCH = 40;

struct EXTENT {
  i32 left, right;
  i32 size = 16;
  i32 column = 0;  // 1: beside the line before it
};

// A region with a line for each extent, its first word 60 pixels wide.
void set_lines(POLY_REGN& region, const std::vector<EXTENT>& extents) {
  vect_set_box(region, {LEFT, 0, RIGHT + 20, 2000});
  i32 y = 0;
  for (const EXTENT& e : extents) {
    if (e.column == 0) y += PITCH;
    auto* line = new LINE_REC;
    // The box reaches 10 pixels past e.right because it takes in the closing space, while the text
    // itself ends where that space begins. For {100, 500} the box runs from 100 to 510 and the
    // last clump from 500 to 510.
    line->box = {e.left, y, e.right + 10, y + 24};
    line->size = static_cast<f32>(e.size);
    // The two ends must differ, since the comparison with e.left decides whether a clump becomes
    // the line's first or its last.
    for (const i32 x : {e.left, e.right}) {  // a letter, and the space at the end
      auto* clump = new CLUMP;
      clump->box = {x, y, x + 10, y + 24};
      region.clumps.append_at_end(clump);
      (x == e.left ? line->first_clump : line->last_clump) = clump;
    }
    auto* word = new WORD_REC;
    word->box = {e.left, y, e.left + 60, y + 24};
    region.words.append_at_end(word);
    line->first_word = word;
    region.lines.append_at_end(line);
  }
}

TEST(LineAlignment, Classes) {
  const struct {
    const char* what;
    std::vector<EXTENT> lines;
    POLY_REGN::ALIGNMENT alignment;
  } cases[] = {
      {"no line", {}, POLY_REGN::TOO_FEW_LINES},
      {"one line", {{100, 500}}, POLY_REGN::TOO_FEW_LINES},
      {"sizes that differ", {{100, 500, 40}, {100, 500, 16}, {100, 500, 40}}, POLY_REGN::TOO_FEW_LINES},
      {"a paragraph", {{130, 500}, {100, 501}, {100, 499}, {101, 500}, {100, 250}}, POLY_REGN::JUSTIFIED},
      {"ragged on the right", {{100, 470}, {100, 500}, {101, 455}, {100, 480}, {100, 496}}, POLY_REGN::FLUSH_LEFT},
      {"ragged on the left", {{130, 500}, {100, 500}, {145, 501}, {120, 500}, {104, 500}}, POLY_REGN::FLUSH_RIGHT},
      {"centred", {{200, 400}, {120, 480}, {250, 350}, {160, 440}, {230, 370}}, POLY_REGN::CENTRED},
      {"a poem", {{100, 300}, {150, 420}, {190, 350}, {230, 500}, {120, 380}}, POLY_REGN::RAGGED},
      {"four columns",
       {{100, 170},
        {200, 270, 16, 1},
        {300, 370, 16, 1},
        {400, 470, 16, 1},
        {100, 170},
        {200, 270, 16, 1},
        {300, 370, 16, 1},
        {400, 470, 16, 1},
        {100, 170},
        {200, 270, 16, 1},
        {300, 370, 16, 1},
        {400, 470, 16, 1}},
       POLY_REGN::SIDE_BY_SIDE},
  };
  for (const auto& c : cases) {
    POLY_REGN region;
    set_lines(region, c.lines);
    region_line_metrics(region);
    EXPECT_EQ(region.alignment, c.alignment) << c.what;
    if (c.alignment == POLY_REGN::JUSTIFIED) {
      // The margins must come out exact although the first line is indented to 130, the last one
      // ends at 250 and others are a pixel off.
      EXPECT_EQ(region.left_margin, LEFT);
      EXPECT_EQ(region.right_margin, RIGHT);
    }
  }
}

}  // namespace
}  // namespace zenk
