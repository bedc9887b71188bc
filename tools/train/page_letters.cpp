// Step `judge-letters`: how pcc.bin reads the letters that a developer has collected on real pages.
#include "tools/train/page_letters.h"

#include <algorithm>
#include <cstdio>
#include <fstream>
#include <iterator>
#include <map>
#include <stdexcept>

#include "host/base/strings.h"
#include "host/text/letter_reader.h"

namespace zenk::train {
namespace {

// Binary mode keeps the bytes as they are on every platform. An empty file gives no bytes, and one
// that doesn't open throws.
std::vector<u8> bytes_of(const std::string& path) {
  std::ifstream file(path, std::ios::binary);
  if (!file) throw std::runtime_error("cannot read " + path);
  return {std::istreambuf_iterator<char>(file), {}};
}

// Throws without a file of letters, before the model is read.
void judge_letters(const TrainingJob& job) {
  if (job.letters.empty()) throw std::runtime_error("which letters? --letters FILE");
  const LetterReader reader(LetterModel::from_bytes(bytes_of(job.knowledge + "pcc.bin")));
  // The classes are made of the reader's own texts, so `wanted` and the answer are places in the
  // same list.
  const std::vector<PageLetter> letters = page_letters(job, LetterClasses(reader.texts()));
  std::map<std::string, i32> mistakes;
  size_t right = 0;
  for (const PageLetter& letter : letters) {
    const i32 answer = reader.read(letter.letter.image()).answers[0].letter;
    const std::u16string &text = reader.texts()[static_cast<size_t>(answer)],
                         &wanted = reader.texts()[static_cast<size_t>(letter.wanted)];
    // Compares texts, not numbers: two classes with the same text count as one answer. An empty
    // text is a refusal.
    if (text == wanted)
      ++right;
    else
      ++mistakes[utf8(wanted) + (text.empty() ? " refused" : " as " + utf8(text))];
  }
  // Without letters this divides by 1 and prints 0 %.
  std::printf("  %zu letters, %.2f %% right\n", letters.size(),
              100. * static_cast<f64>(right) / static_cast<f64>(std::max<size_t>(letters.size(), 1)));
  // In the order of the mistakes' texts, not of how often they happen.
  for (const auto& [mistake, count] : mistakes) std::printf("  %s %d\n", mistake.c_str(), count);
}

const Step step{"judge-letters", 21, "how pcc reads the letters of --letters FILE", judge_letters, true};

}  // namespace

std::vector<PageLetter> page_letters(const TrainingJob& job, const LetterClasses& classes) {
  std::vector<PageLetter> letters;
  if (job.letters.empty()) return letters;
  size_t unknown = 0;
  for (LETTER_EXAMPLE& letter : read_letter_examples(bytes_of(job.letters))) {
    // Class 0 can mean "none" here, because it has no text a page's letter could ask for.
    if (const i32 wanted = classes.of(letter.text))
      letters.push_back({std::move(letter), wanted});
    else
      ++unknown;
  }
  show_progress("%zu letters of pages, %zu of characters that pcc does not tell", letters.size(), unknown);
  return letters;
}

}  // namespace zenk::train
