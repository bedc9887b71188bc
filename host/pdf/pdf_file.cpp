#include "host/pdf/pdf_file.h"

#include <Error.h>
#include <ErrorCodes.h>
#include <GlobalParams.h>
#include <PDFDoc.h>
#include <splash/SplashBitmap.h>

#include <algorithm>
#include <array>
#include <cmath>
#include <cstdio>
#include <cstring>
#include <mutex>
#include <string_view>
#include <tuple>
#include <utility>

#include "host/base/log.h"
#include "host/base/settings.h"
#include "host/base/threshold.h"
#include "host/pdf/page_drawing.h"
#include "host/pdf/pdf_tags.h"

namespace zenk {
namespace {

// Drawn pages with figures are parsed by their layers, not as scans.
INT_THRESHOLD pdf_parse_drawing{"pdf_parse_drawing", 1};
// Pages that take longer to draw come as their text alone.
INT_THRESHOLD pdf_drawing_seconds{"pdf_drawing_seconds", 10};

constexpr f64 POINTS = 72;  // an inch
constexpr f64 DRAWN_DPI = 300, LEAST_DPI = 72, MOST_DPI = 600;
constexpr f64 MOST_PIXELS = 60e6;
constexpr int TEXT_SECONDS = 10;  // for that text

// Damage that the library met while this thread drew a page. It draws what is left, and answers nothing.
thread_local i32 damage = 0;

void note_error(ErrorCategory category, Goffset position, const char* message) {
  // Neither what did no harm, nor what the library cannot do, or was told not to.
  damage += category == errSyntaxError || category == errIO || category == errInternal;
  ZENK_LOG(LOG_GENERAL, 3, "PDF file, at %lld: %s\n", static_cast<long long>(position), message);
}

// The library's settings belong to the process.
void start_library() {
  static std::once_flag once;
  std::call_once(once, [] {
    if (!globalParams) globalParams = std::make_unique<GlobalParams>();
    setErrorCallback(note_error);
  });
}

const char* reason(int code) {
  switch (code) {
    case errEncrypted:
      return "is protected by a password";
    case errOpenFile:
      return "cannot be opened";
    default:
      return "the PDF file is damaged";
  }
}

// What a page is drawn with.
struct SCALE {
  f64 x_dpi, y_dpi;
  int turn;  // degrees clockwise, beside those that the page names
};

// A blank page may do without contents, but it has no pictures or fonts of its own then.
bool has_lost_its_contents(PDFDoc& document, Page& page) {
  if (!page.getContents().isNull()) return false;
  const Object dictionary = document.getXRef()->fetch(page.getRef());
  const Object resources = dictionary.isDict() ? dictionary.dictLookup("Resources") : Object();
  return resources.isDict() && std::ranges::any_of(std::array{"XObject", "Font"}, [&resources](const char* kind) {
           const Object all = resources.dictLookup(kind);
           return all.isDict() && all.dictGetLength() > 0;
         });
}

struct WATCH {
  PAGE_DRAWING& drawing;
  bool (*stopped)();
};
bool should_end(void* data) {
  const WATCH& watch = *static_cast<WATCH*>(data);
  return watch.drawing.is_late() || watch.drawing.has_too_many_states() || (watch.stopped && watch.stopped());
}

// The share of the page that lies under pictures, as cells of a coarse grid tell it.
f64 share_of_pictures(const PAGE_DRAWING& drawing, f64 width, f64 height) {
  constexpr int CELLS = 40;
  int covered = 0;
  for (int y = 0; y < CELLS; ++y)
    for (int x = 0; x < CELLS; ++x) {
      const f64 at_x = (x + 0.5) * width / CELLS, at_y = (y + 0.5) * height / CELLS;
      covered += std::ranges::any_of(drawing.pictures, [&](const PDF_PICTURE& picture) {
        return picture.left <= at_x && at_x < picture.right && picture.top <= at_y && at_y < picture.bottom;
      });
    }
  return static_cast<f64>(covered) / (CELLS * CELLS);
}

// Whether the page is a scan: pictures all over it, and no more text of its own than a stamp or a line at its edge.
bool is_scan(const PAGE_DRAWING& drawing, f64 width, f64 height) {
  constexpr std::size_t MOST_PICTURES = 2000, STAMP = 150;
  if (drawing.pictures.empty() || drawing.pictures.size() > MOST_PICTURES) return false;
  const f64 share = share_of_pictures(drawing, width, height);
  if (drawing.letters.empty()) return share > 0.5 || drawing.hidden_letters > 0;
  return share > 0.8 && drawing.letters.size() < STAMP;
}

bool is_latin_or_sign(const PDF_LETTER& letter) {
  constexpr u32 GREEK = 0x370, MORE_LATIN = 0x1E00, MORE_GREEK = 0x1F00, SIGNS = 0x2000, GLAGOLITIC = 0x2C00;
  constexpr u32 PRIVATE = 0xE000, CJK = 0xF900;
  const u32 code = letter.code;
  return code < GREEK || (code >= MORE_LATIN && code < MORE_GREEK) || (code >= SIGNS && code < GLAGOLITIC) ||
         (code >= PRIVATE && code < CJK) || code == UNKNOWN_LETTER;
}

// Letters without a code can only be read from their picture. Some signs may lack one, but hardly a word. Other scripts
// keep what there is: few can be read, and only when the host names them.
bool tells_its_letters(const PAGE_DRAWING& drawing) {
  constexpr std::ptrdiff_t MOST_SIGNS = 10, MOST_IN_WORDS = 50;  // one of so many letters
  const std::vector<PDF_LETTER>& letters = drawing.letters;
  const auto goes_on = [&letters](std::size_t i) {  // the letter before is of the same word
    constexpr f32 NEAR = 0.1f;
    if (i == 0 || i == letters.size() || letters[i].behind_space) return false;
    const PDF_LETTER& last = letters[i - 1];
    return std::hypot(letters[i].x - last.next_x, letters[i].y - last.next_y) < NEAR * last.size;
  };
  const auto is_plain = [&letters](std::size_t i) { return (letters[i].code | 0x20) >= 'a' && letters[i].code <= 'z'; };
  std::ptrdiff_t unknown = 0, in_words = 0;
  for (std::size_t i = 0; i < letters.size(); ++i) {
    if (letters[i].code != UNKNOWN_LETTER) continue;
    ++unknown;
    in_words += goes_on(i) && is_plain(i - 1);  // signs before words are often none of theirs
  }
  if (letters.empty() || unknown == std::ssize(letters)) return false;
  if (2 * std::ranges::count_if(letters, is_latin_or_sign) < std::ssize(letters) + unknown) return true;
  return MOST_SIGNS * unknown <= std::ssize(letters) && MOST_IN_WORDS * in_words <= std::ssize(letters);
}

// The scale at which the largest picture keeps its own pixels.
SCALE own_scale(const PAGE_DRAWING& drawing, const SCALE& scale) {
  const PDF_PICTURE& largest = *std::ranges::max_element(drawing.pictures, {}, &PDF_PICTURE::area);
  if (largest.width < 1 || largest.height < 1) return scale;
  // The library draws a picture into all pixels that it touches: a little less gives as many as it has.
  const f64 x = scale.x_dpi * (largest.columns - 0.25) / largest.width;
  const f64 y = scale.y_dpi * (largest.rows - 0.25) / largest.height;
  if (x < LEAST_DPI || x > MOST_DPI || y < x * 0.9 || y > x * 1.1) {
    const f64 dpi = std::clamp(x, DRAWN_DPI / 2, MOST_DPI);
    return {dpi, dpi, scale.turn};
  }
  return {x, y, scale.turn};
}

// From the pixels that were drawn to those of the page.
std::pair<f64, f64> moved(const std::array<f64, 9>& m, f64 x, f64 y) {
  return {x * m[0] + y * m[3] + m[6], x * m[1] + y * m[4] + m[7]};
}
tagRECT moved(const std::array<f64, 9>& m, f64 x1, f64 y1, f64 x2, f64 y2) {
  const auto [left, top] = moved(m, x1, y1);
  const auto [right, bottom] = moved(m, x2, y2);
  return {static_cast<i32>(left), static_cast<i32>(top), static_cast<i32>(right), static_cast<i32>(bottom)};
}
void move_letter(const std::array<f64, 9>& m, PDF_LETTER& letter) {
  letter.box = moved(m, letter.box.left, letter.box.top, letter.box.right, letter.box.bottom);
  std::tie(letter.x, letter.y) = moved(m, letter.x, letter.y);
  std::tie(letter.next_x, letter.next_y) = moved(m, letter.next_x, letter.next_y);
  letter.size = static_cast<f32>(letter.size * m[4]);
}

// Small ones are signs, patterns or pieces of something else, and stay a part of the drawing. One with much of the text
// on it is the ground of the page.
std::vector<PDF_BITMAP> bitmaps_of(PAGE_DRAWING& drawing, const std::array<f64, 9>& transform) {
  constexpr f64 LEAST_SIDE = 40, LARGE = 0.25;  // pixels; of the page
  const f64 page_area = f64{1.0} * drawing.getBitmapWidth() * drawing.getBitmapHeight();
  std::vector<PDF_BITMAP> bitmaps;
  for (const PDF_PICTURE& p : drawing.pictures) {
    if (std::min(p.right - p.left, p.bottom - p.top) < LEAST_SIDE) continue;
    const auto stands_on_it = [&p](const PDF_LETTER& letter) {
      return p.left < letter.x && letter.x < p.right && p.top < letter.y && letter.y < p.bottom;
    };
    const bool is_ground = p.area() > LARGE * page_area &&
                           4 * std::ranges::count_if(drawing.letters, stands_on_it) > std::ssize(drawing.letters);
    // The library draws into all pixels that the picture touches.
    bitmaps.push_back(
        {.box = moved(transform, std::floor(p.left), std::floor(p.top), std::ceil(p.right), std::ceil(p.bottom)),
         .is_black_and_white = p.is_black_and_white,
         .is_ground = is_ground});
  }
  return bitmaps;
}

bool copy_bitmap(SplashBitmap& bitmap, f64 dpi, CImage& image) {
  const bool is_grey = bitmap.getMode() == splashModeMono8;
  const i32 resolution = static_cast<i32>(std::lround(dpi));
  if (!image.Create(bitmap.getWidth(), bitmap.getHeight(), resolution, resolution, is_grey ? 8 : 24)) return false;
  const std::size_t bytes = static_cast<std::size_t>(image.width) * (is_grey ? 1 : 3);
  for (i32 y = 0; y < image.height; ++y)
    std::memcpy(image.row(y), bitmap.getDataPtr() + static_cast<std::ptrdiff_t>(y) * bitmap.getRowSize(), bytes);
  return true;
}

// A scan in black and white is read as one.
bool make_bits(const CImage& grey, CImage& bits) {
  for (i32 y = 0; y < grey.height; ++y)
    if (std::any_of(grey.row(y), grey.row(y) + grey.width, [](u8 value) { return value != 0 && value != 255; }))
      return false;
  if (!bits.Create(grey.width, grey.height, grey.x_res, grey.y_res, 1)) return false;
  for (i32 y = 0; y < grey.height; ++y)
    for (i32 x = 0; x < grey.width; ++x)
      if (grey.row(y)[x] == 0) bits.row(y)[x / 8] |= static_cast<u8>(0x80 >> x % 8);
  return true;
}

// A page that is drawn as it is meant: nothing to straighten, to clean or to scale. Its text stands apart.
std::unique_ptr<CPage> page_of_layers(CImage&& whole, const CImage& text, CImage&& rest) {
  constexpr u8 INK = 128;
  auto letters = std::make_unique<CImage>();
  if (!letters->Create(text.width, text.height, text.x_res, text.y_res, 1)) return nullptr;
  for (i32 y = 0; y < text.height; ++y)
    for (i32 x = 0; x < text.width; ++x)
      if (text.row(y)[x] < INK) letters->row(y)[x / 8] |= static_cast<u8>(0x80 >> x % 8);
  auto page = std::make_unique<CPage>();
  page->original_size = {whole.width, whole.height};
  page->Attach(IMAGE_PREPROCESSED, new CImage(std::move(whole)));
  page->Attach(IMAGE_PAGE_PARSE, letters->Clone());
  page->Attach(IMAGE_OCR, letters.release());
  page->Attach(IMAGE_PDF_INPUT, new CImage(std::move(rest)));
  page->SetPreprocFlags(PREPROC_WITHOUT_TINTS, PREPROC_WITHOUT_TINTS);
  page->SetSlope(0);
  return page;
}

bool read_jpeg(const std::vector<u8>& bytes, bool colour, CImage& image) {
  const std::unique_ptr<std::FILE, decltype(&std::fclose)> file(std::tmpfile(), std::fclose);
  if (!file || std::fwrite(bytes.data(), 1, bytes.size(), file.get()) != bytes.size() || std::fflush(file.get()) != 0)
    return false;
  const std::string path = "/proc/self/fd/" + std::to_string(::fileno(file.get()));
  const RECERR error = ReadPicture(path.c_str(), colour, image);
  damage += error == ERR_FILE;  // the library draws such pictures without a word
  return error == ERR_OK;
}

// A scan that is one picture and nothing else needs no drawing. False for all others.
bool take_own_pixels(PAGE_DRAWING& drawing, const SCALE& scale, bool colour, CImage& image) {
  constexpr f64 ALL = 0.97, ONE_PIXEL = 1;
  CImage read;
  const bool is_jpeg = !drawing.scan_file.empty();
  if (is_jpeg && !read_jpeg(drawing.scan_file, colour, read)) return false;  // tells of damage, whatever else is there
  if (drawing.pictures.size() != 1 || !drawing.letters.empty()) return false;
  const PDF_PICTURE& picture = drawing.pictures.front();
  const f64 page_area = static_cast<f64>(drawing.getBitmapWidth()) * drawing.getBitmapHeight();
  const bool fills_page = picture.area() > ALL * std::max(page_area, picture.width * picture.height);
  const bool has_own_scale = std::abs(picture.columns - picture.width * scale.x_dpi / DRAWN_DPI) <= ONE_PIXEL &&
                             std::abs(picture.rows - picture.height * scale.y_dpi / DRAWN_DPI) <= ONE_PIXEL;
  if (!fills_page || !has_own_scale) return false;
  if (!is_jpeg && !colour) read = std::move(drawing.scan_pixels);  // a palette may have some
  if (read.width != picture.columns || read.height != picture.rows) return false;
  image = std::move(read);
  image.x_res = image.y_res = static_cast<i32>(std::lround(scale.x_dpi));
  return true;
}

// --- Painting ---

struct PAINTED_PAGE {
  std::unique_ptr<PAGE_DRAWING> drawing;
  SCALE scale{};
  CImage image;
  bool is_scan = false;
};

class PAINTER {
 public:
  PAINTER(PDFDoc& document, int page_number, const LoadOptions& options, int seconds)
      : document_(document),
        number_(page_number + 1),
        options_(options),
        deadline_(PAGE_DRAWING::CLOCK::now() + std::chrono::seconds(seconds)),
        width_(document.getPageCropWidth(number_) / POINTS),
        height_(document.getPageCropHeight(number_) / POINTS) {}

