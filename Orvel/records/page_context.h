// What the engine keeps of a page from zone location on: its outlines and regions, and how the host wants it read.
//
// A context hangs on its page (CPage::engine_ctx), at most one at a time. It ends with release_page_context: at the end
// of the page's job, before the page is located anew, with the page, or with the module. Lists of blocks only refer to
// regions; the tree owns them.
#pragma once

#include <memory>
#include <vector>

#include "Core/ocrclass/places/box_grid.h"
#include "Core/ocrclass/records/outline_node.h"
#include "Core/ocrclass/rule_edges/line_segments.h"
#include "Engine/pparse/records/cell_map.h"
#include "host/image/image.h"
#include "host/page/layers.h"
#include "host/page/page.h"
#include "host/page/recognition.h"

namespace zenk {

struct POLY_REGN;
struct TaggedPdfParse;

inline constexpr i32 NO_CLASSIFIER = 16;  // classifiers are 0 to 15

struct LocateOrvelCtx {
  CPage& page;
  const PROGRESS_CALLBACK callback;  // may be null
  void* const callback_context;
  u32 descriptor;         // of the run; the page keeps the host's own
  const u32 flags;        // DECOMP_FLAG
  i32 progress_base = 0;  // percent that the host has done before

  // The page image as the engine sees it, until ReleaseCtxImage.
  CImage view_image;                 // a copy: steps erase in it
  PIXELS pixels;                     // on view_image
  CellMap cell_map;                  // the host's own pictures, until page parse takes the map
  std::vector<tagRECT> photographs;  // that the greys of the scan show

  POLY_LIST outline_tree;
  POLY_LIST colour_tree;  // of the colour parse
  std::vector<POLY_REGN*> text_blocks, nontext_blocks;
  POLY_LIST signatures;
  POLY_LIST columns;  // of blocking: column regions, and one NOISE_REGN around the page's content
  LINE_LISTS lines;   // straight edges that line removal left, by direction

  i32 classifier = NO_CLASSIFIER;
  i32 filling_method = 1;                      // as CZone's
  bool grey_preprocessed = false;              // image 2 was grey
  bool from_input_image = false;               // parsed from image 0
  i32 tagged_pdf_mode = 0;                     // not 0: the zones come from the tags of a PDF
  std::unique_ptr<TaggedPdfParse> tagged_pdf;  // what they came to
  bool redo_requested = false;                 // the developer wants to see the parse again
  bool imagettes_built = false;
  bool is_read = false;     // its lines are words now: another reading needs the page anew
  f32 page_gradient = 0;    // skew as blocking measured it, dy / dx
  std::vector<u8> palette;  // of the colour parse: 256 x (R, G, B), or empty
  std::unique_ptr<CImage> palette_images[2];
  std::unique_ptr<CImage> cell_map_image;  // 255 where the page holds no text
  std::unique_ptr<CLetterCont> page_parse_letters;
  std::vector<XY_BOX> reference_boxes;  // of a test run

  LocateOrvelCtx(CPage& of_page, u32 page_descriptor, u32 decomp_flags, PROGRESS_CALLBACK progress = nullptr,
                 void* progress_context = nullptr);
  ~LocateOrvelCtx();
  LocateOrvelCtx(const LocateOrvelCtx&) = delete;
  LocateOrvelCtx& operator=(const LocateOrvelCtx&) = delete;

  // Copies the page's image 3 into the view, when there is one.
  RECERR load_view();
  // Tells the host that so many percent of the run are done. The code with which the run is to end: the callback's
  // answer, or that of a wish to stop.
  RECERR report_progress(i32 percent) const;
};

// Hangs the context on its page in place of an older one.
LocateOrvelCtx& attach_page_context(std::unique_ptr<LocateOrvelCtx> context);
// The page's zones lose their links to the engine's regions.
void release_page_context(CPage& page);
// The page's slot for layers, filled on first use.
MrcClass& page_layer_info(CPage& page);
void release_layer_info(MrcClass& info);
// The end of zone location: frees what later steps do not need.
void ReleaseCtxImage(LocateOrvelCtx& context);

}  // namespace zenk
