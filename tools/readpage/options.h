// The command line of readpage.
#pragma once

#include <optional>
#include <string>
#include <vector>

namespace readpage {

struct FILE_POINT {
  int x = 0, y = 0;
};

struct Options {
  std::vector<std::string> files;
  std::string zones, rules, fonts, picture, layers;  // where to write them; empty: nowhere, "-": standard output
  std::optional<FILE_POINT> explained;               // what the engine thinks of the word there
  bool times = false;
  bool watches = false;  // a developer looks on
  bool colours = false;
  bool tables = false;
  int dpi = 0;                    // 0: what the file says
  bool compares = false;          // a test run, whose files are to tell of one reading
  unsigned flags = 0;             // of zone location
  std::vector<int> languages{0};  // of the text: host languages, English when none is named
};

// For every program that reads pages; each ends it with status 2 when it does not understand the text.
void set_threshold(const std::string& assignment);        // NAME=VALUE
std::vector<int> languages_of(const std::string& codes);  // as "de" or "en,fr"

// Thresholds are set at once. Ends the program after --help, and with status 2 when it cannot follow the arguments.
Options parse_options(int argc, char** argv);

}  // namespace readpage