  bool has_size() const { return width_ > 0 && height_ > 0 && width_ < 1e4 && height_ < 1e4; }

  // The whole page, upright, or the scan that it is.
  RECERR paint(PAINTED_PAGE& page) const {
    page.scale = {DRAWN_DPI, DRAWN_DPI, 0};
    page.drawing = draw(page.scale, PDF_LAYER::ALL, FIRST_LOOK);
    page.is_scan = is_scan(*page.drawing, page.drawing->getBitmapWidth(), page.drawing->getBitmapHeight());
    if (page.is_scan || !tells_its_letters(*page.drawing)) look_for_damage(*page.drawing);
    // Pages for wide tables often stand upright in the file, with lines that run up.
    const int* quarters = page.drawing->quarters;
    const auto turn = static_cast<int>(std::max_element(quarters, quarters + 4) - quarters) * 90;
    if (page.is_scan || turn != 0 || page.drawing->has_left_out) {
      page.scale =
          page.is_scan ? own_scale(*page.drawing, page.scale) : SCALE{page.scale.x_dpi, page.scale.y_dpi, turn};
      if (page.is_scan && take_own_pixels(*page.drawing, page.scale, options_.colour, page.image)) return ERR_OK;
      page.drawing = draw(page.scale, PDF_LAYER::ALL);
    }
    if (const RECERR error = take_image(*page.drawing, page.scale, page.image)) return error;
    CImage bits;
    if (page.is_scan && !options_.colour && make_bits(page.image, bits)) page.image = std::move(bits);
    return ERR_OK;
  }

