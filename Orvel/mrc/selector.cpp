#include "Orvel/mrc/selector.h"

#include "Core/ocrclass/records/region.h"
#include "Engine/pcon/rectangles/polygon_rectangles.h"
#include "Orvel/records/page_context.h"
#include "Orvel/services/outline_rendering.h"
#include "host/image/image_ops.h"

namespace zenk {

namespace {

bool create_like(const CImage& image, CImage& out) {
  return out.Create(image.width, image.height, image.x_res, image.y_res, 1);
}

// The ink of the page's text blocks; light text becomes dark.
void copy_text_blocks(const std::vector<POLY_REGN*>& blocks, const CImage& page, CImage& out) {
  for (const POLY_REGN* block : blocks)
    for (const tagRECT& rect : polygon_rectangles(*block)) {
      out.CopyRect(page, &rect, {clamp_i16(rect.left), clamp_i16(rect.top)});
      if (region_test_flags(*block, POLY_REGN::INVERSE)) out.InvertRect(&rect);
    }
}

}  // namespace

RECERR mrc_make_selector(MrcClass& state) {
  const LocateOrvelCtx& context = state.context;
  const CImage* const page = context.page.GetImage(IMAGE_PAGE_PARSE);
  if (!page) return ERR_NO_IMAGE;
  CImage known;  // what the parse took for more than dirt
  if (!create_like(*page, known) || !create_like(*page, state.selector)) return GetImgErrorCode();
  PIXELS bitmap(known);
  render_tree_without_lines(context.outline_tree, bitmap);
  copy_text_blocks(context.text_blocks, *page, state.selector);

  state.selectorXor = state.selector;
  if (const RECERR code = AndImgs(state.selector, known)) return code;
  if (const RECERR code = XorImgs(state.selectorXor, state.selector)) return code;
  add_line_objects_to_image(state.selector, context.outline_tree);

  const tagSIZE size{state.colours.width, state.colours.height};
  if (page->width == size.cx && page->height == size.cy) return ERR_OK;
  constexpr int KEEP_INK = 1;
  CImage scaled;
  if (!state.selector.GetImageArea(scaled, nullptr, &size, KEEP_INK)) return GetImgErrorCode();
  scaled.x_res = state.colours.x_res, scaled.y_res = state.colours.y_res;
  state.selector = std::move(scaled);
  return ERR_OK;
}

}  // namespace zenk
