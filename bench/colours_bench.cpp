// Which colours come back from pages whose colours are known: of words, of black letters, and of boxes and cells.
//
//   colours_bench [PAGES [verbose]]
//
// Each page is drawn with colours of its own, scanned a little blurred, loaded and read. A colour is right when no
// component is farther away than the limit named in the heading.
#include <algorithm>
#include <chrono>
#include <cstdio>
#include <cstdlib>
#include <memory>
#include <string>

#include "Engine/cpparse/palettes/colour_distance.h"
#include "Orvel/locate_zones.h"
#include "Orvel/post_process.h"
#include "Orvel/recognize.h"
#include "drawn/drawn_page.h"
#include "drawn/sample_pages.h"
#include "host/base/settings.h"
#include "host/loading/page_load.h"

namespace zenk {
namespace {

// Draws pages whose colours are known, has them loaded and read in colour, and looks up by
// position what came back for each word, black letter, box and table cell. run goes through the
// pages: read does the recognition, then judge_words and judge_fills compare the drawn truth with
// the page and add to a Scores. Each page has a Scores of its own for its line, which is then
// added to the total. Text and fills have limits of their own, and is_near applies them.
constexpr i32 WORD_LIMIT = 40, FILL_LIMIT = 24;

struct Score {
  i32 right = 0, all = 0;
  void add(bool is_right) { right += is_right, ++all; }
  // A page without anything of a kind shows 100 for it, so its line does not look like a failure.
  f64 percent() const { return all > 0 ? 100.0 * right / all : 100; }
};

struct Scores {
  Score words, light_words, black_letters, boxes, cells;
  f64 seconds = 0;  // after loading
};

bool is_near(u32 colour, RGB8 truth, i32 limit) {
  // Values from NO_COLOUR upwards stand for no real colour and must not be unpacked; they count as
  // wrong.
  if (colour >= NO_COLOUR) return false;
  const RGB8 c = unpacked_colour(colour);
  // The worst component decides. Against 200, 40, 40 a found 230, 40, 70 is 30 away: right for a
  // word, wrong for a fill.
  return std::max({std::abs(c.r - truth.r), std::abs(c.g - truth.g), std::abs(c.b - truth.b)}) <= limit;
}

bool is_same_area(const tagRECT& a, const tagRECT& b) {
  const tagRECT common = intersection(a, b);
  const auto area = [](const tagRECT& r) { return r.is_empty() ? 0.0 : static_cast<f64>(r.width()) * r.height(); };
  // The overlap must cover more than 85 percent of the larger area, so a small box inside a big
  // one does not match. For 100 by 100 against 100 by 90 inside it, 9000 is more than 8500 and
  // they match. Empty areas count as 0 and match nothing.
  return area(common) > 0.85 * std::max(area(a), area(b));
}

// Where the middle of the host's letter lies.
const LETTER* letter_at(const std::vector<LETTER>& letters, const tagRECT& box) {
  for (const LETTER& letter : letters) {
    const i32 x = letter.left + letter.width / 2, y = letter.top + letter.height / 2;
    // The right and lower edges are outside, so a middle on the border of two adjoining boxes
    // belongs to one of them only. Spaces are passed over, and the first match wins.
    if (letter.code != ' ' && x >= box.left && x < box.right && y >= box.top && y < box.bottom) return &letter;
  }
  return nullptr;
}

void judge_words(const drawn::Drawing& truth, CPage& page, bool verbose, Scores& scores) {
  const CLetterCont& letters = page.GetLetters();
  for (const drawn::Word& word : truth.words) {
    const RGB8 colour = truth.letters[word.first_letter].colour;
    // Black words are left to the second loop, which judges them letter by letter.
    if (colour == RGB8{}) continue;
    u32 found = NO_COLOUR;
    std::string text;
    for (i32 i = word.first_letter; i < word.first_letter + word.letters; ++i) {
      text += static_cast<char>(truth.letters[i].character);
      const LETTER* letter = letter_at(letters.letters(), truth.letters[i].box);
      // The first letter that has a colour speaks for the whole word. If no letter is found or
      // none has a colour, found stays NO_COLOUR and the word is wrong.
      if (letter && found >= NO_COLOUR) found = letters.colour(letter->fg_colour);
    }
    const bool is_right = is_near(found, colour, WORD_LIMIT);
    (colour == RGB8{255, 255, 255} ? scores.light_words : scores.words).add(is_right);
    if (verbose && !is_right)
      std::printf("  %-20s %3d %3d %3d  found %06x (BGR)\n", text.c_str(), colour.r, colour.g, colour.b, found);
  }
  for (const drawn::Letter& letter : truth.letters) {
    if (letter.colour != RGB8{}) continue;
    // Black letters that were not found at all are not counted, so this score is about colour and
    // not about reading.
    if (const LETTER* found = letter_at(letters.letters(), letter.box)) {
      const u32 colour = letters.colour(found->fg_colour);
      // No colour is as good as black here: both leave the letter as it was printed.
      scores.black_letters.add(colour >= NO_COLOUR || colour == 0);
    }
  }
}

void judge_fills(const drawn::Drawing& truth, const CPage& page, bool verbose, Scores& scores) {
  const auto fill_of = [&page](const drawn::Fill& fill) {
    // A negative row marks a box, which is looked for among the frames; the other fills are cells
    // and are looked for in the tables.
    for (int i = 0; i < page.FrameCount() && fill.row < 0; ++i)
      if (is_same_area(page.Frame(i).rect, fill.box)) return page.Frame(i).fill;
    for (int i = 0; i < page.OCRZoneCount() && fill.row >= 0; ++i) {
      const CZone& zone = page.OCRZone(i);
      for (int n = 0; zone.table && n < zone.table->GetCellNumber(); ++n) {
        tagRECT rect;
        zone.table->GetCellRect(n, rect);
        // Cells are measured from the corner of their zone: in a zone whose left edge is at 100, a
        // cell at 30 lies at 130 on the page.
        const tagRECT on_page{rect.left + zone.rect.left, rect.top + zone.rect.top, rect.right + zone.rect.left,
                              rect.bottom + zone.rect.top};
        if (is_same_area(on_page, fill.box)) return zone.table->GetCellColor(n);
      }
    }
    return DEFAULT_COLOUR;
  };
  for (const drawn::Fill& fill : truth.fills) {
    const u32 found = fill_of(fill);
    const bool is_right = is_near(found, fill.colour, FILL_LIMIT);
    (fill.row < 0 ? scores.boxes : scores.cells).add(is_right);
    if (verbose && !is_right)
      std::printf("  %s %d %d  %3d %3d %3d  found %06x (BGR)\n", fill.row < 0 ? "box" : "cell", fill.row, fill.column,
                  fill.colour.r, fill.colour.g, fill.colour.b, found);
  }
}

bool read(CPage& page) {
  const u32 session = static_cast<u32>(kGetSID());
  return locate_zones(page, page.GetPageDescriptor(), 0, nullptr, nullptr) == ERR_OK &&
         __OrvelRecognize(page, nullptr, nullptr, nullptr, page.GetLetters(), 0) == ERR_OK &&
         __OrvelPostProcess(session, page, false, false, false, 0) == ERR_OK;
}

void print(const char* name, const Scores& s) {
  std::printf("%-6s %6.1f %6.1f %6.1f %6.1f %6.1f %7.3f\n", name, s.words.percent(), s.light_words.percent(),
              s.black_letters.percent(), s.boxes.percent(), s.cells.percent(), s.seconds);
}

void run(int pages, bool verbose) {
  // Set before the first page is loaded, so that it holds for loading and reading alike.
  zTorSetIntSettingU8(kGetSID(), "Kernel.Img.RetainColor", 1);
  std::printf("page    words  light  black  boxes  cells  seconds   (percent; words within %d, fills within %d)\n",
              WORD_LIMIT, FILL_LIMIT);
  Scores all;
  for (int seed = 1; seed <= pages; ++seed) {
    const drawn::Drawing truth =
        drawn::draw(drawn::colours_page(static_cast<u32>(seed)), {.colour = true, .grain = 3, .blur = 1.2});
    std::unique_ptr<CPage> page;
    if (LoadPage(truth.colour, {.dpi = 300, .colour = true}, page) != ERR_OK) return;
    const auto start = std::chrono::steady_clock::now();
    // A page that fails is still judged, by whatever it holds by then.
    if (!read(*page)) std::printf("page %d cannot be read\n", seed);
    Scores own;
    own.seconds = std::chrono::duration<f64>(std::chrono::steady_clock::now() - start).count();
    judge_words(truth, *page, verbose, own);
    judge_fills(truth, *page, verbose, own);
    print(std::to_string(seed).c_str(), own);
    const auto add = [](Score& to, const Score& from) { to.right += from.right, to.all += from.all; };
    // Counts are added, not percentages, so a page weighs as much as it has words: 1 of 2 and 8 of
    // 8 give 90 percent, not 75. Only the seconds are a mean.
    add(all.words, own.words), add(all.light_words, own.light_words), add(all.black_letters, own.black_letters);
    add(all.boxes, own.boxes), add(all.cells, own.cells);
    all.seconds += own.seconds / pages;
  }
  print("all", all);
}

}  // namespace
}  // namespace zenk

// Any second argument turns on the list of misses, whatever it says.
int main(int argc, char** argv) { zenk::run(argc > 1 ? std::atoi(argv[1]) : 12, argc > 2); }
