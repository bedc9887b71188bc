/*
 * Keeps a page's images, zones, lines and frames, and carries coordinates between the source scan,
 * image 2 and image 4. A page enters its address in one locked set while it is built and leaves it
 * while it dies, and CheckHandle looks handles up there. Images 3 and 4 are made on demand:
 * CreateImage derives one from the other or from image 2 and stores it through Attach, which
 * settles ownership. Zones that are inserted or enlarged must first pass is_on_page, so what that
 * accepts depends on the images attached by then.
 */
#include "host/page/page.h"

#include <algorithm>
#include <cmath>
#include <mutex>
#include <optional>
#include <unordered_set>

#include "host/base/log.h"
#include "host/image/image_ops.h"
#include "host/image/text_bend.h"
#include "host/page/pdf_info.h"

namespace zenk {
namespace {

// The addresses of all living pages: a host may hand in a handle of a page that it has closed already.
struct LivingPages {
  // Guards `pages`; held for a single insertion, removal or lookup at a time.
  std::mutex mutex;
  std::unordered_set<const void*> pages;
};
// Never taken down: pages in static objects die after it would.
LivingPages& living_pages() {
  static LivingPages* const the_pages = new LivingPages;
  return *the_pages;
}

// The 1-bit image of a page, out of its image 2. Null when that fails.
std::unique_ptr<CImage> binarised(const CPage& page, const CImage& source) {
  // Works on a copy, so that inverting leaves image 2 itself as it was.
  auto image = std::make_unique<CImage>(source);
  if (image->empty()) return nullptr;
  if (page.GetPreprocFlags(PREPROC_INVERTED)) image->InvertRect(nullptr);
  // The inversion stands before this return because a 1-bit source needs it, too, though it needs
  // no conversion.
  if (image->bpp == 1) return image;
  auto bw = std::make_unique<CImage>();
  // Anything but 0 from the conversion means failure.
  if (ImgConvert2BW_1(*image, 0, page.GetBrightness(), page.GetThreshold(), page.GetResEnh(), *bw)) return nullptr;
  return bw;
}

// A zone's place on the page: not empty, and not wholly outside the image whose coordinates it has. A page without
// images takes every zone.
bool is_on_page(const CPage& page, const tagRECT& rect) {
  if (rect.is_empty()) return false;
  // The first image present decides alone, in the order 4, 3, 2. A zone that merely overlaps its
  // edge passes; it is not cut to the image.
  for (int index : {IMAGE_OCR, IMAGE_PAGE_PARSE, IMAGE_PREPROCESSED})
    if (const CImage* image = page.GetImage(index)) return !intersection(rect, image->bounds()).is_empty();
  return true;
}

bool insert_zone(const CPage& page, std::vector<CZone>& zones, int index, const CZone& zone) {
  // An index equal to the count is allowed and appends.
  if (index < 0 || index > static_cast<int>(zones.size()) || !is_on_page(page, zone.rect)) {
    zTorSetError(ERR_NO_CONTEXT, __FILE__, __LINE__, "zone refused");
    return false;
  }
  CZone copy = zone;  // `zone` may lie in the list itself
  // A zone that comes with a box alone gets that box as its exact area, since AddOCRZoneRect and
  // SubOCRZoneRect work on `rects` and not on the box.
  if (copy.rects.empty()) copy.rects.push_back(copy.rect);
  zones.insert(zones.begin() + index, std::move(copy));
  return true;
}

// Lists whose index -1 stands for the end, or for all elements.
template <class T>
bool insert_at(std::vector<T>& list, int index, const T& element) {
  if (index < -1 || index > static_cast<int>(list.size())) return false;
  const T copy = element;
  list.insert(index < 0 ? list.end() : list.begin() + index, copy);
  return true;
}
template <class T>
void delete_at(std::vector<T>& list, int index) {
  // After clearing, the next test fails for -1, so nothing is erased twice. Other indices out of
  // range do nothing.
  if (index == -1) list.clear();
  if (index >= 0 && index < static_cast<int>(list.size())) list.erase(list.begin() + index);
}

using Matrix = std::array<f64, 9>;

// The inverse of a matrix for row vectors that only turns, stretches and shifts; nothing when it flattens the plane.
std::optional<Matrix> inverse(const Matrix& m) {
  // Inverts the 2 x 2 part, then sends the negated shift through it. Stretching by 2 and shifting
  // by 10, 20 gives the determinant 4, the factors 0.5 and the shifts -5, -10: x = 10 went to 30,
  // and 30 * 0.5 - 5 is 10 again.
  const f64 determinant = m[0] * m[4] - m[1] * m[3];
  if (!std::isfinite(determinant) || std::abs(determinant) < 1e-12) return std::nullopt;
  const f64 a = m[4] / determinant, b = -m[1] / determinant, c = -m[3] / determinant, d = m[0] / determinant;
  return Matrix{a, b, 0, c, d, 0, -m[6] * a - m[7] * c, -m[6] * b - m[7] * d, 1};
}

}  // namespace

void (*CPage::on_delete)(CPage& page) = nullptr;

CPage::CPage() {
  LivingPages& living = living_pages();
  const std::lock_guard lock(living.mutex);
  living.pages.insert(this);
}

CPage::~CPage() {
  // Runs before the lock is taken, while the page is still registered and its members are whole.
  // The hook may thus call CheckHandle, which would block on the same mutex if it were held here.
  if (on_delete) on_delete(*this);
  LivingPages& living = living_pages();
  const std::lock_guard lock(living.mutex);
  living.pages.erase(this);
}

// The engine's letters are a converted copy made here, so later changes to the info, such as
// underline marks, do not reach them. They stay null for a file without letters, and isTextualPdf
// relies on that.
void CPage::SetPdfInfo(std::unique_ptr<PDF_INFO> info) {
  pdf_info_ = std::move(info);
  pdf_letters_.reset();
  if (pdf_info_ && !pdf_info_->letters.empty())
    pdf_letters_ = std::make_unique<CLetterCont>(letters_for_engine(*pdf_info_));
}

i32 CPage::GetPdfGraphicsMode() const { return pdf_info_ ? pdf_info_->graphics_mode : -1; }

// Compares addresses and never reads through the pointer. The lock ends with the call, so the
// answer holds as long as the owner keeps the page alive.
CPage* CPage::CheckHandle(void* page) {
  LivingPages& living = living_pages();
  const std::lock_guard lock(living.mutex);
  return living.pages.count(page) ? static_cast<CPage*>(page) : nullptr;
}

// --- Images ---

CImage* CPage::GetImage(int index) const { return index >= 0 && index < PAGE_IMAGES ? images_[index].get() : nullptr; }

// An image that exists is returned as it is. Otherwise 3 comes from 4 on a drawn page or else from
// 2, and 4 is a copy of 3, which is made first if need be. Other indices are never made and give
// null.
CImage* CPage::CreateImage(int index) {
  if (CImage* image = GetImage(index)) return image;
  // The text of a drawn page stands apart, unless the page is wanted as a whole.
  const CImage* text =
      GetImage(IMAGE_PDF_INPUT) && !GetPreprocFlags(PREPROC_MACHINE_PAGE) ? GetImage(IMAGE_OCR) : nullptr;
  if (index == IMAGE_PAGE_PARSE && text) {
    Attach(index, text->Clone());
    return GetImage(index);
  }
  const CImage* source = nullptr;
  if (index == IMAGE_PAGE_PARSE) source = GetImage(IMAGE_PREPROCESSED);
  // This cannot run in a circle: image 4 is missing here, so the inner call finds no `text` and
  // turns to image 2.
  if (index == IMAGE_OCR) source = CreateImage(IMAGE_PAGE_PARSE);
  if (!source) return nullptr;
  std::unique_ptr<CImage> made =
      index == IMAGE_PAGE_PARSE ? binarised(*this, *source) : std::make_unique<CImage>(*source);
  // A failed conversion leaves the slot empty, and a later call tries again.
  if (!made || made->empty()) return nullptr;
  Attach(index, made.release());
  return GetImage(index);
}

// Frees what stood in the slot before; a null image just empties it.
void CPage::Attach(int index, CImage* image) {
  std::unique_ptr<CImage> owned(image);
  if (index < 0 || index >= PAGE_IMAGES) return;
  // An image that already stands somewhere on the page stays there, and a copy comes here: two owners would free it
  // twice.
  for (const std::unique_ptr<CImage>& other : images_)
    if (image && other.get() == image) {
      // The slot that holds the image remains its owner, so this second claim is given up before
      // anything can free it.
      owned.release();
      // Attaching an image to its own slot changes nothing, not even the flag below.
      if (&other == &images_[index]) return;
      owned = std::make_unique<CImage>(*image);
      break;
    }
  if (owned) owned->SetParentPage(this);
  // The flag describes the image 3 that is being replaced or dropped, so whoever removes the tints
  // must set it after attaching the result.
  if (index == IMAGE_PAGE_PARSE) SetPreprocFlags(PREPROC_WITHOUT_TINTS, 0);
  images_[index] = std::move(owned);
}

tagSIZE CPage::GetImgSize(int index) const {
  const CImage* image = GetImage(index);
  return image ? tagSIZE{image->width, image->height} : tagSIZE{};
}

RECERR ImgGetImg(CPage* page, int index, CImage*& out) {
  out = nullptr;
  if (!page) return ERR_NO_PAGE;
  out = page->CreateImage(index);
  return ERR_OK;
}

// Asks GetImage and not CreateImage, so a mere question never makes an image.
RECERR ImgGetInfo(const CPage& page, int index, IMG_INFO& out) {
  const CImage* image = page.GetImage(index);
  if (!image) return ERR_NO_IMAGE;
  out = {image->width, image->height, image->x_res, image->y_res, image->bpp};
  return ERR_OK;
}

RECERR GetImgDPI(const CPage& page, int index, tagSIZE& out) {
  const CImage* image = page.GetImage(index);
  if (!image) return ERR_NO_IMAGE;
  out = {image->x_res, image->y_res};
  return ERR_OK;
}

RECERR ImgAskInversion(const CPage& page, i32& answer) {
  answer = page.GetInversion();
  return ERR_OK;
}

// --- State ---

void CPage::SetEnabledLanguages(std::span<const i32> languages) {
  // The list replaces the former choice: an empty one disables all languages, and numbers outside
  // the table are skipped.
  languages_.fill(0);
  for (i32 language : languages)
    if (language >= 0 && language < LANGUAGE_NUMBERS) languages_[language] = 1;
}

f64 CPage::GetEnhRatePre2Ocr() const {
  // Compares widths alone. Image 2 at 1000 and image 4 at 2000 pixels give 2.0; if either is
  // missing, the rate is 1.0.
  const tagSIZE pre = GetImgSize(IMAGE_PREPROCESSED), ocr = GetImgSize(IMAGE_OCR);
  return pre.cx > 0 && ocr.cx > 0 ? static_cast<f64>(ocr.cx) / pre.cx : 1.0;
}

// --- Coordinates ---

bool CPage::TransOcr2Pre(tagRECT& rect) const {
  const tagSIZE pre = GetImgSize(IMAGE_PREPROCESSED), ocr = GetImgSize(IMAGE_OCR);
  if (pre.cx <= 0 || pre.cy <= 0 || ocr.cx <= 0 || ocr.cy <= 0) return false;
  // Rounds half up, and multiplies as f64 so that large coordinates cannot overflow. From a width
  // of 2000 to 1000, 301 becomes 150.5 and then 151.
  const auto scaled = [](i32 v, i32 from, i32 to) {
    return from == to ? v : static_cast<i32>(std::floor(static_cast<f64>(v) * to / from + 0.5));
  };
  rect = {scaled(rect.left, ocr.cx, pre.cx), scaled(rect.top, ocr.cy, pre.cy), scaled(rect.right, ocr.cx, pre.cx),
          scaled(rect.bottom, ocr.cy, pre.cy)};
  return true;
}

// Goes from image 2 to the scale of image 4, through the inverse transform into the scan, and last
// through the bend. Without an inverse the point stays unchanged.
void CPage::TransPre2Or(f64& x, f64& y) const {
  const std::optional<Matrix> back = inverse(transform);
  if (!back) return;
  const tagSIZE pre = GetImgSize(IMAGE_PREPROCESSED), ocr = GetImgSize(IMAGE_OCR);
  if (pre.cx > 0 && pre.cy > 0 && ocr.cx > 0 && ocr.cy > 0 && pre != ocr) {
    x = x * ocr.cx / pre.cx;
    y = y * ocr.cy / pre.cy;
  }
  // Both old values are kept, since y needs the x from before the turn.
  const f64 page_x = x, page_y = y;
  x = page_x * (*back)[0] + page_y * (*back)[3] + (*back)[6];
  y = page_x * (*back)[1] + page_y * (*back)[4] + (*back)[7];
  if (!bend) return;
  const Matrix& there = bend->transform;
  const std::optional<Matrix> from_there = inverse(there);
  if (!from_there) return;
  // The sink is looked up in the bend's own coordinates. It is a shift along y there, so it
  // returns through elements 3 and 4 of the inverse without the translation: with a plain stretch
  // by 2, a sink of 6 moves the scan point by 3.
  const f64 bent_x = x * there[0] + y * there[3] + there[6], bent_y = x * there[1] + y * there[4] + there[7];
  const f64 sink = bend->lines.sink_at(static_cast<i32>(bent_x), static_cast<i32>(bent_y));
  x += sink * (*from_there)[3];
  y += sink * (*from_there)[4];
}

void CPage::TransPre2Or(std::span<I2COORD> points) const {
  // Clamped before the cast, because converting a floating value that does not fit the integer
  // type is undefined.
  const auto rounded = [](f64 v) { return static_cast<i16>(std::clamp(std::floor(v + 0.5), -32768.0, 32767.0)); };
  for (I2COORD& point : points) {
    f64 x = point.x, y = point.y;
    TransPre2Or(x, y);
    point = {rounded(x), rounded(y)};
  }
}

// --- Zones, lines, frames ---

bool CPage::InsertUserZone(int index, const CZone& zone) { return insert_zone(*this, user_zones_, index, zone); }
bool CPage::InsertOCRZone(int index, const CZone& zone) { return insert_zone(*this, ocr_zones_, index, zone); }

bool CPage::DeleteOCRZone(int index) {
  if (index < 0 || index >= OCRZoneCount()) return false;
  ocr_zones_.erase(ocr_zones_.begin() + index);
  return true;
}

bool CPage::AddOCRZoneRect(int index, const tagRECT& rect) {
  if (index < 0 || index >= OCRZoneCount() || !is_on_page(*this, rect)) return false;
  CZone& zone = ocr_zones_[index];
  // Adds just the parts that the zone lacks, so its rectangles gain no overlap. A rectangle
  // already covered adds nothing and still counts as success.
  for (const tagRECT& piece : rect_without(rect, zone.rects))
    zone.AddRect(piece.left, piece.top, piece.right, piece.bottom);
  return true;
}

bool CPage::SetOCRZoneLayout(int index, std::span<const tagRECT> rects) {
  if (index < 0 || index >= OCRZoneCount() || rects.empty()) return false;
  // All rectangles are tested before the zone is touched, so a refusal leaves it whole. Overlaps
  // among them are not cut away here.
  if (!std::ranges::all_of(rects, [this](const tagRECT& rect) { return is_on_page(*this, rect); })) return false;
  ocr_zones_[index].SetRects(rects);
  return true;
}

void CPage::SubOCRZoneRect(int index, const tagRECT& rect) {
  if (index < 0 || index >= OCRZoneCount()) return;
  std::vector<tagRECT> rest;
  for (const tagRECT& whole : ocr_zones_[index].rects) {
    const std::vector<tagRECT> pieces = rect_without(whole, {&rect, 1});
    rest.insert(rest.end(), pieces.begin(), pieces.end());
  }
  ocr_zones_[index].SetRects(rest);
}

bool CPage::InsertLine(int index, const RLINE& line) { return insert_at(lines_, index, line); }
void CPage::DeleteLine(int index) { delete_at(lines_, index); }
bool CPage::InsertFrame(int index, const CELL_INFO& frame) { return insert_at(frames_, index, frame); }
void CPage::DeleteFrame(int index) { delete_at(frames_, index); }

int CPage::GetOCRZoneParentFrameIndex(int index) const {
  const tagRECT& zone = OCRZone(index).rect;
  // Widened to 64 bits before multiplying: 50000 x 50000 would overflow an i32.
  const auto area = [this](int i) { return i64{frames_[i].rect.width()} * frames_[i].rect.height(); };
  int smallest = -1;
  // A frame surrounds the zone when their intersection is the zone itself. Of equal areas the
  // earlier frame wins.
  for (int i = 0; i < FrameCount(); ++i)
    if (intersection(frames_[i].rect, zone) == zone && (smallest < 0 || area(i) < area(smallest))) smallest = i;
  return smallest;
}

void CPage::AttachLines(CPage& from) {
  // With itself as the source, the page would lose all its lines in the clearing below.
  if (&from == this) return;
  lines_.insert(lines_.end(), from.lines_.begin(), from.lines_.end());
  from.lines_.clear();
}

}  // namespace zenk
