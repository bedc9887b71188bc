#include "Core/debug/debug_log.h"

#include <cstdarg>
#include <cstdio>
#include <memory>
#include <optional>
#include <string>

#include "Core/ocrclass/records/engine_state.h"
#include "host/base/strings.h"
#include "host/base/wanted_files.h"

namespace zenk {
namespace {

struct DEBUG_LOG {
  std::unique_ptr<std::FILE, int (*)(std::FILE*)> debug_log_file{nullptr, std::fclose};
  char debug_log_line_buffer[1024] = "";
  i32 number = 0;                    // of the next line
  std::optional<std::string> image;  // the numbers count its lines

  // Null when there is no name, or no such file can be written.
  std::FILE* file() {
    if (!debug_log_file && debug_log_is_on()) {
      debug_log_file.reset(fopenU8(debugLogFname.value, "w"));
      tell_unless(debug_log_file != nullptr, debugLogFname.value);
    }
    return debug_log_file.get();
  }
};

// Lives on through a shutdown of the engine: a log that was opened again would lose what it holds.
DEBUG_LOG& debug_log() {
  static DEBUG_LOG log;
  return log;
}

}  // namespace

i32 debug_log_printf(const char* format, ...) {
  char(&line)[1024] = debug_log().debug_log_line_buffer;
  std::va_list values;
  va_start(values, format);
  const int length = std::vsnprintf(line, sizeof line, format, values);
  va_end(values);
  if (length >= 0 && length < static_cast<int>(sizeof line)) return length;
  if (length >= 0) line[sizeof line - 2] = '\n';  // the next line must not go on in this one
  return -1;
}

void debug_log_write_text(std::string_view text) {
  DEBUG_LOG& log = debug_log();
  std::FILE* const file = log.file();
  if (file) {
    if (const char* stem = current_file_stem()) {
      if (log.image && *log.image != stem) log.number = 0;
      log.image = stem;
    }
    std::fprintf(file, "%d: %.*s", log.number, static_cast<int>(text.size()), text.data());
    std::fflush(file);
  }
  ++log.number;
}

void debug_log_write() { debug_log_write_text(debug_log().debug_log_line_buffer); }
void debug_log_write_wide(std::u16string_view text) { debug_log_write_text(utf8(text)); }

void debug_log_text(std::string_view text) {
  if (std::FILE* const file = debug_log().file()) std::fwrite(text.data(), 1, text.size(), file);
}

void debug_log_buffer() { debug_log_text(debug_log().debug_log_line_buffer); }
void debug_log_wide(std::u16string_view text) { debug_log_text(utf8(text)); }

i32 debug_log_next_number() { return ++debug_log().number; }
void debug_log_reset_number() { debug_log().number = 0; }

void debug_log_reopen() {
  debug_log().debug_log_file.reset();
  debug_log().file();
}

}  // namespace zenk
