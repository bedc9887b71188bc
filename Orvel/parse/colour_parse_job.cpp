/*
 * Finds coloured outlines, their palette and a map of colour edges, and separately how a page was
 * printed; both jobs are made for worker threads. run_colour_parse brings the image to a lower
 * resolution, decomposes it and turns the edges into cells of the page image. It leaves the page's
 * zones alone, so clear_edge_map_in_zones must follow on the calling thread once the worker has
 * ended. fast_zone_location_fork works on a page of its own and shares just the source image and
 * the result with its caller.
 */
#include "Orvel/parse/colour_parse_job.h"

#include <algorithm>
#include <cstdlib>

#include "Engine/cpparse/colour_decomposition.h"
#include "Engine/cpparse/edge_map.h"
#include "host/base/log.h"
#include "host/base/settings.h"
#include "host/decomposition/decomposition.h"
#include "host/image/image_ops.h"
#include "host/page/page_descriptor.h"
#include "thresholds/colour_thresholds.h"
#include "thresholds/job_thresholds.h"

namespace zenk {

namespace {

void save_image(const CImage& image, const char* path) {
  if (cpparse_saveedgeimage) image.Save(path);
}

// A drawing repeats its colours along the rows, a scan does not.
bool looks_scanned(const CImage& image) {
  // Counts neighbours in a row that differ, and compares with the number of pixels: were the
  // threshold 4, an image of 1000 x 1000 would look scanned above 250000 changes. The sums are 64
  // bits wide because large pages would overflow 32.
  i64 changes = 0;
  for (i32 y = 0; y < image.height; ++y) {
    const u8* row = image.row(y);
    for (i32 x = 1; x < image.width; ++x) changes += row[x] != row[x - 1];
  }
  return changes * cpparse_scannedimage > i64{image.width} * image.height;
}

// Keeps the working resolution low: 300 dpi is divided by 4 and 150 dpi by 2, both giving 75,
// while 149 dpi and less, an unknown 0 included, stays as it is.
i32 reduction_of(i32 resolution) { return resolution >= 300 ? 4 : resolution >= 150 ? 2 : 1; }

// Edges are told from grey levels as the page's binariser mixes them.
bool has_usual_colour_weights(const CPage& page) {
  constexpr int MOST_OFF = 5;
  int r, g, b, usual_r, usual_g, usual_b;
  page.GetDropOutColorWeights(r, g, b);
  GetRGB(usual_r, usual_g, usual_b);
  // The worst of the three weights decides: differences of 3, 0 and 5 pass, a single 6 does not.
  return std::max({std::abs(r - usual_r), std::abs(g - usual_g), std::abs(b - usual_b)}) <= MOST_OFF;
}

}  // namespace

RECERR run_colour_parse(const CPage& page, const CImage& colour_image, POLY_LIST& outlines, ColourParse& result) {
  // Cleared first, so that a failure leaves neither an old palette nor old edges behind.
  result = {};
  const CImage* page_image = page.GetImage(IMAGE_PAGE_PARSE);
  if (!page_image) return ERR_NO_IMAGE;
  save_image(colour_image, "c:\\temp\\cimw.tif");
  save_image(*page_image, "c:\\temp\\cpp.tif");
  if (cpparse_savecolorimage.is_set()) colour_image.Save(cpparse_savecolorimage.value);

  const bool textual_pdf = page.isTextualPdf();
  bool is_palette = colour_image.bpp == 8 && colour_image.GetPaletteAddress();
  const CImage* image = &colour_image;
  CImage converted, reduced;
  if (const i32 factor = reduction_of(colour_image.x_res); factor > 1) {
    // A scanned palette image is widened to 24 bits before it is reduced, and from then on no
    // longer counts as a palette image. Drawings and PDF pages keep their palette through the
    // reduction.
    if (is_palette && !textual_pdf && looks_scanned(colour_image)) {
      if (const RECERR code = ImgTransform(colour_image, nullptr, nullptr, 24, converted)) return code;
      image = &converted;
      is_palette = false;
    }
    if (const RECERR code = reduce_color_image(*image, factor, !textual_pdf && !is_palette, reduced)) return code;
    image = &reduced;
  }

  ZENK_LOG(LOG_JOB, 6, "color_decomp_image...");
  const bool wants_edges = cpparse_createedgemap && !textual_pdf && has_usual_colour_weights(page);
  // Leads from the image that is parsed back to the page image: 300 dpi over 75 gives 4. The max
  // keeps a missing resolution from dividing by zero.
  const f32 scale = static_cast<f32>(page_image->x_res) / static_cast<f32>(std::max(image->x_res, 1));
  CImage edges;
  // A decomposition that fails is no error for the page: the edges stay empty, and the caller goes
  // on without them.
  if (!color_decomp_image({*image, scale, textual_pdf, is_palette}, outlines, result.palette,
                          wants_edges ? &edges : nullptr))
    return ERR_OK;
  if (wants_edges) {
    result.edges = CellMap(I2BOX(0, 0, page_image->width, page_image->height));
    edge_image(edges, result.edges);
    save_image(edges, "c:\\temp\\maps.tif");
  }
  ZENK_LOG(LOG_JOB, 6, "ok color_decomp_image\n");
  return ERR_OK;
}

void clear_edge_map_in_zones(const CPage& page, CellMap& edges) {
  const auto set_cells = [](CellMap& map, const std::vector<tagRECT>& rects, u8 value) {
    for (const tagRECT& r : rects) {
      // The + 1 takes in the cell in which the right or bottom edge lies. Clipping may leave
      // nothing of a rectangle outside the map, hence the test of x0 against x1 in the loop.
      const I2BOX cells =
          map.clip({r.left / CELL_SIZE, r.top / CELL_SIZE, r.right / CELL_SIZE + 1, r.bottom / CELL_SIZE + 1});
      for (i32 y = cells.y0; y < cells.y1 && cells.x0 < cells.x1; ++y)
        std::fill(map.row(y) + cells.x0, map.row(y) + cells.x1, value);
    }
  };
  // Builds a mask of 255 for cells to keep and 0 for those to drop. If the descriptor excludes
  // other kinds, it starts at 0 and user zones open it; otherwise it starts full and user zones
  // close it. Automatic zones do neither. OCR zones come last, so they close cells even inside an
  // open user zone.
  const bool only_in_user_zones = (page.GetPageDescriptor() & OTHER_KINDS) == NO_OTHERS;
  CellMap wanted(edges.width(), edges.height());
  if (!only_in_user_zones) std::ranges::fill(wanted.cells(), u8{255});
  for (int i = 0; i < page.UserZoneCount(); ++i)
    if (const CZone& zone = page.UserZone(i); zone.type != WT_AUTO)
      set_cells(wanted, zone.rects, only_in_user_zones ? 255 : 0);
  for (int i = 0; i < page.OCRZoneCount(); ++i) set_cells(wanted, page.OCRZone(i).rects, 0);
  std::ranges::transform(edges.cells(), wanted.cells(), edges.cells().begin(), std::bit_and<u8>());

  const CImage* image = page.GetImage(IMAGE_PAGE_PARSE);
  // The resolution is passed in cells per inch, as the map knows no pixels.
  if (image) remove_lines_from_edge_map(edges, {image->x_res / CELL_SIZE, image->y_res / CELL_SIZE});
}

RECERR fast_zone_location_fork(const CImage& page_image, i32& filling_method) {
  constexpr i32 ORDINARY_PRINT = 1;
  filling_method = ORDINARY_PRINT;
  // A page of its own with a copy of the image, so that zones located here don't land on the page
  // that the caller is changing.
  CPage page;
  page.Attach(IMAGE_TEMPORARY, new CImage(page_image));
  {
    const SettingsScope settings;
    // Takes the progress callback away within this scope, so that the quick look doesn't report
    // into the progress of the real parse.
    zTorSetCBProgMon(settings.id(), nullptr, nullptr);
    ZENK_LOG(LOG_JOB, 6, "RecLocateZones...\n");
    const RECERR code = DecompLocateFast(page, 0, 0, 1);
    ZENK_LOG(LOG_JOB, 6, "end RecLocateZones...\n");
    if (code != ERR_OK) return code;
  }
  ZENK_LOG(LOG_JOB, 6, "DotTypeDetection...\n");
  i32 value = 0;
  const RECERR code = DotTypeDetection(page, filling_method, value);
  ZENK_LOG(LOG_JOB, 6, "end DotTypeDetection...\n");
  // No method found counts as ordinary print. The same value was set at the start, so it also
  // stands when the location fails early.
  if (filling_method == 0) filling_method = ORDINARY_PRINT;
  return code;
}

}  // namespace zenk
