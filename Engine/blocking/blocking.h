// Blocking: from the text regions of page parse to text lines with baselines, and from those to the regions' polygons.
//
// Regions that belong together are joined and get their outlines. Lines that stay with their regions are to be written,
// and all that needs them; vertical text stays as page parse made it.
#pragma once

#include <vector>

#include "Core/ocrclass/records/outline_node.h"
#include "host/image/image.h"

namespace zenk {

struct LINE_REC;
struct POLY_REGN;

// One pass over a page. The lists only refer to regions, which stand in the tree.
struct BlockingJob {
  const PIXELS& image;
  POLY_LIST& tree;
  std::vector<POLY_REGN*>& text_regions;
  std::vector<POLY_REGN*>& nontext_regions;
  POLY_LIST& columns;             // gets the page's columns, and one NOISE_REGN around its content
  i32 classifier = 16;            // to read letters with; 16 none
  u32 flags = 0;                  // DECOMP_FLAG
  const u8* palette = nullptr;    // of the regions' colours, 256 x (R, G, B)
  bool orientation_known = true;  // else blocking finds out
  bool one_line_regions = false;  // made from zones
  bool textual_pdf = false;
  bool keep_table_text = false;  // texts of a table stay apart
  bool vertical_pass = false;    // the regions are turned by a quarter
  i32 legal_pleading = 0;        // numbered lines, as courts want them
  u32 max_line_count = 0;        // the host's hint; 0 none
  f32 gradient = 0;              // out: skew, dy / dx
};

// Records that blocking hangs on lines and regions, for those that are made without it.
void add_blocking_record(LINE_REC& line);
void add_blocking_record(POLY_REGN& region);
// Turns the clumps of a line back to the right with their page, whose height before that turn is given.
void bk_line_mark_clumps(LINE_REC& line, i32 page_height);

i32 BlockingPipeline(BlockingJob& job);  // 1: the page lies on its side, and is to be turned first; else 0
void PolygonPipeline(BlockingJob& job);
void reconcile_regions(BlockingJob& job);  // text and non-text against each other

}  // namespace zenk
