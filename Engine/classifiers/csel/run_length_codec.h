// Packs small bitmaps into the lengths of their runs, four bits at a time.
//
// A bitmap is read as one string of bits, row after row, the highest bit of a byte first. Runs of paper and ink take
// turns, paper first. Short runs take one half byte, the longest four; the last run is left out, as it reaches to the
// end anyway.
#pragma once

#include <optional>
#include <span>
#include <vector>

#include "host/base/types.h"

namespace zenk {

// `bits` holds at least `pixels` bits.
std::vector<u8> rle_pack(std::span<const u8> bits, std::size_t pixels);

// Sets the ink in `bits`, which are clear. The number of bytes read; nothing when the stream breaks off, with the ink
// of its whole runs in place. Whatever a stream says, nothing is painted behind `pixels`.
std::optional<std::size_t> rle_unpack(std::span<u8> bits, std::span<const u8> stream, std::size_t pixels);

// The same for a bitmap of 32 rows in upright strips of 4 bytes: all rows of the first strip, then those of the next
// one. `stride` is the length of a row in bytes, whole strips; the stream is that of the same bitmap without strips.
inline constexpr std::size_t STRIP_ROWS = 32, STRIP_BYTES = 4;
std::vector<u8> rle_pack_strips(std::span<const u8> strips, std::size_t stride);
std::optional<std::size_t> rle_unpack_strips(std::span<u8> strips, std::span<const u8> stream, std::size_t stride);

// Reads a stream run by run.
class RUN_READER {
 public:
  explicit RUN_READER(std::span<const u8> stream) : stream_(stream) {}

  struct RUN {
    std::size_t length = 0;  // TO_THE_END for the last one
    bool is_ink = false;
  };
  static constexpr std::size_t TO_THE_END = ~std::size_t{0};
  std::optional<RUN> next();  // nothing when the stream breaks off
  std::size_t bytes_read() const { return (at_ + 1) / 2; }

 private:
  std::optional<u32> take(std::size_t nibbles);

  std::span<const u8> stream_;
  std::size_t at_ = 0;  // in half bytes
  bool is_ink_ = false;
};

}  // namespace zenk
