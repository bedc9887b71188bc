// Step `pcc`: the network that tells letters, pcc.bin; steps `pcc-greek`, `pcc-cyrillic` and `pcc-vietnamese`:
// greek.bin, cyrillic.bin and vietnamese.bin, which know plain Latin letters, too.
//
// Its classes are the characters that letters are drawn of, the ligatures, the pairs of letters that touch most often,
// and two for what is no letter.
#include <algorithm>
#include <cmath>
#include <map>
#include <unordered_map>

#include "drawn/letter_samples.h"
#include "drawn/letter_strips.h"
#include "drawn/word_counts.h"
#include "host/text/letter_network.h"
#include "tools/train/letter_classes.h"
#include "tools/train/network_fit.h"
#include "tools/train/page_letters.h"
#include "tools/train/step.h"

namespace zenk::train {
namespace {

constexpr i32 PAIRS = 300;
constexpr i32 FIRST_HIDDEN = 256, SECOND_HIDDEN = 192;
constexpr i32 PASSES = 5;
constexpr f64 LEAST_INK = 0.33;  // of the letters to learn
constexpr size_t TIMES = 50;  // that a letter of a page is learned in a pass; drawn ones are countless, and come once

struct Network {
  drawn::Script script;
  const char* file;
  size_t samples;
};
constexpr Network LATIN{drawn::Script::LATIN, "pcc.bin", 6'000'000};
constexpr Network GREEK{drawn::Script::GREEK, "greek.bin", 500'000};
constexpr Network CYRILLIC{drawn::Script::CYRILLIC, "cyrillic.bin", 800'000};
constexpr Network VIETNAMESE{drawn::Script::VIETNAMESE, "vietnamese.bin", 1'200'000};

std::vector<std::u16string> network_classes(drawn::Script script) {
  const std::u16string_view alphabet = drawn::letter_alphabet(script);
  std::vector<std::u16string> classes(LetterModel::FIRST_TEXT);
  for (const char16_t c : alphabet)
    if (latin_twin(c) == c || alphabet.find(latin_twin(c)) == alphabet.npos) classes.emplace_back(1, latin_twin(c));
  for (const char16_t* ligature : {u"fi", u"fl", u"ff", u"ffi", u"ffl"}) classes.emplace_back(ligature);

  std::map<std::u16string, f64> shares;
  const drawn::WordBag words(script);
  for (const auto& word : words.words())
    for (size_t i = 0; i + 1 < word.text.size(); ++i)
      shares[LetterClasses::text_of(word.text.substr(i, 2))] += word.share;
  std::vector<std::pair<f64, std::u16string>> pairs;
  for (const auto& [text, share] : shares) {
    const bool known = std::ranges::all_of(
        text, [&](char16_t c) { return std::ranges::find(classes, std::u16string(1, c)) != classes.end(); });
    if (known && std::find(classes.begin(), classes.end(), text) == classes.end()) pairs.emplace_back(-share, text);
  }
  std::sort(pairs.begin(), pairs.end());
  for (size_t i = 0; i < std::min<size_t>(PAIRS, pairs.size()); ++i) classes.push_back(pairs[i].second);
  return classes;
}

LetterModel::Layer in_bytes(const FittedLayer& fitted) {
  LetterModel::Layer layer{fitted.inputs, fitted.outputs, {}, fitted.biases, {}};
  for (i32 j = 0; j < fitted.outputs; ++j) {
    const auto weight = [&](i32 i) {
      return fitted.weights[static_cast<size_t>(i) * static_cast<size_t>(fitted.outputs) + static_cast<size_t>(j)];
    };
    f32 largest = 1e-9f;
    for (i32 i = 0; i < fitted.inputs; ++i) largest = std::max(largest, std::abs(weight(i)));
    layer.scales.push_back(largest / 127);
    for (i32 i = 0; i < fitted.inputs; ++i)
      layer.weights.push_back(static_cast<i8>(std::lround(weight(i) / layer.scales.back())));
  }
  return layer;
}

void make_network(const TrainingJob& job, const Network& network) {
  LetterModel model;
  model.classes = network_classes(network.script);
  const LetterClasses classes(model.classes);
  const size_t count = job.quick ? network.samples / 10 : network.samples;
  show_progress("drawing %zu letters", count);
  const drawn::LetterSamples samples = drawn::draw_letters({.count = count,
                                                            .script = network.script,
                                                            .variety = drawn::Variety::wide,
                                                            .least_ink = LEAST_INK,
                                                            .threads = job.threads});
  show_progress("%zu letters drawn, %zu classes", samples.size(), model.classes.size());
  const std::vector<PageLetter> of_pages = page_letters(job, classes);
  const auto learn = [](const LetterImage& image, f32* inputs) {
    const LetterInputs seen = letter_inputs(image);
    for (size_t k = 0; k < LETTER_INPUTS; ++k) inputs[k] = static_cast<f32>(seen[k]) / LETTER_INPUT_UNIT;
  };
  const auto fitted =
      fit_network({.sizes = {LETTER_INPUTS, FIRST_HIDDEN, SECOND_HIDDEN, static_cast<i32>(model.classes.size())},
                   .samples = samples.size() + TIMES * of_pages.size(),
                   .sample =
                       [&](size_t i, f32* inputs) {
                         if (i >= samples.size()) {
                           const PageLetter& letter = of_pages[(i - samples.size()) / TIMES];
                           learn(letter.letter.image(), inputs);
                           return letter.wanted;
                         }
                         const drawn::LetterSample sample = samples[i];
                         learn(image_of(sample), inputs);
                         return classes.of(sample);
                       },
                   .window = PictureWindow{.picture = LetterWindow::PICTURE,
                                           .side = LetterWindow::SIDE,
                                           .step = LetterWindow::STEP,
                                           .margin = LetterWindow::MARGIN,
                                           .places = LetterWindow::PLACES},
                   .passes = PASSES,
                   .threads = job.threads});
  model.window = fitted[0].weights;
  model.window.insert(model.window.end(), fitted[0].biases.begin(), fitted[0].biases.end());
  for (size_t k = 0; k < model.layers.size(); ++k) model.layers[k] = in_bytes(fitted[k + 1]);
  job.write(network.file, model.to_bytes());
}

const Step step{"pcc", 20, "the network that tells Latin letters",
                [](const TrainingJob& job) { make_network(job, LATIN); }};
const Step greek_step{"pcc-greek", 20, "the same for Greek pages",
                      [](const TrainingJob& job) { make_network(job, GREEK); }};
const Step cyrillic_step{"pcc-cyrillic", 20, "the same for Cyrillic pages",
                         [](const TrainingJob& job) { make_network(job, CYRILLIC); }};
const Step vietnamese_step{"pcc-vietnamese", 20, "the same for Vietnamese pages",
                           [](const TrainingJob& job) { make_network(job, VIETNAMESE); }};

}  // namespace
}  // namespace zenk::train
