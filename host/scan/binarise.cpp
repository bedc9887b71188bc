// The page binariser: grey or colour into ink and paper.
//
// Paper is not evenly bright: lamps, folds and tinted boxes change it. So the image is divided into small cells, and
// each gets a threshold of its own, between the paper around it and the darkest ink nearby. Pale and coloured print is
// thereby as heavy as black print, while noise and what shines through from the back stay paper, since they are only a
// little darker than it. Areas without any contrast are ink when they are dark for their wider surroundings. Stains are
// cleaned last.
#include <algorithm>
#include <numeric>
#include <span>
#include <vector>

#include "host/base/bit_rows.h"
#include "host/base/wide_code.h"
#include "host/image/image_depth.h"
#include "host/image/image_ops.h"
#include "host/image/ink_bricks.h"
#include "host/image/ink_labels.h"
#include "host/image/leptonica_bridge.h"
#include "host/page/page.h"
#include "host/scan/back_print.h"
#include "host/scan/cell_maps.h"
#include "host/scan/grey_closing.h"
#include "host/scan/hairlines.h"
#include "host/scan/light_print.h"
#include "host/scan/pale_dots.h"
#include "host/scan/pale_print.h"
#include "host/scan/scan_views.h"
#include "host/scan/soft_print.h"
#include "host/scan/stains.h"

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

// What `rows` rows hold in cells of SIZE columns.
template <i32 SIZE>
struct CELL_ROW {
  ZENK_WIDE static void join(const u16* sums, const u8* lowest, i32 cells, i32 rows, u8* __restrict mean,
                             u8* __restrict darkest) {
    const f32 pixels = static_cast<f32>(SIZE * rows);
    for (i32 i = 0; i < cells; ++i) {
      i32 sum = 0;
      for (i32 k = 0; k < SIZE; ++k) sum += sums[SIZE * i + k];
      // A cell is so small that the quotient never rounds up to the next number.
      mean[i] = static_cast<u8>(static_cast<i32>(static_cast<f32>(sum) / pixels));
    }
    for (i32 i = 0; i < cells; ++i) {
      u8 low = lowest[SIZE * i];
      for (i32 k = 1; k < SIZE; ++k) low = lowest[SIZE * i + k] < low ? lowest[SIZE * i + k] : low;
      darkest[i] = low;
    }
  }
};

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
    for (i32 y = top; y < bottom; ++y) add_row(grey.row(y), grey.width, sums.data(), lowest.data());
    u8 *const mean = cells.mean.row(row), *const darkest = cells.darkest.row(row);
    // Pages of 300 and 400 dpi have cells of four and five pixels.
    const i32 joined = cells.size <= 5 ? grey.width / cells.size : 0;
    if (joined > 0)
      (cells.size == 4 ? CELL_ROW<4>::join : CELL_ROW<5>::join)(sums.data(), lowest.data(), joined, bottom - top, mean,
                                                                darkest);
    for (i32 column = joined, left = joined * cells.size; column < width; ++column, left += cells.size) {
      const i32 right = std::min(left + cells.size, grey.width);
      i32 sum = 0;
      u8 low = 255;
      for (i32 x = left; x < right; ++x) sum += sums[x], low = std::min(low, lowest[x]);
      mean[column] = static_cast<u8>(static_cast<f32>(sum) / static_cast<f32>((right - left) * (bottom - top)));
      darkest[column] = low;
    }
  }
  return true;
}

// What is dark in long windows of both shapes: bands, but not letters.
CImage find_bands(const CImage& grey, tagSIZE one, tagSIZE other) {
  CImage a = grey, b = grey;
  close_grey(a, one.cx, one.cy);
  close_grey(b, other.cx, other.cy);
  take_darker(a, b);
  take_darkest_around(a);  // up to the edges
  return a;
}

// Where a tint of half as many cells is darker than the paper, the paper of a row is tinted.
ZENK_WIDE void take_tint(const u8* __restrict tint, i32 tint_width, u8* __restrict paper) {
  constexpr f32 DARKEST = 0.85f;  // of the paper around it
  for (i32 x = 0; x < tint_width; ++x)
    for (i32 k = 2 * x; k < 2 * x + 2; ++k) paper[k] = tint[x] < DARKEST * paper[k] ? tint[x] : paper[k];
}

