/*
 * Turns one page into OCR zones by ordering steps that hand their results on through the
 * LocateOrvelCtx. Picture marks of the host are taken off the page first; then a colour parse may
 * run on a worker while rules, tables and titles are found on the calling thread. At the join its
 * cell map is merged with the marks and the photographs into the graphics that the text parse
 * starts from. That parse may ask to be repeated; afterwards outlines and colours are combined and
 * converted to zones. The worker's results must not be read before the join.
 */
#include "Orvel/page_decomposition.h"

#include <algorithm>
#include <optional>
#include <utility>

#include "Core/debug/debug_hooks.h"
#include "Core/ocrclass/records/region.h"
#include "Engine/cpparse/colour_regions.h"
#include "Engine/cpparse/colour_views.h"
#include "Engine/pparse/records/decomp_flags.h"
#include "Orvel/display/debug_file_name.h"
#include "Orvel/display/views/zone_views.h"
#include "Orvel/parse/colour_parse_job.h"
#include "Orvel/parse/line_detection.h"
#include "Orvel/parse/text_and_blocking.h"
#include "Orvel/zones/page_mask.h"
#include "Orvel/zones/tagged_pdf.h"
#include "Orvel/zones/titles.h"
#include "Orvel/zones/user_zones.h"
#include "Orvel/zones/zone_conversion.h"
#include "host/base/log.h"
#include "host/base/settings.h"
#include "host/base/strings.h"
#include "host/base/threads.h"
#include "host/base/wanted_files.h"
#include "host/decomposition/decomposition.h"
#include "host/image/image_ops.h"
#include "host/page/page_descriptor.h"
#include "host/scan/photographs.h"
#include "thresholds/job_thresholds.h"

namespace zenk {

namespace {

const CIntSetting detect_filling_method{"Kernel.OcrMgr.DetectFillingMethod", 0};

// --- Work on other threads ---

// The colour parse, from its start until its results are taken.
class ColourParseFork {
 public:
  // The worker keeps a pointer to this object and writes into found_ and the context's
  // colour_tree, so the object has to stay in place, and both are off limits to the caller, until
  // the join.
  explicit ColourParseFork(LocateOrvelCtx& context) : context_(context) {}

  // `image` must last until the join.
  void start(const CImage& image) {
    worker_ = ImgFork([this, &image] { return run_colour_parse(context_.page, image, context_.colour_tree, found_); });
  }
  // What the page tells by itself, its zones included, is left out of the edges. A failed colour parse leaves less.
  CellMap join() {
    // Without a start there is nothing to wait for: the map comes back empty and the context keeps
    // the palette it had.
    if (!worker_) return {};
    ImgJoin(worker_);
    context_.palette = std::move(found_.palette);
    // The clearing waits for the join because it reads the page's zones, which the calling thread
    // has been changing until now. By this time the tables found meanwhile are among them.
    if (!found_.edges.empty()) clear_edge_map_in_zones(context_.page, found_.edges);
    return std::move(found_.edges);
  }

