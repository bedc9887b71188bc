#include "Orvel/mrc/layer_driver.h"

#include <algorithm>
#include <memory>
#include <optional>
#include <string>

#include "Orvel/display/debug_file_name.h"
#include "Orvel/mrc/foreground.h"
#include "Orvel/mrc/imagettes.h"
#include "Orvel/mrc/layer_plan.h"
#include "Orvel/mrc/mask_resolution.h"
#include "Orvel/mrc/mrc.h"
#include "host/base/log.h"
#include "host/image/image_ops.h"
#include "host/image/masked_layer.h"
#include "thresholds/layer_thresholds.h"

namespace zenk {

namespace {

constexpr i32 ASSUMED_DPI = 300;
constexpr i32 MOST_DILATIONS = 20;

i32 resolution_of(const CImage& image) { return image.x_res > 0 ? image.x_res : ASSUMED_DPI; }

// The page without the text, as the ink's surroundings. `covered` is left out, too.
RECERR paper_of(const LAYER_STATE& state, tagSIZE size, CImage& paper, const CImage* covered = nullptr) {
  constexpr i32 HALOS_IN_INCH = 100;  // the ink of a scanned letter fades out over a hundredth of an inch
  CImage text = state.selector;
  const i32 halo =
      resolution_of(text) / HALOS_IN_INCH + std::clamp<i32>(sts_bMRCEnableUseBGDilatation, 0, MOST_DILATIONS);
  if (const RECERR code = grow(text, halo)) return code;
  if (covered)
    if (const RECERR code = OrImgs(text, *covered)) return code;
  return CreateLayer(text, state.colours, size, MASK_SIDE::PAPER, paper);
}

RECERR mrc_make_background(LAYER_STATE& state, const IMAGETTES& imagettes, tagSIZE size) {
  auto image = std::make_unique<CImage>();
  CImage covered;
  if (!imagettes.empty()) {
    if (!covered.Create(state.colours.width, state.colours.height, 1)) return GetImgErrorCode();
    if (const RECERR code = mrc_imagette_layers(state, imagettes, covered)) return code;
  }
  if (const RECERR code = paper_of(state, size, *image, imagettes.empty() ? nullptr : &covered)) return code;
  if (sts_bMRCEnableBgConsolidationGauss) {
    constexpr f32 GRAIN = 10, ALL = 255;
    if (const RECERR code = Bilateral(*image, mrc_bilateral ? GRAIN : ALL)) return code;
  }
  if (sts_nMRCEnableBgConsolidation != 0) {
    CImage* flat = nullptr;
    if (const RECERR code =
            consolidate_background(sts_nMRCEnableBgConsolidation, *image, cpparse_colorconsmax1step, flat))
      return code;
    image.reset(flat);
  }
  state.layers.push_back(
      {.image = std::move(image), .mask = nullptr, .place = state.colours.bounds(), .kind = LAYER_KIND_BACKGROUND});
  return ERR_OK;
}

// Text covers a part of every page that is not all picture.
bool has_much_text(const LAYER_STATE& state) {
  constexpr i64 PERCENT = 20;
  const auto area = [](const tagRECT& rect) { return i64{rect.width()} * rect.height(); };
  i64 covered = 0;
  for (const tagRECT& rect : state.blocks.text) covered += area(rect);
  return covered * 100 > area(state.colours.bounds()) * PERCENT;
}

void add_whole_page(LAYER_STATE& state) {
  state.layers.push_back({.image = std::make_unique<CImage>(state.colours),
                          .mask = nullptr,
                          .place = state.colours.bounds(),
                          .kind = LAYER_KIND_IMAGETTE});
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

// In the colours of the text, and as fine as the host wants its masks.
RECERR make_text_layers(LAYER_STATE& state, const std::optional<PRINT>& print, const CImage& paper, u16 request) {
  const tagSIZE pageSize{state.colours.width, state.colours.height};
  const i32 pageDpi = resolution_of(state.colours);
  const i32 dpi = layer_dpi(foreground_resolution, pageDpi, pageDpi, foreground_reduction(request));
  const RECERR code =
      state.multiSelector ? mrc_row_layers(state, *print) : mrc_make_foreground(state, size_at(pageSize, pageDpi, dpi));
  if (code) return code;
  if (const i32 magnification = mask_magnification(pageDpi); magnification > 1)
    return mrc_big_selector(state, paper, magnification);
  const i32 selectorDpi = layer_dpi(selector_resolution, pageDpi, pageDpi, 0);
  return selectorDpi < pageDpi ? reduce_masks(state, pageDpi, selectorDpi) : ERR_OK;
}

}  // namespace

RECERR mrc_make_layers(LAYER_STATE& state, SELECTOR_SOURCE source, u16 request) {
  const u32 start = RecGetTime();
  if (const RECERR code = mrc_make_selector(state, source)) return code;
  _Selector_generation_time = static_cast<i32>(RecGetTime() - start);
  if (_save_selector.is_set()) state.selector.Save(expand_debug_file_name(_save_selector.value, state.page).c_str());
  const tagRECT page = state.colours.bounds();
  const i32 pageDpi = resolution_of(state.colours);
  const tagSIZE background = size_at({page.right, page.bottom}, pageDpi,
                                     layer_dpi(background_resolution, pageDpi, pageDpi, background_reduction(request)));
  CImage paper;
  if (const RECERR code = paper_of(state, background, paper)) return code;
  const IMAGETTES imagettes = mrc_find_imagettes(state, paper);
  const bool has_text = !IsImgEmpty(state.selector);
  if (const RECERR code = add_line_art(state, imagettes)) return code;
  if (const RECERR code = add_faint_marks(state, paper)) return code;
  if (const RECERR code = paper_of(state, background, paper)) return code;
  const bool is_picture = is_photograph({&page, 1}, state.colours, paper);
  std::optional<PRINT> print;
  if (is_picture || !has_text || state.multiSelector) print.emplace(state, paper);
  if (!has_text && print->is_faint()) {
    state.selector.ClearRect(nullptr);
    print.emplace(state, paper);
  }
  if (is_picture && !print->has_one_colour()) {  // what passes for text are edges in it
    if (request & REQUEST_BACKGROUND) add_whole_page(state);
    return ERR_OK;
  }
  // The background is what the text leaves, also where it is asked for alone.
  if (const RECERR code = make_text_layers(state, print, paper, request)) return code;
  if (!(request & REQUEST_FOREGROUND)) state.layers.clear();
  if (!(request & REQUEST_BACKGROUND)) return ERR_OK;
  if (is_picture && !has_much_text(state)) {  // a cover with its title
    add_whole_page(state);
    return ERR_OK;
  }
  const RECERR code = mrc_make_background(state, imagettes, background);
  save_images(state);
  return code;
}

}  // namespace zenk
