// One run of page parse, and one region of it on its way through the stages.
#pragma once

#include <chrono>
#include <functional>
#include <vector>

#include "Core/ocrclass/records/engine_state.h"
#include "Core/ocrclass/records/region.h"
#include "Engine/pparse/records/cell_map.h"
#include "Engine/pparse/records/decomp_flags.h"
#include "host/image/image.h"
#include "host/page/recognition.h"

namespace zenk {

struct LETTER_REC;
struct LINE_LISTS;

// Reads a letter of one of the clumps and gives it candidates. The region is the text around it, or null.
using CLUMP_READER = std::function<void(LETTER_REC& letter, DLIST<CLUMP>& clumps, POLY_REGN* text)>;

struct ParseJob {
  const PIXELS& image;  // 1 bit
  // The page's outlines. Regions in it say where to look and what may become of them; without any, the whole image is
  // parsed. It comes back as the tree of regions.
  POLY_LIST& tree;

  u32 flags = 0;                      // DECOMP_FLAG
  const CImage* noise_map = nullptr;  // a byte for noise_scale x noise_scale pixels: 0 clean, 4 strong, else weak
  i32 noise_scale = 8;
  const CellMap* enclosing_map = nullptr;  // of the whole page: what is known to be graphic
  CLUMP_READER reader;                     // may be empty
  LINE_LISTS* lines = nullptr;             // keeps the straight edges that line removal found and left

  bool mark_small_shapes = false;  // tiny outlines count as fairly straight
  bool pdf_page = false;           // drawn by a PDF, not scanned
  bool keep_table_text = false;    // texts of a table stay apart
  bool tree_ready = false;         // outlines are loaded, lines removed and clumps marked
  bool find_signatures = false;
  bool despeckle_test = false;            // may end with `speckled`
  std::chrono::milliseconds time_out{0};  // 0: none

  // Of a page that a PDF file drew. Puts the zones of its text on the page, in place of those that are there, and gives
  // the places of text with drawn rules in it.
  std::function<std::vector<tagRECT>(CPage& page)> DecompPdf;
  std::function<RECERR(CImage& text)> remove_lines;  // takes the rules out of such a place

  // With a callback, nothing but clumps is looked for: it gets the box of each.
  CLUMP_CALLBACK clump_callback = nullptr;
  void* callback_context = nullptr;

  // Results. The regions stand in the tree.
  std::vector<POLY_REGN*> text_regions;     // in reading order
  std::vector<POLY_REGN*> nontext_regions;  // pictures, tables and all other blocks
  POLY_LIST signatures;                     // SIGN_REGN
  bool speckled = false;  // too many specks: the tree holds no outlines; to be called again with a cleaner image

  // Set by the parse for its stages.
  CImage screens;            // a second noise map, a byte a cell: find_dot_screens
  bool textual_pdf = false;  // the page's PDF tells its letters
  CellMap pdf_letters;       // where they stand, on a map of the page

  bool lenient() const { return flags & DECOMP_LENIENT; }
  bool vertical_text() const { return flags & DECOMP_VERTICAL; }
  // To be tested in every loop over top nodes, outlines or clumps: what runs then returns at once.
  bool cancelled() const { return engine_state().cancelled(); }
};

// What a stage works on. It may change the region, its clumps and children, and the maps.
struct StageContext {
  ParseJob& job;
  POLY_REGN& region;
  TTBK_INFO& maps;
  CellMap blocks;  // CELL_HTEXT and CELL_VTEXT in blocks of text lines; empty: no such map was made

  StageContext(ParseJob& parse_job, POLY_REGN& parsed_region)
      : job(parse_job), region(parsed_region), maps(region_maps(parsed_region)) {}
  i32 x_res() const { return job.image.x_resolution(); }
  i32 y_res() const { return job.image.y_resolution(); }
};

}  // namespace zenk
