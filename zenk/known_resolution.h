// Gives images from outside a resolution that can be true.
//
// Hosts pass on what a file said: nothing, 1, or 65535. The engine divides by resolutions, and takes the size of a
// letter from them.
#pragma once

#include <vector>

#include "host/image/image.h"
#include "host/page/page.h"

namespace zenk {

// Holds for the length of a call; then the images have what they had.
class KnownResolution {
 public:
  explicit KnownResolution(CImage& image) { correct(nullptr, 0, &image); }
  explicit KnownResolution(CPage& page) {
    for (int index = 0; index < PAGE_IMAGES; ++index) correct(&page, index, page.GetImage(index));
  }
  ~KnownResolution() {
    for (const KEPT& kept : kept_) {
      const bool is_there = !kept.page || kept.page->GetImage(kept.index) == kept.image;
      if (is_there) kept.image->x_res = kept.x_res, kept.image->y_res = kept.y_res;
    }
  }
  KnownResolution(const KnownResolution&) = delete;
  KnownResolution& operator=(const KnownResolution&) = delete;

 private:
  struct KEPT {
    const CPage* page;  // the image's owner, which may have dropped it meanwhile; null: the caller
    int index;
    CImage* image;
    i32 x_res, y_res;
  };

  static bool can_be_true(i32 resolution) {
    constexpr i32 LEAST = 50, MOST = 2400;
    return resolution >= LEAST && resolution <= MOST;
  }
  void correct(const CPage* page, int index, CImage* image) {
    constexpr i32 USUAL = 300;
    if (!image || (can_be_true(image->x_res) && can_be_true(image->y_res))) return;
    kept_.push_back({page, index, image, image->x_res, image->y_res});
    if (!can_be_true(image->x_res)) image->x_res = can_be_true(image->y_res) ? image->y_res : USUAL;
    if (!can_be_true(image->y_res)) image->y_res = image->x_res;
  }

  std::vector<KEPT> kept_;
};

}  // namespace zenk
