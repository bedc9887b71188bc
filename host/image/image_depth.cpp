// Changing an image's depth, and its colours into a palette.
#include "host/image/image_depth.h"

#include <algorithm>
#include <array>
#include <cstring>
#ifdef __SSE2__
#include <immintrin.h>
#endif

#include "host/base/bit_rows.h"
#include "host/image/image_ops.h"
#include "host/image/leptonica_bridge.h"

namespace zenk {
namespace {

// Converts pixels between 1, 8 and 24 bits, and colour into palette indices. Reductions pass
// through plain grey: make_grey supplies it, and cut_grey compares it with a limit by way of
// write_ink, 64 pixels at a time where SSE2 is there. ImgTransform cuts and scales first, then
// chains these steps on one local image; ImgTransformPalette builds on it and adds the 256
// colours. Most conversions fill a local result and move it out last, so source and target may be
// the same image and a failure leaves the target alone.
constexpr u8 luminance(const u8* rgb) { return static_cast<u8>((77 * rgb[0] + 150 * rgb[1] + 29 * rgb[2]) >> 8); }

// Reads one byte a pixel, so the source must be 8 bits deep; without a palette the grey value goes
// into all three channels.
bool make_colour(const CImage& in, CImage& out) {
  CImage result;
  if (!result.Create(in.width, in.height, in.x_res, in.y_res, 24)) return false;
  const u8* palette = in.GetPaletteAddress();
  for (i32 y = 0; y < in.height; ++y) {
    const u8* from = in.row(y);
    u8* to = result.row(y);
    for (i32 x = 0; x < in.width; ++x, to += 3)
      for (int c = 0; c < 3; ++c) to[c] = palette ? palette[3 * from[x] + c] : from[x];
  }
  out = std::move(result);
  return true;
}

#ifdef __SSE2__
// Each byte the other way round: its leftmost pixel is the highest bit.
u64 turned_bytes(u64 word) {
  // Swaps nibbles, then bit pairs, then single bits within each byte: 0x01 becomes 0x10, 0x40,
  // 0x80. The order of the bytes stays.
  word = (word >> 4 & 0x0f0f0f0f0f0f0f0f) | (word & 0x0f0f0f0f0f0f0f0f) << 4;
  word = (word >> 2 & 0x3333333333333333) | (word & 0x3333333333333333) << 2;
  return (word >> 1 & 0x5555555555555555) | (word & 0x5555555555555555) << 1;
}

// Whole words of 64 pixels as they stand in memory, ink where the grey value is below its limit.
void write_words(const u8* grey, const u8* limits, i32 words, u8* to) {
  const auto load = [](const u8* from) { return _mm_loadu_si128(reinterpret_cast<const __m128i*>(from)); };
  for (; words > 0; --words, grey += 64, limits += 64, to += 8) {
    u64 paper = 0;
    for (i32 i = 0; i < 64; i += 16) {
      // SSE2 has no unsigned "less than" for bytes. The saturating difference is 0 exactly when
      // grey is at or above its limit: with limit 128, grey 127 leaves 1 (ink) and 128 leaves 0
      // (paper).
      const __m128i depth = _mm_subs_epu8(load(limits + i), load(grey + i));
      paper |= static_cast<u64>(_mm_movemask_epi8(_mm_cmpeq_epi8(depth, _mm_setzero_si128()))) << i;
    }
    // The mask has the leftmost pixel in its lowest bit, while an image row wants it in the
    // highest bit of the first byte.
    const u64 ink = turned_bytes(~paper);
    std::memcpy(to, &ink, 8);
  }
}

// Only this function is compiled for AVX-512BW, so it may be called only after the processor check
// in write_ink.
__attribute__((target("avx512bw"))) void write_words_512(const u8* grey, const u8* limits, i32 words, u8* to) {
  for (; words > 0; --words, grey += 64, limits += 64, to += 8) {
    const u64 ink = turned_bytes(_mm512_cmplt_epu8_mask(_mm512_loadu_si512(grey), _mm512_loadu_si512(limits)));
    std::memcpy(to, &ink, 8);
  }
}
#endif

using Palette = std::array<u8, 768>;

Palette grey_ramp() {
  Palette palette;
  for (std::size_t i = 0; i < palette.size(); ++i) palette[i] = static_cast<u8>(i / 3);
  return palette;
}

// The colours of a palette PIX; what is left over repeats the last one, by which callers know how many there are.
Palette colours_of(PIX* pix) {
  PIXCMAP* map = pixGetColormap(pix);
  // At least 1, so that count - 1 below is never negative, even for an empty map.
  const i32 count = std::clamp(pixcmapGetCount(map), 1, 256);
  Palette palette;
  for (i32 i = 0; i < 256; ++i) {
    l_int32 r = 0, g = 0, b = 0;
    pixcmapGetColor(map, std::min(i, count - 1), &r, &g, &b);
    palette[3 * i] = static_cast<u8>(r), palette[3 * i + 1] = static_cast<u8>(g),
                palette[3 * i + 2] = static_cast<u8>(b);
  }
  return palette;
}

// An image of few colours, as programs draw them, keeps each as it is. False for all others.
bool index_few_colours(const CImage& image, CImage& out, Palette& palette) {
  constexpr std::size_t PLACES = 1024, MOST = 250;  // some entries stay free
  // Colours take 24 bits, so no pixel can equal this mark.
  constexpr u32 EMPTY = 0xFFFFFFFF;
  std::vector<u32> colours(PLACES, EMPTY);
  std::vector<u8> indices(PLACES);
  std::size_t count = 0;
  if (!out.Create(image.width, image.height, image.x_res, image.y_res, 8)) return false;
  const std::size_t bytes = static_cast<std::size_t>(image.width) * 3;
  for (i32 y = 0; y < image.height; ++y) {
    const u8* from = image.row(y);
    u8* to = out.row(y);
    // Drawn pages repeat many rows; an equal row takes over the indices of the one above without
    // any lookup.
    if (y > 0 && std::memcmp(from, image.row(y - 1), bytes) == 0) {
      std::copy_n(out.row(y - 1), image.width, to);
      continue;
    }
    u32 last = EMPTY;
    u8 index = 0;
    for (i32 x = 0; x < image.width; ++x, from += 3) {
      const u32 colour = from[0] | u32{from[1]} << 8 | u32{from[2]} << 16;
      if (colour != last) {
        last = colour;
        // The top 10 bits of the product give a place from 0 to 1023, so the shift has to change
        // along with PLACES. At most 250 places fill up, hence probing always meets the colour or
        // an empty place.
        std::size_t place = (colour * 2654435761u) >> 22;
        while (colours[place] != EMPTY && colours[place] != colour) place = (place + 1) % PLACES;
        if (colours[place] == EMPTY) {
          // The 251st colour ends the attempt with indices and palette half filled; the caller
          // drops the indices and overwrites the palette.
          if (count == MOST) return false;
          colours[place] = colour, indices[place] = static_cast<u8>(count);
          std::copy_n(from, 3, &palette[3 * count++]);
        }
        index = indices[place];
      }
      to[x] = index;
    }
  }
  // Each entry copies the one before it: with 3 colours, entries 3 to 255 equal entry 2.
  for (std::size_t i = count; i > 0 && i < 256; ++i) std::copy_n(&palette[3 * (i - 1)], 3, &palette[3 * i]);
  return true;
}

}  // namespace

bool make_grey(const CImage& in, CImage& out) {
  if (in.empty()) return SetImgErrorCode(ERR_NO_IMAGE), false;
  const u8* palette = in.GetPaletteAddress();
  if (in.bpp == 1) return in.GetImageArea(out, nullptr, nullptr, 3);
  if (in.bpp == 8 && !palette) return &in == &out || in.GetImageArea(out, nullptr, nullptr, 0);
  CImage result;
  if (!result.Create(in.width, in.height, in.x_res, in.y_res, 8)) return false;
  std::array<u8, 256> grey_of{};
  // The weights add up to 256, so an entry with three equal channels v gives exactly v. Without a
  // palette the source is 24-bit here and the table goes unused.
  for (std::size_t i = 0; palette && i < 256; ++i) grey_of[i] = luminance(palette + 3 * i);
  for (i32 y = 0; y < in.height; ++y) {
    const u8* from = in.row(y);
    u8* to = result.row(y);
    if (in.bpp == 8)
      for (i32 x = 0; x < in.width; ++x) to[x] = grey_of[from[x]];
    else
      for (i32 x = 0; x < in.width; ++x, from += 3) to[x] = luminance(from);
  }
  out = std::move(result);
  return true;
}

// The answer points at one of the two arguments, so both must outlive its use.
const CImage* grey_pixels(const CImage& in, CImage& made) {
  const bool is_grey = !in.empty() && in.bpp == 8 && !in.GetPaletteAddress();
  return is_grey ? &in : make_grey(in, made) ? &made : nullptr;
}

void write_ink(const u8* grey, const u8* limits, i32 count, u8* to) {
  i32 x = 0;
#ifdef __SSE2__
  // Chosen once, at the first call; later calls reuse the pointer.
  static const auto quickest = __builtin_cpu_supports("avx512bw") ? write_words_512 : write_words;
  const i32 words = count / 64;
  quickest(grey, limits, words, to);
  x = 64 * words, to += 8 * words;
#endif
  // The rest, or the whole row without SSE2. For 70 pixels one word covers 64, and the last byte
  // holds 6 pixels in its upper bits with the 2 spare bits 0.
  for (; x < count; x += 8) {
    u32 byte = 0;
    for (i32 i = x; i < std::min(x + 8, count); ++i) byte |= static_cast<u32>(grey[i] < limits[i]) << (7 - i % 8);
    *to++ = static_cast<u8>(byte);
  }
}

bool cut_grey(const CImage& grey, int limit, CImage& out) {
  CImage result;
  if (!result.Create(grey.width, grey.height, grey.x_res, grey.y_res, 1)) return false;
  // One row of equal limits serves all rows. As the comparison is strict, limit 0 gives no ink,
  // and even 255 leaves pure white as paper.
  const std::vector<u8> limits(static_cast<std::size_t>(grey.width), static_cast<u8>(std::clamp(limit, 0, 255)));
  for (i32 y = 0; y < grey.height; ++y) write_ink(grey.row(y), limits.data(), grey.width, result.row(y));
  out = std::move(result);
  return true;
}

RECERR ImgTransform(const CImage& in, const tagRECT* area, const tagSIZE* size, int bpp, CImage& out, int stretch) {
  const tagRECT cut = area ? intersection(*area, in.bounds()) : in.bounds();
  // At unchanged size the stretch must be 0: the area mean would turn a 1-bit source into 8-bit
  // grey for nothing.
  const bool scales = size && *size != tagSIZE{cut.width(), cut.height()};
  CImage result;
  if (!in.GetImageArea(result, area, size, scales ? stretch : 0)) return GetImgErrorCode();
  if (result.bpp != bpp) {
    // True for palette images as well; they skip make_grey, which would lose the colours that
    // make_colour looks up. A 1-bit source does go through grey first.
    const bool is_grey = bpp == 24 && result.bpp == 8;
    if (!is_grey && !make_grey(result, result)) return GetImgErrorCode();
    if (bpp == 1 && !cut_grey(result, 128, result)) return GetImgErrorCode();
    if (bpp == 24 && !make_colour(result, result)) return GetImgErrorCode();
  }
  out = std::move(result);
  return ERR_OK;
}

RECERR ImgConvert1to8LUT(const CImage& in, const u8 lut[2], CImage& out) {
  if (in.empty() || in.bpp != 1) return SetImgErrorCode(ERR_NO_IMAGE);
  CImage result;
  if (!result.Create(in.width, in.height, in.x_res, in.y_res, 8)) return GetImgErrorCode();
  for (i32 y = 0; y < in.height; ++y) {
    const u8* from = in.row(y);
    u8* to = result.row(y);
    // Pixel 10 is in byte 1, shifted right by 5.
    for (i32 x = 0; x < in.width; ++x) to[x] = lut[from[x / 8] >> (7 - x % 8) & 1];
  }
  out = std::move(result);
  return ERR_OK;
}

RECERR ImgTransformPalette(const CImage& in, const tagRECT* area, const tagSIZE* size, CImage& out) {
  CImage result;
  Palette palette = grey_ramp();
  if (in.GetPaletteAddress()) std::copy_n(in.GetPaletteAddress(), palette.size(), palette.begin());
  // An 8-bit source stays at 8 bits, so its indices still fit the palette copied above.
  if (const RECERR error = ImgTransform(in, area, size, in.bpp == 24 ? 24 : 8, result)) return error;
  if (CImage indices; result.bpp == 24 && index_few_colours(result, indices, palette)) {
    result = std::move(indices);
  } else if (result.bpp == 24) {
    constexpr l_int32 NO_DITHER = 0, DEPTH = 8, COLOURS = 256, SIGNIFICANT_BITS = 5, SUBSAMPLE = 1, MIX_GREY = 0;
    const PixPtr colour = to_pix(result);
    const PixPtr indexed(colour ? pixMedianCutQuantGeneral(colour.get(), NO_DITHER, DEPTH, COLOURS, SIGNIFICANT_BITS,
                                                           SUBSAMPLE, MIX_GREY)
                                : nullptr);
    if (!indexed) return SetImgErrorCode(ERR_NO_MEMORY);
    // The colours must be read before the map is destroyed.
    palette = colours_of(indexed.get());
    pixDestroyColormap(indexed.get());  // what remains are the indices
    if (!from_pix(indexed.get(), result)) return GetImgErrorCode();
  }
  result.SetPalette(palette.data());
  out = std::move(result);
  return ERR_OK;
}

}  // namespace zenk
