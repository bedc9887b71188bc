#include "Engine/chop/upright_ink.h"

namespace zenk {

UPRIGHT_INK::UPRIGHT_INK(std::span<POLY_STEP* const> rims, I2COORD slant)
    : UPRIGHT_INK(rims, rims.front()->box, slant) {}

UPRIGHT_INK::UPRIGHT_INK(std::span<POLY_STEP* const> rims, const I2BOX& box, I2COORD slant) {
  height = box.height();
  rise_ = slant.x > 0 ? std::max<i32>(1, -slant.y / slant.x) : 0;
  top_ = box.y0;
  left_ = box.x0 - (rise_ ? (height - 1) / rise_ : 0);
  width = box.x1 - left_;
  // One more row than there is: no processor foresees which steps are level, so these are marked, too, with nothing.
  ink_.assign(static_cast<std::size_t>(width + 2) * static_cast<std::size_t>(height + 1), 0);
  for (const POLY_STEP* rim : rims)
    for_each_step(*rim, [this](i32 x, i32 y, int code) {
      const i32 row = y - (code == 1) - top_;
      ink_[place(x - left_ - lean(row), row)] ^= code & 1;
    });
  for (i32 y = 0; y < height; ++y) {
    u8* row = &ink_[place(0, y)];
    u8 ink = 0;
    for (i32 u = 0; u <= width; ++u) row[u] = ink ^= row[u];
  }
}

}  // namespace zenk
