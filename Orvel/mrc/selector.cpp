/*
 * Makes the selector, a one-bit image of the ink of text and lines, and finds the blocks of text
 * and pictures in the pixels of the colour image. make_bw_image has to run first, since the ways
 * to a selector start from image 3. selector_source chooses the way from what the page already
 * holds; mrc_make_selector follows it, brings the result to the size of the colours and keeps the
 * ink it left out in selectorXor. add_faint_marks and add_line_art then add to a finished selector
 * and rely on its text blocks.
 */
#include "Orvel/mrc/selector.h"

#include <algorithm>
#include <array>
#include <cstdlib>
#include <memory>
#include <vector>

#include "Core/ocrclass/outlines/image_outlines.h"
#include "Core/ocrclass/records/region.h"
#include "Engine/pcon/rectangles/polygon_rectangles.h"
#include "Engine/pparse/rules/line_removal.h"
#include "Orvel/display/debug_file_name.h"
#include "Orvel/mrc/selector_objects.h"
#include "Orvel/mrc/selector_outlines.h"
#include "Orvel/records/page_context.h"
#include "Orvel/services/outline_rendering.h"
#include "host/base/layer_settings.h"
#include "host/base/log.h"
#include "host/base/wanted_files.h"
#include "host/image/image_ops.h"
#include "host/image/solid_ink.h"
#include "host/page/pdf_info.h"
#include "thresholds/layer_thresholds.h"

