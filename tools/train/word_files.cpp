// Step `words`: the English dictionary and the trigram scores of all languages.
#include <algorithm>
#include <cmath>
#include <cstdio>
#include <stdexcept>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "host/base/bit_stream.h"
#include "host/text/characters.h"
#include "host/text/languages.h"
#include "host/text/word_list.h"
#include "host/text/word_shares.h"
#include "tools/train/step.h"
#include "tools/train/trigrams.h"
#include "tools/train/word_sources.h"

namespace zenk {
namespace {

// Builds the word data in the knowledge folder: the English dictionary as text and packed, the
// shares of common English words, and tables of trigram scores. The English step hands over its
// word files first, then tests the trigrams and throws if they do badly, so a failed run can leave
// new word files beside an old trigram file. A second step makes one table for each group of
// languages, without such a test.
constexpr f64 LEAST_SHARE_RIGHT = 0.85;  // of words that the counts have not seen

// Folder and name are joined without a separator. The calls stop at the first failure, and a
// failing `close` counts as well.
void write_trigrams(const train::TrainingJob& job, const char* name, const TRIGRAM_SCORES& scores) {
  BIT_SERIAL file;
  if (file.create((job.knowledge + name).c_str()) < 0 || trigram_write(scores, file) < 0 || file.close() < 0)
    throw std::runtime_error(std::string(name) + " cannot be written");
}

// How often words come in a billion, where it is at least a thousand times. Worn capitals are left as they are read.
std::string english_shares() {
  // Two passes are needed, as a share depends on the total of all counts, including words that are
  // dropped later. With a total of 2,000,000, a count of 5 gives 2500 and stays, while a count of
  // 1 gives 500 and goes.
  constexpr f64 BILLION = 1e9, LEAST = 1000;
  std::vector<std::pair<std::string, f64>> words;
  f64 all = 0;
  for_each_counted_word(language_row(LANG_ENGLISH),
                        [&](std::string_view word, f64 count) { words.emplace_back(word, count), all += count; });
  if (words.empty()) throw std::runtime_error("the counts of English words are missing: install onboard-data");
  std::string lines;
  const auto is_capital = [](char c) { return c >= 'A' && c <= 'Z'; };
  for (const auto& [word, count] : words)
    if (const f64 share = BILLION * count / all; share >= LEAST && std::ranges::none_of(word, is_capital))
      lines += std::to_string(std::lround(share)) + ' ' + word + '\n';
  return lines;
}

void write_text(const train::TrainingJob& job, const char* name, const std::string& text) {
  job.write(name, {reinterpret_cast<const u8*>(text.data()), text.size()});
}

void make_word_files(const train::TrainingJob& job) {
  std::string words;
  for (const std::string& word : english_dictionary()) words += word + '\n';
  write_text(job, "words/en.txt", words);
  // Packed from the same string as the text file, so both come from one list.
  job.write("words/en.words", WORD_LIST(words).pack());
  write_text(job, "words/en.shares", english_shares());

  const f64 right = check_trigrams();
  std::printf("words: trigrams prefer the right word to one with a look-alike in %.3f of unseen words\n", right);
  // The unrounded share decides: 0.8497 is printed as 0.850 and still fails.
  if (right < LEAST_SHARE_RIGHT) throw std::runtime_error("the trigram scores know too little");
  write_trigrams(job, TRIGRAM_FILE, count_trigrams());
}

void make_trigrams_of_scripts(const train::TrainingJob& job) {
  constexpr i32 GREEK[] = {LANG_GREEK};
  constexpr i32 CYRILLIC[] = {LANG_RUSSIAN, LANG_UKRAINIAN, LANG_BULGARIAN, LANG_SERBIAN, LANG_BELARUSIAN};
  constexpr i32 EASTERN[] = {LANG_POLISH,   LANG_CZECH,      LANG_SLOVAK,   LANG_HUNGARIAN, LANG_SLOVENIAN,
                             LANG_CROATIAN, LANG_ROMANIAN,   LANG_ALBANIAN, LANG_TURKISH,   LANG_ESTONIAN,
                             LANG_LATVIAN,  LANG_LITHUANIAN, LANG_ICELANDIC};
  // The languages of a group are counted together into one table, so adding one to the array
  // shifts the scores of the others too.
  write_trigrams(job, EASTERN_TRIGRAM_FILE, count_trigrams(EASTERN));
  constexpr i32 VIETNAMESE[] = {LANG_VIETNAMESE};
  write_trigrams(job, VIETNAMESE_TRIGRAM_FILE, count_trigrams(VIETNAMESE));
  write_trigrams(job, GREEK_TRIGRAM_FILE, count_trigrams(GREEK));
  write_trigrams(job, CYRILLIC_TRIGRAM_FILE, count_trigrams(CYRILLIC));
}

const train::Step step{"words", 10, "dictionary and trigrams", make_word_files};
const train::Step script_step{"words-scripts", 10, "trigrams of more languages and scripts", make_trigrams_of_scripts};

}  // namespace
}  // namespace zenk
