// A folder that one test has for itself: other runs of the same test may go on at the same time.
#pragma once

#include <stdlib.h>

#include <filesystem>
#include <stdexcept>
#include <string>

namespace zenk {

class TEMPORARY_FOLDER {
 public:
  TEMPORARY_FOLDER() {
    std::string pattern = (std::filesystem::temp_directory_path() / "zenk-test-XXXXXX").string();
    if (!mkdtemp(pattern.data())) throw std::runtime_error("no temporary folder");
    path_ = pattern;
  }
  ~TEMPORARY_FOLDER() {
    std::error_code error;
    std::filesystem::remove_all(path_, error);
  }
  TEMPORARY_FOLDER(const TEMPORARY_FOLDER&) = delete;
  TEMPORARY_FOLDER& operator=(const TEMPORARY_FOLDER&) = delete;

  const std::filesystem::path& path() const { return path_; }
  std::string file(const std::string& name) const { return (path_ / name).string(); }

 private:
  std::filesystem::path path_;
};

}  // namespace zenk
