// A run of bits in a file or in memory: least significant bit first in each byte, no alignment between fields.
//
// Reading past the end gives 0 and sets `failed`, which stays set: a reader tests it once for a record, and bounds
// every count that it has read before it allocates.
#pragma once

#include <string>
#include <vector>

#include "host/base/types.h"

namespace zenk {

class BIT_SERIAL {
 public:
  BIT_SERIAL() = default;
  BIT_SERIAL(const BIT_SERIAL&) = delete;
  BIT_SERIAL& operator=(const BIT_SERIAL&) = delete;

  // 0, or -1 on failure. A file that is written takes the place of an older one only at `close`, which therefore tells
  // of every failed write. One that is never closed, or whose writing failed, leaves the older one as it was.
  int create(const char* file);
  int open(const char* file);
  int open_array(const void* bytes, std::size_t length);
  int create_array();  // writes into `bytes()`
  int close();

  int write_bits(u32 value, int n);  // the low n bits, 1 to 32
  u32 read_bits(int n);              // a negative n consumes |n| bits
  // Bytes in memory order; the count is in BITS.
  int write_bytes(const void* bytes, u32 bits);
  int read_bytes(void* bytes, u32 bits);
  int skip_bytes(u32 bits);

  bool eof() const { return bits_left() < 8; }
  u64 bits_left() const { return length_ - position_; }
  u64 position() const { return position_; }
  bool failed() const { return failed_; }
  // For a record that is wrong in itself: nothing more can be read or written. The first reason stays.
  void fail(const char* reason = "it ends too early");
  const char* reason() const { return reason_; }  // what is wrong with the file, once it has failed
  const std::vector<u8>& bytes() const { return bytes_; }

 private:
  enum Mode { CLOSED, READING, WRITING };
  void start(Mode mode);

  std::vector<u8> bytes_;
  std::string file_;
  u64 position_ = 0, length_ = 0;  // in bits
  Mode mode_ = CLOSED;
  bool failed_ = false;
  const char* reason_ = "";
};

}  // namespace zenk
