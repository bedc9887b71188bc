// The debug log: numbered lines of all stages, in the file that `debugLogFname` names. None without a name.
//
// The numbers start over with each image. Callers test debug_log_is_on() before they put a line together, and end it
// with a line feed.
#pragma once

#include <string_view>

#include "host/base/types.h"
#include "thresholds/recognition_thresholds.h"

namespace zenk {

inline bool debug_log_is_on() { return debugLogFname.is_set(); }

// Puts a line into the log's buffer; its length, or -1 when it had to be cut.
[[gnu::format(printf, 1, 2)]] i32 debug_log_printf(const char* format, ...);

// Numbered lines: the buffer, and texts of the caller's.
void debug_log_write();
void debug_log_write_text(std::string_view text);
void debug_log_write_wide(std::u16string_view text);

// The same without a number.
void debug_log_buffer();
void debug_log_text(std::string_view text);
void debug_log_wide(std::u16string_view text);

i32 debug_log_next_number();  // counts one line more
void debug_log_reset_number();
void debug_log_reopen();  // starts the file anew, under its present name

}  // namespace zenk
