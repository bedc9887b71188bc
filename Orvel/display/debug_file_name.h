// Names of debug files, from patterns that one setting gives for all pages.
#pragma once

#include <string>

#include "host/page/page.h"

namespace zenk {

// "*/" stands for the folder of the page's file, ".*" for its extension, any other "*" for its name without that;
// "%003%" for the page number plus 3 in three digits, "%1+%" for a number that grows with each name, plus 1. A page
// without a file is called "scanned". An empty pattern gives an empty name.
std::string expand_debug_file_name(const char* pattern, const CPage& page);

[[gnu::format(printf, 1, 2)]] void print_stdout(const char* format, ...);

}  // namespace zenk
