// How long csel takes for a letter: its features, and its answer. The chop search asks for every piece.
#include <benchmark/benchmark.h>

#include "Engine/classifiers/csel/csel_engine.h"
#include "tools/train/sample_bits.h"

namespace zenk {
namespace {

// Times two things on the same drawn letters: the features alone, and a whole answer, for which
// csel_page_init prepares the engine once before csel_fill_result and csel_classify_message run
// for each letter. Drawing the letters lies outside the timed loops.
std::vector<GLYPH_BITS> drawn_letters() {
  constexpr f32 LEAST_X_HEIGHT = 14, MOST_X_HEIGHT = 30;
  const drawn::LetterSamples samples = drawn::draw_letters({.count = 4000});
  std::vector<GLYPH_BITS> letters;
  for (std::size_t i = 0; i < samples.size(); ++i) {
    const drawn::LetterSample sample = samples[i];
    // Only letters of a middling x-height are kept, both limits included.
    if (sample.kind == drawn::SampleKind::letter && sample.x_height >= LEAST_X_HEIGHT &&
        sample.x_height <= MOST_X_HEIGHT)
      letters.push_back(train::bits_of(sample));
  }
  return letters;
}

void csel_features(benchmark::State& state) {
  const std::vector<GLYPH_BITS> letters = drawn_letters();
  std::size_t i = 0;
  // The index wraps around, so the letters are used in turn however many rounds are run; the list
  // must not be empty.
  for (auto _ : state) benchmark::DoNotOptimize(glyph_features(letters[i++ % letters.size()]));
}
BENCHMARK(csel_features);

void csel_letter(benchmark::State& state) {
  const std::vector<GLYPH_BITS> letters = drawn_letters();
  CSEL_ENGINE engine;
  csel_page_init(engine, 0);
  std::size_t i = 0;
  for (auto _ : state)
    benchmark::DoNotOptimize(csel_classify_message(engine, csel_fill_result(letters[i++ % letters.size()])));
}
BENCHMARK(csel_letter);

}  // namespace
}  // namespace zenk
