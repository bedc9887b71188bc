// Whether underlined words come back as such, and as well read as without their underline.
//
//   underlines_bench [PART OF A CASE'S NAME [FOLDER FOR PICTURES]]
//
// The pages have underlined headings, phrases, single words and small print. A line for each case: underlined words,
// how many are recorded, how many others are recorded wrongly, how many of the underlined ones are misread, and how
// many of the same without their underlines; then both for the words beside them. With a name, each fault is listed,
// too.
#include <cmath>
#include <cstdio>
#include <map>
#include <string>
#include <vector>

#include "Orvel/locate_zones.h"
#include "Orvel/post_process.h"
#include "Orvel/recognize.h"
#include "drawn/dice.h"
#include "drawn/drawn_page.h"
#include "drawn/sample_text.h"
#include "host/base/settings.h"
#include "host/base/strings.h"
#include "host/image/leptonica_bridge.h"
#include "host/loading/page_load.h"
#include "host/page/word_fonts.h"

namespace zenk {
namespace {

// Where the underline runs: its middle below the baseline, and its width, in sizes of the type.
struct STYLE {
  const char* name;
  // With "usual" and type of 10 points, the middle lies 1.2 points below the baseline and the line
  // is 0.5 points thick.
  f64 depth, width;
  bool has_gaps = false;  // around letters that reach into it, as browsers draw it
};
constexpr STYLE STYLES[] = {
    {"usual", 0.12, 0.05},  // through the descenders
    {"close", 0.07, 0.06},  // letters stand on it
    {"low", 0.2, 0.05},     // along the ends of the descenders
    {"free", 0.29, 0.04},   // below them
    {"link", 0.13, 0.06, true},
};
constexpr const char* FACES[] = {"Liberation Serif", "Liberation Sans", "Liberation Mono", "DejaVu Sans", "C059",
                                 "Carlito"};
constexpr i32 RESOLUTIONS[] = {150, 200, 300};

// Mixes headlines and paragraphs from 18 points down to 8. Alignment follows weight: bold
// headlines are set left, and all else is justified, the plain headline of 11 points too.
drawn::Page text_page(const char* face, u64 seed) {
  drawn::Writer writer(seed);
  drawn::Text text{.columns = {{50, 50, 470, 740}}};
  const auto add = [&](std::string content, f64 size, bool bold, f64 above) {
    text.paragraphs.push_back({.text = std::move(content),
                               .font = {.family = face, .size = size, .bold = bold},
                               .align = bold ? drawn::Align::left : drawn::Align::justified,
                               .space_above = above});
  };
  add(writer.headline(), 18, true, 0);
  add(writer.paragraph(5), 11, false, 8);
  add(writer.headline(), 13, true, 14);
  add(writer.paragraph(6), 10, false, 6);
  add(writer.headline(), 11, false, 12);
  add(writer.paragraph(5), 12, false, 6);
  add(writer.paragraph(6), 8, false, 14);
  drawn::Page page;
  page.add(text);
  return page;
}

// An underline with gaps is interrupted at these characters.
constexpr std::string_view DESCENDERS = "gjpqy,;()Q";

struct UNDERLINED_PAGE {
  drawn::Page page;
  std::vector<bool> is_underlined;  // of each word
};

// Draws the plain page once to learn where its lines, words and letters lie, then adds the
// underlines to the page as rules in points, so that the result can be drawn at any resolution.
// Words are known by their index in that plain drawing, and is_underlined uses the same index.
class Underliner {
 public:
  // plain_ is drawn from the page before the body moves the page into result_. The style is held
  // by reference and must outlive this object.
  Underliner(drawn::Page page, const STYLE& style, u64 seed)
      : style_(style), plain_(drawn::draw(page, {.dpi = DPI})), dice_(seed) {
    result_.page = std::move(page);
    result_.is_underlined.resize(plain_.words.size());
  }

  // Goes through each line once, underlining it whole as a heading or else in scattered runs of
  // one to three words. It moves the result out, so it can be called only once.
  UNDERLINED_PAGE run() {
    for (const drawn::Line& line : plain_.lines) {
      // A short last line of a paragraph passes for a heading, in body text as well. One roll in
      // four leaves it to be treated like other lines.
      const bool is_heading = line.ends_paragraph && line.words <= 8 && dice_.below(4) > 0;
      for (i32 word = 0; word < line.words;) {
        const i32 run = is_heading ? line.words : 1 + static_cast<i32>(dice_.below(3));
        // A run stops at the end of its line: three words from word 7 of a line of nine end at 9.
        const i32 end = std::min(word + run, line.words);
        if (is_heading || dice_.below(5) == 0) underline(line, line.first_word + word, line.first_word + end);
        // Leaves at least one word between runs, so that two of them cannot join into one: after
        // words 0 and 1 the next run starts at 3.
        word = end + (is_heading ? 0 : 1);
      }
    }
    return std::move(result_);
  }

