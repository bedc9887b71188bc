// The page as the control tool shows it: its image, the engine's records over it, and what the host has got so far.
//
// DISPLAY_CONTROLS say what is drawn. The image stays where it is while only these change.
#pragma once

#include <memory>
#include <span>
#include <vector>

#include "Core/ocrclass/records/region.h"
#include "Engine/pparse/records/cell_map.h"
#include "Orvel/display/patterns/pattern_capture.h"
#include "Orvel/display/records/display_controls.h"
#include "host/page/page.h"

namespace zenk {

class MANWIN;

// What is there to draw. Any part may be missing.
struct PAGE_PARTS {
  CPage* page = nullptr;
  const CImage* image = nullptr;
  const CellMap* cell_map = nullptr;
  std::vector<const POLY_LIST*> outline_lists;
  const POLY_LIST* outline_tree = nullptr;
  std::span<POLY_REGN* const> text_blocks;
  std::span<const CAPTURED_LETTER> captured;
};

// What the developer has clicked on: it is framed, and may be told of.
struct PICKED_RECORD {
  const void* record = nullptr;
  I2BOX box;
};

void page_view_draw(DISPLAY_CONTROLS& controls, MANWIN* window, const PAGE_PARTS& parts, const PICKED_RECORD& picked);
// What the engine keeps of the page, and the page's own results.
void page_view_draw_page(DISPLAY_CONTROLS& controls, MANWIN* window, CPage& page, const PICKED_RECORD& picked,
                         std::span<const CAPTURED_LETTER> captured = {});
// The image that the controls choose; null when the page has none.
const CImage* page_view_image(const DISPLAY_CONTROLS& controls, const CPage& page);
void page_view_reset();  // the next drawing begins with the image

// The cells of a table zone, each side in the colour of its border.
void table_view_draw(const CZone& zone, MANWIN& window);

// --- What lies at a point ---

// The deepest region around it, or the outline there; null when there is none.
POLY_BASE* object_at_point(I2COORD point, const DLIST<POLY_BASE>& tree);
// The region, line, word, clump or cut there, whichever `report` of the controls is to tell of.
PICKED_RECORD record_at_point(i32 report, I2COORD point, std::span<POLY_REGN* const> text_blocks);

// A copy of a region's ink, so that a step may judge it anew. `clump`, of the region, becomes its copy.
std::unique_ptr<POLY_REGN> region_for_trial(const POLY_REGN& region, const CLUMP** clump = nullptr);

enum INSPECTION : i32 {
  INSPECT_PROFILE = 2,
  INSPECT_GREENBELT = 16,
  INSPECT_VOTE = 32,
  INSPECT_ROWS = 64,
  INSPECT_COLUMNS = 256
};
// Shows how page parse judges the clump that the developer clicks on, until he clicks on none. Works on copies.
void object_inspect_loop(INSPECTION kind, MANWIN& window, std::span<POLY_REGN* const> text_blocks, const PIXELS& image);
void object_inspect_page(INSPECTION kind, MANWIN& window, const CPage& page);

}  // namespace zenk
