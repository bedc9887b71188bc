#include "tools/readpage/options.h"

#include <getopt.h>

#include <algorithm>
#include <cctype>
#include <cerrno>
#include <charconv>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <fstream>
#include <limits>
#include <string_view>

#include "host/base/threshold.h"
#include "host/text/languages.h"

namespace readpage {
namespace {

constexpr int WRONG_USAGE = 2;
constexpr int MAX_DPI = 4800;

constexpr char HELP[] =
    R"(usage: readpage [options] FILE...

Prints the text of page images (TIFF with one or more pages, PNG, JPEG, PNM) and
PDF files. Scans that lie on their side or stand on their head are turned, unless
--flags says that lines may run downwards.

  --language CODES   the languages of the text, as "de" or "en,fr"; English when
                     left out
  --zones OUT        write the page's zones: left, top, width, height, type,
                     number in reading order; in pixels of the file
  --rules OUT        write the page's rules and frames: "rule" with both ends, or
                     "frame" with left, top, width and height; then style and
                     thickness
  --fonts OUT        write how each word is set: face (serif, sans, fixed), size
                     in points, b for bold, i for italic, u for underlined, and
                     the word
  --colours          keep the page's colours: --fonts also tells those of each
                     word, as text/ground in hexadecimal digits for red, green
                     and blue
  --tables           text that stands in columns is a table, too, where no rules
                     say so
  --picture OUT.png  draw the page with its zones, frames and rules
  --layers OUT.pdf   write the page as a PDF file a tenth as large as a JPEG:
                     text stays sharp, the paper behind it is kept as a small
                     picture
  --explain X,Y      print what the engine thinks of the word at that pixel of
                     the file, instead of the text: all that its letters may be
                     and who says so; the pictures beside it are named
  --watch            show the page in a browser, at the address that is printed,
                     and go on from stage to stage as you say there; with
                     --set arg_t=TRUTH.txt also what is misread
  --times            print how long each stage took
  --dpi N            the resolution of the scan, when the file gives none or a
                     wrong one
  --flags N          what the text may be, for zone location: 0x2 some of it runs
                     downwards, 0x4 East Asian
  --set NAME=VALUE   set a threshold of the engine; may be repeated
  --help             print this text

OUT may be "-" for the standard output, instead of the text. When there are
several pages, the second is written to OUT-2, and so on, with the number before
the ending; their texts are parted by form feeds. The status is 1 when a page
could not be read, or not whole, and 2 for wrong arguments.
)";
[[noreturn]] void refuse(const std::string& reason) {
  std::fprintf(stderr, "%s: %s\n", program_invocation_short_name, reason.c_str());
  std::exit(WRONG_USAGE);
}

int resolution(const char* text) {
  int dpi = 0;
  const char* end = text + std::strlen(text);
  const auto [stopped, error] = std::from_chars(text, end, dpi);
  if (error != std::errc() || stopped != end || dpi < 1 || dpi > MAX_DPI)
    refuse(std::string("\"") + text + "\" is no resolution");
  return dpi;
}

unsigned flag_word(const char* text) {
  char* end = nullptr;
  errno = 0;
  const unsigned long value = std::strtoul(text, &end, 0);
  const bool is_number = std::isdigit(static_cast<unsigned char>(*text)) && !*end && errno == 0;
  if (!is_number || value > std::numeric_limits<unsigned>::max())
    refuse(std::string("--flags needs a number, not \"") + text + "\"");
  return static_cast<unsigned>(value);
}

FILE_POINT place_of(const char* text) {
  int x = 0, y = 0, read = 0;
  if (std::sscanf(text, "%d,%d%n", &x, &y, &read) != 2 || text[read] || x < 0 || y < 0)
    refuse(std::string("--explain needs a point such as 120,340, not \"") + text + "\"");
  return {x, y};
}

// Of the engine's comparison with true text: arg_t, arg_o and their like.
bool names_test_file(std::string_view assignment) {
  return assignment.starts_with("arg_") || assignment.starts_with("_arg_");
}

int language_of(const std::string& code) {
  for (const zenk::LANGUAGE& language : zenk::all_languages())
    if (language.locale && !strcasecmp(language.locale, code.c_str())) return language.number;
  std::string known;
  for (const zenk::LANGUAGE& language : zenk::all_languages())
    if (language.locale) known += std::string(known.empty() ? "" : " ") + language.locale;
  refuse("\"" + code + "\" is no language that is known here, but these are: " + known);
}

}  // namespace

