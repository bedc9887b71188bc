// The module's door: checks what the host hands in, runs the body, and lets no exception out.
#include <mutex>
#include <utility>
#include <vector>

#include "Core/ocrclass/records/engine_state.h"
#include "Engine/chop/glyph_split.h"
#include "Engine/cpparse/colour_consolidation.h"
#include "Engine/linevote/vote_lines.h"
#include "Engine/pcon/rectangles/polygon_rectangles.h"
#include "Engine/pparse/records/decomp_flags.h"
#include "Engine/pparse/text_lines/letter_zones.h"
#include "Orvel/display/display.h"
#include "Orvel/finish/latin_merge.h"
#include "Orvel/finish/page_rules.h"
#include "Orvel/locate_zones.h"
#include "Orvel/mrc/mrc.h"
#include "Orvel/post_process.h"
#include "Orvel/recognize.h"
#include "Orvel/records/page_context.h"
#include "Orvel/services/image_area_services.h"
#include "Orvel/services/outline_rendering.h"
#include "Orvel/services/page_services.h"
#include "host/base/log.h"
#include "host/base/threads.h"
#include "thresholds/startup.h"
#include "zenk/known_resolution.h"
#include "zenk/static_objects.h"
#include "zenk/zenk.h"

// Puts C entry points in front of the engine's C++ functions. An export tests the host's raw
// pointers and hands a lambda to one of a few nested wrappers: guarded takes the engine's lock,
// records the error code and turns exceptions into codes; as_job also refuses calls from
// callbacks; on_page adds the handle check and the resolution correction. on_context serves
// reading and stays open to callbacks, and guarded_number serves exports that answer a number. The
// calls share the recursive lock, the count of open calls and the last error. CancelProcess goes
// around the lock so that it can reach a running job.
#define ZENK_EXPORT __attribute__((visibility("default")))

