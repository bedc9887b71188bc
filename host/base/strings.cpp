/*
 * Turns the engine's paths into paths of this system, finds the folders of data and tools, and
 * replaces files whole. fopenU8 and zTorRemoveU8 send their path through local_path, which asks
 * debug_folder for a folder when the path names the debug drive; replace_file takes its path as it
 * stands. The searches for tools and data start from library_folder. Environment variables are
 * read anew at each call, and the one state kept between calls is the counter for temporary names
 * in replace_file.
 */
#include "host/base/strings.h"

#include <dlfcn.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <cstdlib>
#include <cstring>
#include <filesystem>
#include <string_view>

namespace zenk {
namespace {

// Its address also serves library_folder as a place inside this library.
constexpr std::string_view DEBUG_DRIVE_FOLDER = "c:\\temp\\";

std::string with_slash(std::string folder) {
  if (!folder.ends_with('/')) folder += '/';
  return folder;
}

// Of this library, as the loader found it.
std::filesystem::path library_folder() {
  // The loader's name may be relative, so it is completed from the current folder. When the loader
  // knows nothing the result is empty, and what callers append becomes a relative path.
  std::error_code error;
  Dl_info info;
  if (!::dladdr(&DEBUG_DRIVE_FOLDER, &info) || !info.dli_fname) return {};
  return std::filesystem::absolute(info.dli_fname, error).parent_path();
}

}  // namespace

// The result points into `path`. "a/b\c.txt" gives "c.txt"; a path that ends with a separator
// gives the empty text at its end.
const char* find_name(const char* path) {
  const char* name = path;
  for (const char* p = path; *p; ++p)
    if (*p == '/' || *p == '\\') name = p + 1;
  return name;
}

// Looks at the whole text, so a dot in a folder counts too: "a.b/c" gives ".b/c". Pass a path
// through find_name first.
const char* find_ext(const char* name) {
  const char* dot = std::strrchr(name, '.');
  return dot ? dot : name + std::strlen(name);
}

std::string debug_folder() {
  std::error_code error;
  const char* named = std::getenv("ZENK_DEBUG_DIR");
  const std::filesystem::path folder =
      named && *named ? std::filesystem::path(named) : std::filesystem::temp_directory_path(error) / "zenk";
  // An error is not reported here; it shows when a file in the folder is opened.
  std::filesystem::create_directories(folder, error);
  return with_slash(folder.string());
}

std::string local_path(const char* path) {
  std::string_view text = path;
  // Setting bit 0x20 folds the case of ASCII letters: "C" is 0x43 and becomes 0x63, "c".
  const auto same_letter = [](char a, char b) { return (a | 0x20) == (b | 0x20) || a == b; };
  // Compared before the backslashes are turned, so "c:/temp/x" is not mapped. The bare folder
  // "c:\temp\" is not mapped either, as something must follow it. With the debug folder
  // "/tmp/zenk/", "C:\Temp\a.txt" becomes "/tmp/zenk/a.txt".
  const bool on_debug_drive =
      text.size() > DEBUG_DRIVE_FOLDER.size() &&
      std::equal(DEBUG_DRIVE_FOLDER.begin(), DEBUG_DRIVE_FOLDER.end(), text.begin(), same_letter);
  if (on_debug_drive) text.remove_prefix(DEBUG_DRIVE_FOLDER.size());
  std::string result(text);
  std::replace(result.begin(), result.end(), '\\', '/');
  return on_debug_drive ? debug_folder() + result : result;
}

std::FILE* fopenU8(const char* path, const char* mode) {
  std::string plain = mode;
  std::erase(plain, 't');
  return std::fopen(local_path(path).c_str(), plain.c_str());
}

bool zTorRemoveU8(const char* path) { return std::remove(local_path(path).c_str()) == 0; }

std::string path_of_tool(const char* name) {
  std::error_code error;
  const std::filesystem::path beside = library_folder() / name;
  // The second place is returned without a look whether the tool is there.
  return (std::filesystem::exists(beside, error) ? beside : library_folder() / ZENK_INSTALLED_TOOLS / name).string();
}

std::string zTorGetDataPathU8() {
  const char* named = std::getenv("ZENK_DATA");
  // Taken as given, even if no such folder exists.
  if (named && *named) return with_slash(named);
  std::error_code error;
  const std::filesystem::path program = std::filesystem::read_symlink("/proc/self/exe", error);
  const std::filesystem::path beside_program = program.parent_path() / "data";
  const std::filesystem::path library = library_folder();
  // ZENK_INSTALLED_DATA leads from an installed library to its files.
  // The system's own library folder is often a link: ".." leads from where it points to, which names cannot tell.
  for (const auto& folder : {beside_program, library / "data", library / ZENK_INSTALLED_DATA})
    if (std::filesystem::is_directory(folder, error)) return with_slash(std::filesystem::canonical(folder).string());
  // None of the three folders exists: the caller still gets a path and no sign of failure.
  return with_slash(beside_program.string());
}

bool zTorGetDataPathU8(char* buffer, std::size_t size) {
  const std::string path = zTorGetDataPathU8();
  // The terminator needs room too: a path of 10 characters fits a size of 11, not 10. On false the
  // buffer is untouched.
  if (path.size() >= size) return false;
  std::memcpy(buffer, path.c_str(), path.size() + 1);
  return true;
}

bool replace_file(const std::string& path, const void* bytes, std::size_t size) {
  // With the process number it keeps the temporary names of threads and processes apart.
  static std::atomic<unsigned> number{0};
  std::error_code error;
  const auto status = std::filesystem::status(path, error);
  // A device or a pipe takes the bytes itself; a link stays one, and the file that it names is replaced.
  const bool stays = std::filesystem::exists(status) && !std::filesystem::is_regular_file(status);
  const bool is_link = !stays && std::filesystem::is_symlink(std::filesystem::symlink_status(path, error));
  const std::string target = is_link ? std::filesystem::weakly_canonical(path, error).string() : path;
  // The temporary file lies beside its target, because a rename cannot cross file systems. For
  // "page.txt", process 412 and the third call it is "page.txt.412-3.new".
  const std::string written =
      stays ? path : target + "." + std::to_string(::getpid()) + "-" + std::to_string(++number) + ".new";

  std::FILE* file = std::fopen(written.c_str(), "wb");
  if (!file) return false;
  // The new file is as private as the one that it replaces.
  bool done = stays || !std::filesystem::exists(status) ||
              ::fchmod(::fileno(file), static_cast<mode_t>(status.permissions())) == 0;
  // With size 0 `bytes` is not used and may be null.
  done = done && (size == 0 || std::fwrite(bytes, 1, size, file) == size);
  // From here `done` stands on the right, so that each step runs even after a failure; the file
  // must be closed in any case.
  done = std::fflush(file) == 0 && done;
  // The bytes must be on the disk before the rename. Otherwise a crash could leave the new name
  // with incomplete contents.
  done = (stays || ::fsync(::fileno(file)) == 0) && done;
  done = std::fclose(file) == 0 && done;
  // Here `written` is the device or pipe itself, which the clean-up below would remove.
  if (stays) return done;
  done = done && std::rename(written.c_str(), target.c_str()) == 0;
  if (!done) std::remove(written.c_str());
  return done;
}

std::string utf8(std::u16string_view text) {
  constexpr char32_t REPLACEMENT = 0xFFFD;
  std::string out;
  for (std::size_t i = 0; i < text.size(); ++i) {
    char32_t c = text[i];
    // High halves are D800 to DBFF, low halves DC00 to DFFF.
    const bool high = (c & 0xFC00) == 0xD800, low = (c & 0xFC00) == 0xDC00;
    // Each half carries ten bits, and the pair counts from 0x10000: D83D DE00 gives 0x10000 +
    // (0x3D << 10 | 0x200) = 0x1F600. The increment consumes the second half.
    if (high && i + 1 < text.size() && (text[i + 1] & 0xFC00) == 0xDC00)
      c = 0x10000 + ((c & 0x3FF) << 10 | (text[++i] & 0x3FF));
    else if (high || low)
      c = REPLACEMENT;

    // A following byte carries six bits under the mark 10. U+20AC takes three bytes, E2 82 AC.
    const auto tail = [&](int shift) { out += static_cast<char>(0x80 | (c >> shift & 0x3F)); };
    if (c < 0x80) {
      out += static_cast<char>(c);
    } else if (c < 0x800) {
      out += static_cast<char>(0xC0 | c >> 6), tail(0);
    } else if (c < 0x10000) {
      out += static_cast<char>(0xE0 | c >> 12), tail(6), tail(0);
    } else {
      out += static_cast<char>(0xF0 | c >> 18), tail(12), tail(6), tail(0);
    }
  }
  return out;
}

}  // namespace zenk
