/*
 * Encodes an image as PNG through a Leptonica Pix and copies the library's buffer into a string.
 */
#include "host/image/png.h"

#include <cstdlib>

#include "host/image/leptonica_bridge.h"

namespace zenk {

std::string png_of(const CImage& image) {
  constexpr l_int32 EFFORT = 1;  // of 9
  const PixPtr pix = to_pix(image);
  if (!pix) return {};
  // Leptonica reads 10 to 19 here as zlib levels 0 to 9.
  pixSetSpecial(pix.get(), 10 + EFFORT);
  l_uint8* bytes = nullptr;
  std::size_t size = 0;
  if (pixWriteMemPng(&bytes, &size, pix.get(), 0) != 0) return {};
  const std::unique_ptr<l_uint8, decltype(&std::free)> owner(bytes, std::free);
  return std::string(reinterpret_cast<const char*>(bytes), size);
}

}  // namespace zenk
