// Fits a network to samples: fully connected, by Adam with a falling rate.
//
// The same samples give the same weights on every machine, with any number of threads: each sum is added up in one
// fixed order, and exp is our own.
#pragma once

#include <functional>
#include <span>
#include <vector>

#include "host/base/types.h"

namespace zenk::train {

struct NetworkPlan {
  std::vector<i32> sizes;  // inputs, hidden values, classes
  size_t samples = 0;
  // Writes a sample's inputs, as shares of 1, and answers its class.
  std::function<i32(size_t sample, f32* inputs)> sample;
  // Hidden values are rectified, and outputs share out what is certain (softmax). `bent`: hidden values are a tanh, and
  // each output tells on its own how likely its class is (logistic).
  bool bent = false;
  i32 passes = 4;
  i32 threads = 1;
  u64 seed = 1;
};

struct FittedLayer {
  i32 inputs = 0, outputs = 0;
  std::vector<f32> weights;  // all outputs of input 0 first
  std::vector<f32> biases;
};

std::vector<FittedLayer> fit_network(const NetworkPlan& plan);

}  // namespace zenk::train
