#include "host/scan/grey_closing.h"

#include <algorithm>
#include <vector>

#include "host/base/wide_code.h"

namespace zenk {
namespace {

struct BRIGHTEST {
  static u8 of(u8 a, u8 b) { return std::max(a, b); }
};
struct DARKEST {
  static u8 of(u8 a, u8 b) { return std::min(a, b); }
};

// `from` lies ahead in the same samples: none is read that was written before.
template <class PICK>
[[gnu::always_inline]] inline void pick_each(u8* to, const u8* from, i32 count) {
#ifndef __clang__  // which finds out by itself
#pragma GCC ivdep
#endif
  for (i32 i = 0; i < count; ++i) to[i] = PICK::of(to[i], from[i]);
}

// Puts into each sample the pick of the `window` samples from it on, `step` bytes apart: of windows of twice the size
// with each round, and at last of two that overlap.
template <class PICK>
[[gnu::always_inline]] inline void pick_ahead(std::vector<u8>& samples, i32 window, i32 step) {
  const i32 bytes = static_cast<i32>(samples.size());
  i32 size = 1;
  for (; 2 * size <= window; size *= 2)
    pick_each<PICK>(samples.data(), samples.data() + size * step, bytes - size * step);
  if (const i32 rest = (window - size) * step; rest > 0)
    pick_each<PICK>(samples.data(), samples.data() + rest, bytes - rest);
}

// An image with a margin of half a window on each side, so that every window lies in it.
struct FRAMED {
  i32 window_width, window_height, width, height;
  std::vector<u8> samples;

  FRAMED(const CImage& image, i32 across, i32 down, u8 outside)
      : window_width(across), window_height(down), width(image.width + across - 1), height(image.height + down - 1) {
    samples.assign(static_cast<std::size_t>(width) * static_cast<std::size_t>(height), outside);
    for (i32 y = 0; y < image.height; ++y)
      std::copy_n(image.row(y), image.width, samples.data() + std::ptrdiff_t{y + down / 2} * width + across / 2);
  }
  // A window's pick stands at its first sample.
  void copy_to(CImage& image) const {
    for (i32 y = 0; y < image.height; ++y)
      std::copy_n(samples.data() + std::ptrdiff_t{y} * width, image.width, image.row(y));
  }
};

ZENK_WIDE void pick_brightest(FRAMED& framed) {
  pick_ahead<BRIGHTEST>(framed.samples, framed.window_width, 1);
  pick_ahead<BRIGHTEST>(framed.samples, framed.window_height, framed.width);
}
ZENK_WIDE void pick_darkest(FRAMED& framed) {
  pick_ahead<DARKEST>(framed.samples, framed.window_width, 1);
  pick_ahead<DARKEST>(framed.samples, framed.window_height, framed.width);
}

}  // namespace

void close_grey(CImage& image, i32 width, i32 height) {
  FRAMED bright(image, width, height, 0);
  pick_brightest(bright);
  bright.copy_to(image);
  FRAMED dark(image, width, height, 255);
  pick_darkest(dark);
  dark.copy_to(image);
}

}  // namespace zenk
