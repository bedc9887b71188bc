// How well words are read in drawn print, and what that costs beside labelling the same page.
//
//   word_reading_bench [PART OF A FACE'S NAME]
//
// A line for each face: words and word gaps right at four sizes, in thousandths, then the same with words judged by
// their letters alone: without dictionaries and without the trigrams of letters. No classifier has seen the faces of
// the second group. The last lines are a page of letters and one of nonsense: what searching costs where nothing is
// found.
#include <leptonica/allheaders.h>

#include <algorithm>
#include <cstdio>
#include <stdexcept>
#include <string>
#include <string_view>
#include <vector>

#include "Engine/classifiers/pack/language_pack.h"
#include "Orvel/recognize.h"
#include "bench/measuring.h"
#include "drawn/drawn_page.h"
#include "drawn/sample_text.h"
#include "host/page/page.h"

namespace zenk {
namespace {

constexpr f64 SIZES[] = {8, 10, 12, 14};  // points

struct FACE {
  const char* family;
  bool is_known;
};
constexpr FACE FACES[] = {
    {"Liberation Serif", true},
    {"Liberation Sans", true},
    {"DejaVu Serif", true},
    {"DejaVu Sans", true},
    {"C059", true},
    {"URW Bookman", true},
    {"FreeSerif", true},
    {"Liberation Mono", true},
    {"P052", false},
    {"PT Serif", false},
    {"Carlito", false},
    {"Gentium Basic", false},
};

struct TEXT {
  std::u16string characters;
  std::vector<bool> begins_word;  // of each character

  void add(char32_t code, bool begins) {
    characters += code == U'\u201c' || code == U'\u201d' ? u'"' : static_cast<char16_t>(code);
    begins_word.push_back(begins);
  }
};

TEXT true_text(const drawn::Drawing& drawing) {
  TEXT text;
  i32 word = -1;
  for (const drawn::Letter& letter : drawing.letters) {
    text.add(letter.character, static_cast<i32>(letter.word) != word);
    word = static_cast<i32>(letter.word);
  }
  return text;
}

TEXT read_text(const CImage& scan) {
  CPage page;
  for (const int image : {IMAGE_PREPROCESSED, IMAGE_PAGE_PARSE, IMAGE_OCR}) page.Attach(image, scan.Clone());
  CLetterCont letters;
  if (__OrvelRecognize(page, nullptr, nullptr, nullptr, letters, 0) != ERR_OK) return {};
  TEXT text;
  bool begins = true;
  for (const LETTER& letter : letters.letters()) {
    if (letter.code != ' ') text.add(letter.code, begins);
    begins = letter.code == ' ' || letter.marks & MARK_ENDS;
  }
  return text;
}

struct COUNTS {
  int words = 0, right_words = 0;
  int gaps = 0, right_gaps = 0;

