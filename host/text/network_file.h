// Files of trained networks: four letters that name the kind, a hash of the rest, and numbers as they lie in memory.
#pragma once

#include <algorithm>
#include <array>
#include <bit>
#include <cstring>
#include <span>
#include <string>
#include <vector>

#include "host/base/log.h"
#include "host/base/types.h"

namespace zenk {

// Numbers go into the file and come back just as memory holds them, so both sides need the same
// byte order, and the same types in the same order. The writer gathers everything first and hashes
// it when the file is made. The reader checks kind and hash before its caller gets any number, and
// then hands them out from front to back.
static_assert(std::endian::native == std::endian::little);
using NetworkSignature = std::array<u8, 4>;

// 32-bit FNV-1a: the product wraps, and the order of the bytes counts.
inline u32 hash_of(std::span<const u8> bytes) {
  u32 hash = 2166136261;
  for (const u8 byte : bytes) hash = (hash ^ byte) * 16777619;
  return hash;
}

class NetworkFileWriter {
 public:
  template <class T>
  void put(const T* values, size_t count) {
    const auto* from = reinterpret_cast<const u8*>(values);
    rest_.insert(rest_.end(), from, from + count * sizeof(T));
  }
  std::vector<u8> file(const NetworkSignature& signature) const {
    constexpr size_t HEAD = sizeof(NetworkSignature) + sizeof(u32);
    const u32 hash = hash_of(rest_);
    std::vector<u8> bytes(HEAD + rest_.size());
    std::memcpy(bytes.data(), signature.data(), signature.size());
    std::memcpy(bytes.data() + signature.size(), &hash, sizeof hash);
    std::ranges::copy(rest_, bytes.begin() + HEAD);
    return bytes;
  }

 private:
  std::vector<u8> rest_;
};

// Throws TextError, which tells the network's name, when the file is another one or damaged.
class NetworkFileReader {
 public:
  // File and name are only pointed to, so both must outlive the reader.
  NetworkFileReader(std::span<const u8> file, const NetworkSignature& signature, const char* name)
      : bytes_(file), name_(name) {
    NetworkSignature found{};
    u32 hash = 0;
    get(found.data(), found.size());
    get(&hash, 1);
    if (found != signature) refuse("another kind of file");
    // Signature and hash have been taken off by now: what is left is what the writer hashed.
    if (hash != hash_of(bytes_)) refuse("damaged file");
  }

  template <class T>
  void get(T* values, size_t count) {
    // Divided rather than multiplied, since count times size could overflow.
    if (bytes_.size() / sizeof(T) < count) refuse("the file ends early");
    std::memcpy(values, bytes_.data(), count * sizeof(T));
    bytes_ = bytes_.subspan(count * sizeof(T));
  }
  void end() const {
    if (!bytes_.empty()) refuse("bytes behind the end");
  }
  [[noreturn]] void refuse(const char* why) const { throw TextError(std::string(name_) + ": " + why); }

 private:
  std::span<const u8> bytes_;
  const char* name_;
};

}  // namespace zenk
