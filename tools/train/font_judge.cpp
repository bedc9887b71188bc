// How well the setting of words is told: drawn pages in families that nothing was learned from, with bold and italic
// words inside regular text, and headings and notes of other sizes. Other pages have few bold words: headings, the
// first words of paragraphs, and single ones.
#include <algorithm>
#include <array>
#include <cmath>
#include <cstdio>
#include <cstdlib>
#include <string>

#include "Orvel/locate_zones.h"
#include "Orvel/recognize.h"
#include "drawn/sample_text.h"
#include "host/loading/page_load.h"
#include "host/page/word_fonts.h"
#include "tools/train/counting_pages.h"
#include "tools/train/step.h"

namespace zenk::train {
namespace {

struct Family {
  const char* name;
  FACE face;
};
constexpr Family FAMILIES[] = {{"P052", FACE::serif},
                               {"PT Serif", FACE::serif},
                               {"Carlito", FACE::sans},
                               {"Open Sans", FACE::sans},
                               {"Vollkorn", FACE::serif},
                               {"Gentium Basic", FACE::serif},
                               {"TeX Gyre Cursor", FACE::fixed},
                               {"Inter", FACE::sans}};

// Some words in bold and some in italic type, alone and a few in a row.
std::string with_emphasis(const std::string& text, drawn::Dice& dice) {
  std::string marked;
  std::size_t at = 0;
  while (at < text.size()) {
    std::size_t end = at;
    const u32 kind = dice.below(25);
    for (u32 words = kind < 2 ? 1 + dice.below(4) : 1; words > 0 && end < text.size(); --words)
      end = std::min(text.find(' ', end + 1), text.size());
    const std::string words = text.substr(at, end - at);
    marked += kind == 0 ? "<b>" + words + "</b>" : kind == 1 ? "<i>" + words + "</i>" : words;
    at = end;
  }
  return marked;
}

// Lines by the size of their type. Every second page is set closer or wider than usual.
f64 leading_of(i32 round) { return round % 2 == 0 ? 1.2 : 1.1 + drawn::Dice(static_cast<u64>(round)).below(5) * 0.07; }

drawn::Drawing emphasis_page(i32 number, f64 leading, const Family& family) {
  using namespace drawn;
  Dice dice(static_cast<u64>(number) * 104729 + 3);
  Writer writer(static_cast<u64>(number) + 77);
  const f64 size = 8.5 + dice.below(8) / 2.0;
  std::vector<Paragraph> text;
  text.push_back({.text = writer.headline(),
                  .font = {.family = family.name, .size = size * 2, .bold = dice.below(2) == 0},
                  .align = Align::left,
                  .heading = true});
  for (i32 i = 0; i < 40; ++i) {
    if (i % 4 == 2)
      text.push_back({.text = writer.headline(),
                      .font = {.family = family.name, .size = size + 2, .bold = true},
                      .align = Align::left,
                      .space_above = 6,
                      .heading = true});
    text.push_back({.text = with_emphasis(writer.paragraph(5), dice),
                    .font = {.family = family.name, .size = size},
                    .leading = leading});
  }
  std::vector<Paragraph> notes;
  for (i32 i = 0; i < 3; ++i)
    notes.push_back({.text = writer.paragraph(3), .font = {.family = family.name, .size = size - 1.5}});
  Page page;
  page.add(Text{.paragraphs = std::move(text), .columns = {{60, 60, 475, 620}}});
  page.add(Text{.paragraphs = std::move(notes), .columns = {{60, 700, 475, 80}}});
  return draw(page, {.dpi = 300, .darkness = 0.35 + dice.below(30) / 100.0, .seed = static_cast<u32>(number) + 1});
}

// In small and in large type, as books for children and handouts have it.
drawn::Drawing sparse_page(i32 number, i32 round, const Family& family) {
  using namespace drawn;
  constexpr f64 SIZES[] = {10, 14, 12, 16};
  Dice dice(static_cast<u64>(number) * 7919 + 5);
  Writer writer(static_cast<u64>(number) + 990);
  const f64 size = SIZES[round % std::size(SIZES)];
  std::vector<Paragraph> text;
  for (i32 i = 0; i < 30; ++i) {
    if (i % 5 == 0)
      text.push_back({.text = writer.headline(),
                      .font = {.family = family.name, .size = std::max(size * 1.2, 14.0), .bold = true},
                      .align = Align::left,
                      .space_above = 8,
                      .heading = true});
    std::string body = writer.paragraph(4);
    const std::size_t middle = body.find(' ', body.size() / 2), end = body.find(' ', middle + 1);
    if (i % 5 == 1) body = "<b>" + writer.headline() + ".</b> " + body;
    if (i % 5 == 3 && end != body.npos)
      body = body.substr(0, middle + 1) + "<b>" + body.substr(middle + 1, end - middle - 1) + "</b>" + body.substr(end);
    text.push_back({.text = body, .font = {.family = family.name, .size = size}});
  }
  Page page;
  page.add(Text{.paragraphs = std::move(text), .columns = {{60, 60, 475, 720}}});
  return draw(page, {.dpi = 300, .darkness = 0.35 + dice.below(30) / 100.0, .seed = static_cast<u32>(number) + 1});
}

enum {
  WORDS,
  BOLD,
  ITALIC,
  SIZE,
  USUAL_WORDS,  // of pages with the usual leading; of these:
  USUAL_SIZE,
  FACE_OF_WORD,
  BOLD_WORDS,
  BOLD_MISSED,
  ITALIC_WORDS,
  ITALIC_MISSED,
  FIELDS
};
using Counts = std::array<u32, FIELDS>;

struct SPARSE_COUNTS {
  u32 bold = 0, found = 0, others = 0, called_bold = 0;

