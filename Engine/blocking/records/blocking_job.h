// What one pass of blocking over a page works with.
#pragma once

#include <functional>
#include <vector>

#include "Core/ocrclass/records/outline_node.h"
#include "Engine/pparse/records/parse_job.h"
#include "host/image/image.h"

namespace zenk {

struct POLY_REGN;

// What a clump looks like by itself, as a letter: its code, or 0. Leaves nothing behind.
using LETTER_GLIMPSE = std::function<u16(CLUMP& clump, const DLIST<CLUMP>& clumps, POLY_REGN& text)>;

// One pass over a page. The lists only refer to regions, which stand in the tree.
struct BlockingJob {
  const PIXELS& image;
  POLY_LIST& tree;
  std::vector<POLY_REGN*>& text_regions;
  std::vector<POLY_REGN*>& nontext_regions;
  POLY_LIST& columns;             // gets the page's columns, and one NOISE_REGN around its content
  i32 classifier = 16;            // to read letters with; 16 none
  CLUMP_READER reader;            // reads what blocking has cut or joined; may be empty
  LETTER_GLIMPSE glimpse = {};    // for steps that only a few letters can settle; may be empty
  u32 flags = 0;                  // DECOMP_FLAG
  const u8* palette = nullptr;    // of the regions' colours, 256 x (R, G, B)
  bool orientation_known = true;  // else blocking finds out
  bool one_line_regions = false;  // made from zones
  bool textual_pdf = false;
  bool keep_table_text = false;                 // texts of a table stay apart
  i32 legal_pleading = 0;                       // numbered lines, as courts want them
  u32 max_line_count = 0;                       // the host's hint; 0 none
  std::function<void(i32 percent)> progress{};  // told how much is done; may stop the job
  f32 gradient = 0;                             // out: skew, dy / dx
};

}  // namespace zenk
