// The engine's files as streams: read whole, then taken apart value by value.
//
// Every read is checked here and nowhere else. One that reaches past the end throws ZLV_ERROR with the code that the
// stream carries at that moment; functions at the door of the engine answer that code. Numbers are big-endian.
#pragma once

#include <span>
#include <stdexcept>
#include <string>
#include <vector>

#include "Engine/classifiers/zlv/records/engine_options.h"
#include "host/base/types.h"

namespace zenk {

struct ZLV_ERROR : std::runtime_error {
  explicit ZLV_ERROR(ZLV_STATUS code) : std::runtime_error("damaged zlv file"), status(code) {}
  ZLV_STATUS status;
};

// Reads bytes that outlive it.
class CIoObj {
 public:
  explicit CIoObj(std::span<const u8> bytes = {}) : rest_(bytes) {}

  ZLV_STATUS failure = ZLV_BAD_FILE;  // what a damaged place is called; readers of a section set it

  [[noreturn]] void refuse() const { throw ZLV_ERROR(failure); }
  void require(bool is_sound) const {
    if (!is_sound) refuse();
  }
  bool at_end() const { return rest_.empty(); }
  std::size_t left() const { return rest_.size(); }
  std::span<const u8> read(std::size_t count) {
    require(count <= rest_.size());
    const std::span<const u8> bytes = rest_.first(count);
    rest_ = rest_.subspan(count);
    return bytes;
  }
  u8 read_byte() { return read(1)[0]; }

 protected:
  std::span<const u8> rest_;
};

// A file, held in memory.
class CIoFileObj : public CIoObj {
 public:
  CIoFileObj() = default;
  CIoFileObj(const CIoFileObj&) = delete;
  CIoFileObj& operator=(const CIoFileObj&) = delete;
  bool Open(const std::string& path);  // in UTF-8; false when it cannot be read

 private:
  std::vector<u8> bytes_;
};

u16 zlv_read_be16(CIoObj& stream);
u32 zlv_read_be32(CIoObj& stream);
std::vector<u16> zlv_read_be16_array(CIoObj& stream, std::size_t count);

// The other way round, for those who make the files.
class ZLV_WRITER {
 public:
  void byte(u32 value) { bytes_.push_back(static_cast<u8>(value)); }
  void be16(u32 value) { byte(value >> 8), byte(value); }
  void be32(u32 value) { be16(value >> 16), be16(value); }
  void write(std::span<const u8> bytes) { bytes_.insert(bytes_.end(), bytes.begin(), bytes.end()); }
  const std::vector<u8>& bytes() const { return bytes_; }

 private:
  std::vector<u8> bytes_;
};

// A list of texts that belong together, with a weight each.
struct ZLV_STRING_PAIR {
  std::string first, second;
  f32 weight = 0;
};
std::vector<ZLV_STRING_PAIR> zlv_read_string_pairs(CIoObj& stream);
void zlv_write_string_pairs(ZLV_WRITER& out, std::span<const ZLV_STRING_PAIR> pairs, u16 divisor);

}  // namespace zenk