 private:
  // Boxes are in whole pixels, and at this resolution a pixel is only 0.12 points, which keeps the
  // ends of the rules close to the letters.
  static constexpr i32 DPI = 600;
  static constexpr f64 POINT = DPI / 72.0;

  // Takes the words from first up to but not including end, all on the given line. Positions are
  // turned from pixels into points, the unit of the page's rules.
  void underline(const drawn::Line& line, i32 first, i32 end) {
    const f64 size = line.size / POINT, y = line.from.y / POINT + style_.depth * size, width = style_.width * size;
    f64 from = plain_.words[first].box.left / POINT;
    const auto draw = [&](f64 to) {
      // Drops stretches no longer than the line is thick. Between two neighbouring descenders the
      // stretch can even be negative, as both keep their distance.
      if (to - from > width) result_.page.add(drawn::Rule{{from, y}, {to, y}, {.width = width}});
    };
    for (i32 word = first; word < end; ++word) {
      result_.is_underlined[word] = true;
      // Without gaps nothing is drawn here: the one rule after the loop runs from the first word
      // to the last, spaces included.
      if (!style_.has_gaps) continue;
      const drawn::Word& w = plain_.words[word];
      for (i32 i = w.first_letter; i < w.first_letter + w.letters; ++i) {
        const drawn::Letter& letter = plain_.letters[i];
        // Characters above 126 are ruled out before the cast to char, which could turn them into
        // one of the list.
        if (letter.character > 126 || DESCENDERS.find(static_cast<char>(letter.character)) == std::string_view::npos)
          continue;
        // The gap leaves one line width on either side of the letter. With a width of 0.6, a
        // letter from 100 to 105 ends the rule at 99.4, and it goes on at 105.6.
        draw(letter.box.left / POINT - width);
        from = letter.box.right / POINT + width;
      }
    }
    // The last stretch, or the whole underline when there were no gaps.
    draw(plain_.words[end - 1].box.right / POINT);
  }

  const STYLE& style_;
  const drawn::Drawing plain_;
  drawn::Dice dice_;
  UNDERLINED_PAGE result_;
};

// Stays empty where nothing was read, which counts as misread and not underlined.
struct READ_WORD {
  std::u16string text;
  bool underlined = false;
};

// What is read in the place of each word.
std::vector<READ_WORD> read(const drawn::Drawing& drawing) {
  // One entry for each drawn word, in the same order. If a step fails, all stay empty and the
  // whole page counts as misread.
  std::vector<READ_WORD> words(drawing.words.size());
  std::unique_ptr<CPage> page;
  if (LoadPage(drawing.bw, {}, page) != ERR_OK || locate_zones(*page, 0x40404, 0, nullptr, nullptr) != ERR_OK ||
      __OrvelRecognize(*page, nullptr, nullptr, nullptr, page->GetLetters(), 0) != ERR_OK ||
      __OrvelPostProcess(static_cast<u32>(kGetSID()), *page, false, false, false, 0) != ERR_OK)
    return words;
  const auto& m = page->transform;
  const std::vector<WORD_FONT> fonts = word_fonts(*page);
  for (std::size_t i = 0; i < words.size(); ++i) {
    const tagRECT& box = drawing.words[i].box;
    const f64 x = (box.left + box.right) / 2.0, y = (box.top + box.bottom) / 2.0;
    // The middle of the drawn word in the coordinates of the read page, where the boxes of
    // word_fonts are compared with it.
    const f64 px = x * m[0] + y * m[3] + m[6], py = x * m[1] + y * m[4] + m[7];
    for (const WORD_FONT& font : fonts)
      if (font.box.left <= px && px < font.box.right && font.box.top - 3 <= py && py < font.box.bottom + 3)
        words[i] = {font.text, font.underlined};
  }
  return words;
}

std::u16string true_text(const drawn::Drawing& drawing, const drawn::Word& word) {
  std::u16string text;
  for (i32 i = word.first_letter; i < word.first_letter + word.letters; ++i)
    text += static_cast<char16_t>(drawing.letters[i].character);
  return text;
}

// misread and misread_without are about the same underlined words, read with and without their
// underlines; the others_ pair is about the remaining words.
struct COUNTS {
  int underlined = 0, recorded = 0, wrongly = 0, misread = 0, misread_without = 0;
  int others_misread = 0, others_misread_without = 0;