// The paper at each cell: what is left when everything narrower than a stroke is filled with its surroundings, unless
// it is a long tinted band.
bool find_paper(const Cells& cells, i32 resolution, CImage& paper) {
  const auto in_cells = [&](f32 inches, i32 size) {
    return std::clamp(static_cast<i32>(inches * resolution / size) | 1, 3, 201);  // odd
  };
  const i32 stroke = in_cells(STROKE_INCHES, cells.size);
  paper = cells.mean;
  close_grey(paper, stroke, stroke);

  const i32 narrow = in_cells(BAND_INCHES, 2 * cells.size);
  const i32 row = in_cells(ROW_INCHES, 2 * cells.size), column = in_cells(COLUMN_INCHES, 2 * cells.size);
  if (paper.width >= 2 * row && paper.height >= 2 * column) {
    CImage bright;
    if (!halve_to_brightest(cells.mean, bright)) return false;
    const CImage tint = find_bands(bright, {row, narrow}, {narrow, column});
    for (i32 y = 0; y < 2 * tint.height; ++y) take_tint(tint.row(y / 2), tint.width, paper.row(y));
  }
  take_mean_around(paper);
  return true;
}

// Ink is 0 and all else 255.
ZENK_WIDE void mark_shadows(const u8* shadow, const u8* paper, i32 width, u8* __restrict marks) {
  constexpr f32 LIGHTEST = 0.93f;  // of the paper around it
  for (i32 x = 0; x < width; ++x) {
    const f32 grey = shadow[x], white = paper[x];
    marks[x] = ((grey > DARKEST_FOLD * white) & (grey < LIGHTEST * white)) ? 0 : 255;
  }
}

// Takes the cells that have a bit from another row.
void take_cells(const u8* from, const u8* bits, i32 width, u8* row) {
  for (i32 left = 0; left < width; left += 8)
    if (bits[left / 8])  // few have one
      for (i32 x = left; x < std::min(left + 8, width); ++x)
        if (bits[x / 8] << x % 8 & 0x80) row[x] = from[x];
}

// Rows of blurred letters are as grey as shadows, but most of their cells hold ink. They go from the 1-bit `shadows`.
void leave_out_letters(const Cells& cells, const CImage& grey, CImage& shadows) {
  constexpr f32 INK = 0.8f;  // of the shadow's grey
  struct COUNT {
    i32 all = 0, inked = 0;
  };
  const INK_LABELS pieces(shadows);
  std::vector<COUNT> counts(pieces.piece_limit());
  pieces.visit_runs([&](i32 y, i32 from, i32 to, u32 piece) {
    for (i32 x = from; x < to; ++x) counts[piece].inked += cells.darkest.row(y)[x] < INK * grey.row(y)[x];
    counts[piece].all += to - from;
  });
  pieces.visit_runs([&](i32 y, i32 from, i32 to, u32 piece) {
    if (2 * counts[piece].inked < counts[piece].all) return;
    for (i32 x = from; x < to; ++x) shadows.row(y)[x / 8] &= static_cast<u8>(~(0x80 >> x % 8));
  });
}

// Finds the shadows that folds of the sheet throw, and takes what they leave of the paper for paper there. They are
// dark lines, but grey and uneven ones, and run on for inches, as no stem of a headline does. `folds` gets a bit a
// cell.
bool find_folds(const Cells& cells, i32 resolution, CImage& paper, CImage& folds) {
  constexpr i32 WIDTH = 3;                             // cells
  constexpr f32 EVEN_INCHES = 0.5f, LEAST_INCHES = 2;  // along it
  constexpr i32 BREAK = 9;                             // cells; letters lie across
  constexpr i32 HALF = 128;
  const auto in_cells = [&](f32 inches) { return static_cast<i32>(inches * resolution / cells.size) | 1; };
  const i32 even = in_cells(EVEN_INCHES), least = in_cells(LEAST_INCHES);
  const CImage shadow = find_bands(cells.mean, {WIDTH, even}, {even, WIDTH});
  CImage marks;
  if (!marks.Create(paper.width, paper.height, 8)) return false;
  for (i32 y = 0; y < paper.height; ++y) mark_shadows(shadow.row(y), paper.row(y), paper.width, marks.row(y));
  if (!cut_grey(marks, HALF, marks)) return false;
  leave_out_letters(cells, shadow, marks);
  const PixPtr dark = to_pix(marks), joined(dark ? grow_ink(dark.get(), BREAK, BREAK) : nullptr);
  const PixPtr lines(
      joined ? pixSelectBySize(joined.get(), least, least, 8, L_SELECT_IF_EITHER, L_SELECT_IF_GTE, nullptr) : nullptr);
  const PixPtr found(lines ? pixAnd(nullptr, lines.get(), dark.get()) : nullptr);
  if (!from_pix(found.get(), folds)) return false;
  for (i32 y = 0; y < paper.height; ++y) take_cells(shadow.row(y), folds.row(y), paper.width, paper.row(y));
  const PixPtr around(pixDilateBrick(nullptr, found.get(), 3, 3));
  return from_pix(around.get(), folds);
}

