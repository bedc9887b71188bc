#include "host/loading/colour_image.h"

#include <algorithm>
#include <cmath>

namespace zenk {
namespace {

constexpr i32 ONE = 1 << 16;  // a pixel of the scan

// Mixes two pixels; `share` of 256 comes from the second one. Two components of a pixel are mixed at once.
u32 mixed(u32 a, u32 b, u32 share) {
  constexpr u32 EVERY_SECOND = 0x00ff00ff;
  const auto mix = [share](u32 from, u32 to) {
    return ((from & EVERY_SECOND) * (256 - share) + (to & EVERY_SECOND) * share + 0x00800080) >> 8 & EVERY_SECOND;
  };
  return mix(a >> 8, b >> 8) << 8 | mix(a, b);
}

// The scan at any point, given in 65536ths of a pixel.
class Scan {
 public:
  explicit Scan(PIX* pix)
      : data_(pixGetData(pix)),
        stride_(pixGetWpl(pix)),
        last_x_(pixGetWidth(pix) - 1),
        last_y_(pixGetHeight(pix) - 1) {}

  void read(i32 x, i32 y, u8* to) const {
    const i32 column = x >> 16, row = y >> 16;
    const i32 x0 = std::clamp(column, 0, last_x_), x1 = std::clamp(column + 1, 0, last_x_);
    const l_uint32* upper = data_ + std::clamp(row, 0, last_y_) * stride_;
    const l_uint32* lower = data_ + std::clamp(row + 1, 0, last_y_) * stride_;
    const u32 right = static_cast<u32>(x & (ONE - 1)) >> 8, down = static_cast<u32>(y & (ONE - 1)) >> 8;
    const u32 pixel = mixed(mixed(upper[x0], upper[x1], right), mixed(lower[x0], lower[x1], right), down);
    to[0] = static_cast<u8>(pixel >> L_RED_SHIFT);
    to[1] = static_cast<u8>(pixel >> L_GREEN_SHIFT);
    to[2] = static_cast<u8>(pixel >> L_BLUE_SHIFT);
  }

 private:
  const l_uint32* const data_;
  const std::ptrdiff_t stride_;
  const i32 last_x_, last_y_;
};

}  // namespace

bool make_colour_image(PixPtr scan, const CPage& page, CImage& out) {
  constexpr f64 REDUCED = 0.9;
  constexpr i32 STRETCH = 32;  // pixels of a row that lie on a straight line of the scan
  constexpr std::array<f64, 9> AS_IT_WAS{1, 0, 0, 0, 1, 0, 0, 0, 1};
  const CImage* model = page.GetImage(IMAGE_OCR);
  if (!scan || !model) return false;
  if (page.transform == AS_IT_WAS && !page.bend) {
    if (!from_pix(scan.get(), out)) return false;
    out.x_res = model->x_res, out.y_res = model->y_res;
    return true;
  }
  if (!out.Create(model->width, model->height, model->x_res, model->y_res, 24)) return false;
  const std::array<f64, 9>& t = page.transform;
  f64 x_scale = std::hypot(t[0], t[1]), y_scale = std::hypot(t[3], t[4]);
  if (std::min(x_scale, y_scale) < REDUCED) {
    // Each pixel of the page stands for several of the scan.
    const i32 w = pixGetWidth(scan.get()), h = pixGetHeight(scan.get());
    scan.reset(pixScaleAreaMap(scan.get(), static_cast<f32>(std::min(x_scale, 1.0)),
                               static_cast<f32>(std::min(y_scale, 1.0))));
    if (!scan) return false;
    x_scale = static_cast<f64>(pixGetWidth(scan.get())) / w, y_scale = static_cast<f64>(pixGetHeight(scan.get())) / h;
  } else {
    x_scale = y_scale = 1;
  }
  struct Place {
    i32 x, y;
  };
  // From the middle of a pixel to the middle of one.
  const auto in_scan = [&](i32 column, i32 row) {
    f64 x = column + 0.5, y = row + 0.5;
    page.TransPre2Or(x, y);
    constexpr f64 FAR = 32000;
    return Place{static_cast<i32>(std::clamp(x * x_scale - 0.5, -FAR, FAR) * ONE),
                 static_cast<i32>(std::clamp(y * y_scale - 0.5, -FAR, FAR) * ONE)};
  };
  const Scan pixels(scan.get());
  for (i32 y = 0; y < out.height; ++y) {
    u8* to = out.row(y);
    Place from = in_scan(0, y);
    for (i32 x = 0; x < out.width; x += STRETCH) {
      const Place end = in_scan(x + STRETCH, y);
      const i32 dx = (end.x - from.x) / STRETCH, dy = (end.y - from.y) / STRETCH;
      for (i32 i = 0; i < std::min(STRETCH, out.width - x); ++i, to += 3)
        pixels.read(from.x + i * dx, from.y + i * dy, to);
      from = end;
    }
  }
  return true;
}

}  // namespace zenk
