/*
 * Prints a failed write's path to the standard error; a set of paths already told, guarded by a
 * mutex, silences repeats.
 */
#include "host/base/wanted_files.h"

#include <cstdio>
#include <mutex>
#include <set>
#include <string>

namespace zenk {

void tell_unless(bool is_written, const char* path) {
  static std::mutex mutex;
  static std::set<std::string> told;
  if (is_written) return;
  const std::lock_guard lock(mutex);
  if (told.insert(path).second) std::fprintf(stderr, "%s: cannot be written\n", path);
}

}  // namespace zenk
