// The exported functions of the module. A host includes this file and nothing else of the engine.
//
// For each page: LocateOrvelZones, OrvelRecognize, OrvelPCON1, OrvelPostProcess, then FreeOrvelData unless all went
// well.
//
// Threads may read pages side by side, each its own, and the process may end meanwhile. One call at a time is in the
// engine, and the others wait: to read several pages at once takes several processes. Only CancelProcess never waits,
// so that it may come from anywhere, a signal handler included.
//
// A callback may call CancelProcess, and what only tells of a page (GetMargins to CreateHorLineRects below). All else
// that works on pages and images is refused there with ERR_NO_CONTEXT and changes nothing. Nor may a callback delete
// the page, or wait for another thread that calls the engine.
//
// A RECERR is 0 or a code of host/types.h, also where a callback of the host throws. Functions that answer a number say
// what they answer on failure. A page that is no living one gives ERR_BAD_HANDLE, a null result pointer ERR_NO_CONTEXT,
// and a service that needs the engine's analysis of a page ERR_NO_CONTEXT before zone location and after the release.
// Arrays handed out are released with D_RmFree, objects with delete.
#pragma once

#if __cplusplus < 202002L
#error "Zenk's headers need C++20: compile with -std=c++20 or later"
#endif

#include "host/image/colour_item.h"
#include "host/image/glyph_record.h"
#include "host/page/known_letters.h"
#include "host/page/recognition.h"

