/*
 * Evaluates small networks of one or two layers in whole numbers and converts them from and to
 * their file form. Input runs through the layers in order: weighted sums, a bias and a scale, then
 * a bend through a table that is computed at compile time. The last layer's results stay in the
 * network itself, beside the codes that name its outputs. Reading accepts two formats, while
 * writing produces the one with two-byte codes.
 */
#include "Engine/classifiers/zlv/shapes/network.h"

#include <algorithm>
#include <array>

namespace zenk {

namespace {

// 502 * tanh(i / 170.5), rounded down. Beyond its end, all sums mean the same.
constexpr i32 HIGHEST_ACTIVATION = 499;
// With power = e^(2i / 170.5), (power - 1) / (power + 1) is tanh(i / 170.5), so one multiplication
// leads from entry to entry. Entry 170 is 381; the last one reaches the cap of 499.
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

// Sums of whole numbers may run over; they do so alike everywhere.
void zlv_matvec_i8(const i8* weights, std::span<const i32> input, std::span<i32> output) {
  // Weights lie row by row, one row for each output and as long as the input. The caller must have
  // checked that length.
  for (i32& sum : output) {
    u32 total = 0;
    for (const i32 value : input) total += static_cast<u32>(value) * static_cast<u32>(i32{*weights++});
    sum = static_cast<i32>(total);
  }
}

void zlv_layer_forward_first(std::span<const i32> input, const ZLV_LAYER& layer, std::span<i32> activations) {
  zlv_matvec_i8(layer.weights.data(), input, activations);
  for (std::size_t i = 0; i < activations.size(); ++i) {
    // Bias 10, weighted sum 1000 and scale 600 give 6120 * 600 / 6 >> 15 = 18, which the table
    // bends to 52. Unsigned steps make an overflow wrap instead of being undefined.
    const u32 sum = static_cast<u32>(layer.biases[i]) * 512 + static_cast<u32>(activations[i]);
    activations[i] = zlv_activation((static_cast<i32>(sum * static_cast<u32>(layer.scale)) / 6) >> 15);
  }
}

}  // namespace

i32 zlv_activation(i32 sum) {
  const i32 end = static_cast<i32>(ACTIVATIONS.size());
  // The curve is odd, so one half of it is stored. The bound is tested before the sign is turned,
  // which keeps even the lowest i32 out of the negation.
  if (sum < 0) return sum > -end ? -ACTIVATIONS[-sum] : -HIGHEST_ACTIVATION;
  return sum < end ? ACTIVATIONS[sum] : HIGHEST_ACTIVATION;
}

i32 zlv_network_forward(std::span<const i32> input, ZLV_NETWORK& network) {
  std::array<i32, MOST_OUTPUTS> hidden;
  for (const ZLV_LAYER& layer : network.layers) {
    // A mismatch ends the run before the last layer writes, so earlier activations stay in the
    // network.
    if (static_cast<std::size_t>(layer.inputs) != input.size()) return ZLV_BAD_LIMIT;
    const bool is_last = &layer == &network.layers.back();
    if (is_last) network.activations.resize(static_cast<std::size_t>(layer.outputs));
    // The first of two layers writes to `hidden`, the second reads it and writes to the network.
    // Input and output must not share memory, because sums are stored while the input is still
    // needed.
    const std::span<i32> output =
        is_last ? std::span(network.activations) : std::span(hidden).first(static_cast<std::size_t>(layer.outputs));
    zlv_layer_forward_first(input, layer, output);
    input = output;
  }
  return network.empty() ? ZLV_BAD_LIMIT : ZLV_OK;
}

ZLV_NETWORK zlv_read_network(CIoObj& stream, bool keeps_group_bits) {
  ZLV_NETWORK network;
  const u8 first = stream.read_byte();
  // A first byte of 100 or more is a format, and the number of layers follows. A lower one is
  // itself that number, and codes have one byte.
  const bool has_wide_codes = first >= WIDE_CODES;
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
    layer.biases = read_signed(layer.outputs);
    layer.weights = read_signed(layer.outputs * layer.inputs);
    layer.scale = zlv_read_be16(stream);
  }
  // The first layer's outputs are the second one's inputs; a single layer has nothing to fit.
  stream.require(layers == 1 || network.layers[0].outputs == network.layers[1].inputs);
  for (i32 i = 0; i < network.outputs(); ++i) {
    u16 code = has_wide_codes ? zlv_read_be16(stream) : stream.read_byte();
    // 0x8041 becomes 0x41. Codes of one byte have no such bit to lose.
    if (!keeps_group_bits) code &= static_cast<u16>(~GROUP_BIT);
    network.codes.push_back(code);
  }
  return network;
}

// Mirrors the reader field by field. A network read from the older form comes out in the wide one,
// and group bits dropped in reading are not restored.
void zlv_write_network(ZLV_WRITER& out, const ZLV_NETWORK& network) {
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