  void add(const COUNTS& other) {
    words += other.words, right_words += other.right_words;
    gaps += other.gaps, right_gaps += other.right_gaps;
  }
};

int thousandths(int right, int all) { return all ? static_cast<int>(1000.0 * right / all + 0.5) : 0; }

// Follows both texts letter by letter. A word is right when it is read whole and alone.
COUNTS compare(const TEXT& truth, const TEXT& read) {
  const std::size_t rows = truth.characters.size(), columns = read.characters.size();
  std::vector<i32> same((rows + 1) * (columns + 1));  // letters in common from each place on
  const auto at = [&](std::size_t i, std::size_t k) -> i32& { return same[i * (columns + 1) + k]; };
  for (std::size_t i = rows; i-- > 0;)
    for (std::size_t k = columns; k-- > 0;)
      at(i, k) =
          truth.characters[i] == read.characters[k] ? at(i + 1, k + 1) + 1 : std::max(at(i + 1, k), at(i, k + 1));
  constexpr std::size_t LOST = ~std::size_t{0};
  std::vector<std::size_t> partner(rows, LOST);
  for (std::size_t i = 0, k = 0; i < rows && k < columns;) {
    if (truth.characters[i] == read.characters[k])
      partner[i++] = k++;
    else
      at(i + 1, k) >= at(i, k + 1) ? ++i : ++k;
  }

  COUNTS counts;
  const auto begins = [](const TEXT& text, std::size_t i) {
    return i >= text.characters.size() || text.begins_word[i];
  };
  for (std::size_t i = 0; i < rows;) {
    std::size_t end = i + 1;
    while (!begins(truth, end)) ++end;
    bool is_right = partner[i] != LOST && begins(read, partner[i]) && begins(read, partner[i] + end - i);
    for (std::size_t k = i + 1; k < end; ++k) is_right &= partner[k] == partner[k - 1] + 1 && !begins(read, partner[k]);
    ++counts.words;
    counts.right_words += is_right;
    if (end < rows && partner[end - 1] != LOST && partner[end] == partner[end - 1] + 1) {
      ++counts.gaps;
      counts.right_gaps += begins(read, partner[end]);
    }
    i = end;
  }
  return counts;
}

drawn::Drawing print(const char* family, f64 size) {
  drawn::Page page{.width = 420, .height = 595};
  drawn::Writer writer(static_cast<u64>(size));
  page.add(drawn::Text{.paragraphs = {{.text = writer.paragraph(20), .font = {.family = family, .size = size}}},
                       .columns = {{40, 40, 340, 515}}});
  return drawn::draw(page, {});
}

void judge(const FACE& face) {
  std::printf("%-18s%s", face.family, face.is_known ? " " : "*");
  LangPack& pack = language_pack();
  for (const bool with_language : {true, false}) {
    COUNTS all;
    for (const f64 size : SIZES) {
      const drawn::Drawing drawing = print(face.family, size);
      pack.dictionary_search = pack.second_trigrams = with_language;
      const COUNTS counts = compare(true_text(drawing), read_text(drawing.bw));
      if (with_language)
        std::printf("%5d %4d", thousandths(counts.right_words, counts.words),
                    thousandths(counts.right_gaps, counts.gaps));
      all.add(counts);
    }
    std::printf("  |%5d %4d", thousandths(all.right_words, all.words), thousandths(all.right_gaps, all.gaps));
  }
  pack.dictionary_search = pack.second_trigrams = true;
  std::printf("\n");
}

// Letters in any order: no word, and no end of the ways to read them.
drawn::Drawing nonsense(std::size_t letters) {
  drawn::Dice dice(1);
  std::string text;
  while (text.size() < letters) {
    for (u32 i = 3 + dice.below(9); i > 0; --i) text += static_cast<char>('a' + dice.below(26));
    text += ' ';
  }
  drawn::Page page{.width = 420, .height = 595};
  page.add(drawn::Text{.paragraphs = {{.text = text}}, .columns = {{40, 40, 340, 515}}});
  return drawn::draw(page, {});
}

void measure(const char* name, const drawn::Drawing& drawing) {
  const PixPtr pix = to_pix(drawing.bw);
  const f64 labelling = median_ms([&] {
    BOXA* boxes = pixConnCompBB(pix.get(), 8);
    boxaDestroy(&boxes);
  });
  const f64 reading = median_ms([&] { read_text(drawing.bw); });
  std::printf("%-10s %5zu letters  %6.1f ms  %5.0f labellings\n", name, drawing.letters.size(), reading,
              reading / labelling);
}

}  // namespace
}  // namespace zenk

int main(int argc, char** argv) {
  using namespace zenk;
  std::printf("words and gaps at ");
  for (const f64 size : SIZES) std::printf("%.0f ", size);
  std::printf("points | all | by letters alone; * unknown faces\n");
  read_text(print("Liberation Serif", 10).bw);  // loads what the engine knows
  for (const FACE& face : FACES)
    if (argc < 2 || std::string_view(face.family).find(argv[1]) != std::string_view::npos) try {
        judge(face);
      } catch (const std::runtime_error& error) {
        std::printf("%s\n", error.what());  // a font that is not installed
      }
  const drawn::Drawing text = print("Liberation Serif", 10);
  measure("text", text);
  measure("nonsense", nonsense(text.letters.size()));
}
