// The signs of lists by their shape: no classifier knows them, so each comes as whatever letters it resembles.
#pragma once

#include <array>
#include <optional>

#include "host/base/geometry.h"
#include "host/base/types.h"

namespace zenk {

class CImage;

namespace list_signs {
inline constexpr u16 BULLET = 0x2022, SMALL_SQUARE = 0x25AA, SQUARE = 0x25A0, DIAMOND = 0x2666, TRIANGLE = 0x25BA,
                     DISC = 0x25CF, CIRCLE = 0x25CB, BOX = 0x2751, LOZENGE = 0x25CA, ARROWHEAD = 0x27A2,
                     CHECK_MARK = 0x2713;
}  // namespace list_signs

// A piece of the page, scaled to a square of cells: the ink of each, from 0 to 1.
class SIGN_PICTURE {
 public:
  static constexpr i32 SIDE = 12;

  // Nothing for an area outside of the page.
  static std::optional<SIGN_PICTURE> take(const CImage& page, const I2BOX& area);

  f32 at(i32 x, i32 y) const { return cells_[static_cast<u32>(y * SIDE + x)]; }
  // The share of the ink that only one of them has.
  f32 difference(const SIGN_PICTURE& other) const;

 private:
  std::array<f32, SIDE * SIDE> cells_{};
};

// What a picture shows.
struct SIGN_SHAPE {
  u16 code = 0;              // 0: no sign that is known
  bool like_letter = false;  // a ring, which may be an "o"
};
// `size` is that of its box, `line_height` that of the capitals beside it.
SIGN_SHAPE shape_of_sign(const SIGN_PICTURE& picture, tagSIZE size, i32 line_height);

}  // namespace zenk
