// A text that is put together piece by piece, as printf does it.
#pragma once

#include <cstdarg>
#include <cstdio>
#include <string>

namespace zenk {

class FORMATTED_TEXT {
 public:
  const std::string& text() const { return text_; }

 protected:
  // A piece ends after 299 bytes.
  [[gnu::format(printf, 2, 3)]] void add(const char* format, ...) {
    char piece[300];
    std::va_list values;
    va_start(values, format);
    std::vsnprintf(piece, sizeof piece, format, values);
    va_end(values);
    text_ += piece;
  }

 private:
  std::string text_;
};

}  // namespace zenk
