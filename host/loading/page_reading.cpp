#include "host/loading/page_reading.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <optional>
#include <vector>

#include "host/base/log.h"
#include "host/image/leptonica_bridge.h"
#include "host/loading/better_words.h"
#include "host/loading/image_files.h"
#include "host/loading/text_sense.h"

namespace zenk {
namespace {

// Resolutions that a scan is taken for on trial. A small one is enlarged by the first, a large one reduced by the last.
constexpr i32 ENLARGED = 175, AS_IT_IS = 350, REDUCED = 600;
constexpr i64 SMALL_SCAN = 5'000'000;   // pixels
constexpr i64 LARGE_SCAN = 30'000'000;  // a plan or a map, slow to read and full of names, or sharp enough as it is
constexpr f32 SENSIBLE = 0.9f;          // share of a text's letters; no other way finds much more

struct ROWS {
  f64 top = 0, bottom = std::numeric_limits<f64>::max();
};

f64 row_in_scan(const CPage& page, const LETTER& letter) {
  f64 x = letter.left + letter.width / 2.0, y = letter.top + letter.height / 2.0;
  page.TransPre2Or(x, y);
  return y;
}

// Where the scan has the middle of the text: enough letters to tell one scale from another.
ROWS sampled_rows(CPage& page) {
  constexpr std::size_t LEAST_LETTERS = 350, SHARE = 6;
  std::vector<f64> rows;
  for (const LETTER& letter : page.GetLetters().letters())
    if (letter.code != ' ') rows.push_back(row_in_scan(page, letter));
  const std::size_t count = std::max(LEAST_LETTERS, rows.size() / SHARE);
  if (rows.size() < 2 * count) return {};
  std::ranges::sort(rows);
  const std::size_t first = (rows.size() - count) / 2;
  return {rows[first], rows[first + count]};
}

// Of the letters in these rows of the scan; the page shows it from the row `top` on.
TEXT_SENSE sense_in(const ROWS& rows, CPage& page, i32 top) {
  return sense_of(page.GetLetters(), [&](const LETTER& letter) {
    const f64 row = top + row_in_scan(page, letter);
    return row >= rows.top && row <= rows.bottom;
  });
}

bool is_better(const TEXT_SENSE& sense, const TEXT_SENSE& than) {
  constexpr i32 CHANCE = 20;  // one of so many letters: names and figures are in no dictionary
  return sense.value() > than.value() + (than.known + than.unknown) / CHANCE;
}

// These rows, and some more, so that no line of them is cut. `top` becomes the first one.
bool cut_out(const CImage& scan, const ROWS& rows, i32 dpi, i32& top, CImage& part) {
  constexpr i32 LINES_PER_INCH = 6;
  const i32 line = dpi / LINES_PER_INCH;
  top = static_cast<i32>(std::clamp<f64>(rows.top - line, 0, scan.height));
  const i32 bottom = static_cast<i32>(std::clamp<f64>(rows.bottom + line, 0, scan.height));
  if (top >= bottom || !part.Create(scan.width, bottom - top, scan.x_res, scan.y_res, scan.bpp)) return false;
  for (i32 y = top; y < bottom; ++y) std::copy_n(scan.row(y), std::min(scan.stride, part.stride), part.row(y - top));
  return true;
}

// Another way to read the scan: at another scale, or with all thin strokes that the binariser is in doubt about.
struct WAY {
  i32 read_as = 0;
  bool all_hairlines = false;
};

LoadOptions read_in(const WAY& way, const LoadReport& report, const LoadOptions& options) {
  LoadOptions result = options;
  result.dpi = report.dpi, result.read_as = way.read_as, result.all_hairlines = way.all_hairlines;
  return result;
}

// The most promising first.
std::vector<WAY> ways_to_read(const CImage& scan, i32 read_as) {
  const bool is_small = i64{scan.width} * scan.height <= SMALL_SCAN;
  std::vector<WAY> ways{{is_small ? ENLARGED : REDUCED}};
  if (scan.bpp > 1) ways.push_back({read_as, true});
  ways.push_back({AS_IT_IS});
  return ways;
}

// The way in which the text in the middle of the page reads better than it does now, if there is one. Of a short text
// all is read, and `whole` is that page.
RECERR find_better_way(const CImage& scan, CPage& page, const LoadReport& report, const LoadOptions& options,
                       const PAGE_READER& read, std::optional<WAY>& better, std::unique_ptr<CPage>& whole) {
  const ROWS rows = sampled_rows(page);
  i32 top = 0;
  CImage part;
  if (!cut_out(scan, rows, report.read_as, top, part)) return ERR_OK;
  constexpr f32 CLEAR = 0.8f;  // share of the letters; another way would hardly do better still
  TEXT_SENSE best = sense_in(rows, page, 0);
  for (const WAY& way : ways_to_read(scan, report.read_as)) {
    LoadOptions on_trial = read_in(way, report, options);
    on_trial.colour = false;
    std::unique_ptr<CPage> trial;
    RECERR code = LoadPage(part, on_trial, trial);
    if (!code) code = read(*trial);
    if (code == ERR_CANCELLED) return code;
    if (code) continue;
    const TEXT_SENSE sense = sense_in(rows, *trial, top);
    if (!is_better(sense, best)) {
      // Where another scale changes nothing, what the page lacks is no matter of scales or strokes.
      if (!is_better(best, sense)) break;
      continue;
    }
    best = sense, better = way;
    if (part.height == scan.height && !options.colour) whole = std::move(trial);
    if (best.share() >= CLEAR) break;
  }
  return ERR_OK;
}

// Fax machines scan half as many rows as columns, and only their files tell.
bool has_square_pixels(const CImage& scan) {
  constexpr f64 SQUARE_ENOUGH = 0.05;
  return scan.x_res <= 0 || scan.y_res <= 0 || std::abs(scan.x_res - scan.y_res) < SQUARE_ENOUGH * scan.x_res;
}

// Letters have the size on paper that the file says, whatever scale they were read at.
void set_true_resolution(CPage& page, f64 factor) {
  for (int index = 0; index < PAGE_IMAGES; ++index)
    if (CImage* image = page.GetImage(index)) {
      image->x_res = static_cast<i32>(std::lround(image->x_res * factor));
      image->y_res = static_cast<i32>(std::lround(image->y_res * factor));
    }
}

// Reads the page again where that makes more of it. What fails on the way, but for a wish to stop, leaves it as it is.
RECERR read_better(const SCAN_SOURCE& source, const LoadOptions& options, const PAGE_READER& read,
                   std::unique_ptr<CPage>& page, LoadReport& report) {
  const TEXT_SENSE sense = sense_of(page->GetLetters());
  if (options.dpi > 0 || sense.share() >= SENSIBLE) return ERR_OK;
  std::optional<WAY> better;
  std::unique_ptr<CPage> other;
  {
    CImage scan;
    const RECERR unpacked = source.unpack(scan);
    if (unpacked == ERR_CANCELLED) return unpacked;
    if (unpacked || scan.empty() || !has_square_pixels(scan)) return ERR_OK;
    if (i64{scan.width} * scan.height > LARGE_SCAN) return ERR_OK;
    if (const RECERR code = find_better_way(scan, *page, report, options, read, better, other)) return code;
  }
  if (!better) return ERR_OK;
  if (other) {
    if (page->GetPathName()) other->SetPathName(page->GetPathName());
    other->SetPage(page->GetPage());
  } else {
    RECERR code = source.load(read_in(*better, report, options), other, nullptr);
    if (!code) code = read(*other);
    if (code) return code == ERR_CANCELLED ? code : ERR_OK;
  }
  if (is_better(sense_of(other->GetLetters()), sense)) {
    std::swap(page, other);
    report.read_as = better->read_as, report.all_hairlines = better->all_hairlines;
  }
  take_better_words(*page, *other);
  return ERR_OK;
}

}  // namespace

RECERR ReadPage(const SCAN_SOURCE& source, const LoadOptions& options, const PAGE_READER& read,
                std::unique_ptr<CPage>& out, LoadReport* report) {
  LoadReport found;
  RECERR code = source.load(options, out, &found);
  if (!code) code = read(*out);
  if (!code) code = read_better(source, options, read, out, found);
  if (found.dpi_assumed) found.dpi = found.read_as;  // the letters know better than the paper's width
  if (!code && found.dpi != found.read_as) set_true_resolution(*out, static_cast<f64>(found.dpi) / found.read_as);
  if (report) *report = found;
  return code;
}

RECERR ReadPage(const char* path, int page_number, const LoadOptions& options, const PAGE_READER& read,
                std::unique_ptr<CPage>& out, LoadReport* report) {
  PixPtr greys;  // unpacked once for all scales
  const auto load = [&](const LoadOptions& how, std::unique_ptr<CPage>& page, LoadReport* found) {
    READ_PICTURE picture;
    if (greys && !how.colour) {
      picture.pix.reset(pixClone(greys.get()));
    } else if (const RECERR code = read_image_file(path, page_number, how.colour, how.stopped, picture)) {
      return code == ERR_CANCELLED ? code : zTorSetError(code, __FILE__, __LINE__, path);
    }
    const bool may_be_read_again = i64{pixGetWidth(picture.pix.get())} * pixGetHeight(picture.pix.get()) <= LARGE_SCAN;
    if (may_be_read_again) greys.reset(pixClone(picture.pix.get()));
    return LoadPage(std::move(picture), path, page_number, how, page, found);
  };
  const auto unpack = [&](CImage& scan) { return !greys || from_pix(greys.get(), scan) ? ERR_OK : GetImgErrorCode(); };
  return ReadPage({load, unpack}, options, read, out, report);
}

}  // namespace zenk