ZENK_WIDE void mix_rows(const u8* __restrict other, i32 width, u8* __restrict row) {
  for (i32 x = 0; x < width; ++x) row[x] = static_cast<u8>((row[x] + other[x]) / 2);
}

// The ink around each cell: between the darkest pixel nearby, which a thin stroke beside a bold one never reaches, and
// the usual darkest one.
CImage find_ink(const Cells& cells) {
  CImage usual = cells.darkest, ink = cells.darkest;
  take_mean_around(usual);
  take_darkest_around(ink);
  for (i32 y = 0; y < ink.height; ++y) mix_rows(usual.row(y), ink.width, ink.row(y));
  return ink;
}

f32 mean_of(const CImage& map) {
  i64 sum = 0;
  for (i32 y = 0; y < map.height; ++y) sum += std::accumulate(map.row(y), map.row(y) + map.width, u32{0});
  return static_cast<f32>(sum) / static_cast<f32>(i64{map.width} * map.height);
}

// By how much of the paper's grey the darkest pixel of some cells is darker.
struct DEPTH {
  f32 value;
  u32 cells;
};

// The depth of the cell that has this share of the others below it. `depths` are in order.
f32 depth_at(std::span<const DEPTH> depths, f64 share) {
  i64 cells = 0;
  for (const DEPTH& depth : depths) cells += depth.cells;
  i64 left = static_cast<i64>(share * static_cast<f64>(cells - 1));
  return std::ranges::find_if(depths, [&left](const DEPTH& depth) { return (left -= depth.cells) < 0; })->value;
}

// How the sheet is, by the depth of its cells.
struct SHEET {
  // Where nothing is printed. Rough paper has it, and a scan that raises its contrast.
  f32 roughness = 0;
  f32 print = 0;  // where there are letters, but for the darkest
  // How much less than on others ink is darker: up to 1. Carbon copies and worn ribbons leave pale letters, of which
  // some are paler still. They stand out nevertheless where the paper is even.
  f32 paleness = 1;
  f32 least_paleness = 1;  // at which ink still stands out from the paper's grain

  SHEET(const Cells& cells, const CImage& paper) {
    constexpr f32 PRINTED = 0.2f, USUAL = 0.6f, PALEST = 0.6f, ROUGH = 4;
    constexpr f32 ROUGHEST = 0.12f;  // what seems rougher is a piece of a page, full of letters
    constexpr f64 EMPTY_CELLS = 0.25, DARK_CELLS = 0.9;
    // Cells by their two greys: a page has a million cells, and of these pairs some thousands.
    std::vector<u32> counts(256 * 256);
    for (i32 y = 0; y < paper.height; ++y)
      for (i32 x = 0; x < paper.width; ++x) ++counts[paper.row(y)[x] * 256u + cells.darkest.row(y)[x]];
    std::vector<DEPTH> depths;
    for (std::size_t pair = 0; pair < counts.size(); ++pair)
      if (counts[pair] > 0)
        depths.push_back(
            {1 - static_cast<f32>(pair % 256) / std::max(static_cast<f32>(pair / 256), 1.0f), counts[pair]});
    std::ranges::sort(depths, {}, &DEPTH::value);
    roughness = std::clamp(depth_at(depths, EMPTY_CELLS), 0.0f, ROUGHEST);
    const std::span printed(std::ranges::upper_bound(depths, PRINTED, {}, &DEPTH::value), depths.end());
    if (printed.empty()) return;
    least_paleness = std::clamp(ROUGH * depth_at(depths, 0.5) / LEAST_CONTRAST, PALEST, 1.0f);
    print = depth_at(printed, DARK_CELLS);
    paleness = std::clamp(print / USUAL, least_paleness, 1.0f);
  }
};

