/*
 * Fits two-layer networks in floating point and turns them into the byte weights that the engine
 * reads. The fit first settles which codes get an output, then trains on the samples of those
 * codes only. Rounding gives each layer one scale for weights and biases together. The codes are
 * attached last, in the order of the outputs.
 */
#include "tools/train/zlv/zlv_networks.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <map>

#include "tools/train/network_fit.h"

namespace zenk::train {
namespace {

// What a weight of 1 means in a layer of scale 1, by how the engine counts: sums are divided by 6 * 2^15 and bent by
// tanh(sum / 170.5).
constexpr f64 UNIT = 6. * 32768 * 170.5;
// The fit sees a feature of 255 as 1, and FEATURE_RANGE is what that 1 stands for when weights are
// rounded.
constexpr f64 FEATURE_RANGE = 2 * 255, HIDDEN_RANGE = 500, BIAS_RANGE = 512;

ZLV_LAYER rounded(const FittedLayer& fitted, f64 input_range, f64 output_share) {
  ZLV_LAYER layer{.inputs = fitted.inputs, .outputs = fitted.outputs};
  constexpr f64 MOST = 127, LARGEST_SCALE = 65535;
  const f64 weight_unit = input_range / UNIT / output_share, bias_unit = BIAS_RANGE / UNIT / output_share;
  f64 largest = 0;
  for (const f32 weight : fitted.weights) largest = std::max(largest, std::abs(weight) / weight_unit);
  for (const f32 bias : fitted.biases) largest = std::max(largest, std::abs(bias) / bias_unit);
  // The smallest whole scale that brings the largest value within 127. If that value is 1000
  // units, 1000 / 127 gives a scale of 8, and it is stored as 125. Where the scale is capped,
  // larger values are clamped.
  layer.scale = static_cast<i32>(std::min(LARGEST_SCALE, std::ceil(largest / MOST)));
  const auto as_byte = [&](f32 value, f64 unit) {
    return static_cast<i8>(std::clamp<f64>(std::round(value / unit / layer.scale), -MOST, MOST));
  };
  for (const f32 bias : fitted.biases) layer.biases.push_back(as_byte(bias, bias_unit));
  // The fit stores weights input by input, the engine's layer output by output. With 2 inputs and
  // 3 outputs, output 1 takes the fitted weights 1 and 4.
  for (i32 output = 0; output < fitted.outputs; ++output)
    for (i32 input = 0; input < fitted.inputs; ++input)
      layer.weights.push_back(
          as_byte(fitted.weights[static_cast<size_t>(input * fitted.outputs + output)], weight_unit));
  return layer;
}

}  // namespace

ZLV_NETWORK zlv_network_of(const std::vector<FittedLayer>& fitted, f64 input_range) {
  constexpr f64 ODDS_SHARE = 0.5;  // an output is the tanh of half of what its class's odds are, as logarithm
  return {.layers = {rounded(fitted[0], input_range, 1), rounded(fitted[1], HIDDEN_RANGE, 1 / ODDS_SHARE)}};
}

ZLV_NETWORK fit_zlv_network(const ZlvNetworkPlan& plan) {
  constexpr size_t FEWEST = 30, SHARE = 20'000;  // of a code: this many, and one in so many letters
  constexpr size_t MOST_PASSES = 60, FEWEST_PASSES = 12;
  std::map<u16, size_t> counts;
  for (const ZlvSample* sample : plan.samples) ++counts[sample->code];
  // With 1,000,000 samples a code needs 30 + 50 = 80 of them to stay.
  std::erase_if(counts, [&](const auto& count) { return count.second < FEWEST + plan.samples.size() / SHARE; });
  // Must follow the erasing, so that a required code comes back even if it is rare or has no
  // samples; its samples are then used as well.
  for (const u16 code : plan.codes) counts.try_emplace(code);
  std::vector<const ZlvSample*> samples;
  for (const ZlvSample* sample : plan.samples)
    if (counts.contains(sample->code)) samples.push_back(sample);
  std::vector<u16> codes;
  // The map is sorted, so the codes ascend and each comes once. `places` is the way back, from a
  // code to its output.
  for (const auto& [code, count] : counts) codes.push_back(code);
  std::array<i32, ZLV_CODES> places{};
  for (size_t i = 0; i < codes.size(); ++i) places[codes[i]] = static_cast<i32>(i);
  const std::vector<FittedLayer> layers = fit_network(
      {.sizes = {ZLV_FEATURES, plan.hidden, static_cast<i32>(codes.size())},
       .samples = samples.size(),
       .sample =
           [&](size_t i, f32* inputs) {
             const ZlvSample& sample = *samples[i];
             for (const u8 feature : sample.features) *inputs++ = static_cast<f32>(feature) / 255;
             return places[sample.code];
           },
       .bent = true,
       .passes = static_cast<i32>(std::clamp(plan.letters_seen / samples.size(), FEWEST_PASSES, MOST_PASSES)),
       .threads = plan.threads});
  ZLV_NETWORK network = zlv_network_of(layers, FEATURE_RANGE);
  network.codes = std::move(codes);
  return network;
}

}  // namespace zenk::train
