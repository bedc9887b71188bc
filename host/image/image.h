// Images: CImage holds pixels or borrows them, PIXELS is the engine's view on them.
//
// One polarity everywhere: in 1-bit images a set bit is ink. Row 0 is on top, the leftmost pixel is the most
// significant bit, and the spare bits at the end of a row are 0. Grey: 0 is black. Colour: bytes R, G, B.
#pragma once

#include <memory>
#include <vector>

#include "host/base/geometry.h"
#include "host/base/types.h"

namespace zenk {

class CPage;

// The code of the thread's last failed image operation.
RECERR GetImgErrorCode();
RECERR SetImgErrorCode(RECERR code);  // for image operations: records the code and answers it

class CImage {
 public:
  i32 width = 0, height = 0;     // pixels
  i32 x_res = 300, y_res = 300;  // dots per inch
  i32 bpp = 1;                   // 1, 8 (grey or palette index) or 24
  i32 stride = 0;                // bytes a row, 4 * ceil(width * bpp / 32); a borrowed buffer keeps its own
  u8* data = nullptr;

  CImage() = default;
  CImage(const CImage& other);  // pixels, palette and resolution; the parent page is not copied
  CImage& operator=(const CImage& other);
  CImage(CImage&& other) noexcept;
  CImage& operator=(CImage&& other) noexcept;
  ~CImage();

  // Zeroed pixels. False, with the reason in GetImgErrorCode, for a bad size or depth or without memory.
  bool Create(i32 w, i32 h, i32 xres, i32 yres, i32 bits);
  bool Create(i32 w, i32 h, i32 bits) { return Create(w, h, 300, 300, bits); }
  // Borrows the caller's bytes; a size that no image may have leaves the image empty.
  void Attach(u8* buffer, i32 w, i32 h, i32 bytes_per_line, i32 bits, i32 xres, i32 yres);
  // Shows the pixels of another image, which live on until both are gone. Whoever changes them changes them for both.
  void Share(std::shared_ptr<CImage> other);
  CImage* Clone() const { return new CImage(*this); }

  bool empty() const { return !data || width <= 0 || height <= 0; }
  u8* row(i32 y) { return data + static_cast<std::ptrdiff_t>(y) * stride; }
  const u8* row(i32 y) const { return data + static_cast<std::ptrdiff_t>(y) * stride; }
  tagRECT bounds() const { return {0, 0, width, height}; }
  // 1 bit: 0 or 1; 8 bit: the byte; 24 bit: 0x00BBGGRR. Outside the image: 0.
  u32 GetPixel(i32 x, i32 y) const;

  const u8* GetPaletteAddress() const { return palette_.empty() ? nullptr : palette_.data(); }  // 256 x (R, G, B)
  void SetPalette(const u8* rgb768);                                                            // null drops it
  CPage* GetParentPage() const { return parent_; }
  void SetParentPage(CPage* page) { parent_ = page; }

  u8* LockBitmapFor(bool /*write*/) { return data; }
  void UnlockBitmapFor() {}

  // Copies an area (null: all; clipped) and scales it to `size` (null: as it is). Stretch 0 takes the nearest pixel,
  // 1 keeps ink (8 bit: the darkest), 2 loses ink (8 bit: the lightest), 3 is the area mean, which makes 8-bit grey of
  // a 1-bit source and falls back to 0 for a palette. False for an empty area; `out` is then untouched.
  bool GetImageArea(CImage& out, const tagRECT* area, const tagSIZE* size, int stretch) const;
  CImage* MapImg(const tagRECT& area) const;  // a new image of that area, null when it is empty
  // Copies pixels of an equally deep image to `at`, clipped.
  bool CopyRect(const CImage& src, const tagRECT* src_area, I2COORD at);
  // All bits 0, all bits 1, all bits complemented; null: the whole image. Clipped. In a 1-bit image clear is paper, in
  // a colour image white is SetRect.
  void ClearRect(const tagRECT* area);
  void SetRect(const tagRECT* area);
  void InvertRect(const tagRECT* area);
  bool RectValidate(const tagRECT& area) const;  // false when empty or reaching outside
  // Rotation codes of the page: 1 none, 2 a quarter turn right (clockwise), 3 a half turn, 4 a quarter turn left.
  bool RotateImageArea(CImage& out, const tagRECT* area, int rotation) const;

  // A TIFF of any depth, or a PNG when the path ends in ".png"; the path as fopenU8 takes it. 0 on success.
  int Save(const char* path, int format = 46, bool append = false) const;
  void Display(const char* /*title*/) const {}

 private:
  std::vector<u8> pixels_;
  std::vector<u8> palette_;
  std::shared_ptr<const CImage> shared_;  // whose pixels these are, if not its own
  CPage* parent_ = nullptr;
};

inline void ImgFree(CImage* image) { delete image; }

// A view on a CImage or on a buffer, which it may own.
class PIXELS {
 public:
  PIXELS() = default;
  explicit PIXELS(CImage& image, bool = false) { assign(image); }
  PIXELS(const PIXELS& other);  // deep
  PIXELS& operator=(const PIXELS& other);
  PIXELS(PIXELS&& other) noexcept;
  PIXELS& operator=(PIXELS&& other) noexcept;
  ~PIXELS() { detach(); }

  void assign(CImage& image, bool = false, bool = false);
  // Wraps a buffer without copying; `owned` takes it over, to be released with free().
  void assign(i32 w, i32 h, i32 bytes_per_line, i32 bits, void* buffer, bool owned, i32 xdpi, i32 ydpi, bool = false);
  bool allocate(i32 w, i32 h, i32 bits, i32 xdpi, i32 ydpi);  // own, zeroed, rows padded to 32 bits
  void detach();                                              // drops the view and frees what it owns

  i32 x_size() const { return width_; }
  i32 y_size() const { return height_; }
  i16 x_resolution() const { return x_res_; }
  i16 y_resolution() const { return y_res_; }
  i32 bits_per_pixel() const { return bpp_; }
  i32 bytes_per_line() const { return stride_; }
  bool empty() const { return !data_ || width_ <= 0 || height_ <= 0; }
  // The byte that holds the pixel.
  u8* image_data(i32 x = 0, i32 y = 0) { return data_ + static_cast<std::ptrdiff_t>(y) * stride_ + x * bpp_ / 8; }
  const u8* image_data(i32 x = 0, i32 y = 0) const {
    return data_ + static_cast<std::ptrdiff_t>(y) * stride_ + x * bpp_ / 8;
  }

  // Copies the whole source to (x, y), clipped. 1 to 1 bit overwrites; 1 to 8 bit writes 255 for ink, 0 for paper.
  void paste_in(const PIXELS& src, i32 x, i32 y);
  void invert();                   // every bit; the spare bits of a row stay 0
  void rotate(int quarter_turns);  // clockwise
  u8 black_pixel_value() const { return bpp_ == 1 ? 1 : 0; }
  void set_zero_black(bool) {}  // there is one polarity

  CImage* get_cimage() const { return image_; }
  CPage* get_cpage() const { return image_ ? image_->GetParentPage() : nullptr; }
  int write_file(const char* path) const;
  void display(const char* /*title*/) const {}

 private:
  i32 width_ = 0, height_ = 0, stride_ = 0, bpp_ = 1;
  i16 x_res_ = 300, y_res_ = 300;
  u8* data_ = nullptr;
  bool owned_ = false;
  CImage* image_ = nullptr;
};

inline CPage* PIXELS_get_cpage(const PIXELS& p) { return p.get_cpage(); }

}  // namespace zenk
