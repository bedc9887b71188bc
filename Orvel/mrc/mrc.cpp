/*
 * Cuts a page, or an area of it, into layers and hands them out as a plain array that the caller
 * owns. get_mrc_layers checks the image and the area, has the black-and-white image made, chooses
 * the source of the selector and lets `prepare` parse or copy what that source needs. The layers
 * are then made on the page itself or on a temporary copy of the area, whose pixels count from the
 * area's corner. hand_out moves them back to page coordinates and gives up ownership, which
 * delete_mrc_layers later ends.
 */
#include "Orvel/mrc/mrc.h"

#include <initializer_list>
#include <memory>
#include <optional>
#include <string>

#include "Core/ocrclass/records/engine_state.h"
#include "Orvel/mrc/layer_driver.h"
#include "Orvel/mrc/selector.h"
#include "Orvel/records/page_context.h"
#include "host/image/debug_window.h"
#include "host/page/pdf_info.h"
#include "thresholds/layer_thresholds.h"

namespace zenk {

namespace {

// Below this a picture has no room for text.
constexpr i32 LEAST_SIDE = 2;

// Both allocations come before the first release, so one that throws leaves the images with
// `layers`. Afterwards the set owns them and the vector holds empty pointers, so nothing may read
// its images after this. Places are shifted by the corner of the area: left 10 in an area that
// starts at 200 becomes 210.
void hand_out(std::vector<OwnedLayer>& layers, tagRECT area, MrcLayerSet*& out) {
  auto set = std::make_unique<MrcLayerSet>();
  auto records = std::make_unique<MrcLayer[]>(layers.size());
  for (std::size_t i = 0; i < layers.size(); ++i) {
    OwnedLayer& layer = layers[i];
    MrcLayer& record = records[i];
    record.left = layer.place.left + area.left, record.right = layer.place.right + area.left;
    record.top = layer.place.top + area.top, record.bottom = layer.place.bottom + area.top;
    record.colour = layer.colour, record.kind = layer.kind;
    record.image = layer.image.release(), record.mask = layer.mask.release();
  }
  set->count = static_cast<i32>(layers.size());
  set->layers = records.release();
  out = set.release();
}

// An area of image 2 in the pixels of another image of the page.
tagRECT area_of(const tagRECT& area, const CPage& page, int index) {
  const tagSIZE whole = page.GetImgSize(IMAGE_PREPROCESSED), size = page.GetImgSize(index);
  const auto scaled = [](i32 v, i32 to, i32 from) { return static_cast<i32>(i64{v} * to / from); };
  return {scaled(area.left, size.cx, whole.cx), scaled(area.top, size.cy, whole.cy),
          scaled(area.right, size.cx, whole.cx), scaled(area.bottom, size.cy, whole.cy)};
}

// A page of the same images, or of an area of them.
RECERR copy_images(const CPage& page, const tagRECT& area, std::initializer_list<PAGE_IMAGE> images, CPage& copy) {
  for (const PAGE_IMAGE index : images) {
    const CImage* image = page.GetImage(index);
    if (!image) continue;
    CImage* const mapped = image->MapImg(area_of(area, page, index));
    if (!mapped) return GetImgErrorCode();
    copy.Attach(index, mapped);
  }
  return ERR_OK;
}

// What was drawn in that area. Zone location may have made image 3 anew, of the whole page: without it the copy takes
// that of the text.
RECERR copy_drawing(const CPage& page, const tagRECT& area, CPage& copy) {
  if (const RECERR code = copy_images(page, area, {IMAGE_PDF_INPUT, IMAGE_PREPROCESSED, IMAGE_OCR}, copy)) return code;
  if (!copy.CreateImage(IMAGE_PAGE_PARSE)) return ERR_NO_IMAGE;
  const tagRECT part = area_of(area, page, IMAGE_OCR);
  const auto moved = [&part](const tagRECT& rect) {
    // Cut to the part before the shift, so nothing ends up with coordinates outside the copy: with
    // a part from 100 to 300, a rule from 50 to 150 becomes 0 to 50. What misses the part comes
    // out empty and is left out.
    const tagRECT seen = intersection(rect, part);
    return tagRECT{seen.left - part.left, seen.top - part.top, seen.right - part.left, seen.bottom - part.top};
  };
  auto info = std::make_unique<PDF_INFO>();
  for (const tagRECT& rule : page.GetPdfInfo()->rules)
    if (const tagRECT seen = moved(rule); !seen.is_empty()) info->rules.push_back(seen);
  for (PDF_BITMAP picture : page.GetPdfInfo()->bitmaps)
    if (picture.box = moved(picture.box); !picture.box.is_empty()) info->bitmaps.push_back(picture);
  copy.SetPdfInfo(std::move(info));
  return ERR_OK;
}

// Parses the page itself, which keeps the context for layers to come. Its zones and lines stay the host's.
RECERR parse_and_keep(CPage& page, PARSE_FOR_LAYERS parse) {
  std::vector<CZone> zones;
  std::vector<RLINE> lines;
  for (int i = 0; i < page.OCRZoneCount(); ++i) zones.push_back(page.OCRZone(i));
  for (int i = 0; i < page.LineCount(); ++i) lines.push_back(page.Line(i));
  // The code is held back until the zones and lines are restored, so a failed parse leaves the
  // host's data in place too.
  const RECERR code = parse(page);
  page.FreeOCRZoneBuffer();
  page.DeleteLine(-1);
  for (const CZone& zone : zones) page.InsertOCRZone(page.OCRZoneCount(), zone);
  for (const RLINE& line : lines) page.InsertLine(-1, line);
  return code;
}

// Finds out what the source is to tell, where nobody has yet. An area is taken for a page of its own, and so is a page
// that keeps nothing: `copy`.
RECERR prepare(CPage& page, const tagRECT& area, SELECTOR_SOURCE& source, PARSE_FOR_LAYERS parse,
               std::optional<CPage>& copy) {
  if (source == SELECTOR_SOURCE::FILE) return copy_drawing(page, area, copy.emplace());
  const bool is_whole = area == page.GetImage(IMAGE_PREPROCESSED)->bounds();
  if (is_whole && (source != SELECTOR_SOURCE::BLOCKS || page.engine_ctx)) return ERR_OK;
  // The caller's variable changes too, so mrc_make_layers follows the parse that comes now. An
  // area ends up here whatever source was chosen for the page, except the file.
  source = SELECTOR_SOURCE::BLOCKS;
  if (is_whole && sts_bMRCEnableKeepOrveldata) {
    if (const RECERR code = parse_and_keep(page, parse)) return code;
    // A parse can succeed and still leave no context, which mrc_selector_decomposition
    // dereferences without a test.
    return page.engine_ctx ? ERR_OK : ERR_NO_CONTEXT;
  }
  copy.emplace();
  if (const RECERR code =
          copy_images(page, area, {IMAGE_PDF_INPUT, IMAGE_PREPROCESSED, IMAGE_PAGE_PARSE, IMAGE_OCR}, *copy))
    return code;
  if (const RECERR code = parse(*copy)) return code;
  return copy->engine_ctx ? ERR_OK : ERR_NO_CONTEXT;
}

void show_imagettes(const std::vector<OwnedLayer>& layers) {
  for (std::size_t i = 0; i < layers.size(); ++i) {
    if (layers[i].kind != LAYER_KIND_IMAGETTE || !layers[i].image) continue;
    const CImage& image = *layers[i].image;
    const std::string title = "Imagette " + std::to_string(i);
    if (const auto window = MANWIN::create_window(title.c_str(), {0, 0, image.width, image.height}))
      window->image(0, 0, image);
  }
}

// What the page was divided into.
void show_blocks(const LAYER_STATE& state) {
  enum COLOUR : i32 { TEXT = 7, PICTURE = 17 };
  const auto window = MANWIN::create_window("Blocks for layers", to_box(state.colours.bounds()));
  if (!window) return;
  window->image(0, 0, state.colours);
  window->brush_color(MANWIN::HOLLOW);
  const auto draw = [&](const std::vector<tagRECT>& rects, COLOUR colour) {
    window->pen_color(colour);
    for (const tagRECT& rect : rects) window->rectangle(to_box(rect));
  };
  draw(state.blocks.text, TEXT);
  for (const std::vector<tagRECT>& picture : state.blocks.pictures) draw(picture, PICTURE);
}

}  // namespace

RECERR get_mrc_layers(CPage& page, u16 request, const tagRECT* area, PARSE_FOR_LAYERS parse, MrcLayerSet*& layers) {
  const CImage* colours = page.CreateImage(IMAGE_PREPROCESSED);
  if (!colours) return ERR_NO_IMAGE;
  if (colours->bpp == 1) return ERR_LAYER_BITS;
  const tagRECT wanted = area ? intersection(*area, colours->bounds()) : colours->bounds();
  if (wanted.is_empty()) return ERR_IMAGE_SIZE;
  // Such a sliver becomes one layer that is simply its piece of the image. An area of 1 x 500
  // pixels at (30, 40) has the place 0, 0, 1, 500 and is handed out as 30, 40, 31, 540.
  if (std::min(wanted.width(), wanted.height()) < LEAST_SIDE) {
    std::vector<OwnedLayer> single(1);
    single[0].image.reset(colours->MapImg(wanted));
    if (!single[0].image) return GetImgErrorCode();
    single[0].place = single[0].image->bounds();
    hand_out(single, wanted, layers);
    return ERR_OK;
  }

  engine_state().allow();
  // Has to exist before `prepare`, which copies it for an area, and before mrc_make_selector,
  // which looks it up but does not make it.
  if (const RECERR code = make_bw_image(page)) return code;
  // Must go before selector_source, which can answer BLOCKS merely because a context is there.
  if (page.engine_ctx && !page.engine_ctx->imagettes_built) release_page_context(page);
  SELECTOR_SOURCE source = selector_source(page);
  std::optional<CPage> copy;
  if (const RECERR code = prepare(page, wanted, source, parse, copy)) return code;
  // From here on colours, blocks and places are in the pixels of the copy, so the image must be
  // the copy's as well.
  if (copy) colours = copy->GetImage(IMAGE_PREPROCESSED);
  LAYER_STATE state{.page = copy ? *copy : page, .colours = *colours};
  if (const RECERR code = mrc_make_layers(state, source, request)) return code;
  if (mrc_display_graphics) show_blocks(state);
  if (mrc_showimagette) show_imagettes(state.layers);
  hand_out(state.layers, wanted, layers);
  return ERR_OK;
}

// Ends what hand_out gave away, the set included, so the reference is dead afterwards. A null
// image or mask needs no test, as delete ignores it.
RECERR delete_mrc_layers(MrcLayerSet& set) {
  for (i32 i = 0; i < set.count; ++i) {
    delete set.layers[i].image;
    delete set.layers[i].mask;
  }
  delete[] set.layers;
  delete &set;
  return ERR_OK;
}

}  // namespace zenk
