#include "Orvel/display/debug_file_name.h"

#include <algorithm>
#include <atomic>
#include <cctype>
#include <cstdarg>
#include <cstdio>
#include <cstdlib>
#include <string_view>

#include "host/base/strings.h"

namespace zenk {

namespace {

std::atomic<i32> automatic_number{0};

bool is_separator(char c) { return c == '/' || c == '\\'; }

// A number field behind its "%": digits, any number of "+", and a "%". Takes it off the pattern and appends what it
// stands for; false, with the pattern as it was, when it is none. Each "+" counts on, also in a field that never ends.
bool expand_number(std::string_view& pattern, i32 page_number, std::string& name) {
  constexpr std::size_t MOST_DIGITS = 9;
  const std::size_t digits = std::min(pattern.find_first_not_of("0123456789"), pattern.size());
  const std::size_t end = std::min(pattern.find_first_not_of('+', digits), pattern.size());
  i32 number = page_number;
  for (std::size_t i = digits; i < end; ++i) number = automatic_number++;
  if (end == pattern.size() || pattern[end] != '%' || digits > MOST_DIGITS) return false;
  number += std::atoi(std::string(pattern.substr(0, digits)).c_str());
  char text[40];
  std::snprintf(text, sizeof text, "%.*d", static_cast<int>(digits), number);
  name += text;
  pattern.remove_prefix(end + 1);
  return true;
}

}  // namespace

std::string expand_debug_file_name(const char* pattern, const CPage& page) {
  const char* const path = page.GetPathName() ? page.GetPathName() : "scanned";
  const char* const file = find_name(path);
  const char* const extension = find_ext(file);
  std::string name;
  char last = 0;
  for (std::string_view rest = pattern ? pattern : ""; !rest.empty();) {
    const char c = rest[0];
    rest.remove_prefix(1);
    if (c == '%' && expand_number(rest, page.GetPage(), name)) {
      last = c;
      continue;
    }
    if (c != '*') {
      name += c;
    } else if (!rest.empty() && is_separator(rest[0])) {
      name.append(path, file);
      rest.remove_prefix(1);
    } else if (last == '.') {
      name += *extension ? extension + 1 : "";
    } else {
      name.append(file, extension);
    }
    last = c;
  }
  return name;
}

void print_stdout(const char* format, ...) {
  std::va_list values;
  va_start(values, format);
  std::vprintf(format, values);
  va_end(values);
}

}  // namespace zenk
