/*
 * Packs bitmaps as runs that take turns between paper and ink, beginning with paper, in codes of 1
 * to 4 half bytes. NIBBLE_WRITER and RUN_READER are the two ends of this format and must change
 * together. The last run is not measured: an end code lets it reach to the end, whatever its
 * colour. Bitmaps in strips are brought into plain row order before packing and back after
 * unpacking.
 */
#include "Engine/classifiers/csel/run_length_codec.h"

#include <algorithm>
#include <bit>
#include <cassert>

namespace zenk {
namespace {

// The first half byte of a code, and the shortest run that it stands for.
constexpr u32 LONGER = 0, BYTE = 14, WORD = 15;
// Runs of 1 to 13 are their own code. A run of 20 becomes 0 7, one of 100 becomes e 47, and one of
// 300 becomes f 00f.
constexpr std::size_t LONGER_FROM = 14, BYTE_FROM = 29, WORD_FROM = 285;
// Behind WORD: a part of a run that goes on with the next code, and a run of no pixels.
constexpr u32 PART = 0xffe, NO_PIXELS = 0xfff;
// The length that 0xffe would otherwise stand for. Longer runs are split by it: 5000 becomes f ffe
// and then 621 as f 150.
constexpr std::size_t PART_LENGTH = WORD_FROM + PART;

class NIBBLE_WRITER {
 public:
  void put(u32 value, int nibbles) {
    while (nibbles-- > 0) {
      const u32 nibble = value >> 4 * nibbles & 0xf;
      if (is_half_)
        bytes_.back() |= static_cast<u8>(nibble);
      else
        bytes_.push_back(static_cast<u8>(nibble << 4));
      is_half_ = !is_half_;
    }
  }
  void put_run(std::size_t length) {
    // Exactly 4379 pixels leave 0 behind, which still needs the code for no pixels, since a part
    // does not end its run.
    for (; length >= PART_LENGTH; length -= PART_LENGTH) put(WORD << 12 | PART, 4);
    const u32 pixels = static_cast<u32>(length);
    if (length == 0)
      put(WORD << 12 | NO_PIXELS, 4);
    else if (length < LONGER_FROM)
      put(pixels, 1);
    else if (length < BYTE_FROM)
      put(LONGER << 4 | (pixels - LONGER_FROM + 1), 2);
    else if (length < WORD_FROM)
      put(BYTE << 8 | (pixels - BYTE_FROM), 3);
    else
      put(WORD << 12 | (pixels - WORD_FROM), 4);
  }
  std::vector<u8> finish() {
    // Two zero half bytes are the end code. Even if they begin in the middle of a byte, the last
    // byte is 0, because the unused half is 0, too. Read by itself, that byte is an empty row.
    put(0, 2);
    return std::move(bytes_);
  }

