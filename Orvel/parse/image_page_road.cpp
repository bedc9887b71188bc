/*
 * Parses a PDF page from its drawn input image, with text zones that the caller brings.
 * decomposition_path first lets the file's tags settle the page; failing that, it attaches a new
 * context, chooses or makes an image of few colours and paints pictures within lines out of a
 * working copy. parse_blocks then runs the text parse, which calls back for the zones, and the
 * blocking. The blocks are numbered and converted to OCR zones, and the pictures return to the
 * text. Progress runs through 0, 30, 70 and 100, and a code from the callback ends the work.
 */
#include "Orvel/parse/image_page_road.h"

#include <algorithm>
#include <array>
#include <cstring>
#include <memory>
#include <span>
#include <utility>

#include "Core/debug/debug_hooks.h"
#include "Core/debug/debug_image.h"
#include "Core/ocrclass/rule_edges/line_segments.h"
#include "Engine/blocking/blocking.h"
#include "Engine/pparse/parse_entry.h"
#include "Engine/words/page_languages.h"
#include "Orvel/display/display.h"
#include "Orvel/display/views/zone_views.h"
#include "Orvel/parse/drawn_text_zones.h"
#include "Orvel/parse/palette_cleanup.h"
#include "Orvel/parse/pictures_in_lines.h"
#include "Orvel/parse/text_and_blocking.h"
#include "Orvel/records/page_context.h"
#include "Orvel/services/image_area_services.h"
#include "Orvel/services/page_services.h"
#include "Orvel/zones/tagged_pdf.h"
#include "Orvel/zones/zone_conversion.h"
#include "host/base/settings.h"
#include "host/image/debug_window.h"
#include "host/image/image_ops.h"
#include "host/page/page_descriptor.h"
#include "host/page/pdf_info.h"
#include "thresholds/job_thresholds.h"
#include "thresholds/layer_thresholds.h"

