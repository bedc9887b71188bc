#include "host/loading/colour_image.h"

#include <algorithm>
#include <atomic>
#include <cmath>
#include <vector>

#include "host/base/threads.h"
#include "host/base/wide_code.h"

namespace zenk {
namespace {

constexpr i32 ONE = 1 << 16;  // a pixel of the scan

// Mixes two pixels; `share` of 256 comes from the second one. Two components of a pixel are mixed at once.
[[gnu::always_inline]] inline u32 mixed(u32 a, u32 b, u32 share) {
  constexpr u32 EVERY_SECOND = 0x00ff00ff;
  const auto mix = [share](u32 from, u32 to) {
    return ((from & EVERY_SECOND) * (256 - share) + (to & EVERY_SECOND) * share + 0x00800080) >> 8 & EVERY_SECOND;
  };
  return mix(a >> 8, b >> 8) << 8 | mix(a, b);
}

struct Scan {
  const u32* pixels;
  i32 stride, last_x, last_y;

  explicit Scan(PIX* pix)
      : pixels(pixGetData(pix)), stride(pixGetWpl(pix)), last_x(pixGetWidth(pix) - 1), last_y(pixGetHeight(pix) - 1) {}
};

// A line across the scan, in 65536ths of a pixel. Beyond the edges their colours go on.
struct Line {
  i32 x, y, dx, dy;
};

[[gnu::always_inline]] inline void put_pixel(u32 pixel, u8* to) {
  to[0] = static_cast<u8>(pixel >> L_RED_SHIFT);
  to[1] = static_cast<u8>(pixel >> L_GREEN_SHIFT);
  to[2] = static_cast<u8>(pixel >> L_BLUE_SHIFT);
}

ZENK_WIDE void read_any(const Scan& scan, const Line& line, i32 count, u8* __restrict to) {
  const u32* const pixels = scan.pixels;
  const i32 stride = scan.stride, last_x = scan.last_x, last_y = scan.last_y;
  for (i32 i = 0; i < count; ++i) {
    const i32 x = line.x + i * line.dx, y = line.y + i * line.dy, column = x >> 16, row = y >> 16;
    const i32 left = std::clamp(column, 0, last_x), right = std::clamp(column + 1, 0, last_x);
    const i32 upper = std::clamp(row, 0, last_y) * stride, lower = std::clamp(row + 1, 0, last_y) * stride;
    const u32 across = static_cast<u32>(x & (ONE - 1)) >> 8, down = static_cast<u32>(y & (ONE - 1)) >> 8;
    put_pixel(mixed(mixed(pixels[upper + left], pixels[upper + right], across),
                    mixed(pixels[lower + left], pixels[lower + right], across), down),
              to + 3 * i);
  }
}

// Pixels that lie side by side in the scan, too. `x` and `y` tell where between them the first one lies.
ZENK_WIDE void read_neighbours(const u32* upper, const u32* lower, const Line& line, i32 count, u8* __restrict to) {
  const i32 x = line.x, y = line.y, dx = line.dx, dy = line.dy;
  for (i32 i = 0; i < count; ++i) {
    const u32 across = static_cast<u32>(x + i * dx) >> 8, down = static_cast<u32>(y + i * dy) >> 8;
    put_pixel(mixed(mixed(upper[i], upper[i + 1], across), mixed(lower[i], lower[i + 1], across), down), to + 3 * i);
  }
}

// How many steps stay within the pixel.
i32 steps_within(i32 place, i32 step) {
  if (step == 0) return MAX_IMAGE_SIDE;
  return (step > 0 ? (ONE - 1 - place) / step : place / -step) + 1;
}

// Scans lean little, and few are scaled: their pixels come in long stretches.
void read_line(const Scan& scan, Line line, i32 count, u8* to) {
  constexpr i32 LITTLE = ONE / 16;
  const i32 drift = line.dx - ONE;
  if (std::abs(drift) > LITTLE || std::abs(line.dy) > LITTLE) return read_any(scan, line, count, to);
  while (count > 0) {
    const i32 column = line.x >> 16, row = line.y >> 16, x = line.x & (ONE - 1), y = line.y & (ONE - 1);
    const i32 length = std::min({count, steps_within(x, drift), steps_within(y, line.dy)});
    if (column >= 0 && row >= 0 && column + length <= scan.last_x && row < scan.last_y) {
      const u32* const upper = scan.pixels + static_cast<std::ptrdiff_t>(row) * scan.stride + column;
      read_neighbours(upper, upper + scan.stride, {x, y, drift, line.dy}, length, to);
    } else {
      read_any(scan, line, length, to);
    }
    line.x += length * line.dx, line.y += length * line.dy, to += 3 * length, count -= length;
  }
}

// Hands out the rows of the page to all workers.
class Rows {
 public:
  Rows(const CPage& page, PIX* scan, f64 x_scale, f64 y_scale, CImage& out)
      : page_(page), scan_(scan), x_scale_(x_scale), y_scale_(y_scale), out_(out) {}

  RECERR make() {
    std::array<void*, 8> workers;
    workers.fill(this);
    return ImgStartMultiThreadFunction(&work, std::span(workers).first(ImgEnterMultiThread()));
  }

 private:
  struct Place {
    i32 x, y;
  };

  static RECERR work(void* rows) {
    auto& self = *static_cast<Rows*>(rows);
    for (i32 y; (y = self.next_++) < self.out_.height;) self.make_row(y);
    return ERR_OK;
  }

  void make_row(i32 y) const {
    constexpr i32 BENT = 32, STRAIGHT = 512;  // pixels of a row that lie on a straight line of the scan
    const i32 stretch = page_.bend ? BENT : STRAIGHT;
    Place from = in_scan(0, y);
    for (i32 x = 0; x < out_.width; x += stretch) {
      const Place end = in_scan(x + stretch, y);
      const Line line{from.x, from.y, (end.x - from.x) / stretch, (end.y - from.y) / stretch};
      read_line(scan_, line, std::min(stretch, out_.width - x), out_.row(y) + 3 * x);
      from = end;
    }
  }

  // From the middle of a pixel to the middle of one.
  Place in_scan(i32 column, i32 row) const {
    f64 x = column + 0.5, y = row + 0.5;
    page_.TransPre2Or(x, y);
    constexpr f64 FAR = 32000;
    return {static_cast<i32>(std::clamp(x * x_scale_ - 0.5, -FAR, FAR) * ONE),
            static_cast<i32>(std::clamp(y * y_scale_ - 0.5, -FAR, FAR) * ONE)};
  }

  const CPage& page_;
  const Scan scan_;
  const f64 x_scale_, y_scale_;
  CImage& out_;
  std::atomic<i32> next_ = 0;
};

}  // namespace

bool make_colour_image(PixPtr scan, const CPage& page, CImage& out) {
  constexpr f64 REDUCED = 0.9;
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
  return Rows(page, scan.get(), x_scale, y_scale, out).make() == ERR_OK;
}

}  // namespace zenk