namespace zenk {

namespace {

constexpr i32 VERSION_WITH_BLOCKS = 22;

bool create_like(const CImage& image, CImage& out) {
  return out.Create(image.width, image.height, image.x_res, image.y_res, 1);
}

// --- Blocks ---

// The ink of the page's text blocks; light text becomes dark.
void mrc_copy_region_rects(const CImage& page, const std::vector<POLY_REGN*>& blocks, CImage& out) {
  for (const POLY_REGN* block : blocks)
    for (const tagRECT& rect : polygon_rectangles(*block)) {
      out.CopyRect(page, &rect, {clamp_i16(rect.left), clamp_i16(rect.top)});
      if (region_test_flags(*block, POLY_REGN::INVERSE)) out.InvertRect(&rect);
    }
}

// Adds what the texts leave of a picture.
void mrc_rect_minus_rect(const tagRECT& picture, const std::vector<tagRECT>& texts, std::vector<tagRECT>& pieces) {
  const std::vector<tagRECT> rest = rect_without(picture, texts);
  pieces.insert(pieces.end(), rest.begin(), rest.end());
}

// Both kinds of blocks are scaled to the colour image before they are compared, and the texts come
// first, as they are cut out of the pictures. Each picture has an entry of its own, which stays
// empty if text covers it.
PAGE_BLOCKS mrc_graphics_rects(const std::vector<POLY_REGN*>& text_blocks,
                               const std::vector<POLY_REGN*>& nontext_blocks, const CImage& page,
                               const CImage& colours) {
  PAGE_BLOCKS blocks;
  for (const POLY_REGN* block : text_blocks)
    for (const tagRECT& rect : polygon_rectangles(*block)) blocks.text.push_back(scaled(rect, page, colours));
  for (const POLY_REGN* block : nontext_blocks) {
    if (block->type != PICTURE_REGN && block->type != GRAPHIC_REGN) continue;
    std::vector<tagRECT>& rects = blocks.pictures.emplace_back();
    for (const tagRECT& rect : polygon_rectangles(*block))
      mrc_rect_minus_rect(scaled(rect, page, colours), blocks.text, rects);
  }
  return blocks;
}

RECERR mrc_selector_decomposition(LAYER_STATE& state, const CImage& bwImage) {
  const LocateOrvelCtx& context = *state.page.engine_ctx;
  CImage known;  // what the parse took for more than dirt
  if (!create_like(bwImage, known) || !create_like(bwImage, state.selector)) return GetImgErrorCode();
  PIXELS bitmap(known);
  render_tree_without_lines(context.outline_tree, bitmap);
  mrc_copy_region_rects(bwImage, context.text_blocks, state.selector);
  // Must come before the lines are added: `known` was rendered without them, so they would be
  // wiped out again.
  if (const RECERR code = AndImgs(state.selector, known)) return code;
  add_line_objects_to_image(state.selector, context.outline_tree);
  state.blocks = mrc_graphics_rects(context.text_blocks, context.nontext_blocks, bwImage, state.colours);
  return ERR_OK;
}

// --- Drawn pages ---

// The file's box of a rule reaches a little beyond its ink, which is what differs from the ground beside it.
void add_rule(const tagRECT& box, const CImage& colours, CImage& selector) {
  constexpr i32 LEAST_CONTRAST = 20;  // greys
  const bool is_level = box.width() >= box.height();
  // `along` runs down the length of the rule and `across` through its thickness, so one loop
  // serves level and upright ones.
  const auto [from, to, first, end] = is_level ? std::array{box.left, box.right, box.top, box.bottom}
                                               : std::array{box.top, box.bottom, box.left, box.right};
  const auto grey = [&](i32 along, i32 across) {
    return grey_of(colours, is_level ? along : across, is_level ? across : along);
  };
  i32 ground = grey(from, std::max(first - 1, 0));
  for (i32 along = from; along < to; ++along) {
    const auto contrast_to = [&](i32 other) {
      i32 most = 0;
      for (i32 across = first; across < end; ++across) most = std::max(most, std::abs(grey(along, across) - other));
      return most;
    };
    const i32 beside = grey(along, std::max(first - 1, 0));
    if (contrast_to(beside) >= LEAST_CONTRAST) ground = beside;  // else another rule may stand there
    // Never below 20, so an even box yields no ink from noise of up to 10 greys.
    const i32 contrast = std::max(contrast_to(ground), LEAST_CONTRAST);
    for (i32 across = first; across < end; ++across) {
      // Ink is what lies past half the contrast: with a ground of 250 and a darkest pixel of 50,
      // grey 140 is ink and 160 is not.
      if (2 * std::abs(grey(along, across) - ground) <= contrast) continue;
      const i32 x = is_level ? along : across, y = is_level ? across : along;
      // The leftmost pixel is the highest bit: x = 10 sets 0x20 in byte 1.
      selector.row(y)[x / 8] |= static_cast<u8>(0x80 >> x % 8);
    }
  }
}

// The black-and-white image serves whole as the selector. Rules read colours and set bits at the
// same coordinates, which works only if both images have one size; otherwise they are left out.
// Pictures have no such need, since their boxes are scaled.
void mrc_selector_of_file(LAYER_STATE& state, const CImage& text) {
  const PDF_INFO& info = *state.page.GetPdfInfo();
  state.selector = text;
  const bool is_as_large = text.width == state.colours.width && text.height == state.colours.height;
  for (const tagRECT& rule : info.rules)
    if (is_as_large) add_rule(rule, state.colours, state.selector);
  for (const PDF_BITMAP& picture : info.bitmaps)
    state.blocks.pictures.push_back({scaled(picture.box, text, state.colours)});
}

// --- Outlines alone ---

RECERR mrc_selector_outlines(LAYER_STATE& state, const CImage& bwImage) {
  SELECTOR_BLOCKS found;
  // The callback returns nothing, so its code gets out through this variable; a failure of the
  // morphology itself goes first.
  RECERR analysed = ERR_OK;
  const RECERR code =
      selector_morphology_analysis(bwImage, [&](const CImage& image, const CImage& eroded, const CImage& dilated) {
        analysed = mrc_selector_outline_analysis(image, eroded, dilated, found);
      });
  if (code || analysed) return code ? code : analysed;
  if (!create_like(bwImage, state.selector)) return GetImgErrorCode();
  PIXELS bitmap(state.selector);
  render_clump_objects(found.outlineTree, bitmap);
  add_line_objects(found.outlineTree, bitmap);
  state.blocks = mrc_graphics_rects(found.textBlocks, found.nonTextBlocks, bwImage, state.colours);
  return ERR_OK;
}

// --- Zones and letters ---

PAGE_BLOCKS blocks_of_zones(const CPage& page, const CImage& bwImage, const CImage& colours) {
  PAGE_BLOCKS blocks;
  const auto add = [&](const CZone& zone, std::vector<tagRECT>& rects) {
    for (const tagRECT& rect : zone.rects) rects.push_back(scaled(rect, bwImage, colours));
  };
  for (int i = 0; i < page.OCRZoneCount(); ++i) {
    const CZone& zone = page.OCRZone(i);
    if (zone.HoldsText()) add(zone, blocks.text);
    if (zone.type == WT_GRAPHIC) add(zone, blocks.pictures.emplace_back());
  }
  return blocks;
}

// Copies the ink of a zone. Those of light text are mostly ink, until somebody has turned them.
void copy_zone(const CImage& ink, const CZone& zone, CImage& selector) {
  for (const tagRECT& rect : zone.rects) {
    selector.CopyRect(ink, &rect, {clamp_i16(rect.left), clamp_i16(rect.top)});
    u32 counts[2];
    // The count is of the copy: in a rectangle of 1000 pixels, 700 of ink are turned, but 300 show
    // that the text is dark already. If the histogram fails, the copy stays as it came.
    if (zone.zflags & ZONE_INVERSE && ImageHistogram(selector, &rect, counts) == ERR_OK && counts[1] > counts[0])
      selector.InvertRect(&rect);
  }
}

RECERR mrc_selector_from_ocr_image(LAYER_STATE& state, const CImage& bwImage, const POLY_LIST& tree) {
  CImage ink = *state.page.GetImage(IMAGE_OCR);
  if (const CImage* further = state.page.GetImage(IMAGE_LAYER))
    if (const RECERR code = OrImgs(ink, *further)) return code;
  if (!create_like(bwImage, state.selector)) return GetImgErrorCode();
  for (int i = 0; i < state.page.OCRZoneCount(); ++i)
    if (state.page.OCRZone(i).HoldsText()) copy_zone(ink, state.page.OCRZone(i), state.selector);
  add_line_objects_to_image(state.selector, tree);
  return ERR_OK;
}

RECERR mrc_selector_from_letters(LAYER_STATE& state, const CImage& bwImage, const POLY_LIST& tree) {
  // The steps build on one another in the tree: flags, then clumps from the known letters, then
  // drawing. What is drawn is the state the tree has by then.
  flag_step_outlines(tree);
  letters_to_clumps(state.page.GetLetters(), tree, [&](POLY_BASE& clump, const BOX_GRID<const KNOWN_LETTER_BOX>& grid) {
    return !collect_letter_objects(clump, grid, bwImage.x_res);
  });
  if (!create_like(bwImage, state.selector)) return GetImgErrorCode();
  PIXELS bitmap(state.selector);
  render_clump_objects(tree, bitmap);
  add_line_objects(tree, bitmap);
  // Comes after the drawing, whose result it replaces within these zones.
  for (int i = 0; i < state.page.OCRZoneCount(); ++i)  // light letters are holes in their ground
    if (state.page.OCRZone(i).zflags & ZONE_INVERSE) copy_zone(bwImage, state.page.OCRZone(i), state.selector);
  return ERR_OK;
}

// What was found after the page had been parsed: the zones tell where text stands.
RECERR select_by_results(LAYER_STATE& state, SELECTOR_SOURCE source, const CImage& bwImage) {
  // Both ways take their blocks from the zones, so without any there is nothing to go by, whatever
  // letters there are.
  if (state.page.OCRZoneCount() == 0) return ERR_NOTHING_READ;
  POLY_LIST tree;
  trace_with_lines(bwImage, tree);
  const RECERR code = source == SELECTOR_SOURCE::LETTERS ? mrc_selector_from_letters(state, bwImage, tree)
                                                         : mrc_selector_from_ocr_image(state, bwImage, tree);
  if (code) return code;
  state.blocks = blocks_of_zones(state.page, bwImage, state.colours);
  return ERR_OK;
}

RECERR fit(CImage& image, const CImage& colours) {
  const tagSIZE size{colours.width, colours.height};
  if (image.empty() || (image.width == size.cx && image.height == size.cy)) return ERR_OK;
  constexpr int KEEP_INK = 1;
  CImage scaled_image;
  if (!image.GetImageArea(scaled_image, nullptr, &size, KEEP_INK)) return GetImgErrorCode();
  // Set by hand, since add_line_art measures strokes by the resolution of an image that was
  // fitted.
  scaled_image.x_res = colours.x_res, scaled_image.y_res = colours.y_res;
  image = std::move(scaled_image);
  return ERR_OK;
}

// Means of 2 x 2 pixels, in place.
void image_filter_2x2(CImage& image) {
  constexpr i32 LEAST_SIDE = 3;
  if (image.bpp == 1 || std::min(image.width, image.height) < LEAST_SIDE) return;
  const i32 channels = image.bpp / 8, last = (image.width - 1) * channels;
  std::vector<u8> own;
  for (i32 y = 0; y < image.height; ++y) {
    u8* const to = image.row(y);
    // The row is overwritten while its old values are still needed; the one below is untouched
    // until its turn. The last row takes itself for the one below.
    own.assign(to, to + last + channels);
    const u8* const below = y + 1 < image.height ? image.row(y + 1) : own.data();
    for (i32 i = 0; i < last; ++i)
      to[i] = static_cast<u8>((own[i] + own[i + channels] + below[i] + below[i + channels]) / 4);
    // The last column has no right neighbour: 10 above 30 gives 20, while 10 and 20 above 30 and
    // 40 give 25.
    for (i32 i = last; i < last + channels; ++i) to[i] = static_cast<u8>((own[i] + below[i]) / 2);
  }
}

}  // namespace

// Fills `tree` with one region the size of the image and the outlines in it. Works on a copy, so
// the caller's image stays as it is.
void trace_with_lines(const CImage& image, POLY_LIST& tree) {
  CImage traced = image;
  const PIXELS bitmap(traced);
  POLY_REGN& root = region_from_box(image.width, image.height, tree);
  load_outlines_into_tree(bitmap, tree, false);
  set_outline_heights(root);
  analyse_lines(bitmap, root.children, 0);
}

RECERR make_bw_image(CPage& page) {
  const u32 start = RecGetTime();
  const CImage* const colours = page.GetImage(IMAGE_PREPROCESSED);
  // The quick way is taken only if the page has no black-and-white image yet, so one that is there
  // is never replaced.
  if (!page.GetImage(IMAGE_PAGE_PARSE) && colours && sts_bMRCEnableSelectorFastBin) {
    CImage smooth = *colours;
    image_filter_2x2(smooth);
    auto bwImage = std::make_unique<CImage>();
    if (const RECERR code = ImgConvert2BW_1(smooth, 0, page.GetBrightness(), 0, page.GetResEnh(), *bwImage))
      return code;
    page.Attach(IMAGE_PAGE_PARSE, bwImage.release());
  }
  const CImage* const made = page.CreateImage(IMAGE_PAGE_PARSE);
  if (!made) return ERR_NO_IMAGE;
  _Bw_generation_time = static_cast<i32>(RecGetTime() - start);
  if (_save_MRCBW.is_set()) {
    const std::string path = expand_debug_file_name(_save_MRCBW.value, page);
    // A debug image that cannot be written is told, but does not fail the call.
    tell_unless(made->Save(path.c_str()) == 0, path.c_str());
  }
  return ERR_OK;
}

// The first match wins, so the order matters: letters, the drawn file, a kept context, the OCR
// image with zones, and last a choice by version.
SELECTOR_SOURCE selector_source(CPage& page) {
  constexpr i32 LOOKS_AT_RESULTS = 2;
  const i32 selectorMethod = sts_bMRCEnableNewSelectorCreate ? mrc_selector_new_THR : 3;
  i32 letters = 0;
  page.GetText(letters);
  if (sts_bMRCEnableSelectorfromLetter && letters > 0) return SELECTOR_SOURCE::LETTERS;
  if (page.GetImage(IMAGE_PDF_INPUT) && page.GetPdfGraphicsMode() == 0) return SELECTOR_SOURCE::FILE;
  if (page.engine_ctx && letters == 0) return SELECTOR_SOURCE::BLOCKS;  // else its zones know which of them are text
  const bool bigFromOcr = selectorMethod >= LOOKS_AT_RESULTS && page.GetImage(IMAGE_OCR) && page.OCRZoneCount() > 0;
  if (bigFromOcr) return SELECTOR_SOURCE::OCR_IMAGE;
  return sts_nMRCVersion == VERSION_WITH_BLOCKS ? SELECTOR_SOURCE::BLOCKS : SELECTOR_SOURCE::OUTLINES;
}

RECERR mrc_make_selector(LAYER_STATE& state, SELECTOR_SOURCE source) {
  const CImage* const bwImage = state.page.GetImage(IMAGE_PAGE_PARSE);
  if (!bwImage) return ERR_NO_IMAGE;
  // mrc_selector_of_file returns nothing, hence the comma with ERR_OK. Letters and the OCR image
  // share the last branch.
  const RECERR code = source == SELECTOR_SOURCE::FILE ? mrc_selector_of_file(state, *bwImage), ERR_OK
      : source == SELECTOR_SOURCE::BLOCKS             ? mrc_selector_decomposition(state, *bwImage)
    : source == SELECTOR_SOURCE::OUTLINES             ? mrc_selector_outlines(state, *bwImage)
                                                      : select_by_results(state, source, *bwImage);
  if (code) return code;
  if (const RECERR fitted = fit(state.selector, state.colours)) return fitted;
  state.selectorXor = *bwImage;
  if (const RECERR fitted = fit(state.selectorXor, state.colours)) return fitted;
  // Or, then exclusive or, leaves ink that the selector lacks: 1100 with the selector 1010 becomes
  // 1110, then 0100. Exclusive or alone would give 0110, with ink only the selector has.
  if (const RECERR joined = OrImgs(state.selectorXor, state.selector)) return joined;
  if (const RECERR left = XorImgs(state.selectorXor, state.selector)) return left;
  if (mrc_savexor || mrc_savegrzones) state.selectorXor.Save("c:\\temp\\selxor.tif");
  return ERR_OK;
}

RECERR add_faint_marks(LAYER_STATE& state, const CImage& paper) {
  constexpr i32 LEAST_CONTRAST = 60;           // greys
  constexpr i32 LARGEST = 20;                  // marks in an inch
  constexpr std::size_t MOST_OF_LETTERS = 10;  // letters for each mark, at least
  const CImage& colours = state.colours;
  CImage marks, letters = state.selector;
  if (!marks.Create(colours.width, colours.height, colours.x_res, colours.y_res, 1)) return GetImgErrorCode();
  // What lies around a point: a mark darkens the paper's own pixel.
  const auto ground = [&](i32 x, i32 y) {
    constexpr i32 BESIDE = 2;
    // Paper can be smaller than the colours: at widths of 500 and 2000, x = 1000 falls on 250, and
    // the lighter of 248 and 252 is the ground.
    const i32 at = static_cast<i32>(i64{x} * paper.width / colours.width);
    const i32 row = static_cast<i32>(i64{y} * paper.height / colours.height);
    return std::max(grey_of(paper, std::max(at - BESIDE, 0), row),
                    grey_of(paper, std::min(at + BESIDE, paper.width - 1), row));
  };
  for (const tagRECT& rect : state.blocks.text)
    for (i32 y = rect.top; y < rect.bottom; ++y)
      for (i32 x = rect.left; x < rect.right; ++x)
        if (grey_of(colours, x, y) + LEAST_CONTRAST < ground(x, y))
          marks.row(y)[x / 8] |= static_cast<u8>(0x80 >> x % 8);
  // Two rounds widen the letters by two pixels, so what touches them counts as an edge and not as
  // a mark.
  for (int i = 0; i < 2; ++i)  // edges of strokes are as faint
    if (const RECERR code = ImgDilatation8(letters)) return code;
  CImage edges = marks;
  if (const RECERR code = AndImgs(edges, letters)) return code;
  // `edges` is part of `marks`, so exclusive or takes it out.
  if (const RECERR code = XorImgs(marks, edges)) return code;

  std::size_t count = 0;
  for (const tagRECT& box : ImageSegmentation(marks, nullptr)) {
    const i32 shorter = std::min(box.width(), box.height()), longer = std::max(box.width(), box.height());
    // At 300 dots per inch a mark is at least 2 pixels on its shorter side and at most 15 on its
    // longer.
    if (shorter < 2 || longer > colours.x_res / LARGEST)
      marks.ClearRect(&box);
    else
      ++count;
  }
  const std::size_t known = ImageSegmentation(state.selector, nullptr).size();
  // Counted against the selector before any mark joins it: 300 pieces allow 30 marks, while 31
  // make 310 and none is added. Too many marks are no error.
  return MOST_OF_LETTERS * count > known ? ERR_OK : OrImgs(state.selector, marks);
}

RECERR add_line_art(LAYER_STATE& state, std::span<const std::vector<tagRECT>> pictures) {
  constexpr i32 THICKEST = 5;  // strokes in an inch
  CImage ink = *state.page.GetImage(IMAGE_PAGE_PARSE);
  // The blocks are in pixels of the colour image, so the ink must have its size before they are
  // cleared from it.
  if (const RECERR code = fit(ink, state.colours)) return code;
  for (const tagRECT& rect : state.blocks.text) ink.ClearRect(&rect);
  for (const std::vector<tagRECT>& rects : pictures)
    for (const tagRECT& rect : rects) ink.ClearRect(&rect);
  // What is left lies outside the texts and the given pictures. The limit is a fifth of an inch:
  // 60 pixels at 300 dots per inch, taken from the fitted image.
  if (const RECERR code = remove_solid_pieces(ink, ink.x_res / THICKEST)) return code;
  return OrImgs(state.selector, ink);
}

}  // namespace zenk