namespace zenk {

namespace {

constexpr std::size_t PALETTE_BYTES = 768;

const CIntSetting find_signature_zones{"KERNEL.Decomp.FindSignatureZones", 0};

// Moves the colours that occur to the front of an 8-bit image's palette, in their order; the last one fills the rest.
void palette_pack(CImage& image) {
  // If colours 2, 5 and 9 occur, they move to entries 0, 1 and 2, and entries 3 to 255 repeat
  // colour 9. Without a palette or a histogram the image stays unchanged. It must have at least
  // one pixel, since the fill copies the last used entry.
  const u8* palette = image.GetPaletteAddress();
  std::array<u32, 256> counts{};
  if (!palette || ImageHistogram(image, nullptr, counts.data()) != ERR_OK) return;
  // Collected in a separate array, because the image's own palette is still being read while the
  // entries move.
  std::array<u8, PALETTE_BYTES> packed;
  std::array<u8, 256> places{};
  std::size_t used = 0;
  for (std::size_t colour = 0; colour < counts.size(); ++colour) {
    if (counts[colour] == 0) continue;
    std::memcpy(&packed[3 * used], palette + 3 * colour, 3);
    places[colour] = static_cast<u8>(used++);
  }
  for (std::size_t i = used; i < counts.size(); ++i) std::memcpy(&packed[3 * i], &packed[3 * (used - 1)], 3);
  for (i32 y = 0; y < image.height; ++y)
    std::transform(image.row(y), image.row(y) + image.width, image.row(y), [&places](u8 c) { return places[c]; });
  image.SetPalette(packed.data());
}

// So few colours that they need no reduction.
bool has_few_colours(const CImage& image) {
  // Counts colours that occur in pixels, not entries of the palette; up to 180 pass.
  constexpr std::ptrdiff_t FEW = 181;
  std::array<u32, 256> counts{};
  return image.GetPaletteAddress() && ImageHistogram(image, nullptr, counts.data()) == ERR_OK &&
         std::ranges::count_if(counts, [](u32 n) { return n > 0; }) < FEW;
}

// What is left after the clean-up: the image itself, or one that takes its place.
const CImage* prepared(std::unique_ptr<CImage>& image) {
  // The merged image takes the slot of the old one, which is destroyed. References to the old
  // image are dead after this call, so the caller must go on with the returned pointer, which the
  // slot still owns.
  if (std::unique_ptr<CImage> merged = merge_near_palette_colours(*image)) image = std::move(merged);
  free_two_palette_entries(*image);
  whiten_colour_texture(*image);  // last: it paints with an entry that is free by now
  return image.get();
}

// The drawing without its pictures: their many colours would hide what is drawn. The file tells where they are.
CImage without_pictures(const CPage& page, const CImage& input) {
  // Works on a copy, as the page's input image is still needed with its pictures. A file without
  // bitmaps gives an empty span, and the copy stays whole.
  CImage drawing = input;
  const PDF_BITMAP* bitmaps = nullptr;
  u32 count = 0;
  ImfGetBitmapsFromPdfInfo(page.GetPdfInfo(), bitmaps, count);
  for (const PDF_BITMAP& bitmap : std::span(bitmaps, count)) drawing.SetRect(&bitmap.box);
  return drawing;
}

// The image to parse: the input image in the colours of image 2. It is the page's or the context's.
RECERR make_parse_image(LocateOrvelCtx& context, const CImage*& image) {
  CPage& page = context.page;
  CImage& input = *page.GetImage(IMAGE_PDF_INPUT);
  const CImage* source = page.GetImage(IMAGE_PREPROCESSED);
  if (!source) return ERR_NO_IMAGE;
  image = &input;
  const bool is_plain = (page.GetPageDescriptor() & KINDS) == PLAIN_PAGE && page.UserZoneCount() == 0;
  // The input serves as it is if it has 1 bit, or if it has 8 bits on a plain page without user
  // zones and image 2 has few colours. The context's palette images are not touched then.
  if (input.bpp == 1 || (input.bpp == 8 && is_plain && has_few_colours(*source))) return ERR_OK;

  // Slot 0 takes image 2 reduced to a palette, slot 1 the image to parse. Both belong to the
  // context, so the pointer given back stays good after this method.
  for (std::unique_ptr<CImage>& made : context.palette_images) made = std::make_unique<CImage>();
  CImage &reduced = *context.palette_images[0], &parsed = *context.palette_images[1];
  i32 retains_colours = 0;
  zTorGetRetainColor(kGetSID(), retains_colours);
  // Just a 24-bit input without retained colours can do without this reduction. The branch for
  // other depths below relies on its palette.
  if (input.bpp != 24 || retains_colours)
    if (const RECERR code = ImgTransformPalette(*source, nullptr, nullptr, reduced)) return code;
  if (input.bpp == 24) {
    if (const RECERR code = ImgTransformPalette(without_pictures(page, input), nullptr, nullptr, parsed)) return code;
    // Nothing was reduced, so the slot is emptied rather than left with a blank image. `reduced`
    // refers to nothing from here on.
    if (reduced.empty()) context.palette_images[0].reset();
  } else {
    if (!input.GetImageArea(parsed, nullptr, nullptr, 0)) return GetImgErrorCode();
    // The pixels are the input's, the colours those of image 2. An input without its own palette
    // has both images packed afterwards, so that unused entries don't stand between the used ones.
    parsed.SetPalette(reduced.GetPaletteAddress());
    if (!input.GetPaletteAddress()) palette_pack(reduced), palette_pack(parsed);
  }
  image = prepared(context.palette_images[1]);
  return ERR_OK;
}

void show_crossing_lines(const LocateOrvelCtx& context) {
  if (!pparse_PDF_displaycrossinglines) return;
  const PIXELS& page = context.pixels;
  const auto window = MANWIN::create_window("Crossing lines", {0, 0, page.x_size(), page.y_size()});
  if (!window) return;
  constexpr i32 RED = 3;
  window->image(0, 0, page);
  window->pen_color(RED);
  for (const LINE_LIST& lines : context.lines)
    for (const LINE_SEGMENT* line : lines) {
      window->move(line->start.x, line->start.y);
      window->draw(line->end.x, line->end.y);
    }
}

// Runs the text parse and then the blocking, which works on the lists that the first has filled.
RECERR parse_blocks(LocateOrvelCtx& context, const std::vector<CZone>& text_zones) {
  ParseJob parse{.image = context.pixels, .tree = context.outline_tree};
  parse.lines = &context.lines;
  parse.pdf_page = true;
  parse.find_signatures = find_signature_zones != 0;
  // Called back from within text_decomp_image, so the zones may be captured by reference. The
  // tables must be on the page by then, as put_text_zones cuts them out. Its result, the text
  // lines with a drawn rule in them, goes back to the parse.
  parse.DecompPdf = [&text_zones](CPage& page) {
    const std::vector<tagRECT> rules = put_text_zones(page, text_zones);
    if (pparse_PDF_displayDecompPdfZones) display_zones(page, page.GetImage(IMAGE_PAGE_PARSE), PLAIN_ZONES, "zones");
    return rules;
  };
  parse.remove_lines = [](CImage& text) {
    return line_removal_main(text, nullptr, nullptr, nullptr, 0, 0, nullptr, 0);
  };
  if (const RECERR code = text_decomp_image(parse)) return code;
  show_crossing_lines(context);
  // The results move to the context after success alone, and before the blocking job is set up,
  // since that job refers to the context's lists.
  context.text_blocks = std::move(parse.text_regions);
  context.nontext_blocks = std::move(parse.nontext_regions);
  context.signatures = std::move(parse.signatures);
  if (const RECERR code = context.report_progress(70)) return code;

  BlockingJob blocking{.image = context.pixels,
                       .tree = context.outline_tree,
                       .text_regions = context.text_blocks,
                       .nontext_regions = context.nontext_blocks,
                       .columns = context.columns};
  blocking.one_line_regions = true;  // the texts come as zones, which were tidied when they were found
  const RECERR code = RunBlocking(blocking);
  // Taken over even if the blocking failed; the code is returned after it.
  context.page_gradient = blocking.gradient;
  return code;
}

// Tables whose region has become a part of something else stand without one.
void forget_lost_tables(LocateOrvelCtx& context) {
  CPage& page = context.page;
  for (int i = 0; i < page.OCRZoneCount(); ++i)
    if (std::ranges::find(context.nontext_blocks, page.OCRZone(i).region) == context.nontext_blocks.end())
      page.SetOCRZoneRegion(i, nullptr);
}

}  // namespace

RECERR decomposition_path(CPage& page, std::vector<CZone> text_zones, PROGRESS_CALLBACK callback,
                          void* callback_context) {
  // A context left by an earlier run is dropped first. The new one is built apart and attached
  // later, so up to that point an early return leaves the page without one.
  release_page_context(page);
  page.DeleteLine(-1);
  if (const RECERR code = LoadLangPack(page)) return code;
  auto made = std::make_unique<LocateOrvelCtx>(page, 0, 0, callback, callback_context);
  if (const RECERR code = made->load_view()) return code;
  // The tags were enough: the unattached context is dropped, and ERR_MACHINE_PAGE tells the caller
  // that no parse took place.
  if (project_tags_to_zones(*made)) {
    page.SetTaggedPdfInfo(2);
    return ERR_MACHINE_PAGE;
  }
  page.SetTaggedPdfInfo(1);
  if (!page.GetImage(IMAGE_PDF_INPUT)) return ERR_NO_CONTEXT;
  // From here the page holds the context, and `made` is empty. Later errors return with the
  // context still attached; the next run releases it.
  LocateOrvelCtx& context = attach_page_context(std::move(made));
  context.from_input_image = true;

  if (const RECERR code = context.report_progress(0)) return code;
  const CImage* image = nullptr;
  if (const RECERR code = make_parse_image(context, image)) return code;
  if (const RECERR code = context.report_progress(30)) return code;
  // A copy, because the pictures are painted out of it, while `image` may be the page's own input
  // image.
  if (!image->GetImageArea(context.view_image, nullptr, nullptr, 0)) return GetImgErrorCode();
  // The pictures are remembered before they are painted over: the parse is to see text lines
  // without them, and add_to_text puts them back after the conversion.
  const std::vector<PICTURE_IN_LINE> pictures = find_pictures_in_lines(page, text_zones);
  paint_out(pictures, context.view_image);
  context.view_image.SetParentPage(&page);
  // Follows the painting, so that the parse works on the view in its final state.
  context.pixels.assign(context.view_image);
  begin_page_view(page);
  show_page(1, "Decomp", "Blocking", STAGE_KIND::JOB);
  if (pparse_PDF_displaypageimage || pparse_PDF_displayimg)
    if (const auto window = MANWIN::create_window("page_image", {0, 0, image->width, image->height}))
      window->image(0, 0, *image);
  // All 256 entries of three bytes are copied into the context for the conversion below. A view
  // without a palette leaves it empty, and the conversion gets null.
  if (const u8* palette = context.view_image.GetPaletteAddress())
    context.palette.assign(palette, palette + PALETTE_BYTES);
  if (const RECERR code = SelectPageClassifier(context)) return code;

  if (const RECERR code = parse_blocks(context, text_zones)) return code;
  forget_lost_tables(context);
  number_blocks(context.outline_tree, page.UserZoneCount());
  const RECERR code =
      zconv_blocks_to_zones(page, {.text_blocks = context.text_blocks,
                                   .nontext_blocks = context.nontext_blocks,
                                   .palette = context.palette.empty() ? nullptr : context.palette.data(),
                                   .descriptor = PLAIN_PAGE});
  if (code != ERR_OK) return code;
  // Needs both the finished zones and the text blocks, so it comes after the conversion.
  add_to_text(pictures, page, context.text_blocks);
  // Letters are collected while the lines and the context's image are still there; the three calls
  // below clear them away.
  if (WillArabicImproveLatinRun(page, 17)) CollectPageParseLetters(context);
  page.DeleteFrame(-1);
  page.DeleteLine(-1);
  ReleaseCtxImage(context);
  return context.report_progress(100);
}

}  // namespace zenk
