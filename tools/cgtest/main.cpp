// cgtest: reads a page and prints what was misread, and why.
//
// The comparison itself stands in the engine, which runs it when it is told where the true text lies.
#include <getopt.h>

#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <iterator>
#include <memory>
#include <stdexcept>
#include <string>
#include <vector>

#include "host/base/strings.h"
#include "host/base/threshold.h"
#include "host/image/debug_window.h"
#include "host/loading/page_reading.h"
#include "tools/readpage/job_watch.h"
#include "tools/readpage/options.h"
#include "tools/readpage/page_job.h"

namespace {

using namespace zenk;

constexpr int FAILED = 1, WRONG_USAGE = 2;
constexpr char HELP[] =
    R"(usage: cgtest [options] IMAGE TRUTH

Reads the page as readpage does and compares the printed text with the true one: totals first, then causes and the most
frequent confusions, then each error with its place in pixels of the file, as `readpage --explain` takes them. TRUTH is
plain text, line by line; or marked-up text (.gtxt), boxes (.xy) or letters (.lcs). What is doubtful in a marked-up text
goes to the standard error.

  --language CODES   the languages of the text, as "de" or "en,fr"; English when left out
  --dpi N            the resolution of the scan, when the file gives none or a wrong one
  --pictures         leave pictures of the misread words in the debug folder
  --text OUT         write the text that was read
  --times            print how long each stage took
  --set NAME=VALUE   set a threshold of the engine; may be repeated
  --help             print this text

The status is 1 when the page cannot be read or TRUTH is damaged, and 2 for wrong arguments.
)";

// What the command line asks for. A `dpi` of 0 and an empty `text` stand for options left out;
// `languages` holds number 0 until --language replaces the whole list.
struct Options {
  std::string image, truth, text;
  std::vector<int> languages{0};
  int dpi = 0;
  bool times = false;
};

// Leaves the process itself for --help and for wrong usage, so run() has both file names whenever
// it starts. Thresholds are set while the options are read, in their order.
Options parse(int argc, char** argv) {
  // getopt_long hands these numbers back as they are. They stay below '?', its answer to an
  // unknown option or a missing value, which lands in the default case.
  enum { LANGUAGE = 1, DPI, PICTURES, TEXT, TIMES, SET, HELP_WANTED };
  constexpr option LONG_OPTIONS[] = {
      {"language", required_argument, nullptr, LANGUAGE},
      {"dpi", required_argument, nullptr, DPI},
      {"pictures", no_argument, nullptr, PICTURES},
      {"text", required_argument, nullptr, TEXT},
      {"times", no_argument, nullptr, TIMES},
      {"set", required_argument, nullptr, SET},
      {"help", no_argument, nullptr, HELP_WANTED},
      {nullptr, 0, nullptr, 0},
  };
  Options options;
  // The empty string means that there are no short options. glibc by default moves plain arguments
  // behind the options, so options may also follow IMAGE and TRUTH; after the loop `optind` stands
  // on the first plain argument.
  for (int found; (found = getopt_long(argc, argv, "", LONG_OPTIONS, nullptr)) != -1;) switch (found) {
      case LANGUAGE:
        options.languages = readpage::languages_of(optarg);
        break;
      case DPI:
        options.dpi = std::atoi(optarg);
        break;
      case PICTURES:
        readpage::set_threshold("show_debug_windows=1");
        break;
      case TEXT:
        options.text = optarg;
        break;
      case TIMES:
        options.times = true;
        break;
      case SET:
        readpage::set_threshold(optarg);
        break;
      case HELP_WANTED:
        std::fputs(HELP, stdout);
        std::exit(EXIT_SUCCESS);
      default:
        std::exit(WRONG_USAGE);
    }
  if (argc - optind != 2) {
    std::fputs(HELP, stderr);
    std::exit(WRONG_USAGE);
  }
  options.image = argv[optind];
  options.truth = argv[optind + 1];
  return options;
}

