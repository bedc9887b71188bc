#include "host/image/image_in_memory.h"

#include <algorithm>

#include "host/image/leptonica_bridge.h"

namespace zenk {

RECERR read_image_in_memory(std::span<const u8> file, CImage& out) {
  // No codec for grey or colour packs tighter; a header that claims more lies.
  constexpr i64 MOST_PIXELS = 400'000'000, MOST_EXPANSION = 4096;
  l_int32 format = 0, width = 0, height = 0, bits = 0, samples = 0, has_map = 0;
  if (file.empty() ||
      pixReadHeaderMem(file.data(), file.size(), &format, &width, &height, &bits, &samples, &has_map) != 0)
    return ERR_FILE;
  // Before the codec asks for memory on the word of a header.
  if (width <= 0 || height <= 0 || width > MAX_IMAGE_SIDE || height > MAX_IMAGE_SIDE ||
      i64{width} * height > MOST_PIXELS)
    return ERR_IMAGE_SIZE;
  const i64 bytes = i64{width} * height * std::max(bits, 1) * std::max(samples, 1) / 8;
  if (bits * samples > 1 && bytes / MOST_EXPANSION > static_cast<i64>(file.size())) return ERR_FILE;
  const PixPtr pix(pixReadMem(file.data(), file.size()));
  if (!pix) return ERR_FILE;
  return from_pix(pix.get(), out) ? ERR_OK : ERR_NO_MEMORY;
}

}  // namespace zenk