  void add(const Counts& counts) {
    const u32 right = counts[BOLD], missed = counts[BOLD_MISSED];
    bold += counts[BOLD_WORDS], found += counts[BOLD_WORDS] - missed;
    others += counts[WORDS] - counts[BOLD_WORDS], called_bold += counts[WORDS] - right - missed;
  }
};

void tell(const drawn::Drawing& drawing, const drawn::Word& word, const drawn::Font& font, const WORD_FONT& found) {
  std::string text;
  for (i32 i = 0; i < word.letters; ++i) text += static_cast<char>(drawing.letters[word.first_letter + i].character);
  std::printf("%-14s %4.1f %d%d as %-5s %4.1f %d%d at %d %d: %s\n", font.family.c_str(), font.size, font.bold,
              font.italic, face_name(found.face), found.points, found.bold, found.italic, word.box.left, word.box.top,
              text.c_str());
}

Counts compare(const drawn::Drawing& drawing, const std::vector<WORD_FONT>& found, FACE face, bool is_usual,
               bool shows_faults) {
  Counts counts{};
  for (const drawn::Word& word : drawing.words) {
    const auto at = std::ranges::find_if(found, [&](const WORD_FONT& one) {
      const i32 x = (one.box.left + one.box.right) / 2, y = (one.box.top + one.box.bottom) / 2;
      return x >= word.box.left && x < word.box.right && y >= word.box.top && y < word.box.bottom;
    });
    if (at == found.end()) continue;
    const drawn::Letter& letter = drawing.letters[word.first_letter];
    const drawn::Font& font = drawing.fonts[letter.font];
    ++counts[WORDS];
    counts[BOLD] += at->bold == font.bold;
    counts[ITALIC] += at->italic == font.italic;
    const bool size_is_right = std::abs(at->points - font.size) <= 0.5;
    counts[SIZE] += size_is_right;
    if (is_usual) ++counts[USUAL_WORDS], counts[USUAL_SIZE] += size_is_right;
    counts[FACE_OF_WORD] += at->face == face;
    counts[BOLD_WORDS] += font.bold, counts[BOLD_MISSED] += font.bold && !at->bold;
    counts[ITALIC_WORDS] += font.italic, counts[ITALIC_MISSED] += font.italic && !at->italic;
    if (shows_faults && (at->bold != font.bold || at->italic != font.italic || at->face != face || !size_is_right))
      tell(drawing, word, font, *at);
  }
  return counts;
}

void judge_fonts(const TrainingJob& job) {
  const i32 rounds = job.quick ? 1 : 4;
  const bool shows_faults = std::getenv("ZENK_SHOW_FAULTS") != nullptr;
  const i32 families = static_cast<i32>(std::size(FAMILIES));
  const std::vector<u32> answers = in_processes(job.threads, 2 * rounds * families, [&](i32 item) {
    const Family& family = FAMILIES[item % families];
    const i32 round = item / families;
    const bool is_sparse = round >= rounds;
    const drawn::Drawing drawing =
        is_sparse ? sparse_page(item, round - rounds, family) : emphasis_page(item, leading_of(round), family);
    LoadOptions options;
    options.deskew = false;
    std::unique_ptr<CPage> page;
    std::vector<u32> answer{static_cast<u32>(is_sparse ? families + 1 : item % families)};
    Counts counts{};
    if (!LoadPage(drawing.bw, options, page) && !locate_zones(*page, page->GetPageDescriptor(), 0, nullptr, nullptr) &&
        !__OrvelRecognize(*page, nullptr, nullptr, nullptr, page->GetLetters(), 0) && !convert_letters(0, *page))
      counts = compare(drawing, word_fonts(*page), family.face, round % 2 == 0, shows_faults);
    std::fflush(stdout);
    answer.insert(answer.end(), counts.begin(), counts.end());
    return answer;
  });
  std::vector<Counts> sums(std::size(FAMILIES) + 1);
  SPARSE_COUNTS sparse;
  for (std::size_t at = 0; at + FIELDS < answers.size(); at += FIELDS + 1) {
    if (answers[at] >= sums.size()) {
      Counts counts;
      std::copy_n(answers.begin() + static_cast<std::ptrdiff_t>(at) + 1, FIELDS, counts.begin());
      sparse.add(counts);
      continue;
    }
    for (std::size_t i = 0; i < FIELDS; ++i)
      sums[answers[at]][i] += answers[at + 1 + i], sums.back()[i] += answers[at + 1 + i];
  }
  std::printf("%-14s %6s %6s %6s %6s %6s %6s   %s\n", "percent of", "words", "bold", "italic", "face", "size", "usual",
              "missed of bold, italic words");
  for (std::size_t i = 0; i < sums.size(); ++i) {
    const Counts& c = sums[i];
    const f64 unit = 100.0 / std::max(c[WORDS], 1u);
    std::printf("%-14s %6u %6.1f %6.1f %6.1f %6.1f %6.1f   %u of %u, %u of %u\n",
                i + 1 < sums.size() ? FAMILIES[i].name : "all", c[WORDS], c[BOLD] * unit, c[ITALIC] * unit,
                c[FACE_OF_WORD] * unit, c[SIZE] * unit, c[USUAL_SIZE] * 100.0 / std::max(c[USUAL_WORDS], 1u),
                c[BOLD_MISSED], c[BOLD_WORDS], c[ITALIC_MISSED], c[ITALIC_WORDS]);
  }
  std::printf("few bold words on a page: %.1f %% of %u found, %.1f of 1,000 others called bold\n",
              100.0 * sparse.found / std::max(sparse.bold, 1u), sparse.bold,
              1000.0 * sparse.called_bold / std::max(sparse.others, 1u));
}

const Step step{"judge-fonts", 81, "how well bold, italic, size and face of words are told", judge_fonts, true};

}  // namespace
}  // namespace zenk::train
