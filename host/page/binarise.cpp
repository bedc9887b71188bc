// The page binariser: grey or colour into ink and paper.
//
// Paper is not evenly bright: lamps, folds and tinted boxes change it. So the image is divided into small cells, and
// each gets a threshold of its own, between the paper around it and the darkest ink nearby. Pale and coloured print is
// thereby as heavy as black print, while noise and what shines through from the back stay paper, since they are only a
// little darker than it. Areas without any contrast are ink when they are dark for their wider surroundings. Stains are
// cleaned last.
#include <algorithm>
#include <numeric>
#include <vector>

#include "host/base/bit_rows.h"
#include "host/base/wide_code.h"
#include "host/image/grey_closing.h"
#include "host/image/image_depth.h"
#include "host/image/image_ops.h"
#include "host/image/leptonica_bridge.h"
#include "host/page/hairlines.h"
#include "host/page/page.h"
#include "host/page/stains.h"

namespace zenk {
namespace {

constexpr int NEUTRAL_BRIGHTNESS = 50;
constexpr f32 BRIGHTNESS_UNIT = 1 / 200.0f;  // of the paper's grey
constexpr int LINE_BRIGHTNESS = 30;          // makes pale rules ink
constexpr int DOUBLE_RESOLUTION = 3;         // an enhancement

constexpr f32 STROKE_INCHES = 0.28f;  // wider than the strokes of a headline, narrower than a tinted box
constexpr f32 BAND_INCHES = 0.12f;    // narrower than a tinted row of a table, or what is left beside a form's fields,
constexpr f32 ROW_INCHES = 1;         // which are longer than strokes across,
constexpr f32 COLUMN_INCHES = 3;      // and than the bars of charts down the page

// Shares of the paper's grey.
constexpr f32 LEAST_CONTRAST = 0.22f;  // between the paper and the darkest pixels where something is printed
constexpr f32 LEAST_DEPTH = 0.18f;     // by which ink is darker than the paper
constexpr f32 LEAST_ANYWAY = 0.05f;    // of these two, however dark the picture is wanted
constexpr f32 INK_SHARE = 0.56f;       // how far from the paper to the darkest pixels ink begins
constexpr f32 DARK_AREA = 0.5f;        // below this share of the paper in the wider surroundings all is ink
constexpr f32 DARK_ON_PAGE = 0.3f;     // the same for the mean paper of the page
constexpr f32 LEAST_ON_FOLD = 0.35f;   // the least depth in the shadow of a fold, which is rough
constexpr f32 DARKEST_FOLD = 0.4f;     // such a shadow; what is darker is a bar
constexpr i32 DECLINE = 200;           // with each cell further away, surroundings count for one 200th less

bool has_bit(const CImage& bits, i32 x, i32 y) { return bits.row(y)[x / 8] << x % 8 & 0x80; }

// What each cell of the image is like, as 8-bit images of one pixel a cell.
struct Cells {
  i32 size = 0;  // pixels
  CImage mean, darkest;
};

// Takes a row of the image into the sums and the darkest pixels of its columns.
ZENK_WIDE void add_row(const u8* __restrict row, i32 width, u16* __restrict sums, u8* __restrict darkest) {
  for (i32 x = 0; x < width; ++x) sums[x] = static_cast<u16>(sums[x] + row[x]);
  for (i32 x = 0; x < width; ++x) darkest[x] = row[x] < darkest[x] ? row[x] : darkest[x];
}

bool divide(const CImage& grey, i32 resolution, Cells& cells) {
  cells.size = std::clamp(resolution / 75, 4, 16);  // so that some cells between lines of small print are free of ink
  const i32 width = (grey.width + cells.size - 1) / cells.size, height = (grey.height + cells.size - 1) / cells.size;
  if (!cells.mean.Create(width, height, 8) || !cells.darkest.Create(width, height, 8)) return false;
  std::vector<u16> sums(static_cast<std::size_t>(grey.width));
  std::vector<u8> lowest(sums.size());
  for (i32 row = 0; row < height; ++row) {
    std::fill(sums.begin(), sums.end(), 0);
    std::fill(lowest.begin(), lowest.end(), 255);
    const i32 top = row * cells.size, bottom = std::min(top + cells.size, grey.height);
    for (i32 y = top; y < bottom; ++y) {
      add_row(grey.row(y), grey.width, sums.data(), lowest.data());
    }
    for (i32 column = 0; column < width; ++column) {
      const i32 left = column * cells.size, right = std::min(left + cells.size, grey.width);
      i32 sum = 0;
      u8 darkest = 255;
      for (i32 x = left; x < right; ++x) sum += sums[x], darkest = std::min(darkest, lowest[x]);
      cells.mean.row(row)[column] = static_cast<u8>(sum / ((right - left) * (bottom - top)));
      cells.darkest.row(row)[column] = darkest;
    }
  }
  return true;
}

// What is dark in long windows of both shapes: bands, but not letters.
bool find_bands(const CImage& grey, tagSIZE one, tagSIZE other, CImage& bands) {
  CImage a = grey, b = grey;
  close_grey(a, one.cx, one.cy);
  close_grey(b, other.cx, other.cy);
  const PixPtr in_a = to_pix(a), in_b = to_pix(b);
  if (!in_a || !in_b || !pixMinOrMax(in_a.get(), in_a.get(), in_b.get(), L_CHOOSE_MIN)) return false;
  const PixPtr whole(pixErodeGray(in_a.get(), 3, 3));  // up to the edges
  return from_pix(whole.get(), bands);
}

// The paper at each cell: what is left when everything narrower than a stroke is filled with its surroundings, unless
// it is a long tinted band.
bool find_paper(const Cells& cells, i32 resolution, CImage& paper) {
  constexpr f32 TINT = 0.85f;  // of the paper around it, at most
  const auto in_cells = [&](f32 inches, i32 size) {
    return std::clamp(static_cast<i32>(inches * resolution / size) | 1, 3, 201);  // odd
  };
  const i32 stroke = in_cells(STROKE_INCHES, cells.size);
  paper = cells.mean;
  close_grey(paper, stroke, stroke);

  const i32 narrow = in_cells(BAND_INCHES, 2 * cells.size);
  const i32 row = in_cells(ROW_INCHES, 2 * cells.size), column = in_cells(COLUMN_INCHES, 2 * cells.size);
  if (paper.width >= 2 * row && paper.height >= 2 * column) {
    const PixPtr mean = to_pix(cells.mean), half(mean ? pixScaleGrayMinMax(mean.get(), 2, 2, L_CHOOSE_MAX) : nullptr);
    CImage bright, tint;
    if (!from_pix(half.get(), bright) || !find_bands(bright, {row, narrow}, {narrow, column}, tint)) return false;
    for (i32 y = 0; y < std::min(paper.height, 2 * tint.height); ++y)
      for (i32 x = 0; x < std::min(paper.width, 2 * tint.width); ++x)
        if (const u8 grey = tint.row(y / 2)[x / 2]; grey < TINT * paper.row(y)[x]) paper.row(y)[x] = grey;
  }
  const PixPtr sharp = to_pix(paper), smooth(sharp ? pixBlockconvGray(sharp.get(), nullptr, 1, 1) : nullptr);
  return from_pix(smooth.get(), paper);
}

// Finds the shadows that folds of the sheet throw, and takes what they leave of the paper for paper there. They are
// dark lines, but grey and uneven ones, and run on for inches, as no stem of a headline does. `folds` gets a bit a
// cell.
bool find_folds(const Cells& cells, i32 resolution, CImage& paper, CImage& folds) {
  constexpr i32 WIDTH = 3;                             // cells
  constexpr f32 EVEN_INCHES = 0.5f, LEAST_INCHES = 2;  // along it
  constexpr f32 LIGHTEST = 0.93f;                      // of the paper around it
  constexpr i32 BREAK = 9;                             // cells; letters lie across
  constexpr i32 OTHER = 255, HALF = 128;
  const auto in_cells = [&](f32 inches) { return static_cast<i32>(inches * resolution / cells.size) | 1; };
  const i32 even = in_cells(EVEN_INCHES), least = in_cells(LEAST_INCHES);
  CImage shadow, candidates;
  if (!find_bands(cells.mean, {WIDTH, even}, {even, WIDTH}, shadow) || !candidates.Create(paper.width, paper.height, 8))
    return false;
  for (i32 y = 0; y < paper.height; ++y)
    for (i32 x = 0; x < paper.width; ++x) {
      const f32 grey = shadow.row(y)[x], white = paper.row(y)[x];
      candidates.row(y)[x] = grey > DARKEST_FOLD * white && grey < LIGHTEST * white ? 0 : OTHER;
    }
  const PixPtr grey = to_pix(candidates), dark(grey ? pixThresholdToBinary(grey.get(), HALF) : nullptr);
  const PixPtr joined(dark ? pixDilateBrick(nullptr, dark.get(), BREAK, BREAK) : nullptr);
  const PixPtr lines(
      joined ? pixSelectBySize(joined.get(), least, least, 8, L_SELECT_IF_EITHER, L_SELECT_IF_GTE, nullptr) : nullptr);
  const PixPtr found(lines ? pixAnd(nullptr, lines.get(), dark.get()) : nullptr);
  if (!from_pix(found.get(), folds)) return false;
  for (i32 y = 0; y < paper.height; ++y)
    for (i32 x = 0; x < paper.width; ++x)
      if (has_bit(folds, x, y)) paper.row(y)[x] = shadow.row(y)[x];
  const PixPtr around(pixDilateBrick(nullptr, found.get(), 3, 3));
  return from_pix(around.get(), folds);
}

// The ink around each cell: between the darkest pixel nearby, which a thin stroke beside a bold one never reaches, and
// the usual darkest one.
bool find_ink(const Cells& cells, CImage& ink) {
  const PixPtr darkest = to_pix(cells.darkest);
  const PixPtr lowest(darkest ? pixErodeGray(darkest.get(), 3, 3) : nullptr);
  const PixPtr usual(darkest ? pixBlockconvGray(darkest.get(), nullptr, 1, 1) : nullptr);
  CImage other;
  if (!from_pix(lowest.get(), ink) || !from_pix(usual.get(), other)) return false;
  for (i32 y = 0; y < ink.height; ++y)
    for (i32 x = 0; x < ink.width; ++x) ink.row(y)[x] = static_cast<u8>((ink.row(y)[x] + other.row(y)[x]) / 2);
  return true;
}

// The brightest paper around each cell, counting for less with its distance.
void look_around(CImage& paper) {
  const auto spread = [&](i32 x, i32 y, i32 from_x, i32 from_y) {
    if (from_x < 0 || from_y < 0 || from_x >= paper.width || from_y >= paper.height) return;
    const i32 other = paper.row(from_y)[from_x];
    paper.row(y)[x] = std::max(paper.row(y)[x], static_cast<u8>(other - (other + DECLINE - 1) / DECLINE));
  };
  for (i32 y = 0; y < paper.height; ++y)
    for (i32 x = 0; x < paper.width; ++x) spread(x, y, x - 1, y), spread(x, y, x, y - 1);
  for (i32 y = paper.height - 1; y >= 0; --y)
    for (i32 x = paper.width - 1; x >= 0; --x) spread(x, y, x + 1, y), spread(x, y, x, y + 1);
}

f32 mean_of(const CImage& map) {
  i64 sum = 0;
  for (i32 y = 0; y < map.height; ++y) sum = std::accumulate(map.row(y), map.row(y) + map.width, sum);
  return static_cast<f32>(sum) / static_cast<f32>(i64{map.width} * map.height);
}

// How much less of the paper's grey ink is darker on this page than on others: up to 1. Carbon copies and worn ribbons
// leave pale letters, of which some are paler still. They stand out nevertheless where the paper is even.
f32 paleness(const Cells& cells, const CImage& paper) {
  constexpr f32 PRINTED = 0.2f, USUAL = 0.6f, PALEST = 0.6f, ROUGH = 4;
  constexpr f64 DARK_CELLS = 0.9;
  std::vector<f32> depths, printed;
  for (i32 y = 0; y < paper.height; ++y)
    for (i32 x = 0; x < paper.width; ++x)
      depths.push_back(1 - cells.darkest.row(y)[x] / std::max<f32>(paper.row(y)[x], 1));
  std::ranges::copy_if(depths, std::back_inserter(printed), [](f32 depth) { return depth > PRINTED; });
  const auto at = [](std::vector<f32>& values, f64 share) {
    const auto place = values.begin() + static_cast<std::ptrdiff_t>(share * static_cast<f64>(values.size() - 1));
    std::ranges::nth_element(values, place);
    return *place;
  };
  if (printed.empty()) return 1;
  const f32 least = std::clamp(ROUGH * at(depths, 0.5) / LEAST_CONTRAST, PALEST, 1.0f);  // above the paper's grain
  return std::clamp(at(printed, DARK_CELLS) / USUAL, least, 1.0f);
}

bool binarise(const CImage& grey, f32 darker, CImage& out) {
  const i32 resolution = grey.x_res > 0 ? grey.x_res : 300;
  Cells cells;
  CImage paper, ink, folds, result;
  if (!divide(grey, resolution, cells) || !find_paper(cells, resolution, paper) || !find_ink(cells, ink) ||
      !find_folds(cells, resolution, paper, folds))
    return false;
  if (!result.Create(grey.width, grey.height, grey.x_res, grey.y_res, 1)) return false;
  CImage surroundings = paper;
  look_around(surroundings);

  const f32 pale = paleness(cells, paper);
  const f32 dark_on_page = (DARK_ON_PAGE + darker) * mean_of(paper);
  const f32 least_contrast = std::max(pale * LEAST_CONTRAST - darker, LEAST_ANYWAY);
  const f32 least_depth = std::max(pale * LEAST_DEPTH - darker, LEAST_ANYWAY);
  std::vector<u8> limits(static_cast<std::size_t>(paper.width) * cells.size);
  for (i32 row = 0; row < paper.height; ++row) {
    for (i32 column = 0; column < paper.width; ++column) {
      const f32 white = paper.row(row)[column], contrast = white - ink.row(row)[column];
      const bool on_fold = has_bit(folds, column, row);
      const f32 depth = on_fold ? std::max(LEAST_ON_FOLD, least_depth) : least_depth;
      const f32 dark_area = on_fold ? DARKEST_FOLD : DARK_AREA;
      f32 limit = std::max((dark_area + darker) * surroundings.row(row)[column], dark_on_page);
      if (contrast > least_contrast * white)
        limit = std::max(limit, white - std::max((INK_SHARE - darker) * contrast, depth * white));
      limit = std::clamp(limit, 0.0f, 255.0f);
      std::fill_n(limits.data() + column * cells.size, cells.size, static_cast<u8>(limit));
    }
    const i32 bottom = std::min((row + 1) * cells.size, grey.height);
    for (i32 y = row * cells.size; y < bottom; ++y) write_ink(grey.row(y), limits.data(), grey.width, result.row(y));
  }
  const GREY_CELLS view{cells.size, paper, ink, cells.darkest};
  if (!restore_hairlines(grey, view, resolution, result) || !remove_stains(grey, view, resolution, result))
    return false;
  out = std::move(result);
  return true;
}

}  // namespace

RECERR ImgConvert2BW_1(const CImage& in, int, int brightness, int threshold, int enhancement, CImage& out) {
  if (in.empty()) return SetImgErrorCode(ERR_NO_IMAGE);
  if (in.bpp == 1) return in.GetImageArea(out, nullptr, nullptr, 0) ? ERR_OK : GetImgErrorCode();
  CImage grey;
  if (!make_grey(in, grey)) return GetImgErrorCode();
  const tagSIZE size{in.width, in.height}, twice{2 * in.width, 2 * in.height};
  const bool doubles = enhancement == DOUBLE_RESOLUTION && std::max(twice.cx, twice.cy) <= MAX_IMAGE_SIDE;
  if (doubles) {
    if (!grey.GetImageArea(grey, nullptr, &twice, 3)) return GetImgErrorCode();
    grey.x_res *= 2, grey.y_res *= 2;
  }
  const f32 darker = static_cast<f32>(NEUTRAL_BRIGHTNESS - brightness) * BRIGHTNESS_UNIT;
  CImage result;
  if (threshold ? !cut_grey(grey, threshold, result) : !binarise(grey, darker, result)) return GetImgErrorCode();
  if (doubles) {
    // Half of the four pixels are enough for ink: thin strokes live on them.
    constexpr int HALF_INK = 129;
    if (!result.GetImageArea(result, nullptr, &size, 3) || !cut_grey(result, HALF_INK, result))
      return GetImgErrorCode();
    result.x_res = in.x_res, result.y_res = in.y_res;
  }
  out = std::move(result);
  return ERR_OK;
}

RECERR CreateBwForLineDet(const CPage& page, const CImage& in, CImage& out) {
  const int brightness = page.GetBrightness() - NEUTRAL_BRIGHTNESS + LINE_BRIGHTNESS;
  return ImgConvert2BW_1(in, 0, brightness, page.GetThreshold(), page.GetResEnh(), out);
}

}  // namespace zenk
