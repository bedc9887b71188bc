// The input as a file in memory, for readers that open files themselves.
#pragma once

#include <sys/mman.h>
#include <unistd.h>

#include <cstdlib>
#include <string>

#include "host/base/types.h"

namespace zenk {

class INPUT_FILE {
 public:
  INPUT_FILE(const u8* bytes, std::size_t size) : handle_(::memfd_create("input", 0)) {
    if (handle_ < 0 || ::write(handle_, bytes, size) != static_cast<ssize_t>(size)) std::abort();
    path_ = "/proc/self/fd/" + std::to_string(handle_);
  }
  ~INPUT_FILE() { ::close(handle_); }
  INPUT_FILE(const INPUT_FILE&) = delete;
  INPUT_FILE& operator=(const INPUT_FILE&) = delete;
  const char* path() const { return path_.c_str(); }

 private:
  int handle_;
  std::string path_;
};

}  // namespace zenk