// What is darker than the limit of its cell is ink.
struct INK_RULE {
  f32 dark_on_page;    // grey below which all is ink, in the whole page
  f32 dark_area;       // the same as a share of the paper in the wider surroundings
  f32 least_contrast;  // as a share of the paper, where something is printed
  f32 share, depth;    // there: of the contrast, and of the paper
};

// The limits of a row of cells.
ZENK_WIDE void limit_cells(const u8* paper, const u8* ink, const u8* surroundings, i32 width, INK_RULE rule,
                           u8* __restrict limits) {
  for (i32 x = 0; x < width; ++x) {
    const f32 white = paper[x], contrast = white - ink[x];
    const f32 dark = std::max(rule.dark_area * surroundings[x], rule.dark_on_page);
    const f32 printed = std::max(dark, white - std::max(rule.share * contrast, rule.depth * white));
    limits[x] = static_cast<u8>(std::clamp(contrast > rule.least_contrast * white ? printed : dark, 0.0f, 255.0f));
  }
}

// The limit of each cell. `pale` has a bit for those among pale print, `folds` for those in the shadow of a fold.
bool find_limits(const SHEET& sheet, const GREY_CELLS& cells, const CImage& pale, const CImage& folds, bool is_faint,
                 f32 darker, CImage& limits) {
  const CImage &paper = cells.paper, &ink = cells.ink;
  if (!limits.Create(paper.width, paper.height, 8)) return false;
  CImage surroundings = paper;
  take_brightest_around(surroundings);
  constexpr f32 TO_ROUGHNESS = 3;  // least depth of ink
  const INK_RULE rule{
      .dark_on_page = (DARK_ON_PAGE + darker) * mean_of(paper),
      .dark_area = DARK_AREA + darker,
      .least_contrast = std::max(sheet.paleness * LEAST_CONTRAST - darker, LEAST_ANYWAY),
      .share = INK_SHARE - darker,
      .depth = std::max({sheet.paleness * LEAST_DEPTH - darker, TO_ROUGHNESS * sheet.roughness, LEAST_ANYWAY})};
  constexpr f32 PALEST_PART = 0.7f, PALE_TO_ROUGHNESS = 5;
  constexpr f32 PALEST_ON_CLEAN = 0.3f;
  const f32 paleness = is_faint ? PALEST_ON_CLEAN : std::max(sheet.least_paleness, PALEST_PART);
  INK_RULE in_pale = rule;
  in_pale.least_contrast = std::min(rule.least_contrast, std::max(paleness * LEAST_CONTRAST - darker, LEAST_ANYWAY));
  in_pale.depth = std::min(
      rule.depth, std::max({paleness * LEAST_DEPTH - darker, PALE_TO_ROUGHNESS * sheet.roughness, LEAST_ANYWAY}));
  INK_RULE on_fold = rule;
  on_fold.dark_area = DARKEST_FOLD + darker;
  on_fold.depth = std::max(LEAST_ON_FOLD, rule.depth);
  std::vector<u8> others(static_cast<std::size_t>(paper.width));
  for (i32 y = 0; y < paper.height; ++y) {
    const auto limit_row = [&](const INK_RULE& by, u8* out) {
      limit_cells(paper.row(y), ink.row(y), surroundings.row(y), paper.width, by, out);
    };
    const auto limit_some = [&](const INK_RULE& by, const CImage& cells_of_row) {
      const u8* const bits = cells_of_row.row(y);
      if (std::all_of(bits, bits + cells_of_row.stride, [](u8 byte) { return byte == 0; })) return;
      limit_row(by, others.data());
      take_cells(others.data(), bits, paper.width, limits.row(y));
    };
    limit_row(rule, limits.row(y));
    limit_some(in_pale, pale);
    limit_some(on_fold, folds);
  }
  return true;
}

// What is known of greys that were cut.
struct CUT_SCAN {
  const CImage& grey;
  const GREY_CELLS& cells;
  const CImage& limits;
  i32 resolution;
  bool all_hairlines;
};