namespace zenk {
namespace {

// One thread at a time is in the engine: what it keeps from one stage to the next belongs to one job. A callback is on
// the thread that holds the lock, and passes.
std::unique_lock<std::recursive_mutex> engine_lock() {
  // The static runs the registration once, even when several threads arrive together, and the
  // comma only gives it a value to hold. It comes before the lock, so it relies on the language's
  // own guard for local statics.
  [[maybe_unused]] static const bool once = (keep_static_objects_at_exit(), true);
  return std::unique_lock(engine_critical_section.m);
}

// Hosts ask for the last error. Who has recorded it with what it is about knows best.
RECERR recorded(RECERR code) {
  // A code that is already the last error passes untouched, so the message of as_job's refusal
  // survives. A bare ERR_BAD_HANDLE from on_page is recorded here, with this place, unless it is
  // the last error already.
  return code == ERR_OK || code == zTorPeekLastError() ? code : zTorSetError(code, __FILE__, __LINE__);
}

// Every export but CancelProcess runs its body in here.
template <class BODY>
RECERR guarded(BODY&& body) {
  try {
    // Inside the try, since locking can throw as well. The lock is held until recorded() has
    // finished, and unwinding releases it before the catch block runs.
    const std::unique_lock lock = engine_lock();
    return recorded(body());
  } catch (...) {
    return error_of_exception(__FILE__, __LINE__);
  }
}

// For exports that answer a number: `failure` stands for every code.
template <class NUMBER, class BODY>
NUMBER guarded_number(NUMBER failure, BODY&& body) {
  // Stays as the answer when the body throws before the assignment. The lambda reports ERR_OK, so
  // a failure number that the body itself returns is not recorded as an error here.
  NUMBER answer = failure;
  guarded([&] {
    answer = body();
    return ERR_OK;
  });
  return answer;
}

// A call that may be in the middle of the engine's records while a callback of the host runs.
class OpenCall {
 public:
  // A count and not a flag, because reading calls nest: GetMargins from a callback of GetFrames
  // takes it from 1 to 2 and back to 1, and the outer call still counts as open. The destructor
  // lowers it on exceptions, too.
  OpenCall() { ++open_engine_calls(); }
  ~OpenCall() { --open_engine_calls(); }
  OpenCall(const OpenCall&) = delete;
  OpenCall& operator=(const OpenCall&) = delete;
};

// Runs what changes or drops records of the engine. A callback that asks for it would take them from under the call
// that it belongs to, and is refused.
template <class BODY>
RECERR as_job(BODY&& body) {
  return guarded([&]() -> RECERR {
    // Must be read under the lock. There, a count above 0 can only come from this thread, further
    // up its stack; read earlier, another thread's ordinary job would look like a callback and the
    // call would be refused instead of waiting.
    if (open_engine_calls() > 0)
      return zTorSetError(ERR_NO_CONTEXT, __FILE__, __LINE__, "called from a callback of the engine");
    const OpenCall call;
    return body();
  });
}

// Runs `body(page)` on the page behind the host's handle.
template <class BODY>
RECERR on_page(CPage* handle, BODY&& body) {
  return as_job([&]() -> RECERR {
    CPage* page = CPage::CheckHandle(handle);
    if (!page) return ERR_BAD_HANDLE;
    // Lives just as long as the body. An image with resolutions 1 and 200 is worked on as 200 by
    // 200, one with 0 and 0 as 300 by 300. Afterwards the old values return, so a resolution that
    // the body writes into such an image does not last.
    const KnownResolution resolution(*page);
    return body(*page);
  });
}

// Runs `body(context)`, which only reads, on what the engine keeps of the page since zone location.
template <class BODY>
RECERR on_context(CPage* handle, BODY&& body) {
  return guarded([&]() -> RECERR {
    CPage* page = CPage::CheckHandle(handle);
    if (!page) return ERR_BAD_HANDLE;
    const KnownResolution resolution(*page);
    // Open calls are not tested here, which lets callbacks ask about a page, but this one is
    // counted: a callback run by the body cannot start a job that would drop the context being
    // read.
    const OpenCall call;
    return page->engine_ctx ? body(*page->engine_ctx) : ERR_NO_CONTEXT;
  });
}

}  // namespace

ZENK_EXPORT pd_exc& pd_exc::operator=(pd_exc&&) { return *this; }
ZENK_EXPORT pd_exc& pd_exc::operator=(const pd_exc&) { return *this; }

extern "C" {

ZENK_EXPORT RECERR InitOrvel() { return ERR_OK; }
ZENK_EXPORT RECERR QuitOrvel() { return ERR_OK; }
ZENK_EXPORT RECERR InitRecognition() { return ERR_OK; }
// Needs no page but is a job all the same: it waits for the lock, and a callback cannot drop
// records that the call around it still uses.
ZENK_EXPORT RECERR ShutdownRecognition() { return as_job(shutdown_recognition); }

ZENK_EXPORT RECERR CancelProcess() {
  // Takes no lock: a running job holds it to the end, so a waiting cancel would come too late.
  // Nothing catches exceptions here either, so what this calls must neither throw nor block.
  engine_state().cancel(ERR_CANCELLED);
  return ERR_OK;
}

ZENK_EXPORT RECERR LocateOrvelZones(CPage* page, u32 descriptor, u32 flags, PROGRESS_CALLBACK callback, void* context) {
  return on_page(page, [&](CPage& p) { return locate_zones(p, descriptor, flags, callback, context); });
}

ZENK_EXPORT RECERR OrvelRecognize(CPage* page, PROGRESS_CALLBACK callback, void* context, KNOWN_LETTERS* known_letters,
                                  CLetterCont* letters, i32 tradeoff) {
  return on_page(page, [&](CPage& p) {
    // Tested inside on_page, so a bad page handle is reported before a missing container.
    return letters ? __OrvelRecognize(p, callback, context, known_letters, *letters, tradeoff) : ERR_NO_CONTEXT;
  });
}

ZENK_EXPORT RECERR OrvelPCON1(u32 session, CPage* page) {
  return on_page(page, [&](CPage& p) { return convert_letters(session, p); });
}

ZENK_EXPORT RECERR OrvelPostProcess(u32 session, CPage* page, bool mode_a, bool mode_b, bool mode_c, u32 flags) {
  return on_page(page, [&](CPage& p) { return __OrvelPostProcess(session, p, mode_a, mode_b, mode_c, flags); });
}

ZENK_EXPORT RECERR FreeOrvelData(CPage* page, bool keep) {
  return on_page(page, [&](CPage& p) { return free_orvel_data(p, keep); });
}

ZENK_EXPORT RECERR GetMargins(CPage* page, i32* box) {
  return on_context(page, [&](LocateOrvelCtx& known) { return box ? page_margins(known, box) : ERR_NO_CONTEXT; });
}

ZENK_EXPORT RECERR GetFrames(CPage* page, FRAME_CALLBACK callback, void* context) {
  return on_context(
      page, [&](LocateOrvelCtx& known) { return callback ? report_frames(known, callback, context) : ERR_NO_CONTEXT; });
}

ZENK_EXPORT i32 GetLineNumber(CPage* page, i32 zone) {
  return guarded_number(-1, [&] {
    const CPage* p = CPage::CheckHandle(page);
    // The order of the tests matters: the context and the range are settled before OCRZone is
    // asked. A bad page, a page without context and a zone out of range all give -1.
    return p && p->engine_ctx && zone >= 0 && zone < p->OCRZoneCount() ? zone_line_count(p->OCRZone(zone)) : -1;
  });
}

ZENK_EXPORT RECERR GetPPClumps(CPage* page, CLetterCont** letters) {
  return on_context(
      page, [&](LocateOrvelCtx& known) { return letters ? page_parse_letters(known, *letters) : ERR_NO_CONTEXT; });
}

ZENK_EXPORT RECERR GetCountSignatureArea(CPage* page, i32* count) {
  return on_context(page, [&](LocateOrvelCtx& known) {
    if (!count) return ERR_NO_CONTEXT;
    *count = signature_count(known);
    return ERR_OK;
  });
}

ZENK_EXPORT RECERR GetSignatureImage(CPage* page, u32 index, CPage** signature, tagRECT* area) {
  return on_context(page, [&](LocateOrvelCtx& known) {
    // cmp_less compares the unsigned index with the count by value; a plain < would turn a signed
    // count of -1 into 4294967295 and let nearly any index pass. The pointers come first, so the
    // count is not taken in vain.
    const bool answerable = signature && area && std::cmp_less(index, signature_count(known));
    return answerable ? signature_image(known, index, *signature, *area) : ERR_NO_CONTEXT;
  });
}

ZENK_EXPORT i32 CreateHorLineRects(CPage* page, tagRECT** rects) {
  // Set before anything can fail, so the host finds null after a bad handle or an exception, too.
  if (rects) *rects = nullptr;
  return guarded_number(0, [&] {
    CPage* p = CPage::CheckHandle(page);
    return p && rects ? horizontal_rule_rects(*p, *rects) : 0;
  });
}

ZENK_EXPORT RECERR ParseTable(CPage* page) { return on_page(page, parse_table); }
ZENK_EXPORT RECERR SegmentText(CPage* page) { return on_page(page, segment_text); }

ZENK_EXPORT RECERR RenderOCRImage(CPage* page, bool reorder_only) {
  return on_page(page, [&](CPage& p) { return render_ocr_image(p, reorder_only); });
}

ZENK_EXPORT RECERR GetLatinAreas(CPage* page, CLetterCont* letters) {
  // Calls the engine's function and not the export OrvelRecognize: on_page has a call open while
  // this runs, and as_job would refuse a second one.
  const READ_PAGE read = [](CPage& other) {
    const RECERR code = __OrvelRecognize(other, nullptr, nullptr, nullptr, other.GetLetters(), 0);
    // Releases the other page's data whether or not reading succeeded. The code is kept first, so
    // the answer is that of the reading and not of the release.
    free_orvel_data(other, false);
    return code;
  };
  return on_page(page, [&](CPage& p) { return letters ? merge_latin_letters_of(p, *letters, read) : ERR_NO_CONTEXT; });
}

ZENK_EXPORT RECERR VoteLines(CPage* page, DLIST<POLY_BASE>* outline_tree, ISLIST<POLY_REGN>* non_text,
                             const u8* palette) {
  // A null page has its own code; ERR_BAD_HANDLE is left for pointers that fail the handle check.
  if (!page) return recorded(ERR_NO_PAGE);
  return on_page(page, [&](CPage& p) -> RECERR {
    if (!outline_tree || !non_text) return ERR_OK;
    // Holds pointers only, in the order of the list; the regions stay where they are.
    std::vector<POLY_REGN*> blocks;
    for (POLY_REGN* block : *non_text) blocks.push_back(block);
    return vote_lines(p, *outline_tree, blocks, palette);
  });
}

ZENK_EXPORT RECERR OrvelLineRemoval(CImage* image, const IMAGE_AREA* area, RLINE** lines, i32* count, u32 flags,
                                    u32 parameter, const RLINE* user_lines, i32 user_count) {
  // True when just one of the two is null: lines given without count makes it false != true, which
  // is refused. The next line can therefore test lines alone and write both.
  if (!lines != !count) return recorded(ERR_NO_CONTEXT);
  if (lines) *lines = nullptr, *count = 0;
  if (!image) return recorded(ERR_NO_IMAGE);
  return as_job([&] {
    engine_state().allow();
    // The caller owns this image, so its old resolution is put back without asking a page whether
    // it is still there. The image has to outlive the body.
    const KnownResolution resolution(*image);
    return line_removal_main(*image, area, lines, count, flags, parameter, user_lines, user_count);
  });
}

ZENK_EXPORT RECERR OrvelSegmentation(CImage* image, const IMAGE_AREA* area, CLUMP_CALLBACK callback, void* context) {
  if (!callback) return recorded(ERR_NO_CONTEXT);
  if (!image) return recorded(ERR_NO_IMAGE);
  return as_job([&] {
    const KnownResolution resolution(*image);
    return segment_image(*image, area, callback, context);
  });
}

ZENK_EXPORT RECERR RemoveIncompleteObjects(CImage* image, const tagRECT* area, u32 max_hole) {
  if (!image) return recorded(ERR_NO_IMAGE);
  return as_job([&] {
    const KnownResolution resolution(*image);
    // Without an area the border is the edge of the whole image.
    return remove_incomplete_objects(*image, area ? *area : image->bounds(), max_hole);
  });
}

ZENK_EXPORT u32 ColorConsImage(PIXELS* image, u32 mode, PIXELS* indexed, u32* palette, i32 max_colours, u32** counts) {
  if (!image || !indexed || !palette || !counts) return 0;
  // The 0u makes the answer unsigned; a plain 0 would have the count pass through an int.
  return guarded_number(0u, [&] { return consolidate_image(*image, mode, *indexed, palette, max_colours, *counts); });
}

ZENK_EXPORT u32 ColorConsPalette(COLOUR_ITEM* items, i32 count, u32* palette, i32 max_colours) {
  // Null items are accepted with a count of 0, which is an empty list.
  if ((!items && count > 0) || count < 0 || !palette) return 0;
  return guarded_number(0u, [&] { return consolidate_palette(items, count, palette, max_colours); });
}

ZENK_EXPORT i32 orvel_vp_one(GLYPH_RECORD* glyph, i32 characters, u8 strategy, i32* cut) {
  if (!glyph || !cut) return -1;
  // Marks the cut as absent before the lock is taken, so a host that looks only at x is not misled
  // when splitting throws before it writes.
  cut[0] = -1;
  return guarded_number(-1, [&] { return split_glyph(*glyph, characters, strategy, cut); });
}

ZENK_EXPORT i32 Poly2Shapet(const POLY_VECT* polygon, tagRECT*& rects) {
  rects = nullptr;
  return polygon ? guarded_number(0, [&] { return Poly2Shape(*polygon, rects); }) : 0;
}

ZENK_EXPORT RECERR GetMrcLayersNew(CPage* page, u16 request, const tagRECT* area, MrcLayerSet** layers) {
  if (layers) *layers = nullptr;
  // Goes straight to locate_zones for the same reason as the reader in GetLatinAreas: the export
  // would be refused while this job is open.
  const PARSE_FOR_LAYERS parse = [](CPage& unknown) {
    constexpr u32 TEXT_AND_PICTURES = 0x40104;
    return locate_zones(unknown, TEXT_AND_PICTURES, DECOMP_LAYERS, nullptr, nullptr);
  };
  return on_page(page,
                 [&](CPage& p) { return layers ? get_mrc_layers(p, request, area, parse, *layers) : ERR_NO_CONTEXT; });
}

ZENK_EXPORT RECERR DeleteMrcLayers(MrcLayerSet* layers) {
  // Null counts as already deleted. A set is released under the lock but not as a job, so a
  // callback may do it.
  return layers ? guarded([&] { return delete_mrc_layers(*layers); }) : ERR_OK;
}

ZENK_EXPORT RECERR DeleteMrcInfo(MrcClass* info) {
  // The comma drops whatever the release returns; only an exception can make this fail.
  return info ? guarded([&] { return release_layer_info(*info), ERR_OK; }) : ERR_OK;
}

ZENK_EXPORT RECERR ConsolidateBG(CPage* page, i32 mode, CImage* image, i32 max_step, CImage** result) {
  if (result) *result = nullptr;
  // The page is checked and has its resolutions corrected, but the body works on the image alone.
  return on_page(page, [&](CPage&) {
    if (!result) return ERR_NO_CONTEXT;
    return image ? consolidate_background(mode, *image, max_step, *result) : ERR_NO_IMAGE;
  });
}

ZENK_EXPORT RECERR GetMrcMemLayers(CPage* page, MrcMemLayerSet** layers) {
  if (layers) *layers = nullptr;
  // page_layer_info is run and its result dropped; the answer is ERR_NO_CONTEXT unless it throws,
  // and the host's pointer stays null.
  return on_page(page, [](CPage& p) { return page_layer_info(p), ERR_NO_CONTEXT; });
}

ZENK_EXPORT RECERR LoadMrcMemLayers(MrcMemLayerSet* layers, CPage** page) {
  // The refusal happens outside guarded, so it has to be recorded by hand.
  return layers && page ? guarded([&] { return load_memory_layers(*layers, *page); }) : recorded(ERR_NO_CONTEXT);
}

ZENK_EXPORT RECERR DeleteMrcMemLayers(MrcMemLayerSet* layers) {
  return layers ? guarded([&] { return delete_memory_layers(*layers); }) : ERR_OK;
}

ZENK_EXPORT i32 show_page_impl(const char* title, CPage* page, void* view, i32 level) {
  return guarded_number(0, [&] { return show_page_view(title, page, view, level); });
}

ZENK_EXPORT i32 show_voq_impl(CPage* page, u32 extra_a, u32 extra_b) {
  return guarded_number(0, [&] { return show_module_view(page, extra_a, extra_b); });
}

ZENK_EXPORT void show_page_close() {
  leave_page_view();  // else the lock would stay with a stage that waits
  // Has to follow leave_page_view: a stage waiting in a view holds the lock that this call needs,
  // and both would wait for each other.
  guarded([] {
    close_page_view();
    return ERR_OK;
  });
}

ZENK_EXPORT void DrawVOQUI(const VOQ_GLYPH* glyph) {
  // There is no result to return, so the code is dropped; an exception still ends here and does
  // not reach the host.
  guarded([&] {
    draw_module_glyph(glyph);
    return ERR_OK;
  });
}

ZENK_EXPORT u32 GetVOQCtrls(u16* values, i32 count, u32* a, u32* b, u32* c) {
  if ((!values && count > 0) || !a || !b || !c) return 0;
  return guarded_number(0u, [&] { return module_controls(values, count, *a, *b, *c); });
}

}  // extern "C"
}  // namespace zenk