  // For a page that takes too long: its letters alone.
  RECERR paint_text(PAINTED_PAGE& page) const {
    page = {.scale = {DRAWN_DPI, DRAWN_DPI, 0}};
    page.drawing = draw(page.scale, PDF_LAYER::TEXT);
    return page.drawing->letters.empty() ? ERR_TIMEOUT : take_image(*page.drawing, page.scale, page.image);
  }

  RECERR paint_layer(PDF_LAYER layer, SCALE scale, CImage& image) const {
    const std::unique_ptr<PAGE_DRAWING> drawing = draw(scale, layer);
    return take_image(*drawing, scale, image);
  }

 private:
  enum LOOK { WHOLE, FIRST_LOOK };
  // A page too large for the scale is drawn at a smaller one.
  std::unique_ptr<PAGE_DRAWING> draw(SCALE& scale, PDF_LAYER layer, LOOK look = WHOLE) const {
    constexpr i32 ROOM = 16;  // the cells of the engine reach a little beyond the page
    const f64 most =
        std::min(std::sqrt(MOST_PIXELS / (width_ * height_)), (MAX_IMAGE_SIDE - ROOM) / std::max(width_, height_));
    if (const f64 dpi = std::max(scale.x_dpi, scale.y_dpi); dpi > most)
      scale.x_dpi *= most / dpi, scale.y_dpi *= most / dpi;
    const bool with_colours = layer == PDF_LAYER::DRAWING || (layer == PDF_LAYER::ALL && options_.colour);
    auto drawing = std::make_unique<PAGE_DRAWING>(with_colours ? splashModeRGB8 : splashModeMono8, layer, deadline_);
    drawing->setFontAntialias(true);
    // The edges of areas are to have no colours of their own where the drawing is parsed.
    drawing->setVectorAntialias(layer != PDF_LAYER::DRAWING);
    drawing->leaves_out_large_pictures = look == FIRST_LOOK;
    drawing->startDoc(&document_);
    WATCH watch{*drawing, options_.stopped};
    document_.displayPage(drawing.get(), number_, scale.x_dpi, scale.y_dpi, scale.turn, false, true, false, should_end,
                          &watch);
    damage += drawing->has_too_many_states();
    return drawing;
  }

