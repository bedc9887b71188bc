/*
 * Writes log lines to one file shared by the process, keeps a last error for each thread, and
 * turns exceptions into error codes. A line passes the level test, is composed in full and is then
 * written under the lock. write_line uses the file without testing it, so log_enabled must have
 * said yes first. Halts are logged before they are thrown, and error_of_exception later maps them
 * to a code in the catching function.
 */
#include "host/base/log.h"

#include <chrono>
#include <cstdarg>
#include <cstdio>
#include <cstdlib>
#include <mutex>
#include <new>
#include <string>

#include "host/base/strings.h"

namespace zenk {
namespace {

// The environment is read once, when the object is made. Without a path, or when the file cannot
// be opened, `file` stays null and log_enabled refuses every level. A level that is no number
// counts as 0, which shuts out level 1 too.
struct LogFile {
  std::FILE* file = nullptr;
  int level = 1;
  std::mutex mutex;

  LogFile() {
    const char* path = std::getenv("ZENK_LOG");
    if (path && *path) file = std::fopen(path, "a");
    const char* named_level = std::getenv("ZENK_LOG_LEVEL");
    if (named_level && *named_level) level = std::atoi(named_level);
  }
};

// Never taken down: other objects log while the process ends.
LogFile& log_file() {
  static LogFile* const the_file = new LogFile;
  return *the_file;
}

std::string composed(const char* format, std::va_list arguments) {
  // Measuring uses up an argument list, so it runs on a copy and leaves `arguments` for the real
  // pass.
  std::va_list again;
  va_copy(again, arguments);
  const int length = std::vsnprintf(nullptr, 0, format, again);
  va_end(again);
  std::string text(length > 0 ? static_cast<std::size_t>(length) : 0, 0);
  // The terminator lands on the string's own closing null: "halt 5" has length 6 and is given 7
  // bytes.
  if (length > 0) std::vsnprintf(text.data(), text.size() + 1, format, arguments);
  return text;
}

void write_line(const char* module, int level, const char* source, int line, const std::string& text) {
  LogFile& log = log_file();
  // Keeps lines from different threads whole. The text is composed before this point, so
  // formatting does not hold up other threads.
  const std::lock_guard lock(log.mutex);
  const bool ends_line = text.ends_with('\n');
  std::fprintf(log.file, "%u %s %d %s:%d %s%s", RecGetTime(), module, level, find_name(source), line, text.c_str(),
               ends_line ? "" : "\n");
  std::fflush(log.file);
}

thread_local RECERR last_error = ERR_OK;
thread_local char last_error_text[1024];  // no string: there may be no memory for it
// Carries the message from logger to the log_action that follows on the same thread.
thread_local std::string composed_message;

REC_LOG_MODULE general_module{"general"}, page_parse_module{"pageparse"}, blocking_module{"blocking"},
    job_module{"job"};

}  // namespace

// Indexed by LOG_MODULE, so the places matter: 0 is general, and 28, 29 and 30 hold the other
// three. ZENK_LOG skips a null entry.
REC_LOG_MODULE* g_RecLogModules[32] = {&general_module,
                                       nullptr,
                                       nullptr,
                                       nullptr,
                                       nullptr,
                                       nullptr,
                                       nullptr,
                                       nullptr,
                                       nullptr,
                                       nullptr,
                                       nullptr,
                                       nullptr,
                                       nullptr,
                                       nullptr,
                                       nullptr,
                                       nullptr,
                                       nullptr,
                                       nullptr,
                                       nullptr,
                                       nullptr,
                                       nullptr,
                                       nullptr,
                                       nullptr,
                                       nullptr,
                                       nullptr,
                                       nullptr,
                                       nullptr,
                                       nullptr,
                                       &page_parse_module,
                                       &blocking_module,
                                       &job_module,
                                       nullptr};

// Lower levels are more urgent: at the default of 1 errors pass, while traces need 6 or more.
bool log_enabled(int level) { return log_file().file && level <= log_file().level; }

void REC_LOG_MODULE::write(int level, const char* source, int line, const char* format, ...) {
  if (!log_enabled(level)) return;
  std::va_list arguments;
  va_start(arguments, format);
  write_line(name, level, source, line, composed(format, arguments));
  va_end(arguments);
}

LOG_CONTROL global_log;

void LOG_CONTROL::set_mode(int) {}

void LOG_CONTROL::logger(const char* format, ...) {
  std::va_list arguments;
  va_start(arguments, format);
  composed_message = composed(format, arguments);
  va_end(arguments);
}

// Action 2 counts as a trace and any other as an error, but the line shows the action itself. The
// message is dropped even when nothing is written, so it cannot turn up under a later call.
int LOG_CONTROL::log_action(int code, int action, const char* file, int line) {
  if (log_enabled(action == 2 ? 6 : 1)) write_line("global", action, file, line, composed_message);
  composed_message.clear();
  return code;
}

RECERR zTorSetError(RECERR code, const char* source, int line, const char* message) {
  // A caller handing the same code upwards without a message keeps the text recorded deeper down,
  // such as a path. A new code or a message replaces it, cut to 1023 characters.
  const bool is_passed_on = code == last_error && !message;
  if (!is_passed_on) std::snprintf(last_error_text, sizeof last_error_text, "%s", message ? message : "");
  // Stored before logging, which may throw for lack of memory; error_of_exception relies on the
  // code being in place by then.
  last_error = code;
  if (code && g_RecLogModules[LOG_GENERAL])
    g_RecLogModules[LOG_GENERAL]->write(1, source, line, "error 0x%08x %s", code, message ? message : "");
  return code;
}

RECERR zTorPeekLastError() { return last_error; }
const char* zTorPeekLastErrorText() { return last_error_text; }
LastErrorSaver::~LastErrorSaver() { last_error = saved_; }

// Rethrows the current exception to sort it by type, so it must run inside a catch block; with
// none in flight the process would terminate. The handler for std::exception has to stay behind
// the three types derived from it, or it would take them first.
RECERR error_of_exception(const char* source, int line) noexcept {
  RECERR code = ERR_EXCEPTION;
  const char* message = nullptr;  // lives as long as the caller's catch block
  try {
    throw;
  } catch (const std::bad_alloc& error) {
    code = ERR_NO_MEMORY, message = error.what();
  } catch (const HaltError& error) {
    code = error.code == HALT_NO_MEMORY ? ERR_NO_MEMORY : ERR_EXCEPTION, message = error.what();
  } catch (const TextError& error) {
    code = ERR_NO_CONTEXT, message = error.what();
  } catch (const std::exception& error) {
    message = error.what();
  } catch (...) {
  }
  try {
    zTorSetError(code, source, line, message);
  } catch (...) {  // no memory for the log line; the code stands all the same
  }
  return code;
}

void i_halt(i32 code) {
  const std::string text = "halt " + std::to_string(code);
  ZENK_LOG(LOG_GENERAL, 1, "%s", text.c_str());
  throw HaltError(code, text.c_str());
}

void s_halt(i32 number, const char* text) {
  // Both ends are included: 657 and 664 return to the caller, 656 and 665 throw.
  constexpr i32 FIRST_REPORT_ONLY = 657, LAST_REPORT_ONLY = 664;
  ZENK_LOG(LOG_GENERAL, 1, "halt %d %s", number, text);
  if (number < FIRST_REPORT_ONLY || number > LAST_REPORT_ONLY) throw HaltError(number, text);
}

u32 RecGetTime() {
  using namespace std::chrono;
  // The cast wraps after about 49.7 days; an unsigned difference stays right across one wrap.
  return static_cast<u32>(duration_cast<milliseconds>(steady_clock::now().time_since_epoch()).count());
}

void OutputDebugStringA(const char* text) { ZENK_LOG(LOG_GENERAL, 6, "%s", text); }

}  // namespace zenk
