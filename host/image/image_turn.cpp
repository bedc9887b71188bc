// Turning images by quarter turns.
//
// 1-bit images turn in blocks of 8 x 8 pixels: eight bytes, one from each of eight rows, are transposed in one word.
#include <algorithm>
#include <array>
#include <new>

#include "host/base/bit_rows.h"
#include "host/image/image.h"

namespace zenk {
namespace {

enum RotationCode { UPRIGHT = 1, TURN_RIGHT = 2, HALF_TURN = 3, TURN_LEFT = 4 };

// Eight rows of eight pixels, the first row in the highest byte, change places with their columns.
constexpr u64 transpose(u64 block) {
  u64 t = (block ^ (block >> 7)) & 0x00aa00aa00aa00aa;
  block ^= t ^ (t << 7);
  t = (block ^ (block >> 14)) & 0x0000cccc0000cccc;
  block ^= t ^ (t << 14);
  t = (block ^ (block >> 28)) & 0x00000000f0f0f0f0;
  return block ^ t ^ (t << 28);
}

void turn_bits(const CImage& source, bool right, CImage& out) {
  for (i32 byte = 0; byte < (source.width + 7) / 8; ++byte) {
    for (i32 x = 0; x < out.width; x += 8) {
      // Target pixels x to x + 7 come from eight source rows, walked upwards for a turn to the right.
      u64 block = 0;
      for (i32 i = 0; i < 8; ++i) {
        const i32 y = right ? source.height - 1 - x - i : x + i;
        block = block << 8 | (y >= 0 && y < source.height ? source.row(y)[byte] : 0);
      }
      if (!block) continue;  // the target is paper already
      block = transpose(block);
      for (i32 i = 0; i < std::min(8, source.width - 8 * byte); ++i) {
        const i32 y = right ? 8 * byte + i : source.width - 1 - 8 * byte - i;
        out.row(y)[x / 8] = static_cast<u8>(block >> (56 - 8 * i));
      }
    }
  }
}

constexpr u64 reverse_bits(u64 word) {
  word = (word >> 1 & 0x5555555555555555) | (word & 0x5555555555555555) << 1;
  word = (word >> 2 & 0x3333333333333333) | (word & 0x3333333333333333) << 2;
  word = (word >> 4 & 0x0f0f0f0f0f0f0f0f) | (word & 0x0f0f0f0f0f0f0f0f) << 4;
  return __builtin_bswap64(word);
}

void half_turn_bits(const CImage& source, CImage& out) {
  const i32 words = words_for(source.width);
  u64 row[MAX_ROW_WORDS];
  std::array<u8, MAX_ROW_WORDS * 8> reversed;
  for (i32 y = 0; y < source.height; ++y) {
    read_bits(source.row(y), 0, source.width, row);
    for (i32 i = 0; i < words; ++i) store_word(&reversed[8 * i], reverse_bits(row[words - 1 - i]));
    read_bits(reversed.data(), words * 64 - source.width, source.width, row);  // the spare bits came to the front
    write_bits(out.row(source.height - 1 - y), 0, source.width, row);
  }
}

// Target pixel (x, y) comes from the source at `origin` + x * `step_x` + y * `step_y`, in bytes. Goes by tiles, since
// one of the images is walked across its rows.
template <int BYTES>
void turn_bytes(const u8* origin, std::ptrdiff_t step_x, std::ptrdiff_t step_y, CImage& out) {
  constexpr i32 TILE = 32;
  for (i32 top = 0; top < out.height; top += TILE)
    for (i32 left = 0; left < out.width; left += TILE)
      for (i32 y = top; y < std::min(top + TILE, out.height); ++y) {
        u8* to = out.row(y) + left * BYTES;
        const u8* from = origin + left * step_x + y * step_y;
        for (i32 x = left; x < std::min(left + TILE, out.width); ++x, from += step_x, to += BYTES)
          std::memcpy(to, from, BYTES);
      }
}

}  // namespace

bool CImage::RotateImageArea(CImage& out, const tagRECT* area, int rotation) const {
  if (rotation <= UPRIGHT || rotation > TURN_LEFT) return GetImageArea(out, area, nullptr, 0);
  CImage cut;
  if (area && !GetImageArea(cut, area, nullptr, 0)) return false;
  const CImage& source = area ? cut : *this;
  if (source.empty()) return SetImgErrorCode(ERR_NO_IMAGE), false;
  const bool half = rotation == HALF_TURN;
  CImage result;
  if (half ? !result.Create(source.width, source.height, x_res, y_res, bpp)
           : !result.Create(source.height, source.width, y_res, x_res, bpp))
    return false;
  if (bpp == 1) {
    half ? half_turn_bits(source, result) : turn_bits(source, rotation == TURN_RIGHT, result);
  } else {
    const std::ptrdiff_t pixel = bpp / 8, row = source.stride;
    const std::ptrdiff_t last_x = (source.width - 1) * pixel, last_y = (source.height - 1) * row;
    const auto turn = bpp == 8 ? turn_bytes<1> : turn_bytes<3>;
    if (half) turn(source.data + last_x + last_y, -pixel, -row, result);
    if (rotation == TURN_RIGHT) turn(source.data + last_y, -row, pixel, result);
    if (rotation == TURN_LEFT) turn(source.data + last_x, row, -pixel, result);
  }
  result.SetPalette(GetPaletteAddress());
  out = std::move(result);
  return true;
}

}  // namespace zenk
