// Reads text from the outside as UTF-16.
#pragma once

#include <optional>
#include <string>
#include <string_view>

namespace zenk {

// Appends the characters; false, with some of them appended, when the bytes are no UTF-8.
bool append_utf8(std::string_view bytes, std::u16string& text);

// The bytes of a plain file; none when it cannot be read.
std::optional<std::string> read_text_file(const std::string& path);

}  // namespace zenk