void set_threshold(const std::string& assignment) {
  const std::size_t equals = assignment.find('=');
  if (equals == std::string::npos) refuse("--set needs NAME=VALUE, not \"" + assignment + "\"");
  const std::string name = assignment.substr(0, equals), value = assignment.substr(equals + 1);

  const std::vector<std::string> names = zenk::threshold_names();
  const bool known =
      std::any_of(names.begin(), names.end(), [&](const auto& n) { return !strcasecmp(n.c_str(), name.c_str()); });
  if (!known) {
    std::string nearest;
    for (const std::string& n : zenk::nearest_threshold_names(name)) nearest += (nearest.empty() ? "" : ", ") + n;
    refuse("there is no threshold \"" + name + "\"" + (nearest.empty() ? "" : "; the nearest are " + nearest));
  }
  const bool is_truth = !strcasecmp(name.c_str(), "arg_t") || !strcasecmp(name.c_str(), "arg_p");
  if (is_truth && !std::ifstream(value)) refuse(value + " cannot be read: " + name + " names a page's true text");
  if (!zenk::set_value(name.c_str(), value.c_str())) refuse("\"" + value + "\" is no value for " + name);
}

std::vector<int> languages_of(const std::string& codes) {
  std::vector<int> languages;
  for (std::size_t begin = 0; begin <= codes.size();) {
    const std::size_t end = std::min(codes.find(',', begin), codes.size());
    languages.push_back(language_of(codes.substr(begin, end - begin)));
    begin = end + 1;
  }
  return languages;
}

Options parse_options(int argc, char** argv) {
  enum {
    ZONES = 1,
    RULES,
    FONTS,
    COLOURS,
    TABLES,
    PICTURE,
    LAYERS,
    EXPLAIN,
    TIMES,
    DPI,
    FLAGS,
    SET,
    LANGUAGE,
    WATCH,
    HELP_WANTED
  };
  constexpr option LONG_OPTIONS[] = {
      {"zones", required_argument, nullptr, ZONES},     {"rules", required_argument, nullptr, RULES},
      {"fonts", required_argument, nullptr, FONTS},     {"tables", no_argument, nullptr, TABLES},
      {"picture", required_argument, nullptr, PICTURE}, {"layers", required_argument, nullptr, LAYERS},
      {"explain", required_argument, nullptr, EXPLAIN}, {"watch", no_argument, nullptr, WATCH},
      {"times", no_argument, nullptr, TIMES},           {"dpi", required_argument, nullptr, DPI},
      {"flags", required_argument, nullptr, FLAGS},     {"colours", no_argument, nullptr, COLOURS},
      {"set", required_argument, nullptr, SET},         {"language", required_argument, nullptr, LANGUAGE},
      {"help", no_argument, nullptr, HELP_WANTED},      {nullptr, 0, nullptr, 0},
  };
  Options options;
  for (int found; (found = getopt_long(argc, argv, "", LONG_OPTIONS, nullptr)) != -1;) {
    switch (found) {
      case ZONES:
        options.zones = optarg;
        break;
      case RULES:
        options.rules = optarg;
        break;
      case FONTS:
        options.fonts = optarg;
        break;
      case COLOURS:
        options.colours = true;
        break;
      case TABLES:
        options.tables = true;
        break;
      case PICTURE:
        options.picture = optarg;
        break;
      case LAYERS:
        options.layers = optarg;
        break;
      case EXPLAIN:
        options.explained = place_of(optarg);
        break;
      case WATCH:
        options.watches = true;
        break;
      case TIMES:
        options.times = true;
        break;
      case DPI:
        options.dpi = resolution(optarg);
        break;
      case FLAGS:
        options.flags = flag_word(optarg);
        break;
      case SET:
        set_threshold(optarg);
        options.compares |= names_test_file(optarg);
        break;
      case LANGUAGE:
        options.languages = languages_of(optarg);
        break;
      case HELP_WANTED:
        std::fputs(HELP, stdout);
        std::exit(EXIT_SUCCESS);
      default:  // getopt has said what is wrong
        std::fprintf(stderr, "%s --help lists the options\n", program_invocation_short_name);
        std::exit(WRONG_USAGE);
    }
  }
  options.files.assign(argv + optind, argv + argc);
  if (options.files.empty()) {
    std::fputs(HELP, stderr);
    std::exit(WRONG_USAGE);
  }
  return options;
}

}  // namespace readpage
