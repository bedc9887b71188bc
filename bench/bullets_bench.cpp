// How many signs of drawn lists come back as signs, and whether labels stay what they are.
//
//   bullets_bench [FOLDER FOR PICTURES]
//
// A line for each list: what was printed, how many of its items begin with a sign, and what they begin with.
#include <algorithm>
#include <cstdio>
#include <string>

#include "Orvel/locate_zones.h"
#include "Orvel/post_process.h"
#include "Orvel/recognize.h"
#include "drawn/drawn_page.h"
#include "host/base/settings.h"
#include "host/base/strings.h"
#include "host/image/leptonica_bridge.h"
#include "host/loading/page_load.h"

namespace zenk {
namespace {

// Draws the same short list again and again, each time with another sign or row of labels, at two
// type sizes and four scan qualities, then reads it back and looks only at what each line begins
// with. judge draws and scores one list, read_first_letters takes it from loading to
// post-processing, and main keeps two tallies for each quality. In the tally of signs a high count
// is good; in the tally of labels each sign counted is a letter or digit misread.
constexpr const char* ITEMS[] = {"the harbour at night",
                                 "letters from the archive",
                                 "wooden chairs and a table",
                                 "coal and its price",
                                 "old maps of the valley",
                                 "a lecture on birds",
                                 "boats",
                                 "the weather in spring"};
// list reads labels[i] for each item, so a vector of labels must hold at least this many entries;
// each row of LABELS has eight.
constexpr int ITEM_COUNT = std::size(ITEMS);
constexpr const char* SIGNS[] = {"•", "▪", "■", "◆", "➢", "✓", "○", "❑", "►", "–"};
// A line counts when it begins with any of these codes, not only with the sign that was drawn: a •
// that comes back as 0x25CF still counts.
constexpr u16 SIGN_CODES[] = {0x2756, 0x2713, 0x2666, 0x21D2, 0x25CA, 0x25BA, 0x2022, 0x2751, 0xB7,
                              0x25CF, 0x25CB, 0x220E, 0x25A0, 0x25AA, 0x27A2, '-',    0x2013};
constexpr std::string_view LABELS[] = {"a b c d e f g h", "1 2 3 4 5 6 7 8", "A B C D 1 2 3 4", "i v x l i v x l"};

drawn::Page list(f64 size, const std::vector<std::string>& labels) {
  drawn::Text text{.columns = {{60, 60, 400, 600}}};
  for (int i = 0; i < ITEM_COUNT; ++i)
    text.paragraphs.push_back(
        {.text = ITEMS[i], .font = {.family = "DejaVu Sans", .size = size}, .indent = 18, .label = labels[i]});
  drawn::Page page;
  page.add(text);
  return page;
}

// What each line of the page begins with.
std::u16string read_first_letters(const drawn::Drawing& drawing) {
  std::unique_ptr<CPage> page;
  // Each step works on what the one before left in the page, and the first result that is not zero
  // ends the chain. The empty string then gives no signs, while judge still adds all the items.
  if (LoadPage(drawing.bw, {}, page) || locate_zones(*page, page->GetPageDescriptor(), 0, nullptr, nullptr) ||
      __OrvelRecognize(*page, nullptr, nullptr, nullptr, page->GetLetters(), 0) ||
      __OrvelPostProcess(static_cast<u32>(kGetSID()), *page, false, false, false, 0))
    return {};
  std::u16string firsts;
  // True at the start because no line end comes before the first letter of the page.
  bool starts_line = true;
  for (const LETTER& letter : page->GetLetters().letters()) {
    if (starts_line) firsts += static_cast<char16_t>(letter.code);
    starts_line = letter.marks & MARK_LINE_END;
  }
  return firsts;
}

struct SCANS {
  const char* name;
  drawn::Scan scan;
};
const SCANS SCANNED[] = {{"clean", {}},
                         {"coarse", {.dpi = 200}},
                         {"fine", {.dpi = 400, .skew = -1}},
                         {"worn", {.skew = 0.7, .specks = 0.0005, .darkness = 0.35}}};

struct COUNTS {
  int items = 0, signs = 0;
};

void judge(const std::string& name, const drawn::Scan& scan, f64 size, const std::vector<std::string>& labels,
           const char* folder, COUNTS& counts) {
  const drawn::Drawing drawing = drawn::draw(list(size, labels), scan);
  // The sign is part of the file name, as in "clean 9 points ▪.png", so the lists do not overwrite
  // each other.
  if (folder) pixWrite((std::string(folder) + "/" + name + ".png").c_str(), to_pix(drawing.bw).get(), IFF_PNG);
  const std::u16string firsts = read_first_letters(drawing);
  const int signs = static_cast<int>(std::ranges::count_if(
      firsts, [](char16_t c) { return std::ranges::find(SIGN_CODES, c) != std::end(SIGN_CODES); }));
  counts.items += ITEM_COUNT, counts.signs += signs;
  std::printf("%-26s %d of %d begin with a sign: %s\n", name.c_str(), signs, ITEM_COUNT, utf8(firsts).c_str());
}

}  // namespace
}  // namespace zenk

int main(int argc, char** argv) {
  using namespace zenk;
  const char* const folder = argc > 1 ? argv[1] : nullptr;
  for (const auto& [quality, scan] : SCANNED) {
    COUNTS signs, labels;
    for (const int size : {9, 11}) {
      const std::string name = std::string(quality) + " " + std::to_string(size) + " points ";
      for (const char* sign : SIGNS)
        judge(name + sign, scan, size, std::vector<std::string>(ITEM_COUNT, sign), folder, signs);
      for (const std::string_view row : LABELS) {
        std::vector<std::string> changing;
        // A step of two skips the blanks: "a b c" gives "a" at 0, "b" at 2 and "c" at 4. Labels
        // must therefore be one byte long.
        for (std::size_t i = 0; i < row.size(); i += 2) changing.emplace_back(row.substr(i, 1));
        // First and last label name the row: "ah", "18", "A4" and "il".
        judge(name + changing.front() + changing.back(), scan, size, changing, folder, labels);
      }
    }
    std::printf("%s: signs %d of %d, labels taken for signs %d of %d\n", quality, signs.signs, signs.items,
                labels.signs, labels.items);
  }
}
