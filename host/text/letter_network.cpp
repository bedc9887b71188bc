#include "host/text/letter_network.h"

#include <algorithm>
#include <cmath>

#include "host/base/bit_rows.h"
#include "host/base/steady_math.h"
#include "host/base/wide_code.h"
#include "host/text/network_file.h"
#include "host/text/weighted_rows.h"

namespace zenk {
namespace {

// --- What the network sees ---

constexpr i32 SIDE = LetterWindow::PICTURE, CELLS = SIDE * SIDE, MEASURES = 10, TOP_BINS = 16, BOTTOM_BINS = 14,
              WIDTH_BINS = 12;
static_assert(CELLS + MEASURES + TOP_BINS + BOTTOM_BINS + WIDTH_BINS == LETTER_INPUTS);

// Calls `use` with each cell that lies between `from` and `to`, and how much of it does.
template <class USE>
inline void visit_covered(f32 from, f32 to, USE use) {
  to = std::min<f32>(to, SIDE);
  const i32 first = static_cast<i32>(from), last = std::min(static_cast<i32>(to), SIDE - 1);
  if (first >= last) return use(last, to - from);
  use(first, static_cast<f32>(first + 1) - from);
  for (i32 i = first + 1; i < last; ++i) use(i, 1.f);
  use(last, to - static_cast<f32>(last));
}

// The glyph drawn out to the cells, half-way between its own shape and a square: the shorter side gets the square root
// of its share and is centred.
ZENK_WIDE void fill_cells(const LetterImage& image, i16* out) {
  const f32 ratio = std::sqrt(static_cast<f32>(image.width) / static_cast<f32>(image.height));
  const f32 width = std::max(1.f, SIDE * std::min(1.f, ratio)), left = (SIDE - width) / 2;
  const f32 height = std::max(1.f, SIDE * std::min(1.f, 1 / ratio)), top = (SIDE - height) / 2;
  const f32 column_width = width / static_cast<f32>(image.width), row_height = height / static_cast<f32>(image.height);
  std::array<f32, CELLS> cells{};
  std::array<f32, SIDE> across;
  u64 words[MAX_ROW_WORDS];
  for (i32 y = 0; y < image.height; ++y) {
    const u8* const bits = image.rows + static_cast<std::ptrdiff_t>(y) * image.stride;
    if (y == 0 || !std::equal(bits, bits + (image.width + 7) / 8, bits - image.stride)) {  // many rows are alike
      across.fill(0);
      read_bits(bits, 0, image.width, words);
      for_each_run(words, words_for(image.width), [&](i32 from, i32 to) {
        visit_covered(left + static_cast<f32>(from) * column_width, left + static_cast<f32>(to) * column_width,
                      [&](i32 cell, f32 part) { across[static_cast<size_t>(cell)] += part; });
        return true;
      });
    }
    const f32 upper = top + static_cast<f32>(y) * row_height;
    if (upper >= SIDE) break;  // by a rounded last bit
    visit_covered(upper, upper + row_height, [&](i32 row, f32 part) {
      f32* const sums = &cells[static_cast<size_t>(row * SIDE)];
      for (i32 i = 0; i < SIDE; ++i) sums[i] += part * across[static_cast<size_t>(i)];
    });
  }
  for (const f32 cell : cells) *out++ = static_cast<i16>(std::min(LETTER_INPUT_UNIT, cell * LETTER_INPUT_UNIT + 0.5f));
}

// Shares `value` between the two bins it lies between; the first bin stands at `from`, the last one at `to`.
void fill_bins(f32 value, f32 from, f32 to, i32 count, i16* out) {
  const f32 place = (value - from) / (to - from) * static_cast<f32>(count - 1);
  for (i32 i = 0; i < count; ++i)
    out[i] = static_cast<i16>(std::max(0.f, 1 - std::abs(place - static_cast<f32>(i))) * LETTER_INPUT_UNIT + 0.5f);
}

// --- The file: "zpcw", a hash of the rest, sizes, texts, window, layers; little-endian ---

constexpr NetworkSignature SIGNATURE{'z', 'p', 'c', 'w'};
constexpr i32 SEEN = LetterWindow::SEEN + LETTER_INPUTS - CELLS;  // by the first layer
constexpr size_t WINDOW_WEIGHTS = (LetterWindow::CELLS + 1) * LetterWindow::KINDS;
constexpr i32 MOST_OUTPUTS = 4096, MOST_HIDDEN = 512, LONGEST_TEXT = 8;

// --- The network ---

constexpr f32 HIDDEN_UNIT = 256;  // stands for 1
constexpr f32 LARGEST_HIDDEN = 16383, LARGEST_SEEN = 4095;

// What the window tells at each place, in units of the inputs.
ZENK_WIDE void look(const i16* cells, const f32* window, i16* seen) {
  using W = LetterWindow;
  constexpr i32 FRAMED = SIDE + 2 * W::MARGIN;
  f32 framed[FRAMED * FRAMED];
  std::fill(framed, framed + FRAMED * FRAMED, 0.f);
  for (i32 y = 0; y < SIDE; ++y)
    for (i32 x = 0; x < SIDE; ++x) framed[(y + W::MARGIN) * FRAMED + x + W::MARGIN] = cells[y * SIDE + x];
  // Five places at once share what is fetched of the weights.
  constexpr i32 TOGETHER = 5;
  static_assert(W::PLACES % TOGETHER == 0);
  using Whole = i32 __attribute__((vector_size(W::KINDS * sizeof(i32))));
#ifdef __clang__  // keeps the alignment of a typedef alone, and GCC not that of one whose size hangs on the template
  typedef f32 Kinds __attribute__((vector_size(W::KINDS * sizeof(f32)), aligned(4)));
  typedef i16 Answers __attribute__((vector_size(W::KINDS * sizeof(i16)), aligned(2)));
#else
  using Kinds = f32 __attribute__((vector_size(W::KINDS * sizeof(f32)), aligned(4)));
  using Answers = i16 __attribute__((vector_size(W::KINDS * sizeof(i16)), aligned(2)));
#endif
  const auto weights = [&](i32 cell) { return reinterpret_cast<const Kinds*>(window + cell * W::KINDS); };
  for (i32 v = 0; v < W::PLACES; ++v)
    for (i32 u = 0; u < W::PLACES; u += TOGETHER) {
      const f32* cell = framed + v * W::STEP * FRAMED + u * W::STEP;
      Kinds a = *weights(W::CELLS) * LETTER_INPUT_UNIT + 0.5f, b = a, c = a, d = a, e = a;
      for (i32 y = 0; y < W::SIDE; ++y, cell += FRAMED)
        for (i32 x = 0; x < W::SIDE; ++x) {
          const Kinds weight = *weights(y * W::SIDE + x);
          a += cell[x] * weight, b += cell[x + W::STEP] * weight, c += cell[x + 2 * W::STEP] * weight;
          d += cell[x + 3 * W::STEP] * weight, e += cell[x + 4 * W::STEP] * weight;
        }
      const auto put = [&](Kinds sums) {
        sums = sums > 0 ? sums : Kinds{};
        sums = sums < LARGEST_SEEN ? sums : Kinds{} + LARGEST_SEEN;
        *reinterpret_cast<Answers*>(seen) = __builtin_convertvector(__builtin_convertvector(sums, Whole), Answers);
        seen += W::KINDS;
      };
      put(a), put(b), put(c), put(d), put(e);
    }
}

// What a layer's sums are worth to the next one.
ZENK_WIDE void bend(const i32* sums, const f32* scales, i32 count, i16* values) {
  for (i32 j = 0; j < count; ++j) {
    f32 value = static_cast<f32>(sums[j]) * scales[j] * HIDDEN_UNIT + 0.5f;
    value = value > 0 ? value : 0;
    value = value < LARGEST_HIDDEN ? value : LARGEST_HIDDEN;
    values[j] = static_cast<i16>(static_cast<i32>(value));
  }
}

// Outputs to probabilities. Sixteen sums and maxima run side by side, in one order on every machine.
ZENK_WIDE void share_out(const i32* outputs, const f32* scales, i32 count, f32* values) {
  constexpr f32 MODESTY = 1 / 1.1f;  // with it, shares agree with how often such answers are right
  constexpr i32 LANES = 16;
  for (i32 i = 0; i < count; ++i) values[i] = static_cast<f32>(outputs[i]) * scales[i];
  f32 largest[LANES], sums[LANES] = {};
  std::fill_n(largest, LANES, values[0]);
  const i32 even = count / LANES * LANES;
  for (i32 i = 0; i < even; i += LANES)
    for (i32 k = 0; k < LANES; ++k) largest[k] = values[i + k] > largest[k] ? values[i + k] : largest[k];
  for (i32 i = even; i < count; ++i) largest[0] = std::max(largest[0], values[i]);
  const f32 top = *std::max_element(largest, largest + LANES);
  for (i32 i = 0; i < count; ++i) values[i] = steady_expf((values[i] - top) * MODESTY);
  for (i32 i = 0; i < even; i += LANES)
    for (i32 k = 0; k < LANES; ++k) sums[k] += values[i + k];
  for (i32 i = even; i < count; ++i) sums[0] += values[i];
  f32 sum = 0;
  for (const f32 part : sums) sum += part;
  for (i32 i = 0; i < count; ++i) values[i] /= sum;
}

}  // namespace

LetterInputs letter_inputs(const LetterImage& image) {
  LetterInputs inputs{};
  fill_cells(image, inputs.data());
  const f32 width = static_cast<f32>(image.width), height = static_cast<f32>(image.height);
  const bool lines = image.x_height > 0;
  const f32 x = lines ? image.x_height : 1, cap = lines ? std::max(1.f, image.cap_height) : 1;
  const f32 top = std::clamp(image.baseline / x, -1.f, 2.5f);  // both above the baseline
  const f32 bottom = std::clamp((image.baseline - height) / x, -1.f, 2.5f);
  const f32 wide = std::clamp(width / x, 0.f, 3.f);
  const auto log_of = [](f32 value) { return static_cast<f32>(steady_log(value)); };
  const std::array<f32, MEASURES> measures = {
      lines ? top : 0,
      lines ? bottom : 0,
      lines ? std::clamp(height / x, 0.f, 3.f) : 0,
      lines ? wide : 0,
      std::clamp(log_of(width / height), -2.5f, 2.5f),
      lines ? std::clamp(image.baseline / cap, -1.f, 2.f) : 0,
      lines ? 2 * std::clamp(cap / x - 1.4f, -1.f, 1.f) : 0,
      lines ? 1.f : 0.f,
      std::clamp(log_of(height / 25), -2.5f, 2.f),
      std::clamp(log_of(width / 25), -2.5f, 2.f),
  };
  i16* out = inputs.data() + CELLS;
  for (const f32 measure : measures) *out++ = static_cast<i16>(std::lround(measure * LETTER_INPUT_UNIT));
  if (!lines) return inputs;
  fill_bins(top, -0.2f, 1.8f, TOP_BINS, out);
  fill_bins(bottom, -0.6f, 1.5f, BOTTOM_BINS, out + TOP_BINS);
  fill_bins(wide, 0, 2.2f, WIDTH_BINS, out + TOP_BINS + BOTTOM_BINS);
  return inputs;
}

std::vector<u8> LetterModel::to_bytes() const {
  NetworkFileWriter rest;
  for (const Layer& layer : layers) {
    const std::array<i32, 2> sizes{layer.inputs, layer.outputs};
    rest.put(sizes.data(), sizes.size());
  }
  for (size_t i = FIRST_TEXT; i < classes.size(); ++i) {
    const u8 length = static_cast<u8>(classes[i].size());
    rest.put(&length, 1);
    rest.put(classes[i].data(), classes[i].size());
  }
  rest.put(window.data(), window.size());
  for (const Layer& layer : layers) {
    rest.put(layer.scales.data(), layer.scales.size());
    rest.put(layer.biases.data(), layer.biases.size());
    rest.put(layer.weights.data(), layer.weights.size());
  }
  return rest.file(SIGNATURE);
}

LetterModel LetterModel::from_bytes(std::span<const u8> bytes) {
  NetworkFileReader in(bytes, SIGNATURE, "letter network");
  LetterModel model;
  i32 inputs = SEEN;
  for (Layer& layer : model.layers) {
    in.get(&layer.inputs, 1);
    in.get(&layer.outputs, 1);
    const i32 most = &layer == &model.layers.back() ? MOST_OUTPUTS : MOST_HIDDEN;
    if (layer.inputs != inputs || layer.outputs <= FIRST_TEXT || layer.outputs > most)
      in.refuse("sizes that do not fit");
    inputs = layer.outputs;
  }
  model.classes.resize(static_cast<size_t>(inputs));
  for (size_t i = FIRST_TEXT; i < model.classes.size(); ++i) {
    u8 length = 0;
    in.get(&length, 1);
    if (length == 0 || length > LONGEST_TEXT) in.refuse("a class without a text");
    model.classes[i].resize(length);
    in.get(model.classes[i].data(), length);
  }
  model.window.resize(WINDOW_WEIGHTS);
  in.get(model.window.data(), model.window.size());
  if (!std::all_of(model.window.begin(), model.window.end(), [](f32 weight) { return std::isfinite(weight); }))
    in.refuse("weights that are no numbers");
  for (Layer& layer : model.layers) {
    const auto outputs = static_cast<size_t>(layer.outputs);
    layer.scales.resize(outputs), layer.biases.resize(outputs);
    layer.weights.resize(outputs * static_cast<size_t>(layer.inputs));
    in.get(layer.scales.data(), outputs);
    in.get(layer.biases.data(), outputs);
    in.get(layer.weights.data(), layer.weights.size());
    for (size_t j = 0; j < outputs; ++j)
      if (!(layer.scales[j] > 0) || !std::isfinite(layer.scales[j]) || !std::isfinite(layer.biases[j]))
        in.refuse("weights that are no numbers");
  }
  in.end();
  return model;
}

LetterNetwork::LetterNetwork(const LetterModel& model) : window_(model.window) {
  f32 input_unit = LETTER_INPUT_UNIT;
  for (size_t k = 0; k < layers_.size(); ++k) {
    const LetterModel::Layer& from = model.layers[k];
    Layer& layer = layers_[k];
    layer.width = (from.outputs + WEIGHTS_AT_ONCE - 1) / WEIGHTS_AT_ONCE * WEIGHTS_AT_ONCE;
    layer.weights.resize(static_cast<size_t>(from.inputs) * static_cast<size_t>(layer.width));
    for (i32 j = 0; j < from.outputs; ++j)
      for (i32 i = 0; i < from.inputs; ++i)
        layer.weights[static_cast<size_t>(i * layer.width + j)] =
            from.weights[static_cast<size_t>(j * from.inputs + i)];
    layer.biases.resize(static_cast<size_t>(layer.width));
    for (size_t j = 0; j < from.scales.size(); ++j) {
      layer.scales.push_back(from.scales[j] / input_unit);
      constexpr f32 LARGEST = 1 << 29;
      layer.biases[j] = static_cast<i32>(std::lround(std::clamp(from.biases[j] / layer.scales[j], -LARGEST, LARGEST)));
    }
    input_unit = HIDDEN_UNIT;
  }
}

void LetterNetwork::answer(const LetterInputs& inputs, std::span<f32> shares) const {
  constexpr size_t MOST = std::max<size_t>(SEEN, MOST_HIDDEN);
  std::array<i16, MOST> values;  // of the layer below
  look(inputs.data(), window_.data(), values.data());
  std::copy_n(inputs.begin() + CELLS, LETTER_INPUTS - CELLS, values.begin() + LetterWindow::SEEN);
  size_t count = SEEN;
  thread_local std::vector<i32> sums;
  // Sums stay below 2^31: biases keep below 2^29, and both 1,600 values below 2^12 and 512 below 2^14, times weights
  // below 2^7, below 2^30. Three in four inputs are 0, since what a window does not find counts as nothing.
  for (const Layer& layer : layers_) {
    sums = layer.biases;
    add_weighted_rows(std::span(values).first(count), layer.weights.data(), layer.width, sums.data());
    if (&layer == &layers_.back()) break;
    count = layer.scales.size();
    bend(sums.data(), layer.scales.data(), static_cast<i32>(count), values.data());
  }
  share_out(sums.data(), layers_.back().scales.data(), static_cast<i32>(shares.size()), shares.data());
}

}  // namespace zenk
