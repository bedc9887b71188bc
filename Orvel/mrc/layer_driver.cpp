#include "Orvel/mrc/layer_driver.h"

#include <memory>
#include <string>

#include "Core/ocrclass/records/engine_state.h"
#include "Orvel/display/debug_file_name.h"
#include "Orvel/mrc/background.h"
#include "Orvel/mrc/foreground.h"
#include "Orvel/mrc/imagettes.h"
#include "Orvel/mrc/layer_plan.h"
#include "Orvel/mrc/mask_resolution.h"
#include "host/base/log.h"
#include "host/base/wanted_files.h"
#include "host/image/image_ops.h"
#include "host/image/masked_layer.h"
#include "thresholds/layer_thresholds.h"

namespace zenk {

namespace {

// Text covers a part of every page that is not all picture.
bool has_much_text(const LAYER_STATE& state) {
  constexpr i64 PERCENT = 20;
  const auto area = [](const tagRECT& rect) { return i64{rect.width()} * rect.height(); };
  i64 covered = 0;
  for (const tagRECT& rect : state.blocks.text) covered += area(rect);
  return covered * 100 > area(state.colours.bounds()) * PERCENT;
}

// Else photographs are a part of the background.
bool has_picture_layers() {
  constexpr i32 VERSION_WITH_PICTURES = 22;
  return sts_bMRCEnableUseImagette && sts_nMRCVersion == VERSION_WITH_PICTURES;
}

void add_whole_page(LAYER_STATE& state) {
  state.layers.push_back({.image = std::make_unique<CImage>(state.colours),
                          .mask = nullptr,
                          .place = state.colours.bounds(),
                          .kind = has_picture_layers() ? LAYER_KIND_IMAGETTE : LAYER_KIND_BACKGROUND});
}

// For whoever works on the layers.
void save_images(const LAYER_STATE& state) {
  if (!imf_MRC_savelayers) return;
  int number = 0;
  for (const OwnedLayer& layer : state.layers) {
    const std::string name = "c:\\temp\\MRCLayer" + std::to_string(number++);
    if (layer.image) layer.image->Save((name + ".tif").c_str());
    if (layer.mask) layer.mask->Save((name + "mask.tif").c_str());
  }
}

// Colours that were taken with the edges of strokes are mixed with the paper: a finer mask leaves these out.
RECERR take_paper_out(const LAYER_STATE& state, const CImage& paper) {
  constexpr i32 INK = 1280, PAPER = -256;
  for (const OwnedLayer& layer : state.layers) {
    if (layer.kind != LAYER_KIND_FOREGROUND || !layer.image) continue;
    const tagSIZE size{layer.image->width, layer.image->height};
    CImage ground;
    if (const RECERR code = ImgTransform(paper, nullptr, &size, paper.bpp, ground)) return code;
    if (const RECERR code = MergeImages(*layer.image, INK, ground, PAPER)) return code;
  }
  return ERR_OK;
}

// In the colours of the text, and as fine as the host wants its masks. `print` is that of the selector.
RECERR make_text_layers(LAYER_STATE& state, const PRINT& print, const CImage& paper, u16 request) {
  enum { ROWS = 3, BY_HOST = 4, PAINTED = 2 };
  constexpr i32 COARSE = 230;  // dots per inch; masks may be half as fine again
  const tagSIZE pageSize{state.colours.width, state.colours.height};
  const i32 pageDpi = resolution_of(state.colours);
  const tagSIZE size =
      size_at(pageSize, pageDpi, layer_dpi(foreground_resolution, pageDpi, pageDpi, foreground_reduction(request)));
  const bool has_rows = state.multiSelector && state.fgMethod >= ROWS;
  const bool is_painted = has_rows && (mrc_fg_new_layer & ~PAINTED) == 0;
  const RECERR code = has_rows && !is_painted ? mrc_row_layers(state, print)
                                              : mrc_make_foreground(state, size, is_painted ? &print : nullptr);
  if (code) return code;
  if (const i32 magnification = mask_magnification(pageDpi); magnification > 1) {
    if (const RECERR refined = mrc_big_selector(state, paper, magnification)) return refined;
    return state.fgMethod < BY_HOST ? take_paper_out(state, paper) : ERR_OK;
  }
  if (pageDpi < COARSE && selector_resolution.sub_sample == 1) {
    if (const RECERR refined = mrc_big_selector(state, paper, 3)) return refined;
    return reduce_masks(state, 3 * pageDpi, 3 * pageDpi / 2);
  }
  const i32 selDpi = layer_dpi(selector_resolution, pageDpi, pageDpi, 0);
  return selDpi < pageDpi ? reduce_masks(state, pageDpi, selDpi) : ERR_OK;
}

// A step's answer, or that of a host that no longer wants the next one.
RECERR unless_stopped(RECERR code) { return code ? code : engine_state().error_code(); }

}  // namespace

RECERR mrc_make_layers(LAYER_STATE& state, SELECTOR_SOURCE source, u16 request) {
  const u32 start = RecGetTime();
  if (const RECERR code = unless_stopped(mrc_make_selector(state, source))) return code;
  _Selector_generation_time = static_cast<i32>(RecGetTime() - start);
  if (_save_selector.is_set()) {
    const std::string path = expand_debug_file_name(_save_selector.value, state.page);
    tell_unless(state.selector.Save(path.c_str()) == 0, path.c_str());
  }
  const tagRECT page = state.colours.bounds();
  const i32 pageDpi = resolution_of(state.colours);
  const tagSIZE background = size_at({page.right, page.bottom}, pageDpi,
                                     layer_dpi(background_resolution, pageDpi, pageDpi, background_reduction(request)));
  CImage paper;
  if (const RECERR code = paper_of(state, background, paper)) return code;
  IMAGETTES imagettes = mrc_find_imagettes(state, paper);
  mrc_xor_imagettes(state, paper, imagettes);
  const bool has_text = !IsImgEmpty(state.selector);
  if (const RECERR code = unless_stopped(add_line_art(state, imagettes))) return code;
  if (const RECERR code = unless_stopped(add_faint_marks(state, paper))) return code;
  if (const RECERR code = paper_of(state, background, paper)) return code;
  const bool is_picture = is_photograph({&page, 1}, state.colours, paper);
  PRINT print;
  if (is_picture || !has_text || state.multiSelector)
    if (const RECERR code = unless_stopped(mrc_foreground_rows(state, print))) return code;
  if (!has_text && print.is_faint()) state.selector.ClearRect(nullptr), print = {};
  if (is_picture && !print.is_text()) {  // what passes for text are edges in it
    if (request & REQUEST_BACKGROUND) add_whole_page(state);
    return ERR_OK;
  }
  // The background is what the text leaves, also where it is asked for alone.
  if (const RECERR code = unless_stopped(make_text_layers(state, print, paper, request))) return code;
  if (!(request & REQUEST_FOREGROUND)) state.layers.clear();
  if (!(request & REQUEST_BACKGROUND)) return ERR_OK;
  if (is_picture && !has_much_text(state)) {  // a cover with its title
    add_whole_page(state);
    return ERR_OK;
  }
  if (!has_picture_layers()) imagettes.clear();
  const RECERR code = unless_stopped(mrc_make_background(state, imagettes, background));
  save_images(state);
  return code;
}

}  // namespace zenk
