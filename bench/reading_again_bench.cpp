// What it costs to read a scan again, and how many words that wins.
//
//   reading_again_bench [PAGE...]
//
// A line for each page image named on the command line or, without any, for drawn pages in coarse, soft and grainy
// print: how long one reading takes and how long all that ReadPage has made of it, how many readings have voted, and
// the words that came from others than the first. Of drawn pages also the true words that were found before and
// afterwards.
#include <cstdio>
#include <map>
#include <memory>
#include <string>

#include "Orvel/recognize.h"
#include "bench/measuring.h"
#include "drawn/sample_text.h"
#include "host/loading/page_reading.h"
#include "host/loading/text_sense.h"
#include "host/page/printed_text.h"

namespace zenk {
namespace {

RECERR read(CPage& page) {
  const RECERR code = __OrvelRecognize(page, nullptr, nullptr, nullptr, page.GetLetters(), 0);
  free_orvel_data(page, false);
  return code;
}

using WORD_COUNTS = std::map<std::u16string, int>;

WORD_COUNTS words_of(const drawn::Drawing& drawing) {
  WORD_COUNTS counts;
  for (const drawn::Word& word : drawing.words) {
    std::u16string text;
    for (i32 i = 0; i < word.letters; ++i)
      text += static_cast<char16_t>(drawing.letters[static_cast<std::size_t>(word.first_letter + i)].character);
    ++counts[text];
  }
  return counts;
}

int count_found(WORD_COUNTS left, CPage& page) {
  int found = 0;
  for_each_word(page.GetLetters(), [&](std::span<const LETTER> letters) {
    std::u16string text;
    for (const LETTER& letter : letters) text += static_cast<char16_t>(letter.code);
    found += left[text]-- > 0;
  });
  return found;
}

template <class WORK>
f64 seconds(WORK&& work) {
  const auto start = std::chrono::steady_clock::now();
  work();
  return std::chrono::duration<f64>(std::chrono::steady_clock::now() - start).count();
}

void measure(const std::string& name, const SCAN_SOURCE& scan, const WORD_COUNTS& truth) {
  std::unique_ptr<CPage> once, page;
  LoadReport report;
  const f64 one = seconds([&] {
    if (scan.load({}, once, nullptr) == ERR_OK) read(*once);
  });
  const f64 all = seconds([&] { ReadPage(scan, {}, read, page, &report); });
  if (!once || !page) return std::printf("%s cannot be read\n", name.c_str()), void();
  int others = 0;
  for_each_word(page->GetLetters(), [&](std::span<const LETTER> word) { others += reading_of(word.front()) > 0; });
  std::printf("%-24s %5.2f s once  %5.2f s in all  %zu readings  %3d words of others", name.c_str(), one, all,
              report.readings.size(), others);
  if (!truth.empty()) std::printf("  %d, then %d right", count_found(truth, *once), count_found(truth, *page));
  std::printf("\n");
}

drawn::Drawing print(const char* family, const drawn::Scan& scan) {
  drawn::Page page{.width = 420, .height = 595};
  page.add(drawn::Text{.paragraphs = {{.text = drawn::Writer(1).paragraph(20), .font = {.family = family}}},
                       .columns = {{40, 40, 340, 515}}});
  return drawn::draw(page, scan);
}

}  // namespace
}  // namespace zenk

int main(int argc, char** argv) {
  using namespace zenk;
  for (int i = 1; i < argc; ++i) measure(file_name(argv[i]), scan_of_file(argv[i], 0), {});
  if (argc > 1) return 0;
  const struct {
    const char *name, *family;
    drawn::Scan scan;
  } pages[] = {{"coarse", "Liberation Serif", {.dpi = 150, .grey = true, .grain = 30, .blur = 1}},
               {"soft", "DejaVu Sans", {.dpi = 150, .grey = true, .grain = 20, .blur = 1.4}},
               {"grainy", "Liberation Serif", {.dpi = 200, .grey = true, .grain = 60, .blur = 1.2}}};
  for (const auto& [name, family, scan] : pages) {
    const drawn::Drawing drawing = print(family, scan);
    const SCAN_SOURCE source{[&](const LoadOptions& how, std::unique_ptr<CPage>& page, LoadReport* report) {
                               return LoadPage(drawing.grey, how, page, report);
                             },
                             [&](CImage& image) { return image = drawing.grey, ERR_OK; }};
    measure(name, source, words_of(drawing));
  }
}
