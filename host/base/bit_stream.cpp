/*
 * Packs and unpacks fields of up to 32 bits in a byte vector that holds the whole stream. Opening
 * or creating resets all state through `start` and sets the mode; reads then move position_
 * towards length_, while writes move both together. The first failure is kept and blocks what
 * follows. A file being written stays in memory until `close` hands it to replace_file.
 */
#include "host/base/bit_stream.h"

#include <algorithm>
#include <cstdio>
#include <cstring>
#include <filesystem>
#include <memory>

#include "host/base/strings.h"

namespace zenk {
namespace {

constexpr int LONGEST_FIELD = 32;

// The shift is done in 64 bits because n may be 32, which a 32-bit shift does not allow.
u64 low_bits(u64 value, int n) { return value & ((u64{1} << n) - 1); }

u64 load_eight(const u8* bytes) {
  u64 value;
  std::memcpy(&value, bytes, 8);
  return value;
}

}  // namespace

void BIT_SERIAL::start(Mode mode) {
  mode_ = mode;
  bytes_.clear();
  file_.clear();
  position_ = length_ = 0;
  failed_ = false;
  reason_ = "";
}

// With the position at the end bits_left is 0, so later reads of a field find too little and give
// 0.
void BIT_SERIAL::fail(const char* reason) {
  if (!failed_) reason_ = reason;
  failed_ = true;
  position_ = length_;
}

int BIT_SERIAL::create(const char* file) {
  start(WRITING);
  file_ = local_path(file);
  // Tells at once of a folder that is not there, before the caller makes a whole file for it.
  std::error_code error;
  const auto folder = std::filesystem::path(file_).parent_path();
  // A bare file name has an empty folder part and is accepted as it is.
  const bool has_place = !file_.empty() && (folder.empty() || std::filesystem::is_directory(folder, error));
  if (!has_place) fail("there is no folder for it");
  return has_place ? 0 : -1;
}

int BIT_SERIAL::create_array() {
  start(WRITING);
  return 0;
}

int BIT_SERIAL::open(const char* file) {
  start(READING);
  const std::string path = local_path(file);
  std::error_code error;
  const auto size = std::filesystem::file_size(path, error);  // an error for all but plain files
  const std::unique_ptr<std::FILE, int (*)(std::FILE*)> stream(error ? nullptr : std::fopen(path.c_str(), "rb"),
                                                               [](std::FILE* f) { return std::fclose(f); });
  if (stream) bytes_.resize(size);
  // After a short read length_ is still 0 from `start`, so no part of the file can be read.
  if (!stream || std::fread(bytes_.data(), 1, size, stream.get()) != size) {
    bytes_.clear();
    fail("it cannot be read");
    return -1;
  }
  length_ = u64{8} * size;
  return 0;
}

int BIT_SERIAL::open_array(const void* bytes, std::size_t length) {
  start(READING);
  const u8* first = static_cast<const u8*>(bytes);
  bytes_.assign(first, first + length);
  length_ = u64{8} * length;
  return 0;
}

int BIT_SERIAL::close() {
  const bool to_file = mode_ == WRITING && !file_.empty();
  // A failed stream never gets to replace_file. For reading the answer is 0 even after a failure;
  // that is told by `failed`.
  const bool done = mode_ != WRITING || (!failed_ && (!to_file || replace_file(file_, bytes_.data(), bytes_.size())));
  // Bytes written to memory are kept, so `bytes()` still works after closing.
  if (mode_ == READING || to_file) bytes_ = {};
  mode_ = CLOSED;
  return done ? 0 : -1;
}

int BIT_SERIAL::write_bits(u32 value, int n) {
  if (mode_ != WRITING || failed_ || n < 1 || n > LONGEST_FIELD) {
    fail("it is not open for writing");
    return -1;
  }
  std::size_t at = static_cast<std::size_t>(position_ / 8);
  // Writing 5 in 4 bits at position 6 gives 5 << 6 = 0x140: byte 0 takes 0x40, byte 1 takes 0x01.
  // The resize below adds zero bytes, so OR is enough.
  u64 bits = low_bits(value, n) << (position_ % 8);
  position_ = length_ += static_cast<u64>(n);
  bytes_.resize(static_cast<std::size_t>((length_ + 7) / 8));
  for (; bits; bits >>= 8) bytes_[at++] |= static_cast<u8>(bits);
  return 0;
}

u32 BIT_SERIAL::read_bits(int n) {
  // Widened before the sign changes, as the lowest int has no positive counterpart.
  const u64 width = n < 0 ? -static_cast<i64>(n) : n;
  if (mode_ != READING || width > LONGEST_FIELD || width > bits_left()) {
    fail();
    return 0;
  }
  const std::size_t at = static_cast<std::size_t>(position_ / 8);
  u64 bits = 0;
  // A field and its offset need at most 7 + 32 = 39 bits, so eight bytes suffice. Near the end
  // they are gathered singly, to stay inside the vector.
  if (bytes_.size() - at >= 8)
    bits = load_eight(bytes_.data() + at);
  else
    for (std::size_t i = at; i < bytes_.size(); ++i) bits |= u64{bytes_[i]} << 8 * (i - at);
  bits >>= position_ % 8;
  position_ += width;
  return static_cast<u32>(low_bits(bits, static_cast<int>(width)));
}

int BIT_SERIAL::write_bytes(const void* bytes, u32 bits) {
  const u8* from = static_cast<const u8*>(bytes);
  for (; bits >= 32 && !failed_; from += 4, bits -= 32) {
    u32 four;
    std::memcpy(&four, from, 4);
    write_bits(four, 32);
  }
  // The rest goes byte by byte, the last with its low bits: 45 bits are written as 32, 8 and 5.
  for (; bits > 0 && !failed_; ++from) {
    const u32 n = std::min(bits, 8u);
    write_bits(*from, static_cast<int>(n));
    bits -= n;
  }
  return failed_ ? -1 : 0;
}

int BIT_SERIAL::read_bytes(void* bytes, u32 bits) {
  u8* to = static_cast<u8*>(bytes);
  // The whole length is tested first, so a read that is too long fills the target with zeros
  // instead of part of the data.
  if (mode_ != READING || bits > bits_left()) fail();
  if (failed_) {
    if (bits > 0) std::memset(to, 0, (u64{bits} + 7) / 8);
    return -1;
  }
  // Eight bytes at a time, as long as the ninth, which may hold their last bits, is there.
  const int shift = static_cast<int>(position_ % 8);
  for (; bits >= 64 && bits_left() >= 72; to += 8, bits -= 64, position_ += 64) {
    const u8* from = bytes_.data() + position_ / 8;
    // With shift 3 the ninth byte supplies the top 3 bits, moved up by 1 + 60. Two steps are
    // needed because shift 0 would otherwise mean a shift by 64, which is undefined.
    const u64 eight = load_eight(from) >> shift | u64{from[8]} << 1 << (63 - shift);
    std::memcpy(to, &eight, 8);
  }
  for (; bits > 0; ++to) {
    const u32 n = std::min(bits, 8u);
    *to = static_cast<u8>(read_bits(static_cast<int>(n)));
    bits -= n;
  }
  return 0;
}

int BIT_SERIAL::skip_bytes(u32 bits) {
  if (mode_ != READING || bits > bits_left()) fail();
  if (failed_) return -1;
  position_ += bits;
  return 0;
}

}  // namespace zenk
