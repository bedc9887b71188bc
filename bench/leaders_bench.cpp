// How many leaders come back into the text: the dots to page numbers, the lines of forms.
//
//   leaders_bench [FOLDER]
//
// FOLDER holds pages (NAME.png) with their true text (NAME.txt), such as `bench/contents_pages FOLDER` makes. Without
// one, contents pages and forms are drawn. A line for each page or kind of page: leaders found, leaders printed, and
// others that are none. A leader counts when the words on both sides of it are right.
#include <algorithm>
#include <cstdio>
#include <filesystem>
#include <fstream>
#include <sstream>
#include <string>
#include <string_view>
#include <vector>

#include "Orvel/locate_zones.h"
#include "Orvel/post_process.h"
#include "Orvel/recognize.h"
#include "drawn/drawn_page.h"
#include "drawn/sample_text.h"
#include "host/base/settings.h"
#include "host/loading/page_load.h"

namespace zenk {
namespace {

// --- Texts ---

struct LED_LINE {
  // Both have been through plain(), so case, spaces and ASCII punctuation do not matter when they
  // are compared.
  std::string head, tail;  // letters and digits on either side of the leader

  // The tail has to be equal, but a misread letter in the head is forgiven if its first four or
  // last six characters agree: "lntroduction" is like "introduction" because both end in "uction".
  bool like(const LED_LINE& other) const {
    constexpr std::size_t BEGIN = 4;
    // A text shorter than six is taken whole, since the start cannot fall below zero.
    const auto end_of = [](std::string_view text) { return text.substr(std::max<std::size_t>(text.size(), 6) - 6); };
    return tail == other.tail &&
           (head.substr(0, BEGIN) == other.head.substr(0, BEGIN) || end_of(head) == end_of(other.head));
  }
};

std::string plain(std::string_view text) {
  std::string letters;
  // Bytes with the high bit set are kept, so letters beyond ASCII in UTF-8 are not dropped from
  // the comparison.
  for (const char c : text)
    if (std::isalnum(static_cast<unsigned char>(c)) || (c & 0x80)) letters += static_cast<char>(std::tolower(c));
  return letters;
}

// The first run of four dots, hyphens or underscores, with spaces between them or not; {npos, 0} without one.
std::pair<std::size_t, std::size_t> leader_in(std::string_view line) {
  constexpr int LEAST = 4;
  for (std::size_t begin = 0; begin < line.size(); ++begin) {
    if (std::string_view(".-_").find(line[begin]) == std::string_view::npos) continue;
    std::size_t end = begin;
    int count = 0;
    // Spaces are stepped over but move neither `count` nor `end`, so the run stops right after its
    // last mark. In "Intro . . . . 12" the result is {6, 13}.
    for (std::size_t i = begin; i < line.size() && (line[i] == line[begin] || line[i] == ' '); ++i)
      if (line[i] == line[begin]) ++count, end = i + 1;
    if (count >= LEAST) return {begin, end};
    begin = end;
  }
  return {std::string_view::npos, 0};
}

std::vector<LED_LINE> led_lines(const std::string& text) {
  std::vector<LED_LINE> found;
  std::istringstream lines(text);
  for (std::string line; std::getline(lines, line);) {
    const auto [begin, end] = leader_in(line);
    if (begin == std::string::npos) continue;
    // Only the first leader splits the line. Marks of a second one vanish in plain(), so "Street
    // ____ Number ____" gives "street" and "number".
    LED_LINE led{plain(line.substr(0, begin)), plain(line.substr(end))};
    // A row of marks with nothing before it, such as a dividing line, is no leader. An empty tail
    // is allowed, as after a label with one line behind it.
    if (!led.head.empty()) found.push_back(std::move(led));
  }
  return found;
}

struct COUNTS {
  // `others` are leaders that were read but match none of the printed ones.
  int found = 0, printed = 0, others = 0;

