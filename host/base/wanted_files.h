// Files that a setting names, for those who want to look into the engine.
#pragma once

namespace zenk {

// Whoever asks for such a file looks for it, and seldom has a log: the standard error says when it is missing, once for
// each file.
void tell_unless(bool is_written, const char* path);

}  // namespace zenk