namespace zenk {

template <class>
class DLIST;
template <class>
class ISLIST;
struct MrcLayerSet;
struct MrcMemLayerSet;
struct POLY_REGN;
struct POLY_VECT;
struct VOQ_GLYPH;

// An empty record; assigning changes nothing.
struct pd_exc {
  pd_exc() = default;
  pd_exc(const pd_exc&) = default;
  pd_exc& operator=(pd_exc&&);
  pd_exc& operator=(const pd_exc&);
};

extern "C" {

// --- The job ---

// These three do nothing: everything is set up by the first page that needs it.
RECERR InitOrvel();
RECERR QuitOrvel();
RECERR InitRecognition();
// Drops what is kept between pages. The next page sets it up again.
RECERR ShutdownRecognition();
// Stops the running job, whichever thread it is on, at its next checkpoint; it then answers ERR_CANCELLED.
RECERR CancelProcess();

// Finds the page's zones. `descriptor` is 0x40404 for an ordinary page. Run again, it replaces the zones that it has
// made and adds no rule twice; the host's own stay.
RECERR LocateOrvelZones(CPage* page, u32 descriptor, u32 flags, PROGRESS_CALLBACK callback, void* context);
// Reads the page into `letters`, behind what stands there; locates its zones first when that has not been done.
// `known_letters` may be null.
RECERR OrvelRecognize(CPage* page, PROGRESS_CALLBACK callback, void* context, KNOWN_LETTERS* known_letters,
                      CLetterCont* letters, i32 tradeoff);
// Gives the page's letters their font attributes. `session` is that of the host's settings: kGetSID() of
// host/base/settings.h, here and below.
RECERR OrvelPCON1(u32 session, CPage* page);
// Tables, frames, rules, leaders and colours; simplifies the zones and releases the engine's data of the page.
RECERR OrvelPostProcess(u32 session, CPage* page, bool mode_a, bool mode_b, bool mode_c, u32 flags);
RECERR FreeOrvelData(CPage* page, bool keep);

// --- What the engine knows of a page ---

RECERR GetMargins(CPage* page, i32* box);  // left, top, right, bottom
RECERR GetFrames(CPage* page, FRAME_CALLBACK callback, void* context);
i32 GetLineNumber(CPage* page, i32 zone);  // text lines of an OCR zone; -1: no such zone of text
// The letters of the zones as boxes, line by line, in a container that the caller deletes. Their code is "~" until the
// page is read.
RECERR GetPPClumps(CPage* page, CLetterCont** letters);
RECERR GetCountSignatureArea(CPage* page, i32* count);
// A new page with the signature as image 2. `area` goes in, and comes back as the signature's box when that is known.
RECERR GetSignatureImage(CPage* page, u32 index, CPage** signature, tagRECT* area);
i32 CreateHorLineRects(CPage* page, tagRECT** rects);  // boxes of the horizontal rules; their number, 0 on failure

// --- Services on pages ---

RECERR ParseTable(CPage* page);   // the table in user zone 0
RECERR SegmentText(CPage* page);  // zones out of the letters that the page has
RECERR RenderOCRImage(CPage* page, bool reorder_only);
RECERR GetLatinAreas(CPage* page, CLetterCont* letters);
// Settles the page's rules against those of the engine's analysis; without an analysis: nothing.
RECERR VoteLines(CPage* page, DLIST<POLY_BASE>* outline_tree, ISLIST<POLY_REGN>* non_text, const u8* palette);

// --- Services on images ---

// Finds rule lines and, in a 1-bit image, erases them. `lines` and `count` may be null together.
RECERR OrvelLineRemoval(CImage* image, const IMAGE_AREA* area, RLINE** lines, i32* count, u32 flags, u32 parameter,
                        const RLINE* user_lines, i32 user_count);
RECERR OrvelSegmentation(CImage* image, const IMAGE_AREA* area, CLUMP_CALLBACK callback, void* context);
// Erases what the rectangle's border cuts through.
RECERR RemoveIncompleteObjects(CImage* image, const tagRECT* area, u32 max_hole);
// Merge similar colours. Palettes have 256 entries 0x00BBGGRR. The number of colours left, 0 on failure.
u32 ColorConsImage(PIXELS* image, u32 mode, PIXELS* indexed, u32* palette, i32 max_colours, u32** counts);
u32 ColorConsPalette(COLOUR_ITEM* items, i32 count, u32* palette, i32 max_colours);
// One cut through a glyph that holds several characters: x, y, dx, dy. 1 when there is one, else -1.
i32 orvel_vp_one(GLYPH_RECORD* glyph, i32 characters, u8 strategy, i32* cut);
// The rectangles that cover a polygon; their number, 0 on failure. The array is the caller's, who releases it with
// free_shape_rects, also when it is empty.
i32 Poly2Shapet(const POLY_VECT* polygon, tagRECT*& rects);
void free_shape_rects(tagRECT* rects);

// --- Mixed-raster layers ---

// What a set holds, and the bits of `request`, tells host/page/layers.h. The page must be grey or colour. Zones that
// were located with the flag 0x400000 serve the layers, too; else the page is parsed for them alone. `area` lies in
// image 2; null: the whole page.
RECERR GetMrcLayersNew(CPage* page, u16 request, const tagRECT* area, MrcLayerSet** layers);
RECERR DeleteMrcLayers(MrcLayerSet* layers);
RECERR DeleteMrcInfo(MrcClass* info);
RECERR ConsolidateBG(CPage* page, i32 mode, CImage* image, i32 max_step, CImage** result);
RECERR GetMrcMemLayers(CPage* page, MrcMemLayerSet** layers);  // never hands out any
// Makes a page of layers that are image files in memory; it is the caller's.
RECERR LoadMrcMemLayers(MrcMemLayerSet* layers, CPage** page);
// Frees a set that was made with malloc, as were its entries and their data.
RECERR DeleteMrcMemLayers(MrcMemLayerSet* layers);

// --- Debug views: nothing unless the threshold zenk_show_page is set ---

i32 show_page_impl(const char* title, CPage* page, void* view, i32 level);
i32 show_voq_impl(CPage* page, u32 extra_a, u32 extra_b);
void show_page_close();
void DrawVOQUI(const VOQ_GLYPH* glyph);
u32 GetVOQCtrls(u16* values, i32 count, u32* a, u32* b, u32* c);  // answers the last one

}  // extern "C"
}  // namespace zenk