 private:
  std::vector<u8> bytes_;
  bool is_half_ = false;
};

// The first pixel in [from, to) of the colour, else `to`.
std::size_t find_pixel(std::span<const u8> bits, std::size_t from, std::size_t to, bool ink) {
  while (from < to) {
    const u8 byte = ink ? bits[from / 8] : static_cast<u8>(~bits[from / 8]);
    // Without the cast, the bits shifted out on the left would survive in the wider type.
    if (const u8 rest = static_cast<u8>(byte << from % 8))
      return std::min(to, from + static_cast<std::size_t>(std::countl_zero(rest)));
    from = (from / 8 + 1) * 8;
  }
  return to;
}

void set_ink(std::span<u8> bits, std::size_t from, std::size_t to) {
  while (from < to) {
    const std::size_t end = std::min(to, (from / 8 + 1) * 8);
    // From 3 to 6 the mask is 0x1f & 0xfc = 0x1c. Ink is only added, so the bitmap must be blank
    // before unpacking.
    bits[from / 8] |= static_cast<u8>(0xff >> from % 8 & 0xff << ((8 - end % 8) % 8));
    from = end;
  }
}

// Where a byte of the bitmap without strips lies in the one with them.
std::size_t place_in_strips(std::size_t at, std::size_t stride) {
  // Strips follow one another, and each holds its rows of STRIP_BYTES from top to bottom.
  const std::size_t row = at / stride, column = at % stride;
  return (column / STRIP_BYTES * STRIP_ROWS + row) * STRIP_BYTES + column % STRIP_BYTES;
}

}  // namespace

std::vector<u8> rle_pack(std::span<const u8> bits, std::size_t pixels) {
  assert(pixels <= 8 * bits.size());
  NIBBLE_WRITER stream;
  bool is_ink = false;
  for (std::size_t at = 0;; is_ink = !is_ink) {
    const std::size_t end = find_pixel(bits, at, pixels, !is_ink);
    if (end == pixels) return stream.finish();
    // A bitmap that begins with ink gets a paper run of no pixels first, which keeps the colours
    // in turn.
    stream.put_run(end - at);
    at = end;
  }
}

std::optional<std::size_t> rle_unpack(std::span<u8> bits, std::span<const u8> stream, std::size_t pixels) {
  assert(pixels <= 8 * bits.size());
  RUN_READER runs(stream);
  for (std::size_t at = 0;;) {
    const auto run = runs.next();
    if (!run) return std::nullopt;
    // Runs that are too long are cut, so `at` never passes `pixels` and the difference cannot
    // wrap.
    const std::size_t end = at + std::min(run->length, pixels - at);
    if (run->is_ink) set_ink(bits, at, end);
    if (run->length == RUN_READER::TO_THE_END) return runs.bytes_read();
    at = end;
  }
}

std::vector<u8> rle_pack_strips(std::span<const u8> strips, std::size_t stride) {
  assert(stride % STRIP_BYTES == 0 && strips.size() >= STRIP_ROWS * stride);
  std::vector<u8> rows(STRIP_ROWS * stride);
  for (std::size_t i = 0; i < rows.size(); ++i) rows[i] = strips[place_in_strips(i, stride)];
  return rle_pack(rows, 8 * rows.size());
}

std::optional<std::size_t> rle_unpack_strips(std::span<u8> strips, std::span<const u8> stream, std::size_t stride) {
  assert(stride % STRIP_BYTES == 0 && strips.size() >= STRIP_ROWS * stride);
  std::vector<u8> rows(STRIP_ROWS * stride);
  const auto read = rle_unpack(rows, stream, 8 * rows.size());
  // Rows read before a damaged place are written, too; only the result tells of the damage.
  for (std::size_t i = 0; i < rows.size(); ++i) strips[place_in_strips(i, stride)] |= rows[i];
  return read;
}

std::optional<u32> RUN_READER::take(std::size_t nibbles) {
  // Positions count half bytes, the upper half of a byte first. A failed read does not move on.
  if (at_ + nibbles > 2 * stream_.size()) return std::nullopt;
  u32 value = 0;
  for (; nibbles > 0; --nibbles, ++at_) value = value << 4 | (at_ % 2 ? stream_[at_ / 2] & 0xf : stream_[at_ / 2] >> 4);
  return value;
}

std::optional<RUN_READER::RUN> RUN_READER::next() {
  const auto first = take(1);
  if (!first) return std::nullopt;
  RUN run{.length = *first, .is_ink = is_ink_};
  if (*first == LONGER || *first >= BYTE) {
    const auto more = take(*first == LONGER ? 1 : *first == BYTE ? 2 : 3);
    if (!more) return std::nullopt;
    // Leaves before the colour changes, so the next code goes on with the same run.
    if (*first == WORD && *more == PART) return RUN{.length = PART_LENGTH, .is_ink = is_ink_};
    if (*first == LONGER)
      run.length = *more == 0 ? TO_THE_END : LONGER_FROM - 1 + *more;
    else if (*first == BYTE)
      run.length = BYTE_FROM + *more;
    else
      run.length = *more == NO_PIXELS ? 0 : WORD_FROM + *more;
  }
  is_ink_ = !is_ink_;
  return run;
}

}  // namespace zenk
