// Step `words`: the English dictionary and the trigram scores of all languages.
#include <cstdio>
#include <stdexcept>

#include "host/base/bit_stream.h"
#include "host/text/characters.h"
#include "host/text/word_list.h"
#include "tools/train/step.h"
#include "tools/train/trigrams.h"
#include "tools/train/word_sources.h"

namespace zenk {
namespace {

constexpr f64 LEAST_SHARE_RIGHT = 0.85;  // of words that the counts have not seen

void write_trigrams(const train::TrainingJob& job, const char* name, const TRIGRAM_SCORES& scores) {
  BIT_SERIAL file;
  if (file.create((job.knowledge + name).c_str()) < 0 || trigram_write(scores, file) < 0 || file.close() < 0)
    throw std::runtime_error(std::string(name) + " cannot be written");
}

void make_word_files(const train::TrainingJob& job) {
  std::string words;
  for (const std::string& word : english_dictionary()) words += word + '\n';
  job.write("words/en.txt", {reinterpret_cast<const u8*>(words.data()), words.size()});
  job.write("words/en.words", WORD_LIST(words).pack());

  const f64 right = check_trigrams();
  std::printf("words: trigrams prefer the right word to one with a look-alike in %.3f of unseen words\n", right);
  if (right < LEAST_SHARE_RIGHT) throw std::runtime_error("the trigram scores know too little");
  write_trigrams(job, TRIGRAM_FILE, count_trigrams());
}

void make_trigrams_of_scripts(const train::TrainingJob& job) {
  constexpr i32 GREEK[] = {LANG_GREEK};
  constexpr i32 CYRILLIC[] = {LANG_RUSSIAN, LANG_UKRAINIAN, LANG_BULGARIAN, LANG_SERBIAN, LANG_BELARUSIAN};
  constexpr i32 EASTERN[] = {LANG_POLISH,   LANG_CZECH,      LANG_SLOVAK,   LANG_HUNGARIAN, LANG_SLOVENIAN,
                             LANG_CROATIAN, LANG_ROMANIAN,   LANG_ALBANIAN, LANG_TURKISH,   LANG_ESTONIAN,
                             LANG_LATVIAN,  LANG_LITHUANIAN, LANG_ICELANDIC};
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
