// Draws the engine's records over the page: regions, lines, words, letters, clumps and cuts, as DISPLAY_CONTROLS asks.
//
// What the developer has picked in the picture is told in the text window "Class Dump".
#pragma once

#include <memory>
#include <string>

#include "Core/ocrclass/records/chain_outline.h"
#include "Core/ocrclass/records/chop_point.h"
#include "Core/ocrclass/records/clump.h"
#include "Core/ocrclass/records/region.h"
#include "Core/ocrclass/records/word_lattice.h"
#include "Orvel/display/records/display_controls.h"
#include "host/image/debug_window.h"

namespace zenk {

struct BK_REGN;

// What all views of one redraw share.
struct VIEW_JOB {
  const DISPLAY_CONTROLS& controls;
  MANWIN& window;
  I2BOX page;
  const void* picked = nullptr;  // the record that was clicked on
  i32 regions = 0;               // drawn so far
  i32 label_bottom = 0;          // of the last label, so that the next one does not cover it
  std::unique_ptr<MANWIN> class_dump = nullptr;

  MANWIN* dump();  // made when something is told
};

// --- region_views ---

void region_view_draw(VIEW_JOB& job, POLY_REGN& region, i32 depth = 0);  // with all regions below it
// "3 x_height=21.5": the statistic that the controls choose. 1 to 12 are the region's own, 13 to 37 are of blocking.
std::string region_stat_label(const DISPLAY_CONTROLS& controls, const POLY_REGN& region, i32 number);
void line_view_draw(VIEW_JOB& job, const LINE_REC& line);
// Whether a picked record belongs to the region: a line, word or clump of it.
bool object_in_region(const void* object, const POLY_REGN& region);

// --- clump_views ---

void word_view_draw(VIEW_JOB& job, const WORD_ALT& word);  // its readings
void word_letters_draw(VIEW_JOB& job, const WORD_REC& word, const POLY_REGN& region);
// `level` is the nesting depth of the region; in_parent: it has one.
void clump_view_draw(VIEW_JOB& job, const CLUMP& clump, i32 level, bool in_parent);
void chop_view_draw(VIEW_JOB& job, const CHOP_PT& chop);

// Calls use(chop) for the chop points of all outlines of the clump.
template <class F>
void for_chops(const CLUMP& clump, F&& use) {
  for (const POLY_STEP* outline : clump.outlines)
    poly_tree_visit(static_cast<const POLY_BASE&>(*outline), [&use](const POLY_BASE& node) {
      if (const POLY_STEP* chain = as_outline(&node))
        for (const CHOP_PT* chop : chain->chops) use(*chop);
    });
}

}  // namespace zenk