// The steps over the ink, which mend from the greys what limits cannot tell.
constexpr struct {
  const char* name;  // of the picture behind it
  bool (*run)(const CUT_SCAN& scan, MENDED_INK& ink);
} MENDING[] = {
    {"09-ink-d-soft-print",  // greys, limits -> small letters whose edges are soft, cut again
     [](const CUT_SCAN& scan, MENDED_INK& ink) {
       return sharpen_soft_print(scan.grey, scan.cells, scan.limits, scan.resolution, ink);
     }},
    {"09-ink-e-hairlines",  // greys -> thin strokes of letters that are in pieces, and thin dashes
     [](const CUT_SCAN& scan, MENDED_INK& ink) {
       return restore_hairlines(scan.grey, scan.cells, scan.resolution, scan.all_hairlines, ink);
     }},
    {"09-ink-f-pale-dots",  // greys -> full stops and colons that are paler than the letters
     [](const CUT_SCAN& scan, MENDED_INK& ink) {
       return restore_pale_dots(scan.grey, scan.cells, scan.resolution, ink);
     }},
    {"09-ink-g-stains",  // greys -> the letters alone in smeared ink
     [](const CUT_SCAN& scan, MENDED_INK& ink) {
       return remove_stains(scan.grey, scan.cells, scan.resolution, ink.change());
     }},
};

bool binarise(const CImage& grey, f32 darker, bool all_hairlines, CImage& out) {
  const i32 resolution = grey.x_res > 0 ? grey.x_res : 300;
  Cells cells;
  CImage paper, folds, pale, limits, result;
  if (!divide(grey, resolution, cells) || !find_paper(cells, resolution, paper) ||
      !find_folds(cells, resolution, paper, folds))
    return false;
  const CImage ink = find_ink(cells);
  const SHEET sheet(cells, paper);
  bool is_faint = false;
  const GREY_CELLS view{cells.size, paper, ink, cells.darkest, sheet.roughness, sheet.print};
  if (!find_pale_print(view, resolution, pale, is_faint) ||
      !find_limits(sheet, view, pale, folds, is_faint, darker, limits) ||
      !result.Create(grey.width, grey.height, grey.x_res, grey.y_res, 1))
    return false;
  leave_out_back_print(grey, view, resolution, limits);
  std::vector<u8> row(room_for_cells(paper.width, cells.size));
  for (i32 y = 0; y < grey.height; ++y) {
    if (y % cells.size == 0) spread_cells(limits.row(y / cells.size), paper.width, cells.size, row.data());
    write_ink(grey.row(y), row.data(), grey.width, result.row(y));
  }
  if (!cut_print_on_grey(grey, view, cells.mean, mean_of(paper), resolution, limits, result)) return false;
  show_scan("09-ink-a-paper", paper);
  show_scan("09-ink-b-limits", limits);
  show_scan("09-ink-c-cut", result);
  const CUT_SCAN cut{grey, view, limits, resolution, all_hairlines};
  MENDED_INK mended(std::move(result));
  for (const auto& [name, run] : MENDING) {
    if (!run(cut, mended)) return false;
    show_scan(name, mended.bits());
  }
  out = std::move(mended.change());
  return true;
}

}  // namespace

RECERR ImgConvert2BW_1(const CImage& in, int, int brightness, int threshold, int enhancement, CImage& out) {
  if (in.empty()) return SetImgErrorCode(ERR_NO_IMAGE);
  if (in.bpp == 1) return in.GetImageArea(out, nullptr, nullptr, 0) ? ERR_OK : GetImgErrorCode();
  CImage made;
  const CImage* grey = grey_pixels(in, made);
  if (!grey) return GetImgErrorCode();
  const tagSIZE size{in.width, in.height}, twice{2 * in.width, 2 * in.height};
  const bool doubles = enhancement == DOUBLE_RESOLUTION && std::max(twice.cx, twice.cy) <= MAX_IMAGE_SIDE;
  if (doubles) {
    if (!grey->GetImageArea(made, nullptr, &twice, 3)) return GetImgErrorCode();
    made.x_res *= 2, made.y_res *= 2;
    grey = &made;
  }
  const f32 darker = static_cast<f32>(NEUTRAL_BRIGHTNESS - brightness) * BRIGHTNESS_UNIT;
  CImage result;
  if (threshold ? !cut_grey(*grey, threshold, result) : !binarise(*grey, darker, enhancement == ALL_HAIRLINES, result))
    return GetImgErrorCode();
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