  // A new count must be added here and in print, or the sums by style and the total will miss it.
  void operator+=(const COUNTS& o) {
    underlined += o.underlined, recorded += o.recorded, wrongly += o.wrongly;
    misread += o.misread, misread_without += o.misread_without;
    others_misread += o.others_misread, others_misread_without += o.others_misread_without;
  }
  void print(const char* name) const {
    std::printf("%-34s %5d underlined %5d recorded %4d wrongly %4d misread %4d without, others %4d %4d\n", name,
                underlined, recorded, wrongly, misread, misread_without, others_misread, others_misread_without);
    std::fflush(stdout);
  }
};

// Reads the same page with and without underlines and compares both with the true text, word by
// word. This relies on the rules leaving the number and order of the words unchanged.
COUNTS judge(const char* face, const STYLE& style, i32 dpi, bool lists_faults, const std::string& picture) {
  COUNTS counts;
  // For 200 dpi and a depth of 0.12 the seed is 212. The face is not part of it, so all faces
  // start from the same seed.
  const u64 seed = static_cast<u64>(dpi) + static_cast<u64>(style.depth * 100);
  const drawn::Page plain = text_page(face, seed);
  const UNDERLINED_PAGE underlined = Underliner(plain, style, seed).run();
  const drawn::Drawing drawing = drawn::draw(underlined.page, {.dpi = dpi});
  if (!picture.empty()) pixWrite(picture.c_str(), to_pix(drawing.bw).get(), IFF_PNG);
  const std::vector<READ_WORD> words = read(drawing), others = read(drawn::draw(plain, {.dpi = dpi}));
  for (std::size_t i = 0; i < words.size(); ++i) {
    const std::u16string truth = true_text(drawing, drawing.words[i]);
    const bool is_underlined = underlined.is_underlined[i];
    const bool misread = words[i].text != truth, misread_without = others[i].text != truth;
    counts.underlined += is_underlined;
    counts.recorded += is_underlined && words[i].underlined;
    counts.wrongly += !is_underlined && words[i].underlined;
    (is_underlined ? counts.misread : counts.others_misread) += misread;
    (is_underlined ? counts.misread_without : counts.others_misread_without) += misread_without;
    // Words misread both with and without the underline are not listed, since the underline made
    // no difference to them.
    if (lists_faults && (is_underlined != words[i].underlined || misread != misread_without)) {
      const tagRECT& box = drawing.words[i].box;
      // The place is in pixels of the underlined drawing. An entry with neither "lost", "wrong"
      // nor "as" is a word that was misread only without its underline.
      std::printf("  %5d %5d %s %s %s %s\n", box.left, box.top, is_underlined ? "_" : " ",
                  is_underlined == words[i].underlined ? "      "
                  : is_underlined                      ? "lost  "
                                                       : "wrong ",
                  utf8(truth).c_str(), misread ? ("as " + utf8(words[i].text)).c_str() : "");
    }
  }
  return counts;
}

}  // namespace
}  // namespace zenk

int main(int argc, char** argv) {
  using namespace zenk;
  COUNTS all;
  std::map<std::string, COUNTS> by_style;
  for (const char* face : FACES)
    for (const i32 dpi : RESOLUTIONS)
      for (const STYLE& style : STYLES) {
        const std::string name = std::string(face) + " " + std::to_string(dpi) + " " + style.name;
        // Part of the name is enough: "200 link" picks that case for each of the six faces, out of
        // 90 cases in all.
        if (argc > 1 && name.find(argv[1]) == std::string::npos) continue;
        const COUNTS counts = judge(face, style, dpi, argc > 1, argc > 2 ? argv[2] + ("/" + name) + ".png" : "");
        counts.print(name.c_str());
        by_style[style.name] += counts;
        all += counts;
      }
  // Sorted by name, not in the order of STYLES, and only for styles of which a case was run.
  for (const auto& [style, counts] : by_style) counts.print(style.c_str());
  all.print("all");
}
