// Step `pcc`: the network that tells letters, pcc.bin; steps `pcc-greek`, `pcc-cyrillic` and `pcc-vietnamese`:
// greek.bin, cyrillic.bin and vietnamese.bin, which know plain Latin letters, too.
//
// Its classes are the characters that letters are drawn of, the ligatures, the pairs of letters that touch most often,
// and two for what is no letter.
#include <algorithm>
#include <cmath>
#include <fstream>
#include <iterator>
#include <map>
#include <stdexcept>
#include <unordered_map>

#include "drawn/letter_samples.h"
#include "drawn/letter_strips.h"
#include "drawn/word_counts.h"
#include "host/base/steady_math.h"
#include "host/text/characters.h"
#include "host/text/letter_network.h"
#include "tools/train/letter_classes.h"
#include "tools/train/network_fit.h"
#include "tools/train/page_letters.h"
#include "tools/train/step.h"

namespace zenk::train {
namespace {

constexpr i32 PAIRS = 300;
constexpr i32 FIRST_HIDDEN = 256, SECOND_HIDDEN = 192;
constexpr i32 PASSES = 5, PASSES_LEARNING_ON = 2;
constexpr size_t TIMES = 50;  // that a letter of a page is learned in a pass; drawn ones are countless, and come once

struct Network {
  drawn::Script script;
  const char* file;
  size_t samples;
  drawn::Variety variety = drawn::Variety::wide;
  f64 least_ink = 0.33;  // of the letters to learn
  f64 pieces = 1;        // as LetterOrder has it
  // Whether expect_texts lowers the biases of rare letters after fitting.
  bool expects_texts = false;
};
constexpr Network LATIN{.script = drawn::Script::LATIN,
                        .file = "pcc.bin",
                        .samples = 6'000'000,
                        .variety = drawn::Variety::worn,
                        .least_ink = 0.5,
                        .pieces = 1.4,
                        .expects_texts = true};
constexpr Network GREEK{drawn::Script::GREEK, "greek.bin", 500'000};
constexpr Network CYRILLIC{drawn::Script::CYRILLIC, "cyrillic.bin", 800'000};
constexpr Network VIETNAMESE{drawn::Script::VIETNAMESE, "vietnamese.bin", 1'200'000};

// A class's number is its place in this list, so the order matters: what is no letter, single
// characters, ligatures, pairs, and for Latin a fraction at the end.
std::vector<std::u16string> network_classes(drawn::Script script) {
  const std::u16string_view alphabet = drawn::letter_alphabet(script);
  std::vector<std::u16string> classes(LetterModel::FIRST_TEXT);
  // A character whose Latin twin is in the alphabet is left to that twin, which makes the class.
  // If the twin is missing there, the class is made under the twin's text all the same.
  for (const char16_t c : alphabet)
    if (latin_twin(c) == c || alphabet.find(latin_twin(c)) == alphabet.npos) classes.emplace_back(1, latin_twin(c));
  for (const char16_t* ligature : {u"fi", u"fl", u"ff", u"ffi", u"ffl"}) classes.emplace_back(ligature);

  std::map<std::u16string, f64> shares;
  const drawn::WordBag words(script);
  // A word adds its share to each pair of neighbours: "the" adds it to "th" and to "he". Words of
  // one letter add nothing.
  for (const auto& word : words.words())
    for (size_t i = 0; i + 1 < word.text.size(); ++i)
      shares[LetterClasses::text_of(word.text.substr(i, 2))] += word.share;
  std::vector<std::pair<f64, std::u16string>> pairs;
  for (const auto& [text, share] : shares) {
    // Both characters must be classes of their own. Pairs that are ligatures already, such as
    // "fi", are left out below, or a text would have two classes.
    const bool known = std::ranges::all_of(
        text, [&](char16_t c) { return std::ranges::find(classes, std::u16string(1, c)) != classes.end(); });
    if (known && std::find(classes.begin(), classes.end(), text) == classes.end()) pairs.emplace_back(-share, text);
  }
  // The shares are negative, so the most frequent pairs come first. Equal ones go by their text,
  // which keeps the numbering the same in every run.
  std::sort(pairs.begin(), pairs.end());
  for (size_t i = 0; i < std::min<size_t>(PAIRS, pairs.size()); ++i) classes.push_back(pairs[i].second);
  if (script == drawn::Script::LATIN) classes.emplace_back(drawn::RARE_FRACTION);
  return classes;
}

// Also changes the order: fitted weights are a row for each input, these a row for each output.
// Each output has its own scale, so one with large weights doesn't cost the others precision.
// Biases stay floats.
LetterModel::Layer in_bytes(const FittedLayer& fitted) {
  LetterModel::Layer layer{fitted.inputs, fitted.outputs, {}, fitted.biases, {}};
  for (i32 j = 0; j < fitted.outputs; ++j) {
    const auto weight = [&](i32 i) {
      return fitted.weights[static_cast<size_t>(i) * static_cast<size_t>(fitted.outputs) + static_cast<size_t>(j)];
    };
    // Not 0, so that an output without weights doesn't divide by zero below.
    f32 largest = 1e-9f;
    for (i32 i = 0; i < fitted.inputs; ++i) largest = std::max(largest, std::abs(weight(i)));
    // The largest weight becomes 127 or -127. If it is 0.254, the scale is 0.002 and a weight of
    // -0.1 is kept as -50.
    layer.scales.push_back(largest / 127);
    for (i32 i = 0; i < fitted.inputs; ++i)
      layer.weights.push_back(static_cast<i8>(std::lround(weight(i) / layer.scales.back())));
  }
  return layer;
}

// Undoes the scales and the order of in_bytes, but not its rounding: with a scale of 0.002, a
// weight of 0.0995 was kept as 50 and comes back as 0.1.
FittedLayer in_floats(const LetterModel::Layer& layer) {
  FittedLayer fitted{layer.inputs, layer.outputs, {}, layer.biases};
  for (i32 i = 0; i < layer.inputs; ++i)
    for (i32 j = 0; j < layer.outputs; ++j)
      fitted.weights.push_back(
          layer.scales[static_cast<size_t>(j)] *
          layer.weights[static_cast<size_t>(j) * static_cast<size_t>(layer.inputs) + static_cast<size_t>(i)]);
  return fitted;
}

// What a network is to learn, and what it knows so far.
struct Beginning {
  // At first the classes that are wanted; after learn_on those of the file, then the new ones.
  std::vector<std::u16string> classes;
  std::vector<FittedLayer> layers;  // the window first; empty: it knows nothing
  std::vector<i32> first_new;       // as NetworkPlan has it

  // Takes over what the file knows that lies there.
  void learn_on(const TrainingJob& job, const Network& network) {
    // Put aside, because the file's classes take their place below.
    const std::vector<std::u16string> wanted = std::move(classes);
    std::ifstream file(job.knowledge + network.file, std::ios::binary);
    const std::string bytes{std::istreambuf_iterator<char>(file), {}};
    const LetterModel model = LetterModel::from_bytes({reinterpret_cast<const u8*>(bytes.data()), bytes.size()});
    // The file keeps the window's biases as its last KINDS numbers, just as make_network writes
    // them.
    const auto biases = model.window.end() - LetterWindow::KINDS;
    layers = {{LetterWindow::CELLS, LetterWindow::KINDS, {model.window.begin(), biases}, {biases, model.window.end()}}};
    for (const LetterModel::Layer& layer : model.layers) layers.push_back(in_floats(layer));
    // The file's classes keep their numbers, which its last layer's outputs go by. Those no longer
    // wanted stay as well.
    classes = model.classes;
    add_classes(wanted);
  }
  // The file decides when there is one: its second hidden layer may have been widened before, and
  // the fit needs sizes that match the layers it takes over. So ask after learn_on.
  i32 hidden() const { return layers.empty() ? SECOND_HIDDEN : layers.back().inputs; }

 private:
  // New classes come with some hidden values of their own, which tell the others nothing.
  void add_classes(std::span<const std::u16string> wanted) {
    constexpr i32 HIDDEN = 16;
    constexpr f32 UNLIKELY = -5;
    const auto is_new = [&](const std::u16string& text) { return std::ranges::find(classes, text) == classes.end(); };
    std::vector<std::u16string> added;
    std::ranges::copy_if(wanted, std::back_inserter(added), is_new);
    // With nothing new first_new stays empty, and then the whole network learns on.
    if (added.empty()) return;
    // Must note the outputs before the layers are widened below. It begins behind the window,
    // which NetworkPlan leaves out.
    for (size_t k = 1; k < layers.size(); ++k) first_new.push_back(layers[k].outputs);
    classes.insert(classes.end(), added.begin(), added.end());
    FittedLayer &hidden = layers[layers.size() - 2], &answers = layers.back();
    const f64 reach = std::sqrt(6. / hidden.inputs);
    drawn::Dice dice(1);
    // Random weights make the new hidden values differ from one another. All alike, they would
    // also learn alike.
    widen(hidden, HIDDEN, 0, [&] { return static_cast<f32>(dice.between(-reach, reach)); });
    answers.inputs += HIDDEN;
    // The rows of the new inputs come last, so resizing appends them as zeros and the known
    // answers stay exactly the same. It has to happen before the answers are widened, which walks
    // over whole rows.
    answers.weights.resize(static_cast<size_t>(answers.inputs) * static_cast<size_t>(answers.outputs));
    // A new class starts at -5 for every letter, whatever the hidden values are, so it hardly
    // disturbs the known ones until it has learned.
    widen(answers, static_cast<i32>(added.size()), UNLIKELY, [] { return 0.f; });
  }

  template <class Weight>
  static void widen(FittedLayer& layer, i32 more, f32 bias, Weight&& weight) {
    // Built anew, since each row gets longer in its middle of the list: rows of 192 with 16 more
    // become rows of 208. The old outputs keep their places, and `outputs` may change only after
    // the loop that steps by it.
    std::vector<f32> weights;
    for (auto row = layer.weights.begin(); row != layer.weights.end(); row += layer.outputs) {
      weights.insert(weights.end(), row, row + layer.outputs);
      std::generate_n(std::back_inserter(weights), more, weight);
    }
    layer.weights = std::move(weights);
    layer.outputs += more;
    layer.biases.resize(static_cast<size_t>(layer.outputs), bias);
  }
};

// How many of a text's characters are this one, for accented letters and some signs. Of a small letter those in the
// language that has most of them, since no page asks for letters of other languages.
std::map<char16_t, f64> rare_letters_of_texts(std::u16string_view alphabet) {
  constexpr char16_t FIRST = 0x80;  // plain letters come before it
  constexpr f64 CAPITALS = 0.015;   // for each small letter
  constexpr f64 SIGNS = 0.00002;
  std::map<char16_t, f64> shares;
  for (const i32 language : drawn::languages_with_counts()) {
    std::map<char16_t, f64> counts;
    f64 all = 0;
    for (const drawn::CountedWord& word : drawn::counted_words(language))
      for (const char16_t letter : word.text) {
        // Plain letters count in the whole, too, so a share is one of all characters of the
        // language.
        all += static_cast<f64>(word.count);
        if (letter >= FIRST && ChrUIsLower(letter)) counts[letter] += static_cast<f64>(word.count);
      }
    // The maximum over the languages, not their mean: a letter frequent in one is not thinned out
    // by those without it.
    for (const auto& [letter, count] : counts) shares[letter] = std::max(shares[letter], count / all);
  }
  // Comes after all languages, since a capital is reckoned from the final share of its small
  // letter: 0.02 gives 0.0003. Capitals whose small letter has no share get none.
  for (const char16_t letter : alphabet)
    if (letter >= FIRST && ChrUIsUpper(letter))
      if (const auto small = shares.find(ChrUConv2Lower(letter)); small != shares.end())
        shares[letter] = CAPITALS * small->second;
  for (const char16_t sign : std::u16string_view(u"¢¥®©±¼¾†")) shares[sign] = SIGNS;
  return shares;
}

// Samples have rare letters more often than texts, or they were never learned. In answers they count as rare, or worn
// print would be full of them. The classes before `first` count so already.
void expect_texts(const drawn::LetterSamples& samples, const LetterClasses& classes, size_t first,
                  std::vector<f32>& biases) {
  constexpr size_t ENOUGH = 500'000;  // samples, to count letters
  constexpr f64 TRUST = 0.7;          // in counts of texts: no page is like all others
  std::vector<f64> learned(biases.size());
  f64 all = 0;
  // Counts how often each class was drawn, in the first samples only, and leaves out the kinds
  // behind `cut`.
  for (size_t i = 0; i < std::min(samples.size(), ENOUGH); ++i)
    if (const drawn::LetterSample sample = samples[i]; sample.kind <= drawn::SampleKind::cut)
      ++learned[static_cast<size_t>(classes.of(sample))], ++all;
  for (const auto& [letter, share] : rare_letters_of_texts(drawn::letter_alphabet(drawn::Script::LATIN))) {
    const size_t number = static_cast<size_t>(classes.of({&letter, 1}));
    // Letters without a class are answered with a number below FIRST_TEXT and skipped here. A
    // class that was never drawn would divide by zero.
    if (number < std::max<size_t>(LetterModel::FIRST_TEXT, first) || learned[number] == 0) continue;
    // Adding a log to a bias multiplies the odds of its class. If 2000 of 400,000 samples were a
    // letter with a share of 0.0005, texts would have 200: the ratio is 0.1, the bias falls by
    // 1.61 and the odds to about a fifth. The minimum of 1 means that no letter is raised.
    biases[number] += static_cast<f32>(TRUST * steady_log(std::min(share * all / learned[number], 1.)));
  }
}

void make_network(const TrainingJob& job, const Network& network) {
  Beginning known{.classes = network_classes(network.script)};
  // Has to come before the model and LetterClasses are made, as it changes the classes and their
  // numbers.
  if (job.learn_on) known.learn_on(job, network);
  LetterModel model{.classes = known.classes};
  const LetterClasses classes(model.classes);
  // Both shorten: 6,000,000 letters become 600,000 for a quick job, and 300,000 if it learns on as
  // well.
  const size_t count = network.samples / (job.quick ? 10 : 1) / (job.learn_on ? 2 : 1);
  show_progress("drawing %zu letters", count);
  const drawn::LetterSamples samples = drawn::draw_letters({.count = count,
                                                            .script = network.script,
                                                            .variety = network.variety,
                                                            .pieces = network.pieces,
                                                            .least_ink = network.least_ink,
                                                            .threads = job.threads});
  show_progress("%zu letters drawn, %zu classes", samples.size(), model.classes.size());
  const std::vector<PageLetter> of_pages = page_letters(job, classes);
  const auto learn = [](const LetterImage& image, f32* inputs) {
    const LetterInputs seen = letter_inputs(image);
    for (size_t k = 0; k < LETTER_INPUTS; ++k) inputs[k] = static_cast<f32>(seen[k]) / LETTER_INPUT_UNIT;
  };
  auto fitted =
      fit_network({.sizes = {LETTER_INPUTS, FIRST_HIDDEN, known.hidden(), static_cast<i32>(model.classes.size())},
                   .samples = samples.size() + TIMES * of_pages.size(),
                   .sample =
                       [&](size_t i, f32* inputs) {
                         // Indices behind the drawn letters stand for those of pages, TIMES in a
                         // row for each: the 120th behind them is letter 120 / 50 = 2. The
                         // shuffling in the fit spreads them over the pass.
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
                   .learned = known.layers,
                   .first_new = known.first_new,
                   .passes = job.learn_on ? PASSES_LEARNING_ON : PASSES,
                   .threads = job.threads});
  model.window = fitted[0].weights;
  model.window.insert(model.window.end(), fitted[0].biases.begin(), fitted[0].biases.end());
  if (network.expects_texts) {
    // The last of first_new is the number of classes the file knew. Their biases were not learned
    // again and are not lowered a second time.
    const size_t first = known.first_new.empty() ? 0 : static_cast<size_t>(known.first_new.back());
    expect_texts(samples, classes, first, fitted.back().biases);
  }
  // The fitted layers are one ahead, since the window is the first. The biases are copied here, so
  // expect_texts has to be done by now.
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