 private:
  LocateOrvelCtx& context_;
  ColourParse found_;
  HFORK worker_;  // joins before the others go
};

// --- Before the parse ---

void mark_picture(CellMap& map, const tagRECT& area) {
  // Right and bottom lie outside the area, hence the - 1: an area that ends at 2 * CELL_SIZE marks
  // column 1 as its last and leaves column 2 alone. The caller clips the area to the page first,
  // so no cell outside the map is touched.
  for (i32 y = area.top / CELL_SIZE; y <= (area.bottom - 1) / CELL_SIZE; ++y)
    for (i32 x = area.left / CELL_SIZE; x <= (area.right - 1) / CELL_SIZE; ++x)
      map.add(x, y, CELL_NOISE | CELL_GRAPHIC);
}

// The host marks pictures by zones. They go into a map, and are found again with it.
CellMap take_host_marks(CPage& page, const PIXELS& pixels) {
  const I2BOX bounds(0, 0, pixels.x_size(), pixels.y_size());
  CellMap map(bounds);
  // Runs from the last zone to the first, since deleting zone i moves the later ones down. With
  // three zones the order is 2, 1, 0, and none is skipped.
  for (int i = page.OCRZoneCount(); i-- > 0;) {
    if (page.OCRZone(i).type != WT_GRAPHIC) continue;
    for (const tagRECT& rect : page.OCRZone(i).rects) {
      // A zone may reach over the edge of the page; the part outside is cut off, and a rectangle
      // wholly outside marks nothing.
      if (const tagRECT part = intersection(rect, to_rect(bounds)); !part.is_empty()) mark_picture(map, part);
    }
    page.DeleteOCRZone(i);
  }
  return map;
}

// The photographs of a scan, of which ink and paper show nothing but scraps.
CellMap photographs_in(LocateOrvelCtx& context) {
  const CImage* const image = context.page.GetImage(IMAGE_PREPROCESSED);
  const I2BOX bounds(0, 0, context.pixels.x_size(), context.pixels.y_size());
  // Not for 1-bit images, nor for pages with a PDF input image. The size must match the view's,
  // because the areas found here become cells of a map in the view's coordinates.
  if (!image || image->bpp == 1 || image->bounds() != to_rect(bounds) || context.page.GetImage(IMAGE_PDF_INPUT))
    return {};
  CellMap map;
  context.photographs = find_photographs(*image);
  for (const tagRECT& area : context.photographs) {
    // The map is made at the first photograph, so an empty map tells merged_maps that there was
    // none.
    if (map.empty()) map = CellMap(bounds);
    mark_picture(map, area);
  }
  if (!map.empty()) clear_edge_map_in_zones(context.page, map);
  return map;
}

// The page in colour, when its colours are wanted.
const CImage* colour_image(const LocateOrvelCtx& context) {
  // A page with a side under 16 pixels is not looked at in colour. The view must be a 1-bit one,
  // as the colours are a second source beside it. The result also decides later whether
  // merge_colours runs.
  constexpr i32 RETAIN_COLOURS = 1, LEAST_SIDE = 16;
  i32 retain = 0;
  zTorGetRetainColor(kGetSID(), retain);
  const CImage* image = context.page.GetImage(IMAGE_PREPROCESSED);
  const bool is_wanted = context.view_image.bpp == 1 && retain == RETAIN_COLOURS;
  return is_wanted && image && std::min(image->width, image->height) >= LEAST_SIDE ? image : nullptr;
}

// Accepts 24 bits as they are, and 8 bits if there is a palette or the page is a textual PDF.
// Either the descriptor or the flags can forbid the parse. It reads the descriptor before
// set_progress_base may replace it.
bool takes_colour_parse(const LocateOrvelCtx& context, const CImage& image) {
  if (context.descriptor & NO_COLOUR_PARSE || context.flags & DECOMP_NO_COLOUR_PARSE) return false;
  return image.bpp == 24 || (image.bpp == 8 && (context.page.isTextualPdf() || image.GetPaletteAddress()));
}

// The third kind known and the second one not: a page of one text.
void set_progress_base(LocateOrvelCtx& context) {
  constexpr u32 ONE_TEXT = 0x20101;
  const u32 second = context.descriptor >> 8 & 0xff, third = context.descriptor >> 16 & 0xff;
  // The whole descriptor is replaced, not just its second byte: 0x20301 has 3 as second and 2 as
  // third byte and becomes 0x20101. The form test below and the steps after this method see the
  // new value.
  if (third == 2 && second != 2) context.descriptor = ONE_TEXT;
  bool has_forms = context.descriptor & FORM_PAGE;
  for (int i = 0; i < context.page.OCRZoneCount(); ++i) has_forms |= context.page.OCRZone(i).type == WT_FORM;
  // A form zone on the page counts as much as the descriptor's flag. The clamp keeps the setting a
  // percentage: 130 gives 100, and -5 gives 0.
  context.progress_base = has_forms ? std::clamp<i32>(sts_formDecompProgressMaxPercent, 0, 100) : 0;
}

// Writes the view as it is after the mask was prepared and before rules, tables and titles are
// looked for. If saving fails, the file is removed, so that no half-written image is taken for the
// input.
void save_parse_input(const LocateOrvelCtx& context) {
  if (!_save_pparseinputtiff.is_set()) return;
  const std::string path = expand_debug_file_name(_save_pparseinputtiff.value, context.page);
  const bool is_written = context.view_image.Save(path.c_str()) == 0;
  if (!is_written) zTorRemoveU8(path.c_str());
  tell_unless(is_written, path.c_str());
}

// Looks for tables with drawn grids. Vertical text or DECOMP_TABLES needs the grids themselves:
// then three settings are overridden and TableParse runs on what was found.
RECERR find_tables(LocateOrvelCtx& context) {
  constexpr i32 GRIDS_ONLY = 8;
  ZENK_LOG(LOG_JOB, 6, "FindGriddedTables...\n");
  const bool may_be_vertical = context.flags & DECOMP_VERTICAL;
  const bool needs_grids = may_be_vertical || context.flags & DECOMP_TABLES;
  // Optional, so that the scope exists just when settings are overridden, yet outlives the block
  // below: it has to cover both FindGriddedTables and TableParse, and it ends on the error return
  // too.
  std::optional<SettingsScope> settings;
  if (needs_grids) {
    settings.emplace();
    zTorSetIntSettingU8(settings->id(), "Kernel.Decomp.FindRotatedText", 0);
    zTorSetIntSettingU8(settings->id(), "Kernel.Decomp.Table.NGSplitters", 0);
    zTorSetIntSettingU8(settings->id(), "Kernel.Decomp.Table.DetectFlags", GRIDS_ONLY);
  }
  // Pages that may be vertical, and those flagged DECOMP_OWN_TABLES, ask FindGriddedTables not to
  // replace tables.
  const bool replaces_tables = !may_be_vertical && !(context.flags & DECOMP_OWN_TABLES);
  if (const RECERR code = FindGriddedTables(context.page, context.descriptor, replaces_tables)) return code;
  if (needs_grids) TableParse(context.page, true);
  ZENK_LOG(LOG_JOB, 6, "ok FindGriddedTables\n");
  return ERR_OK;
}

// Text in turned cells is for others to read.
void erase_turned_cells(CPage& page, CImage& view) {
  for (int i = 0; i < page.OCRZoneCount(); ++i) {
    const CZone& zone = page.OCRZone(i);
    if (zone.type != WT_TABLE || !zone.table) continue;
    for (int n = 0; n < zone.table->GetCellNumber(); ++n) {
      CELL_INFO cell;
      if (!zone.table->GetCellInfo(n, cell) || (cell.type != WT_LEFTTEXT && cell.type != WT_RIGHTTEXT)) continue;
      // Half the border and one pixel more stay on each side, so the drawn rules survive the
      // erasing: a border of 5 pixels gives an inset of 5 / 2 + 1 = 3.
      const auto inset = [&cell](int side) { return cell.side_width[side] / 2 + 1; };
      // Cell rectangles count from the corner of their zone, so the zone's left and top are added
      // to all four sides. A cell narrower than its insets comes out empty and is left alone.
      const tagRECT inside{zone.rect.left + cell.rect.left + inset(0), zone.rect.top + cell.rect.top + inset(1),
                           zone.rect.left + cell.rect.right - inset(2), zone.rect.top + cell.rect.bottom - inset(3)};
      if (!inside.is_empty()) view.ClearRect(&inside);
    }
  }
}

// Titles are sought on 1-bit pages that exceed twice their resolution both ways: at 300 dpi, more
// than 600 pixels each. A page without text kind still qualifies through a user zone. If a
// condition fails, the answer is ERR_OK and no zone is added.
RECERR find_titles(const LocateOrvelCtx& context) {
  constexpr u32 NEITHER = DECOMP_NO_TITLES | DECOMP_ZONE_MARKS | DECOMP_VERTICAL | DECOMP_TABLES;
  const PIXELS& pixels = context.pixels;
  const bool is_large = pixels.x_size() > 2 * pixels.x_resolution() && pixels.y_size() > 2 * pixels.y_resolution();
  const bool may_have_titles = (context.descriptor & TEXT_KIND) != NO_TEXT || context.page.UserZoneCount() > 0;
  if (!title_on || context.flags & NEITHER || !is_large || pixels.bits_per_pixel() != 1 || !may_have_titles)
    return ERR_OK;
  std::vector<tagRECT> titles;
  if (const RECERR code = find_title_zones(context.page, titles)) return code;
  return add_title_zones(context.page, static_cast<u8>(context.descriptor & TEXT_KIND), titles);
}

// --- The parse ---

void add_zones(LocateOrvelCtx& context) {
  // Plants the user and grid zones as the first regions of the outline tree. This happens before
  // the text parse, and again before each repetition, because forget_parse empties that tree.
  ZENK_LOG(LOG_JOB, 6, "AddUserAndGridZones...\n");
  AddUserAndGridZones(context.page, context.outline_tree, context.tagged_pdf_mode ? nullptr : &context.colour_tree,
                      context.descriptor, context.flags & DECOMP_ZONE_MARKS,
                      context.palette.empty() ? nullptr : context.palette.data());
  if (context.tagged_pdf_mode) {
    apply_tagged_zones(context);
    // On a tagged page the regions come from the tags; the root is marked as neither text nor
    // table. The tree must have its root by now, since front() is called on it.
    if (POLY_REGN* root = as_region(context.outline_tree.front())) root->text_state = root->table_state = STATE_NO;
  }
}

// Drops what the last text parse left, so that the next one starts afresh. The colour tree, the
// palette and the page's own zones stay, so add_zones can build on them again without a second
// colour parse.
void forget_parse(LocateOrvelCtx& context) {
  for (LINE_LIST& lines : context.lines) lines.delete_all();
  context.text_blocks.clear();
  context.nontext_blocks.clear();
  for (POLY_LIST* list : {&context.columns, &context.signatures, &context.outline_tree}) poly_delete_children(*list);
}

// One pixel stands for one cell, 255 where the cell has any bit and 0 elsewhere, so the kinds of
// mark are no longer told apart. If the image can't be created, the context keeps what it had.
void make_cell_map_image(LocateOrvelCtx& context, const CellMap& map) {
  auto image = std::make_unique<CImage>();
  if (!image->Create(map.width(), map.height(), 8)) return;
  for (i32 y = 0; y < map.height(); ++y)
    std::transform(map.row(y), map.row(y) + map.width(), image->row(y), [](u8 cell) { return cell ? 255 : 0; });
  context.cell_map_image = std::move(image);
}

// Joins the colour outlines to those of the text parse. It needs an accepted parse and a finished
// colour worker, since it works on both trees.
void merge_colours(LocateOrvelCtx& context) {
  ZENK_LOG(LOG_JOB, 6, "set_tablezone_colors...");
  set_tablezone_colors(context.page, context.colour_tree, context.palette.empty() ? nullptr : context.palette.data());
  // The views come before the combination, while the two trees can still be shown side by side and
  // one by one.
  if (cpparse_displaycolorregions) {
    const u8* palette = context.palette.empty() ? nullptr : context.palette.data();
    show_color_parse("color parse", &context.outline_tree, &context.colour_tree, palette);
    show_color_parse("color parse, page", &context.outline_tree, nullptr, palette);
    show_color_parse("color parse, colours", nullptr, &context.colour_tree, palette);
  }
  ZENK_LOG(LOG_JOB, 6, "combine_parser_outlines...");
  combine_parser_outlines(context.outline_tree, context.nontext_blocks, context.page.isTextualPdf(),
                          context.colour_tree);
  show_page(2, "Combined outlines", "Zones", STAGE_KIND::JOB);
}

// Numbers the blocks and then converts them, in that order because the zones are made from the
// numbered blocks. Tagged pages have their own numbering. The view is shown even if the conversion
// failed; its code is returned after that.
RECERR convert_zones(LocateOrvelCtx& context) {
  ZENK_LOG(LOG_JOB, 6, "ZConv...\n");
  if (context.tagged_pdf_mode)
    number_tagged_blocks(context);
  else
    number_blocks(context.outline_tree, context.page.UserZoneCount());
  const RECERR code =
      zconv_blocks_to_zones(context.page, {.text_blocks = context.text_blocks,
                                           .nontext_blocks = context.nontext_blocks,
                                           .palette = context.palette.empty() ? nullptr : context.palette.data(),
                                           .descriptor = context.descriptor,
                                           .flags = context.flags,
                                           .keep_table_text = (context.descriptor & KEEP_TABLE_TEXT) != 0});
  ZENK_LOG(LOG_JOB, 6, "ok ZConv...\n");
  show_page(0, "Zones", "Recognition", STAGE_KIND::JOB);
  return code;
}

// The colour parse goes on beside the steps that follow, on `image`, or on a copy of 24 bits in `widened`.
RECERR start_colour_parse(const LocateOrvelCtx& context, const CImage& image, CImage& widened, ColourParseFork& parse) {
  // `widened` belongs to the caller, since the worker still reads it after this method has
  // returned.
  const bool widens = context.flags & DECOMP_LAYERS && image.bpp == 8;
  if (!widens) {
    parse.start(image);
    return ERR_OK;
  }
  if (const RECERR code = ImgTransform(image, nullptr, nullptr, 24, widened)) return code;
  widened.SetParentPage(&context.page);
  parse.start(widened);
  return ERR_OK;
}

// Meanwhile another thread finds out how the page was printed.
RECERR find_lines_and_tables(LocateOrvelCtx& context, const CImage& page_image, const PageMask& mask) {
  CPage& page = context.page;
  // The worker writes into this local by reference. It is declared before the handle, so on an
  // early return the handle goes first and joins while the variable still exists.
  i32 filling_method = 0;
  HFORK fast_location;
  const bool finds_method = detect_filling_method && !page.isTextualPdf() &&
                            !(context.flags & DECOMP_NO_FAST_LOCATION) && !page.GetMoreFlag(PAGE_IS_MACHINE_PAGE);
  if (finds_method) fast_location = ImgFork([&] { return fast_zone_location_fork(page_image, filling_method); });

  if (mask.searches_lines && context.view_image.bpp == 1)
    if (const RECERR code = LineDetection(page, page_image, mask.lines, context.view_image, context.flags)) return code;
  if (!context.tagged_pdf_mode && !(context.flags & DECOMP_ZONE_MARKS))
    if (const RECERR code = find_tables(context)) return code;
  // Progress is reported before the wait below; a code other than ERR_OK ends the parse here, as
  // it does wherever progress is reported.
  if (const RECERR code = context.report_progress(25)) return code;

  // The method may be read only after this join, and an error from it ends the page's parse. If no
  // worker ran, the page keeps its method, and the context takes that one.
  if (const RECERR code = ImgJoin(fast_location)) return code;
  if (finds_method) page.SetDetectedFM(filling_method);
  context.filling_method = page.GetDetectedFM();
  return ERR_OK;
}

// What the colours tell, together with the pictures that the host has marked.
CellMap merged_maps(CellMap colours, CellMap marks) {
  // An empty map means that its source had nothing to say, so the other one is returned as it is.
  // Two filled maps are joined bit by bit: a cell marked in either is marked in the result. Both
  // cover the same page, so their cells correspond.
  if (colours.empty()) return marks;
  if (!marks.empty())
    std::ranges::transform(colours.cells(), marks.cells(), colours.cells().begin(), std::bit_or<u8>());
  return colours;
}

// Repeats the parse for as long as it succeeds and leaves redo_requested set. An error ends the
// loop at once, with whatever that run left in the context. known_graphics is the same in each
// round.
RECERR parse_until_accepted(LocateOrvelCtx& context, const CellMap& known_graphics) {
  const bool keep_table_text = context.descriptor & KEEP_TABLE_TEXT;
  while (true) {
    const RECERR code = TextDecompAndBlocking(context, known_graphics, keep_table_text);
    if (code != ERR_OK || !context.redo_requested) return code;
    forget_parse(context);
    add_zones(context);
  }
}

// The map becomes an image for layers alone, and not when it is empty. imagettes_built is set here
// but not cleared, so an earlier true stays.
void keep_layer_images(LocateOrvelCtx& context, const CellMap& known_graphics) {
  const bool makes_layers = context.flags & DECOMP_LAYERS;
  if (makes_layers && !known_graphics.empty()) make_cell_map_image(context, known_graphics);
  if (sts_bMRCEnableUseImagette && (makes_layers || sts_bMRCEnablePageparseExtend)) context.imagettes_built = true;
}

}  // namespace

// The context must have its view loaded and the page its IMAGE_PAGE_PARSE image, which is
// dereferenced without a test. ERR_OK doesn't always mean new zones: a refused mask and the
// debugging stop below end with it too.
RECERR RunPageDecomposition(LocateOrvelCtx& context) {
  CPage& page = context.page;
  const bool has_host_marks = context.flags & DECOMP_ZONE_MARKS;
  if (has_host_marks) context.cell_map = take_host_marks(page, context.pixels);

  const CImage& page_image = *page.GetImage(IMAGE_PAGE_PARSE);  // nobody changes it, so the workers may read it
  // Declared before the fork, and so destroyed after it: on each early return below, the fork's
  // destructor joins the worker while this image is still there to be read.
  CImage widened;
  ColourParseFork colour_parse(context);
  const CImage* const colours = colour_image(context);
  if (colours && takes_colour_parse(context, *colours))
    if (const RECERR code = start_colour_parse(context, *colours, widened, colour_parse)) return code;

  set_progress_base(context);
  if (const RECERR code = context.report_progress(0)) return code;
  PageMask mask;
  // A false answer ends the parse without an error, and the results of a running colour parse are
  // not taken over.
  if (!prepare_pageparse_mask(context.view_image, page, context.descriptor, context.flags, mask)) return ERR_OK;
  save_parse_input(context);
  if (const RECERR code = find_lines_and_tables(context, page_image, mask)) return code;
  if (!context.tagged_pdf_mode) {
    // Comes after the tables, whose cells it needs, and before the text parse, which is to find
    // these cells blank. Tagged pages skip it, as they skipped the search for tables.
    erase_turned_cells(page, context.view_image);
    if (const RECERR code = find_titles(context)) return code;
  }

  // The colour worker ends here at the latest. add_zones reads the colour tree and the palette, so
  // it has to follow. The exchange empties the context's cell map: from now on the host's marks
  // live in known_graphics.
  const CellMap known_graphics =
      merged_maps(merged_maps(colour_parse.join(), std::exchange(context.cell_map, {})), photographs_in(context));
  add_zones(context);
  if (zconv_debug_displayUserZones || cpparse_onlycpparse == 2)
    display_user_zones(context.view_image, context.outline_tree);
  if (cpparse_onlycpparse == 2) return ERR_OK;
  show_page(2, "UserZones & color regions", "Decomp", STAGE_KIND::JOB);

  const RECERR parsed = parse_until_accepted(context, known_graphics);
  // Runs before the error is looked at, so that the page's zones are tidied after a failed parse
  // as well.
  forget_ended_regions(page, context.outline_tree);
  if (parsed) return parsed;
  if (zconv_debug_displayUserZones) show_block_list("Text2", context.text_blocks, context.nontext_blocks);
  // Depends on the colour image, not on whether the colour parse ran: with the parse forbidden,
  // the merge still goes through with the colour tree and palette as they stand.
  if (colours) merge_colours(context);
  if (const RECERR code = convert_zones(context)) return code;
  // Where the host marked the zones, the finished ones let go of their regions in the outline
  // tree.
  if (has_host_marks)
    for (int i = 0; i < page.OCRZoneCount(); ++i) page.SetOCRZoneRegion(i, nullptr);
  keep_layer_images(context, known_graphics);
  return context.report_progress(100);
}

}  // namespace zenk
