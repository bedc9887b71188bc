/*
 * Finds the zones of a page. locate_zones guards the page with PageResults and DescriptorOfRun,
 * sets aside PDF pages that are to be one picture, and lets take_road choose between the usual
 * parse, pparseface_locate, and decomposition_path for pages with a PDF input image. Tables may be
 * parsed afterwards. Only keep() makes the results of a run last; without it, zones and lines are
 * put back. parse_table is a separate way in, for a page whose first user zone is a table.
 */
#include "Orvel/locate_zones.h"

#include <memory>
#include <utility>
#include <vector>

#include "Core/debug/debug_hooks.h"
#include "Core/debug/debug_windows.h"
#include "Core/ocrclass/records/engine_state.h"
#include "Engine/classifiers/classifier_set.h"
#include "Engine/linevote/vote_lines.h"
#include "Engine/pparse/records/decomp_flags.h"
#include "Engine/words/page_languages.h"
#include "Orvel/display/display.h"
#include "Orvel/display/test_files.h"
#include "Orvel/display/views/zone_views.h"
#include "Orvel/page_decomposition.h"
#include "Orvel/parse/drawn_text_zones.h"
#include "Orvel/parse/image_page_road.h"
#include "Orvel/parse/pictures_in_lines.h"
#include "Orvel/records/page_context.h"
#include "Orvel/services/page_services.h"
#include "Orvel/zones/tagged_pdf.h"
#include "Orvel/zones/zone_conversion.h"
#include "host/base/log.h"
#include "host/base/memory.h"
#include "host/base/settings.h"
#include "host/base/wanted_files.h"
#include "host/decomposition/decomposition.h"
#include "host/image/image_ops.h"
#include "host/page/page_descriptor.h"
#include "host/page/pdf_info.h"
#include "thresholds/job_thresholds.h"

namespace zenk {

namespace {

enum TAGGED_PDF : TAGGED_PDF_INFO { PDF_WITHOUT_TAGS = 1, PDF_WITH_TAGS = 2 };

// Sets the page's descriptor for the length of a run.
class DescriptorOfRun {
 public:
  // The old descriptor is stored before the body sets the new one, and the destructor puts it back
  // on every way out.
  DescriptorOfRun(CPage& page, u32 descriptor) : page_(page), before_(page.GetPageDescriptor()) {
    page.SetPageDescriptor(descriptor);
  }
  ~DescriptorOfRun() {
    page_.SetPageDescriptor(before_);
    page_.SetPageFlag(PAGE_IN_LOCATION, false);
  }
  DescriptorOfRun(const DescriptorOfRun&) = delete;
  DescriptorOfRun& operator=(const DescriptorOfRun&) = delete;

 private:
  CPage& page_;
  const u32 before_;
};

std::vector<RLINE> lines_of(const CPage& page) {
  std::vector<RLINE> lines;
  for (int i = 0; i < page.LineCount(); ++i) lines.push_back(page.Line(i));
  return lines;
}

void set_lines(CPage& page, const std::vector<RLINE>& lines) {
  page.DeleteLine(-1);
  for (const RLINE& line : lines) page.InsertLine(-1, line);
}

// Puts the page's lines back as they were.
class KeptLines {
 public:
  explicit KeptLines(CPage& page) : page_(page), lines_(lines_of(page)) {}
  ~KeptLines() { set_lines(page_, lines_); }
  KeptLines(const KeptLines&) = delete;
  KeptLines& operator=(const KeptLines&) = delete;

 private:
  CPage& page_;
  const std::vector<RLINE> lines_;
};

// A run that fails leaves the page's zones and lines as it found them, and no context.
class PageResults {
 public:
  explicit PageResults(CPage& page) : page_(page), lines_(lines_of(page)) {
    for (int i = 0; i < page.OCRZoneCount(); ++i) zones_.push_back(page.OCRZone(i));
  }
  ~PageResults() {
    // Also after success: no page stays current once a run is over.
    set_current_page(nullptr);
    if (is_complete_) return;
    release_page_context(page_);
    set_lines(page_, lines_);
    page_.FreeOCRZoneBuffer();
    for (CZone& zone : zones_) {
      // The pointer was copied from a zone of the buffer just freed, so it does not go back.
      zone.region = nullptr;
      page_.InsertOCRZone(page_.OCRZoneCount(), zone);
    }
  }
  PageResults(const PageResults&) = delete;
  PageResults& operator=(const PageResults&) = delete;

