// Logging, the last error, halts and the clock.
//
// Log modules write to the file named by ZENK_LOG, or nowhere; ZENK_LOG_LEVEL (1) says how much. A halt is an
// exception: nothing here ends the host's process.
#pragma once

#include <stdexcept>

#include "host/base/types.h"

namespace zenk {

// One source of log lines. Levels: 1 error, 2 warning, 6 trace.
struct REC_LOG_MODULE {
  const char* name;
  // Text from a page goes through "%s", never as the format.
  [[gnu::format(printf, 5, 6)]] void write(int level, const char* source, int line, const char* format, ...);
};
enum LOG_MODULE { LOG_GENERAL = 0, LOG_PAGE_PARSE = 28, LOG_BLOCKING = 29, LOG_JOB = 30 };
extern REC_LOG_MODULE* g_RecLogModules[32];  // each may be null
bool log_enabled(int level);                 // test before composing a costly line

#define ZENK_LOG(module, level, ...)                                                  \
  do {                                                                                \
    if (::zenk::log_enabled(level) && ::zenk::g_RecLogModules[module])                \
      ::zenk::g_RecLogModules[module]->write(level, __FILE__, __LINE__, __VA_ARGS__); \
  } while (0)

// The older path: `logger` composes a message, `log_action` writes it and answers its code. A message that begins with
// "?" asks yes or no; the answer is no.
struct LOG_CONTROL {
  void set_mode(int mode);
  [[gnu::format(printf, 2, 3)]] void logger(const char* format, ...);
  int log_action(int code, int action, const char* file, int line);
};
extern LOG_CONTROL global_log;

// Records the thread's last error and answers `code`.
RECERR zTorSetError(RECERR code, const char* source, int line, const char* message = nullptr);
RECERR zTorPeekLastError();
const char* zTorPeekLastErrorText();  // what it was about, such as a file's path; empty when nobody has said
// Restores the last error at the end of a scope.
class LastErrorSaver {
 public:
  LastErrorSaver() : saved_(zTorPeekLastError()) {}
  ~LastErrorSaver();
  LastErrorSaver(const LastErrorSaver&) = delete;
  LastErrorSaver& operator=(const LastErrorSaver&) = delete;

 private:
  RECERR saved_;
};

inline constexpr i32 HALT_NO_MEMORY = 999;
struct HaltError : std::runtime_error {
  HaltError(i32 halt_code, const char* text) : std::runtime_error(text), code(halt_code) {}
  i32 code;
};
// A failure that the engine reports on purpose, with a message for the log.
struct TextError : std::runtime_error {
  using std::runtime_error::runtime_error;
};
// In a catch block: the code that stands for the exception in flight. It is recorded as the thread's last error.
RECERR error_of_exception(const char* source, int line) noexcept;

// Log, then throw HaltError.
[[noreturn]] void i_halt(i32 code);
void s_halt(i32 number, const char* text);  // 657 to 664 only report, and return

// Milliseconds; only differences count.
u32 RecGetTime();
void OutputDebugStringA(const char* text);  // log module 0

}  // namespace zenk
