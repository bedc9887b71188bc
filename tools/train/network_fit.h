// Fits a network to samples: fully connected, by Adam with a falling rate.
//
// The same samples give the same weights on every machine, with any number of threads: each sum is added up in one
// fixed order, and exp is our own.
#pragma once

#include <functional>
#include <optional>
#include <span>
#include <vector>

#include "host/base/types.h"

namespace zenk::train {

// A small window that moves over a picture. What it looks for is learned: a kind of stroke, end or gap each.
struct PictureWindow {
  static constexpr i32 KINDS = 16;

  i32 picture = 0;                     // cells a side; the picture is what a sample's inputs begin with
  i32 side = 0, step = 0, margin = 0;  // cells; the margin is what it sees beyond the picture's edges
  i32 places = 0;                      // that it stops at, a side

  i32 cells() const { return side * side; }
  i32 seen() const { return places * places * KINDS; }
};

struct FittedLayer {
  i32 inputs = 0, outputs = 0;
  std::vector<f32> weights;  // all outputs of input 0 first
  std::vector<f32> biases;
};

struct NetworkPlan {
  std::vector<i32> sizes;  // inputs, hidden values, classes
  size_t samples = 0;
  // Writes a sample's inputs, as shares of 1, and answers its class.
  std::function<i32(size_t sample, f32* inputs)> sample;
  // Hidden values are rectified, and outputs share out what is certain (softmax). `bent`: hidden values are a tanh, and
  // each output tells on its own how likely its class is (logistic).
  bool bent = false;
  // Without one the first layer sees the inputs themselves. With one, what the window sees at each place goes before
  // the other inputs, and the window is the first of the fitted layers.
  std::optional<PictureWindow> window;
  // The layers of a network that learns on. It takes smaller steps, each from more samples.
  std::vector<FittedLayer> learned;
  // The first new output of each of its layers but the window, or their number. Where there are some, these alone
  // learn: what the network knew stays as it was. Empty: all learn.
  std::vector<i32> first_new;
  i32 passes = 4;
  i32 threads = 1;
  u64 seed = 1;
};

std::vector<FittedLayer> fit_network(const NetworkPlan& plan);

}  // namespace zenk::train
