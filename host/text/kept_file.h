// What was made of a file, kept for the next page as long as the file stays as it is.
#pragma once

#include <filesystem>
#include <memory>
#include <mutex>
#include <optional>
#include <span>
#include <string>

#include "host/base/types.h"
#include "host/text/unicode_text.h"

namespace zenk {

template <class T>
class KEPT_FILE {
 public:
  // `make` gets the file's bytes. Null when it cannot be read.
  template <class MAKE>
  std::shared_ptr<const T> get(const std::string& path, MAKE&& make) {
    std::error_code error;
    const auto changed = std::filesystem::last_write_time(path, error);
    const std::lock_guard lock(mutex_);
    if (!error && path_ == path && changed_ == changed) return made_;
    const std::optional<std::string> bytes = read_text_file(path);
    if (!bytes) return nullptr;
    made_ = make(std::span(reinterpret_cast<const u8*>(bytes->data()), bytes->size()));
    path_ = path, changed_ = changed;
    return made_;
  }

 private:
  std::mutex mutex_;
  std::string path_;
  std::filesystem::file_time_type changed_;
  std::shared_ptr<const T> made_;
};

}  // namespace zenk
