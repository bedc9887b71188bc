// The clumps of a text whose letters touch, each with the rows of its line.
#pragma once

#include <vector>

#include "Core/ocrclass/outlines/image_outlines.h"
#include "Core/ocrclass/records/chain_outline.h"
#include "Core/ocrclass/records/clump.h"
#include "Core/ocrclass/records/letter.h"
#include "Core/ocrclass/records/region.h"
#include "drawn/touching_text.h"

namespace zenk {

// The tree is declared before the region, because the region is made from it in the initialiser
// and refers into it.
struct TOUCHING_CLUMPS {
  POLY_LIST tree;
  POLY_REGN& region;

  explicit TOUCHING_CLUMPS(drawn::TouchingText& text)
      : region(region_from_box(text.image.width, text.image.height, tree)) {
    const PIXELS bitmap(text.image);
    load_outlines_into_tree(bitmap, tree, false);
    // Rows that no letter covers keep -1. The extra entry allows for a middle that falls on the
    // height itself.
    std::vector<i32> line_of_row(static_cast<std::size_t>(text.image.height) + 1, -1);
    for (const drawn::Letter& letter : text.letters)
      for (i32 y = letter.box.top; y < letter.box.bottom; ++y) line_of_row[y] = letter.line;
    for (POLY_BASE* node : region.children) {
      POLY_STEP* outline = as_outline(node);
      // The middle row decides the line: a box from 40 to 61 looks at row 50. Nodes whose middle
      // lies on no line get no clump.
      const i32 line = line_of_row[(node->box.y0 + node->box.y1) / 2];
      if (!outline || line < 0) continue;
      CLUMP* clump = clump_from_outline(*outline).release();
      region.clumps.append_at_end(clump);
      const drawn::TouchingText::Rows& rows = text.rows[line];
      clump_set_ranges(*clump, rows.baseline, rows.x_line, rows.cap_line, rows.descender_line);
    }
    // A second pass, since each letter needs the clump after its own as its end, and that is in
    // the list only now.
    for (CLUMP* clump : region.clumps) letter_for_clump(*clump, region.clumps.get_next(clump));
  }
};

}  // namespace zenk
