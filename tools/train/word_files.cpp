// Step `words`: the English dictionary and the trigram scores of all languages.
#include <cstdio>
#include <stdexcept>

#include "host/base/bit_stream.h"
#include "tools/train/step.h"
#include "tools/train/trigrams.h"
#include "tools/train/word_sources.h"

namespace zenk {
namespace {

constexpr f64 LEAST_SHARE_RIGHT = 0.85;  // of words that the counts have not seen

void make_word_files(const train::TrainingJob& job) {
  std::string words;
  for (const std::string& word : english_dictionary()) words += word + '\n';
  job.write("words/en.txt", {reinterpret_cast<const u8*>(words.data()), words.size()});

  const f64 right = check_trigrams();
  std::printf("words: trigrams prefer the right word to one with a look-alike in %.3f of unseen words\n", right);
  if (right < LEAST_SHARE_RIGHT) throw std::runtime_error("the trigram scores know too little");
  BIT_SERIAL file;
  if (file.create((job.knowledge + "vtdata.bin").c_str()) < 0 || trigram_write(count_trigrams(), file) < 0 ||
      file.close() < 0)
    throw std::runtime_error("vtdata.bin cannot be written");
}

const train::Step step{"words", 10, "dictionary and trigrams", make_word_files};

}  // namespace
}  // namespace zenk