  void keep() { is_complete_ = true; }

 private:
  CPage& page_;
  std::vector<CZone> zones_;
  const std::vector<RLINE> lines_;
  bool is_complete_ = false;
};

// --- The usual road ---

void save_images(CPage& page) {
  // Saves only the images whose settings name a file. A failed save is passed to tell_unless() and
  // gives no error code.
  const auto save = [&page](const ARRAY_THRESHOLD& name, int index) {
    const CImage* image = name.is_set() ? page.GetImage(index) : nullptr;
    if (image) tell_unless(image->Save(name.value) == 0, name.value);
  };
  save(_save_preprocessedimg, IMAGE_PREPROCESSED);
  save(save_bwimage, IMAGE_PAGE_PARSE);
}

// Not for the views alone: the engine's file name and page box are set here too.
void start_debug_views(const LocateOrvelCtx& context) {
  const PIXELS& image = context.pixels;
  engine_set_file_name(context.page.GetPathName());
  engine_state().page_box = {0, 0, image.x_size(), image.y_size()};
  layout_debug_windows(image.x_size(), image.y_size());
  begin_page_view(context.page);
  show_page(0, "Loaded", "UserZones & color regions", STAGE_KIND::JOB);
}

RECERR pparseface_locate(CPage& page, u32 descriptor, u32 flags, PROGRESS_CALLBACK callback, void* callback_context) {
  ZENK_LOG(LOG_JOB, 6, "LocateOrvelZones...\n");
  CImage* image = nullptr;
  if (const RECERR code = ImgGetImg(&page, IMAGE_PAGE_PARSE, image)) return code;
  if (!image) return zTorSetError(ERR_NO_IMAGE, __FILE__, __LINE__);
  if (const RECERR code = LoadLangPack(page)) return code;
  save_images(page);

  release_page_context(page);
  auto made = std::make_unique<LocateOrvelCtx>(page, descriptor, flags, callback, callback_context);
  // `made` still owns the context here, so a failure frees it and leaves the page without one.
  if (const RECERR code = made->load_view()) return code;
  LocateOrvelCtx& context = attach_page_context(std::move(made));
  page.imagettes_built = false;
  _page_slope = ImgAskSlope(page);
  start_debug_views(context);
  load_reference_boxes(context);
  if (!page.GetMoreFlag(PAGE_IS_MACHINE_PAGE)) context.tagged_pdf_mode = project_tags_to_zones(context);
  page.SetTaggedPdfInfo(context.tagged_pdf_mode ? PDF_WITH_TAGS : PDF_WITHOUT_TAGS);
  // From here an error is only carried along, because the image and the classifiers must be let go
  // in either case.
  RECERR code = SelectPageClassifier(context);
  if (code == ERR_OK) code = RunPageDecomposition(context);
  page.imagettes_built = context.imagettes_built;
  if (zconv_debug_displayAllZones)
    display_zones(page, page.GetImage(IMAGE_PAGE_PARSE), WITH_LINES, "The Zones After Pparse");
  // Must come before ReleaseCtxImage(), while the context still has its image.
  if (code == ERR_OK && WillArabicImproveLatinRun(page, 17)) CollectPageParseLetters(context);
  ReleaseCtxImage(context);
  classset_shutdown_pdf(classifier_set());
  ZENK_LOG(LOG_JOB, 6, "end LocateOrvelZones: %i\n", static_cast<int>(code));
  return code;
}

// --- Pages from PDF files ---

bool is_pdf_page_as_picture(const CPage& page, u32 descriptor) {
  const i32 mode = sts_PdfProcMode;
  return (mode == 3 || mode == 4) && page.GetPdfInfo() && (descriptor & KINDS) == PLAIN_PAGE &&
         !page.GetImage(IMAGE_PDF_INPUT);
}

RECERR make_whole_page_zone(CPage& page) {
  constexpr i32 WHOLE_PAGE = 16;
  const tagSIZE size = page.GetImgSize(IMAGE_PAGE_PARSE);
  CZone zone;
  zone.type = WT_GRAPHIC;
  zone.module = ENGINE_MODULE;
  zone.value_a = WHOLE_PAGE;
  zone.rect = {0, 0, size.cx, size.cy};
  page.InsertOCRZone(0, zone);
  return ERR_OK;
}

// Zones from the graphics of a PDF page stand when its rotation and slope leave them in place and they hold its text.
bool keeps_pdf_zones(CPage& page) {
  constexpr i32 UPRIGHT = 1;
  const bool lies_straight = page.GetPdfGraphicsMode() >= 0 && page.GetRotation() == UPRIGHT && page.GetSlope() == 0;
  return !lies_straight || save_pdf_contracted_zone(page);
}

// Where the text of a drawn page stands. Image 3 holds nothing else, but rules and frames part it.
std::vector<CZone> find_text_zones(const CPage& page) {
  if (!page.GetImage(IMAGE_PAGE_PARSE)) return {};
  CImage image = *page.GetImage(IMAGE_PAGE_PARSE);
  if (const PDF_INFO* info = page.GetPdfInfo())
    for (const tagRECT& rule : info->rules) image.SetRect(&rule);
  // A page of its own takes the parse, so the zones of the real page stay untouched. All three of
  // its images show the same text.
  CPage text;
  for (const int index : {IMAGE_PREPROCESSED, IMAGE_PAGE_PARSE, IMAGE_OCR}) text.Attach(index, image.Clone());
  text.SetPreprocFlags(~0u, page.GetPreprocFlags(~0u));
  for (int i = 0; i < page.UserZoneCount(); ++i) text.InsertUserZone(i, page.UserZone(i));
  // Runs without a callback, so it reports no progress. It also overwrites _page_slope and
  // engine_state().page_box, which are not tied to a page. A failure gives an empty list, and
  // take_road goes on with that.
  if (pparseface_locate(text, text.GetPageDescriptor(), 0, nullptr, nullptr) != ERR_OK) return {};
  std::vector<CZone> zones;
  for (int i = 0; i < text.OCRZoneCount(); ++i) {
    CZone zone = text.OCRZone(i);
    if (!zone.HoldsText()) continue;
    // Region and table belong to `text`, which ends with this function.
    zone.region = nullptr;
    zone.type = WT_FLOW;
    zone.table = nullptr;
    zones.push_back(std::move(zone));
  }
  release_page_context(text);
  return zones;
}

// The cells of tables are looked after by themselves.
std::vector<CZone> paragraphs_of(const CPage& page) {
  std::vector<CZone> texts;
  for (int i = 0; i < page.OCRZoneCount(); ++i)
    if (const CZone& zone = page.OCRZone(i); zone.type == WT_FLOW && !(zone.zflags & ZONE_TABLE_CELL))
      texts.push_back(zone);
  return texts;
}

RECERR take_road(CPage& page, u32 descriptor, u32 flags, PROGRESS_CALLBACK callback, void* context) {
  const auto parse = [&] { return pparseface_locate(page, descriptor, flags, callback, context); };
  const bool has_input_image = page.GetImage(IMAGE_PDF_INPUT) != nullptr;
  // Forms, and pages with a graphics mode below 0 and no input image, take the usual road.
  if (descriptor & FORM_PAGE || (page.GetPdfGraphicsMode() < 0 && !has_input_image)) return parse();
  if (page.GetPdfGraphicsMode() > 0) {
    const RECERR code = parse();
    if (code != ERR_OK || keeps_pdf_zones(page)) return code;
    // The first parse is undone, so that the next road starts without its zones, its image and its
    // slot.
    page.FreeOCRZoneBuffer();
    page.DropImage(IMAGE_PAGE_PARSE);
    page.pdf_zone_slot = nullptr;
  }
  if (!has_input_image) return parse();
  // With a layout from tags the list of text stays empty, and the extra parse is spared.
  const std::vector<CZone> text = is_laid_out_by_tags(page) ? std::vector<CZone>() : find_text_zones(page);
  const RECERR code = decomposition_path(page, text, callback, context);
  // Only this code together with tags leads to another try; any other result, success included, is
  // final.
  if (code != ERR_MACHINE_PAGE || page.GetTaggedPdfInfo() != PDF_WITH_TAGS) return code;
  page.DropImage(IMAGE_PAGE_PARSE);
  page.SetPreprocFlags(PREPROC_MACHINE_PAGE, PREPROC_MACHINE_PAGE);
  // The CMachinePage is a temporary that lives until the call has returned.
  const RECERR tagged = pparseface_locate(CMachinePage(page).page(), descriptor, flags, callback, context);
  if (tagged == ERR_OK && page.engine_ctx)
    add_to_text(find_pictures_in_lines(page, paragraphs_of(page)), page, page.engine_ctx->text_blocks);
  return tagged;
}

// --- Tables ---

// The vote on lines serves the tables alone: the page keeps its own.
void parse_tables(CPage& page) {
  // Must live until TableParse has used the voted lines; its destructor then restores the old
  // ones.
  const KeptLines lines(page);
  if (LocateOrvelCtx* context = page.engine_ctx)
    vote_lines(page, context->outline_tree, context->nontext_blocks, nullptr);
  TableParse(page, false);
}

}  // namespace

RECERR locate_zones(CPage& page, u32 descriptor, u32 flags, PROGRESS_CALLBACK callback, void* callback_context) {
  constexpr u32 VARIANT = 0x3000000, TABLES_KNOWN = 0x2000000;
  constexpr i32 TABLE_STEP = 0x100;
  engine_state().allow();
  keep_freed_memory();
  if (flags & DECOMP_NO_PROGRESS) callback = nullptr;
  if (sts_bMRCEnablePageparseExtend) flags |= DECOMP_LAYERS;
  // Made before the page is changed, so its copies show the page as it came.
  PageResults results(page);
  // Pictures that an earlier run has found may come back as the host's marks.
  if (!(flags & DECOMP_ZONE_MARKS)) drop_found_zones(page);
  if (is_pdf_page_as_picture(page, descriptor)) {
    // Called first, so that the new zone is not taken back as the function returns.
    results.keep();
    return make_whole_page_zone(page);
  }
  // Both bits of VARIANT are compared: 0x2000000 matches, 0x3000000 does not. On a match the kind
  // of table gives way to NO_TABLES.
  if ((descriptor & VARIANT) == TABLES_KNOWN) descriptor = (descriptor & ~u32{TABLE_KIND}) | NO_TABLES;
  // Declared after `results` and so destroyed first: the descriptor is back before zones and lines
  // are.
  const DescriptorOfRun descriptor_of_run(page, descriptor);
  const RECERR code = take_road(page, descriptor, flags, callback, callback_context);
  // A stop asked for by the callback is returned as a cancelled run. PageResults undoes it like
  // any failure.
  if (code != ERR_OK) return code == ERR_CALLBACK_STOP ? ERR_CANCELLED : code;
  if (sts_DecompTableFlags & TABLE_STEP) parse_tables(page);
  results.keep();
  return ERR_OK;
}

// The first user zone is taken as the table and becomes zone 0, linked to that user zone. Without
// a user zone there is nothing to do, and that is no error. Unlike locate_zones, it puts nothing
// back when a step fails.
RECERR parse_table(CPage& page) {
  if (page.UserZoneCount() == 0) return ERR_OK;
  if (!page.InsertOCRZone(0, page.UserZone(0))) return ERR_NO_CONTEXT;
  page.SetOCRZoneUserZoneIndex(0, 0);
  const tagRECT area = page.UserZone(0).rect;
  // The page's lines make way for those searched within the table's area, and TableParse then
  // works with these.
  page.DeleteLine(-1);
  if (const RECERR code = DecompSearchLines(page, 0, &area)) return code;
  if (const RECERR code = TableParse(page, false)) return code;
  return SortLettersByCells(page);
}

}  // namespace zenk