  // In photographs whose words are to be read.
  void look_for_damage(PAGE_DRAWING& drawing) const {
    for (const Ref photograph : drawing.photographs) {
      if (drawing.is_late() || (options_.stopped && options_.stopped())) return;
      const Object picture = document_.getXRef()->fetch(photograph);
      const std::vector<u8> file = picture.isStream() ? jpeg_file(*picture.getStream()) : std::vector<u8>();
      if (CImage pixels; !file.empty()) read_jpeg(file, false, pixels);
    }
  }

  RECERR take_image(PAGE_DRAWING& drawing, const SCALE& scale, CImage& image) const {
    if (options_.stopped && options_.stopped()) return ERR_CANCELLED;
    if (drawing.is_late()) return ERR_TIMEOUT;
    return drawing.getBitmap() && copy_bitmap(*drawing.getBitmap(), scale.x_dpi, image) ? ERR_OK : ERR_IMAGE_SIZE;
  }

  PDFDoc& document_;
  const int number_;  // from 1
  const LoadOptions& options_;
  const PAGE_DRAWING::CLOCK::time_point deadline_;
  const f64 width_, height_;  // inches
};

// What the file says, in the pixels of the page.
std::unique_ptr<PDF_INFO> info_of(PAGE_DRAWING& drawing, const std::array<f64, 9>& transform) {
  auto info = std::make_unique<PDF_INFO>();
  info->bitmaps = bitmaps_of(drawing, transform);
  info->letters = std::move(drawing.letters);
  read_tags(*drawing.document, drawing.contents, drawing.to_page, *info);
  for (PDF_TAG& tag : info->tags)
    if (tag.has_box) tag.box = moved(transform, tag.box.left, tag.box.top, tag.box.right, tag.box.bottom);
  for (PDF_LETTER& letter : info->letters) move_letter(transform, letter);
  for (const tagRECT& rule : drawing.rules)
    info->rules.push_back(moved(transform, rule.left, rule.top, rule.right, rule.bottom));
  mark_underlined_letters(*info);
  return info;
}

// The page in layers. Null when it is too much for the time that is left.
RECERR load_layers(const PAINTER& painter, PAINTED_PAGE& drawn, std::unique_ptr<CPage>& out) {
  CImage text, rest;
  RECERR error = painter.paint_layer(PDF_LAYER::TEXT, drawn.scale, text);
  if (!error) error = painter.paint_layer(PDF_LAYER::DRAWING, drawn.scale, rest);
  if (error) return error == ERR_TIMEOUT ? ERR_OK : error;
  out = page_of_layers(std::move(drawn.image), text, std::move(rest));
  return out ? ERR_OK : ERR_NO_MEMORY;
}

RECERR load_drawn_page(const PAINTER& painter, PAINTED_PAGE&& drawn, const LoadOptions& options,
                       std::unique_ptr<CPage>& out, LoadReport* report) {
  const bool has_text = tells_its_letters(*drawn.drawing);
  // Text and lines alone are parsed as well from one image. Hosts may ask for pages without layers to stay pictures.
  const i32 mode = sts_PdfProcMode;
  const bool needs_layers = drawn.drawing->has_figures || mode == 3 || mode == 4;
  if (pdf_parse_drawing && has_text && needs_layers)
    if (const RECERR error = load_layers(painter, drawn, out)) return error;
  if (out) {
    out->SetEnabledLanguages(options.languages);
  } else {
    LoadOptions as_it_is = options;
    as_it_is.deskew = as_it_is.auto_turn = false;
    if (const RECERR error = LoadPage(drawn.image, as_it_is, out, report)) return error;
  }
  if (has_text) out->SetPdfInfo(info_of(*drawn.drawing, out->transform));
  return ERR_OK;
}

}  // namespace

bool PDF_FILE::is_pdf(const char* path) {
  std::FILE* file = std::fopen(path, "rb");
  if (!file) return false;
  char start[1024];
  const std::size_t size = std::fread(start, 1, sizeof start, file);
  std::fclose(file);
  const std::string_view name(path);
  const bool is_named = name.size() > 4 && !strcasecmp(path + name.size() - 4, ".pdf");  // its beginning may be damaged
  return is_named || std::string_view(start, size).find("%PDF-") != std::string_view::npos;
}

PDF_FILE::PDF_FILE(const std::string& path) : path_(path) {
  start_library();
  try {
    document_ = std::make_unique<PDFDoc>(std::make_unique<GooString>(path));
    if (document_->isOk()) pages_ = std::max(document_->getNumPages(), 0);
    if (pages_ == 0) problem_ = reason(document_->getErrorCode());
  } catch (const std::exception& error) {
    problem_ = error.what();
  }
}

PDF_FILE::~PDF_FILE() = default;

RECERR PDF_FILE::load_page(int page_number, const LoadOptions& options, std::unique_ptr<CPage>& out,
                           LoadReport* report) {
  out.reset();
  try {
    return load(page_number, options, out, report);
  } catch (...) {
    return error_of_exception(__FILE__, __LINE__);
  }
}

RECERR PDF_FILE::load_scan(int page_number, CImage& scan) const {
  if (page_number == scanned_page_) scan = scan_;
  return ERR_OK;
}

RECERR PDF_FILE::load(int page_number, const LoadOptions& options, std::unique_ptr<CPage>& out, LoadReport* report) {
  const bool is_kept = page_number == scanned_page_ && (scan_.bpp == 24) == options.colour;
  if (!is_kept) {
    scanned_page_ = NO_PAGE;
    scan_ = {};
    damage = 0;
    Page* const page = page_number >= 0 && page_number < pages_ ? document_->getPage(page_number + 1) : nullptr;
    if (!page) return zTorSetError(ERR_FILE, __FILE__, __LINE__, path_.c_str());
    damage += has_lost_its_contents(*document_, *page);
    const PAINTER painter(*document_, page_number, options, pdf_drawing_seconds);
    if (!painter.has_size()) return ERR_IMAGE_SIZE;
    PAINTED_PAGE drawn;
    RECERR error = painter.paint(drawn);
    lacks_drawings_ = error == ERR_TIMEOUT;
    if (lacks_drawings_) error = PAINTER(*document_, page_number, options, TEXT_SECONDS).paint_text(drawn);
    if (error) return error;
    if (drawn.is_scan) {
      scan_ = std::move(drawn.image);
      scanned_page_ = page_number;
    } else if (error = load_drawn_page(painter, std::move(drawn), options, out, report); error) {
      return error;
    }
    damage_ = damage;
  }
  if (page_number == scanned_page_)
    if (const RECERR error = LoadPage(scan_, options, out, report)) return error;
  if (report) report->codec_errors = damage_, report->lacks_drawings = lacks_drawings_;
  out->SetPathName(path_);
  out->SetPage(page_number);
  return ERR_OK;
}

}  // namespace zenk