  void operator+=(const COUNTS& o) { found += o.found, printed += o.printed, others += o.others; }
  void print(const char* name) const {
    std::printf("%-32s %4d of %4d leaders, others %d\n", name, found, printed, others);
    std::fflush(stdout);
  }
};

// Starts with the leaders that were read and takes out one for each printed leader it finds.
// Without the erase, two equal printed lines could both be matched by one that was read. What
// remains are the others.
COUNTS compare(const std::string& truth, const std::string& read) {
  COUNTS counts;
  std::vector<LED_LINE> others = led_lines(read);
  for (const LED_LINE& line : led_lines(truth)) {
    ++counts.printed;
    const auto same = std::ranges::find_if(others, [&line](const LED_LINE& other) { return line.like(other); });
    if (same == others.end()) continue;
    others.erase(same);
    ++counts.found;
  }
  counts.others = static_cast<int>(others.size());
  return counts;
}

// Gives an empty text when a stage fails, so the printed leaders of that page count as missed. A
// page that cannot even be loaded is skipped by the callers and does not count.
std::string read(std::unique_ptr<CPage>& page) {
  if (locate_zones(*page, page->GetPageDescriptor(), 0, nullptr, nullptr) ||
      __OrvelRecognize(*page, nullptr, nullptr, nullptr, page->GetLetters(), 0) ||
      __OrvelPostProcess(static_cast<u32>(kGetSID()), *page, false, false, false, 0))
    return {};
  return page->GetLetters().Text();
}

// --- Pages of a folder ---

COUNTS judge_folder(const std::filesystem::path& folder) {
  std::vector<std::filesystem::path> files;
  for (const auto& entry : std::filesystem::directory_iterator(folder))
    if (entry.path().extension() == ".png") files.push_back(entry.path());
  // A directory is listed in no particular order; sorting keeps the output of two runs comparable.
  std::ranges::sort(files);
  COUNTS all;
  for (std::filesystem::path file : files) {
    std::unique_ptr<CPage> page;
    if (LoadPage(file.c_str(), 0, {}, page)) continue;
    std::stringstream truth;
    // Changes `file` itself, so it has to come after the image is loaded. Without a text file the
    // truth stays empty, and leaders read from the page count as others.
    truth << std::ifstream(file.replace_extension(".txt")).rdbuf();
    const COUNTS counts = compare(truth.str(), read(page));
    counts.print(file.stem().c_str());
    all += counts;
  }
  return all;
}

// --- Drawn pages ---

// Entries from `left` to the page numbers at the right, or labels with a line behind them.
struct DRAWN_PAGE {
  drawn::Page page;
  std::string truth;

