/*
 * Reads, writes and runs small networks whose inputs are 16-bit numbers. A run takes the input
 * through one or two layers, each a matrix product followed by bias, scale and a bend through a
 * precomputed curve. Layers write into the network's own activations, so a hidden result is copied
 * aside before the next layer starts. The same curve is offered on its own and also serves the
 * template trees, which turn their sums into probabilities with it.
 */
#include "Engine/classifiers/zlv/shapes/network_files.h"

#include <algorithm>
#include <array>

#include "host/base/wide_code.h"

namespace zenk {

namespace {

// 502 * tanh(i / 170.5), rounded down. Beyond its end, all sums mean the same.
constexpr i32 HIGHEST_ACTIVATION = 499;
// Twelve terms of the series give e^(2 / 170.5), and repeated multiplication the later powers.
// Since (power - 1) / (power + 1) is tanh of half the exponent, entry 0 is 0 and entry 170 is 381.
// The table is i16, as its values stay within 499.
constexpr auto ACTIVATIONS = [] {
  constexpr f64 STEP = 2 / 170.5;
  f64 growth = 1, term = 1;  // e to the power of a step
  for (int i = 1; i < 12; ++i) growth += term *= STEP / i;
  std::array<i16, 512> table{};
  f64 power = 1;
  for (i16& activation : table) {
    const f64 value = 502 * (power - 1) / (power + 1);
    activation = static_cast<i16>(value < HIGHEST_ACTIVATION ? value : HIGHEST_ACTIVATION);
    power *= growth;
  }
  return table;
}();

constexpr u8 WIDE_CODES = 100;  // from this format on output codes have two bytes
constexpr u16 GROUP_BIT = 0x8000;
constexpr std::size_t MOST_OUTPUTS = 255;  // of a layer: files give it a byte

// One sum for each row of weights. Four rows go side by side: each input is fetched once for them.
ZENK_WIDE void zlv_matvec_i8(const i8* weights, const i16* input, i32* output, i32 rows, i32 columns) {
  constexpr i32 TOGETHER = 4;
  i32 row = 0;
  // Ten rows take two rounds of four; the loop below does the last two.
  for (; row + TOGETHER <= rows; row += TOGETHER, weights += TOGETHER * columns) {
    i32 a = 0, b = 0, c = 0, d = 0;
    for (i32 i = 0; i < columns; ++i) {
      const i16 value = input[i];
      a += value * static_cast<i16>(weights[i]), b += value * static_cast<i16>(weights[columns + i]);
      c += value * static_cast<i16>(weights[2 * columns + i]), d += value * static_cast<i16>(weights[3 * columns + i]);
    }
    output[row] = a, output[row + 1] = b, output[row + 2] = c, output[row + 3] = d;
  }
  for (; row < rows; ++row, weights += columns) {
    i32 sum = 0;
    for (i32 i = 0; i < columns; ++i) sum += input[i] * static_cast<i16>(weights[i]);
    output[row] = sum;
  }
}

// Leaves the layer's activations in `output`.
void zlv_layer_forward_first(std::span<const i16> input, const ZLV_LAYER& layer, std::span<i32> output) {
  zlv_matvec_i8(layer.weights.data(), input.data(), output.data(), layer.outputs, layer.inputs);
  for (std::size_t i = 0; i < output.size(); ++i) {
    // This may run over, and does so alike everywhere.
    const u32 sum = static_cast<u32>(layer.biases[i]) * 512 + static_cast<u32>(output[i]);
    // The product is taken modulo 2^32 and then read as signed. The division rounds towards 0, the
    // shift downwards: a product of -6 becomes -1, and the shift leaves it at -1.
    output[i] = zlv_activation((static_cast<i32>(sum * static_cast<u32>(layer.scale)) / 6) >> 15);
  }
}

}  // namespace

i32 zlv_activation(i32 sum) {
  const i32 end = static_cast<i32>(ACTIVATIONS.size());
  // For negative sums the mirrored entry is negated: -170 gives -381. Sums of 512 and more, on
  // either side, get the end value without touching the table.
  if (sum < 0) return sum > -end ? -ACTIVATIONS[-sum] : -HIGHEST_ACTIVATION;
  return sum < end ? ACTIVATIONS[sum] : HIGHEST_ACTIVATION;
}

i32 zlv_network_forward(std::span<const i16> input, ZLV_NETWORK& network) {
  // Activations lie between -499 and 499, so nothing is lost when they become i16 for the next
  // layer.
  std::array<i16, MOST_OUTPUTS> hidden;
  if (network.empty()) return ZLV_BAD_LIMIT;
  for (const ZLV_LAYER& layer : network.layers) {
    // The product trusts the layer's own width, so a shorter input would be read past its end.
    // When the second layer fails here, the activations already hold the first one's results.
    if (static_cast<std::size_t>(layer.inputs) != input.size()) return ZLV_BAD_LIMIT;
    network.activations.resize(static_cast<std::size_t>(layer.outputs));
    zlv_layer_forward_first(input, layer, network.activations);
    if (&layer == &network.layers.back()) break;
    // The next round resizes and overwrites the activations, so its input has to live elsewhere.
    std::ranges::copy(network.activations, hidden.begin());
    input = std::span(hidden).first(network.activations.size());
  }
  return ZLV_OK;
}

ZLV_NETWORK zlv_read_network(CIoObj& stream, bool keeps_group_bits) {
  ZLV_NETWORK network;
  const u8 first = stream.read_byte();
  const bool has_wide_codes = first >= WIDE_CODES;
  // The bytes 100, 2 announce two layers with wide codes; a lone 2 announces two layers with codes
  // of one byte.
  const u8 layers = has_wide_codes ? stream.read_byte() : first;
  network.header = stream.read_byte();
  if (layers < 1 || layers > 2) throw ZLV_ERROR(ZLV_BAD_FILE);
  for (u8 i = 0; i < layers; ++i) {
    ZLV_LAYER& layer = network.layers.emplace_back();
    layer.kind = stream.read_byte();
    layer.inputs = stream.read_byte();
    layer.outputs = stream.read_byte();
    const auto read_signed = [&](i32 count) {
      const auto bytes = stream.read(static_cast<std::size_t>(count));
      return std::vector<i8>(bytes.begin(), bytes.end());
    };
    // Biases come before weights, and the scale last. zlv_write_network keeps this order, and both
    // must change together.
    layer.biases = read_signed(layer.outputs);
    layer.weights = read_signed(layer.outputs * layer.inputs);
    layer.scale = zlv_read_be16(stream);
  }
  // Without this, a run would fail with ZLV_BAD_LIMIT at the second layer; the damage is noticed
  // while loading instead.
  stream.require(layers == 1 || network.layers[0].outputs == network.layers[1].inputs);
  for (i32 i = 0; i < network.outputs(); ++i) {
    u16 code = has_wide_codes ? zlv_read_be16(stream) : stream.read_byte();
    // Callers that do not ask for the group bit get plain codes, which they can compare directly.
    if (!keeps_group_bits) code &= static_cast<u16>(~GROUP_BIT);
    network.codes.push_back(code);
  }
  return network;
}

void zlv_write_network(ZLV_WRITER& out, const ZLV_NETWORK& network) {
  // Written whatever format the network was read from, so the codes at the end have to take two
  // bytes.
  out.byte(WIDE_CODES);
  out.byte(static_cast<u32>(network.layers.size()));
  out.byte(network.header);
  for (const ZLV_LAYER& layer : network.layers) {
    out.byte(layer.kind);
    out.byte(static_cast<u32>(layer.inputs));
    out.byte(static_cast<u32>(layer.outputs));
    for (const auto* values : {&layer.biases, &layer.weights})
      for (const i8 value : *values) out.byte(static_cast<u8>(value));
    out.be16(static_cast<u32>(layer.scale));
  }
  for (const u16 code : network.codes) out.be16(code);
}

}  // namespace zenk
