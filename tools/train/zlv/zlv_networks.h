// Fits zlv's networks, and rounds them to bytes.
#pragma once

#include <functional>
#include <span>
#include <vector>

#include "Engine/classifiers/zlv/records/network.h"
#include "tools/train/network_fit.h"
#include "tools/train/zlv/zlv_samples.h"

namespace zenk::train {

struct ZlvNetworkPlan {
  std::vector<const ZlvSample*> samples;
  std::vector<u16> codes;  // outputs that it has in any case
  i32 hidden = 40;
  size_t letters_seen = 10'000'000;  // in all passes together
  i32 threads = 1;
};
// Its outputs are the codes of the samples; the rarest have none.
ZLV_NETWORK fit_zlv_network(const ZlvNetworkPlan& plan);

// Two fitted layers in bytes; `input_range` is what stands for an input of 1. The codes are still to come.
ZLV_NETWORK zlv_network_of(const std::vector<FittedLayer>& fitted, f64 input_range);

}  // namespace zenk::train