// Holds what the engine writes, and takes it away at the end.
class TemporaryFolder {
 public:
  TemporaryFolder() {
    // mkdtemp writes the real name over the six X in place, so it needs a string of its own that
    // can be changed.
    std::string name = (std::filesystem::temp_directory_path() / "cgtest-XXXXXX").string();
    if (!mkdtemp(name.data())) throw std::runtime_error("no temporary folder can be made");
    path_ = name;
  }
  ~TemporaryFolder() {
    // With an error code remove_all does not throw for file errors, which must not happen in a
    // destructor that may run while another exception is on its way.
    std::error_code ignored;
    std::filesystem::remove_all(path_, ignored);
  }
  TemporaryFolder(const TemporaryFolder&) = delete;
  TemporaryFolder& operator=(const TemporaryFolder&) = delete;
  std::string operator/(const char* name) const { return (path_ / name).string(); }

 private:
  std::filesystem::path path_;
};

void name_file(ARRAY_THRESHOLD& threshold, const std::string& path) {
  threshold = path.c_str();
  // Compares what the threshold kept with what was given: a name that was cut short would point to
  // another file without notice.
  if (threshold.value != path) throw std::runtime_error(path + ": the path is too long");
}

// Reads the page as it is printed, and the best reading of it once more, to compare.
void read_and_compare(const Options& options, const std::string& stem) {
  readpage::ProgressLine line(find_name(options.image.c_str()));
  readpage::StageTimes times;
  readpage::JobResult result;
  // Serves both readings. `result` is overwritten by each call, so the failed stage named further
  // down belongs to the last call.
  const PAGE_READER read = [&](CPage& page) {
    page.SetEnabledLanguages(options.languages);
    result = readpage::read_page(page, {}, line, times);
    return result.code;
  };
  LoadOptions load;
  load.dpi = options.dpi, load.languages = options.languages, load.auto_turn = true;
  LoadReport report;
  std::unique_ptr<CPage> printed, page;
  const SCAN_SOURCE scan = scan_of_file(options.image.c_str(), 0);
  RECERR code = ReadPage(scan, load, read, printed, &report);
  // Tested before `code`, since a page may exist although reading it failed, and the next lines
  // use `printed` in any case.
  if (!printed) throw std::runtime_error(options.image + " is no image");
  std::vector<std::string> readings;
  for (const PAGE_READING& reading : report.readings) readings.push_back(name_of(reading));
  const PRINTED_TEXT text{printed->GetLetters().letters(), readings};
  if (!code) {
    // Set only now, after the first reading, so that only the second one finds the true text and
    // compares. An .xy file is named in arg_p as well.
    name_file(arg_t, std::filesystem::absolute(options.truth).string());
    if (options.truth.ends_with(".xy")) name_file(arg_p, arg_t.value);
    name_file(arg_o, stem);
    // The page gets its pointer to `text` before it is read; `text` and `readings` stay alive
    // until this function ends, past the reading.
    code = ReadAgain(
        scan, report.readings.front(), [&](CPage& again) { return again.printed = &text, read(again); }, page);
  }
  line.clear();
  if (code) throw std::runtime_error(options.image + ": " + result.failed_stage + " failed");
  if (options.times) std::fputs(times.text().c_str(), stderr);
  if (!options.text.empty() && !printed->GetLetters().WriteText(options.text.c_str(), false, false))
    throw std::runtime_error(options.text + " cannot be written");
}

int run(const Options& options) {
  const TemporaryFolder folder;
  read_and_compare(options, folder / "page");

  std::ifstream file(folder / "page.gt.txt");
  // A file that could not be opened reads as empty, so a missing report ends in the error below
  // too.
  const std::string report{std::istreambuf_iterator(file), {}};
  if (report.empty()) throw std::runtime_error("the engine has written no report");
  const bool refused = report.starts_with("refused");
  std::fputs(report.c_str(), refused ? stderr : stdout);
  std::ifstream doubts(folder / "page.gt.doubts");
  // Without a file of doubts the first getline fails and nothing is printed.
  for (std::string doubt; std::getline(doubts, doubt);) std::fprintf(stderr, "%s\n", doubt.c_str());
  return refused ? FAILED : EXIT_SUCCESS;
}

}  // namespace

int main(int argc, char** argv) {
  readpage::set_threshold("diffstr_cfs_enabled=30");  // options may say otherwise
  const Options options = parse(argc, argv);
  try {
    return run(options);
  } catch (const std::exception& error) {
    std::fprintf(stderr, "cgtest: %s\n", error.what());
    return FAILED;
  }
}
