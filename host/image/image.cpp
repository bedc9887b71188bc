/*
 * Holds pictures of 1, 8 or 24 bits a pixel and copies, clears, inverts and turns parts of them. A
 * CImage has pixels of its own, points into a buffer of the caller, or keeps another image alive
 * and uses its pixels; `data` and `stride` serve all three cases alike. PIXELS is a plain view of
 * such a buffer, which it frees only when it owns it, and it borrows a CImage for inverting,
 * turning and saving. Failures leave a code for the thread.
 */
#include "host/image/image.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <new>
#include <utility>

#include "host/base/bit_rows.h"

namespace zenk {
namespace {

// Each thread has its own code. Success does not reset it, so it tells something only after a call
// has failed.
thread_local RECERR image_error = ERR_OK;

bool is_size(i32 w, i32 h) { return w > 0 && h > 0 && w <= MAX_IMAGE_SIDE && h <= MAX_IMAGE_SIDE; }
bool is_depth(i32 bits) { return bits == 1 || bits == 8 || bits == 24; }
// Rows are filled up to whole 32-bit words: 10 pixels of 24 bits take 30 bytes and get a stride of
// 32.
constexpr i32 padded_stride(i32 w, i32 bits) { return (w * bits + 31) / 32 * 4; }
// Bytes that the pixels of a row take, without what follows them.
constexpr i32 row_bytes(i32 w, i32 bits) { return (w * bits + 7) / 8; }

// Copies pixels of equal depth, wherever they stand in their bytes.
void copy_rows(const u8* from, i32 from_stride, i32 from_x, u8* to, i32 to_stride, i32 to_x, i32 w, i32 h, i32 bits) {
  if (bits > 1 || (from_x % 8 == 0 && to_x % 8 == 0)) {
    const std::size_t bytes = static_cast<std::size_t>(w) * bits / 8;
    // With 10 pixels of 1 bit this is 0xc0: two pixels come from the source, and the other six
    // bits of the target byte stay. It is 0 when the last byte is full, and nothing beyond `bytes`
    // is touched then.
    const u8 last = static_cast<u8>(0xff00 >> (w * bits % 8));  // the pixels of a byte that is not full
    from += from_x * bits / 8, to += to_x * bits / 8;
    for (i32 y = 0; y < h; ++y, from += from_stride, to += to_stride) {
      std::memcpy(to, from, bytes);
      if (last) to[bytes] = static_cast<u8>((to[bytes] & ~last) | (from[bytes] & last));
    }
    return;
  }
  // Pixels that start inside a byte are shifted by way of words. The row goes through in one
  // piece, so `w` may not exceed MAX_ROW_WORDS * 64.
  u64 words[MAX_ROW_WORDS];
  for (i32 y = 0; y < h; ++y, from += from_stride, to += to_stride) {
    read_bits(from, from_x, w, words);
    write_bits(to, to_x, w, words);
  }
}

// Runs `change(word)` over the pixels of an area, bytes of any depth taken as bits.
template <class F>
void change_bits(CImage& image, const tagRECT* area, F change) {
  const tagRECT r = area ? intersection(*area, image.bounds()) : image.bounds();
  if (image.empty() || r.is_empty()) return;
  u64 words[MAX_ROW_WORDS];
  const i32 end = r.right * image.bpp;
  for (i32 y = r.top; y < r.bottom; ++y) {
    // Counts in bits, not pixels. A row with several bits a pixel may be longer than the buffer,
    // so it is changed piece by piece.
    for (i32 x = r.left * image.bpp; x < end; x += MAX_ROW_WORDS * 64) {
      const i32 count = std::min(end - x, MAX_ROW_WORDS * 64);
      read_bits(image.row(y), x, count, words);
      for (i32 i = 0; i < words_for(count); ++i) words[i] = change(words[i]);
      write_bits(image.row(y), x, count, words);
    }
  }
}

}  // namespace

RECERR GetImgErrorCode() { return image_error; }
// Gives the code back, so that a failing function can set it and return in one statement.
RECERR SetImgErrorCode(RECERR code) { return image_error = code; }

// --- CImage ---

CImage::CImage(const CImage& other)
    : width(other.width),
      height(other.height),
      x_res(other.x_res),
      y_res(other.y_res),
      bpp(other.bpp),
      palette_(other.palette_) {
  // The copy has pixels of its own, even if the other image only points to its. Rows are packed
  // anew, so a wider stride of the source is not taken over.
  if (other.empty()) return;
  stride = padded_stride(width, bpp);
  pixels_.resize(static_cast<std::size_t>(stride) * height);
  data = pixels_.data();
  copy_rows(other.data, other.stride, 0, data, stride, 0, width, height, bpp);
}

CImage& CImage::operator=(const CImage& other) {
  // The copy is complete before anything here changes; if memory runs out, this image stays as it
  // was.
  if (this != &other) *this = CImage(other);
  return *this;
}

CImage::CImage(CImage&& other) noexcept { *this = std::move(other); }

// The parent page belongs to the place where the image stands, so it stays with either of them.
CImage& CImage::operator=(CImage&& other) noexcept {
  if (this == &other) return *this;
  pixels_ = std::move(other.pixels_);
  palette_ = std::move(other.palette_);
  shared_ = std::move(other.shared_);
  width = std::exchange(other.width, 0);
  height = std::exchange(other.height, 0);
  stride = std::exchange(other.stride, 0);
  // Still valid for an image with its own pixels, because a moved vector hands over its buffer
  // without moving the bytes.
  data = std::exchange(other.data, nullptr);
  x_res = other.x_res, y_res = other.y_res, bpp = other.bpp;
  other.pixels_.clear();
  other.palette_.clear();
  return *this;
}

CImage::~CImage() = default;

bool CImage::Create(i32 w, i32 h, i32 xres, i32 yres, i32 bits) {
  if (!is_size(w, h)) return SetImgErrorCode(ERR_IMAGE_SIZE), false;
  if (!is_depth(bits)) return SetImgErrorCode(ERR_NO_IMAGE), false;
  try {
    // The new pixels, all zero, are made aside: when this fails, the image keeps its old ones.
    std::vector<u8> pixels(static_cast<std::size_t>(padded_stride(w, bits)) * h);
    pixels_ = std::move(pixels);
  } catch (const std::bad_alloc&) {
    return SetImgErrorCode(ERR_NO_MEMORY), false;
  }
  palette_.clear();
  shared_.reset();
  width = w, height = h, x_res = xres, y_res = yres, bpp = bits;
  stride = padded_stride(w, bits);
  data = pixels_.data();
  return true;
}

// The buffer is borrowed: it must outlive its use here and is not freed. Rows need not be padded,
// but must hold their pixels. Values that do not fit leave the image empty, with ERR_IMAGE_SIZE
// set.
void CImage::Attach(u8* buffer, i32 w, i32 h, i32 bytes_per_line, i32 bits, i32 xres, i32 yres) {
  pixels_ = {};
  palette_.clear();
  shared_.reset();
  const bool sound = buffer && is_size(w, h) && is_depth(bits) && bytes_per_line >= row_bytes(w, bits);
  if (!sound) SetImgErrorCode(ERR_IMAGE_SIZE);
  data = sound ? buffer : nullptr;
  width = sound ? w : 0, height = sound ? h : 0, stride = sound ? bytes_per_line : 0;
  bpp = bits, x_res = xres, y_res = yres;
}

// `other` must not be null, and must not get new pixels while it is shared, as only the pointer to
// them is taken. Palette and owner are set after Attach, which clears both.
void CImage::Share(std::shared_ptr<CImage> other) {
  Attach(other->data, other->width, other->height, other->stride, other->bpp, other->x_res, other->y_res);
  palette_ = other->palette_;
  shared_ = std::move(other);
}

u32 CImage::GetPixel(i32 x, i32 y) const {
  if (!data || x < 0 || y < 0 || x >= width || y >= height) return 0;
  const u8* p = row(y) + x * bpp / 8;
  // The leftmost pixel is the highest bit: x = 10 is in byte 1, shifted down by 5.
  if (bpp == 1) return *p >> (7 - x % 8) & 1;
  return bpp == 8 ? *p : p[0] | p[1] << 8 | p[2] << 16;
}

void CImage::SetPalette(const u8* rgb768) {
  if (rgb768)
    palette_.assign(rgb768, rgb768 + 768);
  else
    palette_.clear();
}

CImage* CImage::MapImg(const tagRECT& area) const {
  auto part = std::make_unique<CImage>();
  // The caller owns the result and has to delete it.
  return GetImageArea(*part, &area, nullptr, 0) ? part.release() : nullptr;
}

// `at` is where the corner of the asked area goes, even if that corner lies outside the source:
// with a left side of -5 and `at.x` 0, source column 0 lands in column 5. False without an error
// code means that nothing overlaps.
bool CImage::CopyRect(const CImage& src, const tagRECT* src_area, I2COORD at) {
  if (empty() || src.empty() || bpp != src.bpp) return SetImgErrorCode(ERR_NO_IMAGE), false;
  const tagRECT asked = src_area ? *src_area : src.bounds();
  tagRECT r = intersection(asked, src.bounds());
  // Where pixel (0, 0) of the source comes to lie.
  const i64 dx = static_cast<i64>(at.x) - asked.left, dy = static_cast<i64>(at.y) - asked.top;
  // Source column -dx lands in column 0 here: with dx = -3 the first three columns are cut off.
  r.left = static_cast<i32>(std::max<i64>(r.left, -dx));
  r.top = static_cast<i32>(std::max<i64>(r.top, -dy));
  r.right = static_cast<i32>(std::min<i64>(r.right, width - dx));
  r.bottom = static_cast<i32>(std::min<i64>(r.bottom, height - dy));
  if (r.is_empty()) return false;
  // Areas of one image may overlap, and copying row by row would read what it has just written. So
  // the part goes through an image of its own.
  if (&src == this) {
    const std::unique_ptr<CImage> part(MapImg(r));
    return part && CopyRect(*part, nullptr, {static_cast<i16>(r.left + dx), static_cast<i16>(r.top + dy)});
  }
  copy_rows(src.row(r.top), src.stride, r.left, row(static_cast<i32>(r.top + dy)), stride,
            static_cast<i32>(r.left + dx), r.width(), r.height(), bpp);
  return true;
}

void CImage::ClearRect(const tagRECT* area) {
  change_bits(*this, area, [](u64) { return u64{0}; });
}
void CImage::SetRect(const tagRECT* area) {
  change_bits(*this, area, [](u64) { return ~u64{0}; });
}
void CImage::InvertRect(const tagRECT* area) {
  // A byte v becomes 255 - v, 200 for instance 55. The palette stays as it is.
  change_bits(*this, area, [](u64 word) { return ~word; });
}

bool CImage::RectValidate(const tagRECT& area) const {
  // Clipping changes an area that sticks out, so only one that lies wholly inside passes.
  return !empty() && !area.is_empty() && intersection(area, bounds()) == area;
}

// --- PIXELS ---

PIXELS::PIXELS(const PIXELS& other) { *this = other; }

PIXELS& PIXELS::operator=(const PIXELS& other) {
  if (this == &other) return *this;
  // The old picture goes first: if memory runs out, this object is left empty, unlike a CImage.
  detach();
  if (other.empty()) return *this;
  if (!allocate(other.width_, other.height_, other.bpp_, other.x_res_, other.y_res_)) throw std::bad_alloc();
  copy_rows(other.data_, other.stride_, 0, data_, stride_, 0, width_, height_, bpp_);
  return *this;
}

PIXELS::PIXELS(PIXELS&& other) noexcept { *this = std::move(other); }

PIXELS& PIXELS::operator=(PIXELS&& other) noexcept {
  if (this == &other) return *this;
  detach();
  width_ = other.width_, height_ = other.height_, stride_ = other.stride_, bpp_ = other.bpp_;
  x_res_ = other.x_res_, y_res_ = other.y_res_;
  data_ = other.data_, image_ = other.image_;
  // Ownership is taken before `other.detach()`, which would free the buffer otherwise.
  owned_ = std::exchange(other.owned_, false);
  other.detach();
  return *this;
}

void PIXELS::assign(CImage& image, bool, bool) {
  assign(image.width, image.height, image.stride, image.bpp, image.data, false, image.x_res, image.y_res);
  // Set last, since the call above detaches and clears it. The image must keep its pixels as long
  // as they are used here.
  image_ = &image;
}

void PIXELS::assign(i32 w, i32 h, i32 bytes_per_line, i32 bits, void* buffer, bool owned, i32 xdpi, i32 ydpi, bool) {
  detach();
  // Taken over before the checks, so that an owned buffer is freed even when its measures are
  // refused. It must come from malloc or calloc.
  data_ = static_cast<u8*>(buffer), owned_ = owned;
  if (!data_ || !is_size(w, h) || !is_depth(bits) || bytes_per_line < row_bytes(w, bits)) return detach();
  width_ = w, height_ = h, stride_ = bytes_per_line, bpp_ = bits;
  x_res_ = clamp_i16(xdpi), y_res_ = clamp_i16(ydpi);
}

bool PIXELS::allocate(i32 w, i32 h, i32 bits, i32 xdpi, i32 ydpi) {
  detach();
  if (!is_size(w, h) || !is_depth(bits)) return SetImgErrorCode(ERR_IMAGE_SIZE), false;
  const i32 bytes_per_line = padded_stride(w, bits);
  void* buffer = std::calloc(static_cast<std::size_t>(h), static_cast<std::size_t>(bytes_per_line));
  if (!buffer) return SetImgErrorCode(ERR_NO_MEMORY), false;
  assign(w, h, bytes_per_line, bits, buffer, true, xdpi, ydpi);
  return true;
}

void PIXELS::detach() {
  if (owned_) std::free(data_);
  data_ = nullptr, image_ = nullptr, owned_ = false;
  width_ = height_ = stride_ = 0;
}

void PIXELS::paste_in(const PIXELS& src, i32 x, i32 y) {
  const bool makes_grey = src.bpp_ == 1 && bpp_ == 8;
  if (empty() || src.empty() || (src.bpp_ != bpp_ && !makes_grey)) return;
  // With x = -3 the picture starts in column 0 here and in column 3 of the source.
  const i32 left = std::max(x, 0), top = std::max(y, 0);
  const i32 right = static_cast<i32>(std::min<i64>(i64{x} + src.width_, width_));
  const i32 bottom = static_cast<i32>(std::min<i64>(i64{y} + src.height_, height_));
  if (left >= right || top >= bottom) return;
  const u8* from = src.data_ + static_cast<std::ptrdiff_t>(top - y) * src.stride_;
  u8* to = data_ + static_cast<std::ptrdiff_t>(top) * stride_;
  if (!makes_grey) {
    copy_rows(from, src.stride_, left - x, to, stride_, left, right - left, bottom - top, bpp_);
    return;
  }
  // A set bit becomes 255, a clear one 0.
  for (i32 row = top; row < bottom; ++row, from += src.stride_, to += stride_)
    for (i32 column = left; column < right; ++column)
      to[column] = from[(column - x) / 8] >> (7 - (column - x) % 8) & 1 ? 255 : 0;
}

void PIXELS::invert() {
  if (empty()) return;
  CImage view;
  // The view changes these bytes in place, and so also an image that they are borrowed from.
  view.Attach(data_, width_, height_, stride_, bpp_, x_res_, y_res_);
  view.InvertRect(nullptr);
}

void PIXELS::rotate(int quarter_turns) {
  // Turns in either direction become 0 to 3: -1 becomes 3, and 5 becomes 1.
  quarter_turns &= 3;
  if (empty() || quarter_turns == 0) return;
  CImage view, turned;
  view.Attach(data_, width_, height_, stride_, bpp_, x_res_, y_res_);
  if (!view.RotateImageArea(turned, nullptr, quarter_turns + 1)) throw std::bad_alloc();
  // Being const, it is copied below and not moved, so nothing here depends on `turned`, which ends
  // with this function.
  const PIXELS result(turned);
  *this = result;  // a deep copy
}

int PIXELS::write_file(const char* path) const {
  CImage view;
  // Saves without a copy and without a palette, since Attach leaves none.
  view.Attach(data_, width_, height_, stride_, bpp_, x_res_, y_res_);
  return view.Save(path);
}

}  // namespace zenk
