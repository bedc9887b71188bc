// Step `zlv-cyrillic`: the built-in network that tells И, Н and П apart. It sees them in upright faces and in those
// that only lean; true italics write them as "u", "н" and "n".
#include <cstdio>
#include <string>
#include <vector>

#include "Engine/classifiers/zlv/checks/cyrillic_check.h"
#include "Engine/classifiers/zlv/shapes/network_files.h"
#include "drawn/crew.h"
#include "drawn/drawn_page.h"
#include "tools/train/network_fit.h"
#include "tools/train/step.h"
#include "tools/train/zlv/zlv_networks.h"
#include "tools/train/zlv/zlv_samples.h"

namespace zenk::train {
namespace {

// What the engine's check measures of one letter, with the number of the output that should win
// for it.
struct Sample {
  CYRILLIC_CELLS cells;
  i32 output;
};

constexpr i32 OTHER = 5;
// Capital and small letters share an output, as their forms are alike. The Latin 'u' and 'n' have
// outputs of their own, apart from the rest.
i32 output_of(char32_t letter) {
  switch (letter) {
    case U'И':
    case U'и':
      return 0;
    case U'Н':
    case U'н':
      return 1;
    case U'П':
    case U'п':
      return 2;
    case U'u':
      return 3;
    case U'n':
      return 4;
    default:
      return OTHER;
  }
}

struct Print {
  const char* family;
  f64 size;
  bool is_bold, is_italic;
  i32 dpi;
  f64 darkness;
};

// All combinations make 576 prints. The italics of the two serif families, 96 of them, are left
// out, which leaves 480.
std::vector<Print> prints() {
  std::vector<Print> all;
  for (const char* family :
       {"Liberation Serif", "Liberation Sans", "Liberation Mono", "DejaVu Serif", "DejaVu Sans", "DejaVu Sans Mono"})
    for (const f64 size : {8., 10., 12., 15.})
      for (const bool is_bold : {false, true})
        for (const bool is_italic : {false, true})
          for (const i32 dpi : {200, 300})
            for (const f64 darkness : {0.35, 0.5, 0.65}) {
              // The test is on the end of the name, so the sans and mono families keep their
              // italics.
              const bool writes_by_hand = is_italic && std::string_view(family).ends_with("Serif");
              if (!writes_by_hand) all.push_back({family, size, is_bold, is_italic, dpi, darkness});
            }
  return all;
}

// Each repetition of the text has 44 letters: four each for И, Н and П, two each for 'u' and 'n',
// and 28 others that teach the network what to refuse.
std::vector<Sample> samples_of(const Print& print, u32 seed) {
  std::string text;
  for (int i = 0; i < 12; ++i)
    text += "И и Н н П п u n И и Н н П п u n Ц ц Л л М м К к Ш ш В в А а О о Я я Д д Е е Ы ы Й й Х х ";
  drawn::Page page;
  page.add(drawn::Text{
      .paragraphs =
          {{.text = text,
            .font = {.family = print.family, .size = print.size, .bold = print.is_bold, .italic = print.is_italic}}},
      .columns = {{40, 40, 500, 740}}});
  // The seed belongs to the print, so a print is drawn with the same one whatever thread takes it.
  const drawn::Drawing drawing = drawn::draw(page, {.dpi = print.dpi, .darkness = print.darkness, .seed = seed});
  std::vector<Sample> samples;
  for (const drawn::Letter& letter : drawing.letters)
    samples.push_back({zlv_cyrillic_cells(zlv_image_of(drawing.letter_image(letter))), output_of(letter.character)});
  return samples;
}

void make_network(const TrainingJob& job) {
  constexpr i32 HIDDEN = 10, OUTPUTS = 6, PASSES = 30;
  constexpr f32 RANGE = 512;
  const std::vector<Print> order = prints();
  std::vector<std::vector<Sample>> drawn_samples(order.size());
  drawn::Crew(job.threads).run(static_cast<i32>(order.size()), [&](i32 item) {
    // Each item writes only to its own place, so the threads need no lock, and joining the places
    // in order below gives the same sequence for any number of threads.
    drawn_samples[static_cast<size_t>(item)] = samples_of(order[static_cast<size_t>(item)], static_cast<u32>(item + 1));
  });
  std::vector<Sample> samples;
  for (const auto& some : drawn_samples) samples.insert(samples.end(), some.begin(), some.end());
  // The inputs are cells divided by RANGE. The same RANGE goes to the rounding below, which fits
  // the weights to undivided cells; changing one without the other would put the network out of
  // scale.
  const auto fitted = fit_network({.sizes = {static_cast<i32>(CYRILLIC_CELLS().size()), HIDDEN, OUTPUTS},
                                   .samples = samples.size(),
                                   .sample =
                                       [&](size_t i, f32* inputs) {
                                         for (const i16 cell : samples[i].cells)
                                           *inputs++ = static_cast<f32>(cell) / RANGE;
                                         return samples[i].output;
                                       },
                                   .bent = true,
                                   .passes = PASSES,
                                   .threads = job.threads});
  ZLV_NETWORK network = zlv_network_of(fitted, RANGE);
  // The codes are simply the output numbers, 0 to 5, as output_of gives them.
  for (u16 output = 0; output < OUTPUTS; ++output) network.codes.push_back(output);
  size_t right = 0;
  for (const Sample& sample : samples) {
    // Counts with the rounded weights and the whole-number cells, so the figure includes what
    // rounding costs. The letters are those that the network was fitted to.
    zlv_network_forward(sample.cells, network);
    right += std::ranges::max_element(network.activations) - network.activations.begin() == sample.output;
  }
  show_progress("%zu letters, %.2f %% right", samples.size(),
                100. * static_cast<f64>(right) / static_cast<f64>(samples.size()));

  ZLV_WRITER bytes;
  zlv_write_network(bytes, network);
  // The network is written as C++ source, 24 bytes to a line, and takes effect only when the
  // engine is compiled again.
  std::string text =
      "// Written by `train zlv-cyrillic`.\n#include \"Engine/classifiers/zlv/checks/cyrillic_network.h\"\n\n"
      "namespace zenk {\n\nnamespace {\n\n// clang-format off\nconstexpr u8 BYTES[] = {";
  for (size_t i = 0; i < bytes.bytes().size(); ++i)
    text += (i % 24 == 0 ? "\n    " : " ") + std::to_string(bytes.bytes()[i]) + ",";
  text +=
      "\n};\n// clang-format on\n\n}  // namespace\n\nconst std::span<const u8> CYRILLIC_NETWORK = BYTES;\n\n}  // "
      "namespace zenk\n";
  job.write("../Engine/classifiers/zlv/checks/cyrillic_network.cpp",
            {reinterpret_cast<const u8*>(text.data()), text.size()});
}

const Step step{"zlv-cyrillic", 19, "zlv's network for И, Н and П (a source: build again)", make_network, true};

}  // namespace
}  // namespace zenk::train