  // Draws the text alone at ten pixels to the point and measures its box, so widths are exact to
  // about a tenth of a point. The text must produce a line, and only the first line is measured.
  f64 width_of(const std::string& text, const drawn::Font& font) const {
    drawn::Page alone;
    alone.add(drawn::Text{.paragraphs = {{.text = text, .font = font, .align = drawn::Align::left}},
                          .columns = {{0, 0, 500, 2 * font.size}}});
    constexpr i32 FINE = 10;  // pixels in a point
    return static_cast<f64>(drawn::draw(alone, {.dpi = 72 * FINE}).lines.front().box.width()) / FINE;
  }
  void add(const std::string& text, const drawn::Font& font, f64 x, f64 y) {
    page.add(drawn::Text{.paragraphs = {{.text = text, .font = font, .align = drawn::Align::left}},
                         .columns = {{x, y, 500 - x, 2 * font.size}}});
  }
};

constexpr f64 LEFT = 60, RIGHT = 440;

std::string repeated(std::string_view text, int count) {
  std::string all;
  for (; count > 0; --count) all += text;
  return all;
}

// `mark` repeats up to the page number: "." or ". ", "- ".
DRAWN_PAGE contents(const drawn::Font& font, std::string_view mark) {
  DRAWN_PAGE result;
  drawn::Writer writer(static_cast<u64>(font.size));
  // The x behind the marks makes the space at the end of ". " count as well. Taking off the width
  // of a lone x and dividing by 20 leaves the mean advance of one mark.
  const f64 step = (result.width_of(repeated(mark, 20) + "x", font) - result.width_of("x", font)) / 20;
  f64 y = 60;
  for (int i = 0; i < 20; ++i, y += 1.5 * font.size) {
    // Page numbers run from 3 to 183, so they have one to three digits.
    const std::string heading = writer.headline(), number = std::to_string(3 + i * i / 2);
    const f64 begin = LEFT + result.width_of(heading, font) + 0.3 * font.size;
    const f64 end = RIGHT - result.width_of(number, font);
    // A long heading leaves too little room for a leader; its row stays blank and is kept out of
    // the truth as well.
    if (end - begin < 8 * step) continue;
    // Rounded down, and the marks are then set flush right. With a step of 3, size 12, `begin` 200
    // and `end` 428, there is room for 74 marks, which start at 202.4 and stop 3.6 before the
    // number.
    const int count = static_cast<int>((end - 0.3 * font.size - begin) / step);
    result.add(heading, font, LEFT, y);
    result.add(repeated(mark, count), font, end - 0.3 * font.size - count * step, y);
    result.add(number, font, end, y);
    // The eight dots need not agree with the number drawn, as comparison looks only at the words
    // on both sides.
    result.truth += heading + " ........ " + number + '\n';
  }
  return result;
}

DRAWN_PAGE form(const drawn::Font& font, drawn::Pattern pattern) {
  constexpr const char* LABELS[][2] = {{"Name", ""},          {"Street", "Number"}, {"Town", "State"},
                                       {"Telephone", ""},     {"Born on", "in"},    {"Account", "Bank"},
                                       {"Date", "Signature"}, {"Remarks", ""},      {"First name", ""},
                                       {"Occupation", ""},    {"Employer", "since"}};
  const f64 width = pattern == drawn::Pattern::dotted ? 1 : 0.6;
  DRAWN_PAGE result;
  f64 y = 60;
  for (const auto& [first, second] : LABELS) {
    // Sets a label at `from` and rules a line from just behind it to `to`, slightly more than one
    // font size below `y`.
    const auto add_field = [&](const char* label, f64 from, f64 to) {
      result.add(label, font, from, y);
      const f64 line = y + 1.05 * font.size;
      result.page.add(drawn::Rule{{from + result.width_of(label, font) + 0.4 * font.size, line},
                                  {to, line},
                                  {.width = width, .pattern = pattern}});
    };
    // A label without a partner has a line across the whole width. In a pair the first line ends
    // at 245, five points before the second label.
    const bool is_whole = !*second;
    add_field(first, LEFT, is_whole ? RIGHT : 245);
    if (!is_whole) add_field(second, 250, RIGHT);
    // The line behind the second label is not recorded, since led_lines takes one leader from a
    // line of text. Underscores serve for dotted and dashed rules too, because the kind of mark is
    // not compared.
    result.truth += std::string(first) + " ________ " + second + '\n';
    y += 2.2 * font.size;
  }
  return result;
}

COUNTS judge_drawn() {
  COUNTS all;
  // Sums 24 pages for one kind of page: four faces, two sizes and three resolutions.
  const auto judge = [&all](const std::string& name, auto&& draw_page) {
    COUNTS counts;
    for (const char* face : {"Liberation Serif", "Liberation Sans", "Liberation Mono", "DejaVu Sans"})
      for (const f64 size : {9.0, 12.0})
        for (const i32 dpi : {150, 200, 300}) {
          const DRAWN_PAGE drawn = draw_page(drawn::Font{.family = face, .size = size});
          std::unique_ptr<CPage> page;
          if (LoadPage(drawn::draw(drawn.page, {.dpi = dpi}).bw, {}, page)) continue;
          counts += compare(drawn.truth, read(page));
        }
    counts.print(name.c_str());
    all += counts;
  };
  for (const char* mark : {".", ". ", " . ", "- "})
    judge("contents '" + std::string(mark) + "'", [mark](const drawn::Font& font) { return contents(font, mark); });
  judge("form, lines", [](const drawn::Font& font) { return form(font, drawn::Pattern::solid); });
  judge("form, dots", [](const drawn::Font& font) { return form(font, drawn::Pattern::dotted); });
  judge("form, dashes", [](const drawn::Font& font) { return form(font, drawn::Pattern::dashed); });
  return all;
}

}  // namespace
}  // namespace zenk

// The result is only printed; missed leaders do not change the exit status.
int main(int argc, char** argv) { (argc > 1 ? zenk::judge_folder(argv[1]) : zenk::judge_drawn()).print("all"); }
