// What the page's own letters bring: letters of faces that no classifier was trained on, read with amm and without.
//
//   learned_letters_bench [FAMILY... | SCAN...]
//
// One letter in ten is damaged. A line for each face: letters that are read wrongly without and with amm, those that
// amm has spoilt, and how many of these had been read surely, with their words. Then what amm costs, in labellings of
// the same page (pixConnCompBB): a page with 5,000 letters may cost 5, and twice the letters little more than twice. Of
// page images, which are named by their files, only the cost.
#include <leptonica/allheaders.h>

#include <algorithm>
#include <cstdio>
#include <ctime>
#include <filesystem>
#include <string>
#include <vector>

#include "Orvel/recognize.h"
#include "bench/measuring.h"
#include "drawn/sample_text.h"
#include "host/base/strings.h"
#include "host/base/threshold.h"
#include "host/loading/page_load.h"
#include "host/page/page.h"

namespace zenk {
namespace {

// Draws pages of generated text whose letters are known, has the recognizer read the same bitmap
// twice, with amm_debug_control at 0 and at 1, and compares both readings with the drawn truth.
// For errors, each reading is matched to the drawn letters by position, so that one index means
// the same letter in the drawing and in both results. For cost, the same reading is timed both
// ways and the difference divided by the time of a labelling. Arguments that exist as files are
// timed as scans, others are taken as font families; without arguments, built-in faces and then
// pages of three sizes are run.
drawn::Drawing draw_text(const drawn::Font& font, std::size_t letters) {
  constexpr f64 MARGIN = 40, WIDTH = 520;
  drawn::Writer writer(letters);
  drawn::Text text{.columns = {{MARGIN, MARGIN, WIDTH, 0}}};
  std::size_t characters = 0;
  // Spaces and punctuation count as characters, too, hence a fifth more than the letters wanted:
  // 6,000 letters need at least 7,200 characters.
  while (characters < letters * 6 / 5) {
    text.paragraphs.push_back({.text = writer.paragraph(6), .font = font});
    characters += text.paragraphs.back().text.size();
  }
  // An estimate: a character takes about 0.62 of the square of the font size. At 9 points, 7,200
  // characters give 7200 * 81 * 0.62 / 520 = 695, and 200 to spare. The column began with height
  // 0, so this must be set before the text is added.
  const f64 height = static_cast<f64>(characters) * font.size * font.size * 0.62 / WIDTH + 200;
  text.columns[0].height = height;
  drawn::Page page{.width = WIDTH + 2 * MARGIN, .height = height + 2 * MARGIN};
  page.add(text);
  return drawn::draw(page);
}

// Blots and scratches, in every tenth letter, within its box.
void damage_letters(drawn::Drawing& drawing) {
  constexpr std::size_t EACH = 10;
  constexpr i32 SPOTS = 12;
  // The seed is fixed, so that a drawing gets the same damage in each run.
  drawn::Dice dice(1);
  for (std::size_t i = 0; i < drawing.letters.size(); i += EACH) {
    const tagRECT& box = drawing.letters[i].box;
    const u32 height = static_cast<u32>(box.bottom - box.top), width = static_cast<u32>(box.right - box.left);
    for (i32 spot = 0; spot < SPOTS; ++spot) {
      // A letter 40 pixels high gets spots from 4 pixels up. The + 1 keeps the bound above 0 when
      // a letter is lower than 8 pixels.
      const i32 x = box.left + static_cast<i32>(dice.below(width)), y = box.top + static_cast<i32>(dice.below(height)),
                size = static_cast<i32>(height / 10 + dice.below(height / 8 + 1));
      const bool is_blot = dice.chance(0.4);
      for (i32 at_y = y; at_y < std::min(y + size, box.bottom); ++at_y)
        for (i32 at_x = x; at_x < std::min(x + size, box.right); ++at_x) {
          u8& byte = drawing.bw.row(at_y)[at_x / 8];
          // The leftmost pixel is the highest bit of its byte: x = 10 is bit 0x20 of byte 1.
          const u8 bit = static_cast<u8>(0x80 >> at_x % 8);
          byte = static_cast<u8>(is_blot ? byte | bit : byte & ~bit);
        }
    }
  }
}

// What was read at each drawn letter: the letter whose box holds its middle.
std::vector<const LETTER*> read_letters(const drawn::Drawing& drawing, CLetterCont& read) {
  // Letters that nothing was read for stay null, which is_right counts as wrong. The others point
  // into read, which must outlive the result.
  std::vector<const LETTER*> found(drawing.letters.size());
  std::vector<std::pair<i32, const LETTER*>> by_left;
  for (const LETTER& letter : read.letters())
    if (letter.code != ' ') by_left.emplace_back(letter.left, &letter);
  std::ranges::sort(by_left);
  constexpr i32 WIDEST = 200;  // pixels
  for (std::size_t i = 0; i < found.size(); ++i) {
    const tagRECT& box = drawing.letters[i].box;
    const i32 x = (box.left + box.right) / 2, y = (box.top + box.bottom) / 2;
    // Only boxes that begin at most WIDEST left of the middle can hold it: for x = 1000, those
    // with left from 800 to 1000. When several hold it, the last in this order wins.
    for (auto at = std::ranges::lower_bound(by_left, std::pair<i32, const LETTER*>{x - WIDEST, nullptr});
         at != by_left.end() && at->first <= x; ++at) {
      const LETTER& letter = *at->second;
      if (x < letter.left + letter.width && y >= letter.top && y < letter.top + letter.height) found[i] = &letter;
    }
  }
  return found;
}

// Curly quotes may be read as straight ones or as themselves.
bool is_right(const drawn::Letter& truth, const LETTER* read) {
  const char32_t c = truth.character;
  const char32_t plain = c == U'\u2019' || c == U'\u2018' ? U'\'' : c == U'\u201c' || c == U'\u201d' ? U'"' : c;
  return read && (read->code == plain || read->code == c);
}

void read_page(const CImage& scan, bool with_amm, CLetterCont& letters) {
  // Set on both paths, so that a reading doesn't inherit the choice of the one before.
  set_value("amm_debug_control", with_amm ? "1" : "0");
  CPage page;
  for (const int image : {IMAGE_PREPROCESSED, IMAGE_PAGE_PARSE, IMAGE_OCR}) page.Attach(image, scan.Clone());
  __OrvelRecognize(page, nullptr, nullptr, nullptr, letters, 0);
  free_orvel_data(page, false);
}

void count_errors(const char* family) {
  drawn::Drawing drawing = draw_text({.family = family, .size = 9}, 6000);
  // Done once, before both readings, so that they see the same damage.
  damage_letters(drawing);
  CLetterCont without, with;
  read_page(drawing.bw, false, without);
  read_page(drawing.bw, true, with);
  const auto before = read_letters(drawing, without), after = read_letters(drawing, with);
  // Judges the whole word as it was read without amm.
  const auto is_word_right = [&](std::size_t i) {
    const drawn::Word& word = drawing.words[drawing.letters[i].word];
    bool right = true;
    for (i32 k = word.first_letter; k < word.first_letter + word.letters; ++k)
      right = right && is_right(drawing.letters[k], before[k]);
    return right;
  };
  const auto word_of = [&](std::size_t i) {
    const drawn::Word& word = drawing.words[drawing.letters[i].word];
    std::u16string truth, read;
    for (i32 k = word.first_letter; k < word.first_letter + word.letters; ++k) {
      truth += static_cast<char16_t>(drawing.letters[k].character);
      read += after[k] ? static_cast<char16_t>(after[k]->code) : u'~';
    }
    return utf8(truth + u'>' + read);
  };
  int wrong_before = 0, wrong_after = 0, spoilt = 0, spoilt_surely = 0;
  std::string words;
  for (std::size_t i = 0; i < before.size(); ++i) {
    const bool was_right = is_right(drawing.letters[i], before[i]), is = is_right(drawing.letters[i], after[i]);
    wrong_before += !was_right, wrong_after += !is;
    // Mended letters show only in the totals: 120 wrong before, 90 after and 5 spoilt mean that 35
    // were mended.
    if (!was_right || is) continue;
    ++spoilt;
    // Confidence 0 stands for a sure reading here. before[i] can't be null, as was_right needs a
    // letter.
    if (before[i]->confidence != 0 || !is_word_right(i)) continue;
    ++spoilt_surely;
    words += ' ' + word_of(i);
  }
  std::printf("%-20s %7zu %7d %7d %7d %7d%s\n", family, before.size(), wrong_before, wrong_after, spoilt, spoilt_surely,
              words.c_str());
}

// Processor time, not time on the clock, and the best of five rounds, which other load disturbs
// least.
f64 seconds_of(const CImage& scan, bool with_amm) {
  f64 best = 1e9;
  for (int round = 0; round < 5; ++round) {
    CLetterCont letters;
    const std::clock_t start = std::clock();
    read_page(scan, with_amm, letters);
    best = std::min(best, static_cast<f64>(std::clock() - start) / CLOCKS_PER_SEC);
  }
  return best;
}

void measure_cost(const CImage& scan, const std::string& name) {
  const PixPtr pix = to_pix(scan);
  const f64 labelling = median_ms([&] {
    BOXA* boxes = pixConnCompBB(pix.get(), 8);
    boxaDestroy(&boxes);
  });
  const f64 without = 1000 * seconds_of(scan, false), with = 1000 * seconds_of(scan, true);
  std::printf("%s: a labelling %.1f ms, without amm %.0f ms, with it %.0f ms: %.1f labellings\n", name.c_str(),
              labelling, without, with, (with - without) / labelling);
}

void measure_drawn_page(std::size_t letters) {
  drawn::Drawing drawing = draw_text({.family = "P052", .size = 8}, letters);
  measure_cost(drawing.bw, std::to_string(drawing.letters.size()) + " letters");
}

bool measure_scan(const char* path) {
  std::unique_ptr<CPage> page;
  if (LoadPage(path, 0, {}, page)) return false;
  measure_cost(*page->GetImage(IMAGE_OCR), file_name(path));
  return true;
}

}  // namespace
}  // namespace zenk

int main(int argc, char** argv) {
  using namespace zenk;
  std::vector<const char*> families;
  // Scans are measured while the arguments are walked, before any face; one that can't be loaded
  // ends the run.
  for (int i = 1; i < argc; ++i)
    if (!std::filesystem::exists(argv[i]))
      families.push_back(argv[i]);
    else if (!measure_scan(argv[i]))
      return 1;
  if (argc == 1) families = {"P052", "PT Serif", "Carlito", "Open Sans", "Gentium Basic", "Courier Prime", "Vollkorn"};
  if (!families.empty())
    std::printf("%-20s %7s %7s %7s %7s %7s\n", "face", "letters", "without", "with", "spoilt", "surely");
  for (const char* family : families) count_errors(family);
  if (argc > 1) return 0;
  for (const std::size_t letters : {2500, 5000, 10000}) measure_drawn_page(letters);
}
