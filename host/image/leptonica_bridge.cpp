/*
 * Copies pixels between CImage and Leptonica's PIX in both directions, and writes images as PNG or
 * TIFF files. On the way out, to_pix clips the wanted area and packs its rows into 32-bit words,
 * and Save encodes the result. On the way in, from_pix lets plain_pixels reduce the PIX to 1, 8 or
 * 32 bits without map or transparency, and then unpacks its rows. Leptonica's messages are
 * switched off by a constant whose initialiser does so at start-up.
 */
#include "host/image/leptonica_bridge.h"

#include <cstdlib>
#include <cstring>

#include "host/base/bit_rows.h"
#include "host/base/strings.h"
#include "host/base/wide_code.h"

namespace zenk {
namespace {

// Bad files are ordinary input: their errors go to the caller, not to the terminal.
[[maybe_unused]] const l_int32 silenced = [] {
  leptSetStderrHandler([](const char*) {});  // some readers write without asking for the severity
  return setMsgSeverity(L_SEVERITY_NONE);
}();

// Each four bytes the other way round.
ZENK_WIDE void turn_words(const u8* __restrict from, i32 words, u8* __restrict to) {
  for (i32 i = 0; i < words; ++i) {
    // Goes through memcpy because a row cut at some column can start at an address unfit for a
    // u32. On a little-endian host the bytes 1, 2, 3, 4 become the word 0x01020304.
    u32 word;
    std::memcpy(&word, from + 4 * i, 4);
    word = __builtin_bswap32(word);
    std::memcpy(to + 4 * i, &word, 4);
  }
}

// Leptonica keeps the leftmost pixel in the highest bits of 32-bit words in host order; our rows are bytes.
void bytes_to_words(const u8* from, i32 bytes, l_uint32* to) {
  const i32 words = bytes / 4;
  turn_words(from, words, reinterpret_cast<u8*>(to));
  // Up to three bytes are left and go singly, as a whole word could reach beyond the row: of 10
  // bytes, numbers 8 and 9 come here.
  for (i32 i = 4 * words; i < bytes; ++i) SET_DATA_BYTE(to, i, from[i]);
}

void words_to_bytes(const l_uint32* from, i32 bytes, u8* to) {
  const i32 words = bytes / 4;
  turn_words(reinterpret_cast<const u8*>(from), words, to);
  for (i32 i = 4 * words; i < bytes; ++i) to[i] = static_cast<u8>(GET_DATA_BYTE(from, i));
}

bool add_colour_map(PIX* pix, const u8* palette) {
  PIXCMAP* map = pixcmapCreate(8);
  if (!map) return false;
  for (i32 i = 0; i < 256; ++i) pixcmapAddColor(map, palette[3 * i], palette[3 * i + 1], palette[3 * i + 2]);
  // From here on the PIX owns the map and frees it along with itself.
  return pixSetColormap(pix, map) == 0;
}

// The same picture as plain 1-bit, 8-bit grey or 32-bit colour pixels.
PixPtr plain_pixels(PIX* pix) {
  PIXCMAP* map = pixGetColormap(pix);
  if (map) {
    l_int32 is_black_and_white = 0;
    if (pixGetDepth(pix) == 1) pixcmapIsBlackAndWhite(map, &is_black_and_white);
    // One bit cannot keep two colours other than black and white, so such a picture becomes grey
    // or colour, whichever its map holds.
    return PixPtr(pixRemoveColormap(pix, is_black_and_white ? REMOVE_CMAP_TO_BINARY : REMOVE_CMAP_BASED_ON_SRC));
  }
  switch (pixGetDepth(pix)) {
    case 1:
    case 8:
      return PixPtr(pixClone(pix));
    case 2:
    case 4:
      return PixPtr(pixConvertTo8(pix, 0));
    case 16:
      return PixPtr(pixConvert16To8(pix, L_MS_BYTE));
    case 32: {
      // A clone shares its pixels with the source, and blending writes in place. With alpha it
      // takes a copy, or the caller's picture would change.
      PixPtr opaque(pixGetSpp(pix) == 4 ? pixCopy(nullptr, pix) : pixClone(pix));
      if (opaque) put_on_white(opaque.get());
      return opaque;
    }
    default:
      return nullptr;
  }
}

}  // namespace

PixPtr to_pix(const CImage& image, const tagRECT* area) {
  const tagRECT r = area ? intersection(*area, image.bounds()) : image.bounds();
  if (image.empty() || r.is_empty()) return nullptr;
  PixPtr pix(pixCreateNoInit(r.width(), r.height(), image.bpp == 24 ? 32 : image.bpp));
  if (!pix) return nullptr;
  pixSetResolution(pix.get(), image.x_res, image.y_res);
  l_uint32* to = pixGetData(pix.get());
  const i32 words_a_row = pixGetWpl(pix.get());
  for (i32 y = r.top; y < r.bottom; ++y, to += words_a_row) {
    const u8* from = image.row(y);
    if (image.bpp == 1) {
      u64 words[MAX_ROW_WORDS];
      read_bits(from, r.left, r.width(), words);
      // Each u64 holds two words of the PIX, the left one in its upper half: word 2 is the upper
      // half of words[1].
      for (i32 i = 0; i < words_a_row; ++i) to[i] = static_cast<u32>(words[i / 2] >> (i % 2 ? 0 : 32));
    } else if (image.bpp == 8) {
      // The pixels come uninitialised, and a width of 10 fills only two bytes of the third word.
      // Zeroed first, the other two are not left to chance.
      to[words_a_row - 1] = 0;
      bytes_to_words(from + r.left, r.width(), to);
    } else {
      from += 3 * r.left;
      for (i32 x = 0; x < r.width(); ++x, from += 3) composeRGBPixel(from[0], from[1], from[2], to + x);
    }
  }
  const u8* palette = image.GetPaletteAddress();
  return palette && image.bpp == 8 && !add_colour_map(pix.get(), palette) ? nullptr : std::move(pix);
}

bool from_pix(PIX* pix, CImage& out) {
  if (!pix) return SetImgErrorCode(ERR_NO_IMAGE), false;
  const PixPtr plain = plain_pixels(pix);
  if (!plain) return SetImgErrorCode(ERR_NO_MEMORY), false;
  const i32 depth = pixGetDepth(plain.get());
  CImage result;
  if (!result.Create(pixGetWidth(pix), pixGetHeight(pix), pixGetXRes(pix), pixGetYRes(pix), depth == 32 ? 24 : depth))
    return false;
  const l_uint32* from = pixGetData(plain.get());
  const i32 words_a_row = pixGetWpl(plain.get());
  for (i32 y = 0; y < result.height; ++y, from += words_a_row) {
    u8* to = result.row(y);
    if (depth == 32) {
      for (i32 x = 0; x < result.width; ++x, to += 3) {
        to[0] = static_cast<u8>(from[x] >> L_RED_SHIFT);
        to[1] = static_cast<u8>(from[x] >> L_GREEN_SHIFT);
        to[2] = static_cast<u8>(from[x] >> L_BLUE_SHIFT);
      }
      continue;
    }
    words_to_bytes(from, (result.width * depth + 7) / 8, to);
    // The spare bits of a PIX may hold anything.
    if (depth == 1 && result.width % 8) to[result.width / 8] &= static_cast<u8>(0xff00 >> result.width % 8);
  }
  // Until here `out` is untouched, so after a failure it still holds what it held before.
  out = std::move(result);
  return true;
}

void put_on_white(PIX* pix) {
  if (pixGetDepth(pix) != 32 || pixGetSpp(pix) != 4) return;
  l_uint32* const pixels = pixGetData(pix);
  const std::ptrdiff_t count = static_cast<std::ptrdiff_t>(pixGetWpl(pix)) * pixGetHeight(pix);
  for (l_uint32* pixel = pixels; pixel < pixels + count; ++pixel) {
    constexpr l_uint32 OPAQUE = 255;
    const l_uint32 alpha = *pixel >> L_ALPHA_SHIFT & 255;
    if (alpha == OPAQUE) continue;
    // The opaque share of the pixel; white gets the rest. With alpha 128 a value of 100 becomes
    // 177, with alpha 0 any value becomes 255.
    const f32 share = static_cast<f32>(alpha / 255.);
    const auto blended = [pixel, share](int shift) {
      return static_cast<l_uint32>((1. - share) * 255 + share * static_cast<f32>(*pixel >> shift & 255)) << shift;
    };
    *pixel = blended(L_RED_SHIFT) | blended(L_GREEN_SHIFT) | blended(L_BLUE_SHIFT) | OPAQUE << L_ALPHA_SHIFT;
  }
  // Alpha no longer counts, so a second call returns at once.
  pixSetSpp(pix, 3);
}

int CImage::Save(const char* path, int /*format*/, bool append) const {
  const PixPtr pix = to_pix(*this);
  if (!path || !pix) return -1;
  const bool png = std::string_view(path).ends_with(".png");
  const l_int32 compression = bpp == 1 ? IFF_TIFF_G4 : IFF_TIFF_ZIP;
  // A TIFF takes another page in place. A PNG holds a single picture, so `append` makes no
  // difference there and the file is replaced.
  if (append && !png) return pixWriteTiff(local_path(path).c_str(), pix.get(), compression, "a") ? -1 : 0;
  l_uint8* bytes = nullptr;
  std::size_t size = 0;
  const bool packed =
      (png ? pixWriteMemPng(&bytes, &size, pix.get(), 0) : pixWriteMemTiff(&bytes, &size, pix.get(), compression)) == 0;
  const bool written = packed && replace_file(local_path(path), bytes, size);
  std::free(bytes);
  return written ? 0 : -1;
}

}  // namespace zenk
