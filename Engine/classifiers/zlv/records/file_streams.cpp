/*
 * Loads a file into memory and takes it apart as a run of big-endian values, with a reader and a
 * writer for lists of weighted string pairs. Each reader moves the stream on by what it takes, so
 * calls must follow the order of the values in the file.
 */
#include "Engine/classifiers/zlv/records/file_streams.h"

#include <algorithm>
#include <cmath>
#include <cstdio>
#include <memory>

#include "host/base/strings.h"

namespace zenk {

bool CIoFileObj::Open(const std::string& path) {
  constexpr std::size_t STEP = 1 << 16, MOST_BYTES = 1 << 26;
  struct CLOSE {
    void operator()(std::FILE* file) const { std::fclose(file); }
  };
  bytes_.clear(), rest_ = {};
  const std::unique_ptr<std::FILE, CLOSE> file(fopenU8(path.c_str(), "rb"));
  if (!file) return false;
  for (std::size_t got = STEP; got == STEP && bytes_.size() < MOST_BYTES;) {
    const std::size_t size = bytes_.size();
    bytes_.resize(size + STEP);
    got = std::fread(bytes_.data() + size, 1, STEP, file.get());
    bytes_.resize(size + got);
  }
  // Set after the loop, since each resize may move the buffer and leave an older view dangling.
  rest_ = bytes_;
  return std::ferror(file.get()) == 0;
}

u16 zlv_read_be16(CIoObj& stream) {
  const auto bytes = stream.read(2);
  return static_cast<u16>(bytes[0] << 8 | bytes[1]);
}

u32 zlv_read_be32(CIoObj& stream) {
  const u32 high = zlv_read_be16(stream);
  return high << 16 | zlv_read_be16(stream);
}

std::vector<u16> zlv_read_be16_array(CIoObj& stream, std::size_t count) {
  // Tested before the allocation, so that a damaged count cannot ask for memory; dividing what is
  // left avoids an overflow of 2 * count.
  stream.require(count <= stream.left() / 2);
  std::vector<u16> values(count);
  for (u16& value : values) value = zlv_read_be16(stream);
  return values;
}

// --- String pairs ---

std::vector<ZLV_STRING_PAIR> zlv_read_string_pairs(CIoObj& stream) {
  // Damage from here on is reported under this code; ZLV_BAD_FILE comes back only once the whole
  // list is read.
  stream.failure = ZLV_BAD_PAIRS;
  stream.read(4);
  const u32 count = zlv_read_be32(stream);
  const u16 divisor = zlv_read_be16(stream);
  stream.require(divisor != 0);
  std::vector<ZLV_STRING_PAIR> pairs;  // grows with what is there, whatever the count says
  for (u32 i = 0; i < count; ++i) {
    ZLV_STRING_PAIR& pair = pairs.emplace_back();
    for (std::string* text : {&pair.first, &pair.second}) {
      const auto bytes = stream.read(stream.read_byte());
      text->assign(bytes.begin(), bytes.end());
    }
    // With a divisor of 1000 a stored 250 becomes 0.25, and the writer's rounding makes 250 of it
    // again.
    pair.weight = static_cast<f32>(zlv_read_be16(stream)) / static_cast<f32>(divisor);
  }
  stream.failure = ZLV_BAD_FILE;
  return pairs;
}

void zlv_write_string_pairs(ZLV_WRITER& out, std::span<const ZLV_STRING_PAIR> pairs, u16 divisor) {
  out.be32(0);
  out.be32(static_cast<u32>(pairs.size()));
  out.be16(divisor);
  for (const ZLV_STRING_PAIR& pair : pairs) {
    for (const std::string& text : {pair.first, pair.second}) {
      const std::size_t size = std::min<std::size_t>(text.size(), 255);
      out.byte(static_cast<u32>(size));
      for (const char c : text.substr(0, size)) out.byte(static_cast<u8>(c));
    }
    out.be16(static_cast<u32>(std::lround(pair.weight * divisor)));
  }
}

}  // namespace zenk
