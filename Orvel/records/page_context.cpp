/*
 * Manages what the engine hangs on a page: the context and the layer info, both owned through raw
 * pointers in the page. A register lists each page that has at least one of them, and everything
 * that fills or empties a slot keeps it up to date. Through it the data is released when the
 * module ends, and through a hook when a page dies.
 */
#include "Orvel/records/page_context.h"

#include <algorithm>
#include <mutex>
#include <unordered_set>

#include "Core/debug/debug_image.h"
#include "Core/debug/debug_windows.h"
#include "Core/ocrclass/records/engine_state.h"
#include "Core/ocrclass/records/region.h"
#include "Engine/tagged/records/tag_records.h"
#include "host/image/image_ops.h"
#include "thresholds/job_thresholds.h"
#include "thresholds/startup.h"

namespace zenk {

namespace {

constexpr i32 ZONE_LOCATION = 3;  // stage of the progress record
constexpr i32 PALETTE_IMAGE_BITS = 8;

// A page may die on any thread, also while another is in the engine.
void release_all(CPage& page) {
  release_page_context(page);
  if (page.mrc_info) release_layer_info(*page.mrc_info);
}
void release_all_of_dying_page(CPage& page) {
  // Looked at before the lock, so that a page with nothing of the engine's need not wait for a job
  // in progress.
  if (!page.engine_ctx && !page.mrc_info) return;
  const std::lock_guard lock(engine_critical_section.m);
  release_all(page);
}

// All pages that hold something of the engine's; they may outlive the module.
class PagesWithContext {
 public:
  PagesWithContext() { CPage::on_delete = release_all_of_dying_page; }
  ~PagesWithContext() {
    // The hook goes first. The loop ends because release_all empties both slots, and remove_empty
    // then takes the page out of the set.
    CPage::on_delete = nullptr;
    while (!pages_.empty()) release_all(**pages_.begin());
  }
  void add(CPage& page) { pages_.insert(&page); }
  void remove_empty(CPage& page) {
    // The page stays listed while either slot is filled, so releasing the context does not lose
    // sight of the layer info.
    if (!page.engine_ctx && !page.mrc_info) pages_.erase(&page);
  }

 private:
  std::unordered_set<CPage*> pages_;
};
PagesWithContext pages_with_context;

}  // namespace

LocateOrvelCtx::LocateOrvelCtx(CPage& of_page, u32 page_descriptor, u32 decomp_flags, PROGRESS_CALLBACK progress,
                               void* progress_context)
    : page(of_page),
      callback(progress),
      callback_context(progress_context),
      descriptor(page_descriptor),
      flags(decomp_flags),
      grey_preprocessed(of_page.GetPreprocFlags(PREPROC_GREY) != 0) {}

LocateOrvelCtx::~LocateOrvelCtx() {
  ReleaseCtxImage(*this);
  if (!reference_boxes.empty()) grid_free_global();
}

RECERR LocateOrvelCtx::load_view() {
  const CImage* image = page.GetImage(IMAGE_PAGE_PARSE);
  // A page without the image is no error: the view stays empty.
  if (!image) return ERR_OK;
  if (const CImage* colour = page.GetImage(IMAGE_PREPROCESSED);
      pparse_procpaletteimg && colour && colour->bpp == PALETTE_IMAGE_BITS)
    image = colour;
  if (std::max(image->width, image->height) > MAX_IMAGE_SIDE) return ERR_IMAGE_SIZE;
  if (!image->GetImageArea(view_image, nullptr, nullptr, 0)) return GetImgErrorCode();
  if (view_image.bpp == 1) {
    // Tint removal is left out only when the view comes from the page parse image itself and the
    // page says that it has no tints.
    const bool may_have_tints =
        image != page.GetImage(IMAGE_PAGE_PARSE) || !page.GetPreprocFlags(PREPROC_WITHOUT_TINTS);
    const auto stopped = [] { return engine_state().cancelled(); };
    if (const RECERR code = may_have_tints ? RemoveTints(view_image, nullptr, stopped) : ERR_OK) return code;
    if (const RECERR code = CloseDarkBands(view_image)) return code;
  }
  if (const RECERR code = engine_state().error_code()) return code;
  view_image.SetParentPage(&page);
  pixels.assign(view_image);
  set_debug_image(&pixels);
  return ERR_OK;
}

RECERR LocateOrvelCtx::report_progress(i32 percent) const {
  if (callback) {
    // The run gets the share that the host has left: with a base of 40, 50 percent becomes 40 + 60
    // * 50 / 100 = 70.
    const PROGRESS_RECORD progress{.stage = ZONE_LOCATION,
                                   .percent = progress_base + (100 - progress_base) * percent / 100};
    if (const RECERR answer = callback(&progress, callback_context)) return answer;
  }
  return engine_state().error_code();
}

LocateOrvelCtx& attach_page_context(std::unique_ptr<LocateOrvelCtx> context) {
  CPage& page = context->page;
  release_page_context(page);
  // Must follow the release, which may strike the page off the register, and precede
  // context.release(): if the insertion throws, the unique_ptr still owns the context.
  pages_with_context.add(page);
  page.engine_ctx = context.release();
  return *page.engine_ctx;
}

void release_page_context(CPage& page) {
  if (!page.engine_ctx) return;
  // The zones point to regions that the context's tree owns, so they let go before it is deleted.
  for (int i = 0; i < page.OCRZoneCount(); ++i) page.SetOCRZoneRegion(i, nullptr);
  delete std::exchange(page.engine_ctx, nullptr);
  pages_with_context.remove_empty(page);
  close_debug_windows();
}

MrcClass& page_layer_info(CPage& page) {
  if (!page.mrc_info) {
    auto info = std::make_unique<MrcClass>(page);
    pages_with_context.add(page);
    page.mrc_info = info.release();
  }
  return *page.mrc_info;
}

void release_layer_info(MrcClass& info) {
  CPage* const page = info.page;
  // Info that is not in its page's slot is just deleted, and the slot keeps what it holds.
  if (page && page->mrc_info == &info) {
    page->mrc_info = nullptr;
    pages_with_context.remove_empty(*page);
  }
  delete &info;
}

// Runs at the end of zone location and again from the destructor, so it must bear a second call.
// The debug image and the pixels let go of the view before its memory is dropped. Of the two
// palette images, the first stays.
void ReleaseCtxImage(LocateOrvelCtx& context) {
  if (!context.pixels.empty()) set_debug_image(nullptr);
  context.pixels.detach();
  context.view_image = {};
  context.view_image.SetParentPage(nullptr);
  context.palette_images[1].reset();
  context.cell_map = {};
}

}  // namespace zenk
